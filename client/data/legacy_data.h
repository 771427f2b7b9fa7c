// Tables of an older data format. Nothing fills them, so they contain no records. The current tables are in
// data/tables/.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/data/tables/records.h"
#include "engine/scene/scene_object.h"

namespace engine {
class Texture;
}

// ---- weapons and the shop as rows of columns ----

struct FakeWeaponInfo {
    int WeaponIndex = 0;
    std::shared_ptr<engine::Texture> HUDIcon, HUDKillMsgIcon;
    std::string LobbyWeaponIcon;
};
struct HudKillMsgIcon {
    std::shared_ptr<engine::Texture> HeadShoot, Multikill;
};

class CSVData {
public:
    using Record = std::map<std::string, std::string>;  // the values of a row, by column

    std::vector<Record> FakeShopList, FakeMapInfo, FakeSackInfo, FakeWeaponList;
    std::map<int, FakeWeaponInfo> FakeWeapons;  // by WeaponIndex
    HudKillMsgIcon KillIcon;

    static CSVData& Instance();

    void InitShopList();    // removes the items that are not in use
    void InitMapList();     // removes the maps that are not in use
    void InitWeaponList();  // finds the weapons' icons

    const Record* GetWeaponInfo(int weaponIndex) const;
    std::shared_ptr<engine::Texture> GetWeaponHUDIcon(int weaponIndex) const;
    std::shared_ptr<engine::Texture> GetWeaponHUDKillMsgIcon(int weaponIndex) const;
    std::string GetLobbyWeaponIcon(int weaponIndex) const;

private:
    const FakeWeaponInfo* FindWeapon(int weaponIndex) const;
};

// ---- maps ----

struct MapTableInfo {
    int index = 0;
    std::string mapName, mapNameKor, mapNameCN, mapRoomIcon, mapData, modeName, miniMapImage, loadingImage,
        ThumbNail, ThumbNailGray;
    bool isTeamMatch = false, isRealLight = false, isMapUse = false;
    glm::vec2 mapSize{0, 0}, mapCenter{0, 0};
    float mapImageRot[2] = {0, 0};
};

// ---- bundles ----

struct CSVBundleInfo {
    struct Info {
        std::string Name, Bundle;
        int Version = 0;
        std::int64_t CRCCode = 0;
        int FileSize = 0;
        std::string BuildTime;
        HAS_FIELDS(Info)
    };
    using RootObject = QivData::Records<Info>;

    static const RootObject& BundleInfo();
    // Reads the list of bundles from a text. Throws an exception if the text is damaged.
    static const RootObject& GetBundleInfo(std::string_view text);
};

namespace QivEngine {

struct QivData {
    std::string Name, QivABData, LocalData, Manifest;

    bool IsAuto() const { return QivABData == "auto"; }
    bool IsNotAuto() const { return !IsAuto(); }
    bool EqualName(const std::string& name) const { return Name == name; }
};

// A row of the asset list that is checked for duplicate names, which are easy to overlook in a list written
// by hand.
struct QivDataDev : QivData {
    std::string Type;
    int DuplicationCount = 0;

    bool EqualName(const QivDataDev& data) const { return Name == data.Name; }
    void AddDuplicationName(const QivDataDev& data) { DuplicationCount += EqualName(data); }
    std::string CheckDuplication() const {  // returns a message if there are duplicates
        return DuplicationCount < 2 ? "" : Name + " " + std::to_string(DuplicationCount) + "\n";
    }
};

}  // namespace QivEngine

class QivBundleDataMgr : public engine::Component {
public:
    std::map<std::string, engine::Ref<engine::SceneObject>> BundleDatas;
    HAS_FIELDS(QivBundleDataMgr)

    void InitBundleDataList();
    engine::Ref<engine::SceneObject> GetData(const std::string& bundleName) const;
};

// ---- characters ----

struct CharacterProperties {
    int _index = 0;
    std::string _name, _blModelPath, _grModelPath;
};

struct CharacterPropertieMgr {
    static std::map<int, CharacterProperties>& _characterProperMap();
    static void Initialize() { _characterProperMap().clear(); }
    static const CharacterProperties* GetCharacterProper(int index);
};
