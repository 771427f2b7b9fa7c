// The animations that the game brings along: their times are what weapons go by.
#include "engine/animation/animator.h"
#include "engine/assets/bundle.h"
#include "tests/test_app.h"
#include "tools/json_node.h"
#include "tools/sources.h"

using namespace engine;

namespace {

class KeyLog : public Component {
public:
    std::vector<std::pair<double, std::string>> heard;
    std::vector<int> sounds;
    void Hear(const std::string& what) { heard.emplace_back(World::current->clock.gameTime, what); }
    void OnAnimKey(int key) { Hear("key " + std::to_string(key)); }
    void ReloadFinished() { Hear("reloaded"); }
    void ThrowGrenade() { Hear("throw"); }
    void ThrowGrenadeDone() { Hear("thrown"); }
    void KnifeOn() { Hear("on"); }
    void KnifeOff() { Hear("off"); }
    void PlaySoundEvent(int sound) { sounds.push_back(sound); }
    void PlayPVWeaponAnimation(const std::string&) {}
    HAS_FIELDS(KeyLog)
};
FIELDS(KeyLog, void)
METHODS(KeyLog, OnAnimKey, ReloadFinished, ThrowGrenade, ThrowGrenadeDone, KnifeOn, KnifeOff, PlaySoundEvent,
        PlayPVWeaponAnimation)

struct Figure {
    TestApp stage;
    Ref<SceneObject> object = Create("figure");
    Ref<KeyLog> log = object->Add<KeyLog>();
    Ref<Animator> animator = object->Add<Animator>();

    explicit Figure(const std::string& controller)
        : Figure(StateMachine::Read(tools::ReadFile("content/animation/" + controller + ".json"))) {}
    explicit Figure(const std::shared_ptr<AnimationController>& controller) {
        animator->SetController(controller);
        stage.RunFrames(1);
        stage.TakeLog();  // the client's behaviours may not be there
    }
};

tools::JsonNode ReadContent(const std::string& file) {
    return tools::ParseSource(file, tools::ReadFile("content/" + file));
}

// With what a set of its own changes, as the packer lays it over them.
std::shared_ptr<AnimationController> MovesOf(const std::string& controller, const std::string& set) {
    tools::JsonNode moves = ReadContent("animation/" + controller + ".json");
    if (!set.empty()) {
        tools::JsonNode own = ReadContent("animation/" + set + ".json");
        for (const auto& [pose, turns] : own["poses"].members) moves["poses"][pose] = turns;
        for (tools::JsonNode& clip : moves["clips"].items)
            for (const tools::JsonNode& other : own["clips"].items)
                if (other.Text("name") == clip.Text("name")) clip = other;
    }
    return StateMachine::Read(moves.ToJson());
}

}  // namespace

TEST(AnimationContent, WeaponsKeepTheirTimes) {
    struct Case {
        const char* state;
        double seconds;
        const char* then;
        std::vector<std::pair<double, std::string>> heard;
    };
    const Case cases[] = {
        {"Equip", 0.6, "Idle", {}},
        {"Fire", 0.1, "Idle", {{0, "key 9"}}},
        {"ZoomFire", 0.1, "Zoom", {{0, "key 9"}}},
        {"Reload", 2, "Idle", {{1.6, "reloaded"}}},
        {"Attack_A", 0.5, "Idle", {{0.1, "on"}, {0.35, "off"}}},
        {"IdleToCharge", 0.3, "ChargeReady", {}},
        {"Grenade_Begin", 0.3, "Grenade_Pause", {}},
        {"Grenade_End", 0.7, "Grenade_End", {{0.2, "throw"}, {0.6, "thrown"}}},
        {"IdleToZoom", 0.2, "Zoom", {}},
        {"Custom_A", 5, "Idle", {}},
    };
    Figure arms("pv_basecontroller");
    for (const auto& [state, seconds, then, heard] : cases) {
        const double begin = arms.stage.world.clock.gameTime;
        arms.animator->Play(state);
        arms.animator->Advance(0);
        EXPECT_NEAR(arms.animator->CurrentState().duration, seconds, 1e-6) << state;
        arms.stage.Advance(seconds - 0.04);
        EXPECT_EQ(arms.animator->CurrentState().state->name, state);
        arms.stage.Advance(0.1);
        EXPECT_EQ(arms.animator->CurrentState().state->name, then) << state;
        const auto events = std::exchange(arms.log->heard, {});
        ASSERT_EQ(events.size(), heard.size()) << state;
        for (std::size_t i = 0; i < heard.size(); ++i) {
            EXPECT_EQ(events[i].second, heard[i].second);
            EXPECT_NEAR(events[i].first - begin, heard[i].first, 0.021) << state;
        }
    }
}

// One's own hands: a weapon comes up from below and is in place once it is loaded. Beside a blade no other
// hand rises.
TEST(AnimationContent, HandsDontLeap) {
    for (const char* kind : {"", "axe", "blade", "bolt", "drum", "heavy", "magnum", "marksman", "pair",
                             "pistol", "pole", "rocket"}) {
        SCOPED_TRACE(kind);
        Figure arms(MovesOf("pv_basecontroller", *kind ? std::string("pv_moves_") + kind : ""));
        const auto bones = Copy(tools::ReadSourceLayout("content", "parts/arms_bones").get(), arms.object);
        arms.animator->Rebind();
        arms.stage.RunFrames(1);
        const auto weapon = bones->FindDescendant("weapon"), other = bones->FindDescendant("arm_l");
        const Pose rest = weapon->Global();
        const float low = other->Local().position.y;
        const auto away = [&] { return glm::distance(weapon->Global().position, rest.position); };

        arms.animator->Play("Equip");
        arms.stage.RunFrames(1);
        EXPECT_GT(away(), 0.25f);

        if (low > -0.9f) {
            arms.animator->Play("Reload");
            for (arms.log->heard.clear(); arms.log->heard.empty();) arms.stage.RunFrames(1);
            EXPECT_LT(away(), 0.1f);
            EXPECT_GT(glm::dot(weapon->Global().Forward(), rest.Forward()), 0.98f);
            continue;
        }
        for (const char* blow : {"Attack_A", "Attack_B", "Charge"}) {
            arms.animator->Play(blow);
            for (int i = 0; i < 60; ++i) {
                arms.stage.RunFrames(1);
                ASSERT_LT(other->Local().position.y, low + 0.1f) << blow;
            }
        }
    }
}

TEST(AnimationContent, FiguresKnowTheStatesThatPlayersAndHostName) {
    Figure figure("gv_man_basecontroller");
    for (const char* state :
         {"Stand Move BlendTree", "front_dash", "jump", "left_turn", "right_turn", "up_ladder", "down_Ladder",
          "GV_Death.Death_Stand_Body_Front", "GV_Death.Death_stand_Head_Front",
          "GV_Death.Death_Crouch_Head_Front", "lobby_idle_1"})
        EXPECT_TRUE(figure.animator->HasState(state, 0)) << state;
    for (const char* state :
         {"Upper.swap", "Upper.fire", "Upper.fire00", "Upper.zoom_fire", "Upper.reload", "Upper.charge",
          "Upper.idletocharge", "Upper.Custom_A", "Upper.GV_Hit.Hit_Body_Back", "Upper.GV_Hit.Hit_Body_Front",
          "Upper.GV_Hit.Hit_Body_Left", "Upper.GV_Hit.Hit_Body_Right"}) {
        figure.animator->Play(state, 1);
        figure.stage.Advance(0.06);
        EXPECT_TRUE(figure.animator->CurrentState(1).Is(state)) << state;
        figure.stage.Advance(5);
        EXPECT_TRUE(figure.animator->CurrentState(1).Is("Upper.idle")) << state;
    }
    figure.log->heard.clear();
    figure.animator->SetFloat("Move_Z", 1);
    figure.stage.Advance(5.6);
    EXPECT_NEAR(static_cast<double>(figure.log->heard.size()), 20, 1);  // steps
}

TEST(AnimationContent, AReloadIsHeardByWhoeverDoesItAndByOthers) {
    for (const auto& [controller, state, layer] :
         {std::tuple("pv_basecontroller", "Reload", 0), {"gv_man_basecontroller", "Upper.reload", 1}}) {
        Figure figure(controller);
        figure.animator->Play(state, layer);
        figure.stage.Advance(1);
        EXPECT_EQ(figure.log->sounds, std::vector{5}) << controller;
    }
}

// Its right hand holds the weapon, the left one supports it, both feet are on the ground.
TEST(AnimationContent, AFigureAimsAhead) {
    Figure figure("gv_man_basecontroller");
    const auto bones = Copy(tools::ReadSourceLayout("content", "parts/figure_bones").get(), figure.object);
    figure.animator->Rebind();
    const auto look = [&] {
        figure.stage.Advance(1);
        const Pose weapon = bones->FindDescendant("weapon_r")->Global();
        EXPECT_GT(weapon.Forward().z, 0.98);
        EXPECT_LT(glm::length(weapon.ToLocal(bones->FindDescendant("hand_l")->Global().position) -
                              glm::vec3(0, 0, 0.26)),
                  0.1);
    };
    look();
    for (const char* foot : {"foot_r", "foot_l"})
        EXPECT_NEAR(bones->FindDescendant(foot)->Global().position.y, 0.12, 0.03);
    figure.animator->SetFloat("Move_X", 1);
    look();
    figure.animator->SetBool("sit", true);
    look();
    EXPECT_LT(bones->FindDescendant("head")->Global().position.y, 1.4f);
}

// In the lobby it holds each weapon in its own way: no fist is around a blade or before a muzzle.
TEST(AnimationContent, AFigureAtRestKeepsItsHandsFromWhereWeaponsHurt) {
    const std::string usual = "gv_clips";
    const std::function<std::string(const std::string&)> movesOf = [&](const std::string& name) {
        const tools::JsonNode weapon = ReadContent("weapons/" + name + ".json");
        const tools::JsonNode* row = weapon.Find("row");
        const std::string own = row ? row->Text("GVManAnimController") : "", like = weapon.Text("like");
        return !own.empty() || like.empty() ? own : movesOf(like);
    };
    int seen = 0;
    for (const auto& file : std::filesystem::directory_iterator("content/weapons")) {
        const std::string name = file.path().stem(), clips = movesOf(name);
        const auto end = ReadContent("weapons/" + name + ".json")["model"]["gunfire"].Numbers();
        if (end.empty()) continue;
        Figure figure(MovesOf("gv_man_basecontroller", clips.size() > usual.size()
                                                           ? "gv_moves" + clips.substr(usual.size())
                                                           : std::string()));
        const auto bones =
            Copy(tools::ReadSourceLayout("content", "parts/figure_bones").get(), figure.object);
        figure.animator->Rebind();
        figure.animator->SetLayerWeight(1, 0);
        figure.animator->Play("lobby_idle_1");
        figure.stage.Advance(1);
        const glm::vec3 hand = bones->FindDescendant("weapon_r")
                                   ->Global()
                                   .ToLocal(bones->FindDescendant("hand_l")->Global().position);
        const bool isInTheWay = glm::length(glm::vec2(hand)) < 0.12f && hand.z > end[2] - 0.12;
        EXPECT_FALSE(isInTheWay) << name;
        ++seen;
    }
    EXPECT_GE(seen, 17);
}

TEST(AnimationContent, WomenMoveLikeMen) {
    Bundle bundle("anim");
    const std::string folder = "content/animation/";
    const auto man = StateMachine::Read(tools::ReadFile(folder + "gv_man_basecontroller.json"));
    bundle.Add("gv_man_basecontroller", man);
    const auto woman = OverrideController::Read(tools::ReadFile(folder + "gv_woman_basecontroller.json"));
    EXPECT_EQ(woman->Clips(), man->Clips());
}
