#include "client/ai/raid/cut_scene_sequencer.h"

#include <algorithm>
#include <glm/common.hpp>

#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "engine/render/camera.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(CutSceneSequenceData, void, _cutSceneType, _playTime, _from, _to)
FIELDS(CutSceneSequenceSet, void, _stageIndexList, _sequenceDataList)
FIELDS(CutSceneSequencer, void, _cutSceneCamera, _sequenceSetList)
REGISTER_COMPONENT(CutSceneSequencer)

Ref<CutSceneSequencer> CutSceneSequencer::Instance() { return World::current->Find<CutSceneSequencer>(); }

void CutSceneSequencer::Init() {
    if (_cutSceneCamera) _cutSceneCamera->Owner().SetActive(false);
}

namespace {

// Returns the cut scene with which a stage begins, or null if it has none.
const CutSceneSequenceSet* FindCutScene(const std::vector<CutSceneSequenceSet>& cutScenes, int stageID) {
    const auto belongsToStage = [stageID](const CutSceneSequenceSet& cutScene) {
        return std::ranges::count(cutScene._stageIndexList, stageID) > 0;
    };
    const auto found = std::ranges::find_if(cutScenes, belongsToStage);
    return found == cutScenes.end() ? nullptr : &*found;
}

}  // namespace

// Plays the cut scene of a stage, and calls `endCallback` at its end, or immediately if the stage has no cut
// scene. The callback lets the stage begin. If this cut scene replaces a running one, the old callback isn't
// called, because the new stage would then begin too early.
void CutSceneSequencer::Play(int stageID, Handler<> endCallback) {
    const CutSceneSequenceSet* const cutScene = FindCutScene(_sequenceSetList, stageID);
    if (!cutScene || !_cutSceneCamera) return endCallback();
    auto& cameras = GameCameraManager::Instance();
    const bool isReplacingCutScene = _playSequenceCoroutine.IsRunning();
    if (!isReplacingCutScene) _cameraBefore = cameras.currentState;  // for the return in Stop()
    cameras.SetCameraMode(GameCameraManager::CameraState::WorldCamera);
    _endCallback = std::move(endCallback);
    _cutSceneCamera->Owner().SetActive(true);
    _playSequenceCoroutine.Stop();
    _playSequenceCoroutine = RunCoroutine(PlayAllSteps(*cutScene));
}

Coroutine CutSceneSequencer::PlayAllSteps(CutSceneSequenceSet cutScene) {
    for (const CutSceneSequenceData& step : cutScene._sequenceDataList) {
        co_await PlayStep(step);
        co_await NextFrame();
    }
    Stop();
}

namespace {

constexpr auto kBossRoar = CutSceneType::Animate;

void LetBossRoar() {
    const auto boss = PVE::Manager::Instance().GetBossNpc();
    const auto model = boss ? boss->_modelObj : nullptr;
    if (model) model->PlayAnimation("Shout", 1);
}

}  // namespace

// Plays one step: the camera moves or rotates, or stands still while the boss roars. It also stands still if
// the map gives the step no start or no end.
Coroutine CutSceneSequencer::PlayStep(CutSceneSequenceData step) {
    if (step._from) PlaceCameraAt(*step._from);
    const bool isBossRoaring = step._cutSceneType == kBossRoar;
    if (isBossRoaring) LetBossRoar();
    const bool isCameraStanding = isBossRoaring || !step._from || !step._to;
    if (isCameraStanding)
        co_await Seconds(step._playTime);
    else
        co_await AnimateCamera(step);
}

void CutSceneSequencer::PlaceCameraAt(const SceneObject& start) {
    SceneObject& camera = _cutSceneCamera->Owner();
    camera.SetPosition(start.WorldPose().position);
    camera.SetRotation(start.WorldPose().rotation);
}

// Moves or rotates the camera from the step's start to its end.
Coroutine CutSceneSequencer::AnimateCamera(CutSceneSequenceData step) {
    SceneObject& camera = _cutSceneCamera->Owner();
    const Pose from = step._from->WorldPose(), to = step._to->WorldPose();
    float elapsedTime = 0;
    while (elapsedTime <= step._playTime) {
        elapsedTime += static_cast<float>(World::current->clock.deltaTime);
        const float progress = step._playTime > 0 ? std::min(elapsedTime / step._playTime, 1.0f) : 1;
        if (step._cutSceneType == CutSceneType::Move)
            camera.SetPosition(glm::mix(from.position, to.position, progress));
        else
            camera.SetRotation(glm::slerp(from.rotation, to.rotation, progress));
        co_await NextFrame();
    }
}

// Ends the cut scene, calls the callback that was passed to Play(), and returns to the camera that was active
// before, for example that of a dead player. If another camera has been activated since the cut scene began,
// for example by the callback, that camera stays active.
void CutSceneSequencer::Stop() {
    if (!_playSequenceCoroutine.IsRunning()) return;
    _cutSceneCamera->Owner().SetActive(false);
    const Handler<> endCallback = std::exchange(_endCallback, {});
    endCallback();
    _playSequenceCoroutine.Stop();
    auto& cameras = GameCameraManager::Instance();
    if (cameras.currentState == GameCameraManager::CameraState::WorldCamera)
        cameras.SetCameraMode(_cameraBefore);
}
