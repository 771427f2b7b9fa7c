// The veil over everything while the program waits. Whoever waits holds it, and it says what for, from scene
// to scene:
//
//     _loading = SubLoading::HoldFor(UILabelEx::GetString(1200));  // until _loading is reset or gone
#pragma once

#include <memory>
#include <string>

#include "engine/core/coroutine.h"
#include "engine/scene/component.h"

class SubLoading : public engine::Component {
public:
    using Handle = std::shared_ptr<const void>;

    engine::Ref<engine::SceneObject> _leave;
    HAS_FIELDS(SubLoading)

    [[nodiscard]] static Handle Show(const std::string& text);
    // For a line that is being mended. That may take long, so the veil offers a way out, which works although
    // nothing else does.
    [[nodiscard]] static Handle ShowReconnecting();
    static void Clear();   // frees the player, whoever still waits
    static void Update();  // in each frame
    static bool IsVisible();

    void Leave();   // to the login
    void OnBack();  // the back key: the same, but in a match it is pressed for the menu

private:
    struct Reason;
    struct State;

    void ShowLeaveButton(bool offers);

    engine::CoroutineHandle _offer;
};
