// Everything that clients find by name in bundles. A file's place says in which bundle.
#include "engine/animation/animation_controller.h"
#include "engine/assets/font.h"
#include "engine/assets/material.h"
#include "engine/assets/template.h"
#include "engine/core/bytes.h"
#include "engine/core/cipher.h"
#include "engine/ui/drawing/glyphs.h"
#include "tools/atlas.h"
#include "tools/ground.h"
#include "tools/photographer.h"
#include "tools/shapes.h"
#include "tools/tokens.h"
#include "tools/workshop.h"

using namespace engine;
namespace fs = std::filesystem;

namespace tools {

namespace {

// "pictures/hud/icon.png" -> "hud"; what lies in no folder of its own goes to `usual`.
std::string BundleOf(const Workshop::File& file, const std::string& usual) {
    const fs::path below =
        fs::path(file.place).parent_path().lexically_relative(*fs::path(file.place).begin());
    return below == "." ? usual : below.generic_string();
}

// ---- layouts ----

class Layouts {
public:
    explicit Layouts(Workshop& shop) : shop_(shop) {
        const Source tokens = ParseSource("tokens.json", ReadFile(shop.content / "tokens.json"));
        for (const auto& file : shop.Files("shapes", ".json"))
            shop.Try(file.name, [&] { groups_.Add(file.name, file.Read()); });
        for (const auto& file : shop.Files("photos", ".json")) shop.Try(file.name, [&] { ReadPhotos(file); });
        for (const auto& file : shop.Files("layouts", ".json"))
            shop.Try(file.name, [&] {
                const std::string name =
                    fs::path(file.place).lexically_relative("layouts").replace_extension("");
                Source layout = file.Read();
                ReplaceTokens(file.name, layout, tokens);
                AddMeshes(file.name, layout);
                Note(file.name, layout, includes_[name]);
                texts_[name] = layout.Json();
                CollectTexts(layout, names_[name]);
            });
    }

    void Pack(const Workshop::File& file) {
        const std::string name = fs::path(file.place).lexically_relative("layouts").replace_extension("");
        const std::string folder = BundleOf(file, "ui_core");
        if (folder.starts_with("parts") || folder == "look" || !texts_.contains(name)) return;
        for (const Source& include : includes_[name])
            if (!texts_.contains(include.text))
                throw SourceError(file.name, include.line, "no layout is called " + include.text);
        const bool builtIn = folder.starts_with("builtin");
        const bool isScene = folder == "scenes" || folder == "builtin/scenes";
        const std::string bytes = WriteTemplate(name);
        Workshop::Piece piece{{file.stem, isScene ? "scene" : "template", bytes}, file.name};
        CollectNames(name, piece.names);
        const std::string ground = file.stem + "_ground";  // of a map that asks for it, see NavGround
        if (isScene && piece.names.contains(ground)) {
            const std::string mesh = shop_.Once("ground 2" + bytes, [&] { return MakeGround(bytes); });
            shop_.Add(file.stem, {{ground, "ground", mesh}, file.name, {}, false});
        }
        shop_.Add(builtIn ? "builtin" : isScene ? file.stem : folder, std::move(piece));
    }

    void TakePhotos() {
        for (Photo& photo : photos_)
            shop_.Try(photo.file, [&] {
                shop_.Add("textures",
                          {{photo.name, "texture", TakePhoto(photo.file, photo.source)}, photo.file});
            });
    }

private:
    struct Photo {
        std::string file, name;
        Source source;
    };

    // { "usual": settings, "pictures": { "lobby_rifle": "gv_rifle", "lobby_cap": { "show": layout, settings }
    // } }
    void ReadPhotos(const Workshop::File& file) {
        const Source source = file.Read();
        const Source* pictures = source.Find("pictures");
        if (!pictures) throw SourceError(file.name, 1, "no \"pictures\"");
        for (const auto& [name, picture] : pictures->members) {
            Source photo = picture;
            if (picture.kind != Source::Kind::Object) {
                photo = {};
                photo["show"] = picture;
            }
            if (const Source* usual = source.Find("usual"))
                for (const auto& [key, value] : usual->members)
                    if (!photo.Find(key)) photo[key] = value;
            photos_.push_back({file.name, name, std::move(photo)});
        }
    }

    std::string TakePhoto(const std::string& file, Source& photo) {
        const Shot shot = Shot::Read(file, photo);
        Source& show = photo["show"];
        if (show.kind == Source::Kind::Text) {
            Source model;
            model["include"] = Source::OfText("models/" + show.text, show.line);
            show = std::move(model);
        }
        AddMeshes(file, show);
        Source scene;
        scene["children"] = Source::OfList({show});
        texts_["photo"] = scene.Json();
        names_["photo"].clear();
        CollectTexts(scene, names_["photo"]);
        std::set<std::string> names;
        CollectNames("photo", names);
        std::vector<Bundle::Stored> assets;
        for (const auto& piece : shop_.With(std::move(names))) assets.push_back(piece.asset);
        const std::string made = WriteTemplate("photo"), needed = Bundle::Write(assets);
        return shop_.Once(kCamera + photo.Json() + made + Bundle::HashIn(needed), [&] {
            const auto open = Bundle::Open("photo", needed);
            if (!photographer_) photographer_ = std::make_unique<Photographer>();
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
    void Note(const std::string& file, const Source& value, std::vector<Source>& includes) {
        static const std::set<std::string> kSprites{"Sprite", "ProgressBar", "ScrollBar", "Slider"};
        for (const Source& item : value.items) Note(file, item, includes);
        for (const auto& [key, member] : value.members) {
            if (key == "include") includes.push_back(member);
            if (key == "_stringID") shop_.shownTexts.push_back({file, member});
            const Source* icon = kSprites.contains(key) ? member.Find("name") : nullptr;
            if (icon && !icon->text.empty() && !shop_.icons.contains(icon->text))
                shop_.Miss(file, icon->line, "no icon " + icon->text);
            Note(file, member, includes);
        }
    }

    // A map is as large as what its photo from above shows of the ground.
    void Measure(Source& plane) const {
        const auto photo = std::ranges::find(photos_, plane.Text("texture"), &Photo::name);
        if (photo == photos_.end()) return;
        const Shot shot = Shot::Read(photo->file, photo->source);
        if (!shot.eye) throw SourceError(photo->file, photo->source.line, "a map is seen from an \"eye\"");
        const float high = 2 * shot.eye->y * std::tan(glm::radians(shot.lens) / 2);
        const float wide = high * static_cast<float>(shot.size.x) / static_cast<float>(shot.size.y);
        plane["size"] = Source::OfList({Source::OfNumber(wide), Source::OfNumber(high)});
    }

    // Puts surfaces in place of "shapes", on this object and on those below.
    void AddMeshes(const std::string& file, Source& object) {
        const Source* children = object.Find("children");
        if (children && children->kind != Source::Kind::List)  // a single one may stand alone
            object["children"] = Source::OfList({*children}, children->line);
        if (object.Find("MinimapPlane")) Measure(object["MinimapPlane"]);
        if (object.Find("solid")) AddSolids(file, object);
        if (const Source* shapes = object.Find("shapes")) {
            Source mesh = SharedMesh(file, *shapes, nullptr);
            Source& renderer = object["MeshRenderer"];
            renderer["mesh"] = std::move(mesh);
            Paint(renderer);
            object.Remove("shapes");
        }
        if (Source* skin = object.Find("SkinnedRenderer") ? &object["SkinnedRenderer"] : nullptr)
            if (const Source* figure = skin->Find("figure")) {
                std::vector<Source> parts;
                for (const auto& [bone, shapes] : groups_.Bones(file, *figure)) {
                    Source& part = parts.emplace_back();
                    part["bone"] = Source::OfText(bone);
                    part["mesh"] = SharedMesh(file, shapes, skin->Find("colours"));
                }
                skin->Remove("figure");
                skin->Remove("colours");
                (*skin)["parts"] = Source::OfList(std::move(parts));
                Paint(*skin);
            }
        if (object.Find("children"))
            for (Source& child : object["children"].items) AddMeshes(file, child);
        if (Source* changes = object.Find("change") ? &object["change"] : nullptr)
            for (auto& [path, change] : changes->members) AddMeshes(file, change);
    }

    // What walks bumps into other layers than what flies; the tag says what it sounds like.
    void AddSolids(const std::string& file, Source& object) {
        const Source tag = object["solid"];
        object.Remove("solid");
        Source& children = object["children"];
        children.kind = Source::Kind::List;
        const Source* shapes = object.Find("shapes");
        if (!shapes) throw SourceError(file, tag.line, "solid, but without shapes");
        using enum ShapeGroups::Meets;
        for (const auto& [layer, meets] : {std::pair("Character_Collider", Bodies), {"WorldModel", Shots}})
            for (const Shape& shape : groups_.Expand(file, *shapes, nullptr, meets)) {
                Source solid;
                solid["name"] = Source::OfText("solid");
                solid["position"] = ListOf(shape.pose.position);
                solid["rotation"] = ListOf(ToAngles(shape.pose.rotation));
                solid["layer"] = Source::OfText(layer);
                if (meets == Shots) solid["tag"] = tag;
                Source& collider = solid["BoxCollider"];
                collider["size"] = ListOf(2.0f * shape.Half() * shape.pose.scale);
                collider["fixed"] = Source::OfBool(true);
                children.items.push_back(std::move(solid));
            }
    }

    static Source ListOf(const glm::vec3& numbers) {
        std::vector<Source> list;
        for (int i = 0; i < 3; ++i) list.push_back(Source::OfNumber(std::round(numbers[i] * 1e4) / 1e4));
        return Source::OfList(std::move(list));
    }

    // Equal ones are one, so that they are drawn in one go.
    Source SharedMesh(const std::string& file, const Source& shapes, const Source* colours) {
        const std::string bytes = MakeMesh(groups_.Expand(file, shapes, colours)).Write();
        const std::string name = "mesh " + HashOf(bytes);
        if (!shop_.HasAsset(name)) shop_.Add("models", {{name, "mesh", bytes}, file, {}, false});
        return Source::OfText(name);
    }

    static void Paint(Source& renderer) {
        if (!renderer.Find("materials")) renderer["materials"] = Source::OfList({Source::OfText("paint")});
    }

    void CollectNames(const std::string& layout, std::set<std::string>& names) const {
        const auto own = names_.find(layout);
        if (own == names_.end()) return;
        for (const std::string& name : own->second)
            if (names.insert(name).second) CollectNames(name, names);  // what it includes
    }

    Workshop& shop_;
    ShapeGroups groups_;
    std::vector<Photo> photos_;
    std::map<std::string, std::string> texts_;
    std::map<std::string, std::set<std::string>> names_;
    std::map<std::string, std::vector<Source>> includes_;
    std::unique_ptr<Photographer> photographer_;  // once there is something to take
};

}  // namespace

void PackLayouts(Workshop& shop) {
    Layouts layouts(shop);
    for (const auto& file : shop.Files("layouts", ".json")) shop.Try(file.name, [&] { layouts.Pack(file); });
    layouts.TakePhotos();
}

// ---- the others ----

void PackPictures(Workshop& shop) {
    for (const auto& file : shop.Files("pictures", ".png"))
        shop.Try(file.name, [&] {
            std::string png = ReadFile(file.path);
            if (!Texture::FromPng(png)) throw std::runtime_error("no picture");
            shop.Add(BundleOf(file, "textures"), {{file.stem, "texture", std::move(png)}, file.name});
        });
    for (const auto& file : shop.Files("pictures", ".json"))
        shop.Try(file.name, [&] {
            for (const auto& [name, picture] : file.Read().members) {
                const auto draw = [&picture = picture] { return DrawPicture(picture)->ToPng(); };
                std::string png = shop.Once("picture " + picture.Json(), draw);
                shop.Add(BundleOf(file, "textures"), {{name, "texture", std::move(png)}, file.name});
            }
        });
}

void PackAtlases(Workshop& shop) {
    if (!fs::exists(shop.content / "atlas")) return;
    for (const auto& folder : fs::directory_iterator(shop.content / "atlas"))
        shop.Try("atlas", [&] {
            const std::string name = folder.path().filename();
            const auto sources = ReadAtlas(folder);
            std::string recipe = name;
            for (const AtlasSource& source : sources) {
                recipe += source.pictures.Json();
                for (const auto& [icon, picture] : source.pictures.members) shop.icons.insert(icon);
            }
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
            for (const auto& [name, material] : file.Read().members) {
                Source plain = material;  // its textures can't be found yet
                plain.Remove("texture"), plain.Remove("textures");
                try {
                    Material::Read(plain.Json());
                } catch (const JsonError& error) {
                    throw SourceError(file.name, material.line, name + ": " + error.what());
                }
                Workshop::Piece piece{{name, "material", material.Json()}, file.name};
                CollectTexts(material, piece.names);
                shop.Add(file.stem, std::move(piece));
            }
        });
}

// { "of": "pv_basecontroller", "poses": …, "clips": … } is all that one does, with other poses and some clips
// of its own.
void CompleteClips(const Workshop& shop, const Workshop::File& file, Source& set) {
    const Source* of = set.Find("of");
    if (!of) return;
    const auto like = shop.content / "animation" / (of->text + ".json");
    if (!fs::exists(like)) throw SourceError(file.name, of->line, "no animation is called " + of->text);
    Source base = ParseSource(of->text, ReadFile(like));
    CompleteClips(shop, file, base);
    set.Remove("of");
    if (const Source* poses = base.Find("poses"))
        for (const auto& [name, pose] : poses->members)
            if (Source& own = set["poses"]; !own.Find(name)) own[name] = pose;
    Source& clips = set["clips"];
    clips.kind = Source::Kind::List;
    if (const Source* others = base.Find("clips"))
        for (const Source& clip : others->items)
            if (std::ranges::none_of(
                    clips.items, [&](const Source& own) { return own.Text("name") == clip.Text("name"); }))
                clips.items.push_back(clip);
}

// Controllers, clips and what lays other clips over a controller: bundles hold them as they are written.
void PackAnimations(Workshop& shop) {
    for (const auto& file : shop.Files("animation", ".json"))
        shop.Try(file.name, [&] {
            Source source = file.Read();
            CompleteClips(shop, file, source);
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
            const std::string bytes = Font::Write(letters("regular"), letters("bold"), font.Text("fallback"));
            try {
                for (const bool bold : {false, true}) Glyphs().FaceFor(Font::Read(bytes), bold, 'A');
            } catch (const std::runtime_error& error) {
                throw SourceError("fonts.json", font.line, name + ": " + error.what());
            }
            shop.Add("fonts", {{name, "font", bytes}, "fonts.json"});
        }
    });
}

}  // namespace tools
