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

// Returns the folder that decides which bundle gets a source, like "hud" for "pictures/hud/icon.png". Files
// that are directly in a folder like "pictures" belong to the default one.
std::string BundleFolder(const ContentBuilder::SourceFile& file, const std::string& defaultFolder) {
    const fs::path path = file.virtualPath;
    const fs::path folder = path.parent_path().lexically_relative(*path.begin());
    return folder == "." ? defaultFolder : folder.generic_string();
}

// ---- layouts ----

JsonNode ToJsonList(const glm::vec3& vector) {
    std::vector<JsonNode> numbers;
    for (int i = 0; i < 3; ++i)
        numbers.push_back(JsonNode::MakeNumber(std::round(vector[i] * 1e4) / 1e4));  // four decimals
    return JsonNode::MakeList(std::move(numbers));
}

// Gives a renderer without materials the material "paint", which shows the colours of the mesh's vertices.
void SetDefaultMaterial(JsonNode& renderer) {
    if (!renderer.Find("materials"))
        renderer["materials"] = JsonNode::MakeList({JsonNode::MakeText("paint")});
}

// Packs layouts, the meshes that they describe, and photos of them.
class LayoutPacker {
public:
    explicit LayoutPacker(ContentBuilder& builder) : builder_(builder) {
        const JsonNode tokens = ParseSource("tokens.json", ReadFile(builder.content / "tokens.json"));
        for (const auto& file : builder.FindSources("shapes", ".json"))
            builder.CollectErrors(file.name, [&] { shapes_.Add(file.name, file.Read()); });
        for (const auto& file : builder.FindSources("photos", ".json"))
            builder.CollectErrors(file.name, [&] { ReadPhotos(file); });
        for (const auto& file : builder.FindSources("layouts", ".json"))
            builder.CollectErrors(file.name, [&] { ReadLayout(file, tokens); });
    }

    // Packs a layout as a scene, which the game opens as a whole, or as a template, of which it makes copies.
    // Layouts that others only include aren't packed, because they are already part of those.
    void Pack(const ContentBuilder::SourceFile& file) {
        const std::string name = LayoutName(file), folder = BundleFolder(file, "ui_core");
        const bool isOnlyIncluded = folder.starts_with("parts") || folder == "look";
        const auto layout = layouts_.find(name);
        const bool couldBeRead = layout != layouts_.end();  // otherwise its errors have been reported already
        if (isOnlyIncluded || !couldBeRead) return;
        CheckIncludes(file.name, layout->second);

        const bool isScene = folder == "scenes" || folder == "builtin/scenes";
        const std::string bytes = WriteTemplate(name);
        ContentBuilder::PackedAsset asset{{file.stem, isScene ? "scene" : "template", bytes}, file.name};
        CollectReferencesOfLayout(name, asset.possibleReferences);
        if (isScene) PackNavMesh(file, asset);
        const std::string bundle = ChooseBundle(file, folder, isScene);
        builder_.Add(bundle, std::move(asset));
    }

    void PackPhotos() {
        for (const Photo& photo : photos_)
            builder_.CollectErrors(photo.file, [&] {
                builder_.Add("textures", {{photo.name, "texture", RenderPhoto(photo)}, photo.file});
            });
    }

private:
    struct Layout {
        std::string json;
        std::set<std::string> possibleReferences;  // texts in it that may be names of assets or layouts
        std::vector<JsonNode> includes;            // names of other layouts
    };
    struct Photo {
        std::string file, name;
        JsonNode source;
    };

    // Each scene has a bundle of its own, which is called like the scene. Other layouts are in the bundle
    // that is called like their folder.
    static std::string ChooseBundle(const ContentBuilder::SourceFile& file, const std::string& folder,
                                    bool isScene) {
        const bool isBuiltIn = folder.starts_with("builtin");
        if (isBuiltIn) return "builtin";
        return isScene ? file.stem : folder;
    }

    void CheckIncludes(const std::string& file, const Layout& layout) const {
        for (const JsonNode& include : layout.includes)
            if (!layouts_.contains(include.text))
                throw SourceError(file, include.line, "there is no layout \"" + include.text + '"');
    }

    // ---- reading sources ----

    void ReadLayout(const ContentBuilder::SourceFile& file, const JsonNode& tokens) {
        JsonNode source = file.Read();
        ReplaceTokens(file.name, source, tokens);
        ExpandShapes(file.name, source);
        Layout& layout = layouts_[LayoutName(file)];
        CheckIcons(file.name, source);
        CollectIncludesAndTextIds(file.name, source, layout.includes);
        layout.json = source.ToJson();
        CollectPossibleReferences(source, layout.possibleReferences);
    }

    // Reports icons that a layout shows, but that are in no atlas.
    void CheckIcons(const std::string& file, const JsonNode& node) {
        static const std::set<std::string> kSprites{"Sprite", "ProgressBar", "ScrollBar", "Slider"};
        for (const JsonNode& item : node.items) CheckIcons(file, item);
        for (const auto& [key, value] : node.members) {
            const JsonNode* icon = kSprites.contains(key) ? value.Find("name") : nullptr;
            if (icon && !icon->text.empty() && !builder_.icons.contains(icon->text))
                builder_.ReportMissing(file, icon->line, "there is no icon \"" + icon->text + '"');
            CheckIcons(file, value);
        }
    }

    // Collects the names of the layouts that a layout includes, and the ids of the texts that it shows.
    void CollectIncludesAndTextIds(const std::string& file, const JsonNode& node,
                                   std::vector<JsonNode>& includes) {
        for (const JsonNode& item : node.items) CollectIncludesAndTextIds(file, item, includes);
        for (const auto& [key, value] : node.members) {
            if (key == "include") includes.push_back(value);
            if (key == "_stringID") builder_.textReferences.push_back({file, value});
            CollectIncludesAndTextIds(file, value, includes);
        }
    }

    // Reads a file with photos. Each has a name and PhotoSettings, for which the file can have defaults:
    //
    //     { "usual": { "size": [280, 168] },
    //       "pictures": {
    //         "lobby_rifle": "gv_rifle",                             shows the layout models/gv_rifle
    //         "lobby_cap": { "show": { … }, "turn": [14, 205] } } }  shows these objects, with own settings
    void ReadPhotos(const ContentBuilder::SourceFile& file) {
        const JsonNode source = file.Read();
        const JsonNode *photos = source.Find("pictures"), *defaultSettings = source.Find("usual");
        if (!photos) throw SourceError(file.name, 1, "a file with photos needs \"pictures\"");
        for (const auto& [name, description] : photos->members) {
            JsonNode photo;
            if (description.kind == JsonNode::Kind::Object)
                photo = description;
            else
                photo["show"] = description;
            photo.AddMissingMembers(defaultSettings);
            photos_.push_back({file.name, name, std::move(photo)});
        }
    }

    // ---- meshes from shapes ----

    // Replaces descriptions of shapes by meshes and colliders, because the game only knows these, and
    // completes minimaps. Does so in an object, in its children, and in the changes that it makes to an
    // included layout.
    void ExpandShapes(const std::string& file, JsonNode& object) {
        const JsonNode* children = object.Find("children");
        if (children && children->kind != JsonNode::Kind::List)  // a single child needs no list
            object["children"] = JsonNode::MakeList({*children}, children->line);
        if (object.Find("MinimapPlane")) SetMinimapSize(object["MinimapPlane"]);
        if (object.Find("solid")) AddColliders(file, object);  // first, because it needs the "shapes", too
        if (object.Find("shapes")) ReplaceShapesByMesh(file, object);
        if (object.Find("SkinnedRenderer")) ReplaceFigureByMeshes(file, object["SkinnedRenderer"]);
        if (object.Find("children"))
            for (JsonNode& child : object["children"].items) ExpandShapes(file, child);
        if (object.Find("change"))
            for (auto& [path, changedObject] : object["change"].members) ExpandShapes(file, changedObject);
    }

    void ReplaceShapesByMesh(const std::string& file, JsonNode& object) {
        JsonNode mesh = PackMesh(file, *object.Find("shapes"), kNoPalette);
        JsonNode& renderer = object["MeshRenderer"];
        renderer["mesh"] = std::move(mesh);
        SetDefaultMaterial(renderer);
        object.Remove("shapes");
    }

    // Replaces the key "figure" of a SkinnedRenderer, which names a character's model, by a mesh for each
    // bone. The key "colours" is a palette: it gives the colours for the names that the model's shapes use.
    // So characters with the same model can differ in their clothes.
    void ReplaceFigureByMeshes(const std::string& file, JsonNode& renderer) {
        const JsonNode* figure = renderer.Find("figure");
        if (!figure) return;
        const JsonNode* palette = renderer.Find("colours");
        std::vector<JsonNode> parts;
        for (const auto& [bone, shapes] : shapes_.ShapesByBone(file, *figure)) {
            JsonNode& part = parts.emplace_back();
            part["bone"] = JsonNode::MakeText(bone);
            part["mesh"] = PackMesh(file, shapes, palette);
        }
        renderer.Remove("figure");
        renderer.Remove("colours");
        renderer["parts"] = JsonNode::MakeList(std::move(parts));
        SetDefaultMaterial(renderer);
    }

    // Makes a mesh from shapes, and returns its name. Equal shapes share one mesh, so that the renderer can
    // draw them together.
    JsonNode PackMesh(const std::string& file, const JsonNode& shapes, const JsonNode* palette) {
        const std::string bytes = MakeMesh(shapes_.Expand(file, shapes, palette)).Write();
        const std::string name = "mesh " + HashHex(bytes);
        if (!builder_.HasAsset(name)) {
            ContentBuilder::PackedAsset mesh{{name, "mesh", bytes}, file};
            mesh.isInAssetTable = false;
            builder_.Add("models", std::move(mesh));
        }
        return JsonNode::MakeText(name);
    }

    // Replaces the key "solid" of an object by colliders for its shapes. The colliders that stop players and
    // those that stop shots are on different layers, because shots pass through gaps that are too small for
    // players. "solid" names the surface's material, which decides how a hit sounds.
    void AddColliders(const std::string& file, JsonNode& object) {
        const JsonNode surface = object["solid"];
        object.Remove("solid");
        JsonNode& children = object["children"];
        children.kind = JsonNode::Kind::List;
        const JsonNode* shapes = object.Find("shapes");
        if (!shapes) throw SourceError(file, surface.line, "an object with \"solid\" needs \"shapes\", too");
        using enum ShapeGroups::Purpose;
        for (const Shape& shape : shapes_.Expand(file, *shapes, kNoPalette, BodyCollisions))
            children.items.push_back(MakeCollider(shape, "Character_Collider", kNoSurface));
        for (const Shape& shape : shapes_.Expand(file, *shapes, kNoPalette, ShotCollisions))
            children.items.push_back(MakeCollider(shape, "WorldModel", &surface));
    }

    // Returns an object with a box collider around a shape. `surface` names the material, and may be null.
    static JsonNode MakeCollider(const Shape& shape, const char* layer, const JsonNode* surface) {
        JsonNode object;
        object["name"] = JsonNode::MakeText("solid");
        object["position"] = ToJsonList(shape.pose.position);
        object["rotation"] = ToJsonList(ToEuler(shape.pose.rotation));
        object["layer"] = JsonNode::MakeText(layer);
        if (surface) object["tag"] = *surface;
        JsonNode& collider = object["BoxCollider"];
        collider["size"] = ToJsonList(2.0f * shape.HalfExtents() * shape.pose.scale);
        collider["isStatic"] = JsonNode::MakeBool(true);
        return object;
    }

    // Sets the size of the ground that a minimap's texture shows. The texture is a photo of the map from
    // above, so the size follows from the camera of that photo.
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

    // Adds the texts of a layout, and of all layouts that it includes, that may be names of assets.
    void CollectReferencesOfLayout(const std::string& name, std::set<std::string>& references) const {
        const auto layout = layouts_.find(name);
        if (layout == layouts_.end()) return;
        for (const std::string& reference : layout->second.possibleReferences) {
            const bool isNew = references.insert(reference).second;
            if (isNew) CollectReferencesOfLayout(reference, references);
        }
    }

    // Adds a navigation mesh to a map if its NavGround component refers to one. For the map "yard", this
    // asset has to be called "yard_ground".
    void PackNavMesh(const ContentBuilder::SourceFile& file, const ContentBuilder::PackedAsset& scene) {
        const std::string name = file.stem + "_ground";
        const std::string& sceneBytes = scene.asset.bytes;
        const bool isWanted = scene.possibleReferences.contains(name);
        if (!isWanted) return;
        // Change this number whenever BuildNavMesh() changes, so that the cached meshes are made again.
        constexpr const char* kVersion = "ground 2";
        const std::string navMesh =
            builder_.BuildCached(kVersion + sceneBytes, [&] { return BuildNavMesh(sceneBytes); });
        ContentBuilder::PackedAsset asset{{name, "ground", navMesh}, file.name};
        asset.isInAssetTable = false;
        builder_.Add(file.stem, std::move(asset));
    }

    // Returns a layout with what a photo shows: a model by its name, or objects that the photo's source
    // describes.
    Layout MakePhotoLayout(const Photo& photo) {
        const JsonNode* shown = photo.source.Find("show");
        JsonNode content = shown ? *shown : JsonNode();
        if (content.kind == JsonNode::Kind::Text) {
            JsonNode model;
            model["include"] = JsonNode::MakeText("models/" + content.text, content.line);
            content = std::move(model);
        }
        ExpandShapes(photo.file, content);
        JsonNode scene;
        scene["children"] = JsonNode::MakeList({content});
        Layout layout;
        layout.json = scene.ToJson();
        CollectPossibleReferences(scene, layout.possibleReferences);
        return layout;
    }

    // Returns a bundle with all assets that a layout needs.
    std::string BundleDependencies(const std::string& layoutName) const {
        std::set<std::string> names;
        CollectReferencesOfLayout(layoutName, names);
        std::vector<Bundle::PackedAsset> assets;
        for (const auto& needed : builder_.FindWithDependencies(std::move(names)))
            assets.push_back(needed.asset);
        return Bundle::Write(assets);
    }

    // Returns a photo as a PNG file. Photos are cached, because rendering takes long. The cache's key
    // contains all that a photo shows, so that it is only taken again when something in it has changed.
    std::string RenderPhoto(const Photo& photo) {
        constexpr const char* kPhotoLayout = "photo";  // replaces the layout of the last photo
        const PhotoSettings settings = PhotoSettings::Read(photo.file, photo.source);
        layouts_[kPhotoLayout] = MakePhotoLayout(photo);
        const std::string bundleBytes = BundleDependencies(kPhotoLayout);
        const std::string sceneBytes = WriteTemplate(kPhotoLayout);
        const std::string cacheKey =
            kRendererHash + photo.source.ToJson() + sceneBytes + Bundle::ReadHash(bundleBytes);
        return builder_.BuildCached(cacheKey, [&] {
            // The scene finds its assets in all bundles that are open while it is rendered.
            const auto openBundle = Bundle::Open("photo", bundleBytes);
            if (!renderer_) renderer_ = std::make_unique<OffscreenRenderer>();
            return renderer_->Render(settings, sceneBytes)->ToPng();
        });
    }

    static constexpr const JsonNode* kNoPalette = nullptr;  // for shapes that don't name their colours
    static constexpr const JsonNode* kNoSurface = nullptr;

    ContentBuilder& builder_;
    ShapeGroups shapes_;
    std::vector<Photo> photos_;
    std::map<std::string, Layout> layouts_;        // by name
    std::unique_ptr<OffscreenRenderer> renderer_;  // null until there is a photo that isn't cached
};

}  // namespace

void PackLayouts(ContentBuilder& builder) {
    LayoutPacker packer(builder);
    for (const auto& file : builder.FindSources("layouts", ".json"))
        builder.CollectErrors(file.name, [&] { packer.Pack(file); });
    packer.PackPhotos();
}

// ---- textures and atlases ----

// Adds the textures to the bundles that clients download: PNG files, and images that are described by vector
// paths.
void PackTextures(ContentBuilder& builder) {
    for (const auto& file : builder.FindSources("pictures", ".png"))
        builder.CollectErrors(file.name, [&] {
            std::string png = ReadFile(file.path);
            if (!Texture::FromPng(png)) throw std::runtime_error("this is no valid PNG file");
            builder.Add(BundleFolder(file, "textures"), {{file.stem, "texture", std::move(png)}, file.name});
        });
    for (const auto& file : builder.FindSources("pictures", ".json"))
        builder.CollectErrors(file.name, [&] {
            const JsonNode source = file.Read();
            for (const auto& [name, image] : source.members) {
                const auto draw = [&image = image] { return DrawVectorImage(image)->ToPng(); };
                std::string png = builder.BuildCached("picture " + image.ToJson(), draw);
                builder.Add(BundleFolder(file, "textures"), {{name, "texture", std::move(png)}, file.name});
            }
        });
}

namespace {

// Draws an atlas, and returns its texture and its template in one text, because they have to fit each other
// and are cached together.
std::string DrawAndWriteAtlas(const std::string& name, const std::vector<AtlasSource>& sources) {
    const PackedAtlas atlas = MakeAtlas(name, sources);
    ByteWriter writer;
    writer.WriteString(atlas.texture->ToPng());
    writer.WriteString(Template::Write(name, [&](const std::string&) { return atlas.layout; }));
    return writer.bytes;
}

// Draws all icons of an atlas into one texture, and packs it with a template that says where each icon is.
// Layouts can use these icons from then on.
void PackAtlas(ContentBuilder& builder, const fs::path& folder) {
    const std::string name = folder.filename(), file = "atlas/" + name;
    const auto sources = ReadAtlas(folder);
    for (const AtlasSource& source : sources)
        for (const auto& [icon, image] : source.images.members) builder.icons.insert(icon);

    std::string cacheKey = name;  // followed by the descriptions of all icons
    for (const AtlasSource& source : sources) cacheKey += source.images.ToJson();
    const std::string cached =
        builder.BuildCached(cacheKey, [&] { return DrawAndWriteAtlas(name, sources); });
    ByteReader reader(cached);
    const std::string texture(reader.ReadString()), layout(reader.ReadString());
    builder.Add("ui_core", {{name + "_picture", "texture", texture}, file});
    ContentBuilder::PackedAsset atlasTemplate{{name, "template", layout}, file};
    atlasTemplate.possibleReferences = {name + "_material"};
    builder.Add("ui_core", std::move(atlasTemplate));
}

}  // namespace

void PackAtlases(ContentBuilder& builder) {
    const fs::path folder = builder.content / "atlas";
    if (!fs::exists(folder)) return;
    for (const auto& atlas : fs::directory_iterator(folder))
        builder.CollectErrors("atlas", [&] { PackAtlas(builder, atlas); });
}

// ---- materials, animations and fonts ----

namespace {

// Checks a material by reading it as the game does. Its textures are left out, because they can't be loaded
// before there are bundles.
void CheckMaterial(const std::string& file, const std::string& name, const JsonNode& material) {
    JsonNode withoutTextures = material;
    withoutTextures.Remove("texture");
    withoutTextures.Remove("textures");
    try {
        Material::Read(withoutTextures.ToJson());
    } catch (const JsonError& error) {
        throw SourceError(file, material.line, name + ": " + error.what());
    }
}

}  // namespace

// Packs materials, which say how surfaces are drawn. The materials of a file go into the bundle that has the
// file's name.
void PackMaterials(ContentBuilder& builder) {
    for (const auto& file : builder.FindSources("materials", ".json"))
        builder.CollectErrors(file.name, [&] {
            const JsonNode source = file.Read();
            for (const auto& [name, material] : source.members) {
                CheckMaterial(file.name, name, material);
                ContentBuilder::PackedAsset asset{{name, "material", material.ToJson()}, file.name};
                CollectPossibleReferences(material, asset.possibleReferences);
                builder.Add(file.stem, std::move(asset));
            }
        });
}

namespace {

// Completes a set of clips whose key "of" names another set, like
// { "of": "pv_basecontroller", "clips": [ … ] }. Adds all poses and clips of that other set that this one
// lacks. So a weapon's set only needs the clips in which this weapon is handled differently.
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

// Returns which kind of animation a source describes: a state machine (controller), a set of clips, or an
// override, which replaces the clips of a controller.
std::string AnimationKind(const JsonNode& source) {
    if (source.Find("layers")) return "controller";
    if (source.Find("base")) return "override";
    return "clips";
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

// Packs animations, after checking that the game can read them.
void PackAnimations(ContentBuilder& builder) {
    for (const auto& file : builder.FindSources("animation", ".json"))
        builder.CollectErrors(file.name, [&] {
            JsonNode source = file.Read();
            InheritClips(builder, file, source);
            const std::string kind = AnimationKind(source);
            ContentBuilder::PackedAsset asset{{file.stem, kind, source.ToJson()}, file.name};
            const std::string& json = asset.asset.bytes;
            CheckAnimation(file.name, kind, json);
            CollectPossibleReferences(source, asset.possibleReferences);
            builder.Add(BundleFolder(file, "anim"), std::move(asset));
        });
}

namespace {

// Throws if a font can't be loaded. A font is only loaded when one of its letters is needed, so this asks for
// the letter A.
void CheckFontLoads(const std::string& bytes) {
    for (const bool isBold : {false, true}) GlyphAtlas().FaceFor(Font::Read(bytes), isBold, 'A');
}

}  // namespace

// Packs the fonts that fonts.json lists, after checking that they can be loaded. The list has the paths of
// fonts that are installed on this machine.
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
                CheckFontLoads(bytes);
            } catch (const std::runtime_error& error) {
                throw SourceError("fonts.json", font.line, name + ": " + error.what());
            }
            builder.Add("fonts", {{name, "font", bytes}, "fonts.json"});
        }
    });
}

}  // namespace tools
