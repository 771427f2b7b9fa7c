#include "tools/weapons.h"

#include <algorithm>
#include <array>
#include <tuple>

namespace fs = std::filesystem;

namespace tools {

namespace {

constexpr int kItems = 1000000000, kTexts = 320000;  // what the numbers of items and texts begin with

struct Weapon {
    std::string name, file;
    JsonNode source;

    int Number() const { return static_cast<int>(source.Number("id")) - kItems; }
};

JsonNode OfWhole(int number, int line) {
    JsonNode source = JsonNode::OfText(std::to_string(number), line);
    source.kind = JsonNode::Kind::Number;
    return source;
}

void Fill(JsonNode& row, const JsonNode* usual) {
    if (usual)
        for (const auto& [key, value] : usual->members)
            if (!row.Find(key)) row[key] = value;
}

class Workbench {
public:
    Workbench(const fs::path& content, const Weapon& weapon, const JsonNode& usual, const Weapon* like)
        : content_(content), weapon_(weapon), usual_(usual), like_(like), line_(weapon.source.line) {}

    std::vector<SourcePart> TakeApart() {
        AddTexts();
        AddTables();
        AddModels();
        AddPictures();
        AddSounds();
        return std::move(parts_);
    }

private:
    const JsonNode* Own(const char* key) const { return weapon_.source.Find(key); }
    JsonNode Named(
        const std::string& beginning) const {  // without a model of its own it looks like the other
        return JsonNode::OfText(beginning + (Own("model") || !like_ ? weapon_ : *like_).name, line_);
    }
    bool IsPair() const {
        const JsonNode* pair = Own("row") ? Own("row")->Find("PairWeapon") : nullptr;
        return pair && pair->text == "true";
    }
    JsonNode NameText() const { return OfWhole(kTexts + weapon_.Number() % 1000 * 2, line_); }
    JsonNode AboutText() const { return OfWhole(kTexts + weapon_.Number() % 1000 * 2 + 1, line_); }
    void Add(const std::string& place, JsonNode source) {
        parts_.push_back({weapon_.file, place + ".json", std::move(source)});
    }

    void AddTexts() {
        JsonNode texts;
        for (const auto& [key, number] : {std::pair("name", NameText()), std::pair("about", AboutText())})
            if (const JsonNode* text = Own(key)) texts[number.text] = *text;
        Add("texts/weapons", std::move(texts));
    }

    void AddTables() {
        const JsonNode id = *Own("id");
        JsonNode item = Own("item") ? *Own("item") : JsonNode();
        item.line = id.line;
        item["ID"] = id;
        item["LinkID"] = OfWhole(weapon_.Number(), id.line);
        item["NameStringID"] = NameText();
        for (const char* column : {"DescStringID", "Desc2StringID"}) item[column] = AboutText();
        item["LobbyIcon"] = Named("lobby_");
        Fill(item, usual_.Find("item"));
        JsonNode bare;  // some name the weapon, not the item
        bare.line = id.line;
        bare["ID"] = item["LinkID"];
        bare["like"] = id;

        JsonNode row = Own("row") ? *Own("row") : JsonNode();
        row.line = line_;
        row["ID"] = OfWhole(weapon_.Number(), id.line);
        for (const auto& [column, beginning] :
             {std::pair("HudIcon", "hud_"), std::pair("KillLogIcon", "kill_"),
              std::pair("PVWeaponModel", "pv_"), std::pair("GVWeaponModel", "gv_")})
            if (!row.Find(column)) row[column] = Named(beginning);
        NameSounds(row);
        if (IsPair()) row["GVDualWeaponModel"] = Named("gv_");
        if (like_)
            row["like"] = OfWhole(like_->Number(), Own("like")->line);
        else
            Fill(row, usual_.Find("row"));

        JsonNode tables;
        tables["SoundTable"] = SoundRows();
        tables["ItemInfoTable"] = JsonNode::OfList({std::move(item), std::move(bare)}, line_);
        tables["WeaponProperties"] = JsonNode::OfList({std::move(row)}, line_);
        if (const JsonNode* offers = Own("offers")) {
            std::vector<JsonNode> all = offers->items;
            for (JsonNode& offer : all) {
                offer["GetItemCode"] = id;
                offer["ItemNameID"] = NameText();
                offer["Explain"] = AboutText();
                offer["ThumbNail"] = Named("lobby_");
                if (!offer.Find("ItemGroup")) offer["ItemGroup"] = offers->items[0].members.at(0).value;
                Fill(offer, usual_.Find("offer"));
            }
            tables["ShopTable"] = JsonNode::OfList(std::move(all), offers->line);
        }
        Add("tables/" + weapon_.name, std::move(tables));
    }

    // What a gun's few numbers stand for: a shot, a reload and the click of an empty magazine.
    void AddSounds() {
        std::vector<JsonNode> sounds = Own("sounds") ? Own("sounds")->items : std::vector<JsonNode>();
        if (const JsonNode* gun = Own("sound")) {
            JsonNode shot, reload, dry, handling;
            const float weight = static_cast<float>(gun->Number("weight", 0.5));
            shot["names"] = SoundName("fire_");
            for (const char* take : {"_2", "_3"})
                shot["names"].items.push_back(JsonNode::OfText("fire_" + weapon_.name + take, line_));
            shot["level"] = JsonNode::OfNumber(gun->Number("level", -12.5 + 2 * weight));
            shot["room"] = JsonNode::OfNumber(0.12);
            shot["roomSeconds"] = JsonNode::OfNumber(0.5 + weight);
            shot["echoes"] = JsonNode::OfList({JsonNode::OfNumber(0.085), JsonNode::OfNumber(0.19)});
            shot["shot"] = *gun;
            for (const char* other : {"level", "reload", "note"}) shot["shot"].Remove(other);
            for (const char* more : {"layers", "play", "echoes"})
                if (const JsonNode* own = gun->Find(more)) shot[more] = *own, shot["shot"].Remove(more);
            shot["tempo"] = JsonNode::OfNumber(60);
            handling["notes"] = JsonNode::OfList({JsonNode::OfText(gun->Text("note", "A4"))});
            for (const auto& [sound, names, instrument, level] :
                 {std::tuple(&reload, "reload_", "reload_" + gun->Text("reload", "magazine"), -20),
                  {&dry, "dry_", "dry", -24}}) {
                handling["instrument"] = JsonNode::OfText(instrument, gun->line);
                (*sound)["names"] = SoundName(names);
                (*sound)["level"] = JsonNode::OfNumber(level);
                (*sound)["tempo"] = JsonNode::OfNumber(60);
                (*sound)["play"] = JsonNode::OfList({handling});
            }
            for (JsonNode* sound : {&shot, &reload, &dry}) sounds.push_back(std::move(*sound));
        }
        if (sounds.empty()) return;
        JsonNode all;
        all["sounds"] = JsonNode::OfList(std::move(sounds));
        Add("sounds/sound_weapon", std::move(all));
    }
    JsonNode SoundName(const std::string& beginning) const {
        return JsonNode::OfList({JsonNode::OfText(beginning + weapon_.name, line_)});
    }

    void NameSounds(JsonNode& row) const {
        if (!Own("sound")) return;
        const auto name = [&](const char* column, const std::string& sound) {
            if (!row.Find(column)) row[column] = JsonNode::OfText(sound, line_);
        };
        name("PvGunFireSound", "fire_" + weapon_.name);
        name("GvGunFireSound", "fire_" + weapon_.name);
        name("sound_Fire", "fire_" + weapon_.name + ",dry_" + weapon_.name);
        name("sound_Reload", "reload_" + weapon_.name);
    }

    // Heavy guns are heard farther, moving hands hardly.
    JsonNode SoundRows() const {
        JsonNode rows = JsonNode::OfList({}, line_);
        const auto add = [&](const std::string& name) -> JsonNode& {
            JsonNode& row = rows.items.emplace_back();
            row.line = line_;
            row["CodeSoundName"] = JsonNode::OfText(name, line_);
            return row;
        };
        if (const JsonNode* sounds = Own("sounds"))
            for (const JsonNode& sound : sounds->items)
                for (const JsonNode& name : std::vector(JsonNode(sound)["names"].items)) add(name.text);
        if (const JsonNode* gun = Own("sound"))
            for (const auto& [beginning, inner, outer, volume] :
                 {std::tuple("fire_", 2.5, 200 + 200 * gun->Number("weight", 0.5), 1.0),
                  {"reload_", 3.0, 45.0, 0.8},
                  {"dry_", 2.0, 20.0, 0.8}}) {
                JsonNode& row = add(beginning + weapon_.name);
                row["InnerRadius"] = JsonNode::OfNumber(inner, line_);
                row["OuterRadius"] = JsonNode::OfNumber(outer, line_);
                row["volume"] = JsonNode::OfNumber(volume, line_);
            }
        for (JsonNode& row : rows.items) Fill(row, usual_.Find("sound"));
        return rows;
    }

    // The player's own has what moves apart; the others see it in one piece.
    void AddModels() {
        const JsonNode* model = Own("model");
        if (!model) return;
        const std::string& name = weapon_.name;
        const bool isPair = IsPair();
        JsonNode shapes, moving;
        std::vector<JsonNode> whole;
        for (const char* part : {"body", "magazine", "bolt", "bullet", "glow"}) {
            const JsonNode* own = model->Find(part);
            if (!own) continue;
            const bool isBody = part == std::string("body");
            const JsonNode& drawn = own->Find("shapes") ? *own->Find("shapes") : *own;
            const std::string group = name + "_" + part;
            shapes[group] =
                drawn.kind == JsonNode::Kind::List ? drawn : JsonNode::OfList({drawn}, drawn.line);
            JsonNode piece;
            piece["shape"] = JsonNode::OfText(group, own->line);
            JsonNode& held = moving[isBody ? "weapon_root" : part];
            held["shapes"] = piece;
            if (part == std::string("glow"))
                held["MeshRenderer"]["materials"] =
                    JsonNode::OfList({JsonNode::OfText("glowing", own->line)});
            if (const JsonNode* at = own->Find("at")) piece["at"] = held["position"] = *at;
            whole.push_back(std::move(piece));
        }
        shapes[name] = JsonNode::OfList(std::move(whole), model->line);
        Add("shapes/" + name, std::move(shapes));

        JsonNode outside;
        outside["weapon_root"]["shapes"]["shape"] = JsonNode::OfText(name, model->line);
        for (const char* socket : {"gunfire", "shell"})
            if (const JsonNode* at = model->Find(socket)) {
                moving[socket]["position"] = *at;
                if (socket == std::string("gunfire")) outside[socket]["position"] = *at;
            }
        if (const JsonNode* moves = model->Find("moves"))
            moving["weapon_root"]["Animator"]["controller"] = *moves;
        AddLayout("pv_", isPair ? "parts/world/pv_pair" : "parts/world/pv_weapon", std::move(moving), isPair);
        AddLayout("gv_", "parts/world/gv_weapon", std::move(outside), false);
    }

    void AddLayout(const std::string& view, const std::string& like, JsonNode changes, bool isPair) {
        const std::string place = "layouts/models/" + view + weapon_.name;
        if (fs::exists(content_ / (place + ".json"))) return;
        JsonNode layout;
        layout["include"] = JsonNode::OfText(like, line_);
        layout["name"] = Named(view);
        if (isPair) {  // the same in either hand
            JsonNode both;
            for (const char* hand : {"weapon_root_R", "weapon_root_L"})
                for (const auto& [part, change] : changes.members)
                    both[std::string(hand) + "/held" + (part == "weapon_root" ? "" : "/" + part)] = change;
            changes = std::move(both);
        }
        layout["change"] = std::move(changes);
        Add(place, std::move(layout));
    }

    void AddPictures() {
        const JsonNode* usual = usual_.Find("pictures");
        if (!Own("model") || !usual) return;
        JsonNode pictures, shown = IsPair() ? PairToSee() : Named("gv_");
        for (const auto& [kind, settings] : usual->members) {
            JsonNode& picture = pictures["pictures"][kind + "_" + weapon_.name] = settings;
            picture["show"] = shown;
        }
        Add("photos/" + weapon_.name, std::move(pictures));
    }

    JsonNode PairToSee() const {  // one behind the other
        std::vector<JsonNode> both(2);
        for (int i = 0; i < 2; ++i) {
            both[i]["include"] = JsonNode::OfText("models/gv_" + weapon_.name, line_);
            both[i]["position"] = JsonNode::OfList(
                {JsonNode::OfNumber(0), JsonNode::OfNumber(0.03 * i), JsonNode::OfNumber(0.26 * i)}, line_);
        }
        JsonNode pair;
        pair["children"] = JsonNode::OfList(std::move(both), line_);
        return pair;
    }

    const fs::path& content_;
    const Weapon& weapon_;
    const JsonNode& usual_;
    const Weapon* like_;
    const int line_;
    std::vector<SourcePart> parts_;
};

void SayWhatIsMissing(const Weapon& weapon, const WeaponReport& report) {
    if (!report.missing) return;
    for (const char* key : {"name", "about", "model"})
        if (!weapon.source.Find(key) && (key != std::string("model") || !weapon.source.Find("like")))
            report.missing(weapon.file, weapon.source.line, weapon.name + " has no \"" + key + '"');
    for (const char* key : {"name", "about"})
        if (const JsonNode* text = weapon.source.Find(key); text && text->kind == JsonNode::Kind::Object)
            for (const char* language : {"en", "br"})
                if (!text->Find(language))
                    report.missing(weapon.file, text->line,
                                   weapon.name + " has no \"" + key + "\" in \"" + language + '"');
}

}  // namespace

std::vector<SourcePart> ReadWeapons(const fs::path& content, const WeaponReport& report) {
    std::vector<Weapon> waiting, done;
    std::vector<SourcePart> parts;
    JsonNode usual;
    const auto attempt = [&](const std::string& file, const auto& work) {
        try {
            work();
        } catch (const SourceError& error) {
            if (report.mistake) report.mistake(error.what());
        } catch (const std::exception& error) {
            if (report.mistake) report.mistake(file + ": " + error.what());
        }
    };
    std::error_code none;
    for (const auto& entry : fs::directory_iterator(content / "weapons", none)) {
        const std::string name = entry.path().stem(), file = "weapons/" + name + ".json";
        attempt(file, [&] {
            JsonNode source = ParseSource(file, ReadFile(entry.path()));
            if (name == "usual") {
                usual = std::move(source);
                return;
            }
            if (source.Number("id") < kItems)
                throw SourceError(file, source.line, "the \"id\" of an item is missing");
            waiting.push_back({name, file, std::move(source)});
        });
    }
    std::ranges::sort(waiting, {}, &Weapon::Number);
    done.reserve(waiting.size());
    while (!waiting.empty()) {
        const auto known = [&](const Weapon& weapon) {
            const std::string like = weapon.source.Text("like");
            return like.empty() || std::ranges::find(done, like, &Weapon::name) != done.end();
        };
        const auto next = std::ranges::find_if(waiting, known);
        if (next == waiting.end()) {
            for (const Weapon& weapon : waiting)
                attempt(weapon.file, [&] {
                    const JsonNode& like = *weapon.source.Find("like");
                    throw SourceError(weapon.file, like.line, "no weapon is called " + like.text);
                });
            break;
        }
        done.push_back(std::move(*next));
        waiting.erase(next);
        const Weapon& weapon = done.back();
        const auto like = std::ranges::find(done, weapon.source.Text("like"), &Weapon::name);
        attempt(weapon.file, [&] {
            weapon.source.RefuseOthersThan(
                {"id", "like", "name", "about", "model", "row", "item", "offers", "sound", "sounds"},
                weapon.file);
            if (const JsonNode* model = weapon.source.Find("model"))
                model->RefuseOthersThan(
                    {"body", "magazine", "bolt", "bullet", "glow", "moves", "gunfire", "shell"}, weapon.file);
            SayWhatIsMissing(weapon, report);
            Workbench bench(content, weapon, usual, like == done.end() ? nullptr : &*like);
            for (SourcePart& part : bench.TakeApart()) parts.push_back(std::move(part));
        });
    }
    return parts;
}

}  // namespace tools
