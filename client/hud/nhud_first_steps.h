// Teaches new players the controls: shows a hint when an action would help, for keyboard and mouse or for
// touch. An action that the player has done once is learned, and has no hint any more on this device.
#pragma once

#include <array>
#include <glm/gtc/quaternion.hpp>
#include <optional>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}
class GamePlayer;
enum class eEquipSlot : int;

class NHUDFirstSteps : public NHUDBase {
public:
    engine::Ref<engine::Label> Text;
    HAS_FIELDS(NHUDFirstSteps)

    void OnInit() override { RestartForCurrentControls(); }
    void OnUpdate() override;

    // Whether the player has learned anything with touch controls, or with keyboard and mouse.
    static bool HasPlayedWithTouch();
    static bool HasPlayedWithMouse();

private:
    // The actions to learn. The settings store a bit for each action, in this order.
    enum Step : unsigned {
        Walk,
        Look,
        Fire,
        Reload,
        ChangeWeapon,
        Jump,
        Crouch,
        Aim,
        Throw,
        FindEnemies,  // with the help of the minimap
        kStepCount
    };
    static constexpr unsigned kAllSteps = (1u << kStepCount) - 1;

    struct PlayerState {
        eEquipSlot slot;  // slot of the weapon in hand
        int ammo, grenades;
        glm::vec3 position;
        glm::quat viewRotation;
    };

    void RestartForCurrentControls();
    static PlayerState CurrentState(const GamePlayer& me);
    void DetectLearnedSteps(const GamePlayer& me, bool isEnemyVisible);
    void DetectActions(const GamePlayer& me, const PlayerState& before, const PlayerState& after);
    void OnEnemySeen();
    void DetectWalking(const PlayerState& before, const PlayerState& after);
    void DetectLooking(const PlayerState& before, const PlayerState& after);
    void ResetHintTimers();
    bool HasFiredSinceSpawn() const { return _lastShotTime != 0; }
    std::optional<Step> NextHint(const GamePlayer& me, std::optional<float> visibleEnemyDistance) const;
    std::optional<Step> NextHintInFight(const GamePlayer& me, float enemyDistance) const;
    std::optional<Step> NextHintOutsideFight(const GamePlayer& me) const;
    bool NeedsHelpFindingEnemies(const GamePlayer& me) const;
    void ShowOrHideHint(std::optional<Step> step);
    void ShowHint(Step step);
    bool HasLearned(Step step) const { return _learnedSteps >> step & 1; }
    bool NeedsBriefHint(Step step) const;
    void MarkLearned(Step step);

    unsigned _learnedSteps = 0;  // a bit for each Step learned with the current kind of controls
    bool _usesTouch = false;     // the current kind of controls
    std::optional<PlayerState> _previousState;  // at the last update; empty while the player is dead
    int _updatesWalked = 0;                     // number of updates in which the player moved
    float _angleTurned = 0;                     // how far the player has turned the view so far, in radians
    double _lastShotTime = 0;                   // 0 if the player hasn't fired since the last respawn
    double _enemyLastSeenTime = 0;              // when the player last saw an enemy, or else the last respawn
    std::array<double, kStepCount> _hintTimes{};  // when each hint was first shown in this match, or 0
};
