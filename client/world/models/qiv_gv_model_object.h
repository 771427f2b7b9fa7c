// The third-person model of a character. Its upper body turns to where the player looks. The lower body
// follows while the character moves, or when the player looks too far aside.
#pragma once

#include "client/world/models/qiv_model_object.h"
#include "engine/animation/aim_solver.h"

class QivGVModelObject : public QivModelObject {
public:
    struct Costume {
        int ID = 0;  // row in the costume table
        std::vector<Ref<engine::SceneObject>> pieces;
        std::vector<Ref<engine::SceneObject>> inPlaceOf;  // parts that are hidden while the costume is worn
        HAS_FIELDS(Costume)
    };

    Ref<engine::SceneObject> _RightWeaponPoint, _LeftWeaponPoint;  // parents of the weapons in the hands
    Ref<engine::SceneObject> InfoPos;                              // position of the name and health bar
    Ref<engine::AimSolver> _AimIK;
    std::vector<Ref<engine::SceneObject>> _redWear, _blueWear;  // clothes in the teams' colours
    std::vector<Costume> _costumes;
    HAS_FIELDS(QivGVModelObject)

    Ref<QivModelObject> weaponObj, _DualWeaponObj;
    std::string _weaponName, _DualWeaponName;  // the names of the weapons' pools
    glm::vec3 _lookAtOffset{0, 4.1f, 0};       // from the character's position to the eyes

    void SetLookRot(const glm::quat& rotation, bool isMove);
    const glm::quat& GetLookRot() const { return _lookRot; }
    glm::vec3 GetLookPos() const;  // a point that the character looks at
    void SetLookIKActive(bool on);

    void ForceClampLowerBody();  // turns the whole body to the look direction at once
    // Turns the whole body a little towards this rotation; to be called in each frame. The look direction
    // doesn't matter.
    void TurnBodyTowards(const glm::quat& targetRotation);
    void SetDashAnim(bool on);

    void SetTeam(int team);                              // 0 marks the character as an enemy
    void SetTeamOutfit(int team);                        // 0 is red, 1 blue, -1 neither
    void WearCostumes(const std::vector<int>& itemIDs);  // replaces all other costumes
    void ReleaseIndentifications();                      // removes the mark of an enemy
    void ModelClear() override;

private:
    void OnCreated() override;
    void OnFrame() override;
    void TurnLowerBody();
    void AnimateTurn(float degrees);

    bool EnableLookIK = true;
    glm::quat _lookRot{1, 0, 0, 0};  // the current look direction, between start and goal
    glm::quat _startLookRot{1, 0, 0, 0}, _goalLookRot{1, 0, 0, 0};
    float _goalLookRotDelta = 1;  // how far the look has turned from start to goal; from 1 on, it has arrived
    bool _isLowerBodyTurning = false;
    std::vector<int> _veconSpawnIndex;  // effects that mark an enemy
};
