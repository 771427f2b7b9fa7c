// Everything that clients find by name in bundles. A file's place says in which bundle.
#include "engine/animation/animation_controller.h"
#include "engine/assets/font.h"
#include "engine/assets/template.h"
#include "engine/core/bytes.h"
#include "tools/atlas.h"
#include "tools/shapes.h"
#include "tools/tokens.h"
#include "tools/workshop.h"

using namespace engine;
namespace fs = std::filesystem;

namespace tools {

namespace {

// "pictures/hud/icon.png" -> "hud"; what lies in no folder of its own goes to `usual`.
std::string BundleOf(const Workshop::File& file, const std::string& usual) {
    const fs::path below = fs::path(file.name).parent_path().lexically_relative(*fs::path(file.name).begin());
    return below == "." ? usual : below.generic_string();
}

// ---- layouts ----

class Layouts {
public:
    explicit Layouts(Workshop& shop) : shop_(shop) {
        const std::string tokens = ReadFile(shop.content / "tokens.json");
        for (const auto& file : shop.Files("shapes", ".json"))
            shop.Try(file.name, [&] { groups_.Add(file.name, ParseSource(file.name, ReadFile(file.path))); });
        for (const auto& file : shop.Files("layouts", ".json"))
            shop.Try(file.name, [&] {
                const std::string name =
                    fs::path(file.name).lexically_relative("layouts").replace_extension("");
                Source layout = ParseSource(file.name, ReplaceTokens(ReadFile(file.path), tokens));
                int meshes = 0;
                AddMeshes(file.name, name, layout, meshes);
                texts_[name] = layout.Json();
                CollectTexts(layout, names_[name]);
            });
    }

    void Pack(const Workshop::File& file) {
        const std::string name = fs::path(file.name).lexically_relative("layouts").replace_extension("");
        const std::string folder = BundleOf(file, "ui_core");
        if (folder == "parts" || folder == "look" || !texts_.contains(name)) return;
        const bool builtIn = folder.starts_with("builtin");
        const bool isScene = folder == "scenes" || folder == "builtin/scenes";
        const std::string bytes =
            Template::Write(name, [&](const std::string& layout) -> std::optional<std::string> {
                const auto text = texts_.find(layout);
                return text == texts_.end() ? std::nullopt : std::optional(text->second);
            });
        Workshop::Piece piece{{file.stem, isScene ? "scene" : "template", bytes}, file.name};
        CollectNames(name, piece.names);
        shop_.Add(builtIn ? "builtin" : isScene ? file.stem : folder, std::move(piece));
    }

private:
    // Puts surfaces in place of "shapes", on this object and on those below.
    void AddMeshes(const std::string& file, const std::string& layout, Source& object, int& count) {
        if (const Source* shapes = object.Find("shapes")) {
            const std::string name = layout + "#" + std::to_string(++count);
            const std::string mesh = MakeMesh(groups_.Expand(file, *shapes)).Write();
            shop_.Add("models", {{name, "mesh", mesh}, file, {}, false});
            Source& renderer = object["MeshRenderer"];
            renderer["mesh"] = Source::OfText(name);
            if (!renderer.Find("materials"))
                renderer["materials"] = Source::OfList({Source::OfText("paint")});
            object.Remove("shapes");
        }
        if (Source* children = object.Find("children") ? &object["children"] : nullptr)
            for (Source& child : children->items) AddMeshes(file, layout, child, count);
    }

    void CollectNames(const std::string& layout, std::set<std::string>& names) const {
        const auto own = names_.find(layout);
        if (own == names_.end()) return;
        for (const std::string& name : own->second)
            if (names.insert(name).second) CollectNames(name, names);  // what it includes
    }

    Workshop& shop_;
    ShapeGroups groups_;
    std::map<std::string, std::string> texts_;
    std::map<std::string, std::set<std::string>> names_;
};

}  // namespace

void PackLayouts(Workshop& shop) {
    Layouts layouts(shop);
    for (const auto& file : shop.Files("layouts", ".json")) shop.Try(file.name, [&] { layouts.Pack(file); });
}

// ---- the others ----

void PackPictures(Workshop& shop) {
    for (const auto& file : shop.Files("pictures", ".png"))
        shop.Try(file.name, [&] {
            shop.Add(BundleOf(file, "textures"), {{file.stem, "texture", ReadFile(file.path)}, file.name});
        });
}

void PackAtlases(Workshop& shop) {
    if (!fs::exists(shop.content / "atlas")) return;
    for (const auto& folder : fs::directory_iterator(shop.content / "atlas"))
        shop.Try("atlas", [&] {
            const std::string name = folder.path().filename();
            const auto sources = ReadAtlas(folder);
            std::string recipe = name;
            for (const AtlasSource& source : sources) recipe += source.pictures.Json();
            const std::string made = shop.Once(recipe, [&] {
                const Atlas atlas = MakeAtlas(name, sources);
                ByteWriter out;
                out.PutText(atlas.texture->ToPng());
                out.PutText(Template::Write(name, [&](const std::string&) { return atlas.layout; }));
                return out.bytes;
            });
            ByteReader in(made);
            shop.Add("ui_core",
                     {{name + "_picture", "texture", std::string(in.TakeText())}, "atlas/" + name});
            shop.Add("ui_core",
                     {{name, "template", std::string(in.TakeText())}, "atlas/" + name, {name + "_material"}});
        });
}

void PackMaterials(Workshop& shop) {
    for (const auto& file : shop.Files("materials", ".json"))
        shop.Try(file.name, [&] {
            for (const auto& [name, material] : ParseSource(file.name, ReadFile(file.path)).members) {
                Workshop::Piece piece{{name, "material", material.Json()}, file.name};
                CollectTexts(material, piece.names);
                shop.Add(file.stem, std::move(piece));
            }
        });
}

// Controllers, clips and what lays other clips over a controller: bundles hold them as they are written.
void PackAnimations(Workshop& shop) {
    for (const auto& file : shop.Files("animation", ".json"))
        shop.Try(file.name, [&] {
            const Source source = ParseSource(file.name, ReadFile(file.path));
            const char* kind = source.Find("layers") ? "controller"
                               : source.Find("base") ? "override"
                                                     : "clips";
            Workshop::Piece piece{{file.stem, kind, source.Json()}, file.name};
            try {
                if (source.Find("layers"))
                    StateMachine::Read(piece.asset.bytes);
                else if (!source.Find("base"))
                    ClipSet::Read(piece.asset.bytes);
            } catch (const JsonError& error) {
                throw SourceError(file.name, 1, error.what());
            }
            CollectTexts(source, piece.names);
            shop.Add(BundleOf(file, "anim"), std::move(piece));
        });
}

void PackFonts(Workshop& shop) {
    const fs::path folder = "/usr/share";  // where Debian's packages put them
    const auto file = shop.content / "fonts.json";
    if (!fs::exists(file)) return;
    shop.Try("fonts.json", [&] {
        for (const auto& [name, font] : ParseSource("fonts.json", ReadFile(file)).members) {
            const auto letters = [&](const char* kind) {
                const std::string path = font.Text(kind);
                return path.empty() ? "" : ReadFile(folder / path);
            };
            const std::string fallback = font.Text("fallback");
            shop.Add("fonts", {{name, "font", Font::Write(letters("regular"), letters("bold"), fallback)},
                               "fonts.json"});
        }
    });
}

}  // namespace tools
