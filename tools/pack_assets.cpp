// Everything that clients find by name in bundles. A file's place says in which bundle.
#include "engine/animation/animation_controller.h"
#include "engine/assets/font.h"
#include "engine/assets/material.h"
#include "engine/assets/template.h"
#include "engine/core/bytes.h"
#include "engine/core/cipher.h"
#include "engine/ui/drawing/glyph_atlas.h"
#include "tools/atlas.h"
#include "tools/content_builder.h"
#include "tools/nav_mesh_builder.h"
#include "tools/offscreen_renderer.h"
#include "tools/shapes.h"
#include "tools/tokens.h"

using namespace engine;
namespace fs = std::filesystem;

namespace tools {

namespace {

// "pictures/hud/icon.png" -> "hud"; what lies in no folder of its own goes to `usual`.
std::string BundleOf(const ContentBuilder::File& file, const std::string& usual) {
    const fs::path below =
        fs::path(file.virtualPath).parent_path().lexically_relative(*fs::path(file.virtualPath).begin());
    return below == "." ? usual : below.generic_string();
}

// ---- layouts ----

class Layouts {
public:
    explicit Layouts(ContentBuilder& shop) : shop_(shop) {
        const JsonNode tokens = ParseSource("tokens.json", ReadFile(shop.content / "tokens.json"));
        for (const auto& file : shop.Files("shapes", ".json"))
            shop.CollectErrors(file.name, [&] { groups_.Add(file.name, file.Read()); });
        for (const auto& file : shop.Files("photos", ".json"))
            shop.CollectErrors(file.name, [&] { ReadPhotos(file); });
        for (const auto& file : shop.Files("layouts", ".json"))
            shop.CollectErrors(file.name, [&] {
                const std::string name =
                    fs::path(file.virtualPath).lexically_relative("layouts").replace_extension("");
                JsonNode layout = file.Read();
                ReplaceTokens(file.name, layout, tokens);
                AddMeshes(file.name, layout);
                Note(file.name, layout, includes_[name]);
                texts_[name] = layout.Json();
                CollectTexts(layout, names_[name]);
            });
    }

    void Pack(const ContentBuilder::File& file) {
        const std::string name =
            fs::path(file.virtualPath).lexically_relative("layouts").replace_extension("");
        const std::string folder = BundleOf(file, "ui_core");
        if (folder.starts_with("parts") || folder == "look" || !texts_.contains(name)) return;
        for (const JsonNode& include : includes_[name])
            if (!texts_.contains(include.text))
                throw SourceError(file.name, include.line, "no layout is called " + include.text);
        const bool builtIn = folder.starts_with("builtin");
        const bool isScene = folder == "scenes" || folder == "builtin/scenes";
        const std::string bytes = WriteTemplate(name);
        ContentBuilder::PackedAsset piece{{file.stem, isScene ? "scene" : "template", bytes}, file.name};
        CollectNames(name, piece.names);
        const std::string ground = file.stem + "_ground";  // of a map that asks for it, see NavGround
        if (isScene && piece.names.contains(ground)) {
            const std::string mesh =
                shop_.BuildCached("ground 2" + bytes, [&] { return BuildNavMesh(bytes); });
            shop_.Add(file.stem, {{ground, "ground", mesh}, file.name, {}, false});
        }
        shop_.Add(builtIn ? "builtin" : isScene ? file.stem : folder, std::move(piece));
    }

    void TakePhotos() {
        for (Photo& photo : photos_)
            shop_.CollectErrors(photo.file, [&] {
                shop_.Add("textures",
                          {{photo.name, "texture", TakePhoto(photo.file, photo.source)}, photo.file});
            });
    }

private:
    struct Photo {
        std::string file, name;
        JsonNode source;
    };

    // { "usual": settings, "pictures": { "lobby_rifle": "gv_rifle", "lobby_cap": { "show": layout, settings }
    // } }
    void ReadPhotos(const ContentBuilder::File& file) {
        const JsonNode source = file.Read();
        const JsonNode* pictures = source.Find("pictures");
        if (!pictures) throw SourceError(file.name, 1, "no \"pictures\"");
        for (const auto& [name, picture] : pictures->members) {
            JsonNode photo = picture;
            if (picture.kind != JsonNode::Kind::Object) {
                photo = {};
                photo["show"] = picture;
            }
            if (const JsonNode* usual = source.Find("usual"))
                for (const auto& [key, value] : usual->members)
                    if (!photo.Find(key)) photo[key] = value;
            photos_.push_back({file.name, name, std::move(photo)});
        }
    }

    std::string TakePhoto(const std::string& file, JsonNode& photo) {
        const Shot shot = Shot::Read(file, photo);
        JsonNode& show = photo["show"];
        if (show.kind == JsonNode::Kind::Text) {
            JsonNode model;
            model["include"] = JsonNode::OfText("models/" + show.text, show.line);
            show = std::move(model);
        }
        AddMeshes(file, show);
        JsonNode scene;
        scene["children"] = JsonNode::OfList({show});
        texts_["photo"] = scene.Json();
        names_["photo"].clear();
        CollectTexts(scene, names_["photo"]);
        std::set<std::string> names;
        CollectNames("photo", names);
        std::vector<Bundle::Stored> assets;
        for (const auto& piece : shop_.WithDependencies(std::move(names))) assets.push_back(piece.asset);
        const std::string made = WriteTemplate("photo"), needed = Bundle::Write(assets);
        return shop_.BuildCached(kCamera + photo.Json() + made + Bundle::HashIn(needed), [&] {
            const auto open = Bundle::Open("photo", needed);
            if (!photographer_) photographer_ = std::make_unique<OffscreenRenderer>();
            return photographer_->Take(shot, made)->ToPng();
        });
    }

    std::string WriteTemplate(const std::string& name) const {
        return Template::Write(name, [&](const std::string& layout) -> std::optional<std::string> {
            const auto text = texts_.find(layout);
            return text == texts_.end() ? std::nullopt : std::optional(text->second);
        });
    }

    // What it includes, and the texts and icons it shows.
    void Note(const std::string& file, const JsonNode& value, std::vector<JsonNode>& includes) {
        static const std::set<std::string> kSprites{"Sprite", "ProgressBar", "ScrollBar", "Slider"};
        for (const JsonNode& item : value.items) Note(file, item, includes);
        for (const auto& [key, member] : value.members) {
            if (key == "include") includes.push_back(member);
            if (key == "_stringID") shop_.shownTexts.push_back({file, member});
            const JsonNode* icon = kSprites.contains(key) ? member.Find("name") : nullptr;
            if (icon && !icon->text.empty() && !shop_.icons.contains(icon->text))
                shop_.ReportMissing(file, icon->line, "no icon " + icon->text);
            Note(file, member, includes);
        }
    }

    // A map is as large as what its photo from above shows of the ground.
    void Measure(JsonNode& plane) const {
        const auto photo = std::ranges::find(photos_, plane.Text("texture"), &Photo::name);
        if (photo == photos_.end()) return;
        const Shot shot = Shot::Read(photo->file, photo->source);
        if (!shot.eye) throw SourceError(photo->file, photo->source.line, "a map is seen from an \"eye\"");
        const float high = 2 * shot.eye->y * std::tan(glm::radians(shot.lens) / 2);
        const float wide = high * static_cast<float>(shot.size.x) / static_cast<float>(shot.size.y);
        plane["size"] = JsonNode::OfList({JsonNode::OfNumber(wide), JsonNode::OfNumber(high)});
    }

    // Puts surfaces in place of "shapes", on this object and on those below.
    void AddMeshes(const std::string& file, JsonNode& object) {
        const JsonNode* children = object.Find("children");
        if (children && children->kind != JsonNode::Kind::List)  // a single one may stand alone
            object["children"] = JsonNode::OfList({*children}, children->line);
        if (object.Find("MinimapPlane")) Measure(object["MinimapPlane"]);
        if (object.Find("solid")) AddSolids(file, object);
        if (const JsonNode* shapes = object.Find("shapes")) {
            JsonNode mesh = SharedMesh(file, *shapes, nullptr);
            JsonNode& renderer = object["MeshRenderer"];
            renderer["mesh"] = std::move(mesh);
            Paint(renderer);
            object.Remove("shapes");
        }
        if (JsonNode* skin = object.Find("SkinnedRenderer") ? &object["SkinnedRenderer"] : nullptr)
            if (const JsonNode* figure = skin->Find("figure")) {
                std::vector<JsonNode> parts;
                for (const auto& [bone, shapes] : groups_.Bones(file, *figure)) {
                    JsonNode& part = parts.emplace_back();
                    part["bone"] = JsonNode::OfText(bone);
                    part["mesh"] = SharedMesh(file, shapes, skin->Find("colours"));
                }
                skin->Remove("figure");
                skin->Remove("colours");
                (*skin)["parts"] = JsonNode::OfList(std::move(parts));
                Paint(*skin);
            }
        if (object.Find("children"))
            for (JsonNode& child : object["children"].items) AddMeshes(file, child);
        if (JsonNode* changes = object.Find("change") ? &object["change"] : nullptr)
            for (auto& [path, change] : changes->members) AddMeshes(file, change);
    }

    // What walks bumps into other layers than what flies; the tag says what it sounds like.
    void AddSolids(const std::string& file, JsonNode& object) {
        const JsonNode tag = object["solid"];
        object.Remove("solid");
        JsonNode& children = object["children"];
        children.kind = JsonNode::Kind::List;
        const JsonNode* shapes = object.Find("shapes");
        if (!shapes) throw SourceError(file, tag.line, "solid, but without shapes");
        using enum ShapeGroups::Meets;
        for (const auto& [layer, meets] : {std::pair("Character_Collider", Bodies), {"WorldModel", Shots}})
            for (const Shape& shape : groups_.Expand(file, *shapes, nullptr, meets)) {
                JsonNode solid;
                solid["name"] = JsonNode::OfText("solid");
                solid["position"] = ListOf(shape.pose.position);
                solid["rotation"] = ListOf(ToEuler(shape.pose.rotation));
                solid["layer"] = JsonNode::OfText(layer);
                if (meets == Shots) solid["tag"] = tag;
                JsonNode& collider = solid["BoxCollider"];
                collider["size"] = ListOf(2.0f * shape.Half() * shape.pose.scale);
                collider["fixed"] = JsonNode::OfBool(true);
                children.items.push_back(std::move(solid));
            }
    }

    static JsonNode ListOf(const glm::vec3& numbers) {
        std::vector<JsonNode> list;
        for (int i = 0; i < 3; ++i) list.push_back(JsonNode::OfNumber(std::round(numbers[i] * 1e4) / 1e4));
        return JsonNode::OfList(std::move(list));
    }

    // Equal ones are one, so that they are drawn in one go.
    JsonNode SharedMesh(const std::string& file, const JsonNode& shapes, const JsonNode* colours) {
        const std::string bytes = MakeMesh(groups_.Expand(file, shapes, colours)).Write();
        const std::string name = "mesh " + HashOf(bytes);
        if (!shop_.HasAsset(name)) shop_.Add("models", {{name, "mesh", bytes}, file, {}, false});
        return JsonNode::OfText(name);
    }

    static void Paint(JsonNode& renderer) {
        if (!renderer.Find("materials"))
            renderer["materials"] = JsonNode::OfList({JsonNode::OfText("paint")});
    }

    void CollectNames(const std::string& layout, std::set<std::string>& names) const {
        const auto own = names_.find(layout);
        if (own == names_.end()) return;
        for (const std::string& name : own->second)
            if (names.insert(name).second) CollectNames(name, names);  // what it includes
    }

    ContentBuilder& shop_;
    ShapeGroups groups_;
    std::vector<Photo> photos_;
    std::map<std::string, std::string> texts_;
    std::map<std::string, std::set<std::string>> names_;
    std::map<std::string, std::vector<JsonNode>> includes_;
    std::unique_ptr<OffscreenRenderer> photographer_;  // once there is something to take
};

}  // namespace

void PackLayouts(ContentBuilder& shop) {
    Layouts layouts(shop);
    for (const auto& file : shop.Files("layouts", ".json"))
        shop.CollectErrors(file.name, [&] { layouts.Pack(file); });
    layouts.TakePhotos();
}

// ---- the others ----

void PackPictures(ContentBuilder& shop) {
    for (const auto& file : shop.Files("pictures", ".png"))
        shop.CollectErrors(file.name, [&] {
            std::string png = ReadFile(file.path);
            if (!Texture::FromPng(png)) throw std::runtime_error("no picture");
            shop.Add(BundleOf(file, "textures"), {{file.stem, "texture", std::move(png)}, file.name});
        });
    for (const auto& file : shop.Files("pictures", ".json"))
        shop.CollectErrors(file.name, [&] {
            for (const auto& [name, picture] : file.Read().members) {
                const auto draw = [&picture = picture] { return DrawPicture(picture)->ToPng(); };
                std::string png = shop.BuildCached("picture " + picture.Json(), draw);
                shop.Add(BundleOf(file, "textures"), {{name, "texture", std::move(png)}, file.name});
            }
        });
}

void PackAtlases(ContentBuilder& shop) {
    if (!fs::exists(shop.content / "atlas")) return;
    for (const auto& folder : fs::directory_iterator(shop.content / "atlas"))
        shop.CollectErrors("atlas", [&] {
            const std::string name = folder.path().filename();
            const auto sources = ReadAtlas(folder);
            std::string recipe = name;
            for (const AtlasSource& source : sources) {
                recipe += source.pictures.Json();
                for (const auto& [icon, picture] : source.pictures.members) shop.icons.insert(icon);
            }
            const std::string made = shop.BuildCached(recipe, [&] {
                const Atlas atlas = MakeAtlas(name, sources);
                ByteWriter out;
                out.WriteText(atlas.texture->ToPng());
                out.WriteText(Template::Write(name, [&](const std::string&) { return atlas.layout; }));
                return out.bytes;
            });
            ByteReader in(made);
            shop.Add("ui_core",
                     {{name + "_picture", "texture", std::string(in.ReadText())}, "atlas/" + name});
            shop.Add("ui_core",
                     {{name, "template", std::string(in.ReadText())}, "atlas/" + name, {name + "_material"}});
        });
}

void PackMaterials(ContentBuilder& shop) {
    for (const auto& file : shop.Files("materials", ".json"))
        shop.CollectErrors(file.name, [&] {
            for (const auto& [name, material] : file.Read().members) {
                JsonNode plain = material;  // its textures can't be found yet
                plain.Remove("texture"), plain.Remove("textures");
                try {
                    Material::Read(plain.Json());
                } catch (const JsonError& error) {
                    throw SourceError(file.name, material.line, name + ": " + error.what());
                }
                ContentBuilder::PackedAsset piece{{name, "material", material.Json()}, file.name};
                CollectTexts(material, piece.names);
                shop.Add(file.stem, std::move(piece));
            }
        });
}

// { "of": "pv_basecontroller", "poses": …, "clips": … } is all that one does, with other poses and some clips
// of its own.
void CompleteClips(const ContentBuilder& shop, const ContentBuilder::File& file, JsonNode& set) {
    const JsonNode* of = set.Find("of");
    if (!of) return;
    const auto like = shop.content / "animation" / (of->text + ".json");
    if (!fs::exists(like)) throw SourceError(file.name, of->line, "no animation is called " + of->text);
    JsonNode base = ParseSource(of->text, ReadFile(like));
    CompleteClips(shop, file, base);
    set.Remove("of");
    if (const JsonNode* poses = base.Find("poses"))
        for (const auto& [name, pose] : poses->members)
            if (JsonNode& own = set["poses"]; !own.Find(name)) own[name] = pose;
    JsonNode& clips = set["clips"];
    clips.kind = JsonNode::Kind::List;
    if (const JsonNode* others = base.Find("clips"))
        for (const JsonNode& clip : others->items)
            if (std::ranges::none_of(
                    clips.items, [&](const JsonNode& own) { return own.Text("name") == clip.Text("name"); }))
                clips.items.push_back(clip);
}

// Controllers, clips and what lays other clips over a controller: bundles hold them as they are written.
void PackAnimations(ContentBuilder& shop) {
    for (const auto& file : shop.Files("animation", ".json"))
        shop.CollectErrors(file.name, [&] {
            JsonNode source = file.Read();
            CompleteClips(shop, file, source);
            const char* kind = source.Find("layers") ? "controller"
                               : source.Find("base") ? "override"
                                                     : "clips";
            ContentBuilder::PackedAsset piece{{file.stem, kind, source.Json()}, file.name};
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

void PackFonts(ContentBuilder& shop) {
    const fs::path folder = "/usr/share";  // where Debian's packages put them
    const auto file = shop.content / "fonts.json";
    if (!fs::exists(file)) return;
    shop.CollectErrors("fonts.json", [&] {
        for (const auto& [name, font] : ParseSource("fonts.json", ReadFile(file)).members) {
            const auto letters = [&](const char* kind) {
                const std::string path = font.Text(kind);
                return path.empty() ? "" : ReadFile(folder / path);
            };
            const std::string bytes = Font::Write(letters("regular"), letters("bold"), font.Text("fallback"));
            try {
                for (const bool bold : {false, true}) GlyphAtlas().FaceFor(Font::Read(bytes), bold, 'A');
            } catch (const std::runtime_error& error) {
                throw SourceError("fonts.json", font.line, name + ": " + error.what());
            }
            shop.Add("fonts", {{name, "font", bytes}, "fonts.json"});
        }
    });
}

}  // namespace tools
