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

void CutSceneSequencer::Play(int stageIndex, Handler<> endCallback) {
    const auto set = std::ranges::find_if(_sequenceSetList, [&](const auto& each) {
        return std::ranges::count(each._stageIndexList, stageIndex) > 0;
    });
    if (set == _sequenceSetList.end() || !_cutSceneCamera) return endCallback();
    auto& cameras = GameCameraManager::Instance();
    if (!_playSequenceCoroutine.IsRunning()) _cameraBefore = cameras.currentState;
    cameras.SetCameraMode(GameCameraManager::CameraState::WorldCamera);
    _endCallback = std::move(endCallback);
    _cutSceneCamera->Owner().SetActive(true);
    _playSequenceCoroutine.Stop();
    _playSequenceCoroutine = RunCoroutine(Run(*set));
}

Coroutine CutSceneSequencer::Run(CutSceneSequenceSet set) {
    for (const CutSceneSequenceData& step : set._sequenceDataList) {
        co_await PlayStep(step);
        co_await NextFrame();
    }
    Stop();
}

Coroutine CutSceneSequencer::PlayStep(CutSceneSequenceData step) {
    SceneObject& camera = _cutSceneCamera->Owner();
    if (step._from) {
        camera.SetPosition(step._from->Global().position);
        camera.SetRotation(step._from->Global().rotation);
    }
    const auto boss =
        step._cutSceneType == CutSceneType::Animate ? PVE::Manager::Instance().GetBossNpc() : nullptr;
    if (boss && boss->_modelObj) boss->_modelObj->PlayAnimation("Shout", 1);
    if (step._cutSceneType == CutSceneType::Animate || !step._from || !step._to) {
        co_await Seconds(step._playTime);
        co_return;
    }
    const Pose from = step._from->Global(), to = step._to->Global();
    for (float t = 0; t <= step._playTime;) {
        t += static_cast<float>(World::current->clock.delta);
        const float share = step._playTime > 0 ? std::min(t / step._playTime, 1.0f) : 1;
        if (step._cutSceneType == CutSceneType::Move)
            camera.SetPosition(glm::mix(from.position, to.position, share));
        else
            camera.SetRotation(glm::slerp(from.rotation, to.rotation, share));
        co_await NextFrame();
    }
}

// Whoever waits for the end hears of it before he sees through his own eyes again. The fallen get back the
// camera they had, unless somebody has helped them up meanwhile.
void CutSceneSequencer::Stop() {
    if (!_playSequenceCoroutine.IsRunning()) return;
    _cutSceneCamera->Owner().SetActive(false);
    std::exchange(_endCallback, {})();
    _playSequenceCoroutine.Stop();
    auto& cameras = GameCameraManager::Instance();
    if (cameras.currentState == GameCameraManager::CameraState::WorldCamera)
        cameras.SetCameraMode(_cameraBefore);
}
