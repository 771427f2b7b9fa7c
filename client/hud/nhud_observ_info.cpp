#include "client/hud/nhud_observ_info.h"

#include <algorithm>

#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_observe_menu.h"
#include "client/hud/nhud_tab_board.h"
#include "client/match/game_mode.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/scene/class_info.h"

using namespace engine;
using hud::SetActive, hud::SetText;

FIELDS(NHUDObservInfo, NHUDBase, WeaponLable, PlayerNameLable, HPValueLable, LogoList)
REGISTER_COMPONENT(NHUDObservInfo)

void NHUDObservInfo::Show() {
    _isEnabled = true;
    OnUpdate();
}

void NHUDObservInfo::Hide() {
    _isEnabled = false;
    NHUDBase::Hide();
}

// Shows the panel only while the camera follows another player. Right after death, and when no teammate is
// left, the camera is still at the player's own character.
void NHUDObservInfo::OnUpdate() {
    const auto watched = _isEnabled ? hud::WatchedPlayer() : nullptr;
    const bool isOtherPlayer = watched && watched != hud::MyCharacter();
    SetActive(UiRoot, isOtherPlayer);
    if (!isOtherPlayer) return;
    SetText(WeaponLable, hud::ItemName(watched->curWeaponItemID));
    SetText(PlayerNameLable, watched->strUserName);
    SetText(HPValueLable, std::to_string(std::max(watched->replicationData._hp, 0)));
    for (std::size_t team = 0; team < LogoList.size(); ++team)
        SetActive(LogoList[team], static_cast<int>(team) == watched->team);
}
