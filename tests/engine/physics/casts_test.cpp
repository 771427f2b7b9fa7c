#include "engine/physics/casts.h"

#include "engine/core/maths.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

struct Casts : testing::Test {
    TestApp stage;

    template <class T>
    Ref<T> Make(const std::string& name, const glm::vec3& position) {
        const auto object = Create(name);
        object->SetPosition(position);
        return object->Add<T>();
    }
    Ref<BoxCollider> Box(const std::string& name, const glm::vec3& position, const glm::vec3& size) {
        const auto box = Make<BoxCollider>(name, position);
        box->size = size;
        return box;
    }
    static void Near(const glm::vec3& a, const glm::vec3& b) {
        EXPECT_LT(glm::length(a - b), 0.01f)
            << a.x << " " << a.y << " " << a.z << " instead of " << b.x << " " << b.y << " " << b.z;
    }
};

std::shared_ptr<Mesh> Floor(float half) {
    auto mesh = std::make_shared<Mesh>();
    for (const glm::vec3& at : {glm::vec3(-half, 0, -half), glm::vec3(-half, 0, half),
                                glm::vec3(half, 0, half), glm::vec3(half, 0, -half)})
        mesh->vertices.push_back({at});
    mesh->triangles = {0, 1, 2, 0, 2, 3};
    return mesh;
}

}  // namespace

TEST_F(Casts, FindTheNearestOfEachShape) {
    Make<SphereCollider>("ball", {10, 0, 0})->radius = 2;
    Box("box", {0, 0, 10}, {4, 4, 4});
    const auto pole = Make<CapsuleCollider>("pole", {-10, 0, 0});
    pole->radius = 1, pole->height = 6;
    Make<MeshCollider>("floor", {0, -10, 0})->mesh = Floor(50);

    struct Case {
        glm::vec3 direction;
        std::string name;
        glm::vec3 point;
    };
    for (const auto& [direction, name, point] :
         {Case{{1, 0, 0}, "ball", {8, 0, 0}}, Case{{0, 0, 3}, "box", {0, 0, 8}},
          Case{{-1, 0, 0}, "pole", {-9, 0, 0}}, Case{{0, -1, 0}, "floor", {0, -10, 0}}}) {
        SCOPED_TRACE(name);
        const float length = glm::length(point);
        const Hit ray = CastRay({0, 0, 0}, direction);
        ASSERT_TRUE(ray);
        EXPECT_EQ(ray.Object().name, name);
        EXPECT_NEAR(ray.distance, length, 0.01f);
        Near(ray.point, point);
        Near(ray.normal, -Normalised(direction));

        const Hit sphere = CastSphere({0, 0, 0}, 0.5f, direction, 100);
        EXPECT_NEAR(sphere.distance, length - 0.5f, 0.01f);
        Near(sphere.point, point);
        Near(sphere.normal, -Normalised(direction));
        EXPECT_NEAR(CastBox({0, 0, 0}, {0.5f, 0.5f, 0.5f}, {1, 0, 0, 0}, direction, 100).distance,
                    length - 0.5f, 0.01f);
        EXPECT_NEAR(CastCapsule({0, -1, 0}, {0, 1, 0}, 0.5f, direction, 100).distance,
                    length - (direction.y == 0 ? 0.5f : 1.5f), 0.01f);

        EXPECT_FALSE(CastRay({0, 0, 0}, direction, length - 0.1f));
        EXPECT_FALSE(CastRay(point + direction, direction, length));
    }
}

TEST_F(Casts, MeetWideBoxesAtFlatAngles) {
    const auto floor = Box("floor", {0, -0.5f, 0}, {400, 1, 400});
    floor->Owner().SetRotation(FromEuler({0, 30, 0}));
    for (int i = 0; i < 1000; ++i) {
        const glm::vec3 way = FromEuler({1, static_cast<float>(i), 0}) * glm::vec3(0, 0, 2);
        const glm::vec3 on(static_cast<float>(i % 100) - 50, 0, static_cast<float>(i) / 10 - 50);
        const Hit hit = CastRay(on - way / 2.0f, way, 2);
        ASSERT_TRUE(hit) << i;
        Near(hit.point, on);
        Near(hit.normal, {0, 1, 0});
    }
}

TEST_F(Casts, GoByLayerTriggerAndSwitch) {
    const auto near = Box("near", {0, 0, 5}, {2, 2, 2}), far = Box("far", {0, 0, 10}, {2, 2, 2});
    near->Owner().layer = 8;
    const auto hit = [](CastFilter hits = {}) {
        const Hit found = CastRay({0, 0, 0}, {0, 0, 1}, 100, hits);
        return found ? found.Object().name : "";
    };
    EXPECT_EQ(hit(), "near");
    EXPECT_EQ(hit(1u), "far");
    EXPECT_EQ(hit(1u << 8), "near");
    EXPECT_EQ(hit(1u << 9), "");

    near->isTrigger = true;
    EXPECT_EQ(hit(), "far");
    EXPECT_EQ(hit({kAllLayers, Triggers::Hit}), "near");
    near->isTrigger = false;
    near->SetEnabled(false);
    EXPECT_EQ(hit(), "far");
    near->SetEnabled(true);
    EXPECT_EQ(hit(), "near");
    near->Owner().SetPosition({0, 50, 0});  // no step has passed
    EXPECT_EQ(hit(), "far");
    DestroyNow(&far->Owner());
    EXPECT_EQ(hit(), "");
}

TEST_F(Casts, DontHitWhatTheyTouchAtTheirStart) {
    Box("around", {0, 0, 0}, {4, 4, 4});
    Box("wall", {0, 0, 10}, {4, 4, 1});
    for (const Hit& hit : {CastRay({0, 0, 0}, {0, 0, 1}), CastSphere({0, 0, 2}, 0.5f, {0, 0, 1}),
                           CastCapsule({0, 0, 0}, {0, 1, 0}, 0.5f, {0, 0, 1}),
                           CastBox({0, 0, 0}, {1, 1, 1}, {1, 0, 0, 0}, {0, 0, 1})}) {
        ASSERT_TRUE(hit);
        EXPECT_EQ(hit.Object().name, "wall");
    }
}

TEST_F(Casts, FollowScaleAndTurnOfEverythingAbove) {
    const auto parent = Create("parent");
    const auto box = Box("box", {0, 0, 0}, {2, 2, 2});
    box->Owner().SetParent(parent, false);
    box->Owner().SetLocalPosition({0, 0, 5});
    parent->SetLocalScale({2, 2, 2});
    EXPECT_NEAR(CastRay({0, 0, 0}, {0, 0, 1}).distance, 8, 0.01f);
    parent->SetRotation(FromEuler({0, 90, 0}));
    EXPECT_FALSE(CastRay({0, 0, 0}, {0, 0, 1}));
    EXPECT_NEAR(CastRay({0, 0, 0}, {1, 0, 0}).distance, 8, 0.01f);
}

TEST_F(Casts, SurviveNumbersThatAreNone) {
    const float none = std::nanf("");
    const auto box = Box("box", {0, 0, 5}, {2, 2, 2});
    EXPECT_TRUE(CastRay({0, 0, 0}, {0, 0, 1}));
    box->Owner().SetPosition({none, 0, 0});
    box->size = {1e30f, none, -1};
    Make<MeshCollider>("nothing", {0, 0, 0});
    const auto broken = std::make_shared<Mesh>();
    broken->triangles = {0, 1, 2, 7};
    Make<MeshCollider>("broken", {0, 0, 0})->mesh = broken;
    EXPECT_TRUE(CastRay({0, 0, 0}, {0, 0, 1}));  // where it last stood
    EXPECT_FALSE(CastRay({none, 0, 0}, {0, 0, 1}));
    EXPECT_FALSE(CastRay({0, 0, 0}, {0, none, 1}));
    EXPECT_FALSE(CastRay({0, 0, 0}, {0, 0, 0}));
    EXPECT_FALSE(CastSphere({0, 0, 0}, 1, {0, 0, 1}, none));
    stage.RunFrames(2);
}
