// What cameras, lights and effects do, with and without a window.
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

std::shared_ptr<Mesh> Cube(const Colour& colour, const glm::vec3& size = {1, 1, 1}) {
    tools::Shape shape;
    shape.size = size, shape.bevel = 0, shape.colour = colour;
    return std::make_shared<Mesh>(tools::MakeMesh({shape}));
}

constexpr Colour kRed{1, 0, 0, 1}, kGreen{0, 1, 0, 1}, kBlue{0, 0, 1, 1}, kGrey{0.5f, 0.5f, 0.5f, 1};

class RenderTest : public testing::Test {
protected:
    RenderTest() {
        stage.world.layers[8] = "WorldModel";
        camera = AddCamera();
        Screen::Instance().size = {320, 180};
    }
    static Ref<Camera> AddCamera() {
        const auto added = Create("camera")->Add<Camera>();
        added->fieldOfView = 60;
        return added;
    }
    Ref<MeshRenderer> Add(const Colour& colour, const glm::vec3& place, const glm::vec3& size = {1, 1, 1},
                          const char* shader = "unlit") {
        const auto object = Create("cube");
        object->SetLocalPosition(place);
        const auto renderer = object->Add<MeshRenderer>();
        renderer->mesh = Cube(colour, size);
        renderer->materials = {std::make_shared<Material>()};
        renderer->materials[0]->shader = shader;
        return renderer;
    }

    TestApp stage;
    Ref<Camera> camera;
};

// ---- without a window ----

TEST_F(RenderTest, EveryRendererKnowsWhetherACameraHasItInView) {
    const auto cube = Add(kRed, {0, 0, 5});
    const struct {
        const char* what;
        glm::vec3 place;
        bool seen;
    } kCases[] = {{"ahead", {0, 0, 5}, true},
                  {"behind", {0, 0, -5}, false},
                  {"partly at the edge", {5.4f, 0, 5}, true},
                  {"beside", {7, 0, 5}, false},
                  {"pooled", {1000, 1000, 1000}, false},
                  {"too far", {0, 0, 600}, false}};
    for (const auto& [what, place, seen] : kCases) {
        cube->Owner().SetPosition(place);
        EXPECT_EQ(cube->IsVisible(), seen) << what;
    }
    cube->Owner().SetPosition({0, 0, 5});
    camera->layers = {"WorldModel"};
    EXPECT_FALSE(cube->IsVisible()) << "on a layer that no camera shows";
    cube->Owner().layer = 8;
    EXPECT_TRUE(cube->IsVisible());
    camera->LookAt({0, 0, -9});
    EXPECT_FALSE(cube->IsVisible());
    AddCamera();
    EXPECT_TRUE(cube->IsVisible()) << "any camera will do";
    cube->SetEnabled(false);
    EXPECT_FALSE(cube->IsVisible());
}

TEST_F(RenderTest, ABoneTakesItsPartAlong) {
    const auto figure = Create("figure"), arm = Create("arm", figure);
    const auto skin = figure->Add<SkinnedRenderer>();
    skin->parts.resize(1);
    skin->parts[0].mesh = Cube(kRed);
    skin->parts[0].bone = arm;
    figure->SetPosition({0, 0, 3});
    arm->SetLocalPosition({0, 2, 0});
    EXPECT_EQ(skin->Bounds().high, glm::vec3(0.5f, 2.5f, 3.5f));
    DestroyNow(arm);
    EXPECT_EQ(skin->Bounds().high, glm::vec3(0.5f, 0.5f, 3.5f));
}

class Hearer : public Component {
public:
    int stops = 0;
    void Hear() { ++stops; }
    HAS_FIELDS(Hearer)
};
FIELDS(Hearer, void, stops)

TEST_F(RenderTest, ParticlesTellWhenTheLastIsGone) {
    const auto effect = Create("effect"), part = Create("part", effect);
    effect->SetPosition({0, 0, -50});  // out of sight
    const auto above = effect->Add<Particles>(), below = part->Add<Particles>();
    const auto hearer = part->Add<Hearer>();
    below->onStopped.Add({hearer.Get(), &Hearer::Hear});
    for (const auto& one : {above, below}) one->loops = false, one->duration = 0.5f, one->life = {0.3f, 0.3f};
    above->Stop(Particles::StopMode::StopAndClear);
    stage.Advance(1);
    EXPECT_EQ(hearer->stops, 0) << "an immediate stop says nothing";

    above->Play();
    stage.Advance(0.4);
    EXPECT_GT(below->Count(), 0u);
    stage.Advance(0.6);
    EXPECT_EQ(hearer->stops, 1);
    EXPECT_FALSE(above->IsPlaying());

    below->loops = true;
    above->Play();
    stage.Advance(2);
    EXPECT_TRUE(below->IsPlaying());
    above->Stop();
    EXPECT_TRUE(below->IsPlaying()) << "what flies fades first";
    stage.Advance(0.5);
    EXPECT_EQ(hearer->stops, 2);

    above->Play();
    above->Stop(Particles::StopMode::StopAndClear);
    above->Play();
    stage.Advance(0.1);
    EXPECT_TRUE(below->IsPlaying()) << "restarted in the same call";
    effect->SetActive(false);
    EXPECT_EQ(below->Count(), 0u);
    EXPECT_EQ(hearer->stops, 2);
}

TEST_F(RenderTest, AFlashIsSeenHoweverLongFramesTake) {
    const auto flash = Create("flash")->Add<Particles>();
    flash->loops = false, flash->burst = 1, flash->rate = 0, flash->life = {0.05f, 0.05f};
    flash->Stop(Particles::StopMode::StopAndClear);
    stage.Advance(1);
    flash->Play();
    stage.world.Frame(stage.world.clock.realTime + 0.1);
    EXPECT_EQ(flash->Count(), 1u);
    stage.world.Frame(stage.world.clock.realTime + 0.1);
    EXPECT_EQ(flash->Count(), 0u);
}

TEST_F(RenderTest, ATrailIsAsLongAsItsTime) {
    const auto object = Create("grenade");
    const auto trail = object->Add<Trail>();
    trail->time = 0.5f, trail->startWidth = 0;
    for (int i = 0; i < 100; ++i) {
        object->SetPosition({i * 0.1f, 0, 0});
        stage.RunFrames(1);
    }
    EXPECT_NEAR(trail->Bounds().Size().x, 2.5f, 0.15f);
    trail->Clear();
    EXPECT_EQ(trail->Bounds().Size().x, 0);
}

TEST_F(RenderTest, WithoutAWindowACaptureIsBlack) {
    const auto picture = camera->Capture();
    EXPECT_EQ(picture->Size(), glm::ivec2(320, 180));
    EXPECT_EQ(std::vector(picture->Pixels().begin(), picture->Pixels().begin() + 4),
              (std::vector<std::uint8_t>{0, 0, 0, 255}));
}

// ---- in a window ----

class DrawTest : public RenderTest {
protected:
    // The colour where a place in the world is seen.
    glm::ivec3 At(const glm::vec3& place) {
        const glm::ivec2 pixel = camera->ToScreen(place);
        return AtPixel(pixel);
    }
    glm::ivec3 AtPixel(const glm::ivec2& pixel) const {
        const auto* found =
            &picture->Pixels()[static_cast<std::size_t>(((179 - pixel.y) * 320 + pixel.x) * 4)];
        return {found[0], found[1], found[2]};
    }
    void Draw() {
        window.Clear({0, 0, 0, 1});
        for (const Camera* each : Camera::AllInDrawOrder()) window.Draw(*each);
        picture = window.Screenshot();
    }

    Window window{{320, 180}, Window::Headless};
    std::shared_ptr<Texture> picture;
};

// In a process of its own, whose driver has no desktop's OpenGL.
TEST(WindowDeathTest, DrawsWithWhatPhonesHave) {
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

TEST_F(DrawTest, CamerasLieOneOverTheOther) {
    Add(kRed, {0, 0, 5});
    Add(kGreen, {0, 0, 9}, {6, 1, 1});
    const auto far = Add(kBlue, {0, 0, 20}, {6, 6, 1});
    far->Owner().layer = 8;
    camera->layers = {"Default"};
    Draw();
    EXPECT_EQ(At({0, 0, 4.5f}), glm::ivec3(255, 0, 0)) << "what is near hides what is behind";
    EXPECT_EQ(At({2.5f, 0, 8.5f}), glm::ivec3(0, 255, 0));
    EXPECT_EQ(At({0, 2.6f, 19.5f}), glm::ivec3(0)) << "on no layer of this camera";

    const auto second = AddCamera();
    second->layers = {"WorldModel"};
    second->clear = Camera::Clear::Depth;
    second->order = 1;
    Draw();
    EXPECT_EQ(At({0, 0, 19.5f}), glm::ivec3(0, 0, 255)) << "drawn over the world, however far";
    EXPECT_EQ(At({2.5f, 0, 8.5f}), glm::ivec3(0, 255, 0));

    second->viewportLow = {0.5f, 0.5f};
    second->clear = Camera::Clear::Everything;
    second->background = {1, 1, 0, 1};
    Draw();
    EXPECT_EQ(AtPixel({319, 179}), glm::ivec3(255, 255, 0));
    EXPECT_EQ(AtPixel({100, 179}), glm::ivec3(0));
    EXPECT_EQ(At({-0.3f, -0.3f, 4.5f}), glm::ivec3(255, 0, 0)) << "it fills only its own part of the screen";
}

TEST_F(DrawTest, TheSunShinesAndCastsShadows) {
    const auto ground = Add(kGrey, {0, -2, 8}, {20, 1, 20}, "lit");
    const auto box = Add(kGrey, {0, 0, 8}, {1, 1, 1}, "lit");
    const auto light = Create("sun")->Add<Light>();
    light->Owner().SetRotation(FromEuler({60, 0, 0}));  // from behind the camera
    const glm::vec3 shaded(0, -1.5f, 8.85f), open(2.5f, -1.5f, 8.85f);
    camera->Owner().SetPosition({4, 4, 3});  // the box hides nothing of its shadow
    camera->LookAt({0, -1, 9});
    Draw();
    const int bright = At(open).r;
    EXPECT_GT(bright, 120);
    EXPECT_NEAR(At(shaded).r, bright, 3) << "no shadows yet";

    for (const auto shadows : {Light::Shadows::Hard, Light::Shadows::Soft}) {
        light->shadows = shadows;
        Draw();
        EXPECT_NEAR(At(open).r, bright, 3) << "no stains where nothing stands before the sun";
        EXPECT_LT(At(shaded).r, bright * 0.8);
    }
    box->shadows = Renderer::Shadows::Only;
    Draw();
    EXPECT_LT(At(shaded).r, bright * 0.8) << "its shadow stays";
    box->shadows = Renderer::Shadows::Off;
    Draw();
    EXPECT_NEAR(At(shaded).r, bright, 3);
    light->Owner().SetActive(false);
    Draw();
    EXPECT_LT(At(open).r, bright * 0.8);
    ground->OwnMaterial()->numbers["_HighlightedOn"] = 1;
    const int dark = At(open).r;
    Draw();
    EXPECT_GT(At(open).r, dark + 20) << "highlighted";
}

// All at once it would be seen to go.
TEST_F(DrawTest, AFiguresShadowShrinksAsTheFigureFades) {
    Add(kGrey, {0, -2, 8}, {20, 1, 20}, "lit");
    const auto skin = Create("figure")->Add<SkinnedRenderer>();
    skin->materials = {std::make_shared<Material>()};
    skin->parts = {{Cube(kGrey), nullptr, 0}};
    skin->Owner().SetPosition({0, -1, 8});
    const auto light = Create("sun")->Add<Light>();
    light->shadows = Light::Shadows::Hard;
    light->Owner().SetRotation(FromEuler({45, 0, 0}));
    camera->Owner().SetPosition({3, 4, 14});
    camera->LookAt({0, -1, 9});
    const auto seen = [&](float opacity) {
        skin->OwnMaterial()->colour.a = opacity;
        Draw();
        return glm::bvec2(At({0, -1.5f, 8.7f}).r < 100, At({0, -1.5f, 9.3f}).r < 100);
    };
    EXPECT_EQ(seen(1), glm::bvec2(true, true));
    EXPECT_EQ(seen(0.95f), glm::bvec2(true, true));
    EXPECT_EQ(seen(0.5f), glm::bvec2(true, false));
    EXPECT_EQ(seen(0), glm::bvec2(false, false));
}

// Small things are brought into the world by the processor and drawn at once, textured ones by themselves.
TEST_F(DrawTest, SmallThingsDrawnAtOnceLookAsIfDrawnAlone) {
    Create("sun")->Add<Light>()->Owner().SetRotation(FromEuler({40, 30, 0}));
    const auto box = Add(kGrey, {0, 0, 4}, {1, 1, 1}, "lit"),
               turned = Add(kRed, {1.6f, 0, 4}, {1, 1, 1}, "lit");
    box->Owner().SetLocalScale({-0.7f, 1.5f, 1.2f});  // squeezed and mirrored
    turned->Owner().SetLocalRotation(FromEuler({30, 50, 20}));
    box->materials[0]->colour = turned->materials[0]->colour = {0.9f, 0.6f, 0.3f, 1};
    box->Owner().SetLocalRotation(FromEuler({20, 40, 0}));
    const auto look = [&] {
        Draw();
        std::vector<int> all;
        for (int y = 40; y < 140; y += 10)
            for (int x = 110; x < 270; x += 10)
                for (int i = 0; i < 3; ++i) all.push_back(AtPixel({x, y})[i]);
        return all;
    };
    const std::vector<int> together = look();
    const auto white = std::make_shared<Texture>(glm::ivec2(1));
    constexpr std::uint8_t kWhite[] = {255, 255, 255, 255};
    white->Write({0, 0}, {1, 1}, kWhite);
    box->materials[0]->texture = turned->materials[0]->texture = white;
    const std::vector<int> alone = look();
    EXPECT_GT(std::ranges::count_if(alone, [](int part) { return part > 20; }), 60);
    for (std::size_t i = 0; i < alone.size(); ++i) ASSERT_NEAR(together[i], alone[i], 2) << i;
}

// A yard full of boxes becomes one surface once all have come to rest. Nobody may see that.
TEST_F(DrawTest, WhatStandsStillIsDrawnAsBeforeUntilItMoves) {
    Quality::Instance().ambientOcclusion = false;
    Add(kGrey, {0, -0.5f, 0}, {60, 1, 60}, "lit");
    std::vector<Ref<MeshRenderer>> boxes;
    for (int i = 0; i < 81; ++i)
        boxes.push_back(Add(i % 2 ? kRed : kGreen, {i % 9 * 3 - 12, 0.5f, i / 9 * 3 - 12}, {1, 1, 1}, "lit"));
    const auto sun = Create("sun")->Add<Light>();
    sun->Owner().SetRotation(FromEuler({45, 90, 0}));
    sun->shadows = Light::Shadows::Hard;
    camera->Owner().SetPosition({0, 22, -16});
    camera->LookAt({0, 0, 0});
    const auto rest = [&] {
        for (int i = 0; i < 6; ++i) stage.RunFrames(1), Draw(), window.WaitForBakedLight();
    };
    const glm::vec3 top(0, 1, 0), shaded(0.9f, 0, 0), open(1.6f, 0, 1.5f);  // seen from a box
    const auto look = [&](int box) {
        const glm::vec3 at = glm::vec3(box % 9 * 3 - 12, 0, box / 9 * 3 - 12);
        return std::array{At(at + top), At(at + shaded), At(at + open)};
    };
    Draw();
    const auto before = std::array{look(30), look(40), look(52)};
    EXPECT_LT(before[0][1].r, before[0][2].r * 0.9) << "in the box's shadow";
    rest();
    EXPECT_TRUE(boxes[40]->isInStaticBatch);
    const auto after = std::array{look(30), look(40), look(52)};
    for (std::size_t box = 0; box < 3; ++box)
        for (std::size_t place = 0; place < 3; ++place)
            for (int part = 0; part < 3; ++part)
                EXPECT_NEAR(after[box][place][part], before[box][place][part], 6) << box << place << part;

    const auto beside = std::array{look(29), look(31), look(39), look(41)};
    boxes[40]->Owner().SetPosition({0, 6, 0});
    boxes[30]->Owner().SetActive(false);
    rest();
    EXPECT_NEAR(look(40)[1].r, look(40)[2].r, 4) << "its shadow went with it";
    EXPECT_GT(At({0, 6.5f, 0}).g, 60);
    EXPECT_NEAR(look(30)[0].r, look(30)[0].g, 3) << "nothing but the ground";
    EXPECT_EQ((std::array{look(29), look(31), look(39), look(41)}), beside) << "and others keep theirs";
    boxes[30]->Owner().SetActive(true);
    rest();
    EXPECT_EQ(look(30), after[0]) << "back again, with its shadow";

    const auto lamp = Create("lamp")->Add<Light>();
    lamp->kind = Light::Kind::Lamp, lamp->range = 6;
    lamp->Owner().SetPosition({-3, 3, -3});
    rest();
    EXPECT_GT(look(30)[2].r, after[0][2].r + 10) << "a lamp that is switched on shines on all of it";
    EXPECT_EQ(look(52), after[2]) << "as far as its range";
}

TEST_F(DrawTest, RibsShowFromNearByAndLeaveNoDashesFromAfar) {
    Quality::Instance().ambientOcclusion = false;
    Screen::Instance().samples = 0;
    std::vector<tools::Shape> shapes(1);
    shapes[0].size = {12, 6, 1}, shapes[0].bevel = 0, shapes[0].colour = kGrey;
    for (int i = -5; i <= 5; ++i) {
        tools::Shape rib = shapes[0];
        rib.size = {0.4f, 5, 0.1f}, rib.pose.position = {i, 0, -0.5f};
        shapes.push_back(rib);
    }
    const auto ribbed = std::make_shared<Mesh>(tools::MakeMesh(shapes));
    for (int i = 0; i < 70; ++i) Add(kGreen, {i % 10, -9, i / 10}, {0.5f, 0.5f, 0.5f}, "lit")->mesh = ribbed;
    const auto wall = Add(kGrey, {0, 0, 0}, {1, 1, 1}, "lit");
    wall->mesh = ribbed;
    Create("sun")->Add<Light>()->Owner().SetRotation(FromEuler({30, 5, 0}));
    const auto colours = [&](float metres) {  // along the middle of the wall
        camera->Owner().SetPosition(glm::vec3(-0.7f, 0, -0.7f) * metres);
        camera->LookAt({0, 0, 0});
        for (int i = 0; i < 6; ++i) stage.RunFrames(1), Draw(), window.WaitForBakedLight();
        std::set<int> all;
        for (float x = -metres / 4; x < metres / 4; x += metres / 400) all.insert(At({x, 0, -0.55f}).r / 8);
        return all.size();
    };
    EXPECT_GT(colours(3), 1u);
    EXPECT_TRUE(wall->isInStaticBatch);
    EXPECT_EQ(colours(12), 1u);
}

// The same shaders serve both; a phone shows what a desktop does.
TEST_F(RenderTest, OpenGLAndItsPhoneVersionDrawTheSamePicture) {
    Add(kGrey, {0, -3, 20}, {200, 1, 200}, "lit");
    for (int i = 0; i < 80; ++i)
        Add(i % 2 ? kRed : kBlue, {i % 10 * 2 - 9, -1.5f + i % 3, 8 + i / 10 * 2}, {1, 1, 1}, "lit");
    const auto sun = Create("sun")->Add<Light>();
    sun->Owner().SetRotation(FromEuler({40, 30, 0}));
    sun->shadows = Light::Shadows::Soft;
    Create("sky")->Add<Sky>();
    const auto smoke = Create("smoke")->Add<Particles>();
    smoke->Owner().SetPosition({0, 0, 6});
    smoke->burst = 9, smoke->rate = 0, smoke->loops = false, smoke->life = {9, 9}, smoke->speed = {0, 0};
    smoke->width = {2, 2}, smoke->startColour = smoke->endColour = {1, 1, 1, 0.5f};
    Quality::Instance().colourGrading = true;
    for (const int samples : {0, 2, 4}) {
        std::array<std::shared_ptr<Texture>, 2> pictures;
        for (const bool phone : {false, true}) {
            Window::prefersOpenGlEs = phone;
            Window window({320, 180}, Window::Headless);
            Window::prefersOpenGlEs = false;
            Screen::Instance().samples = samples;
            for (int i = 0; i < 6; ++i) {
                stage.RunFrames(1);
                window.Clear({0, 0, 0, 1});
                window.Draw(*camera);
                window.WaitForBakedLight();
            }
            pictures[phone] = window.Screenshot();
        }
        int differ = 0;
        for (std::size_t i = 0; i < pictures[0]->Pixels().size(); ++i)
            differ += std::abs(pictures[0]->Pixels()[i] - pictures[1]->Pixels()[i]) > 2;
        EXPECT_LT(differ, 50) << samples << " samples";
    }
}

// Between widgets that don't change, the driver makes the programs for worlds.
TEST_F(DrawTest, WhatIsMadeReadyLeavesNoTrace) {
    Add(kGrey, {0, -3, 8}, {20, 1, 20}, "lit");
    Add(kRed, {0, 0, 8}, {1, 1, 1}, "lit");
    Create("sun")->Add<Light>()->shadows = Light::Shadows::Soft;
    for (const int samples : {0, 2, 4}) {
        Screen::Instance().samples = samples;
        Draw();
        const auto before = picture->Pixels();
        window.Clear(kBlue);
        window.Show();
        for (int i = 0; i < 40; ++i) stage.RunFrames(1), window.WarmUpShaders();
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        picture = window.Screenshot();
        EXPECT_EQ(AtPixel({160, 90}), glm::ivec3(0, 0, 255)) << samples;
        Draw();
        EXPECT_EQ(picture->Pixels(), before) << samples;
    }
}

// Else a match would stand still when it first shows a thing of some kind.
TEST_F(DrawTest, AWorldNeedsNoProgramThatWasNotMadeReady) {
    Quality::Instance().colourGrading = true;
    while (window.WarmUpShaders()) stage.RunFrames(1);
    const auto newest = [] {
        const GLuint program = glCreateProgram();
        glDeleteProgram(program);
        return program;
    };
    const GLuint before = newest(), step = newest() - before;  // not every driver takes a number twice

    Add(kGrey, {0, -3, 20}, {60, 1, 60}, "lit");
    for (int i = 0; i < 80; ++i) Add(kGreen, {i % 10 - 5, -2, 12 + i / 10}, {0.5f, 0.5f, 0.5f}, "lit");
    const auto sheer = Add({1, 1, 1, 0.5f}, {0, 0, 6}, {1, 1, 1}, "lit");
    sheer->materials[0]->colour.a = 0.5f;
    const auto sun = Create("sun")->Add<Light>(), flash = Create("flash")->Add<Light>();
    sun->Owner().SetRotation(FromEuler({40, 30, 0}));
    sun->shadows = Light::Shadows::Soft;
    flash->kind = Light::Kind::Flash, flash->range = 20;
    flash->Owner().SetPosition({0, 0, 9});
    Create("sky")->Add<Sky>();
    const auto smoke = Create("smoke")->Add<Particles>();
    smoke->Owner().SetPosition({0, 0, 7});
    smoke->burst = 9, smoke->rate = 0, smoke->loops = false, smoke->life = {9, 9}, smoke->speed = {0, 0};
    const auto hand = AddCamera();
    hand->clear = Camera::Clear::Depth, hand->layers = {"WorldModel"};
    Add(kRed, {0, 0, 2}, {1, 1, 1}, "lit")->Owner().layer = 8;
    for (int i = 0; i < 8; ++i) {
        stage.RunFrames(1);
        window.Clear({0, 0, 0, 1});
        window.Draw(*camera);
        window.Draw(*hand);
        window.Show();
        window.WaitForBakedLight();
    }
    EXPECT_EQ(newest(), before + 2 * step);
}

TEST_F(DrawTest, AnOutlineGoesAroundAThingAndLeavesItsColour) {
    const auto box = Add(kRed, {0, 0, 5});
    Draw();
    EXPECT_EQ(At({0, 0.55f, 4.5f}), glm::ivec3(0));
    box->materials.push_back(std::make_shared<Material>());
    box->materials[1]->shader = "outline";
    box->materials[1]->colour = {1, 1, 0, 1};
    box->materials[1]->numbers["_OutlineWidth"] = 0.1f;
    Draw();
    EXPECT_EQ(At({0, 0.55f, 4.5f}), glm::ivec3(255, 255, 0));
    EXPECT_EQ(At({0, 0.4f, 4.5f}), glm::ivec3(255, 0, 0));
    EXPECT_EQ(At({0, 0.7f, 4.5f}), glm::ivec3(0));
}

TEST_F(DrawTest, AStainLiesOnTheSurfacesThatAreThereAndFades) {
    Add(kRed, {0, 0, 9}, {4, 4, 1});
    Add(kBlue, {0.5f, 0, 8.4f}, {0.4f, 4, 0.2f});  // a rib on it
    const auto object = Create("stain");
    object->SetPosition({1.6f, 0, 8.4f});
    object->SetRotation(FromEuler({0, 180, 0}));  // out of the wall
    const auto stain = object->Add<DecalRenderer>();
    stain->materials = {std::make_shared<Material>()};
    stain->materials[0]->shader = "unlit";
    stain->width = 3, stain->depth = 0.2f, stain->colour = {0, 1, 0, 1};
    Draw();
    EXPECT_EQ(At({1.2f, 0, 8.5f}), glm::ivec3(0, 255, 0));
    EXPECT_EQ(At({0.5f, 0, 8.3f}), glm::ivec3(0, 255, 0)) << "on the rib, too";
    EXPECT_EQ(At({-0.5f, 0, 8.5f}), glm::ivec3(255, 0, 0)) << "beyond its width";
    EXPECT_EQ(At({2.5f, 0, 8.5f}), glm::ivec3(0)) << "nothing hangs in the air beside the wall";
    stage.Advance(2.8);
    Draw();
    EXPECT_NEAR(At({1.2f, 0, 8.5f}).g, 102, 30);
}

TEST_F(DrawTest, AFlashLightsWhatIsAroundItForAMoment) {
    Add(kGrey, {0, 0, 9}, {20, 20, 1}, "lit");
    Draw();
    const int dark = At({0, 0, 8.5f}).r, corner = AtPixel({5, 5}).r;
    const auto flash = Create("flash");
    flash->SetPosition({0, 0, 7});
    const auto light = flash->Add<Light>();
    light->kind = Light::Kind::Flash, light->range = 4, light->flashDuration = 0.2f;
    Draw();
    EXPECT_GT(At({0, 0, 8.5f}).r, dark + 20);
    EXPECT_EQ(AtPixel({5, 5}).r, corner) << "beyond its range";
    const int lit = At({0, 0, 8.5f}).r;
    for (int i = 0; i < 4; ++i) {
        const auto other = Create("flash");
        other->SetPosition({0, 0, 7});
        const auto more = other->Add<Light>();
        more->kind = Light::Kind::Flash, more->range = 4, more->flashDuration = 0.2f;
    }
    Draw();
    EXPECT_NEAR(At({0, 0, 8.5f}).r, lit, 12) << "many at once blind nobody";
    stage.Advance(0.3);
    Draw();
    EXPECT_EQ(At({0, 0, 8.5f}).r, dark);
}

TEST_F(DrawTest, SheerThingsLetThroughWhatIsBehind) {
    Add(kRed, {0, 0, 9}, {9, 9, 1});
    const auto near = Add({1, 1, 1, 1}, {0, 0, 4}), middle = Add({1, 1, 1, 1}, {0, 0, 6});
    near->materials[0]->colour = {0, 0, 1, 0.5f};
    middle->materials[0]->colour = {0, 1, 0, 0.5f};
    Draw();
    EXPECT_NEAR(At({0, 0, 3.5f}).b, 128, 3) << "from far to near, though made the other way";
    EXPECT_NEAR(At({0, 0, 3.5f}).g, 64, 3);
    middle->sortingOrder = 1;
    Draw();
    EXPECT_NEAR(At({0, 0, 3.5f}).g, 128, 3) << "unless an order is given";
    near->Owner().SetActive(false);
    middle->materials[0]->shader = "add";
    middle->materials[0]->colour = {0, 1, 0, 1};
    Draw();
    EXPECT_EQ(At({0, 0, 5.5f}), glm::ivec3(255, 255, 0)) << "what glows hides nothing";
    middle->materials[0] = nullptr;
    Draw();
    EXPECT_EQ(At({0, 0, 5.5f}), glm::ivec3(255, 0, 0)) << "an emptied slot draws nothing";
}

// His back hides his face and what he holds, but neither the wall nor whoever stands behind him.
TEST_F(DrawTest, OfASeeThroughFigureOnlyTheNearestShows) {
    Add(kRed, {0, 0, 9}, {9, 9, 1});
    const auto sheer = std::make_shared<Material>();
    sheer->shader = "unlit", sheer->colour.a = 0.5f;
    const auto add = [&](float z) {
        const auto figure = Create("figure"), face = Create("face", figure);
        const auto skin = figure->Add<SkinnedRenderer>();
        skin->materials = {sheer};
        skin->parts = {{Cube(kBlue), nullptr, 0}, {Cube(kGreen, {0.5f, 0.5f, 0.5f}), face, 0}};
        const auto held = Add(kGreen, {0, 0, 0.8f}, {0.5f, 0.5f, 0.2f});
        held->materials = {sheer};
        held->Owner().SetParent(figure, false);
        face->SetLocalPosition({0, 0, 0.4f});
        figure->SetPosition({0, 0, z});
        return figure;
    };
    add(4);
    Draw();
    EXPECT_NEAR(At({0, 0, 3.5f}).r, 128, 3);
    EXPECT_EQ(At({0, 0, 3.5f}).g, 0);
    EXPECT_NEAR(At({0, 0, 3.5f}).b, 128, 3);
    add(6)->SetRotation(FromEuler({0, 180, 0}));
    Draw();
    EXPECT_NEAR(At({0, 0, 3.5f}).r, 64, 3);
    EXPECT_NEAR(At({0, 0, 3.5f}).g, 64, 3) << "who looks this way shows his face";
    EXPECT_NEAR(At({0, 0, 3.5f}).b, 128, 3);
}

TEST_F(RenderTest, SmokeBehindThickSmokeIsNotDrawn) {
    const auto add = [](int puffs, float width) {
        const auto smoke = Create("smoke")->Add<Particles>();
        smoke->materials = {std::make_shared<Material>()};
        smoke->loops = false, smoke->burst = puffs, smoke->rate = 0, smoke->life = {9, 9},
        smoke->speed = {0, 0};
        smoke->width = {width, width}, smoke->startColour = smoke->endColour = {1, 1, 1, 0.5f};
        return smoke;
    };
    const auto thick = add(10, 60), other = add(1, 1);
    camera->nearest = 0.2f;
    const struct {
        float thick, other;  // how far away they are; the nearest that is seen is 0.2
        std::size_t drawn;
    } kCases[] = {{5, 20, 7}, {5, 4, 8}, {0.1f, 20, 11}};
    for (const auto& [near, far, drawn] : kCases) {
        thick->Stop(Particles::StopMode::StopAndClear), other->Stop(Particles::StopMode::StopAndClear);
        thick->Owner().SetPosition({0, 0, near}), other->Owner().SetPosition({0, 0, far});
        thick->Play(), other->Play();
        stage.RunFrames(2);
        DrawList scenery;
        scenery.Collect(*camera);
        std::size_t corners = 0;
        for (const auto& draw : scenery.transparent) corners += draw.count;
        EXPECT_EQ(corners / 4, drawn) << near << " " << far;
    }
}

TEST_F(RenderTest, PuffsThatLookAlikeAreOneDrawUnlessOthersAreBetweenThem) {
    const auto paint = std::make_shared<Material>(), other = std::make_shared<Material>();
    other->texture = std::make_shared<Texture>(glm::ivec2(1));
    std::vector<Ref<Particles>> puffs;
    for (const float away : {9.f, 5.f, 7.f}) {
        const auto puff = puffs.emplace_back(Create("puff")->Add<Particles>());
        puff->materials = {paint};
        puff->loops = false, puff->burst = 1, puff->rate = 0, puff->life = {9, 9}, puff->speed = {0, 0};
        puff->startColour.a = puff->endColour.a = 0.1f;
        puff->Owner().SetPosition({0, 0, away});
        puff->Play();
    }
    const auto drawn = [&] {
        stage.RunFrames(2);
        DrawList scenery;
        scenery.Collect(*camera);
        EXPECT_EQ(scenery.transparentVertices.size(), 12u);
        std::vector<float> places;  // of the first of each
        for (const auto& draw : scenery.transparent)
            places.push_back(std::round(scenery.transparentVertices[draw.first].position.z));
        return places;
    };
    EXPECT_EQ(drawn(), std::vector<float>{9});
    puffs[2]->materials = {other};
    EXPECT_EQ(drawn(), (std::vector<float>{9, 7, 5}));
}

TEST_F(DrawTest, SmokeFadesBeforeTheWallItTouches) {
    Add(kRed, {0, 0, 9}, {20, 20, 1});
    const auto smoke = Create("smoke")->Add<Particles>();
    smoke->materials = {std::make_shared<Material>()};
    smoke->materials[0]->shader = "unlit";
    smoke->loops = false, smoke->burst = 1, smoke->rate = 0, smoke->life = {9, 9};
    smoke->speed = {0, 0}, smoke->width = {4, 4}, smoke->startColour = smoke->endColour = kGreen;
    const struct {
        float before;  // the wall
        int green;
    } kCases[] = {{3, 255}, {0.5f, 128}, {0.01f, 2}};
    for (const auto& [before, green] : kCases) {
        smoke->Stop(Particles::StopMode::StopAndClear);
        smoke->Owner().SetPosition({0, 0, 8.5f - before});
        smoke->Play();
        stage.RunFrames(2);
        Draw();
        EXPECT_NEAR(AtPixel({160, 90}).g, green, 6) << before;
    }
}

TEST_F(DrawTest, ABulletThatPassesTheEyeIsNoBeam) {
    const auto bullet = Create("bullet")->Add<Particles>();
    bullet->loops = false, bullet->rate = 0, bullet->burst = 1, bullet->spread = 0;
    bullet->speed = {100, 100}, bullet->stretch = 0.1f, bullet->width = {0.05f, 0.05f};
    bullet->faces = Particles::Faces::Flight, bullet->maxScreenSize = 0.01f;
    bullet->Owner().SetPosition({0.04f, 0, -5});
    stage.RunFrames(6);  // it reaches from behind the eye to before it
    Draw();
    int lit = 0;
    for (int y = 0; y < 180; y += 2)
        for (int x = 0; x < 320; x += 2) lit += AtPixel({x, y}).r > 40;
    EXPECT_GT(lit, 0);
    EXPECT_LT(lit, 300) << "of 14400";
}

TEST_F(DrawTest, ACaptureIsOneFrameOfOneCamera) {
    Add(kRed, {0, 0, 5});
    const auto sprite = Create("sprite")->Add<SpriteRenderer>();
    sprite->texture = std::make_shared<Texture>(glm::ivec2(2, 2));
    const std::vector<std::uint8_t> green{0, 255, 0, 255};
    for (const glm::ivec2& pixel : {glm::ivec2(0, 0), {0, 1}, {1, 0}, {1, 1}})
        sprite->texture->Write(pixel, {1, 1}, green);
    sprite->pixelsPerUnit = 2;
    sprite->Owner().SetPosition({2, 0, 5});
    picture = camera->Capture();
    EXPECT_EQ(At({0, 0, 4.5f}), glm::ivec3(255, 0, 0));
    EXPECT_EQ(At({2, 0, 5}), glm::ivec3(0, 255, 0));
    const std::string png = picture->ToPng();
    EXPECT_EQ(png[25], 2) << "three colours a pixel when nothing is see-through";
    EXPECT_EQ(Texture::FromPng(png)->Pixels(), picture->Pixels());
}

}  // namespace

}  // namespace engine
