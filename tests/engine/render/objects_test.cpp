// Tests how cameras show objects: which ones are visible, and which colours they have.
#include "tests/engine/render/render_test.h"

namespace engine {

namespace {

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
    box->Owner().layer = kWorldModelLayer;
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

TEST_F(DrawTest, CamerasDrawOverEachOther) {
    AddBox(kRed, {0, 0, 5});
    AddBox(kGreen, {0, 0, 9}, {6, 1, 1});
    const auto farBox = AddBox(kBlue, {0, 0, 20}, {6, 6, 1});
    farBox->Owner().layer = kWorldModelLayer;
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

TEST_F(DrawTest, AnOutlineSurroundsAnObjectWithoutHidingIt) {
    const auto box = AddBox(kRed, {0, 0, 5});
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0.55f, 4.5f}), glm::ivec3(0));
    box->materials.push_back(std::make_shared<Material>());
    box->materials[1]->shader = "outline";
    box->materials[1]->colour = {1, 1, 0, 1};
    box->materials[1]->floats["_OutlineWidth"] = 0.1f;
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0.55f, 4.5f}), glm::ivec3(255, 255, 0));
    EXPECT_EQ(ColourAt({0, 0.4f, 4.5f}), glm::ivec3(255, 0, 0));
    EXPECT_EQ(ColourAt({0, 0.7f, 4.5f}), glm::ivec3(0));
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

TEST_F(DrawTest, ACaptureShowsWhatOneCameraSees) {
    AddBox(kRed, {0, 0, 5});
    const auto sprite = Create("sprite")->Add<SpriteRenderer>();
    sprite->texture = std::make_shared<Texture>(glm::ivec2(2, 2));
    const std::vector<std::uint8_t> green{0, 255, 0, 255};
    for (const glm::ivec2& pixel : {glm::ivec2(0, 0), {0, 1}, {1, 0}, {1, 1}})
        sprite->texture->WritePixels(pixel, {1, 1}, green);
    sprite->pixelsPerUnit = 2;
    sprite->Owner().SetPosition({2, 0, 5});
    image = camera->RenderToTexture();
    EXPECT_EQ(ColourAt({0, 0, 4.5f}), glm::ivec3(255, 0, 0));
    EXPECT_EQ(ColourAt({2, 0, 5}), glm::ivec3(0, 255, 0));
    const std::string png = image->ToPng();
    EXPECT_EQ(png[25], 2) << "an opaque image has an alpha channel";
    EXPECT_EQ(Texture::FromPng(png)->Pixels(), image->Pixels());
}

TEST_F(RenderTest, ACaptureWithoutAWindowIsBlack) {
    const auto image = camera->RenderToTexture();
    EXPECT_EQ(image->Size(), glm::ivec2(kWidth, kHeight));
    EXPECT_EQ(std::vector(image->Pixels().begin(), image->Pixels().begin() + 4),
              (std::vector<std::uint8_t>{0, 0, 0, 255}));
}

}  // namespace

}  // namespace engine
