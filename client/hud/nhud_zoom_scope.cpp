#include "client/hud/nhud_zoom_scope.h"

#include "client/data/json_loader.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_cross_hair.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_util.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/scene/class_info.h"

using namespace engine;
using hud::SetActive;

FIELDS(NHUDZoomScope, NHUDBase, _fullZoomImage, Dimmed)
REGISTER_COMPONENT(NHUDZoomScope)

void NHUDZoomScope::OnInit() { SetScopeVisible(false); }

void NHUDZoomScope::SetScopeVisible(bool through) {
    SetActive(_fullZoomImage, through);
    for (const auto& part : Dimmed)
        if (part) part->alpha = through ? 0.35f : 1;
}

void NHUDZoomScope::Show() {
    if (const auto cross = NHUDManager::Find<NHUDCrossHair>()) cross->OnShow(false, 0);
    if (const auto thumbs = NHUDManager::Find<NHUDMobileInputUI>()) thumbs->SwitchZoomMode(true);
    SetScopeVisible(true);
}

void NHUDZoomScope::Hide() {
    SetScopeVisible(false);
    const auto watched = hud::WatchedPlayer();
    const WEAPONINFO* weapon = watched ? watched->curWeaponInfo : nullptr;
    if (!weapon) return;
    const bool isFull = weapon->CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eFullZoom);
    if (const auto cross = NHUDManager::Find<NHUDCrossHair>()) cross->OnShow(!isFull, weapon->weaponItemID);
    if (const auto thumbs = NHUDManager::Find<NHUDMobileInputUI>(); thumbs && isFull)
        thumbs->SwitchZoomMode(false);
}
