#include "client/data/tables/match_tables.h"

#include "client/data/tables/data_util.h"
#include "client/net/protocol/mode_index.h"

namespace QivData::MapInfoTable {

FIELDS(Info, void, Use, ID, NameStringID, BundleName, ThumbnailBundleName, ThumbNail, MapData,
       LoadingImageName, IsTeamMatch, isRealLight, WeaponSpawnNum, MapDescStringID)

// Returns the group of settings that rooms have in this mode. Similar modes share a group.
eModeSettingCategory RootObject::GetModeSetCategory(eModeIndex mode) {
    using enum eModeSettingCategory;
    switch (mode) {
        case ModeIndex_TeamDeath:
        case ModeIndex_DevMode:
            return Category_TD;
        case ModeIndex_TeamMatch:
        case ModeIndex_Tutorial:
        case ModeIndex_Eliminate:
            return Category_TM;
        case ModeIndex_DeathMatch:
            return Category_DM;
        case ModeIndex_BombMatch:
            return Category_BM;
        default:  // modes against bots, and those that no room can have
            return Category_AI;
    }
}

}  // namespace QivData::MapInfoTable

namespace QivData::ModeInfoTable {

FIELDS(Info, void, ID, NameStringID, ModeType, MapList, UpperCategoryNameStringID, UpperCategoryID, Atlas,
       ModeIconDir, UseMode, DefaultOptionPerson, OptionPerson, DefaultOptionGoal, OptionGoal,
       DefaultOptionTime, OptionTime, OptionCustomWeapon, OptionTeamBalance, OptionGameInrush, IsTeamPlayMode,
       CanObserver, CanInstrusion)

std::vector<const Info*> RootObject::GetItems(int categoryID) const {
    return FindAll([&](const Info& row) { return row.UseMode && row.UpperCategoryID == categoryID; });
}

// Adds all modes that are in the game to lists by category.
void RootObject::GetAllToDic(std::map<int, std::vector<const Info*>>& modesByCategory) const {
    for (const Info* row : FindAll([](const Info& row) { return row.UseMode; }))
        modesByCategory[row->UpperCategoryID].push_back(row);
}

}  // namespace QivData::ModeInfoTable

namespace QivData::WeaponSpawnNumTable {

FIELDS(Info, void, ID, SpawnNum1, SpawnNum2, SpawnNum3, SpawnNum4, SpawnNum5, SpawnNum6, SpawnNum7, SpawnNum8,
       SpawnNum9, SpawnNum10, SpawnNum11, SpawnNum12, SpawnNum13, SpawnNum14, SpawnNum15, SpawnNum16,
       SpawnNum17, SpawnNum18, SpawnNum19, SpawnNum20, SpawnNum21, SpawnNum22, SpawnNum23, SpawnNum24,
       SpawnNum25, SpawnNum26, SpawnNum27, SpawnNum28, SpawnNum29, SpawnNum30, SpawnNum31, SpawnNum32,
       SpawnNum33, SpawnNum34, SpawnNum35, SpawnNum36, SpawnNum37, SpawnNum38, SpawnNum39, SpawnNum40)

// Returns the weapon that lies at one of a map's spawn points, which count from 1. 0 means that there is
// none.
int RootObject::GetInfo(int mapID, int spawnPoint) const {
    constexpr int kSpawnPoints = 40;
    const Info* map = GetInfo(mapID);
    if (!map || spawnPoint < 1 || spawnPoint > kSpawnPoints) return 0;
    return ColumnAfter(*map, &Info::SpawnNum1, spawnPoint - 1);
}

}  // namespace QivData::WeaponSpawnNumTable

namespace QivData::SoundTableInfo {
FIELDS(Info, void, CodeSoundName, SoundName, BundleName, Sound3D, InnerRadius, OuterRadius, volume, preload,
       Loop)
}

namespace QivData::CharacterInfoTable {

FIELDS(Info, void, Use, ID, Season, BundleName, CharacterType, PVModel, GVModel, Gender, soundlist)

// The sound that a character plays for an occasion or a radio message.
std::string RootObject::GetVoice(int characterID, VoiceType voice) const {
    const Info* character = GetItem(characterID);
    const bool isKnownType = voice >= VoiceType::KillEnemy && voice < VoiceType::Max;
    if (!character || !isKnownType) return {};
    const auto voices = DataUtil::StringToList(character->soundlist);
    const auto position = static_cast<std::size_t>(voice);
    return position < voices.size() ? voices[position] : "";
}

}  // namespace QivData::CharacterInfoTable

namespace QivData::CostumeTable {
FIELDS(Info, void, ID, EquipSlot, ApplyType, FuncType, FuncValue)
}
