// Helpers that the elements of the HUD share: questions to the running match, and functions that fill
// widgets. The latter accept null, because a layout may lack any widget.
#pragma once

#include <map>

#include "client/core/ui/ui_label_ex.h"
#include "client/hud/nhud_base.h"
#include "client/net/hub.h"
#include "client/net/protocol/mode_index.h"
#include "engine/core/coroutine.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/picture.h"

namespace engine {
class Sprite;
class Tween;
}  // namespace engine
class DMGameMode;
class Game3rdPlayer;
class GameMode;
class GamePlayer;

namespace hud {

using engine::Ref;

inline constexpr engine::Colour kWhite{}, kRed{1, 0, 0, 1}, kGreen{0, 1, 0, 1}, kBlue{0, 0, 1, 1},
    kWarningRed{1, 0.616f, 0.541f, 1}, kHighlight{0.341f, 0.757f, 0.961f, 1},
    kRedTeamColour{0.914f, 0.314f, 0.31f, 1}, kBlueTeamColour{0.376f, 0.612f, 0.961f, 1};

// ---- the match; players are identified by their character index ----

inline constexpr int kRedTeam = 0, kBlueTeam = 1;  // numbers of the teams

GameMode* Mode();  // null outside a match
bool IsMode(eModeIndex mode);
const DMGameMode* DeathmatchMode();  // null in other modes
inline bool IsDeathmatch() { return DeathmatchMode() != nullptr; }
// Input, camera and weapons of the player at this device. Null outside a match.
GamePlayer* LocalPlayer();
// The body of the player at this device, as other players see it. Null until the player has joined the match.
Ref<Game3rdPlayer> MyCharacter();
bool IsLocalPlayer(int index);
bool IsLocalPlayerDead();
int MyTeam();  // the number of the local player's team, or -1 without a local player
// Answers whether the player at this device sees "victory" when this team wins. Players see it only if their
// own team wins, observers whichever team wins.
bool IsVictory(int team);
const std::map<int, Ref<Game3rdPlayer>>& Players();  // the running match's players, by character index
Ref<Game3rdPlayer> FindPlayer(int index);
// The player whom the camera follows: the local player, or the one whom he spectates.
Ref<Game3rdPlayer> WatchedPlayer();
bool IsWatched(int index);

// ---- screen, time and sound ----

// Converts a position in the world to a position on the screen, relative to the centre of the screen and in
// units of the HUD's layout. z is negative for positions behind the camera.
glm::vec3 WorldToScreen(const glm::vec3& position);
bool AreOverlapping(engine::Widget& first, engine::Widget& second);  // on the screen

double Now();  // the real-time clock in seconds; it also runs while the game is paused
// Waits until the real-time clock reaches `time`, in seconds. Animations between rounds use this clock, as
// the server does. Game time falls behind on slow devices, so the animations would end too late.
engine::Wait UntilRealTime(double time);
void PlaySound(const std::string& name);  // at full volume, without a position in the world

// ---- widgets ----

void ShowTime(const Ref<engine::Label>& label, double seconds);  // like "3 : 05"; red in the last minute
float PlayTween(const Ref<engine::Tween>& tween);                // starts it; returns its seconds, 0 for null
std::string ItemName(int itemID);
void ShowPicture(const Ref<engine::Picture>& picture, const std::string& name);  // "" hides the picture
void SetSpriteImage(const Ref<engine::Sprite>& sprite, const std::string& imageName);

inline void SetActive(const Ref<engine::SceneObject>& object, bool on) {
    if (object) object->SetActive(on);
}
inline void SetActive(const Ref<engine::Component>& component, bool on) {
    if (component) component->Owner().SetActive(on);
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

}  // namespace hud

template <class Push, class Function>
void NHUDBase::Subscribe(const std::string& messageName, Function onPush) {
    AddListner(messageName, {this, [onPush](engine::HubProxy&, const engine::HubMessage& message) {
                                 onPush(QivSignalR::ReadPush<Push>(message));
                             }});
}
