#include "engine/navigation/navigation.h"

#include "engine/core/maths.h"
#include "engine/navigation/nav_agent.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

// Ground for people of the game's size, out of boxes.
struct Ground {
    std::vector<glm::vec3> corners;
    std::vector<std::uint32_t> triangles;

    void Add(const glm::vec3& low, const glm::vec3& high, float pitch = 0) {
        static constexpr int kSides[6][4] = {{0, 1, 3, 2}, {4, 6, 7, 5}, {0, 4, 5, 1},
                                             {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 5, 7, 3}};
        const glm::vec3 middle = (low + high) / 2.0f, half = (high - low) / 2.0f;
        const auto first = static_cast<std::uint32_t>(corners.size());
        for (int corner = 0; corner < 8; ++corner)
            corners.push_back(middle + FromEuler({pitch, 0, 0}) *
                                           (half * glm::vec3(corner & 1 ? 1 : -1, corner & 2 ? 1 : -1,
                                                             corner & 4 ? 1 : -1)));
        for (const auto& side : kSides)
            for (const int at : {0, 2, 1, 0, 3, 2}) triangles.push_back(first + side[at]);
    }
    std::shared_ptr<NavMesh> Build() const {
        return NavMesh::Build(corners, triangles,
                              {.radius = 1, .height = 4, .stepHeight = 0.8f, .slopeLimit = 45});
    }
};

// Two halls, with a wall between them that has one door, and a ledge that nobody can get up to.
std::shared_ptr<NavMesh> Halls() {
    Ground ground;
    ground.Add({-30, -1, -30}, {30, 0, 30});
    ground.Add({-30, 0, -1}, {10, 6, 1});
    ground.Add({16, 0, -1}, {30, 6, 1});
    ground.Add({-30, 0, 20}, {-15, 5, 30});
    return ground.Build();
}

bool Near(const glm::vec3& a, const glm::vec3& b, float distance) {
    return glm::distance(glm::vec3(a.x, 0, a.z), glm::vec3(b.x, 0, b.z)) < distance;
}

struct Navigation : testing::Test {
    TestApp stage;
    Ref<NavGround> ground;
    Ref<NavAgent> agent;

    Navigation() {
        ground = Create("ground")->Add<NavGround>();
        ground->mesh = Halls();
        const auto walker = Create("walker");
        walker->SetPosition({-20, 0, -10});
        agent = walker->Add<NavAgent>();
        agent->speed = 10;
        agent->acceleration = 100;
    }
    glm::vec3 AgentPosition() const { return agent->Owner().Global().position; }
};

}  // namespace

TEST(NavMesh, PathsLeadThroughDoorsAndEndWhereTheGroundDoes) {
    const auto mesh = Halls();
    const NavPath path = mesh->FindPath({-20, 0, -10}, {-20, 0, 10});
    EXPECT_EQ(path.status, NavPath::Complete);
    ASSERT_GE(path.corners.size(), 4u);
    EXPECT_TRUE(Near(path.corners.front(), {-20, 0, -10}, 0.1f));
    EXPECT_TRUE(Near(path.corners.back(), {-20, 0, 10}, 0.1f));
    EXPECT_GT(path.Length(), 60);
    for (const auto& corner : path.corners) EXPECT_NEAR(corner.y, 0, 0.15f);

    const NavPath ledge = mesh->FindPath({0, 0, 10}, {-25, 5, 25});
    EXPECT_EQ(ledge.status, NavPath::Partial);
    EXPECT_TRUE(Near(ledge.corners.back(), {-25, 0, 18}, 8));
    EXPECT_EQ(mesh->FindPath({0, 0, 10}, {500, 0, 0}).status, NavPath::NotFound);
    EXPECT_EQ(mesh->FindPath({std::nanf(""), 0, 0}, {0, 0, 10}).status, NavPath::NotFound);
}

TEST(NavMesh, KnowsStairsSlopesAndTheNearestGround) {
    Ground ground;
    ground.Add({-10, -1, -10}, {10, 0, 10});
    for (int step = 0; step < 8; ++step) ground.Add({-10, 0, 10 + step * 1.5f}, {0, (step + 1) * 0.7f, 40});
    ground.Add({2, 1.7f, 9.3f}, {10, 2.5f, 19.3f}, -30);
    const auto mesh = ground.Build();
    const NavPath stairs = mesh->FindPath({-5, 0, 0}, {-5, 5.6f, 30});
    EXPECT_EQ(stairs.status, NavPath::Complete);
    const auto slope = mesh->NearestPoint({6, 2, 14}, 4);
    ASSERT_TRUE(slope);
    EXPECT_GT(slope->y, 1);
    EXPECT_EQ(mesh->FindPath({5, 0, 0}, *slope).status, NavPath::Complete);

    EXPECT_TRUE(Near(mesh->NearestPoint({0, 1, -12}, 5).value(), {0, 0, -9}, 0.6f));
    EXPECT_FALSE(mesh->NearestPoint({0, 1, -20}, 5));
    EXPECT_TRUE(mesh->NearestPoint({0, 1, -300}, 500));
    const glm::vec3 edge = mesh->MoveAlongSurface({0, 0, 0}, {3, 0, -100});
    EXPECT_NEAR(edge.z, -9, 0.6f);
}

// Along the line between two pieces of the mesh, from one pillar to the next.
TEST(NavMesh, NobodyIsThrownAsideOnStraightWays) {
    Ground ground;
    ground.Add({-30, -1, -30}, {30, 0, 30});
    for (const glm::vec2 pillar : {glm::vec2(10.5f, -7.5f), {16, 12.5f}, {-6, -17.5f}})
        ground.Add({pillar.x, 0, pillar.y}, {pillar.x + 5, 5, pillar.y + 5});
    const auto mesh = ground.Build();
    for (float stride = 0.05f; stride < 0.4f; stride += 0.01f) {
        glm::vec3 at(10, 0.05f, -8.5f);
        for (int step = 0; step < 10 / stride; ++step) {
            const glm::vec3 before = at, way = glm::vec3(2, 0.05f, 2) - at;
            at = mesh->MoveAlongSurface(at, at + way * (stride / glm::length(way)));
            ASSERT_LT(glm::distance(at, before), stride + 0.01f) << before.x << " " << before.z;
        }
        EXPECT_TRUE(Near(at, {4, 0, -0.5f}, 0.5f)) << stride;
    }
}

TEST(NavMesh, ReadsWhatItWroteAndNothingElse) {
    const std::string bytes = Halls()->Write();
    const NavPath path = NavMesh::Read(bytes)->FindPath({-20, 0, -10}, {-20, 0, 10});
    EXPECT_EQ(path.status, NavPath::Complete);
    for (std::size_t size : {std::size_t{0}, std::size_t{7}, bytes.size() / 2, bytes.size() - 1})
        EXPECT_THROW(NavMesh::Read(bytes.substr(0, size)), std::runtime_error);

    const NavMesh::AgentSettings walker;
    const float none = std::nanf("");
    EXPECT_THROW(NavMesh::Build({}, {}, walker), std::runtime_error);
    EXPECT_THROW(NavMesh::Build({{0, 0, 0}}, {0, 1, 2}, walker), std::runtime_error);
    EXPECT_THROW(NavMesh::Build({{0, none, 0}, {0, 0, 9}, {9, 0, 0}}, {0, 1, 2}, walker), std::runtime_error);
    EXPECT_THROW(NavMesh::Build({{0, 0, 0}, {0, 0, 9}, {9, 0, 0}}, {0, 1, 2}, {.radius = none}),
                 std::runtime_error);
    EXPECT_THROW(NavMesh::Build({{0, 0, 0}, {0, 9, 0}, {9, 0, 0}}, {0, 1, 2}, walker), std::runtime_error);
    // A map as large as numbers go gets coarse, not slow.
    NavMesh::Build({{-5e5f, 0, -5e5f}, {-5e5f, 0, 5e5f}, {5e5f, 0, 5e5f}}, {0, 1, 2}, walker);
}

TEST_F(Navigation, AgentsKnowTheirWayAtOnceAndWalkIt) {
    agent->stoppingDistance = 3;
    EXPECT_FALSE(agent->HasPath());
    EXPECT_TRUE(agent->SetDestination({-20, 0, 10}));
    EXPECT_TRUE(agent->HasPath());
    const float whole = agent->RemainingDistance();
    EXPECT_GT(whole, 60);
    stage.Advance(1);
    EXPECT_NEAR(agent->RemainingDistance(), whole - 10, 1);
    EXPECT_NEAR(glm::length(agent->velocity), 10, 0.5f);
    EXPECT_LT(glm::distance(agent->Owner().Global().Forward(), Normalised(agent->velocity)), 0.1f);

    agent->isStopped = true;
    const glm::vec3 here = AgentPosition();
    stage.Advance(1);
    EXPECT_EQ(AgentPosition(), here);
    agent->isStopped = false;
    stage.Advance(8);
    EXPECT_NEAR(agent->RemainingDistance(), 3, 0.1f);
    EXPECT_TRUE(Near(AgentPosition(), {-20, 0, 10}, 3.2f));

    EXPECT_TRUE(agent->Warp({20, 1, -20}));
    EXPECT_TRUE(Near(AgentPosition(), {20, 0, -20}, 0.1f));
    EXPECT_FALSE(agent->HasPath());
    EXPECT_FALSE(agent->Warp({500, 0, 0}));
    EXPECT_FALSE(agent->SetDestination({500, 0, 0}));
}

TEST_F(Navigation, WideAgentsPassADoorInItsMiddleAndGetThere) {
    agent->cornerClearance = 3;
    ASSERT_TRUE(agent->SetDestination({-20, 0, 10}));
    for (int i = 0; i < 1000 && AgentPosition().z < 0; ++i) stage.RunFrames(1);
    EXPECT_NEAR(AgentPosition().x, 13, 0.7f);
    stage.RunFrames(400);
    EXPECT_TRUE(Near(AgentPosition(), {-20, 0, 10}, 0.1f));
}

// Round the ends of two walls, past a pillar opposite the gap between them.
TEST_F(Navigation, WideAgentsAreNotHeldUpWhereTheyTurnWide) {
    Ground yard;
    yard.Add({-30, -1, -30}, {30, 0, 30});
    yard.Add({-30, 0, -10}, {5, 5, -8});
    yard.Add({-30, 0, 8}, {-1, 5, 10});
    yard.Add({5.5f, 0, -2}, {15, 5, 2});
    ground->mesh = yard.Build();
    agent->cornerClearance = 1.5f;
    agent->speed = 4;
    agent->acceleration = 12;
    agent->Warp({-15, 0, -15});
    ASSERT_TRUE(agent->SetDestination({-15, 0, 15}));
    stage.Advance(agent->RemainingDistance() / agent->speed + 0.5f);
    EXPECT_TRUE(Near(AgentPosition(), {-15, 0, 15}, 0.1f));
}

TEST_F(Navigation, AgentsThatWereThrownAsideWalkOnAsBefore) {
    agent->SetDestination({20, 0, -10});
    agent->velocity = {150, 0, 0};
    stage.Advance(1);
    EXPECT_TRUE(Near(AgentPosition(), {-10, 0, -10}, 0.3f)) << AgentPosition().x;
}

TEST_F(Navigation, AgentsThatArePushedBackFindTheirWayAgain) {
    const glm::vec3 goal(10, 0, 10);
    agent->SetDestination(goal);
    for (int i = 0; i < 400 && AgentPosition().z < 1; ++i) stage.RunFrames(1);
    agent->Owner().SetPosition({9, 0, -2});  // with the wall between it and the next corner
    stage.Advance(4);
    EXPECT_TRUE(Near(AgentPosition(), goal, 0.5f)) << AgentPosition().x << " " << AgentPosition().z;
}

TEST_F(Navigation, AgentsThatDontMoveTheirObjectGoOnWithoutIt) {
    agent->updatesPosition = agent->updatesRotation = false;
    agent->SetDestination({0, 0, -10});
    stage.Advance(3);
    EXPECT_TRUE(Near(AgentPosition(), {-20, 0, -10}, 0.01f));
    EXPECT_TRUE(Near(agent->NextPosition(), {0, 0, -10}, 0.1f));
}

TEST_F(Navigation, ObstaclesCloseAndOpenTheWay) {
    const auto door = Create("door");
    door->SetPosition({13, 3, 0});
    const auto obstacle = door->Add<NavObstacle>();
    obstacle->size = {8, 6, 4};
    agent->SetDestination({-20, 0, 10});
    stage.RunFrames(1);
    EXPECT_EQ(FindPath({0, 0, -10}, {0, 0, 10}).status, NavPath::Partial);
    EXPECT_EQ(agent->Path().status, NavPath::Partial);  // it noticed
    door->SetActive(false);
    stage.RunFrames(1);
    EXPECT_EQ(FindPath({0, 0, -10}, {0, 0, 10}).status, NavPath::Complete);
    EXPECT_EQ(agent->Path().status, NavPath::Complete);

    ground->SetEnabled(false);
    EXPECT_EQ(FindPath({0, 0, -10}, {0, 0, 10}).status, NavPath::NotFound);
    EXPECT_FALSE(NearestGround({0, 0, 0}, 500));
    EXPECT_FALSE(agent->SetDestination({0, 0, 10}));
    stage.RunFrames(2);
}

TEST_F(Navigation, LinksLeadWhereTheGroundDoesNot) {
    const auto foot = Create("foot"), top = Create("top");
    foot->SetPosition({-22, 0, 18});
    top->SetPosition({-22, 5, 22});
    const auto link = foot->Add<NavLink>();
    link->end = top;
    const glm::vec3 ledge{-25, 5, 26};
    stage.RunFrames(1);
    EXPECT_EQ(FindPath({0, 0, 10}, ledge).status, NavPath::Complete);
    EXPECT_EQ(FindPath(ledge, {0, 0, 10}).status, NavPath::Complete);

    agent->Warp({0, 0, 10});
    agent->SetDestination(ledge);
    EXPECT_EQ(agent->NextLink(), link);
    stage.Advance(agent->RemainingDistance() / agent->speed + 0.3f);
    EXPECT_TRUE(Near(AgentPosition(), ledge, 0.3f)) << "it walks over by itself, as fast as on the ground";
    EXPECT_NEAR(AgentPosition().y, 5, 0.2f);

    // One that crosses links in its own way waits there.
    agent->crossesLinks = false;
    agent->SetDestination({0, 0, 10});
    stage.Advance(3);
    ASSERT_TRUE(agent->IsOnLink());
    EXPECT_TRUE(Near(AgentPosition(), top->Global().position, 0.2f));
    EXPECT_TRUE(Near(agent->LinkEnd(), foot->Global().position, 0.2f));
    agent->CompleteLink(agent->LinkEnd());
    EXPECT_FALSE(agent->IsOnLink());
    stage.Advance(4);
    EXPECT_TRUE(Near(AgentPosition(), {0, 0, 10}, 0.3f));

    // And one that can't use it does without.
    link->area = kJumpArea;
    agent->areas = kAllAreas & ~kJumpArea;
    stage.RunFrames(1);
    EXPECT_EQ(agent->FindPathTo(ledge).status, NavPath::Partial);
    agent->areas = kAllAreas;
    EXPECT_EQ(agent->FindPathTo(ledge).status, NavPath::Complete);
}

TEST_F(Navigation, AgentsThatAvoidOthersStepAside) {
    const auto stubborn = Create("stubborn")->Add<NavAgent>();
    stubborn->Warp({0, 0, -10});
    agent->Warp({0, 0, -10});
    agent->avoidsAgents = true;
    agent->radius = stubborn->radius = 1;
    stage.Advance(1);
    EXPECT_TRUE(Near(stubborn->NextPosition(), {0, 0, -10}, 0.01f));
    EXPECT_NEAR(glm::distance(AgentPosition(), stubborn->NextPosition()), 2, 0.1f);
}
