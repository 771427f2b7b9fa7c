// Moves and scales objects over time, along curves that can overshoot or bounce. The client object runs the
// animations, so that a change of scene doesn't stop them.
//
//     QivItween::ITweenScaleTo(badge, {2, 2, 2}, 0.4f, QivEaseType::EaseType_EaseOutBack);
#pragma once

#include <functional>

#include "engine/scene/scene_object.h"
#include "engine/ui/widget.h"

enum class QivEaseType : int {
    EaseType_LinearTween,
    EaseType_EaseOutBack,
    EaseType_EaseOutBounce,
    EaseType_Max
};

class QivItween {
public:
    using Target = engine::Ref<engine::SceneObject>;

    static void Initalize();  // clears the list of animations; none may be running

    // `duration` is in seconds. If there is no client object, nothing happens, and the returned
    // handle isn't running.
    static engine::CoroutineHandle ITweenScaleTo(Target target, glm::vec3 scale, float duration,
                                                 QivEaseType easing);
    static engine::CoroutineHandle ITweenMoveTo(Target target, glm::vec3 position, float duration,
                                                QivEaseType easing);
    static engine::CoroutineHandle ITweenPositionTo(Target target, glm::vec3 position, float duration,
                                                    QivEaseType easing);  // `position` is local
    static engine::CoroutineHandle ITweenMoveTo_AnchoredPos(engine::Ref<engine::Widget> target,
                                                            glm::vec2 position, float duration,
                                                            QivEaseType easing);

    static void Stop(const Target& target);  // stops all animations of the object

    // How far an animation with this easing has come after a fraction of its duration: 0 is the start value,
    // 1 the end value.
    static float EasedProgress(QivEaseType type, float timeFraction);

private:
    using Setter = std::function<void(const glm::vec3&)>;  // gives the target a position or scale
    static engine::CoroutineHandle Start(const Target& target, glm::vec3 from, glm::vec3 to, float duration,
                                         QivEaseType easing, Setter apply);
    static engine::Coroutine Run(Target target, glm::vec3 from, glm::vec3 to, float duration,
                                 QivEaseType easing, Setter apply);
};
