#include "client/world/models/qiv_animation_object.h"

#include "client/core/define.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/animation/clip_player.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(QivAnimationObject::AnimationInfo, void, _key, _animation, _playName, _soundName)
FIELDS(QivAnimationObject, void, _list)
REGISTER_COMPONENT(QivAnimationObject)

// Starts all clips with this key and their sounds. Returns the components that play the clips, so that
// callers can wait until the clips have ended.
QivAnimationObject::PlayingClips QivAnimationObject::Play(const std::string& key) const {
    PlayingClips startedClips;
    for (const AnimationInfo& info : _list) {
        if (info._key != key || !info._animation) continue;
        info._animation->Play(info._playName);
        if (!info._soundName.empty()) Define::SoundMgr().PlaySound(info._soundName, nullptr, false);
        startedClips.push_back(info._animation);
    }
    return startedClips;
}

void QivAnimationObject::SkipToEnd(const std::string& key) const {
    constexpr double kLongestClip = 60;  // seconds
    for (const AnimationInfo& info : _list)
        if (info._key == key && info._animation && info._animation->Play(info._playName))
            info._animation->Update(kLongestClip);
}
