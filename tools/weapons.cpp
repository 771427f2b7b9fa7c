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
    Source source;

    int Number() const { return static_cast<int>(source.Number("id")) - kItems; }
};

Source OfWhole(int number, int line) {
    Source source = Source::OfText(std::to_string(number), line);
    source.kind = Source::Kind::Number;
    return source;
}

void Fill(Source& row, const Source* usual) {
    if (usual)
        for (const auto& [key, value] : usual->members)
            if (!row.Find(key)) row[key] = value;
}

class Workbench {
public:
    Workbench(const fs::path& content, const Weapon& weapon, const Source& usual, const Weapon* like)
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
    const Source* Own(const char* key) const { return weapon_.source.Find(key); }
    Source Named(const std::string& beginning) const {  // without a model of its own it looks like the other
        return Source::OfText(beginning + (Own("model") || !like_ ? weapon_ : *like_).name, line_);
    }
    bool IsPair() const {
        const Source* pair = Own("row") ? Own("row")->Find("PairWeapon") : nullptr;
        return pair && pair->text == "true";
    }
    Source NameText() const { return OfWhole(kTexts + weapon_.Number() % 1000 * 2, line_); }
    Source AboutText() const { return OfWhole(kTexts + weapon_.Number() % 1000 * 2 + 1, line_); }
    void Add(const std::string& place, Source source) {
        parts_.push_back({weapon_.file, place + ".json", std::move(source)});
    }

    void AddTexts() {
        Source texts;
        for (const auto& [key, number] : {std::pair("name", NameText()), std::pair("about", AboutText())})
            if (const Source* text = Own(key)) texts[number.text] = *text;
        Add("texts/weapons", std::move(texts));
    }

    void AddTables() {
        const Source id = *Own("id");
        Source item = Own("item") ? *Own("item") : Source();
        item.line = id.line;
        item["ID"] = id;
        item["LinkID"] = OfWhole(weapon_.Number(), id.line);
        item["NameStringID"] = NameText();
        for (const char* column : {"DescStringID", "Desc2StringID"}) item[column] = AboutText();
        item["LobbyIcon"] = Named("lobby_");
        Fill(item, usual_.Find("item"));
        Source bare;  // some name the weapon, not the item
        bare.line = id.line;
        bare["ID"] = item["LinkID"];
        bare["like"] = id;

        Source row = Own("row") ? *Own("row") : Source();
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

        Source tables;
        tables["SoundTable"] = SoundRows();
        tables["ItemInfoTable"] = Source::OfList({std::move(item), std::move(bare)}, line_);
        tables["WeaponProperties"] = Source::OfList({std::move(row)}, line_);
        if (const Source* offers = Own("offers")) {
            std::vector<Source> all = offers->items;
            for (Source& offer : all) {
                offer["GetItemCode"] = id;
                offer["ItemNameID"] = NameText();
                offer["Explain"] = AboutText();
                offer["ThumbNail"] = Named("lobby_");
                if (!offer.Find("ItemGroup")) offer["ItemGroup"] = offers->items[0].members.at(0).value;
                Fill(offer, usual_.Find("offer"));
            }
            tables["ShopTable"] = Source::OfList(std::move(all), offers->line);
        }
        Add("tables/" + weapon_.name, std::move(tables));
    }

    // What a gun's few numbers stand for: a shot, a reload and the click of an empty magazine.
    void AddSounds() {
        std::vector<Source> sounds = Own("sounds") ? Own("sounds")->items : std::vector<Source>();
        if (const Source* gun = Own("sound")) {
            Source shot, reload, dry, handling;
            const float weight = static_cast<float>(gun->Number("weight", 0.5));
            shot["names"] = SoundName("fire_");
            for (const char* take : {"_2", "_3"})
                shot["names"].items.push_back(Source::OfText("fire_" + weapon_.name + take, line_));
            shot["level"] = Source::OfNumber(gun->Number("level", -12.5 + 2 * weight));
            shot["room"] = Source::OfNumber(0.12);
            shot["roomSeconds"] = Source::OfNumber(0.5 + weight);
            shot["echoes"] = Source::OfList({Source::OfNumber(0.085), Source::OfNumber(0.19)});
            shot["shot"] = *gun;
            for (const char* other : {"level", "reload", "note"}) shot["shot"].Remove(other);
            for (const char* more : {"layers", "play", "echoes"})
                if (const Source* own = gun->Find(more)) shot[more] = *own, shot["shot"].Remove(more);
            shot["tempo"] = Source::OfNumber(60);
            handling["notes"] = Source::OfList({Source::OfText(gun->Text("note", "A4"))});
            for (const auto& [sound, names, instrument, level] :
                 {std::tuple(&reload, "reload_", "reload_" + gun->Text("reload", "magazine"), -20),
                  {&dry, "dry_", "dry", -24}}) {
                handling["instrument"] = Source::OfText(instrument, gun->line);
                (*sound)["names"] = SoundName(names);
                (*sound)["level"] = Source::OfNumber(level);
                (*sound)["tempo"] = Source::OfNumber(60);
                (*sound)["play"] = Source::OfList({handling});
            }
            for (Source* sound : {&shot, &reload, &dry}) sounds.push_back(std::move(*sound));
        }
        if (sounds.empty()) return;
        Source all;
        all["sounds"] = Source::OfList(std::move(sounds));
        Add("sounds/sound_weapon", std::move(all));
    }
    Source SoundName(const std::string& beginning) const {
        return Source::OfList({Source::OfText(beginning + weapon_.name, line_)});
    }

    void NameSounds(Source& row) const {
        if (!Own("sound")) return;
        const auto name = [&](const char* column, const std::string& sound) {
            if (!row.Find(column)) row[column] = Source::OfText(sound, line_);
        };
        name("PvGunFireSound", "fire_" + weapon_.name);
        name("GvGunFireSound", "fire_" + weapon_.name);
        name("sound_Fire", "fire_" + weapon_.name + ",dry_" + weapon_.name);
        name("sound_Reload", "reload_" + weapon_.name);
    }

    // Heavy guns are heard farther, moving hands hardly.
    Source SoundRows() const {
        Source rows = Source::OfList({}, line_);
        const auto add = [&](const std::string& name) -> Source& {
            Source& row = rows.items.emplace_back();
            row.line = line_;
            row["CodeSoundName"] = Source::OfText(name, line_);
            return row;
        };
        if (const Source* sounds = Own("sounds"))
            for (const Source& sound : sounds->items)
                for (const Source& name : std::vector(Source(sound)["names"].items)) add(name.text);
        if (const Source* gun = Own("sound"))
            for (const auto& [beginning, inner, outer, volume] :
                 {std::tuple("fire_", 2.5, 200 + 200 * gun->Number("weight", 0.5), 1.0),
                  {"reload_", 3.0, 45.0, 0.8},
                  {"dry_", 2.0, 20.0, 0.8}}) {
                Source& row = add(beginning + weapon_.name);
                row["InnerRadius"] = Source::OfNumber(inner, line_);
                row["OuterRadius"] = Source::OfNumber(outer, line_);
                row["volume"] = Source::OfNumber(volume, line_);
            }
        for (Source& row : rows.items) Fill(row, usual_.Find("sound"));
        return rows;
    }

    // The player's own has what moves apart; the others see it in one piece.
    void AddModels() {
        const Source* model = Own("model");
        if (!model) return;
        const std::string& name = weapon_.name;
        const bool isPair = IsPair();
        Source shapes, moving;
        std::vector<Source> whole;
        for (const char* part : {"body", "magazine", "bolt", "bullet", "glow"}) {
            const Source* own = model->Find(part);
            if (!own) continue;
            const bool isBody = part == std::string("body");
            const Source& drawn = own->Find("shapes") ? *own->Find("shapes") : *own;
            const std::string group = name + "_" + part;
            shapes[group] = drawn.kind == Source::Kind::List ? drawn : Source::OfList({drawn}, drawn.line);
            Source piece;
            piece["shape"] = Source::OfText(group, own->line);
            Source& held = moving[isBody ? "weapon_root" : part];
            held["shapes"] = piece;
            if (part == std::string("glow"))
                held["MeshRenderer"]["materials"] = Source::OfList({Source::OfText("glowing", own->line)});
            if (const Source* at = own->Find("at")) piece["at"] = held["position"] = *at;
            whole.push_back(std::move(piece));
        }
        shapes[name] = Source::OfList(std::move(whole), model->line);
        Add("shapes/" + name, std::move(shapes));

        Source outside;
        outside["weapon_root"]["shapes"]["shape"] = Source::OfText(name, model->line);
        for (const char* socket : {"gunfire", "shell"})
            if (const Source* at = model->Find(socket)) {
                moving[socket]["position"] = *at;
                if (socket == std::string("gunfire")) outside[socket]["position"] = *at;
            }
        if (const Source* moves = model->Find("moves"))
            moving["weapon_root"]["Animator"]["controller"] = *moves;
        AddLayout("pv_", isPair ? "parts/world/pv_pair" : "parts/world/pv_weapon", std::move(moving), isPair);
        AddLayout("gv_", "parts/world/gv_weapon", std::move(outside), false);
    }

    void AddLayout(const std::string& view, const std::string& like, Source changes, bool isPair) {
        const std::string place = "layouts/models/" + view + weapon_.name;
        if (fs::exists(content_ / (place + ".json"))) return;
        Source layout;
        layout["include"] = Source::OfText(like, line_);
        layout["name"] = Named(view);
        if (isPair) {  // the same in either hand
            Source both;
            for (const char* hand : {"weapon_root_R", "weapon_root_L"})
                for (const auto& [part, change] : changes.members)
                    both[std::string(hand) + "/held" + (part == "weapon_root" ? "" : "/" + part)] = change;
            changes = std::move(both);
        }
        layout["change"] = std::move(changes);
        Add(place, std::move(layout));
    }

    void AddPictures() {
        const Source* usual = usual_.Find("pictures");
        if (!Own("model") || !usual) return;
        Source pictures, shown = IsPair() ? PairToSee() : Named("gv_");
        for (const auto& [kind, settings] : usual->members) {
            Source& picture = pictures["pictures"][kind + "_" + weapon_.name] = settings;
            picture["show"] = shown;
        }
        Add("photos/" + weapon_.name, std::move(pictures));
    }

    Source PairToSee() const {  // one behind the other
        std::vector<Source> both(2);
        for (int i = 0; i < 2; ++i) {
            both[i]["include"] = Source::OfText("models/gv_" + weapon_.name, line_);
            both[i]["position"] = Source::OfList(
                {Source::OfNumber(0), Source::OfNumber(0.03 * i), Source::OfNumber(0.26 * i)}, line_);
        }
        Source pair;
        pair["children"] = Source::OfList(std::move(both), line_);
        return pair;
    }

    const fs::path& content_;
    const Weapon& weapon_;
    const Source& usual_;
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
        if (const Source* text = weapon.source.Find(key); text && text->kind == Source::Kind::Object)
            for (const char* language : {"en", "br"})
                if (!text->Find(language))
                    report.missing(weapon.file, text->line,
                                   weapon.name + " has no \"" + key + "\" in \"" + language + '"');
}

}  // namespace

std::vector<SourcePart> ReadWeapons(const fs::path& content, const WeaponReport& report) {
    std::vector<Weapon> waiting, done;
    std::vector<SourcePart> parts;
    Source usual;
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
            Source source = ParseSource(file, ReadFile(entry.path()));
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
                    const Source& like = *weapon.source.Find("like");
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
            if (const Source* model = weapon.source.Find("model"))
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
