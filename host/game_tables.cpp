#include "host/game_tables.h"

#include <simdjson.h>

#include <charconv>

#include "engine/core/text.h"

namespace host {

FIELDS(SpawnPoint, void, Map, Team, X, Y, Z, Turn)
FIELDS(MapArea, void, Map, Site, Low, High)

namespace {
constexpr const char* kLanguages[] = {"ENG", "PTBR"};  // who speaks another one gets the first

bool IsBeforeVowel(const std::u16string& letters, std::size_t at) {
    return std::u16string_view(u"AEOU").find(letters[at + 1]) != std::u16string_view::npos;
}

// As somebody reads it who isn't careful: "5YSTEM", "sýstém" and "system" are the same, and so is
// "xXsystemXx". An i and an l look alike, too, and become L. But nobody takes "Vlado" for "Viado": an i
// before a vowel stays one.
TextFilter::SearchedText Read(const std::string& name) {
    constexpr std::u16string_view kWritten = u"0134578IÀÁÂÃÄÅÇÈÉÊËÌÍÎÏÑÒÓÔÕÖØÙÚÛÜÝ",
                                  kRead = u"OIEASTBIAAAAAACEEEEIIIINOOOOOOUUUUY";
    static_assert(kWritten.size() == kRead.size());
    TextFilter::SearchedText read(name);
    for (std::size_t i = read.letters.size(); i-- > 0;) {
        char16_t& letter = read.letters[i];
        if (letter == u'X') read.isWordBoundary[i] = read.isWordBoundary[i + 1] = true;
        if (const std::size_t at = kWritten.find(letter); at != kWritten.npos) letter = kRead[at];
        if (letter == u'I' && !IsBeforeVowel(read.letters, i)) letter = u'L';
    }
    return read;
}

}  // namespace

GameTables::GameTables(std::string_view json) {
    simdjson::dom::parser parser;
    const simdjson::dom::object tables = parser.parse(json.data(), json.size());
    const auto read = [&](const char* name, auto& table) {
        simdjson::dom::array rows;
        if (!tables[name].get(rows)) table.Read(simdjson::minify(rows));
    };
    read("ItemInfoTable", items);
    read("WeaponProperties", weapons);
    read("BuffSkillTable", buffs);
    read("CostumeTable", costumes);
    read("FixedItemTable", fixedItems);
    read("MapInfoTable", maps);
    read("ModeInfoTable", modes);
    read("ExpInfoTable", levels);
    read("ShopTable", shop);
    read("PackageTable", packages);
    read("RandomboxTable", boxes);
    read("RewardInfoTable", rewards);
    read("Eventdata", events);
    read("AttendanceRewardItemTable", attendance);
    read("MissionInfoTable", missions);
    read("WeaponSpawnNumTable", spawns);
    for (const char* language : kLanguages) {
        read((std::string("Texts_") + language).c_str(), texts_[language]);
        texts_[language].Init();
    }
    read("ConsumableItemTable", consumables);
    read("ItemPieceTable", pieces);
    QivData::SlangNameTable::RootObject words;
    read("CreateCheckWordsTable", words);
    for (const auto& row : words.Infos.Info) {
        if (row.Text.empty()) continue;
        std::u16string word = Read(row.Text).letters;
        forbiddenNames_.Add(word);
        for (std::size_t i = 0; i < word.size(); ++i)  // somebody may write an I for an l, as in "sIut"
            if (word[i] == u'L' && IsBeforeVowel(word, i)) word[i] = u'I';
        forbiddenNames_.Add(word);
    }
    read("Coupons", coupons);
    read("News", news);
    read("FormerItems", formerItems);
    read("ZombieInfo", monsters);
    read("ZombieRewardTable", raidRewards);
    simdjson::dom::element raidMaps;
    if (!tables["PVEMapData"].get(raidMaps))
        engine::ReadRecord(MapTool::DataV2::MapDataManager::Fields(), &raids, simdjson::minify(raidMaps));
    read("MapAreas", areas_);
    read("Walls", walls);
    QivData::Records<SpawnPoint> starts;
    read("StartPoints", starts);
    for (const SpawnPoint& start : starts.Infos.Info) starts_[{start.Map, start.Team}].push_back(start);
}

std::string GameTables::LocalisedText(const std::string& text, const std::string& language) const {
    if (!text.starts_with('#')) return text;
    const std::size_t space = std::min(text.find(' '), text.size());
    int number = 0;
    std::from_chars(text.data() + 1, text.data() + space, number);
    const auto known = texts_.find(language);
    const auto& table = known == texts_.end() ? texts_.at(kLanguages[0]) : known->second;
    std::string words;
    table.GetItem(number, words);
    return engine::Format(words, LocalisedText(text.substr(std::min(space + 1, text.size())), language));
}

bool GameTables::IsForbiddenName(const std::string& name) const {
    const TextFilter::SearchedText read = Read(name);
    for (std::size_t start = 0; start < read.letters.size(); ++start)
        if (forbiddenNames_.Match(read, start) > 0) return true;
    return false;
}

std::optional<eItemCode> GameTables::KindOf(int item) const {
    const auto* row = items.GetItem(item);
    if (!row) return std::nullopt;
    return static_cast<eItemCode>(row->LinkID / 10'000'000);
}

int GameTables::FixedSlot(int item) const {
    const auto& rows = fixedItems.Infos.Info;
    const auto row = std::ranges::find(rows, item, &QivData::FixedItemTable::Info::ItemID);
    return row == rows.end() || row->Index < 0 || row->Index >= kFixedItems ? -1 : row->Index;
}

bool GameTables::Fits(int item, int slot) const {
    const auto* row = items.GetItem(item);
    if (!row) return false;
    if (KindOf(item) == eItemCode::weapon) {
        const auto* weapon = weapons.GetItem(row->LinkID);
        if (!weapon || slot >= kWeaponSlots) return false;
        return weapon->TargetSlot == slot ||
               (IsMainWeaponSlot(eEquipSlot{weapon->TargetSlot}) && IsMainWeaponSlot(eEquipSlot{slot}));
    }
    if (KindOf(item) != eItemCode::costumeItem) return false;
    const auto* costume = costumes.GetItem(row->LinkID);
    return costume && costume->EquipSlot == slot;
}

const QivData::WeaponInfo::Info* GameTables::WeaponRow(int item) const {
    const auto* row = items.GetItem(item);
    return row ? weapons.GetItem(row->LinkID) : nullptr;
}

QivData::WeaponInfo::Ammo GameTables::StartingAmmo(int item) const {
    const auto* weapon = WeaponRow(item);
    if (!weapon) return {0, 0};
    const int larger =
        buffs.EffectValue(items.GetItem(item)->BuffList, ItemFuncType::AdditionalAmmo_Absolute);
    return {weapon->MaxAmmo, std::max(weapon->AmmoPerMagazine, 1) + larger};
}

const std::vector<SpawnPoint>& GameTables::SpawnPoints(int map, int team) const {
    static const std::vector<SpawnPoint> kNone;
    const auto found = starts_.find({map, team});
    return found == starts_.end() ? kNone : found->second;
}

const MapArea* GameTables::AreaOf(int map, int site) const {
    const auto& all = areas_.Infos.Info;
    const auto found =
        std::ranges::find_if(all, [&](const MapArea& one) { return one.Map == map && one.Site == site; });
    return found == all.end() ? nullptr : &*found;
}

int GameTables::LevelOf(int experience) const {
    if (const auto* row = levels.GetItem(experience)) return row->Level;
    return levels.Infos.Info.empty() ? 1 : levels.Infos.Info.back().Level;
}

std::string LookalikeKey(std::string name) {
    for (char& letter : name) letter = letter == 'I' || letter == '1' ? 'l' : letter == '0' ? 'o' : letter;
    return engine::ToLower(name);
}

}  // namespace host
