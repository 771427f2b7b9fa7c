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

// Returns the index of the item with this name. Throws if there is none; `kind` is what
// the error message calls it.
template <class List>
std::size_t IndexOf(const List& list, std::string_view name, const char* kind) {
    const auto found = std::find_if(list.begin(), list.end(), [&](auto& item) { return item.name == name; });
    if (found == list.end()) throw JsonError("no " + (kind + (" called " + std::string(name))));
    return static_cast<std::size_t>(found - list.begin());
}

}  // namespace

FIELDS(StateMachine::Parameter, void, name, type, value)
FIELDS(StateMachine::Transition, void, to, when, exit, seconds)
FIELDS(StateMachine::Blend, void, clip, x, y)
FIELDS(StateMachine::State, void, name, clip, blend, x, y, speed, ease, kind, then, next)
FIELDS(StateMachine::Layer, void, name, weight, entered, states)
REGISTER_ASSET("controller", StateMachine)
REGISTER_ASSET("override", OverrideController)

bool AddStateBehaviour(std::string_view name, StateBehaviour behaviour) {
    return StateBehaviours().emplace(name, behaviour).second;
}

double AnimationController::TotalClipDuration() const {
    double seconds = 0;
    for (const auto& clip : Clips()) seconds += clip->seconds;
    return seconds;
}

// ---- state machines ----

// Reads a state machine from a bundle. Throws JsonError if the file contains mistakes.
std::shared_ptr<StateMachine> StateMachine::Read(std::string_view bytes) {
    StateMachineFile file;
    ClipFile::Read(StateMachineFile::Fields(), &file, bytes);
    auto machine = std::make_shared<StateMachine>();
    machine->clips_ = file.ExtractClips();
    machine->parameters_ = std::move(file.parameters);
    machine->layers_ = std::move(file.layers);
    machine->Compile();
    return machine;
}

// Prepares the state machine for animators, which look up parameters by their hashes, and work with indices
// instead of names. An error message names the layer in which the mistake is.
void StateMachine::Compile() {
    for (const Parameter& parameter : parameters_) parameterHashes_.push_back(NameHash(parameter.name).value);
    for (const Layer& layer : layers_) {
        try {
            if (layer.states.empty()) throw JsonError("has no states");
            compiledLayers_.push_back(CompileLayer(layer));
        } catch (const JsonError& error) {
            throw JsonError("layer " + layer.name + ": " + error.what());
        }
    }
}

// Replaces the names in a layer by indices, so that animators needn't search them in each frame. `entered` is
// the name of a state behaviour, a function of the game that is called when a state begins.
StateMachine::CompiledLayer StateMachine::CompileLayer(const Layer& layer) const {
    CompiledLayer compiled;
    if (const auto found = StateBehaviours().find(layer.entered); found != StateBehaviours().end())
        compiled.onStateEntered = found->second;
    for (const State& state : layer.states) compiled.states.push_back(CompileState(state, layer));

    // Each state is found by its name, by its name with the layer in front, and by the part after the last
    // dot. If two names are equal, emplace() keeps the first one, so the short names are added last.
    const std::string layerPrefix = layer.name + ".";
    for (const std::string& prefix : {std::string(), layerPrefix})
        for (std::size_t i = 0; i < layer.states.size(); ++i)
            compiled.stateIndices.emplace(NameHash(prefix + layer.states[i].name).value, i);
    for (std::size_t i = 0; i < layer.states.size(); ++i) {
        const std::string& name = layer.states[i].name;
        const auto dot = name.rfind('.');
        if (dot != std::string::npos) compiled.stateIndices.emplace(NameHash(name.substr(dot + 1)).value, i);
    }
    return compiled;
}

// Checks a state, and replaces the names of its clips, parameters and transitions by indices. An error stops
// the reading of the file, so that mistakes in it are found at once.
StateMachine::CompiledState StateMachine::CompileState(const State& state, const Layer& layer) const {
    CompiledState compiled;
    if (!(state.speed >= 0)) throw JsonError(state.name + " has a negative speed");
    for (const Blend& blend : state.blend) compiled.clips.push_back(ClipIndex(blend.clip));
    if (state.blend.empty()) compiled.clips = {ClipIndex(state.clip.empty() ? state.name : state.clip)};
    if (!state.x.empty()) compiled.xParameter = ParameterIndex(state.x);
    if (!state.y.empty()) compiled.yParameter = ParameterIndex(state.y);
    if (state.blend.size() > kMaxBlendedClips) throw JsonError(state.name + " blends too many clips");
    if (!state.blend.empty() && (state.x.empty() || state.y.empty()))
        throw JsonError(state.name + " blends clips without two parameters");

    // "then" is short for a transition without conditions at the end of the clip.
    constexpr float kClipEnd = 1, kNoFade = 0;
    if (!state.then.empty())
        compiled.transitions.push_back(
            CompileTransition({.to = state.then, .when = {}, .exit = kClipEnd, .seconds = kNoFade}, layer));
    for (const Transition& transition : state.next)
        compiled.transitions.push_back(CompileTransition(transition, layer));
    return compiled;
}

// Checks a transition, and replaces the name of its next state by an index. One with neither a condition nor
// an exit time would leave its state at once.
StateMachine::CompiledTransition StateMachine::CompileTransition(const Transition& transition,
                                                                 const Layer& layer) const {
    const std::size_t state = IndexOf(layer.states, transition.to, "state");
    if (transition.when.empty() && transition.exit < 0)
        throw JsonError("the transition to " + transition.to + " has no condition");
    CompiledTransition compiled{state, {}, transition.exit, transition.seconds};
    for (const std::string& condition : transition.when)
        compiled.conditions.push_back(ParseCondition(condition));
    return compiled;
}

// Parses the condition of a transition: "Dash", "!Dash" or "Move_X > 0.5".
StateMachine::Condition StateMachine::ParseCondition(const std::string& text) const {
    using Test = Condition::Test;
    const std::string_view view = text;
    const auto comparison = text.find_first_of("<>=!", 1);  // from 1, because "!" in front negates a name
    const bool isComparison = comparison != text.npos;
    Condition condition;
    if (!isComparison) {
        const bool isNegated = text.starts_with('!');
        condition.test = isNegated ? Test::IsFalse : Test::IsTrue;
        condition.parameter = ParameterIndex(isNegated ? view.substr(1) : view);
        return condition;
    }

    const auto nameEnd = text.find_last_not_of(' ', comparison - 1) + 1;
    condition.parameter = ParameterIndex(view.substr(0, nameEnd));
    switch (text[comparison]) {
        case '<':
            condition.test = Test::IsLess;
            break;
        case '>':
            condition.test = Test::IsGreater;
            break;
        case '=':
            condition.test = Test::IsEqual;
            break;
        default:
            condition.test = Test::IsDifferent;
    }
    const auto number = text.find_first_not_of("<>=! ", comparison);
    const char* end = text.data() + text.size();
    if (number == text.npos || std::from_chars(text.data() + number, end, condition.value).ptr != end)
        throw JsonError("invalid condition: " + text);
    return condition;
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

// Reads an override from a bundle: a controller with the states of another one, its base, but with other
// clips. Clips of its clip set replace the base's clips of the same name.
std::shared_ptr<OverrideController> OverrideController::Read(std::string_view bytes) {
    OverrideFile file;
    ClipFile::Read(OverrideFile::Fields(), &file, bytes);
    const auto base = FindAsset<AnimationController>(file.base);
    const auto clipSet = FindAsset<ClipSet>(file.clips);
    if (!base) throw JsonError("no controller called " + file.base);
    if (!clipSet && !file.clips.empty()) throw JsonError("no clips called " + file.clips);
    auto controller = std::make_shared<OverrideController>(base);
    if (!clipSet) return controller;
    for (auto& clip : controller->clips_)
        if (const auto replacement = clipSet->Find(clip->name)) clip = replacement;
    return controller;
}

}  // namespace engine
