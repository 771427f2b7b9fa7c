// Decisions about monsters that the host's client has made. All clients carry them out at the same time on
// the stage's clock.
#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <memory>

namespace PVE {

// What the host has decided.
enum class eSyncFrameEvent : int {
    create,
    state,  // the monster begins to attack, or the boss starts or ends a whirlwind
    move,
    attack,
    dead,
    destroy,
    stage_start,
    stage_end
};

struct SyncInfo {
    explicit SyncInfo(eSyncFrameEvent type = {}, int uid = 0, float frame = 0)
        : _frame(frame), _type(type), _uid(uid) {}
    virtual ~SyncInfo() = default;

    float _frame;  // when the monster carries out this decision, in seconds on the stage's clock
    eSyncFrameEvent _type;
    int _uid;  // the monster's unique id
};

struct SyncMove : SyncInfo {
    SyncMove(int uid, float frame, const glm::vec3& start, const glm::vec3& goal)
        : SyncInfo(eSyncFrameEvent::move, uid, frame), _start(start), _goal(goal) {}
    glm::vec3 _start, _goal;
};

struct SyncState : SyncInfo {
    SyncState(int uid, std::int16_t state) : SyncInfo(eSyncFrameEvent::state, uid), _state(state) {}
    std::int16_t _state;  // a value of MonsterAction
};

struct SyncAttack : SyncInfo {
    SyncAttack(int uid, float frame, int target)
        : SyncInfo(eSyncFrameEvent::attack, uid, frame), _targetIdx(target) {}
    int _targetIdx;  // the attacked player's index in Manager::Players()
};

struct SyncDead : SyncInfo {
    explicit SyncDead(int uid) : SyncInfo(eSyncFrameEvent::dead, uid) {}
};

using HostDecision = std::shared_ptr<const SyncInfo>;

}  // namespace PVE
