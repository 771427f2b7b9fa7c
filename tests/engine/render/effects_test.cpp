// Tests particles, smoke, trails, decals and flashes.
#include "engine/render/decal_renderer.h"
#include "engine/render/draw_list.h"
#include "engine/render/trail.h"
#include "engine/scene/class_info.h"
#include "tests/engine/render/render_test.h"

namespace engine {

namespace {

// Counts how often an effect has stopped.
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
    // The counter listens to the child, while Play and Stop are called on the parent, so it also
    // shows that both calls reach child effects.
    childParticles->onStopped.Add({counter.Get(), &StopCounter::Count});
    // Emission ends after 0.5 seconds and the last particle at most 0.3 seconds later, so the
    // effect has to be over after 0.8 seconds.
    for (const auto& particles : {parentParticles, childParticles})
        particles->loops = false, particles->duration = 0.5f, particles->life = {0.3f, 0.3f};
    parentParticles->Stop(Particles::StopMode::StopAndClear);
    app.Advance(1);
    EXPECT_EQ(counter->stops, 0) << "reported after StopAndClear";

    parentParticles->Play();
    app.Advance(0.4);
    EXPECT_GT(childParticles->Count(), 0u);
    // One second has now passed since Play, which is beyond the 0.8 seconds, and the end must be
    // reported exactly once.
    app.Advance(0.6);
    EXPECT_EQ(counter->stops, 1);
    EXPECT_FALSE(parentParticles->IsPlaying());

    childParticles->loops = true;
    parentParticles->Play();
    app.Advance(2);
    EXPECT_TRUE(childParticles->IsPlaying());
    // Without a mode, Stop ends the emission but lets living particles finish. They last up to 0.3
    // seconds, so the report is due within the next half second.
    parentParticles->Stop();
    EXPECT_TRUE(childParticles->IsPlaying()) << "stopped before the last particles had faded";
    app.Advance(0.5);
    EXPECT_EQ(counter->stops, 2);

    // No frame runs between these three calls, so the last one has to win over the stop before it.
    parentParticles->Play();
    parentParticles->Stop(Particles::StopMode::StopAndClear);
    parentParticles->Play();
    app.Advance(0.1);
    EXPECT_TRUE(childParticles->IsPlaying()) << "not restarted in the frame in which it was stopped";
    // Deactivating the effect removes its particles at once and, like StopAndClear, isn't reported
    // as a stop.
    effect->SetActive(false);
    EXPECT_EQ(childParticles->Count(), 0u);
    EXPECT_EQ(counter->stops, 2);
}

TEST_F(RenderTest, AnEffectThatIsShorterThanAFrameIsVisibleForAFrame) {
    const auto flash = Create("flash")->Add<Particles>();
    flash->loops = false, flash->burstCount = 1, flash->emissionRate = 0, flash->life = {0.05f, 0.05f};
    flash->Stop(Particles::StopMode::StopAndClear);
    app.Advance(1);
    flash->Play();
    // RunFrame takes a point in time and not a duration, hence the sum. The frame is 0.1 seconds
    // long, twice the particle's life, yet the particle must survive it once to be seen.
    app.world.RunFrame(app.world.clock.realTime + 0.1);
    EXPECT_EQ(flash->Count(), 1u);
    app.world.RunFrame(app.world.clock.realTime + 0.1);
    EXPECT_EQ(flash->Count(), 0u);
}

TEST_F(DrawTest, ATracerThatPassesTheCameraStaysNarrow) {
    const auto tracer = Create("tracer")->Add<Particles>();
    tracer->loops = false, tracer->emissionRate = 0, tracer->burstCount = 1, tracer->spreadAngle = 0;
    tracer->speed = {100, 100}, tracer->streakDuration = 0.1f, tracer->width = {0.05f, 0.05f};
    // The tracer passes 0.04 beside the camera and is 0.05 wide, so in perspective it would cover
    // much of the picture without this limit on its size on the screen.
    tracer->alignment = Particles::Alignment::Velocity, tracer->maxScreenSize = 0.01f;
    tracer->Owner().SetPosition({0.04f, 0, -5});
    app.RunFrames(6);  // until the tracer reaches from behind the camera to before it
    DrawFrame();
    int brightPixels = 0;
    // Testing every second pixel in both directions leaves a quarter of them, which gives the
    // 14400 in the message below.
    for (int y = 0; y < kHeight; y += 2)
        for (int x = 0; x < kWidth; x += 2) brightPixels += PixelColour({x, y}).r > 40;
    EXPECT_GT(brightPixels, 0);
    EXPECT_LT(brightPixels, 300) << "of 14400 pixels";
}

TEST_F(RenderTest, ATrailShowsThePathOfItsLastSeconds) {
    const auto object = Create("grenade");
    const auto trail = object->Add<Trail>();
    trail->pointLifetime = 0.5f, trail->startWidth = 0;
    for (int i = 0; i < 100; ++i) {
        object->SetPosition({i * 0.1f, 0, 0});
        app.RunFrames(1);
    }
    // The object moves 0.1 per frame, so 2.5 is the path of 25 frames. With a point lifetime of
    // 0.5 seconds, this corresponds to frames of 0.02 seconds.
    EXPECT_NEAR(trail->Bounds().Size().x, 2.5f, 0.15f);
    trail->Clear();
    EXPECT_EQ(trail->Bounds().Size().x, 0);
}

TEST_F(DrawTest, ADecalLiesOnTheSurfacesAroundItAndFades) {
    AddBox(kRed, {0, 0, 9}, {4, 4, 1});               // a wall
    AddBox(kBlue, {0.5f, 0, 8.4f}, {0.4f, 4, 0.2f});  // a rib on it
    const auto object = Create("decal");
    // The decal lies 0.1 before the wall's face at z = 8.5 and 0.1 behind the rib's face at 8.3,
    // so its depth has to reach both.
    object->SetPosition({1.6f, 0, 8.4f});
    object->SetRotation(FromEuler({0, 180, 0}));  // away from the wall
    const auto decal = object->Add<DecalRenderer>();
    decal->materials = {std::make_shared<Material>()};
    decal->materials[0]->shader = "unlit";
    decal->width = 3, decal->depth = 0.2f, decal->colour = {0, 1, 0, 1};
    DrawFrame();
    // With a width of 3 around x = 1.6, the decal reaches from 0.1 to 3.1. The wall ends at x = 2,
    // so the four points lie on the wall, on the rib, left of the decal and beside the wall, where
    // the background must stay black.
    EXPECT_EQ(ColourAt({1.2f, 0, 8.5f}), glm::ivec3(0, 255, 0));
    EXPECT_EQ(ColourAt({0.5f, 0, 8.3f}), glm::ivec3(0, 255, 0)) << "the decal isn't on the rib";
    EXPECT_EQ(ColourAt({-0.5f, 0, 8.5f}), glm::ivec3(255, 0, 0)) << "wider than it should be";
    EXPECT_EQ(ColourAt({2.5f, 0, 8.5f}), glm::ivec3(0)) << "hangs in the air beside the wall";
    app.Advance(2.8);
    DrawFrame();
    // 102 is 0.4 * 255, so after 2.8 seconds about 40 percent of the green should be left.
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
    // The wall may already be lit by other lights, so the flash is measured against these values
    // and not against black.
    const int centreBefore = ColourAt({0, 0, 8.5f}).r, cornerBefore = PixelColour({5, 5}).r;
    addFlash();
    DrawFrame();
    const int centreInFlash = ColourAt({0, 0, 8.5f}).r;
    EXPECT_GT(centreInFlash, centreBefore + 20);
    EXPECT_EQ(PixelColour({5, 5}).r, cornerBefore) << "lights what is beyond its range";
    // Five flashes now shine from the same place, yet the wall may differ by at most 12 from its
    // brightness with one.
    for (int i = 0; i < 4; ++i) addFlash();
    DrawFrame();
    EXPECT_NEAR(ColourAt({0, 0, 8.5f}).r, centreInFlash, 12) << "several flashes add up";
    // This is longer than the flash duration of 0.2 seconds, so the wall must have exactly its old
    // colour again.
    app.Advance(0.3);
    DrawFrame();
    EXPECT_EQ(ColourAt({0, 0, 8.5f}).r, centreBefore);
}

// ---- smoke ----

TEST_F(RenderTest, SmokeBehindThickSmokeIsNotDrawn) {
    const auto thickSmoke = AddSmoke(10), singleParticle = AddSmoke(1);
    // The thick smoke is wide enough to cover the whole view, which it must do to hide anything
    // completely.
    thickSmoke->width = {60, 60}, singleParticle->width = {1, 1};
    // Each particle lets half of what is behind it through. After seven of them 0.5^7, less than
    // one percent, is left, and whatever lies further back can be skipped.
    for (const auto& smoke : {thickSmoke, singleParticle})
        smoke->startColour = smoke->endColour = {1, 1, 1, 0.5f};
    camera->nearPlane = 0.2f;
    const struct {
        float thickDistance, singleDistance;
        std::size_t drawnParticles;
    } kCases[] = {{5, 20, 7},       // seven particles hide three others and the single one
                  {5, 4, 8},        // the single particle is before the thick smoke
                  {0.1f, 20, 11}};  // the thick smoke is before the near clipping plane, and hides nothing
    for (const auto& [thickDistance, singleDistance, drawnParticles] : kCases) {
        // Clearing both effects keeps particles of the previous case out of the count.
        thickSmoke->Stop(Particles::StopMode::StopAndClear);
        singleParticle->Stop(Particles::StopMode::StopAndClear);
        thickSmoke->Owner().SetPosition({0, 0, thickDistance});
        singleParticle->Owner().SetPosition({0, 0, singleDistance});
        thickSmoke->Play(), singleParticle->Play();
        app.RunFrames(2);
        DrawList drawList;
        drawList.Collect(*camera);
        std::size_t vertices = 0;
        for (const auto& draw : drawList.transparentDrawCalls) vertices += draw.vertexCount;
        // Each particle is drawn as a quad of four vertices. The second case gives 7 + 1 particles
        // and the third 10 + 1.
        EXPECT_EQ(vertices / 4, drawnParticles) << thickDistance << " " << singleDistance;
    }
}

TEST_F(RenderTest, NeighbouringSmokeWithTheSameMaterialIsOneDrawCall) {
    const auto sameMaterial = std::make_shared<Material>(), otherMaterial = std::make_shared<Material>();
    otherMaterial->texture = std::make_shared<Texture>(glm::ivec2(1));
    std::vector<Ref<Particles>> smoke;
    // The distances are deliberately not in order, so that the draw list has to sort the smoke
    // from far to near.
    for (const float distance : {9.f, 5.f, 7.f}) {
        const auto& added = smoke.emplace_back(AddSmoke(1));
        added->materials = {sameMaterial};
        // Such thin smoke hides nothing, so all three particles are drawn, with 3 * 4 = 12
        // vertices.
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
        for (const auto& draw : drawList.transparentDrawCalls)
            distances.push_back(std::round(drawList.transparentVertices[draw.firstVertex].position.z));
        return distances;
    };
    EXPECT_EQ(drawCallDistances(), std::vector<float>{9});
    // This is the smoke at distance 7, between the other two. Joining those would break the order
    // from far to near, so three draw calls are needed although two materials would do.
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
    // The expected green is 255 times the distance to the wall, limited to 1: 0.5 gives 128, 0.01
    // gives about 2, and 3 leaves the smoke at full strength.
    for (const auto& [distanceToWall, green] : kCases) {
        smoke->Stop(Particles::StopMode::StopAndClear);
        // The wall's near face is at 9 - 0.5 = 8.5, from which the distance is measured.
        smoke->Owner().SetPosition({0, 0, 8.5f - distanceToWall});
        smoke->Play();
        app.RunFrames(2);
        DrawFrame();
        EXPECT_NEAR(PixelColour({160, 90}).g, green, 6) << distanceToWall;
    }
}

}  // namespace

}  // namespace engine
