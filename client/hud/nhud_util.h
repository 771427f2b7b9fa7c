// Whom the player aims at: colours the cross-hair, names the enemy, and helps the thumbs to follow him.
#pragma once

#include <glm/vec2.hpp>

#include "engine/scene/component.h"

class Game3rdPlayer;
class GamePlayer;
class HitBox;
namespace engine {
struct Hit;
}

class NHUDUtil : public engine::Component {
public:
    static engine::Ref<NHUDUtil> instance();

    bool IsAiming = false;                    // at an enemy, in this frame
    engine::Ref<Game3rdPlayer> TargetPlayer;  // the last one found
    engine::Handler<int /*character*/> ShowAimedName;
    engine::Handler<> HideAimedName;

    void Init();                                   // for who plays, not for who watches
    void CheckDragAssist(const glm::vec2& delta);  // a drag away from the enemy lets go of him

private:
    static constexpr float Dist = 200;

    void OnCreated() override;
    void OnFrame() override;
    bool CheckIsAiming();
    void CheckAssistAiming(GamePlayer& me);
    bool IsTargetVisible() const;
    bool FindAssistTarget(GamePlayer& me);
    engine::Hit CastForAssistCollider(const glm::vec3& way, float length) const;

    bool _isAssistEnabled = false;
    bool _hasAssistTarget = false;  // whoever the view would be turned to
    bool _isAssistRefused = false;  // until the next press or a drag towards him
    struct {
        engine::Ref<HitBox> part;
        glm::vec3 seenAt{0};  // in its space
    } _assistTarget;          // of whom this finger has begun to fire at
};
