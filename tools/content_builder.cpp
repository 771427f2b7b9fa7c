#include "tools/content_builder.h"

#include <algorithm>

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

// Returns the line of the value at a path like "children/0/Label/", or of its last parent that exists.
int FindLine(const JsonNode& node, std::string_view path) {
    for (const auto& [key, value] : node.members)
        if (path.starts_with(key + "/")) return FindLine(value, path.substr(key.size() + 1));
    for (std::size_t i = 0; i < node.items.size(); ++i) {
        const std::string index = std::to_string(i);
        if (path.starts_with(index + "/")) return FindLine(node.items[i], path.substr(index.size() + 1));
    }
    return node.line;
}

// Leaves an unchanged file alone, so that it keeps its date.
void WriteIfChanged(const fs::path& file, const std::string& bytes) {
    std::error_code error;
    const bool hasSameSize = fs::file_size(file, error) == bytes.size() && !error;
    if (hasSameSize && engine::ReadFile(file) == bytes) return;
    if (!WriteFile(file, bytes)) throw std::runtime_error("can't write " + file.string());
}

// Returns the row of the asset table by which clients find an asset: its name, and the name and hash of its
// bundle. The keys are those that clients expect: QivABData is the bundle, and LocalData the name of a scene.
std::string AssetRow(const Bundle::PackedAsset& asset, const std::string& bundle, const std::string& hash) {
    const bool isScene = asset.kind == "scene";
    std::string row = "{\"Name\":";
    WriteText(asset.name, row);
    row += ",\"QivABData\":";
    WriteText(bundle, row);
    row += ",\"LocalData\":";
    WriteText(isScene ? asset.name : "", row);
    row += ",\"Manifest\":";
    WriteText(hash, row);
    return row + "}";
}

}  // namespace

ContentBuilder::ContentBuilder(fs::path content, fs::path out)
    : content(std::move(content)), out(std::move(out)) {}

// ---- sources ----

JsonNode ContentBuilder::SourceFile::Read() const {
    return generated ? *generated : ParseSource(name, ReadFile(path));
}

// Returns the sources in a folder. Those that were generated from weapons come first.
std::vector<ContentBuilder::SourceFile> ContentBuilder::Files(const std::string& folder,
                                                              const std::string& extension) const {
    std::vector<SourceFile> files;
    std::error_code ignored;  // the folder may be missing
    for (const auto& entry : fs::recursive_directory_iterator(content / folder, ignored))
        if (entry.is_regular_file() && entry.path().extension() == extension) {
            const std::string name = entry.path().lexically_relative(content);
            files.push_back(
                {.name = name, .virtualPath = name, .stem = entry.path().stem(), .path = entry.path()});
        }
    std::ranges::sort(files, {}, &SourceFile::name);

    std::vector<SourceFile> generated;
    for (const auto& [file, virtualPath, root] : weaponSources_)
        if (virtualPath.starts_with(folder + "/") && virtualPath.ends_with(extension))
            generated.push_back({.name = file,
                                 .virtualPath = virtualPath,
                                 .stem = fs::path(virtualPath).stem(),
                                 .path = {},
                                 .generated = &root});
    files.insert(files.begin(), generated.begin(), generated.end());
    return files;
}

void ContentBuilder::ReadWeapons() {
    const auto onError = [this](const std::string& message) { report.errors.push_back(message); };
    const auto onMissing = [this](const std::string& file, int line, const std::string& text) {
        ReportMissing(file, line, text);
    };
    weaponSources_ = tools::ReadWeapons(content, {onError, onMissing});
}

void ContentBuilder::CollectErrors(const std::string& file, const std::function<void()>& function) {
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
    if (isNew) report.missing.push_back(SourceError(file, line, text).what());
}

// ---- cache ----

// Returns the result for a recipe from the cache, or makes and caches it, because much of what the packer
// makes takes long. The recipe is the cache's key: a text that contains everything that the result depends
// on. Each result is a file that begins with the hash of the rest, because a power cut may have left half a
// file.
std::string ContentBuilder::BuildCached(const std::string& recipe, const std::function<std::string()>& make) {
    constexpr std::size_t kHashSize = 32;
    constexpr const char* kFileFormat = "hash, then what was made ";  // changes when the files' format does
    const std::string fileName = HashHex(kFileFormat + std::string(kGeneratorHash) + recipe);
    {
        const std::lock_guard lock(recipeMutex_);
        usedRecipes_.insert(fileName);  // RemoveOldFiles() keeps these files
    }
    const fs::path file = out / "made" / fileName;
    const auto cached = engine::ReadFile(file);
    if (cached && cached->size() >= kHashSize) {
        std::string result = cached->substr(kHashSize);
        if (cached->starts_with(HashHex(result))) return result;
    }
    std::string result = make();
    constexpr bool kFlush = false;  // not needed: after a power cut, the result can be made again
    WriteFile(file, HashHex(result) + result, kFlush);
    return result;
}

// ---- assets ----

// Adds an asset to a bundle. Throws if its name is taken. Clients find listed assets by their name alone, so
// it has to be unique. Assets that aren't listed may be in several bundles, but only once in each.
void ContentBuilder::Add(const std::string& bundle, PackedAsset asset) {
    const std::string& name = asset.asset.name;
    const auto [existing, isNew] = bundleOfAsset_.emplace(ToLower(name), bundle);
    const std::string& existingBundle = existing->second;
    const bool mayExistTwice = !asset.isListed && existingBundle != bundle;
    if (!isNew && !mayExistTwice)
        throw std::runtime_error("the bundle " + existingBundle + " already has an asset called " + name +
                                 ": choose another name");
    bundles_[bundle].push_back(std::move(asset));
}

bool ContentBuilder::HasAsset(const std::string& name) const {
    return bundleOfAsset_.contains(ToLower(name));
}

// Returns the assets with these names, and all assets that they refer to, directly or through others. Names
// without an asset are skipped.
std::vector<ContentBuilder::PackedAsset> ContentBuilder::WithDependencies(std::set<std::string> names) const {
    std::vector<PackedAsset> result;
    std::set<std::string> visited;
    while (!names.empty()) {
        const std::string name = ToLower(names.extract(names.begin()).value());
        const auto bundle = bundleOfAsset_.find(name);
        if (bundle == bundleOfAsset_.end()) continue;
        const bool isNew = visited.insert(name).second;
        if (!isNew) continue;
        const auto asset = std::ranges::find(bundles_.at(bundle->second), name, [](const PackedAsset& other) {
            return ToLower(other.asset.name);
        });
        names.insert(asset->texts.begin(), asset->texts.end());  // some of them are names of assets
        result.push_back(*asset);
    }
    return result;
}

// ---- bundles ----

// The built-in screens are shown before anything has been downloaded, so the built-in bundle gets copies of
// all assets that they need.
void ContentBuilder::AddBuiltInDependencies() {
    std::vector<PackedAsset>& builtIn = bundles_[kBuiltInBundle];
    // The program uses these itself: the default atlas, font and sounds of buttons.
    std::set<std::string> needed{"atlas_ver2", "dynamicfonttype2", "ui_click", "ui_back", "ui_error"};
    std::set<std::string> existing;
    for (const PackedAsset& asset : builtIn) {
        existing.insert(ToLower(asset.asset.name));
        needed.insert(asset.texts.begin(), asset.texts.end());
    }
    for (PackedAsset& asset : WithDependencies(std::move(needed))) {
        const bool isNew = existing.insert(ToLower(asset.asset.name)).second;
        if (isNew) builtIn.push_back(std::move(asset));
    }
}

// Returns the other bundles that have to be loaded for this one, because its assets refer to assets in them.
// The built-in bundle isn't among them, because it is always loaded.
std::vector<std::string> ContentBuilder::RequiredBundles(const std::string& bundle) const {
    std::set<std::string> required;
    for (const PackedAsset& asset : bundles_.at(bundle))
        for (const std::string& text : asset.texts) {
            const auto found = bundleOfAsset_.find(ToLower(text));
            if (found != bundleOfAsset_.end()) required.insert(found->second);
        }
    required.erase(bundle);
    required.erase(kBuiltInBundle);
    return {required.begin(), required.end()};
}

// Writes each bundle, a manifest that lists which bundles need which others, and a table by which clients
// find the bundle of an asset. The built-in bundle is part of the program, so that clients don't have to find
// it.
void ContentBuilder::WriteBundles() {
    AddBuiltInDependencies();
    Manifest manifest;
    std::string assetRows;  // rows of the table by which clients find the bundle of an asset
    for (const auto& [bundle, assets] : bundles_) {
        std::vector<Bundle::PackedAsset> stored;
        for (const PackedAsset& asset : assets) stored.push_back(asset.asset);
        std::string bytes = Bundle::Write(stored, Bundle::Compression::Deflate);
        if (bundle == kBuiltInBundle) {
            AddLocalFile(kBuiltInFile, std::move(bytes));
            continue;
        }
        manifest.directDependencies[bundle] = RequiredBundles(bundle);
        for (const PackedAsset& asset : assets)
            if (asset.isListed)
                assetRows += (assetRows.empty() ? "\n" : ",\n") +
                             AssetRow(asset.asset, bundle, Bundle::ReadHash(bytes));
        AddServedFile(bundle, std::move(bytes));
    }
    AddServedFile("QivDataTable_Client.json", EncryptTable("[" + assetRows + "\n]"));
    AddServedFile("Android",  // the name under which clients ask for the manifest
                  Bundle::Write({{"AssetBundleManifest", "manifest", manifest.Write()}}));
}

// Adds file and line to a message of the engine about a layout. Such a message begins with the layout's name
// and the path of the wrong value, like "ui_core/shop/children/0/Label/fontSize: not a number".
std::string ContentBuilder::AddLineNumber(const std::string& message) const {
    const std::string path = message.substr(0, message.find(": ")) + "/";  // "ui_core/…/fontSize/"
    for (const SourceFile& file : Files("layouts", ".json")) {
        const std::string layout =
            fs::path(file.virtualPath).lexically_relative("layouts").replace_extension("").string() + "/";
        if (!path.starts_with(layout)) continue;
        const int line = FindLine(file.Read(), path.substr(layout.size()));
        // With the line, the last key of the path is enough: "fontSize: not a number".
        const std::size_t lastKey =
            path.rfind('/', path.size() - 2) + 1;  // the path itself ends with a slash
        return SourceError(file.name, line, message.substr(lastKey)).what();
    }
    return message;
}

// Loads all assets as the game does, because it logs errors that the packer doesn't look for, like a button
// whose action doesn't exist. Served files are those that clients download, and local ones stay with the
// program.
void ContentBuilder::CheckBundles() {
    if (!report.errors.empty()) return;  // errors in sources cause others here, which say nothing new
    std::set<std::string> messages;
    World world([&](const std::string& line) { messages.insert(line); });
    const auto loadAssets = [](const std::shared_ptr<Bundle>& bundle) {
        for (const std::string& asset : bundle->Names()) bundle->Find(asset);
    };
    // The game starts with the built-in bundle alone, so that its assets have to load without the others.
    std::vector<std::shared_ptr<Bundle>> open{Bundle::Open(kBuiltInBundle, local_.at(kBuiltInFile))};
    loadAssets(open[0]);
    for (const auto& [bundle, assets] : bundles_)
        if (bundle != kBuiltInBundle) open.push_back(Bundle::Open(bundle, served_.at(bundle)));
    std::ranges::for_each(open, loadAssets);

    for (const std::string& message : messages) {
        if (message.ends_with("no such layer")) continue;  // only the game itself defines the layers
        const bool isMissingAsset = message.find("no such asset") != message.npos;
        (isMissingAsset ? report.missing : report.errors).push_back(AddLineNumber(message));
    }
}

// ---- files ----

// Writes the packed files. If there are errors, the old files stay, so that the game can still use them.
void ContentBuilder::WriteFiles() {
    const std::size_t maxSize = HttpRequest().maxSize;
    for (const auto& [name, bytes] : served_)
        if (bytes.size() > maxSize)
            report.errors.push_back(
                Format("{0} is too large: it has {1} MB, and clients download at most {2} MB", name,
                       bytes.size() >> 20, maxSize >> 20));
    if (!report.errors.empty()) return;
    report.changed = true;
    for (const auto& [name, bytes] : served_) WriteIfChanged(out / "files" / name, bytes);
    for (const auto& [name, bytes] : local_) WriteIfChanged(out / name, bytes);
    RemoveOldFiles();
}

// Removes served files and cached results that the sources no longer lead to.
void ContentBuilder::RemoveOldFiles() const {
    std::vector<fs::path> oldFiles;
    std::error_code ignored;
    for (const auto& entry : fs::recursive_directory_iterator(out / "files", ignored)) {
        const std::string name = entry.path().lexically_relative(out / "files");
        if (entry.is_regular_file() && !served_.contains(name)) oldFiles.push_back(entry.path());
    }
    for (const auto& entry : fs::directory_iterator(out / "made", ignored))  // the cache
        if (!usedRecipes_.contains(entry.path().filename())) oldFiles.push_back(entry.path());
    for (const auto& file : oldFiles) fs::remove(file, ignored);
}

// Collects the texts of a source, because assets refer to each other by names. The keys "name", "tag" and
// "text" never hold such a name.
void CollectTexts(const JsonNode& source, std::set<std::string>& texts) {
    if (source.kind == JsonNode::Kind::Text) {
        const bool hasPrefix = source.text.starts_with('@');  // "@name" is a reference to a template
        texts.insert(hasPrefix ? source.text.substr(1) : source.text);
    }
    for (const JsonNode& item : source.items) CollectTexts(item, texts);
    for (const auto& [key, value] : source.members)
        if (key != "name" && key != "tag" && key != "text") CollectTexts(value, texts);
}

}  // namespace tools
