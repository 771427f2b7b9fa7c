// Tells a newcomer what his hands can do, when he needs it: by keys or by thumbs. What he has done once is
// never told again on this machine.
#pragma once

#include <array>
#include <glm/gtc/quaternion.hpp>
#include <optional>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}
class GamePlayer;
class GameWeaponSlotMgr;
enum class eEquipSlot : int;

class NHUDFirstSteps : public NHUDBase {
public:
    engine::Ref<engine::Label> Text;
    HAS_FIELDS(NHUDFirstSteps)

    void OnInit() override;
    void OnUpdate() override;

    static bool HasPlayed(bool byFinger);  // on this machine, with that hand, for long enough to learn one

private:
    enum Step : unsigned { Walk, Look, Fire, Reload, Change, Jump, Duck, Aim, Throw, Follow, Steps };
    static constexpr unsigned kAll = (1u << Steps) - 1;

    void DetectLearnedSteps(const GamePlayer& me, const GameWeaponSlotMgr& slots);
    std::optional<Step> NextHint(const GamePlayer& me, const GameWeaponSlotMgr& slots) const;
    bool HasLearned(Step step) const { return _learnedSteps >> step & 1; }
    bool CanShowHint(Step step) const;  // what isn't urgent goes after a while
    void MarkLearned(Step step);

    unsigned _learnedSteps = 0;  // a bit a step, by the hands that play now
    bool _byFinger = false;
    struct PlayerState {  // of this life, at the last update
        eEquipSlot slot;
        int ammo, grenades;
        glm::vec3 place;
        glm::quat look;
    };
    std::optional<PlayerState> _lastState;
    int _walked = 0;                               // in so many updates
    float _turned = 0;                             // so far, in radians
    float _enemyDistance = 0;                      // how far away the nearest one in sight is
    double _lastShotTime = 0, _enemySeenTime = 0;  // in this life; the second is its beginning at first
    std::array<double, Steps> _hintTimes{};        // in this match
};
