// Raiders who know nothing but what they are told play random raids: their lines break at any moment, they
// close their games, come back, fall and get up. Whoever is in has to see the same raid as all others.
//
// SEEDS=500 plays many, SEED=17 repeats one.
#include <simdjson.h>

#include <cmath>
#include <glm/geometric.hpp>

#include "client/data/tables/map_data_manager.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "engine/core/files.h"
#include "engine/core/random.h"
#include "engine/core/text.h"
#include "tests/host/offline_host.h"
#include "tests/seeds.h"

namespace {

using namespace QivServerCommon::GameProtocol;
using MapTool::DataV2::MapDataElement;
using MapTool::DataV2::MapDataManager;

constexpr int kMap = 75, kFullHealth = 100;
constexpr int kMostLosses = 3;  // of a line: then nobody waits any longer
constexpr double kNoEnd = 1e6, kHealsClocks = 3;

std::string Json(const glm::vec3& place) {
    return engine::ToJson(QivServerCommon::BaseProtocol::float3(place));
}

// The real raid, with monsters that fall soon.
std::string Facts(MapDataManager& maps) {
    simdjson::dom::parser parser;
    const auto tables = parser.load("content/tables/raid_maps.json");
    const std::string map = simdjson::minify(tables["PVEMapData"].at(0));
    engine::ReadRecord(MapDataManager::Fields(), &maps, map);
    std::string monsters;
    for (const char* kind : {"1,\"HP\":30", "2,\"HP\":20", "3,\"HP\":60", "4,\"HP\":600,\"isBoss\":1"})
        monsters += std::string(monsters.empty() ? "" : ",") + "{\"ID\":" + kind +
                    ",\"Damage\":30,\"Attack_Range\":6,\"Attack_rate\":1,\"MoveSpeed\":5}";
    std::string facts = TestHost::TablesJson();
    const auto replace = [&](const std::string& from, const std::string& to, const std::string& with) {
        const std::size_t begin = facts.find(from);
        facts.replace(begin, facts.find(to, begin) - begin, with);
    };
    replace("\"PVEMapData\"", "\"MapAreas\"", "\"PVEMapData\":" + map + ",");
    replace("\"ZombieInfo\"", "\"ItemPieceTable\"", "\"ZombieInfo\":[" + monsters + "],");
    return facts;
}

glm::vec3 PlaceOf(const MapTool::SpawnPointData& point) { return {point._pos.x, point._pos.y, point._pos.z}; }

// ---- what somebody knows ----

struct ClientView {
    struct Raider {
        int health = kFullHealth, kills = 0, deaths = 0, score = 0;
        glm::vec3 place{};
    };

    void HandlePush(const std::string& push, double now) {
        const std::size_t space = push.find(' ');
        const std::string name = push.substr(0, space), json = push.substr(space + 1);
        const auto read = [&]<class Push>(Push) { return engine::FromJson<Push>(json); };
        if (name == "SYNC_STAGE_LIST_INFO") {
            list = read(SYNC_STAGE_LIST_INFO());
            leader = list.hostIndex;
            raiders.clear();
            for (const auto& user : list.ul) raiders[user.CI];
        } else if (name == "SYNC_STAGE_START_READY") {
            for (auto& [index, raider] : raiders) raider.health = kFullHealth;
            Enter(read(SYNC_STAGE_START_READY()).StartStageID);
        } else if (name == "SYNC_STAGE_START") {
            isRunning = true;
        } else if (name == "SYNC_STAGE_END") {
            if (const int next = read(SYNC_STAGE_END()).NextStageID) Enter(next);
        } else if (name == "SYNC_ROUND_TIME") {
            endsAt = std::min(endsAt, now + read(SYNC_ROUND_TIME()).roundTime);
        } else if (name == "SYNC_CHANGE_HOST") {
            leader = read(SYNC_CHANGE_HOST()).CI;
        } else if (name == "SYNC_PLAYER_OUT") {
            raiders.erase(read(SYNC_PLAYER_OUT()).charIndex);
        } else if (name == "SYNC_VELOCITY_ROTATION") {
            const auto step = read(SYNC_VELOCITY_ROTATION());
            FindPlayer(step.charIndex).place = step.vPos;
        } else if (name == "SYNC_RESPAWN") {
            const auto back = read(SYNC_RESPAWN());
            FindPlayer(back.charIndex).health = kFullHealth;
            FindPlayer(back.charIndex).place = back.vPos;
        } else if (name == "SYNC_DAMAGE") {
            const auto hurt = read(SYNC_DAMAGE());
            FindPlayer(hurt.victimCharIndex).health = hurt.health;
        } else if (name == "SYNC_DIE") {
            FindPlayer(read(SYNC_DIE()).charIndex).health = 0;
        } else if (name == "SYNC_USER_REPLICATION_INFO") {
            const auto count = read(SYNC_USER_REPLICATION_INFO());
            Raider& raider = FindPlayer(count.charIndex);
            if (count.type == Health) raider.health = count.value;
            if (count.type == Kill) raider.kills = count.value;
            if (count.type == Death) raider.deaths = count.value;
            if (count.type == Score) raider.score = count.value;
        } else if (name == "SYNC_GAME_REPLICATION_INFO") {
            const auto count = read(SYNC_GAME_REPLICATION_INFO());
            if (count.type == eChangeATeamScore) teamKills = count.value1;
        } else if (name == "SYNC_MONSTER_VELOCITY_ROTATION") {
            const auto walk = read(SYNC_MONSTER_VELOCITY_ROTATION());
            goals[walk.UID] = walk.vToPos;
        } else if (name == "SYNC_MONSTER_DAMAGE") {
            const auto hit = read(SYNC_MONSTER_DAMAGE());
            if (monsters.contains(hit.UID)) monsters[hit.UID] = hit.MH;
        } else if (name == "SYNC_MONSTER_DIE") {
            const auto die = read(SYNC_MONSTER_DIE());
            monsters.erase(die.UID);
            kills = die.MDC;
        } else if (name == "SYNC_STAGE_GET_ITEM") {
            const auto taken = read(SYNC_STAGE_GET_ITEM());
            boxes.erase(taken.UID);
            if (taken.FT == 1) FindPlayer(taken.CI).health = taken.TV;
        } else if (name == "SYNC_REMOVE_DROP_ITEM") {
            boxes.erase(read(SYNC_REMOVE_DROP_ITEM()).GUID);
        } else if (name == "SYNC_ITEM_RESPAWN") {
            boxes.insert(read(SYNC_ITEM_RESPAWN()).UID);
        } else if (name == "SYNC_GAME_END") {
            winner = read(SYNC_GAME_END()).winTeam;
        }
    }
    void LoadSnapshot(const RaidSnapshotInfo& now) {
        Enter(now.SID);
        isRunning = true;
        leader = now.HI;
        kills = now.SK;
        teamKills = now.TK;
        raiders.clear();
        for (const auto& one : now.RL) raiders[one.CI] = {one.HP, one.KC, one.DC, one.S, one.vPos};
        monsters.clear();
        for (const auto& one : now.ML) monsters[one.UID] = one.HP, goals[one.UID] = one.vToPos;
        boxes = {now.BL.begin(), now.BL.end()};
    }
    bool IsOver() const { return winner >= 0; }

    std::string Describe() const {
        std::string text =
            engine::Format("stage {0}, led by {1}, {2} of {3} kills;", stage, leader, kills, teamKills);
        for (const auto& [index, one] : raiders)
            text += engine::Format(" raider {0}: {1} ({2} {3} {4}),", index, one.health, one.kills,
                                   one.deaths, one.score);
        for (const auto& [number, health] : monsters) {
            const glm::vec3& goal = goals.at(number);
            text += engine::Format(" {0}: {1} to {2}/{3}", number, health, std::lround(goal.x),
                                   std::lround(goal.z));
        }
        text += "; full:";
        for (const int box : boxes) text += engine::Format(" {0}", box);
        return text;
    }

    static inline const MapDataElement* map = nullptr;
    SYNC_STAGE_LIST_INFO list;
    int stage = 0, leader = 0, kills = 0, teamKills = 0, winner = -1;
    double endsAt = kNoEnd;  // the stage, by its clock
    bool isRunning = false;
    std::map<int, Raider> raiders;
    std::map<int, int> monsters;     // the health of those who live here
    std::map<int, glm::vec3> goals;  // where they go, or stand
    std::set<int> boxes;             // the full ones

private:
    Raider& FindPlayer(int index) { return raiders[index]; }
    void Enter(int id) {
        stage = id;
        endsAt = kNoEnd;
        kills = 0;
        monsters.clear();
        boxes.clear();
        for (const StageInfo& one : list.SI) {
            if (one.ID != id) continue;
            for (const auto& monster : one.mil) {
                monsters[monster.UID] = monster.HP;
                const auto& points = map->Find(id)->_spawnPointDataList;
                goals[monster.UID] =
                    PlaceOf(*std::ranges::find(points, monster.RP, &MapTool::SpawnPointData::_index));
            }
            boxes = {one.sbil.begin(), one.sbil.end()};
        }
    }
};

// ---- who plays ----

struct Raider {
    enum class Is { In, Loading, Away, Gone };

    std::string name;
    std::unique_ptr<OfflineHost::TestPlayer> person;  // none while he is away
    ClientView view;
    int index = 0;
    Is is = Is::In;
    double until = 0;  // he is away, or loads
    bool lay = false;  // when his line broke
    int losses = 0;
    double isStillUntil = 0;  // his line: all that he is told comes then
    double knowsTime = 0;     // from then on
};

struct RandomRaids : OfflineHost {
    MapDataManager maps;
    engine::Random random;
    std::vector<Raider> raiders;
    double now = 0;

    RandomRaids() {
        std::ofstream(folder / "host.json") << Facts(maps);
        ClientView::map = maps.Find(kMap);
        Start();
    }

    bool Chance(float part) { return random.NextFraction() < part; }
    void Pass(double seconds) {
        Advance(seconds);
        now += seconds;
        Listen();
    }
    void Listen() {
        for (Raider& one : raiders) {
            if (!one.person || now < one.isStillUntil) continue;
            one.person->game.isStalled = false;
            for (const auto& push : std::exchange(one.person->game.pushes, {}))
                one.view.HandlePush(push, now);
        }
    }
    void Tell(Raider& one, const std::string& method, const std::string& fields) {
        one.person->CallGame(method.substr(5), fields);
    }

    void Begin(int players, int difficulty, const std::string& name) {
        raiders.clear();
        for (int i = 0; i < players; ++i) {
            Raider& one = raiders.emplace_back();
            one.name = name + std::to_string(i);
            one.index = i;
            one.person = std::make_unique<TestPlayer>(*this, one.name);
        }
        TestPlayer& first = *raiders.front().person;
        first.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (int i = 1; i < players; ++i) raiders[i].person->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        first.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                       R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1,"D":)" +
                           std::to_string(difficulty) + "}");
        first.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (Raider& one : raiders) one.person->CallGame("UPDATE_GAME_START", "\"RN\":1");
        for (Raider& one : raiders) {
            one.is = Raider::Is::Loading;
            one.until = now + random.NextFloat(1, 8);
        }
        Listen();
    }

    // ---- lines ----

    void Lose(Raider& one) {
        if (one.is == Raider::Is::In || one.losses == 0) {
            one.lay = one.view.raiders[one.index].health == 0;
            ++one.losses;
        }
        one.person = nullptr;
        one.is = Raider::Is::Away;
        one.until = now + random.NextFloat(0.5f, 25);
    }
    void Die(Raider& one) {  // his game does, and nobody hears of it
        one.person->game.disconnectedAt = timers->Now();
        ++one.losses;
        one.is = Raider::Is::Away;
        one.until = now + random.NextFloat(0.5f, 25);
    }
    void Leave(Raider& one) {
        one.person->CallGame("UPDATE_EXIT_WORLD");
        one.person = nullptr;
        one.is = Raider::Is::Gone;
    }
    void Return(Raider& one) {
        constexpr const char* kLoading = R"({"RS":2050})";
        one.person = std::make_unique<TestPlayer>(*this, one.name);
        one.isStillUntil = 0;  // that was his old line
        one.is = Raider::Is::Gone;
        one.view = {};
        for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START"}) {
            const std::string answer = one.person->CallGame(step, R"("RN":1,"PW":"")");
            if (TestHost::FindJsonValue(answer, "RS") == "0") continue;
            if (answer == kLoading) {  // he tries again
                one.person = nullptr;
                one.is = Raider::Is::Away;
                one.until = now + 2;
                return;
            }
            if (one.losses > kMostLosses) return;
            for (Raider& other : raiders) other.isStillUntil = 0;  // or his line holds back that it is over
            Listen();
            EXPECT_TRUE(IsOver()) << one.name << " can't come back: " << answer;
            return;
        }
        one.is = Raider::Is::Loading;
        one.until = now + random.NextFloat(1, 8);
        one.view.isRunning = true;  // so he comes in
    }
    void HasLoaded(Raider& one) {
        if (!one.view.isRunning) {
            one.is = Raider::Is::In;
            one.person->CallGame("UPDATE_ENTER_WORLD");
            one.person->CallGame("UPDATE_LOADING_END", "\"UT\":0");
            return;
        }
        try {
            const std::string answer = one.person->CallGame("ANS_INTRUSION_LOADING_END");
            one.is = TestHost::FindJsonValue(answer, "RS") == "0" ? Raider::Is::In : Raider::Is::Gone;
            one.knowsTime = now + kHealsClocks;
            if (one.is == Raider::Is::In)
                one.view.LoadSnapshot(engine::FromJson<ANS_INTRUSION_LOADING_END>(answer).RSI);
        } catch (const host::RetryLater&) {  // the raid begins in a moment
            return;
        }
        if (one.is != Raider::Is::In) return;
        EXPECT_EQ(one.view.raiders[one.index].health == 0, one.lay) << one.name << " is back";
    }

    bool IsOver() const {
        return std::ranges::any_of(raiders, [](const Raider& one) { return one.view.IsOver(); });
    }
    // Nobody loses while somebody who stood is on his way back.
    bool IsLostTooSoon() const {
        const auto stands = [](const Raider& one) {
            return (one.is == Raider::Is::Away || one.is == Raider::Is::Loading) && !one.lay &&
                   one.losses <= kMostLosses;
        };
        return std::ranges::any_of(raiders, [](const Raider& one) { return one.view.winner > 0; }) &&
               std::ranges::any_of(raiders, stands);
    }

    // ---- deeds ----

    void Shoot(Raider& one) {
        if (one.view.monsters.empty()) return;
        const int target = std::next(one.view.monsters.begin(),
                                     random.NextInt(0, static_cast<int>(one.view.monsters.size())))
                               ->first;
        one.person->CallGame(
            "UPDATE_PLAYER_ATTACK_MONSTER",
            R"("weaponIndex":1110000005,"shotCount":1,"bulletList":[{"hitCharIndex":99,"hitNodeType":1}],"ml":[)" +
                std::to_string(target) + "]");
    }
    void GoToABox(Raider& one) {
        const auto* stage = ClientView::map->Find(one.view.stage);
        glm::vec3& place = one.view.raiders[one.index].place;
        for (const StageInfo& info : one.view.list.SI)
            for (const auto& box : info.bil) {
                if (info.ID != one.view.stage || !one.view.boxes.contains(box.UID)) continue;
                const auto& points = stage->_spawnPointDataList;
                const auto point = std::ranges::find(points, box.SP, &MapTool::SpawnPointData::_index);
                const glm::vec3 way = PlaceOf(*point) - place;
                place += way * std::min(1.0f, 8 / std::max(glm::length(way), 0.01f));
                one.person->CallGame("UPDATE_VELOCITY_ROTATION", "\"vPos\":" + Json(place));
                if (glm::length(way) > 8) return;
                if (box.ID > 1'000'000'000 + 210'000'000)
                    one.person->CallGame("UPDATE_STAGE_GET_ITEM", "\"UID\":" + std::to_string(box.UID));
                else
                    one.person->CallGame("ANS_GET_DROP_ITEM",
                                         "\"GUID\":" + std::to_string(box.UID) + ",\"WS\":0");
                return;
            }
    }
    void LetMonstersStrike(Raider& leader) {
        if (leader.view.monsters.empty()) return;
        const std::string monster = std::to_string(leader.view.monsters.begin()->first);
        const auto victim = std::next(leader.view.raiders.begin(),
                                      random.NextInt(0, static_cast<int>(leader.view.raiders.size())));
        const std::string place = Json(victim->second.place);
        leader.person->CallGame("UPDATE_MONSTER_VELOCITY_ROTATION",
                                "\"UID\":" + monster + ",\"vFromPos\":" + place + ",\"vToPos\":" + place);
        leader.person->CallGame("UPDATE_MONSTER_ATTACK_PLAYER",
                                "\"UID\":" + monster + ",\"VI\":" + std::to_string(victim->first));
    }
    void Act(Raider& one) {
        if (one.view.IsOver() || now < one.isStillUntil) return;
        if (Chance(0.005f)) {
            one.isStillUntil = now + random.NextFloat(1, 8);
            one.person->game.isStalled = true;
            one.knowsTime = one.isStillUntil + kHealsClocks;
        }
        if (Chance(0.01f)) return Lose(one);
        if (Chance(0.001f)) return Leave(one);
        if (!one.view.isRunning) return;
        if (one.view.leader == one.index && Chance(0.25f)) LetMonstersStrike(one);
        if (one.view.raiders[one.index].health > 0) {
            if (Chance(0.8f)) Shoot(one);
            if (Chance(0.3f)) GoToABox(one);
        } else if (Chance(0.05f)) {
            one.person->CallGame("ANS_PLAYER_REVIVAL", Chance(0.9f) ? "\"UT\":1" : "\"UT\":0");
        }
    }

    void Compare(int seed) {
        const auto isStill = [this](const Raider& one) { return now < one.isStillUntil; };
        if (std::ranges::any_of(raiders, isStill)) return;  // the others wait for what he says
        std::string first;
        double ends = 0;
        for (const Raider& one : raiders) {
            if (one.is != Raider::Is::In || !one.view.isRunning) continue;
            const std::string seen = one.view.Describe();
            if (first.empty()) first = seen;
            ASSERT_EQ(seen, first) << "seed " << seed << ", " << one.name << " after " << now << " s";
            if (now < one.knowsTime) continue;
            if (ends == 0) ends = one.view.endsAt;
            ASSERT_NEAR(one.view.endsAt, ends, 1.5)
                << "seed " << seed << ", " << one.name << " after " << now;
        }
    }

    void Play(int seed) {
        random.Seed(static_cast<std::uint32_t>(seed));
        Start();
        now = 0;
        Begin(random.NextInt(1, 5), random.NextInt(0, 3), "Raider" + std::to_string(seed) + "n");
        const auto isOver = [](const Raider& one) { return one.is == Raider::Is::Gone || one.view.IsOver(); };
        while (!std::ranges::all_of(raiders, isOver)) {
            ASSERT_LT(now, 3600) << "seed " << seed << ": a raid without an end";
            for (Raider& one : raiders) {
                if (one.is == Raider::Is::In) {
                    Act(one);
                } else if (one.is != Raider::Is::Gone && now >= one.until) {
                    one.is == Raider::Is::Away ? Return(one) : HasLoaded(one);
                } else if (one.is == Raider::Is::Loading && Chance(0.02f)) {
                    Chance(0.5f) ? Lose(one) : Die(one);
                }
                Listen();
                Compare(seed);
                if (HasFatalFailure()) return;
                ASSERT_FALSE(HasFailure() || IsLostTooSoon()) << "seed " << seed << " after " << now << " s";
            }
            Pass(random.NextFloat(0.05f, 1));
        }
        raiders.clear();
    }
};

TEST_F(RandomRaids, LookTheSameToEverybodyWhateverHappens) {
    for (const int seed : Seeds(8)) {
        Play(seed);
        if (HasFatalFailure()) return;
    }
}

}  // namespace
