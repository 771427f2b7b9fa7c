#include "engine/animation/animation_controller.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "engine/animation/clip_file.h"
#include "engine/assets/asset_kind.h"

namespace engine {

namespace {

struct StateMachineFile : ClipFile {
    std::vector<StateMachine::Parameter> parameters;
    std::vector<StateMachine::Layer> layers;
    HAS_FIELDS(StateMachineFile)
};
FIELDS(StateMachineFile, ClipFile, parameters, layers)

struct OverrideFile {
    std::string base, clips;
    HAS_FIELDS(OverrideFile)
};
FIELDS(OverrideFile, void, base, clips)

std::map<std::string_view, StateBehaviour>& StateBehaviours() {
    static std::map<std::string_view, StateBehaviour> behaviours;
    return behaviours;
}

// Returns the index of the item with this name. Throws if there is none. `kind` says in the error message
// what the item is, for example "state".
template <class List>
std::size_t IndexOf(const List& list, std::string_view name, const char* kind) {
    const auto found = std::find_if(list.begin(), list.end(), [&](auto& item) { return item.name == name; });
    if (found == list.end()) throw JsonError("no " + (kind + (" called " + std::string(name))));
    return static_cast<std::size_t>(found - list.begin());
}

// Returns "Hit_Back" for "GV_Hit.Hit_Back". A name without a dot stays as it is.
std::string NameAfterLastDot(const std::string& name) { return name.substr(name.rfind('.') + 1); }

// Returns the indices of a layer's states by the hashes of their names. In the layer "Upper", the state
// "GV_Hit.Hit_Back" is also found as "Upper.GV_Hit.Hit_Back" and as "Hit_Back".
std::unordered_map<std::int32_t, std::size_t> IndexStateNames(const StateMachine::Layer& layer) {
    std::unordered_map<std::int32_t, std::size_t> indices;
    const auto addNameUnlessTaken = [&](const std::string& name, std::size_t stateIndex) {
        indices.emplace(NameHash(name).value, stateIndex);
    };
    const std::size_t stateCount = layer.states.size();
    // The short names come last, so that a state's full name wins over another state's short name.
    for (std::size_t i = 0; i < stateCount; ++i) addNameUnlessTaken(layer.states[i].name, i);
    for (std::size_t i = 0; i < stateCount; ++i)
        addNameUnlessTaken(layer.name + "." + layer.states[i].name, i);
    for (std::size_t i = 0; i < stateCount; ++i)
        addNameUnlessTaken(NameAfterLastDot(layer.states[i].name), i);
    return indices;
}

struct ComparisonOperands {
    std::string_view parameterName, number;
};

// Returns what is to the left and to the right of the operator in a condition like "Move_X > 0.5".
ComparisonOperands SplitComparison(std::string_view text, std::size_t operatorPosition) {
    const auto nameEnd = text.find_last_not_of(' ', operatorPosition - 1) + 1;
    const auto numberStart = std::min(text.find_first_not_of("<>=! ", operatorPosition), text.size());
    return {.parameterName = text.substr(0, nameEnd), .number = text.substr(numberStart)};
}

}  // namespace

FIELDS(StateMachine::Parameter, void, name, type, value)
FIELDS(StateMachine::Transition, void, to, when, exit, seconds)
FIELDS(StateMachine::BlendPoint, void, clip, x, y)
FIELDS(StateMachine::State, void, name, clip, blend, x, y, speed, ease, kind, then, next)
FIELDS(StateMachine::Layer, void, name, weight, entered, states)
REGISTER_ASSET("controller", StateMachine)
REGISTER_ASSET("override", OverrideController)

bool AddStateBehaviour(std::string_view name, StateBehaviour behaviour) {
    return StateBehaviours().emplace(name, behaviour).second;
}

double AnimationController::TotalClipDuration() const {
    double seconds = 0;
    for (const auto& clip : Clips()) seconds += clip->Duration();
    return seconds;
}

// ---- state machines ----

// Reads a state machine from a bundle. Throws JsonError if the file contains mistakes.
std::shared_ptr<StateMachine> StateMachine::Read(std::string_view bytes) {
    StateMachineFile file;
    ReadAnimationFile(StateMachineFile::Fields(), &file, bytes);
    auto machine = std::make_shared<StateMachine>();
    machine->clips_ = file.ExtractClips();
    machine->parameters_ = std::move(file.parameters);
    machine->layers_ = std::move(file.layers);
    machine->ResolveNames();
    return machine;
}

// Finds what the names in the state machine refer to, so that animators needn't search in each frame. If a
// name is wrong, the error message contains the layer's name.
void StateMachine::ResolveNames() {
    for (const Parameter& parameter : parameters_) parameterHashes_.push_back(NameHash(parameter.name).value);
    for (const Layer& layer : layers_) {
        try {
            if (layer.states.empty()) throw JsonError("has no states");
            resolvedLayers_.push_back(ResolveLayer(layer));
        } catch (const JsonError& error) {
            throw JsonError("layer " + layer.name + ": " + error.what());
        }
    }
}

// Finds the state behaviour, clips, parameters and states to which the names in a layer refer.
StateMachine::ResolvedLayer StateMachine::ResolveLayer(const Layer& layer) const {
    ResolvedLayer resolved;
    resolved.source = &layer;
    if (const auto found = StateBehaviours().find(layer.entered); found != StateBehaviours().end())
        resolved.onStateEntered = found->second;
    for (const State& state : layer.states) resolved.states.push_back(ResolveState(state, layer));
    resolved.stateIndices = IndexStateNames(layer);
    return resolved;
}

// Checks a state, and replaces the names of its clips, parameters and transitions by indices, so that the
// Animator needn't search for names in each frame.
StateMachine::ResolvedState StateMachine::ResolveState(const State& state, const Layer& layer) const {
    const bool isSpeedValid = state.speed >= 0;  // false for NaN, too
    if (!isSpeedValid) throw JsonError(state.name + " has a negative speed");
    ResolvedState resolved;
    resolved.source = &state;
    resolved.clipIndices = FindClips(state);
    if (!state.x.empty()) resolved.xParameterIndex = ParameterIndex(state.x);
    if (!state.y.empty()) resolved.yParameterIndex = ParameterIndex(state.y);
    ThrowIfBlendInvalid(state);

    // The transition at the clip's end comes first, so it wins over others that begin at the same time.
    if (!state.then.empty()) resolved.transitions.push_back(TransitionAtClipEnd(state, layer));
    for (const Transition& transition : state.next)
        resolved.transitions.push_back(ResolveTransition(transition, layer));
    return resolved;
}

// Returns the transition to the state that follows when the clip has ended.
StateMachine::ResolvedTransition StateMachine::TransitionAtClipEnd(const State& state, const Layer& layer) {
    return {.targetState = IndexOf(layer.states, state.then, "state"),
            .conditions = {},
            .normalisedExitTime = 1,
            .transitionSeconds = 0};
}

// Returns the indices of the clips that a state blends, or of its single clip. That clip has the state's name
// if the state doesn't name another one.
std::vector<std::size_t> StateMachine::FindClips(const State& state) const {
    if (state.blend.empty()) return {ClipIndex(state.clip.empty() ? state.name : state.clip)};
    std::vector<std::size_t> clipIndices;
    for (const BlendPoint& blendPoint : state.blend) clipIndices.push_back(ClipIndex(blendPoint.clip));
    return clipIndices;
}

void StateMachine::ThrowIfBlendInvalid(const State& state) {
    if (state.blend.empty()) return;
    if (state.blend.size() > kMaxBlendedClips) throw JsonError(state.name + " blends too many clips");
    if (state.x.empty() || state.y.empty())
        throw JsonError(state.name + " blends clips without two parameters");
}

// Replaces the names in a transition by indices. Throws if the transition has neither a condition nor an exit
// time, because it would leave its state at once.
StateMachine::ResolvedTransition StateMachine::ResolveTransition(const Transition& transition,
                                                                 const Layer& layer) const {
    const std::size_t targetState = IndexOf(layer.states, transition.to, "state");
    const bool hasNoExitTime = transition.exit < 0;
    if (transition.when.empty() && hasNoExitTime)
        throw JsonError("the transition to " + transition.to + " has no condition");
    ResolvedTransition resolved{.targetState = targetState,
                                .conditions = {},
                                .normalisedExitTime = transition.exit,
                                .transitionSeconds = transition.seconds};
    for (const std::string& condition : transition.when)
        resolved.conditions.push_back(ParseCondition(condition));
    return resolved;
}

// Parses the condition of a transition: "Dash", "!Dash" or a comparison like "Move_X > 0.5".
StateMachine::Condition StateMachine::ParseCondition(const std::string& text) const {
    // The search begins at index 1, because a "!" in front negates a name.
    const auto operatorPosition = text.find_first_of("<>=!", 1);
    const bool isComparison = operatorPosition != text.npos;
    if (isComparison) return ParseComparison(text, operatorPosition);
    Condition condition;
    const bool isNegated = text.starts_with('!');
    condition.comparison = isNegated ? Condition::Comparison::IsFalse : Condition::Comparison::IsTrue;
    condition.parameterIndex = ParameterIndex(isNegated ? text.substr(1) : text);
    return condition;
}

// Parses a condition like "Move_X > 0.5": the name of a parameter, one of the operators <, >, = and !=, and a
// number. `operatorPosition` is greater than 0, because the name comes first.
StateMachine::Condition StateMachine::ParseComparison(std::string_view text,
                                                      std::size_t operatorPosition) const {
    const auto [parameterName, number] = SplitComparison(text, operatorPosition);
    Condition condition;
    condition.parameterIndex = ParameterIndex(parameterName);
    condition.comparison = Condition::ParseOperator(text[operatorPosition]);
    const char* const numberEnd = number.data() + number.size();
    const bool isNumber =
        !number.empty() && std::from_chars(number.data(), numberEnd, condition.threshold).ptr == numberEnd;
    if (!isNumber) throw JsonError("invalid condition: " + std::string(text));
    return condition;
}

// The operators are <, >, = and !=. The first character is enough to tell them apart.
StateMachine::Condition::Comparison StateMachine::Condition::ParseOperator(char firstCharacter) {
    switch (firstCharacter) {
        case '<':
            return Comparison::IsLess;
        case '>':
            return Comparison::IsGreater;
        case '=':
            return Comparison::IsEqual;
        default:  // '!'
            return Comparison::IsNotEqual;
    }
}

std::size_t StateMachine::ParameterIndex(std::string_view name) const {
    return IndexOf(parameters_, name, "parameter");
}

std::size_t StateMachine::ClipIndex(std::string_view name) const {
    for (std::size_t i = 0; i < clips_.size(); ++i)
        if (clips_[i]->name == name) return i;
    throw JsonError("no clip called " + std::string(name));
}

// ---- overrides ----

OverrideController::OverrideController(const std::shared_ptr<AnimationController>& base)
    : base_(base), clips_(base->Clips()) {}

std::vector<OverrideController::ClipOverride> OverrideController::Overrides() const {
    std::vector<ClipOverride> pairs;
    for (std::size_t i = 0; i < clips_.size(); ++i) {
        const auto& baseClip = base_->Clips()[i];
        const bool isReplaced = clips_[i] != baseClip;
        pairs.push_back({baseClip, isReplaced ? clips_[i] : nullptr});
    }
    return pairs;
}

void OverrideController::SetOverrides(const std::vector<ClipOverride>& pairs) {
    for (const auto& [baseClip, replacement] : pairs)
        for (std::size_t i = 0; i < clips_.size(); ++i)
            if (base_->Clips()[i] == baseClip) clips_[i] = replacement ? replacement : baseClip;
}

// Reads an OverrideController from a bundle. The file names a base controller and a clip set. The result has
// the base's states, but clips of the clip set replace the base's clips that have the same name.
std::shared_ptr<OverrideController> OverrideController::Read(std::string_view bytes) {
    OverrideFile file;
    ReadAnimationFile(OverrideFile::Fields(), &file, bytes);
    const auto base = FindAsset<AnimationController>(file.base);
    if (!base) throw JsonError("no controller called " + file.base);
    auto controller = std::make_shared<OverrideController>(base);
    const std::string& clipSetName = file.clips;
    if (clipSetName.empty()) return controller;
    const auto clipSet = FindAsset<ClipSet>(clipSetName);
    if (!clipSet) throw JsonError("no clips called " + clipSetName);
    for (auto& clip : controller->clips_)
        if (const auto replacement = clipSet->Find(clip->name)) clip = replacement;
    return controller;
}

}  // namespace engine
