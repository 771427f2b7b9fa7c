// Sounds by the names of the sound table.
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
    using Playing = engine::Ref<SoundObject>;  // none if nothing plays

    void Initialize();  // makes the sources

    // Fetched ahead; the second looks up the sound's bundle.
    void DownloadBundle(const std::string& bundleKey, const std::string& fileNameKey, bool preload);
    void Download(const std::string& key, bool preload);
    void PreloadUiSound();
    // The sound's clip; where words differ, the one in the player's language: "enemy_down_ptbr".
    static std::string LocalisedClipName(const QivData::SoundTableInfo::Info& row);
    bool IsExist(const std::string& _fileName) const;

    Playing PlaySound(const std::string& fileName, const glm::vec3& pos);
    Playing PlaySound(const std::string& fileName, const engine::Ref<engine::SceneObject>& parent,
                      bool is3rdPlayer);
    static void PlayClip(const std::shared_ptr<engine::Sound>& clip, const glm::vec3& pos);  // a map's own
    void PlayOwnShot(const std::string& fileName);  // what others do is lower under it
    Playing PlayBgm(const std::string& _fileName);  // goes on unheard while sounds are off
    void StopBGM();
    void StopSoundEffects();
    void UpdateSoundObj();                            // the volumes in the options have changed
    void PreviewVolumes(float music, float effects);  // until the next call of the one above
    static constexpr int AMBIENCE_CHANNEL = 101;      // the channel of what a map brings along
    static bool IsSoundOn();
    static float MusicVolume();  // as the options say, or as the player tries them
    static float EffectVolume();

    void DisposePool();  // stops all and forgets what was not preloaded

private:
    using ClipVariants = std::vector<std::shared_ptr<engine::Sound>>;  // "shot", "shot_2", "shot_3"
    using Clips = std::unordered_map<std::string, ClipVariants>;       // by the name of the first

    static std::shared_ptr<engine::Sound> RandomVariant(const ClipVariants& takes);
    // A free source set up for this sound; none if the table lacks it.
    Playing Prepare(std::vector<Playing>& pool, const std::string& fileName, float option);
    Playing PrepareAt(const glm::vec3& place, const std::string& fileName);

    struct Volumes {
        float music, effects;
    };
    void SetVolumes();

    std::optional<Volumes> _previewVolumes;
    double _ownShotTime = -1;  // when
    long _frame = 0;           // in which …
    std::unordered_map<std::string, std::multimap<float, Playing>>
        _startedThisFrame;                       // … these did, by distance
    std::vector<Playing> _sourcePool, _bmgPool;  // the one used last is the last
    Clips AudioClips, preLoadSounds;
};
