#include "engine/animation/animator.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "engine/scene/world.h"

namespace engine {

FIELDS(Animator, void, controller, speed, animateWhenInvisible, bodyBone, headBone)
REGISTER_COMPONENT(Animator)

namespace {

using BonePose = AnimationClip::BonePose;

constexpr int kMaxStateChanges = 16;         // per step, in case states without length lead to each other
constexpr float kWeightFadeSeconds = 0.15f;  // for a layer's weight to change from 0 to 1
constexpr double kRoundingError = 1e-9;      // seconds

}  // namespace

// What a layer is playing. Times are counted in lengths of the state's clip: at 1.5, the clip has played one
// and a half times.
struct Animator::Layer {
    struct Request {
        std::size_t state = 0;
        double start = 0;
    };

    const StateMachine::Layer* definition;
    const StateMachine::CompiledLayer* compiled;
    float weight;

    std::size_t state = 0;
    double time = 0;
    // During a cross-fade, both states play, and the next one already counts as the active state.
    bool isFading = false;
    std::size_t nextState = 0;
    double nextTime = 0;
    double fadeDuration = 0, fadeTime = 0;  // the cross-fade's length, and how many seconds have passed

    bool isFirstStep = false;  // the events at the very start of the active state's clip are still due
    std::optional<Request> request = Request();  // the state that begins in the next step
    long requestFrame = 0;                       // the number of the frame in which it was requested

    // The bones' poses after the last step. They take some time to follow a changed weight and a new state.
    // Only the active state's clip moves the bones, even in a cross-fade. After a change of state, they move
    // smoothly from `poseBeforeState` to that clip.
    float shownWeight = weight;                         // moves towards `weight`
    double poseChangeDuration = 0, poseChangeTime = 0;  // length of the smooth movement, and the time passed
    std::vector<BonePose> pose{}, poseBeforeState{};
    std::vector<char> movesBone{}, movedBoneBeforeState{};

    std::size_t ActiveState() const { return isFading ? nextState : state; }
    double ActiveTime() const { return isFading ? nextTime : time; }
    void StartPoseChange(double duration);
    void BlendInto(std::vector<BonePose>& lowerPose, const LayerPose& sampled, double seconds);
};

// The bones' poses by the clips of a single layer. Bones with weight 0 aren't moved by that layer.
struct Animator::LayerPose {
    std::vector<BonePose> bones;
    std::vector<float> weights;
};

struct Animator::StateLocation {
    std::size_t layer = 0, state = 0;
    bool isFound = false;
};

// A clip's event, or a call of a state behaviour. They wait until all layers have advanced, because the
// called code may change or destroy the animator.
struct Animator::PendingCall {
    std::shared_ptr<AnimationClip> clip{};  // keeps the event alive
    const AnimationClip::Event* event = nullptr;
    StateBehaviour behaviour = nullptr;
    int kind = 0;
};

Animator::Animator() : AnimationComponent(Phase::PlayClips) {}
Animator::~Animator() = default;

// ---- the controller ----

void Animator::SetController(std::shared_ptr<AnimationController> newController) {
    controller = std::move(newController);
    Rebind();
}

void Animator::Rebind() {
    boundController_ = nullptr;
    BindController();
}

// Does nothing unless the controller has changed. Layouts and copies set the field without SetController().
void Animator::BindController() {
    if (controller.get() == boundController_) return;
    boundController_ = controller.get();
    skeleton_.Bind(Owner(), controller ? controller->Clips() : ClipList());
    body_ = Owner().FindDescendant(bodyBone);
    head_ = Owner().FindDescendant(headBone);
    renderers_ = Owner().FindAllInDescendants<Renderer>();
    Reset();
}

// Lets all layers start again in their first state, and gives all parameters their initial values. Needed for
// a new controller, and for objects that a pool uses again.
void Animator::Reset() {
    layers_.clear();
    values_.clear();
    if (!controller) return;
    const StateMachine& machine = controller->Machine();
    for (const auto& parameter : machine.parameters_) values_.push_back(parameter.value);
    for (std::size_t i = 0; i < machine.layers_.size(); ++i) {
        const StateMachine::Layer& definition = machine.layers_[i];
        const StateMachine::CompiledLayer& compiled = machine.compiledLayers_[i];
        layers_.push_back({.definition = &definition, .compiled = &compiled, .weight = definition.weight});
        layers_.back().requestFrame = World::current->clock.frameNumber;
        if (!definition.entered.empty() && !compiled.onStateEntered)
            World::current->Log(this, "no state behaviour called " + definition.entered);
    }
}

void Animator::OnCreated() { BindController(); }

// An animator that is only disabled continues later. If its object is deactivated, it starts from the
// beginning, because pools reuse such objects.
void Animator::OnDeactivated() {
    AnimationComponent::OnDeactivated();
    if (!Owner().IsActive()) Reset();
}

// ---- states and parameters ----

const Animator::Layer* Animator::FindLayer(int layer) const {
    return layer >= 0 && layer < LayerCount() ? &layers_[static_cast<std::size_t>(layer)] : nullptr;
}

Animator::StateLocation Animator::FindState(NameHash state, int layer) const {
    for (std::size_t i = 0; i < layers_.size(); ++i) {
        if (layer != kAnyLayer && i != static_cast<std::size_t>(layer)) continue;
        const auto& indices = layers_[i].compiled->stateIndices;
        const auto found = indices.find(state.value);
        if (found != indices.end()) return {i, found->second, true};
    }
    return {};
}

// Requests a state for the next animation step. A missing state is only logged, because it is a mistake in
// the content, and the game can go on.
void Animator::Play(NameHash state, int layer, double start) {
    BindController();
    if (!controller || state == "") return;
    const StateLocation location = FindState(state, layer);
    if (!location.isFound) {
        const std::string name = state.text.empty() ? std::to_string(state.value) : std::string(state.text);
        return World::current->Log(this, "no state called " + name);
    }
    Layer& found = layers_[location.layer];
    found.request = {location.state, std::max(start, 0.0)};
    found.requestFrame = World::current->clock.frameNumber;
}

bool Animator::HasState(NameHash state, int layer) const { return FindState(state, layer).isFound; }

const std::vector<StateMachine::Parameter>& Animator::Parameters() const {
    static const std::vector<StateMachine::Parameter> none;
    return controller ? controller->Machine().parameters_ : none;
}

float Animator::GetValue(NameHash parameter) const {
    if (values_.empty()) return 0;
    const auto& hashes = controller->Machine().parameterHashes_;
    const auto found = std::find(hashes.begin(), hashes.end(), parameter.value);
    return found == hashes.end() ? 0 : values_[static_cast<std::size_t>(found - hashes.begin())];
}

void Animator::SetValue(NameHash parameter, float value) {
    BindController();
    if (values_.empty()) return;
    const auto& hashes = controller->Machine().parameterHashes_;
    const auto found = std::find(hashes.begin(), hashes.end(), parameter.value);
    if (found != hashes.end()) values_[static_cast<std::size_t>(found - hashes.begin())] = value;
}

int Animator::LayerCount() const { return static_cast<int>(layers_.size()); }

void Animator::SetLayerWeight(int layer, float weight) {
    BindController();
    if (FindLayer(layer)) layers_[static_cast<std::size_t>(layer)].weight = std::clamp(weight, 0.0f, 1.0f);
}

// Accepts the state's full name, its name with the layer in front, and the part after the last dot.
bool Animator::StateInfo::Is(NameHash name) const {
    if (!state) return false;
    const std::string_view fullName = state->name;
    const std::string_view shortName = fullName.substr(fullName.rfind('.') + 1);
    return name == fullName || name == layer->name + "." + state->name || name == shortName;
}

Animator::StateInfo Animator::CurrentState(int layer) const {
    const Layer* found = FindLayer(layer);
    if (!found) return {};
    const StateMachine::State& state = found->definition->states[found->state];
    return {&state, found->definition, found->time, StateDuration(*found, found->state)};
}

bool Animator::InTransition(int layer) const {
    const Layer* found = FindLayer(layer);
    return found && found->isFading;
}

double Animator::TransitionProgress(int layer) const {
    const Layer* found = FindLayer(layer);
    return found && found->isFading ? found->fadeTime / found->fadeDuration : 0;
}

// Returns the clips of a layer's current state, from which the game tells what a character is doing. Of a
// state that blends several clips, those that can hardly be seen are left out.
ClipList Animator::ClipsPlaying(int layer) const {
    constexpr float kMinWeight = 0.01f;
    const Layer* found = FindLayer(layer);
    if (!found) return {};
    ClipList playing;
    const std::vector<std::size_t>& clips = found->compiled->states[found->state].clips;
    const BlendWeights weights = ClipWeights(*found, found->state);
    for (std::size_t i = 0; i < clips.size(); ++i)
        if (weights[i] > kMinWeight) playing.push_back(controller->Clips()[clips[i]]);
    return playing;
}

// Returns how much each clip of a state counts. All weights together are 1. If the state blends clips, those
// whose x and y are near the current values of the state's two parameters have the greatest weights.
Animator::BlendWeights Animator::ClipWeights(const Layer& layer, std::size_t state) const {
    const StateMachine::CompiledState& compiled = layer.compiled->states[state];
    const std::vector<StateMachine::Blend>& blend = layer.definition->states[state].blend;
    BlendWeights weights{1};  // the result for a single clip
    float sum = 0;
    for (std::size_t i = 0; i < blend.size(); ++i) {
        const float x = values_[compiled.xParameter] - blend[i].x;
        const float y = values_[compiled.yParameter] - blend[i].y;
        const float squaredDistance = x * x + y * y + 1e-4f;  // never 0, because it is a divisor
        weights[i] = 1 / (squaredDistance * squaredDistance);
        sum += weights[i];
    }
    for (std::size_t i = 0; i < blend.size(); ++i) weights[i] /= sum;
    return weights;
}

// Returns how many seconds the clip of a state takes at the state's speed. If the state blends several clips,
// the result is their weighted average.
double Animator::StateDuration(const Layer& layer, std::size_t state) const {
    const std::vector<std::size_t>& stateClips = layer.compiled->states[state].clips;
    const ClipList& clips = controller->Clips();
    double clipDuration = 0;
    if (stateClips.size() == 1) {
        clipDuration = clips[stateClips[0]]->seconds;
    } else {
        const BlendWeights weights = ClipWeights(layer, state);
        for (std::size_t i = 0; i < stateClips.size(); ++i)
            clipDuration += weights[i] * clips[stateClips[i]]->seconds;
    }
    const double speed = layer.definition->states[state].speed;
    return speed > 0 ? clipDuration / speed : std::numeric_limits<double>::infinity();
}

// ---- time ----

void Animator::Step(double seconds) { Advance(seconds, true); }
void Animator::Advance(double seconds) { Advance(seconds, false); }

// Advances all layers, poses the bones, and then calls the clips' events. `isFrame` is false if other code
// calls Advance() between the regular steps.
void Animator::Advance(double seconds, bool isFrame) {
    BindController();
    hasPosedBones_ = false;
    if (!controller) return;
    seconds = std::max(seconds * speed, 0.0);
    PendingCalls calls;
    for (Layer& layer : layers_) {
        // This frame's time has passed before a state was requested in it, so the new state shows its first
        // pose.
        const bool isNewRequest = isFrame && layer.requestFrame == World::current->clock.frameNumber;
        AdvanceLayer(layer, isNewRequest ? 0 : seconds, calls);
    }
    if (IsVisible()) {
        ApplyPose(seconds);
        ApplyLookAt();
        hasPosedBones_ = true;
    }
    const Ref<Animator> self = this;  // becomes null if one of the calls destroys the animator
    for (const PendingCall& call : calls) {
        if (!self) return;
        Call(call);
    }
}

void Animator::Call(const PendingCall& call) {
    if (call.event)
        CallMethod(Owner(), call.event->method, call.event->arguments);
    else
        Handler<>(this, [&] { call.behaviour(*this, call.kind); })();  // logs exceptions
}

// Moves a layer on by this time, from state to state. Events and state behaviours that become due are only
// added to `calls`: they run when all layers have been posed, because they may destroy the animator.
void Animator::AdvanceLayer(Layer& layer, double seconds, PendingCalls& calls) {
    if (layer.request) {
        const Layer::Request request = *layer.request;
        layer.request.reset();
        EnterState(layer, request.state, request.start, 0, calls);
    }
    // When a state or a cross-fade ends within the step, the next one gets the rest of the time.
    for (int change = 0; change < kMaxStateChanges; ++change) {
        const bool hasChanged =
            layer.isFading ? AdvanceFade(layer, seconds, calls) : AdvanceState(layer, seconds, calls);
        if (!hasChanged) return;
    }
}

// Advances both states of a cross-fade, and reduces `seconds` by the time that it uses. Returns
// whether the fade has ended.
bool Animator::AdvanceFade(Layer& layer, double& seconds, PendingCalls& calls) {
    const double step = std::min(seconds, layer.fadeDuration - layer.fadeTime);
    AdvanceClip(layer, layer.nextTime + step / StateDuration(layer, layer.nextState), calls);
    seconds -= step;
    layer.time += step / StateDuration(layer, layer.state);
    layer.fadeTime += step;
    if (layer.fadeTime < layer.fadeDuration - kRoundingError) return false;
    layer.isFading = false;
    layer.state = layer.nextState;
    layer.time = layer.nextTime;
    return true;
}

// Advances the current state until its first possible transition, and reduces `seconds` by the time that it
// uses. Returns whether the state has changed. A transition is possible when its conditions are true and the
// clip has reached its exit time. Of several, the earliest wins, and then the first in the list.
bool Animator::AdvanceState(Layer& layer, double& seconds, PendingCalls& calls) {
    const double duration = StateDuration(layer, layer.state);
    const StateMachine::CompiledTransition* transition = nullptr;
    double step = seconds;
    for (const auto& candidate : layer.compiled->states[layer.state].transitions) {
        const double secondsUntilExit =
            candidate.exitTime > layer.time ? (candidate.exitTime - layer.time) * duration : 0;
        const bool isInTime = secondsUntilExit <= step + kRoundingError;
        const bool isEarliest = !transition || secondsUntilExit < step;
        if (!isInTime || !isEarliest || !AreConditionsTrue(candidate)) continue;
        transition = &candidate;
        step = std::min(secondsUntilExit, step);
    }
    // The exit time itself is used, because rounding errors could make the clip stop just before it.
    const bool endsAtExitTime = transition && transition->exitTime > layer.time;
    AdvanceClip(layer, endsAtExitTime ? transition->exitTime : layer.time + step / duration, calls);
    seconds -= step;
    if (!transition) return false;
    ResetTriggers(*transition);
    EnterState(layer, transition->state, 0, transition->fadeSeconds, calls);
    return true;
}

// Resets the triggers that have caused a transition, so that each causes only one.
void Animator::ResetTriggers(const StateMachine::CompiledTransition& transition) {
    for (const auto& condition : transition.conditions)
        if (Parameters()[condition.parameter].type == StateMachine::Parameter::Type::Trigger)
            values_[condition.parameter] = 0;
}

// Starts a cross-fade to the state, or changes to it immediately if `fadeSeconds` is 0. An unfinished
// cross-fade is skipped. The state's clip begins at `start`, where 0.5 is the middle of the clip. The layer's
// state behaviour is called later, with the other `calls`.
void Animator::EnterState(Layer& layer, std::size_t state, double start, double fadeSeconds,
                          PendingCalls& calls) {
    if (layer.isFading) {
        layer.state = layer.nextState;
        layer.time = layer.nextTime;
    }
    layer.isFading = fadeSeconds > 0;
    layer.fadeDuration = fadeSeconds;
    layer.fadeTime = 0;
    if (layer.isFading) {
        layer.nextState = state;
        layer.nextTime = start;
    } else {
        layer.state = state;
        layer.time = start;
    }
    layer.isFirstStep = true;

    const StateMachine::State& definition = layer.definition->states[state];
    if (layer.compiled->onStateEntered && definition.kind != StateMachine::State::kNoKind)
        calls.push_back({.behaviour = layer.compiled->onStateEntered, .kind = definition.kind});

    // The new clip moves the bones from now on, also in a cross-fade, and they get some time to follow it.
    const double poseChangeSeconds = std::max<double>(definition.ease, fadeSeconds);
    layer.StartPoseChange(poseChangeSeconds);
}

// Lets the bones move smoothly from their current pose to that of a new state. In the layer's first step
// there is no such pose yet, so they get the new one at once.
void Animator::Layer::StartPoseChange(double duration) {
    const bool hasPose = !pose.empty();
    poseChangeDuration = hasPose ? duration : 0;
    poseChangeTime = 0;
    poseBeforeState = pose;
    movedBoneBeforeState = movesBone;
}

// Moves the active state to the new time, and collects the events of its clip on the way. If the state blends
// several clips, only the one with the greatest weight calls its events.
void Animator::AdvanceClip(Layer& layer, double newTime, PendingCalls& calls) const {
    double& time = layer.isFading ? layer.nextTime : layer.time;
    const double previousTime = time;
    time = newTime;

    const std::vector<std::size_t>& stateClips = layer.compiled->states[layer.ActiveState()].clips;
    std::size_t mainClip = 0;
    if (stateClips.size() > 1) {
        const BlendWeights weights = ClipWeights(layer, layer.ActiveState());
        mainClip = static_cast<std::size_t>(
            std::max_element(weights.begin(), weights.begin() + stateClips.size()) - weights.begin());
    }
    const auto& clip = controller->Clips()[stateClips[mainClip]];
    for (const auto* event :
         clip->EventsBetween(previousTime * clip->seconds, newTime * clip->seconds, layer.isFirstStep))
        calls.push_back({.clip = clip, .event = event});
    layer.isFirstStep = false;
}

// Whether the parameters fulfil all conditions of a transition.
bool Animator::AreConditionsTrue(const StateMachine::CompiledTransition& transition) const {
    using Test = StateMachine::Condition::Test;
    const auto isTrue = [&](const StateMachine::Condition& condition) {
        const float value = values_[condition.parameter];
        switch (condition.test) {
            case Test::IsTrue:
                return value != 0;
            case Test::IsFalse:
                return value == 0;
            case Test::IsGreater:
                return value > condition.value;
            case Test::IsLess:
                return value < condition.value;
            case Test::IsEqual:
                return value == condition.value;
            case Test::IsDifferent:
                return value != condition.value;
        }
        return false;
    };
    return std::all_of(transition.conditions.begin(), transition.conditions.end(), isTrue);
}

// ---- poses ----

bool Animator::IsVisible() const {
    return animateWhenInvisible || renderers_.empty() ||
           std::any_of(renderers_.begin(), renderers_.end(),
                       [](const Ref<Renderer>& renderer) { return renderer && renderer->IsVisible(); });
}

// Blends the layer's clips into the pose of the layers below it, and keeps the result as the layer's pose.
// After a change of state, the bones move smoothly from the pose that they had before.
void Animator::Layer::BlendInto(std::vector<BonePose>& lowerPose, const LayerPose& sampled, double seconds) {
    const std::size_t boneCount = lowerPose.size();
    pose.resize(boneCount);
    poseBeforeState.resize(boneCount);
    movesBone.resize(boneCount);
    movedBoneBeforeState.resize(boneCount);

    poseChangeTime += seconds;
    const auto progress =
        static_cast<float>(poseChangeDuration > 0 ? std::min(poseChangeTime / poseChangeDuration, 1.0) : 1);
    const float smoothProgress = progress * progress * (3 - 2 * progress);  // starts and ends slowly
    const bool isChanging = progress < 1;
    for (std::size_t bone = 0; bone < boneCount; ++bone) {
        BonePose& result = lowerPose[bone];
        const bool isMoved = sampled.weights[bone] > 0;
        const bool wasMoved = isChanging && movedBoneBeforeState[bone];
        if (isMoved)
            result =
                BlendPoses(result, sampled.bones[bone], std::min(sampled.weights[bone], 1.0f) * shownWeight);
        if (isChanging && (isMoved || wasMoved))
            result = BlendPoses(poseBeforeState[bone], result, smoothProgress);
        pose[bone] = result;
        movesBone[bone] = isMoved || wasMoved;
    }
}

// Moves the bones as the clips of all layers say. Each layer is blended over the layers below it. `seconds`
// is the time since the last pose.
void Animator::ApplyPose(double seconds) {
    // The clips of an OverrideController can be replaced at any time.
    if (!skeleton_.IsBoundTo(controller->Clips())) skeleton_.Bind(Owner(), controller->Clips());
    const std::size_t boneCount = skeleton_.Size();
    std::vector<BonePose> pose(boneCount);
    LayerPose sampled{std::vector<BonePose>(boneCount), std::vector<float>(boneCount)};
    for (Layer& layer : layers_) {
        const float maxWeightChange = static_cast<float>(seconds) / kWeightFadeSeconds;
        layer.shownWeight += std::clamp(layer.weight - layer.shownWeight, -maxWeightChange, maxWeightChange);
        SampleClips(layer, sampled);
        layer.BlendInto(pose, sampled, seconds);
    }
    for (std::size_t bone = 0; bone < boneCount; ++bone) skeleton_.SetBonePose(bone, pose[bone]);
}

// Blends the clips of the layer's active state into `sampled`. A bone's weight is the sum of the weights of
// the clips that move it.
void Animator::SampleClips(const Layer& layer, LayerPose& sampled) const {
    constexpr float kMinWeight = 0.001f;
    std::fill(sampled.weights.begin(), sampled.weights.end(), 0.0f);
    const std::vector<std::size_t>& clips = layer.compiled->states[layer.ActiveState()].clips;
    const BlendWeights weights = ClipWeights(layer, layer.ActiveState());
    for (std::size_t i = 0; i < clips.size(); ++i) {
        if (weights[i] * layer.shownWeight < kMinWeight) continue;
        const AnimationClip& clip = *controller->Clips()[clips[i]];
        const double time = clip.TimeInClip(layer.ActiveTime() * clip.seconds);
        const std::vector<std::size_t>& trackBones = skeleton_.TrackBones(clips[i]);
        for (std::size_t track = 0; track < trackBones.size(); ++track) {
            const std::size_t bone = trackBones[track];
            if (bone == Skeleton::kNoBone) continue;
            // The pose is a running average. The first clip's fraction of it is 1, which replaces what an
            // earlier layer has left there.
            sampled.weights[bone] += weights[i];
            sampled.bones[bone] = BlendPoses(sampled.bones[bone], clip.keys[track].Sample(time, clip),
                                             weights[i] / sampled.weights[bone]);
        }
    }
}

// Turns the body towards the point that the character looks at, and then the head by the rest of the angle.
void Animator::ApplyLookAt() {
    if (!onLookAt.IsEmpty()) onLookAt();
    if (!(lookAt.weight > 0)) return;
    glm::vec3 forward = Owner().Global().Forward();
    for (const auto& [bone, weight] : {std::pair(body_, lookAt.body), std::pair(head_, lookAt.head)}) {
        if (!bone || !(weight > 0)) continue;
        const Pose pose = bone->Global();
        const float maxDegrees = 180 * (1 - lookAt.clamp);
        const glm::quat toPoint = RotationTowards(forward, lookAt.position - pose.position, maxDegrees);
        const glm::quat noRotation(1, 0, 0, 0);
        const glm::quat rotation = glm::slerp(noRotation, toPoint, std::min(lookAt.weight * weight, 1.0f));
        bone->SetRotation(rotation * pose.rotation);
        forward = rotation * forward;
    }
}

}  // namespace engine
