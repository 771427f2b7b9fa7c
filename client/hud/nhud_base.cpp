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

// Calls OnUpdate every UpdateTime seconds.
Coroutine NHUDBase::Updator() {
    for (;;) {
        co_await Seconds(UpdateTime);
        // Called through a handler, which catches exceptions: an error in one update doesn't stop the next.
        if (isInitDone) Handler<>(this, &NHUDBase::OnUpdate)();
    }
}

void NHUDBase::Init() {
    if (isInitDone) return;
    AddPacketListner();
    OnInit();
    isInitDone = true;
}

// Binds a handler for a message of the match server. An inactive element ignores its messages, because they
// still arrive for a moment after the player has left the match.
void NHUDBase::AddListner(const std::string& messageName, HubProxy::OnMessage callback) {
    const auto onMessage = [this, callback](HubProxy& hub, const HubMessage& message) {
        if (Owner().IsActive()) callback(hub, message);
    };
    QivSignalR::Manager::OnSyncAdd(QivSignalR::eHubType::game, messageName, {this, onMessage});
}
