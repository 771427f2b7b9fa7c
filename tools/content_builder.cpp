#include "tools/content_builder.h"

#include <algorithm>
#include <optional>

#include "engine/assets/manifest.h"
#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/net/http.h"
#include "engine/scene/world.h"

using namespace engine;
namespace fs = std::filesystem;

namespace tools {

namespace {

constexpr const char* kBuiltInBundle = "builtin";
constexpr const char* kBuiltInFile = "builtin.bundle";
constexpr const char* kDownloadFolder = "files";  // what clients can download
constexpr const char* kCacheFolder = "made";

// Returns the line of the value at a path like "children/0/Label/". If the value is missing, returns the line
// of the innermost object around it that exists.
int FindLine(const JsonNode& node, std::string_view path) {
    for (const auto& [key, value] : node.members)
        if (path.starts_with(key + "/")) return FindLine(value, path.substr(key.size() + 1));
    for (std::size_t i = 0; i < node.items.size(); ++i) {
        const std::string index = std::to_string(i);
        if (path.starts_with(index + "/")) return FindLine(node.items[i], path.substr(index.size() + 1));
    }
    return node.line;
}

// Writes a file, unless the file has these bytes already. So an unchanged file keeps its date.
void WriteIfChanged(const fs::path& file, const std::string& bytes) {
    std::error_code error;
    const bool hasSameSize = fs::file_size(file, error) == bytes.size() && !error;
    if (hasSameSize && engine::ReadFile(file) == bytes) return;
    if (!WriteFile(file, bytes)) throw std::runtime_error("can't write " + file.string());
}

// Returns the row of the asset table by which clients find an asset: its name, and the name and hash of its
// bundle. Clients expect the bundle's name under the key QivABData. For a scene, the key LocalData repeats
// the asset's name. For other assets, LocalData is empty.
std::string AssetRow(const Bundle::AssetToPack& asset, const std::string& bundle, const std::string& hash) {
    const bool isScene = asset.kind == "scene";
    std::string row = "{\"Name\":";
    WriteJsonString(asset.name, row);
    row += ",\"QivABData\":";
    WriteJsonString(bundle, row);
    row += ",\"LocalData\":";
    WriteJsonString(isScene ? asset.name : "", row);
    row += ",\"Manifest\":";
    WriteJsonString(hash, row);
    return row + "}";
}

}  // namespace

ContentBuilder::ContentBuilder(fs::path contentFolder, fs::path outputFolder)
    : contentFolder(std::move(contentFolder)), outputFolder(std::move(outputFolder)) {}

// ---- sources ----

namespace {

// Returns all files below a folder that have the given extension, sorted by their paths.
std::vector<ContentBuilder::SourceFile> FindSourceFiles(const fs::path& contentFolder,
                                                        const std::string& folder,
                                                        const std::string& extension) {
    std::vector<ContentBuilder::SourceFile> files;
    std::error_code ignored;  // the folder may be missing
    for (const auto& entry : fs::recursive_directory_iterator(contentFolder / folder, ignored))
        if (entry.is_regular_file() && entry.path().extension() == extension) {
            const std::string pathInContent = entry.path().lexically_relative(contentFolder);
            files.push_back({.nameInErrors = pathInContent,
                             .pathInContent = pathInContent,
                             .stem = entry.path().stem(),
                             .path = entry.path()});
        }
    // The order in a folder is arbitrary, but a table's rows can refer to rows of earlier files.
    std::ranges::sort(files, {}, &ContentBuilder::SourceFile::pathInContent);
    return files;
}

// Returns the generated sources that belong to a folder. The packer generates them from the weapons' files,
// and they exist only in memory. The result points to the JSON in `sources`, which has to live longer.
std::vector<ContentBuilder::SourceFile> SelectGeneratedSources(const std::vector<GeneratedFile>& sources,
                                                               const std::string& folder,
                                                               const std::string& extension) {
    std::vector<ContentBuilder::SourceFile> selected;
    for (const auto& [weaponFile, pathInContent, json] : sources) {
        const bool isInFolder = pathInContent.starts_with(folder + "/");
        if (isInFolder && pathInContent.ends_with(extension))
            selected.push_back({.nameInErrors = weaponFile,  // the file that people can edit
                                .pathInContent = pathInContent,
                                .stem = fs::path(pathInContent).stem(),
                                .path = {},
                                .generatedJson = &json});
    }
    return selected;
}

}  // namespace

std::vector<Bundle::AssetToPack> ToStoredAssets(const std::vector<ContentBuilder::Asset>& assets) {
    return {assets.begin(), assets.end()};
}

std::string LayoutName(const ContentBuilder::SourceFile& file) {
    return fs::path(file.pathInContent).lexically_relative("layouts").replace_extension("");
}

JsonNode ContentBuilder::SourceFile::Read() const {
    return generatedJson ? *generatedJson : ParseSource(nameInErrors, ReadFile(path));
}

// Returns the sources in a folder. Sources that were generated from weapons come first, because the rows in a
// table's file can copy columns from generated rows, which must have been read by then.
std::vector<ContentBuilder::SourceFile> ContentBuilder::FindSources(const std::string& folder,
                                                                    const std::string& extension) const {
    std::vector<SourceFile> sources = SelectGeneratedSources(weaponSources_, folder, extension);
    std::ranges::move(FindSourceFiles(contentFolder, folder, extension), std::back_inserter(sources));
    return sources;
}

void ContentBuilder::GenerateWeaponSources() {
    const auto onError = [this](const std::string& message) { report.errors.push_back(message); };
    const auto onMissingKey = [this](const std::string& file, int line, const std::string& text) {
        ReportMissing(file, line, text);
    };
    weaponSources_ = tools::GenerateWeaponFiles(contentFolder, {onError, onMissingKey});
}

void ContentBuilder::RunAndCollectErrors(const std::string& file, const std::function<void()>& function) {
    try {
        function();
    } catch (const SourceError& error) {
        report.errors.push_back(error.what());
    } catch (const std::exception& error) {
        report.errors.push_back(file + ": " + error.what());
    }
}

void ContentBuilder::ReportMissing(const std::string& file, int line, const std::string& text) {
    const bool isNew = reportedMissing_.insert(text).second;
    if (isNew) report.warnings.push_back(SourceError(file, line, text).what());
}

// ---- cache ----

namespace {

// Writes a result into a cached file, after a hash by which ReadCachedResult() recognises damaged files.
void WriteCachedResult(const fs::path& file, const std::string& result) {
    constexpr bool kFlush = false;  // not needed: after a power cut, the result can be made again
    WriteFile(file, HashHex(result) + result, kFlush);
}

// Reads a file of WriteCachedResult(). Returns null if there is no such file, or if its hash is wrong,
// because a power cut may have left half a file.
std::optional<std::string> ReadCachedResult(const fs::path& file) {
    constexpr std::size_t kHashSize = 32;
    const auto cached = engine::ReadFile(file);
    if (!cached || cached->size() < kHashSize) return std::nullopt;
    std::string result = cached->substr(kHashSize);
    if (!cached->starts_with(HashHex(result))) return std::nullopt;
    return result;
}

// Returns the name of the file that caches the result for a key. The name also depends on the code of the
// generators (CMakeLists.txt lists them as `generators`), so that a change of that code gives all results new
// files, and no old result is used.
std::string CacheFileName(const std::string& cacheKey) {
    // Change this text whenever the format of the cached files changes, for the same reason.
    constexpr const char* kCacheFormat = "hash, then what was made ";
    return HashHex(std::string(kCacheFormat) + kGeneratorHash + cacheKey);
}

}  // namespace

// Returns the result for a key from the cache, or makes and caches it, because many results take long to
// make. The key contains everything from which the result is made, like the source of an image. If the result
// also depends on code outside the generators, the key needs a version, like "ground 2", which has to be
// raised when that code changes.
std::string ContentBuilder::BuildCached(const std::string& cacheKey,
                                        const std::function<std::string()>& make) {
    const std::string fileName = CacheFileName(cacheKey);
    KeepCacheFile(fileName);
    const fs::path file = outputFolder / kCacheFolder / fileName;
    if (auto cachedResult = ReadCachedResult(file)) return std::move(*cachedResult);
    std::string result = make();
    WriteCachedResult(file, result);
    return result;
}

// Prevents RemoveOldFiles() from removing a file of the cache.
void ContentBuilder::KeepCacheFile(const std::string& fileName) {
    const std::lock_guard lock(cacheMutex_);
    usedCacheFiles_.insert(fileName);
}

// ---- assets ----

// Adds an asset to a bundle. Throws if the name of the asset is taken. Clients find the assets in the asset
// table by their names alone, so these names have to be unique. An asset that isn't in the table, like a
// mesh, may be in several bundles, but only once in each.
void ContentBuilder::Add(const std::string& bundle, Asset asset) {
    const std::string& name = asset.name;
    const auto [existing, isNew] = bundleOfAsset_.emplace(ToLower(name), bundle);
    const std::string& existingBundle = existing->second;
    const bool mayExistTwice = !asset.isInAssetTable && existingBundle != bundle;
    if (!isNew && !mayExistTwice)
        throw std::runtime_error("the bundle " + existingBundle + " already has an asset called " + name +
                                 ": choose another name");
    bundles_[bundle].push_back(std::move(asset));
}

bool ContentBuilder::HasAsset(const std::string& name) const {
    return bundleOfAsset_.contains(ToLower(name));
}

// Returns an asset that exists. The name has to be in lower case.
const ContentBuilder::Asset& ContentBuilder::FindAsset(const std::string& lowerCaseName) const {
    const std::vector<Asset>& assetsOfBundle = bundles_.at(bundleOfAsset_.at(lowerCaseName));
    return *std::ranges::find(assetsOfBundle, lowerCaseName,
                              [](const Asset& asset) { return ToLower(asset.name); });
}

// Returns copies of the assets with these names, and of all assets that they need, directly or through
// others. Skips names without an asset, because `Asset::possibleDependencies` also has texts that name no
// asset. Upper and lower case don't matter in the names of assets.
std::vector<ContentBuilder::Asset> ContentBuilder::CopyWithDependencies(std::set<std::string> names) const {
    std::vector<Asset> result;
    std::set<std::string> pending = std::move(names), visited;
    while (!pending.empty()) {
        const std::string name = ToLower(*pending.begin());
        pending.erase(pending.begin());
        if (!bundleOfAsset_.contains(name)) continue;
        const bool isNew = visited.insert(name).second;
        if (!isNew) continue;
        const Asset& asset = FindAsset(name);
        pending.insert(asset.possibleDependencies.begin(), asset.possibleDependencies.end());
        result.push_back(asset);
    }
    return result;
}

// ---- bundles ----

namespace {

// Returns the names of the assets that the program needs before it has downloaded anything: those that it
// uses itself, and those to which the built-in assets refer.
std::set<std::string> FindNamesNeededAtStart(const std::vector<ContentBuilder::Asset>& builtInAssets) {
    constexpr const char *kDefaultAtlas = "atlas_ver2", *kDefaultFont = "dynamicfonttype2";
    constexpr const char *kClickSound = "ui_click", *kBackSound = "ui_back", *kErrorSound = "ui_error";
    std::set<std::string> names{kDefaultAtlas, kDefaultFont, kClickSound, kBackSound, kErrorSound};
    for (const ContentBuilder::Asset& asset : builtInAssets)
        names.insert(asset.possibleDependencies.begin(), asset.possibleDependencies.end());
    return names;
}

}  // namespace

// The built-in screens are shown before anything has been downloaded, so the built-in bundle gets copies of
// all assets that they need.
void ContentBuilder::CopyDependenciesIntoBuiltInBundle() {
    std::vector<Asset>& builtIn = bundles_[kBuiltInBundle];
    std::set<std::string> builtInNames;  // in lower case
    for (const Asset& asset : builtIn) builtInNames.insert(ToLower(asset.name));
    for (Asset& asset : CopyWithDependencies(FindNamesNeededAtStart(builtIn)))
        if (!builtInNames.contains(ToLower(asset.name))) builtIn.push_back(std::move(asset));
}

// Returns the other bundles that clients have to load together with a bundle, because its assets refer to
// assets in them. Leaves out the built-in bundle, because that is always loaded.
std::vector<std::string> ContentBuilder::RequiredBundles(const std::string& bundleName) const {
    std::set<std::string> required;
    for (const Asset& asset : bundles_.at(bundleName))
        for (const std::string& name : asset.possibleDependencies) {
            const auto found = bundleOfAsset_.find(ToLower(name));
            if (found != bundleOfAsset_.end()) required.insert(found->second);
        }
    required.erase(bundleName);
    required.erase(kBuiltInBundle);
    return {required.begin(), required.end()};
}

// Makes a file from each bundle, and adds the asset table and the manifest, by which clients find and load
// the bundles. WriteFiles() writes all these files later.
void ContentBuilder::PackBundles() {
    CopyDependenciesIntoBuiltInBundle();
    for (const auto& [bundle, assets] : bundles_) {
        std::string bytes = Bundle::Write(ToStoredAssets(assets), Bundle::Compression::Deflate);
        if (bundle == kBuiltInBundle)  // part of the program, so clients don't download this bundle
            AddLocalFile(kBuiltInFile, std::move(bytes));
        else
            AddDownload(bundle, std::move(bytes));
    }
    AddAssetTable();
    AddManifest();
}

// Adds the table by which clients find the bundle of an asset. The table leaves out meshes and other assets
// that clients only load as parts of another asset.
void ContentBuilder::AddAssetTable() {
    constexpr const char* kAssetTableFile = "QivDataTable_Client.json";  // the name that clients ask for
    std::string rows;
    for (const auto& [bundle, assets] : bundles_) {
        if (bundle == kBuiltInBundle) continue;
        const std::string hash = Bundle::ReadHash(downloads_.at(bundle));
        for (const Asset& asset : assets)
            if (asset.isInAssetTable) rows += (rows.empty() ? "\n" : ",\n") + AssetRow(asset, bundle, hash);
    }
    AddDownload(kAssetTableFile, EncryptTable("[" + rows + "\n]"));
}

// Adds the manifest, which lists for each bundle the other bundles that clients have to load with it.
void ContentBuilder::AddManifest() {
    constexpr const char* kManifestFile = "Android";  // the name that clients ask for
    Manifest manifest;
    for (const auto& [bundle, assets] : bundles_)
        if (bundle != kBuiltInBundle) manifest.directDependencies[bundle] = RequiredBundles(bundle);
    AddDownload(kManifestFile, Bundle::Write({{"AssetBundleManifest", "manifest", manifest.Write()}}));
}

// Adds file and line to a message of the engine about a layout. The message begins with the layout's name and
// the path of the wrong value, like "ui_core/shop/children/0/Label/fontSize: not a number".
std::string ContentBuilder::AddLineNumber(const std::string& message) const {
    const std::string valuePath = message.substr(0, message.find(": "));  // "ui_core/…/fontSize"
    for (const SourceFile& file : FindSources("layouts", ".json")) {
        const std::string layoutPrefix = LayoutName(file) + "/";
        if (!(valuePath + "/").starts_with(layoutPrefix)) continue;
        const int line = FindLine(file.Read(), (valuePath + "/").substr(layoutPrefix.size()));
        // With the line, the last key of the path is enough: "fontSize: not a number".
        const std::string shortMessage = message.substr(valuePath.rfind('/') + 1);
        return SourceError(file.nameInErrors, line, shortMessage).what();
    }
    return message;
}

// Loads all assets as the game does. Loads the built-in assets before the other bundles are open, because the
// game starts with the built-in bundle alone.
void ContentBuilder::LoadAllAssets() const {
    const auto loadAssets = [](const std::shared_ptr<Bundle>& bundle) {
        for (const std::string& asset : bundle->Names()) bundle->Find(asset);
    };
    std::vector<std::shared_ptr<Bundle>> openBundles{
        Bundle::Open(kBuiltInBundle, localFiles_.at(kBuiltInFile))};
    loadAssets(openBundles[0]);
    for (const auto& [bundle, assets] : bundles_)
        if (bundle != kBuiltInBundle) openBundles.push_back(Bundle::Open(bundle, downloads_.at(bundle)));
    std::ranges::for_each(openBundles, loadAssets);
}

// Adds a message that the engine has logged to the report: to the warnings if an asset is missing, otherwise
// to the errors.
void ContentBuilder::ReportLogMessage(const std::string& message) {
    // The packer doesn't know the layers, which the game defines, so this message is no error in the content.
    if (message.ends_with("no such layer")) return;
    const bool isMissingAsset = message.find("no such asset") != message.npos;
    (isMissingAsset ? report.warnings : report.errors).push_back(AddLineNumber(message));
}

// Loads all assets, because the engine then logs errors that the packer doesn't look for, like a button whose
// action doesn't exist.
void ContentBuilder::CheckBundles() {
    // Errors that were found earlier would cause further errors here, which say nothing new.
    if (!report.errors.empty()) return;
    std::set<std::string> messages;  // each only once
    // The engine sends its messages to the World that exists at the moment.
    const World world([&](const std::string& line) { messages.insert(line); });
    LoadAllAssets();
    for (const std::string& message : messages) ReportLogMessage(message);
}

// ---- files ----

// Reports downloads that are larger than what clients accept.
void ContentBuilder::CheckDownloadSizes() {
    const std::size_t maxDownloadSize = HttpRequest().maxSize;  // bytes; clients use this default
    for (const auto& [name, bytes] : downloads_)
        if (bytes.size() > maxDownloadSize)
            report.errors.push_back(
                Format("{0} is too large: it has {1} MB, and clients download at most {2} MB", name,
                       bytes.size() >> 20, maxDownloadSize >> 20));
}

// Writes the packed files. If there are errors, the old files stay, so that the game can still use them.
void ContentBuilder::WriteFiles() {
    CheckDownloadSizes();
    if (!report.errors.empty()) return;
    report.hasPacked = true;  // even if all files are the same as before
    for (const auto& [name, bytes] : downloads_) WriteIfChanged(outputFolder / kDownloadFolder / name, bytes);
    for (const auto& [name, bytes] : localFiles_) WriteIfChanged(outputFolder / name, bytes);
    RemoveOldFiles();
}

// Removes old downloads, and cached results that this run hasn't used.
void ContentBuilder::RemoveOldFiles() const {
    std::vector<fs::path> oldFiles;
    std::error_code ignored;
    for (const auto& entry : fs::recursive_directory_iterator(outputFolder / kDownloadFolder, ignored)) {
        const std::string name = entry.path().lexically_relative(outputFolder / kDownloadFolder);
        if (entry.is_regular_file() && !downloads_.contains(name)) oldFiles.push_back(entry.path());
    }
    for (const auto& entry : fs::directory_iterator(outputFolder / kCacheFolder, ignored))
        if (!usedCacheFiles_.contains(entry.path().filename())) oldFiles.push_back(entry.path());
    for (const auto& file : oldFiles) fs::remove(file, ignored);
}

// Collects all texts in a source that may be names of other assets. The packer uses these texts to find the
// assets that the source's asset needs. The keys "name", "tag" and "text" never hold the name of an asset.
void CollectPossibleDependencies(const JsonNode& source, std::set<std::string>& names) {
    if (source.kind == JsonNode::Kind::Text) {
        const bool hasPrefix = source.text.starts_with('@');  // "@name" is a reference to a layout
        names.insert(hasPrefix ? source.text.substr(1) : source.text);
    }
    for (const JsonNode& item : source.items) CollectPossibleDependencies(item, names);
    for (const auto& [key, value] : source.members)
        if (key != "name" && key != "tag" && key != "text") CollectPossibleDependencies(value, names);
}

}  // namespace tools
