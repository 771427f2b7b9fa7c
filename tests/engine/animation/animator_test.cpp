#include "engine/animation/animator.h"

#include "engine/animation/aim_solver.h"
#include "engine/animation/clip_player.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

// Stands beside an animator and writes down what its clips call.
class ClipListener : public Component {
public:
    std::vector<std::string> heard;
    void Key(int key) { heard.push_back("key " + std::to_string(key)); }
    void Step() { heard.push_back("step"); }
    void Say(const std::string& text) { heard.push_back(text); }
    void Again() { heard.push_back("again"), Owner().Get<Animator>()->Play("Reload"); }
    void Leave() { DestroyNow(&Owner()); }
    HAS_FIELDS(ClipListener)
};
FIELDS(ClipListener, void)
METHODS(ClipListener, Key, Step, Say, Again, Leave)
REGISTER_COMPONENT(ClipListener)

struct LastKind {
    static inline int kind = -1;
    static void OnStateEntered(Animator&, int entered) { kind = entered; }
};
REGISTER_STATE_BEHAVIOUR(LastKind)

constexpr char kGun[] = R"({
  "parameters": [ { "name": "Move", "type": "Bool" }, { "name": "Speed", "type": "Float", "value": 0.5 },
                  { "name": "Ammo", "type": "Int", "value": 3 }, { "name": "Zoom", "type": "Trigger" } ],
  "layers": [
    { "name": "Body", "entered": "LastKind", "states": [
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
    { "name": "Reload", "seconds": 2, "events": [[0, "Key", 1], [1.6, "Key", 6], [2, "Say", "done"]] },
    { "name": "Fire", "seconds": 0.1, "events": [[0, "Key", 9]] },
    { "name": "Hit", "seconds": 0.3, "events": [[0.1, "Say", "hit"]],
      "keys": [ { "at": 0, "arm": [0, 90, 0, 0, 1, 0] } ] } ] })";

struct Gun {
    TestApp stage;
    Ref<SceneObject> object = Create("gun");
    Ref<ClipListener> listener = object->Add<ClipListener>();
    Ref<Animator> animator = object->Add<Animator>();
    Ref<SceneObject> arm = Create("arm", object), leg = Create("leg", object);
    double time = stage.world.clock.realTime;

    Gun() {
        animator->SetController(StateMachine::Read(kGun)), stage.RunFrames(1),
            time = stage.world.clock.realTime;
    }

    void Run(double seconds, double frame) {
        for (double end = time + seconds; time < end - 1e-9;) stage.world.RunFrame(time += frame);
    }
    std::vector<std::string> Heard() { return std::exchange(listener->heard, {}); }
    std::string State() const { return animator->CurrentState().state->name; }
};

using Texts = std::vector<std::string>;

}  // namespace

TEST(Animator, ClipEventsComeOnceEachWhateverTheFrameRate) {
    for (const double frame : {1 / 20.0, 1 / 60.0, 1 / 144.0, 0.1}) {
        Gun gun;
        gun.animator->Play("Reload");
        gun.Run(2.2, frame);
        EXPECT_EQ(gun.Heard(), (Texts{"key 1", "key 6", "done"})) << frame;
        EXPECT_EQ(gun.State(), "Idle");

        // Ten rounds of a loop with two steps each, at twice the speed from the middle on. The very first one
        // comes when it starts.
        gun.animator->Play("Walk");
        gun.animator->SetBool("Move", true);
        gun.Run(1.51, frame);
        gun.animator->speed = 2;
        gun.Run(0.76, frame);
        const double walked = gun.animator->CurrentState().normalisedTime;
        EXPECT_NEAR(walked, 10, 0.8) << frame;
        EXPECT_EQ(gun.Heard(), Texts(1 + static_cast<std::size_t>(walked * 2), "step")) << frame;
    }
}

TEST(Animator, TimeLeftOverGoesToTheNextState) {
    Gun gun;
    gun.animator->Play("Fire");
    gun.Run(0.02, 0.02);
    gun.Run(0.3, 0.1);
    EXPECT_EQ(gun.State(), "Idle");
    EXPECT_NEAR(gun.animator->CurrentState().normalisedTime * gun.animator->CurrentState().duration, 0.22,
                0.001);
    EXPECT_EQ(LastKind::kind, 0);
}

TEST(Animator, AStateAskedForIsCurrentAfterTheNextStep) {
    Gun gun;
    gun.animator->Play("Reload", 0, 0.5);
    EXPECT_EQ(gun.State(), "Idle");
    gun.animator->Advance(0);
    EXPECT_TRUE(gun.animator->CurrentState().Is("Reload"));
    EXPECT_TRUE(gun.animator->CurrentState().Is("Body.Reload"));
    EXPECT_EQ(gun.animator->CurrentState().duration, 2);
    EXPECT_EQ(gun.animator->CurrentState().normalisedTime, 0.5);
    EXPECT_EQ(LastKind::kind, 4);

    gun.animator->Play("Upper.GV_Hit.Hit_Body_Back");
    gun.stage.RunFrames(1);
    EXPECT_TRUE(gun.animator->CurrentState(1).Is("Hit_Body_Back"));
    EXPECT_EQ(gun.animator->ClipsPlaying(1)[0]->name, "Hit");
    EXPECT_FALSE(gun.animator->HasState("hit_body_back"));

    gun.animator->Play("Dance");
    EXPECT_NE(gun.stage.TakeLog().find("no state called Dance"), std::string::npos);
}

TEST(Animator, ParametersLeadFromStateToState) {
    Gun gun;
    gun.animator->SetBool("Move", true);
    gun.stage.RunFrames(2);
    EXPECT_EQ(gun.State(), "Idle");  // not fast enough
    gun.animator->SetFloat(NameHash("Speed").value, 1.5f);
    gun.stage.RunFrames(1);
    EXPECT_EQ(gun.State(), "Walk");
    gun.animator->SetBool("Move", false);
    gun.stage.RunFrames(1);
    EXPECT_EQ(gun.State(), "Idle");

    gun.animator->SetTrigger("Zoom");
    gun.stage.RunFrames(6);
    EXPECT_TRUE(gun.animator->InTransition());
    EXPECT_NEAR(gun.animator->TransitionProgress(), 0.5, 0.11);
    EXPECT_EQ(gun.State(), "Idle");
    EXPECT_FALSE(gun.animator->GetBool("Zoom"));  // used up
    gun.stage.RunFrames(6);
    EXPECT_FALSE(gun.animator->InTransition());
    EXPECT_EQ(gun.State(), "Zoom");

    ASSERT_EQ(gun.animator->Parameters().size(), 4u);
    EXPECT_EQ(gun.animator->Parameters()[2].name, "Ammo");
    EXPECT_EQ(static_cast<int>(gun.animator->Parameters()[3].type), 9);
    gun.animator->SetController(gun.animator->controller);
    EXPECT_EQ(gun.animator->GetFloat("Speed"), 0.5f);
    EXPECT_EQ(gun.animator->GetFloat("Ammo"), 3);
    EXPECT_EQ(gun.State(), "Idle");
}

TEST(Animator, EventsMayTurnEverythingRound) {
    Gun gun;
    auto& clip = *gun.animator->controller->Clips()[3];
    clip.events = {{0, "Again", {}}};
    gun.animator->Play("Fire");
    gun.stage.RunFrames(2);
    EXPECT_EQ(gun.State(), "Reload");
    EXPECT_EQ(gun.Heard(), (Texts{"again", "key 1"}));

    clip.events = {{0, "Leave", {}}, {0, "Say", {std::string("never")}}};
    gun.animator->Play("Fire");
    gun.stage.RunFrames(2);
    EXPECT_FALSE(gun.object);
}

TEST(Animator, AnOverrideChangesTheTimesOfItsClips) {
    Gun gun;
    const auto base = gun.animator->controller;
    const auto set =
        ClipSet::Read(R"({"clips": [{"name": "reload", "seconds": 3, "events": [[1, "Key", 7]]}]})");
    const auto rifle = std::make_shared<OverrideController>(base);
    auto pairs = rifle->Overrides();
    ASSERT_EQ(pairs.size(), 5u);
    EXPECT_EQ(pairs[2].base->name, "Reload");
    pairs[2].replacement = set->clips[0];
    rifle->SetOverrides(pairs);
    EXPECT_EQ(rifle->Overrides()[2].replacement, set->clips[0]);
    EXPECT_NEAR(rifle->TotalClipDuration(), base->TotalClipDuration() + 1, 1e-9);

    gun.animator->SetController(rifle);
    gun.animator->Play("Reload");
    gun.Run(2.9, 0.1);
    EXPECT_EQ(gun.State(), "Reload");
    gun.Run(0.2, 0.1);
    EXPECT_EQ(gun.State(), "Idle");
    EXPECT_EQ(gun.Heard(), Texts{"key 7"});
}

TEST(Animator, OverridesCanChangeWhileTheyPlay) {
    Gun gun;
    const auto rifle = std::make_shared<OverrideController>(gun.animator->controller);
    gun.animator->SetController(rifle);
    gun.animator->SetBool("Move", true);
    gun.animator->Play("Walk");
    gun.Run(0.1, 0.05);
    const auto lay = [&](const char* clips) {
        auto pairs = rifle->Overrides();
        pairs[1].replacement = ClipSet::Read(clips)->clips[0];
        rifle->SetOverrides(pairs);
        gun.Run(0.1, 0.05);
    };
    lay(R"({"clips": [{"name": "walk", "seconds": 1, "loop": true}]})");  // which moves nothing
    lay(R"({"clips": [{"name": "walk", "seconds": 1, "loop": true, "keys": [{"at": 0, "arm": [0, 40, 0]}]}]})");
    gun.Run(1, 0.1);
    EXPECT_NEAR(ToEuler(gun.arm->Local().rotation).y, 40, 0.1);
}

TEST(Animator, ClipsMoveWhatTheyNameAndLayersLieOverEachOther) {
    Gun gun;
    gun.animator->Play("Walk");
    gun.animator->SetBool("Move", true);
    gun.animator->Play("Hit_Body_Back");
    gun.Run(0.15, 0.05);
    EXPECT_NEAR(ToEuler(gun.leg->Local().rotation).x, 330, 0.5);
    EXPECT_NEAR(ToEuler(gun.arm->Local().rotation).y, 45, 0.5);  // the upper layer has half its weight
    EXPECT_NEAR(gun.arm->Local().position.y, 0.5, 0.01);
    gun.Run(0.6, 0.05);
    EXPECT_NEAR(gun.arm->Local().position.y, 0, 0.001);
}

TEST(Animator, ASwitchedOffOneStartsAnewWithItsObject) {
    Gun gun;
    gun.animator->Play("Reload");
    gun.stage.RunFrames(3);
    gun.animator->SetEnabled(false);
    gun.stage.RunFrames(3);
    gun.animator->SetEnabled(true);
    EXPECT_EQ(gun.State(), "Reload");  // only paused
    gun.object->SetActive(false);
    gun.stage.RunFrames(3);
    gun.object->SetActive(true);
    gun.stage.RunFrames(1);
    EXPECT_EQ(gun.State(), "Idle");
}

TEST(Animator, LookAtAndAimBendTheUpperBones) {
    Gun gun;
    const auto spine = Create("spine", gun.object), chest = Create("chest", spine),
               head = Create("head", chest);
    gun.animator->Rebind();
    gun.animator->lookAt = {.weight = 1, .clamp = 0.5f, .position = {10, 0, 0}};
    gun.stage.RunFrames(1);
    EXPECT_NEAR(head->Global().Forward().x, 1, 0.01);

    gun.animator->lookAt.weight = 0;
    const auto solver = gun.object->Add<AimSolver>();
    solver->bones = {spine, chest};
    solver->aim = chest;
    solver->target = {10, 10, 10};
    gun.stage.RunFrames(20);
    EXPECT_NEAR(glm::dot(chest->Global().Forward(), glm::normalize(glm::vec3(1))), 1, 0.01);
    EXPECT_LT(glm::dot(spine->Global().Forward(), glm::normalize(glm::vec3(1))), 0.95);  // each its part
}

TEST(ClipPlayer, PlaysByNameAndEnds) {
    TestApp stage;
    const auto gate = Create("gate"), door = Create("door", gate);
    const auto player = gate->Add<ClipPlayer>();
    player->clips = ClipSet::Read(R"({"clips": [{"name": "open", "seconds": 1,
        "keys": [{"at": 0, "door": [0, 0, 0]}, {"at": 1, "door": [0, 90, 0]}]}, {"name": "close2"}]})")
                        ->clips;
    EXPECT_FALSE(player->Play("close"));
    EXPECT_TRUE(player->Play("open"));
    stage.Advance(0.5);
    EXPECT_NEAR(ToEuler(door->Local().rotation).y, 45, 3);
    stage.Advance(0.6);
    EXPECT_NEAR(ToEuler(door->Local().rotation).y, 90, 0.1);
}

TEST(AnimationFiles, AreReadWholeOrNotAtAll) {
    const std::string_view text = kGun;
    const auto machine = StateMachine::Read(text);
    EXPECT_EQ(machine->Clips()[2]->events[1].time, 1.6);
    EXPECT_EQ(machine->Clips()[1]->keys[0].keys.size(), 2u);
    for (std::size_t length = 0; length < text.size(); length += 7)
        EXPECT_THROW(StateMachine::Read(text.substr(0, length)), JsonError);
}

TEST(AnimationFiles, SayWhatIsWrongWithThem) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"clips": [{"name": "a", "seconds": 0}]})", "clip a has an invalid length"},
        {R"({"clips": [{"name": "a", "second": 1}]})", "unknown field: second"},
        {R"({"clips": [{"name": "a", "events": [[2, "Key"]]}]})", "an event outside its time"},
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
            ADD_FAILURE() << text;
        } catch (const JsonError& error) {
            EXPECT_NE(std::string(error.what()).find(message), std::string::npos) << error.what();
        }
    }
}
