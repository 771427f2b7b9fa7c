#include "client/hud/nhud_base.h"

#include "client/match/match_events.h"
#include "client/net/manager.h"
#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(NHUDBase, void, useUpdate, UpdateTime, isHideOnStart, UiRoot)

void NHUDBase::Show() {
    if (UiRoot) UiRoot->SetActive(true);
}
void NHUDBase::Hide() {
    if (UiRoot) UiRoot->SetActive(false);
}

bool NHUDBase::IsShown() const { return UiRoot && UiRoot->IsLocallyActive(); }

void NHUDBase::OnActivated() {
    if (useUpdate) _coUpdaterCoroutine = RunCoroutine(Updator());
    OnEnabled();
}

void NHUDBase::OnDeactivated() {
    _coUpdaterCoroutine.Stop();
    OnDisabled();
}

Coroutine NHUDBase::Updator() {
    for (;;) {
        co_await Seconds(UpdateTime);
        if (isInitDone) Handler<>(this, &NHUDBase::OnUpdate)();  // an error ends this update only
    }
}

void NHUDBase::Init() {
    if (isInitDone) return;
    AddPacketListner();
    OnInit();
    isInitDone = true;
}

// Whoever has left sees and hears no more of the match, though it still comes.
void NHUDBase::AddListner(const std::string& pkn, HubProxy::OnMessage _callback) {
    const auto take = [this, _callback](HubProxy& hub, const HubMessage& push) {
        if (Owner().IsActive()) _callback(hub, push);
    };
    QivSignalR::Manager::OnSyncAdd(QivSignalR::eHubType::game, pkn, {this, take});
}
