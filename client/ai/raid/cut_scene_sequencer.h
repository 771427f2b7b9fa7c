// Shows a cut scene before a stage begins: a camera flies through the map, and the boss roars.
#pragma once

#include <string>
#include <vector>

#include "client/match/camera/game_camera_manager.h"
#include "engine/scene/component.h"

enum class CutSceneType : int { Move, Rotate, Animate };

struct CutSceneSequenceData {
    CutSceneType _cutSceneType{};
    float _playTime = 0;                          // seconds
    engine::Ref<engine::SceneObject> _from, _to;  // the camera stands still if one of them is missing
    HAS_FIELDS(CutSceneSequenceData)
};

struct CutSceneSequenceSet {
    std::vector<int> _stageIndexList;  // the stages that begin with this cut scene
    std::vector<CutSceneSequenceData> _sequenceDataList;
    HAS_FIELDS(CutSceneSequenceSet)
};

class CutSceneSequencer : public engine::Component {
public:
    engine::Ref<engine::Camera> _cutSceneCamera;
    std::vector<CutSceneSequenceSet> _sequenceSetList;
    HAS_FIELDS(CutSceneSequencer)

    static engine::Ref<CutSceneSequencer> Instance();  // null if the map has no cut scenes

    void Init();
    void Play(int stageID, engine::Handler<> endCallback);
    void Stop();

private:
    engine::Coroutine PlayAllSteps(CutSceneSequenceSet cutScene);
    engine::Coroutine PlayStep(CutSceneSequenceData step);
    void PlaceCameraAt(const engine::SceneObject& start);
    engine::Coroutine AnimateCamera(CutSceneSequenceData step);

    engine::Handler<> _endCallback;
    engine::CoroutineHandle _playSequenceCoroutine;
    GameCameraManager::CameraState _cameraBefore = GameCameraManager::CameraState::PlayCam;
};
