// Animation controllers are state machines. They define which clips an animator plays, and when it changes
// from one state to another.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <utility>

#include "engine/animation/clip.h"

namespace engine {

class Animator;

// Identifies a parameter or state by its name or by the name's hash.
struct NameHash {
    std::int32_t value = 0;
    std::string_view text;  // the name, for error messages; only valid during the call that gets the NameHash

    constexpr NameHash(std::int32_t value) : value(value) {}
    constexpr NameHash(std::string_view name) : text(name) {
        std::uint32_t hash = 2166136261u;
        for (const char letter : name) hash = (hash ^ static_cast<std::uint8_t>(letter)) * 16777619u;
        value = static_cast<std::int32_t>(hash);
    }
    constexpr NameHash(const char* name) : NameHash(std::string_view(name)) {}
    NameHash(const std::string& name) : NameHash(std::string_view(name)) {}
    bool operator==(const NameHash& other) const { return value == other.value; }
};

// A function of the game that is called when an animator enters a state. It gets the state's `kind`, a number
// from the controller's file. Each layer in the file chooses its function by name, in "entered".
//
//     REGISTER_STATE_BEHAVIOUR(PvSMB)      // in the .cpp; calls PvSMB::OnStateEntered(Animator&, int kind)
using StateBehaviour = void (*)(Animator& animator, int kind);
bool AddStateBehaviour(std::string_view name, StateBehaviour behaviour);

class StateMachine;

class AnimationController : public Asset {
public:
    // Returns the states and transitions. An OverrideController returns those of its base controller.
    virtual const StateMachine& Machine() const = 0;
    // The clips of all states. An OverrideController returns them in the same order as its base controller.
    virtual const ClipList& Clips() const = 0;
    double TotalClipDuration() const;
};

// A controller with states of its own. This is the file format:
//
//     { "parameters": [ { "name": "Dash", "type": "Bool" }, { "name": "Move_X", "type": "Float" } ],
//       "layers": [
//         { "name": "Body", "entered": "PvSMB", "states": [
//             { "name": "Idle", "clip": "Idle", "kind": 0,
//               "next": [ { "to": "Run", "when": [ "Dash", "Move_X > 0.5" ], "seconds": 0.2 } ] },
//             { "name": "Reload", "clip": "Reload", "kind": 4, "then": "Idle" } ] } ],
//       "clips": [ … ], "poses": { … } }                                          // see clip.h
//
// An animator starts in the first state of each layer. "next" lists the transitions to other states, and
// "then" is the state that follows when the clip has ended. A condition in "when" is the name of a bool or
// trigger, "!" and such a name, or a comparison of a number by <, >, = or !=.
class StateMachine : public AnimationController {
public:
    struct Parameter {
        enum class Type : int { Float = 1, Int = 3, Bool = 4, Trigger = 9 };

        std::string name;
        Type type = Type::Float;
        float value = 0;  // the initial value; 1 is true
        HAS_FIELDS(Parameter)
    };
    struct Transition {
        std::string to;                 // the name of the next state
        std::vector<std::string> when;  // all conditions must be true
        float exit = -1;    // the earliest time, as a fraction of the clip's length; below 0: any time
        float seconds = 0;  // how long the transition takes
        HAS_FIELDS(Transition)
    };
    // A clip that is blended with others. The nearer the state's two parameters are to `x` and `y`, the
    // greater is the clip's weight.
    struct BlendPoint {
        std::string clip;
        float x = 0, y = 0;
        HAS_FIELDS(BlendPoint)
    };
    struct State {
        static constexpr int kNoKind = -1;

        // In the layer "Upper", the state "GV_Hit.Hit_Body_Back" is also found as "Hit_Body_Back" and as
        // "Upper.GV_Hit.Hit_Body_Back".
        std::string name;
        std::string clip;               // if it is empty, the clip is called like the state
        std::vector<BlendPoint> blend;  // up to 16 clips to blend, instead of a single one
        std::string x, y;               // the names of the parameters that control the blending
        float speed = 1;
        float ease = 0.1f;  // seconds in which the bones move from the previous state's pose to the clip
        // A number that is passed to the layer's state behaviour. The game defines its meaning. With kNoKind,
        // the behaviour isn't called.
        int kind = kNoKind;
        std::string then;  // the name of the state that follows when the clip has ended
        std::vector<Transition> next;
        HAS_FIELDS(State)
    };
    struct Layer {
        std::string name;
        float weight = 1;
        std::string entered;  // the name of the state behaviour that is called when a state begins
        std::vector<State> states;
        HAS_FIELDS(Layer)
    };

    const std::vector<Parameter>& Parameters() const { return parameters_; }

    const StateMachine& Machine() const override { return *this; }
    const ClipList& Clips() const override { return clips_; }

    static std::shared_ptr<StateMachine> Read(std::string_view bytes);

private:
    friend class Animator;
    static constexpr std::size_t kMaxBlendedClips = 16;

    // Animators work with the following types. In addition to the fields from the file, these contain indices
    // into parameters_, clips_ and the layer's states, so that nothing is searched by name in each frame.
    struct Condition {
        enum class Comparison { IsTrue, IsFalse, IsGreater, IsLess, IsEqual, IsNotEqual };
        std::size_t parameterIndex = 0;
        Comparison comparison = Comparison::IsTrue;
        float threshold = 0;  // with which the parameter is compared; unused by IsTrue and IsFalse

        static Comparison ParseOperator(char firstCharacter);
    };
    struct ResolvedTransition {
        std::size_t targetState = 0;
        std::vector<Condition> conditions;
        float normalisedExitTime = -1;  // see Transition::exit
        float transitionSeconds = 0;    // how long the transition takes
    };
    struct ResolvedState {
        const State* source = nullptr;         // as in the file; part of layers_
        std::vector<std::size_t> clipIndices;  // a single clip, or those that the state blends
        std::size_t xParameterIndex = 0, yParameterIndex = 0;
        std::vector<ResolvedTransition> transitions;
    };
    struct ResolvedLayer {
        const Layer* source = nullptr;  // as in the file; part of layers_
        std::vector<ResolvedState> states;
        std::unordered_map<std::int32_t, std::size_t> stateIndices;  // by the hashes of all their names
        StateBehaviour onStateEntered = nullptr;
    };

    void ResolveNames();
    ResolvedLayer ResolveLayer(const Layer& layer) const;
    ResolvedState ResolveState(const State& state, const Layer& layer) const;
    std::vector<std::size_t> FindClips(const State& state) const;
    static void ThrowIfBlendInvalid(const State& state);
    static ResolvedTransition TransitionAtClipEnd(const State& state, const Layer& layer);
    ResolvedTransition ResolveTransition(const Transition& transition, const Layer& layer) const;
    Condition ParseCondition(const std::string& text) const;
    Condition ParseComparison(std::string_view text, std::size_t operatorPosition) const;
    std::size_t ParameterIndex(std::string_view name) const;
    std::size_t ClipIndex(std::string_view name) const;

    std::vector<Parameter> parameters_;
    std::vector<Layer> layers_;
    ClipList clips_;
    std::vector<std::int32_t> parameterHashes_;
    std::vector<ResolvedLayer> resolvedLayers_;
};

// Replaces clips of another controller, but keeps its states. This is the file format:
//
//     { "base": "pv_basecontroller", "clips": "rifle_clips" }
class OverrideController : public AnimationController {
public:
    struct ClipOverride {
        std::shared_ptr<AnimationClip> base;
        std::shared_ptr<AnimationClip> replacement;  // replaces the base's clip; null: it isn't replaced
    };

    explicit OverrideController(const std::shared_ptr<AnimationController>& base);

    std::vector<ClipOverride> Overrides() const;  // for each clip of the base, in the same order
    void SetOverrides(const std::vector<ClipOverride>& pairs);

    const StateMachine& Machine() const override { return base_->Machine(); }
    const ClipList& Clips() const override { return clips_; }

    static std::shared_ptr<OverrideController> Read(std::string_view bytes);

private:
    std::shared_ptr<AnimationController> base_;
    ClipList clips_;
};

}  // namespace engine

#define REGISTER_STATE_BEHAVIOUR(Self) \
    ENGINE_AT_START(::engine::AddStateBehaviour(#Self, &Self::OnStateEntered))
