#include "host/game_tables.h"

#include <simdjson.h>

#include <charconv>

#include "engine/core/text.h"

namespace host {

FIELDS(SpawnPoint, void, Map, Team, X, Y, Z, Turn)
FIELDS(MapArea, void, Map, Site, Low, High)

namespace {

constexpr const char* kLanguages[] = {"ENG", "PTBR"};  // players of other languages get the first

bool IsBeforeVowel(const std::u16string& letters, std::size_t index) {
    return std::u16string_view(u"AEOU").find(letters[index + 1]) != std::u16string_view::npos;
}

// Treats each X as a word boundary, because players decorate their names with it: "xXsystemXx" contains the
// forbidden word "system".
void MarkWordBoundariesAtX(TextFilter::SearchedText& text) {
    for (std::size_t i = 0; i < text.letters.size(); ++i)
        if (text.letters[i] == u'X') text.isWordBoundary[i] = text.isWordBoundary[i + 1] = true;
}

// Letters and digits that look like another letter. Names are compared in upper case.
constexpr struct {
    std::u16string_view lookalikes;
    char16_t letter;
} kLookalikes[] = {{u"4ÀÁÂÃÄÅ", u'A'}, {u"8", u'B'},    {u"Ç", u'C'},       {u"3ÈÉÊË", u'E'},
                   {u"1ÌÍÎÏ", u'I'},   {u"Ñ", u'N'},    {u"0ÒÓÔÕÖØ", u'O'}, {u"5", u'S'},
                   {u"7", u'T'},       {u"ÙÚÛÜ", u'U'}, {u"Ý", u'Y'}};

char16_t ReplaceLookalike(char16_t character) {
    for (const auto& [lookalikes, letter] : kLookalikes)
        if (lookalikes.find(character) != lookalikes.npos) return letter;
    return character;
}

// Replaces letters that look alike by the same letter, so that "5YSTEM", "sýstém" and "system" are equal. I
// becomes L, but not before a vowel, because harmless names like "Vlado" would otherwise count as the
// forbidden word "viado".
TextFilter::SearchedText NormaliseLookalikes(const std::string& name) {
    TextFilter::SearchedText text(name);
    MarkWordBoundariesAtX(text);
    // Runs backwards, because IsBeforeVowel() looks at the next letter, which must have been replaced
    // already: for example, a 4 by an A.
    for (std::size_t i = text.letters.size(); i-- > 0;) {
        char16_t& letter = text.letters[i];
        letter = ReplaceLookalike(letter);
        if (letter == u'I' && !IsBeforeVowel(text.letters, i)) letter = u'L';
    }
    return text;
}

}  // namespace

// Reads all tables from one JSON object, which has a list of rows for each of them. Only PVEMapData, the
// stages of raids, is a single object. A table that isn't there stays empty.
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
    read("RandomboxTable", randomBoxes);
    read("RewardInfoTable", rewards);
    read("Eventdata", events);
    read("AttendanceRewardItemTable", attendance);
    read("MissionInfoTable", missions);
    read("WeaponSpawnNumTable", weaponSpawns);
    for (const char* language : kLanguages) {
        read((std::string("Texts_") + language).c_str(), texts_[language]);
        texts_[language].Init();
    }
    read("ConsumableItemTable", consumables);
    read("ItemPieceTable", itemPieces);
    QivData::SlangNameTable::RootObject forbiddenWords;
    read("CreateCheckWordsTable", forbiddenWords);
    for (const auto& row : forbiddenWords.Infos.Info) AddForbiddenWord(row.Text);
    read("Coupons", coupons);
    read("News", news);
    read("FormerItems", formerItems);
    read("ZombieInfo", monsters);
    read("ZombieRewardTable", raidRewards);
    simdjson::dom::element raidMapData;
    if (!tables["PVEMapData"].get(raidMapData))
        engine::ReadRecord(MapTool::DataV2::MapDataManager::Fields(), &raidMaps,
                           simdjson::minify(raidMapData));
    read("MapAreas", areas_);
    read("Walls", walls);
    QivData::Records<SpawnPoint> spawnPoints;
    read("StartPoints", spawnPoints);
    for (const SpawnPoint& point : spawnPoints.Infos.Info)
        spawnPoints_[{point.Map, point.Team}].push_back(point);
}

// Adds a word that names mustn't contain, in the spelling that IsForbiddenName() gives to names.
void GameTables::AddForbiddenWord(const std::string& text) {
    if (text.empty()) return;
    std::u16string word = NormaliseLookalikes(text).letters;
    forbiddenNames_.Add(word);
    // A name can imitate an L of the word by an I. NormaliseLookalikes() turns that I into an L, except
    // before a vowel. Therefore the word is also added with an I in place of each L before a vowel, so that a
    // name like "sIut" is found.
    for (std::size_t i = 0; i < word.size(); ++i)
        if (word[i] == u'L' && IsBeforeVowel(word, i)) word[i] = u'I';
    forbiddenNames_.Add(word);
}

// Returns a text in the player's language. "#110708 3" is the text with that number, with "3" inserted into
// it. What doesn't begin with a "#", for example a player's name, stays as it is.
std::string GameTables::LocalisedText(const std::string& text, const std::string& language) const {
    if (!text.starts_with('#')) return text;
    const std::size_t space = std::min(text.find(' '), text.size());
    int textId = 0;
    std::from_chars(text.data() + 1, text.data() + space, textId);
    const auto found = texts_.find(language);
    const auto& texts = found == texts_.end() ? texts_.at(kLanguages[0]) : found->second;
    std::string format;
    texts.GetItem(textId, format);
    const std::string argument = text.substr(std::min(space + 1, text.size()));
    return engine::Format(format, LocalisedText(argument, language));
}

// Whether a name contains a forbidden word, even if that is written with letters that only look alike.
bool GameTables::IsForbiddenName(const std::string& name) const {
    const TextFilter::SearchedText text = NormaliseLookalikes(name);
    for (std::size_t start = 0; start < text.letters.size(); ++start)
        if (forbiddenNames_.Match(text, start) > 0) return true;
    return false;
}

std::optional<eItemCode> GameTables::ItemType(int itemId) const {
    constexpr int kLinkIdsPerType = 10'000'000;
    const auto* row = items.GetItem(itemId);
    if (!row) return std::nullopt;
    return static_cast<eItemCode>(row->LinkID / kLinkIdsPerType);
}

int GameTables::CounterIndex(int itemId) const {
    const auto& rows = fixedItems.Infos.Info;
    const auto row = std::ranges::find(rows, itemId, &QivData::FixedItemTable::Info::ItemID);
    const bool isCounter = row != rows.end() && row->Index >= 0 && row->Index < kBalanceCount;
    return isCounter ? row->Index : -1;
}

namespace {
// Main weapons fit into both slots for main weapons, other weapons only into their own slot.
bool WeaponFitsSlot(const QivData::WeaponInfo::Info& weapon, int slot) {
    if (slot >= kWeaponSlotCount) return false;  // the slots after those for weapons are for costumes
    return weapon.TargetSlot == slot ||
           (IsMainWeaponSlot(eEquipSlot{weapon.TargetSlot}) && IsMainWeaponSlot(eEquipSlot{slot}));
}
}  // namespace

// Whether an item can be put into a slot of a loadout. Only weapons and parts of costumes can.
bool GameTables::FitsSlot(int itemId, int slot) const {
    const auto* row = items.GetItem(itemId);
    if (!row) return false;
    const int definitionId = row->LinkID;  // in the table of weapons or costumes
    if (ItemType(itemId) == eItemCode::weapon) {
        const auto* weapon = weapons.GetItem(definitionId);
        return weapon && WeaponFitsSlot(*weapon, slot);
    }
    if (ItemType(itemId) != eItemCode::costumeItem) return false;
    const auto* costume = costumes.GetItem(definitionId);
    return costume && costume->EquipSlot == slot;
}

const QivData::WeaponInfo::Info* GameTables::FindWeaponData(int itemId) const {
    const auto* row = items.GetItem(itemId);
    return row ? weapons.GetItem(row->LinkID) : nullptr;
}

// Returns the rounds that a weapon starts with. Some weapons have a buff that enlarges their magazine.
QivData::WeaponInfo::Ammo GameTables::StartingAmmo(int itemId) const {
    const auto* weapon = FindWeaponData(itemId);
    if (!weapon) return {0, 0};
    const int extraRounds =
        buffs.EffectValue(items.GetItem(itemId)->BuffList, ItemFuncType::AdditionalAmmo_Absolute);
    return {weapon->MaxAmmo, std::max(weapon->AmmoPerMagazine, 1) + extraRounds};
}

const std::vector<SpawnPoint>& GameTables::SpawnPoints(int map, int kind) const {
    static const std::vector<SpawnPoint> kEmpty;
    const auto found = spawnPoints_.find({map, kind});
    return found == spawnPoints_.end() ? kEmpty : found->second;
}

const MapArea* GameTables::FindArea(int map, int site) const {
    for (const MapArea& area : areas_.Infos.Info)
        if (area.Map == map && area.Site == site) return &area;
    return nullptr;
}

int GameTables::LevelForExperience(int experience) const {
    if (const auto* row = levels.GetItem(experience)) return row->Level;
    return levels.Infos.Info.empty() ? 1 : levels.Infos.Info.back().Level;
}

// Returns a key that is equal for names that look alike, so that nobody can pretend to be another player. The
// database computes the same for its columns `look`: see migrations.cpp.
std::string LookalikeKey(std::string name) {
    for (char& letter : name) {
        if (letter == 'I' || letter == '1') letter = 'l';
        if (letter == '0') letter = 'o';
    }
    return engine::ToLower(name);
}

}  // namespace host
