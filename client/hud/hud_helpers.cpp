/*
 * Answers questions about the running match for the HUD and fills HUD widgets. Mode() and
 * LocalPlayer() ask the client object anew at each call, and the other questions about teams and
 * players build on them or on the camera's current player. No state is kept here: ShowTime reads
 * what it showed last from the label itself, and ShowPicture takes its textures from the shared
 * texture manager.
 */
#include "client/hud/hud_helpers.h"

#include <algorithm>
#include <cmath>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/data/texture_manager.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/team_modes.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/sprite.h"
#include "engine/ui/tween.h"

using namespace engine;

namespace hud {

GameMode* Mode() {
    const auto client = Define::QivClient();
    return client ? client->GetGameMode() : nullptr;
}

bool IsMode(eModeIndex mode) { return Mode() && Mode()->gameModeIndex == mode; }

GamePlayer* LocalPlayer() {
    const auto client = Define::QivClient();
    return client ? client->GetGamePlayer() : nullptr;
}

// The cast turns a null mode into null, so this needs no check for a match of its own.
const DMGameMode* DeathmatchMode() { return dynamic_cast<const DMGameMode*>(Mode()); }

bool IsLocalPlayer(int index) { return LocalPlayer() && LocalPlayer()->IsPlayer(index); }
bool IsLocalPlayerDead() { return LocalPlayer() && LocalPlayer()->GetDeadState(); }
int MyTeam() { return LocalPlayer() ? LocalPlayer()->team : -1; }

bool IsVictory(int team) {
    const bool isObserver = MyTeam() == Game3rdPlayer::OBSERVER_TEAM;
    // The test for 0 or above keeps a negative team number from counting as a win merely because
    // the player observes.
    return team == MyTeam() || (isObserver && team >= 0);
}

Ref<Game3rdPlayer> MyCharacter() { return LocalPlayer() ? LocalPlayer()->GetMy3rdPlayer() : nullptr; }
const std::map<int, Ref<Game3rdPlayer>>& Players() { return Mode()->Get3rdPlayerDictionary(); }
Ref<Game3rdPlayer> FindPlayer(int index) { return Mode() ? Mode()->Get3rdPlayer(index) : nullptr; }
Ref<Game3rdPlayer> WatchedPlayer() { return FindPlayer(GameCameraManager::Instance().currentPlayer); }
bool IsWatched(int index) { return GameCameraManager::Instance().currentPlayer == index; }

glm::vec3 WorldToScreen(const glm::vec3& position) {
    const glm::vec3 viewport = GameCameraManager::Instance().GetWorldToViewPortPoint(
        GameCameraManager::CameraType::GameCamera, position);
    // Only x and y are mapped to the screen. The depth passes through unchanged, so that callers
    // can still test its sign.
    return {Screen::Instance().Area().PointAt(glm::vec2(viewport)), viewport.z};
}

bool AreOverlapping(Widget& first, Widget& second) {
    // Brings both areas into the same space, since each is local to its widget's owner. Two
    // opposite corners describe the area only as long as the widget isn't rotated.
    const auto areaOnScreen = [](Widget& widget) {
        widget.MeasureSize();
        const Pose& pose = widget.Owner().WorldPose();
        const Rect area = widget.Area();
        return Rect{pose.FromLocal({area.min, 0}), pose.FromLocal({area.max, 0})};
    };
    return !areaOnScreen(first).Intersection(areaOnScreen(second)).IsEmpty();
}

double Now() { return World::current->clock.realTime; }
Wait UntilRealTime(double time) {
    // The condition holds its own copy of the time, because it is still checked after this
    // function has returned.
    return Until([time] { return Now() >= time; });
}
void PlaySound(const std::string& name) {
    const Ref<SceneObject> noSource;
    constexpr bool kIsFromOtherPlayer = false;
    Define::SoundMgr().PlaySound(name, noSource, kIsFromOtherPlayer);
}

static bool IsFinalCountdown(int secondsLeft) { return secondsLeft > 0 && secondsLeft <= 5; }

// Shows the time left in minutes and seconds, with sounds near the end. In the last minute, the label is red
// and blinks.
void ShowTime(const Ref<Label>& label, double seconds) {
    if (!label) return;
    constexpr double kMaxSeconds = 24 * 3600;  // much larger numbers don't fit into an int
    // Clamping comes before the cast, so a negative time shows as 0. Fractions are cut off: 185.7
    // becomes 185 and shows as "3 : 05".
    const int secondsLeft = static_cast<int>(std::clamp(seconds, 0.0, kMaxSeconds));
    const std::string text = Format("{0} : {1:00}", secondsLeft / 60, secondsLeft % 60);
    // The label still holds the text and colour of the previous call, so both must be compared
    // before they are overwritten below. A label that other code has coloured counts as being in
    // the last minute already.
    const bool isNewSecond = label->text != text;
    const bool wasLastMinute = label->colour != kWhite;
    const bool isLastMinute = secondsLeft < 60;
    // The label turns red further down, so later calls within second 59 stay silent.
    if (secondsLeft == 59 && !wasLastMinute) PlaySound("sound_ann_last_minute");
    if (isNewSecond && IsFinalCountdown(secondsLeft)) PlaySound("sound_daegi_bang_count");

    // The label is dim in the second half of each second of the real-time clock, so it blinks only
    // if this function is called repeatedly.
    const bool isDimmed = isLastMinute && std::fmod(Now(), 1) >= 0.5;
    label->text = text;
    label->colour = isLastMinute ? kWarningRed : kWhite;
    label->alpha = isDimmed ? 0.7f : 1;
    label->Owner().SetActive(true);
}

float PlayTween(const Ref<Tween>& tween) {
    if (!tween) return 0;
    tween->Restart();
    return tween->duration;
}

std::string ItemName(int itemID) {
    const auto* item = QivData::GameData::FindItem(itemID);
    return item ? UILabelEx::GetString(item->NameStringID) : "";
}

void SetSpriteImage(const Ref<Sprite>& sprite, const std::string& imageName) {
    if (sprite) sprite->name = imageName;  // the name selects the image in the atlas
}

// Shows the texture with this name. If it has to be downloaded first, the picture is hidden until then.
void ShowPicture(const Ref<Picture>& picture, const std::string& name) {
    if (!picture) return;
    const std::string key = ToLower(name);
    // May run again after the download, hence the copies of its values. The key is in lower case
    // because Download() stores textures that way.
    const auto show = [picture = picture.Get(), key] {
        picture->texture = Define::TextureMgr().GetTexture(key);
        picture->SetEnabled(picture->texture != nullptr);
    };
    show();
    // The handler also runs after a failed download. The texture is then still null, and the
    // picture stays hidden.
    if (!picture->texture && !name.empty()) Define::TextureMgr().Download(name, {picture.Get(), show});
}

}  // namespace hud
