// Runs a controller's states by game time, drawn or not, and moves the objects below it as their clips say.
//
//     animator->Play("Reload");              // current after the next animation step
//     animator->SetBool("Dash", true);
//     if (animator->CurrentState().Is("Idle")) …
//
// Clip events call methods of the components on the animator's object, each once, however long a frame
// takes. What a state that is being left has still to say stays unsaid.
#pragma once

#include <memory>
#include <vector>

#include "engine/animation/animation_component.h"
#include "engine/animation/animation_controller.h"
#include "engine/animation/skeleton.h"
#include "engine/render/renderer.h"

namespace engine {

class Animator : public AnimationComponent {
public:
    static constexpr int kAnyLayer = -1;

    float speed = 1;
    bool animateUnseen = false;  // else it poses only what a camera sees; states and events always run

    // Turns the upper body towards a point. Whoever sets it does so in onLookAt, right before it is used.
    struct LookAt {
        float weight = 0, body = 0, head = 1, eyes = 0;
        float clamp = 0.5f;  // 0: turns all round, 1: not at all
        glm::vec3 position{0, 0, 0};
    };
    LookAt lookAt;
    Signal<> onLookAt;
    std::string bodyBone = "spine", headBone = "head";

    Animator();
    ~Animator() override;
    HAS_FIELDS(Animator)

    std::shared_ptr<AnimationController> controller;                 // code changes it by SetController
    void SetController(std::shared_ptr<AnimationController> other);  // all states and parameters start anew
    void Rebind();                 // all starts anew, and objects added below are found
    void Advance(double seconds);  // 0 counts as an animation step too

    // Paths work too: "Upper.GV_Hit.Hit_Body_Back". `start` is a share of the clip's length.
    void Play(NameHash state, int layer = kAnyLayer, double start = 0);
    bool HasState(NameHash state, int layer = kAnyLayer) const;

    // ---- parameters: 0 or false if there is no such one ----

    const std::vector<StateMachine::Parameter>& Parameters() const;
    float GetFloat(NameHash parameter) const { return Value(parameter); }
    bool GetBool(NameHash parameter) const { return Value(parameter) != 0; }
    void SetFloat(NameHash parameter, float value) { SetValue(parameter, value); }
    void SetBool(NameHash parameter, bool value) { SetValue(parameter, value); }
    void SetTrigger(NameHash parameter) { SetValue(parameter, 1); }  // until a transition uses it

    // ---- what is playing ----

    struct StateInfo {
        const StateMachine::State* state = nullptr;  // none without a controller
        const StateMachine::Layer* layer = nullptr;
        double time = 0;     // in lengths of the clip; grows on past 1
        double seconds = 0;  // the length
        bool Is(NameHash name) const;
    };
    StateInfo CurrentState(int layer = 0) const;
    bool InTransition(int layer = 0) const;
    double TransitionProgress(int layer = 0) const;  // from 0 to 1; 0 when there is none
    ClipList ClipsPlaying(int layer = 0) const;

    int LayerCount() const;
    void SetLayerWeight(int layer, float weight);

    void OnCreated() override;
    void OnDeactivated() override;
    void Step(double seconds) override;

    // Whether the bones stand as this frame's clips say: those that nobody sees keep their old pose.
    bool Posed() const { return posed_; }

private:
    struct Layer;
    struct PendingCall;

    void Prepare();
    void Reset();
    struct StateLocation;
    const Layer* Find(int layer) const;
    StateLocation FindState(NameHash state, int layer) const;
    void Advance(double seconds, bool isFrame);
    void Run(Layer& layer, double seconds, std::vector<PendingCall>& due);
    void Enter(Layer& layer, std::size_t state, double start, double fade, std::vector<PendingCall>& due);
    void AdvanceClip(Layer& layer, double until, std::vector<PendingCall>& due) const;
    bool ConditionsHold(const StateMachine::CompiledTransition& way) const;
    using Weights = std::array<float, StateMachine::kMostBlended>;
    Weights BlendWeights(const Layer& layer, std::size_t state) const;
    double SecondsOf(const Layer& layer, std::size_t state) const;
    void ApplyPose(double seconds);
    void ApplyLookAt();
    bool IsVisible() const;
    float Value(NameHash parameter) const;
    void SetValue(NameHash parameter, float value);

    const AnimationController* prepared_ = nullptr;
    std::vector<float> values_;
    std::vector<Layer> layers_;
    Skeleton skeleton_;
    Ref<SceneObject> body_, head_;
    std::vector<Ref<Renderer>> renderers_;
    bool posed_ = false;
};

}  // namespace engine
