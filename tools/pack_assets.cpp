// Packs all assets that clients load by name, except sounds. The folder of a source decides which bundle gets
// it.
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

// Returns the folder between the kind of source and the file, like "hud" for "pictures/hud/icon.png". Files
// without such a folder belong to the default bundle.
std::string BundleOf(const ContentBuilder::SourceFile& file, const std::string& defaultBundle) {
    const fs::path path = file.virtualPath;
    const fs::path folder = path.parent_path().lexically_relative(*path.begin());
    return folder == "." ? defaultBundle : folder.generic_string();
}

// ---- layouts ----

// Returns the name by which other layouts include this one, like "parts/button".
std::string LayoutName(const ContentBuilder::SourceFile& file) {
    return fs::path(file.virtualPath).lexically_relative("layouts").replace_extension("");
}

JsonNode ToJsonList(const glm::vec3& vector) {
    std::vector<JsonNode> numbers;
    for (int i = 0; i < 3; ++i)
        numbers.push_back(JsonNode::MakeNumber(std::round(vector[i] * 1e4) / 1e4));  // four decimals
    return JsonNode::MakeList(std::move(numbers));
}

// Renderers without materials show the colours of the mesh.
void SetDefaultMaterial(JsonNode& renderer) {
    if (!renderer.Find("materials"))
        renderer["materials"] = JsonNode::MakeList({JsonNode::MakeText("paint")});
}

// Packs layouts, the meshes that they describe, and photos of them.
class LayoutPacker {
public:
    explicit LayoutPacker(ContentBuilder& builder) : builder_(builder) {
        const JsonNode tokens = ParseSource("tokens.json", ReadFile(builder.content / "tokens.json"));
        for (const auto& file : builder.Files("shapes", ".json"))
            builder.CollectErrors(file.name, [&] { shapes_.Add(file.name, file.Read()); });
        for (const auto& file : builder.Files("photos", ".json"))
            builder.CollectErrors(file.name, [&] { ReadPhotos(file); });
        for (const auto& file : builder.Files("layouts", ".json"))
            builder.CollectErrors(file.name, [&] { ReadLayout(file, tokens); });
    }

    // Packs a layout as a scene, which the game opens as a whole, or as a template, of which it makes copies.
    // Layouts that others only include aren't packed, because they are already part of those.
    void Pack(const ContentBuilder::SourceFile& file) {
        const std::string name = LayoutName(file), folder = BundleOf(file, "ui_core");
        const bool isOnlyIncluded = folder.starts_with("parts") || folder == "look";
        const auto layout = layouts_.find(name);
        if (isOnlyIncluded || layout == layouts_.end()) return;
        for (const JsonNode& include : layout->second.includes)
            if (!layouts_.contains(include.text))
                throw SourceError(file.name, include.line, "there is no layout \"" + include.text + '"');

        const bool isBuiltIn = folder.starts_with("builtin");
        const bool isScene = folder == "scenes" || folder == "builtin/scenes";
        // Each scene has a bundle of its own, which is called like the scene.
        const std::string bundle = isBuiltIn ? "builtin" : isScene ? file.stem : folder;
        const std::string bytes = WriteTemplate(name);
        ContentBuilder::PackedAsset asset{{file.stem, isScene ? "scene" : "template", bytes}, file.name};
        CollectTextsOf(name, asset.texts);
        if (isScene) PackNavMesh(file, asset);
        builder_.Add(bundle, std::move(asset));
    }

    void PackPhotos() {
        for (Photo& photo : photos_)
            builder_.CollectErrors(photo.file, [&] {
                builder_.Add("textures", {{photo.name, "texture", RenderPhoto(photo)}, photo.file});
            });
    }

private:
    struct Layout {
        std::string json;
        std::set<std::string> texts;     // texts in it that could be names of assets or layouts
        std::vector<JsonNode> includes;  // names of other layouts
    };
    struct Photo {
        std::string file, name;
        JsonNode source;
    };

    // ---- reading sources ----

    void ReadLayout(const ContentBuilder::SourceFile& file, const JsonNode& tokens) {
        JsonNode source = file.Read();
        ReplaceTokens(file.name, source, tokens);
        ExpandShapes(file.name, source);
        Layout& layout = layouts_[LayoutName(file)];
        CollectReferences(file.name, source, layout.includes);
        layout.json = source.ToJson();
        CollectTexts(source, layout.texts);
    }

    // Collects the layouts that a layout includes and the texts that it shows, and reports missing icons.
    void CollectReferences(const std::string& file, const JsonNode& node, std::vector<JsonNode>& includes) {
        static const std::set<std::string> kSprites{"Sprite", "ProgressBar", "ScrollBar", "Slider"};
        for (const JsonNode& item : node.items) CollectReferences(file, item, includes);
        for (const auto& [key, value] : node.members) {
            if (key == "include") includes.push_back(value);  // another layout
            if (key == "_stringID") builder_.textReferences.push_back({file, value});
            const JsonNode* icon = kSprites.contains(key) ? value.Find("name") : nullptr;
            if (icon && !icon->text.empty() && !builder_.icons.contains(icon->text))
                builder_.ReportMissing(file, icon->line, "there is no icon \"" + icon->text + '"');
            CollectReferences(file, value, includes);
        }
    }

    // Reads a file with photos:
    //
    //     { "usual": settings for all,
    //       "pictures": { "lobby_rifle": "gv_rifle", "lobby_cap": { "show": layout, further settings } } }
    void ReadPhotos(const ContentBuilder::SourceFile& file) {
        const JsonNode source = file.Read();
        const JsonNode* photos = source.Find("pictures");
        if (!photos) throw SourceError(file.name, 1, "a file with photos needs \"pictures\"");
        for (const auto& [name, description] : photos->members) {
            JsonNode photo;
            if (description.kind == JsonNode::Kind::Object)
                photo = description;
            else
                photo["show"] = description;
            photo.AddMissingMembers(source.Find("usual"));
            photos_.push_back({file.name, name, std::move(photo)});
        }
    }

    // ---- meshes from shapes ----

    // Replaces descriptions of shapes by meshes and colliders, because the game only knows these. Does so in
    // an object, in its children, and in the changes that it makes to an included layout.
    void ExpandShapes(const std::string& file, JsonNode& object) {
        const JsonNode* children = object.Find("children");
        if (children && children->kind != JsonNode::Kind::List)  // a single child needs no list
            object["children"] = JsonNode::MakeList({*children}, children->line);
        if (object.Find("MinimapPlane")) SetMinimapSize(object["MinimapPlane"]);
        if (object.Find("solid")) AddColliders(file, object);
        if (object.Find("shapes")) ReplaceShapesByMesh(file, object);
        if (object.Find("SkinnedRenderer")) ExpandFigure(file, object["SkinnedRenderer"]);
        if (object.Find("children"))
            for (JsonNode& child : object["children"].items) ExpandShapes(file, child);
        if (object.Find("change"))
            for (auto& [path, change] : object["change"].members) ExpandShapes(file, change);
    }

    void ReplaceShapesByMesh(const std::string& file, JsonNode& object) {
        JsonNode mesh = PackMesh(file, *object.Find("shapes"), nullptr);  // null: no names of colours
        JsonNode& renderer = object["MeshRenderer"];
        renderer["mesh"] = std::move(mesh);
        SetDefaultMaterial(renderer);
        object.Remove("shapes");
    }

    // Replaces the key "figure" of a SkinnedRenderer, which names a group of shapes, by a mesh for each bone.
    // The key "colours" says what the names of colours in these shapes mean, so that figures can differ in
    // their clothes.
    void ExpandFigure(const std::string& file, JsonNode& renderer) {
        const JsonNode* figure = renderer.Find("figure");
        if (!figure) return;
        std::vector<JsonNode> parts;
        for (const auto& [bone, shapes] : shapes_.Bones(file, *figure)) {
            JsonNode& part = parts.emplace_back();
            part["bone"] = JsonNode::MakeText(bone);
            part["mesh"] = PackMesh(file, shapes, renderer.Find("colours"));
        }
        renderer.Remove("figure");
        renderer.Remove("colours");
        renderer["parts"] = JsonNode::MakeList(std::move(parts));
        SetDefaultMaterial(renderer);
    }

    // Returns the name of the mesh. Equal shapes share one mesh, so that the renderer can draw them together.
    JsonNode PackMesh(const std::string& file, const JsonNode& shapes, const JsonNode* colours) {
        const std::string bytes = MakeMesh(shapes_.Expand(file, shapes, colours)).Write();
        const std::string name = "mesh " + HashHex(bytes);
        if (!builder_.HasAsset(name)) {
            ContentBuilder::PackedAsset mesh{{name, "mesh", bytes}, file};
            mesh.isListed = false;
            builder_.Add("models", std::move(mesh));
        }
        return JsonNode::MakeText(name);
    }

    // Replaces the key "solid" of an object by colliders for its shapes. Bodies and shots have colliders of
    // their own, on different layers, because shots pass through gaps that are too small for bodies. "solid"
    // names the material, which decides how a hit sounds.
    void AddColliders(const std::string& file, JsonNode& object) {
        const JsonNode material = object["solid"];
        object.Remove("solid");
        JsonNode& children = object["children"];
        children.kind = JsonNode::Kind::List;
        const JsonNode* shapes = object.Find("shapes");
        if (!shapes) throw SourceError(file, material.line, "an object with \"solid\" needs \"shapes\", too");
        using enum ShapeGroups::Purpose;
        for (const Shape& shape : shapes_.Expand(file, *shapes, nullptr, BodyCollisions))
            children.items.push_back(MakeCollider(shape, "Character_Collider", nullptr));  // stops bodies
        for (const Shape& shape : shapes_.Expand(file, *shapes, nullptr, ShotCollisions))
            children.items.push_back(MakeCollider(shape, "WorldModel", &material));  // stops shots
    }

    // Returns an object with a box collider around a shape. Its tag, which may be null, names the material.
    static JsonNode MakeCollider(const Shape& shape, const char* layer, const JsonNode* tag) {
        JsonNode object;
        object["name"] = JsonNode::MakeText("solid");
        object["position"] = ToJsonList(shape.pose.position);
        object["rotation"] = ToJsonList(ToEuler(shape.pose.rotation));
        object["layer"] = JsonNode::MakeText(layer);
        if (tag) object["tag"] = *tag;
        JsonNode& collider = object["BoxCollider"];
        collider["size"] = ToJsonList(2.0f * shape.HalfExtents() * shape.pose.scale);
        collider["isStatic"] = JsonNode::MakeBool(true);
        return object;
    }

    // Sets the size of the ground that a minimap shows. It follows from the camera of the photo from above.
    void SetMinimapSize(JsonNode& plane) const {
        const auto photo = std::ranges::find(photos_, plane.Text("texture"), &Photo::name);
        if (photo == photos_.end()) return;
        const PhotoSettings settings = PhotoSettings::Read(photo->file, photo->source);
        if (!settings.cameraPosition)
            throw SourceError(photo->file, photo->source.line, "the photo of a minimap needs an \"eye\"");
        // The camera looks straight down, so its height and its angle say how much of the ground it shows.
        const float depth = 2 * settings.cameraPosition->y * std::tan(glm::radians(settings.fieldOfView) / 2);
        const float width = depth * static_cast<float>(settings.size.x) / static_cast<float>(settings.size.y);
        plane["size"] = JsonNode::MakeList({JsonNode::MakeNumber(width), JsonNode::MakeNumber(depth)});
    }

    // ---- writing ----

    std::string WriteTemplate(const std::string& name) const {
        return Template::Write(name, [&](const std::string& included) -> std::optional<std::string> {
            const auto layout = layouts_.find(included);
            return layout == layouts_.end() ? std::nullopt : std::optional(layout->second.json);
        });
    }

    // Adds the texts of a layout and of all layouts that it includes.
    void CollectTextsOf(const std::string& name, std::set<std::string>& texts) const {
        const auto layout = layouts_.find(name);
        if (layout == layouts_.end()) return;
        for (const std::string& text : layout->second.texts) {
            const bool isNew = texts.insert(text).second;
            if (isNew) CollectTextsOf(text, texts);
        }
    }

    // Adds a navigation mesh to a map if its NavGround component asks for one, by the name MAP_ground.
    void PackNavMesh(const ContentBuilder::SourceFile& file, const ContentBuilder::PackedAsset& scene) {
        const std::string name = file.stem + "_ground";
        const std::string& sceneBytes = scene.asset.bytes;
        const bool isWanted = scene.texts.contains(name);
        if (!isWanted) return;
        constexpr const char* kVersion = "ground 2";  // changes when BuildNavMesh() does
        const std::string navMesh =
            builder_.BuildCached(kVersion + sceneBytes, [&] { return BuildNavMesh(sceneBytes); });
        ContentBuilder::PackedAsset asset{{name, "ground", navMesh}, file.name};
        asset.isListed = false;
        builder_.Add(file.stem, std::move(asset));
    }

    // Makes a layout called "photo" that contains what a photo shows: a model by its name, or objects that
    // the photo's source describes. It replaces the layout of the last photo.
    void MakePhotoLayout(Photo& photo) {
        JsonNode& model = photo.source["show"];
        if (model.kind == JsonNode::Kind::Text) {
            JsonNode object;
            object["include"] = JsonNode::MakeText("models/" + model.text, model.line);
            model = std::move(object);
        }
        ExpandShapes(photo.file, model);
        JsonNode scene;
        scene["children"] = JsonNode::MakeList({model});
        Layout layout;
        layout.json = scene.ToJson();
        CollectTexts(scene, layout.texts);
        layouts_["photo"] = std::move(layout);
    }

    // Returns a photo as a PNG file. Photos are cached, because rendering takes long. The cache's key
    // contains all that a photo shows, so that it is only taken again when something in it has changed.
    std::string RenderPhoto(Photo& photo) {
        const PhotoSettings settings = PhotoSettings::Read(photo.file, photo.source);
        MakePhotoLayout(photo);
        std::set<std::string> names;  // names of the assets that the photo needs, among other texts
        CollectTextsOf("photo", names);
        std::vector<Bundle::PackedAsset> assets;
        for (const auto& needed : builder_.WithDependencies(std::move(names))) assets.push_back(needed.asset);
        const std::string sceneBytes = WriteTemplate("photo"), bundleBytes = Bundle::Write(assets);
        const std::string cacheKey =
            kRendererHash + photo.source.ToJson() + sceneBytes + Bundle::ReadHash(bundleBytes);
        return builder_.BuildCached(cacheKey, [&] {
            const auto openBundle = Bundle::Open("photo", bundleBytes);  // the scene finds its assets there
            if (!renderer_) renderer_ = std::make_unique<OffscreenRenderer>();
            return renderer_->Render(settings, sceneBytes)->ToPng();
        });
    }

    ContentBuilder& builder_;
    ShapeGroups shapes_;
    std::vector<Photo> photos_;
    std::map<std::string, Layout> layouts_;        // by name
    std::unique_ptr<OffscreenRenderer> renderer_;  // null until there is a photo that isn't cached
};

}  // namespace

void PackLayouts(ContentBuilder& builder) {
    LayoutPacker packer(builder);
    for (const auto& file : builder.Files("layouts", ".json"))
        builder.CollectErrors(file.name, [&] { packer.Pack(file); });
    packer.PackPhotos();
}

// ---- textures and atlases ----

// Adds the textures to the bundles that clients download: PNG files, and images that are described by vector
// paths.
void PackTextures(ContentBuilder& builder) {
    for (const auto& file : builder.Files("pictures", ".png"))
        builder.CollectErrors(file.name, [&] {
            std::string png = ReadFile(file.path);
            if (!Texture::FromPng(png)) throw std::runtime_error("this is no valid PNG file");
            builder.Add(BundleOf(file, "textures"), {{file.stem, "texture", std::move(png)}, file.name});
        });
    for (const auto& file : builder.Files("pictures", ".json"))
        builder.CollectErrors(file.name, [&] {
            const JsonNode source = file.Read();
            for (const auto& [name, image] : source.members) {
                const auto draw = [&image = image] { return DrawVectorImage(image)->ToPng(); };
                std::string png = builder.BuildCached("picture " + image.ToJson(), draw);
                builder.Add(BundleOf(file, "textures"), {{name, "texture", std::move(png)}, file.name});
            }
        });
}

namespace {

// Draws all icons of an atlas into one texture, and packs it with a template that says where each icon is.
// Both are cached together, because they have to fit each other.
void PackAtlas(ContentBuilder& builder, const fs::path& folder) {
    const std::string name = folder.filename(), file = "atlas/" + name;
    const auto sources = ReadAtlas(folder);
    std::string cacheKey = name;  // and everything that the icons are drawn from
    for (const AtlasSource& source : sources) {
        cacheKey += source.images.ToJson();
        for (const auto& [icon, image] : source.images.members)
            builder.icons.insert(icon);  // layouts are checked for icons that don't exist
    }
    const std::string cached = builder.BuildCached(cacheKey, [&] {
        const PackedAtlas atlas = MakeAtlas(name, sources);
        ByteWriter writer;
        writer.WriteText(atlas.texture->ToPng());
        writer.WriteText(Template::Write(name, [&](const std::string&) { return atlas.layout; }));
        return writer.bytes;
    });
    ByteReader reader(cached);
    const std::string texture(reader.ReadText()), layout(reader.ReadText());
    builder.Add("ui_core", {{name + "_picture", "texture", texture}, file});
    const std::string material = name + "_material";  // the template refers to it
    builder.Add("ui_core", {{name, "template", layout}, file, {material}});
}

}  // namespace

void PackAtlases(ContentBuilder& builder) {
    const fs::path folder = builder.content / "atlas";
    if (!fs::exists(folder)) return;
    for (const auto& atlas : fs::directory_iterator(folder))
        builder.CollectErrors("atlas", [&] { PackAtlas(builder, atlas); });
}

// ---- materials, animations and fonts ----

// Packs materials, which say how surfaces are drawn, after checking that the game can read them. The name of
// a file is that of the bundle which gets its materials.
void PackMaterials(ContentBuilder& builder) {
    for (const auto& file : builder.Files("materials", ".json"))
        builder.CollectErrors(file.name, [&] {
            const JsonNode source = file.Read();
            for (const auto& [name, material] : source.members) {
                JsonNode withoutTextures = material;  // the textures can't be loaded before there are bundles
                withoutTextures.Remove("texture");
                withoutTextures.Remove("textures");
                try {
                    Material::Read(withoutTextures.ToJson());
                } catch (const JsonError& error) {
                    throw SourceError(file.name, material.line, name + ": " + error.what());
                }
                ContentBuilder::PackedAsset asset{{name, "material", material.ToJson()}, file.name};
                CollectTexts(material, asset.texts);
                builder.Add(file.stem, std::move(asset));
            }
        });
}

namespace {

// Completes a set of clips that is "of" another one, like { "of": "pv_basecontroller", "clips": [ … ] }. It
// gets all poses and clips of the other set that it doesn't have itself. So a weapon's set only needs the
// clips in which this weapon is handled differently.
void InheritClips(const ContentBuilder& builder, const ContentBuilder::SourceFile& file, JsonNode& set) {
    const JsonNode* parentName = set.Find("of");
    if (!parentName) return;
    const auto parentFile = builder.content / "animation" / (parentName->text + ".json");
    if (!fs::exists(parentFile))
        throw SourceError(file.name, parentName->line, "there is no animation \"" + parentName->text + '"');
    JsonNode parent = ParseSource(parentName->text, ReadFile(parentFile));
    InheritClips(builder, file, parent);
    set.Remove("of");
    const JsonNode* poses = parent.Find("poses");
    if (poses && !poses->members.empty()) set["poses"].AddMissingMembers(poses);
    JsonNode& clips = set["clips"];
    clips.kind = JsonNode::Kind::List;
    const JsonNode* parentClips = parent.Find("clips");
    if (!parentClips) return;
    for (const JsonNode& clip : parentClips->items) {
        const auto hasSameName = [&](const JsonNode& own) { return own.Text("name") == clip.Text("name"); };
        if (std::ranges::none_of(clips.items, hasSameName)) clips.items.push_back(clip);
    }
}

// Checks an animation by reading it as the game does.
void CheckAnimation(const std::string& file, const std::string& kind, const std::string& json) {
    try {
        if (kind == "controller") StateMachine::Read(json);
        if (kind == "clips") ClipSet::Read(json);
    } catch (const JsonError& error) {
        throw SourceError(file, 1, error.what());
    }
}

}  // namespace

// Packs state machines (controllers), sets of clips, and overrides, which replace the clips of a controller.
void PackAnimations(ContentBuilder& builder) {
    for (const auto& file : builder.Files("animation", ".json"))
        builder.CollectErrors(file.name, [&] {
            JsonNode source = file.Read();
            InheritClips(builder, file, source);
            const std::string kind = source.Find("layers") ? "controller"
                                     : source.Find("base") ? "override"
                                                           : "clips";
            ContentBuilder::PackedAsset asset{{file.stem, kind, source.ToJson()}, file.name};
            const std::string& json = asset.asset.bytes;
            CheckAnimation(file.name, kind, json);
            CollectTexts(source, asset.texts);
            builder.Add(BundleOf(file, "anim"), std::move(asset));
        });
}

// Packs the fonts that are installed on this machine, after checking that they can be read. Looking for the
// letter A makes a font load.
void PackFonts(ContentBuilder& builder) {
    const fs::path fontFolder = "/usr/share";  // where Debian's packages install fonts
    const auto file = builder.content / "fonts.json";
    if (!fs::exists(file)) return;
    builder.CollectErrors("fonts.json", [&] {
        const JsonNode source = ParseSource("fonts.json", ReadFile(file));
        for (const auto& [name, font] : source.members) {
            const auto readFont = [&](const char* style) {
                const std::string path = font.Text(style);
                return path.empty() ? "" : ReadFile(fontFolder / path);
            };
            const std::string bytes =
                Font::Write(readFont("regular"), readFont("bold"), font.Text("fallback"));
            try {
                for (const bool isBold : {false, true}) GlyphAtlas().FaceFor(Font::Read(bytes), isBold, 'A');
            } catch (const std::runtime_error& error) {
                throw SourceError("fonts.json", font.line, name + ": " + error.what());
            }
            builder.Add("fonts", {{name, "font", bytes}, "fonts.json"});
        }
    });
}

}  // namespace tools
