#include "client/hud/nhud_respawn.h"

#include <algorithm>
#include <cmath>

#include "client/core/qiv_client.h"
#include "client/core/ui/qiv_hud_utility.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_player_infomation.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/markup.h"
#include "engine/ui/progress_bar.h"

using namespace engine;
using hud::Now, hud::SetActive, hud::SetText;

FIELDS(NHUDRespawn, NHUDBase, DieReson, FromWhere, Respawn_ing, Away)
REGISTER_COMPONENT(NHUDRespawn)

namespace {

// As he looked when he fell: his body, which he sees then, may lie any way.
std::string WhereFrom() {
    constexpr float kMetre = 2.55f;
    constexpr int kFirst = 110633;  // ahead, then on clockwise
    const auto mine = hud::My3rdPlayer();
    const auto killer = mine ? hud::Player(mine->lastKillerIndex) : nullptr;
    if (!killer || killer == mine) return "";
    const glm::vec3 way = killer->GetPos() - mine->GetPos();
    const glm::vec3 ahead = hud::LocalPlayer()->cameraLookRotation * glm::vec3(0, 0, 1);
    const float angle = QivHudUtility::GetRidianAngle(way, ahead);
    return Format(UILabelEx::GetString(kFirst + static_cast<int>(angle / 90 + 0.5f) % 4),
                  std::max(1l, std::lround(glm::length(way) / kMetre)));
}

}  // namespace

void NHUDRespawn::RespawnStart(const std::string& enemyName, int weaponIndex) {
    if (!hud::Mode()->AllowsRespawn()) return;
    std::string weapon = hud::ItemName(weaponIndex);
    if (weapon.empty()) weapon = UILabelEx::GetString(100385);
    weapon = Format("[67BAFF]{0}[-]", weapon);
    const auto mine = hud::My3rdPlayer();
    constexpr int kByHimself = 110637, kByOther = 100384;
    if (mine && mine->lastKillerIndex == mine->playerIndex)
        SetText(DieReson, Format(UILabelEx::GetString(kByHimself), weapon));
    else
        SetText(DieReson, Format(UILabelEx::GetString(kByOther),
                                 Format("[67BAFF]{0}[-]", EscapeMarkup(enemyName)), weapon));
    SetText(FromWhere, WhereFrom());
    _diedAt = Now();
    Show();
    if (const auto info = NHUDManager::Find<NHUDPlayerInfomation>()) info->Hide();
    if (const auto map = NHUDManager::Find<NHUDMinimap>()) map->Hide();
    for (const auto& part : Away) SetActive(part, false);
}

void NHUDRespawn::OnFrame() {
    if (!IsShown()) return;
    if (!hud::LocalPlayer() || !hud::LocalPlayer()->GetDeadState()) return RespawnComplete();
    const auto mine = hud::My3rdPlayer();
    const float wait = mine && mine->respawnTime > 0 ? mine->respawnTime / 1000 : 2;
    if (Respawn_ing) Respawn_ing->value = static_cast<float>(Now() - _diedAt) / wait;
}

void NHUDRespawn::RespawnComplete() {
    Hide();
    if (const auto info = NHUDManager::Find<NHUDPlayerInfomation>()) info->Show();
    if (const auto map = NHUDManager::Find<NHUDMinimap>()) map->Show();
    for (const auto& part : Away) SetActive(part, true);
}
