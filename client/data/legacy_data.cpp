#include "client/data/legacy_data.h"

#include "engine/assets/bundle.h"
#include "engine/assets/texture.h"
#include "engine/core/global_objects.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(CSVBundleInfo::Info, void, Name, Bundle, Version, CRCCode, FileSize, BuildTime)
FIELDS(QivBundleDataMgr, void)
METHODS(QivBundleDataMgr, InitBundleDataList)
REGISTER_COMPONENT(QivBundleDataMgr)

namespace {

// Returns the value of a column; empty if the row doesn't have the column.
std::string ColumnText(const CSVData::Record& record, const char* column) {
    const auto value = record.find(column);
    return value == record.end() ? "" : value->second;
}

// Returns the value of a column as a number; 0 if the column has none.
int ColumnAsNumber(const CSVData::Record& record, const char* column) {
    const std::string text = ColumnText(record, column);
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

std::shared_ptr<Texture> FindIcon(const std::string& name) { return Bundle::BuiltIn().Find<Texture>(name); }

}  // namespace

// ---- weapons and the shop ----

CSVData& CSVData::Instance() { return GlobalObjects::Get<CSVData>(); }

void CSVData::InitShopList() {
    std::erase_if(FakeShopList, [](const Record& record) { return ColumnAsNumber(record, "Use") == 0; });
}
void CSVData::InitMapList() {
    std::erase_if(FakeMapInfo, [](const Record& record) { return ColumnAsNumber(record, "Using") == 0; });
}

// Finds the icons of all weapons in the list once, so that they can be looked up quickly by weapon.
void CSVData::InitWeaponList() {
    for (const Record& record : FakeWeaponList) {
        const int weapon = ColumnAsNumber(record, "WeaponIndex");
        FakeWeapons[weapon] = {weapon, FindIcon(ColumnText(record, "HUDIcon")),
                               FindIcon(ColumnText(record, "HUDKillMsgIcon")),
                               ColumnText(record, "ShopIcon")};
    }
    KillIcon = {FindIcon("QIV_HUD/WeaponIcon/SHOT_HEAD"), FindIcon("QIV_HUD/WeaponIcon/SHOT_MULTIKILL2")};
}

const CSVData::Record* CSVData::GetWeaponInfo(int weaponIndex) const {
    const auto found = std::ranges::find(FakeWeaponList, weaponIndex, [](const Record& record) {
        return ColumnAsNumber(record, "WeaponIndex");
    });
    return found == FakeWeaponList.end() ? nullptr : &*found;
}

const FakeWeaponInfo* CSVData::FindWeapon(int weaponIndex) const {
    const auto found = FakeWeapons.find(weaponIndex);
    return found == FakeWeapons.end() ? nullptr : &found->second;
}
std::shared_ptr<Texture> CSVData::GetWeaponHUDIcon(int weaponIndex) const {
    const auto* weapon = FindWeapon(weaponIndex);
    return weapon ? weapon->HUDIcon : nullptr;
}
std::shared_ptr<Texture> CSVData::GetWeaponHUDKillMsgIcon(int weaponIndex) const {
    const auto* weapon = FindWeapon(weaponIndex);
    return weapon ? weapon->HUDKillMsgIcon : nullptr;
}
std::string CSVData::GetLobbyWeaponIcon(int weaponIndex) const {
    const auto* weapon = FindWeapon(weaponIndex);
    return weapon ? weapon->LobbyWeaponIcon : "";
}

// ---- bundles ----

const CSVBundleInfo::RootObject& CSVBundleInfo::BundleInfo() { return GlobalObjects::Get<RootObject>(); }

const CSVBundleInfo::RootObject& CSVBundleInfo::GetBundleInfo(std::string_view text) {
    RootObject bundles;
    bundles.Read(text);  // throws an exception if the text is damaged; then the old data stay
    RootObject& current = GlobalObjects::Get<RootObject>();
    current = std::move(bundles);
    return current;
}

// Adds an empty entry for each bundle with a first-person model. Each weapon has two such bundles, whose
// names end in "bl" and "gr".
void QivBundleDataMgr::InitBundleDataList() {
    for (const char* weapon : {"ak47", "hgrenade", "kucri", "pistol92"})
        for (const char* version : {"bl", "gr"}) BundleDatas[std::string("qiv_pv-") + weapon + "_" + version];
}

Ref<SceneObject> QivBundleDataMgr::GetData(const std::string& bundleName) const {
    const auto found = BundleDatas.find(bundleName);
    return found == BundleDatas.end() ? nullptr : found->second;
}

// ---- characters ----

namespace {

struct CharacterTable {
    std::map<int, CharacterProperties> characters;  // by index
};

}  // namespace

std::map<int, CharacterProperties>& CharacterPropertieMgr::_characterProperMap() {
    return GlobalObjects::Get<CharacterTable>().characters;
}

const CharacterProperties* CharacterPropertieMgr::GetCharacterProper(int index) {
    const auto found = _characterProperMap().find(index);
    return found == _characterProperMap().end() ? nullptr : &found->second;
}
