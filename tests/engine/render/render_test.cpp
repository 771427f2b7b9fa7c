// Tests cameras, lights and effects, first without a window, then by the colours that they draw.
#include <epoxy/gl.h>

#include <set>

#include "engine/application/application.h"
#include "engine/assets/mesh.h"
#include "engine/render/camera.h"
#include "engine/render/decal_renderer.h"
#include "engine/render/draw_list.h"
#include "engine/render/light.h"
#include "engine/render/particles.h"
#include "engine/render/quality.h"
#include "engine/render/renderer.h"
#include "engine/render/sky.h"
#include "engine/render/trail.h"
#include "engine/render/window.h"
#include "engine/scene/class_info.h"
#include "tests/test_app.h"
#include "tools/shapes.h"

namespace engine {

namespace {

std::shared_ptr<Mesh> MakeBox(const Colour& colour, const glm::vec3& size = {1, 1, 1}) {
    tools::Shape shape;
    shape.size = size, shape.bevel = 0, shape.colour = colour;
    return std::make_shared<Mesh>(tools::MakeMesh({shape}));
}

constexpr Colour kRed{1, 0, 0, 1}, kGreen{0, 1, 0, 1}, kBlue{0, 0, 1, 1}, kGrey{0.5f, 0.5f, 0.5f, 1};

class RenderTest : public testing::Test {
protected:
    RenderTest() {
        app.world.layers[8] = "WorldModel";
        camera = AddCamera();
        Screen::Instance().size = {320, 180};
    }
    static Ref<Camera> AddCamera() {
        const auto added = Create("camera")->Add<Camera>();
        added->fieldOfView = 60;
        return added;
    }
    Ref<MeshRenderer> AddBox(const Colour& colour, const glm::vec3& position,
                             const glm::vec3& size = {1, 1, 1}, const char* shader = "unlit") {
        const auto object = Create("box");
        object->SetLocalPosition(position);
        const auto renderer = object->Add<MeshRenderer>();
        renderer->mesh = MakeBox(colour, size);
        renderer->materials = {std::make_shared<Material>()};
        renderer->materials[0]->shader = shader;
        return renderer;
    }
    // Emits all its particles at once. They don't move, and stay for nine seconds.
    static Ref<Particles> AddSmoke(int count) {
        const auto smoke = Create("smoke")->Add<Particles>();
        smoke->materials = {std::make_shared<Material>()};
        smoke->loops = false, smoke->burstCount = count, smoke->emissionRate = 0;
        smoke->life = {9, 9}, smoke->speed = {0, 0};
        return smoke;
    }

    TestApp app;
    Ref<Camera> camera;
};

// ---- without a window ----

TEST_F(RenderTest, ARendererIsVisibleWhenACameraHasItInView) {
    const auto box = AddBox(kRed, {0, 0, 5});
    const struct {
        const char* where;
        glm::vec3 position;
        bool isVisible;
    } kCases[] = {{"ahead", {0, 0, 5}, true},
                  {"behind", {0, 0, -5}, false},
                  {"partly at the edge", {5.4f, 0, 5}, true},
                  {"beside", {7, 0, 5}, false},
                  {"in the pool of unused objects", {1000, 1000, 1000}, false},
                  {"beyond the far clipping plane", {0, 0, 600}, false}};
    for (const auto& [where, position, isVisible] : kCases) {
        box->Owner().SetPosition(position);
        EXPECT_EQ(box->IsVisible(), isVisible) << where;
    }
    box->Owner().SetPosition({0, 0, 5});
    camera->layers = {"WorldModel"};
    EXPECT_FALSE(box->IsVisible()) << "visible on a layer that no camera shows";
    box->Owner().layer = 8;
    EXPECT_TRUE(box->IsVisible());
    camera->LookAt({0, 0, -9});
    EXPECT_FALSE(box->IsVisible());
    AddCamera();
    EXPECT_TRUE(box->IsVisible()) << "the second camera doesn't count";
    box->SetEnabled(false);
    EXPECT_FALSE(box->IsVisible());
}

TEST_F(RenderTest, APartOfASkinnedRendererFollowsItsBone) {
    const auto figure = Create("figure"), arm = Create("arm", figure);
    const auto renderer = figure->Add<SkinnedRenderer>();
    renderer->parts.resize(1);
    renderer->parts[0].mesh = MakeBox(kRed);
    renderer->parts[0].bone = arm;
    figure->SetPosition({0, 0, 3});
    arm->SetLocalPosition({0, 2, 0});
    EXPECT_EQ(renderer->Bounds().max, glm::vec3(0.5f, 2.5f, 3.5f));
    DestroyNow(arm);
    EXPECT_EQ(renderer->Bounds().max, glm::vec3(0.5f, 0.5f, 3.5f));
}

class StopCounter : public Component {
public:
    int stops = 0;
    void Count() { ++stops; }
    HAS_FIELDS(StopCounter)
};
FIELDS(StopCounter, void, stops)

TEST_F(RenderTest, ParticlesReportWhenTheLastOneHasDisappeared) {
    const auto effect = Create("effect"), child = Create("child", effect);
    effect->SetPosition({0, 0, -50});  // behind the camera
    const auto parentParticles = effect->Add<Particles>(), childParticles = child->Add<Particles>();
    const auto counter = child->Add<StopCounter>();
    childParticles->onStopped.Add({counter.Get(), &StopCounter::Count});
    for (const auto& particles : {parentParticles, childParticles})
        particles->loops = false, particles->duration = 0.5f, particles->life = {0.3f, 0.3f};
    parentParticles->Stop(Particles::StopMode::StopAndClear);
    app.Advance(1);
    EXPECT_EQ(counter->stops, 0) << "reported after StopAndClear";

    parentParticles->Play();
    app.Advance(0.4);
    EXPECT_GT(childParticles->Count(), 0u);
    app.Advance(0.6);
    EXPECT_EQ(counter->stops, 1);
    EXPECT_FALSE(parentParticles->IsPlaying());

    childParticles->loops = true;
    parentParticles->Play();
    app.Advance(2);
    EXPECT_TRUE(childParticles->IsPlaying());
    parentParticles->Stop();
    EXPECT_TRUE(childParticles->IsPlaying()) << "stopped before the last particles had faded";
    app.Advance(0.5);
    EXPECT_EQ(counter->stops, 2);

    parentParticles->Play();
    parentParticles->Stop(Particles::StopMode::StopAndClear);
    parentParticles->Play();
    app.Advance(0.1);
    EXPECT_TRUE(childParticles->IsPlaying()) << "not restarted in the frame in which it was stopped";
    effect->SetActive(false);
    EXPECT_EQ(childParticles->Count(), 0u);
    EXPECT_EQ(counter->stops, 2);
}

TEST_F(RenderTest, AShortEffectIsSeenForAFrameHoweverLongFramesTake) {
    const auto flash = Create("flash")->Add<Particles>();
    flash->loops = false, flash->burstCount = 1, flash->emissionRate = 0, flash->life = {0.05f, 0.05f};
    flash->Stop(Particles::StopMode::StopAndClear);
    app.Advance(1);
    flash->Play();
    app.world.RunFrame(app.world.clock.realTime + 0.1);
    EXPECT_EQ(flash->Count(), 1u);
    app.world.RunFrame(app.world.clock.realTime + 0.1);
    EXPECT_EQ(flash->Count(), 0u);
}

TEST_F(RenderTest, ATrailShowsThePathOfItsLastSeconds) {
    const auto object = Create("grenade");
    const auto trail = object->Add<Trail>();
    trail->pointLifetime = 0.5f, trail->startWidth = 0;
    for (int i = 0; i < 100; ++i) {
        object->SetPosition({i * 0.1f, 0, 0});
        app.RunFrames(1);
    }
    EXPECT_NEAR(trail->Bounds().Size().x, 2.5f, 0.15f);
    trail->Clear();
    EXPECT_EQ(trail->Bounds().Size().x, 0);
}

TEST_F(RenderTest, ACaptureWithoutAWindowIsBlack) {
    const auto image = camera->Capture();
    EXPECT_EQ(image->Size(), glm::ivec2(320, 180));
    EXPECT_EQ(std::vector(image->Pixels().begin(), image->Pixels().begin() + 4),
              (std::vector<std::uint8_t>{0, 0, 0, 255}));
}

// ---- in a window ----

class DrawTest : public RenderTest {
protected:
    // The colour in the last frame where a position of the world is seen.
    glm::ivec3 ColourAt(const glm::vec3& worldPosition) {
        const glm::ivec2 pixel = camera->ToScreen(worldPosition);
        return PixelColour(pixel);
    }
    glm::ivec3 PixelColour(const glm::ivec2& pixel) const {
        const auto* channels =
            &image->Pixels()[static_cast<std::size_t>(((179 - pixel.y) * 320 + pixel.x) * 4)];
        return {channels[0], channels[1], channels[2]};
    }
    void DrawFrame() {
        window.Clear({0, 0, 0, 1});
        for (const Camera* each : Camera::AllInDrawOrder()) window.Draw(*each);
        image = window.Screenshot();
    }
    // Draws until all static objects are in the static batch, with baked light.
    void DrawUntilBaked() {
        for (int i = 0; i < 6; ++i) app.RunFrames(1), DrawFrame(), window.WaitForBakedLight();
    }

    Window window{{320, 180}, Window::Headless};
    std::shared_ptr<Texture> image;
};

// Runs in a process of its own, because the driver is limited to what phones have.
TEST(WindowDeathTest, DrawsWithOpenGlEs) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto draw = [] {
        setenv("MESA_GL_VERSION_OVERRIDE", "3.2", 1);
        Window window({64, 36}, Window::Headless);
        bool isGood = !epoxy_is_desktop_gl();
        for (const int samples : {0, 2, 4}) {
            Screen::Instance().samples = samples;
            window.Clear(kRed);
            window.Show();
            isGood = isGood && glGetError() == GL_NO_ERROR;
        }
        std::_Exit(isGood ? 0 : 1);
    };
    EXPECT_EXIT(draw(), testing::ExitedWithCode(0), "");
}

TEST_F(DrawTest, CamerasDrawOverEachOther) {
    AddBox(kRed, {0, 0, 5});
    AddBox(kGreen, {0, 0, 9}, {6, 1, 1});
    const auto farBox = AddBox(kBlue, {0, 0, 20}, {6, 6, 1});
    farBox->Owner().layer = 8;
    camera->layers = {"Default"};
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0, 4.5f}), glm::ivec3(255, 0, 0)) << "the nearest box doesn't hide the others";
    EXPECT_EQ(ColourAt({2.5f, 0, 8.5f}), glm::ivec3(0, 255, 0));
    EXPECT_EQ(ColourAt({0, 2.6f, 19.5f}), glm::ivec3(0)) << "shows a layer that this camera doesn't have";

    const auto second = AddCamera();
    second->layers = {"WorldModel"};
    second->clear = Camera::Clear::Depth;
    second->order = 1;
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0, 19.5f}), glm::ivec3(0, 0, 255)) << "the first camera hides the second one";
    EXPECT_EQ(ColourAt({2.5f, 0, 8.5f}), glm::ivec3(0, 255, 0));

    second->viewportLow = {0.5f, 0.5f};
    second->clear = Camera::Clear::Everything;
    second->background = {1, 1, 0, 1};
    DrawFrame();
    EXPECT_EQ(PixelColour({319, 179}), glm::ivec3(255, 255, 0));
    EXPECT_EQ(PixelColour({100, 179}), glm::ivec3(0));
    EXPECT_EQ(ColourAt({-0.3f, -0.3f, 4.5f}), glm::ivec3(255, 0, 0)) << "draws outside of its viewport";
}

TEST_F(DrawTest, TheSunShinesAndCastsShadows) {
    const auto ground = AddBox(kGrey, {0, -2, 8}, {20, 1, 20}, "lit");
    const auto box = AddBox(kGrey, {0, 0, 8}, {1, 1, 1}, "lit");
    const auto sun = Create("sun")->Add<Light>();
    sun->Owner().SetRotation(FromEuler({60, 0, 0}));  // from behind the camera
    const glm::vec3 inShadow(0, -1.5f, 8.85f), inSun(2.5f, -1.5f, 8.85f);
    camera->Owner().SetPosition({4, 4, 3});  // where the box doesn't hide its own shadow
    camera->LookAt({0, -1, 9});
    DrawFrame();
    const int sunBrightness = ColourAt(inSun).r;
    EXPECT_GT(sunBrightness, 120);
    EXPECT_NEAR(ColourAt(inShadow).r, sunBrightness, 3) << "a shadow, though the sun casts none yet";

    for (const auto shadows : {Light::Shadows::Hard, Light::Shadows::Soft}) {
        sun->shadows = shadows;
        DrawFrame();
        EXPECT_NEAR(ColourAt(inSun).r, sunBrightness, 3) << "a shadow where nothing casts one";
        EXPECT_LT(ColourAt(inShadow).r, sunBrightness * 0.8);
    }
    box->shadows = Renderer::Shadows::Only;
    DrawFrame();
    EXPECT_LT(ColourAt(inShadow).r, sunBrightness * 0.8) << "no shadow of a box that only casts one";
    box->shadows = Renderer::Shadows::Off;
    DrawFrame();
    EXPECT_NEAR(ColourAt(inShadow).r, sunBrightness, 3);
    sun->Owner().SetActive(false);
    DrawFrame();
    EXPECT_LT(ColourAt(inSun).r, sunBrightness * 0.8);
    ground->OwnMaterial()->numbers["_HighlightedOn"] = 1;
    const int unhighlighted = ColourAt(inSun).r;
    DrawFrame();
    EXPECT_GT(ColourAt(inSun).r, unhighlighted + 20) << "not highlighted";
}

// Otherwise the whole shadow would disappear in one frame.
TEST_F(DrawTest, TheShadowOfAFadingCharacterShrinks) {
    AddBox(kGrey, {0, -2, 8}, {20, 1, 20}, "lit");
    const auto character = Create("character")->Add<SkinnedRenderer>();
    character->materials = {std::make_shared<Material>()};
    character->parts = {{MakeBox(kGrey), nullptr, 0}};
    character->Owner().SetPosition({0, -1, 8});
    const auto sun = Create("sun")->Add<Light>();
    sun->shadows = Light::Shadows::Hard;
    sun->Owner().SetRotation(FromEuler({45, 0, 0}));
    camera->Owner().SetPosition({3, 4, 14});
    camera->LookAt({0, -1, 9});
    const auto isDark = [&](float opacity) {  // near the character, and at the far end of its shadow
        character->OwnMaterial()->colour.a = opacity;
        DrawFrame();
        return glm::bvec2(ColourAt({0, -1.5f, 8.7f}).r < 100, ColourAt({0, -1.5f, 9.3f}).r < 100);
    };
    EXPECT_EQ(isDark(1), glm::bvec2(true, true));
    EXPECT_EQ(isDark(0.95f), glm::bvec2(true, true));
    EXPECT_EQ(isDark(0.5f), glm::bvec2(true, false));
    EXPECT_EQ(isDark(0), glm::bvec2(false, false));
}

// Small meshes without a texture are merged into one, and those with a texture aren't.
TEST_F(DrawTest, MergedMeshesLookTheSameAsOthers) {
    Create("sun")->Add<Light>()->Owner().SetRotation(FromEuler({40, 30, 0}));
    const auto mirrored = AddBox(kGrey, {0, 0, 4}, {1, 1, 1}, "lit");
    const auto rotated = AddBox(kRed, {1.6f, 0, 4}, {1, 1, 1}, "lit");
    mirrored->Owner().SetLocalScale({-0.7f, 1.5f, 1.2f});
    mirrored->Owner().SetLocalRotation(FromEuler({20, 40, 0}));
    rotated->Owner().SetLocalRotation(FromEuler({30, 50, 20}));
    mirrored->materials[0]->colour = rotated->materials[0]->colour = {0.9f, 0.6f, 0.3f, 1};
    const auto drawSamples = [&] {
        DrawFrame();
        std::vector<int> samples;
        for (int y = 40; y < 140; y += 10)
            for (int x = 110; x < 270; x += 10)
                for (int channel = 0; channel < 3; ++channel) samples.push_back(PixelColour({x, y})[channel]);
        return samples;
    };
    const std::vector<int> merged = drawSamples();
    const auto white = std::make_shared<Texture>(glm::ivec2(1));
    constexpr std::uint8_t kWhite[] = {255, 255, 255, 255};
    white->WritePixels({0, 0}, {1, 1}, kWhite);
    mirrored->materials[0]->texture = rotated->materials[0]->texture = white;
    const std::vector<int> separate = drawSamples();
    EXPECT_GT(std::ranges::count_if(separate, [](int channel) { return channel > 20; }), 60);
    for (std::size_t i = 0; i < separate.size(); ++i) ASSERT_NEAR(merged[i], separate[i], 2) << i;
}

TEST_F(DrawTest, StaticObjectsLookTheSameInTheStaticBatch) {
    Quality::Instance().ambientOcclusion = false;
    AddBox(kGrey, {0, -0.5f, 0}, {60, 1, 60}, "lit");
    std::vector<Ref<MeshRenderer>> boxes;
    for (int i = 0; i < 81; ++i)
        boxes.push_back(
            AddBox(i % 2 ? kRed : kGreen, {i % 9 * 3 - 12, 0.5f, i / 9 * 3 - 12}, {1, 1, 1}, "lit"));
    const auto sun = Create("sun")->Add<Light>();
    sun->Owner().SetRotation(FromEuler({45, 90, 0}));
    sun->shadows = Light::Shadows::Hard;
    camera->Owner().SetPosition({0, 22, -16});
    camera->LookAt({0, 0, 0});
    enum Sample : std::size_t { Top, InShadow, InSun };  // on the box, and on the ground beside it
    const auto samplesOf = [&](int box) {
        const glm::vec3 position(box % 9 * 3 - 12, 0, box / 9 * 3 - 12);
        return std::array{ColourAt(position + glm::vec3(0, 1, 0)), ColourAt(position + glm::vec3(0.9f, 0, 0)),
                          ColourAt(position + glm::vec3(1.6f, 0, 1.5f))};
    };
    DrawFrame();
    const auto separate = std::array{samplesOf(30), samplesOf(40), samplesOf(52)};
    EXPECT_LT(separate[0][InShadow].r, separate[0][InSun].r * 0.9) << "the box casts no shadow";
    DrawUntilBaked();
    EXPECT_TRUE(boxes[40]->isInStaticBatch);
    const auto batched = std::array{samplesOf(30), samplesOf(40), samplesOf(52)};
    for (std::size_t box = 0; box < 3; ++box)
        for (std::size_t sample = 0; sample < 3; ++sample)
            for (int channel = 0; channel < 3; ++channel)
                EXPECT_NEAR(batched[box][sample][channel], separate[box][sample][channel], 6)
                    << box << sample << channel;

    const auto neighbours = std::array{samplesOf(29), samplesOf(31), samplesOf(39), samplesOf(41)};
    boxes[40]->Owner().SetPosition({0, 6, 0});
    boxes[30]->Owner().SetActive(false);
    DrawUntilBaked();
    EXPECT_NEAR(samplesOf(40)[InShadow].r, samplesOf(40)[InSun].r, 4)
        << "the moved box left its shadow behind";
    EXPECT_GT(ColourAt({0, 6.5f, 0}).g, 60) << "the moved box isn't drawn";
    EXPECT_NEAR(samplesOf(30)[Top].r, samplesOf(30)[Top].g, 3) << "the box is still there";
    EXPECT_EQ((std::array{samplesOf(29), samplesOf(31), samplesOf(39), samplesOf(41)}), neighbours)
        << "the neighbours have changed, too";
    boxes[30]->Owner().SetActive(true);
    DrawUntilBaked();
    EXPECT_EQ(samplesOf(30), batched[0]) << "the box or its shadow didn't come back";

    const auto lamp = Create("lamp")->Add<Light>();
    lamp->kind = Light::Kind::Point, lamp->range = 6;
    lamp->Owner().SetPosition({-3, 3, -3});
    DrawUntilBaked();
    EXPECT_GT(samplesOf(30)[InSun].r, batched[0][InSun].r + 10) << "a new lamp doesn't light the batch";
    EXPECT_EQ(samplesOf(52), batched[2]) << "the lamp shines beyond its range";
}

// From afar, ribs are narrower than a pixel and would break into dashes.
TEST_F(DrawTest, RibsOnAWallAreOnlyDrawnFromNearby) {
    Quality::Instance().ambientOcclusion = false;
    Screen::Instance().samples = 0;
    std::vector<tools::Shape> shapes(1);
    shapes[0].size = {12, 6, 1}, shapes[0].bevel = 0, shapes[0].colour = kGrey;
    for (int i = -5; i <= 5; ++i) {
        tools::Shape rib = shapes[0];
        rib.size = {0.4f, 5, 0.1f}, rib.pose.position = {i, 0, -0.5f};
        shapes.push_back(rib);
    }
    const auto ribbedWall = std::make_shared<Mesh>(tools::MakeMesh(shapes));
    for (int i = 0; i < 70; ++i)
        AddBox(kGreen, {i % 10, -9, i / 10}, {0.5f, 0.5f, 0.5f}, "lit")->mesh = ribbedWall;
    const auto wall = AddBox(kGrey, {0, 0, 0}, {1, 1, 1}, "lit");
    wall->mesh = ribbedWall;
    Create("sun")->Add<Light>()->Owner().SetRotation(FromEuler({30, 5, 0}));
    const auto countColours = [&](float distance) {  // along the middle of the wall
        camera->Owner().SetPosition(glm::vec3(-0.7f, 0, -0.7f) * distance);
        camera->LookAt({0, 0, 0});
        DrawUntilBaked();
        std::set<int> colours;
        for (float x = -distance / 4; x < distance / 4; x += distance / 400)
            colours.insert(ColourAt({x, 0, -0.55f}).r / 8);
        return colours.size();
    };
    EXPECT_GT(countColours(3), 1u);
    EXPECT_TRUE(wall->isInStaticBatch);
    EXPECT_EQ(countColours(12), 1u);
}

TEST_F(RenderTest, OpenGlAndOpenGlEsDrawTheSameImage) {
    AddBox(kGrey, {0, -3, 20}, {200, 1, 200}, "lit");
    for (int i = 0; i < 80; ++i)
        AddBox(i % 2 ? kRed : kBlue, {i % 10 * 2 - 9, -1.5f + i % 3, 8 + i / 10 * 2}, {1, 1, 1}, "lit");
    const auto sun = Create("sun")->Add<Light>();
    sun->Owner().SetRotation(FromEuler({40, 30, 0}));
    sun->shadows = Light::Shadows::Soft;
    Create("sky")->Add<Sky>();
    const auto smoke = AddSmoke(9);
    smoke->materials.clear();
    smoke->Owner().SetPosition({0, 0, 6});
    smoke->width = {2, 2}, smoke->startColour = smoke->endColour = {1, 1, 1, 0.5f};
    Quality::Instance().colourGrading = true;
    for (const int samples : {0, 2, 4}) {
        std::array<std::shared_ptr<Texture>, 2> images;
        for (const bool usesOpenGlEs : {false, true}) {
            Window::prefersOpenGlEs = usesOpenGlEs;
            Window window({320, 180}, Window::Headless);
            Window::prefersOpenGlEs = false;
            Screen::Instance().samples = samples;
            for (int i = 0; i < 6; ++i) {
                app.RunFrames(1);
                window.Clear({0, 0, 0, 1});
                window.Draw(*camera);
                window.WaitForBakedLight();
            }
            images[usesOpenGlEs] = window.Screenshot();
        }
        int differences = 0;
        for (std::size_t i = 0; i < images[0]->Pixels().size(); ++i)
            differences += std::abs(images[0]->Pixels()[i] - images[1]->Pixels()[i]) > 2;
        EXPECT_LT(differences, 50) << samples << " samples";
    }
}

// Shaders are compiled while widgets stay on the screen.
TEST_F(DrawTest, ShaderWarmUpIsInvisible) {
    AddBox(kGrey, {0, -3, 8}, {20, 1, 20}, "lit");
    AddBox(kRed, {0, 0, 8}, {1, 1, 1}, "lit");
    Create("sun")->Add<Light>()->shadows = Light::Shadows::Soft;
    for (const int samples : {0, 2, 4}) {
        Screen::Instance().samples = samples;
        DrawFrame();
        const auto pixelsBefore = image->Pixels();
        window.Clear(kBlue);
        window.Show();
        for (int i = 0; i < 40; ++i) app.RunFrames(1), window.WarmUpShaders();
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        image = window.Screenshot();
        EXPECT_EQ(PixelColour({160, 90}), glm::ivec3(0, 0, 255)) << samples;
        DrawFrame();
        EXPECT_EQ(image->Pixels(), pixelsBefore) << samples;
    }
}

// Otherwise a match would stutter when it first shows something of a kind.
TEST_F(DrawTest, AWorldOnlyUsesShadersThatWereWarmedUp) {
    Quality::Instance().colourGrading = true;
    while (window.WarmUpShaders()) app.RunFrames(1);
    const auto newProgramId = [] {
        const GLuint program = glCreateProgram();
        glDeleteProgram(program);
        return program;
    };
    // Some drivers use an id again, and others count on.
    const GLuint idBefore = newProgramId(), idStep = newProgramId() - idBefore;

    AddBox(kGrey, {0, -3, 20}, {60, 1, 60}, "lit");
    for (int i = 0; i < 80; ++i) AddBox(kGreen, {i % 10 - 5, -2, 12 + i / 10}, {0.5f, 0.5f, 0.5f}, "lit");
    const auto transparent = AddBox({1, 1, 1, 0.5f}, {0, 0, 6}, {1, 1, 1}, "lit");
    transparent->materials[0]->colour.a = 0.5f;
    const auto sun = Create("sun")->Add<Light>(), flash = Create("flash")->Add<Light>();
    sun->Owner().SetRotation(FromEuler({40, 30, 0}));
    sun->shadows = Light::Shadows::Soft;
    flash->kind = Light::Kind::Flash, flash->range = 20;
    flash->Owner().SetPosition({0, 0, 9});
    Create("sky")->Add<Sky>();
    const auto smoke = AddSmoke(9);
    smoke->materials.clear();
    smoke->Owner().SetPosition({0, 0, 7});
    const auto handCamera = AddCamera();
    handCamera->clear = Camera::Clear::Depth, handCamera->layers = {"WorldModel"};
    AddBox(kRed, {0, 0, 2}, {1, 1, 1}, "lit")->Owner().layer = 8;
    for (int i = 0; i < 8; ++i) {
        app.RunFrames(1);
        window.Clear({0, 0, 0, 1});
        window.Draw(*camera);
        window.Draw(*handCamera);
        window.Show();
        window.WaitForBakedLight();
    }
    EXPECT_EQ(newProgramId(), idBefore + 2 * idStep);
}

TEST_F(DrawTest, AnOutlineSurroundsAnObjectWithoutHidingIt) {
    const auto box = AddBox(kRed, {0, 0, 5});
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0.55f, 4.5f}), glm::ivec3(0));
    box->materials.push_back(std::make_shared<Material>());
    box->materials[1]->shader = "outline";
    box->materials[1]->colour = {1, 1, 0, 1};
    box->materials[1]->numbers["_OutlineWidth"] = 0.1f;
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0.55f, 4.5f}), glm::ivec3(255, 255, 0));
    EXPECT_EQ(ColourAt({0, 0.4f, 4.5f}), glm::ivec3(255, 0, 0));
    EXPECT_EQ(ColourAt({0, 0.7f, 4.5f}), glm::ivec3(0));
}

TEST_F(DrawTest, ADecalLiesOnTheSurfacesAroundItAndFades) {
    AddBox(kRed, {0, 0, 9}, {4, 4, 1});               // a wall
    AddBox(kBlue, {0.5f, 0, 8.4f}, {0.4f, 4, 0.2f});  // a rib on it
    const auto object = Create("decal");
    object->SetPosition({1.6f, 0, 8.4f});
    object->SetRotation(FromEuler({0, 180, 0}));  // away from the wall
    const auto decal = object->Add<DecalRenderer>();
    decal->materials = {std::make_shared<Material>()};
    decal->materials[0]->shader = "unlit";
    decal->width = 3, decal->depth = 0.2f, decal->colour = {0, 1, 0, 1};
    DrawFrame();
    EXPECT_EQ(ColourAt({1.2f, 0, 8.5f}), glm::ivec3(0, 255, 0));
    EXPECT_EQ(ColourAt({0.5f, 0, 8.3f}), glm::ivec3(0, 255, 0)) << "not on the rib";
    EXPECT_EQ(ColourAt({-0.5f, 0, 8.5f}), glm::ivec3(255, 0, 0)) << "wider than it should be";
    EXPECT_EQ(ColourAt({2.5f, 0, 8.5f}), glm::ivec3(0)) << "hangs in the air beside the wall";
    app.Advance(2.8);
    DrawFrame();
    EXPECT_NEAR(ColourAt({1.2f, 0, 8.5f}).g, 102, 30);
}

TEST_F(DrawTest, AFlashLightsWhatIsAroundItForAMoment) {
    AddBox(kGrey, {0, 0, 9}, {20, 20, 1}, "lit");
    const auto addFlash = [] {
        const auto flash = Create("flash")->Add<Light>();
        flash->Owner().SetPosition({0, 0, 7});
        flash->kind = Light::Kind::Flash, flash->range = 4, flash->flashDuration = 0.2f;
    };
    DrawFrame();
    const int centreBefore = ColourAt({0, 0, 8.5f}).r, cornerBefore = PixelColour({5, 5}).r;
    addFlash();
    DrawFrame();
    const int centreInFlash = ColourAt({0, 0, 8.5f}).r;
    EXPECT_GT(centreInFlash, centreBefore + 20);
    EXPECT_EQ(PixelColour({5, 5}).r, cornerBefore) << "lights what is beyond its range";
    for (int i = 0; i < 4; ++i) addFlash();
    DrawFrame();
    EXPECT_NEAR(ColourAt({0, 0, 8.5f}).r, centreInFlash, 12) << "several flashes add up";
    app.Advance(0.3);
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0, 8.5f}).r, centreBefore);
}

TEST_F(DrawTest, TransparentObjectsShowWhatIsBehindThem) {
    AddBox(kRed, {0, 0, 9}, {9, 9, 1});
    const auto nearBox = AddBox({1, 1, 1, 1}, {0, 0, 4}), middleBox = AddBox({1, 1, 1, 1}, {0, 0, 6});
    nearBox->materials[0]->colour = {0, 0, 1, 0.5f};
    middleBox->materials[0]->colour = {0, 1, 0, 0.5f};
    DrawFrame();
    EXPECT_NEAR(ColourAt({0, 0, 3.5f}).b, 128, 3) << "not drawn from far to near";
    EXPECT_NEAR(ColourAt({0, 0, 3.5f}).g, 64, 3);
    middleBox->sortingOrder = 1;
    DrawFrame();
    EXPECT_NEAR(ColourAt({0, 0, 3.5f}).g, 128, 3) << "ignores the sorting order";
    nearBox->Owner().SetActive(false);
    middleBox->materials[0]->shader = "add";
    middleBox->materials[0]->colour = {0, 1, 0, 1};
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0, 5.5f}), glm::ivec3(255, 255, 0)) << "an additive material hides what is behind";
    middleBox->materials[0] = nullptr;
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0, 5.5f}), glm::ivec3(255, 0, 0)) << "draws something without a material";
}

// The back of a fading character hides its face and what it holds, but not the wall or other characters
// behind it.
TEST_F(DrawTest, OnlyTheOutsideOfAFadingCharacterIsVisible) {
    AddBox(kRed, {0, 0, 9}, {9, 9, 1});
    const auto transparent = std::make_shared<Material>();
    transparent->shader = "unlit", transparent->colour.a = 0.5f;
    const auto addCharacter = [&](float z) {  // has a blue back, a green face, and a green object in its hand
        const auto character = Create("character"), face = Create("face", character);
        const auto renderer = character->Add<SkinnedRenderer>();
        renderer->materials = {transparent};
        renderer->parts = {{MakeBox(kBlue), nullptr, 0}, {MakeBox(kGreen, {0.5f, 0.5f, 0.5f}), face, 0}};
        const auto heldObject = AddBox(kGreen, {0, 0, 0.8f}, {0.5f, 0.5f, 0.2f});
        heldObject->materials = {transparent};
        heldObject->Owner().SetParent(character, false);
        face->SetLocalPosition({0, 0, 0.4f});
        character->SetPosition({0, 0, z});
        return character;
    };
    addCharacter(4);
    DrawFrame();
    EXPECT_NEAR(ColourAt({0, 0, 3.5f}).r, 128, 3);
    EXPECT_EQ(ColourAt({0, 0, 3.5f}).g, 0);
    EXPECT_NEAR(ColourAt({0, 0, 3.5f}).b, 128, 3);
    addCharacter(6)->SetRotation(FromEuler({0, 180, 0}));
    DrawFrame();
    EXPECT_NEAR(ColourAt({0, 0, 3.5f}).r, 64, 3);
    EXPECT_NEAR(ColourAt({0, 0, 3.5f}).g, 64, 3) << "the face of the second character isn't visible";
    EXPECT_NEAR(ColourAt({0, 0, 3.5f}).b, 128, 3);
}

// ---- smoke ----

TEST_F(RenderTest, SmokeBehindThickSmokeIsNotDrawn) {
    const auto thickSmoke = AddSmoke(10), singleParticle = AddSmoke(1);
    thickSmoke->width = {60, 60}, singleParticle->width = {1, 1};
    for (const auto& smoke : {thickSmoke, singleParticle})
        smoke->startColour = smoke->endColour = {1, 1, 1, 0.5f};
    camera->nearPlane = 0.2f;
    const struct {
        float thickDistance, singleDistance;
        std::size_t drawnParticles;
    } kCases[] = {
        {5, 20, 7}, {5, 4, 8}, {0.1f, 20, 11}};  // in the last one, the camera is in the thick smoke
    for (const auto& [thickDistance, singleDistance, drawnParticles] : kCases) {
        thickSmoke->Stop(Particles::StopMode::StopAndClear);
        singleParticle->Stop(Particles::StopMode::StopAndClear);
        thickSmoke->Owner().SetPosition({0, 0, thickDistance});
        singleParticle->Owner().SetPosition({0, 0, singleDistance});
        thickSmoke->Play(), singleParticle->Play();
        app.RunFrames(2);
        DrawList drawList;
        drawList.Collect(*camera);
        std::size_t vertices = 0;
        for (const auto& draw : drawList.transparent) vertices += draw.count;
        EXPECT_EQ(vertices / 4, drawnParticles) << thickDistance << " " << singleDistance;
    }
}

TEST_F(RenderTest, NeighbouringSmokeWithTheSameMaterialIsOneDrawCall) {
    const auto sameMaterial = std::make_shared<Material>(), otherMaterial = std::make_shared<Material>();
    otherMaterial->texture = std::make_shared<Texture>(glm::ivec2(1));
    std::vector<Ref<Particles>> smoke;
    for (const float distance : {9.f, 5.f, 7.f}) {
        const auto& added = smoke.emplace_back(AddSmoke(1));
        added->materials = {sameMaterial};
        added->startColour.a = added->endColour.a = 0.1f;
        added->Owner().SetPosition({0, 0, distance});
        added->Play();
    }
    const auto drawCallDistances = [&] {
        app.RunFrames(2);
        DrawList drawList;
        drawList.Collect(*camera);
        EXPECT_EQ(drawList.transparentVertices.size(), 12u);
        std::vector<float> distances;  // to the first particle in each draw call
        for (const auto& draw : drawList.transparent)
            distances.push_back(std::round(drawList.transparentVertices[draw.first].position.z));
        return distances;
    };
    EXPECT_EQ(drawCallDistances(), std::vector<float>{9});
    smoke[2]->materials = {otherMaterial};
    EXPECT_EQ(drawCallDistances(), (std::vector<float>{9, 7, 5}));
}

TEST_F(DrawTest, SmokeFadesBeforeTheWallItTouches) {
    AddBox(kRed, {0, 0, 9}, {20, 20, 1});
    const auto smoke = AddSmoke(1);
    smoke->materials[0]->shader = "unlit";
    smoke->width = {4, 4}, smoke->startColour = smoke->endColour = kGreen;
    const struct {
        float distanceToWall;
        int green;
    } kCases[] = {{3, 255}, {0.5f, 128}, {0.01f, 2}};
    for (const auto& [distanceToWall, green] : kCases) {
        smoke->Stop(Particles::StopMode::StopAndClear);
        smoke->Owner().SetPosition({0, 0, 8.5f - distanceToWall});
        smoke->Play();
        app.RunFrames(2);
        DrawFrame();
        EXPECT_NEAR(PixelColour({160, 90}).g, green, 6) << distanceToWall;
    }
}

TEST_F(DrawTest, ATracerThatPassesTheCameraStaysNarrow) {
    const auto tracer = Create("tracer")->Add<Particles>();
    tracer->loops = false, tracer->emissionRate = 0, tracer->burstCount = 1, tracer->spreadAngle = 0;
    tracer->speed = {100, 100}, tracer->streakDuration = 0.1f, tracer->width = {0.05f, 0.05f};
    tracer->alignment = Particles::Alignment::Velocity, tracer->maxScreenSize = 0.01f;
    tracer->Owner().SetPosition({0.04f, 0, -5});
    app.RunFrames(6);  // until the tracer reaches from behind the camera to before it
    DrawFrame();
    int brightPixels = 0;
    for (int y = 0; y < 180; y += 2)
        for (int x = 0; x < 320; x += 2) brightPixels += PixelColour({x, y}).r > 40;
    EXPECT_GT(brightPixels, 0);
    EXPECT_LT(brightPixels, 300) << "of 14400";
}

TEST_F(DrawTest, ACaptureShowsWhatOneCameraSees) {
    AddBox(kRed, {0, 0, 5});
    const auto sprite = Create("sprite")->Add<SpriteRenderer>();
    sprite->texture = std::make_shared<Texture>(glm::ivec2(2, 2));
    const std::vector<std::uint8_t> green{0, 255, 0, 255};
    for (const glm::ivec2& pixel : {glm::ivec2(0, 0), {0, 1}, {1, 0}, {1, 1}})
        sprite->texture->WritePixels(pixel, {1, 1}, green);
    sprite->pixelsPerUnit = 2;
    sprite->Owner().SetPosition({2, 0, 5});
    image = camera->Capture();
    EXPECT_EQ(ColourAt({0, 0, 4.5f}), glm::ivec3(255, 0, 0));
    EXPECT_EQ(ColourAt({2, 0, 5}), glm::ivec3(0, 255, 0));
    const std::string png = image->ToPng();
    EXPECT_EQ(png[25], 2) << "an opaque image has an alpha channel";
    EXPECT_EQ(Texture::FromPng(png)->Pixels(), image->Pixels());
}

}  // namespace

}  // namespace engine
