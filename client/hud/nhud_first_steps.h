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

    void Watch(const GamePlayer& me, const GameWeaponSlotMgr& slots);
    std::optional<Step> Next(const GamePlayer& me, const GameWeaponSlotMgr& slots) const;
    bool Knows(Step step) const { return _known >> step & 1; }
    bool MayTell(Step step) const;  // what isn't urgent goes after a while
    void Learn(Step step);

    unsigned _known = 0;  // a bit a step, by the hands that play now
    bool _byFinger = false;
    struct Seen {  // of this life, at the last update
        eEquipSlot slot;
        int ammo, grenades;
        glm::vec3 place;
        glm::quat look;
    };
    std::optional<Seen> _seen;
    int _walked = 0;                      // in so many updates
    float _turned = 0;                    // so far, in radians
    float _foe = 0;                       // how far away the nearest one in sight is
    double _shotAt = 0, _foeAt = 0;       // in this life; the second is its beginning at first
    std::array<double, Steps> _toldAt{};  // in this match
};
