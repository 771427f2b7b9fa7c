// Tables for matches: maps, modes, weapons that lie on a map, sounds, characters and costumes.
#pragma once

#include <map>

#include "client/data/tables/records.h"

enum eModeIndex : std::int16_t;

// Groups of modes that have the same settings in a room: matches against AI, team deathmatch, team match,
// deathmatch and bomb match.
enum class eModeSettingCategory : int {
    Category_AI,
    Category_TD,
    Category_TM,
    Category_DM,
    Category_BM,
    MAX
};

namespace QivData::MapInfoTable {

struct Info {
    bool Use = false;  // the map is in the game
    int ID = 0;
    int NameStringID = 0;
    std::string BundleName;           // unused
    std::string ThumbnailBundleName;  // the bundle that holds the thumbnail
    std::string ThumbNail;            // the map's picture in lists and rooms
    std::string MapData;              // name of the map's scene
    std::string LoadingImageName;     // texture on the loading screen
    bool IsTeamMatch = false;         // unused
    std::string isRealLight;          // unused
    int WeaponSpawnNum = 0;           // the map's row in WeaponSpawnNumTable
    int MapDescStringID = 0;          // text that describes the map
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }
    static eModeSettingCategory GetModeSetCategory(eModeIndex mode);

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::MapInfoTable

namespace QivData::ModeInfoTable {

struct Info {
    int ID = 0;
    int NameStringID = 0;
    int ModeType = 0;                                        // the mode as an eModeIndex
    std::string MapList;                                     // comma list of maps that the mode is played on
    int UpperCategoryNameStringID = 0, UpperCategoryID = 0;  // group of modes, see GetItems
    std::string Atlas, ModeIconDir;                          // unused
    bool UseMode = false;                                    // the mode is in the game

    // What players can choose for a room, as comma lists. The goal is the number of kills or rounds that
    // wins the match. It can have two defaults: one for matches whose teams keep their sides, one for
    // matches whose teams change sides.
    std::string DefaultOptionPerson, OptionPerson;  // number of players, unused
    std::string DefaultOptionGoal, OptionGoal;
    std::string DefaultOptionTime, OptionTime;  // seconds that a round or match lasts

    bool OptionCustomWeapon = false, OptionTeamBalance = false, OptionGameInrush = false;  // unused
    bool IsTeamPlayMode = false;                                                           // unused
    bool CanObserver = false;    // the owner of a room can allow spectators
    bool CanInstrusion = false;  // the owner of a room can let players join a running match
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }
    const Info* GetItemByModeType(int ModeType) const { return byModeType.Find(*this, ModeType); }
    // The modes of a category that are in the game.
    std::vector<const Info*> GetItems(int categoryID) const;
    // Adds all modes that are in the game to lists by category.
    void GetAllToDic(std::map<int, std::vector<const Info*>>& modesByCategory) const;

private:
    FirstRowBy<&Info::ID> byID;
    FirstRowBy<&Info::ModeType> byModeType;
};

}  // namespace QivData::ModeInfoTable

// Weapons that lie on a map when a round starts.
namespace QivData::WeaponSpawnNumTable {

struct Info {
    int ID = 0;  // the WeaponSpawnNum of the map
    // The weapon item at each of the map's spawn points. 0 leaves the point empty.
    int SpawnNum1 = 0, SpawnNum2 = 0, SpawnNum3 = 0, SpawnNum4 = 0, SpawnNum5 = 0, SpawnNum6 = 0,
        SpawnNum7 = 0, SpawnNum8 = 0, SpawnNum9 = 0, SpawnNum10 = 0, SpawnNum11 = 0, SpawnNum12 = 0,
        SpawnNum13 = 0, SpawnNum14 = 0, SpawnNum15 = 0, SpawnNum16 = 0, SpawnNum17 = 0, SpawnNum18 = 0,
        SpawnNum19 = 0, SpawnNum20 = 0, SpawnNum21 = 0, SpawnNum22 = 0, SpawnNum23 = 0, SpawnNum24 = 0,
        SpawnNum25 = 0, SpawnNum26 = 0, SpawnNum27 = 0, SpawnNum28 = 0, SpawnNum29 = 0, SpawnNum30 = 0,
        SpawnNum31 = 0, SpawnNum32 = 0, SpawnNum33 = 0, SpawnNum34 = 0, SpawnNum35 = 0, SpawnNum36 = 0,
        SpawnNum37 = 0, SpawnNum38 = 0, SpawnNum39 = 0, SpawnNum40 = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetInfo(int id) const { return byID.Find(*this, id); }
    int GetInfo(int mapID, int spawnPoint) const;  // the weapon item at spawn point 1 to 40; 0 for none

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::WeaponSpawnNumTable

namespace QivData::SoundTableInfo {

struct Info {
    std::string CodeSoundName;  // the name by which the program plays the sound
    std::string SoundName;      // the audio clip
    std::string BundleName;     // the bundle that holds the clip
    std::string Sound3D;        // "y": the sound has a position in the world
    float InnerRadius = 0;      // up to this distance the sound has its full volume
    float OuterRadius = 0;      // from this distance on it can't be heard
    float volume = 0;           // 1 is the clip's own volume
    int preload = 0;            // loaded when needed (0), with a match (1), or when the game starts (2)
    int Loop = 0;               // 1: music repeats; other sounds ignore this value
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(std::string_view soundName) const { return byCodeSoundName.Find(*this, soundName); }
    const Info* GetItemByFileName(std::string_view fileName) const {
        return bySoundName.Find(*this, fileName);
    }

private:
    FirstRowBy<&Info::CodeSoundName> byCodeSoundName;
    FirstRowBy<&Info::SoundName> bySoundName;
};

}  // namespace QivData::SoundTableInfo

namespace QivData::CharacterInfoTable {

// What characters say: positions in their list of sounds. Radio messages begin with R_.
enum class VoiceType : int {
    KillEnemy,
    LocateEnemy,
    Reload,
    EnemyMachinegun,
    EnemySniper,
    GranadeFound,
    Die,
    EnemyDown,
    R_Rogerthat,
    R_Negative,
    R_Thanks,
    R_Sorry,
    R_SectorClear,
    R_Goodjob,
    R_GoGoGo,
    R_ComeToMe,
    R_CoverMe,
    R_RegroupTeam,
    R_Asite,
    R_Bsite,
    R_TeamHold,
    R_FallBack,
    R_DontShoot,
    Max
};

struct Info {
    bool Use = false;                // unused
    int ID = 0;                      // the LinkID of the character's item
    std::string Season, BundleName;  // unused
    int CharacterType = 0;           // unused
    std::string PVModel;             // the arms that the player sees of himself
    std::string GVModel;             // the model that other players see
    std::string Gender;              // "man" or "woman"; weapons have different animations for the two
    std::string soundlist;           // comma list of voices, in the order of VoiceType
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }
    std::string GetVoice(int characterID, VoiceType voice) const;  // name of a sound; empty if there is none

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::CharacterInfoTable

// Clothes that characters wear. Some are armour.
namespace QivData::CostumeTable {

struct Info {
    int ID = 0;         // the LinkID of the costume's item
    int EquipSlot = 0;  // an eEquipSlot: head, body or feet
    int ApplyType = 0;  // unused
    int FuncType = 0;   // an ItemFuncType: armour has ReduceDamageByShiled
    int FuncValue = 0;  // percent of the damage that armour absorbs
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }

private:
    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::CostumeTable
