// Tests sunlight and shadows, and that objects look the same when they are drawn together with others.
#include <set>

#include "tests/engine/render/render_test.h"

namespace engine {

namespace {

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
    EXPECT_LT(ColourAt(inShadow).r, sunBrightness * 0.8) << "Shadows::Only casts no shadow";
    box->shadows = Renderer::Shadows::Off;
    DrawFrame();
    EXPECT_NEAR(ColourAt(inShadow).r, sunBrightness, 3);
    sun->Owner().SetActive(false);
    DrawFrame();
    EXPECT_LT(ColourAt(inSun).r, sunBrightness * 0.8);
    ground->MakeMaterialUnique()->floats["_HighlightedOn"] = 1;
    const int unhighlighted = ColourAt(inSun).r;
    DrawFrame();
    EXPECT_GT(ColourAt(inSun).r, unhighlighted + 20) << "not highlighted";
}

// All shadows are equally dark. A shadow that didn't shrink would disappear at once when its character has
// faded.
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
        character->MakeMaterialUnique()->colour.a = opacity;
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

}  // namespace

}  // namespace engine
