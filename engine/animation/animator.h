// Plays the states of an animation controller, and moves the objects below it as the states' clips say.
//
//     animator->Play("Reload");              // the current state after the next update
//     animator->SetBool("Dash", true);
//     if (animator->CurrentState().Is("Idle")) …
//
// States change and clips call their events even while nobody sees the object. Each event calls a method of
// the components on the animator's object, exactly once, however long a frame takes. If the state changes
// earlier, the rest of its clip's events isn't called.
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
    bool animateWhenInvisible = false;  // poses the bones even if no camera sees the object

    // Turns the upper body and the head towards a point.
    struct LookAt {
        // How far the body and the head turn: 0 not at all, 1 exactly to the point. Both are multiplied by
        // `weight`.
        float weight = 0, bodyWeight = 0, headWeight = 1;
        float maxAngle = 90;  // degrees by which the body and the head can turn, each
        glm::vec3 position{0, 0, 0};
    };
    LookAt lookAt;
    Signal<> onBeforeLookAt;  // called right before lookAt is used, so that handlers can update it
    std::string bodyBone = "spine", headBone = "head";

    Animator();
    ~Animator() override;
    HAS_FIELDS(Animator)

    std::shared_ptr<AnimationController> controller;  // at runtime, change it with SetController()
    // Replaces the controller, and resets all states and parameters.
    void SetController(std::shared_ptr<AnimationController> newController);
    // Resets all states and parameters, and finds the bones again. Call it after
    // adding objects below this one.
    void Rebind();
    // Animates immediately instead of in the next frame. With 0 seconds, no clip advances, but requested
    // states and possible transitions begin, and the bones are posed.
    void UpdateNow(double deltaTime);

    // Starts a state in the next update. Names can contain the layer: "Upper.GV_Hit.Hit_Body_Back".
    // `normalisedStartTime` is a fraction of the clip's length.
    void Play(NameHash state, int layer = kAnyLayer, double normalisedStartTime = 0);
    bool HasState(NameHash state, int layer = kAnyLayer) const;

    // ---- parameters: a missing one reads as 0 or false ----

    const std::vector<StateMachine::Parameter>& Parameters() const;
    float GetFloat(NameHash parameter) const { return GetValue(parameter); }
    bool GetBool(NameHash parameter) const { return GetValue(parameter) != 0; }
    void SetFloat(NameHash parameter, float value) { SetValue(parameter, value); }
    void SetBool(NameHash parameter, bool value) { SetValue(parameter, value); }
    void SetTrigger(NameHash parameter) { SetValue(parameter, 1); }  // set until it causes a transition

    // ---- the current state of each layer ----

    struct StateInfo {
        const StateMachine::State* state = nullptr;  // null without a controller
        const StateMachine::Layer* layer = nullptr;
        double normalisedTime = 0;  // how often the clip has played since the state began: 0.5 is half of it
        double duration = 0;        // the length of the clip at the state's speed
        bool Is(NameHash name) const;
    };
    StateInfo CurrentState(int layer = 0) const;
    bool InTransition(int layer = 0) const;
    double TransitionProgress(int layer = 0) const;  // from 0 to 1; 0 without a transition
    ClipList ClipsPlaying(int layer = 0) const;

    int LayerCount() const;
    void SetLayerWeight(int layer, float weight);

    void OnCreated() override;
    void OnDeactivated() override;
    void Update(double deltaTime) override;

    // Whether the last update has posed the bones. While no camera sees the object, the bones keep their
    // pose.
    bool HasPosedBones() const { return hasPosedBones_; }

private:
    struct Layer;
    struct LayerPose;
    struct PendingCallback;
    struct StateLocation;
    struct NextTransition;
    using PendingCallbacks = std::vector<PendingCallback>;
    using BlendWeights = std::array<float, StateMachine::kMaxBlendedClips>;

    void RebindIfControllerChanged();
    void Reset();
    void WarnIfStateBehaviourIsMissing(const Layer& layer) const;

    const Layer* FindLayer(int layer) const;
    StateLocation FindState(NameHash state, int layer) const;
    float GetValue(NameHash parameter) const;
    void SetValue(NameHash parameter, float value);

    double AnimationTime(double deltaTime) const;
    void RunCallbacks(const PendingCallbacks& callbacks);
    void AdvanceLayer(Layer& layer, double deltaTime, PendingCallbacks& callbacks);
    void EnterPendingState(Layer& layer, PendingCallbacks& callbacks);
    bool AdvanceTransition(Layer& layer, double& updateSecondsLeft, PendingCallbacks& callbacks);
    bool AdvanceState(Layer& layer, double& updateSecondsLeft, PendingCallbacks& callbacks);
    NextTransition FindNextTransition(const Layer& layer, double updateSecondsLeft) const;
    double NormalisedTimeAt(const NextTransition& next, const Layer& layer) const;
    void AdvanceTimeTo(Layer& layer, double newNormalisedTime, PendingCallbacks& callbacks) const;
    void CollectClipEvents(Layer& layer, double previousNormalisedTime, PendingCallbacks& callbacks) const;
    const std::shared_ptr<AnimationClip>& MainClip(const Layer& layer) const;
    void EnterState(Layer& layer, std::size_t state, double normalisedStartTime, double transitionSeconds,
                    PendingCallbacks& callbacks);
    void AddStateEnteredCallback(const Layer& layer, std::size_t state, PendingCallbacks& callbacks) const;
    bool AreConditionsTrue(const StateMachine::ResolvedTransition& transition) const;
    void ResetTriggers(const StateMachine::ResolvedTransition& transition);
    BlendWeights ClipWeights(const Layer& layer, std::size_t stateIndex) const;
    double StateDuration(const Layer& layer, std::size_t stateIndex) const;
    double MeanClipDuration(const Layer& layer, std::size_t stateIndex) const;
    void RunCallback(const PendingCallback& callback);

    bool IsVisible() const;
    void PoseBonesIfVisible(double animationTime);
    void AdvanceFades(double deltaTime);
    void PoseBones();
    void SampleClipsInto(LayerPose& layerPose, const Layer& layer) const;
    void BlendClipIntoPose(std::size_t clipIndex, double normalisedTime, float weight,
                           LayerPose& layerPose) const;
    void ApplyLookAt();
    glm::vec3 TurnToLookAtPoint(const Ref<SceneObject>& bone, float boneWeight,
                                const glm::vec3& forward) const;

    const AnimationController* boundController_ = nullptr;  // the controller that the members below belong to
    std::vector<float> parameterValues_;                    // in the order of Parameters()
    std::vector<Layer> layers_;
    Skeleton skeleton_;
    Ref<SceneObject> body_, head_;
    std::vector<Ref<Renderer>> renderers_;
    bool hasPosedBones_ = false;
};

}  // namespace engine
