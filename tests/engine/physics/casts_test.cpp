/*
 * Checks ray, sphere, box and capsule casts against colliders placed so that the distance, point
 * and normal of each hit can be worked out by hand. The tests build a small scene with the
 * fixture's helpers, cast into it and compare the returned Hit, which converts to false on a miss.
 * Several scenes are changed between two casts without running a frame, so a cast has to see the
 * current state of the objects.
 */
#include "engine/physics/casts.h"

#include "engine/core/maths.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

struct Casts : testing::Test {
    TestApp app;

    // Creates an object with a collider of type T.
    template <class T>
    Ref<T> AddCollider(const std::string& name, const glm::vec3& position) {
        const auto object = Create(name);
        object->SetPosition(position);
        return object->Add<T>();
    }
    Ref<BoxCollider> AddBox(const std::string& name, const glm::vec3& position, const glm::vec3& size) {
        const auto box = AddCollider<BoxCollider>(name, position);
        box->size = size;
        return box;
    }
    static void ExpectNear(const glm::vec3& actual, const glm::vec3& expected) {
        // The length of the difference limits the error over all three axes together. A NaN in the
        // actual vector fails as well, because a comparison with NaN is false.
        EXPECT_LT(glm::length(actual - expected), 0.01f)
            << actual.x << " " << actual.y << " " << actual.z << " instead of " << expected.x << " "
            << expected.y << " " << expected.z;
    }
};

// A horizontal square of two triangles.
std::shared_ptr<Mesh> MakeFloorMesh(float halfSize) {
    auto mesh = std::make_shared<Mesh>();
    for (const glm::vec3& corner : {glm::vec3(-halfSize, 0, -halfSize), glm::vec3(-halfSize, 0, halfSize),
                                    glm::vec3(halfSize, 0, halfSize), glm::vec3(halfSize, 0, -halfSize)})
        mesh->vertices.push_back({corner});
    // Both triangles share the diagonal from corner 0 to corner 2, which runs through the middle
    // of the square. The ray straight down in the next test meets exactly this edge, so a gap
    // between the triangles would show as a miss.
    mesh->indices = {0, 1, 2, 0, 2, 3};
    return mesh;
}

}  // namespace

TEST_F(Casts, HitTheNearestPointOfEachColliderShape) {
    AddCollider<SphereCollider>("ball", {10, 0, 0})->radius = 2;
    AddBox("box", {0, 0, 10}, {4, 4, 4});
    const auto pole = AddCollider<CapsuleCollider>("pole", {-10, 0, 0});
    pole->radius = 1;
    pole->height = 6;
    AddCollider<MeshCollider>("floor", {0, -10, 0})->mesh = MakeFloorMesh(50);

    struct Case {
        glm::vec3 direction;
        std::string name;
        glm::vec3 point;
    };
    constexpr float kRadius = 0.5f;  // the radius or half size of the shapes that are cast
    // The points follow from the sizes: the ball's surface is at 10 - 2 = 8, the box's face at 10
    // - 4 / 2 = 8 and the pole's side at 10 - 1 = 9. The direction to the box has length 3, so
    // that a distance counted in multiples of the direction would fail.
    for (const auto& [direction, name, point] :
         {Case{{1, 0, 0}, "ball", {8, 0, 0}}, Case{{0, 0, 3}, "box", {0, 0, 8}},
          Case{{-1, 0, 0}, "pole", {-9, 0, 0}}, Case{{0, -1, 0}, "floor", {0, -10, 0}}}) {
        SCOPED_TRACE(name);
        const float distance = glm::length(point);
        const Hit ray = CastRay({0, 0, 0}, direction);
        ASSERT_TRUE(ray);
        EXPECT_EQ(ray.Object().name, name);
        EXPECT_NEAR(ray.distance, distance, 0.01f);
        ExpectNear(ray.point, point);
        ExpectNear(ray.normal, -Normalised(direction));

        // The distance is how far the centre of the sphere travels, 8 - 0.5 = 7.5 for the ball,
        // while the point still lies on the surface that was hit.
        const Hit sphere = CastSphere({0, 0, 0}, kRadius, direction, 100);
        EXPECT_NEAR(sphere.distance, distance - kRadius, 0.01f);
        ExpectNear(sphere.point, point);
        ExpectNear(sphere.normal, -Normalised(direction));
        const Hit box = CastBox({0, 0, 0}, {kRadius, kRadius, kRadius}, {1, 0, 0, 0}, direction, 100);
        EXPECT_NEAR(box.distance, distance - kRadius, 0.01f);
        // Its segment reaches from y = -1 to 1, so downwards it touches the floor after 10 - 1.5 =
        // 8.5, but sideways only its radius counts.
        const float capsuleExtent = direction.y == 0 ? kRadius : 1 + kRadius;  // the capsule stands upright
        EXPECT_NEAR(CastCapsule({0, -1, 0}, {0, 1, 0}, kRadius, direction, 100).distance,
                    distance - capsuleExtent, 0.01f);

        EXPECT_FALSE(CastRay({0, 0, 0}, direction, distance - 0.1f)) << "the ray went beyond its length";
        // The start is inside the ball, box and pole, for example at x = 9 in a ball from 8 to 12,
        // and below the floor. The far side of a shape must not count as a hit either.
        EXPECT_FALSE(CastRay(point + direction, direction, distance)) << "the ray hit a collider behind it";
    }
}

TEST_F(Casts, HitWideBoxesAtFlatAngles) {
    const auto floor = AddBox("floor", {0, -0.5f, 0}, {400, 1, 400});
    floor->Owner().SetRotation(FromEuler({0, 30, 0}));
    for (int i = 0; i < 1000; ++i) {
        // The rays point one degree downwards, in all horizontal directions.
        const glm::vec3 offset = FromEuler({1, static_cast<float>(i), 0}) * glm::vec3(0, 0, 2);
        const glm::vec3 target(static_cast<float>(i % 100) - 50, 0, static_cast<float>(i) / 10 - 50);
        const Hit hit = CastRay(target - offset / 2.0f, offset, 2);
        ASSERT_TRUE(hit) << i;
        // At one degree, an error in height moves the point about 57 times as far along the floor.
        // The tolerance of 0.01 therefore allows a height error of less than 0.0002.
        ExpectNear(hit.point, target);
        ExpectNear(hit.normal, {0, 1, 0});
    }
}

TEST_F(Casts, RespectLayersTriggersAndDisabledColliders) {
    constexpr int kNearLayer = 8, kUnusedLayer = 9;
    // This is a mask with bit 0 set, whereas the two constants above are layer indices that must
    // be shifted into a mask.
    constexpr LayerMask kDefaultLayer = 1;
    const auto near = AddBox("near", {0, 0, 5}, {2, 2, 2}), far = AddBox("far", {0, 0, 10}, {2, 2, 2});
    near->Owner().layer = kNearLayer;
    // Returns an empty name on a miss. Each call casts anew, so it shows the effect of the change
    // made just before it.
    const auto nameOfHit = [](CastFilter filter = {}) {
        const Hit hit = CastRay({0, 0, 0}, {0, 0, 1}, 100, filter);
        return hit ? hit.Object().name : "";
    };
    EXPECT_EQ(nameOfHit(), "near");
    EXPECT_EQ(nameOfHit(kDefaultLayer), "far");
    EXPECT_EQ(nameOfHit(1u << kNearLayer), "near");
    EXPECT_EQ(nameOfHit(1u << kUnusedLayer), "");

    near->isTrigger = true;
    EXPECT_EQ(nameOfHit(), "far");
    EXPECT_EQ(nameOfHit({kAllLayers, Triggers::Hit}), "near");
    near->isTrigger = false;
    near->SetEnabled(false);
    EXPECT_EQ(nameOfHit(), "far");
    near->SetEnabled(true);
    EXPECT_EQ(nameOfHit(), "near");
    near->Owner().SetPosition({0, 50, 0});
    EXPECT_EQ(nameOfHit(), "far") << "the cast used the position of the last physics step";
    DestroyNow(&far->Owner());
    EXPECT_EQ(nameOfHit(), "");
}

TEST_F(Casts, IgnoreCollidersThatTheyTouchAtTheirStart) {
    AddBox("around the start", {0, 0, 0}, {4, 4, 4});
    AddBox("wall", {0, 0, 10}, {4, 4, 1});
    // The sphere starts with its centre on the face at z = 2, half outside the box; the other
    // casts start well within it.
    for (const Hit& hit : {CastRay({0, 0, 0}, {0, 0, 1}), CastSphere({0, 0, 2}, 0.5f, {0, 0, 1}),
                           CastCapsule({0, 0, 0}, {0, 1, 0}, 0.5f, {0, 0, 1}),
                           CastBox({0, 0, 0}, {1, 1, 1}, {1, 0, 0, 0}, {0, 0, 1})}) {
        ASSERT_TRUE(hit);
        EXPECT_EQ(hit.Object().name, "wall");
    }
}

TEST_F(Casts, FollowTheScaleAndRotationOfParentObjects) {
    const auto parent = Create("parent");
    const auto box = AddBox("box", {0, 0, 0}, {2, 2, 2});
    box->Owner().SetParent(parent, false);
    box->Owner().SetLocalPosition({0, 0, 5});
    // The scale doubles both the offset and the size: the centre moves to z = 10 and the half size
    // grows to 2, which puts the near face at 8.
    parent->SetLocalScale({2, 2, 2});
    EXPECT_NEAR(CastRay({0, 0, 0}, {0, 0, 1}).distance, 8, 0.01f);
    parent->SetRotation(FromEuler({0, 90, 0}));
    EXPECT_FALSE(CastRay({0, 0, 0}, {0, 0, 1}));
    EXPECT_NEAR(CastRay({0, 0, 0}, {1, 0, 0}).distance, 8, 0.01f);
}

TEST_F(Casts, SurviveNaNsAndBrokenMeshes) {
    const float nan = std::nanf("");
    const auto box = AddBox("box", {0, 0, 5}, {2, 2, 2});
    // The box is hit at a valid position first, because the cast after the damage expects to find
    // it still there.
    EXPECT_TRUE(CastRay({0, 0, 0}, {0, 0, 1}));
    box->Owner().SetPosition({nan, 0, 0});
    box->size = {1e30f, nan, -1};
    AddCollider<MeshCollider>("without a mesh", {0, 0, 0});
    const auto meshWithoutVertices = std::make_shared<Mesh>();
    // None of these indices has a vertex, and the fourth one doesn't even belong to a whole
    // triangle.
    meshWithoutVertices->indices = {0, 1, 2, 7};
    AddCollider<MeshCollider>("broken", {0, 0, 0})->mesh = meshWithoutVertices;
    EXPECT_TRUE(CastRay({0, 0, 0}, {0, 0, 1})) << "the box left its last valid position";
    EXPECT_FALSE(CastRay({nan, 0, 0}, {0, 0, 1}));
    EXPECT_FALSE(CastRay({0, 0, 0}, {0, nan, 1}));
    // A direction of length zero can't be normalised, so it has to count as a miss like the NaNs.
    EXPECT_FALSE(CastRay({0, 0, 0}, {0, 0, 0}));
    EXPECT_FALSE(CastSphere({0, 0, 0}, 1, {0, 0, 1}, nan));
    app.RunFrames(2);
}
