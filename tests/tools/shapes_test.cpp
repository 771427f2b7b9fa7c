#include "tools/shapes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <glm/geometric.hpp>
#include <span>

#include "client/player/hit_box.h"
#include "engine/physics/collider.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace tools;

namespace {

bool IsBetween(const Shape& shape, const glm::vec3& from, const glm::vec3& to) {
    const glm::vec3 begin = shape.pose.ToLocal(from), way = shape.pose.ToLocal(to) - begin,
                    half = shape.HalfExtents();
    float enters = 0, leaves = 1;
    for (int i = 0; i < 3; ++i) {
        const float a = (-half[i] - begin[i]) / way[i], b = (half[i] - begin[i]) / way[i];
        enters = std::max(enters, std::min(a, b)), leaves = std::min(leaves, std::max(a, b));
    }
    return enters < leaves;
}

}  // namespace

// Its trimmings hide the ends of a container while one sees them. From afar they aren't drawn.
TEST(Shapes, WhatIsLeftOfThemFromAfarHasNoHoles) {
    Shape body, frame;
    body.size = {6, 2.5f, 2.4f};
    frame.size = {0.14f, 2.56f, 2.54f};
    frame.pose.position.x = -2.95f;
    std::vector<Shape> shapes{body, frame};
    frame.pose.position.x = 2.95f;
    shapes.push_back(frame);
    const engine::Mesh mesh = MakeMesh(shapes);
    ASSERT_LT(mesh.farIndexCount, mesh.lowDetailTriangles.size()) << "there are trimmings";
    glm::vec3 open(0);  // the areas of a closed surface cancel each other
    for (std::size_t i = 0; i < mesh.farIndexCount; i += 3) {
        const auto at = [&](std::size_t corner) {
            return mesh.vertices[mesh.lowDetailTriangles[i + corner]].position;
        };
        const glm::vec3 area = glm::cross(at(1) - at(0), at(2) - at(0));
        open += area;
        EXPECT_GT(glm::length(area), 0);
    }
    EXPECT_LT(glm::length(open), 0.01f);
}

// A ship's bow doesn't turn from blunt to pointed as one comes near.
TEST(Shapes, KeepTheirOutlineFromAfar) {
    Shape bow;
    bow.kind = Shape::Kind::Tube;
    bow.sides = 3;
    const engine::Mesh mesh = MakeMesh({bow});
    const auto boxOf = [&](const auto& triangles) {
        engine::Aabb box{mesh.vertices[triangles[0]].position, mesh.vertices[triangles[0]].position};
        for (const auto corner : triangles) box.Include(mesh.vertices[corner].position);
        return box;
    };
    EXPECT_EQ(boxOf(mesh.lowDetailTriangles), boxOf(mesh.triangles));
}

// From all sides and at all heights, a few times as far away as it is wide.
TEST(Shapes, StopShotsOnlyWhereOneSeesThem) {
    ShapeGroups groups;
    std::vector<std::string> names;
    for (const std::string file : {"yard", "shipyard", "props"}) {
        JsonNode source = ParseSource(file, ReadFile("content/shapes/" + file + ".json"));
        for (const auto& [name, group] : source.members)
            if (group.Find("solids") && name != "supplies_place")
                names.push_back(name);  // a box stands there
        groups.Add(file, std::move(source));
    }
    for (const std::string& name : names) {
        JsonNode shape;
        shape["shape"] = JsonNode::MakeText(name);
        const auto seen = groups.Expand(name, shape),
                   solid = groups.Expand(name, shape, nullptr, ShapeGroups::Purpose::ShotCollisions);
        engine::Aabb box{glm::vec3(0), glm::vec3(0)};
        for (const Shape& one : solid)
            for (const float side : {-1.0f, 1.0f}) box.Include(one.pose.FromLocal(one.HalfExtents() * side));
        int stopped = 0, inTheAir = 0;
        for (int i = 0; i < 4000; ++i) {
            const glm::vec3 part(i % 11 + 0.5f, i % 13 + 0.5f, i % 17 + 0.5f);
            const glm::vec3 middle = glm::mix(box.min, box.max, part / glm::vec3(11, 13, 17));
            const float angle = static_cast<float>(i) * 0.7f;
            const glm::vec3 way =
                glm::vec3(std::sin(angle), 0.1f * std::sin(angle * 3), std::cos(angle)) * 40.0f;
            const auto stops = [&](const Shape& one) { return IsBetween(one, middle - way, middle + way); };
            if (!std::ranges::any_of(solid, stops)) continue;
            ++stopped;
            inTheAir += std::ranges::none_of(seen, stops);
        }
        EXPECT_LT(inTheAir, 0.15 * stopped) << name;
    }
}

// The middle of whatever is thicker than a horn.
TEST(Shapes, MonstersCanBeHitWhereOneSeesThem) {
    constexpr float kThick = 0.11f;
    engine::TestApp stage;
    ShapeGroups groups;
    groups.Add("monsters", ParseSource("monsters", ReadFile("content/shapes/monsters.json")));
    for (const std::string name : {"drifter", "prowler", "hauler", "titan"}) {
        JsonNode source = ParseSource(name, ReadFile("content/layouts/models/gv_" + name + ".json"));
        const JsonNode& skin = source["change"]["body"]["SkinnedRenderer"];
        const auto model = ReadSourceLayout("content", "models/gv_" + name);
        const auto boxes = model->FindAllInDescendants<HitBox>();
        const auto canBeHit = [&](const glm::vec3& place) {
            return std::ranges::any_of(boxes, [&](const auto& box) {
                const auto body = box->Owner().template Get<engine::BoxCollider>();
                const glm::vec3 away = glm::abs(box->Owner().Global().ToLocal(place) - body->centre);
                return glm::all(glm::lessThan(away, body->size / 2.0f));
            });
        };
        for (const auto& [bone, shapes] : groups.Bones(name, *skin.Find("figure")))
            for (const Shape& shape : groups.Expand(name, shapes, skin.Find("colours"))) {
                const glm::vec3 half = shape.HalfExtents(), middle = shape.pose.position;
                if (std::min({half.x, half.y, half.z}) * 2 < kThick) continue;
                EXPECT_TRUE(canBeHit(model->FindDescendant(bone)->Global().FromLocal(middle)))
                    << name << ", " << bone << " at " << middle.x << " " << middle.y << " " << middle.z;
            }
    }
    stage.TakeLog();  // pictures and clips that only the program has
}
