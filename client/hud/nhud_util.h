// Finds the enemy that the player aims at. The cross-hair turns red and the enemy's name shows. While a
// finger fires, aim assist turns the view after the enemy.
#pragma once

#include <glm/vec2.hpp>

#include "engine/scene/component.h"

class AssistCollider;
class Game3rdPlayer;
class GamePlayer;
class HitBox;
namespace engine {
struct Hit;
}

class NHUDUtil : public engine::Component {
public:
    static engine::Ref<NHUDUtil> instance();

    bool IsAiming = false;                    // whether the cross-hair is on an enemy in this frame
    engine::Ref<Game3rdPlayer> TargetPlayer;  // the last enemy player who was under the cross-hair or near it
    engine::Handler<int /*character*/> ShowAimedName;
    engine::Handler<> HideAimedName;

    void Init();  // switches aim assist on; not called for observers
    // Called when a finger turns the view. Dragging away from the enemy switches aim assist off.
    void CheckDragAssist(const glm::vec2& delta) { UpdateAssistAfterDrag(delta); }

private:
    static constexpr float Dist = 200;  // how far away an enemy can be, in world units

    void OnCreated() override;
    void OnFrame() override;
    void ForgetLostTarget();
    void UpdateAssist(GamePlayer& me, bool isCrossHairOnEnemy);
    bool CheckIsAiming() { return TargetEnemyUnderCrossHair(); }
    bool TargetEnemyUnderCrossHair();
    void TargetEnemy(const engine::Hit& hitOnEnemy);
    bool IsDragAwayFromTarget(const glm::vec2& drag) const;
    void UpdateAssistAfterDrag(const glm::vec2& drag);
    bool IsPossibleAssistTarget(engine::SceneObject& object) const;
    void SetAssistTarget(const engine::Ref<HitBox>& hitBox, const glm::vec3& aimPoint);
    void CheckAssistAiming(GamePlayer& me);
    bool IsTargetVisible() const;
    struct NearbyEnemy {
        engine::Ref<AssistCollider> collider;  // null if there is no enemy
        glm::vec3 offsetFromCamera{0};         // to the centre of the collider under the cross-hair
    };
    NearbyEnemy FindEnemyNearCrossHair() const;
    engine::Ref<AssistCollider> FindVisibleEnemyTowards(const glm::vec3& offsetFromCamera) const;
    bool AimAtNearbyEnemy(GamePlayer& me);
    bool AimAtMonster(GamePlayer& me, const AssistCollider& collider, bool canTurnView);
    bool AimAtPlayer(GamePlayer& me, const AssistCollider& collider, bool canTurnView);
    engine::Hit FindAssistTarget(const glm::vec3& direction, float maxDistance) const;

    bool _isAssistEnabled = false;
    bool _isEnemyNearCrossHair = false;  // whether an enemy is near enough to the cross-hair for aim assist
    // Whether the player dragged away from the enemy. Dragging back, or releasing the fire button, resets
    // this.
    bool _hasDraggedAway = false;
    struct {
        engine::Ref<HitBox> hitBox;
        glm::vec3 localAimPoint{0};  // where the cross-hair was on the hit box, in the hit box's local space
    } _assistTarget;                 // the enemy that the finger on the fire button is shooting at
};
