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

// Whether the line between two points goes through a shape's bounding box.
bool IsBetween(const Shape& shape, const glm::vec3& from, const glm::vec3& to) {
    const glm::vec3 begin = shape.pose.ToLocal(from), line = shape.pose.ToLocal(to) - begin;
    const glm::vec3 half = shape.HalfExtents();
    float entry = 0, exit = 1;  // fractions of the line
    for (int i = 0; i < 3; ++i) {
        const float low = (-half[i] - begin[i]) / line[i], high = (half[i] - begin[i]) / line[i];
        entry = std::max(entry, std::min(low, high));
        exit = std::min(exit, std::max(low, high));
    }
    return entry < exit;
}

// Returns the names of all groups that have simpler "solids" for collisions, and adds their files to
// `groups`.
std::vector<std::string> LoadGroupsWithSolids(ShapeGroups& groups) {
    std::vector<std::string> names;
    for (const std::string file : {"yard", "shipyard", "props"}) {
        JsonNode source = ParseSource(file, ReadFile("content/shapes/" + file + ".json"));
        for (const auto& [name, group] : source.members) {
            const bool isPlaceholder = name == "supplies_place";  // the game puts a box there
            if (group.Find("solids") && !isPlaceholder) names.push_back(name);
        }
        groups.Add(file, std::move(source));
    }
    return names;
}

}  // namespace

// The frames at the ends of a container hide its side walls from nearby, but aren't drawn from afar.
TEST(Shapes, LowDetailMeshesHaveNoHoles) {
    Shape container, frame;
    container.size = {6, 2.5f, 2.4f};
    frame.size = {0.14f, 2.56f, 2.54f};
    frame.pose.position.x = -2.95f;
    std::vector<Shape> shapes{container, frame};
    frame.pose.position.x = 2.95f;
    shapes.push_back(frame);
    const engine::Mesh mesh = MakeMesh(shapes);
    ASSERT_LT(mesh.lowDetailBodyIndexCount, mesh.lowDetailIndices.size())
        << "the frames aren't left out from afar";
    glm::vec3 areaSum(0);  // is 0 for a closed surface, because opposite sides cancel each other
    for (std::size_t i = 0; i < mesh.lowDetailBodyIndexCount; i += 3) {
        const auto position = [&](std::size_t corner) {
            return mesh.vertices[mesh.lowDetailIndices[i + corner]].position;
        };
        const glm::vec3 area = glm::cross(position(1) - position(0), position(2) - position(0));
        areaSum += area;
        EXPECT_GT(glm::length(area), 0);
    }
    EXPECT_LT(glm::length(areaSum), 0.01f);
}

// Otherwise a ship's bow, which is a tube with three sides, would change its form as a player comes near.
TEST(Shapes, LowDetailMeshesHaveTheSameBounds) {
    Shape bow;
    bow.kind = Shape::Kind::Cylinder;
    bow.sides = 3;
    const engine::Mesh mesh = MakeMesh({bow});
    const auto boundsOf = [&](const auto& triangles) {
        engine::Aabb bounds{mesh.vertices[triangles[0]].position, mesh.vertices[triangles[0]].position};
        for (const auto vertex : triangles) bounds.Include(mesh.vertices[vertex].position);
        return bounds;
    };
    EXPECT_EQ(boundsOf(mesh.lowDetailIndices), boundsOf(mesh.indices));
}

// Fires shots through each group of shapes, from all sides and at all heights. Nearly all shots that its
// collision shapes stop have to hit something visible.
TEST(Shapes, StopShotsOnlyWhereTheyAreVisible) {
    ShapeGroups groups;
    for (const std::string& name : LoadGroupsWithSolids(groups)) {
        JsonNode group;
        group["shape"] = JsonNode::MakeText(name);
        const auto visible = groups.Expand(name, group);
        const auto solid = groups.Expand(name, group, nullptr, ShapeGroups::Usage::ShotCollisions);
        engine::Aabb bounds{glm::vec3(0), glm::vec3(0)};
        for (const Shape& shape : solid)
            for (const float side : {-1.0f, 1.0f})
                bounds.Include(shape.pose.FromLocal(shape.HalfExtents() * side));
        int stoppedShots = 0, stoppedInTheAir = 0;
        for (int i = 0; i < 4000; ++i) {
            // Counts through the cells of a grid of 11 x 13 x 17.
            const glm::vec3 cell(i % 11 + 0.5f, i % 13 + 0.5f, i % 17 + 0.5f);
            const glm::vec3 target = glm::mix(bounds.min, bounds.max, cell / glm::vec3(11, 13, 17));
            const float angle = static_cast<float>(i) * 0.7f;
            const glm::vec3 path =
                glm::vec3(std::sin(angle), 0.1f * std::sin(angle * 3), std::cos(angle)) * 40.0f;
            const auto isHit = [&](const Shape& shape) {
                return IsBetween(shape, target - path, target + path);
            };
            if (!std::ranges::any_of(solid, isHit)) continue;
            ++stoppedShots;
            if (std::ranges::none_of(visible, isHit)) ++stoppedInTheAir;
        }
        EXPECT_LT(stoppedInTheAir, 0.15 * stoppedShots) << name;
    }
}

// Only the centre of each shape is checked, and thin shapes like horns are left out.
TEST(Shapes, HitBoxesCoverTheModelsOfMonsters) {
    constexpr float kMinThickness = 0.11f;
    engine::TestApp stage;
    ShapeGroups groups;
    groups.Add("monsters", ParseSource("monsters", ReadFile("content/shapes/monsters.json")));
    for (const std::string name : {"drifter", "prowler", "hauler", "titan"}) {
        JsonNode source = ParseSource(name, ReadFile("content/layouts/models/gv_" + name + ".json"));
        const JsonNode& renderer = source["change"]["body"]["SkinnedRenderer"];
        const auto model = ReadSourceLayout("content", "models/gv_" + name);
        const auto hitBoxes = model->FindAllInDescendants<HitBox>();
        const auto canBeHit = [&](const glm::vec3& position) {
            return std::ranges::any_of(hitBoxes, [&](const auto& hitBox) {
                const auto collider = hitBox->Owner().template Get<engine::BoxCollider>();
                const glm::vec3 offset =
                    glm::abs(hitBox->Owner().WorldPose().ToLocal(position) - collider->centre);
                return glm::all(glm::lessThan(offset, collider->size / 2.0f));
            });
        };
        for (const auto& [bone, shapes] : groups.ShapesByBone(name, *renderer.Find("figure")))
            for (const Shape& shape : groups.Expand(name, shapes, renderer.Find("colours"))) {
                const glm::vec3 half = shape.HalfExtents(), centre = shape.pose.position;
                if (std::min({half.x, half.y, half.z}) * 2 < kMinThickness) continue;
                EXPECT_TRUE(canBeHit(model->FindDescendant(bone)->WorldPose().FromLocal(centre)))
                    << name << ", " << bone << " at " << centre.x << " " << centre.y << " " << centre.z;
            }
    }
    stage.TakeLog();  // errors about textures and clips that only the game has
}
