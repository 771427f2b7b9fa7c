#include "client/world/sound/sound_mgr.h"

#include <algorithm>
#include <span>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/login/options/game_option.h"
#include "client/login/service_manager.h"
#include "client/world/sound/scene_sounds.h"
#include "client/world/sound/sound_object.h"
#include "engine/assets/bundle.h"
#include "engine/audio/audio_channel.h"
#include "engine/audio/audio_listener.h"
#include "engine/core/random.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;

// ---- audio sources ----

namespace {

// Sounds that make all other sounds quieter: hits on the local player, and the explosion of the bomb, which
// the cries of its victims would drown otherwise.
constexpr const char* kPrioritySounds[] = {"sound_hit_e", "sound_karambit_hit_body", "player_hit",
                                           "sound_c4_explosion"};
// Sounds without a position whose pitch and volume vary nevertheless.
constexpr const char* kVariedSounds[] = {"hit_mark", "headshot_e", "sound_hit_e", "select_gun"};

constexpr float kVolumeUnderOwnShot = 0.7f;  // factor for sounds of the match while the local player shoots

constexpr int AUDIOSOURCE_BUFFER_SIZE = 120, BGMSOURCE_BUFFER_SIZE = 10;

bool Contains(std::span<const char* const> names, const std::string& name) {
    return std::ranges::any_of(names, [&](const char* other) { return name == other; });
}

// Returns a clip that is part of the program, or null if there is no clip of that name. Buttons use such
// clips, because they have sounds before anything is downloaded.
std::shared_ptr<Sound> BuiltInClip(const std::string& name) { return Bundle::BuiltIn().Find<Sound>(name); }

// Returns a sound's row in the sound table, or null for unknown names. Sounds that are part of the program
// can be missing in the table, and get default values.
const QivData::SoundTableInfo::Info* FindSoundRow(const std::string& soundName) {
    static const auto kDefaultRow = [] {
        QivData::SoundTableInfo::Info row;
        row.volume = 1;
        return row;
    }();
    const auto* table = GameData::getSoundTableInfo();
    const auto* row = table ? table->GetItem(soundName) : nullptr;
    if (row) return row;
    return BuiltInClip(soundName) ? &kDefaultRow : nullptr;
}

// Creates an audio source that no sound uses yet.
Ref<SoundObject> CreateSource(const Ref<SceneObject>& root) {
    const auto object = Create(Format("AudioSource{0}", root->ChildCount()), root);
    const auto source = object->Add<AudioSource>();
    source->SetEnabled(false);
    source->spatialBlend = 1;
    const auto sound = object->Add<SoundObject>();
    sound->_audioSource = source;
    return sound;
}

// The parent of all sources, which stays when the scene changes.
Ref<SceneObject> SourcesRoot() {
    if (const auto root = World::current->PersistentRoot().Child("AudioSources")) return root;
    const auto root = Create("AudioSources");
    KeepAcrossScenes(root);
    return root;
}

// Returns the audio source that has been free for the longest time, or a new source if all are playing.
SoundObject& TakeFreeOrNewSource(std::vector<Ref<SoundObject>>& pool) {
    std::erase(pool, nullptr);
    const auto free =
        std::ranges::find_if(pool, [](const auto& sound) { return !sound->_audioSource->IsPlaying(); });
    if (free == pool.end())
        pool.push_back(CreateSource(SourcesRoot()));
    else
        std::rotate(free, free + 1, pool.end());  // to the end, as the most recently used one
    return *pool.back();
}

void StopAll(const std::vector<Ref<SoundObject>>& pool) {
    for (const auto& sound : pool)
        if (sound && sound->_audioSource->clip) sound->_audioSource->Stop();
}

void SetVolume(const std::vector<Ref<SoundObject>>& pool, float volumeSetting) {
    for (const auto& sound : pool)
        if (sound) sound->_audioSource->volume = sound->baseVolume * volumeSetting;
}

// Whether a sound has priority: sounds without priority are quieter while it plays.
bool IsPrioritySound(const QivData::SoundTableInfo::Info& row, const std::string& soundName) {
    return row.BundleName == "sound_voice" || Contains(kPrioritySounds, soundName);
}

// Small random differences, so that repeated sounds don't seem mechanical.
void VaryPitchAndVolume(SoundObject& sound) {
    sound._audioSource->pitch = Random::Instance().NextFloat(0.96f, 1.04f);
    sound.baseVolume *= Random::Instance().NextFloat(0.84f, 1.19f);
}

}  // namespace

void SoundMgr::Initialize() {
    const auto root = SourcesRoot();
    for (int i = 0; i < AUDIOSOURCE_BUFFER_SIZE; ++i) _sourcePool.push_back(CreateSource(root));
    for (int i = 0; i < BGMSOURCE_BUFFER_SIZE; ++i) _bmgPool.push_back(CreateSource(root));
}

std::shared_ptr<Sound> SoundMgr::RandomVariant(const ClipVariants& variants) {
    if (variants.size() == 1) return variants.front();
    const int index = Random::Instance().NextInt(0, static_cast<int>(variants.size()));
    return variants.at(static_cast<std::size_t>(index));
}

// A loaded variant of the sound's clip, otherwise the clip that is part of the program. Null if there is
// neither.
std::shared_ptr<Sound> SoundMgr::FindClip(const QivData::SoundTableInfo::Info& row,
                                          const std::string& soundName) const {
    const Clips& clips = row.preload ? preLoadSounds : AudioClips;
    const auto found = clips.find(LocalisedClipName(row));
    const auto loadedClip = found == clips.end() ? nullptr : RandomVariant(found->second);
    return loadedClip ? loadedClip : BuiltInClip(soundName);
}

// Sets up a free source with the clip, volume and range of a sound, without playing it. Returns null for
// unknown names.
Ref<SoundObject> SoundMgr::SetUpSource(SoundKind kind, const std::string& soundName) {
    const auto* row = FindSoundRow(soundName);
    if (!row) return {};
    const bool isMusic = kind == SoundKind::Music;
    SoundObject& sound = TakeFreeOrNewSource(isMusic ? _bmgPool : _sourcePool);
    AudioSource& source = *sound._audioSource;
    source.clip = FindClip(*row, soundName);
    source.minDistance = row->InnerRadius;
    source.maxDistance = row->OuterRadius;
    source.loop = isMusic && row->Loop == 1;  // effects always play once
    sound.hasPriority = IsPrioritySound(*row, soundName);
    SetPitchAndBaseVolume(sound, *row, soundName);
    source.volume = sound.baseVolume * (isMusic ? MusicVolume() : EffectVolume());
    return &sound;
}

// Sets the sound's volume to the value in the sound table, and varies volume and pitch a little for sounds
// that repeat often. Sounds of the match without priority are also quieter while the local player shoots,
// because his loud shots drown them.
void SoundMgr::SetPitchAndBaseVolume(SoundObject& sound, const QivData::SoundTableInfo::Info& row,
                                     const std::string& soundName) const {
    const bool is3D = ToLower(row.Sound3D) == "y";
    sound._audioSource->pitch = 1;
    sound.baseVolume = row.volume;
    if (is3D || Contains(kVariedSounds, soundName)) VaryPitchAndVolume(sound);
    if (is3D && !sound.hasPriority && IsLocalPlayerShooting()) sound.baseVolume *= kVolumeUnderOwnShot;
}

// Whether the local player, or the player whom he watches, has fired a shot just now.
bool SoundMgr::IsLocalPlayerShooting() const {
    constexpr double kShotSeconds = 0.25;
    return World::current->clock.realTime - _ownShotTime < kShotSeconds;
}

// Sets up a free source for an effect at a position, without playing it. If the same sound starts more than
// three times in one frame, only the three nearest ones play, because they would drown all other sounds
// otherwise. Returns null if the new sound isn't one of them.
Ref<SoundObject> SoundMgr::SetUpSourceAt(const glm::vec3& position, const std::string& soundName) {
    if (!IsSoundOn()) return {};
    ClearSoundsOfLastFrame();
    const auto listener = AudioListener::Current();
    const float distance = listener ? glm::distance(listener->Owner().WorldPose().position, position) : 0;
    SoundsByDistance& sameSounds = _startedThisFrame[soundName];
    const bool hasRoom = MakeRoomForSound(distance, sameSounds);  // stops a farther sound if necessary
    if (!hasRoom) return {};
    const Ref<SoundObject> sound = SetUpSource(SoundKind::Effect, soundName);
    if (sound) sameSounds.emplace(distance, sound);
    return sound;
}

// Empties `_startedThisFrame` when a new frame has begun.
void SoundMgr::ClearSoundsOfLastFrame() {
    const long currentFrame = World::current->clock.frameNumber;
    if (_frame != currentFrame) _startedThisFrame.clear();
    _frame = currentFrame;
}

// Limits how many of the same sounds start in one frame. If the limit is reached, stops the farthest sound so
// that a new one at this distance can play, or returns false if the new sound would be the farthest.
bool SoundMgr::MakeRoomForSound(float distance, SoundsByDistance& sameSounds) {
    constexpr std::size_t kMostAtOnce = 3;
    if (sameSounds.size() < kMostAtOnce) return true;
    const auto farthest = std::prev(sameSounds.end());
    const auto& [farthestDistance, farthestSound] = *farthest;
    if (farthestDistance <= distance) return false;
    if (farthestSound) farthestSound->_audioSource->Stop();
    sameSounds.erase(farthest);
    return true;
}

// ---- playing ----

// Sounds are also on while the player tries volumes in the options.
bool SoundMgr::IsSoundOn() { return GameOption::Current().PlaySound || Define::SoundMgr()._previewVolumes; }

float SoundMgr::MusicVolume() {
    if (!IsSoundOn()) return 0;
    const auto& preview = Define::SoundMgr()._previewVolumes;
    return preview ? preview->music : GameOption::Current().BgmSound;
}

float SoundMgr::EffectVolume() {
    if (!IsSoundOn()) return 0;
    const auto& preview = Define::SoundMgr()._previewVolumes;
    return preview ? preview->effects : GameOption::Current().EffectSound;
}

Ref<SoundObject> SoundMgr::PlaySound(const std::string& fileName, const glm::vec3& pos) {
    const Ref<SoundObject> sound = SetUpSourceAt(pos, fileName);
    if (sound) sound->PlaySound(pos);
    return sound;
}

// Plays a sound at the position of the parent. Sounds of other players also move with the parent. Without a
// parent, the sound has no position.
Ref<SoundObject> SoundMgr::PlaySound(const std::string& fileName, const Ref<SceneObject>& parent,
                                     bool is3rdPlayer) {
    Ref<SoundObject> sound;
    if (parent)
        sound = SetUpSourceAt(parent->WorldPose().position, fileName);
    else if (IsSoundOn())
        sound = SetUpSource(SoundKind::Effect, fileName);
    if (sound) sound->PlaySound(parent, is3rdPlayer);
    return sound;
}

void SoundMgr::PlayClip(const std::shared_ptr<Sound>& clip, const glm::vec3& pos) {
    PlaySoundAt(clip, pos, EffectVolume());
}

void SoundMgr::PlayFirstPersonShot(const std::string& fileName) {
    _ownShotTime = -1;  // otherwise the last shot would make this one quieter
    PlaySound(fileName, nullptr, false);
    _ownShotTime = World::current->clock.realTime;
}

Ref<SoundObject> SoundMgr::PlayBgm(const std::string& fileName) {
    const Ref<SoundObject> sound = SetUpSource(SoundKind::Music, fileName);
    if (sound) sound->PlaySound(nullptr, false);
    return sound;
}

void SoundMgr::StopBGM() { StopAll(_bmgPool); }
void SoundMgr::StopSoundEffects() { StopAll(_sourcePool); }

void SoundMgr::UpdateSoundObj() {
    _previewVolumes.reset();
    SetVolumes();
}

void SoundMgr::PreviewVolumes(float music, float effects) {
    _previewVolumes = {music, effects};
    SetVolumes();
}

void SoundMgr::SetVolumes() {
    SetVolume(_sourcePool, EffectVolume());
    SetVolume(_bmgPool, MusicVolume());
    AudioChannel::Get(AMBIENCE_CHANNEL).volume = EffectVolume();
    BGMPlayer::SetFadeVolume(BGMPlayer::FadeVolume());  // applies the new volume to the lobby's music
}

void SoundMgr::DisposePool() {
    StopBGM();
    StopSoundEffects();
    AudioClips.clear();
}

// ---- loading clips ----

// Returns the name of the clip in the player's language, or of the common clip if there is none in that
// language.
std::string SoundMgr::LocalisedClipName(const QivData::SoundTableInfo::Info& row) {
    const std::string language = ServiceManager::Instance().localizing.GetStringTableSuffix();
    const auto* resources = GameData::getResourcesTable();
    const std::string localisedName = row.SoundName + "_" + ToLower(language);
    const bool isLocalised = resources && resources->GetData(localisedName);
    return isLocalised ? localisedName : row.SoundName;
}

bool SoundMgr::IsExist(const std::string& fileName) const {
    return AudioClips.contains(fileName) || preLoadSounds.contains(fileName);
}

// Loads the sounds of the lobby, which stay loaded.
void SoundMgr::PreloadUiSound() {
    constexpr int kForLobby = 2;  // value of the column "preload"
    const auto* table = GameData::getSoundTableInfo();
    if (!table) return;
    for (const auto& row : table->Infos.Info)
        if (row.preload == kForLobby) DownloadBundle(row.BundleName, LocalisedClipName(row), true);
}

void SoundMgr::Download(const std::string& key, bool preload) {
    const auto* resources = GameData::getResourcesTable();
    const auto* resource = resources ? resources->GetData(key) : nullptr;
    if (resource && !IsExist(key)) DownloadBundle(resource->BundleName(), resource->Name, preload);
}

// Loads a clip, so that the clip can be played later without a pause. With `preload`, the clip stays loaded
// after a match. `bundleKey` names the bundle, a file with several assets; if it is empty, the table of
// resources names the bundle.
void SoundMgr::DownloadBundle(const std::string& bundleKey, const std::string& clipName, bool preload) {
    if (clipName.empty() || IsExist(clipName)) return;
    if (!bundleKey.empty()) return LoadClip(clipName, bundleKey, preload);
    const auto* resources = GameData::getResourcesTable();
    const auto* resource = resources ? resources->GetData(clipName) : nullptr;
    if (resource)
        LoadClip(clipName, resource->BundleName(), preload);
    else
        QivLog::LogError(" *** [ SoundMgr.DownloadBundle ] Error No ResInfo " + clipName);
}

// Opens a bundle, and keeps the clip that it contains.
void SoundMgr::LoadClip(const std::string& clipName, const std::string& bundle, bool staysLoaded) {
    constexpr int kClosedAfterUse = 256;  // the loader closes bundles with this priority after use
    const auto onOpened = [this, clipName, bundle, staysLoaded] {
        StoreClips(clipName, bundle, staysLoaded);
    };
    Define::QivDataLoader()->LoadResourceBundle(bundle, {this, onOpened}, kClosedAfterUse);
}

// Keeps a clip of a loaded bundle together with all its variants. A sound whose variants aren't complete
// stays unavailable.
void SoundMgr::StoreClips(const std::string& clipName, const std::string& bundle, bool staysLoaded) {
    if (IsExist(clipName)) return;
    ClipVariants variants = LoadVariants(clipName, bundle);
    if (variants.empty()) return;
    Clips& clips = staysLoaded ? preLoadSounds : AudioClips;
    clips.emplace(clipName, std::move(variants));
}

// Returns the names of a clip and its variants, as far as the table of resources lists them: "shot",
// "shot_2", "shot_3" and so on.
static std::vector<std::string> VariantNames(const std::string& clipName) {
    const auto* resources = GameData::getResourcesTable();
    std::vector<std::string> names{clipName};
    for (int number = 2;; ++number) {
        const std::string nextName = Format("{0}_{1}", clipName, number);
        const bool isListed = resources && resources->GetData(nextName);
        if (!isListed) return names;
        names.push_back(nextName);
    }
}

// Returns a clip and its variants, or an empty list if the bundle lacks one of them.
SoundMgr::ClipVariants SoundMgr::LoadVariants(const std::string& clipName, const std::string& bundle) {
    ClipVariants variants;
    for (const std::string& name : VariantNames(clipName)) {
        const auto clip = std::dynamic_pointer_cast<Sound>(Define::QivDataLoader()->GetAsset(name, bundle));
        if (!clip) {
            QivLog::LogError("[AudioClip Load Error] Resource is null : " + name);
            return {};  // the next request for the sound tries again
        }
        variants.push_back(clip);
    }
    return variants;
}
