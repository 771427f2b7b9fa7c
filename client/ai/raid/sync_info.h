// What the leader's client has decided about monsters. All clients do it at the same time of the stage.
#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <memory>

namespace PVE {

enum class eSyncFrameEvent : int { create, state, move, attack, dead, destroy, stage_start, stage_end };

struct SyncInfo {
    explicit SyncInfo(eSyncFrameEvent type = {}, int uid = 0, float frame = 0)
        : _frame(frame), _type(type), _uid(uid) {}
    virtual ~SyncInfo() = default;

    float _frame;  // when, in seconds of the stage
    eSyncFrameEvent _type;
    int _uid;  // the monster
};

struct SyncMove : SyncInfo {
    SyncMove(int uid, float frame, const glm::vec3& start, const glm::vec3& goal)
        : SyncInfo(eSyncFrameEvent::move, uid, frame), _start(start), _goal(goal) {}
    glm::vec3 _start, _goal;
};

struct SyncState : SyncInfo {
    SyncState(int uid, std::int16_t state) : SyncInfo(eSyncFrameEvent::state, uid), _state(state) {}
    std::int16_t _state;  // of the monster's kind: 1 strikes, 2 begins a moving attack, 0 ends it
};

struct SyncAttack : SyncInfo {
    SyncAttack(int uid, float frame, int target)
        : SyncInfo(eSyncFrameEvent::attack, uid, frame), _targetIdx(target) {}
    int _targetIdx;  // a player's place in the manager's list
};

struct SyncDead : SyncInfo {
    explicit SyncDead(int uid) : SyncInfo(eSyncFrameEvent::dead, uid) {}
};

using Sync = std::shared_ptr<const SyncInfo>;

}  // namespace PVE
