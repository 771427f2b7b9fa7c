/*
 * Builds small maps from boxes, turns them into navigation meshes and checks the paths over them,
 * first on the mesh alone and then with an agent that walks. MapBuilder collects triangles for
 * NavMesh::Build, and BuildHalls makes the map that many of the tests share. NavAgentTest puts
 * that mesh into a NavGround and adds an agent, whose position is compared after the app has run
 * for some time. Expected numbers follow from the boxes and the agent's radius of 1, which keeps
 * its centre that far from walls and edges.
 */
#include "engine/navigation/navigation.h"

#include "engine/core/maths.h"
#include "engine/navigation/nav_agent.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

// Builds a navigation mesh for the game's characters from boxes.
struct MapBuilder {
    std::vector<glm::vec3> vertices;
    std::vector<std::uint32_t> triangles;

    // Adds a box between two corners, which is then tilted around its centre by `pitch` degrees.
    void AddBox(const glm::vec3& min, const glm::vec3& max, float pitch = 0) {
        // Corner numbers have one bit per axis: 1 for the upper end of x, 2 for y and 4 for z.
        // Corner 5 thus lies at +x, -y, +z. The order within a side matters, because together with
        // the triangles below it makes them face outwards, and the top has to face up to count as
        // ground.
        static constexpr int kSides[6][4] = {{0, 1, 3, 2}, {4, 6, 7, 5}, {0, 4, 5, 1},
                                             {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 5, 7, 3}};
        const glm::vec3 centre = (min + max) / 2.0f, halfSize = (max - min) / 2.0f;
        // All boxes share one list, so a box's corner numbers are counted from here.
        const auto firstVertex = static_cast<std::uint32_t>(vertices.size());
        // The nesting gives the corners the numbers that kSides uses: x changes fastest and z
        // slowest.
        for (const float z : {-1.0f, 1.0f})
            for (const float y : {-1.0f, 1.0f})
                for (const float x : {-1.0f, 1.0f})
                    vertices.push_back(centre + FromEuler({pitch, 0, 0}) * (halfSize * glm::vec3(x, y, z)));
        for (const auto& side : kSides)
            for (const int corner : {0, 2, 1, 0, 3, 2}) triangles.push_back(firstVertex + side[corner]);
    }
    void AddFloor() { AddBox({-30, -1, -30}, {30, 0, 30}); }
    std::shared_ptr<NavMesh> Build() const {
        // The tests' maps rely on these limits: stairs of 0.7 and a slope of 30 degrees can be
        // walked, a ledge of 5 can't.
        return NavMesh::Build(vertices, triangles,
                              {.radius = 1, .height = 4, .stepHeight = 0.8f, .slopeLimit = 45});
    }
};

// Builds two halls at both sides of z = 0. The wall between them has a door from x = 10 to 16. One corner has
// a ledge, 5 high, that agents can't climb.
std::shared_ptr<NavMesh> BuildHalls() {
    MapBuilder map;
    map.AddFloor();
    // The walls end at x = 10 and 16. With a radius of 1, an agent's centre can pass the door
    // between x = 11 and 15.
    map.AddBox({-30, 0, -1}, {10, 6, 1});
    map.AddBox({16, 0, -1}, {30, 6, 1});
    map.AddBox({-30, 0, 20}, {-15, 5, 30});
    return map.Build();
}

// Compares horizontally.
bool AreNear(const glm::vec3& a, const glm::vec3& b, float maxDistance) {
    return glm::distance(glm::vec3(a.x, 0, a.z), glm::vec3(b.x, 0, b.z)) < maxDistance;
}

// An agent in the first of the two halls.
struct NavAgentTest : testing::Test {
    static constexpr glm::vec3 kStart{-20, 0, -10};
    static constexpr glm::vec3 kBehindWall{-20, 0, 10};  // in the other hall

    TestApp app;
    Ref<NavGround> ground;
    Ref<NavAgent> agent;

    NavAgentTest() {
        ground = Create("ground")->Add<NavGround>();
        ground->mesh = BuildHalls();
        const auto object = Create("agent");
        object->SetPosition(kStart);
        agent = object->Add<NavAgent>();
        // With this acceleration the agent reaches its full speed after 10 / 100 = 0.1 seconds, so
        // it covers nearly 10 units in each second.
        agent->speed = 10;
        agent->acceleration = 100;
    }
    glm::vec3 AgentPosition() const { return agent->Owner().WorldPose().position; }
};

}  // namespace

TEST(NavMesh, PathsLeadThroughDoorsAndEndAtTheNearestReachablePoint) {
    const auto mesh = BuildHalls();
    const NavPath path = mesh->FindPath({-20, 0, -10}, {-20, 0, 10});
    EXPECT_EQ(path.status, NavPath::Complete);
    ASSERT_GE(path.corners.size(), 4u);
    EXPECT_TRUE(AreNear(path.corners.front(), {-20, 0, -10}, 0.1f));
    EXPECT_TRUE(AreNear(path.corners.back(), {-20, 0, 10}, 0.1f));
    // The goal is only 20 away in a straight line. The way through the door takes about 32 + 4 +
    // 32 = 68.
    EXPECT_GT(path.Length(), 60);
    for (const auto& corner : path.corners) EXPECT_NEAR(corner.y, 0, 0.15f);

    const NavPath pathToLedge = mesh->FindPath({0, 0, 10}, {-25, 5, 25});
    EXPECT_EQ(pathToLedge.status, NavPath::Partial);
    // The ledge begins at z = 20, so an agent's centre gets no further than about z = 19 in front
    // of it.
    EXPECT_TRUE(AreNear(pathToLedge.corners.back(), {-25, 0, 18}, 8));
    // A goal far off the map has no ground near it, which gives NotFound and not a partial path.
    EXPECT_EQ(mesh->FindPath({0, 0, 10}, {500, 0, 0}).status, NavPath::NotFound);
    EXPECT_EQ(mesh->FindPath({std::nanf(""), 0, 0}, {0, 0, 10}).status, NavPath::NotFound);
}

TEST(NavMesh, CoversStairsAndSlopesAndFindsTheNearestGround) {
    MapBuilder map;
    map.AddBox({-10, -1, -10}, {10, 0, 10});
    // Each box starts 1.5 further back than the last and is 0.7 higher, and all reach to z = 40.
    // The eighth is 8 * 0.7 = 5.6 high, the height of the goal upstairs.
    for (int step = 0; step < 8; ++step) map.AddBox({-10, 0, 10 + step * 1.5f}, {0, (step + 1) * 0.7f, 40});
    // Tilted by 30 degrees around its centre at y = 2.1, the slab has its lower end at the floor's
    // edge near z = 10, so that the slope can be entered from there.
    map.AddBox({2, 1.7f, 9.3f}, {10, 2.5f, 19.3f}, -30);
    const auto mesh = map.Build();
    const NavPath upstairs = mesh->FindPath({-5, 0, 0}, {-5, 5.6f, 30});
    EXPECT_EQ(upstairs.status, NavPath::Complete);
    const auto pointOnSlope = mesh->NearestPoint({6, 2, 14}, 4);
    ASSERT_TRUE(pointOnSlope);
    EXPECT_GT(pointOnSlope->y, 1);
    EXPECT_EQ(mesh->FindPath({5, 0, 0}, *pointOnSlope).status, NavPath::Complete);

    // The floor ends at z = -10 and the walkable part 1 before that, at -9. This point is about
    // 3.2 away from it, within the limit of 5; the next one is 11 away and finds nothing.
    EXPECT_TRUE(AreNear(mesh->NearestPoint({0, 1, -12}, 5).value(), {0, 0, -9}, 0.6f));
    EXPECT_FALSE(mesh->NearestPoint({0, 1, -20}, 5));
    EXPECT_TRUE(mesh->NearestPoint({0, 1, -300}, 500));
    const glm::vec3 edge = mesh->MoveAlongSurface({0, 0, 0}, {3, 0, -100});
    EXPECT_NEAR(edge.z, -9, 0.6f);
}

// The points lie exactly on the edge between two polygons of the mesh, which leads from one pillar to the
// next.
TEST(NavMesh, MovingAlongAnEdgeBetweenPolygonsNeverJumps) {
    MapBuilder map;
    map.AddFloor();
    for (const glm::vec2 pillar : {glm::vec2(10.5f, -7.5f), {16, 12.5f}, {-6, -17.5f}})
        map.AddBox({pillar.x, 0, pillar.y}, {pillar.x + 5, 5, pillar.y + 5});
    const auto mesh = map.Build();
    for (float stepLength = 0.05f; stepLength < 0.4f; stepLength += 0.01f) {
        glm::vec3 position(10, 0.05f, -8.5f);
        // Walks 10 units whatever the step length is, e.g. 200 steps of 0.05. The target is about
        // 13.2 away from the start, so the walk ends after three quarters of the way, near x = 4,
        // z = -0.5.
        for (int step = 0; step < 10 / stepLength; ++step) {
            const glm::vec3 previous = position, offset = glm::vec3(2, 0.05f, 2) - position;
            position =
                mesh->MoveAlongSurface(position, position + offset * (stepLength / glm::length(offset)));
            ASSERT_LT(glm::distance(position, previous), stepLength + 0.01f)
                << previous.x << " " << previous.z;
        }
        EXPECT_TRUE(AreNear(position, {4, 0, -0.5f}, 0.5f)) << stepLength;
    }
}

TEST(NavMesh, IsReadAsWrittenAndRefusesInvalidData) {
    const std::string bytes = BuildHalls()->Write();
    const NavPath path = NavMesh::Read(bytes)->FindPath({-20, 0, -10}, {-20, 0, 10});
    EXPECT_EQ(path.status, NavPath::Complete);
    // Cuts the data at its start, in the middle and just before its end. Even a single missing
    // byte must be noticed.
    for (std::size_t size : {std::size_t{0}, std::size_t{7}, bytes.size() / 2, bytes.size() - 1})
        EXPECT_THROW(NavMesh::Read(bytes.substr(0, size)), std::runtime_error);

    const NavMesh::AgentSettings agent;
    const float nan = std::nanf("");
    EXPECT_THROW(NavMesh::Build({}, {}, agent), std::runtime_error);
    EXPECT_THROW(NavMesh::Build({{0, 0, 0}}, {0, 1, 2}, agent), std::runtime_error) << "missing vertices";
    EXPECT_THROW(NavMesh::Build({{0, nan, 0}, {0, 0, 9}, {9, 0, 0}}, {0, 1, 2}, agent), std::runtime_error);
    EXPECT_THROW(NavMesh::Build({{0, 0, 0}, {0, 0, 9}, {9, 0, 0}}, {0, 1, 2}, {.radius = nan}),
                 std::runtime_error);
    EXPECT_THROW(NavMesh::Build({{0, 0, 0}, {0, 9, 0}, {9, 0, 0}}, {0, 1, 2}, agent), std::runtime_error)
        << "a vertical triangle counted as ground";
    // The largest possible map gets larger cells. Otherwise this would take for ever.
    NavMesh::Build({{-5e5f, 0, -5e5f}, {-5e5f, 0, 5e5f}, {5e5f, 0, 5e5f}}, {0, 1, 2}, agent);
}

TEST_F(NavAgentTest, FindsItsPathImmediatelyAndFollowsIt) {
    agent->stoppingDistance = 3;
    EXPECT_FALSE(agent->HasPath());
    EXPECT_TRUE(agent->SetDestination(kBehindWall));
    EXPECT_TRUE(agent->HasPath());
    const float pathLength = agent->RemainingDistance();
    EXPECT_GT(pathLength, 60);
    app.Advance(1);
    // One second at speed 10 shortens the path by 10, less about half a unit for the start.
    EXPECT_NEAR(agent->RemainingDistance(), pathLength - 10, 1);
    EXPECT_NEAR(glm::length(agent->velocity), 10, 0.5f);
    EXPECT_LT(glm::distance(agent->Owner().WorldPose().Forward(), Normalised(agent->velocity)), 0.1f)
        << "the agent doesn't look where it goes";

    // Stopping keeps the path: the agent goes on later without a new call of SetDestination().
    agent->isStopped = true;
    const glm::vec3 stoppedAt = AgentPosition();
    app.Advance(1);
    EXPECT_EQ(AgentPosition(), stoppedAt);
    agent->isStopped = false;
    app.Advance(8);
    EXPECT_NEAR(agent->RemainingDistance(), 3, 0.1f);
    EXPECT_TRUE(AreNear(AgentPosition(), kBehindWall, 3.2f));

    // The point lies 1 above the floor, and the agent is put onto the ground below it. The old
    // path is dropped.
    EXPECT_TRUE(agent->Warp({20, 1, -20}));
    EXPECT_TRUE(AreNear(AgentPosition(), {20, 0, -20}, 0.1f));
    EXPECT_FALSE(agent->HasPath());
    EXPECT_FALSE(agent->Warp({500, 0, 0}));
    EXPECT_FALSE(agent->SetDestination({500, 0, 0}));
}

TEST_F(NavAgentTest, CornerClearanceLeadsThroughTheMiddleOfADoor) {
    agent->cornerClearance = 3;
    ASSERT_TRUE(agent->SetDestination(kBehindWall));
    // Stops in the middle of the wall's thickness, where x shows how the agent passes the door.
    // The limit of frames ends the loop if it never gets there.
    for (int i = 0; i < 1000 && AgentPosition().z < 0; ++i) app.RunFrames(1);
    // A clearance of 3 on both sides doesn't fit into the door, which is 6 wide including the
    // agent's radius, so the middle at (10 + 16) / 2 = 13 is expected.
    EXPECT_NEAR(AgentPosition().x, 13, 0.7f);
    app.RunFrames(400);
    EXPECT_TRUE(AreNear(AgentPosition(), kBehindWall, 0.1f));
}

// The path leads around the ends of two walls, and past a pillar opposite the gap between them.
TEST_F(NavAgentTest, CornerClearanceDoesNotSlowTheAgentDown) {
    MapBuilder yard;
    yard.AddFloor();
    yard.AddBox({-30, 0, -10}, {5, 5, -8});
    yard.AddBox({-30, 0, 8}, {-1, 5, 10});
    yard.AddBox({5.5f, 0, -2}, {15, 5, 2});
    ground->mesh = yard.Build();
    agent->cornerClearance = 1.5f;
    agent->speed = 4;
    agent->acceleration = 12;
    agent->Warp({-15, 0, -15});
    ASSERT_TRUE(agent->SetDestination({-15, 0, 15}));
    // Reaching speed 4 at 12 per second squared costs about 0.17 seconds. The rest of the half
    // second is all that corners and braking may take.
    app.Advance(agent->RemainingDistance() / agent->speed + 0.5f);
    EXPECT_TRUE(AreNear(AgentPosition(), {-15, 0, 15}, 0.1f));
}

TEST_F(NavAgentTest, KeepsItsNormalSpeedAfterBeingThrownAside) {
    agent->SetDestination({20, 0, -10});
    // The excess speed must vanish at once. Braking from 150 by 100 per second would carry the
    // agent about 100 units in this second instead of 10.
    agent->velocity = {150, 0, 0};
    app.Advance(1);
    EXPECT_TRUE(AreNear(AgentPosition(), {-10, 0, -10}, 0.3f)) << AgentPosition().x;
}

TEST_F(NavAgentTest, FindsANewPathAfterBeingPushedBehindAWall) {
    const glm::vec3 goal(10, 0, 10);
    agent->SetDestination(goal);
    for (int i = 0; i < 400 && AgentPosition().z < 1; ++i) app.RunFrames(1);
    // At x = 9 the wall lies between the agent and its goal, so the rest of the old path can't be
    // followed and the agent has to go round through the door again.
    agent->Owner().SetPosition({9, 0, -2});  // back to the first hall
    app.Advance(4);
    EXPECT_TRUE(AreNear(AgentPosition(), goal, 0.5f)) << AgentPosition().x << " " << AgentPosition().z;
}

TEST_F(NavAgentTest, CanMoveWithoutItsObject) {
    // Only the agent's own position moves now. NextPosition() reports it, while the object stays
    // at kStart.
    agent->updatesPosition = agent->updatesRotation = false;
    agent->SetDestination({0, 0, -10});
    app.Advance(3);
    EXPECT_TRUE(AreNear(AgentPosition(), kStart, 0.01f));
    EXPECT_TRUE(AreNear(agent->NextPosition(), {0, 0, -10}, 0.1f));
}

TEST_F(NavAgentTest, FindsANewPathWhenAnObstacleAppearsOrDisappears) {
    const auto door = Create("door");
    door->SetPosition({13, 3, 0});
    const auto obstacle = door->Add<NavObstacle>();
    // Centred on the door, this covers x = 9 to 17 and z = -2 to 2, more than the whole opening.
    obstacle->size = {8, 6, 4};
    agent->SetDestination(kBehindWall);
    app.RunFrames(1);
    EXPECT_EQ(FindPath({0, 0, -10}, {0, 0, 10}).status, NavPath::Partial);
    EXPECT_EQ(agent->Path().status, NavPath::Partial)
        << "the agent still wants to go through the closed door";
    door->SetActive(false);
    app.RunFrames(1);
    EXPECT_EQ(FindPath({0, 0, -10}, {0, 0, 10}).status, NavPath::Complete);
    EXPECT_EQ(agent->Path().status, NavPath::Complete);

    // Without a ground, queries fail at once, before another frame has run. The agent must also
    // survive the frames at the end.
    ground->SetEnabled(false);
    EXPECT_EQ(FindPath({0, 0, -10}, {0, 0, 10}).status, NavPath::NotFound);
    EXPECT_FALSE(NearestGround({0, 0, 0}, 500));
    EXPECT_FALSE(agent->SetDestination({0, 0, 10}));
    app.RunFrames(2);
}

TEST_F(NavAgentTest, CrossesLinksBetweenSeparateGrounds) {
    // The foot stands in the hall and the top on the ledge, whose walkable part begins at z = 21.
    // The link is the only way between them, and it works in both directions.
    const auto foot = Create("foot of the ladder"), top = Create("top of the ladder");
    foot->SetPosition({-22, 0, 18});
    top->SetPosition({-22, 5, 22});
    const auto ladder = foot->Add<NavLink>();
    ladder->end = top;
    const glm::vec3 onLedge{-25, 5, 26}, inHall{0, 0, 10};
    app.RunFrames(1);
    EXPECT_EQ(FindPath(inHall, onLedge).status, NavPath::Complete);
    EXPECT_EQ(FindPath(onLedge, inHall).status, NavPath::Complete);

    agent->Warp(inHall);
    agent->SetDestination(onLedge);
    EXPECT_EQ(agent->NextLink(), ladder);
    // The time allows for the path at full speed and 0.3 seconds more, so a slower climb would
    // show.
    app.Advance(agent->RemainingDistance() / agent->speed + 0.3f);
    EXPECT_TRUE(AreNear(AgentPosition(), onLedge, 0.3f)) << "the agent is slower on the link";
    EXPECT_NEAR(AgentPosition().y, 5, 0.2f);

    // With crossesLinks off, the agent waits at the link until CompleteLink() is called.
    agent->crossesLinks = false;
    agent->SetDestination(inHall);
    app.Advance(3);
    ASSERT_TRUE(agent->IsOnLink());
    EXPECT_TRUE(AreNear(AgentPosition(), top->WorldPose().position, 0.2f));
    // On the way down the link's end is the foot, although `end` is the top.
    EXPECT_TRUE(AreNear(agent->LinkEnd(), foot->WorldPose().position, 0.2f));
    agent->CompleteLink(agent->LinkEnd());
    EXPECT_FALSE(agent->IsOnLink());
    app.Advance(4);
    EXPECT_TRUE(AreNear(AgentPosition(), inHall, 0.3f));

    // An agent that can't jump finds no path over a link that needs a jump.
    ladder->area = kJumpArea;
    agent->areas = kAllAreas & ~kJumpArea;
    // The changed area of the link needs a frame before paths respect it, while a change of the
    // agent's own areas counts immediately.
    app.RunFrames(1);
    EXPECT_EQ(agent->FindPathTo(onLedge).status, NavPath::Partial);
    agent->areas = kAllAreas;
    EXPECT_EQ(agent->FindPathTo(onLedge).status, NavPath::Complete);
}

TEST_F(NavAgentTest, StepsAsideForOtherAgents) {
    const auto other = Create("other agent")->Add<NavAgent>();
    other->Warp({0, 0, -10});
    // Both agents stand on exactly the same point, so no direction leads away from the other. The
    // agent must still pick one and stop at the sum of the radii, 1 + 1 = 2.
    agent->Warp({0, 0, -10});
    agent->avoidsAgents = true;
    agent->radius = other->radius = 1;
    app.Advance(1);
    EXPECT_TRUE(AreNear(other->NextPosition(), {0, 0, -10}, 0.01f))
        << "the other agent moved, although it doesn't avoid agents";
    EXPECT_NEAR(glm::distance(AgentPosition(), other->NextPosition()), 2, 0.1f);
}
