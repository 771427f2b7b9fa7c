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

bool IsLocalPlayer(int index) { return LocalPlayer() && LocalPlayer()->IsPlayer(index); }
const DMGameMode* DeathmatchMode() { return dynamic_cast<const DMGameMode*>(Mode()); }
bool IsVictory(int team) {
    return team == MyTeam() || (team >= 0 && MyTeam() == Game3rdPlayer::OBSERVER_TEAM);
}
int MyTeam() { return LocalPlayer() ? LocalPlayer()->team : -1; }
Ref<Game3rdPlayer> My3rdPlayer() { return LocalPlayer() ? LocalPlayer()->GetMy3rdPlayer() : nullptr; }
Ref<Game3rdPlayer> Player(int index) { return Mode() ? Mode()->Get3rdPlayer(index) : nullptr; }
Ref<Game3rdPlayer> WatchedPlayer() { return Player(GameCameraManager::Instance().currentPlayer); }
bool IsWatched(int index) { return GameCameraManager::Instance().currentPlayer == index; }

glm::vec3 WorldToScreen(const glm::vec3& place) {
    const glm::vec3 seen = GameCameraManager::Instance().GetWorldToViewPortPoint(
        GameCameraManager::CameraType::GameCamera, place);
    return {Screen::Instance().Area().At(glm::vec2(seen)), seen.z};
}

bool AreOverlapping(Widget& one, Widget& other) {
    const auto place = [](Widget& widget) {
        widget.UpdateSize();
        const Pose& pose = widget.Owner().Global();
        const Rect area = widget.Area();
        return Rect{pose.FromLocal({area.low, 0}), pose.FromLocal({area.high, 0})};
    };
    return !place(one).Intersection(place(other)).Empty();
}

double Now() { return World::current->clock.realTime; }
Wait UntilRealTime(double when) {
    return Until([when] { return Now() >= when; });
}
void PlaySound(const std::string& name) { Define::SoundMgr().PlaySound(name, Ref<SceneObject>(), false); }

void ShowTime(const Ref<Label>& label, double seconds) {
    constexpr int kCounted = 5;  // seconds at the end that are heard
    constexpr double kLongest = 24 * 3600;
    const int left = static_cast<int>(std::clamp(seconds, 0.0, kLongest));
    const bool isLastMinute = left < 60;
    if (left == 59 && label && label->colour == kWhite) PlaySound("sound_ann_last_minute");
    const std::string text = Format("{0} : {1:00}", left / 60, left % 60);
    if (left > 0 && left <= kCounted && label && label->text != text) PlaySound("sound_daegi_bang_count");
    SetText(label, text);
    SetColour(label, isLastMinute ? kWarningRed : kWhite);
    const bool isDim = isLastMinute && std::fmod(Now(), 1) >= 0.5;
    if (label) label->alpha = isDim ? 0.7f : 1;  // never gone when one looks
    SetActive(label, true);
}

std::string ItemName(int itemID) {
    const auto* item = QivData::GameData::ItemOf(itemID);
    return item ? UILabelEx::GetString(item->NameStringID) : "";
}

void ShowPicture(const Ref<Picture>& picture, const std::string& name) {
    if (!picture) return;
    const std::string key = ToLower(name);
    const auto show = [picture = picture.Get(), key] {
        picture->texture = Define::TextureMgr().GetTexture(key);
        picture->SetEnabled(picture->texture != nullptr);
    };
    show();
    if (!picture->texture && !name.empty()) Define::TextureMgr().Download(name, {picture.Get(), show});
}

}  // namespace hud
