// A figure as others see it. It looks where its player looks, and its feet follow when that is too far round.
#pragma once

#include "client/world/models/qiv_model_object.h"
#include "engine/animation/aim_solver.h"

class QivGVModelObject : public QivModelObject {
public:
    struct Costume {
        int ID = 0;  // in the table of costumes
        std::vector<Ref<engine::SceneObject>> pieces;
        std::vector<Ref<engine::SceneObject>> inPlaceOf;  // these show nothing meanwhile
        HAS_FIELDS(Costume)
    };

    Ref<engine::SceneObject> _RightWeaponPoint, _LeftWeaponPoint;  // in its hands
    Ref<engine::SceneObject> InfoPos;                              // name and health stand there
    Ref<engine::AimSolver> _AimIK;
    std::vector<Ref<engine::SceneObject>> _redWear, _blueWear;  // by which teams are told apart
    std::vector<Costume> _costumes;
    HAS_FIELDS(QivGVModelObject)

    Ref<QivModelObject> weaponObj, _DualWeaponObj;
    std::string _weaponName, _DualWeaponName;  // the pools they came from
    glm::vec3 _lookAtOffset{0, 4.1f, 0};       // of its eyes, from where it stands

    void SetLookRot(const glm::quat& rotation, bool isMove);
    const glm::quat& GetLookRot() const { return _lookRot; }
    glm::vec3 GetLookPos() const;  // a point ahead of its eyes
    void SetLookIKActive(bool on);

    void ForceClampLowerBody();               // all of it looks there at once
    void TurnBody(const glm::quat& towards);  // for this frame, wherever he looks
    void SetDashAnim(bool on);

    void SetTeam(int team);                              // marks enemies
    void SetTeamOutfit(int team);                        // -1 wears no team's colours
    void WearCostumes(const std::vector<int>& itemIDs);  // these and no others
    void ReleaseIndentifications();
    void ModelClear() override;

private:
    void OnCreated() override;
    void OnFrame() override;
    void TurnLowerBody();
    void AnimateTurn(float degrees);

    bool EnableLookIK = true;
    glm::quat _lookRot{1, 0, 0, 0}, _startLookRot{1, 0, 0, 0}, _goalLookRot{1, 0, 0, 0};
    float _goalLookRotDelta = 1;  // of the way from start to goal
    bool _turnsLowerBody = false;
    std::vector<int> _veconSpawnIndex;
};
