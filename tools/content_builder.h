// Collects all files that the packer makes from the sources in content/, and writes them at the end.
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
    ContentBuilder(std::filesystem::path contentFolder, std::filesystem::path outputFolder);

    const std::filesystem::path contentFolder, outputFolder;
    PackReport report;

    // ---- sources ----

    // A file in content/, or a source that was generated from a weapon's file.
    struct SourceFile {
        // The path in content/ of the file that people edit. For a generated source, this is the weapon's
        // file.
        std::string nameInErrors;
        // The path in content/. A generated source has such a path, too, but no file there.
        std::string pathInContent;
        std::string stem;  // the file name in `pathInContent` without its extension
        std::filesystem::path path;
        const JsonNode* generatedJson = nullptr;  // null for files

        JsonNode Read() const;
    };

    // Returns all sources below a folder: first the generated ones, then the files in the order of their
    // names.
    std::vector<SourceFile> FindSources(const std::string& folder, const std::string& extension) const;

    // Generates sources from the weapons' files. Has to be called before FindSources(), which also returns
    // these sources.
    void GenerateWeaponSources();

    // Calls the function. If the function throws, adds the error to the report, so that the packer goes on
    // and checks the other files, too.
    void RunAndCollectErrors(const std::string& file, const std::function<void()>& function);

    // Reports something that a source refers to, but that doesn't exist. Reports the same text only once.
    void ReportMissing(const std::string& file, int line, const std::string& text);

    // ---- cache ----

    // Returns what `make` returns, from the cache if `make` has been called for the same key before, perhaps
    // in an earlier run. The key is a text that contains everything that the result depends on. Several
    // threads can call this at once, for different keys.
    std::string BuildCached(const std::string& cacheKey, const std::function<std::string()>& make);

    // ---- assets ----

    // An asset. The base class has what a bundle stores: the asset's name, kind and bytes. The members here
    // are only for the packer.
    struct Asset : engine::Bundle::AssetToPack {
        std::string file;  // the source, for error messages
        // Names of the assets that have to be loaded with this one. Any text in the source may be such a
        // name, so there are also texts to which no asset belongs.
        std::set<std::string> possibleDependencies = {};
        bool isInAssetTable = true;  // clients can load the asset by its name alone
    };
    void Add(const std::string& bundle, Asset asset);
    bool HasAsset(const std::string& name) const;
    bool HasBundle(const std::string& name) const { return bundles_.contains(name); }

    // Returns copies of the assets with these names, and of all assets that they refer to.
    std::vector<Asset> CopyWithDependencies(std::set<std::string> names) const;

    struct TextReference {
        std::string file;
        JsonNode id;
    };
    std::vector<TextReference> textReferences;  // the texts that layouts show
    std::set<std::string> icons;                // names of the images in atlases

    // ---- files ----

    // Clients get downloads from the content server. Local files are read by the servers, or come with the
    // program.
    void AddDownload(const std::string& name, std::string bytes) { downloads_[name] = std::move(bytes); }
    void AddLocalFile(const std::string& name, std::string bytes) { localFiles_[name] = std::move(bytes); }

    // Turns the assets into bundles, and adds the lists by which clients find assets and bundles.
    // WriteFiles() writes all of these.
    void PackBundles();
    // Loads all assets as clients do, and reports what the game would log.
    void CheckBundles();
    // Writes the files that have changed, and removes files that are no longer needed. Does nothing if there
    // are errors.
    void WriteFiles();

private:
    const Asset& FindAsset(const std::string& lowerCaseName) const;
    void CopyDependenciesIntoBuiltInBundle();
    void AddAssetTable();
    void AddManifest();
    std::vector<std::string> RequiredBundles(const std::string& bundleName) const;
    std::string AddLineNumber(const std::string& message) const;
    void LoadAllAssets() const;
    void ReportLogMessage(const std::string& message);
    void CheckDownloadSizes();
    void KeepCacheFile(const std::string& fileName);
    void RemoveOldFiles() const;

    std::map<std::string, std::vector<Asset>> bundles_;
    std::map<std::string, std::string> bundleOfAsset_;           // by the asset's name in lower case
    std::map<std::string, std::string> downloads_, localFiles_;  // bytes by name
    std::set<std::string> usedCacheFiles_, reportedMissing_;
    std::vector<GeneratedFile> weaponSources_;
    std::mutex cacheMutex_;  // protects usedCacheFiles_
};

// Hashes of the code that makes assets from sources (kGeneratorHash), and of the code that renders
// screenshots (kRendererHash). They are a part of the cache keys, so that assets are made again when the code
// changes. The build generates both hashes.
extern const char* const kGeneratorHash;
extern const char* const kRendererHash;

// Returns the assets as bundles store them, without the members that only the packer needs.
std::vector<engine::Bundle::AssetToPack> ToStoredAssets(const std::vector<ContentBuilder::Asset>& assets);

// Returns the name by which other layouts include the layout in a source, like "parts/button".
std::string LayoutName(const ContentBuilder::SourceFile& file);

// Adds all texts in a source that may be names of assets or layouts to `names`. The asset that is made from
// the source may need these assets.
void CollectPossibleDependencies(const JsonNode& source, std::set<std::string>& names);

// Returns a table as clients download it: encrypted, and encoded as text.
std::string EncryptTable(const std::string& json);

// Everything from which the synthesiser makes a single sound. Each sound has a definition of its own, so that
// the packer only makes those sounds again whose definition has changed.
struct SoundDefinition {
    std::string file;    // the source, for error messages
    std::string bundle;  // the bundle that gets the sound
    JsonNode name;
    std::string synthesiserInput;  // JSON for the synthesiser, and the key by which the sound is cached
};
std::vector<SoundDefinition> ReadSoundDefinitions(ContentBuilder& builder);

void PackTables(ContentBuilder& builder);
void PackLegalTexts(ContentBuilder& builder);
void PackLayouts(ContentBuilder& builder);
void PackTextures(ContentBuilder& builder);
void PackAtlases(ContentBuilder& builder);
void PackSounds(ContentBuilder& builder);
void PackAnimations(ContentBuilder& builder);
void PackMaterials(ContentBuilder& builder);
void PackFonts(ContentBuilder& builder);

}  // namespace tools
