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

void NHUDZoomScope::SetScopeVisible(bool visible) {
    constexpr float kDimmedAlpha = 0.35f;
    SetActive(_fullZoomImage, visible);
    for (const auto& widget : Dimmed)
        if (widget) widget->alpha = visible ? kDimmedAlpha : 1;
}

// The scope has a cross-hair of its own, so the normal cross-hair disappears.
void NHUDZoomScope::Show() {
    if (const auto crossHair = NHUDManager::Find<NHUDCrossHair>())
        crossHair->OnShow(/*isVisible=*/false, /*weaponID=*/0);
    if (const auto touchControls = NHUDManager::Find<NHUDMobileInputUI>())
        touchControls->SwitchZoomMode(true);  // shows the buttons of the scope
    SetScopeVisible(true);
}

// The player no longer looks through the scope. Weapons with a real scope (full zoom) show no cross-hair
// without it; for all other weapons, the cross-hair appears again.
void NHUDZoomScope::Hide() {
    SetScopeVisible(false);
    const auto watched = hud::WatchedPlayer();
    const WEAPONINFO* weapon = watched ? watched->curWeaponInfo : nullptr;
    if (!weapon) return;
    const bool hasScope = weapon->HasScope();
    if (const auto crossHair = NHUDManager::Find<NHUDCrossHair>())
        crossHair->OnShow(!hasScope, weapon->weaponItemID);
    const auto touchControls = NHUDManager::Find<NHUDMobileInputUI>();
    if (touchControls && hasScope) touchControls->SwitchZoomMode(false);
}
