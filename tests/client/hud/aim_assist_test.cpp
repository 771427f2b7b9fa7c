// Aim assist: while a finger fires, the view follows the enemy near the cross-hair.
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_util.h"
#include "client/player/assist_collider.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/physics/collider.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

namespace {

struct AimAssist : HudTest {
    // Starts a match in which the local player holds a rifle.
    void StartMatchWithRifle(eModeIndex matchMode) {
        StartMatch(matchMode);
        mode->GetGamePlayer()->SetCurWeapon(
            PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, kRifle, 30, 30, 30));
    }
    void HoldFireButton() {
        mode->GetGamePlayer()->ClearUnInputTime();
        HudElement<NHUDMobileInputUI>()->IsFire = true;
    }
    static glm::vec3 FromCamera(const glm::vec3& offset) {
        return GameCameraManager::ViewPosition() + GameCameraManager::ViewRotation() * offset;
    }
    // Creates the hit boxes of a player, and the larger colliders around them that aim assist looks for.
    static Ref<SceneObject> CreateBody(int playerIndex, const glm::vec3& offsetFromCamera) {
        const auto figure = Create("figure");
        figure->SetPosition(FromCamera(offsetFromCamera));
        for (const auto bodyPart : {eHitBoxType::Head, eHitBoxType::Body}) {
            const auto object = Create("part", figure);
            object->Add<HitBox>()->type = bodyPart;
            object->Add<BoxCollider>()->size = {0.1f, 0.1f, 0.1f};
        }
        const int team = playerIndex / 2;
        HitBoxManager hitBoxes;
        hitBoxes.Init(figure, playerIndex, team, 0);
        AssistColliderManager assistColliders;
        assistColliders.Init(playerIndex, hitBoxes);
        return figure;
    }
};

// In a deathmatch, all other players are enemies, whatever team they belong to in the waiting room.
TEST_F(AimAssist, FollowsEnemiesOnly) {
    for (const auto matchMode : {ModeIndex_TeamDeath, ModeIndex_DeathMatch}) {
        StartMatchWithRifle(matchMode);
        for (const int player : {Mate, Foe}) {
            const auto body = CreateBody(player, {0.7f, 0, 20});
            HoldFireButton();
            NHUDUtil::instance()->TargetPlayer = nullptr;
            stage.RunFrames(3);
            const bool isEnemy = matchMode == ModeIndex_DeathMatch || player == Foe;
            EXPECT_EQ(NHUDUtil::instance()->TargetPlayer == PlayerAt(player), isEnemy)
                << matchMode << ", " << player;
            DestroyNow(body);
        }
    }
}

TEST_F(AimAssist, ChangesToAnotherEnemyOnlyWhenThePlayerTurns) {
    StartMatchWithRifle(ModeIndex_TeamDeath);
    const auto firstEnemy = CreateBody(Foe, {0.7f, 0, 20}), secondEnemy = CreateBody(Foe2, {0.7f, 0, 10});
    secondEnemy->SetActive(false);
    HoldFireButton();
    stage.RunFrames(3);
    secondEnemy->SetActive(true);
    stage.RunFrames(3);
    EXPECT_EQ(NHUDUtil::instance()->TargetPlayer, PlayerAt(Foe)) << "the view follows an enemy who runs past";
    firstEnemy->SetPosition(FromCamera({0, 0, -20}));
    stage.RunFrames(3);
    NHUDUtil::instance()->CheckDragAssist({5, 0});
    stage.RunFrames(3);
    EXPECT_EQ(NHUDUtil::instance()->TargetPlayer, PlayerAt(Foe2));
}

}  // namespace
