#include "client/match/ingame_loader.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/data/texture_manager.h"
#include "client/items/events/mission_ui.h"
#include "client/match/game_mode.h"
#include "client/match/qiv_scene_manager.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"
#include "engine/ui/ui.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr double kMaxDownloadSeconds = 60;  // the other players don't wait longer

template <class T>
void AddIfMissing(std::vector<T>& list, const T& value) {
    if (std::ranges::count(list, value) == 0) list.push_back(value);
}

}  // namespace

IngameLoader& IngameLoader::Instance() { return GlobalObjects::Get<IngameLoader>(); }

void IngameLoader::StartLoading(eModeIndex mode, const QivData::MapInfoTable::Info& mapInfo) {
    // The waiting room accepted clicks only on its cancel button. That restriction ends here.
    if (Ui::current) Ui::current->modalObjects.clear();
    Define::SoundMgr().StopBGM();
    _weapons.clear();
    _loading = Define::QivClient()->RunCoroutine(Loading(mode, mapInfo.ID, mapInfo.WeaponSpawnNum));
}

namespace {

// Answers whether something that the match needs is missing.
bool HasDownloadFailed(bool hasTimedOut) {
    const int errorCount = AssetBundles::AssetBundleManager::GetErrorKey() + (hasTimedOut ? 1 : 0);
    if (errorCount != 0) QivLog::LogError(Format("error total : {0}", errorCount));
    return errorCount != 0;
}

}  // namespace

// Requests the downloads for a match: effects, animations, sounds, all players' equipment and the weapons
// that lie on the map. `weaponSpawnRow` is the map's row in the table of those weapons.
void IngameLoader::RequestDownloads(eModeIndex mode, int weaponSpawnRow) {
    Define::EffectManager().SetUp();
    Define::QivPVModelFactory().DownloadBaseController();  // the animations that all characters share
    Define::QivGVModelFactory().DownloadBaseController();
    DownloadPreSounds();
    DownloadEquipmentOfAll();
    const bool hasWeaponsOnGround = mode == ModeIndex_Eliminate;
    if (hasWeaponsOnGround) SetDownLoadMapWeaponSpawnItem(weaponSpawnRow);
    DownloadWeaponSounds();
}

void IngameLoader::DownloadEquipmentOfAll() {
    for (const auto& [userKey, equipment] : GameMode::playerDatas())
        if (!userKey.empty()) SetDownLoadResourcesData(userKey);
}

// Waits until all downloads have ended, but not longer than the other players do.
static Coroutine WaitForDownloads() {
    const double startTime = World::current->clock.realTime;
    while (Define::QivDataLoader()->IsDownloading() &&
           World::current->clock.realTime - startTime < kMaxDownloadSeconds)
        co_await EndOfFrame();
}

// Downloads what a match needs, then loads the map. If something can't be downloaded in time, the player
// leaves the match. `weaponSpawnRow` is the map's row in the table of weapons that lie on the ground.
Coroutine IngameLoader::DownloadAndLoadMap(eModeIndex mode, int mapIndex, int weaponSpawnRow) {
    co_await EndOfFrame();  // lets StartLoading() return before anything is loaded
    RequestDownloads(mode, weaponSpawnRow);
    co_await WaitForDownloads();
    const bool hasTimedOut = Define::QivDataLoader()->IsDownloading();
    if (HasDownloadFailed(hasTimedOut)) {
        Define::QivClient()->LeaveMatch(text_id::kConnectionFailed);
        co_return;
    }
    MissionUI::GameStartSync(mode);
    Define::QivClient()->QivSceneManager().LoadMap(mode, mapIndex);
}

void IngameLoader::DownloadDuringMatch(const std::string& ukey) {
    SetDownLoadResourcesData(ukey);
    DownloadWeaponSounds();
}

void IngameLoader::DownloadDuringMatch(int weaponItemID) {
    DownLoadWeaponDatas(weaponItemID);
    DownloadWeaponSounds();
}

// ---- a player's character and weapons ----

// Requests everything that one player brings along: weapons, character models, icon and voice. The "GV"
// factory has the third-person model, and the "PV" factory the arms of the first-person view.
void IngameLoader::SetDownLoadResourcesData(const std::string& ukey) {
    const GameMode::PlayerData playerData = GameMode::playerDatas()[ukey];
    const int characterID = playerData._characterID;
    for (const int weaponID : playerData._weaponIDs) DownLoadWeaponDatas(weaponID);
    Define::QivGVModelFactory().DownloadCharacterAsset(characterID);
    Define::QivPVModelFactory().DownloadCharacterAsset(characterID);
    const auto* item = GameData::FindItem(characterID);
    if (!item) return;
    Define::TextureMgr().DownloadBundle(item->BundleName, item->LobbyIcon, {});
    DownloadVoices(characterID);
}

// Downloads what a character can say. The character's row in the table lists the names of these sounds.
void IngameLoader::DownloadVoices(int characterItemID) {
    const auto* character = GameData::FindCharacter(characterItemID);
    const auto* soundTable = GameData::getSoundTableInfo();
    if (!character || !soundTable) return;
    for (const std::string& voiceName : DataUtil::StringToList(character->soundlist))
        if (const auto* sound = soundTable->GetItem(voiceName))
            Define::SoundMgr().DownloadBundle(sound->BundleName, SoundMgr::LocalisedClipName(*sound), false);
}

// Downloads a weapon, and prepares its buffs. Does nothing if the match has requested the weapon before.
void IngameLoader::DownLoadWeaponDatas(int weaponItemID) {
    const WEAPONINFO* weapon = weaponItemID > 0 ? WeaponButeManager::GetWeaponInfo(weaponItemID) : nullptr;
    if (!weapon) return;
    const bool isNew = _weapons.insert(weaponItemID).second;
    if (!isNew) return;
    WeaponButeManager::InitBuffs(weaponItemID);  // ammunition and reload times depend on these buffs
    DownloadIconsAndModels(weaponItemID, *weapon);
}

// Downloads the icons and models of a weapon. The names of its sounds are kept for DownloadWeaponSounds().
void IngameLoader::DownloadIconsAndModels(int weaponItemID, const WEAPONINFO& weapon) {
    const auto* bundles = GameData::FindWeapon(weaponItemID);  // the table row that names the asset bundles
    if (!bundles) return QivLog::LogError("WeaponData is Null!");
    auto& firstPersonModels = Define::QivPVModelFactory();
    auto& thirdPersonModels = Define::QivGVModelFactory();
    Define::TextureMgr().DownloadBundle(bundles->HudBundleName, weapon.szHudIcon, {});
    Define::TextureMgr().DownloadBundle(bundles->KillLogBundleName, weapon.szKillLogIcon, {});
    firstPersonModels.DownloadWeaponAssets(weaponItemID);
    thirdPersonModels.DownloadWeaponAssets(weaponItemID, {});
    AddWeaponSounds(weapon, bundles->SoundBundleName);
}

namespace {

using SoundsByBundle = std::vector<std::pair<std::string, std::vector<std::string>>>;

// Returns the names of a bundle's sounds. Adds an empty entry if the list doesn't have the bundle yet.
std::vector<std::string>& FindOrAddBundle(SoundsByBundle& soundsByBundle, const std::string& bundle) {
    auto entry = std::ranges::find(soundsByBundle, bundle, [](auto& sounds) { return sounds.first; });
    if (entry == soundsByBundle.end()) entry = soundsByBundle.insert(entry, {bundle, {}});
    return entry->second;
}

}  // namespace

// Adds a weapon's sounds to the list of downloads. They are in the weapon's own bundle or, if weapons share a
// sound, in the bundle that the sound table names.
void IngameLoader::AddWeaponSounds(const WEAPONINFO& weapon, const std::string& weaponSoundBundle) {
    const auto* soundTable = GameData::getSoundTableInfo();
    const auto* resourceTable = GameData::getResourcesTable();
    for (const std::string& soundName : weapon.soundNameByEvent) {
        const auto* sound = soundTable && !soundName.empty() ? soundTable->GetItem(soundName) : nullptr;
        if (!sound) continue;
        const auto* resource = resourceTable ? resourceTable->GetData(sound->SoundName) : nullptr;
        const bool isInWeaponBundle = resource && resource->QivABData == weaponSoundBundle;
        const std::string& bundle = isInWeaponBundle ? weaponSoundBundle : sound->BundleName;
        AddIfMissing(FindOrAddBundle(WeaponBundleSoundList, bundle), sound->SoundName);
    }
}

// ---- what the map and every match need ----

// Downloads the weapons that a map places on the ground. `weaponSpawnRow` is the map's row in their table.
void IngameLoader::SetDownLoadMapWeaponSpawnItem(int weaponSpawnRow) {
    constexpr int kMaxSpawnPoints = 40;
    const auto* table = GameData::getWeaponSpawnNumTable();
    if (!table || !table->GetInfo(weaponSpawnRow)) return;
    std::vector<int> weaponIds;
    for (int spawnPoint = 1; spawnPoint <= kMaxSpawnPoints; ++spawnPoint) {
        const int weaponId = table->GetInfo(weaponSpawnRow, spawnPoint);
        if (weaponId > 0) AddIfMissing(weaponIds, weaponId);
    }
    for (const int weaponId : weaponIds) DownLoadWeaponDatas(weaponId);
}

void IngameLoader::DownloadWeaponSounds() {
    const auto soundsByBundle = std::exchange(WeaponBundleSoundList, {});
    for (const auto& [bundle, soundNames] : soundsByBundle)
        for (const std::string& name : soundNames) Define::SoundMgr().DownloadBundle(bundle, name, false);
}

// Downloads the sounds that every match needs. The sound table marks them.
void IngameLoader::DownloadPreSounds() {
    const auto* soundTable = GameData::getSoundTableInfo();
    if (!soundTable) return;
    for (const auto& sound : soundTable->Infos.Info)
        if (sound.preload == 1)
            Define::SoundMgr().DownloadBundle(sound.BundleName, SoundMgr::LocalisedClipName(sound), true);
}
