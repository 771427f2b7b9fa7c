// Random raids: players fight, lose their connections at any moment, close their games, return, die and are
// revived. All clients in a raid have to know the same about it. SEEDS=500 plays 500 raids, SEED=17 repeats
// one of them.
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
using engine::FromJson;
using MapTool::DataV2::MapDataElement;
using MapTool::DataV2::MapDataManager;

// The room set up in StartRaid names the same 75, and the views look up spawn points in the map
// with this number, so the two have to change together.
constexpr int kMap = 75, kFullHealth = 100;
constexpr int kMaxDisconnects = 3;  // after more of them, the others don't wait any longer
// Stands for "no end known yet". It is far above the 3600 seconds a raid may last in Play, so the
// first real time wins the std::min in HandleStagePush.
constexpr double kNoTimeLimit = 1e6;
constexpr double kClockCorrectionTime = 3;  // seconds until repeated messages have corrected a clock

std::string Json(const glm::vec3& position) {
    return engine::ToJson(QivServerCommon::BaseProtocol::float3(position));
}

// Returns the tables with a real raid map, and with monsters that die soon.
std::string TablesWithRealRaid(MapDataManager& maps) {
    // The first raid map goes two ways: into maps, where the test looks up positions, and as text
    // into the host's tables. Both sides have to read the same map, or the monster destinations
    // expected by RaidView would differ from those of the host.
    simdjson::dom::parser parser;
    const auto raidMaps = parser.load("content/tables/raid_maps.json");
    const std::string map = simdjson::minify(raidMaps["PVEMapData"].at(0));
    engine::ReadRecord(MapDataManager::Fields(), &maps, map);
    std::string monsters;
    // Each entry continues the text after "ID":, so the first one becomes
    // {"ID":1,"HP":30,"Damage":30,...}. The low health lets single shots finish a stage within the
    // time limit of a test raid.
    for (const char* kind : {"1,\"HP\":30", "2,\"HP\":20", "3,\"HP\":60", "4,\"HP\":600,\"isBoss\":1"})
        monsters += std::string(monsters.empty() ? "" : ",") + "{\"ID\":" + kind +
                    ",\"Damage\":30,\"Attack_Range\":6,\"Attack_rate\":1,\"MoveSpeed\":5}";
    std::string json = TestHost::TablesJson();
    // Replaces the text from start up to, but not including, end. The end key stays in place,
    // which is why the replacements finish with a comma. Both keys have to exist in this order;
    // without the start key, std::string::replace throws.
    const auto replace = [&](const std::string& start, const std::string& end,
                             const std::string& replacement) {
        const std::size_t begin = json.find(start);
        json.replace(begin, json.find(end, begin) - begin, replacement);
    };
    replace("\"PVEMapData\"", "\"MapAreas\"", "\"PVEMapData\":" + map + ",");
    replace("\"ZombieInfo\"", "\"ItemPieceTable\"", "\"ZombieInfo\":[" + monsters + "],");
    return json;
}

glm::vec3 PositionOf(const MapTool::SpawnPointData& point) {
    return {point._pos.x, point._pos.y, point._pos.z};
}

// ---- what a client knows ----

struct RaidView {
    struct PlayerState {
        int health = kFullHealth, kills = 0, deaths = 0, score = 0;
        glm::vec3 position{};
    };

    // A push is a name, a space and JSON. Only the first space separates them, so spaces inside
    // the JSON do no harm. The three handlers compare the name one after the other, and a name
    // that none of them knows changes nothing.
    void HandlePush(const std::string& push, double now) {
        const std::size_t space = push.find(' ');
        const std::string name = push.substr(0, space), json = push.substr(space + 1);
        HandleStagePush(name, json, now);
        HandlePlayerPush(name, json);
        HandleMonsterOrBoxPush(name, json);
    }
    // Replaces what the client knew with the state that the host sends to a returning player.
    // Afterwards Describe has to give the same text as for a client that has seen every push.
    void LoadSnapshot(const RaidSnapshotInfo& snapshot) {
        // Has to come first: Enter resets the kills, monsters and boxes to the start of the stage,
        // and would wipe out the values of the snapshot if it ran after them.
        Enter(snapshot.SID);
        isRunning = true;
        leader = snapshot.HI;
        kills = snapshot.SK;
        teamKills = snapshot.TK;
        raiders.clear();
        for (const auto& raider : snapshot.RL)
            raiders[raider.CI] = {raider.HP, raider.KC, raider.DC, raider.S, raider.vPos};
        monsters.clear();
        for (const auto& monster : snapshot.ML)
            monsters[monster.UID] = monster.HP, destinations[monster.UID] = monster.vToPos;
        boxes = {snapshot.BL.begin(), snapshot.BL.end()};
    }
    bool IsOver() const { return winner >= 0; }

    // Puts into one text what all clients must agree on. The maps and the set are sorted, so the
    // order in which messages arrived doesn't show. Player positions are left out, and the end of
    // the stage too, because CompareViews checks that with a tolerance.
    std::string Describe() const {
        std::string text =
            engine::Format("stage {0}, led by {1}, {2} of {3} kills;", stage, leader, kills, teamKills);
        for (const auto& [index, raider] : raiders)
            text += engine::Format(" raider {0}: {1} ({2} {3} {4}),", index, raider.health, raider.kills,
                                   raider.deaths, raider.score);
        for (const auto& [number, health] : monsters) {
            // Every living monster needs a destination, or at() throws. Enter and LoadSnapshot
            // therefore fill both maps together. Destinations of dead monsters may stay behind,
            // since the loop goes over the living ones.
            const glm::vec3& destination = destinations.at(number);
            // Coordinates are rounded to whole units, so 3.4 appears as 3, and tiny differences
            // between floats mostly don't count. The height isn't compared.
            text += engine::Format(" {0}: {1} to {2}/{3}", number, health, std::lround(destination.x),
                                   std::lround(destination.z));
        }
        text += "; full:";
        for (const int box : boxes) text += engine::Format(" {0}", box);
        return text;
    }

    // Shared by all views and set by the fixture's constructor. It points into the fixture's maps,
    // which have to outlive its use.
    static inline const MapDataElement* map = nullptr;
    SYNC_STAGE_LIST_INFO list;
    // The winner is -1 until SYNC_GAME_END arrives. Zero is a valid result, so IsOver tests for >=
    // 0.
    int stage = 0, leader = 0, kills = 0, teamKills = 0, winner = -1;
    double endsAt = kNoTimeLimit;  // the end of the current stage
    bool isRunning = false;
    std::map<int, PlayerState> raiders;
    std::map<int, int> monsters;            // the health of living monsters, by number
    std::map<int, glm::vec3> destinations;  // where each monster goes or stands
    std::set<int> boxes;                    // numbers of the full boxes

private:
    void HandleStagePush(const std::string& name, const std::string& json, double now) {
        if (name == "SYNC_STAGE_LIST_INFO") {
            list = FromJson<SYNC_STAGE_LIST_INFO>(json);
            leader = list.hostIndex;
            raiders.clear();
            // The mere access creates the entry, with full health and all counts at zero.
            for (const auto& user : list.ul) raiders[user.CI];
        } else if (name == "SYNC_STAGE_START_READY") {
            // Dead raiders are alive again when a stage gets ready, so their health is reset
            // without a message for each of them.
            for (auto& [index, raider] : raiders) raider.health = kFullHealth;
            Enter(FromJson<SYNC_STAGE_START_READY>(json).StartStageID);
        } else if (name == "SYNC_STAGE_START") {
            isRunning = true;
        } else if (name == "SYNC_STAGE_END") {
            // A NextStageID of 0 means that no stage follows, and the view stays in the current
            // one.
            if (const int next = FromJson<SYNC_STAGE_END>(json).NextStageID) Enter(next);
        } else if (name == "SYNC_ROUND_TIME") {
            // The message carries the remaining seconds, so one that is handled late gives an end
            // that is too late. The smallest estimate is the best: 50 s left at 10 gives 60, while
            // 48 s left, handled 4 s late at 16, gives 64 and is ignored. Enter resets the value,
            // or the end of the previous stage would win.
            endsAt = std::min(endsAt, now + FromJson<SYNC_ROUND_TIME>(json).roundTime);
        } else if (name == "SYNC_CHANGE_HOST") {
            leader = FromJson<SYNC_CHANGE_HOST>(json).CI;
        } else if (name == "SYNC_GAME_REPLICATION_INFO") {
            const auto count = FromJson<SYNC_GAME_REPLICATION_INFO>(json);
            if (count.type == eChangeATeamScore) teamKills = count.value1;
        } else if (name == "SYNC_GAME_END") {
            winner = FromJson<SYNC_GAME_END>(json).winTeam;
        }
    }
    void HandlePlayerPush(const std::string& name, const std::string& json) {
        if (name == "SYNC_PLAYER_OUT") {
            raiders.erase(FromJson<SYNC_PLAYER_OUT>(json).charIndex);
        } else if (name == "SYNC_VELOCITY_ROTATION") {
            const auto step = FromJson<SYNC_VELOCITY_ROTATION>(json);
            FindPlayer(step.charIndex).position = step.vPos;
        } else if (name == "SYNC_RESPAWN") {
            const auto back = FromJson<SYNC_RESPAWN>(json);
            FindPlayer(back.charIndex).health = kFullHealth;
            FindPlayer(back.charIndex).position = back.vPos;
        } else if (name == "SYNC_DAMAGE") {
            const auto hurt = FromJson<SYNC_DAMAGE>(json);
            FindPlayer(hurt.victimCharIndex).health = hurt.health;
        } else if (name == "SYNC_DIE") {
            FindPlayer(FromJson<SYNC_DIE>(json).charIndex).health = 0;
        } else if (name == "SYNC_USER_REPLICATION_INFO") {
            const auto count = FromJson<SYNC_USER_REPLICATION_INFO>(json);
            PlayerState& raider = FindPlayer(count.charIndex);
            if (count.type == Health) raider.health = count.value;
            if (count.type == Kill) raider.kills = count.value;
            if (count.type == Death) raider.deaths = count.value;
            if (count.type == Score) raider.score = count.value;
        }
    }
    void HandleMonsterOrBoxPush(const std::string& name, const std::string& json) {
        if (name == "SYNC_MONSTER_VELOCITY_ROTATION") {
            const auto walk = FromJson<SYNC_MONSTER_VELOCITY_ROTATION>(json);
            destinations[walk.UID] = walk.vToPos;
        } else if (name == "SYNC_MONSTER_DAMAGE") {
            const auto hit = FromJson<SYNC_MONSTER_DAMAGE>(json);
            // Without the check, damage to a monster that is already gone would add it again
            // through operator[].
            if (monsters.contains(hit.UID)) monsters[hit.UID] = hit.MH;
        } else if (name == "SYNC_MONSTER_DIE") {
            const auto die = FromJson<SYNC_MONSTER_DIE>(json);
            monsters.erase(die.UID);
            // The total is taken from the message instead of being counted here, so a client that
            // joined in the middle of a stage still agrees with the others.
            kills = die.MDC;
        } else if (name == "SYNC_STAGE_GET_ITEM") {
            const auto taken = FromJson<SYNC_STAGE_GET_ITEM>(json);
            boxes.erase(taken.UID);
            if (taken.FT == 1) FindPlayer(taken.CI).health = taken.TV;
        } else if (name == "SYNC_REMOVE_DROP_ITEM") {
            boxes.erase(FromJson<SYNC_REMOVE_DROP_ITEM>(json).GUID);
        } else if (name == "SYNC_ITEM_RESPAWN") {
            boxes.insert(FromJson<SYNC_ITEM_RESPAWN>(json).UID);
        }
    }

    PlayerState& FindPlayer(int index) { return raiders[index]; }
    // Sets the view to the beginning of a stage, as described by the stage list. The list has to
    // be known before; with an id that isn't in it, the stage has no monsters and no boxes.
    void Enter(int id) {
        stage = id;
        endsAt = kNoTimeLimit;
        kills = 0;
        monsters.clear();
        boxes.clear();
        for (const StageInfo& info : list.SI) {
            if (info.ID != id) continue;
            for (const auto& monster : info.mil) {
                monsters[monster.UID] = monster.HP;
                const auto& points = map->Find(id)->_spawnPointDataList;
                // Until a monster is told to walk, its destination is its spawn point. The point
                // is dereferenced at once, so each RP in the list must exist among the points of
                // this stage.
                destinations[monster.UID] =
                    PositionOf(*std::ranges::find(points, monster.RP, &MapTool::SpawnPointData::_index));
            }
            boxes = {info.sbil.begin(), info.sbil.end()};
        }
    }
};

// ---- the players ----

struct Raider {
    // Loading leads to InMatch, and a lost connection leads from either of them to Away. Rejoin
    // leads from Away back to Loading. Left is final: Play gives such a raider no more turns.
    enum class State { InMatch, Loading, Away, Left };

    std::string name;
    std::unique_ptr<OfflineHost::TestPlayer> player;  // null while the player is disconnected
    RaidView view;
    int index = 0;
    State state = State::InMatch;
    double until = 0;      // when the player returns, or has finished loading
    bool wasDead = false;  // when he lost his connection
    int disconnects = 0;
    double stalledUntil = 0;      // until then, the connection delivers nothing
    double clockIsRightFrom = 0;  // when repeated messages have corrected the client's clock
};

struct RandomRaids : OfflineHost {
    MapDataManager maps;
    // All chance in a raid comes from this generator, which Play seeds. An additional draw
    // anywhere changes the rest of the raid for every seed.
    engine::Random random;
    std::vector<Raider> raiders;
    // Simulated seconds since the start of the raid. Wait moves this and the host's time by the
    // same amount.
    double now = 0;

    RandomRaids() {
        // The tables have to be on disk before Start, and the call also fills maps, which the next
        // line needs. The temporary stream closes the file at the end of this statement.
        std::ofstream(folder / "host.json") << TablesWithRealRaid(maps);
        RaidView::map = maps.Find(kMap);
        Start();
    }

    bool Chance(float probability) { return random.NextFraction() < probability; }
    void Wait(double seconds) {
        Advance(seconds);
        // The time has to be updated before the pushes are handled, because SYNC_ROUND_TIME is
        // counted from it.
        now += seconds;
        HandlePushes();
    }
    void HandlePushes() {
        for (Raider& raider : raiders) {
            // Pushes for a stalled client stay in its queue. Once the stall is over, they are
            // handled together and in their order, as after a real hiccup of the connection.
            if (!raider.player || now < raider.stalledUntil) continue;
            raider.player->game.isStalled = false;
            for (const auto& push : std::exchange(raider.player->game.pushes, {}))
                raider.view.HandlePush(push, now);
        }
    }

    // Brings the players from an empty host into a loading raid. The first one makes the room, the
    // others join it, and then it is set up and started. The room is expected to have number 1,
    // and the players are expected to get their indices in the order of joining, as the views are
    // searched by raider.index.
    void StartRaid(int players, int difficulty, const std::string& name) {
        raiders.clear();
        for (int i = 0; i < players; ++i) {
            Raider& raider = raiders.emplace_back();
            raider.name = name + std::to_string(i);
            raider.index = i;
            raider.player = std::make_unique<TestPlayer>(*this, raider.name);
        }
        TestPlayer& first = *raiders.front().player;
        first.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (int i = 1; i < players; ++i) raiders[i].player->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        first.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                       R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1,"D":)" +
                           std::to_string(difficulty) + "}");
        first.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (Raider& raider : raiders) raider.player->CallGame("UPDATE_GAME_START", "\"RN\":1");
        for (Raider& raider : raiders) {
            raider.state = Raider::State::Loading;
            // The players finish loading at different times, so some may lose their connection
            // while others already wait for the start.
            raider.until = now + random.NextFloat(1, 8);
        }
        HandlePushes();
    }

    // ---- connections ----

    void Disconnect(Raider& raider) {
        // A player who is cut off again while loading after a return keeps his old wasDead. His
        // view is still empty then and would report full health: someone who died, left and
        // returned would wrongly count as alive. Such a repeated loss isn't counted as another
        // disconnect either.
        if (raider.state == Raider::State::InMatch || raider.disconnects == 0) {
            raider.wasDead = raider.view.raiders[raider.index].health == 0;
            ++raider.disconnects;
        }
        raider.player = nullptr;
        raider.state = Raider::State::Away;
        raider.until = now + random.NextFloat(0.5f, 25);
    }
    // Unlike in Disconnect, the player object stays until Rejoin replaces it. wasDead isn't
    // touched, since Play lets games crash only while they load.
    void Crash(Raider& raider) {  // the servers aren't told that the game has crashed
        raider.player->game.disconnectedAt = timers->Now();
        ++raider.disconnects;
        raider.state = Raider::State::Away;
        raider.until = now + random.NextFloat(0.5f, 25);
    }
    void Leave(Raider& raider) {
        raider.player->CallGame("UPDATE_EXIT_WORLD");
        raider.player = nullptr;
        raider.state = Raider::State::Left;
    }
    void Rejoin(Raider& raider) {
        constexpr const char* kLoading = R"({"RS":2050})";
        // The new player is created before the old one is destroyed. After a crash, the same name
        // therefore connects again while its old connection still exists.
        raider.player = std::make_unique<TestPlayer>(*this, raider.name);
        raider.stalledUntil = 0;  // only the old connection was stalled
        // Assumed until both steps succeed, so that the returns after a refusal leave the raider
        // out for good.
        raider.state = Raider::State::Left;
        // The restarted game remembers nothing. LoadSnapshot has to supply everything that the
        // others know.
        raider.view = {};
        for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START"}) {
            const std::string answer = raider.player->CallGame(step, R"("RN":1,"PW":"")");
            if (TestHost::FindJsonValue(answer, "RS") == "0") continue;
            if (answer == kLoading) {  // the match still loads, and he tries again later
                raider.player = nullptr;
                raider.state = Raider::State::Away;
                raider.until = now + 2;
                return;
            }
            // After too many disconnects the host may refuse the player, even while the raid goes
            // on.
            if (raider.disconnects > kMaxDisconnects) return;
            // Stalled clients may not know yet that the raid is over.
            for (Raider& other : raiders) other.stalledUntil = 0;
            HandlePushes();
            // Any other refusal is right only if the raid has ended, which at least one client
            // must know by now.
            EXPECT_TRUE(IsOver()) << raider.name << " can't return: " << answer;
            return;
        }
        raider.state = Raider::State::Loading;
        raider.until = now + random.NextFloat(1, 8);
        // Makes FinishLoading ask for a snapshot instead of entering like a player at the start of
        // the raid.
        raider.view.isRunning = true;  // the player joins the running raid
    }
    void FinishLoading(Raider& raider) {
        // The raid hasn't started for this client, so it reports that it is ready and learns the
        // rest from pushes. If SYNC_STAGE_START arrived while it was loading, it takes the way of
        // a returning player below.
        if (!raider.view.isRunning) {
            raider.state = Raider::State::InMatch;
            raider.player->CallGame("UPDATE_ENTER_WORLD");
            raider.player->CallGame("UPDATE_LOADING_END", "\"UT\":0");
            return;
        }
        try {
            const std::string answer = raider.player->CallGame("ANS_INTRUSION_LOADING_END");
            raider.state =
                TestHost::FindJsonValue(answer, "RS") == "0" ? Raider::State::InMatch : Raider::State::Left;
            raider.clockIsRightFrom = now + kClockCorrectionTime;
            if (raider.state == Raider::State::InMatch)
                raider.view.LoadSnapshot(FromJson<ANS_INTRUSION_LOADING_END>(answer).RSI);
        } catch (const host::RetryLater&) {  // the raid starts in a moment
            // The state is still Loading and the waiting time is over, so Play tries again in its
            // next pass.
            return;
        }
        if (raider.state != Raider::State::InMatch) return;
        // Nobody may come back to life, or die, by reconnecting: health in the snapshot must be 0
        // exactly if the player was dead when he lost his connection.
        EXPECT_EQ(raider.view.raiders[raider.index].health == 0, raider.wasDead)
            << raider.name << " doesn't return as he has left";
    }

    bool IsOver() const {
        return std::ranges::any_of(raiders, [](const Raider& raider) { return raider.view.IsOver(); });
    }
    // The raid must not be lost while a living player can still return.
    bool IsLostTooSoon() const {
        // Dead raiders aren't waited for, nor those with too many disconnects: with
        // kMaxDisconnects at 3, the third loss still counts as awaited and the fourth doesn't.
        const auto isAwaited = [](const Raider& raider) {
            return (raider.state == Raider::State::Away || raider.state == Raider::State::Loading) &&
                   !raider.wasDead && raider.disconnects <= kMaxDisconnects;
        };
        // A winner above 0 means that the raiders have lost; 0 is their victory and may come while
        // someone is away.
        return std::ranges::any_of(raiders, [](const Raider& raider) { return raider.view.winner > 0; }) &&
               std::ranges::any_of(raiders, isAwaited);
    }

    // ---- actions ----

    void Shoot(Raider& raider) {
        if (raider.view.monsters.empty()) return;
        // The upper bound of NextInt has to be exclusive, as an index equal to the size would
        // dereference end().
        const int target = std::next(raider.view.monsters.begin(),
                                     random.NextInt(0, static_cast<int>(raider.view.monsters.size())))
                               ->first;
        raider.player->CallGame(
            "UPDATE_PLAYER_ATTACK_MONSTER",
            R"("weaponIndex":1110000005,"shotCount":1,"bulletList":[{"hitCharIndex":99,"hitNodeType":1}],"ml":[)" +
                std::to_string(target) + "]");
    }
    // Moves the player towards a full box. He opens it when he is there.
    void GoToBox(Raider& raider) {
        constexpr int kFirstSupply = 1'000'000'000 + 210'000'000;  // weapons have smaller item ids
        constexpr float kStep = 8;
        const auto* stage = RaidView::map->Find(raider.view.stage);
        // A reference, so that the step is kept in the view and the next call continues from
        // there.
        glm::vec3& position = raider.view.raiders[raider.index].position;
        for (const StageInfo& info : raider.view.list.SI)
            for (const auto& box : info.bil) {
                // The list names all boxes of all stages. Those of other stages and the empty ones
                // are skipped, which leaves the first full box as the goal until a push removes it
                // from the view.
                if (info.ID != raider.view.stage || !raider.view.boxes.contains(box.UID)) continue;
                const auto& points = stage->_spawnPointDataList;
                const auto point = std::ranges::find(points, box.SP, &MapTool::SpawnPointData::_index);
                const glm::vec3 path = PositionOf(*point) - position;
                // Goes at most kStep: a box 20 away gives a factor of 0.4 and a step of 8, while
                // one 5 away gives 1 and is reached. The lower limit of 0.01 avoids a division by
                // zero when he already stands there.
                position += path * std::min(1.0f, kStep / std::max(glm::length(path), 0.01f));
                raider.player->CallGame("UPDATE_VELOCITY_ROTATION", "\"vPos\":" + Json(position));
                // path is the distance before the step, so anything up to kStep means that he has
                // just arrived.
                if (glm::length(path) > kStep) return;
                // Supplies and weapons are taken with different messages, and the item id decides
                // which one is sent.
                if (box.ID > kFirstSupply)
                    raider.player->CallGame("UPDATE_STAGE_GET_ITEM", "\"UID\":" + std::to_string(box.UID));
                else
                    raider.player->CallGame("ANS_GET_DROP_ITEM",
                                            "\"GUID\":" + std::to_string(box.UID) + ",\"WS\":0");
                return;
            }
    }
    // The leader's client moves the monsters for everyone. It sends the monster with the lowest
    // number to the place of a random raider, and only then lets it attack him. The victim may
    // also be dead or disconnected.
    void LetMonsterAttack(Raider& leader) {
        if (leader.view.monsters.empty()) return;
        const std::string monster = std::to_string(leader.view.monsters.begin()->first);
        const auto victim = std::next(leader.view.raiders.begin(),
                                      random.NextInt(0, static_cast<int>(leader.view.raiders.size())));
        const std::string position = Json(victim->second.position);
        leader.player->CallGame("UPDATE_MONSTER_VELOCITY_ROTATION", "\"UID\":" + monster + ",\"vFromPos\":" +
                                                                        position + ",\"vToPos\":" + position);
        leader.player->CallGame("UPDATE_MONSTER_ATTACK_PLAYER",
                                "\"UID\":" + monster + ",\"VI\":" + std::to_string(victim->first));
    }
    void DoRandomActions(Raider& raider) {
        if (raider.view.IsOver() || now < raider.stalledUntil) return;
        if (Chance(0.005f)) {
            raider.stalledUntil = now + random.NextFloat(1, 8);
            raider.player->game.isStalled = true;
            // Time messages that were held up give a late end of the stage, so the clock isn't
            // compared until fresh ones have had time to correct it.
            raider.clockIsRightFrom = raider.stalledUntil + kClockCorrectionTime;
        }
        // Has to end the turn, as does leaving: the player is null afterwards, and the actions
        // below use it.
        if (Chance(0.01f)) return Disconnect(raider);
        if (Chance(0.001f)) return Leave(raider);
        if (!raider.view.isRunning) return;
        // Doesn't depend on the leader's health, so the monsters go on attacking while he is dead.
        if (raider.view.leader == raider.index && Chance(0.25f)) LetMonsterAttack(raider);
        if (raider.view.raiders[raider.index].health > 0) {
            if (Chance(0.8f)) Shoot(raider);
            if (Chance(0.3f)) GoToBox(raider);
        } else if (Chance(0.05f)) {
            raider.player->CallGame("ANS_PLAYER_REVIVAL", Chance(0.9f) ? "\"UT\":1" : "\"UT\":0");
        }
    }

    // Compares each client in the match with the first one. Those who are loading or away are left
    // out, as they get their knowledge from the snapshot later.
    void CompareViews(int seed) {
        const auto isStalled = [this](const Raider& raider) { return now < raider.stalledUntil; };
        // The other clients don't know yet what a stalled one does.
        if (std::ranges::any_of(raiders, isStalled)) return;
        std::string firstDescription;
        double firstEnd = 0;
        for (const Raider& raider : raiders) {
            if (raider.state != Raider::State::InMatch || !raider.view.isRunning) continue;
            const std::string description = raider.view.Describe();
            if (firstDescription.empty()) firstDescription = description;
            ASSERT_EQ(description, firstDescription)
                << "seed " << seed << ", " << raider.name << " after " << now << " s";
            // A client whose clock isn't corrected yet is still checked for everything else above.
            if (now < raider.clockIsRightFrom) continue;
            // Zero means that no clock has been taken for comparison yet.
            if (firstEnd == 0) firstEnd = raider.view.endsAt;
            ASSERT_NEAR(raider.view.endsAt, firstEnd, 1.5)
                << "seed " << seed << ", " << raider.name << " after " << now;
        }
    }

    // Plays one raid on a freshly started host, until every raider has left or knows the result.
    // The seed is part of the player names, so raids don't share players.
    void Play(int seed) {
        random.Seed(static_cast<std::uint32_t>(seed));
        Start();
        now = 0;
        StartRaid(random.NextInt(1, 5), random.NextInt(0, 3), "Raider" + std::to_string(seed) + "n");
        const auto isOver = [](const Raider& raider) {
            return raider.state == Raider::State::Left || raider.view.IsOver();
        };
        while (!std::ranges::all_of(raiders, isOver)) {
            // Simulated seconds, which turn a raid that hangs into a failure instead of an endless
            // loop.
            ASSERT_LT(now, 3600) << "seed " << seed << ": a raid without an end";
            for (Raider& raider : raiders) {
                if (raider.state == Raider::State::InMatch) {
                    DoRandomActions(raider);
                } else if (raider.state != Raider::State::Left && now >= raider.until) {
                    raider.state == Raider::State::Away ? Rejoin(raider) : FinishLoading(raider);
                } else if (raider.state == Raider::State::Loading && Chance(0.02f)) {
                    Chance(0.5f) ? Disconnect(raider) : Crash(raider);
                }
                // Checked after each single turn, so that a failure points to the action that
                // caused it. The ASSERTs in CompareViews leave just that method, so Play has to
                // look for their failures itself.
                HandlePushes();
                CompareViews(seed);
                if (HasFatalFailure()) return;
                ASSERT_FALSE(HasFailure() || IsLostTooSoon()) << "seed " << seed << " after " << now << " s";
            }
            Wait(random.NextFloat(0.05f, 1));
        }
        // The players belong to the current host and have to be gone before the next seed starts
        // it again.
        raiders.clear();
    }
};

TEST_F(RandomRaids, LookTheSameToAllPlayers) {
    for (const int seed : Seeds(8)) {
        Play(seed);
        // A fatal failure ends Play but not this loop; without the check, the remaining seeds
        // would run on and bury the first message.
        if (HasFatalFailure()) return;
    }
}

}  // namespace
