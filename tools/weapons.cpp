#include "tools/weapons.h"

#include <algorithm>
#include <array>
#include <tuple>

namespace fs = std::filesystem;

namespace tools {

namespace {

constexpr int kFirstItemId = 1000000000;  // the item's id is this plus the weapon's
constexpr int kFirstTextId = 320000;      // each weapon has two texts

struct Weapon {
    std::string name, file;
    JsonNode source;

    int Id() const { return static_cast<int>(source.Number("id")) - kFirstItemId; }
};

// Turns one weapon's description into the sources that it stands for.
class WeaponExpander {
public:
    // `parent` is the weapon that this one is like, or null.
    WeaponExpander(const fs::path& content, const Weapon& weapon, const JsonNode& defaults,
                   const Weapon* parent)
        : content_(content),
          weapon_(weapon),
          defaults_(defaults),
          parent_(parent),
          line_(weapon.source.line) {}

    std::vector<GeneratedSource> Expand() {
        AddTexts();
        AddTables();
        AddModels();
        AddPhotos();
        AddSounds();
        return std::move(sources_);
    }

private:
    const JsonNode* Find(const char* key) const { return weapon_.source.Find(key); }
    JsonNode FindOrEmpty(const char* key) const { return Find(key) ? *Find(key) : JsonNode(); }

    void AddSource(const std::string& path, JsonNode root) {
        sources_.push_back({weapon_.file, path + ".json", std::move(root)});
    }

    // Returns the name of a model or icon, like "gv_rifle". A weapon without a model looks like its parent.
    JsonNode AssetName(const std::string& prefix) const {
        const bool hasOwnLook = Find("model") || !parent_;
        return JsonNode::MakeText(prefix + (hasOwnLook ? weapon_ : *parent_).name, line_);
    }

    // Returns whether the player holds one of these in each hand.
    bool IsPair() const {
        const JsonNode* pair = Find("row") ? Find("row")->Find("PairWeapon") : nullptr;
        return pair && pair->text == "true";
    }

    // ---- texts and tables ----

    // The ids of a weapon's two texts follow from the last three digits of its own id, which no other weapon
    // has.
    int FirstTextId() const { return kFirstTextId + weapon_.Id() % 1000 * 2; }
    JsonNode NameTextId() const { return JsonNode::MakeInteger(FirstTextId(), line_); }
    JsonNode DescriptionTextId() const { return JsonNode::MakeInteger(FirstTextId() + 1, line_); }

    // Adds the weapon's name and description, under ids that follow from the weapon's own.
    void AddTexts() {
        JsonNode texts;
        if (const JsonNode* name = Find("name")) texts[NameTextId().text] = *name;
        if (const JsonNode* description = Find("about")) texts[DescriptionTextId().text] = *description;
        AddSource("texts/weapons", std::move(texts));
    }

    // Adds the rows that a weapon needs in several tables, so that nobody has to keep them consistent by
    // hand.
    void AddTables() {
        JsonNode tables;
        tables["SoundTable"] = SoundRows();
        tables["ItemInfoTable"] = JsonNode::MakeList({ItemRow(), WeaponIdItemRow()}, line_);
        tables["WeaponProperties"] = JsonNode::MakeList({WeaponRow()}, line_);
        if (const JsonNode* offers = Find("offers")) tables["ShopTable"] = ShopRows(*offers);
        AddSource("tables/" + weapon_.name, std::move(tables));
    }

    // Returns the row of ItemInfoTable by which players own the weapon. An item's LinkID says which weapon it
    // is, and LobbyIcon names its picture in the lobby.
    JsonNode ItemRow() const {
        const JsonNode& id = *Find("id");
        JsonNode row = FindOrEmpty("item");
        row.line = id.line;
        row["ID"] = id;
        row["LinkID"] = JsonNode::MakeInteger(weapon_.Id(), id.line);
        row["NameStringID"] = NameTextId();
        row["DescStringID"] = DescriptionTextId();
        row["Desc2StringID"] = DescriptionTextId();
        row["LobbyIcon"] = AssetName("lobby_");
        row.AddMissingMembers(defaults_.Find("item"));
        return row;
    }

    // Returns a copy of the item under the weapon's id, because some messages and tables use that instead.
    JsonNode WeaponIdItemRow() const {
        const JsonNode& id = *Find("id");
        JsonNode row;
        row.line = id.line;
        row["ID"] = JsonNode::MakeInteger(weapon_.Id(), id.line);
        row["like"] = id;
        return row;
    }

    // Returns the row of WeaponProperties. Missing columns come from the parent, or else from the defaults.
    JsonNode WeaponRow() const {
        JsonNode row = FindOrEmpty("row");
        row.line = line_;
        row["ID"] = JsonNode::MakeInteger(weapon_.Id(), Find("id")->line);
        // The icons and models that the packer makes from the weapon's description.
        for (const auto& [column, prefix] : {std::pair("HudIcon", "hud_"), std::pair("KillLogIcon", "kill_"),
                                             std::pair("PVWeaponModel", "pv_"),   // in the player's own hands
                                             std::pair("GVWeaponModel", "gv_")})  // as other players see it
            if (!row.Find(column)) row[column] = AssetName(prefix);
        if (Find("sound")) AddSoundColumns(row);
        if (IsPair()) row["GVDualWeaponModel"] = AssetName("gv_");
        if (parent_)
            row["like"] = JsonNode::MakeInteger(parent_->Id(), Find("like")->line);
        else
            row.AddMissingMembers(defaults_.Find("row"));
        return row;
    }

    // Names the weapon's own sounds in its row. Columns that the row has already stay as they are. "Pv" is
    // for what the player hears of a shot, "Gv" for what others hear, and "dry" for an empty magazine.
    void AddSoundColumns(JsonNode& row) const {
        const std::string fire = "fire_" + weapon_.name, dry = "dry_" + weapon_.name;
        for (const auto& [column, sound] :
             {std::pair("PvGunFireSound", fire), std::pair("GvGunFireSound", fire),
              std::pair("sound_Fire", fire + "," + dry), std::pair("sound_Reload", "reload_" + weapon_.name)})
            if (!row.Find(column)) row[column] = JsonNode::MakeText(sound, line_);
    }

    // Returns a row of ShopTable for each offer. All offers of a weapon form a group.
    JsonNode ShopRows(const JsonNode& offers) const {
        std::vector<JsonNode> rows = offers.items;
        for (JsonNode& row : rows) {
            row["GetItemCode"] = *Find("id");  // what the buyer gets
            row["ItemNameID"] = NameTextId();
            row["Explain"] = DescriptionTextId();  // the offer's description
            row["ThumbNail"] = AssetName("lobby_");
            if (!row.Find("ItemGroup")) {
                const JsonNode& firstId = offers.items[0].members.at(0).value;  // offers begin with their ID
                row["ItemGroup"] = firstId;
            }
            row.AddMissingMembers(defaults_.Find("offer"));
        }
        return JsonNode::MakeList(std::move(rows), offers.line);
    }

    // Returns rows of SoundTable, which say how far each of the weapon's sounds is heard. A gun has sounds
    // for a shot, a reload and an empty magazine, which follow from its description. Its other sounds are
    // listed.
    JsonNode SoundRows() const {
        std::vector<JsonNode> rows;
        const JsonNode listedSounds = FindOrEmpty("sounds");
        for (const JsonNode& sound : listedSounds.items)
            if (const JsonNode* names = sound.Find("names"))
                for (const JsonNode& name : names->items) rows.push_back(SoundRow(name.text));
        if (const JsonNode* gun = Find("sound")) {
            // Heavy guns are heard farther.
            const double shotDistance = 200 + 200 * gun->Number("weight", 0.5);
            rows.push_back(GunSoundRow("fire_", {.fullVolume = 2.5, .audible = shotDistance}, 1));
            rows.push_back(GunSoundRow("reload_", {.fullVolume = 3, .audible = 45}, 0.8));
            rows.push_back(GunSoundRow("dry_", {.fullVolume = 2, .audible = 20}, 0.8));
        }
        for (JsonNode& row : rows) row.AddMissingMembers(defaults_.Find("sound"));
        return JsonNode::MakeList(std::move(rows), line_);
    }

    JsonNode SoundRow(const std::string& soundName) const {
        JsonNode row;
        row.line = line_;
        row["CodeSoundName"] = JsonNode::MakeText(soundName, line_);
        return row;
    }

    struct SoundDistances {
        double fullVolume;  // up to this distance, the sound doesn't get softer
        double audible;     // farther away, nobody hears it
    };
    JsonNode GunSoundRow(const std::string& prefix, const SoundDistances& distances, double volume) const {
        JsonNode row = SoundRow(prefix + weapon_.name);
        row["InnerRadius"] = JsonNode::MakeNumber(distances.fullVolume, line_);
        row["OuterRadius"] = JsonNode::MakeNumber(distances.audible, line_);
        row["volume"] = JsonNode::MakeNumber(volume, line_);
        return row;
    }

    // ---- models ----

    // Adds the weapon's shapes, and a model for each view. In first person, each movable part is an object of
    // its own. Other players see the weapon in one piece. The names of models begin with "pv_" for the first
    // and "gv_" for the third person.
    void AddModels() {
        const JsonNode* model = Find("model");
        if (!model) return;
        JsonNode shapes;                    // groups of shapes by name
        JsonNode firstPerson, thirdPerson;  // changes to the objects of the templates for both views
        std::vector<JsonNode> parts;
        for (const char* name : {"body", "magazine", "bolt", "bullet", "glow"})
            if (const JsonNode* part = model->Find(name))
                parts.push_back(AddPart(name, *part, shapes, firstPerson));
        shapes[weapon_.name] = JsonNode::MakeList(std::move(parts), model->line);
        AddSource("shapes/" + weapon_.name, std::move(shapes));

        thirdPerson["weapon_root"]["shapes"]["shape"] = JsonNode::MakeText(weapon_.name, model->line);
        if (const JsonNode* muzzlePosition = model->Find("gunfire")) {
            firstPerson["gunfire"]["position"] = *muzzlePosition;
            thirdPerson["gunfire"]["position"] = *muzzlePosition;
        }
        if (const JsonNode* ejectionPosition = model->Find("shell"))  // where empty shells fly out
            firstPerson["shell"]["position"] = *ejectionPosition;
        if (const JsonNode* controller = model->Find("moves"))
            firstPerson["weapon_root"]["Animator"]["controller"] = *controller;
        if (IsPair())
            AddLayout("pv_", "parts/world/pv_pair", ForBothHands(firstPerson));
        else
            AddLayout("pv_", "parts/world/pv_weapon", std::move(firstPerson));
        AddLayout("gv_", "parts/world/gv_weapon", std::move(thirdPerson));
    }

    // Adds a part of the weapon, like its magazine, for both views: a group with the part's shapes, and an
    // object that shows the group in first person. Returns a reference to the group, from which the caller
    // builds the whole weapon for third person.
    JsonNode AddPart(const std::string& partName, const JsonNode& part, JsonNode& shapeGroups,
                     JsonNode& firstPerson) const {
        const JsonNode& partShapes = part.Find("shapes") ? *part.Find("shapes") : part;
        const bool isList = partShapes.kind == JsonNode::Kind::List;
        const std::string group = weapon_.name + "_" + partName;
        shapeGroups[group] = isList ? partShapes : JsonNode::MakeList({partShapes}, partShapes.line);

        JsonNode reference;
        reference["shape"] = JsonNode::MakeText(group, part.line);
        JsonNode& object = firstPerson[partName == "body" ? "weapon_root" : partName];
        object["shapes"] = reference;
        if (partName == "glow") {
            const JsonNode material = JsonNode::MakeText("glowing", part.line);
            object["MeshRenderer"]["materials"] = JsonNode::MakeList({material});
        }
        if (const JsonNode* position = part.Find("at")) {
            object["position"] = *position;
            reference["at"] = *position;
        }
        return reference;
    }

    // Makes the same changes to the weapons in both hands. `changes` lists those to a single weapon, by the
    // names of its objects. In the template for pairs, each hand has such a weapon.
    static JsonNode ForBothHands(const JsonNode& changes) {
        JsonNode result;
        for (const std::string weaponInHand : {"weapon_root_R/held", "weapon_root_L/held"})
            for (const auto& [object, change] : changes.members) {
                const bool isWholeWeapon = object == "weapon_root";
                result[isWholeWeapon ? weaponInHand : weaponInHand + "/" + object] = change;
            }
        return result;
    }

    // Adds a model that includes a template and changes its objects, unless there is a layout written by
    // hand.
    void AddLayout(const std::string& prefix, const std::string& templateName, JsonNode changes) {
        const std::string path = "layouts/models/" + prefix + weapon_.name;
        if (fs::exists(content_ / (path + ".json"))) return;
        JsonNode layout;
        layout["include"] = JsonNode::MakeText(templateName, line_);
        layout["name"] = AssetName(prefix);
        layout["change"] = std::move(changes);
        AddSource(path, std::move(layout));
    }

    // ---- photos for icons ----

    // Adds a photo of the weapon's model for each kind of icon: in the lobby, during matches and in the list
    // of kills. The defaults say how each kind is taken.
    void AddPhotos() {
        const JsonNode* kinds = defaults_.Find("pictures");
        if (!Find("model") || !kinds) return;
        const JsonNode model = IsPair() ? PairModel() : AssetName("gv_");
        JsonNode photos;
        for (const auto& [kind, settings] : kinds->members) {
            JsonNode& photo = photos["pictures"][kind + "_" + weapon_.name];
            photo = settings;
            photo["show"] = model;
        }
        AddSource("photos/" + weapon_.name, std::move(photos));
    }

    // Returns a layout for photos that shows two weapons, one behind the other.
    JsonNode PairModel() const {
        constexpr double kOffsetY = 0.03, kOffsetZ = 0.26;  // offset of the second weapon
        std::vector<JsonNode> weapons(2);
        for (int i = 0; i < 2; ++i) {
            weapons[i]["include"] = JsonNode::MakeText("models/gv_" + weapon_.name, line_);
            weapons[i]["position"] =
                JsonNode::MakeList({JsonNode::MakeNumber(0), JsonNode::MakeNumber(kOffsetY * i),
                                    JsonNode::MakeNumber(kOffsetZ * i)},
                                   line_);
        }
        JsonNode pair;
        pair["children"] = JsonNode::MakeList(std::move(weapons), line_);
        return pair;
    }

    // ---- sounds ----

    // Adds the weapon's own sounds, and for a gun those of a shot, a reload and an empty magazine.
    void AddSounds() {
        constexpr double kReloadLevel = -20, kEmptyMagazineLevel = -24;  // decibels
        std::vector<JsonNode> sounds = FindOrEmpty("sounds").items;
        if (const JsonNode* gun = Find("sound")) {
            const std::string reloadInstrument = "reload_" + gun->Text("reload", "magazine");
            sounds.push_back(ShotSound(*gun));
            sounds.push_back(HandlingSound(*gun, "reload_", reloadInstrument, kReloadLevel));
            sounds.push_back(HandlingSound(*gun, "dry_", "dry", kEmptyMagazineLevel));
        }
        if (sounds.empty()) return;
        JsonNode root;
        root["sounds"] = JsonNode::MakeList(std::move(sounds));
        AddSource("sounds/sound_weapon", std::move(root));
    }

    JsonNode SoundName(const std::string& prefix) const {
        return JsonNode::MakeText(prefix + weapon_.name, line_);
    }

    // Returns the sound of a shot in the synthesiser's format. It has three names, because the synthesiser
    // makes a variant for each, and the game picks one of them at random.
    JsonNode ShotSound(const JsonNode& gun) const {
        const float weight = static_cast<float>(gun.Number("weight", 0.5));
        JsonNode sound;
        sound["names"] =
            JsonNode::MakeList({SoundName("fire_"), SoundName("fire_"), SoundName("fire_")}, line_);
        sound["names"].items[1].text += "_2";
        sound["names"].items[2].text += "_3";
        // Heavier guns are louder, and their shots echo for longer.
        sound["level"] = JsonNode::MakeNumber(gun.Number("level", -12.5 + 2 * weight));  // decibels
        sound["room"] = JsonNode::MakeNumber(0.12);  // volume of the reverb
        sound["roomSeconds"] = JsonNode::MakeNumber(0.5 + weight);
        sound["echoes"] =  // seconds after which the shot comes back from distant walls
            JsonNode::MakeList({JsonNode::MakeNumber(0.085), JsonNode::MakeNumber(0.19)});

        // The gun's description is that of the shot, except for some keys about the sound as a whole, and
        // some about its other sounds.
        JsonNode shot = gun;
        for (const char* key : {"level", "reload", "note"}) shot.Remove(key);
        for (const char* key : {"layers", "play", "echoes"})
            if (const JsonNode* value = gun.Find(key)) {
                sound[key] = *value;
                shot.Remove(key);
            }
        sound["shot"] = std::move(shot);
        sound["tempo"] = JsonNode::MakeNumber(60);  // beats per minute
        return sound;
    }

    // Returns the sound of a reload or of an empty magazine, which an instrument plays with a single note.
    JsonNode HandlingSound(const JsonNode& gun, const std::string& prefix, const std::string& instrument,
                           double level) const {
        JsonNode part;
        part["notes"] = JsonNode::MakeList({JsonNode::MakeText(gun.Text("note", "A4"))});
        part["instrument"] = JsonNode::MakeText(instrument, gun.line);
        JsonNode sound;
        sound["names"] = JsonNode::MakeList({SoundName(prefix)}, line_);
        sound["level"] = JsonNode::MakeNumber(level);
        sound["tempo"] = JsonNode::MakeNumber(60);
        sound["play"] = JsonNode::MakeList({std::move(part)});
        return sound;
    }

    const fs::path& content_;
    const Weapon& weapon_;
    const JsonNode& defaults_;
    const Weapon* parent_;
    const int line_;
    std::vector<GeneratedSource> sources_;
};

// Reports what a weapon lacks of the things that every weapon should have: a name and a description in all
// languages, and a model. A weapon that is like another one can use the other's model.
void ReportMissingKeys(const Weapon& weapon, const WeaponReport& report) {
    if (!report.onMissing) return;
    const bool hasParent = weapon.source.Find("like") != nullptr;
    for (const std::string key : {"name", "about", "model"}) {
        const JsonNode* value = weapon.source.Find(key);
        const bool isInherited = key == "model" && hasParent;
        if (!value && !isInherited)
            report.onMissing(weapon.file, weapon.source.line, weapon.name + " has no \"" + key + '"');
        // A text that isn't an object is the same in all languages.
        const bool hasTranslations = value && key != "model" && value->kind == JsonNode::Kind::Object;
        if (!hasTranslations) continue;
        for (const std::string language : {"en", "br"})
            if (!value->Find(language))
                report.onMissing(weapon.file, value->line,
                                 weapon.name + " has no \"" + key + "\" in the language \"" + language + '"');
    }
}

// Calls the function, and reports the exception that it throws.
template <class Function>
void ReportErrors(const WeaponReport& report, const std::string& file, Function&& function) {
    std::string message;
    try {
        function();
        return;
    } catch (const SourceError& error) {
        message = error.what();
    } catch (const std::exception& error) {
        message = file + ": " + error.what();
    }
    if (report.onError) report.onError(message);
}

// Reads all weapons in the order of their ids, and their defaults from "usual.json".
std::vector<Weapon> ReadFiles(const fs::path& content, JsonNode& defaults, const WeaponReport& report) {
    std::vector<Weapon> weapons;
    std::error_code ignored;  // the folder may be missing
    for (const auto& entry : fs::directory_iterator(content / "weapons", ignored)) {
        const std::string name = entry.path().stem(), file = "weapons/" + name + ".json";
        ReportErrors(report, file, [&] {
            JsonNode source = ParseSource(file, ReadFile(entry.path()));
            if (name == "usual") {
                defaults = std::move(source);
                return;
            }
            if (source.Number("id") < kFirstItemId)
                throw SourceError(file, source.line,
                                  "a weapon needs the \"id\" of its item, like 1110000100");
            weapons.push_back({name, file, std::move(source)});
        });
    }
    std::ranges::sort(weapons, {}, &Weapon::Id);
    return weapons;
}

const Weapon* FindParent(const std::vector<Weapon>& weapons, const Weapon& weapon) {
    const auto parent = std::ranges::find(weapons, weapon.source.Text("like"), &Weapon::name);
    return parent == weapons.end() ? nullptr : &*parent;
}

// Takes the weapons out of the list in an order in which parents come first. Weapons whose parent doesn't
// exist stay in the list.
std::vector<Weapon> TakeParentsFirst(std::vector<Weapon>& weapons) {
    std::vector<Weapon> sorted;
    for (;;) {
        const auto next = std::ranges::find_if(weapons, [&](const Weapon& weapon) {
            return weapon.source.Text("like").empty() || FindParent(sorted, weapon);
        });
        if (next == weapons.end()) return sorted;
        sorted.push_back(std::move(*next));
        weapons.erase(next);
    }
}

// Throws a SourceError if a weapon has an unknown key, because that is probably misspelt and would be
// ignored.
void CheckKeys(const Weapon& weapon) {
    weapon.source.RejectUnknownKeys(
        {"id", "like", "name", "about", "model", "row", "item", "offers", "sound", "sounds"}, weapon.file);
    if (const JsonNode* model = weapon.source.Find("model"))
        model->RejectUnknownKeys({"body", "magazine", "bolt", "bullet", "glow", "moves", "gunfire", "shell"},
                                 weapon.file);
}

}  // namespace

// Reads all weapons, parents first. A weapon whose parent doesn't exist is an error.
std::vector<GeneratedSource> ReadWeapons(const fs::path& content, const WeaponReport& report) {
    JsonNode defaults;
    std::vector<Weapon> remaining = ReadFiles(content, defaults, report);
    const std::vector<Weapon> weapons = TakeParentsFirst(remaining);
    std::vector<GeneratedSource> sources;
    for (const Weapon& weapon : weapons)
        ReportErrors(report, weapon.file, [&] {
            CheckKeys(weapon);
            ReportMissingKeys(weapon, report);
            WeaponExpander expander(content, weapon, defaults, FindParent(weapons, weapon));
            std::ranges::move(expander.Expand(), std::back_inserter(sources));
        });
    for (const Weapon& weapon : remaining)
        ReportErrors(report, weapon.file, [&] {
            const JsonNode& parent = *weapon.source.Find("like");
            throw SourceError(weapon.file, parent.line,
                              "there is no weapon \"" + parent.text + "\" to be like");
        });
    return sources;
}

}  // namespace tools
