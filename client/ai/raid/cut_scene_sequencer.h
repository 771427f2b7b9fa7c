// Shows the next stage before it begins: a camera flies through the map, and the boss roars.
#pragma once

#include <string>
#include <vector>

#include "client/match/camera/game_camera_manager.h"
#include "engine/scene/component.h"

enum class CutSceneType : int { Move, Rotate, Animate };

struct CutSceneSequenceData {
    CutSceneType _cutSceneType{};
    float _playTime = 0;
    engine::Ref<engine::SceneObject> _from, _to;  // without a place to go the camera stays
    HAS_FIELDS(CutSceneSequenceData)
};

struct CutSceneSequenceSet {
    std::vector<int> _stageIndexList;
    std::vector<CutSceneSequenceData> _sequenceDataList;
    HAS_FIELDS(CutSceneSequenceSet)
};

class CutSceneSequencer : public engine::Component {
public:
    engine::Ref<engine::Camera> _cutSceneCamera;
    std::vector<CutSceneSequenceSet> _sequenceSetList;
    HAS_FIELDS(CutSceneSequencer)

    static engine::Ref<CutSceneSequencer> Instance();  // the map's; none if it has none

    void Init();
    void Play(int stageIndex, engine::Handler<> endCallback);  // over at once, if there is nothing to show
    void Stop();

private:
    engine::Coroutine Run(CutSceneSequenceSet set);
    engine::Coroutine PlayStep(CutSceneSequenceData step);

    engine::Handler<> _endCallback;
    engine::CoroutineHandle _playSequenceCoroutine;
    GameCameraManager::CameraState _cameraBefore = GameCameraManager::CameraState::PlayCam;
};
