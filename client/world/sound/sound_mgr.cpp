#include "client/world/sound/sound_mgr.h"

#include <algorithm>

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

// ---- the sources ----

namespace {

// Hits on oneself, and the bomb: whom it kills cries out at the same moment.
constexpr const char* kForemost[] = {"sound_hit_e", "sound_karambit_hit_body", "player_hit",
                                     "sound_c4_explosion"};
constexpr const char* kStruck[] = {"hit_mark", "headshot_e", "sound_hit_e", "select_gun"};

// Buttons are heard before anything is downloaded.
std::shared_ptr<Sound> OwnClip(const std::string& name) { return Bundle::BuiltIn().Find<Sound>(name); }

constexpr int AUDIOSOURCE_BUFFER_SIZE = 120, BGMSOURCE_BUFFER_SIZE = 10;

Ref<SoundObject> MakeSource(const Ref<SceneObject>& root) {
    const auto object = Create(Format("AudioSource{0}", root->ChildCount()), root);
    const auto source = object->Add<AudioSource>();
    source->SetEnabled(false);
    source->spatialBlend = 1;
    const auto sound = object->Add<SoundObject>();
    sound->_audioSource = source;
    return sound;
}

Ref<SceneObject> Root() {
    if (const auto root = World::current->PersistentRoot().Child("AudioSources")) return root;
    const auto root = Create("AudioSources");
    KeepAcrossScenes(root);
    return root;
}

// The one that was free the longest; a new one if all play.
SoundObject& FreeOne(std::vector<Ref<SoundObject>>& pool) {
    std::erase(pool, nullptr);
    const auto free =
        std::ranges::find_if(pool, [](const auto& sound) { return !sound->_audioSource->IsPlaying(); });
    if (free == pool.end())
        pool.push_back(MakeSource(Root()));
    else
        std::rotate(free, free + 1, pool.end());
    return *pool.back();
}

void StopAll(const std::vector<Ref<SoundObject>>& pool) {
    for (const auto& sound : pool)
        if (sound && sound->_audioSource->clip) sound->_audioSource->Stop();
}

void SetVolume(const std::vector<Ref<SoundObject>>& pool, float option) {
    for (const auto& sound : pool)
        if (sound) sound->_audioSource->volume = sound->baseVolume * option;
}

}  // namespace

void SoundMgr::Initialize() {
    const auto root = Root();
    for (int i = 0; i < AUDIOSOURCE_BUFFER_SIZE; ++i) _sourcePool.push_back(MakeSource(root));
    for (int i = 0; i < BGMSOURCE_BUFFER_SIZE; ++i) _bmgPool.push_back(MakeSource(root));
}

std::shared_ptr<Sound> SoundMgr::RandomVariant(const ClipVariants& takes) {
    return takes.size() > 1 ? takes[static_cast<std::size_t>(
                                  Random::Instance().NextInt(0, static_cast<int>(takes.size())))]
                            : takes.at(0);
}

SoundMgr::Playing SoundMgr::Prepare(std::vector<Playing>& pool, const std::string& fileName, float option) {
    const auto* table = GameData::getSoundTableInfo();
    const auto* row = table ? table->GetItem(fileName) : nullptr;
    const auto own = OwnClip(fileName);
    if (!row && !own) return {};
    QivData::SoundTableInfo::Info button;
    button.volume = 1;
    if (!row) row = &button;
    SoundObject& sound = FreeOne(pool);
    const Clips& clips = row->preload ? preLoadSounds : AudioClips;
    const auto clip = clips.find(LocalisedClipName(*row));
    AudioSource& source = *sound._audioSource;
    source.clip = clip == clips.end() ? own : RandomVariant(clip->second);
    source.minDistance = row->InnerRadius;
    source.maxDistance = row->OuterRadius;
    source.loop = &pool == &_bmgPool && row->Loop == 1;
    sound.baseVolume = row->volume;
    source.pitch = 1;
    const auto isNamed = [&](const char* name) { return fileName == name; };
    sound.hasPriority = row->BundleName == "sound_voice" || std::ranges::any_of(kForemost, isNamed);
    const bool isThere = ToLower(row->Sound3D) == "y";
    if (isThere || std::ranges::any_of(kStruck, isNamed)) {  // nothing sounds twice the same; tunes do
        source.pitch = Random::Instance().NextFloat(0.96f, 1.04f);
        sound.baseVolume *= Random::Instance().NextFloat(0.84f, 1.19f);
        constexpr double kDeaf = 0.25;  // seconds
        if (isThere && !sound.hasPriority && World::current->clock.realTime - _ownShotTime < kDeaf)
            sound.baseVolume *= 0.7f;
    }
    source.volume = sound.baseVolume * option;
    return &sound;
}

// Of many that cry out at once only the nearest can be told apart. All of them would drown the rest.
SoundMgr::Playing SoundMgr::PrepareAt(const glm::vec3& place, const std::string& fileName) {
    constexpr std::size_t kTold = 3;
    if (!IsSoundOn()) return {};
    const long frame = World::current->clock.frame;
    if (std::exchange(_frame, frame) != frame) _startedThisFrame.clear();
    const auto ear = AudioListener::Current();
    const float away = ear ? glm::distance(ear->Owner().Global().position, place) : 0;
    auto& same = _startedThisFrame[fileName];
    if (same.size() == kTold) {
        const auto farthest = std::prev(same.end());
        if (farthest->first <= away) return {};
        if (farthest->second) farthest->second->_audioSource->Stop();
        same.erase(farthest);
    }
    const Playing sound = Prepare(_sourcePool, fileName, EffectVolume());
    if (sound) same.emplace(away, sound);
    return sound;
}

// ---- playing ----

bool SoundMgr::IsSoundOn() { return GameOption::Current().PlaySound || Define::SoundMgr()._previewVolumes; }
float SoundMgr::MusicVolume() {
    const auto& tried = Define::SoundMgr()._previewVolumes;
    return !IsSoundOn() ? 0 : tried ? tried->music : GameOption::Current().BgmSound;
}
float SoundMgr::EffectVolume() {
    const auto& tried = Define::SoundMgr()._previewVolumes;
    return !IsSoundOn() ? 0 : tried ? tried->effects : GameOption::Current().EffectSound;
}

SoundMgr::Playing SoundMgr::PlaySound(const std::string& fileName, const glm::vec3& pos) {
    const Playing sound = PrepareAt(pos, fileName);
    if (sound) sound->PlaySound(pos);
    return sound;
}

SoundMgr::Playing SoundMgr::PlaySound(const std::string& fileName, const Ref<SceneObject>& parent,
                                      bool is3rdPlayer) {
    const Playing sound = parent        ? PrepareAt(parent->Global().position, fileName)
                          : IsSoundOn() ? Prepare(_sourcePool, fileName, EffectVolume())
                                        : nullptr;
    if (sound) sound->PlaySound(parent, is3rdPlayer);  // others go on while they are heard
    return sound;
}

void SoundMgr::PlayClip(const std::shared_ptr<Sound>& clip, const glm::vec3& pos) {
    PlayAt(clip, pos, EffectVolume());
}

void SoundMgr::PlayOwnShot(const std::string& fileName) {
    _ownShotTime = -1;  // the shot before doesn't lower this one
    PlaySound(fileName, nullptr, false);
    _ownShotTime = World::current->clock.realTime;
}

SoundMgr::Playing SoundMgr::PlayBgm(const std::string& fileName) {
    const Playing sound = Prepare(_bmgPool, fileName, MusicVolume());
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
    AudioChannel::Of(AMBIENCE_CHANNEL).volume = EffectVolume();
    BGMPlayer::SetFade(BGMPlayer::Fade());
}

void SoundMgr::DisposePool() {
    StopBGM();
    StopSoundEffects();
    AudioClips.clear();
}

// ---- fetching ----

std::string SoundMgr::LocalisedClipName(const QivData::SoundTableInfo::Info& row) {
    const std::string language = ServiceManager::Instance().localizing.GetStringTableSuffix();
    const auto* map = GameData::getResourcesTable();
    const std::string spoken = row.SoundName + "_" + ToLower(language);
    return map && map->GetData(spoken) ? spoken : row.SoundName;
}

bool SoundMgr::IsExist(const std::string& fileName) const {
    return AudioClips.contains(fileName) || preLoadSounds.contains(fileName);
}

void SoundMgr::PreloadUiSound() {
    constexpr int kForTheLobby = 2;
    if (const auto* table = GameData::getSoundTableInfo())
        for (const auto& row : table->Infos.Info)
            if (row.preload == kForTheLobby) DownloadBundle(row.BundleName, LocalisedClipName(row), true);
}

void SoundMgr::Download(const std::string& key, bool preload) {
    const auto* map = GameData::getResourcesTable();
    const auto* entry = map ? map->GetData(key) : nullptr;
    if (entry && !IsExist(key)) DownloadBundle(entry->QivABData, entry->Name, preload);
}

void SoundMgr::DownloadBundle(const std::string& bundleKey, const std::string& fileNameKey, bool preload) {
    if (fileNameKey.empty() || IsExist(fileNameKey)) return;
    std::string bundle = bundleKey;
    if (bundle.empty()) {
        const auto* map = GameData::getResourcesTable();
        const auto* entry = map ? map->GetData(fileNameKey) : nullptr;
        if (!entry)
            return QivLog::LogError(" *** [ SoundMgr.DownloadBundle ] Error No ResInfo " + fileNameKey);
        bundle = entry->QivABData;
    }
    const auto keep = [this, bundle, fileNameKey, preload] {
        if (IsExist(fileNameKey)) return;
        const auto* map = GameData::getResourcesTable();
        ClipVariants takes;
        std::string name = fileNameKey;
        do {
            const auto clip =
                std::dynamic_pointer_cast<Sound>(Define::QivDataLoader()->GetAsset(name, bundle));
            if (!clip) return QivLog::LogError("[AudioClip Load Error] Resource is null : " + name);
            takes.push_back(clip);
            name = Format("{0}_{1}", fileNameKey, takes.size() + 1);
        } while (map && map->GetData(name));
        (preload ? preLoadSounds : AudioClips).emplace(fileNameKey, std::move(takes));
    };
    Define::QivDataLoader()->LoadResourceBundle(bundle, {this, keep}, 256);
}
