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

constexpr const char* kBuiltIn = "builtin";
constexpr const char* kBuiltInFile = "builtin.bundle";

// The line of what "children/0/Label/" leads to, or of the last part of that which is there.
int LineOf(const JsonNode& source, std::string_view path) {
    const auto leadsTo = [&](const std::string& key) { return path.starts_with(key + "/"); };
    for (const auto& [key, value] : source.members)
        if (leadsTo(key)) return LineOf(value, path.substr(key.size() + 1));
    for (std::size_t i = 0; i < source.items.size(); ++i)
        if (const std::string key = std::to_string(i); leadsTo(key))
            return LineOf(source.items[i], path.substr(key.size() + 1));
    return source.line;
}

void WriteChanged(const fs::path& file, const std::string& bytes) {
    std::error_code none;
    if (fs::file_size(file, none) == bytes.size() && !none && engine::ReadFile(file) == bytes) return;
    if (!WriteFile(file, bytes)) throw std::runtime_error(file.string() + " can't be written");
}

}  // namespace

ContentBuilder::ContentBuilder(fs::path content, fs::path out)
    : content(std::move(content)), out(std::move(out)) {}

std::vector<ContentBuilder::File> ContentBuilder::Files(const std::string& folder,
                                                        const std::string& ending) const {
    std::vector<File> files;
    std::error_code none;
    for (const auto& entry : fs::recursive_directory_iterator(content / folder, none))
        if (entry.is_regular_file() && entry.path().extension() == ending) {
            const std::string name = entry.path().lexically_relative(content);
            files.push_back({name, name, entry.path().stem(), entry.path()});
        }
    std::sort(files.begin(), files.end(), [](const File& a, const File& b) { return a.name < b.name; });
    std::vector<File> weapons;
    for (const SourcePart& part : weapons_)
        if (part.virtualPath.starts_with(folder + "/") && part.virtualPath.ends_with(ending))
            weapons.push_back(
                {part.file, part.virtualPath, fs::path(part.virtualPath).stem(), {}, &part.source});
    files.insert(files.begin(), weapons.begin(), weapons.end());
    return files;
}

JsonNode ContentBuilder::File::Read() const { return part ? *part : ParseSource(name, ReadFile(path)); }

void ContentBuilder::ReadWeapons() {
    weapons_ =
        tools::ReadWeapons(content, {[this](const std::string& mistake) { report.errors.push_back(mistake); },
                                     [this](const std::string& file, int line, const std::string& text) {
                                         ReportMissing(file, line, text);
                                     }});
}

void ContentBuilder::CollectErrors(const std::string& file, const std::function<void()>& work) {
    try {
        work();
    } catch (const SourceError& error) {
        report.errors.push_back(error.what());
    } catch (const std::exception& error) {
        report.errors.push_back(file + ": " + error.what());
    }
}

void ContentBuilder::ReportMissing(const std::string& file, int line, const std::string& text) {
    if (!missed_.insert(text).second) return;
    report.missing.push_back(SourceError(file, line, text).what());
}

std::string ContentBuilder::BuildCached(const std::string& recipe, const std::function<std::string()>& make) {
    const std::string name = HashOf("hash, then what was made " + std::string(kMaker) + recipe);
    {
        const std::lock_guard lock(recipes_);
        usedRecipes_.insert(name);
    }
    const fs::path file = out / "made" / name;
    constexpr std::size_t kHash = 32;  // before what was made: a power cut may have left half of it
    if (const auto kept = engine::ReadFile(file); kept && kept->size() >= kHash)
        if (std::string made = kept->substr(kHash); kept->starts_with(HashOf(made))) return made;
    std::string made = make();
    WriteFile(file, HashOf(made) + made, false);  // it can be made again
    return made;
}

void ContentBuilder::Add(const std::string& bundle, PackedAsset piece) {
    const auto [other, isNew] = bundleOf_.emplace(ToLower(piece.asset.name), bundle);
    if (!isNew && (piece.listed || other->second == bundle))
        throw std::runtime_error("there is another asset called " + piece.asset.name + ", in " +
                                 other->second);
    bundles_[bundle].push_back(std::move(piece));
}

bool ContentBuilder::HasAsset(const std::string& name) const { return bundleOf_.contains(ToLower(name)); }

std::vector<ContentBuilder::PackedAsset> ContentBuilder::WithDependencies(std::set<std::string> names) const {
    std::vector<PackedAsset> all;
    std::set<std::string> known;
    while (!names.empty()) {
        const std::string name = ToLower(names.extract(names.begin()).value());
        const auto bundle = bundleOf_.find(name);
        if (bundle == bundleOf_.end() || !known.insert(name).second) continue;
        const auto& pieces = bundles_.at(bundle->second);
        const auto piece = std::ranges::find_if(
            pieces, [&](const PackedAsset& other) { return ToLower(other.asset.name) == name; });
        names.insert(piece->names.begin(), piece->names.end());
        all.push_back(*piece);
    }
    return all;
}

// Screens that come with the program show before anything is downloaded, so what they name comes with them.
void ContentBuilder::CompleteBuiltIn() {
    std::vector<PackedAsset>& all = bundles_[kBuiltIn];
    std::set<std::string> here, asked{"atlas_ver2", "dynamicfonttype2", "ui_click", "ui_back",
                                      "ui_error"};  // of all letters, pictures and buttons
    for (const PackedAsset& piece : all) {
        here.insert(ToLower(piece.asset.name));
        asked.insert(piece.names.begin(), piece.names.end());
    }
    for (PackedAsset& piece : WithDependencies(std::move(asked)))
        if (here.insert(ToLower(piece.asset.name)).second) all.push_back(std::move(piece));
}

void ContentBuilder::WriteBundles() {
    CompleteBuiltIn();
    Manifest manifest;
    std::string map = "[";
    for (const auto& [bundle, pieces] : bundles_) {
        std::vector<Bundle::Stored> assets;
        std::set<std::string> needs;
        for (const PackedAsset& piece : pieces) {
            assets.push_back(piece.asset);
            for (const std::string& name : piece.names)
                if (const auto found = bundleOf_.find(ToLower(name)); found != bundleOf_.end())
                    needs.insert(found->second);
        }
        std::string bytes = Bundle::Write(assets, Bundle::Compression::Deflate);
        if (bundle == kBuiltIn) {
            Keep(kBuiltInFile, std::move(bytes));
            continue;
        }
        needs.erase(bundle);
        needs.erase(kBuiltIn);
        manifest.needs[bundle] = {needs.begin(), needs.end()};
        for (const PackedAsset& piece : pieces) {
            if (!piece.listed) continue;
            map += map.size() > 1 ? ",\n{" : "\n{";
            const bool isScene = piece.asset.kind == "scene";
            const std::pair<const char*, std::string> columns[] = {
                {"\"Name\":", piece.asset.name},
                {",\"QivABData\":", bundle},
                {",\"LocalData\":", isScene ? piece.asset.name : ""},
                {",\"Manifest\":", Bundle::HashIn(bytes)}};
            for (const auto& [key, value] : columns) WriteText(value, map += key);
            map += '}';
        }
        Serve(bundle, std::move(bytes));
    }
    Serve("QivDataTable_Client.json", EncryptTable(map + "\n]"));
    Serve("Android", Bundle::Write({{"AssetBundleManifest", "manifest", manifest.Write()}}));
}

// In a log, a line about a layout begins with its name and the way to what is wrong.
std::string ContentBuilder::WithPlace(const std::string& line) const {
    const std::string way = line.substr(0, line.find(": ")) + "/";
    for (const File& file : Files("layouts", ".json")) {
        const std::string name =
            fs::path(file.virtualPath).lexically_relative("layouts").replace_extension("");
        if (!way.starts_with(name + "/")) continue;
        const int number = LineOf(file.Read(), way.substr(name.size() + 1));
        return SourceError(file.name, number, line.substr(way.rfind('/', way.size() - 2) + 1)).what();
    }
    return line;
}

void ContentBuilder::OpenBundles() {
    if (!report.errors.empty()) return;  // they would be said again, by all who need what is wrong
    std::set<std::string> log;
    World world([&](const std::string& line) { log.insert(line); });
    std::vector<std::shared_ptr<Bundle>> open{Bundle::Open(kBuiltIn, kept_.at(kBuiltInFile))};
    const auto readAll = [](const std::shared_ptr<Bundle>& bundle) {
        for (const std::string& asset : bundle->Names()) bundle->Find(asset);
    };
    readAll(open[0]);  // before there are others, as when the game starts
    for (const auto& [bundle, pieces] : bundles_)
        if (bundle != kBuiltIn) open.push_back(Bundle::Open(bundle, served_.at(bundle)));
    std::ranges::for_each(open, readAll);
    for (const std::string& line : log) {
        if (line.ends_with("no such layer")) continue;  // the game itself names them
        const bool isMissing = line.find("no such asset") != line.npos;
        (isMissing ? report.missing : report.errors).push_back(WithPlace(line));
    }
}

void ContentBuilder::WriteFiles() {
    const std::size_t maxSize = HttpRequest().maxSize;
    for (const auto& [name, bytes] : served_)
        if (bytes.size() > maxSize)
            report.errors.push_back(
                Format("{0} has {1} MB, and players can't load more than {2} in one file", name,
                       bytes.size() >> 20, maxSize >> 20));
    if (!report.errors.empty()) return;
    report.changed = true;
    for (const auto& [name, bytes] : served_) WriteChanged(out / "files" / name, bytes);
    for (const auto& [name, bytes] : kept_) WriteChanged(out / name, bytes);

    std::error_code none;
    std::vector<fs::path> old;
    for (const auto& entry : fs::recursive_directory_iterator(out / "files", none))
        if (entry.is_regular_file() &&
            !served_.contains(entry.path().lexically_relative(out / "files").string()))
            old.push_back(entry.path());
    for (const auto& entry : fs::directory_iterator(out / "made", none))
        if (!usedRecipes_.contains(entry.path().filename())) old.push_back(entry.path());
    for (const auto& file : old) fs::remove(file, none);
}

void CollectTexts(const JsonNode& value, std::set<std::string>& texts) {
    if (value.kind == JsonNode::Kind::Text)
        texts.insert(value.text.starts_with('@') ? value.text.substr(1) : value.text);
    for (const JsonNode& item : value.items) CollectTexts(item, texts);
    for (const auto& [key, member] : value.members)
        if (key != "name" && key != "tag" && key != "text") CollectTexts(member, texts);
}

}  // namespace tools
