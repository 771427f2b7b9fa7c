#include "engine/animation/animator.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "engine/scene/world.h"

namespace engine {

FIELDS(Animator, void, controller, speed, animateUnseen, bodyBone, headBone)
REGISTER_COMPONENT(Animator)

namespace {

using Turn = AnimationClip::BonePose;

constexpr int kMostChanges = 16;         // of state in one step: a ring of states without length must end
constexpr float kWeightSeconds = 0.15f;  // in which a layer's new weight shows
constexpr double kMoment = 1e-9;

}  // namespace

struct Animator::Layer {
    struct Asked {
        std::size_t state = 0;
        double start = 0;
    };

    const StateMachine::Layer* about;
    const StateMachine::CompiledLayer* ready;
    float weight;

    std::size_t state = 0, next = 0;
    double time = 0, nextTime = 0;  // in lengths
    bool fading = false;            // from `state` to `next`
    double fade = 0, faded = 0;     // seconds
    bool fresh = false;             // what happens at the very moment of its start is still due
    std::optional<Asked> asked = Asked();
    long askedIn = 0;  // frame

    // What it shows, and what it showed when it entered its state.
    float shownWeight = weight;
    double ease = 0, eased = 0;
    std::vector<Turn> shown{}, from{};
    std::vector<char> moves{}, moved{};

    std::size_t Active() const { return fading ? next : state; }
    double ActiveTime() const { return fading ? nextTime : time; }
};

struct Animator::StateLocation {
    std::size_t layer = 0, state = 0;
    bool found = false;
};

// Called when all layers have gone on: a callback may change everything here.
struct Animator::PendingCall {
    std::shared_ptr<AnimationClip> clip{};
    const AnimationClip::Event* event = nullptr;
    StateBehaviour behaviour = nullptr;
    int kind = 0;
};

Animator::Animator() : AnimationComponent(Phase::PlayClips) {}
Animator::~Animator() = default;

// ---- set-up ----

void Animator::SetController(std::shared_ptr<AnimationController> other) {
    controller = std::move(other);
    Rebind();
}

void Animator::Rebind() {
    prepared_ = nullptr;
    Prepare();
}

void Animator::Prepare() {
    if (controller.get() == prepared_) return;
    prepared_ = controller.get();
    skeleton_.Bind(Owner(), controller ? controller->Clips() : ClipList());
    body_ = Owner().Find(bodyBone);
    head_ = Owner().Find(headBone);
    renderers_ = Owner().FindAllInDescendants<Renderer>();
    Reset();
}

void Animator::Reset() {
    layers_.clear();
    values_.clear();
    if (!controller) return;
    const StateMachine& machine = controller->Machine();
    for (const auto& parameter : machine.parameters_) values_.push_back(parameter.value);
    for (std::size_t i = 0; i < machine.layers_.size(); ++i) {
        const auto& layer = machine.layers_[i];
        layers_.push_back({.about = &layer, .ready = &machine.ready_[i], .weight = layer.weight});
        layers_.back().askedIn = World::current->clock.frame;
        if (!layer.entered.empty() && !machine.ready_[i].entered)
            World::current->Log(this, "no state behaviour called " + layer.entered);
    }
}

void Animator::OnCreated() { Prepare(); }

void Animator::OnDeactivated() {
    AnimationComponent::OnDeactivated();
    if (!Owner().IsActive()) Reset();  // pools lend the object to somebody else
}

// ---- what code asks for ----

const Animator::Layer* Animator::Find(int layer) const {
    return layer >= 0 && layer < LayerCount() ? &layers_[static_cast<std::size_t>(layer)] : nullptr;
}

Animator::StateLocation Animator::FindState(NameHash state, int layer) const {
    for (std::size_t i = 0; i < layers_.size(); ++i) {
        if (layer != kAnyLayer && i != static_cast<std::size_t>(layer)) continue;
        const auto& names = layers_[i].ready->names;
        if (const auto found = names.find(state.value); found != names.end()) return {i, found->second, true};
    }
    return {};
}

void Animator::Play(NameHash state, int layer, double start) {
    Prepare();
    if (!controller || state == "") return;
    const StateLocation place = FindState(state, layer);
    if (!place.found) {
        const std::string name = state.text.empty() ? std::to_string(state.value) : std::string(state.text);
        return World::current->Log(this, "no state called " + name);
    }
    Layer& asked = layers_[place.layer];
    asked.asked = {place.state, std::max(start, 0.0)};
    asked.askedIn = World::current->clock.frame;
}

bool Animator::HasState(NameHash state, int layer) const { return FindState(state, layer).found; }

const std::vector<StateMachine::Parameter>& Animator::Parameters() const {
    static const std::vector<StateMachine::Parameter> none;
    return controller ? controller->Machine().parameters_ : none;
}

float Animator::Value(NameHash parameter) const {
    if (values_.empty()) return 0;
    const auto& hashes = controller->Machine().parameterHashes_;
    const auto found = std::find(hashes.begin(), hashes.end(), parameter.value);
    return found == hashes.end() ? 0 : values_[static_cast<std::size_t>(found - hashes.begin())];
}

void Animator::SetValue(NameHash parameter, float value) {
    Prepare();
    if (values_.empty()) return;
    const auto& hashes = controller->Machine().parameterHashes_;
    const auto found = std::find(hashes.begin(), hashes.end(), parameter.value);
    if (found != hashes.end()) values_[static_cast<std::size_t>(found - hashes.begin())] = value;
}

int Animator::LayerCount() const { return static_cast<int>(layers_.size()); }

void Animator::SetLayerWeight(int layer, float weight) {
    Prepare();
    if (Find(layer)) layers_[static_cast<std::size_t>(layer)].weight = std::clamp(weight, 0.0f, 1.0f);
}

// ---- what is playing ----

bool Animator::StateInfo::Is(NameHash name) const {
    if (!state) return false;
    const std::string_view own = state->name;
    return name == own || name == layer->name + "." + state->name || name == own.substr(own.rfind('.') + 1);
}

Animator::StateInfo Animator::CurrentState(int layer) const {
    const Layer* found = Find(layer);
    if (!found) return {};
    return {&found->about->states[found->state], found->about, found->time, SecondsOf(*found, found->state)};
}

bool Animator::InTransition(int layer) const {
    const Layer* found = Find(layer);
    return found && found->fading;
}

double Animator::TransitionProgress(int layer) const {
    return InTransition(layer) ? Find(layer)->faded / Find(layer)->fade : 0;
}

ClipList Animator::ClipsPlaying(int layer) const {
    const Layer* found = Find(layer);
    if (!found) return {};
    ClipList clips;
    const auto& places = found->ready->states[found->state].clips;
    const Weights weights = BlendWeights(*found, found->state);
    for (std::size_t i = 0; i < places.size(); ++i)
        if (weights[i] > 0.01f) clips.push_back(controller->Clips()[places[i]]);
    return clips;
}

// The nearer the parameters are to a clip's place, the more it has to say; right there it speaks alone.
Animator::Weights Animator::BlendWeights(const Layer& layer, std::size_t state) const {
    const auto& ready = layer.ready->states[state];
    const auto& blend = layer.about->states[state].blend;
    Weights weights{1};
    float all = 0;
    for (std::size_t i = 0; i < blend.size(); ++i) {
        const float x = values_[ready.x] - blend[i].x, y = values_[ready.y] - blend[i].y;
        const float apart = x * x + y * y + 1e-4f;
        all += weights[i] = 1 / (apart * apart);
    }
    for (std::size_t i = 0; i < blend.size(); ++i) weights[i] /= all;
    return weights;
}

double Animator::SecondsOf(const Layer& layer, std::size_t state) const {
    const auto& places = layer.ready->states[state].clips;
    const auto& clips = controller->Clips();
    double seconds = 0;
    if (places.size() == 1) {
        seconds = clips[places[0]]->seconds;
    } else {
        const Weights weights = BlendWeights(layer, state);
        for (std::size_t i = 0; i < places.size(); ++i) seconds += weights[i] * clips[places[i]]->seconds;
    }
    const double speed = layer.about->states[state].speed;
    return speed > 0 ? seconds / speed : std::numeric_limits<double>::infinity();
}

// ---- time ----

void Animator::Step(double seconds) { Advance(seconds, true); }
void Animator::Advance(double seconds) { Advance(seconds, false); }

void Animator::Advance(double seconds, bool isFrame) {
    Prepare();
    posed_ = false;
    if (!controller) return;
    seconds = std::max(seconds * speed, 0.0);
    std::vector<PendingCall> due;
    for (Layer& layer : layers_) {
        const bool beginsNow = isFrame && layer.askedIn == World::current->clock.frame;
        Run(layer, beginsNow ? 0 : seconds, due);
    }
    if (IsVisible()) {
        ApplyPose(seconds);
        ApplyLookAt();
        posed_ = true;
    }
    const Ref<Animator> self = this;
    for (const PendingCall& call : due) {
        if (!self) return;
        if (call.event)
            CallMethod(Owner(), call.event->method, call.event->arguments);
        else
            Handler<>(this, [&] { call.behaviour(*this, call.kind); })();
    }
}

void Animator::Run(Layer& layer, double seconds, std::vector<PendingCall>& due) {
    if (const auto asked = std::exchange(layer.asked, std::nullopt))
        Enter(layer, asked->state, asked->start, 0, due);

    for (int changes = 0; changes < kMostChanges; ++changes) {
        const double length = SecondsOf(layer, layer.Active());
        const double time = layer.ActiveTime();
        const StateMachine::CompiledTransition* way = nullptr;
        double span = seconds;
        if (layer.fading) {
            span = std::min(span, layer.fade - layer.faded);
        } else {
            for (const auto& next : layer.ready->states[layer.state].next) {
                const double wait = next.exit > time ? (next.exit - time) * length : 0;
                if (wait <= span + kMoment && (!way || wait < span) && ConditionsHold(next)) {
                    way = &next;
                    span = std::min(wait, span);
                }
            }
        }
        AdvanceClip(layer, way && way->exit > time ? way->exit : time + span / length, due);
        seconds -= span;

        if (layer.fading) {
            layer.time += span / SecondsOf(layer, layer.state);
            layer.faded += span;
            if (layer.faded < layer.fade - kMoment) return;
            layer.fading = false;
            layer.state = layer.next;
            layer.time = layer.nextTime;
        } else if (way) {
            for (const auto& condition : way->when)
                if (Parameters()[condition.parameter].type == StateMachine::Parameter::Type::Trigger)
                    values_[condition.parameter] = 0;
            Enter(layer, way->to, 0, way->seconds, due);
        } else {
            return;
        }
    }
}

void Animator::Enter(Layer& layer, std::size_t state, double start, double fade,
                     std::vector<PendingCall>& due) {
    if (layer.fading) {
        layer.state = layer.next;
        layer.time = layer.nextTime;
    }
    layer.fading = fade > 0;
    layer.fade = fade;
    layer.faded = 0;
    (layer.fading ? layer.next : layer.state) = state;
    (layer.fading ? layer.nextTime : layer.time) = start;
    layer.fresh = true;

    const auto& about = layer.about->states[state];
    if (layer.ready->entered && about.kind != StateMachine::State::kNoKind)
        due.push_back({.behaviour = layer.ready->entered, .kind = about.kind});

    layer.ease = layer.shown.empty() ? 0 : std::max<double>(about.ease, fade);
    layer.eased = 0;
    layer.from = layer.shown;
    layer.moved = layer.moves;
}

// The active state goes on until then; what its clip has to tell on the way is due.
void Animator::AdvanceClip(Layer& layer, double until, std::vector<PendingCall>& due) const {
    double& time = layer.fading ? layer.nextTime : layer.time;
    const double from = std::exchange(time, until);
    const bool fresh = std::exchange(layer.fresh, false);

    const auto& places = layer.ready->states[layer.Active()].clips;
    std::size_t loudest = 0;
    if (places.size() > 1) {
        const Weights weights = BlendWeights(layer, layer.Active());
        loudest = static_cast<std::size_t>(
            std::max_element(weights.begin(), weights.begin() + places.size()) - weights.begin());
    }
    const auto& clip = controller->Clips()[places[loudest]];
    for (const auto* event : clip->EventsBetween(from * clip->seconds, until * clip->seconds, fresh))
        due.push_back({.clip = clip, .event = event});
}

bool Animator::ConditionsHold(const StateMachine::CompiledTransition& way) const {
    using Test = StateMachine::Condition::Test;
    return std::all_of(way.when.begin(), way.when.end(), [&](const auto& condition) {
        const float value = values_[condition.parameter];
        switch (condition.test) {
            case Test::Is:
                return value != 0;
            case Test::IsNot:
                return value == 0;
            case Test::Greater:
                return value > condition.value;
            case Test::Less:
                return value < condition.value;
            case Test::Equals:
                return value == condition.value;
            case Test::Differs:
                return value != condition.value;
        }
        return false;
    });
}

// ---- looks ----

bool Animator::IsVisible() const {
    return animateUnseen || renderers_.empty() ||
           std::any_of(renderers_.begin(), renderers_.end(),
                       [](const Ref<Renderer>& renderer) { return renderer && renderer->IsVisible(); });
}

// Each layer lays its clips over what the layers below it show, for the bones they move. A new state takes
// over smoothly from whatever pose its layer had.
void Animator::ApplyPose(double seconds) {
    if (!skeleton_.IsBoundTo(controller->Clips()))
        skeleton_.Bind(Owner(), controller->Clips());  // others lie over them
    const std::size_t count = skeleton_.Size();
    std::vector<Turn> pose(count), own(count);
    std::vector<float> shares(count);
    for (Layer& layer : layers_) {
        const float step = static_cast<float>(seconds) / kWeightSeconds;
        layer.shownWeight += std::clamp(layer.weight - layer.shownWeight, -step, step);
        std::fill(shares.begin(), shares.end(), 0.0f);
        const auto& places = layer.ready->states[layer.Active()].clips;
        const Weights weights = BlendWeights(layer, layer.Active());
        for (std::size_t i = 0; i < places.size(); ++i) {
            if (weights[i] * layer.shownWeight < 0.001f) continue;
            const AnimationClip& clip = *controller->Clips()[places[i]];
            const double at = clip.TimeInClip(layer.ActiveTime() * clip.seconds);
            const auto& bones = skeleton_.TrackBones(places[i]);
            for (std::size_t track = 0; track < bones.size(); ++track) {
                const std::size_t bone = bones[track];
                if (bone == Skeleton::kNone) continue;
                shares[bone] += weights[i];
                own[bone] = Mix(own[bone], clip.keys[track].Sample(at, clip), weights[i] / shares[bone]);
            }
        }
        layer.eased += seconds;
        const auto eased = static_cast<float>(layer.ease > 0 ? std::min(layer.eased / layer.ease, 1.0) : 1);
        const float taken = eased * eased * (3 - 2 * eased);
        for (auto* turns : {&layer.shown, &layer.from}) turns->resize(count);
        for (auto* moved : {&layer.moves, &layer.moved}) moved->resize(count);
        for (std::size_t bone = 0; bone < count; ++bone) {
            const bool leaves = eased < 1 && layer.moved[bone];
            if (shares[bone] > 0)
                pose[bone] = Mix(pose[bone], own[bone], std::min(shares[bone], 1.0f) * layer.shownWeight);
            if (eased < 1 && (leaves || shares[bone] > 0))
                pose[bone] = Mix(layer.from[bone], pose[bone], taken);
            layer.shown[bone] = pose[bone];
            layer.moves[bone] = leaves || shares[bone] > 0;
        }
    }
    for (std::size_t bone = 0; bone < count; ++bone) skeleton_.SetBonePose(bone, pose[bone]);
}

void Animator::ApplyLookAt() {
    if (!onLookAt.Empty()) onLookAt();
    if (!(lookAt.weight > 0)) return;
    glm::vec3 forward = Owner().Global().Forward();
    for (const auto& [bone, share] : {std::pair(body_, lookAt.body), std::pair(head_, lookAt.head)}) {
        if (!bone || !(share > 0)) continue;
        const Pose pose = bone->Global();
        const glm::quat whole =
            RotationTowards(forward, lookAt.position - pose.position, 180 * (1 - lookAt.clamp));
        const glm::quat turn =
            glm::slerp(glm::quat(1, 0, 0, 0), whole, std::min(lookAt.weight * share, 1.0f));
        bone->SetRotation(turn * pose.rotation);
        forward = turn * forward;
    }
}

}  // namespace engine
