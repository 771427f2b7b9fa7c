// Where the packer's parts bring what they make.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "engine/assets/bundle.h"
#include "tools/json_node.h"
#include "tools/pack.h"
#include "tools/weapons.h"

namespace tools {

class ContentBuilder {
public:
    ContentBuilder(std::filesystem::path content, std::filesystem::path out);

    const std::filesystem::path content, out;
    PackReport report;

    // ---- sources ----

    struct File {
        std::string name;  // below content/, for messages
        std::string
            virtualPath;   // the same, but for what a weapon's file stands for: as if it were a file there
        std::string stem;  // of the place, without folders and ending
        std::filesystem::path path;
        const JsonNode* part = nullptr;  // of a weapon's file

        JsonNode Read() const;  // JSON
    };
    // In the order of their names, with those in folders below; what weapons bring comes first. None if there
    // is no such folder.
    std::vector<File> Files(const std::string& folder, const std::string& ending) const;

    void ReadWeapons();

    // Runs it; a mistake that it throws is noted, and the next file has its turn.
    void CollectErrors(const std::string& file, const std::function<void()>& work);
    // What is named but not there: said once, where it is named first.
    void ReportMissing(const std::string& file, int line, const std::string& text);

    // ---- what was made before ----

    // `recipe` says all that the result follows from; as long as that stays, it is made once. Several threads
    // may make different things.
    std::string BuildCached(const std::string& recipe, const std::function<std::string()>& make);

    // ---- assets ----

    struct PackedAsset {
        engine::Bundle::Stored asset;
        std::string file;                  // where it comes from
        std::set<std::string> names = {};  // all it says: which of them are assets is known in the end
        bool listed = true;                // clients may ask for it by name
    };
    void Add(const std::string& bundle, PackedAsset piece);
    bool HasAsset(const std::string& name) const;
    std::vector<PackedAsset> WithDependencies(
        std::set<std::string> names) const;  // these assets, and all that they name
    bool HasBundle(const std::string& name) const { return bundles_.contains(name); }

    std::vector<std::pair<std::string, JsonNode>> shownTexts;  // their numbers, with the file that says so
    std::set<std::string> icons;                               // that atlases have

    // ---- files ----

    void Serve(const std::string& name, std::string bytes) { served_[name] = std::move(bytes); }
    void Keep(const std::string& name, std::string bytes) { kept_[name] = std::move(bytes); }

    void WriteBundles();  // all but the built-in one are served, with a map and the list of who needs whom
    void OpenBundles();   // as clients do: what they would only log, with a button that does nothing, is said
    void WriteFiles();    // unless there are mistakes

private:
    void CompleteBuiltIn();
    std::string WithPlace(const std::string& line) const;

    std::map<std::string, std::vector<PackedAsset>> bundles_;
    std::map<std::string, std::string> bundleOf_;  // by the asset's name in lower case
    std::map<std::string, std::string> served_, kept_;
    std::set<std::string> usedRecipes_, missed_;
    std::vector<SourcePart> weapons_;
    std::mutex recipes_;
};

extern const char* const kMaker;   // changes with the code that draws, models and plays what sources describe
extern const char* const kCamera;  // changes with the code that shows models

void CollectTexts(const JsonNode& value, std::set<std::string>& texts);

// The text as clients get tables: enciphered.
std::string EncryptTable(const std::string& text);

// One sound by itself, so that only what changed is played again.
struct SoundRecipe {
    std::string file, bundle;
    JsonNode name;
    std::string text;  // for the synthesiser
};
std::vector<SoundRecipe> ReadSounds(ContentBuilder& shop);

// The packer's parts.
void PackTables(ContentBuilder& shop);
void PackLayouts(ContentBuilder& shop);
void PackPictures(ContentBuilder& shop);
void PackAtlases(ContentBuilder& shop);
void PackSounds(ContentBuilder& shop);
void PackAnimations(ContentBuilder& shop);
void PackMaterials(ContentBuilder& shop);
void PackFonts(ContentBuilder& shop);

}  // namespace tools
