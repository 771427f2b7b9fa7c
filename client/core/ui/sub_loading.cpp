#include "client/core/ui/sub_loading.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(SubLoading, void, _leave)
METHODS(SubLoading, Leave, OnBack)
REGISTER_COMPONENT(SubLoading)

void SubLoading::OfferWayOut(bool offers) {
    constexpr double kPatience = 3;  // seconds: most lines are back by then
    _offer.Stop();
    if (!_leave) return;
    _leave->SetActive(false);
    if (offers) _offer = CallLater(kPatience, {this, [this] { _leave->SetActive(true); }});
}

void SubLoading::Leave() {
    if (const auto client = Define::QivClient()) client->ReturnToLogin();
}

void SubLoading::OnBack() {
    if (const auto client = Define::QivClient(); client && !client->IsStart) Leave();
}
