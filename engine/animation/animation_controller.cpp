#include "engine/animation/animation_controller.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "engine/animation/clip_file.h"
#include "engine/assets/asset_kind.h"

namespace engine {

namespace {

struct MachineText : ClipFile {
    std::vector<StateMachine::Parameter> parameters;
    std::vector<StateMachine::Layer> layers;
    HAS_FIELDS(MachineText)
};
FIELDS(MachineText, ClipFile, parameters, layers)

struct OverrideText {
    std::string base, clips;
    HAS_FIELDS(OverrideText)
};
FIELDS(OverrideText, void, base, clips)

std::map<std::string_view, StateBehaviour>& Behaviours() {
    static std::map<std::string_view, StateBehaviour> behaviours;
    return behaviours;
}

template <class List>
std::size_t Place(const List& list, std::string_view name, const char* what) {
    const auto found = std::find_if(list.begin(), list.end(), [&](auto& item) { return item.name == name; });
    if (found == list.end()) throw JsonError("no " + (what + (" called " + std::string(name))));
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
    return Behaviours().emplace(name, behaviour).second;
}

double AnimationController::SecondsOfAllClips() const {
    double seconds = 0;
    for (const auto& clip : Clips()) seconds += clip->seconds;
    return seconds;
}

// ---- the machine ----

std::shared_ptr<StateMachine> StateMachine::Read(std::string_view bytes) {
    MachineText text;
    ClipFile::Read(MachineText::Fields(), &text, bytes);
    auto machine = std::make_shared<StateMachine>();
    machine->clips_ = text.ExtractClips();
    machine->parameters_ = std::move(text.parameters);
    machine->layers_ = std::move(text.layers);
    machine->Compile();
    return machine;
}

void StateMachine::Compile() {
    for (const Parameter& parameter : parameters_) parameterHashes_.push_back(NameHash(parameter.name).value);
    for (const Layer& layer : layers_) {
        try {
            if (layer.states.empty()) throw JsonError("has no states");
            ready_.push_back(Compile(layer));
        } catch (const JsonError& error) {
            throw JsonError("layer " + layer.name + ": " + error.what());
        }
    }
}

StateMachine::CompiledLayer StateMachine::Compile(const Layer& layer) const {
    CompiledLayer ready;
    if (const auto found = Behaviours().find(layer.entered); found != Behaviours().end())
        ready.entered = found->second;
    for (std::size_t i = 0; i < layer.states.size(); ++i) {
        const State& state = layer.states[i];
        CompiledState made;
        if (!(state.speed >= 0)) throw JsonError(state.name + " runs backwards");
        for (const Blend& blend : state.blend) made.clips.push_back(ClipIndex(blend.clip));
        if (state.blend.empty()) made.clips = {ClipIndex(state.clip.empty() ? state.name : state.clip)};
        if (!state.x.empty()) made.x = ParameterIndex(state.x);
        if (!state.y.empty()) made.y = ParameterIndex(state.y);
        if (state.blend.size() > kMostBlended) throw JsonError(state.name + " mixes too many clips");
        if (!state.blend.empty() && (state.x.empty() || state.y.empty()))
            throw JsonError(state.name + " mixes clips by no parameters");
        if (!state.then.empty()) made.next.push_back(Compile({state.then, {}, 1, 0}, layer));
        for (const Transition& way : state.next) made.next.push_back(Compile(way, layer));
        ready.states.push_back(std::move(made));
    }
    // Whole names first: a short one never hides them.
    for (const std::string& above : {std::string(), layer.name + "."})
        for (std::size_t i = 0; i < layer.states.size(); ++i)
            ready.names.emplace(NameHash(above + layer.states[i].name).value, i);
    for (std::size_t i = 0; i < layer.states.size(); ++i)
        if (const auto dot = layer.states[i].name.rfind('.'); dot != std::string::npos)
            ready.names.emplace(NameHash(layer.states[i].name.substr(dot + 1)).value, i);
    return ready;
}

StateMachine::CompiledTransition StateMachine::Compile(const Transition& way, const Layer& layer) const {
    CompiledTransition ready{Place(layer.states, way.to, "state"), {}, way.exit, way.seconds};
    if (way.when.empty() && way.exit < 0) throw JsonError("the way to " + way.to + " has no condition");
    for (const std::string& condition : way.when) ready.when.push_back(ReadCondition(condition));
    return ready;
}

StateMachine::Condition StateMachine::ReadCondition(const std::string& text) const {
    using Test = Condition::Test;
    Condition condition;
    const auto sign = text.find_first_of("<>=!", 1);
    if (sign == text.npos) {
        const bool is = text.empty() || text[0] != '!';
        condition.test = is ? Test::Is : Test::IsNot;
        condition.parameter = ParameterIndex(std::string_view(text).substr(is ? 0 : 1));
        return condition;
    }
    condition.parameter =
        ParameterIndex(std::string_view(text).substr(0, text.find_last_not_of(' ', sign - 1) + 1));
    condition.test = text[sign] == '<'   ? Test::Less
                     : text[sign] == '>' ? Test::Greater
                     : text[sign] == '=' ? Test::Equals
                                         : Test::Differs;
    const auto number = text.find_first_not_of("<>=! ", sign);
    const char* end = text.data() + text.size();
    if (number == text.npos || std::from_chars(text.data() + number, end, condition.value).ptr != end)
        throw JsonError("no condition: " + text);
    return condition;
}

std::size_t StateMachine::ParameterIndex(std::string_view name) const {
    return Place(parameters_, name, "parameter");
}

std::size_t StateMachine::ClipIndex(std::string_view name) const {
    for (std::size_t i = 0; i < clips_.size(); ++i)
        if (clips_[i]->name == name) return i;
    throw JsonError("no clip called " + std::string(name));
}

// ---- overrides ----

OverrideController::OverrideController(const std::shared_ptr<AnimationController>& base)
    : base_(base), clips_(base->Clips()) {}

std::vector<OverrideController::Pair> OverrideController::Overrides() const {
    std::vector<Pair> pairs;
    for (std::size_t i = 0; i < clips_.size(); ++i) {
        const auto& base = base_->Clips()[i];
        pairs.push_back({base, clips_[i] == base ? nullptr : clips_[i]});
    }
    return pairs;
}

void OverrideController::SetOverrides(const std::vector<Pair>& pairs) {
    for (const auto& [base, other] : pairs)
        for (std::size_t i = 0; i < clips_.size(); ++i)
            if (base_->Clips()[i] == base) clips_[i] = other ? other : base;
}

std::shared_ptr<OverrideController> OverrideController::Read(std::string_view bytes) {
    OverrideText text;
    ClipFile::Read(OverrideText::Fields(), &text, bytes);
    const auto base = FindAsset<AnimationController>(text.base);
    const auto clips = FindAsset<ClipSet>(text.clips);
    if (!base) throw JsonError("no controller called " + text.base);
    if (!clips && !text.clips.empty()) throw JsonError("no clips called " + text.clips);
    auto made = std::make_shared<OverrideController>(base);
    for (auto& clip : made->clips_)
        if (const auto other = clips ? clips->Find(clip->name) : nullptr) clip = other;
    return made;
}

}  // namespace engine
