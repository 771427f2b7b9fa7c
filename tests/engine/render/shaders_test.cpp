// Tests that shaders work with both kinds of OpenGL, and are compiled before they are needed.
#include <epoxy/gl.h>

#include "engine/render/sky.h"
#include "tests/engine/render/render_test.h"

namespace engine {

namespace {

// Runs in a process of its own, because the driver is limited to what phones have.
TEST(WindowDeathTest, DrawsWithOpenGlEs) {
    // The threadsafe style runs the test program anew for the child, so its window doesn't inherit
    // the state of a driver that earlier tests have already loaded.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto draw = [] {
        // Mesa reads this variable when it makes a context, so it has to be set before the window
        // exists. The change ends with the child process, in which EXPECT_EXIT runs the lambda.
        setenv("MESA_GL_VERSION_OVERRIDE", "3.2", 1);
        Window window({64, 36}, Window::Headless);
        // This needs the context of the window above. Starting from it means that the test also
        // fails if the window still got desktop OpenGL.
        bool isGood = !epoxy_is_desktop_gl();
        for (const int samples : {0, 2, 4}) {
            Screen::Instance().samples = samples;
            window.Clear(kRed);
            window.Present();
            isGood = isGood && glGetError() == GL_NO_ERROR;
        }
        // Ends the child at once, without running destructors, so that the exit code depends on
        // isGood alone.
        std::_Exit(isGood ? 0 : 1);
    };
    EXPECT_EXIT(draw(), testing::ExitedWithCode(0), "");
}

TEST_F(RenderTest, OpenGlAndOpenGlEsDrawTheSameImage) {
    AddBox(kGrey, {0, -3, 20}, {200, 1, 200}, "lit");
    // The boxes stand in a grid of ten columns and eight rows in depth, at three heights. For
    // example, box 37 is red and stands at x = 7 * 2 - 9 = 5, y = -1.5 + 1 = -0.5 and z = 8 + 3 *
    // 2 = 14.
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
            // The flag is static and has to be set before the constructor runs. It is set back
            // right after it, because otherwise windows of later tests would be made with it too.
            Window::prefersOpenGlEs = usesOpenGlEs;
            Window window({kWidth, kHeight}, Window::Headless);
            Window::prefersOpenGlEs = false;
            Screen::Instance().samples = samples;
            // Draws as many frames as DrawUntilBaked, which can't be used here because it draws
            // into the window of DrawTest. Waiting in each frame keeps the two images from showing
            // different stages of baking.
            for (int i = 0; i < 6; ++i) {
                app.RunFrames(1);
                window.Clear({0, 0, 0, 1});
                window.Draw(*camera);
                window.WaitForBakedLight();
            }
            images[usesOpenGlEs] = window.Screenshot();
        }
        // Counts channels rather than pixels, so a pixel whose red, green and blue all differ
        // counts three times. Of the 320 * 180 * 4 = 230400 values, at most 49 may differ by more
        // than 2, which leaves room for rounding.
        int differences = 0;
        for (std::size_t i = 0; i < images[0]->Pixels().size(); ++i)
            differences += std::abs(images[0]->Pixels()[i] - images[1]->Pixels()[i]) > 2;
        EXPECT_LT(differences, 50) << samples << " samples";
    }
}

// Shaders are compiled while widgets stay on the screen.
TEST_F(DrawTest, ShaderWarmUpDoesNotChangeTheImage) {
    AddBox(kGrey, {0, -3, 8}, {20, 1, 20}, "lit");
    AddBox(kRed, {0, 0, 8}, {1, 1, 1}, "lit");
    Create("sun")->Add<Light>()->shadows = Light::Shadows::Soft;
    for (const int samples : {0, 2, 4}) {
        Screen::Instance().samples = samples;
        DrawFrame();
        // This is a copy, since image refers to another texture after the next screenshot.
        const auto pixelsBefore = image->Pixels();
        window.Clear(kBlue);
        window.Present();
        for (int i = 0; i < 40; ++i) app.RunFrames(1), window.WarmUpShaders();
        // OpenGL keeps an error until it is asked for, so one check after the loop covers all 40
        // steps.
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        image = window.Screenshot();
        EXPECT_EQ(PixelColour({160, 90}), glm::ivec3(0, 0, 255)) << samples;
        // Drawing the unchanged world again has to give exactly the same pixels, which shows that
        // the warm-up left no changed OpenGL state behind.
        DrawFrame();
        EXPECT_EQ(image->Pixels(), pixelsBefore) << samples;
    }
}

// A match would stutter if a shader had to be compiled when an object first needs it.
TEST_F(DrawTest, AWorldOnlyUsesShadersThatWereWarmedUp) {
    // Is set before the warm-up, so that shaders are warmed up with the same setting that the
    // frames below are drawn with.
    Quality::Instance().colourGrading = true;
    while (window.WarmUpShaders()) app.RunFrames(1);
    // Reveals which id the driver gives to the next program. Programs that are compiled between
    // two calls shift the result.
    const auto newProgramId = [] {
        const GLuint program = glCreateProgram();
        glDeleteProgram(program);
        return program;
    };
    // Some drivers reuse the id of a deleted program, and others always count up.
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
    AddBox(kRed, {0, 0, 2}, {1, 1, 1}, "lit")->Owner().layer = kWorldModelLayer;
    // Several frames are drawn, each waiting for baked light, so that shaders which are first
    // needed after the baking are noticed too.
    for (int i = 0; i < 8; ++i) {
        app.RunFrames(1);
        window.Clear({0, 0, 0, 1});
        window.Draw(*camera);
        window.Draw(*handCamera);
        window.Present();
        window.WaitForBakedLight();
    }
    // This is the third call. If ids count up from 41, the first two calls gave 41 and 42, the
    // step is 1, and 43 is expected. If ids are reused, the step is 0 and 41 is expected again. A
    // program compiled while drawing would hold one of these ids and change the result.
    EXPECT_EQ(newProgramId(), idBefore + 2 * idStep);
}

}  // namespace

}  // namespace engine
