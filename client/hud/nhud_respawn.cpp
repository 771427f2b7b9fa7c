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

constexpr int kKilledBy = 100384;        // "{0} got you with: {1}"
constexpr int kKilledYourself = 110637;  // "You got yourself with: {0}"
constexpr int kUnknownWeapon = 100385;
constexpr int kFromFront = 110633;  // "from the front, {0} m away"; the next ids: right, back, left

// Describes where the killer was, like "from the front, 12 m away". The direction is relative to the player's
// view at the moment of death, not to the dead body, which may have fallen in any direction.
std::string KillerDirection() {
    constexpr float kUnitsPerMetre = 2.55f;
    const auto myCharacter = hud::MyCharacter();
    const auto killer = myCharacter ? hud::FindPlayer(myCharacter->lastKillerIndex) : nullptr;
    if (!killer || killer == myCharacter) return "";
    const glm::vec3 offset = killer->GetPos() - myCharacter->GetPos();
    const glm::vec3 viewDirection = hud::LocalPlayer()->cameraLookRotation * glm::vec3(0, 0, 1);
    const float angle = QivHudUtility::GetRidianAngle(offset, viewDirection);  // clockwise, 0 to 360 degrees
    const int quarter = static_cast<int>(angle / 90 + 0.5f) % 4;  // 0 is ahead, 1 right, 2 behind, 3 left
    const long metres = std::lround(glm::length(offset) / kUnitsPerMetre);
    return Format(UILabelEx::GetString(kFromFront + quarter), std::max(1l, metres));
}

std::string Highlighted(const std::string& text) { return Format("[67BAFF]{0}[-]", text); }

// Returns a text that says who has killed the player, and with which weapon.
std::string CauseOfDeath(const std::string& killerName, int weaponItemID) {
    std::string weapon = hud::ItemName(weaponItemID);
    if (weapon.empty()) weapon = UILabelEx::GetString(kUnknownWeapon);
    weapon = Highlighted(weapon);
    const auto myCharacter = hud::MyCharacter();
    const bool isSuicide = myCharacter && myCharacter->lastKillerIndex == myCharacter->playerIndex;
    if (isSuicide) return Format(UILabelEx::GetString(kKilledYourself), weapon);
    return Format(UILabelEx::GetString(kKilledBy), Highlighted(EscapeMarkup(killerName)), weapon);
}

}  // namespace

// Shows how the player has died and how long the respawn takes. Does nothing in modes without respawn,
// because the player watches others there.
void NHUDRespawn::RespawnStart(const std::string& killerName, int weaponItemID) {
    if (!hud::Mode()->AllowsRespawn()) return;
    SetText(DieReson, CauseOfDeath(killerName, weaponItemID));
    SetText(FromWhere, KillerDirection());
    _deathTime = Now();
    Show();
    SetOtherElementsShown(false);
}

// Fills the bar until the player respawns.
void NHUDRespawn::OnFrame() {
    const auto& progressBar = Respawn_ing;
    constexpr float kDefaultWaitSeconds = 2;
    if (!IsShown()) return;
    if (!hud::IsLocalPlayerDead()) return RespawnComplete();
    const auto myCharacter = hud::MyCharacter();
    const bool hasWaitTime = myCharacter && myCharacter->respawnTime > 0;  // in milliseconds
    const float waitSeconds = hasWaitTime ? myCharacter->respawnTime / 1000 : kDefaultWaitSeconds;
    if (progressBar) progressBar->value = static_cast<float>(Now() - _deathTime) / waitSeconds;
}

void NHUDRespawn::RespawnComplete() {
    Hide();
    SetOtherElementsShown(true);
}

// Shows or hides the player's health, the minimap, and the other objects that are hidden until the respawn.
void NHUDRespawn::SetOtherElementsShown(bool shown) {
    if (const auto health = NHUDManager::Find<NHUDPlayerInfomation>())
        shown ? health->Show() : health->Hide();
    if (const auto minimap = NHUDManager::Find<NHUDMinimap>()) shown ? minimap->Show() : minimap->Hide();
    for (const auto& object : Away) SetActive(object, shown);
}
