#include "tools/weapons.h"

#include <algorithm>
#include <array>
#include <tuple>

namespace fs = std::filesystem;

namespace tools {

namespace {

constexpr int kFirstItemId = 1000000000;    // the item's id is this plus the weapon's
constexpr int kFirstTextId = 320000;        // each weapon has two ids from here on: its name and description
constexpr const char* kParentKey = "like";  // names the weapon or row from which missing values are taken
// The names of a gun's sounds begin with these, like "fire_rifle".
constexpr const char *kShotPrefix = "fire_", *kReloadPrefix = "reload_", *kEmptyMagazinePrefix = "dry_";
// The names of a weapon's two 3D models begin with these, like "pv_rifle".
constexpr const char* kFirstPersonPrefix = "pv_";  // in the player's own hands
constexpr const char* kThirdPersonPrefix = "gv_";  // as other players see the weapon
// Keys of "gunSound". The power of a shot is 0.2 for a small pistol, and 1 for a gun that shakes the ground.
constexpr const char *kShotPowerKey = "weight", *kShotDecibelsKey = "level";
constexpr double kDefaultShotPower = 0.5;

struct Weapon {
    std::string name, file;
    JsonNode json;  // the content of the file

    int Id() const { return static_cast<int>(json.Number("itemId")) - kFirstItemId; }
};

// Generates the files that the packer needs from one weapon's file: 3D models, table rows, texts, icons and
// sounds.
class WeaponFileGenerator {
public:
    // `parent` is the weapon from which this weapon takes the model, sounds and properties that it lacks, or
    // null.
    WeaponFileGenerator(const fs::path& content, const Weapon& weapon, const JsonNode& defaults,
                        const Weapon* parent)
        : content_(content),
          weapon_(weapon),
          defaults_(defaults),
          parent_(parent),
          sourceLine_(weapon.json.line) {}

    std::vector<GeneratedFile> GenerateFiles() {
        AddTexts();
        AddTables();
        AddModels();
        AddIconFile();
        AddSounds();
        return std::move(generatedFiles_);
    }

private:
    const JsonNode* Find(const char* key) const { return weapon_.json.Find(key); }
    JsonNode CopyFromWeaponFile(const char* key) const { return Find(key) ? *Find(key) : JsonNode(); }

    // Returns the id of the weapon's item. The id is never missing here, because ReadWeaponSources() leaves
    // out weapons without an item id.
    const JsonNode& ItemId() const { return *Find("itemId"); }

    // Adds a file at a path in content/, without writing it to the disk.
    void AddGeneratedFile(const std::string& path, JsonNode root) {
        generatedFiles_.push_back({weapon_.file, path + ".json", std::move(root)});
    }

    // Returns the name of a model or icon, like "gv_rifle". A weapon without a model looks like its parent.
    JsonNode AssetNameWithPrefix(const std::string& prefix) const {
        const bool hasOwnLook = Find("model") || !parent_;
        return JsonNode::MakeText(prefix + (hasOwnLook ? weapon_ : *parent_).name, sourceLine_);
    }

    // Returns whether the player holds two of this weapon, one in each hand.
    bool IsDualWielded() const {
        const JsonNode* properties = Find("properties");
        const JsonNode* isPair = properties ? properties->Find("PairWeapon") : nullptr;
        return isPair && isPair->text == "true";
    }

    // ---- texts and tables ----

    // The ids of a weapon's two texts follow from the last three digits of its own id, which no other weapon
    // has.
    int FirstTextId() const { return kFirstTextId + weapon_.Id() % 1000 * 2; }
    JsonNode NameTextId() const { return JsonNode::MakeInteger(FirstTextId(), sourceLine_); }
    JsonNode DescriptionTextId() const { return JsonNode::MakeInteger(FirstTextId() + 1, sourceLine_); }

    // Adds the weapon's name and description, under ids that follow from the weapon's own.
    void AddTexts() {
        JsonNode texts;
        if (const JsonNode* name = Find("name")) texts[NameTextId().text] = *name;
        if (const JsonNode* description = Find("description")) texts[DescriptionTextId().text] = *description;
        AddGeneratedFile("texts/weapons", std::move(texts));
    }

    // Adds the rows that a weapon needs in several tables, so that nobody has to keep them consistent by
    // hand.
    void AddTables() {
        JsonNode tables;
        tables["SoundTable"] = SoundRows();
        tables["ItemInfoTable"] = JsonNode::MakeList({ItemRow(), WeaponIdItemRow()}, sourceLine_);
        tables["WeaponProperties"] = JsonNode::MakeList({WeaponRow()}, sourceLine_);
        if (const JsonNode* offers = Find("offers")) tables["ShopTable"] = ShopRows(*offers);
        AddGeneratedFile("tables/" + weapon_.name, std::move(tables));
    }

    // Players own items, not weapons. Returns the row in ItemInfoTable of the item that stands for this
    // weapon. The columns below replace those of the weapon's file, and defaults fill what is missing.
    JsonNode ItemRow() const {
        const JsonNode& itemId = ItemId();
        JsonNode row = CopyFromWeaponFile("item");
        row.line = itemId.line;  // the line that error messages name
        row["ID"] = itemId;
        row["LinkID"] = JsonNode::MakeInteger(weapon_.Id(), itemId.line);  // what the item stands for
        row["NameStringID"] = NameTextId();
        row["DescStringID"] = DescriptionTextId();
        row["Desc2StringID"] = DescriptionTextId();  // weapons have no second description
        row["LobbyIcon"] = AssetNameWithPrefix("lobby_");
        row.AddMissingMembers(defaults_.Find("item"));
        return row;
    }

    // Returns a second row for the item, with the weapon's id as its ID, because some messages and tables
    // refer to the item by the weapon's id. Besides the ID, this row only has the key "like" with the item's
    // id, so the packer copies all other columns from the item's row.
    JsonNode WeaponIdItemRow() const {
        const JsonNode& itemId = ItemId();
        JsonNode row;
        row.line = itemId.line;
        row["ID"] = JsonNode::MakeInteger(weapon_.Id(), itemId.line);
        row[kParentKey] = itemId;
        return row;
    }

    // Returns the weapon's row of WeaponProperties.
    JsonNode WeaponRow() const {
        JsonNode row = CopyFromWeaponFile("properties");  // the columns that the weapon's file sets itself
        row.line = sourceLine_;
        row["ID"] = JsonNode::MakeInteger(weapon_.Id(), ItemId().line);
        AddIconAndModelColumns(row);
        if (HasGunSound()) AddSoundColumns(row);
        // Both hands hold the same model.
        if (IsDualWielded()) row["GVDualWeaponModel"] = AssetNameWithPrefix(kThirdPersonPrefix);
        AddInheritedColumns(row);
        return row;
    }

    bool HasGunSound() const { return Find("gunSound") != nullptr; }

    // Takes the missing columns from the parent or, for a weapon without a parent, from the defaults.
    void AddInheritedColumns(JsonNode& row) const {
        if (parent_)  // the packer copies the columns from the row that this key names
            row[kParentKey] = JsonNode::MakeInteger(parent_->Id(), LineOfParentKey());
        else
            row.AddMissingMembers(defaults_.Find("properties"));
    }

    // Returns the line where the weapon's file names the parent. Only for weapons with a parent.
    int LineOfParentKey() const { return Find(kParentKey)->line; }

    // Enters the names of the weapon's icons and models into its table row. The packer makes these from the
    // weapon's file. Columns that the row has already stay as they are.
    void AddIconAndModelColumns(JsonNode& row) const {
        for (const auto& [column, prefix] :
             {std::pair("HudIcon", "hud_"), std::pair("KillLogIcon", "kill_"),
              std::pair("PVWeaponModel", kFirstPersonPrefix), std::pair("GVWeaponModel", kThirdPersonPrefix)})
            if (!row.Find(column)) row[column] = AssetNameWithPrefix(prefix);
    }

    // Enters the names of the weapon's own sounds into its table row. Columns that the row has already stay
    // as they are.
    void AddSoundColumns(JsonNode& row) const {
        const std::string shot = kShotPrefix + weapon_.name, reload = kReloadPrefix + weapon_.name;
        const std::string emptyMagazine = kEmptyMagazinePrefix + weapon_.name;
        for (const auto& [column, sound] :
             {std::pair("PvGunFireSound", shot),  // what the player hears
              std::pair("GvGunFireSound", shot),  // what other players hear
              std::pair("sound_Fire", shot + "," + emptyMagazine), std::pair("sound_Reload", reload)})
            if (!row.Find(column)) row[column] = JsonNode::MakeText(sound, sourceLine_);
    }

    // Returns a row of ShopTable for each offer of the weapon. All offers without an "ItemGroup" share one
    // group, whose id is the ID of the first offer.
    JsonNode ShopRows(const JsonNode& offers) const {
        if (offers.items.empty()) return JsonNode::MakeList({}, offers.line);
        const JsonNode* const defaultGroupId = offers.items[0].Find("ID");
        std::vector<JsonNode> rows = offers.items;  // a row has all columns of its offer
        for (JsonNode& row : rows) {
            row["GetItemCode"] = ItemId();
            row["ItemNameID"] = NameTextId();
            row["Explain"] = DescriptionTextId();
            row["ThumbNail"] = AssetNameWithPrefix("lobby_");
            if (defaultGroupId && !row.Find("ItemGroup")) row["ItemGroup"] = *defaultGroupId;
            row.AddMissingMembers(defaults_.Find("offer"));
        }
        return JsonNode::MakeList(std::move(rows), offers.line);
    }

    // Returns the weapon's rows of SoundTable, which say how far each of the weapon's sounds is heard.
    JsonNode SoundRows() const {
        std::vector<JsonNode> rows;
        AddListedSoundRows(rows);
        if (const JsonNode* gunSound = Find("gunSound")) AddGunSoundRows(*gunSound, rows);
        const JsonNode* defaultColumns = defaults_.Find("sound");
        for (JsonNode& row : rows) row.AddMissingMembers(defaultColumns);
        return JsonNode::MakeList(std::move(rows), sourceLine_);
    }

    // Adds a row for each sound that the weapon's file lists under the key "sounds".
    void AddListedSoundRows(std::vector<JsonNode>& rows) const {
        const JsonNode sounds = CopyFromWeaponFile("sounds");
        for (const JsonNode& sound : sounds.items)
            if (const JsonNode* names = sound.Find("names"))
                for (const JsonNode& name : names->items) rows.push_back(SoundRow(name.text));
    }

    // Adds rows for the sounds that each gun has: a shot, a reload and an empty magazine.
    void AddGunSoundRows(const JsonNode& gunSound, std::vector<JsonNode>& rows) const {
        const double power = gunSound.Number(kShotPowerKey, kDefaultShotPower);
        const double shotDistance = 200 + 200 * power;  // powerful shots are heard farther
        rows.push_back(
            GunSoundRow(kShotPrefix, {.volume = 1, .fullVolumeDistance = 2.5, .maxDistance = shotDistance}));
        rows.push_back(
            GunSoundRow(kReloadPrefix, {.volume = 0.8, .fullVolumeDistance = 3, .maxDistance = 45}));
        rows.push_back(
            GunSoundRow(kEmptyMagazinePrefix, {.volume = 0.8, .fullVolumeDistance = 2, .maxDistance = 20}));
    }

    JsonNode SoundRow(const std::string& soundName) const {
        JsonNode row;
        row.line = sourceLine_;
        row["CodeSoundName"] = JsonNode::MakeText(soundName, sourceLine_);
        return row;
    }

    struct Audibility {
        double volume;
        double fullVolumeDistance;  // nearer than this, the sound doesn't get louder
        double maxDistance;         // farther away, nobody hears the sound
    };
    JsonNode GunSoundRow(const std::string& prefix, const Audibility& audibility) const {
        JsonNode row = SoundRow(prefix + weapon_.name);
        row["InnerRadius"] = JsonNode::MakeNumber(audibility.fullVolumeDistance, sourceLine_);
        row["OuterRadius"] = JsonNode::MakeNumber(audibility.maxDistance, sourceLine_);
        row["volume"] = JsonNode::MakeNumber(audibility.volume, sourceLine_);
        return row;
    }

    // ---- models ----

    // Adds the weapon's meshes and its two 3D models. In the first-person model, each movable part is an
    // object of its own. The third-person model, which other players see, is in one piece.
    void AddModels() {
        const JsonNode* model = Find("model");
        if (!model) return;
        AddMeshes(*model);
        AddFirstPersonModel(*model);
        AddThirdPersonModel(*model);
    }

    // Adds a file with a mesh for each part of the weapon, and a mesh of the whole weapon, which consists of
    // the parts' meshes.
    void AddMeshes(const JsonNode& model) {
        JsonNode meshes;
        std::vector<JsonNode> partReferences;
        for (const char* partName : kModelParts)
            if (const JsonNode* part = model.Find(partName)) {
                meshes[PartMeshName(partName)] = PartShapes(*part);
                partReferences.push_back(PartReference(partName, *part));
            }
        meshes[weapon_.name] = JsonNode::MakeList(std::move(partReferences), model.line);
        AddGeneratedFile("shapes/" + weapon_.name, std::move(meshes));
    }

    std::string PartMeshName(const std::string& partName) const { return weapon_.name + "_" + partName; }

    // Returns the list of shapes that form a part. A weapon's file can write a part as a single shape, as a
    // list of shapes, or as an object with the keys "shapes" and "at".
    static JsonNode PartShapes(const JsonNode& part) {
        const JsonNode& shapes = part.Find("shapes") ? *part.Find("shapes") : part;
        const bool isList = shapes.kind == JsonNode::Kind::List;
        return isList ? shapes : JsonNode::MakeList({shapes}, shapes.line);
    }

    // Returns a reference to a part's mesh, at the part's position in the weapon.
    JsonNode PartReference(const std::string& partName, const JsonNode& part) const {
        JsonNode reference;
        reference["shape"] = JsonNode::MakeText(PartMeshName(partName), part.line);
        if (const JsonNode* position = part.Find("at")) reference["at"] = *position;
        return reference;
    }

    // Adds the model that players see in their own hands. All weapons share a base prefab, whose objects get
    // the weapon's meshes and positions.
    void AddFirstPersonModel(const JsonNode& model) {
        constexpr const char *kBasePrefab = "parts/world/pv_weapon",
                             *kDualWieldBasePrefab = "parts/world/pv_pair";
        JsonNode overrides = FirstPersonOverrides(model);
        if (IsDualWielded())
            AddModelFile(kFirstPersonPrefix, kDualWieldBasePrefab, OverridesForBothHands(overrides));
        else
            AddModelFile(kFirstPersonPrefix, kBasePrefab, std::move(overrides));
    }

    // Returns the values in which a weapon's first-person model differs from the base prefab, by the names of
    // the prefab's objects.
    JsonNode FirstPersonOverrides(const JsonNode& model) const {
        constexpr const char *kMuzzleFlash = "gunfire", *kEjectedShell = "shell";  // objects of the prefab
        JsonNode overrides;
        for (const char* partName : kModelParts)
            if (const JsonNode* part = model.Find(partName)) OverridePart(partName, *part, overrides);
        if (const JsonNode* muzzle = model.Find("muzzle")) overrides[kMuzzleFlash]["position"] = *muzzle;
        if (const JsonNode* ejectionPort = model.Find("ejectionPort"))
            overrides[kEjectedShell]["position"] = *ejectionPort;
        if (const JsonNode* controller = model.Find("animatorController"))
            overrides["weapon_root"]["Animator"]["controller"] = *controller;
        return overrides;
    }

    // Adds the model that other players see. The model has no ejection port, because other players don't see
    // shells fly out.
    void AddThirdPersonModel(const JsonNode& model) {
        constexpr const char* kMuzzleFlash = "gunfire";  // an object of the base prefab
        JsonNode overrides;  // values that differ from the base prefab, by the names of its objects
        overrides["weapon_root"]["shapes"]["shape"] = JsonNode::MakeText(weapon_.name, model.line);
        if (const JsonNode* muzzle = model.Find("muzzle")) overrides[kMuzzleFlash]["position"] = *muzzle;
        AddModelFile(kThirdPersonPrefix, "parts/world/gv_weapon", std::move(overrides));
    }

    // Lets an object of the first-person model show a part of the weapon. The body belongs to the outermost
    // object, and other parts have objects of their own, so that they can move.
    void OverridePart(const std::string& partName, const JsonNode& part, JsonNode& overrides) const {
        JsonNode& object = overrides[partName == "body" ? "weapon_root" : partName];
        object["shapes"]["shape"] = JsonNode::MakeText(PartMeshName(partName), part.line);
        if (partName == "glow") {
            const JsonNode material = JsonNode::MakeText("glowing", part.line);
            object["MeshRenderer"]["materials"] = JsonNode::MakeList({material});
        }
        if (const JsonNode* position = part.Find("at")) object["position"] = *position;
    }

    // Returns the overrides for a base prefab with a weapon in each hand. Both weapons get `overrides`, which
    // are made for a single weapon.
    static JsonNode OverridesForBothHands(const JsonNode& overrides) {
        JsonNode result;
        for (const std::string weaponInHand : {"weapon_root_R/held", "weapon_root_L/held"})
            for (const auto& [object, values] : overrides.members) {
                const bool isWholeWeapon = object == "weapon_root";
                result[isWholeWeapon ? weaponInHand : weaponInHand + "/" + object] = values;
            }
        return result;
    }

    // Adds the file of a 3D model that includes a base prefab and overrides some of its values. Does nothing
    // if content/ has a handmade file for this model.
    void AddModelFile(const std::string& prefix, const std::string& basePrefab, JsonNode overrides) {
        const std::string path = "layouts/models/" + prefix + weapon_.name;
        const bool isHandmade = fs::exists(content_ / (path + ".json"));
        if (isHandmade) return;
        JsonNode model;
        model["include"] = JsonNode::MakeText(basePrefab, sourceLine_);
        model["name"] = AssetNameWithPrefix(prefix);
        model["change"] = std::move(overrides);
        AddGeneratedFile(path, std::move(model));
    }

    // ---- icons ----

    // Adds a file that tells the packer how to make the weapon's icons, which are screenshots of its 3D
    // model. The file with the weapons' defaults has the settings for each kind of icon: for the lobby, for
    // matches and for the list of kills.
    void AddIconFile() {
        const JsonNode* iconKinds = defaults_.Find("pictures");
        const bool hasModel = Find("model") != nullptr;
        if (!hasModel || !iconKinds) return;
        const JsonNode model = IconModel();
        JsonNode iconFile;
        for (const auto& [kind, settings] : iconKinds->members) {
            JsonNode& icon = iconFile["pictures"][kind + "_" + weapon_.name];
            icon = settings;
            icon["show"] = model;
        }
        AddGeneratedFile("photos/" + weapon_.name, std::move(iconFile));
    }

    // Returns the 3D model that the icons show.
    JsonNode IconModel() const {
        return IsDualWielded() ? DualWieldIconModel() : AssetNameWithPrefix(kThirdPersonPrefix);
    }

    // Returns the model for the icons of a dual-wielded weapon, of which the player has one in each hand. The
    // model shows the weapon twice, and the second one is shifted so that both can be seen.
    JsonNode DualWieldIconModel() const {
        JsonNode model;
        model["children"] =
            JsonNode::MakeList({ModelAt(/*y=*/0, /*z=*/0), ModelAt(/*y=*/0.03, /*z=*/0.26)}, sourceLine_);
        return model;
    }

    // Returns an object that shows the weapon at a position, whose x is 0.
    JsonNode ModelAt(double y, double z) const {
        JsonNode object;
        object["include"] =
            JsonNode::MakeText(std::string("models/") + kThirdPersonPrefix + weapon_.name, sourceLine_);
        object["position"] = JsonNode::MakeList(
            {JsonNode::MakeNumber(0), JsonNode::MakeNumber(y), JsonNode::MakeNumber(z)}, sourceLine_);
        return object;
    }

    // ---- sounds ----

    // Adds a file with the weapon's sounds for the synthesiser. The files of all weapons have the same path,
    // so that their sounds end up in one bundle. None replaces another, because generated files are only kept
    // in a list, and not written to the disk.
    void AddSounds() {
        std::vector<JsonNode> sounds = CopyFromWeaponFile("sounds").items;
        if (const JsonNode* gunSound = Find("gunSound")) AddGunSounds(*gunSound, sounds);
        if (sounds.empty()) return;
        JsonNode soundFile;
        soundFile["sounds"] = JsonNode::MakeList(std::move(sounds));
        AddGeneratedFile("sounds/sound_weapon", std::move(soundFile));
    }

    // Adds the sounds that each gun has: a shot, a reload and an empty magazine. Each kind of reload is an
    // instrument of the synthesiser.
    void AddGunSounds(const JsonNode& gunSound, std::vector<JsonNode>& sounds) const {
        constexpr double kReloadDecibels = -20, kEmptyMagazineDecibels = -24;
        const std::string reloadInstrument = "reload_" + gunSound.Text("reload", "magazine");
        const std::string emptyMagazineInstrument = "dry";
        sounds.push_back(ShotSound(gunSound));
        sounds.push_back(SingleNoteSound(gunSound, kReloadPrefix, reloadInstrument, kReloadDecibels));
        sounds.push_back(
            SingleNoteSound(gunSound, kEmptyMagazinePrefix, emptyMagazineInstrument, kEmptyMagazineDecibels));
    }

    JsonNode SoundName(const std::string& prefix, const std::string& suffix = "") const {
        return JsonNode::MakeText(prefix + weapon_.name + suffix, sourceLine_);
    }

    // Returns the volume of a shot whose weapon doesn't set it. The power is 0.2 for a small pistol, and 1
    // for a gun that shakes the ground.
    static double DefaultShotDecibels(float power) {
        constexpr double kWeakestShotDecibels = -12.5;
        return kWeakestShotDecibels + 2 * power;
    }

    // Returns the sound of a shot in the synthesiser's format. The sound has three names, because the
    // synthesiser makes a variant for each name, and the game picks a variant at random.
    JsonNode ShotSound(const JsonNode& gunSound) const {
        const auto power = static_cast<float>(gunSound.Number(kShotPowerKey, kDefaultShotPower));
        JsonNode synthesiserSound;
        synthesiserSound["names"] = JsonNode::MakeList(
            {SoundName(kShotPrefix), SoundName(kShotPrefix, "_2"), SoundName(kShotPrefix, "_3")},
            sourceLine_);
        const double decibels = gunSound.Number(kShotDecibelsKey, DefaultShotDecibels(power));
        synthesiserSound["level"] = JsonNode::MakeNumber(decibels);
        AddReverbAndEchoes(power, synthesiserSound);
        AddLayersAndNotes(gunSound, synthesiserSound);
        // The bang itself, without the layers, notes and echoes.
        synthesiserSound["shot"] = ShotDescription(gunSound);
        // With this tempo, a beat lasts a second, so the notes are timed in seconds.
        synthesiserSound["tempo"] = JsonNode::MakeNumber(kOneBeatPerSecond);
        return synthesiserSound;
    }

    // Adds the layers and notes that the weapon's file has for the whole sound. The notes ("play") are noises
    // of the gun after the shot, like that of a pump. The file can also replace the echoes, so this comes
    // after AddReverbAndEchoes().
    static void AddLayersAndNotes(const JsonNode& gunSound, JsonNode& sound) {
        for (const char* key : kWholeSoundKeys)
            if (const JsonNode* value = gunSound.Find(key)) sound[key] = *value;
    }

    // Adds the reverb and echoes of a shot. Powerful shots have a longer reverb.
    static void AddReverbAndEchoes(float power, JsonNode& sound) {
        sound["reverbVolume"] = JsonNode::MakeNumber(0.12);
        sound["reverbSeconds"] = JsonNode::MakeNumber(0.5 + power);
        sound["echoDelays"] =  // seconds after which the shot comes back from distant walls
            JsonNode::MakeList({JsonNode::MakeNumber(0.085), JsonNode::MakeNumber(0.19)});
    }

    // Returns the description of the shot alone. The key "gunSound" mostly describes the shot, but some of
    // its keys belong to the whole sound, or to the sounds of a reload and an empty magazine.
    static JsonNode ShotDescription(const JsonNode& gunSound) {
        JsonNode shot = gunSound;
        for (const char* key : {kShotDecibelsKey, "reload", "handlingNote"}) shot.Remove(key);
        for (const char* key : kWholeSoundKeys) shot.Remove(key);
        return shot;
    }

    // Returns a sound that consists of a single note of an instrument: the sound of a reload, or of the
    // trigger when the magazine is empty.
    JsonNode SingleNoteSound(const JsonNode& gunSound, const std::string& namePrefix,
                             const std::string& instrument, double decibels) const {
        JsonNode music;
        music["notes"] = JsonNode::MakeList({JsonNode::MakeText(gunSound.Text("handlingNote", "A4"))});
        music["instrument"] = JsonNode::MakeText(instrument, gunSound.line);
        JsonNode sound;
        sound["names"] = JsonNode::MakeList({SoundName(namePrefix)}, sourceLine_);
        sound["level"] = JsonNode::MakeNumber(decibels);
        sound["tempo"] = JsonNode::MakeNumber(kOneBeatPerSecond);
        sound["play"] = JsonNode::MakeList({std::move(music)});
        return sound;
    }

    static constexpr std::array kModelParts{"body", "magazine", "bolt", "bullet", "glow"};
    // Keys of "gunSound" that don't describe the shot itself, but the whole sound that contains it.
    static constexpr std::array kWholeSoundKeys{"layers", "play", "echoDelays"};
    static constexpr double kOneBeatPerSecond = 60;  // beats per minute

    const fs::path& content_;
    const Weapon& weapon_;
    const JsonNode& defaults_;
    const Weapon* parent_;
    const int sourceLine_;  // the weapon's line in its file, for error messages
    std::vector<GeneratedFile> generatedFiles_;
};

// Reports the languages in which a weapon's name or description is missing.
void ReportMissingLanguages(const Weapon& weapon, const std::string& key,
                            const WeaponErrorCallbacks& callbacks) {
    const JsonNode* text = weapon.json.Find(key);
    const bool isSameInAllLanguages = text && text->kind != JsonNode::Kind::Object;
    if (!text || isSameInAllLanguages) return;
    for (const std::string language : {"en", "br"})
        if (!text->Find(language))
            callbacks.onMissingKey(
                weapon.file, text->line,
                weapon.name + " has no \"" + key + "\" in the language \"" + language + '"');
}

// Reports what a weapon lacks of the things that every weapon should have: a name and a description in all
// languages, and a model. A weapon with a parent can use the parent's model.
void WarnAboutMissingKeys(const Weapon& weapon, const WeaponErrorCallbacks& callbacks) {
    if (!callbacks.onMissingKey) return;
    const auto reportIfMissing = [&](const std::string& key) {
        if (!weapon.json.Find(key))
            callbacks.onMissingKey(weapon.file, weapon.json.line, weapon.name + " has no \"" + key + '"');
    };
    for (const std::string key : {"name", "description"}) {
        reportIfMissing(key);
        ReportMissingLanguages(weapon, key, callbacks);  // does nothing if the whole key is missing
    }
    const bool hasParent = weapon.json.Find(kParentKey) != nullptr;
    if (!hasParent) reportIfMissing("model");
}

// Runs the function. If the function throws an exception, passes the message to the callback for errors.
template <class Function>
void RunAndReportErrors(const WeaponErrorCallbacks& callbacks, const std::string& file, Function&& function) {
    std::string message;
    try {
        function();
        return;
    } catch (const SourceError& error) {
        message = error.what();  // names the file already
    } catch (const std::exception& error) {
        message = file + ": " + error.what();
    }
    if (callbacks.onError) callbacks.onError(message);
}

struct WeaponSources {
    std::vector<Weapon> weapons;  // in the order of their ids
    JsonNode defaults;            // the content of "defaults.json", for keys that a weapon lacks
};

// Throws a SourceError if a weapon has no valid item id. The weapon's id is its item id minus kFirstItemId,
// and must not be negative. A missing item id counts as 0.
void CheckItemId(const std::string& file, const JsonNode& weapon) {
    if (weapon.Number("itemId") < kFirstItemId)
        throw SourceError(file, weapon.line, "a weapon needs the \"itemId\" of its item, like 1110000100");
}

// Reads the files of all weapons, and the file with their defaults.
WeaponSources ReadWeaponSources(const fs::path& content, const WeaponErrorCallbacks& callbacks) {
    WeaponSources sources;
    std::error_code ignored;  // the folder may be missing
    for (const auto& entry : fs::directory_iterator(content / "weapons", ignored)) {
        const std::string name = entry.path().stem(), pathInContent = "weapons/" + name + ".json";
        RunAndReportErrors(callbacks, pathInContent, [&] {
            JsonNode json = ParseSource(pathInContent, ReadFile(entry.path()));
            if (name == "defaults") {
                sources.defaults = std::move(json);
            } else {
                CheckItemId(pathInContent, json);
                sources.weapons.push_back({name, pathInContent, std::move(json)});
            }
        });
    }
    // The order of files in a folder is arbitrary, and the packer's result mustn't depend on it.
    std::ranges::sort(sources.weapons, {}, &Weapon::Id);
    return sources;
}

// Returns the parent of a weapon, which the weapon's file names under the key "like". Returns null if the
// weapon has no parent in the list.
const Weapon* FindParent(const std::vector<Weapon>& weapons, const Weapon& weapon) {
    const auto parent = std::ranges::find(weapons, weapon.json.Text(kParentKey), &Weapon::name);
    return parent == weapons.end() ? nullptr : &*parent;
}

struct SortedWeapons {
    std::vector<Weapon> parentsFirst;
    std::vector<Weapon> withMissingParent;  // "like" a weapon that doesn't exist
};

// Sorts the weapons so that each comes after its parent, because tables can only refer to earlier rows.
SortedWeapons SortParentsFirst(std::vector<Weapon> weapons) {
    std::vector<Weapon> sorted;
    for (;;) {
        // Finds a weapon without a parent, or one whose parent has been sorted already.
        const auto next = std::ranges::find_if(weapons, [&](const Weapon& weapon) {
            return weapon.json.Text(kParentKey).empty() || FindParent(sorted, weapon);
        });
        if (next == weapons.end()) return {std::move(sorted), std::move(weapons)};
        sorted.push_back(std::move(*next));
        weapons.erase(next);
    }
}

// Throws a SourceError if a weapon has an unknown key, because that is probably misspelt.
void RejectUnknownWeaponKeys(const Weapon& weapon) {
    weapon.json.RejectUnknownKeys({"itemId", kParentKey, "name", "description", "model", "properties", "item",
                                   "offers", "gunSound", "sounds"},
                                  weapon.file);
    if (const JsonNode* model = weapon.json.Find("model"))
        model->RejectUnknownKeys(
            {"body", "magazine", "bolt", "bullet", "glow", "animatorController", "muzzle", "ejectionPort"},
            weapon.file);
}

// Reports the weapons that are "like" a weapon that doesn't exist or couldn't be read.
void ReportMissingParents(const std::vector<Weapon>& weapons, const WeaponErrorCallbacks& callbacks) {
    for (const Weapon& weapon : weapons)
        RunAndReportErrors(callbacks, weapon.file, [&] {
            const JsonNode& parent = *weapon.json.Find(kParentKey);
            throw SourceError(weapon.file, parent.line,
                              "there is no weapon \"" + parent.text + "\" to be like");
        });
}

}  // namespace

// Generates the tables, texts, models, icons and sounds of all weapons from their files. Reports weapons with
// errors, and leaves them out.
std::vector<GeneratedFile> GenerateWeaponFiles(const fs::path& content,
                                               const WeaponErrorCallbacks& callbacks) {
    WeaponSources weaponSources = ReadWeaponSources(content, callbacks);
    const auto [weapons, weaponsWithMissingParent] = SortParentsFirst(std::move(weaponSources.weapons));
    std::vector<GeneratedFile> generatedFiles;
    for (const Weapon& weapon : weapons)
        RunAndReportErrors(callbacks, weapon.file, [&] {
            RejectUnknownWeaponKeys(weapon);
            WarnAboutMissingKeys(weapon, callbacks);
            WeaponFileGenerator generator(content, weapon, weaponSources.defaults,
                                          FindParent(weapons, weapon));
            std::ranges::move(generator.GenerateFiles(), std::back_inserter(generatedFiles));
        });
    ReportMissingParents(weaponsWithMissingParent, callbacks);
    return generatedFiles;
}

}  // namespace tools
