// Where and how matches are played, who plays them, and what is heard.
#pragma once

#include <map>

#include "client/data/tables/records.h"

enum eModeIndex : std::int16_t;

// Which of the room's settings a mode has.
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
    bool Use = false;
    int ID = 0, NameStringID = 0;
    std::string BundleName, ThumbnailBundleName, ThumbNail;
    std::string MapData;           // the name of its scene
    std::string LoadingImageName;  // what is shown meanwhile
    bool IsTeamMatch = false;
    std::string isRealLight;
    int WeaponSpawnNum = 0;  // its row in the table of weapon spawns
    int MapDescStringID = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _idx) const { return byID.Find(*this, _idx); }
    static eModeSettingCategory GetModeSetCategory(eModeIndex _modeIdx);

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::MapInfoTable

namespace QivData::ModeInfoTable {

struct Info {
    int ID = 0, NameStringID = 0;
    int ModeType = 0;     // an eModeIndex
    std::string MapList;  // "1,4"
    int UpperCategoryNameStringID = 0, UpperCategoryID = 0;
    std::string Atlas, ModeIconDir;
    bool UseMode = false;
    std::string DefaultOptionPerson, OptionPerson, DefaultOptionGoal, OptionGoal, DefaultOptionTime,
        OptionTime;
    bool OptionCustomWeapon = false, OptionTeamBalance = false, OptionGameInrush = false;
    bool IsTeamPlayMode = false, CanObserver = false, CanInstrusion = false;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _idx) const { return byID.Find(*this, _idx); }
    const Info* GetItemByModeType(int ModeType) const { return byModeType.Find(*this, ModeType); }
    // Those that are offered; the second adds them to the lists of their categories.
    std::vector<const Info*> GetItems(int _categoryID) const;
    void GetAllToDic(std::map<int, std::vector<const Info*>>& _ref) const;

private:
    FirstBy<&Info::ID> byID;
    FirstBy<&Info::ModeType> byModeType;
};

}  // namespace QivData::ModeInfoTable

// Which weapon lies at which place of a map.
namespace QivData::WeaponSpawnNumTable {

struct Info {
    int ID = 0;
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
    const Info* GetInfo(int _id) const { return byID.Find(*this, _id); }
    int GetInfo(int _id, int _index) const;  // places count from 1; 0 is no weapon

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::WeaponSpawnNumTable

namespace QivData::SoundTableInfo {

struct Info {
    std::string CodeSoundName;  // what the program asks for,
    std::string SoundName;      // and the clip it gets
    std::string BundleName;
    std::string Sound3D;                     // "y": heard from where it is
    float InnerRadius = 0, OuterRadius = 0;  // up to here in full, from here on nothing
    float volume = 0;
    int preload = 0;  // 1: with the match, 2: at the start, 0: when it is needed
    int Loop = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(std::string_view _key) const { return byCodeSoundName.Find(*this, _key); }
    const Info* GetItemByFileName(std::string_view _soundFileName) const {
        return bySoundName.Find(*this, _soundFileName);
    }

private:
    FirstBy<&Info::CodeSoundName> byCodeSoundName;
    FirstBy<&Info::SoundName> bySoundName;
};

}  // namespace QivData::SoundTableInfo

namespace QivData::CharacterInfoTable {

// Where a line stands in a character's list of sounds. From R_Rogerthat on they are radio messages.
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
    bool Use = false;
    int ID = 0;  // the LinkID of its item
    std::string Season, BundleName;
    int CharacterType = 0;
    std::string PVModel, GVModel;  // seen by the player himself, and by others
    std::string Gender;
    std::string soundlist;  // by VoiceType
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }
    std::string GetVoice(int _charIdx, VoiceType _type) const;  // a sound's name; "" if there is none

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::CharacterInfoTable

namespace QivData::CostumeTable {

struct Info {
    int ID = 0;  // the LinkID of its item
    int EquipSlot = 0, ApplyType = 0, FuncType = 0, FuncValue = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _id) const { return byID.Find(*this, _id); }

private:
    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::CostumeTable
