#include "client/hud/nhud_window.h"

#include "client/hud/nhud_manager.h"
#include "engine/scene/class_info.h"

FIELDS(NHUDWindow, NHUDBase)
REGISTER_COMPONENT(NHUDWindow)

bool NHUDWindow::ComeToFront() { return NHUDManager::instance()->MakeRoom(*this); }

void NHUDWindow::Show() {
    if (ComeToFront()) NHUDBase::Show();
}

void NHUDWindow::ShowByKey() {
    if (!NHUDManager::instance()->TakesKeys()) Show();
}
