// Measures ray casts, capsule casts and walking players on a map of 500 boxes. The baseline is the Bullet
// library alone.
#include <benchmark/benchmark.h>
#include <btBulletDynamicsCommon.h>

#include <cstdio>

#include "engine/core/random.h"
#include "engine/physics/casts.h"
#include "engine/physics/character_controller.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

constexpr int kBoxCount = 500, kRayCount = 256, kPlayerCount = 16;
constexpr int kLayer = 8;
constexpr unsigned kLayerMask = 1u << kLayer;
constexpr float kMapSize = 120;

glm::vec3 RandomPosition(Random& random, float height) {
    const float x = random.NextFloat(-kMapSize / 2, kMapSize / 2);
    const float z = random.NextFloat(-kMapSize / 2, kMapSize / 2);
    return {x, height, z};
}

struct Box {
    glm::vec3 position, size;
    glm::quat rotation;
};

// Returns the ground and boxes of different sizes on it, which are the same each time.
std::vector<Box> MakeTestMapBoxes() {
    Random random(3);
    std::vector<Box> boxes{{{0, -0.5f, 0}, {kMapSize, 1, kMapSize}, {1, 0, 0, 0}}};
    while (boxes.size() < kBoxCount) {
        const glm::vec3 position = RandomPosition(random, 1.5f);
        const float width = random.NextFloat(0.5f, 4), height = random.NextFloat(1, 5);
        const float depth = random.NextFloat(0.5f, 4);
        boxes.push_back({position, {width, height, depth}, FromEuler({0, random.NextFloat(0, 360), 0})});
    }
    return boxes;
}

struct Ray {
    glm::vec3 origin, direction;
};

// Returns rays from random positions above the ground, which are the same each time. Most of them are nearly
// level, like shots.
std::vector<Ray> MakeRays() {
    Random random(4);
    std::vector<Ray> rays(kRayCount);
    for (Ray& ray : rays) {
        ray.origin = RandomPosition(random, 4.5f);
        ray.direction = glm::normalize(random.PointInUnitSphere() * glm::vec3(1, 0.2f, 1));
    }
    return rays;
}

// A map of boxes in our engine.
struct TestMap {
    World world{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    double time = 0;

    TestMap() {
        for (const auto& [position, size, rotation] : MakeTestMapBoxes()) {
            const auto object = Create("box");
            object->layer = kLayer;
            object->SetLocalPose({position, rotation});
            const auto collider = object->Add<BoxCollider>();
            collider->size = size;
            collider->isStatic = true;
        }
        RunFrame();
    }
    void RunFrame() {
        time += 0.02;
        world.RunFrame(time);
    }
};

btVector3 ToBulletPhysics(const glm::vec3& v) { return {v.x, v.y, v.z}; }

// The boxes of TestMap in the Bullet physics library, without our engine. The engine's casts are measured
// against casts in this map.
struct BulletPhysicsMap {
    // Shapes and objects come before the world, because members are destroyed in reverse order, and the
    // destructor of `world` still uses the objects.
    std::vector<std::unique_ptr<btBoxShape>> shapes;
    std::vector<std::unique_ptr<btCollisionObject>> objects;
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btCollisionWorld world{&dispatcher, &broadphase, &configuration};

    BulletPhysicsMap() {
        for (const auto& [position, size, rotation] : MakeTestMapBoxes()) {
            shapes.push_back(std::make_unique<btBoxShape>(ToBulletPhysics(size / 2.0f)));
            objects.push_back(std::make_unique<btCollisionObject>());
            btCollisionObject& object = *objects.back();
            object.setCollisionShape(shapes.back().get());
            const btQuaternion physicsRotation(rotation.x, rotation.y, rotation.z, rotation.w);
            object.setWorldTransform(btTransform(physicsRotation, ToBulletPhysics(position)));
            world.addCollisionObject(&object);
        }
    }
};

// Measures a ray cast of the engine, which decides what a shot hits.
void CastRays(benchmark::State& state) {
    TestMap map;
    const auto rays = MakeRays();
    std::size_t rayIndex = 0;
    for (auto _ : state) {
        const auto& [origin, direction] = rays[rayIndex++ % kRayCount];
        benchmark::DoNotOptimize(CastRay(origin, direction, 100, kLayerMask));
    }
}
BENCHMARK(CastRays)->Name("ray cast");

// Casts the same rays as CastRays(), but directly with the Bullet physics library. The difference between the
// two is the time that our engine adds.
void CastRaysInBulletPhysics(benchmark::State& state) {
    BulletPhysicsMap map;
    const auto rays = MakeRays();
    std::size_t rayIndex = 0;
    for (auto _ : state) {
        const auto& [origin, direction] = rays[rayIndex++ % kRayCount];
        const btVector3 start = ToBulletPhysics(origin), end = ToBulletPhysics(origin + direction * 100.0f);
        btCollisionWorld::ClosestRayResultCallback hit(start, end);
        map.world.rayTest(start, end, hit);
        benchmark::DoNotOptimize(hit);
    }
}
BENCHMARK(CastRaysInBulletPhysics)->Name("ray cast/baseline");

constexpr float kCapsuleRadius = 0.8f;
constexpr float kCylinderHeight = 2;       // height of the capsule without its round ends
constexpr float kCapsuleCastDistance = 5;  // how far each capsule is moved

// Measures how long the engine needs to find out how far a body can move.
void CastCapsules(benchmark::State& state) {
    TestMap map;
    const auto rays = MakeRays();
    std::size_t rayIndex = 0;
    for (auto _ : state) {
        const auto& [lowerSphereCentre, direction] = rays[rayIndex++ % kRayCount];
        const glm::vec3 upperSphereCentre = lowerSphereCentre + glm::vec3(0, kCylinderHeight, 0);
        benchmark::DoNotOptimize(CastCapsule(lowerSphereCentre, upperSphereCentre, kCapsuleRadius, direction,
                                             kCapsuleCastDistance, kLayerMask));
    }
}
BENCHMARK(CastCapsules)->Name("capsule cast");

// Casts the same capsules as CastCapsules(), but directly with the Bullet physics library, as the baseline.
void CastCapsulesInBulletPhysics(benchmark::State& state) {
    BulletPhysicsMap map;
    const auto rays = MakeRays();
    const btCapsuleShape capsule(kCapsuleRadius, kCylinderHeight);
    const btQuaternion noRotation = btQuaternion::getIdentity();
    std::size_t rayIndex = 0;
    for (auto _ : state) {
        const auto& [lowerSphereCentre, direction] = rays[rayIndex++ % kRayCount];
        const glm::vec3 capsuleCentre = lowerSphereCentre + glm::vec3(0, kCylinderHeight / 2, 0);
        const btVector3 start = ToBulletPhysics(capsuleCentre),
                        end = ToBulletPhysics(capsuleCentre + direction * kCapsuleCastDistance);
        btCollisionWorld::ClosestConvexResultCallback hit(start, end);
        map.world.convexSweepTest(&capsule, btTransform(noRotation, start), btTransform(noRotation, end),
                                  hit);
        benchmark::DoNotOptimize(hit);
    }
}
BENCHMARK(CastCapsulesInBulletPhysics)->Name("capsule cast/baseline");

// The capsule of a standing player, in the units of maps. The game's players have the same size.
constexpr float kPlayerCentreHeight = 1.73f, kPlayerHeight = 3.83f, kPlayerRadius = 0.8f;

struct WalkRoute {
    glm::vec3 start, direction;
};

// Returns a route along each ray of the other measurements, because these rays begin at random positions all
// over the map.
std::vector<WalkRoute> MakeWalkRoutes() {
    std::vector<WalkRoute> routes;
    for (const auto& [origin, direction] : MakeRays()) routes.push_back({origin, direction});
    return routes;
}

// Adds players to the current world, each at the start of a different route. They are as large as in the
// game.
std::vector<Ref<CharacterController>> AddPlayersToWorld(const std::vector<WalkRoute>& routes) {
    std::vector<Ref<CharacterController>> players;
    for (const WalkRoute& route : std::span(routes).first(kPlayerCount)) {
        const auto object = Create("player");
        object->SetPosition(route.start);
        const auto player = object->Add<CharacterController>();
        player->centre = {0, kPlayerCentreHeight, 0};
        player->height = kPlayerHeight;
        player->radius = kPlayerRadius;
        players.push_back(player);
    }
    return players;
}

// Returns in which direction a player walks in a frame. Players take the direction of another route again and
// again, because otherwise all of them would soon have left the map or stand at a box.
glm::vec3 WalkDirection(const std::vector<WalkRoute>& routes, std::size_t player, std::size_t frame) {
    constexpr std::size_t kFramesPerDirection = 50;
    const glm::vec3& direction = routes[(player + frame / kFramesPerDirection) % routes.size()].direction;
    return {direction.x, 0, direction.z};
}

// Measures a frame in which players walk over the map, as in a match. For comparison: a whole frame may take
// 16.7 ms.
void MovePlayers(benchmark::State& state) {
    constexpr float kStepLength = 0.2f;
    constexpr glm::vec3 kGravityStep{0, -0.5f, 0};  // keeps the players on the ground
    TestMap map;
    const std::vector<WalkRoute> routes = MakeWalkRoutes();
    const auto players = AddPlayersToWorld(routes);
    std::size_t frame = 0;
    for (auto _ : state) {
        ++frame;
        for (std::size_t i = 0; i < players.size(); ++i) {
            players[i]->Move(WalkDirection(routes, i, frame) * kStepLength);
            players[i]->Move(kGravityStep);
        }
        map.RunFrame();
    }
}
BENCHMARK(MovePlayers)->Name("frame of 16 walking players")->Unit(benchmark::kMicrosecond);

}  // namespace
