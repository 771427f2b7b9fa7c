/*
 * Gives the HUD short access to the running match, its players, the camera and pictures. The
 * lookups start at Define::QivClient or the camera manager on each call and keep no result.
 * Without a client, mode or player, they return null, false or -1, so callers must check pointers
 * before use.
 */
#include "client/hud/nhud_match.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/data/texture_manager.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/render/screen.h"

using namespace engine;

namespace hud {

GameMode* Mode() {
    const auto client = Define::QivClient();
    return client ? client->GetGameMode() : nullptr;
}

bool IsMode(eModeIndex mode) { return Mode() && Mode()->gameModeIndex == mode; }

GamePlayer* Me() {
    const auto client = Define::QivClient();
    return client ? client->GetGamePlayer() : nullptr;
}

bool IsMe(int index) { return Me() && Me()->IsPlayer(index); }
// Returns -1 while there is no local player.
int MyTeam() { return Me() ? Me()->team : -1; }
Ref<Game3rdPlayer> MyRecord() { return Me() ? Me()->GetMy3rdPlayer() : nullptr; }
Ref<Game3rdPlayer> Player(int index) { return Mode() ? Mode()->Get3rdPlayer(index) : nullptr; }
// Null if the camera's current player isn't in the mode, or if no mode is running.
Ref<Game3rdPlayer> Watched() { return Player(GameCameraManager::Instance().currentPlayer); }
bool IsWatched(int index) { return GameCameraManager::Instance().currentPlayer == index; }

// Maps the viewport point to the screen area but passes z through unchanged, because callers use
// its sign to detect places behind the camera.
glm::vec3 OnScreen(const glm::vec3& place) {
    const glm::vec3 seen = GameCameraManager::Instance().GetWorldToViewPortPoint(
        GameCameraManager::CameraType::GameCamera, place);
    return {Screen::Now().Area().At(glm::vec2(seen)), seen.z};
}

std::string ItemName(int itemID) {
    const auto* items = QivData::GameData::getItemInfoTable();
    const auto* item = items ? items->GetItem(itemID) : nullptr;
    return item ? UILabelEx::GetString(item->NameStringID) : "";
}

void ShowPicture(const Ref<Picture>& picture, const std::string& name) {
    if (!picture) return;
    const std::string key = ToLower(name);
    // Runs once now and again after a download. While the texture is missing, the picture stays
    // disabled.
    const auto show = [picture = picture.Get(), key] {
        picture->texture = Define::TextureMgr().GetTexture(key);
        picture->SetEnabled(picture->texture != nullptr);
    };
    show();
    // The lookup uses the lower-case key, but the download gets the name as it was passed in. An
    // empty name starts no download.
    if (!picture->texture && !name.empty()) Define::TextureMgr().Download(name, {picture.Get(), show});
}

}  // namespace hud
