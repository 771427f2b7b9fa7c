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
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"
#include "engine/ui/ui.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr double kLongest = 60;  // seconds for all of it; the others don't wait longer

// A list without doubles, in the order they first came.
template <class T>
void AddOnce(std::vector<T>& list, const T& what) {
    if (std::ranges::count(list, what) == 0) list.push_back(what);
}

}  // namespace

IngameLoader& IngameLoader::Instance() { return ProcessState::Of<IngameLoader>(); }

void IngameLoader::StartLoading(eModeIndex mode, const QivData::MapInfoTable::Info& mapInfo) {
    if (Ui::current)
        Ui::current->modalObjects.clear();  // the waiting room let only its cancel button be pressed
    Define::SoundMgr().StopBGM();
    _weapons.clear();
    _loading = Define::QivClient()->RunCoroutine(Loading(mode, mapInfo.ID, mapInfo.WeaponSpawnNum));
}

Coroutine IngameLoader::Loading(eModeIndex mode, int map, int weaponSpawns) {
    co_await EndOfFrame();
    Define::EffectManager().SetUp();
    Define::QivPVModelFactory().DownloadBaseController();
    Define::QivGVModelFactory().DownloadBaseController();
    DownloadPreSounds();
    std::vector<std::string> players;
    for (const auto& [ukey, data] : GameMode::playerDatas())
        if (!ukey.empty()) players.push_back(ukey);
    for (const std::string& ukey : players) SetDownLoadResourcesData(ukey);
    if (mode == ModeIndex_Eliminate) SetDownLoadMapWeaponSpawnItem(weaponSpawns);
    DownloadWeaponSounds();

    const double start = World::current->clock.realTime;
    const auto* loader = Define::QivDataLoader();
    while (loader->IsDownloading() && World::current->clock.realTime - start < kLongest)
        co_await EndOfFrame();
    const int errors = AssetBundles::AssetBundleManager::GetErrorKey() + (loader->IsDownloading() ? 1 : 0);
    if (errors != 0) {
        QivLog::LogError(Format("error total : {0}", errors));
        Define::QivClient()->LeaveMatch(text_id::kConnectionFailed);
        co_return;
    }
    MissionUI::GameStartSync(mode);
    Define::QivClient()->QivSceneManager().LoadMap(mode, map);
}

void IngameLoader::DownloadDuringMatch(const std::string& ukey) {
    SetDownLoadResourcesData(ukey);
    DownloadWeaponSounds();
}

void IngameLoader::DownloadDuringMatch(int weaponItemID) {
    DownLoadWeaponDatas(weaponItemID);
    DownloadWeaponSounds();
}

// ---- what one player brings along ----

void IngameLoader::SetDownLoadResourcesData(const std::string& ukey) {
    const GameMode::PlayerData data = GameMode::playerDatas()[ukey];
    for (const int weapon : data._weaponIDs) DownLoadWeaponDatas(weapon);
    Define::QivGVModelFactory().DownloadCharacterAsset(data._characterID);
    Define::QivPVModelFactory().DownloadCharacterAsset(data._characterID);
    const auto* item = GameData::ItemOf(data._characterID);
    if (!item) return;
    Define::TextureMgr().DownloadBundle(item->BundleName, item->LobbyIcon, {});
    const auto* character = GameData::CharacterOf(data._characterID);
    const auto* sounds = GameData::getSoundTableInfo();
    if (!character || !sounds) return;
    for (const std::string& voice : DataUtil::StringToList(character->soundlist))
        if (const auto* row = sounds->GetItem(voice))
            Define::SoundMgr().DownloadBundle(row->BundleName, SoundMgr::LocalisedClipName(*row), false);
}

void IngameLoader::DownLoadWeaponDatas(int weaponItemID) {
    const WEAPONINFO* weapon = weaponItemID > 0 ? WeaponButeManager::GetWeaponInfo(weaponItemID) : nullptr;
    if (!weapon || !_weapons.insert(weaponItemID).second) return;
    WeaponButeManager::InitBuffs(weaponItemID);
    const auto* row = GameData::WeaponOf(weaponItemID);
    if (!row) return QivLog::LogError("WeaponData is Null!");
    Define::TextureMgr().DownloadBundle(row->HudBundleName, weapon->szHudIcon, {});
    Define::TextureMgr().DownloadBundle(row->KillLogBundleName, weapon->szKillLogIcon, {});
    Define::QivPVModelFactory().DownloadWeaponAssets(weaponItemID);
    Define::QivGVModelFactory().DownloadWeaponAssets(weaponItemID, {});

    const auto* sounds = GameData::getSoundTableInfo();
    const auto* assets = GameData::getResourcesTable();
    for (const std::string& name : weapon->soundNameByEvent) {
        const auto* sound = sounds && !name.empty() ? sounds->GetItem(name) : nullptr;
        if (!sound) continue;
        const auto* asset = assets ? assets->GetData(sound->SoundName) : nullptr;
        const bool isItsOwn = asset && asset->QivABData == row->SoundBundleName;
        const std::string& bundle = isItsOwn ? row->SoundBundleName : sound->BundleName;
        auto known =
            std::ranges::find(WeaponBundleSoundList, bundle, [](auto& entry) { return entry.first; });
        if (known == WeaponBundleSoundList.end()) known = WeaponBundleSoundList.insert(known, {bundle, {}});
        AddOnce(known->second, sound->SoundName);
    }
}

// ---- what the map and every match need ----

void IngameLoader::SetDownLoadMapWeaponSpawnItem(int row) {
    const auto* table = GameData::getWeaponSpawnNumTable();
    if (!table || !table->GetInfo(row)) return;
    std::vector<int> weapons;
    for (int place = 1; place <= 40; ++place)
        if (const int weapon = table->GetInfo(row, place); weapon > 0) AddOnce(weapons, weapon);
    for (const int weapon : weapons) DownLoadWeaponDatas(weapon);
}

void IngameLoader::DownloadWeaponSounds() {
    for (const auto& [bundle, names] : std::exchange(WeaponBundleSoundList, {}))
        for (const std::string& name : names) Define::SoundMgr().DownloadBundle(bundle, name, false);
}

void IngameLoader::DownloadPreSounds() {
    if (const auto* sounds = GameData::getSoundTableInfo())
        for (const auto& sound : sounds->Infos.Info)
            if (sound.preload == 1)
                Define::SoundMgr().DownloadBundle(sound.BundleName, SoundMgr::LocalisedClipName(sound), true);
}
