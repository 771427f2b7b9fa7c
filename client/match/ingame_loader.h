// Downloads what a match needs: characters, weapons, sounds and pictures of all its players. Then it loads
// the map.
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "client/data/tables/match_tables.h"
#include "client/net/protocol/mode_index.h"
#include "engine/core/coroutine.h"

struct WEAPONINFO;

class IngameLoader : public engine::Object {
public:
    static IngameLoader& Instance();

    void StartLoading(eModeIndex mode, const QivData::MapInfoTable::Info& mapInfo);
    void Stop() { _loading.Stop(); }
    void DownLoadWeaponDatas(int weaponItemID);

    // Downloads what is new in a running match: the equipment of a player who joins, or a weapon.
    void DownloadDuringMatch(const std::string& ukey);
    void DownloadDuringMatch(int weaponItemID);

private:
    engine::Coroutine Loading(eModeIndex mode, int mapIndex, int weaponSpawnRow) {
        return DownloadAndLoadMap(mode, mapIndex, weaponSpawnRow);
    }
    engine::Coroutine DownloadAndLoadMap(eModeIndex mode, int mapIndex, int weaponSpawnRow);
    void RequestDownloads(eModeIndex mode, int weaponSpawnRow);
    void DownloadEquipmentOfAll();
    void SetDownLoadResourcesData(const std::string& ukey);  // downloads all that a player brings along
    static void DownloadVoices(int characterItemID);
    void DownloadIconsAndModels(int weaponItemID, const WEAPONINFO& weapon);
    void SetDownLoadMapWeaponSpawnItem(int weaponSpawnRow);
    void AddWeaponSounds(const WEAPONINFO& weapon, const std::string& weaponSoundBundle);
    void DownloadWeaponSounds();
    static void DownloadPreSounds();

    engine::CoroutineHandle _loading;
    // Names of the sounds that are still to be downloaded, by bundle.
    std::vector<std::pair<std::string, std::vector<std::string>>> WeaponBundleSoundList;
    std::set<int> _weapons;  // item ids of the weapons that this match has requested
};
