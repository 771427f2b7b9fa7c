#include "engine/animation/animator.h"

#include "engine/animation/aim_solver.h"
#include "engine/animation/clip_player.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

// Records the events of clips. It is on the same object as the animator, so that the events call its methods.
class ClipEventListener : public Component {
public:
    std::vector<std::string> events;

    void Key(int key) { events.push_back("key " + std::to_string(key)); }
    void Step() { events.push_back("step"); }
    void Text(const std::string& text) { events.push_back(text); }
    void PlayReload() {
        events.push_back("play reload");
        Owner().Get<Animator>()->Play("Reload");
    }
    void DestroyAnimator() { DestroyNow(&Owner()); }
    HAS_FIELDS(ClipEventListener)
};
FIELDS(ClipEventListener, void)
METHODS(ClipEventListener, Key, Step, Text, PlayReload, DestroyAnimator)
REGISTER_COMPONENT(ClipEventListener)

// A state behaviour that stores the kind of the state that was entered last.
struct LastStateKind {
    static inline int kind = -1;
    static void OnStateEntered(Animator&, int enteredKind) { kind = enteredKind; }
};
REGISTER_STATE_BEHAVIOUR(LastStateKind)

constexpr char kGunStateMachine[] = R"({
  "parameters": [ { "name": "Move", "type": "Bool" }, { "name": "Speed", "type": "Float", "value": 0.5 },
                  { "name": "Ammo", "type": "Int", "value": 3 }, { "name": "Zoom", "type": "Trigger" } ],
  "layers": [
    { "name": "Body", "entered": "LastStateKind", "states": [
      { "name": "Idle", "kind": 0,
        "next": [ { "to": "Walk", "when": ["Move", "Speed > 1"] }, { "to": "Zoom", "when": ["Zoom"], "seconds": 0.2 } ] },
      { "name": "Walk", "kind": 1, "next": [ { "to": "Idle", "when": ["!Move"] } ] },
      { "name": "Reload", "kind": 4, "then": "Idle" }, { "name": "Fire", "kind": 2, "then": "Idle" },
      { "name": "Zoom", "clip": "Idle" } ] },
    { "name": "Upper", "weight": 0.5, "states": [
      { "name": "idle", "clip": "Idle" }, { "name": "GV_Hit.Hit_Body_Back", "clip": "Hit", "then": "idle" } ] } ],
  "clips": [
    { "name": "Idle", "seconds": 2, "loop": true },
    { "name": "Walk", "seconds": 0.3, "loop": true, "events": [[0, "Step"], [0.15, "Step"]],
      "keys": [ { "at": 0, "leg": [30, 0, 0] }, { "at": 0.15, "leg": [-30, 0, 0] } ] },
    { "name": "Reload", "seconds": 2, "events": [[0, "Key", 1], [1.6, "Key", 6], [2, "Text", "done"]] },
    { "name": "Fire", "seconds": 0.1, "events": [[0, "Key", 9]] },
    { "name": "Hit", "seconds": 0.3, "events": [[0.1, "Text", "hit"]],
      "keys": [ { "at": 0, "arm": [0, 90, 0, 0, 1, 0] } ] } ] })";

using Events = std::vector<std::string>;

// A world with an object that plays kGunStateMachine. It has two bones: an arm and a leg.
struct AnimatedGun {
    TestApp app;
    Ref<SceneObject> object = Create("gun");
    Ref<ClipEventListener> listener = object->Add<ClipEventListener>();
    Ref<Animator> animator = object->Add<Animator>();
    Ref<SceneObject> arm = Create("arm", object), leg = Create("leg", object);
    double time = 0;  // the real time of the last frame

    AnimatedGun() {
        animator->SetController(StateMachine::Read(kGunStateMachine));
        app.RunFrames(1);
        time = app.world.clock.realTime;
    }

    void Advance(double seconds, double frameDuration) {
        constexpr double kRoundingError = 1e-9;
        const double end = time + seconds - kRoundingError;
        while (time < end) {
            time += frameDuration;
            app.world.RunFrame(time);
        }
    }
    // Returns the events since the last call.
    Events TakeEvents() { return std::exchange(listener->events, {}); }
    std::string StateName() const { return animator->CurrentState().state->name; }
};

}  // namespace

TEST(Animator, ClipsCallEachEventOnceAtAnyFrameRate) {
    for (const double frameDuration : {1 / 20.0, 1 / 60.0, 1 / 144.0, 0.1}) {
        SCOPED_TRACE(frameDuration);
        AnimatedGun gun;
        gun.animator->Play("Reload");
        gun.Advance(2.2, frameDuration);
        EXPECT_EQ(gun.TakeEvents(), (Events{"key 1", "key 6", "done"}));
        EXPECT_EQ(gun.StateName(), "Idle");

        // The clip plays ten times, from the middle on at twice the speed. It has two steps, and calls the
        // first one as soon as it starts.
        gun.animator->Play("Walk");
        gun.animator->SetBool("Move", true);
        gun.Advance(1.51, frameDuration);
        gun.animator->speed = 2;
        gun.Advance(0.76, frameDuration);
        const double clipCount = gun.animator->CurrentState().normalisedTime;
        EXPECT_NEAR(clipCount, 10, 0.8);
        EXPECT_EQ(gun.TakeEvents(), Events(1 + static_cast<std::size_t>(clipCount * 2), "step"));
    }
}

TEST(Animator, TheNextStateGetsTheRestOfTheFrameTime) {
    AnimatedGun gun;
    gun.animator->Play("Fire");
    gun.Advance(0.02, 0.02);
    gun.Advance(0.3, 0.1);
    EXPECT_EQ(gun.StateName(), "Idle");
    const Animator::StateInfo idle = gun.animator->CurrentState();
    EXPECT_NEAR(idle.normalisedTime * idle.duration, 0.22, 0.001);
    EXPECT_EQ(LastStateKind::kind, 0);
}

TEST(Animator, APlayedStateIsCurrentAfterTheNextStep) {
    AnimatedGun gun;
    gun.animator->Play("Reload", 0, 0.5);
    EXPECT_EQ(gun.StateName(), "Idle");
    gun.animator->UpdateNow(0);
    EXPECT_TRUE(gun.animator->CurrentState().Is("Reload"));
    EXPECT_TRUE(gun.animator->CurrentState().Is("Body.Reload"));
    EXPECT_EQ(gun.animator->CurrentState().duration, 2);
    EXPECT_EQ(gun.animator->CurrentState().normalisedTime, 0.5);
    EXPECT_EQ(LastStateKind::kind, 4);

    gun.animator->Play("Upper.GV_Hit.Hit_Body_Back");
    gun.app.RunFrames(1);
    EXPECT_TRUE(gun.animator->CurrentState(1).Is("Hit_Body_Back"));
    EXPECT_EQ(gun.animator->ClipsPlaying(1)[0]->name, "Hit");
    EXPECT_FALSE(gun.animator->HasState("hit_body_back"));

    gun.animator->Play("Dance");
    EXPECT_NE(gun.app.TakeLog().find("no state called Dance"), std::string::npos);
}

TEST(Animator, ParametersControlTransitions) {
    AnimatedGun gun;
    gun.animator->SetBool("Move", true);
    gun.app.RunFrames(2);
    EXPECT_EQ(gun.StateName(), "Idle") << "the transition ignores that the speed is too low";
    gun.animator->SetFloat(NameHash("Speed").value, 1.5f);
    gun.app.RunFrames(1);
    EXPECT_EQ(gun.StateName(), "Walk");
    gun.animator->SetBool("Move", false);
    gun.app.RunFrames(1);
    EXPECT_EQ(gun.StateName(), "Idle");

    gun.animator->SetTrigger("Zoom");
    gun.app.RunFrames(6);
    EXPECT_TRUE(gun.animator->InTransition());
    EXPECT_NEAR(gun.animator->TransitionProgress(), 0.5, 0.11);
    EXPECT_EQ(gun.StateName(), "Idle");
    EXPECT_FALSE(gun.animator->GetBool("Zoom")) << "the transition didn't reset its trigger";
    gun.app.RunFrames(6);
    EXPECT_FALSE(gun.animator->InTransition());
    EXPECT_EQ(gun.StateName(), "Zoom");

    ASSERT_EQ(gun.animator->Parameters().size(), 4u);
    EXPECT_EQ(gun.animator->Parameters()[2].name, "Ammo");
    constexpr int kTriggerType = 9;
    EXPECT_EQ(static_cast<int>(gun.animator->Parameters()[3].type), kTriggerType);
    gun.animator->SetController(gun.animator->controller);
    EXPECT_EQ(gun.animator->GetFloat("Speed"), 0.5f);
    EXPECT_EQ(gun.animator->GetFloat("Ammo"), 3);
    EXPECT_EQ(gun.StateName(), "Idle");
}

TEST(Animator, ClipEventsMayChangeTheStateOrDestroyTheAnimator) {
    AnimatedGun gun;
    AnimationClip& fireClip = *gun.animator->controller->Clips()[3];
    fireClip.events = {{0, "PlayReload", {}}};
    gun.animator->Play("Fire");
    gun.app.RunFrames(2);
    EXPECT_EQ(gun.StateName(), "Reload");
    EXPECT_EQ(gun.TakeEvents(), (Events{"play reload", "key 1"}));

    fireClip.events = {{0, "DestroyAnimator", {}}, {0, "Text", {std::string("never called")}}};
    gun.animator->Play("Fire");
    gun.app.RunFrames(2);
    EXPECT_FALSE(gun.object);
}

TEST(Animator, OverridesReplaceTheDurationAndEventsOfClips) {
    AnimatedGun gun;
    const auto base = gun.animator->controller;
    const auto rifleClips =
        ClipSet::Read(R"({"clips": [{"name": "reload", "seconds": 3, "events": [[1, "Key", 7]]}]})");
    const auto rifle = std::make_shared<OverrideController>(base);
    auto overrides = rifle->Overrides();
    ASSERT_EQ(overrides.size(), 5u);
    EXPECT_EQ(overrides[2].base->name, "Reload");
    overrides[2].replacement = rifleClips->clips[0];
    rifle->SetOverrides(overrides);
    EXPECT_EQ(rifle->Overrides()[2].replacement, rifleClips->clips[0]);
    EXPECT_NEAR(rifle->TotalClipDuration(), base->TotalClipDuration() + 1, 1e-9);

    gun.animator->SetController(rifle);
    gun.animator->Play("Reload");
    gun.Advance(2.9, 0.1);
    EXPECT_EQ(gun.StateName(), "Reload");
    gun.Advance(0.2, 0.1);
    EXPECT_EQ(gun.StateName(), "Idle");
    EXPECT_EQ(gun.TakeEvents(), Events{"key 7"});
}

TEST(Animator, ClipsCanBeReplacedWhileTheyPlay) {
    AnimatedGun gun;
    const auto rifle = std::make_shared<OverrideController>(gun.animator->controller);
    gun.animator->SetController(rifle);
    gun.animator->SetBool("Move", true);
    gun.animator->Play("Walk");
    gun.Advance(0.1, 0.05);
    const auto replaceWalk = [&](const char* clipSet) {
        auto overrides = rifle->Overrides();
        overrides[1].replacement = ClipSet::Read(clipSet)->clips[0];
        rifle->SetOverrides(overrides);
        gun.Advance(0.1, 0.05);
    };
    replaceWalk(R"({"clips": [{"name": "walk", "seconds": 1, "loop": true}]})");  // without keys
    replaceWalk(
        R"({"clips": [{"name": "walk", "seconds": 1, "loop": true, "keys": [{"at": 0, "arm": [0, 40, 0]}]}]})");
    gun.Advance(1, 0.1);
    EXPECT_NEAR(ToEuler(gun.arm->LocalPose().rotation).y, 40, 0.1);
}

TEST(Animator, LayersAreBlendedByTheirWeight) {
    AnimatedGun gun;
    gun.animator->Play("Walk");
    gun.animator->SetBool("Move", true);
    gun.animator->Play("Hit_Body_Back");
    gun.Advance(0.15, 0.05);
    EXPECT_NEAR(ToEuler(gun.leg->LocalPose().rotation).x, 330, 0.5);
    EXPECT_NEAR(ToEuler(gun.arm->LocalPose().rotation).y, 45, 0.5) << "not half of the clip's 90 degrees";
    EXPECT_NEAR(gun.arm->LocalPose().position.y, 0.5, 0.01);
    gun.Advance(0.6, 0.05);
    EXPECT_NEAR(gun.arm->LocalPose().position.y, 0, 0.001);
}

TEST(Animator, PausesWhenDisabledAndRestartsWhenItsObjectIsDeactivated) {
    AnimatedGun gun;
    gun.animator->Play("Reload");
    gun.app.RunFrames(3);
    gun.animator->SetEnabled(false);
    gun.app.RunFrames(3);
    gun.animator->SetEnabled(true);
    EXPECT_EQ(gun.StateName(), "Reload") << "a disabled animator has lost its state";
    gun.object->SetActive(false);
    gun.app.RunFrames(3);
    gun.object->SetActive(true);
    gun.app.RunFrames(1);
    EXPECT_EQ(gun.StateName(), "Idle");
}

TEST(Animator, LookAtAndAimSolverTurnBonesToTheirTarget) {
    AnimatedGun gun;
    const auto spine = Create("spine", gun.object), chest = Create("chest", spine),
               head = Create("head", chest);
    gun.animator->Rebind();
    gun.animator->lookAt = {.weight = 1, .maxAngle = 90, .position = {10, 0, 0}};
    gun.app.RunFrames(1);
    EXPECT_NEAR(head->WorldPose().Forward().x, 1, 0.01);

    gun.animator->lookAt.weight = 0;
    const auto solver = gun.object->Add<AimSolver>();
    solver->bones = {spine, chest};
    solver->aim = chest;
    solver->target = {10, 10, 10};
    gun.app.RunFrames(20);
    const glm::vec3 toTarget = glm::normalize(glm::vec3(1));
    EXPECT_NEAR(glm::dot(chest->WorldPose().Forward(), toTarget), 1, 0.01);
    EXPECT_LT(glm::dot(spine->WorldPose().Forward(), toTarget), 0.95) << "the lower bone turns all the way";
}

TEST(ClipPlayer, PlaysAClipByNameUntilItsEnd) {
    TestApp app;
    const auto gate = Create("gate"), door = Create("door", gate);
    const auto player = gate->Add<ClipPlayer>();
    player->clips = ClipSet::Read(R"({"clips": [{"name": "open", "seconds": 1,
        "keys": [{"at": 0, "door": [0, 0, 0]}, {"at": 1, "door": [0, 90, 0]}]}, {"name": "close2"}]})")
                        ->clips;
    EXPECT_FALSE(player->Play("close"));
    EXPECT_TRUE(player->Play("open"));
    app.Advance(0.5);
    EXPECT_NEAR(ToEuler(door->LocalPose().rotation).y, 45, 3);
    app.Advance(0.6);
    EXPECT_NEAR(ToEuler(door->LocalPose().rotation).y, 90, 0.1);
}

TEST(AnimationFiles, TruncatedFilesAreRefused) {
    const std::string_view text = kGunStateMachine;
    const auto machine = StateMachine::Read(text);
    EXPECT_EQ(machine->Clips()[2]->events[1].time, 1.6);
    EXPECT_EQ(machine->Clips()[1]->keys[0].keys.size(), 2u);
    for (std::size_t length = 0; length < text.size(); length += 7)
        EXPECT_THROW(StateMachine::Read(text.substr(0, length)), JsonError);
}

TEST(AnimationFiles, ErrorMessagesNameTheProblem) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"clips": [{"name": "a", "seconds": 0}]})", "clip a has an invalid length"},
        {R"({"clips": [{"name": "a", "second": 1}]})", "unknown field: second"},
        {R"({"clips": [{"name": "a", "events": [[2, "Key"]]}]})",
         "an event before its start or after its end"},
        {R"({"clips": [{"name": "a", "keys": [{"at": 0, "pose": "none"}]}]})", "no pose called none"},
        {R"({"clips": [{"name": "a", "keys": [{"at": 0.5, "b": [1, 2]}]}]})", "neither 3 nor 6 numbers"},
        {R"({"clips": [{"name": "a"}, {"name": "a"}]})", "two clips called a"},
        {R"({"layers": [{"name": "l", "states": [{"name": "s"}]}]})", "layer l: no clip called s"},
        {R"({"clips": [{"name": "s"}], "layers": [{"name": "l", "states": [{"name": "s", "then": "t"}]}]})",
         "no state called t"},
        {R"({"clips": [{"name": "s"}],
             "layers": [{"name": "l", "states": [{"name": "s", "next": [{"to": "s", "when": ["x > 1"]}]}]}]})",
         "no parameter called x"},
        {"[[[[", ""},
        {"7", "not an object"},
    };
    for (const auto& [text, message] : cases) {
        try {
            StateMachine::Read(text);
            ADD_FAILURE() << "an invalid file was accepted: " << text;
        } catch (const JsonError& error) {
            EXPECT_NE(std::string(error.what()).find(message), std::string::npos) << error.what();
        }
    }
}
