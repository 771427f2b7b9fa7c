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

constexpr float kWeightFadeSeconds = 0.15f;  // for a layer's weight to change from 0 to 1
constexpr double kTimeTolerance = 1e-9;      // seconds by which calculated times may be wrong

// Returns how many seconds a state still plays until the exit time of a transition, or 0 if that time has
// passed. In a loop, an exit time that was reached once also counts as passed in all later repetitions.
double SecondsUntilExit(float normalisedExitTime, double normalisedTime, double stateDuration) {
    const bool isExitAhead = normalisedExitTime > normalisedTime;
    return isExitAhead ? (normalisedExitTime - normalisedTime) * stateDuration : 0;
}

// Returns `updateSecondsLeft` if a transition only misses the end of this update by a rounding error, which
// would delay it until the next update.
double SnapToEndOfUpdate(double secondsUntilExit, double updateSecondsLeft) {
    const bool isJustAfterUpdate =
        secondsUntilExit > updateSecondsLeft && secondsUntilExit <= updateSecondsLeft + kTimeTolerance;
    return isJustAfterUpdate ? updateSecondsLeft : secondsUntilExit;
}

}  // namespace

// What a layer is playing. Normalised times are counted in lengths of the state's clip: at 1.5, the clip has
// played one and a half times.
//
// A change of state has two effects. For the game, a transition begins: the previous state stays the current
// one until the transition has ended. For the bones, a cross-fade begins: only the new state's clip moves
// them from now on, and they move smoothly from their previous pose to that clip.
struct Animator::Layer {
    struct PendingPlay {
        std::size_t state = 0;
        double normalisedStartTime = 0;
    };

    const StateMachine::ResolvedLayer* definition;  // the states and transitions, from the controller
    float weight;

    std::size_t state = 0;
    double normalisedTime = 0;
    // During a transition, both states advance. `nextState` is already the active one: its clip moves the
    // bones, and its events are called.
    bool isInTransition = false;
    std::size_t nextState = 0;
    double nextNormalisedTime = 0;
    double transitionDuration = 0;  // seconds
    double transitionTime = 0;      // seconds of the transition that have passed

    bool mustFireEventsAtClipStart = false;    // the active state hasn't called them yet
    std::optional<PendingPlay> pendingPlay{};  // set by Play(): the state that begins in the next update
    long lastPlayFrame = 0;                    // the number of the frame in which pendingPlay was set

    // Moves towards `weight`, so that the bones don't jump when the game changes the weight.
    float smoothedLayerWeight = weight;
    double crossFadeDuration = 0;  // seconds that the bones' cross-fade takes
    double secondsSinceStateChange = 0;
    // For each bone, its pose after the last update, and the pose from which the current cross-fade began.
    std::vector<BonePose> lastPose{}, previousStatePose{};
    // For each bone, whether this layer moves the bone, and whether the previous state did.
    std::vector<char> isBoneMoved{}, isBoneMovedByPreviousState{};

    std::size_t ActiveState() const { return isInTransition ? nextState : state; }
    // The clips that a state plays, as indices into the controller's clips.
    const std::vector<std::size_t>& ClipIndices(std::size_t ofState) const {
        return definition->states[ofState].clipIndices;
    }
    double ActiveNormalisedTime() const { return isInTransition ? nextNormalisedTime : normalisedTime; }
    void PlayInNextUpdate(std::size_t newState, double normalisedStartTime);
    bool HasNewState() const;
    void SetState(std::size_t newState, double normalisedStartTime);
    void StartTransition(std::size_t newState, double normalisedStartTime, double seconds);
    void FinishTransition();
    void StartCrossFade(double duration);
    float CrossFadeProgress() const;
    void AdvanceWeightFade(double deltaTime);
    void AdvanceCrossFade(double deltaTime) { secondsSinceStateChange += deltaTime; }
    void BlendOver(std::vector<BonePose>& blendedPose, const LayerPose& layerPose);
    void BlendLayerPose(std::vector<BonePose>& blendedPose, const LayerPose& layerPose);
    void CrossFadeFromPreviousState(std::vector<BonePose>& blendedPose);
};

// The pose of each bone as the clips of a single layer define it. Bones with weight 0 aren't moved by that
// layer.
struct Animator::LayerPose {
    explicit LayerPose(std::size_t boneCount) : bones(boneCount), weights(boneCount) {}

    std::vector<BonePose> bones;
    std::vector<float> weights;  // for each bone
};

struct Animator::StateLocation {
    std::size_t layer = 0, state = 0;
    bool isFound = false;
};

struct Animator::NextTransition {
    const StateMachine::ResolvedTransition* transition = nullptr;  // null if the state goes on
    // Seconds until the transition begins. If there is none, all seconds of this update.
    double secondsUntilExit = 0;
};

// A call of the game's code: the event of a clip, or the behaviour of a new state. Callbacks wait until all
// layers have advanced, because the game may change or destroy the animator.
struct Animator::PendingCallback {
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
    RebindIfControllerChanged();
}

// Prepares the layers, parameters and bones for the controller, if it has changed. This is checked before
// each use, because layout files and copied objects set `controller` without calling SetController().
void Animator::RebindIfControllerChanged() {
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
    parameterValues_.clear();
    if (!controller) return;
    const StateMachine& machine = controller->Machine();
    for (const auto& parameter : machine.parameters_) parameterValues_.push_back(parameter.value);
    for (const StateMachine::ResolvedLayer& definition : machine.resolvedLayers_) {
        layers_.push_back({.definition = &definition, .weight = definition.source->weight});
        layers_.back().PlayInNextUpdate(/*newState=*/0, /*normalisedStartTime=*/0);
        WarnIfStateBehaviourIsMissing(layers_.back());
    }
}

void Animator::Layer::PlayInNextUpdate(std::size_t newState, double normalisedStartTime) {
    pendingPlay = {newState, normalisedStartTime};
    lastPlayFrame = World::current->clock.frameNumber;
}

// Whether the layer's state was requested in this frame, so that it wasn't playing since the last frame.
bool Animator::Layer::HasNewState() const { return lastPlayFrame == World::current->clock.frameNumber; }

// Logs if the game has no state behaviour with the name that the layer's definition contains. This is no
// error, because tests also play the game's animations without its code.
void Animator::WarnIfStateBehaviourIsMissing(const Layer& layer) const {
    const std::string& behaviourName = layer.definition->source->entered;
    const bool isMissing = !behaviourName.empty() && !layer.definition->onStateEntered;
    if (isMissing) World::current->Log(this, "no state behaviour called " + behaviourName);
}

void Animator::OnCreated() { RebindIfControllerChanged(); }

// An animator that is only disabled continues later. If the animator's object is deactivated, the animator
// starts from the beginning, because pools reuse such objects.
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
        const auto& indices = layers_[i].definition->stateIndices;
        const auto found = indices.find(state.value);
        if (found != indices.end()) return {i, found->second, true};
    }
    return {};
}

// Lets a state begin in the next update. A missing state is only logged, because it is a mistake in
// the content, and the game can go on.
void Animator::Play(NameHash state, int layer, double normalisedStartTime) {
    RebindIfControllerChanged();
    if (!controller || state == "") return;
    const StateLocation location = FindState(state, layer);
    if (!location.isFound) {
        const std::string name = state.text.empty() ? std::to_string(state.value) : std::string(state.text);
        return World::current->Log(this, "no state called " + name);
    }
    layers_[location.layer].PlayInNextUpdate(location.state, std::max(normalisedStartTime, 0.0));
}

bool Animator::HasState(NameHash state, int layer) const { return FindState(state, layer).isFound; }

const std::vector<StateMachine::Parameter>& Animator::Parameters() const {
    static const std::vector<StateMachine::Parameter> none;
    return controller ? controller->Machine().parameters_ : none;
}

float Animator::GetValue(NameHash parameter) const {
    if (parameterValues_.empty()) return 0;
    const auto& hashes = controller->Machine().parameterHashes_;
    const auto found = std::find(hashes.begin(), hashes.end(), parameter.value);
    return found == hashes.end() ? 0 : parameterValues_[static_cast<std::size_t>(found - hashes.begin())];
}

void Animator::SetValue(NameHash parameter, float value) {
    RebindIfControllerChanged();
    if (parameterValues_.empty()) return;
    const auto& hashes = controller->Machine().parameterHashes_;
    const auto found = std::find(hashes.begin(), hashes.end(), parameter.value);
    if (found != hashes.end()) parameterValues_[static_cast<std::size_t>(found - hashes.begin())] = value;
}

int Animator::LayerCount() const { return static_cast<int>(layers_.size()); }

void Animator::SetLayerWeight(int layer, float weight) {
    RebindIfControllerChanged();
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
    const StateMachine::State* const state = found->definition->states[found->state].source;
    return {state, found->definition->source, found->normalisedTime, StateDuration(*found, found->state)};
}

bool Animator::InTransition(int layer) const {
    const Layer* found = FindLayer(layer);
    return found && found->isInTransition;
}

double Animator::TransitionProgress(int layer) const {
    const Layer* found = FindLayer(layer);
    return found && found->isInTransition ? found->transitionTime / found->transitionDuration : 0;
}

// Returns the clips that a layer's current state is playing. The game uses them to find out what a character
// is doing. If the state blends several clips, those with a very small weight are left out.
ClipList Animator::ClipsPlaying(int layer) const {
    constexpr float kMinWeight = 0.01f;
    const Layer* found = FindLayer(layer);
    if (!found) return {};
    ClipList playing;
    const std::vector<std::size_t>& clipIndices = found->ClipIndices(found->state);
    const BlendWeights weights = ClipWeights(*found, found->state);
    for (std::size_t i = 0; i < clipIndices.size(); ++i)
        if (weights[i] > kMinWeight) playing.push_back(controller->Clips()[clipIndices[i]]);
    return playing;
}

// Returns how much each clip of a state counts. All weights together are 1. If the state blends clips, those
// whose x and y are near the current values of the state's two parameters have the greatest weights. A weight
// falls with the fourth power of the distance, so that distant clips hardly count.
Animator::BlendWeights Animator::ClipWeights(const Layer& layer, std::size_t stateIndex) const {
    const StateMachine::ResolvedState& state = layer.definition->states[stateIndex];
    const std::vector<StateMachine::BlendPoint>& blendPoints = state.source->blend;
    if (blendPoints.empty()) return {1};  // the state plays a single clip
    const float x = parameterValues_[state.xParameterIndex];
    const float y = parameterValues_[state.yParameterIndex];
    BlendWeights weights{};
    float sum = 0;
    for (std::size_t i = 0; i < blendPoints.size(); ++i) {
        const float dx = x - blendPoints[i].x;
        const float dy = y - blendPoints[i].y;
        const float squaredDistance = dx * dx + dy * dy + 1e-4f;  // never 0, because it is a divisor
        weights[i] = 1 / (squaredDistance * squaredDistance);
        sum += weights[i];
    }
    for (std::size_t i = 0; i < blendPoints.size(); ++i) weights[i] /= sum;
    return weights;
}

// Returns how many seconds the clip of a state takes at the state's speed.
double Animator::StateDuration(const Layer& layer, std::size_t stateIndex) const {
    const double stateSpeed = layer.definition->states[stateIndex].source->speed;
    if (stateSpeed <= 0) return std::numeric_limits<double>::infinity();  // the clip never ends
    return MeanClipDuration(layer, stateIndex) / stateSpeed;
}

// Returns the duration of the state's clip, or the weighted average if the state blends several clips.
double Animator::MeanClipDuration(const Layer& layer, std::size_t stateIndex) const {
    const std::vector<std::size_t>& clipIndices = layer.ClipIndices(stateIndex);
    const ClipList& clips = controller->Clips();
    if (clipIndices.size() == 1) return clips[clipIndices[0]]->Duration();
    const BlendWeights weights = ClipWeights(layer, stateIndex);
    double meanDuration = 0;
    for (std::size_t i = 0; i < clipIndices.size(); ++i)
        meanDuration += weights[i] * clips[clipIndices[i]]->Duration();
    return meanDuration;
}

// ---- time ----

// Updates the animator in each frame. `deltaTime` is the time since the last frame, so states that Play() has
// started in this frame don't advance.
void Animator::Update(double deltaTime) {
    RebindIfControllerChanged();
    hasPosedBones_ = false;
    if (!controller) return;
    const double animationTime = AnimationTime(deltaTime);
    PendingCallbacks callbacks;
    for (Layer& layer : layers_) AdvanceLayer(layer, layer.HasNewState() ? 0 : animationTime, callbacks);
    PoseBonesIfVisible(animationTime);
    RunCallbacks(callbacks);
}

// Updates the animator at once, because the game needs its new pose in this frame already. All states advance
// by `deltaTime`, even those that Play() has just started.
void Animator::UpdateNow(double deltaTime) {
    RebindIfControllerChanged();
    hasPosedBones_ = false;
    if (!controller) return;
    const double animationTime = AnimationTime(deltaTime);
    PendingCallbacks callbacks;
    for (Layer& layer : layers_) AdvanceLayer(layer, animationTime, callbacks);
    PoseBonesIfVisible(animationTime);
    RunCallbacks(callbacks);
}

// Returns by how many seconds the clips advance. They never run backwards.
double Animator::AnimationTime(double deltaTime) const { return std::max(deltaTime * speed, 0.0); }

// Has to be the last step of an update, because a callback may destroy the animator.
void Animator::RunCallbacks(const PendingCallbacks& callbacks) {
    const Ref<Animator> self = this;  // becomes null if the animator is destroyed
    for (const PendingCallback& callback : callbacks) {
        if (!self) return;
        RunCallback(callback);
    }
}

void Animator::RunCallback(const PendingCallback& callback) {
    if (callback.event)
        CallMethod(Owner(), callback.event->method, callback.event->arguments);
    else
        Handler<>(this, [&] { callback.behaviour(*this, callback.kind); })();  // logs exceptions
}

// Advances a layer by `deltaTime`, from state to state. Events and state behaviours that become due are only
// added to `callbacks`: they run when all layers have been posed, because they may destroy the animator.
void Animator::AdvanceLayer(Layer& layer, double deltaTime, PendingCallbacks& callbacks) {
    if (layer.pendingPlay) EnterPendingState(layer, callbacks);
    double updateSecondsLeft = deltaTime;  // when a state ends early, the next one advances by the rest
    constexpr int kMaxStateChanges = 16;   // states that end at once could follow each other forever
    for (int change = 0; change < kMaxStateChanges; ++change) {
        const bool hasChanged = layer.isInTransition ? AdvanceTransition(layer, updateSecondsLeft, callbacks)
                                                     : AdvanceState(layer, updateSecondsLeft, callbacks);
        if (!hasChanged) return;
    }
}

// Changes to the state that Play() has requested.
void Animator::EnterPendingState(Layer& layer, PendingCallbacks& callbacks) {
    const Layer::PendingPlay play = *layer.pendingPlay;
    layer.pendingPlay.reset();
    EnterState(layer, play.state, play.normalisedStartTime, /*transitionSeconds=*/0, callbacks);
}

// Advances both states of a transition, and reduces `updateSecondsLeft` by the time that it uses. Returns
// whether the transition has ended.
bool Animator::AdvanceTransition(Layer& layer, double& updateSecondsLeft, PendingCallbacks& callbacks) {
    const double usedSeconds = std::min(updateSecondsLeft, layer.transitionDuration - layer.transitionTime);
    const double newNormalisedTime =
        layer.nextNormalisedTime + usedSeconds / StateDuration(layer, layer.nextState);
    AdvanceTimeTo(layer, newNormalisedTime, callbacks);
    updateSecondsLeft -= usedSeconds;
    layer.normalisedTime += usedSeconds / StateDuration(layer, layer.state);
    layer.transitionTime += usedSeconds;
    if (layer.transitionTime < layer.transitionDuration - kTimeTolerance) return false;
    layer.FinishTransition();
    return true;
}

// Ends the transition: its next state becomes the current one.
void Animator::Layer::FinishTransition() {
    isInTransition = false;
    SetState(nextState, nextNormalisedTime);
}

// Returns the transition that leaves the layer's current state first, or null and `updateSecondsLeft` if the
// state lasts longer. If several leave it at the same time, the first in the state's list wins.
Animator::NextTransition Animator::FindNextTransition(const Layer& layer, double updateSecondsLeft) const {
    const double stateDuration = StateDuration(layer, layer.state);
    NextTransition earliest{.transition = nullptr, .secondsUntilExit = updateSecondsLeft};
    for (const auto& transition : layer.definition->states[layer.state].transitions) {
        if (!AreConditionsTrue(transition)) continue;
        // Without SnapToEndOfUpdate(), a rounding error could delay the transition until the next update.
        const double secondsUntilExit = SnapToEndOfUpdate(
            SecondsUntilExit(transition.normalisedExitTime, layer.normalisedTime, stateDuration),
            updateSecondsLeft);
        const bool isInThisUpdate = secondsUntilExit <= updateSecondsLeft;
        const bool isEarliest = !earliest.transition || secondsUntilExit < earliest.secondsUntilExit;
        if (isInThisUpdate && isEarliest)
            earliest = {.transition = &transition, .secondsUntilExit = secondsUntilExit};
    }
    return earliest;
}

// Returns the normalised time that the current state reaches before the transition begins, or by the end of
// this update if there is no transition.
double Animator::NormalisedTimeAt(const NextTransition& next, const Layer& layer) const {
    if (!next.transition)
        return layer.normalisedTime + next.secondsUntilExit / StateDuration(layer, layer.state);
    // The result is exactly the exit time, unless the clip has already passed it. If the result were
    // calculated from the seconds, rounding errors could make the clip stop just before.
    return std::max<double>(layer.normalisedTime, next.transition->normalisedExitTime);
}

// Advances the current state until its next transition, and reduces `updateSecondsLeft` by the time that it
// uses. Returns whether the state has changed.
bool Animator::AdvanceState(Layer& layer, double& updateSecondsLeft, PendingCallbacks& callbacks) {
    const NextTransition next = FindNextTransition(layer, updateSecondsLeft);
    AdvanceTimeTo(layer, NormalisedTimeAt(next, layer), callbacks);
    updateSecondsLeft -= next.secondsUntilExit;
    if (!next.transition) return false;
    ResetTriggers(*next.transition);
    EnterState(layer, next.transition->targetState, 0, next.transition->transitionSeconds, callbacks);
    return true;
}

// Resets the triggers that have caused a transition, so that each causes only one.
void Animator::ResetTriggers(const StateMachine::ResolvedTransition& transition) {
    for (const auto& condition : transition.conditions)
        if (Parameters()[condition.parameterIndex].type == StateMachine::Parameter::Type::Trigger)
            parameterValues_[condition.parameterIndex] = 0;
}

// Changes to a state. CurrentState() returns the new state when the transition has ended.
void Animator::EnterState(Layer& layer, std::size_t stateIndex, double normalisedStartTime,
                          double transitionSeconds, PendingCallbacks& callbacks) {
    if (layer.isInTransition) layer.FinishTransition();  // the previous transition ends early
    if (transitionSeconds > 0)
        layer.StartTransition(stateIndex, normalisedStartTime, transitionSeconds);
    else
        layer.SetState(stateIndex, normalisedStartTime);
    layer.mustFireEventsAtClipStart = true;
    AddStateEnteredCallback(layer, stateIndex, callbacks);

    // The bones move smoothly to the new clip, even if the transition takes no time.
    const double minCrossFadeSeconds = layer.definition->states[stateIndex].source->ease;
    layer.StartCrossFade(std::max(minCrossFadeSeconds, transitionSeconds));
}

void Animator::Layer::SetState(std::size_t newState, double normalisedStartTime) {
    state = newState;
    normalisedTime = normalisedStartTime;
}

void Animator::Layer::StartTransition(std::size_t newState, double normalisedStartTime, double seconds) {
    isInTransition = true;
    nextState = newState;
    nextNormalisedTime = normalisedStartTime;
    transitionDuration = seconds;
    transitionTime = 0;
}

// Adds the layer's state behaviour to `callbacks`, if the layer has one and the state has a kind.
void Animator::AddStateEnteredCallback(const Layer& layer, std::size_t state,
                                       PendingCallbacks& callbacks) const {
    const int kind = layer.definition->states[state].source->kind;
    if (layer.definition->onStateEntered && kind != StateMachine::State::kNoKind)
        callbacks.push_back({.behaviour = layer.definition->onStateEntered, .kind = kind});
}

// Starts a cross-fade, which moves the bones smoothly from their current pose to that of a new state. In the
// layer's first update, the bones have no current pose yet, so they get the new one at once.
void Animator::Layer::StartCrossFade(double duration) {
    const bool hasPose = !lastPose.empty();
    crossFadeDuration = hasPose ? duration : 0;
    secondsSinceStateChange = 0;
    previousStatePose = lastPose;
    isBoneMovedByPreviousState = isBoneMoved;
}

// Returns the fraction of the cross-fade's time that has passed: 1 if the cross-fade is over.
float Animator::Layer::CrossFadeProgress() const {
    return static_cast<float>(
        crossFadeDuration > 0 ? std::min(secondsSinceStateChange / crossFadeDuration, 1.0) : 1);
}

// Sets the time of the active state, and adds the events that its clip has passed to `callbacks`. During a
// transition, the next state is the active one.
void Animator::AdvanceTimeTo(Layer& layer, double newNormalisedTime, PendingCallbacks& callbacks) const {
    const double previousNormalisedTime = layer.ActiveNormalisedTime();
    if (layer.isInTransition)
        layer.nextNormalisedTime = newNormalisedTime;
    else
        layer.normalisedTime = newNormalisedTime;
    CollectClipEvents(layer, previousNormalisedTime, callbacks);
}

// Adds the events between the previous and the present time of the active state to `callbacks`. If the state
// blends several clips, only the one with the greatest weight calls its events.
void Animator::CollectClipEvents(Layer& layer, double previousNormalisedTime,
                                 PendingCallbacks& callbacks) const {
    const std::shared_ptr<AnimationClip>& clip = MainClip(layer);
    const double from = previousNormalisedTime * clip->Duration();
    const double to = layer.ActiveNormalisedTime() * clip->Duration();
    const auto events =
        layer.mustFireEventsAtClipStart ? clip->EventsFrom(from, to) : clip->EventsAfter(from, to);
    for (const auto* event : events) callbacks.push_back({.clip = clip, .event = event});
    layer.mustFireEventsAtClipStart = false;
}

// Returns the clip with the greatest weight in the layer's active state.
const std::shared_ptr<AnimationClip>& Animator::MainClip(const Layer& layer) const {
    const std::vector<std::size_t>& clipIndices = layer.ClipIndices(layer.ActiveState());
    std::size_t mainClip = 0;
    if (clipIndices.size() > 1) {
        const BlendWeights weights = ClipWeights(layer, layer.ActiveState());
        const auto greatest = std::max_element(weights.begin(), weights.begin() + clipIndices.size());
        mainClip = static_cast<std::size_t>(greatest - weights.begin());
    }
    return controller->Clips()[clipIndices[mainClip]];
}

// Whether the parameters fulfil all conditions of a transition.
bool Animator::AreConditionsTrue(const StateMachine::ResolvedTransition& transition) const {
    using Comparison = StateMachine::Condition::Comparison;
    const auto isTrue = [&](const StateMachine::Condition& condition) {
        const float value = parameterValues_[condition.parameterIndex];
        switch (condition.comparison) {
            case Comparison::IsTrue:
                return value != 0;
            case Comparison::IsFalse:
                return value == 0;
            case Comparison::IsGreater:
                return value > condition.threshold;
            case Comparison::IsLess:
                return value < condition.threshold;
            case Comparison::IsEqual:
                return value == condition.threshold;  // exact, so only reliable for whole numbers
            case Comparison::IsNotEqual:
                return value != condition.threshold;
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

// Poses the bones, unless no camera sees the object.
void Animator::PoseBonesIfVisible(double animationTime) {
    if (!IsVisible()) return;
    AdvanceFades(animationTime);
    PoseBones();
    ApplyLookAt();
    hasPosedBones_ = true;
}

// Blends the pose of this layer's clips over `blendedPose`, the pose of the layers below. For a short time
// after a change of state, a cross-fade moves the bones smoothly from the previous state's pose to the
// result.
void Animator::Layer::BlendOver(std::vector<BonePose>& blendedPose, const LayerPose& layerPose) {
    BlendLayerPose(blendedPose, layerPose);
    const bool isCrossFadeActive = CrossFadeProgress() < 1;
    if (isCrossFadeActive) CrossFadeFromPreviousState(blendedPose);
    lastPose = blendedPose;  // from which the bones move after the next change of state
}

// Blends the clips' pose over `blendedPose`, as far as the layer's weight says. Also remembers which bones
// the clips move, because a cross-fade only moves these bones and those of the previous state.
void Animator::Layer::BlendLayerPose(std::vector<BonePose>& blendedPose, const LayerPose& layerPose) {
    const std::size_t boneCount = blendedPose.size();
    isBoneMoved.resize(boneCount);
    for (std::size_t bone = 0; bone < boneCount; ++bone) {
        isBoneMoved[bone] = layerPose.weights[bone] > 0;
        if (!isBoneMoved[bone]) continue;
        // The sum of several clips' weights can be slightly greater than 1, because it is rounded.
        const float clipWeight = std::min(layerPose.weights[bone], 1.0f);
        blendedPose[bone] =
            BlendPoses(blendedPose[bone], layerPose.bones[bone], clipWeight * smoothedLayerWeight);
    }
}

// After a change of state, moves the bones smoothly from the previous state's pose to `blendedPose`. That
// includes bones that only the previous state has moved: they return to the pose of the layers below.
void Animator::Layer::CrossFadeFromPreviousState(std::vector<BonePose>& blendedPose) {
    const std::size_t boneCount = blendedPose.size();
    previousStatePose.resize(boneCount);
    isBoneMovedByPreviousState.resize(boneCount);
    const float progress = CrossFadeProgress();
    const float smoothProgress = progress * progress * (3 - 2 * progress);  // starts and ends slowly
    for (std::size_t bone = 0; bone < boneCount; ++bone) {
        if (!isBoneMoved[bone] && !isBoneMovedByPreviousState[bone]) continue;
        blendedPose[bone] = BlendPoses(previousStatePose[bone], blendedPose[bone], smoothProgress);
        isBoneMoved[bone] = true;
    }
}

// Moves the smoothed weight towards the one that the game has set, so that the bones don't jump.
void Animator::Layer::AdvanceWeightFade(double deltaTime) {
    const float maxChange = static_cast<float>(deltaTime) / kWeightFadeSeconds;
    smoothedLayerWeight += std::clamp(weight - smoothedLayerWeight, -maxChange, maxChange);
}

void Animator::AdvanceFades(double deltaTime) {
    for (Layer& layer : layers_) {
        layer.AdvanceWeightFade(deltaTime);
        layer.AdvanceCrossFade(deltaTime);
    }
}

// Moves the bones as the clips of all layers say. Each layer is blended over the layers below it.
void Animator::PoseBones() {
    // The clips of an OverrideController can be replaced at any time.
    if (!skeleton_.IsBoundTo(controller->Clips())) skeleton_.Bind(Owner(), controller->Clips());
    const std::size_t boneCount = skeleton_.Size();
    std::vector<BonePose> blendedPose(boneCount);  // relative to the rest pose
    LayerPose layerPose(boneCount);                // each layer reuses its memory
    for (Layer& layer : layers_) {
        SampleClipsInto(layerPose, layer);
        layer.BlendOver(blendedPose, layerPose);
    }
    for (std::size_t bone = 0; bone < boneCount; ++bone) skeleton_.SetBonePose(bone, blendedPose[bone]);
}

// Replaces `layerPose` by the blended pose of all clips of the layer's active state.
void Animator::SampleClipsInto(LayerPose& layerPose, const Layer& layer) const {
    constexpr float kMinWeight = 0.001f;
    std::fill(layerPose.weights.begin(), layerPose.weights.end(), 0.0f);
    const std::vector<std::size_t>& clipIndices = layer.ClipIndices(layer.ActiveState());
    const BlendWeights weights = ClipWeights(layer, layer.ActiveState());
    for (std::size_t i = 0; i < clipIndices.size(); ++i) {
        if (weights[i] * layer.smoothedLayerWeight < kMinWeight) continue;
        BlendClipIntoPose(clipIndices[i], layer.ActiveNormalisedTime(), weights[i], layerPose);
    }
}

// Blends one more clip into the layer's pose, which is the weighted average of all clips that were added. A
// bone's weight is the sum of the weights of the clips that move it. `weight` must be greater than 0.
void Animator::BlendClipIntoPose(std::size_t clipIndex, double normalisedTime, float weight,
                                 LayerPose& layerPose) const {
    const AnimationClip& clip = *controller->Clips()[clipIndex];
    const double timeInClip = clip.LoopOrClampTime(normalisedTime * clip.Duration());
    const std::vector<AnimationClip::BoneTrack>& tracks = clip.Tracks();
    const std::vector<std::size_t>& boneIndicesByTrack = skeleton_.BoneIndices(clipIndex);
    for (std::size_t trackIndex = 0; trackIndex < boneIndicesByTrack.size(); ++trackIndex) {
        const std::size_t boneIndex = boneIndicesByTrack[trackIndex];
        if (boneIndex == Skeleton::kNoBone) continue;
        BonePose& bonePose = layerPose.bones[boneIndex];
        float& weightSum = layerPose.weights[boneIndex];
        weightSum += weight;
        const float clipFraction = weight / weightSum;  // 1 for the first clip, which replaces the old pose
        bonePose = BlendPoses(bonePose, tracks[trackIndex].Sample(timeInClip, clip), clipFraction);
    }
}

// Turns the body towards the point that the character looks at, and then the head by the rest of the angle.
void Animator::ApplyLookAt() {
    if (!onBeforeLookAt.IsEmpty()) onBeforeLookAt();  // lets the game update lookAt
    const bool isLookAtActive = lookAt.weight > 0;
    if (!isLookAtActive) return;
    const glm::vec3 forward = Owner().WorldPose().Forward();
    const glm::vec3 forwardOfTurnedBody = TurnToLookAtPoint(body_, lookAt.bodyWeight, forward);
    TurnToLookAtPoint(head_, lookAt.headWeight, forwardOfTurnedBody);
}

// Turns a bone towards the point that the character looks at. `boneWeight` says how far: 0 not at all, 1 as
// far as lookAt.weight and lookAt.maxAngle allow. `forward` is the direction in which the character has
// looked so far. Returns the new direction.
glm::vec3 Animator::TurnToLookAtPoint(const Ref<SceneObject>& bone, float boneWeight,
                                      const glm::vec3& forward) const {
    const bool canTurn = bone && boneWeight > 0;
    if (!canTurn) return forward;
    const Pose pose = bone->WorldPose();
    const glm::quat toPoint = RotationTowards(forward, lookAt.position - pose.position, lookAt.maxAngle);
    const glm::quat noRotation(1, 0, 0, 0);
    const glm::quat rotation = glm::slerp(noRotation, toPoint, std::min(lookAt.weight * boneWeight, 1.0f));
    bone->SetRotation(rotation * pose.rotation);
    return rotation * forward;
}

}  // namespace engine
