// Fetches what a match needs: figures, weapons, sounds and pictures of everybody in it. Then the map is
// loaded.
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "client/data/tables/match_tables.h"
#include "client/net/protocol/mode_index.h"
#include "engine/core/coroutine.h"

class IngameLoader : public engine::Object {
public:
    static IngameLoader& Instance();

    void StartLoading(eModeIndex mode, const QivData::MapInfoTable::Info& mapInfo);
    void Stop() { _loading.Stop(); }
    void DownLoadWeaponDatas(int weaponItemID);

    // What comes into a match that runs: with somebody, or in his hands.
    void DownloadDuringMatch(const std::string& ukey);
    void DownloadDuringMatch(int weaponItemID);

private:
    engine::Coroutine Loading(eModeIndex mode, int map, int weaponSpawns);
    void SetDownLoadResourcesData(const std::string& ukey);
    void SetDownLoadMapWeaponSpawnItem(int row);
    void DownloadWeaponSounds();
    static void DownloadPreSounds();

    engine::CoroutineHandle _loading;
    std::vector<std::pair<std::string, std::vector<std::string>>> WeaponBundleSoundList;  // names by bundle
    std::set<int> _weapons;                                                               // of this match
};
