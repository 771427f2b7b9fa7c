// Tables, texts and agreements.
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

struct Columns {
    const RecordType& (*all)();
    void (*read)(std::string_view row);  // as clients do
};
template <class Row>
constexpr Columns ColumnsOf{&Row::Fields, [](std::string_view row) { FromJson<Row>(row); }};

struct Table {
    const char* name;
    const char* file;  // as clients ask for it; none: only the host reads it
    const char* key;   // two rows may not have the same; none: they may
    Columns columns;
    bool isObject = false;  // one, in place of rows
};

constexpr Table kTables[] = {
    {"WeaponProperties", "json/WeaponProperties_Client.json", "ID", ColumnsOf<WeaponInfo::Info>},
    {"BotLevelTable", "json/BotLevelTable_Client.json", "Level", ColumnsOf<BotLevelInfo::Info>},
    {"CharacaterInfoTable", "json/CharacaterInfoTable_Client.json", "ID",
     ColumnsOf<CharacterInfoTable::Info>},
    {"MapInfoTable", "json/MapInfoTable_Client.json", "ID", ColumnsOf<MapInfoTable::Info>},
    {"ModeInfoTable", "json/ModeInfoTable_Client.json", "ID", ColumnsOf<ModeInfoTable::Info>},
    {"SoundTable", "json/SoundTable_Client.json", "CodeSoundName", ColumnsOf<SoundTableInfo::Info>},
    {"ExpInfoTable", "json/ExpInfoTable_Client.json", "Level", ColumnsOf<ExpInfoTable::Info>},
    {"SlangTable", "json/SlangTable_Client.json", "Text", ColumnsOf<SlangChatTable::Info>},
    {"CreateCheckWordsTable", "json/CreateCheckWordsTable_Client.json", "Text",
     ColumnsOf<SlangNameTable::Info>},
    {"WeaponSpawnNumTable", "json/WeaponSpawnNumTable_Client.json", "ID",
     ColumnsOf<WeaponSpawnNumTable::Info>},
    {"CostumeTable", "json/CostumeTable_Client.json", "ID", ColumnsOf<CostumeTable::Info>},
    {"ServiceItemTable", "json/ServiceItemTable_Client.json", nullptr, ColumnsOf<ServiceItemTable::Info>},
    {"ItemCategoryTable", "json/ItemCategoryTable_Client.json", nullptr, ColumnsOf<ItemCategoryTable::Info>},
    {"ShopTable", "json/ShopTable_Client.json", "ID", ColumnsOf<ShopItemInfo::Info>},
    {"ZombieInfo", "json/ZombieInfo_Client.json", "ID", ColumnsOf<ZombieInfoTable::Info>},
    {"ZombieRoundInfo", "json/ZombieRoundInfo_Client.json", nullptr, ColumnsOf<ZombieRoundInfoTable::Info>},
    {"BuffSkillTable", "json/BuffSkillTable_Client.json", "ID", ColumnsOf<BuffSkillTable::Info>},
    {"ClanMarkTable", "json/ClanMarkTable_Client.json", "Index", ColumnsOf<ClanMarkTable::Info>},
    {"MissionInfoTable", "json/MissionInfoTable_Client.json", "ID", ColumnsOf<MissionInfoTable::Info>},
    {"ItemInfoTable", "json/ItemInfoTable_Client.json", "ID", ColumnsOf<ItemInfoTable::Info>},
    {"RandomboxTable", "json/RandomboxTable_Client.json", nullptr, ColumnsOf<RandomBoxInfoTable::Info>},
    {"ConsumableItemTable", "json/ConsumableItemTable_Client.json", "ID", ColumnsOf<ConsumableInfo::Info>},
    {"FixedItemTable", "json/FixedItemTable_Client.json", "Index", ColumnsOf<FixedItemTable::Info>},
    {"Eventdata", "json/Eventdata_Client.json", "EventID", ColumnsOf<EventDataTable::Info>},
    {"AttendanceRewardItemTable", "json/AttendanceRewardItemTable_Client.json", nullptr,
     ColumnsOf<AttendanceRewardTable::Info>},
    {"PackageTable", "json/PackageTable_Client.json", "ID", ColumnsOf<PackageInfoTable::Info>},
    {"EffectDataTable", "json/EffectDataTable.json", "eventName", ColumnsOf<EffectDataTable::Info>},
    {"ItemPieceTable", "json/ItemPieceTable_Client.json", "ID", ColumnsOf<ItemPieceInfoTable::Info>},
    {"RewardInfoTable", "json/RewardInfoTable_Client.json", nullptr, ColumnsOf<RewardInfoTable::Info>},
    {"ZombieRewardTable", "json/ZombieRewardTable_Client.json", nullptr,
     ColumnsOf<AiZombieRewordInfoTable::Info>},
    {"Coupons", nullptr, "Code", ColumnsOf<Coupon>},
    {"News", nullptr, "ID", ColumnsOf<NewsLine>},
    {"FormerItems", nullptr, "ID", ColumnsOf<FormerItem>},
    {"PVEMapData", "json/PVEMapData.json", nullptr, ColumnsOf<MapTool::DataV2::MapDataManager>, true},
};

struct Row {
    std::string file;
    JsonNode value;
};
using Rows = std::map<std::string, std::vector<Row>>;  // by table

// Notes what of a row can't be read, each with its line: a part that is wrong is so alone, too.
bool NoteMistakes(ContentBuilder& shop, const std::string& file, JsonNode& part,
                  const std::function<std::string()>& mistakeInRow) {
    const std::string mistake = mistakeInRow();
    if (mistake.empty()) return false;
    bool isWithin = false;
    const auto lookWithin = [&](auto& parts, const auto& valueOf) {
        const auto all = std::exchange(parts, {});
        for (const auto& one : all) {
            parts.assign(1, one);
            isWithin |= NoteMistakes(shop, file, valueOf(parts[0]), mistakeInRow);
        }
        parts = all;
    };
    lookWithin(part.items, [](JsonNode& item) -> JsonNode& { return item; });
    lookWithin(part.members, [](JsonNode::Member& member) -> JsonNode& { return member.value; });
    const std::string text = SourceError(file, part.line, mistake).what();
    auto& known = shop.report.errors;  // a row that stands for several has it once
    if (!isWithin && std::ranges::find(known, text) == known.end()) known.push_back(text);
    return true;
}

// What texts stand for: clients leave out what they can't make out.
void CheckText(const std::string& column, const std::string& text) {
    static const std::set<std::string> kMoments{"StartDate", "EndDate", "SellStartDay", "SellEndDay",
                                                "BuyChekStartday"};
    static const std::set<std::string> kNumbers{"MapList",    "BuffList",          "Acquisition",
                                                "OptionGoal", "DefaultOptionGoal", "OptionPerson",
                                                "OptionTime", "DefaultOptionTime", "DefaultOptionPerson"};
    if (text.empty()) return;
    if (kMoments.contains(column) && !ParseDateTime(text))
        throw JsonError(column + ": no moment as in 2020-01-31 23:59:59");
    if (kNumbers.contains(column) &&
        DataUtil::SplitValueBy(text).size() != DataUtil::StringToList(text).size())
        throw JsonError(column + ": no whole numbers as in 1,4");
}

// Clients that can't read a row take nothing of its table, and don't start without it.
void ReadAsClientsDo(ContentBuilder& shop, const Table& table, Row row) {
    if (table.key) row.value.Remove("like");
    ReferenceResolver strict;
    strict.unknownKey = [](std::string_view) { throw JsonError("no such column"); };
    const ReferenceResolver::Use use(strict);
    NoteMistakes(shop, row.file, row.value, [&]() -> std::string {
        try {
            table.columns.read(row.value.Json());
            for (const auto& [column, value] : row.value.members) CheckText(column, value.text);
            return {};
        } catch (const JsonError& error) {
            return std::string(table.name) + ": " + error.what();
        }
    });
}

// What a row does not say itself it has from the one it is "like": an earlier one of its table.
void Inherit(const Table& table, const std::vector<Row>& rows, Row& row) {
    const JsonNode* like = table.key ? row.value.Find("like") : nullptr;
    if (!like) return;
    const auto model = std::ranges::find_if(rows, [&](const Row& other) {
        const JsonNode* id = other.value.Find(table.key);
        return id && id->text == like->text;
    });
    if (model == rows.end())
        throw SourceError(row.file, like->line,
                          "no row before this one has the " + std::string(table.key) + " " + like->text);
    row.value.Remove("like");
    for (const auto& [column, value] : model->value.members) {
        if (row.value.Find(column)) continue;
        JsonNode& own = row.value[column] = value;
        own.line = row.value.line;
    }
}

// A row whose id is a list stands for that many rows.
std::vector<Row> Split(const Table& table, const Row& row) {
    const JsonNode* ids = table.key ? row.value.Find(table.key) : nullptr;
    if (!ids || ids->kind != JsonNode::Kind::List) return {row};
    std::vector<Row> rows;
    for (const JsonNode& id : ids->items) {
        rows.push_back(row);
        rows.back().value[table.key] = id;
    }
    return rows;
}

Rows ReadRows(ContentBuilder& shop) {
    Rows rows;
    for (const auto& file : shop.Files("tables", ".json"))
        shop.CollectErrors(file.name, [&] {
            for (auto& [table, value] : file.Read().members) {
                const Table* known = std::ranges::find(kTables, table, &Table::name);
                if (known == std::end(kTables))
                    throw SourceError(file.name, value.line, "no table is called " + table);
                auto& all = rows[table];
                if (value.kind != JsonNode::Kind::List) value = JsonNode::OfList({value}, value.line);
                for (JsonNode& written : value.items) {
                    if (written.kind != JsonNode::Kind::Object)
                        throw SourceError(file.name, written.line, "a row is an object");
                    std::vector<Row> same = Split(*known, {file.name, std::move(written)});
                    for (Row& row : same) {
                        ReadAsClientsDo(shop, *known, row);  // first: what it is like has been read
                        Inherit(*known, all, row);
                    }
                    std::ranges::move(same, std::back_inserter(all));
                }
            }
        });
    return rows;
}

// The next number that none of these has.
template <class Known>
std::string NextFree(const std::string& id, const Known& known) {
    std::int64_t next = 0;
    std::from_chars(id.data(), id.data() + id.size(), next);
    do ++next;
    while (known.contains(std::to_string(next)));
    return std::to_string(next) + " is free";
}

void RefuseDoubles(ContentBuilder& shop, const Table& table, const std::vector<Row>& rows) {
    std::map<std::string, const Row*> known;
    std::vector<std::pair<const Row*, const JsonNode*>> doubles;
    for (const Row& row : rows) {
        const JsonNode* id = table.key ? row.value.Find(table.key) : nullptr;
        if (!id) {
            if (table.key)
                shop.report.errors.push_back(
                    SourceError(row.file, row.value.line, std::string("no ") + table.key).what());
            continue;
        }
        if (!known.emplace(id->text, &row).second) doubles.emplace_back(&row, id);
    }
    for (const auto& [row, id] : doubles) {
        const Row& other = *known.at(id->text);
        shop.report.errors.push_back(
            SourceError(row->file, id->line,
                        std::string(table.name) + " has " + id->text + " already, from " + other.file + ":" +
                            std::to_string(other.value.line) + "; " + NextFree(id->text, known))
                .what());
    }
}

// What a card says of a weapon, of a hundred: 0 for what it hasn't.
void RateWeapon(JsonNode& row) {
    const auto first = [&](const char* column) { return std::atof(row.Text(column).c_str()); };
    const auto rate = [&](const char* column, double value) {
        row[column] = JsonNode::OfNumber(std::round(std::clamp(value, 0.0, 100.0)), row.line);
    };
    const auto kind = static_cast<int>(row.Number("Class"));
    const bool isGun = kind < WEAPON_CLASS_THROWN || kind == WEAPON_CLASS_LAUNCHER;
    rate("Status_Damage", kind == WEAPON_CLASS_STRIKE
                              ? first("KnifeBigshotAmmoDamage")
                              : row.Number("AmmoDamage") * row.Number("ShotsPerAmmo"));
    rate("Status_Speed", row.Number("ShotsPerMinute") / (isGun ? 10 : 1));
    // How near to where he aims the first shot lands, and how near the next ones do. A burst climbs on.
    const bool aims = row.Text("GunAttributeType_Zoom") != "nozoom";
    const double spread = first(aims ? "PerturbMin2" : "PerturbMin1");
    const int climb = row.Text("GunAttributeType_LeftClick") == "singlefire" ? 45 : 180;
    rate("Status_Accuracy", isGun && spread > 0 ? -32 - 40 * std::log10(spread) : 0);
    rate("Status_Recoil", isGun ? 100 - climb * first("DetailReactPitchShot1") : 0);
}

// Columns stand in the order of the client's records: it reads them fastest so.
void SortColumns(const Table& table, Row& row) {
    const auto fields = table.columns.all().fields;
    std::ranges::sort(row.value.members, {}, [&](const JsonNode::Member& column) {
        return std::ranges::find(fields, column.key, &Field::name) - fields.begin();
    });
}

// ---- texts ----

struct Language {
    const char* code;
    const char* ending;
};
constexpr std::array kLanguages{Language{"en", "ENG"}, Language{"br", "PTBR"}};

// A text that is the same in all languages, or not translated yet, stands alone.
std::string TextIn(const JsonNode& text, const std::string& language) {
    if (text.kind == JsonNode::Kind::Text) return text.text;
    return text.Text(language, text.Text(kLanguages[0].code));
}

// The host gets them in plain words: it writes to players, too.
std::set<std::string> PackTexts(ContentBuilder& shop, std::string& plain) {
    std::map<std::string, std::string> places;
    std::vector<std::tuple<std::string, int, std::string>> doubles;  // file, line and number
    std::array<std::string, kLanguages.size()> tables;
    const auto add = [&](const std::string& file, const std::string& id, const JsonNode& text) {
        const std::string place = file + ":" + std::to_string(text.line);
        if (id.empty() || id.find_first_not_of("0123456789") != id.npos)
            throw SourceError(file, text.line, "the number of a text is no number: " + id);
        if (!places.emplace(id, place).second) return void(doubles.emplace_back(file, text.line, id));
        for (std::size_t i = 0; i < kLanguages.size(); ++i) {
            const std::string shown = TextIn(text, kLanguages[i].code);
            if (IsBlank(shown)) throw SourceError(file, text.line, "text " + id + " is empty");
            std::string row = "{\"Index\":" + id + ",\"Value\":";
            WriteText(shown, row);
            row += '}';
            try {
                FromJson<StringInfoTable::Info>(row);
            } catch (const JsonError& error) {
                throw SourceError(file, text.line, "text " + id + ": " + error.what());
            }
            tables[i] += (tables[i].empty() ? "" : ",\n") + row;
        }
    };
    for (const auto& file : shop.Files("texts", ".json"))
        shop.CollectErrors(file.name, [&] {
            const JsonNode texts = file.part ? *file.part : ParseSource(file.name, ReadFile(file.path), true);
            for (const auto& [id, text] : texts.members) {
                shop.CollectErrors(file.name, [&] { add(file.name, id, text); });
                for (const Language& language : kLanguages)  // a weapon's are said with its name
                    if (!file.part && text.kind == JsonNode::Kind::Object && !text.Find(language.code))
                        shop.ReportMissing(file.name, text.line,
                                           "text " + id + " has no \"" + language.code + '"');
            }
        });
    for (const auto& [file, line, id] : doubles)
        shop.report.errors.push_back(
            SourceError(file, line,
                        "text " + id + " is there already, in " + places.at(id) + "; " + NextFree(id, places))
                .what());
    for (std::size_t i = 0; i < kLanguages.size(); ++i) {
        shop.Serve(Format("json/StringInfoTable_Client_{0}.json", kLanguages[i].ending),
                   EncryptTable("[" + tables[i] + "]"));
        plain +=
            Format("{0}\"Texts_{1}\":[{2}]", plain.empty() ? "{" : ",\n", kLanguages[i].ending, tables[i]);
    }
    std::set<std::string> ids;
    for (const auto& [id, place] : places) ids.insert(id);
    return ids;
}

// ---- what rows name ----

void CheckNames(ContentBuilder& shop, const std::string& table, const Row& row,
                const std::set<std::string>& texts, const std::set<std::string>& items) {
    static const std::set<std::string> kItems{"GetItemCode", "PriceType", "RewardItem", "RewardItemID",
                                              "ItemPieceID"};
    static const std::set<std::string> kBundles{"BundleName", "ThumbnailBundleName", "HudBundleName",
                                                "KillLogBundleName", "SoundBundleName"};
    static const std::set<std::string> kAssets{"LobbyIcon",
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
    for (const auto& [column, value] : row.value.members) {
        if (value.text.empty()) continue;
        if (column.ends_with("StringID") && value.text != "0" && !texts.contains(value.text))
            shop.ReportMissing(row.file, value.line, "no text " + value.text);
        if (kItems.contains(column) && value.text != "0" && !items.contains(value.text))
            shop.ReportMissing(row.file, value.line, "no item " + value.text);
        const bool isAsset = table == "ZombieInfo" && column == "BundleName";
        if (kBundles.contains(column) && !isAsset && table != "ShopTable" && !shop.HasBundle(value.text))
            shop.ReportMissing(row.file, value.line, "no bundle " + value.text);
        if ((kAssets.contains(column) || isAsset) && !shop.HasAsset(value.text))
            shop.ReportMissing(row.file, value.line, "no asset " + value.text);
    }
}

// ---- what the host must know of maps ----

const JsonNode* FindNamed(const JsonNode& tree, const std::string& name) {
    if (tree.Text("name") == name) return &tree;
    const JsonNode* children = tree.Find("children");
    for (std::size_t i = 0; children && i < children->items.size(); ++i)
        if (const JsonNode* found = FindNamed(children->items[i], name)) return found;
    return nullptr;
}

// The object with that component.
const JsonNode* FindWith(const JsonNode& tree, const char* component) {
    if (tree.Find(component)) return &tree;
    const JsonNode* children = tree.Find("children");
    for (std::size_t i = 0; children && i < children->items.size(); ++i)
        if (const JsonNode* found = FindWith(children->items[i], component)) return found;
    return nullptr;
}

std::string Json(const glm::vec3& at) { return Format(R"({"x":{0},"y":{1},"z":{2}})", at.x, at.y, at.z); }
std::string Json(const glm::quat& turn) {
    return Format(R"({"x":{0},"y":{1},"z":{2},"w":{3}})", turn.x, turn.y, turn.z, turn.w);
}

std::string AreaRow(int map, int site, const Aabb& box) {
    return Format(R"({"Map":{0},"Site":{1},"Low":{2},"High":{3}})", map, site, Json(box.low), Json(box.high));
}

std::string WallRows(ContentBuilder& shop, int map, const std::string& scene) {
    std::string rows;
    for (const ContentBuilder::PackedAsset& piece : shop.WithDependencies({scene}))
        if (piece.asset.kind == "scene")
            rows += shop.BuildCached(Format("walls 4 {0} ", map) + piece.asset.bytes, [&] {
                std::string all;
                for (const Wall& wall : WallsOf(piece.asset.bytes))
                    all += Format(
                        ",\n"
                        R"({"Map":{0},"Middle":{1},"Half":{2},"Turn":{3}})",
                        map, Json(wall.middle), Json(wall.half), Json(wall.turn));
                return all;
            });
    return rows;
}

// What one can walk on, and the bomb's sites.
std::vector<std::string> Areas(ContentBuilder& shop, int map, const std::string& scene, const JsonNode& tree,
                               const glm::vec3& start) {
    std::vector<std::string> rows;
    for (const ContentBuilder::PackedAsset& ground : shop.WithDependencies({scene + "_ground"})) {
        const std::string recipe = Format("reach {0} {1} {2} ", start.x, start.y, start.z);
        rows.push_back(shop.BuildCached(Format("{0}{1}", map, recipe) + ground.asset.bytes,
                                        [&] { return AreaRow(map, 0, ReachOf(ground.asset.bytes, start)); }));
    }
    for (const int site : {1, 2}) {
        const JsonNode* found = FindNamed(tree, "BombSite" + std::to_string(site));
        const JsonNode* body = found ? found->Find("BoxCollider") : nullptr;
        if (!body || !body->Find("size") || !found->Find("position")) continue;
        const auto size = body->Find("size")->Numbers(), at = found->Find("position")->Numbers();
        Aabb box;
        for (int i = 0; i < 3; ++i) {
            box.low[i] = static_cast<float>(at.at(i) - size.at(i) / 2);
            box.high[i] = static_cast<float>(at.at(i) + size.at(i) / 2);
        }
        rows.push_back(AreaRow(map, site, box));
    }
    return rows;
}

bool IsPlayedOn(const Row& mode, int map) {
    const std::string number = "," + std::to_string(map) + ",";
    return ("," + mode.value.Text("MapList") + ",").find(number) != std::string::npos;
}

// Without these a match begins all the same, and goes wrong.
void MissOfMap(ContentBuilder& shop, const std::vector<Row>& modes, int map, const ContentBuilder::File& file,
               const JsonNode& tree) {
    constexpr int kBotMode = 12;
    const auto need = [&](const JsonNode* in, const std::string& what, const char* otherwise) {
        if (!in || !in->Find(what))
            shop.ReportMissing(file.name, 1, file.stem + " has no " + what + ": " + otherwise);
    };
    const JsonNode* world = FindWith(tree, "QivWorld");
    const JsonNode* points = world ? world->Find("QivWorld") : nullptr;
    for (const char* starts : {"StartPointTeamA", "StartPointTeamB", "DMStartPos"})
        need(points, starts, "all begin in its middle");
    for (const Row& mode : modes)
        if (mode.value.Number("ID") == kBotMode && IsPlayedOn(mode, map))
            for (const char* targets : {"RedMoveStartTarget", "BlueMoveStartTarget"})
                need(points ? points->Find("aiBot") : nullptr, targets, "bots wait where they begin");
    need(FindWith(tree, "NavGround"), "NavGround", "bots can't walk");
    need(FindWith(tree, "MinimapPlane"), "MinimapPlane", "players see no map of it");
    if (!FindNamed(tree, "DeadZone"))
        shop.ReportMissing(file.name, 1, file.stem + " has no DeadZone: who falls off it falls for ever");
}

// Where one plays for a bomb there has to be somewhere to plant it.
void CheckBombSites(const std::vector<Row>& modes, int map, const std::string& scene, const JsonNode& tree) {
    constexpr int kBombMode = 8;
    for (const Row& mode : modes)
        for (const char* site : {"BombSite1", "BombSite2"})
            if (mode.value.Number("ID") == kBombMode && !FindNamed(tree, site) && IsPlayedOn(mode, map))
                throw SourceError(mode.file, mode.value.line,
                                  Format("mode {0} plants bombs, and {1} has no {2}: add it, or give that "
                                         "mode a MapList without {3}",
                                         kBombMode, scene, site, map));
}

// Where players begin and weapons lie, a row each, and its areas. All stand where nothing above moves them.
std::string MapFacts(ContentBuilder& shop, const std::vector<Row>& maps, const std::vector<Row>& modes) {
    constexpr const char* kLists[] = {"StartPointTeamA", "StartPointTeamB", "DMStartPos", "AttackStartPos",
                                      "DefenceStartPos"};
    constexpr int kWeapons = static_cast<int>(std::size(kLists));
    std::string rows, areas, walls;
    const auto add = [&](int map, int team, const JsonNode& point) {
        const auto place = point.Find("position")->Numbers();
        const JsonNode* rotation = point.Find("rotation");
        rows += Format(R"({0}{"Map":{1},"Team":{2},"X":{3},"Y":{4},"Z":{5},"Turn":{6}})",
                       rows.empty() ? "" : ",\n", map, team, place.at(0), place.at(1), place.at(2),
                       rotation ? rotation->Numbers().at(1) : 0.0);
        return glm::vec3(place.at(0), place.at(1), place.at(2));
    };
    for (const Row& map : maps) {
        const std::string scene = map.value.Text("MapData");
        const int number = static_cast<int>(map.value.Number("ID"));
        for (const auto& file : shop.Files("layouts/scenes", ".json"))
            shop.CollectErrors(file.name, [&] {
                if (file.stem != scene) return;
                const JsonNode tree = file.Read();
                CheckBombSites(modes, number, scene, tree);
                MissOfMap(shop, modes, number, file, tree);
                const JsonNode* world = FindWith(tree, "QivWorld");
                std::optional<glm::vec3> start;
                for (int team = 0; world && team < kWeapons; ++team) {
                    const JsonNode* list = world->Find("QivWorld")->Find(kLists[team]);
                    if (!list) continue;
                    for (const JsonNode& name : list->items) {
                        const JsonNode* point = FindNamed(tree, name.text);
                        if (!point || !point->Find("position"))
                            throw SourceError(file.name, name.line, "no start point " + name.text);
                        const glm::vec3 place = add(number, team, *point);
                        if (!start) start = place;
                    }
                }
                if (const JsonNode* weapons = FindWith(tree, "WeaponSpawns"))
                    for (const JsonNode& place : weapons->Find("children")->items)
                        add(number, kWeapons, place);
                walls += WallRows(shop, number, scene);
                if (!start) return;
                for (const std::string& row : Areas(shop, number, scene, tree, *start))
                    areas += (areas.empty() ? "" : ",\n") + row;
            });
    }
    return "\"StartPoints\":[" + rows + "],\n\"MapAreas\":[" + areas + "],\n\"Walls\":[" +
           walls.substr(std::min<std::size_t>(walls.size(), 1)) + "]";
}

}  // namespace

std::string EncryptTable(const std::string& text) {
    std::string bytes;
    for (const char16_t unit : ToUtf16(text)) {
        bytes += static_cast<char>(unit & 0xff);
        bytes += static_cast<char>(unit >> 8);
    }
    return ToBase64(EncryptAes(bytes, "tablelocal-files", "local-start-text"));
}

void PackTables(ContentBuilder& shop) {
    std::string plain;  // for the host, which can't read what clients get
    const auto texts = PackTexts(shop, plain);
    for (const auto& [file, id] : shop.shownTexts)
        if (!id.text.starts_with('-') && !texts.contains(id.text))
            shop.ReportMissing(file, id.line, "no text " + id.text);
    Rows rows = ReadRows(shop);
    for (Row& sound : rows["SoundTable"])
        if (!sound.value.Find("SoundName"))
            sound.value["SoundName"] = JsonNode::OfText(ToLower(sound.value.Text("CodeSoundName")));
    for (Row& weapon : rows["WeaponProperties"]) RateWeapon(weapon.value);

    const auto idsOf = [&](const char* table) {
        std::set<std::string> ids;
        for (const Row& row : rows[table])
            if (const JsonNode* id = row.value.Find("ID")) ids.insert(id->text);
        return ids;
    };
    const auto items = idsOf("ItemInfoTable");
    for (const auto& [beginning, table] : {std::pair("12", "CostumeTable"), {"13", "CharacaterInfoTable"}}) {
        const auto known = idsOf(table);
        for (const Row& item : rows["ItemInfoTable"])
            if (const JsonNode* link = item.value.Find("LinkID"); link && link->text.size() == 9 &&
                                                                  link->text.starts_with(beginning) &&
                                                                  !known.contains(link->text))
                shop.ReportMissing(item.file, link->line, std::string(table) + " has no " + link->text);
    }

    const auto serve = [&](const std::string& table, const char* file, const std::string& json) {
        if (file) shop.Serve(file, EncryptTable(json));
        plain += ",\n\"" + table + "\":" + json;
    };
    for (const Table& table : kTables) {
        auto& all = rows[table.name];
        RefuseDoubles(shop, table, all);
        if (table.isObject) {
            if (all.size() > 1)
                shop.report.errors.push_back(all[1].file + ": " + table.name + " stands in two files");
            serve(table.name, table.file, all.empty() ? "{}" : all[0].value.Json());
            continue;
        }
        std::string json = "[";
        for (Row& row : all) {
            CheckNames(shop, table.name, row, texts, items);
            SortColumns(table, row);
            json += (json.size() > 1 ? ",\n" : "") + row.value.Json();
        }
        serve(table.name, table.file, json + "]");
    }
    shop.Keep("host.json", plain + ",\n" + MapFacts(shop, rows["MapInfoTable"], rows["ModeInfoTable"]) + "}");

    for (const auto& file : shop.Files("agreements", ".txt")) shop.Serve(file.name, ReadFile(file.path));
}

}  // namespace tools
