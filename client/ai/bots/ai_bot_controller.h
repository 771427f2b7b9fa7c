// A bot's mind: it walks from way point to way point, and fights whom it sees.
#pragma once

#include "client/ai/bots/ai_bot_players.h"
#include "client/ai/bots/bot_level_table_mgr.h"
#include "client/ai/bots/strategic_point.h"
#include "engine/navigation/nav_agent.h"

class GameMode_AI_TD;

enum class eAIBotState : int { Idle, Move, Attack, Dead };

class AIBotController : public engine::Component {
public:
    using Player = engine::Ref<AIBotGame3rdPlayer>;

    void Initialize(AIBotGame3rdPlayer& player, GameMode_AI_TD& mode);
    void OnUpdate();                      // once a frame
    void ChangeState(eAIBotState state);  // from the next frame on
    void OnRespawn(const glm::vec3& pos);
    bool IsMoving() const { return _curState == eAIBotState::Move; }

    bool CanAttackTaget(const Player& enemy);  // sees it, and then it is the target
    void SearchTarget();                       // the nearest one in sight

private:
    void EnterState();
    void LeaveState();
    bool IsStuck();
    bool IsDangerous(const engine::NavPath& way) const;
    bool GoToNearestEnemy();
    void FindNextMoveTarget();
    void LookAt(const glm::vec3& place);

    struct Ladder {
        glm::vec3 foot, top;
    };
    Ladder LadderAhead() const;
    bool IsClimbing() const;
    glm::vec3 LadderPosition();
    void LookAroundOnLadder();

    void OnFire(bool checkTarget);
    void StartReload();
    glm::vec3 DirectionOutOfFire() const;

    engine::Coroutine Rest();
    engine::Coroutine LookAround();
    engine::Coroutine Fight();
    engine::Coroutine Dodge();
    engine::Coroutine Reload();

    static constexpr int kMagazine = 30;

    Player gamePlayer, attackTarget;
    engine::Ref<GameMode_AI_TD> botGameMode;
    engine::Ref<engine::NavAgent> _navAgent;
    engine::Ref<StrategicPoint> curTargetPoint;
    BotLevelTable levelTable;
    eAIBotState _curState = eAIBotState::Dead, _nextState = eAIBotState::Dead;
    engine::CoroutineHandle _stateCoroutine, _dodging;  // end with the state
    double _lastContactTime = 0;                        // an enemy, in game time
    double _deathTime = -1e9;                           // the last time, and there
    glm::vec3 _deathPosition{0};
    double _stuckSince = 0;  // within a step of there, though he walks
    glm::vec3 _stuckPosition{0};
    bool isFirstRespawn = true;
    int Mag = kMagazine;
    bool imReload = false;
};
