// Checks the animations in content/animation. Weapons shoot, reload and hit at the times of their clips'
// events.
#include "engine/animation/animator.h"
#include "engine/assets/bundle.h"
#include "tests/test_app.h"
#include "tools/json_node.h"
#include "tools/sources.h"

using namespace engine;

namespace {

// The state machines of the arms that players see in first person, and of the characters that they see of
// others.
const std::string kFirstPersonArms = "pv_basecontroller", kCharacter = "gv_man_basecontroller";

// Records the events of clips and their times. It has the methods of the game's components that clips call.
class ClipEventLog : public Component {
public:
    std::vector<std::pair<double, std::string>> events;  // with the game time
    std::vector<int> sounds;                             // the numbers of the sounds that clips have played

    void OnAnimKey(int key) { Record("key " + std::to_string(key)); }
    void ReloadFinished() { Record("reloaded"); }
    void ThrowGrenade() { Record("throw"); }
    void ThrowGrenadeDone() { Record("thrown"); }
    void KnifeOn() { Record("on"); }
    void KnifeOff() { Record("off"); }
    void PlaySoundEvent(int sound) { sounds.push_back(sound); }
    void PlayPVWeaponAnimation(const std::string&) {}
    HAS_FIELDS(ClipEventLog)

private:
    void Record(const std::string& event) { events.emplace_back(World::current->clock.gameTime, event); }
};
FIELDS(ClipEventLog, void)
METHODS(ClipEventLog, OnAnimKey, ReloadFinished, ThrowGrenade, ThrowGrenadeDone, KnifeOn, KnifeOff,
        PlaySoundEvent, PlayPVWeaponAnimation)

// A world with an object that plays a state machine of the content. Tests that look at its pose add bones.
struct AnimatedModel {
    TestApp app;
    Ref<SceneObject> object = Create("model");
    Ref<ClipEventLog> log = object->Add<ClipEventLog>();
    Ref<Animator> animator = object->Add<Animator>();

    explicit AnimatedModel(const std::string& controller)
        : AnimatedModel(StateMachine::Read(tools::ReadFile("content/animation/" + controller + ".json"))) {}
    explicit AnimatedModel(const std::shared_ptr<AnimationController>& controller) {
        animator->SetController(controller);
        app.RunFrames(1);
        app.TakeLog();  // reports missing state behaviours, because this test doesn't contain the client
    }
    // Adds the bones of a layout in content/layouts.
    Ref<SceneObject> AddBones(const std::string& layout) {
        const auto bones = Copy(tools::ReadSourceLayout("content", layout).get(), object);
        animator->Rebind();
        return bones;
    }
};

tools::JsonNode ReadContent(const std::string& file) {
    return tools::ParseSource(file, tools::ReadFile("content/" + file));
}

// Reads a state machine, and replaces its poses and clips by those of a weapon's clip set, as the packer
// does. `clipSet` is empty for weapons without clips of their own.
std::shared_ptr<AnimationController> ReadWithClipSet(const std::string& controller,
                                                     const std::string& clipSet) {
    tools::JsonNode machine = ReadContent("animation/" + controller + ".json");
    if (!clipSet.empty()) {
        tools::JsonNode replacements = ReadContent("animation/" + clipSet + ".json");
        for (const auto& [name, pose] : replacements["poses"].members) machine["poses"][name] = pose;
        for (tools::JsonNode& clip : machine["clips"].items)
            for (const tools::JsonNode& replacement : replacements["clips"].items)
                if (replacement.Text("name") == clip.Text("name")) clip = replacement;
    }
    return StateMachine::Read(machine.ToJson());
}

// Returns the name of the clips with which characters hold a weapon. A weapon without an own entry uses that
// of the weapon that it is based on.
std::string CharacterClipsOf(const std::string& weaponName) {
    const tools::JsonNode weapon = ReadContent("weapons/" + weaponName + ".json");
    const tools::JsonNode* properties = weapon.Find("properties");
    const std::string ownClips = properties ? properties->Text("GVManAnimController") : "";
    const std::string baseWeapon = weapon.Text("like");
    return !ownClips.empty() || baseWeapon.empty() ? ownClips : CharacterClipsOf(baseWeapon);
}

}  // namespace

TEST(AnimationContent, WeaponStatesKeepTheirDurationsAndEvents) {
    struct Case {
        const char* state;
        double duration;
        const char* nextState;
        std::vector<std::pair<double, std::string>> events;  // seconds after the start of the state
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
    AnimatedModel arms(kFirstPersonArms);
    for (const auto& [state, duration, nextState, expectedEvents] : cases) {
        SCOPED_TRACE(state);
        const double startTime = arms.app.world.clock.gameTime;
        arms.animator->Play(state);
        arms.animator->UpdateNow(0);
        EXPECT_NEAR(arms.animator->CurrentState().duration, duration, 1e-6);
        arms.app.Advance(duration - 0.04);
        EXPECT_EQ(arms.animator->CurrentState().state->name, state);
        arms.app.Advance(0.1);
        EXPECT_EQ(arms.animator->CurrentState().state->name, nextState);
        const auto events = std::exchange(arms.log->events, {});
        ASSERT_EQ(events.size(), expectedEvents.size());
        for (std::size_t i = 0; i < expectedEvents.size(); ++i) {
            EXPECT_EQ(events[i].second, expectedEvents[i].second);
            EXPECT_NEAR(events[i].first - startTime, expectedEvents[i].first, 0.021);
        }
    }
}

// In first person, a weapon comes up from below. It is back in its place when it is loaded. The left arm of a
// weapon for one hand stays below the screen.
TEST(AnimationContent, FirstPersonArmsMoveWithoutJumps) {
    for (const std::string weaponKind : {"", "axe", "blade", "bolt", "drum", "heavy", "magnum", "marksman",
                                         "pair", "pistol", "pole", "rocket"}) {
        SCOPED_TRACE(weaponKind);
        const std::string clipSet = weaponKind.empty() ? "" : "pv_moves_" + weaponKind;
        AnimatedModel arms(ReadWithClipSet(kFirstPersonArms, clipSet));
        const auto bones = arms.AddBones("parts/arms_bones");
        arms.app.RunFrames(1);
        const auto weapon = bones->FindDescendant("weapon"), leftArm = bones->FindDescendant("arm_l");
        const Pose weaponAtRest = weapon->WorldPose();
        const float leftArmHeight = leftArm->LocalPose().position.y;
        const auto distanceFromRest = [&] {
            return glm::distance(weapon->WorldPose().position, weaponAtRest.position);
        };

        arms.animator->Play("Equip");
        arms.app.RunFrames(1);
        EXPECT_GT(distanceFromRest(), 0.25f) << "the weapon doesn't come from below";

        const bool needsBothHands = leftArmHeight > -0.9f;
        if (needsBothHands) {
            arms.animator->Play("Reload");
            arms.log->events.clear();
            while (arms.log->events.empty()) arms.app.RunFrames(1);  // until the weapon is loaded
            EXPECT_LT(distanceFromRest(), 0.1f);
            EXPECT_GT(glm::dot(weapon->WorldPose().Forward(), weaponAtRest.Forward()), 0.98f);
            continue;
        }
        for (const char* attack : {"Attack_A", "Attack_B", "Charge"}) {
            arms.animator->Play(attack);
            for (int i = 0; i < 60; ++i) {
                arms.app.RunFrames(1);
                ASSERT_LT(leftArm->LocalPose().position.y, leftArmHeight + 0.1f)
                    << attack << " raises the left arm";
            }
        }
    }
}

TEST(AnimationContent, CharactersHaveAllStatesThatTheGamePlays) {
    constexpr int kBodyLayer = 0, kUpperLayer = 1;
    AnimatedModel character(kCharacter);
    for (const char* state :
         {"Stand Move BlendTree", "front_dash", "jump", "left_turn", "right_turn", "up_ladder", "down_Ladder",
          "GV_Death.Death_Stand_Body_Front", "GV_Death.Death_stand_Head_Front",
          "GV_Death.Death_Crouch_Head_Front", "lobby_idle_1"})
        EXPECT_TRUE(character.animator->HasState(state, kBodyLayer)) << state;
    for (const char* state :
         {"Upper.swap", "Upper.fire", "Upper.fire00", "Upper.zoom_fire", "Upper.reload", "Upper.charge",
          "Upper.idletocharge", "Upper.Custom_A", "Upper.GV_Hit.Hit_Body_Back", "Upper.GV_Hit.Hit_Body_Front",
          "Upper.GV_Hit.Hit_Body_Left", "Upper.GV_Hit.Hit_Body_Right"}) {
        character.animator->Play(state, kUpperLayer);
        character.app.Advance(0.06);
        EXPECT_TRUE(character.animator->CurrentState(kUpperLayer).Is(state)) << state;
        character.app.Advance(5);
        EXPECT_TRUE(character.animator->CurrentState(kUpperLayer).Is("Upper.idle")) << state;
    }
    character.log->events.clear();
    character.animator->SetFloat("Move_Z", 1);
    character.app.Advance(5.6);
    const auto footsteps = static_cast<double>(character.log->events.size());
    EXPECT_NEAR(footsteps, 20, 1);
}

TEST(AnimationContent, ReloadingPlaysItsSoundInFirstAndThirdPerson) {
    constexpr int kReloadSound = 5;
    for (const auto& [controller, state, layer] :
         {std::tuple(kFirstPersonArms, "Reload", 0), {kCharacter, "Upper.reload", 1}}) {
        AnimatedModel model(controller);
        model.animator->Play(state, layer);
        model.app.Advance(1);
        EXPECT_EQ(model.log->sounds, std::vector{kReloadSound}) << controller;
    }
}

// The right hand holds the weapon, the left one supports it, and both feet are on the ground.
TEST(AnimationContent, CharactersAimForwardWithBothHands) {
    AnimatedModel character(kCharacter);
    const auto bones = character.AddBones("parts/figure_bones");
    const auto expectAimsForward = [&] {
        const glm::vec3 kSupportingHand(0, 0, 0.26);  // in the weapon's space
        character.app.Advance(1);
        const Pose weapon = bones->FindDescendant("weapon_r")->WorldPose();
        const glm::vec3 leftHand = bones->FindDescendant("hand_l")->WorldPose().position;
        EXPECT_GT(weapon.Forward().z, 0.98);
        EXPECT_LT(glm::length(weapon.ToLocal(leftHand) - kSupportingHand), 0.1);
    };
    expectAimsForward();
    for (const char* foot : {"foot_r", "foot_l"})
        EXPECT_NEAR(bones->FindDescendant(foot)->WorldPose().position.y, 0.12, 0.03);
    character.animator->SetFloat("Move_X", 1);
    expectAimsForward();
    character.animator->SetBool("sit", true);
    expectAimsForward();
    EXPECT_LT(bones->FindDescendant("head")->WorldPose().position.y, 1.4f) << "the character doesn't crouch";
}

// In the lobby, characters hold each weapon in its own way. The left hand must not be around a blade or in
// front of a muzzle.
TEST(AnimationContent, LobbyPosesKeepTheLeftHandAwayFromBladesAndMuzzles) {
    const std::string defaultClips = "gv_clips";  // special weapons have clips called "gv_clips_…"
    int weaponCount = 0;
    for (const auto& file : std::filesystem::directory_iterator("content/weapons")) {
        const std::string weaponName = file.path().stem(), clips = CharacterClipsOf(weaponName);
        const auto muzzle = ReadContent("weapons/" + weaponName + ".json")["model"]["muzzle"].Numbers();
        if (muzzle.empty()) continue;
        const bool hasOwnClips = clips.size() > defaultClips.size();
        const std::string clipSet = hasOwnClips ? "gv_moves" + clips.substr(defaultClips.size()) : "";
        AnimatedModel character(ReadWithClipSet(kCharacter, clipSet));
        const auto bones = character.AddBones("parts/figure_bones");
        character.animator->SetLayerWeight(1, 0);
        character.animator->Play("lobby_idle_1");
        character.app.Advance(1);

        const Pose weapon = bones->FindDescendant("weapon_r")->WorldPose();
        const glm::vec3 leftHand = weapon.ToLocal(bones->FindDescendant("hand_l")->WorldPose().position);
        const bool isInTheWay = glm::length(glm::vec2(leftHand)) < 0.12f && leftHand.z > muzzle[2] - 0.12;
        EXPECT_FALSE(isInTheWay) << weaponName;
        ++weaponCount;
    }
    EXPECT_GE(weaponCount, 17);
}

TEST(AnimationContent, WomenUseTheClipsOfMen) {
    Bundle bundle("anim");
    const std::string folder = "content/animation/";
    const auto man = StateMachine::Read(tools::ReadFile(folder + "gv_man_basecontroller.json"));
    bundle.Add("gv_man_basecontroller", man);
    const auto woman = OverrideController::Read(tools::ReadFile(folder + "gv_woman_basecontroller.json"));
    EXPECT_EQ(woman->Clips(), man->Clips());
}
