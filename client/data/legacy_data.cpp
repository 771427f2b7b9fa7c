#include "client/data/legacy_data.h"

#include "engine/assets/bundle.h"
#include "engine/assets/texture.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(CSVBundleInfo::Info, void, Name, Bundle, Version, CRCCode, FileSize, BuildTime)
FIELDS(QivBundleDataMgr, void)
METHODS(QivBundleDataMgr, InitBundleDataList)
REGISTER_COMPONENT(QivBundleDataMgr)

namespace {

std::string Text(const CSVData::Record& record, const char* column) {
    const auto value = record.find(column);
    return value == record.end() ? "" : value->second;
}
int Number(const CSVData::Record& record, const char* column) {
    const std::string text = Text(record, column);
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

auto Icon(const std::string& name) { return Bundle::BuiltIn().Find<Texture>(name); }

}  // namespace

// ---- weapons and the shop ----

CSVData& CSVData::Instance() { return ProcessState::Of<CSVData>(); }

void CSVData::InitShopList() {
    std::erase_if(FakeShopList, [](const Record& record) { return Number(record, "Use") == 0; });
}
void CSVData::InitMapList() {
    std::erase_if(FakeMapInfo, [](const Record& record) { return Number(record, "Using") == 0; });
}

void CSVData::InitWeaponList() {
    for (const Record& record : FakeWeaponList) {
        const int weapon = Number(record, "WeaponIndex");
        FakeWeapons[weapon] = {weapon, Icon(Text(record, "HUDIcon")), Icon(Text(record, "HUDKillMsgIcon")),
                               Text(record, "ShopIcon")};
    }
    KillIcon = {Icon("QIV_HUD/WeaponIcon/SHOT_HEAD"), Icon("QIV_HUD/WeaponIcon/SHOT_MULTIKILL2")};
}

const CSVData::Record* CSVData::GetWeaponInfo(int WeaponIndex) const {
    const auto found = std::ranges::find(FakeWeaponList, WeaponIndex,
                                         [](const Record& record) { return Number(record, "WeaponIndex"); });
    return found == FakeWeaponList.end() ? nullptr : &*found;
}

const FakeWeaponInfo* CSVData::Find(int WeaponIndex) const {
    const auto found = FakeWeapons.find(WeaponIndex);
    return found == FakeWeapons.end() ? nullptr : &found->second;
}
std::shared_ptr<Texture> CSVData::GetWeaponHUDIcon(int WeaponIndex) const {
    const auto* weapon = Find(WeaponIndex);
    return weapon ? weapon->HUDIcon : nullptr;
}
std::shared_ptr<Texture> CSVData::GetWeaponHUDKillMsgIcon(int WeaponIndex) const {
    const auto* weapon = Find(WeaponIndex);
    return weapon ? weapon->HUDKillMsgIcon : nullptr;
}
std::string CSVData::GetLobbyWeaponIcon(int WeaponIndex) const {
    const auto* weapon = Find(WeaponIndex);
    return weapon ? weapon->LobbyWeaponIcon : "";
}

// ---- bundles ----

const CSVBundleInfo::RootObject& CSVBundleInfo::BundleInfo() { return ProcessState::Of<RootObject>(); }

const CSVBundleInfo::RootObject& CSVBundleInfo::GetBundleInfo(std::string_view text) {
    RootObject read;
    read.Read(text);
    return ProcessState::Of<RootObject>() = std::move(read);
}

void QivBundleDataMgr::InitBundleDataList() {
    for (const char* weapon : {"ak47", "hgrenade", "kucri", "pistol92"})
        for (const char* side : {"bl", "gr"}) BundleDatas[std::string("qiv_pv-") + weapon + "_" + side];
}

Ref<SceneObject> QivBundleDataMgr::GetData(const std::string& BundleName) const {
    const auto found = BundleDatas.find(BundleName);
    return found == BundleDatas.end() ? nullptr : found->second;
}

// ---- characters ----

namespace {

struct Characters {
    std::map<int, CharacterProperties> known;
};

}  // namespace

std::map<int, CharacterProperties>& CharacterPropertieMgr::_characterProperMap() {
    return ProcessState::Of<Characters>().known;
}

const CharacterProperties* CharacterPropertieMgr::GetCharacterProper(int index) {
    const auto found = _characterProperMap().find(index);
    return found == _characterProperMap().end() ? nullptr : &found->second;
}
