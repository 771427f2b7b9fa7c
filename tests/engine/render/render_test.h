// Fixtures for tests of rendering: RenderTest has a world with a camera, and DrawTest also a window, in which
// the colours of pixels can be checked.
#pragma once

#include "engine/assets/mesh.h"
#include "engine/render/camera.h"
#include "engine/render/light.h"
#include "engine/render/particles.h"
#include "engine/render/quality.h"
#include "engine/render/renderer.h"
#include "engine/render/window.h"
#include "tests/test_app.h"
#include "tools/shapes.h"

namespace engine {

inline std::shared_ptr<Mesh> MakeBox(const Colour& colour, const glm::vec3& size = {1, 1, 1}) {
    tools::Shape shape;
    shape.size = size, shape.bevel = 0, shape.colour = colour;
    return std::make_shared<Mesh>(tools::MakeMesh({shape}));
}

inline constexpr Colour kRed{1, 0, 0, 1}, kGreen{0, 1, 0, 1}, kBlue{0, 0, 1, 1}, kGrey{0.5f, 0.5f, 0.5f, 1};

// A world with a camera at its origin, which looks along the z axis.
class RenderTest : public testing::Test {
protected:
    static constexpr int kWidth = 320, kHeight = 180;  // pixels of the screen
    static constexpr int kWorldModelLayer = 8;         // the layer called "WorldModel"

    RenderTest() {
        app.world.layers[kWorldModelLayer] = "WorldModel";
        camera = AddCamera();
        Screen::Instance().size = {kWidth, kHeight};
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
    // Adds smoke that emits all its particles at once. They don't move, and stay for nine seconds.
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

// Draws the world into a window without a display.
//
//     AddBox(kRed, {0, 0, 5});
//     DrawFrame();
//     EXPECT_EQ(ColourAt({0, 0, 4.5f}), glm::ivec3(255, 0, 0));
class DrawTest : public RenderTest {
protected:
    // Returns the colour that the last frame shows at a position of the world.
    glm::ivec3 ColourAt(const glm::vec3& worldPosition) {
        const glm::ivec2 pixel = camera->ToScreen(worldPosition);
        return PixelColour(pixel);
    }
    // Returns the colour of a pixel, counted from the lower left corner of the screen.
    glm::ivec3 PixelColour(const glm::ivec2& pixel) const {
        const int row = kHeight - 1 - pixel.y;  // images start with the uppermost row
        const auto* channels = &image->Pixels()[static_cast<std::size_t>((row * kWidth + pixel.x) * 4)];
        return {channels[0], channels[1], channels[2]};
    }
    void DrawFrame() {
        window.Clear({0, 0, 0, 1});
        for (const Camera* visibleCamera : Camera::AllInDrawOrder()) window.Draw(*visibleCamera);
        image = window.Screenshot();
    }
    // Draws until all static objects are in the static batch, with baked light.
    void DrawUntilBaked() {
        for (int i = 0; i < 6; ++i) app.RunFrames(1), DrawFrame(), window.WaitForBakedLight();
    }

    Window window{{kWidth, kHeight}, Window::Headless};
    std::shared_ptr<Texture> image;  // the last frame
};

}  // namespace engine
