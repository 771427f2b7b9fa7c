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

    int Id() const { return static_cast<int>(source.Number("itemId")) - kFirstItemId; }
};

// Generates sources from one weapon's file: its layouts, table rows, texts, photos and sounds.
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

    // Returns whether the player holds two of this weapon, one in each hand.
    bool IsPair() const {
        const JsonNode* properties = Find("properties");
        const JsonNode* pair = properties ? properties->Find("PairWeapon") : nullptr;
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
        if (const JsonNode* description = Find("description")) texts[DescriptionTextId().text] = *description;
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

    // Returns the weapon's row in ItemInfoTable. Players own items, and the LinkID of an item says which
    // weapon it stands for.
    JsonNode ItemRow() const {
        const JsonNode& itemId = *Find("itemId");
        JsonNode row = FindOrEmpty("item");
        row.line = itemId.line;
        row["ID"] = itemId;
        row["LinkID"] = JsonNode::MakeInteger(weapon_.Id(), itemId.line);
        row["NameStringID"] = NameTextId();
        row["DescStringID"] = DescriptionTextId();
        row["Desc2StringID"] = DescriptionTextId();
        row["LobbyIcon"] = AssetName("lobby_");
        row.AddMissingMembers(defaults_.Find("item"));
        return row;
    }

    // Returns a copy of the item's row with the weapon's id as its ID, because some messages and tables refer
    // to the item by the weapon's id. The packer copies the columns from the row that this one is "like".
    JsonNode WeaponIdItemRow() const {
        const JsonNode& itemId = *Find("itemId");
        JsonNode row;
        row.line = itemId.line;
        row["ID"] = JsonNode::MakeInteger(weapon_.Id(), itemId.line);
        row["like"] = itemId;
        return row;
    }

    // Returns the row of WeaponProperties. If the weapon has a parent, the row only says that it is "like"
    // the parent's, and the packer copies the missing columns from there. Otherwise they come from the
    // defaults.
    JsonNode WeaponRow() const {
        JsonNode row = FindOrEmpty("properties");
        row.line = line_;
        row["ID"] = JsonNode::MakeInteger(weapon_.Id(), Find("itemId")->line);
        // The icons and models that the packer makes from the weapon's description.
        for (const auto& [column, prefix] : {std::pair("HudIcon", "hud_"), std::pair("KillLogIcon", "kill_"),
                                             std::pair("PVWeaponModel", "pv_"),   // in the player's own hands
                                             std::pair("GVWeaponModel", "gv_")})  // as other players see it
            if (!row.Find(column)) row[column] = AssetName(prefix);
        if (Find("gunSound")) AddSoundColumns(row);
        if (IsPair()) row["GVDualWeaponModel"] = AssetName("gv_");  // the same model, once in each hand
        if (parent_)
            row["like"] = JsonNode::MakeInteger(parent_->Id(), Find("like")->line);
        else
            row.AddMissingMembers(defaults_.Find("properties"));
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

    // Returns a row of ShopTable for each offer. All offers of a weapon form a group, whose number is the ID
    // of the first offer, because no other group can have that.
    JsonNode ShopRows(const JsonNode& offers) const {
        std::vector<JsonNode> rows = offers.items;
        for (JsonNode& row : rows) {
            row["GetItemCode"] = *Find("itemId");  // what the buyer gets
            row["ItemNameID"] = NameTextId();
            row["Explain"] = DescriptionTextId();  // the offer's description
            row["ThumbNail"] = AssetName("lobby_");
            const JsonNode* firstOfferId = offers.items[0].Find("ID");
            if (firstOfferId && !row.Find("ItemGroup")) row["ItemGroup"] = *firstOfferId;
            row.AddMissingMembers(defaults_.Find("offer"));
        }
        return JsonNode::MakeList(std::move(rows), offers.line);
    }

    // Returns rows of SoundTable, which say how far each of the weapon's sounds is heard. A gun has sounds
    // for a shot, a reload and an empty magazine, which follow from the key "gunSound". Other sounds are
    // listed under the key "sounds".
    JsonNode SoundRows() const {
        std::vector<JsonNode> rows;
        const JsonNode listedSounds = FindOrEmpty("sounds");
        for (const JsonNode& sound : listedSounds.items)
            if (const JsonNode* names = sound.Find("names"))
                for (const JsonNode& name : names->items) rows.push_back(SoundRow(name.text));
        if (const JsonNode* gunSound = Find("gunSound")) {
            // Heavy guns are heard farther.
            const double shotDistance = 200 + 200 * gunSound->Number("weight", 0.5);
            rows.push_back(
                GunSoundRow("fire_", {.volume = 1, .fullVolumeDistance = 2.5, .maxDistance = shotDistance}));
            rows.push_back(
                GunSoundRow("reload_", {.volume = 0.8, .fullVolumeDistance = 3, .maxDistance = 45}));
            rows.push_back(GunSoundRow("dry_", {.volume = 0.8, .fullVolumeDistance = 2, .maxDistance = 20}));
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

    struct Audibility {
        double volume;
        double fullVolumeDistance;  // nearer than this, the sound doesn't get louder
        double maxDistance;         // farther away, nobody hears the sound
    };
    JsonNode GunSoundRow(const std::string& prefix, const Audibility& audibility) const {
        JsonNode row = SoundRow(prefix + weapon_.name);
        row["InnerRadius"] = JsonNode::MakeNumber(audibility.fullVolumeDistance, line_);
        row["OuterRadius"] = JsonNode::MakeNumber(audibility.maxDistance, line_);
        row["volume"] = JsonNode::MakeNumber(audibility.volume, line_);
        return row;
    }

    // ---- models ----

    // Adds the weapon's shapes, and a model for each view. In first person, each movable part is an object of
    // its own. Other players see the weapon in one piece. The names of models begin with "pv_" for the first
    // and "gv_" for the third person.
    void AddModels() {
        const JsonNode* model = Find("model");
        if (!model) return;
        JsonNode shapeGroups;  // lists of shapes by name, to which layouts can refer
        // Both models are made from templates. These say what to change in the templates' objects, by the
        // names of the objects.
        JsonNode firstPersonChanges, thirdPersonChanges;
        std::vector<JsonNode> groupReferences;
        for (const char* partName : {"body", "magazine", "bolt", "bullet", "glow"})
            if (const JsonNode* part = model->Find(partName)) {
                groupReferences.push_back(AddPart(partName, *part, shapeGroups));
                SetFirstPersonPart(partName, *part, firstPersonChanges);
            }
        shapeGroups[weapon_.name] = JsonNode::MakeList(std::move(groupReferences), model->line);
        AddSource("shapes/" + weapon_.name, std::move(shapeGroups));

        thirdPersonChanges["weapon_root"]["shapes"]["shape"] = JsonNode::MakeText(weapon_.name, model->line);
        SetAttachmentPoints(*model, firstPersonChanges, thirdPersonChanges);
        if (const JsonNode* controller = model->Find("animatorController"))
            firstPersonChanges["weapon_root"]["Animator"]["controller"] = *controller;
        if (IsPair())
            AddLayout("pv_", "parts/world/pv_pair", ForBothHands(firstPersonChanges));
        else
            AddLayout("pv_", "parts/world/pv_weapon", std::move(firstPersonChanges));
        AddLayout("gv_", "parts/world/gv_weapon", std::move(thirdPersonChanges));
    }

    // Puts the objects where the weapon has its muzzle and its ejection port. Other players don't see shells
    // fly out, so the model for third person has no ejection port.
    static void SetAttachmentPoints(const JsonNode& model, JsonNode& firstPersonChanges,
                                    JsonNode& thirdPersonChanges) {
        if (const JsonNode* muzzle = model.Find("muzzle")) {
            firstPersonChanges["gunfire"]["position"] = *muzzle;
            thirdPersonChanges["gunfire"]["position"] = *muzzle;
        }
        if (const JsonNode* ejectionPort = model.Find("ejectionPort"))
            firstPersonChanges["shell"]["position"] = *ejectionPort;
    }

    std::string PartGroupName(const std::string& partName) const { return weapon_.name + "_" + partName; }

    // Adds the shapes of a part of the weapon, like its magazine, as a group. Returns a reference to the
    // group, from which the caller builds the whole weapon.
    JsonNode AddPart(const std::string& partName, const JsonNode& part, JsonNode& shapeGroups) const {
        const JsonNode& partShapes = part.Find("shapes") ? *part.Find("shapes") : part;
        const bool isList = partShapes.kind == JsonNode::Kind::List;
        const std::string group = PartGroupName(partName);
        shapeGroups[group] = isList ? partShapes : JsonNode::MakeList({partShapes}, partShapes.line);

        JsonNode groupReference;
        groupReference["shape"] = JsonNode::MakeText(group, part.line);
        if (const JsonNode* position = part.Find("at")) groupReference["at"] = *position;
        return groupReference;
    }

    // Lets an object of the model for first person show a part of the weapon. The body belongs to the
    // outermost object, and other parts have objects of their own, so that they can move.
    void SetFirstPersonPart(const std::string& partName, const JsonNode& part,
                            JsonNode& firstPersonChanges) const {
        JsonNode& object = firstPersonChanges[partName == "body" ? "weapon_root" : partName];
        object["shapes"]["shape"] = JsonNode::MakeText(PartGroupName(partName), part.line);
        if (partName == "glow") {
            const JsonNode material = JsonNode::MakeText("glowing", part.line);
            object["MeshRenderer"]["materials"] = JsonNode::MakeList({material});
        }
        if (const JsonNode* position = part.Find("at")) object["position"] = *position;
    }

    // Returns the changes for a template with a weapon in each hand. `changes` are those to a single weapon,
    // by the names of its objects, and both weapons get them.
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
        const JsonNode model = IsPair() ? PairPhotoLayout() : AssetName("gv_");
        JsonNode photos;
        for (const auto& [kind, settings] : kinds->members) {
            JsonNode& photo = photos["pictures"][kind + "_" + weapon_.name];
            photo = settings;
            photo["show"] = model;
        }
        AddSource("photos/" + weapon_.name, std::move(photos));
    }

    // Returns a layout for the icons of a weapon that is held in both hands. It shows two weapons, one
    // shifted against the other, so that both can be seen.
    JsonNode PairPhotoLayout() const {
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

    // Adds the weapon's own sounds, and for a gun those of a shot, a reload and an empty magazine. The packer
    // puts the sounds of all weapons into one bundle, which is named like these sources.
    void AddSounds() {
        constexpr double kReloadLevel = -20, kEmptyMagazineLevel = -24;  // decibels
        std::vector<JsonNode> sounds = FindOrEmpty("sounds").items;
        if (const JsonNode* gunSound = Find("gunSound")) {
            const std::string reloadInstrument = "reload_" + gunSound->Text("reload", "magazine");
            sounds.push_back(ShotSound(*gunSound));
            sounds.push_back(HandlingSound(*gunSound, "reload_", reloadInstrument, kReloadLevel));
            sounds.push_back(HandlingSound(*gunSound, "dry_", "dry", kEmptyMagazineLevel));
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
    JsonNode ShotSound(const JsonNode& gunSound) const {
        const float weight = static_cast<float>(gunSound.Number("weight", 0.5));
        JsonNode sound;
        sound["names"] =
            JsonNode::MakeList({SoundName("fire_"), SoundName("fire_"), SoundName("fire_")}, line_);
        sound["names"].items[1].text += "_2";
        sound["names"].items[2].text += "_3";
        // Heavier guns are louder, and their shots echo for longer.
        sound["level"] = JsonNode::MakeNumber(gunSound.Number("level", -12.5 + 2 * weight));  // decibels
        sound["reverbVolume"] = JsonNode::MakeNumber(0.12);
        sound["reverbSeconds"] = JsonNode::MakeNumber(0.5 + weight);
        sound["echoDelays"] =  // seconds after which the shot comes back from distant walls
            JsonNode::MakeList({JsonNode::MakeNumber(0.085), JsonNode::MakeNumber(0.19)});
        for (const char* key : kWholeSoundKeys)
            if (const JsonNode* value = gunSound.Find(key)) sound[key] = *value;
        sound["shot"] = ShotDescription(gunSound);
        sound["tempo"] = JsonNode::MakeNumber(kSecondsAsBeats);
        return sound;
    }

    // Returns the description of the shot alone. The key "gunSound" mostly describes the shot, but some of
    // its keys belong to the whole sound, or to the sounds of a reload and an empty magazine.
    static JsonNode ShotDescription(const JsonNode& gunSound) {
        JsonNode shot = gunSound;
        for (const char* key : {"level", "reload", "handlingNote"}) shot.Remove(key);
        for (const char* key : kWholeSoundKeys) shot.Remove(key);
        return shot;
    }

    // Returns the sound of a reload or of an empty magazine, which an instrument plays with a single note.
    JsonNode HandlingSound(const JsonNode& gunSound, const std::string& prefix, const std::string& instrument,
                           double level) const {
        JsonNode part;
        part["notes"] = JsonNode::MakeList({JsonNode::MakeText(gunSound.Text("handlingNote", "A4"))});
        part["instrument"] = JsonNode::MakeText(instrument, gunSound.line);
        JsonNode sound;
        sound["names"] = JsonNode::MakeList({SoundName(prefix)}, line_);
        sound["level"] = JsonNode::MakeNumber(level);
        sound["tempo"] = JsonNode::MakeNumber(kSecondsAsBeats);
        sound["play"] = JsonNode::MakeList({std::move(part)});
        return sound;
    }

    // Keys of "gunSound" that add something to the sound of a shot.
    static constexpr std::array kWholeSoundKeys{"layers", "play", "echoDelays"};
    static constexpr double kSecondsAsBeats = 60;  // beats per minute: each beat lasts a second

    const fs::path& content_;
    const Weapon& weapon_;
    const JsonNode& defaults_;
    const Weapon* parent_;
    const int line_;
    std::vector<GeneratedSource> sources_;
};

// Reports the languages in which a weapon's name or description is missing.
void ReportMissingLanguages(const Weapon& weapon, const std::string& key, const WeaponReport& report) {
    const JsonNode* text = weapon.source.Find(key);
    const bool isSameInAllLanguages = text && text->kind != JsonNode::Kind::Object;
    if (!text || isSameInAllLanguages) return;
    for (const std::string language : {"en", "br"})
        if (!text->Find(language))
            report.onMissing(weapon.file, text->line,
                             weapon.name + " has no \"" + key + "\" in the language \"" + language + '"');
}

// Reports what a weapon lacks of the things that every weapon should have: a name and a description in all
// languages, and a model. A weapon with a parent can use the parent's model.
void ReportMissingKeys(const Weapon& weapon, const WeaponReport& report) {
    if (!report.onMissing) return;
    const auto reportIfMissing = [&](const std::string& key) {
        if (!weapon.source.Find(key))
            report.onMissing(weapon.file, weapon.source.line, weapon.name + " has no \"" + key + '"');
    };
    for (const std::string key : {"name", "description"}) {
        reportIfMissing(key);
        ReportMissingLanguages(weapon, key, report);
    }
    const bool hasParent = weapon.source.Find("like") != nullptr;
    if (!hasParent) reportIfMissing("model");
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

// Reads the files of all weapons, and their defaults from "defaults.json". The weapons are in the order of
// their ids.
std::vector<Weapon> ReadWeaponFiles(const fs::path& content, JsonNode& defaults, const WeaponReport& report) {
    std::vector<Weapon> weapons;
    std::error_code ignored;  // the folder may be missing
    for (const auto& entry : fs::directory_iterator(content / "weapons", ignored)) {
        const std::string name = entry.path().stem(), file = "weapons/" + name + ".json";
        ReportErrors(report, file, [&] {
            JsonNode source = ParseSource(file, ReadFile(entry.path()));
            if (name == "defaults") {
                defaults = std::move(source);
                return;
            }
            if (source.Number("itemId") < kFirstItemId)
                throw SourceError(file, source.line,
                                  "a weapon needs the \"itemId\" of its item, like 1110000100");
            weapons.push_back({name, file, std::move(source)});
        });
    }
    std::ranges::sort(weapons, {}, &Weapon::Id);
    return weapons;
}

// Returns the weapon that this one is "like", or null if it isn't in the list.
const Weapon* FindParent(const std::vector<Weapon>& weapons, const Weapon& weapon) {
    const auto parent = std::ranges::find(weapons, weapon.source.Text("like"), &Weapon::name);
    return parent == weapons.end() ? nullptr : &*parent;
}

struct SortedWeapons {
    std::vector<Weapon> parentsFirst;
    std::vector<Weapon> orphans;  // weapons that are "like" one that doesn't exist
};

// Sorts the weapons so that each comes after its parent, because tables can only refer to earlier rows.
SortedWeapons SortByParents(std::vector<Weapon> weapons) {
    std::vector<Weapon> sorted;
    for (;;) {
        const auto next = std::ranges::find_if(weapons, [&](const Weapon& weapon) {
            return weapon.source.Text("like").empty() || FindParent(sorted, weapon);
        });
        if (next == weapons.end()) return {std::move(sorted), std::move(weapons)};
        sorted.push_back(std::move(*next));
        weapons.erase(next);
    }
}

// Throws a SourceError if a weapon has an unknown key, because that is probably misspelt and would be
// ignored.
void RejectMisspeltKeys(const Weapon& weapon) {
    weapon.source.RejectUnknownKeys({"itemId", "like", "name", "description", "model", "properties", "item",
                                     "offers", "gunSound", "sounds"},
                                    weapon.file);
    if (const JsonNode* model = weapon.source.Find("model"))
        model->RejectUnknownKeys(
            {"body", "magazine", "bolt", "bullet", "glow", "animatorController", "muzzle", "ejectionPort"},
            weapon.file);
}

}  // namespace

// Generates the sources of all weapons, parents first. A weapon whose parent doesn't exist is an error.
std::vector<GeneratedSource> GenerateWeaponSources(const fs::path& content, const WeaponReport& report) {
    JsonNode defaults;
    const auto [weapons, orphans] = SortByParents(ReadWeaponFiles(content, defaults, report));
    std::vector<GeneratedSource> sources;
    for (const Weapon& weapon : weapons)
        ReportErrors(report, weapon.file, [&] {
            RejectMisspeltKeys(weapon);
            ReportMissingKeys(weapon, report);
            WeaponExpander expander(content, weapon, defaults, FindParent(weapons, weapon));
            std::ranges::move(expander.Expand(), std::back_inserter(sources));
        });
    for (const Weapon& orphan : orphans)
        ReportErrors(report, orphan.file, [&] {
            const JsonNode& parent = *orphan.source.Find("like");
            throw SourceError(orphan.file, parent.line,
                              "there is no weapon \"" + parent.text + "\" to be like");
        });
    return sources;
}

}  // namespace tools
