// The AI of one bot. The bot walks from waypoint to waypoint, and fights enemies that it sees.
#pragma once

#include <optional>

#include "client/ai/bots/ai_bot_players.h"
#include "client/ai/bots/bot_level_table_mgr.h"
#include "client/ai/bots/strategic_point.h"
#include "engine/navigation/nav_agent.h"

class GameMode_AI_TD;
class GamePlayer;

enum class eAIBotState : int { Idle, Move, Attack, Dead };

class AIBotController : public engine::Component {
public:
    using Player = engine::Ref<AIBotGame3rdPlayer>;

    void Initialize(AIBotGame3rdPlayer& player, GameMode_AI_TD& mode);
    void OnUpdate();                      // called once per frame
    void ChangeState(eAIBotState state);  // takes effect in the next OnUpdate()
    void OnRespawn(const glm::vec3& pos);
    bool IsMoving() const { return _curState == eAIBotState::Move; }

    bool CanAttackTaget(const Player& enemy);  // if the bot sees the enemy, starts to fight it
    void SearchTarget();                       // makes the nearest visible enemy the attack target

private:
    // ---- states ----

    void SwitchState();
    void EnterState();
    void LeaveState();
    void StartResting();
    void StartWalking();
    void StartFighting();
    void StandStill();
    void UpdateState();
    void UpdateWalk();

    // ---- movement ----

    void MovePlayer();
    void RestartStuckTimerIfMoved();
    bool IsStuck() const;
    void FindNextMoveTarget();
    bool GoToNearestEnemy();
    bool GoToWaypointNear(const glm::vec3& enemyPosition);
    Player FindNearestEnemy() const;
    bool PassesRecentDeath(const engine::NavPath& path) const;
    std::vector<engine::Ref<StrategicPoint>> FindSafeWaypointsNear(const glm::vec3& enemyPosition) const;

    // ---- ladders ----

    struct Ladder {
        glm::vec3 foot, top;
    };
    Ladder NextLadder() const;
    bool IsClimbing() const;
    void ClimbLadder();
    Player FindEnemyNearLadder() const;
    void LookAroundOnLadder();

    // ---- fighting ----

    void LookAt(const glm::vec3& position);
    float ShotInterval() const;
    void OnFire(bool canHitTarget) { FireShot(canHitTarget); }
    void FireShot(bool canHitTarget);
    void UseUpRound();
    bool IsTargetHit();
    void StartReload();
    bool IsReloading() const { return imReload; }
    bool IsMagazineHalfEmpty() const { return Mag < kMagazineSize / 2; }
    engine::Ref<GamePlayer> LivingLocalTeammate() const;
    std::optional<glm::vec3> DirectionOutOfLineOfFire() const;
    glm::vec3 RandomStepDirection() const;
    void StepTowards(const glm::vec3& direction);

    // ---- coroutines ----

    engine::Coroutine Rest();
    engine::Coroutine LookAround();
    engine::Coroutine Fight();
    engine::Coroutine FireBurst(float shotInterval);
    engine::Coroutine Strafe();
    engine::Coroutine Reload();

    static constexpr int kMagazineSize = 30;

    Player gamePlayer;    // the player that this bot controls
    Player attackTarget;  // the enemy that the bot fights, or null
    engine::Ref<GameMode_AI_TD> botGameMode;
    engine::Ref<engine::NavAgent> _navAgent;
    engine::Ref<StrategicPoint> curTargetPoint;  // the waypoint that the bot walks to
    BotLevelTable levelTable;

    eAIBotState _curState = eAIBotState::Dead;
    eAIBotState _nextState = eAIBotState::Dead;  // the state that ChangeState() has requested
    engine::CoroutineHandle _stateCoroutine;     // runs until the bot leaves the current state
    engine::CoroutineHandle _strafeCoroutine;    // runs while the bot fights

    // All times are game time in seconds.
    double _lastContactTime = 0;  // when the bot last fought an enemy, or respawned
    double _deathTime = -1e9;     // when the bot last died
    glm::vec3 _deathPosition{0};  // where the bot last died

    // Since _stuckTimerStart, the bot has stayed near _stuckTimerPosition. See IsStuck().
    glm::vec3 _stuckTimerPosition{0};
    double _stuckTimerStart = 0;

    bool isFirstRespawn = true;  // true until the bot's first wait in the match, which is longer, see Rest()
    int Mag = kMagazineSize;     // rounds left in the magazine
    bool imReload = false;       // the bot is reloading
};
