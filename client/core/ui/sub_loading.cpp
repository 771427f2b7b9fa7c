#include "client/core/ui/sub_loading.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/label.h"
#include "engine/ui/tweens.h"

using namespace engine;

FIELDS(SubLoading, void, _leave)
METHODS(SubLoading, Leave, OnBack)
REGISTER_COMPONENT(SubLoading)

struct SubLoading::Reason {
    std::string text;
    bool offersWayOut = false;

    bool operator==(const Reason&) const = default;
};

struct SubLoading::State {
    std::vector<std::weak_ptr<const Reason>> activeReasons;
    std::optional<Reason> shownReason;
    Ref<SceneObject> veil;  // of this scene

    static State& Instance() { return ProcessState::Of<State>(); }

    Handle AddReason(Reason reason) {
        const auto hold = std::make_shared<const Reason>(std::move(reason));
        activeReasons.push_back(hold);
        return hold;
    }

    // Without a line nothing else can go on either.
    std::optional<Reason> MostImportantReason() {
        std::erase_if(activeReasons, [](const auto& hold) { return hold.expired(); });
        const auto line =
            std::ranges::find_if(activeReasons, [](const auto& hold) { return hold.lock()->offersWayOut; });
        if (activeReasons.empty()) return std::nullopt;
        return *(line == activeReasons.end() ? activeReasons.front() : *line).lock();
    }
};

SubLoading::Handle SubLoading::Show(const std::string& text) { return State::Instance().AddReason({text}); }
SubLoading::Handle SubLoading::ShowReconnecting() {
    return State::Instance().AddReason({"Reconnecting!!!", true});
}
void SubLoading::Clear() { State::Instance().activeReasons.clear(); }
bool SubLoading::IsVisible() { return State::Instance().shownReason.has_value(); }

void SubLoading::Update() {
    State& state = State::Instance();
    Ref<SceneObject>& veil = state.veil;
    const auto reason = state.MostImportantReason();
    if (std::exchange(state.shownReason, reason) == reason && (veil || !reason)) return;
    if (!veil && !reason) return;  // it went with its scene
    if (!veil)
        if (const auto overlay = Bundle::BuiltIn().Find<Template>("subloading"))
            veil = overlay->Copy(World::current->Scene().Find("UI Root"));
    if (!veil) return QivLog::LogError("[ QivClient ] SubloadingTest. subloading gameobject is null");
    const auto fade = veil->Get<AlphaTween>();
    if (!fade) return QivLog::LogError("[ QivClient ] SubloadingTest. tweenAlpha is null");
    fade->from = fade->Value();
    fade->to = reason ? 1 : 0;
    fade->finished.Clear();
    if (const auto waits = veil->Get<SubLoading>()) waits->ShowLeaveButton(reason && reason->offersWayOut);
    if (reason) {
        veil->SetActive(true);
        if (const auto label = veil->FindInDescendants<Label>()) label->text = reason->text;
    } else {
        fade->finished.Set({&*veil, [veil = veil] { veil->SetActive(false); }});
    }
    fade->Restart();
}

void SubLoading::ShowLeaveButton(bool offers) {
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
