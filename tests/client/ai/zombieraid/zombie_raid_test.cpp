// The older raid: a server announces zombies, hurts and kills them; this client lets them walk, strike and
// fall, and tells what they do to its player.
#include "client/ai/bots/strategic_point.h"
#include "client/ai/zombieraid/abr_game_mode.h"
#include "client/ai/zombieraid/abr_players.h"
#include "client/ai/zombieraid/abr_supply.h"
#include "client/ai/zombieraid/ai_manager.h"
#include "client/ai/zombieraid/zombie_kinds.h"
#include "client/ai/zombieraid/zombie_missiles.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/hud/nhud_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/game_mode_adapter.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/zombie_raid_protocol.h"
#include "client/player/game_player_object.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/animation/animator.h"
#include "engine/assets/bundle.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/rigid_body.h"
#include "tests/client/match_fixtures.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr const char* kController = R"({"layers": [{"name": "Body", "states": [
    {"name": "Idle"}, {"name": "Walk"}, {"name": "Run"}, {"name": "Attack"}, {"name": "Attack00", "clip": "Attack"},
    {"name": "Attack_Red", "clip": "Hit"}, {"name": "Hit"}, {"name": "Death"}, {"name": "Death00", "clip": "Death"},
    {"name": "JumpUp", "clip": "Hit"}, {"name": "JumpDown", "clip": "Hit"}, {"name": "ReadyRocket", "clip": "Hit"},
    {"name": "FireRocket", "clip": "Hit"}, {"name": "RotatingAttack", "clip": "Spin"}]}],
  "clips": [{"name": "Idle", "loop": true}, {"name": "Walk", "loop": true}, {"name": "Run", "loop": true},
    {"name": "Attack", "seconds": 1, "events": [[0.3, "AttackOn"], [0.7, "AttackOff"]]},
    {"name": "Spin", "loop": true, "events": [[0.5, "SpecialAttackOn"]]},
    {"name": "Hit", "seconds": 0.5}, {"name": "Death", "seconds": 1}]})";

constexpr int kNormal = 1, kHulk = 2, kGroup = 3, kGhost = 4, kHost = 5, kElite = 6, kRed = 7;  // rows

struct ZombieRaid : MatchTest {
    std::shared_ptr<Bundle> bundle = std::make_shared<Bundle>("models");
    ABRGameMode* mode = nullptr;
    Ref<AIManager> manager;
    Ref<ABRGamePlayer> me;
    Ref<SceneObject> body;  // what of the local player can be hit

    ZombieRaid() {
        MakeZombies();
        GameData::SetZombieRoundInfoTable(
            R"([{"UseMap":75,"Difficult":1,"Multi_HP":1.5,"Multi_ATT":2,"Force_Start_RoundTime":30,"BGM":"NONE"}])");
        GameData::SetZombieWaveInfoTable(R"([{"Index":9,"RespawnPos":"0,1","MobList":"3","Counts":"1"}])");
        GameRoom::currentRoomInfo().MI = 75;
        GameRoom::currentRoomInfo().RO.D = static_cast<int>(ABRGameMode::ABRDifficult::Normal);

        const auto ground = Create("ground")->Add<NavGround>();
        ground->mesh = NavMesh::Build({{-50, 0, -50}, {-50, 0, 50}, {50, 0, 50}, {50, 0, -50}},
                                      {0, 1, 2, 0, 2, 3}, {.radius = 1, .height = 4});
        const auto floor = Create("floor");
        floor->layer = 8;
        floor->SetPosition({0, -0.5f, 0});
        floor->Add<BoxCollider>()->size = {100, 1, 100};

        ConnectToGameServer();
        manager =
            stage
                .AddLayout(R"({"AIManager": {"_SpawnList": ["one", "two"], "PathRoot": "."}, "children": [
                          {"name": "one", "StrategicPoint": {}},
                          {"name": "two", "position": [0, 0, -20], "StrategicPoint": {}}]})")
                ->Get<AIManager>();
        GameModeAdapter::Instance().SetMode(Owned<GameMode>(mode = new ABRGameMode));
        CreateMatch(mode);
        me = mode->LocalPlayer();
        me->SetMy3rdPlayer(mode->Create3rdPlayer("mine", 0));
        body = Create("body");
        body->layer = stage.world.layers.IndexOf("HitBox_GR");
        body->Add<HitBox>()->ParentCharacterIndex = 0;
        body->Add<BoxCollider>()->size = {1, 4, 1};
        Put(0, {0, 0, 25});
        manager->Init();
        stage.Advance(3.1);  // nobody is protected any more
    }
    ~ZombieRaid() override { mode->ExitWorld(); }

    void MakeZombies() {
        bundle->Add("zombie_controller", StateMachine::Read(kController));
        const std::pair<const char*, const char*> kinds[] = {
            {"ABRNormalZombie", ""},
            {"ABRHulkZombie", ""},
            {"ABRSamZacoZombie", ""},
            {"ABRGhostZombie", ""},
            {"ABRHostZombie", ""},
            {"ABREliteZombie", R"(, "SpecialAttackRange": "whirl", "ShieldEffect": "shield")"},
            {"ABRRedZacoZombie", ""}};
        std::string rows, map;
        for (int kind = 1; const auto& [name, fields] : kinds) {
            const std::string layout =
                "{\"" + std::string(name) + R"(": {"_Animator": "body", "AttackRange": "reach")" + fields +
                R"(}, "NavAgent": {}, "children": [{"name": "body", "Animator": {"controller": "zombie_controller"},
                  "AIZombieAnimkey": {}, "children": [
                    {"name": "chest", "position": [0, 2, 0], "HitBox": {"type": "Body"}, "BoxCollider": {}}]},
                  {"name": "reach", "active": false, "CollisionDetector": {}, "BoxCollider": {"isTrigger": true, "size": [12, 6, 12]}},
                  {"name": "whirl", "active": false, "CollisionDetector": {}, "BoxCollider": {"isTrigger": true, "size": [16, 6, 16]}},
                  {"name": "shield", "active": false}]})";
            bundle->Add(name, Template::Read(name, [&](const std::string&) { return layout; }));
            rows +=
                (rows.empty() ? "[" : ",") + (R"({"ID":)" + std::to_string(kind++)) + R"(,"BundleName":")" +
                name +
                R"(","HP":400,"MoveSpeed":8,"Attack_Range":5,"Attack_rate":1.5,"Damage":5,"Shild":20,"RageDamageLimit":"50"})";
            map += (map.empty() ? "[" : ",") + (R"({"Name":")" + std::string(name)) +
                   R"(","QivABData":"models"})";
        }
        GameData::SetZombieTable(rows + "]");
        GameData::SetDataInfoTable(map + "]");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, bundle);
        Define::QivGVModelFactory().Init();
    }

    void Put(int player, const glm::vec3& place) {
        mode->Get3rdPlayer(player)->OnRespawn(place, {1, 0, 0, 0});
        if (player == 0) body->SetPosition(place + glm::vec3(0, 2, 0));
    }
    void ReceivePush(const std::string& name, const std::string& json) {
        QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, name, json);
    }
    // The last of these messages that the server has heard; "" if there was none.
    std::string LastRequest(const std::string& message) const {
        const auto last = std::ranges::find(servers.requests.rbegin(), servers.requests.rend(),
                                            "FUNC_" + message, &MockHubServer::Request::method);
        return last == servers.requests.rend() ? "" : last->text;
    }

    // One of a kind at the first spawn point, after the local player.
    template <class T = AIZombieBase>
    T& Spawn(int kind, int uid = 100, int target = 0) {
        manager->SpawnAI(uid, kind, 0, target);
        return dynamic_cast<T&>(*manager->GetZombieByUID(uid));
    }
    void Run(double seconds) {
        for (double end = stage.world.clock.gameTime + seconds - 0.001; stage.world.clock.gameTime < end;) {
            stage.RunFrames(1);
            for (const auto& [index, player] : mode->Get3rdPlayerDictionary()) player->Update(0.02f);
        }
    }
    template <class Is>
    bool RunUntil(Is is, double seconds = 15) {
        for (const double end = stage.world.clock.gameTime + seconds; stage.world.clock.gameTime < end;
             Run(0.02))
            if (is()) return true;
        return false;
    }
    static glm::vec3 PlaceOf(const Component& thing) { return thing.Owner().Global().position; }
};

}  // namespace

TEST_F(ZombieRaid, WavesComeOneAfterAnotherWithTheirSupplies) {
    const auto crate = stage.AddLayout(R"({"ABRSupply": {"SupplyIndex": 7, "ShowRound": 2}})");
    EXPECT_FALSE(crate->IsActive());
    ReceivePush("SYNC_RAID_MONSTER_INFO",
                R"({"ml":[{"UID":100,"CI":0,"ID":1,"RP":0,"WC":0},{"UID":101,"CI":0,"ID":1,"RP":9,"WC":0},
                   {"UID":102,"CI":0,"ID":1,"RP":1,"WC":1},{"UID":103,"CI":0,"ID":99,"RP":1,"WC":1}]})");
    Run(1.9);
    EXPECT_TRUE(manager->GetZombieDict().empty());
    Run(0.2);
    ASSERT_EQ(manager->GetZombieDict().size(), 2u);
    EXPECT_FALSE(crate->IsActive());
    const auto& info = manager->GetZombieByUID(100)->_MyInfo;
    EXPECT_EQ(info.MaxHp, 600);
    EXPECT_EQ(info.DamagePerAmmo, 10);
    EXPECT_EQ(info.RageDamageLimit, 200);
    EXPECT_EQ(manager->GetZombieByUID(101)->TargetIdx, 0);

    mode->Create3rdPlayer("other", 1);
    ReceivePush("SYNC_CHANGE_MONSTER_PICK", R"({"mpi":[{"UID":102,"CI":1}]})");  // it is still to come
    ReceivePush("SYNC_RAID_MONSETER_DIE", R"({"UID":100})");
    ReceivePush("SYNC_RAID_MONSETER_DIE", R"({"UID":100})");
    Run(2.5);
    EXPECT_TRUE(manager->GetZombieByUID(100)) << "it still lies there";
    Run(1);
    EXPECT_FALSE(manager->GetZombieByUID(100));
    EXPECT_FALSE(manager->GetZombieByUID(102)) << "one is left";
    Run(27.5);
    ASSERT_TRUE(manager->GetZombieByUID(102)) << "it takes too long";
    EXPECT_EQ(manager->GetZombieByUID(102)->TargetIdx, 1);
    EXPECT_EQ(manager->remainEnemy, 3);
    EXPECT_TRUE(crate->IsActive());

    ReceivePush("SYNC_RAID_SUPPLY", R"({"CI":1,"T":1,"V":7,"V1":0})");
    EXPECT_TRUE(crate->IsActive()) << "it can be used again";
    crate->Get<ABRSupply>()->IsInfinity = false;
    ReceivePush("SYNC_RAID_SUPPLY", R"({"CI":1,"T":1,"V":7,"V1":0})");
    EXPECT_FALSE(crate->IsActive());

    // The next round brings its own zombies only.
    for (const int uid : {101, 102})
        ReceivePush("SYNC_RAID_MONSETER_DIE", R"({"UID":)" + std::to_string(uid) + "}");
    Run(4);
    ReceivePush("SYNC_RAID_MONSTER_INFO", R"({"ml":[{"UID":104,"CI":0,"ID":1,"RP":0,"WC":0}]})");
    Run(2.1);
    EXPECT_EQ(manager->GetZombieDict().size(), 1u);
    stage.TakeLog();
}

TEST_F(ZombieRaid, ZombiesGoForTheirPreyAndStrikeIt) {
    auto& zombie = Spawn(kNormal);
    ASSERT_TRUE(RunUntil([&] { return CountRequests("UPDATE_RAID_DAMAGE") > 0; }));
    EXPECT_NE(LastRequest("UPDATE_RAID_DAMAGE").find(R"("AI":100,"D":10,"VI":0)"), std::string::npos);
    EXPECT_LT(glm::distance(PlaceOf(zombie), {0, 0, 25}), 5.1f);

    // He runs round it, and is protected there for a while.
    Put(0, PlaceOf(zombie) - glm::vec3(0, 0, 4));
    Run(0.5);
    const long blows = CountRequests("UPDATE_RAID_DAMAGE");
    Run(2.4);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), blows);
    EXPECT_LT(zombie.Owner().Global().Forward().z, -0.9f);
    EXPECT_TRUE(RunUntil([&] { return CountRequests("UPDATE_RAID_DAMAGE") > blows; }, 4));

    mode->Get3rdPlayer(0)->IsDead = true;
    Run(0.1);
    EXPECT_EQ(zombie.Current_State_Name, "Idle");
    const glm::vec3 place = PlaceOf(zombie);
    Run(2);
    EXPECT_EQ(PlaceOf(zombie), place);
    mode->Create3rdPlayer("other", 1);
    Put(1, {20, 0, 0});
    ReceivePush("SYNC_CHANGE_MONSTER_PICK", R"({"mpi":[{"UID":100,"CI":1}]})");
    EXPECT_TRUE(RunUntil([&] { return glm::distance(PlaceOf(zombie), {20, 0, 0}) < 5; }));
}

TEST_F(ZombieRaid, ZombiesFlinchAndDieAsTheServerSays) {
    auto& zombie = Spawn(kNormal);
    Run(1);
    const auto hit = [&](int damage, int rest) {
        ReceivePush("SYNC_RAID_MONSTER_DAMAGE", R"({"UID":100,"AI":0,"MD":)" + std::to_string(damage) +
                                                    R"(,"MH":)" + std::to_string(rest) + R"(,"WID":0})");
    };
    hit(10, 500);
    EXPECT_EQ(zombie._MyInfo.CurHp, 500);
    Run(0.1);
    EXPECT_TRUE(zombie._Animator->CurrentState().Is("Hit"));
    const glm::vec3 place = PlaceOf(zombie);
    Run(0.8);
    EXPECT_LT(glm::distance(PlaceOf(zombie), place), 0.5f);
    hit(10, -1);
    EXPECT_EQ(zombie._MyInfo.CurHp, 490);
    EXPECT_EQ(zombie.DamageSaver[0], 20);
    Run(1);
    EXPECT_TRUE(zombie._Animator->CurrentState().Is("Run")) << "it goes on";
    hit(190, 300);
    EXPECT_TRUE(zombie.DamageSaver.empty());

    hit(300, 0);
    Run(0.1);
    EXPECT_FALSE(zombie.IsDead()) << "nobody has said so";
    ReceivePush("SYNC_RAID_MONSETER_DIE", R"({"UID":100})");
    zombie.SetState("Move", true);
    EXPECT_EQ(zombie.Current_State_Name, "Die");
    Run(3.1);
    EXPECT_FALSE(zombie.Owner().IsActive());
    EXPECT_EQ(&Spawn(kNormal, 101), &zombie) << "its figure serves again";
    Run(1);
    EXPECT_GT(PlaceOf(zombie).z, 2);
    EXPECT_FALSE(zombie.IsDead());
}

TEST_F(ZombieRaid, ZombiesJumpWhereTheGroundEnds) {
    // A ledge of its own, with a way down at each side.
    const auto ledge = Create("ledge");
    ledge->layer = 8;
    ledge->SetPosition({0, 2.5f, 25});
    ledge->Add<BoxCollider>()->size = {40, 5, 30};
    const auto ground = Create("ground with a ledge")->Add<NavGround>();
    ground->mesh = NavMesh::Build({{-50, 0, -50},
                                   {-50, 0, 9},
                                   {50, 0, 9},
                                   {50, 0, -50},
                                   {-20, 5, 10},
                                   {-20, 5, 40},
                                   {20, 5, 40},
                                   {20, 5, 10}},
                                  {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}, {.radius = 1, .height = 4});
    const auto link = stage.AddLayout(R"({"name": "jump", "position": [0, 0, 7], "NavLink": {"end": "top"},
        "children": [{"name": "top", "position": [0, 5, 5]}]})");
    Put(0, {0, 5, 35});
    Run(0.1);
    auto& zombie = Spawn(kNormal);
    Run(0.2);
    zombie.FindingTargetActive = false;  // as in a charge
    ASSERT_TRUE(RunUntil([&] { return zombie._Animator->CurrentState().Is("JumpUp"); }));
    zombie.FindingTargetActive = true;  // it ends while he is in the air
    float highest = 0;
    ASSERT_TRUE(RunUntil(
        [&] {
            highest = std::max(highest, PlaceOf(zombie).y);
            return zombie._Animator->CurrentState().Is("Run") && PlaceOf(zombie).y > 4;
        },
        4));
    EXPECT_GT(PlaceOf(zombie).z, 18) << "it lands well behind the edge";
    EXPECT_TRUE(RunUntil([&] { return zombie.Current_State_Name == "Attack"; }));
    EXPECT_LT(glm::distance(PlaceOf(zombie), {0, 5, 35}), 5);

    // One that can't jump finds out, and stays below.
    auto& other = Spawn(kNormal, 101);
    other.CanJump = false;
    other._Agent->areas = kAllAreas & ~kJumpArea;
    Run(8);
    EXPECT_LT(PlaceOf(other).y, 1);
    EXPECT_EQ(link->Get<NavLink>()->area, kJumpArea);
}

TEST_F(ZombieRaid, TheHulkChargesAndTheGhostStrikesBack) {
    auto& hulk = Spawn(kHulk);
    Run(0.2);
    EXPECT_EQ(hulk.Current_State_Name, "SpecialAttack");
    EXPECT_EQ(hulk._Agent->speed, 16);
    ASSERT_TRUE(RunUntil([&] { return hulk._Animator->CurrentState().Is("Attack"); }, 3));
    EXPECT_TRUE(RunUntil([&] { return hulk._Animator->CurrentState().Is("Attack00"); }, 6));
    manager->RemoveAllZombie();

    auto& ghost = Spawn(kGhost, 101);
    ASSERT_TRUE(RunUntil([&] { return ghost.Current_State_Name == "Attack"; }));
    mode->Create3rdPlayer("other", 1);
    Put(1, PlaceOf(ghost) + glm::vec3(5, 0, 0));
    const int health = ghost._MyInfo.CurHp;
    ReceivePush("SYNC_RAID_MONSTER_DAMAGE", R"({"UID":101,"AI":1,"MD":50,"MH":10,"WID":0})");
    EXPECT_EQ(ghost._MyInfo.CurHp, health);
    ASSERT_TRUE(RunUntil([&] { return ghost._Animator->CurrentState().Is("Attack"); }, 3));
    EXPECT_GT(ghost.Owner().Global().Forward().x, 0.9f);
    EXPECT_TRUE(RunUntil([&] { return ghost.Current_State_Name != "SpecialAttack"; }, 4));
}

TEST_F(ZombieRaid, TheEliteWhirlsAndHidesBehindItsShield) {
    const auto missile = Create("missile");
    missile->SetActive(false);
    missile->Add<EliteMissileScript>();
    auto& elite = Spawn<ABREliteZombie>(kElite);
    elite.Missile = missile;
    elite.SpecialAttackTime = 2;
    ASSERT_TRUE(
        RunUntil([&] { return LastRequest("UPDATE_RAID_DAMAGE").find("\"D\":8") != std::string::npos; }));
    EXPECT_TRUE(elite._Animator->CurrentState().Is("RotatingAttack"));
    Put(0, {0, 0, -45});
    EXPECT_TRUE(RunUntil([&] { return elite.SpecialAttackRange->Owner().IsActive(); }, 2));
    EXPECT_TRUE(RunUntil([&] { return elite.Current_State_Name == "Move"; }, 3));
    EXPECT_FALSE(elite.SpecialAttackRange->Owner().IsActive()) << "who comes near now is hurt by nothing";
    Put(0, PlaceOf(elite));
    EXPECT_TRUE(RunUntil([&] { return elite.Current_State_Name == "Attack"; }, 6)) << "it whirls for ever";

    // 45 % lost, two volleys fired: two more are due, one after the other.
    elite.iShooted = 2;
    elite.OnHit(0, 0, eHitBoxType::Body, 270, 330);
    EXPECT_EQ(elite.Current_State_Name, "MissileShootReady");
    EXPECT_EQ(elite.ShieldHP, 20);
    Run(0.1);
    elite.OnHit(0, 0, eHitBoxType::Body, 10, -1);
    EXPECT_EQ(elite.ShieldHP, 10);
    EXPECT_EQ(elite._MyInfo.CurHp, 330);
    EXPECT_TRUE(elite.ShieldEffect->IsActive());
    elite.OnHit(0, 0, eHitBoxType::Body, 40, -1);
    EXPECT_EQ(elite._MyInfo.CurHp, 300);
    EXPECT_FALSE(elite.ShieldEffect->IsActive());
    elite._MyInfo.CurHp = 330;
    EXPECT_TRUE(RunUntil([&] { return elite.iShooted == 4; }, 4));
    EXPECT_EQ(elite.Current_State_Name, "MissileShootReady");
    EXPECT_TRUE(RunUntil([&] { return elite.Current_State_Name == "Move"; }, 4));
    const long before = CountRequests("UPDATE_RAID_DAMAGE");
    EXPECT_TRUE(RunUntil([&] { return CountRequests("UPDATE_RAID_DAMAGE") > before; }, 3));
    stage.TakeLog();  // there are no effects here
}

TEST_F(ZombieRaid, TheRedOneRunsToWhereHeStoodAndExplodes) {
    auto& red = Spawn(kRed);
    Put(0, {0, 0, 4});
    Run(0.5);
    const glm::vec3 place(0, 0, 4);
    Put(0, {4, 0, 8});
    ASSERT_TRUE(RunUntil([&] { return CountRequests("UPDATE_RAID_MONSTER_SUICIDE") > 0; }, 5));
    EXPECT_LT(glm::distance(PlaceOf(red), place), 0.5f);
    Run(4);
    EXPECT_EQ(CountRequests("UPDATE_RAID_MONSTER_SUICIDE"), 1);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), 0);
    Put(0, {0, 0, 8});
    Run(3.1);
    ReceivePush("SYNC_RAID_MONSETER_DIE", R"({"UID":100})");
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), 1);
    stage.TakeLog();
}

TEST_F(ZombieRaid, GroupsWalkTogetherAndGoOnWithoutTheirLeader) {
    manager->RunCoroutine(manager->Round(9, 0, false));
    EXPECT_EQ(CountRequests("UPDATE_TEST_AI"), 3);
    ASSERT_EQ(manager->GetZombieDict().size(), 3u);
    const auto member = [&](int uid) {
        return dynamic_cast<ABRSamZacoZombie*>(manager->GetZombieByUID(uid).Get());
    };
    EXPECT_TRUE(member(0)->IsLeader);
    EXPECT_EQ(member(1)->LeftRight, 1);
    EXPECT_EQ(member(2)->LeftRight, 2);
    Put(0, {30, 0, -10});
    ReceivePush("SYNC_CHANGE_MONSTER_PICK", R"({"mpi":[{"UID":0,"CI":0}]})");
    Run(3);
    const glm::vec3 leader = PlaceOf(*member(0));
    EXPECT_GT(leader.x, 10);
    EXPECT_NEAR(PlaceOf(*member(1)).z - leader.z, -3, 1.5f);
    EXPECT_NEAR(PlaceOf(*member(2)).z - leader.z, 3, 1.5f);

    ReceivePush("SYNC_RAID_MONSETER_DIE", R"({"UID":0})");
    EXPECT_TRUE(member(1)->IsLeader);
    EXPECT_EQ(member(2)->MasterIDX, 1);
    EXPECT_EQ(member(2)->LeftRight, 2) << "it keeps its side";
    EXPECT_EQ(ABRSamZacoZombie::Groups().size(), 1u);
    manager->SpawnAI(50, kGroup, 0);
    EXPECT_TRUE(member(50)->IsLeader) << "the old leader takes nobody any more";
}

TEST_F(ZombieRaid, ShotsBombsAndThrownThingsAreReported) {
    auto& zombie = Spawn(kHost);
    Run(0.1);
    AttackRayResult hit;
    hit.IsHit = true;
    hit.hitLayer = zombie.Owner().FindInDescendants<HitBox>()->Owner().layer;
    hit.hitCharIndex = 100;
    EXPECT_TRUE(me->HitZombie(hit, {}));
    EXPECT_EQ(zombie._MyInfo.CurHp, 600);
    hit.hitLayer = 8;
    EXPECT_FALSE(me->HitZombie(hit, {}));
    mode->SendKnifeAttack(*mode->Get3rdPlayer(0), 0, 11, 100, 1, {0, 0, 1});
    EXPECT_NE(LastRequest("UPDATE_RAID_FIRE").find(R"("ml":[100])"), std::string::npos);
    EXPECT_NE(LastRequest("UPDATE_RAID_FIRE").find(R"("weaponIndex":11,"shotCount":1)"), std::string::npos);

    // A projectile hurts the first that it meets; a wall is nobody.
    const auto throwAt = [&](const glm::vec3& way) {
        int ends = 0;
        const auto stone = Create("stone");
        const auto flight = stone->Add<ABRZombieProjectile>();
        flight->Init({0, 2, 15}, way, 20, {flight.Get(), [&] { ++ends; }}, kHost, 100);
        Run(1.5);
        Destroy(stone);
        return ends;
    };
    EXPECT_EQ(throwAt({0, -1, 1}), 1);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), 0);
    EXPECT_EQ(throwAt({0, 0, 1}), 1);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), 1);
    EXPECT_EQ(throwAt({0, 0, -1}), 0);

    // The host throws such things, too: the room master's client reports them.
    const auto stone = Create("stone");
    stone->SetActive(false);
    stone->Add<ABRZombieProjectile>();
    dynamic_cast<ABRHostZombie&>(zombie).Projectile = stone;
    GameRoom::User master;
    master.RM = true;
    GameRoom::sData().Set(MyInfo::Instance().UKey, master);  // the last one has left
    EXPECT_TRUE(
        RunUntil([&] { return LastRequest("UPDATE_RAID_DAMAGE").find("\"D\":5,") != std::string::npos; }));

    WEAPONINFO grenade;
    grenade.fRange = 10;
    grenade.fAmmoDamage = 50;
    const glm::vec3 place = PlaceOf(zombie) + glm::vec3(5, 1, 0);
    const auto wall = Create("wall");
    wall->layer = 8;
    wall->tag = "Metal";
    wall->SetPosition(place - glm::vec3(2, 0, 0));
    wall->Add<BoxCollider>()->size = {0.5f, 10, 10};
    const long shots = CountRequests("UPDATE_RAID_FIRE");
    mode->CheckAIBomb(0, grenade, place);
    EXPECT_EQ(CountRequests("UPDATE_RAID_FIRE"), shots);
    wall->tag = "Glass";
    mode->CheckAIBomb(1, grenade, place);
    EXPECT_EQ(CountRequests("UPDATE_RAID_FIRE"), shots) << "it is somebody else's";
    mode->CheckAIBomb(0, grenade, place);
    EXPECT_EQ(CountRequests("UPDATE_RAID_FIRE"), shots + 1);
    stage.TakeLog();
}

TEST_F(ZombieRaid, SuppliesTakeTimeAndTheServerHearsOfThem) {
    stage.AddLayout(R"({"NHUDManager": {}, "children": [{"name": "bar", "NHUDProgressBar": {}}]})");
    NHUDManager::instance()->InitIalize();
    SceneObject& visitor = me->Owner();
    visitor.tag = "Player";
    visitor.SetPosition({0, 0, -30});
    visitor.Add<GamePlayerObject>();
    visitor.Add<RigidBody>()->isKinematic = true;
    visitor.Add<SphereCollider>();
    const auto crate =
        stage.AddLayout(R"({"ABRSupply": {"SupplyIndex": 7, "SupplyType": 0, "IsInfinity": false},
        "BoxCollider": {"isTrigger": true, "size": [4, 4, 4]}})");

    const auto visit = [&](double seconds) {
        visitor.SetPosition({0, 1, 0});
        Run(seconds);
        visitor.SetPosition({0, 0, -30});
        Run(0.1);
    };
    visit(9);
    Run(5);
    EXPECT_EQ(CountRequests("UPDATE_RAID_SUPPLY"), 0) << "he left too early";
    visit(10.2);
    EXPECT_EQ(CountRequests("UPDATE_RAID_SUPPLY"), 1);
    EXPECT_NE(LastRequest("UPDATE_RAID_SUPPLY").find(R"("T":0,"V":7,"V1":0)"), std::string::npos);
    EXPECT_FALSE(crate->IsActive());

    crate->SetActive(true);
    me->isUsingSpecialWeapon = true;
    visit(11);
    me->isUsingSpecialWeapon = false;
    crate->Get<ABRSupply>()->IsImmediately = true;
    EXPECT_EQ(CountRequests("UPDATE_RAID_SUPPLY"), 1);
    visit(0.1);
    EXPECT_EQ(CountRequests("UPDATE_RAID_SUPPLY"), 2);
    stage.TakeLog();
}

TEST_F(ZombieRaid, PlayersAreRankedHealedAndKilled) {
    mode->Create3rdPlayer("other", 1);
    const auto mine = mode->Get3rdPlayer(0), other = mode->Get3rdPlayer(1);
    mine->replicationData._score = 5;
    other->replicationData._score = 7;
    mode->UpdateUserRank();
    EXPECT_EQ(mode->GetUserRankABR(), (std::vector{other, mine}));
    EXPECT_EQ(mode->GetAllScore(), 12);
    ReceivePush("SYNC_USE_SUPPLY_ITEM", R"({"CI":1,"T":1,"V":80,"C":0})");
    EXPECT_EQ(other->replicationData._hp, 80);
    ReceivePush("SYNC_DIE", R"({"charIndex":1,"killerIndex":100})");
    EXPECT_TRUE(other->IsDead) << "his killer is no player";

    Spawn(kNormal);
    Spawn(kGroup, 101);
    mode->ExitWorld();
    EXPECT_TRUE(manager->GetZombieDict().empty());
    EXPECT_EQ(AIManager::CurrentRound(), 0);
    stage.TakeLog();
}

TEST_F(ZombieRaid, ReadsListsAndFindsPlaces) {
    std::vector<int> numbers;
    AIManager::StringToUniqueIntList("3,x,3", numbers, true);
    EXPECT_EQ(numbers, std::vector{3});
    AIManager::StringToUniqueIntList("3,x,3", numbers, false);
    EXPECT_EQ(numbers, (std::vector{3, 3, 3}));
    std::string text;
    AIManager::IntListToString({4, 7}, text);
    EXPECT_EQ(text, "4,7,");
    EXPECT_EQ(manager->GetMostShortPosition({0, 0, -10})->Owner().name, "one");
    EXPECT_EQ(manager->GetMostShortPosition({0, 0, -11})->Owner().name, "two");
}
