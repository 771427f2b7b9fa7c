// Shows what the engine can draw, without the game: a yard with light and shadows, a trail, smoke, sparks, a
// weapon in front of a second camera, and texts over it all.
//
//     demo CONTENT          opens a window; walk with W A S D and the mouse, free the mouse with Escape
//     demo CONTENT FOLDER   saves screenshots in the folder, without a window
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/assets/template.h"
#include "engine/core/maths.h"
#include "engine/input/controls.h"
#include "engine/render/camera.h"
#include "engine/render/light.h"
#include "engine/render/particles.h"
#include "engine/render/sky.h"
#include "engine/render/trail.h"
#include "engine/scene/class_info.h"
#include "tools/shapes.h"
#include "tools/sources.h"

using namespace engine;

namespace {

// The objects of the yard, in the format of content/shapes. Lengths are in metres.
constexpr char kShapes[] = R"({
"container": [ { "box": [6, 2.5, 2.4], "bevel": 0.02 }, { "box": [0.2, 2.2, 2.5], "bevel": 0.1, "at": [-2.5, 0, 0], "step": [0.5, 0, 0], "times": 11 },
    { "box": [0.14, 2.56, 2.54], "bevel": 0.1, "at": [-2.95, 0, 0], "step": [5.9, 0, 0], "times": 2 },
    { "box": [6, 0.14, 2.54], "bevel": 0.1, "at": [0, -1.2, 0], "step": [0, 2.4, 0], "times": 2 } ],
"beams": [ { "box": [1.06, 0.14, 0.14], "bevel": 0.1, "at": [0, -0.46, -0.46], "step": [0, 0.92, 0], "times": 2 },
    { "box": [1.06, 0.14, 0.14], "bevel": 0.1, "at": [0, -0.46, 0.46], "step": [0, 0.92, 0], "times": 2 } ],
"crate": [ { "box": [1, 1, 1], "bevel": 0.02, "colour": "#d3b27c" }, { "shape": "beams", "colour": "#a98450" },
    { "shape": "beams", "turn": [0, 90, 0], "colour": "#a98450" }, { "shape": "beams", "turn": [0, 0, 90], "colour": "#a98450" } ],
"crane": [ { "limb": [-7, 0, -2.2, -6.6, 13, -1.3, 0.7, 0.7], "bevel": 0.1 }, { "limb": [-7, 0, 2.2, -6.6, 13, 1.3, 0.7, 0.7], "bevel": 0.1 },
    { "limb": [7, 0, -2.2, 6.6, 13, -1.3, 0.7, 0.7], "bevel": 0.1 }, { "limb": [7, 0, 2.2, 6.6, 13, 1.3, 0.7, 0.7], "bevel": 0.1 },
    { "box": [0.5, 0.5, 4], "bevel": 0.1, "at": [-6.8, 6, 0], "step": [13.6, 0, 0], "times": 2 }, { "box": [26, 1.1, 1.6], "bevel": 0.1, "at": [3, 13.4, 0] },
    { "box": [2.4, 1.6, 2.4], "bevel": 0.1, "at": [5, 12.4, 0], "colour": "#5c7478" }, { "limb": [4.4, 12, 0, 4.4, 7.6, 0, 0.08, 0.08], "colour": "#5c7478" },
    { "limb": [5.6, 12, 0, 5.6, 7.6, 0, 0.08, 0.08], "colour": "#5c7478" }, { "shape": "container", "at": [5, 6.3, 0], "colour": "#c98a55" } ],
"rifle": [ { "box": [0.05, 0.075, 0.34], "at": [0, 0.045, 0.1], "colour": "#4b5c61" }, { "box": [0.055, 0.06, 0.24], "at": [0, 0.045, 0.36], "colour": "#c9a874" },
    { "tube": [0.012, 0.012, 0.22], "sides": 8, "at": [0, 0.052, 0.57], "turn": [90, 0, 0], "colour": "#2b373b" },
    { "tube": [0.019, 0.019, 0.06], "sides": 8, "at": [0, 0.052, 0.69], "turn": [90, 0, 0], "colour": "#2b373b" },
    { "box": [0.04, 0.12, 0.045], "at": [0, -0.03, -0.01], "turn": [14, 0, 0], "colour": "#2b373b" }, { "box": [0.036, 0.16, 0.055], "at": [0, -0.06, 0.15], "turn": [-10, 0, 0], "colour": "#2b373b" },
    { "box": [0.042, 0.085, 0.25], "at": [0, 0.03, -0.2], "turn": [-4, 0, 0], "colour": "#c9a874" }, { "box": [0.046, 0.12, 0.03], "at": [0, 0.02, -0.33], "colour": "#2b373b" },
    { "box": [0.03, 0.03, 0.15], "at": [0, 0.1, 0.1], "colour": "#2b373b" }, { "box": [0.056, 0.02, 0.04], "at": [0, 0.045, 0.26], "colour": "#f58603" } ],
"figure": [ { "limb": [-0.11, 0.94, 0, -0.16, 0.52, 0.05, 0.19, 0.2], "taper": 0.86, "colour": "#6f7d6c" }, { "limb": [-0.16, 0.54, 0.05, -0.19, 0.12, -0.02, 0.16, 0.17], "taper": 0.82, "colour": "#6f7d6c" },
    { "limb": [0.11, 0.94, 0, 0.17, 0.52, 0.07, 0.19, 0.2], "taper": 0.86, "colour": "#6f7d6c" }, { "limb": [0.17, 0.54, 0.07, 0.22, 0.12, 0.02, 0.16, 0.17], "taper": 0.82, "colour": "#6f7d6c" },
    { "box": [0.15, 0.16, 0.3], "bevel": 0.25, "at": [-0.2, 0.08, 0.03], "turn": [0, -14, 0], "colour": "#33403f" }, { "box": [0.15, 0.16, 0.3], "bevel": 0.25, "at": [0.24, 0.08, 0.07], "turn": [0, 18, 0], "colour": "#33403f" },
    { "box": [0.38, 0.16, 0.25], "bevel": 0.2, "at": [0, 0.97, 0], "colour": "#6f7d6c" }, { "box": [0.41, 0.07, 0.28], "bevel": 0.2, "at": [0, 1.04, 0], "colour": "#33403f" },
    { "box": [0.47, 0.5, 0.28], "bevel": 0.2, "taper": 0.84, "at": [0, 1.31, 0], "colour": "#c2a878" }, { "box": [0.36, 0.36, 0.06], "bevel": 0.2, "taper": 0.92, "at": [0, 1.29, 0.14], "colour": "#2f5058" },
    { "box": [0.36, 0.42, 0.17], "bevel": 0.2, "at": [0, 1.33, -0.2], "colour": "#2f5058" }, { "box": [0.1, 0.12, 0.05], "bevel": 0.2, "at": [-0.12, 1.17, 0.185], "step": [0.12, 0, 0], "times": 3, "colour": "#33403f" },
    { "box": [0.2, 0.12, 0.22], "bevel": 0.35, "at": [-0.26, 1.5, 0], "turn": [0, 0, 24], "colour": "#c2a878" }, { "box": [0.2, 0.12, 0.22], "bevel": 0.35, "at": [0.26, 1.5, 0], "turn": [0, 0, -24], "colour": "#c2a878" },
    { "tube": [0.07, 0.07, 0.1], "sides": 8, "at": [0, 1.58, 0], "colour": "#d8a27c" }, { "tube": [0.14, 0.1, 0.09], "at": [0, 1.565, 0.01], "colour": "#f58603" },
    { "box": [0.23, 0.27, 0.24], "bevel": 0.28, "taper": 0.86, "at": [0, 1.74, 0.02], "colour": "#d8a27c" }, { "box": [0.03, 0.035, 0.02], "bevel": 0.3, "at": [-0.05, 1.75, 0.14], "step": [0.1, 0, 0], "times": 2, "colour": "#20282a" },
    { "box": [0.25, 0.16, 0.2], "bevel": 0.3, "at": [0, 1.76, -0.05], "colour": "#4a3a30" }, { "box": [0.27, 0.12, 0.28], "bevel": 0.35, "at": [0, 1.87, 0], "colour": "#3b5f66" }, { "box": [0.22, 0.025, 0.14], "bevel": 0.3, "at": [0, 1.83, 0.18], "turn": [8, 0, 0], "colour": "#3b5f66" },
    { "limb": [-0.25, 1.5, 0, -0.39, 1.23, 0.12, 0.16, 0.17], "taper": 0.85, "colour": "#c2a878" }, { "limb": [-0.39, 1.25, 0.12, -0.12, 1.2, 0.42, 0.13, 0.13], "taper": 0.8, "colour": "#c2a878" },
    { "limb": [0.25, 1.5, 0, 0.36, 1.2, 0.05, 0.16, 0.17], "taper": 0.85, "colour": "#c2a878" }, { "limb": [0.36, 1.22, 0.05, 0.1, 1.13, 0.27, 0.13, 0.13], "taper": 0.8, "colour": "#c2a878" },
    { "box": [0.1, 0.1, 0.11], "bevel": 0.3, "at": [-0.12, 1.2, 0.42], "colour": "#33403f" }, { "box": [0.1, 0.1, 0.11], "bevel": 0.3, "at": [0.1, 1.13, 0.27], "colour": "#33403f" },
    { "shape": "rifle", "at": [0.08, 1.17, 0.27], "turn": [0, -20, 0], "size": 1.12 } ]
})";

// Moves its object in a horizontal circle, while the object bounces up and down.
class CircularMotion : public Component {
public:
    glm::vec3 centre{0, 0, 0};
    float radius = 1;
    float angularSpeed = 1;  // radians per second
    void OnFrame() override {
        const float angle = static_cast<float>(World::current->clock.gameTime) * angularSpeed;
        const glm::vec3 offset(std::cos(angle), std::abs(std::sin(angle * 2)) * 0.8f, std::sin(angle));
        Owner().SetPosition(centre + offset * radius);
    }
};

// Moves its object with the keyboard and the mouse, like a player who walks around.
class WalkingControls : public Component {
public:
    float yaw = 0, pitch = 0;  // degrees
    // A click locks the cursor, and Escape frees it. The player only turns and walks while it is locked.
    void OnFrame() override {
        Controls& controls = Controls::Instance();
        if (controls.WasPressed(keys::Mouse0)) controls.isCursorLocked = true;
        if (controls.WasPressed(keys::Escape)) controls.isCursorLocked = false;
        if (!controls.isCursorLocked) return;
        TurnWithMouse(controls);
        WalkWithKeys(controls);
    }

private:
    void TurnWithMouse(const Controls& controls) {
        constexpr float kSensitivity = 0.15f;
        yaw += controls.Axis("Mouse X") * kSensitivity;
        pitch = std::clamp(pitch - controls.Axis("Mouse Y") * kSensitivity, -85.0f, 85.0f);
        Owner().SetRotation(FromEuler({pitch, yaw, 0}));
    }

    void WalkWithKeys(const Controls& controls) {
        const auto keyAxis = [&](int positiveKey, int negativeKey) {
            return static_cast<float>(controls.IsHeld(positiveKey)) -
                   static_cast<float>(controls.IsHeld(negativeKey));
        };
        constexpr double kSpeed = 5;
        const glm::vec3 keyInput(keyAxis('d', 'a'), 0, keyAxis('w', 's'));
        const glm::vec3 movement = FromEuler({0, yaw, 0}) * keyInput;
        const float distance = static_cast<float>(World::current->clock.deltaTime * kSpeed);
        Owner().SetPosition(Owner().WorldPose().position + movement * distance);
    }
};

// Builds the scene in the current world. It has something of everything that the engine draws: lights,
// shadows, models, transparency, particles, a trail, a second camera and texts.
class DemoScene {
public:
    // Builds the whole scene. `contentFolder` is the folder with the font of the texts.
    explicit DemoScene(const std::filesystem::path& contentFolder)
        : fontBundle_(tools::MakeSourceBundle(contentFolder)) {
        DefineShapesAndLayers();  // first, because the other functions look them up by name
        AddLights();
        AddStaticObjects();
        const auto particleTexture = CreateSoftDiscTexture();
        AddSmoke(particleTexture);
        AddSparks(particleTexture);
        AddCirclingBall();
        AddPlayer();
        AddTexts();
    }

    Ref<Camera> camera;

private:
    static constexpr int kWeaponLayer = 3, kUiLayer = 5;   // any free numbers
    static constexpr const char* kAdditiveShader = "add";  // adds its colour to what is behind: a glow
    static constexpr const char* kWeaponLayerName = "PV";
    static constexpr const char* kUiLayerName = "UI";
    static constexpr const char* kGrey = "999999";

    void DefineShapesAndLayers() {
        namedShapes_.Add("demo", tools::ParseSource("demo", kShapes));
        World::current->layers[kWeaponLayer] = kWeaponLayerName;
        World::current->layers[kUiLayer] = kUiLayerName;
    }

    // Adds a shape of kShapes. `yaw` is in degrees; `colour` is for the parts that have none of their own.
    Ref<SceneObject> AddShape(const std::string& shape, const glm::vec3& position, float yaw = 0,
                              const char* colour = kGrey, float size = 1) {
        const auto object = Create(shape);
        object->SetLocalPose({position, FromEuler({0, yaw, 0}), glm::vec3(size)});
        auto& mesh = meshes_[shape + colour];
        if (!mesh) mesh = BuildMesh("{\"shape\": \"" + shape + "\", \"colour\": \"#" + colour + "\"}");
        object->Add<MeshRenderer>()->mesh = mesh;
        return object;
    }

    std::shared_ptr<Mesh> BuildMesh(const std::string& shapeJson) {
        return std::make_shared<Mesh>(
            tools::MakeMesh(namedShapes_.Expand("demo", tools::ParseSource("demo", shapeJson))));
    }

    static std::shared_ptr<Material> CreateMaterial(const char* shader,
                                                    const std::shared_ptr<Texture>& texture = nullptr) {
        auto material = std::make_shared<Material>();
        material->shader = shader;
        material->texture = texture;
        return material;
    }

    // Returns the texture of the smoke and the sparks: a white disc with soft edges.
    static std::shared_ptr<Texture> CreateSoftDiscTexture() {
        constexpr int kSize = 64;
        constexpr float kRadius = kSize / 2.0f;
        auto texture = std::make_shared<Texture>(glm::ivec2(kSize));
        std::vector<std::uint8_t> pixels;
        for (int y = 0; y < kSize; ++y)
            for (int x = 0; x < kSize; ++x) {
                const glm::vec2 pixelCentre = glm::vec2(x, y) + 0.5f;
                const float normalisedDistance = glm::distance(pixelCentre, glm::vec2(kRadius)) / kRadius;
                const float alpha = glm::smoothstep(0.0f, 1.0f, 1 - normalisedDistance);
                pixels.insert(pixels.end(), {255, 255, 255, static_cast<std::uint8_t>(255 * alpha)});
            }
        texture->WritePixels({0, 0}, glm::ivec2(kSize), pixels);
        return texture;
    }

    // Adds the sun, the sky, and an orange lamp that only lights what is near.
    void AddLights() {
        const auto sun = Create("sun");
        sun->SetLocalRotation(FromEuler({42, 38, 0}));
        sun->Add<Light>()->shadows = Light::Shadows::Soft;
        Create("sky")->Add<Sky>();
        const auto lamp = Create("lamp");
        lamp->SetLocalPosition({-6.5f, 2.4f, 6.5f});
        const auto light = lamp->Add<Light>();
        light->kind = Light::Kind::Point;
        light->colour = {1, 0.55f, 0.15f, 1};
        light->range = 6;
    }

    // Adds the ground and everything that stands on it.
    void AddStaticObjects() {
        AddGround();
        AddContainers();
        AddShape("crane", {2, 0, 24}, 0, "e0a24c");
        AddCrates();
        AddFigures();
        AddGlassCrate();
    }

    // Adds some crates, of which one stands on two others.
    void AddCrates() {
        const struct {
            glm::vec3 position;  // the centre of the crate's lower side
            float size, yaw;
        } crates[] = {{.position = {-2, 0, 8}, .size = 1.4f, .yaw = 10},
                      {.position = {-0.4f, 0, 8.4f}, .size = 1.1f, .yaw = -20},
                      {.position = {-1.6f, 1.4f, 8.1f}, .size = 1, .yaw = 34},
                      {.position = {4.6f, 0, 5}, .size = 1.5f, .yaw = 25},
                      {.position = {6, 0, 6.2f}, .size = 1.1f, .yaw = -8}};
        for (const auto& [position, size, yaw] : crates)
            AddShape("crate", {position.x, position.y + size / 2, position.z}, yaw, kGrey, size);
    }

    void AddGlassCrate() {
        const auto crate = AddShape("crate", {3, 0.5f, 8}, 5);
        const auto glass = CreateMaterial("lit");
        glass->colour = {0.6f, 0.9f, 1, 0.35f};
        crate->Get<MeshRenderer>()->materials = {glass};
    }

    // Adds two characters: one with the default material, and one with a material of its own.
    void AddFigures() {
        AddShape("figure", {1.6f, 0, 5.2f}, 200);
        const auto otherFigure = AddShape("figure", {-4.2f, 0, 7.4f}, 150);
        otherFigure->Get<MeshRenderer>()->materials = {CreateMaterial("lit")};
    }

    void AddGround() {
        constexpr float kRadius = 300;
        auto mesh = std::make_shared<Mesh>();
        for (const glm::vec2& corner : {glm::vec2(-1, -1), {-1, 1}, {1, 1}, {1, -1}})
            mesh->vertices.push_back(
                {{corner.x * kRadius, 0, corner.y * kRadius}, {0, 1, 0}, {0, 0}, 0xff8fbbd3});
        mesh->indices = {0, 1, 2, 0, 2, 3};
        Create("ground")->Add<MeshRenderer>()->mesh = mesh;
    }

    // Adds a row of containers at the back of the yard, some of them in two layers, and one at each side.
    void AddContainers() {
        const char* const colours[] = {"3f7a80", "c98a55", "3d6a5c", "d3b27c", "a9683f"};
        for (int i = 0; i < 8; ++i) {
            const float x = static_cast<float>(i) * 6.8f - 24;
            AddShape("container", {x, 1.25f, 17}, 0, colours[i % 5]);
            const bool hasSecondOnTop = i % 3 != 0;
            if (hasSecondOnTop) AddShape("container", {x + 0.4f, 3.8f, 17}, 0, colours[(i + 2) % 5]);
        }
        AddShape("container", {-9, 1.25f, 9}, 78, "3f7a80");
        AddShape("container", {9.5f, 1.25f, 9}, 90, "a9683f");
    }

    // Adds smoke, which rises slowly and spreads. Where two numbers are given, each particle gets a random
    // value between them.
    void AddSmoke(const std::shared_ptr<Texture>& particleTexture) {
        const auto smokeObject = Create("smoke");
        // Particles fly along the z axis of their object, which this rotation points upwards.
        smokeObject->SetLocalPose({{-7.5f, 0.2f, 12.5f}, FromEuler({-90, 0, 0}), {1, 1, 1}});
        const auto smoke = smokeObject->Add<Particles>();
        smoke->materials = {CreateMaterial("lit", particleTexture)};
        smoke->emissionRate = 14;
        smoke->life = {3, 4.5f};
        smoke->speed = {0.8f, 1.4f};
        smoke->spreadAngle = 14;
        smoke->width = {0.7f, 1.1f};
        smoke->endScale = 3.4f;
        smoke->angle = {0, 360};
        smoke->spin = {-20, 20};
        smoke->startColour = {0.80f, 0.78f, 0.74f, 0.55f};
        smoke->endColour = {0.9f, 0.86f, 0.8f, 0};
    }

    // Adds sparks near a container. Where two numbers are given, each particle gets a random value between
    // them.
    void AddSparks(const std::shared_ptr<Texture>& particleTexture) {
        const auto sparksObject = Create("sparks");
        // The sparks fly steeply upwards, and away from the container.
        sparksObject->SetLocalPose({{6, 1.5f, 6.2f}, FromEuler({-70, -120, 0}), {1, 1, 1}});
        const auto sparks = sparksObject->Add<Particles>();
        sparks->materials = {CreateMaterial(kAdditiveShader, particleTexture)};
        sparks->emissionRate = 90;
        sparks->life = {0.4f, 0.9f};
        sparks->speed = {2, 5};
        sparks->spreadAngle = 28;
        sparks->gravityScale = 1;
        sparks->width = {0.04f, 0.07f};
        sparks->alignment = Particles::Alignment::Velocity;
        sparks->startColour = {1, 0.75f, 0.3f, 1};
        sparks->endColour = {1, 0.25f, 0.05f, 0};
    }

    // Adds a glowing ball that flies in a circle and leaves a trail.
    void AddCirclingBall() {
        const auto ball = Create("ball");
        const auto motion = ball->Add<CircularMotion>();
        motion->centre = {0.5f, 1.0f, 7};
        motion->radius = 2.4f;
        motion->angularSpeed = 3;
        const auto trail = ball->Add<Trail>();
        trail->materials = {CreateMaterial(kAdditiveShader)};
        trail->startWidth = 0.12f;
        trail->pointLifetime = 0.7f;
        trail->startColour = {1, 0.6f, 0.2f, 1};
        trail->endColour = {1, 0.3f, 0.1f, 0};
        const auto renderer = ball->Add<MeshRenderer>();
        // The three numbers are the ball's radius along each axis.
        renderer->mesh = BuildMesh(R"({"ball": [0.1, 0.1, 0.1], "colour": "#f58603"})");
        renderer->materials = {CreateMaterial("unlit")};
    }

    // Adds the player: a head that walks around, with a camera and a weapon.
    void AddPlayer() {
        const auto head = Create("head");
        head->SetLocalPosition({0, 1.65f, 0});
        camera = head->Add<Camera>();
        camera->layers = {"Default"};
        head->Add<WalkingControls>();
        AddWeaponCamera(head);
        AddWeapon(head);
    }

    // Adds a second camera, which draws only the weapon, over everything else, so that the weapon never
    // sticks in a wall.
    static void AddWeaponCamera(const Ref<SceneObject>& head) {
        const auto weaponCameraObject = Create("weapon camera", head);
        weaponCameraObject->SetLocalPose({});
        const auto weaponCamera = weaponCameraObject->Add<Camera>();
        weaponCamera->layers = {kWeaponLayerName};
        weaponCamera->clear = Camera::Clear::Depth;
        weaponCamera->order = 1;
        weaponCamera->nearPlane = 0.01f;
        weaponCamera->farPlane = 3;
        weaponCamera->fieldOfView = 50;
    }

    // Adds a rifle that the player holds, at the lower right of the view.
    void AddWeapon(const Ref<SceneObject>& head) {
        const auto weapon = AddShape("rifle", {0, 0, 0});
        weapon->SetParent(head, /*keepWorldPose=*/false);
        weapon->SetLocalPose({{0.2f, -0.2f, 0.42f}, FromEuler({-2, -4, 0}), glm::vec3(1)});
        weapon->layer = kWeaponLayer;
    }

    // Adds labels in three scripts, which show how the engine formats and wraps texts.
    void AddTexts() {
        const char* const layout = R"({ "layer": "UI", "children": [
            { "name": "latin", "layer": "UI", "position": [-600, 320], "Label": { "text": "The yard at the end of a shift: [f58603]orange[-], [b]bold[/b] and [s]struck[/s]. A line that is too long for its place goes on below.", "fontSize": 22, "fit": "Wrap", "size": [430, 0], "pivot": [0, 1], "outlineColour": "#0a1a1ec0", "outline": 2 } },
            { "name": "korean", "layer": "UI", "position": [0, 330], "Label": { "text": "컨테이너 야적장", "fontSize": 34, "pivot": [0.5, 1] } },
            { "name": "chinese", "layer": "UI", "position": [0, 285], "Label": { "text": "集装箱堆场", "fontSize": 28, "pivot": [0.5, 1] } } ] })";
        const auto read = [&](const std::string&) { return std::optional<std::string>(layout); };
        Template::Read("texts", read)->Copy();
    }

    std::shared_ptr<Bundle> fontBundle_;                   // labels find their font in it while it exists
    tools::ShapeGroups namedShapes_;                       // the parsed kShapes
    std::map<std::string, std::shared_ptr<Mesh>> meshes_;  // by shape and colour
};

void Save(const std::filesystem::path& file, const Texture& screenshot) {
    std::ofstream(file, std::ios::binary) << screenshot.ToPng();
    std::printf("%s\n", file.c_str());
}

// Runs the program until this much game time has passed.
void RunDemoFor(Program& program, double seconds) {
    const double end = program.world.clock.gameTime + seconds;
    while (program.world.clock.gameTime < end) program.RunFrame();
}

void MoveCameraAndLookAt(Camera& camera, const glm::vec3& position, const glm::vec3& target) {
    camera.Owner().SetPosition(position);
    camera.LookAt(target);
}

// Saves three pictures: "yard.png" from the player's position, "above.png" from above, and "captured.png" of
// a character from near.
void SaveScreenshots(Program& program, DemoScene& scene, const std::filesystem::path& screenshotFolder) {
    std::filesystem::create_directories(screenshotFolder);
    RunDemoFor(program, 3);  // until the smoke and the trail have appeared
    Save(screenshotFolder / "yard.png", *program.Screenshot());

    MoveCameraAndLookAt(*scene.camera, {-11, 5.5f, -2}, {2, 0.5f, 9});
    RunDemoFor(program, 0.5);  // draws frames with the moved camera: Screenshot() returns the last one
    Save(screenshotFolder / "above.png", *program.Screenshot());

    MoveCameraAndLookAt(*scene.camera, {0.2f, 1.5f, 2.6f}, {1.7f, 1.15f, 5.2f});
    // Draws a new picture with this camera only, so that it lacks the weapon and the texts.
    const auto characterPicture = scene.camera->RenderToTexture();
    Save(screenshotFolder / "captured.png", *characterPicture);
}

void Run(const std::filesystem::path& contentFolder, const std::filesystem::path& screenshotFolder) {
    Program program({.title = "What the engine draws",
                     .kind = screenshotFolder.empty() ? Window::Shown : Window::Headless});
    DemoScene scene(contentFolder);
    if (screenshotFolder.empty())
        program.Run();
    else
        SaveScreenshots(program, scene, screenshotFolder);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) {
        std::fprintf(stderr, "demo CONTENT [FOLDER]\n");
        return 1;
    }
    try {
        Run(argv[1], argc > 2 ? argv[2] : "");
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
