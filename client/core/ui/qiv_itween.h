// Moves and scales objects along curves that overshoot or bounce. The client object runs it, so that a change
// of scene doesn't stop it.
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

    static void Initalize();

    // These answer a handle that doesn't run when there is no client object to run it.
    static engine::CoroutineHandle ITweenScaleTo(Target targetObj, glm::vec3 scale, float waitTime,
                                                 QivEaseType EaseType);
    static engine::CoroutineHandle ITweenMoveTo(Target targetObj, glm::vec3 pos, float waitTime,
                                                QivEaseType EaseType);
    static engine::CoroutineHandle ITweenPositionTo(Target targetObj, glm::vec3 pos, float waitTime,
                                                    QivEaseType EaseType);  // within its parent
    static engine::CoroutineHandle ITweenMoveTo_AnchoredPos(engine::Ref<engine::Widget> targetObj,
                                                            glm::vec2 pos, float waitTime,
                                                            QivEaseType EaseType);

    static void Stop(const Target& targetObj);  // all that move or scale it

    // How much of the way is done after this part of the time.
    static float EasedProgress(QivEaseType type, float part);

private:
    using Setter = std::function<void(const glm::vec3&)>;
    static engine::CoroutineHandle Start(const Target& target, glm::vec3 from, glm::vec3 to, float waitTime,
                                         QivEaseType EaseType, Setter place);
    static engine::Coroutine Run(Target target, glm::vec3 from, glm::vec3 to, float waitTime,
                                 QivEaseType EaseType, Setter place);
};
