/*
 * Shows a HUD window only if the manager reports that the others could be closed.
 */
#include "client/hud/nhud_window.h"

#include "client/hud/nhud_manager.h"
#include "engine/scene/class_info.h"

FIELDS(NHUDWindow, NHUDBase)
REGISTER_COMPONENT(NHUDWindow)

bool NHUDWindow::BringToFront() { return NHUDManager::instance()->CloseOtherWindows(*this); }

void NHUDWindow::Show() {
    if (BringToFront()) NHUDBase::Show();
}

// The key check comes before Show(), because Show() already closes other windows.
void NHUDWindow::ShowOnKeyPress() {
    if (!NHUDManager::instance()->CapturesKeys()) Show();
}
