// Random matches: some play, some come late, leave, lose their lines and come back, or never do. Whatever
// happens, all who are in a match see the same one, and it ends. SEEDS=500 plays 500 of them, SEED=17 that
// one again.
#include <algorithm>
#include <glm/geometric.hpp>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/room_protocol.h"
#include "engine/core/random.h"
#include "host/room.h"
#include "tests/host/match/client_view.h"
#include "tests/host/offline_host.h"
#include "tests/seeds.h"

using namespace QivServerCommon::GameProtocol;
using QivServerCommon::LobbyProtocol::ANS_JOIN_ROOM;
using QivServerCommon::LobbyProtocol::RoomUserInfo;

namespace {

constexpr int kKnife = 3, kGrenade = 4;  // slots

std::string Vector(const char* name, const glm::vec3& at) {
    return std::string("\"") + name + "\":{\"x\":" + std::to_string(at.x) + ",\"y\":" + std::to_string(at.y) +
           ",\"z\":" + std::to_string(at.z) + "}";
}
std::string Number(const char* name, int value) {
    return std::string("\"") + name + "\":" + std::to_string(value);
}

// A client without a picture: it believes what it hears, and does what a player's would.
struct Client {
    enum class State { Away, Loading, In };  // Loading: he comes late

    Client(OfflineHost& host, const std::string& name)
        : name(name), host(host), person(std::make_unique<OfflineHost::TestPlayer>(host, name)) {}

    std::string Say(const std::string& method, const std::string& fields = "\"x\":0") {
        return person->CallGame(method, fields);
    }
    bool Hears(double now) {  // whether there was anything
        if (now < view.stalledUntil) return false;
        person->game.isStalled = false;
        const auto pushes = std::exchange(person->game.pushes, {});
        for (const std::string& push : pushes) {
            if (state != State::In) continue;
            view.HandlePush(push, now);
            if (push == "SYNC_ROUND_START {}" && view.LocalPlayer()->team != host::kObserverTeam)
                EXPECT_TRUE(view.IsAlive()) << name << " was there in time";
            if (push.starts_with("SYNC_FORCED_EXIT") || view.phase == MatchPhase::Over) state = State::Away;
            if (push.starts_with("SYNC_RESPAWN ") &&
                TestHost::FindJsonValue(push, "charIndex") == std::to_string(view.me))
                Appear();
            if (push.starts_with("SYNC_PLAYER_IN ") &&
                TestHost::FindJsonValue(push, "charIndex") == std::to_string(view.me))
                Learn(engine::FromJson<SYNC_PLAYER_IN>(push.substr(push.find(' '))).equipWeaponInfos);
        }
        return !pushes.empty();
    }
    void Learn(const std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>& weapons) {
        own.clear();
        for (const auto& weapon : weapons) own[weapon.ES] = weapon.WID;
        slots = own;
    }
    void Appear() {
        slots = own;
        if (!slots.empty()) Take(slots.begin()->first);
    }
    void Take(int slot) {
        hand = slot;
        Say("UPDATE_CHANGE_WEAPON_SLOT", Number("slot", slot));
    }
    ClientView::PlayerState& Me() { return view.players.at(view.me); }

    const std::string name;
    OfflineHost& host;
    std::unique_ptr<OfflineHost::TestPlayer> person;
    State state = State::Away;
    bool isLost = false;  // his line, and he may come back …
    bool isGone = false;  // … but doesn't
    double lostAt = 0;    // … since then
    int losses = 0, team = 0;
    ClientView view;
    std::map<int, int> own, slots;  // weapons: what he brought, and what he has
    int hand = 0;
};

struct RandomMatch {
    RandomMatch(OfflineHost& host, int seed) : host(host), random(static_cast<std::uint32_t>(seed)) {
        constexpr const char* kNames[] = {"Anna",   "Bruno", "Clara", "Dora", "Emil", "Frida",
                                          "Gustav", "Hanna", "Igor",  "Jana", "Karl", "Lena"};
        const int count = random.NextInt(3, 13);  // a room has ten players
        for (int i = 0; i < count; ++i) all.push_back(std::make_unique<Client>(host, kNames[i]));
    }

    int Any(int below) { return random.NextInt(0, below); }
    bool Happens(float chance) { return random.NextFraction() < chance; }
    template <class List>
    auto& AnyOf(List& list) {
        return *std::next(list.begin(), Any(static_cast<int>(list.size())));
    }

    void Note(const std::string& what) {
        char time[20];
        snprintf(time, sizeof time, "%7.2f ", now);
        story.push_back(time + what);
    }
    std::string Story() const {
        constexpr std::size_t kLines = 60;
        std::string text;
        for (std::size_t i = story.size() > kLines ? story.size() - kLines : 0; i < story.size(); ++i)
            text += story[i] + "\n";
        return text;
    }

    void Wait(double seconds) {  // meanwhile they hear what happens
        constexpr double kFrame = 0.25;
        for (const double end = now + seconds; now < end; AllHear()) {
            const double step = std::min(kFrame, end - now);
            host.Advance(step);
            now += step;
        }
    }

    // ---- from the room into the match ----

    void Begin() {
        constexpr int kModes[] = {ModeIndex_TeamDeath, ModeIndex_DeathMatch, ModeIndex_BombMatch,
                                  ModeIndex_Eliminate};
        mode = kModes[Any(4)];
        int early = std::max(2, Any(static_cast<int>(all.size()) + 1));  // the others come late
        Client& master = *all[0];
        master.Say("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
        const std::string rules = R"("RN":1,"MI":63,)" + Number("eMI", mode) + R"(,"RO":{)" +
                                  Number("GK", 3 + Any(20)) + "," + Number("GT", 60 + Any(600)) + "," +
                                  Number("GRW", 1 + Any(3)) + R"(,"TC":true})";
        EXPECT_EQ(master.Say("ANS_CHANGE_WAITING_ROOM_INFO", rules), R"({"RS":0})");
        for (int i = 1; i < early; ++i)
            if (TestHost::FindJsonValue(all[i]->Say("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS") != "0")
                early = i;
        Note("mode " + std::to_string(mode) + ", " + rules);
        if (early > 3 && Happens(0.3f)) all[3]->Say("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":2)");  // he watches
        master.Say("UPDATE_GAME_START_COUNT", "\"RN\":1");
        const auto end = all.begin() + early;
        const auto dead = Happens(0.2f) ? all.begin() + Any(early) : end;  // his game dies in the count
        if (dead != end) (*dead)->person->game.disconnectedAt = host.timers->Now();
        for (auto one = all.begin(); one != end; ++one)
            if (one != dead) (*one)->Say("UPDATE_GAME_START", "\"RN\":1");
        if (dead != end) Wait(2);  // the room waits for him, too
        for (auto one = all.begin(); one != end; ++one) {
            (*one)->person->game.pushes.clear();
            (*one)->state = Client::State::In;
            if (one != dead) (*one)->Say("UPDATE_ENTER_WORLD");
        }
        for (auto one = all.begin(); one != end; ++one) {
            if (one == dead) continue;
            if (Happens(0.3f)) Wait(random.NextFraction() * 5);
            (*one)->Say("UPDATE_LOADING_END");
        }
        AllHear();
        if (dead != end) BeginWithout(**dead, dead == all.begin() ? *all[1] : master);
    }
    void BeginWithout(Client& dead, const Client& witness) {
        Note(dead.name + "'s game has died in the count");
        for (const auto& [index, player] : witness.view.players)
            if (player.name == dead.name) dead.team = player.team;
        for (const double end = now + 7; now < end && dead.state == Client::State::In;) Wait(0.05);
        EXPECT_EQ(dead.state, Client::State::Away) << "the others wait for " << dead.name << "\n" << Story();
        dead.person = nullptr;
        dead.person = std::make_unique<OfflineHost::TestPlayer>(host, dead.name);
        IsOut(dead);
    }

    // ---- what players do ----

    void Step() {
        Client& one = *AnyOf(all);
        if (one.state == Client::State::Away) return ComeLate(one);
        if (one.state == Client::State::Loading) return ComeIn(one);
        if (now < one.view.stalledUntil) return;
        const int what = Any(100);
        if (what < 2) return Leave(one);
        if (what < 5) return LoseLine(one);
        if (what < 7) return StandStill(one);
        if (!one.view.IsAlive()) return;
        if (what < 25) return Move(one);
        if (what < 35) return Pose(one);
        if (what < 45) return Change(one);
        if (what < 65) return Shoot(one);
        if (what < 70) return Stab(one);
        if (what < 75) return Throw(one);
        if (what < 76) return Fall(one);
        if (what < 77) return Break(one);
        if (what < 82) return Drop(one);
        if (what < 90) return PickUp(one);
        return UseBomb(one);
    }

    void Leave(Client& one) {
        Note(one.name + " leaves");
        one.Say("UPDATE_EXIT_WORLD");
        one.state = Client::State::Away;
        one.isLost = false;
        one.losses = 0;
    }
    void LoseLine(Client& one) {
        const bool anew = Happens(0.5f);
        Note(one.name + (anew ? " starts his game anew" : " loses his line"));
        one.team = one.Me().team;
        one.person->game.pushes.clear();
        if (anew) {
            one.person = nullptr;
            one.person = std::make_unique<OfflineHost::TestPlayer>(host, one.name);
        } else {
            host.hubs->OnDisconnected(one.person->game);
            host.hubs->OnConnected(one.person->game);
        }
        IsOut(one);
    }
    void IsOut(Client& one) {
        constexpr int kMostLosses = 3;
        one.state = Client::State::Away;
        one.isLost = one.team != host::kObserverTeam && ++one.losses <= kMostLosses;
        if (!one.isLost) one.losses = 0;
        one.lostAt = now;
        one.isGone = &one != all[0].get() && Happens(0.3f);  // the first one looks whether all is over
    }
    void StandStill(Client& one) {  // unreliable pushes are lost, all others come at once
        one.view.stalledUntil = now + random.NextFloat(1, 8);
        one.person->game.isStalled = true;
        Note(one.name + "'s line stands still");
    }
    void ComeLate(Client& one) {
        if (one.isGone || !Happens(0.3f)) return;
        host.Advance(0);  // the room of a match that has just ended goes
        const bool isAsked = one.Say("ANS_ROOM_LIST").find("\"GST\":1") != std::string::npos;
        const std::string room = one.Say("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        if (TestHost::FindJsonValue(room, "RS") != "0") {
            EXPECT_FALSE(isAsked) << one.name << " was asked whether he comes back: " << room << "\n"
                                  << Story();
            return;
        }
        CheckSeat(one, engine::FromJson<ANS_JOIN_ROOM>(room));
        if (Happens(0.3f)) one.Say("UPDATE_CHANGE_TEAM", "\"RN\":1," + Number("TI", Any(3)));
        if (one.Say("ANS_INTRUSION_START").find("\"RS\":0") == room.npos) return;
        Note(one.name + " comes and loads");
        one.state = Client::State::Loading;
    }
    // Where there are fewer who play or are awaited; of those the room has the number.
    void CheckSeat(const Client& one, const ANS_JOIN_ROOM& room) {
        constexpr double kAwaited = 60, kAwaitedInLobby = 180;  // seconds, the second at most
        int least[3] = {}, most[3] = {}, team = 0;
        for (const auto& user : room.UL)
            if (user.NN == one.name)
                team = user.TI;
            else
                ++least[user.TI], ++most[user.TI];
        for (const auto& other : all) {
            if (!other->isLost || std::ranges::count(room.UL, other->name, &RoomUserInfo::NN) > 0) continue;
            const double away = now - other->lostAt;
            least[other->team] += away < kAwaited - 0.1;
            most[other->team] += away < (other->isGone ? kAwaited : kAwaitedInLobby) + 0.1;
        }
        const int playing = team != host::kObserverTeam, others = room.RI.MC - playing;
        EXPECT_TRUE(least[0] + least[1] <= others && others <= most[0] + most[1])
            << others << " seem to play, not " << least[0] << " and " << least[1] << "\n"
            << Story();
        if (!playing)
            EXPECT_GE(most[0] + most[1], room.RI.MMC) << one.name << " only watches\n" << Story();
        else if (one.isLost && now - one.lostAt < kAwaited - 0.1)
            EXPECT_EQ(team, one.team) << one.name << " has lost his place\n" << Story();
        else if (!one.isLost || now - one.lostAt > kAwaitedInLobby + 0.1)
            EXPECT_LE(least[team], most[1 - team]) << one.name << " joins the stronger ones\n" << Story();
    }
    void ComeIn(Client& one) {
        one.view = {};
        one.person->game.pushes.clear();
        const auto match = engine::FromJson<ANS_INTRUSION_LOADING_END>(one.Say("ANS_INTRUSION_LOADING_END"));
        if (match.RS != 0) {
            Note(one.name + " is refused");
            one.Say("UPDATE_EXIT_WORLD");
            one.state = Client::State::Away;
            return;
        }
        const std::string key = one.person->userKey;
        const auto mine = std::ranges::find(match.PSIL, key, &PlayerSnapshotInfo::UKey);
        ASSERT_NE(mine, match.PSIL.end());
        Note(one.name + " is in, as " + std::to_string(mine->CI));
        one.state = Client::State::In;
        one.isLost = false;
        one.view.me = mine->CI;
        one.view.LoadSnapshot(match, now);
        one.Learn(mine->PWI);
    }
    void Move(Client& one) {
        Note(one.name + " moves");
        Go(one, one.Me().place + glm::vec3(random.NextFloat(-2, 2), 0, random.NextFloat(-2, 2)));
    }
    void Go(Client& one, glm::vec3 place) {  // a copy: it may be that of somebody who leaves
        constexpr float kSpeed = 8, kStep = 0.25f;
        for (bool isThere = false; !isThere;) {
            Wait(kStep);
            if (!one.view.IsAlive()) return;
            glm::vec3& mine = one.Me().place;
            const glm::vec3 way = place - mine;
            const float length = glm::length(way);
            isThere = length <= kSpeed * kStep;
            mine = isThere ? place : mine + way * (kSpeed * kStep / length);
            one.Say("UPDATE_VELOCITY_ROTATION", Vector("vPos", mine));
        }
    }
    void Pose(Client& one) {
        one.Me().pose = Any(4);
        Note(one.name + " takes pose " + std::to_string(one.Me().pose));
        one.Say("UPDATE_PLAYER_POS_STATE", Number("state", one.Me().pose));
    }
    void Change(Client& one) {
        if (one.slots.empty()) return;
        const auto [slot, weapon] = AnyOf(one.slots);
        Note(one.name + " takes weapon " + std::to_string(slot));
        one.Take(slot);
    }
    int Victim(const Client& one) {  // -1: he sees nobody to fight
        std::vector<int> possible;
        for (const auto& [index, player] : one.view.players)
            if (player.isAlive && index != one.view.me &&
                (mode == ModeIndex_DeathMatch || player.team != one.view.LocalPlayer()->team))
                possible.push_back(index);
        return possible.empty() ? -1 : AnyOf(possible);
    }
    void Shoot(Client& one) {
        const int victim = Victim(one);
        const auto gun = one.slots.find(one.hand);
        if (victim < 0 || gun == one.slots.end() || gun->first >= kKnife) return;
        Note(one.name + " shoots at " + std::to_string(victim));
        for (int shot = 1 + Any(6); shot > 0; --shot, Wait(0.1))
            one.Say("UPDATE_FIRE", Number("weaponIndex", gun->second) +
                                       R"(,"bulletList":[{"hitNodeType":1,)" +
                                       Number("hitCharIndex", victim) + "}]");
    }
    void Stab(Client& one) {
        const int victim = Victim(one);
        if (victim < 0 || !one.slots.contains(kKnife)) return;
        if (one.hand != kKnife) one.Take(kKnife);
        Note(one.name + " stabs " + std::to_string(victim));
        Go(one, one.view.players.at(victim).place);
        one.Say("UPDATE_KNIFE_ATTACK", Number("weaponIndex", one.slots[kKnife]) +
                                           R"(,"attackType":1,"hitNodeType":1,)" +
                                           Number("hitCharIndex", victim));
    }
    void Throw(Client& one) {
        const int victim = Victim(one);
        if (victim < 0 || !one.slots.contains(kGrenade)) return;
        Note(one.name + " throws at " + std::to_string(victim));
        const std::string grenade = Number("weaponIndex", one.slots[kGrenade]);
        const glm::vec3 place = one.view.players.at(victim).place, way = place - one.Me().place;
        one.Say("UPDATE_THROW_GRENADE",
                grenade + "," + Vector("shotPos", one.Me().place) + "," +
                    Vector("shotVel", way * (UPDATE_THROW_GRENADE::kThrowForce / (glm::length(way) + 1))));
        Wait(3);
        for (const int index : {victim, one.view.me})
            one.Say("UPDATE_HIT_GRENADE",
                    grenade + "," + Vector("boomPos", place) + "," + Number("hitCharIndex", index));
    }
    void Fall(Client& one) {
        Note(one.name + " falls to his death");
        one.Say("UPDATE_SUICIDE");
    }
    void Break(Client& one) {  // two see it at once, as a rule
        const int thing = Any(10);
        Note(one.name + " breaks thing " + std::to_string(thing));
        for (const auto& each : all)
            if (each.get() == &one || (each->state == Client::State::In && Happens(0.3f))) {
                each->view.brokenObjects.insert(thing);
                each->Say("UPDATE_BREAK_OBJECT", Number("ON", thing));
            }
    }
    void Drop(Client& one) {
        if (one.slots.size() < 2 || one.hand >= kKnife || !one.slots.contains(one.hand)) return;
        const int slot = one.hand;
        one.slots.erase(slot);
        one.hand = one.slots.begin()->first;
        Note(one.name + " drops weapon " + std::to_string(slot) + " and has " + std::to_string(one.hand));
        one.Me().weapon = one.slots[one.hand];
        one.Say("UPDATE_DROP_ITEM", Number("SI", slot) + "," + Number("NEWSI", one.hand) +
                                        R"(,"CA":10,"MA":20,"pos":{)" + Vector("vP", one.Me().place) + "}");
    }
    void PickUp(Client& one) {
        if (one.view.droppedItems.empty()) return;
        const auto [number, thing] = AnyOf(one.view.droppedItems);
        if (glm::distance(thing.second, one.Me().place) > 12) return;
        const int slot = Any(3);
        if (one.slots.contains(slot)) {
            if (one.hand != slot) one.Take(slot);
            Drop(one);
        }
        const bool takes = one.slots.size() < 3 || Happens(0.5f);
        const auto got = engine::FromJson<ANS_GET_DROP_ITEM>(one.Say(
            "ANS_GET_DROP_ITEM",
            Number("GUID", number) + "," + Number("WS", slot) + ",\"ISCW\":" + (takes ? "true" : "false")));
        Note(one.name + " picks up " + std::to_string(number) + (got.RS == 0 ? "" : ", in vain"));
        if (got.RS != 0) return;
        one.slots[got.WS] = got.ID;
        if (!takes) return;
        one.hand = got.WS;
        one.Me().weapon = got.ID;
    }
    void UseBomb(Client& one) {
        const auto& bomb = one.view.bomb;
        const bool attacks = one.Me().team == one.view.attackers;
        const std::string site = R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})";
        if (mode != ModeIndex_BombMatch || !one.view.IsPlaying()) return;
        if (bomb.carrier == one.view.me && Happens(0.3f)) {
            Note(one.name + " drops the bomb");
            one.view.bomb.carrier = -1;
            one.Say("UPDATE_DROP_C4_POS", "\"Pos\":{" + Vector("vP", one.Me().place) + "}");
        } else if (bomb.carrier == one.view.me) {
            Note(one.name + " plants the bomb");
            one.Say("UPDATE_START_SETUP_C4", "\"SI\":1");
            Wait(Happens(0.7f) ? 4 : 1);
            one.Say("UPDATE_FINISH_SETUP_C4", site);
        } else if (bomb.lies && attacks) {
            Note(one.name + " takes the bomb");
            one.Say("UPDATE_GET_DROP_C4");
        } else if (bomb.site != 0 && !attacks) {
            Note(one.name + " defuses the bomb");
            one.Say("UPDATE_START_DEFUSE_C4", "\"SI\":1");
            Wait(Happens(0.7f) ? 8 : 1);
            one.Say(Happens(0.8f) ? "UPDATE_FINISH_DEFUSE_C4" : "UPDATE_CANCEL_DEFUSE_C4", "\"SI\":1");
        }
    }

    // ---- the end ----

    std::string RoomCount() const { return TestHost::FindJsonValue(all[0]->Say("ANS_ROOM_LIST"), "RC"); }
    bool IsOver() const {
        return std::ranges::all_of(all, [](const auto& one) { return one->state == Client::State::Away; }) &&
               RoomCount() == "0";
    }
    // Whoever stays alone hears that he has won, whoever else may have lost his line; and no room is left.
    std::string End() {
        constexpr double kMostPatience = 200;
        Client* last = nullptr;
        for (const auto& one : all) {
            if (one->state == Client::State::In && !last)
                last = one.get();
            else if (one->state != Client::State::Away)
                Leave(*one);
        }
        Wait(kMostPatience);
        if (last && last->view.phase != MatchPhase::Over) return last->name + " waits for ever";
        return RoomCount() == "0" ? "" : "a room is left";
    }

    // ---- what they see ----

    void AllHear() {
        for (bool goesOn = true; goesOn;) {
            goesOn = false;
            for (const auto& one : all) goesOn |= one->Hears(now);
        }
    }
    std::string Difference() const {
        const auto isStill = [this](const auto& one) { return now < one->view.stalledUntil; };
        if (std::ranges::any_of(all, isStill)) return "";  // the others wait for what he says
        const Client* first = nullptr;
        for (const auto& one : all) {
            if (one->state != Client::State::In) continue;
            for (const int team : {0, 1})
                if (one->view.Count(team) > 5) return one->name + " sees more than there is room for";
            if (!first) {
                first = one.get();
                continue;
            }
            const std::string difference = ClientView::DescribeDifference(first->view, one->view, now);
            if (!difference.empty()) return first->name + " and " + one->name + ": " + difference;
        }
        return "";
    }

    OfflineHost& host;
    engine::Random random;
    std::vector<std::unique_ptr<Client>> all;
    int mode = 0;
    double now = 0;
    std::vector<std::string> story;
};

struct RandomMatches : OfflineHost {
    // What went wrong, in words.
    static std::string Play(RandomMatch& match) {
        constexpr int kSteps = 300;
        match.Begin();
        for (int step = 0; step < kSteps && !match.IsOver(); ++step) {
            match.Step();
            if (match.Happens(0.3f)) match.Wait(match.random.NextFloat(0, match.Happens(0.1f) ? 20 : 1));
            if (match.Happens(0.01f)) match.Wait(match.random.NextFloat(0, 200));
            if (match.Happens(0.3f)) continue;  // some act before they have heard of it
            match.AllHear();
            if (std::string difference = match.Difference(); !difference.empty()) return difference;
        }
        return match.End();
    }
};

TEST_F(RandomMatches, EverybodySeesTheSameMatchUntilItEnds) {
    for (const int seed : Seeds(12)) {
        Start();
        RandomMatch match(*this, seed);
        const std::string wrong = Play(match);
        EXPECT_EQ(wrong, "") << "SEED=" << seed << "\n" << match.Story();
    }
}

}  // namespace
