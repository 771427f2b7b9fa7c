// What the HUD's elements ask of the running match, and how they write into widgets. Layouts may leave out
// any widget.
#pragma once

#include "client/core/ui/ui_label_ex.h"
#include "client/net/hub.h"
#include "client/net/protocol/mode_index.h"
#include "engine/core/coroutine.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/picture.h"

class DMGameMode;
class Game3rdPlayer;
class GameMode;
class GamePlayer;

namespace hud {

using engine::Ref;

inline constexpr engine::Colour kWhite{}, kRed{1, 0, 0, 1}, kGreen{0, 1, 0, 1}, kBlue{0, 0, 1, 1},
    kWarningRed{1, 0.616f, 0.541f, 1}, kHighlight{0.341f, 0.757f, 0.961f, 1},
    kRedTeam{0.914f, 0.314f, 0.31f, 1}, kBlueTeam{0.376f, 0.612f, 0.961f, 1};

GameMode* Mode();  // none outside a match
bool IsMode(eModeIndex mode);
const DMGameMode* DeathmatchMode();  // none in other modes
GamePlayer* LocalPlayer();           // the local player
bool IsLocalPlayer(int index);
int MyTeam();              // -1 without him
bool IsVictory(int team);  // from where he stands: who watches has lost nothing
Ref<Game3rdPlayer> My3rdPlayer();
Ref<Game3rdPlayer> Player(int index);
Ref<Game3rdPlayer> WatchedPlayer();  // whom the cameras follow
bool IsWatched(int index);

// Where a place of the world is on the screen, in units; z is negative behind the camera.
glm::vec3 WorldToScreen(const glm::vec3& place);
bool AreOverlapping(engine::Widget& one, engine::Widget& other);  // on the screen

double Now();  // on the real-time clock, which runs on in a pause
// The server doesn't wait for slow machines: what stands between rounds goes by the real time.
engine::Wait UntilRealTime(double when);
void PlaySound(const std::string& name);  // to the player, from nowhere
void ShowTime(const Ref<engine::Label>& label,
              double seconds);  // "3 : 05"; the last minute is red and blinks

std::string ItemName(int itemID);
void ShowPicture(const Ref<engine::Picture>& picture, const std::string& name);  // "" for none

inline void SetActive(const Ref<engine::SceneObject>& what, bool on) {
    if (what) what->SetActive(on);
}
inline void SetActive(const Ref<engine::Component>& what, bool on) {
    if (what) what->Owner().SetActive(on);
}
inline void SetText(const Ref<engine::Label>& label, std::string text) {
    if (label) label->text = std::move(text);
}
inline void SetStringID(const Ref<UILabelEx>& label, int stringID) {
    if (label) label->SetStringID(stringID);
}
inline void SetColour(const Ref<engine::Widget>& widget, const engine::Colour& colour) {
    if (widget) widget->colour = colour;
}

// A handler that gets the push as its record.
template <class Push, class Function>
engine::HubProxy::OnMessage MakePushHandler(engine::Object* element, Function show) {
    return {element, [show](engine::HubProxy&, const engine::HubMessage& push) {
                show(QivSignalR::ReadPush<Push>(push));
            }};
}

}  // namespace hud
