// Casts and walks through a map of 500 boxes, each beside what Bullet alone takes for it.
#include <benchmark/benchmark.h>
#include <btBulletDynamicsCommon.h>

#include <cstdio>

#include "engine/core/random.h"
#include "engine/physics/casts.h"
#include "engine/physics/character_controller.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

constexpr int kBoxes = 500, kRays = 256;
constexpr float kHalf = 60;

struct Placed {
    glm::vec3 position, size;
    glm::quat rotation;
};

std::vector<Placed> Map() {
    Random random(3);
    std::vector<Placed> all{{{0, -0.5f, 0}, {2 * kHalf, 1, 2 * kHalf}, {1, 0, 0, 0}}};
    while (all.size() < kBoxes)
        all.push_back({{random.NextFloat(-kHalf, kHalf), 1.5f, random.NextFloat(-kHalf, kHalf)},
                       {random.NextFloat(0.5f, 4), random.NextFloat(1, 5), random.NextFloat(0.5f, 4)},
                       FromEuler({0, random.NextFloat(0, 360), 0})});
    return all;
}

struct Line {
    glm::vec3 from, direction;
};
std::vector<Line> Lines() {
    Random random(4);
    std::vector<Line> all(kRays);
    for (auto& [from, direction] : all) {
        from = {random.NextFloat(-kHalf, kHalf), 4.5f, random.NextFloat(-kHalf, kHalf)};
        direction = glm::normalize(random.InSphere() * glm::vec3(1, 0.2f, 1));
    }
    return all;
}

struct OurWorld {
    World world{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    double time = 0;

    OurWorld() {
        for (const auto& [position, size, rotation] : Map()) {
            const auto object = Create("box");
            object->layer = 8;
            object->SetLocal({position, rotation});
            const auto box = object->Add<BoxCollider>();
            box->size = size;
            box->fixed = true;
        }
        Frame();
    }
    void Frame() { world.Frame(time += 0.02); }
};

struct BulletWorld {
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btCollisionWorld world{&dispatcher, &broadphase, &configuration};
    std::vector<std::unique_ptr<btBoxShape>> shapes;
    std::vector<std::unique_ptr<btCollisionObject>> bodies;

    BulletWorld() {
        for (const auto& [position, size, rotation] : Map()) {
            const glm::vec3 half = size / 2.0f;
            shapes.push_back(std::make_unique<btBoxShape>(btVector3(half.x, half.y, half.z)));
            bodies.push_back(std::make_unique<btCollisionObject>());
            bodies.back()->setCollisionShape(shapes.back().get());
            bodies.back()->setWorldTransform(
                btTransform(btQuaternion(rotation.x, rotation.y, rotation.z, rotation.w),
                            btVector3(position.x, position.y, position.z)));
            world.addCollisionObject(bodies.back().get());
        }
    }
};

btVector3 Vector(const glm::vec3& v) { return {v.x, v.y, v.z}; }

void OurRays(benchmark::State& state) {
    OurWorld world;
    const auto lines = Lines();
    std::size_t next = 0;
    for (auto _ : state) {
        const auto& [from, direction] = lines[next++ % kRays];
        benchmark::DoNotOptimize(CastRay(from, direction, 100, 1u << 8));
    }
}
BENCHMARK(OurRays)->Name("ray cast");

void BulletRays(benchmark::State& state) {
    BulletWorld world;
    const auto lines = Lines();
    std::size_t next = 0;
    for (auto _ : state) {
        const auto& [from, direction] = lines[next++ % kRays];
        const btVector3 start = Vector(from), end = Vector(from + direction * 100.0f);
        btCollisionWorld::ClosestRayResultCallback hit(start, end);
        world.world.rayTest(start, end, hit);
        benchmark::DoNotOptimize(hit);
    }
}
BENCHMARK(BulletRays)->Name("ray cast/baseline");

void OurCapsules(benchmark::State& state) {
    OurWorld world;
    const auto lines = Lines();
    std::size_t next = 0;
    for (auto _ : state) {
        const auto& [from, direction] = lines[next++ % kRays];
        benchmark::DoNotOptimize(CastCapsule(from, from + glm::vec3(0, 2, 0), 0.8f, direction, 5, 1u << 8));
    }
}
BENCHMARK(OurCapsules)->Name("capsule cast");

void BulletCapsules(benchmark::State& state) {
    BulletWorld world;
    const auto lines = Lines();
    const btCapsuleShape capsule(0.8f, 2);
    std::size_t next = 0;
    for (auto _ : state) {
        const auto& [from, direction] = lines[next++ % kRays];
        const glm::vec3 middle = from + glm::vec3(0, 1, 0);
        const btVector3 start = Vector(middle), end = Vector(middle + direction * 5.0f);
        btCollisionWorld::ClosestConvexResultCallback hit(start, end);
        world.world.convexSweepTest(&capsule, btTransform(btQuaternion::getIdentity(), start),
                                    btTransform(btQuaternion::getIdentity(), end), hit);
        benchmark::DoNotOptimize(hit);
    }
}
BENCHMARK(BulletCapsules)->Name("capsule cast/baseline");

// A frame of sixteen people who run about; sixty of them a second leave 16.7 ms for each.
void Walks(benchmark::State& state) {
    OurWorld world;
    std::vector<Ref<CharacterController>> people;
    for (const auto& [from, direction] : Lines()) {
        const auto object = Create("person");
        object->SetPosition(from);
        const auto person = object->Add<CharacterController>();
        person->centre = {0, 1.73f, 0}, person->height = 3.83f, person->radius = 0.8f;
        people.push_back(person);
        if (people.size() == 16) break;
    }
    const auto lines = Lines();
    int frame = 0;
    for (auto _ : state) {
        ++frame;
        for (std::size_t i = 0; i < people.size(); ++i) {
            const auto& way = lines[(i + static_cast<std::size_t>(frame / 50)) % kRays].direction;
            people[i]->Move(glm::vec3(way.x, 0, way.z) * 0.2f);
            people[i]->Move({0, -0.5f, 0});
        }
        world.Frame();
    }
}
BENCHMARK(Walks)->Name("frame of 16 people walking")->Unit(benchmark::kMicrosecond);

}  // namespace
