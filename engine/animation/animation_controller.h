// What an animator follows: states, the ways between them, and a clip for each.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <utility>

#include "engine/animation/clip.h"

namespace engine {

class Animator;

// A parameter or state, by its name or by the number that stands for it.
struct NameHash {
    std::int32_t value = 0;
    std::string_view text;  // for messages, as long as the call lasts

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

// Told the kind of each state that an animator enters, on layers that name it:
//
//     REGISTER_STATE_BEHAVIOUR(PvSMB)      // in the .cpp; calls PvSMB::OnStateEntered(Animator&, int kind)
using StateBehaviour = void (*)(Animator& animator, int kind);
bool AddStateBehaviour(std::string_view name, StateBehaviour behaviour);

class StateMachine;

class AnimationController : public Asset {
public:
    virtual const StateMachine& Machine() const = 0;  // the one below all overrides
    virtual const ClipList& Clips() const = 0;        // what its states play, in the machine's order
    double SecondsOfAllClips() const;
};

// In readable form, which is also how bundles hold it:
//
//     { "parameters": [ { "name": "Dash", "type": "Bool" }, { "name": "Move_X", "type": "Float" } ],
//       "layers": [
//         { "name": "Body", "entered": "PvSMB", "states": [
//             { "name": "Idle", "clip": "Idle", "kind": 0,
//               "next": [ { "to": "Run", "when": [ "Dash", "Move_X > 0.5" ], "seconds": 0.2 } ] },
//             { "name": "Reload", "clip": "Reload", "kind": 4, "then": "Idle" } ] } ],
//       "clips": [ … ], "poses": { … } }                                          // see clip.h
//
// An animator starts in the first state of each layer. "then" leads on when the clip is over. A condition
// is a bool or trigger, "!" and a bool, or a number compared by <, >, = or !=.
class StateMachine : public AnimationController {
public:
    struct Parameter {
        enum class Type : int { Float = 1, Int = 3, Bool = 4, Trigger = 9 };

        std::string name;
        Type type = Type::Float;
        float value = 0;  // at first; 1 is true
        HAS_FIELDS(Parameter)
    };
    struct Transition {
        std::string to;
        std::vector<std::string> when;  // all must hold
        float exit = -1;    // not before the clip has played this share of its length; below 0: any time
        float seconds = 0;  // to fade from one into the other
        HAS_FIELDS(Transition)
    };
    struct Blend {
        std::string clip;
        float x = 0, y = 0;
        HAS_FIELDS(Blend)
    };
    struct State {
        static constexpr int kNoKind = -1;

        std::string
            name;  // "GV_Hit.Hit_Body_Back" is also found as "Hit_Body_Back" and with its layer in front
        std::string clip;
        std::vector<Blend> blend;  // instead of one clip: up to 16, mixed by how near …
        std::string x, y;          // … the values of these parameters are to theirs
        float speed = 1;
        float ease = 0.1f;  // seconds in which a figure moves over from whatever pose it had; looks only
        int kind = kNoKind;
        std::string then;
        std::vector<Transition> next;
        HAS_FIELDS(State)
    };
    struct Layer {
        std::string name;
        float weight = 1;
        std::string entered;  // the behaviour that is told the kind of each state entered
        std::vector<State> states;
        HAS_FIELDS(Layer)
    };

    const std::vector<Parameter>& Parameters() const { return parameters_; }

    const StateMachine& Machine() const override { return *this; }
    const ClipList& Clips() const override { return clips_; }

    static std::shared_ptr<StateMachine> Read(std::string_view bytes);

private:
    friend class Animator;
    static constexpr std::size_t kMostBlended = 16;

    // The same with places instead of names.
    struct Condition {
        enum class Test { Is, IsNot, Greater, Less, Equals, Differs };
        std::size_t parameter = 0;
        Test test = Test::Is;
        float value = 0;
    };
    struct CompiledTransition {
        std::size_t to = 0;
        std::vector<Condition> when;
        float exit = -1;
        float seconds = 0;
    };
    struct CompiledState {
        std::vector<std::size_t> clips;  // one, or one for each of its blend
        std::size_t x = 0, y = 0;
        std::vector<CompiledTransition> next;  // from here, then those from any state
    };
    struct CompiledLayer {
        std::vector<CompiledState> states;
        std::unordered_map<std::int32_t, std::size_t> names;
        StateBehaviour entered = nullptr;
    };

    void Compile();
    CompiledLayer Compile(const Layer& layer) const;
    CompiledTransition Compile(const Transition& way, const Layer& layer) const;
    Condition ReadCondition(const std::string& text) const;
    std::size_t ParameterIndex(std::string_view name) const;
    std::size_t ClipIndex(std::string_view name) const;

    std::vector<Parameter> parameters_;
    std::vector<Layer> layers_;
    ClipList clips_;
    std::vector<std::int32_t> parameterHashes_;
    std::vector<CompiledLayer> ready_;
};

// Lays other clips over those of a machine. In readable form: { "base": "pv_basecontroller", "clips":
// "rifle_clips" }
class OverrideController : public AnimationController {
public:
    struct Pair {
        std::shared_ptr<AnimationClip> base;
        std::shared_ptr<AnimationClip> other;  // none: the base's own
    };

    explicit OverrideController(const std::shared_ptr<AnimationController>& base);  // over its machine

    std::vector<Pair> Overrides() const;  // one for each clip of the base, in its order
    void SetOverrides(const std::vector<Pair>& pairs);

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
