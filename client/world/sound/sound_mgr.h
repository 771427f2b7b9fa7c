// Plays sounds by their names in the sound table.
//
//     Define::SoundMgr().PlaySound("grenade_bounces", position);
#pragma once

#include <glm/vec3.hpp>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/scene/scene_object.h"

namespace engine {
class Sound;
}  // namespace engine
namespace QivData::SoundTableInfo {
struct Info;
}
class SoundObject;

class SoundMgr : public engine::Object {
public:
    void Initialize();  // creates the audio sources

    // Both functions load a clip before it is needed. With `preload`, the clip stays loaded after a match.
    // The second function looks up the clip's bundle.
    void DownloadBundle(const std::string& bundleKey, const std::string& clipName, bool preload);
    void Download(const std::string& key, bool preload);
    void PreloadUiSound();
    // Returns the name of the sound's clip. A clip in the player's language has a name that ends with the
    // language, as in "enemy_down_ptbr".
    static std::string LocalisedClipName(const QivData::SoundTableInfo::Info& row);
    bool IsExist(const std::string& _fileName) const;

    // The functions that play a sound return null if there is nothing to play.
    engine::Ref<SoundObject> PlaySound(const std::string& fileName, const glm::vec3& pos);
    engine::Ref<SoundObject> PlaySound(const std::string& fileName,
                                       const engine::Ref<engine::SceneObject>& parent, bool is3rdPlayer);
    // Plays a clip that doesn't have to be in the sound table.
    static void PlayClip(const std::shared_ptr<engine::Sound>& clip, const glm::vec3& pos);
    void PlayFirstPersonShot(const std::string& fileName);  // other players' sounds are quieter for a moment
    // If sounds are off, the music plays silently.
    engine::Ref<SoundObject> PlayBgm(const std::string& _fileName);
    void StopBGM();
    void StopSoundEffects();
    void UpdateSoundObj();                            // applies the volumes in the options
    void PreviewVolumes(float music, float effects);  // applies these volumes until UpdateSoundObj is called
    static constexpr int AMBIENCE_CHANNEL = 101;      // the audio channel of a map's ambient sounds
    static bool IsSoundOn();
    static float MusicVolume();  // the volume in the options, or the previewed one
    static float EffectVolume();

    void DisposePool();  // stops all sounds and releases the clips that weren't preloaded

private:
    using ClipVariants = std::vector<std::shared_ptr<engine::Sound>>;  // "shot", "shot_2", "shot_3"
    using Clips = std::unordered_map<std::string, ClipVariants>;       // by the name of the first variant

    using SoundsByDistance = std::multimap<float, engine::Ref<SoundObject>>;  // the nearest first
    enum class SoundKind { Effect, Music };

    static std::shared_ptr<engine::Sound> RandomVariant(const ClipVariants& variants);
    std::shared_ptr<engine::Sound> FindClip(const QivData::SoundTableInfo::Info& row,
                                            const std::string& soundName) const;
    void LoadClip(const std::string& clipName, const std::string& bundle, bool staysLoaded);
    void StoreClips(const std::string& clipName, const std::string& bundle, bool staysLoaded);
    static ClipVariants LoadVariants(const std::string& clipName, const std::string& bundle);
    // Sets up a free audio source for a sound, but doesn't play it. Returns null for unknown names.
    engine::Ref<SoundObject> SetUpSource(SoundKind kind, const std::string& soundName);
    engine::Ref<SoundObject> SetUpSourceAt(const glm::vec3& position, const std::string& soundName);
    void ClearSoundsOfLastFrame();
    static bool MakeRoomForSound(float distance, SoundsByDistance& sameSounds);
    void SetPitchAndBaseVolume(SoundObject& sound, const QivData::SoundTableInfo::Info& row,
                               const std::string& soundName) const;
    bool IsLocalPlayerShooting() const;

    struct Volumes {
        float music, effects;
    };
    void SetVolumes();

    std::optional<Volumes> _previewVolumes;
    double _ownShotTime = -1;  // real time of the local player's last shot
    long _frame = 0;           // the frame in which the sounds of `_startedThisFrame` have started
    // By the sounds' names, and by their distance from the listener.
    std::unordered_map<std::string, SoundsByDistance> _startedThisFrame;
    // For effects and for music. The most recently used source is the last one.
    std::vector<engine::Ref<SoundObject>> _sourcePool, _bmgPool;
    Clips AudioClips, preLoadSounds;
};
