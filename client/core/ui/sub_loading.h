// A loading overlay with a message. It covers the screen and takes all touches while the client waits for
// something, also when the scene changes meanwhile.
//
//     // The overlay stays until _loading is reset or destroyed:
//     _loading = SubLoading::Show(UILabelEx::GetString(text_id::kLoading));
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "engine/core/coroutine.h"
#include "engine/scene/component.h"

namespace engine {
class AlphaTween;
}

class SubLoading : public engine::Component {
public:
    using Handle = std::shared_ptr<const void>;

    engine::Ref<engine::SceneObject> _leave;  // button that leads to the login
    HAS_FIELDS(SubLoading)

    // The overlay stays until all handles are released.
    [[nodiscard]] static Handle Show(const std::string& text);
    // For a lost connection that is being restored. Restoring it may take long, so the overlay also offers a
    // button that leads to the login.
    [[nodiscard]] static Handle ShowReconnecting();
    // Makes all handles ineffective, so that the next Update() hides the overlay.
    static void ClearReasons();
    static void Update();  // has to be called in each frame
    static bool IsVisible();

    void Leave();   // returns to the login
    void OnBack();  // handles the back key: leaves, except in a match, where that key opens the menu

private:
    struct Reason;
    struct State;

    static engine::Ref<engine::SceneObject> CreateOverlay();
    static engine::Ref<engine::AlphaTween> PrepareFade(const engine::SceneObject& overlay, float opacity);
    static void ShowReason(engine::SceneObject& overlay, const Reason& reason);
    static void HideOverlay(engine::SceneObject& overlay);
    void OfferReturnToLogin(bool isOffered);

    engine::CoroutineHandle _showButtonLater;
};
