// Packs tables, texts and the terms of service, and what the servers need to know about maps.
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <map>
#include <tuple>
#include <vector>

#include "client/data/tables/data_util.h"
#include "client/data/tables/effect_table.h"
#include "client/data/tables/game_data.h"
#include "client/data/tables/map_data_manager.h"
#include "client/data/tables/server_tables.h"
#include "client/net/protocol/weapon_types.h"
#include "engine/core/cipher.h"
#include "engine/core/date.h"
#include "engine/core/fields.h"
#include "engine/core/ref_field.h"
#include "engine/core/text.h"
#include "tools/content_builder.h"
#include "tools/nav_mesh_builder.h"

using namespace engine;
using namespace QivData;

namespace tools {

namespace {

// The C++ type into which clients read a table's rows: its fields, and a function that parses a row.
struct RowType {
    const RecordType& (*fields)();
    void (*read)(std::string_view json);  // throws a JsonError if clients couldn't read the row
};
template <class Row>
constexpr RowType RowTypeOf{&Row::Fields, [](std::string_view json) { FromJson<Row>(json); }};

struct Table {
    const char* name;
    const char* downloadName;  // the file name that clients ask for; null if only the servers use the table
    const char* keyColumn;     // the column whose value is unique in each row; null if there is none
    RowType rowType;
    bool isSingleObject = false;  // the table is a single object instead of a list of rows
};

constexpr Table kTables[] = {
    {"WeaponProperties", "json/WeaponProperties_Client.json", "ID", RowTypeOf<WeaponInfo::Info>},
    {"BotLevelTable", "json/BotLevelTable_Client.json", "Level", RowTypeOf<BotLevelInfo::Info>},
    {"CharacaterInfoTable", "json/CharacaterInfoTable_Client.json", "ID",
     RowTypeOf<CharacterInfoTable::Info>},
    {"MapInfoTable", "json/MapInfoTable_Client.json", "ID", RowTypeOf<MapInfoTable::Info>},
    {"ModeInfoTable", "json/ModeInfoTable_Client.json", "ID", RowTypeOf<ModeInfoTable::Info>},
    {"SoundTable", "json/SoundTable_Client.json", "CodeSoundName", RowTypeOf<SoundTableInfo::Info>},
    {"ExpInfoTable", "json/ExpInfoTable_Client.json", "Level", RowTypeOf<ExpInfoTable::Info>},
    {"SlangTable", "json/SlangTable_Client.json", "Text", RowTypeOf<SlangChatTable::Info>},
    {"CreateCheckWordsTable", "json/CreateCheckWordsTable_Client.json", "Text",
     RowTypeOf<SlangNameTable::Info>},
    {"WeaponSpawnNumTable", "json/WeaponSpawnNumTable_Client.json", "ID",
     RowTypeOf<WeaponSpawnNumTable::Info>},
    {"CostumeTable", "json/CostumeTable_Client.json", "ID", RowTypeOf<CostumeTable::Info>},
    {"ServiceItemTable", "json/ServiceItemTable_Client.json", nullptr, RowTypeOf<ServiceItemTable::Info>},
    {"ItemCategoryTable", "json/ItemCategoryTable_Client.json", nullptr, RowTypeOf<ItemCategoryTable::Info>},
    {"ShopTable", "json/ShopTable_Client.json", "ID", RowTypeOf<ShopItemInfo::Info>},
    {"ZombieInfo", "json/ZombieInfo_Client.json", "ID", RowTypeOf<ZombieInfoTable::Info>},
    {"ZombieRoundInfo", "json/ZombieRoundInfo_Client.json", nullptr, RowTypeOf<ZombieRoundInfoTable::Info>},
    {"BuffSkillTable", "json/BuffSkillTable_Client.json", "ID", RowTypeOf<BuffSkillTable::Info>},
    {"ClanMarkTable", "json/ClanMarkTable_Client.json", "Index", RowTypeOf<ClanMarkTable::Info>},
    {"MissionInfoTable", "json/MissionInfoTable_Client.json", "ID", RowTypeOf<MissionInfoTable::Info>},
    {"ItemInfoTable", "json/ItemInfoTable_Client.json", "ID", RowTypeOf<ItemInfoTable::Info>},
    {"RandomboxTable", "json/RandomboxTable_Client.json", nullptr, RowTypeOf<RandomBoxInfoTable::Info>},
    {"ConsumableItemTable", "json/ConsumableItemTable_Client.json", "ID", RowTypeOf<ConsumableInfo::Info>},
    {"FixedItemTable", "json/FixedItemTable_Client.json", "Index", RowTypeOf<FixedItemTable::Info>},
    {"Eventdata", "json/Eventdata_Client.json", "EventID", RowTypeOf<EventDataTable::Info>},
    {"AttendanceRewardItemTable", "json/AttendanceRewardItemTable_Client.json", nullptr,
     RowTypeOf<AttendanceRewardTable::Info>},
    {"PackageTable", "json/PackageTable_Client.json", "ID", RowTypeOf<PackageInfoTable::Info>},
    {"EffectDataTable", "json/EffectDataTable.json", "eventName", RowTypeOf<EffectDataTable::Info>},
    {"ItemPieceTable", "json/ItemPieceTable_Client.json", "ID", RowTypeOf<ItemPieceInfoTable::Info>},
    {"RewardInfoTable", "json/RewardInfoTable_Client.json", nullptr, RowTypeOf<RewardInfoTable::Info>},
    {"ZombieRewardTable", "json/ZombieRewardTable_Client.json", nullptr,
     RowTypeOf<AiZombieRewordInfoTable::Info>},
    {"Coupons", nullptr, "Code", RowTypeOf<Coupon>},
    {"News", nullptr, "ID", RowTypeOf<NewsLine>},
    {"FormerItems", nullptr, "ID", RowTypeOf<FormerItem>},
    {"PVEMapData", "json/PVEMapData.json", nullptr, RowTypeOf<MapTool::DataV2::MapDataManager>, true},
};

struct Row {
    std::string file;
    JsonNode value;
};
using RowsByTable = std::map<std::string, std::vector<Row>>;

constexpr int kBombMode = 8, kBotMode = 12;  // ids in ModeInfoTable

// ---- checking rows ----

// Reports an error, unless the report has it already. If a row in a source lists several keys, it becomes
// several rows, which all have the same error.
void ReportOnce(ContentBuilder& builder, const std::string& message) {
    std::vector<std::string>& errors = builder.report.errors;
    const bool isKnown = std::ranges::find(errors, message) != errors.end();
    if (!isKnown) errors.push_back(message);
}

// Returns whether clients can read all entries of a list like "1,4".
bool IsNumberList(const std::string& list) {
    const std::size_t entryCount = DataUtil::StringToList(list).size();
    const std::size_t numberCount = DataUtil::SplitValueBy(list).size();  // leaves out what is no number
    return numberCount == entryCount;
}

// Checks columns whose texts are dates or lists of numbers, because clients silently skip texts that they
// can't parse.
void CheckDatesAndNumberLists(const std::string& column, const std::string& text) {
    static const std::set<std::string> kDates{"StartDate", "EndDate", "SellStartDay", "SellEndDay",
                                              "BuyChekStartday"};
    static const std::set<std::string> kNumberLists{
        "MapList",    "BuffList",          "Acquisition",  "OptionGoal",         "DefaultOptionGoal",
        "OptionTime", "DefaultOptionTime", "OptionPerson", "DefaultOptionPerson"};
    if (text.empty()) return;
    if (kDates.contains(column) && !ParseDateTime(text))
        throw JsonError(column + ": write the date and time like 2020-01-31 23:59:59");
    if (kNumberLists.contains(column) && !IsNumberList(text))
        throw JsonError(column + ": write whole numbers with commas between them, like 1,4");
}

// Reads a row as clients do, and throws a JsonError if clients couldn't read the row. Unknown columns, which
// clients ignore, are errors here, because they are probably misspelt.
void ReadRowStrictly(const Table& table, const JsonNode& row) {
    FieldContext readOptions;  // says how JSON is read, for example what happens to unknown columns
    readOptions.onUnknownKey = [](std::string_view) { throw JsonError("the table has no such column"); };
    const FieldContext::Scope useReadOptions(readOptions);  // until the end of this function
    table.rowType.read(row.ToJson());
}

// Returns an error message, or "" if clients can read the row.
std::string FindRowError(const Table& table, const JsonNode& row) {
    try {
        ReadRowStrictly(table, row);
        for (const auto& [column, value] : row.members) CheckDatesAndNumberLists(column, value.text);
        return "";
    } catch (const JsonError& error) {
        return std::string(table.name) + ": " + error.what();
    }
}

// Returns the outermost node that has several children or none. For { "Price": { "x": 1, "y": 2 } }, that is
// the value of "Price".
JsonNode& FindNodeToSplit(JsonNode& row) {
    if (row.items.size() == 1) return FindNodeToSplit(row.items[0]);
    if (row.members.size() == 1) return FindNodeToSplit(row.members[0].value);
    return row;
}

JsonNode KeepOnlyItem(JsonNode row, const JsonNode& item) {
    FindNodeToSplit(row).items = {item};
    return row;
}

JsonNode KeepOnlyMember(JsonNode row, const JsonNode::Member& member) {
    FindNodeToSplit(row).members = {member};
    return row;
}

// Splits a row into rows that each have only one of its columns, so that each can be checked alone. If the
// row has a single column, splits the column's value in the same way. Returns no rows if there is nothing to
// split.
std::vector<JsonNode> SplitRow(JsonNode row) {
    const JsonNode& nodeToSplit = FindNodeToSplit(row);  // a list or an object
    std::vector<JsonNode> rows;
    for (const JsonNode& item : nodeToSplit.items) rows.push_back(KeepOnlyItem(row, item));
    for (const JsonNode::Member& member : nodeToSplit.members) rows.push_back(KeepOnlyMember(row, member));
    return rows;
}

// Reports which values of a row are wrong, with their lines. Returns whether there was an error.
//
// FindRowError() doesn't know which column is wrong, so this function checks each column alone. For the row
// { "ID": 7, "Price": "x" }, it checks { "ID": 7 } and { "Price": "x" }.
bool ReportErrorsWithLines(ContentBuilder& builder, const Table& table, const std::string& file,
                           JsonNode row) {
    const std::string error = FindRowError(table, row);
    if (error.empty()) return false;
    bool hasWrongPart = false;
    for (const JsonNode& part : SplitRow(row))
        if (ReportErrorsWithLines(builder, table, file, part)) hasWrongPart = true;
    // Reported only once for rows that a source describes together, like { "ID": [7, 8] }.
    if (!hasWrongPart) ReportOnce(builder, SourceError(file, FindNodeToSplit(row).line, error).what());
    return true;
}

// Reports all errors in a row, with their lines. Clients reject a whole table if they can't read one of its
// rows, and don't start without it.
void CheckRow(ContentBuilder& builder, const Table& table, Row row) {
    const bool canInherit = table.keyColumn != nullptr;
    if (canInherit) row.value.Remove("like");  // not a column, see InheritColumns()
    ReportErrorsWithLines(builder, table, row.file, row.value);
}

// ---- reading rows ----

// Returns the earlier row whose key a row names under "like". Throws a SourceError if there is none.
const Row& FindParentRow(const Table& table, const std::vector<Row>& earlierRows, const std::string& file,
                         const JsonNode& like) {
    const auto parent = std::ranges::find_if(earlierRows, [&](const Row& other) {
        const JsonNode* key = other.value.Find(table.keyColumn);
        return key && key->text == like.text;
    });
    if (parent == earlierRows.end())
        throw SourceError(file, like.line,
                          "\"like\" needs an earlier row, and none has the " + std::string(table.keyColumn) +
                              " " + like.text);
    return *parent;
}

// Completes a row that is "like" an earlier row of its table: copies the columns that the row lacks from the
// earlier row. In a table without a key, rows can't name each other, and CheckRow() reports "like" as
// unknown.
void InheritColumns(const Table& table, const std::vector<Row>& earlierRows, Row& row) {
    const JsonNode* like = table.keyColumn ? row.value.Find("like") : nullptr;
    if (!like) return;
    const Row& parent = FindParentRow(table, earlierRows, row.file, *like);
    row.value.Remove("like");
    for (const auto& [column, value] : parent.value.members) {
        if (row.value.Find(column)) continue;
        JsonNode& inherited = row.value[column];
        inherited = value;
        inherited.line = row.value.line;  // errors should point to the new row
    }
}

// Returns a row for each key of a source's row, because sources describe equal items only once. This row
// becomes two, one with the ID 7 and one with the ID 8:
//
//     { "ID": [7, 8], "Price": 100 }
std::vector<Row> MakeRowForEachKey(const Table& table, const Row& row) {
    const JsonNode* keys = table.keyColumn ? row.value.Find(table.keyColumn) : nullptr;
    if (!keys || keys->kind != JsonNode::Kind::List) return {row};
    std::vector<Row> rows;
    for (const JsonNode& key : keys->items) {
        rows.push_back(row);
        rows.back().value[table.keyColumn] = key;
    }
    return rows;
}

// Returns the rows that a source has for a table. A single row needs no list around it.
std::vector<JsonNode> ListOfRows(const JsonNode& source) {
    return source.kind == JsonNode::Kind::List ? source.items : std::vector<JsonNode>{source};
}

// Appends the rows that a file has for a table. New rows can inherit columns from the rows that were
// appended before.
void AppendRows(ContentBuilder& builder, const std::string& file, const Table& table, const JsonNode& source,
                std::vector<Row>& rows) {
    for (const JsonNode& rowSource : ListOfRows(source)) {
        if (rowSource.kind != JsonNode::Kind::Object)
            throw SourceError(file, rowSource.line, "a row has to be an object, in curly brackets");
        std::vector<Row> newRows = MakeRowForEachKey(table, {file, rowSource});
        for (Row& row : newRows) {
            // Only the row's own columns are checked. Errors in inherited ones have been reported already.
            CheckRow(builder, table, row);
            InheritColumns(table, rows, row);
        }
        std::ranges::move(newRows, std::back_inserter(rows));
    }
}

// Reads the rows of all tables. Each file can have rows for several tables.
RowsByTable ReadTables(ContentBuilder& builder) {
    RowsByTable rowsByTable;
    for (const auto& file : builder.FindSources("tables", ".json"))
        builder.RunAndCollectErrors(file.nameInErrors, [&] {
            const JsonNode tables = file.Read();
            for (const auto& [name, rows] : tables.members) {
                const Table* table = std::ranges::find(kTables, name, &Table::name);
                if (table == std::end(kTables))
                    throw SourceError(file.nameInErrors, rows.line, "there is no table \"" + name + '"');
                AppendRows(builder, file.nameInErrors, *table, rows, rowsByTable[name]);
            }
        });
    return rowsByTable;
}

// ---- ids ----

// Returns a hint like "; 7 is free" with the next number that isn't used yet. Ids that are names get no hint.
template <class Known>
std::string SuggestId(const std::string& id, const Known& known) {
    std::int64_t next = 0;
    const bool isNumber = std::from_chars(id.data(), id.data() + id.size(), next).ec == std::errc();
    if (!isNumber) return "";
    do ++next;
    while (known.contains(std::to_string(next)));
    return "; " + std::to_string(next) + " is free";
}

void ReportError(ContentBuilder& builder, const std::string& file, int line, const std::string& message) {
    builder.report.errors.push_back(SourceError(file, line, message).what());
}

// Returns the error message for a row whose key `other` has already. Suggests a key that no row has.
std::string DuplicateKeyMessage(const Table& table, const std::string& key, const Row& other,
                                const std::map<std::string, const Row*>& rowsByKey) {
    return std::string(table.name) + " already has a row with the " + table.keyColumn + " " + key + ", in " +
           other.file + ":" + std::to_string(other.value.line) + SuggestId(key, rowsByKey);
}

// Reports a row whose key another row has, and suggests a free key.
void ReportDuplicateKey(ContentBuilder& builder, const Table& table, const Row& row,
                        const std::map<std::string, const Row*>& rowsByKey) {
    const JsonNode& key = *row.value.Find(table.keyColumn);
    const Row& other = *rowsByKey.at(key.text);
    ReportError(builder, row.file, key.line, DuplicateKeyMessage(table, key.text, other, rowsByKey));
}

// Reports rows without a key, and rows whose key another row has.
void CheckKeys(ContentBuilder& builder, const Table& table, const std::vector<Row>& rows) {
    if (!table.keyColumn) return;
    std::map<std::string, const Row*> rowsByKey;
    std::vector<const Row*> duplicates;
    for (const Row& row : rows) {
        const JsonNode* key = row.value.Find(table.keyColumn);
        if (!key) {
            ReportError(builder, row.file, row.value.line,
                        "the row needs the column " + std::string(table.keyColumn));
            continue;
        }
        const bool isNew = rowsByKey.emplace(key->text, &row).second;
        if (!isNew) duplicates.push_back(&row);
    }
    // Each report suggests a free key, so all keys have to be known.
    for (const Row* row : duplicates) ReportDuplicateKey(builder, table, *row, rowsByKey);
}

// ---- changes to rows ----

// Returns the first number in a column that holds a text like "0.5,0.7", or 0.
double FirstNumberIn(const JsonNode& weapon, const char* column) {
    return std::atof(weapon.Text(column).c_str());
}

double RateDamage(const JsonNode& weapon, int weaponClass) {
    const bool isKnife = weaponClass == WEAPON_CLASS_STRIKE;
    if (isKnife) return FirstNumberIn(weapon, "KnifeBigshotAmmoDamage");  // damage of the heavy attack
    return weapon.Number("AmmoDamage") * weapon.Number("ShotsPerAmmo");
}

// Rates how far the first shot of a gun may miss. A spread of 0.0005 is rated 100, and one of 0.16 is rated
// 0. In between, half the spread is always rated 12 points better.
double RateAccuracy(const JsonNode& gun) {
    const bool hasZoom = gun.Text("GunAttributeType_Zoom") != "nozoom";
    const char* spreadColumn = hasZoom ? "PerturbMin2" : "PerturbMin1";  // with or without zoom
    const double spread = FirstNumberIn(gun, spreadColumn);
    return spread > 0 ? -32 - 40 * std::log10(spread) : 0;
}

// Rates how far a gun climbs with the shots after the first one. Recoil counts more for automatic guns,
// because it adds up with every shot.
double RateRecoil(const JsonNode& gun) {
    constexpr int kSingleFireWeight = 45, kAutomaticWeight = 180;
    const bool isSingleFire = gun.Text("GunAttributeType_LeftClick") == "singlefire";
    const double recoil = FirstNumberIn(gun, "DetailReactPitchShot1");
    return 100 - (isSingleFire ? kSingleFireWeight : kAutomaticWeight) * recoil;
}

// In the order of the WEAPON_CLASS_ numbers, launchers are the only guns after the thrown weapons.
bool IsGun(int weaponClass) {
    return weaponClass < WEAPON_CLASS_THROWN || weaponClass == WEAPON_CLASS_LAUNCHER;
}

// Rates how fast a weapon attacks. A gun with 1000 shots a minute is rated 100, and so is a knife with 100
// stabs a minute.
double RateSpeed(const JsonNode& weapon, int weaponClass) {
    const int attacksPerPoint = IsGun(weaponClass) ? 10 : 1;
    return weapon.Number("ShotsPerMinute") / attacksPerPoint;
}

// Fills the columns "Status_…" with the ratings from 0 to 100 that players see on a weapon's card. A quality
// that a weapon lacks, like the recoil of a knife, is rated 0.
void AddRatings(JsonNode& weapon) {
    const auto setRating = [&](const char* column, double rating) {
        weapon[column] = JsonNode::MakeNumber(std::round(std::clamp(rating, 0.0, 100.0)), weapon.line);
    };
    const auto weaponClass = static_cast<int>(weapon.Number("Class"));
    const bool isGun = IsGun(weaponClass);
    setRating("Status_Damage", RateDamage(weapon, weaponClass));
    setRating("Status_Speed", RateSpeed(weapon, weaponClass));
    setRating("Status_Accuracy", isGun ? RateAccuracy(weapon) : 0);
    setRating("Status_Recoil", isGun ? RateRecoil(weapon) : 0);
}

// Puts the columns into the order of the client's record, because clients read that fastest.
void SortColumns(const Table& table, std::vector<Row>& rows) {
    if (table.isSingleObject) return;  // has no columns
    const auto fields = table.rowType.fields().fields;
    for (Row& row : rows)
        std::ranges::sort(row.value.members, {}, [&](const JsonNode::Member& column) {
            return std::ranges::find(fields, column.key, &Field::name) - fields.begin();
        });
}

// ---- texts ----

struct Language {
    const char* code;        // in sources
    const char* fileSuffix;  // in the names of tables
};
constexpr std::array kLanguages{Language{"en", "ENG"}, Language{"br", "PTBR"}};

// Returns a text in a language. A source can have a single text instead of one for each language, if the text
// is the same in all languages or isn't translated yet. This single text is returned for every language.
std::string Translation(const JsonNode& text, const std::string& language) {
    if (text.kind == JsonNode::Kind::Text) return text.text;
    return text.Text(language, text.Text(kLanguages[0].code));
}

// Returns a member of a JSON object, like "ID":7. `value` is JSON.
std::string JsonMember(const std::string& name, const std::string& value) {
    return "\"" + name + "\":" + value;
}

// Packs the texts that players see (the localised strings), as a table for each language.
class TextPacker {
public:
    explicit TextPacker(ContentBuilder& builder) : builder_(builder) {}

    // Reads all files, and reports texts whose id another text has.
    void ReadFiles() {
        for (const auto& file : builder_.FindSources("texts", ".json"))
            builder_.RunAndCollectErrors(file.nameInErrors, [&] { ReadTexts(file); });
        ReportDuplicates();
    }

    // Adds an encrypted table with all texts as a download for each language.
    void AddClientTables() const {
        for (std::size_t i = 0; i < kLanguages.size(); ++i)
            builder_.AddDownload(Format("json/StringInfoTable_Client_{0}.json", kLanguages[i].fileSuffix),
                                 EncryptTable(TableOfLanguage(i)));
    }

    // Returns the same tables as members of a JSON object for the servers, which need the texts for mails and
    // messages.
    std::string ServerTablesAsJsonMembers() const {
        std::string members;
        for (std::size_t i = 0; i < kLanguages.size(); ++i) {
            const std::string tableName = std::string("Texts_") + kLanguages[i].fileSuffix;
            members += (members.empty() ? "" : ",\n") + JsonMember(tableName, TableOfLanguage(i));
        }
        return members;
    }

    bool Has(const std::string& id) const { return locationsById_.contains(id); }

private:
    struct Duplicate {
        std::string file;
        int line;
        std::string id;
    };

    // Returns the JSON of the table with all texts in a language of kLanguages.
    std::string TableOfLanguage(std::size_t languageIndex) const {
        return "[" + jsonByLanguage_[languageIndex] + "]";
    }

    // Adds the texts of a file to the tables, and reports missing translations.
    void ReadTexts(const ContentBuilder::SourceFile& file) {
        // DuplicateKeys::Keep also keeps a second text with the same id, so that ReportDuplicates() can
        // suggest a free id for it.
        const JsonNode texts = file.generatedJson
                                   ? *file.generatedJson
                                   : ParseSource(file.nameInErrors, ReadFile(file.path), DuplicateKeys::Keep);
        for (const auto& [id, text] : texts.members) {
            builder_.RunAndCollectErrors(file.nameInErrors, [&] { AddText(file.nameInErrors, id, text); });
            // For weapons, tools::GenerateWeaponFiles() has reported missing translations already.
            if (!file.generatedJson) ReportMissingTranslations(file.nameInErrors, id, text);
        }
    }

    void ReportDuplicates() {
        for (const auto& [file, line, id] : duplicates_) {
            const std::string message =
                "text " + id + " already exists, in " + locationsById_.at(id) + SuggestId(id, locationsById_);
            ReportError(builder_, file, line, message);
        }
    }

    // Adds a text to the table of each language. If another text already has the id, only remembers the text
    // for ReportDuplicates(), which can suggest a free id when all ids are known.
    void AddText(const std::string& file, const std::string& id, const JsonNode& text) {
        const bool isNumber = !id.empty() && id.find_first_not_of("0123456789") == id.npos;
        if (!isNumber)
            throw SourceError(file, text.line, "the id of a text has to be a number, and not \"" + id + '"');
        const bool isNew = locationsById_.emplace(id, file + ":" + std::to_string(text.line)).second;
        if (!isNew) {
            duplicates_.push_back({file, text.line, id});
            return;
        }
        for (std::size_t i = 0; i < kLanguages.size(); ++i) {
            const std::string row = MakeTextRow(file, id, text, kLanguages[i].code);
            jsonByLanguage_[i] += (jsonByLanguage_[i].empty() ? "" : ",\n") + row;
        }
    }

    // Returns a text's row in a language's table. Throws a SourceError if the text is empty, or
    // if clients couldn't read the row.
    static std::string MakeTextRow(const std::string& file, const std::string& id, const JsonNode& text,
                                   const char* language) {
        const std::string translation = Translation(text, language);
        if (IsBlank(translation)) throw SourceError(file, text.line, "text " + id + " is empty");
        std::string row = "{\"Index\":" + id + ",\"Value\":";
        WriteJsonString(translation, row);
        row += '}';
        try {
            FromJson<StringInfoTable::Info>(row);  // as clients do; fails if the id is too large
        } catch (const JsonError& error) {
            throw SourceError(file, text.line, "text " + id + ": " + error.what());
        }
        return row;
    }

    void ReportMissingTranslations(const std::string& file, const std::string& id, const JsonNode& text) {
        if (text.kind != JsonNode::Kind::Object) return;
        for (const Language& language : kLanguages)
            if (!text.Find(language.code))
                builder_.ReportMissing(file, text.line,
                                       "text " + id + " has no translation \"" + language.code + '"');
    }

    ContentBuilder& builder_;
    std::map<std::string, std::string> locationsById_;  // file and line of each text, by its id
    std::vector<Duplicate> duplicates_;
    std::array<std::string, kLanguages.size()> jsonByLanguage_;  // JSON, separated by commas
};

// ---- references to texts, items and assets ----

// Columns that refer to items, bundles and other assets.
const std::set<std::string> kItemColumns{"GetItemCode", "PriceType", "RewardItem", "RewardItemID",
                                         "ItemPieceID"};
const std::set<std::string> kBundleColumns{"BundleName", "ThumbnailBundleName", "HudBundleName",
                                           "KillLogBundleName", "SoundBundleName"};
const std::set<std::string> kAssetColumns{"LobbyIcon",
                                          "ThumbNail",
                                          "LoadingImageName",
                                          "MapData",
                                          "HudIcon",
                                          "KillLogIcon",
                                          "PVModel",
                                          "GVModel",
                                          "PVWeaponModel",
                                          "GVWeaponModel",
                                          "GVDualWeaponModel",
                                          "PVManAnimController",
                                          "PVWomanAnimController",
                                          "GVManAnimController",
                                          "GVWomanAnimController",
                                          "EventImage",
                                          "Icon_Texture",
                                          "prefabPath",
                                          "Model"};

enum class ReferenceKind { None, LocalisedText, Item, Bundle, Asset };

// Returns to which kind of thing the values in a column refer. The column's name tells that, except for two
// tables: ZombieInfo has names of models in the column BundleName, and nobody reads the bundles in ShopTable.
ReferenceKind KindOfReference(const std::string& table, const std::string& column) {
    if (column.ends_with("StringID")) return ReferenceKind::LocalisedText;
    if (kItemColumns.contains(column)) return ReferenceKind::Item;
    if (kAssetColumns.contains(column)) return ReferenceKind::Asset;
    if (!kBundleColumns.contains(column)) return ReferenceKind::None;
    if (table == "ZombieInfo" && column == "BundleName") return ReferenceKind::Asset;
    return table == "ShopTable" ? ReferenceKind::None : ReferenceKind::Bundle;
}

// Reports texts, items, bundles and other assets that a row refers to, but that don't exist.
void CheckReferences(ContentBuilder& builder, const std::string& table, const Row& row,
                     const TextPacker& textPacker, const std::set<std::string>& itemIds) {
    for (const auto& [column, value] : row.value.members) {
        const std::string& idOrName = value.text;
        if (idOrName.empty()) continue;
        const auto reportUnless = [&](bool exists, const std::string& kind) {
            if (!exists) builder.ReportMissing(row.file, value.line, "there is no " + kind + " " + idOrName);
        };
        const bool isUnset = idOrName == "0";  // columns have 0 if they refer to no text or item
        switch (KindOfReference(table, column)) {
            case ReferenceKind::None:
                break;
            case ReferenceKind::LocalisedText:
                reportUnless(isUnset || textPacker.Has(idOrName), "text");
                break;
            case ReferenceKind::Item:
                reportUnless(isUnset || itemIds.contains(idOrName), "item");
                break;
            case ReferenceKind::Bundle:
                reportUnless(builder.HasBundle(idOrName), "bundle");
                break;
            case ReferenceKind::Asset:
                reportUnless(builder.HasAsset(idOrName), "asset");
                break;
        }
    }
}

// Reports items that stand for a costume or a character that doesn't exist. An item's LinkID is the id of
// that costume or character, and the first digits of the id (`idPrefix`) say in which of the two tables it
// is.
void CheckItemLinks(ContentBuilder& builder, const std::vector<Row>& items, const std::string& idPrefix,
                    const std::string& table, const std::set<std::string>& knownIds) {
    constexpr std::size_t kIdLength = 9;
    for (const Row& item : items) {
        const JsonNode* link = item.value.Find("LinkID");
        const bool isInTable = link && link->text.size() == kIdLength && link->text.starts_with(idPrefix);
        if (isInTable && !knownIds.contains(link->text))
            builder.ReportMissing(item.file, link->line, table + " has no row with the ID " + link->text);
    }
}

// ---- scenes of maps ----

// Returns the first object in a scene for which `matches` returns true, or null.
template <class Function>
const JsonNode* FindObject(const JsonNode& object, const Function& matches) {
    if (matches(object)) return &object;
    const JsonNode* children = object.Find("children");
    if (!children) return nullptr;
    for (const JsonNode& child : children->items)
        if (const JsonNode* found = FindObject(child, matches)) return found;
    return nullptr;
}

const JsonNode* FindObjectByName(const JsonNode& scene, const std::string& name) {
    return FindObject(scene, [&](const JsonNode& object) { return object.Text("name") == name; });
}

const JsonNode* FindWithComponent(const JsonNode& scene, const char* component) {
    return FindObject(scene, [&](const JsonNode& object) { return object.Find(component) != nullptr; });
}

// Returns the component QivWorld, which holds a map's settings, like the names of its spawn points. Returns
// null if the map has none.
const JsonNode* FindMapSettings(const JsonNode& scene) {
    const JsonNode* object = FindWithComponent(scene, "QivWorld");
    return object ? object->Find("QivWorld") : nullptr;
}

bool IsPlayedOn(const Row& mode, int mapId) {
    const std::string maps = "," + mode.value.Text("MapList") + ",";  // like ",4,5,"
    return maps.find("," + std::to_string(mapId) + ",") != std::string::npos;
}

bool HasMode(const std::vector<Row>& modes, int mode, int mapId) {
    return std::ranges::any_of(
        modes, [&](const Row& row) { return row.value.Number("ID") == mode && IsPlayedOn(row, mapId); });
}

void ReportMissingObject(ContentBuilder& builder, const ContentBuilder::SourceFile& file,
                         const std::string& name, const std::string& consequence) {
    builder.ReportMissing(file.nameInErrors, 1, file.stem + " has no " + name + ": " + consequence);
}

// Reports if a map has no spawn points for one of the teams, or for matches without teams ("DM").
void ReportMissingSpawnPoints(ContentBuilder& builder, const ContentBuilder::SourceFile& file,
                              const JsonNode* mapSettings) {
    for (const char* spawnPoints : {"StartPointTeamA", "StartPointTeamB", "DMStartPos"})
        if (!mapSettings || !mapSettings->Find(spawnPoints))
            ReportMissingObject(builder, file, spawnPoints, "all players start at its centre");
}

// Reports if a map doesn't say where the bots of a team walk first.
void ReportMissingBotTargets(ContentBuilder& builder, const ContentBuilder::SourceFile& file,
                             const JsonNode* mapSettings) {
    const JsonNode* botTargets = mapSettings ? mapSettings->Find("aiBot") : nullptr;
    for (const char* targets : {"RedMoveStartTarget", "BlueMoveStartTarget"})
        if (!botTargets || !botTargets->Find(targets))
            ReportMissingObject(builder, file, targets, "bots stay where they start");
}

// Reports what a map's scene lacks. Matches can begin without these objects, but don't go well.
void ReportMissingObjects(ContentBuilder& builder, const std::vector<Row>& modes, int mapId,
                          const ContentBuilder::SourceFile& file, const JsonNode& scene) {
    const JsonNode* mapSettings = FindMapSettings(scene);
    ReportMissingSpawnPoints(builder, file, mapSettings);
    if (HasMode(modes, kBotMode, mapId)) ReportMissingBotTargets(builder, file, mapSettings);
    if (!FindWithComponent(scene, "NavGround"))
        ReportMissingObject(builder, file, "NavGround", "bots can't walk");
    if (!FindWithComponent(scene, "MinimapPlane"))
        ReportMissingObject(builder, file, "MinimapPlane", "players have no minimap");
    if (!FindObjectByName(scene, "DeadZone"))  // kills players below the map
        ReportMissingObject(builder, file, "DeadZone", "players who fall off the map fall forever");
}

// Throws a SourceError if a mode with bombs is played on a map without bomb sites.
void CheckBombSites(const std::vector<Row>& modes, int mapId, const std::string& sceneName,
                    const JsonNode& scene) {
    for (const Row& mode : modes) {
        if (mode.value.Number("ID") != kBombMode || !IsPlayedOn(mode, mapId)) continue;
        for (const std::string site : {"BombSite1", "BombSite2"})
            if (!FindObjectByName(scene, site))
                throw SourceError(
                    mode.file, mode.value.line,
                    Format("bombs are planted in mode {0}, but {1} has no {2}: add it, or remove "
                           "{3} from the mode's MapList",
                           kBombMode, sceneName, site, mapId));
    }
}

// ---- what the servers need to know about maps ----

std::string ToJson(const glm::vec3& vector) {
    return Format(R"({"x":{0},"y":{1},"z":{2}})", vector.x, vector.y, vector.z);
}
std::string ToJson(const glm::quat& rotation) {
    return Format(R"({"x":{0},"y":{1},"z":{2},"w":{3}})", rotation.x, rotation.y, rotation.z, rotation.w);
}

// Collects what the servers have to know about maps, as rows of three tables: where players and weapons
// spawn, which areas can be reached, and which walls stop bullets.
class ServerMapTables {
public:
    explicit ServerMapTables(ContentBuilder& builder) : builder_(builder) {}

    // Adds what the servers need to know about a map. A map without spawn points gets neither bomb sites nor
    // a reachable area, which AddReachableArea() can only find from a point where players start.
    void AddMap(int mapId, const ContentBuilder::SourceFile& file, const JsonNode& scene) {
        const std::vector<glm::vec3> spawnPoints = AddSpawnPoints(mapId, file.nameInErrors, scene);
        AddWeaponSpawns(mapId, scene);
        AddWalls(mapId, file.stem);
        if (spawnPoints.empty()) return;
        AddReachableArea(mapId, file.stem, spawnPoints[0]);
        for (const int site : {1, 2}) AddBombSite(mapId, site, scene);
    }

    // Returns the tables as members of a JSON object, without the object's brackets.
    std::string ToJsonMembers() const {
        const std::string walls = walls_.empty() ? "" : "\n" + walls_;
        return "\"StartPoints\":[" + spawnPoints_ + "],\n\"MapAreas\":[" + areas_ + "],\n\"Walls\":[" +
               walls + "]";
    }

private:
    // The keys of the component QivWorld that list the spawn points of a group of players. In the table
    // StartPoints, the column "Team" has the index of the group's key in this array, or kWeaponSpawnGroup for
    // a weapon.
    static constexpr const char* kSpawnPointKeys[] = {"StartPointTeamA", "StartPointTeamB", "DMStartPos",
                                                      "AttackStartPos", "DefenceStartPos"};
    static constexpr int kPlayerSpawnGroupCount = static_cast<int>(std::size(kSpawnPointKeys));
    static constexpr int kWeaponSpawnGroup = kPlayerSpawnGroupCount;

    static void AddRow(std::string& table, const std::string& row) {
        if (!table.empty()) table += ",\n";
        table += row;
    }

    // Returns the position of a spawn point on the map. That is its local position, because the objects of
    // spawn points have no parents that move them.
    static glm::vec3 SpawnPosition(const JsonNode& object) {
        const auto position = object.Find("position")->Numbers();
        return {position.at(0), position.at(1), position.at(2)};
    }

    // Adds a spawn point to the servers' table StartPoints.
    void AddSpawnPoint(int mapId, int spawnGroup, const JsonNode& object) {
        const auto position = object.Find("position")->Numbers();
        const JsonNode* rotation = object.Find("rotation");
        const double direction = rotation ? rotation->Numbers().at(1) : 0.0;  // around the vertical axis
        AddRow(spawnPoints_, Format(R"({"Map":{0},"Team":{1},"X":{2},"Y":{3},"Z":{4},"Turn":{5}})", mapId,
                                    spawnGroup, position.at(0), position.at(1), position.at(2), direction));
    }

    // Returns the object of a scene at which players can spawn. Throws a SourceError if there is no object of
    // this name, or if it has no position.
    static const JsonNode& FindObjectWithPosition(const std::string& file, const JsonNode& scene,
                                                  const JsonNode& name) {
        const JsonNode* object = FindObjectByName(scene, name.text);
        if (!object || !object->Find("position"))
            throw SourceError(file, name.line,
                              "there is no object \"" + name.text + "\" with a position to start at");
        return *object;
    }

    // Adds the points where players spawn to the servers' table StartPoints. There is a group of points for
    // each team, for attackers and defenders, and for matches without teams. Returns the positions of all
    // points.
    std::vector<glm::vec3> AddSpawnPoints(int mapId, const std::string& sceneFile, const JsonNode& scene) {
        std::vector<glm::vec3> positions;
        const JsonNode* mapSettings = FindMapSettings(scene);
        if (!mapSettings) return positions;  // CheckMapScene() reports this
        for (int spawnGroup = 0; spawnGroup < kPlayerSpawnGroupCount; ++spawnGroup) {
            const JsonNode* objectNames = mapSettings->Find(kSpawnPointKeys[spawnGroup]);
            if (!objectNames) continue;
            for (const JsonNode& name : objectNames->items) {
                const JsonNode& object = FindObjectWithPosition(sceneFile, scene, name);
                AddSpawnPoint(mapId, spawnGroup, object);
                positions.push_back(SpawnPosition(object));
            }
        }
        return positions;
    }

    void AddWeaponSpawns(int mapId, const JsonNode& scene) {
        const JsonNode* spawns = FindWithComponent(scene, "WeaponSpawns");
        if (!spawns) return;
        for (const JsonNode& point : spawns->Find("children")->items)
            AddSpawnPoint(mapId, kWeaponSpawnGroup, point);
    }

    // Returns the walls in a scene as rows of the table Walls.
    static std::string WallRows(int mapId, const std::string& sceneBytes) {
        std::string rows;
        for (const Wall& wall : FindWalls(sceneBytes))
            AddRow(rows, Format(R"({"Map":{0},"Middle":{1},"Half":{2},"Turn":{3}})", mapId,
                                ToJson(wall.centre), ToJson(wall.halfSize), ToJson(wall.rotation)));
        return rows;
    }

    // Adds the walls of a map, by which the servers know what stops shots and hides players. Includes the
    // walls of other scenes to which the map's scene refers. The walls are cached, because finding them takes
    // a while.
    void AddWalls(int mapId, const std::string& sceneName) {
        constexpr int kFindWallsVersion = 5;  // raise this whenever FindWalls() changes
        for (const ContentBuilder::Asset& needed : builder_.CopyWithDependencies({sceneName})) {
            if (needed.kind != "scene") continue;  // a mesh or the like
            const std::string& sceneBytes = needed.bytes;
            const std::string cacheKey = Format("walls {0} {1} ", kFindWallsVersion, mapId) + sceneBytes;
            const std::string rows =
                builder_.BuildCached(cacheKey, [&] { return WallRows(mapId, sceneBytes); });
            if (!rows.empty()) AddRow(walls_, rows);
        }
    }

    static constexpr int kWholeReachableArea = 0;  // in the column "Site", instead of a bomb site's number

    // Returns a row of the table MapAreas, for a bomb site or for everything that players can reach.
    static std::string AreaRow(int mapId, int site, const Aabb& bounds) {
        return Format(R"({"Map":{0},"Site":{1},"Low":{2},"High":{3}})", mapId, site, ToJson(bounds.min),
                      ToJson(bounds.max));
    }

    // Adds the bounds of everything that players can reach from a spawn point. The map's navigation mesh,
    // which is called "yard_ground" for the map "yard", says where players can walk.
    void AddReachableArea(int mapId, const std::string& sceneName, const glm::vec3& start) {
        // Finds nothing if the map has no navigation mesh.
        for (const ContentBuilder::Asset& asset : builder_.CopyWithDependencies({sceneName + "_ground"})) {
            const std::string& navMesh = asset.bytes;
            const std::string cacheKey =
                Format("{0}reach {1} {2} {3} ", mapId, start.x, start.y, start.z) + navMesh;
            AddRow(areas_, builder_.BuildCached(cacheKey, [&] {
                return AreaRow(mapId, kWholeReachableArea, FindReachableBounds(navMesh, start));
            }));
        }
    }

    // Adds the area in which a bomb can be planted, if the map has this bomb site.
    void AddBombSite(int mapId, int site, const JsonNode& scene) {
        const JsonNode* object = FindObjectByName(scene, "BombSite" + std::to_string(site));
        const JsonNode* collider = object ? object->Find("BoxCollider") : nullptr;
        if (!collider || !collider->Find("size") || !object->Find("position")) return;
        const auto size = collider->Find("size")->Numbers(), centre = object->Find("position")->Numbers();
        Aabb bounds;
        for (int i = 0; i < 3; ++i) {
            bounds.min[i] = static_cast<float>(centre.at(i) - size.at(i) / 2);
            bounds.max[i] = static_cast<float>(centre.at(i) + size.at(i) / 2);
        }
        AddRow(areas_, AreaRow(mapId, site, bounds));
    }

    ContentBuilder& builder_;
    std::string spawnPoints_, areas_, walls_;  // rows, separated by commas
};

// Returns the source of a map's scene, or null if there is none.
std::optional<ContentBuilder::SourceFile> FindMapFile(const ContentBuilder& builder,
                                                      const std::string& sceneName) {
    for (const auto& file : builder.FindSources("layouts/scenes", ".json"))
        if (file.stem == sceneName) return file;
    return std::nullopt;
}

// Checks whether a map's scene has everything that matches on the map need.
void CheckMapScene(ContentBuilder& builder, const std::vector<Row>& modes, int mapId,
                   const ContentBuilder::SourceFile& file, const JsonNode& scene) {
    CheckBombSites(modes, mapId, file.stem, scene);
    ReportMissingObjects(builder, modes, mapId, file, scene);
}

// Reads the scene of each map in MapInfoTable, and passes it to `useScene`. Collects the errors that
// `useScene` throws.
void ForEachMapScene(ContentBuilder& builder, const std::vector<Row>& maps,
                     const std::function<void(int mapId, const ContentBuilder::SourceFile& file,
                                              const JsonNode& scene)>& useScene) {
    for (const Row& row : maps) {
        const std::string sceneName = row.value.Text("MapData");
        const int mapId = static_cast<int>(row.value.Number("ID"));
        const auto file = FindMapFile(builder, sceneName);
        if (!file) continue;  // CheckReferences() reports the missing scene
        builder.RunAndCollectErrors(file->nameInErrors, [&] { useScene(mapId, *file, file->Read()); });
    }
}

// ---- writing tables ----

std::set<std::string> FindIds(const std::vector<Row>& rows) {
    std::set<std::string> ids;
    for (const Row& row : rows)
        if (const JsonNode* id = row.value.Find("ID")) ids.insert(id->text);
    return ids;
}

// Fills columns whose values follow from other columns: the names of sounds, and the ratings of weapons.
void AddSoundNamesAndWeaponRatings(RowsByTable& rowsByTable) {
    for (Row& sound : rowsByTable["SoundTable"])
        if (!sound.value.Find("SoundName"))
            sound.value["SoundName"] = JsonNode::MakeText(ToLower(sound.value.Text("CodeSoundName")));
    for (Row& weapon : rowsByTable["WeaponProperties"]) AddRatings(weapon.value);
}

std::string TableToJson(const Table& table, const std::vector<Row>& rows) {
    if (table.isSingleObject) return rows.empty() ? "{}" : rows[0].value.ToJson();
    std::string json;
    for (const Row& row : rows) json += (json.empty() ? "" : ",\n") + row.value.ToJson();
    return "[" + json + "]";
}

}  // namespace

std::string EncryptTable(const std::string& json) {
    std::string utf16;  // little-endian
    for (const char16_t unit : ToUtf16(json)) {
        utf16 += static_cast<char>(unit & 0xff);
        utf16 += static_cast<char>(unit >> 8);
    }
    return ToBase64(EncryptAes(utf16, "tablelocal-files", "local-start-text"));
}

namespace {

// Reports texts that layouts refer to, but that don't exist.
void CheckTextsInLayouts(ContentBuilder& builder, const TextPacker& textPacker) {
    for (const auto& [file, id] : builder.textReferences) {
        const bool isUnset = id.text.starts_with("-");  // -1 stands for no text
        if (!isUnset && !textPacker.Has(id.text))
            builder.ReportMissing(file, id.line, "there is no text " + id.text);
    }
}

// Reports items that stand for a costume or a character that doesn't exist.
void CheckCostumeAndCharacterItems(ContentBuilder& builder, RowsByTable& rowsByTable) {
    constexpr const char *kCostumeIdPrefix = "12", *kCharacterIdPrefix = "13";
    const std::vector<Row>& items = rowsByTable["ItemInfoTable"];
    CheckItemLinks(builder, items, kCostumeIdPrefix, "CostumeTable", FindIds(rowsByTable["CostumeTable"]));
    CheckItemLinks(builder, items, kCharacterIdPrefix, "CharacaterInfoTable",
                   FindIds(rowsByTable["CharacaterInfoTable"]));
}

// Reports an error if several files describe a table that is a single object.
void CheckSingleObject(ContentBuilder& builder, const Table& table, const std::vector<Row>& rows) {
    if (rows.size() > 1)
        builder.report.errors.push_back(rows[1].file + ": " + table.name + " is already in " + rows[0].file);
}

// Reports keys that are missing or used twice in a table, and references to what doesn't exist.
void CheckTable(ContentBuilder& builder, const Table& table, const std::vector<Row>& rows,
                const TextPacker& textPacker, const std::set<std::string>& itemIds) {
    if (table.isSingleObject) return CheckSingleObject(builder, table, rows);
    CheckKeys(builder, table, rows);
    for (const Row& row : rows) CheckReferences(builder, table.name, row, textPacker, itemIds);
}

void CheckTables(ContentBuilder& builder, RowsByTable& rowsByTable, const TextPacker& textPacker) {
    CheckCostumeAndCharacterItems(builder, rowsByTable);
    const std::set<std::string> itemIds = FindIds(rowsByTable["ItemInfoTable"]);
    for (const Table& table : kTables)
        CheckTable(builder, table, rowsByTable[table.name], textPacker, itemIds);
}

// Returns the JSON of an object. Each text in `members` is the JSON of one or more members, like "ID":7.
std::string MakeJsonObject(const std::vector<std::string>& members) {
    std::string json;
    for (const std::string& member : members) json += (json.empty() ? "" : ",\n") + member;
    return "{" + json + "}";
}

// Checks the scenes of all maps. Returns the tables that the servers need about them, like the spawn points,
// as members of a JSON object.
std::string CheckMapsAndMakeServerTables(ContentBuilder& builder, RowsByTable& rowsByTable) {
    ServerMapTables mapTables(builder);
    const auto checkAndAddMap = [&](int mapId, const ContentBuilder::SourceFile& file,
                                    const JsonNode& scene) {
        CheckMapScene(builder, rowsByTable["ModeInfoTable"], mapId, file, scene);
        mapTables.AddMap(mapId, file, scene);
    };
    ForEachMapScene(builder, rowsByTable["MapInfoTable"], checkAndAddMap);
    return mapTables.ToJsonMembers();
}

void AddClientTable(ContentBuilder& builder, const Table& table, const std::string& json) {
    const bool isForClients = table.downloadName != nullptr;  // otherwise, only the servers need the table
    if (isForClients) builder.AddDownload(table.downloadName, EncryptTable(json));
}

}  // namespace

// Checks all tables, and packs them twice: clients download the tables that they need, encrypted, and the
// servers read all tables as plain JSON from the file host.json.
void PackTables(ContentBuilder& builder) {
    TextPacker textPacker(builder);
    textPacker.ReadFiles();
    RowsByTable rowsByTable = ReadTables(builder);
    AddSoundNamesAndWeaponRatings(rowsByTable);

    CheckTextsInLayouts(builder, textPacker);
    CheckTables(builder, rowsByTable, textPacker);

    textPacker.AddClientTables();
    std::vector<std::string> serverJsonMembers;
    serverJsonMembers.push_back(textPacker.ServerTablesAsJsonMembers());
    for (const Table& table : kTables) {
        std::vector<Row>& rows = rowsByTable[table.name];
        SortColumns(table, rows);
        const std::string json = TableToJson(table, rows);
        AddClientTable(builder, table, json);
        serverJsonMembers.push_back(JsonMember(table.name, json));
    }
    serverJsonMembers.push_back(CheckMapsAndMakeServerTables(builder, rowsByTable));
    builder.AddLocalFile("host.json", MakeJsonObject(serverJsonMembers));
}

// Packs the terms of service and the privacy policy, which clients download as they are.
void PackLegalTexts(ContentBuilder& builder) {
    for (const auto& file : builder.FindSources("agreements", ".txt"))
        builder.AddDownload(file.pathInContent, ReadFile(file.path));
}

}  // namespace tools
