#include "client/core/ui/sub_loading.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "engine/core/global_objects.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/label.h"
#include "engine/ui/tweens.h"

using namespace engine;

FIELDS(SubLoading, void, _leave)
METHODS(SubLoading, Leave, OnBack)
REGISTER_COMPONENT(SubLoading)

// Why the overlay is visible.
struct SubLoading::Reason {
    std::string text;
    bool isReconnecting = false;

    bool operator==(const Reason&) const = default;
};

// Everything that the client is waiting for, and what the player sees of it.
struct SubLoading::State {
    std::vector<std::weak_ptr<const Reason>> activeReasons;  // expire when their handles are released
    std::optional<Reason> shownReason;
    Ref<SceneObject> overlay;  // deleted with its scene

    static State& Instance() { return GlobalObjects::Get<State>(); }

    Handle AddReason(Reason reason) {
        const auto handle = std::make_shared<const Reason>(std::move(reason));
        activeReasons.push_back(handle);
        return handle;
    }

    // A lost connection comes before all other reasons, because these can't end without a connection.
    std::optional<Reason> MostImportantReason() {
        std::erase_if(activeReasons, [](const auto& reason) { return reason.expired(); });
        if (activeReasons.empty()) return std::nullopt;
        const auto isReconnecting = [](const auto& reason) { return reason.lock()->isReconnecting; };
        const auto reconnecting = std::ranges::find_if(activeReasons, isReconnecting);
        return *(reconnecting == activeReasons.end() ? activeReasons.front() : *reconnecting).lock();
    }

    void HideIfShown() {
        if (!shownReason) return;
        shownReason.reset();
        if (overlay) HideOverlay(*overlay);
    }
};

SubLoading::Handle SubLoading::Show(const std::string& text) { return State::Instance().AddReason({text}); }
SubLoading::Handle SubLoading::ShowReconnecting() {
    return State::Instance().AddReason({"Reconnecting!!!", true});
}

// Drops all reasons to show the overlay, so that the next Update() hides it. Callers that still hold a handle
// can release it as usual.
void SubLoading::ClearReasons() { State::Instance().activeReasons.clear(); }

bool SubLoading::IsVisible() { return State::Instance().shownReason.has_value(); }

// Shows the loading overlay while the player has to wait, with the most important reason.
void SubLoading::Update() {
    State& state = State::Instance();
    const auto reason = state.MostImportantReason();
    if (!reason) return state.HideIfShown();
    if (!state.overlay) {  // each scene needs its own
        state.overlay = CreateOverlay();
        state.shownReason.reset();
    }
    if (state.shownReason == reason) return;
    state.shownReason = reason;
    if (state.overlay) ShowReason(*state.overlay, *reason);
}

// Creates the overlay in the current scene. Logs an error and returns null if that fails.
Ref<SceneObject> SubLoading::CreateOverlay() {
    const auto layout = Bundle::BuiltIn().Find<Template>("subloading");
    auto overlay = layout ? layout->Copy(World::current->Scene().FindDescendant("UI Root")) : nullptr;
    if (!overlay) QivLog::LogError("[ QivClient ] SubloadingTest. subloading gameobject is null");
    return overlay;
}

// Prepares the overlay's animation to fade from the current opacity to another one. The caller starts it.
// Logs an error and returns null if the overlay has no animation.
Ref<AlphaTween> SubLoading::PrepareFade(const SceneObject& overlay, float opacity) {
    const auto fade = overlay.Get<AlphaTween>();
    if (!fade) {
        QivLog::LogError("[ QivClient ] SubloadingTest. tweenAlpha is null");
        return nullptr;
    }
    fade->from = fade->Value();
    fade->to = opacity;
    fade->finished.Clear();
    return fade;
}

// Covers the screen with the overlay, which tells the player the reason for waiting. While a connection is
// being restored, the player can also return to the login, because nobody knows how long that takes.
void SubLoading::ShowReason(SceneObject& overlay, const Reason& reason) {
    const auto fade = PrepareFade(overlay, 1);
    if (!fade) return;
    if (const auto subLoading = overlay.Get<SubLoading>())
        subLoading->OfferReturnToLogin(reason.isReconnecting);
    overlay.SetActive(true);
    if (const auto label = overlay.FindInDescendants<Label>()) label->text = reason.text;
    fade->Restart();
}

// Fades the overlay out, and deactivates it afterwards, so that the player can touch the screen again.
void SubLoading::HideOverlay(SceneObject& overlay) {
    const auto fade = PrepareFade(overlay, 0);
    if (!fade) return;
    if (const auto subLoading = overlay.Get<SubLoading>()) subLoading->OfferReturnToLogin(false);
    fade->finished.Set({&overlay, [&overlay] { overlay.SetActive(false); }});
    fade->Restart();
}

// Shows the button that leads to the login, or hides it. The button appears after a delay, because most
// connections are restored before that.
void SubLoading::OfferReturnToLogin(bool isOffered) {
    constexpr double kDelay = 3;  // seconds
    _showButtonLater.Stop();
    if (!_leave) return;
    _leave->SetActive(false);
    if (isOffered) _showButtonLater = CallLater(kDelay, {this, [this] { _leave->SetActive(true); }});
}

void SubLoading::Leave() {
    if (const auto client = Define::QivClient()) client->ReturnToLogin();
}

void SubLoading::OnBack() {
    if (const auto client = Define::QivClient(); client && !client->IsStart) Leave();
}
