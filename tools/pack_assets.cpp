// Packs all assets that clients load by name, except sounds. The folder of a source decides which bundle gets
// the asset.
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

// Returns the subfolder that a source is in, like "hud" for "pictures/hud/icon.png", or "" for a source that
// isn't in a subfolder, like "pictures/icon.png".
std::string SubfolderOf(const ContentBuilder::SourceFile& file) {
    const fs::path path = file.pathInContent;
    const fs::path folder = path.parent_path().lexically_relative(*path.begin());
    return folder == "." ? "" : folder.generic_string();
}

// Returns the name of the bundle that gets a source's asset: the source's subfolder, or the default for a
// source that isn't in a subfolder.
std::string BundleNameFor(const ContentBuilder::SourceFile& file, const std::string& defaultBundle) {
    const std::string folder = SubfolderOf(file);
    return folder.empty() ? defaultBundle : folder;
}

constexpr const char* kUiBundle = "ui_core";  // for layouts without a subfolder, and for icons

// Returns the list under a key of an object. If the key is missing, adds it with an empty list.
JsonNode& GetOrAddList(JsonNode& object, std::string_view key) {
    JsonNode& list = object[key];
    list.kind = JsonNode::Kind::List;  // a key that was just added has no kind yet
    return list;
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

// Packs layouts, which are the sources of scenes and prefabs. Also packs the meshes that layouts describe by
// shapes, and screenshots of models.
class LayoutPacker {
public:
    // Reads all sources. Shapes and screenshots come before the layouts, because ReadLayout() turns shapes
    // into meshes, and takes the size of a minimap from its screenshot.
    explicit LayoutPacker(ContentBuilder& builder) : builder_(builder) {
        const JsonNode tokens = ParseSource("tokens.json", ReadFile(builder.contentFolder / "tokens.json"));
        for (const auto& file : builder.FindSources("shapes", ".json"))
            builder.RunAndCollectErrors(file.nameInErrors,
                                        [&] { shapeGroups_.Add(file.nameInErrors, file.Read()); });
        for (const auto& file : builder.FindSources("photos", ".json"))
            builder.RunAndCollectErrors(file.nameInErrors, [&] { ReadScreenshots(file); });
        for (const auto& file : builder.FindSources("layouts", ".json"))
            builder.RunAndCollectErrors(file.nameInErrors, [&] { ReadLayout(file, tokens); });
    }

    // Packs a layout, which is the source of a scene or a prefab, into the bundle that its folder decides.
    // Skips layouts that are only parts of others, because the layouts that include these parts contain them.
    void PackLayout(const ContentBuilder::SourceFile& file) {
        const std::string folder = SubfolderOf(file);
        if (IsIncludeFolder(folder)) return;
        const auto found = layouts_.find(LayoutName(file));
        const bool couldBeRead = found != layouts_.end();  // otherwise its errors have been reported already
        if (!couldBeRead) return;
        const Layout& layout = found->second;
        CheckIncludes(file.nameInErrors, layout);
        ContentBuilder::Asset asset = MakeSceneOrPrefab(file, layout);
        if (IsSceneFolder(folder)) PackNavMesh(file, asset);
        builder_.Add(ChooseBundle(file), std::move(asset));
    }

    void PackScreenshots() {
        for (const ScreenshotSource& screenshot : screenshots_)
            builder_.RunAndCollectErrors(screenshot.file, [&] {
                std::string png = RenderScreenshot(screenshot);
                builder_.Add(
                    "textures",
                    {{.name = screenshot.name, .kind = "texture", .bytes = std::move(png)}, screenshot.file});
            });
    }

private:
    struct Layout {
        std::string json;
        std::set<std::string> possibleDependencies;  // all texts that may be names of assets or layouts
        std::vector<JsonNode> includes;              // names of the layouts that this one includes
    };
    // Describes a screenshot that has to be rendered.
    struct ScreenshotSource {
        std::string file, name;
        JsonNode json;  // what the screenshot shows, and its settings
    };

    // Layouts in these folders aren't packed, because they are already part of the layouts that include them.
    static bool IsIncludeFolder(const std::string& folder) {
        return folder.starts_with("parts") || folder == "look";
    }

    static bool IsSceneFolder(const std::string& folder) {
        return folder == "scenes" || folder == "builtin/scenes";
    }

    // Returns the name of the bundle that gets a layout. Each scene has a bundle of its own, which is called
    // like the scene. Other layouts are in the bundle that is called like their folder.
    static std::string ChooseBundle(const ContentBuilder::SourceFile& file) {
        const std::string folder = SubfolderOf(file);
        const bool isBuiltIn = folder.starts_with("builtin");
        if (isBuiltIn) return "builtin";
        return IsSceneFolder(folder) ? file.stem : BundleNameFor(file, kUiBundle);
    }

    // Throws a SourceError if a layout includes another one that doesn't exist.
    void CheckIncludes(const std::string& file, const Layout& layout) const {
        for (const JsonNode& include : layout.includes)
            if (!layouts_.contains(include.text))
                throw SourceError(file, include.line, "there is no layout \"" + include.text + '"');
    }

    // ---- reading sources ----

    // Reads a layout, and replaces its design tokens and shorthands, which the game can't read. Also collects
    // the names of everything that the layout needs.
    void ReadLayout(const ContentBuilder::SourceFile& file, const JsonNode& tokens) {
        JsonNode source = file.Read();
        ReplaceTokens(file.nameInErrors, source, tokens);
        ExpandAllShorthands(file.nameInErrors, source);
        Layout& layout = layouts_[LayoutName(file)];
        CheckIcons(file.nameInErrors, source);
        CollectIncludesAndTextIds(file.nameInErrors, source, layout.includes);
        layout.json = source.ToJson();
        CollectPossibleDependencies(source, layout.possibleDependencies);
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

    // Returns the description of a screenshot as an object: "x" is short for { "show": "x" }.
    static JsonNode WithoutShortForm(const JsonNode& description) {
        if (description.kind == JsonNode::Kind::Object) return description;
        JsonNode screenshot;
        screenshot["show"] = description;
        return screenshot;
    }

    // Reads a file that describes screenshots under the key "pictures". The key "usual" has default settings
    // for all screenshots of the file:
    //
    //     { "usual": { "size": [280, 168] },
    //       "pictures": {
    //         "lobby_rifle": "gv_rifle",                             shows the layout models/gv_rifle
    //         "lobby_cap": { "show": { … }, "turn": [14, 205] } } }  shows these objects, with own settings
    void ReadScreenshots(const ContentBuilder::SourceFile& file) {
        const JsonNode source = file.Read();
        const JsonNode *screenshots = source.Find("pictures"), *defaultsOrNull = source.Find("usual");
        if (!screenshots) throw SourceError(file.nameInErrors, 1, "a file with photos needs \"pictures\"");
        for (const auto& [name, description] : screenshots->members) {
            JsonNode screenshot = WithoutShortForm(description);
            screenshot.AddMissingMembers(defaultsOrNull);
            screenshots_.push_back({file.nameInErrors, name, std::move(screenshot)});
        }
    }

    // ---- meshes from shapes ----

    // Expands the shorthands in an object and its children, like shapes that stand for a mesh, because the
    // game can't read them. Also expands the shorthands under the key "change", which overrides values of an
    // included layout.
    void ExpandAllShorthands(const std::string& file, JsonNode& object) {
        ExpandShorthands(file, object);
        if (object.Find("children"))
            for (JsonNode& child : object["children"].items) ExpandAllShorthands(file, child);
        if (object.Find("change"))
            for (auto& [path, changedObject] : object["change"].members)
                ExpandAllShorthands(file, changedObject);
    }

    // Replaces the shorthands that only sources can contain, like shapes, by what the game can read, like
    // meshes and colliders. Doesn't expand the shorthands of the object's children.
    void ExpandShorthands(const std::string& file, JsonNode& object) {
        const JsonNode* children = object.Find("children");
        // A single child may stand without a list around it.
        const bool isSingleChild = children && children->kind != JsonNode::Kind::List;
        if (isSingleChild) object["children"] = JsonNode::MakeList({*children}, children->line);
        // Sources leave out the size of a minimap, because the size follows from the minimap's screenshot.
        if (object.Find("MinimapPlane")) SetMinimapSize(object["MinimapPlane"]);
        // The colliders come before the mesh, because both are made from the object's shapes, and adding the
        // mesh removes the shapes.
        if (object.Find("solid")) AddColliders(file, object);
        if (object.Find("shapes")) ReplaceShapesByMesh(file, object);
        if (object.Find("SkinnedRenderer")) ReplaceFigureByBoneMeshes(file, object["SkinnedRenderer"]);
    }

    void ReplaceShapesByMesh(const std::string& file, JsonNode& object) {
        JsonNode mesh = PackMeshAndReturnName(file, *object.Find("shapes"), kNoPalette);
        JsonNode& renderer = object["MeshRenderer"];
        renderer["mesh"] = std::move(mesh);
        SetDefaultMaterial(renderer);
        object.Remove("shapes");
    }

    // A SkinnedRenderer in a source can name a figure, which is a character's model made of shapes. The game
    // can't read shapes, so this function puts a mesh for each bone in the figure's place. Also adds the
    // default material if the source has none.
    void ReplaceFigureByBoneMeshes(const std::string& file, JsonNode& skinnedRenderer) {
        const JsonNode* figureName = skinnedRenderer.Find("figure");
        if (!figureName) return;  // another source, which includes this one, names the figure
        const JsonNode* colours = skinnedRenderer.Find("colours");  // a colour for each name in the shapes
        std::vector<JsonNode> parts;
        for (const auto& [boneName, shapes] : shapeGroups_.ShapesByBone(file, *figureName)) {
            JsonNode& part = parts.emplace_back();
            part["bone"] = JsonNode::MakeText(boneName);
            part["mesh"] = PackMeshAndReturnName(file, shapes, colours);
        }
        skinnedRenderer.Remove("figure");
        skinnedRenderer.Remove("colours");
        skinnedRenderer["parts"] = JsonNode::MakeList(std::move(parts));
        SetDefaultMaterial(skinnedRenderer);
    }

    // Packs a mesh that is made from shapes, and returns its name. Equal shapes share one mesh, so that the
    // renderer can draw them together.
    JsonNode PackMeshAndReturnName(const std::string& file, const JsonNode& shapes, const JsonNode* palette) {
        const std::string bytes = MakeMesh(shapeGroups_.Expand(file, shapes, palette)).Write();
        const std::string name = "mesh " + HashHex(bytes);
        if (!builder_.HasAsset(name)) {
            ContentBuilder::Asset mesh{{.name = name, .kind = "mesh", .bytes = bytes}, file};
            mesh.isInAssetTable = false;
            builder_.Add("models", std::move(mesh));
        }
        return JsonNode::MakeText(name);
    }

    // Replaces the key "solid" of an object by colliders for its shapes. The key's value is the material of
    // the object's surface, which decides how a hit sounds.
    void AddColliders(const std::string& file, JsonNode& object) {
        const JsonNode surfaceMaterial = object["solid"];
        object.Remove("solid");
        const JsonNode* shapes = object.Find("shapes");
        if (!shapes)
            throw SourceError(file, surfaceMaterial.line, "an object with \"solid\" needs \"shapes\", too");
        std::vector<JsonNode> colliders = MakeColliders(file, *shapes, surfaceMaterial);
        std::ranges::move(colliders, std::back_inserter(GetOrAddList(object, "children").items));
    }

    // Returns colliders for players, and others for shots, because shots pass through gaps that are too small
    // for players.
    std::vector<JsonNode> MakeColliders(const std::string& file, const JsonNode& shapes,
                                        const JsonNode& surfaceMaterial) const {
        constexpr const char *kPlayerCollisionLayer = "Character_Collider",
                             *kShotCollisionLayer = "WorldModel";
        using enum ShapeGroups::Usage;
        std::vector<JsonNode> colliders;
        for (const Shape& shape : shapeGroups_.Expand(file, shapes, kNoPalette, PlayerCollisions))
            colliders.push_back(MakeCollider(shape, kPlayerCollisionLayer, kNoSurfaceMaterial));
        for (const Shape& shape : shapeGroups_.Expand(file, shapes, kNoPalette, ShotCollisions))
            colliders.push_back(MakeCollider(shape, kShotCollisionLayer, &surfaceMaterial));
        return colliders;
    }

    // Returns an object with a box collider around a shape. `surfaceMaterial` may be null.
    static JsonNode MakeCollider(const Shape& shape, const char* layer, const JsonNode* surfaceMaterial) {
        JsonNode object;
        object["name"] = JsonNode::MakeText("solid");
        object["position"] = ToJsonList(shape.pose.position);
        object["rotation"] = ToJsonList(ToEuler(shape.pose.rotation));
        object["layer"] = JsonNode::MakeText(layer);
        if (surfaceMaterial) object["tag"] = *surfaceMaterial;  // tells the game what a shot has hit
        JsonNode& collider = object["BoxCollider"];
        collider["size"] = ToJsonList(2.0f * shape.HalfExtents() * shape.pose.scale);
        collider["isStatic"] = JsonNode::MakeBool(true);
        return object;
    }

    // Returns the width and length of the ground that a screenshot shows whose camera looks straight down.
    static glm::vec2 VisibleGroundSize(const ScreenshotSettings& settings) {
        const float cameraHeight = settings.cameraPosition->y;
        const float length = 2 * cameraHeight * std::tan(glm::radians(settings.fieldOfView) / 2);
        return {length * static_cast<float>(settings.size.x) / static_cast<float>(settings.size.y), length};
    }

    // Sets the size of the ground that a minimap's texture shows, if the texture is a screenshot of the map
    // from above. For other textures, the source gives the size.
    void SetMinimapSize(JsonNode& minimapPlane) const {
        const auto screenshot =
            std::ranges::find(screenshots_, minimapPlane.Text("texture"), &ScreenshotSource::name);
        if (screenshot == screenshots_.end()) return;
        const ScreenshotSettings settings = ScreenshotSettings::Read(screenshot->file, screenshot->json);
        if (!settings.cameraPosition)
            throw SourceError(screenshot->file, screenshot->json.line,
                              "the photo of a minimap needs an \"eye\"");
        const glm::vec2 size = VisibleGroundSize(settings);
        minimapPlane["size"] =
            JsonNode::MakeList({JsonNode::MakeNumber(size.x), JsonNode::MakeNumber(size.y)});
    }

    // ---- writing ----

    // Makes the asset for a layout. The game opens a scene as a whole, and makes copies of a prefab, which it
    // calls "template".
    ContentBuilder::Asset MakeSceneOrPrefab(const ContentBuilder::SourceFile& file,
                                            const Layout& layout) const {
        const std::string kind = IsSceneFolder(SubfolderOf(file)) ? "scene" : "template";
        // Layouts include each other by names with a folder, like "models/gv_rifle". The game finds the asset
        // by the last part alone.
        const std::string layoutName = LayoutName(file), assetName = file.stem;
        ContentBuilder::Asset asset{
            {.name = assetName, .kind = kind, .bytes = SerialiseLayout(layoutName, layout)},
            file.nameInErrors};
        CollectNamesWithIncludes(layout, asset.possibleDependencies);
        return asset;
    }

    // Returns the bytes by which a bundle stores a layout, together with all layouts that it includes.
    std::string SerialiseLayout(const std::string& name, const Layout& layout) const {
        return Template::Write(name, [&](const std::string& wanted) -> std::optional<std::string> {
            if (wanted == name) return layout.json;
            const auto included = layouts_.find(wanted);
            return included == layouts_.end() ? std::nullopt : std::optional(included->second.json);
        });
    }

    // Adds the names of all assets that a layout and the layouts in it need.
    void CollectNamesWithIncludes(const Layout& layout, std::set<std::string>& names) const {
        for (const std::string& name : layout.possibleDependencies) {
            const bool isNew = names.insert(name).second;
            const auto included = layouts_.find(name);
            if (isNew && included != layouts_.end()) CollectNamesWithIncludes(included->second, names);
        }
    }

    // Packs the navigation mesh of a map, by which bots find their way. A map only has such a mesh if a
    // NavGround component in its scene names the mesh. For the map "yard", this name has to be "yard_ground".
    void PackNavMesh(const ContentBuilder::SourceFile& sceneFile, const ContentBuilder::Asset& scene) {
        const std::string& mapName = sceneFile.stem;
        const std::string navMeshName = mapName + "_ground";
        const bool isMentionedInScene = scene.possibleDependencies.contains(navMeshName);
        if (!isMentionedInScene) return;
        constexpr const char* kNavMeshKind = "ground";  // what the game calls a navigation mesh
        ContentBuilder::Asset navMesh{
            {.name = navMeshName, .kind = kNavMeshKind, .bytes = BuildNavMeshCached(scene.bytes)},
            sceneFile.nameInErrors};
        navMesh.isInAssetTable = false;             // clients only load the mesh with the map's scene
        builder_.Add(mapName, std::move(navMesh));  // the scene's bundle has the map's name
    }

    std::string BuildNavMeshCached(const std::string& sceneBytes) {
        constexpr const char* kCacheVersion = "ground 2";  // raise the number whenever BuildNavMesh() changes
        return builder_.BuildCached(kCacheVersion + sceneBytes, [&] { return BuildNavMesh(sceneBytes); });
    }

    // Returns the JSON of an object that includes the layout of a model.
    static JsonNode MakeModelObject(const JsonNode& modelName) {
        JsonNode object;
        object["include"] = JsonNode::MakeText("models/" + modelName.text, modelName.line);
        return object;
    }

    // Returns the object that a screenshot shows. The key "show" holds the name of a model, or describes the
    // object itself. Without this key, the object and the screenshot are empty.
    static JsonNode ReadShownObject(const JsonNode& source) {
        const JsonNode* shown = source.Find("show");
        if (!shown) return {};
        const bool isModelName = shown->kind == JsonNode::Kind::Text;
        return isModelName ? MakeModelObject(*shown) : *shown;
    }

    // Returns a scene that only has the object that a screenshot shows.
    Layout MakeScreenshotScene(const ScreenshotSource& screenshot) {
        JsonNode shownObject = ReadShownObject(screenshot.json);
        ExpandAllShorthands(screenshot.file, shownObject);  // replaces shapes by meshes, for example
        JsonNode sceneJson;
        sceneJson["children"] = JsonNode::MakeList({shownObject});
        Layout scene;
        scene.json = sceneJson.ToJson();
        CollectPossibleDependencies(sceneJson, scene.possibleDependencies);
        return scene;
    }

    // Returns a bundle with all assets that a layout needs.
    std::string MakeBundleOfDependencies(const Layout& layout) const {
        std::set<std::string> names;
        CollectNamesWithIncludes(layout, names);
        const auto assets = builder_.CopyWithDependencies(std::move(names));
        return Bundle::Write(ToStoredAssets(assets));
    }

    // Returns a screenshot as a PNG file, from the cache if possible, because rendering takes long. The cache
    // key contains everything that the screenshot shows, and a hash of the renderer's code, which the build
    // computes. So a screenshot is rendered again when its model or the renderer changes.
    std::string RenderScreenshot(const ScreenshotSource& screenshot) {
        const ScreenshotSettings settings = ScreenshotSettings::Read(screenshot.file, screenshot.json);
        const Layout scene = MakeScreenshotScene(screenshot);
        const std::string bundleBytes = MakeBundleOfDependencies(scene);
        const std::string sceneBytes = SerialiseLayout(kScreenshotName, scene);
        const std::string cacheKey =
            kRendererHash + screenshot.json.ToJson() + sceneBytes + Bundle::ReadHash(bundleBytes);
        return builder_.BuildCached(cacheKey, [&] { return RenderScene(settings, sceneBytes, bundleBytes); });
    }

    // Renders a scene whose assets are in a bundle, and returns the image as a PNG file.
    std::string RenderScene(const ScreenshotSettings& settings, const std::string& sceneBytes,
                            const std::string& bundleBytes) {
        // The scene finds its assets in open bundles, so this bundle stays open until the scene is rendered.
        const auto openBundle = Bundle::Open(kScreenshotName, bundleBytes);
        if (!renderer_) renderer_ = std::make_unique<OffscreenRenderer>();
        return renderer_->Render(settings, sceneBytes)->ToPng();
    }

    static constexpr const char* kScreenshotName = "photo";  // name of each screenshot's scene and bundle
    // Stands for the palette of shapes that give their colours directly.
    static constexpr const JsonNode* kNoPalette = nullptr;
    static constexpr const JsonNode* kNoSurfaceMaterial = nullptr;

    ContentBuilder& builder_;
    ShapeGroups shapeGroups_;
    std::vector<ScreenshotSource> screenshots_;
    std::map<std::string, Layout> layouts_;        // by name
    std::unique_ptr<OffscreenRenderer> renderer_;  // null until there is a screenshot that isn't cached
};

}  // namespace

void PackLayouts(ContentBuilder& builder) {
    LayoutPacker packer(builder);
    for (const auto& file : builder.FindSources("layouts", ".json"))
        builder.RunAndCollectErrors(file.nameInErrors, [&] { packer.PackLayout(file); });
    packer.PackScreenshots();
}

// ---- textures and atlases ----

namespace {

constexpr const char* kTextureBundle = "textures";  // for textures without a subfolder

void PackPngTexture(ContentBuilder& builder, const ContentBuilder::SourceFile& file) {
    std::string png = ReadFile(file.path);
    if (!Texture::FromPng(png)) throw std::runtime_error("this is no valid PNG file");
    const std::string bundle = BundleNameFor(file, kTextureBundle);
    builder.Add(bundle, {{.name = file.stem, .kind = "texture", .bytes = std::move(png)}, file.nameInErrors});
}

// Draws and packs the textures that a JSON file describes by vector paths.
void PackVectorTextures(ContentBuilder& builder, const ContentBuilder::SourceFile& file) {
    constexpr const char* kCachePrefix = "picture ";  // tells textures apart from other cached files
    const JsonNode source = file.Read();
    const std::string bundle = BundleNameFor(file, kTextureBundle);
    for (const auto& [name, description] : source.members) {
        const auto draw = [&json = description] { return DrawVectorImage(json)->ToPng(); };
        std::string png = builder.BuildCached(kCachePrefix + description.ToJson(), draw);
        builder.Add(bundle, {{.name = name, .kind = "texture", .bytes = std::move(png)}, file.nameInErrors});
    }
}

}  // namespace

// Packs the textures, whose sources are in the folder "pictures".
void PackTextures(ContentBuilder& builder) {
    for (const auto& file : builder.FindSources("pictures", ".png"))
        builder.RunAndCollectErrors(file.nameInErrors, [&] { PackPngTexture(builder, file); });
    for (const auto& file : builder.FindSources("pictures", ".json"))
        builder.RunAndCollectErrors(file.nameInErrors, [&] { PackVectorTextures(builder, file); });
}

namespace {

// The files of an atlas, as bundles store them.
struct AtlasFiles {
    std::string texture;  // a PNG file with all icons
    std::string layout;   // says where in the texture each icon is

    // Joins both files, so that they are cached together and always fit each other.
    std::string Join() const {
        ByteWriter writer;
        writer.WriteString(texture);
        writer.WriteString(layout);
        return writer.bytes;
    }
    static AtlasFiles Split(const std::string& joinedFiles) {
        ByteReader reader(joinedFiles);
        AtlasFiles files;
        files.texture = reader.ReadString();
        files.layout = reader.ReadString();
        return files;
    }
};

// Returns the bytes by which a bundle stores the layout of an atlas.
std::string SerialiseAtlasLayout(const std::string& name, const std::string& layout) {
    // Template::Write() asks for layouts by their names, and the atlas's layout is the only one here.
    return Template::Write(name, [&](const std::string&) { return layout; });
}

// Draws an atlas, or returns it from the cache.
AtlasFiles DrawAtlasCached(ContentBuilder& builder, const std::string& name,
                           const std::vector<AtlasSource>& sources) {
    std::string cacheKey = name;  // followed by the descriptions of all icons
    for (const AtlasSource& source : sources) cacheKey += source.images.ToJson();
    const std::string joinedFiles = builder.BuildCached(cacheKey, [&] {
        const PackedAtlas atlas = MakeAtlas(name, sources);
        const AtlasFiles files{.texture = atlas.texture->ToPng(),
                               .layout = SerialiseAtlasLayout(name, atlas.layout)};
        return files.Join();
    });
    return AtlasFiles::Split(joinedFiles);
}

// Adds the names of an atlas's icons to `builder.icons`, by which PackLayouts() finds out whether the icons
// in layouts exist.
void AddIconNames(ContentBuilder& builder, const std::vector<AtlasSource>& sources) {
    for (const AtlasSource& source : sources)
        for (const auto& [icon, image] : source.images.members) builder.icons.insert(icon);
}

// Draws all icons of an atlas into one texture. Packs the texture, and a layout that says where each icon is.
void PackAtlas(ContentBuilder& builder, const fs::path& folder) {
    const std::string name = folder.filename(), file = "atlas/" + name;
    const auto sources = ReadAtlasSources(folder);
    AddIconNames(builder, sources);

    const AtlasFiles files = DrawAtlasCached(builder, name, sources);
    builder.Add(kUiBundle, {{.name = name + "_picture", .kind = "texture", .bytes = files.texture}, file});
    ContentBuilder::Asset layout{{.name = name, .kind = "template", .bytes = files.layout}, file};
    layout.possibleDependencies = {name + "_material"};  // draws the texture; see content/materials
    builder.Add(kUiBundle, std::move(layout));
}

}  // namespace

void PackAtlases(ContentBuilder& builder) {
    const fs::path folder = builder.contentFolder / "atlas";
    if (!fs::exists(folder)) return;
    for (const auto& atlas : fs::directory_iterator(folder))
        builder.RunAndCollectErrors("atlas", [&] { PackAtlas(builder, atlas); });
}

// ---- materials, animations and fonts ----

namespace {

// Checks a material by reading it as the game does. Leaves out the material's textures, because they can't be
// loaded before there are bundles.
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

// Packs the materials of a file into the bundle that has the file's name.
void PackMaterialsOfFile(ContentBuilder& builder, const ContentBuilder::SourceFile& file) {
    const JsonNode source = file.Read();
    for (const auto& [name, material] : source.members) {
        CheckMaterial(file.nameInErrors, name, material);
        ContentBuilder::Asset asset{{.name = name, .kind = "material", .bytes = material.ToJson()},
                                    file.nameInErrors};
        CollectPossibleDependencies(material, asset.possibleDependencies);
        builder.Add(file.stem, std::move(asset));
    }
}

}  // namespace

// Packs materials, which say how surfaces are drawn.
void PackMaterials(ContentBuilder& builder) {
    for (const auto& file : builder.FindSources("materials", ".json"))
        builder.RunAndCollectErrors(file.nameInErrors, [&] { PackMaterialsOfFile(builder, file); });
}

namespace {

// Adds the clips of a parent set to `clips`, except those whose names `clips` has already.
void AddMissingClips(const JsonNode& parentClips, JsonNode& clips) {
    for (const JsonNode& clip : parentClips.items) {
        const auto hasSameName = [&](const JsonNode& own) { return own.Text("name") == clip.Text("name"); };
        if (std::ranges::none_of(clips.items, hasSameName)) clips.items.push_back(clip);
    }
}

// Reads the set of clips that a set in `file` names as its parent.
JsonNode ReadParentSet(const ContentBuilder& builder, const ContentBuilder::SourceFile& file,
                       const JsonNode& parentName) {
    const auto parentFile = builder.contentFolder / "animation" / (parentName.text + ".json");
    if (!fs::exists(parentFile))
        throw SourceError(file.nameInErrors, parentName.line,
                          "there is no animation \"" + parentName.text + '"');
    return ParseSource(parentName.text, ReadFile(parentFile));
}

// Adds the poses and clips of a parent set to a set of clips that lacks them. The key "of" names the parent,
// as in { "of": "pv_basecontroller", "clips": [ … ] }. So a weapon's set only needs the clips in which
// players handle this weapon differently. A set must not be its own ancestor, which isn't checked.
void InheritClips(const ContentBuilder& builder, const ContentBuilder::SourceFile& file, JsonNode& clipSet) {
    constexpr const char* kParentSetKey = "of";
    const JsonNode* parentName = clipSet.Find(kParentSetKey);
    if (!parentName) return;
    JsonNode parent = ReadParentSet(builder, file, *parentName);
    InheritClips(builder, file, parent);  // the parent can have a parent of its own
    clipSet.Remove(kParentSetKey);
    const JsonNode* poses = parent.Find("poses");
    if (poses && !poses->members.empty()) clipSet["poses"].AddMissingMembers(poses);
    JsonNode& clips = GetOrAddList(clipSet, "clips");  // a set may have no clips of its own
    if (const JsonNode* parentClips = parent.Find("clips")) AddMissingClips(*parentClips, clips);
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

// Packs an animation, after checking that the game can read it. The clips of a parent set are copied into the
// sets that name it, because the game doesn't know parents.
void PackAnimation(ContentBuilder& builder, const ContentBuilder::SourceFile& file) {
    constexpr const char* kDefaultBundle = "anim";
    JsonNode source = file.Read();
    InheritClips(builder, file, source);
    const std::string kind = AnimationKind(source);
    ContentBuilder::Asset asset{{.name = file.stem, .kind = kind, .bytes = source.ToJson()},
                                file.nameInErrors};
    CheckAnimation(file.nameInErrors, kind, asset.bytes);
    CollectPossibleDependencies(source, asset.possibleDependencies);
    builder.Add(BundleNameFor(file, kDefaultBundle), std::move(asset));
}

}  // namespace

void PackAnimations(ContentBuilder& builder) {
    for (const auto& file : builder.FindSources("animation", ".json"))
        builder.RunAndCollectErrors(file.nameInErrors, [&] { PackAnimation(builder, file); });
}

namespace {

constexpr const char *kFontsFile = "fonts.json", *kFontBundle = "fonts";

// Throws if a font can't be loaded. Asks for the letter A, because the engine only loads a font when one of
// its letters is needed.
void CheckFontLoads(const std::string& bytes) {
    for (const bool isBold : {false, true}) GlyphAtlas().FaceFor(Font::Read(bytes), isBold, 'A');
}

// Packs a font, after checking that it can be loaded. The description names the files of its styles, which
// are installed on this machine, and a fallback: another font, for letters that this one lacks.
void PackFont(ContentBuilder& builder, const std::string& name, const JsonNode& description) {
    const fs::path fontFolder = "/usr/share";  // where Debian's packages install fonts
    const auto readStyleIfPresent = [&](const char* style) {
        const std::string path = description.Text(style);
        return path.empty() ? "" : ReadFile(fontFolder / path);
    };
    const std::string packedFont =
        Font::Write(readStyleIfPresent("regular"), readStyleIfPresent("bold"), description.Text("fallback"));
    try {
        CheckFontLoads(packedFont);
    } catch (const std::runtime_error& error) {
        throw SourceError(kFontsFile, description.line, name + ": " + error.what());
    }
    builder.Add(kFontBundle, {{.name = name, .kind = "font", .bytes = packedFont}, /*file=*/kFontsFile});
}

}  // namespace

// Packs the fonts that fonts.json lists.
void PackFonts(ContentBuilder& builder) {
    const auto file = builder.contentFolder / kFontsFile;
    if (!fs::exists(file)) return;
    builder.RunAndCollectErrors(kFontsFile, [&] {
        const JsonNode source = ParseSource(kFontsFile, ReadFile(file));
        for (const auto& [name, description] : source.members) PackFont(builder, name, description);
    });
}

}  // namespace tools
