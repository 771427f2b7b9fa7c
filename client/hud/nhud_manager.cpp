#include "client/hud/nhud_manager.h"

#include "client/items/notification_manager.h"
#include "client/net/manager.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(NHUDBase, void, useUpdate, UpdateTime, isHideOnStart)
FIELDS(NHUDManager, void, notificationManager)
REGISTER_COMPONENT(NHUDManager)

namespace {

struct Shown {
    Ref<NHUDManager> hud;
};

}  // namespace

// ---- the HUD ----

Ref<NHUDManager> NHUDManager::instance() { return ProcessState::Of<Shown>().hud; }

void NHUDManager::OnCreated() {
    ProcessState::Of<Shown>().hud = this;
    for (const auto& element : Owner().GetAllBelow<NHUDBase>()) {
        const NHUDBase& kind = *element;
        _hudDict.emplace(typeid(kind), element);
    }
}

// ---- one element ----

void NHUDBase::OnSwitchedOn() {
    OnEnabled();
    if (useUpdate) _coUpdaterCoroutine = StartRoutine(Updator());
}

void NHUDBase::OnSwitchedOff() {
    _coUpdaterCoroutine.Stop();
    OnDisabled();
}

Routine NHUDBase::Updator() {
    for (;;) {
        OnUpdate();
        co_await Seconds(UpdateTime);
    }
}

void NHUDBase::Init() {
    if (std::exchange(isInitDone, true)) return;
    OnInit();
    AddPacketListner();
}

void NHUDBase::AddListner(const std::string& pkn, HubProxy::OnMessage _callback) {
    QivSignalR::Manager::OnSyncAdd(QivSignalR::eHubType::game, pkn, std::move(_callback));
}
