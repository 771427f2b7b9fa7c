// Random matches: players fight, join late, leave, lose their connections and return, or don't. All clients
// in a match have to know the same about it, and every match has to end. SEEDS=500 plays 500 matches, SEED=17
// repeats one of them.
#include <algorithm>
#include <glm/geometric.hpp>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/room_protocol.h"
#include "engine/core/random.h"
#include "host/room.h"
#include "tests/host/match/simulated_client.h"
#include "tests/seeds.h"

using namespace QivServerCommon::GameProtocol;
using QivServerCommon::LobbyProtocol::ANS_JOIN_ROOM;
using QivServerCommon::LobbyProtocol::RoomUserInfo;

namespace {

// The slots below the knife, 0 to 2, hold guns. Only these are shot, dropped and picked up here,
// so that the code compares slots with kKnife.
constexpr int kKnife = 3, kGrenade = 4;  // slots

using Client = SimulatedClient;

// One match with its simulated clients. StartMatch has to be called first, then DoRandomAction any
// number of times, and FinishMatch at the end. A client goes from Away to Loading to InMatch, and
// back to Away when it leaves or is disconnected. Every choice draws from the same generator, so
// the seed decides the whole match, and one more draw somewhere changes what a known seed plays.
struct RandomMatch {
    RandomMatch(OfflineHost& host, int seed) : host(host), random(static_cast<std::uint32_t>(seed)) {
        constexpr const char* kNames[] = {"Anna",   "Bruno", "Clara", "Dora", "Emil", "Frida",
                                          "Gustav", "Hanna", "Igor",  "Jana", "Karl", "Lena"};
        // The upper limit is excluded, so there are 3 to 12 clients, as many as there are names.
        // With more than ten, some are refused.
        const int count = random.NextInt(3, 13);  // a room has ten players
        for (int i = 0; i < count; ++i) clients.push_back(std::make_unique<Client>(host, kNames[i]));
    }

    // The limit itself is excluded, so that the result can be used as an index.
    int RandomBelow(int limit) { return random.NextInt(0, limit); }
    bool Chance(float probability) { return random.NextFraction() < probability; }
    template <class List>
    auto& RandomElement(List& list) {
        // The list must not be empty, as there would be no element to refer to. Stepping with an
        // iterator lets this work for maps as well as for vectors.
        return *std::next(list.begin(), RandomBelow(static_cast<int>(list.size())));
    }

    void LogEvent(const std::string& description) {
        char time[20];
        snprintf(time, sizeof time, "%7.2f ", now);
        events.push_back(time + description);
    }
    std::string LastEvents() const {
        constexpr std::size_t kLines = 60;
        std::string text;
        // The comparison comes before the subtraction, because the sizes are unsigned. Of 75
        // events, the lines from index 15 on are shown, and of 10 events all.
        for (std::size_t i = events.size() > kLines ? events.size() - kLines : 0; i < events.size(); ++i)
            text += events[i] + "\n";
        return text;
    }

    void Wait(double seconds) {  // the clients handle messages in the meantime
        constexpr double kFrame = 0.25;
        for (const double end = now + seconds; now < end; HandleAllPushes()) {
            // The last step is shortened to end on time: 0.6 seconds are 0.25, 0.25 and 0.1. The
            // host's clock and `now` move by the same step, since later checks compare times.
            const double step = std::min(kFrame, end - now);
            host.Advance(step);
            now += step;
        }
    }

    // ---- from the room into the match ----

    void StartMatch() {
        constexpr int kModes[] = {ModeIndex_TeamDeath, ModeIndex_DeathMatch, ModeIndex_BombMatch,
                                  ModeIndex_Eliminate};
        mode = kModes[RandomBelow(4)];
        // The other players join late.
        int startingPlayers = std::max(2, RandomBelow(static_cast<int>(clients.size()) + 1));
        // The first client makes the room and is also the one that is asked for the list of rooms
        // at the end.
        Client& master = *clients[0];
        master.Call("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
        const std::string rules = R"("RN":1,"MI":63,)" + NumberField("eMI", mode) + R"(,"RO":{)" +
                                  NumberField("GK", 3 + RandomBelow(20)) + "," +
                                  NumberField("GT", 60 + RandomBelow(600)) + "," +
                                  NumberField("GRW", 1 + RandomBelow(3)) + R"(,"TC":true})";
        EXPECT_EQ(master.Call("ANS_CHANGE_WAITING_ROOM_INFO", rules), R"({"RS":0})");
        // The first refusal ends the loop, because it lowers the number that the loop counts to.
        // Clients from there on stay away and can join later.
        for (int i = 1; i < startingPlayers; ++i)
            if (TestHost::FindJsonValue(clients[i]->Call("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS") != "0")
                startingPlayers = i;
        LogEvent("mode " + std::to_string(mode) + ", " + rules);
        if (startingPlayers > 3 && Chance(0.3f))
            clients[3]->Call("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":2)");  // observes the match
        master.Call("UPDATE_GAME_START_COUNT", "\"RN\":1");
        // `crashed` equal to `end` means that no game crashes.
        const auto end = clients.begin() + startingPlayers;
        // A game may crash during the countdown.
        const auto crashed = Chance(0.2f) ? clients.begin() + RandomBelow(startingPlayers) : end;
        // The time of the loss is set directly in the host's record of this connection, and the
        // client sends no start message.
        if (crashed != end) (*crashed)->player->game.disconnectedAt = host.timers->Now();
        for (auto client = clients.begin(); client != end; ++client)
            if (client != crashed) (*client)->Call("UPDATE_GAME_START", "\"RN\":1");
        if (crashed != end) Wait(2);  // the room waits for the crashed game, too
        for (auto client = clients.begin(); client != end; ++client) {
            (*client)->player->game.pushes.clear();
            (*client)->state = Client::State::InMatch;
            // The crashed client is marked as InMatch like the others, although it sends nothing.
            // StartWithout waits until the handling of messages turns this into Away.
            if (client != crashed) (*client)->Call("UPDATE_ENTER_WORLD");
        }
        for (auto client = clients.begin(); client != end; ++client) {
            if (client == crashed) continue;
            // Players finish loading at different times, so that the server has to wait for the
            // slowest.
            if (Chance(0.3f)) Wait(random.NextFraction() * 5);
            (*client)->Call("UPDATE_LOADING_END");
        }
        HandleAllPushes();
        // The witness must be a client that is still there. At least two players start, so
        // clients[1] exists if the master has crashed.
        if (crashed != end) StartWithout(**crashed, crashed == clients.begin() ? *clients[1] : master);
    }
    // Checks that the match starts without the game that has crashed, and restarts that game.
    void StartWithout(Client& crashed, const Client& witness) {
        LogEvent(crashed.name + "'s game has crashed during the countdown");
        // The crashed game has never seen the match, so its team is taken from what the witness
        // knows. AfterDisconnect and CheckSeat need it.
        for (const auto& [index, player] : witness.view.players)
            if (player.name == crashed.name) crashed.team = player.team;
        // Ends as soon as the client is Away, or after seven seconds. The steps are short, because
        // AfterDisconnect takes the current time as that of the loss, and CheckSeat allows an
        // error of only 0.1 seconds.
        for (const double end = now + 7; now < end && crashed.state == Client::State::InMatch;) Wait(0.05);
        EXPECT_EQ(crashed.state, Client::State::Away) << "the others wait for " << crashed.name << "\n"
                                                      << LastEvents();
        // The old player has to be destroyed before another with the same name is made. A single
        // assignment would make the new one first.
        crashed.player = nullptr;
        crashed.player = std::make_unique<OfflineHost::TestPlayer>(host, crashed.name);
        AfterDisconnect(crashed);
    }

    // ---- what players do ----

    void DoRandomAction() {
        Client& client = *RandomElement(clients);
        if (client.state == Client::State::Away) return JoinRoom(client);
        if (client.state == Client::State::Loading) return FinishJoining(client);
        if (now < client.view.stalledUntil) return;
        // The limits below add up: Move has the numbers 7 to 24, which is 18 of 100. Leaving,
        // disconnecting and stalling stand in front of the check for life, so that dead players do
        // them, too.
        const int action = RandomBelow(100);
        if (action < 2) return Leave(client);
        if (action < 5) return Disconnect(client);
        if (action < 7) return StallConnection(client);
        if (!client.view.IsAlive()) return;
        if (action < 25) return Move(client);
        if (action < 35) return ChangePose(client);
        if (action < 45) return ChangeWeapon(client);
        if (action < 65) return Shoot(client);
        if (action < 70) return Stab(client);
        if (action < 75) return ThrowGrenade(client);
        if (action < 76) return FallToDeath(client);
        if (action < 77) return BreakObject(client);
        if (action < 82) return DropWeapon(client);
        if (action < 90) return PickUpWeapon(client);
        return UseBomb(client);
    }

    void Leave(Client& client) {
        // Whoever leaves on purpose gives up his place, unlike after a disconnect, so that
        // CheckSeat must not expect it to be kept.
        LogEvent(client.name + " leaves");
        client.Call("UPDATE_EXIT_WORLD");
        client.state = Client::State::Away;
        client.mayReturn = false;
        client.disconnects = 0;
    }
    void Disconnect(Client& client) {
        const bool restarts = Chance(0.5f);
        LogEvent(client.name + (restarts ? " restarts his game" : " loses his connection"));
        // The team has to be saved now, because the view is replaced when he comes back, and
        // CheckSeat compares his new team with this one.
        client.team = client.Self().team;
        client.player->game.pushes.clear();
        if (restarts) {
            // A restart makes a new player object under the same name. The other case keeps the
            // object and just closes and opens its game connection.
            client.player = nullptr;
            client.player = std::make_unique<OfflineHost::TestPlayer>(host, client.name);
        } else {
            host.hubs->OnDisconnected(client.player->game);
            host.hubs->OnConnected(client.player->game);
        }
        AfterDisconnect(client);
    }
    void AfterDisconnect(Client& client) {
        constexpr int kMaxDisconnects = 3;
        client.state = Client::State::Away;
        // The third disconnect still lets him return, the fourth doesn't. Observers have no place
        // to lose, and the first half of the condition keeps their disconnects from being counted.
        client.mayReturn = client.team != host::kObserverTeam && ++client.disconnects <= kMaxDisconnects;
        if (!client.mayReturn) client.disconnects = 0;
        client.disconnectedAt = now;
        // The first player always returns, because he checks at the end that no room is left.
        client.staysAway = &client != clients[0].get() && Chance(0.3f);
    }
    void StallConnection(Client& client) {  // unreliable messages are lost, the others arrive together later
        // Until then the client does nothing, and Difference compares nobody.
        client.view.stalledUntil = now + random.NextFloat(1, 8);
        client.player->game.isStalled = true;
        LogEvent(client.name + "'s connection stalls");
    }
    void JoinRoom(Client& client) {
        // A client that stays away doesn't even ask for the list of rooms, which CheckSeat relies
        // on for its upper limit. The others try in about one of three steps.
        if (client.staysAway || !Chance(0.3f)) return;
        host.Advance(0);  // removes the room of a match that has just ended
        // The list marks a room in which his place is kept. Then joining must not fail, while
        // others may be refused, for example because the room is full.
        const bool isInvited = client.Call("ANS_ROOM_LIST").find("\"GST\":1") != std::string::npos;
        const std::string room = client.Call("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        if (TestHost::FindJsonValue(room, "RS") != "0") {
            EXPECT_FALSE(isInvited) << client.name
                                    << " can't return, although the list of rooms offers it: " << room << "\n"
                                    << LastEvents();
            return;
        }
        CheckSeat(client, engine::FromJson<ANS_JOIN_ROOM>(room));
        // The change of teams comes after CheckSeat, which has to see the team that the server has
        // chosen. Team 2 makes him an observer.
        if (Chance(0.3f)) client.Call("UPDATE_CHANGE_TEAM", "\"RN\":1," + NumberField("TI", RandomBelow(3)));
        if (client.Call("ANS_INTRUSION_START").find("\"RS\":0") == room.npos) return;
        LogEvent(client.name + " joins the room and loads");
        client.state = Client::State::Loading;
    }
    // A new player has to get a place in the team with fewer players. Disconnected players count while the
    // others wait for them. That time isn't known exactly, so that their number has a lower and an upper
    // limit.
    void CheckSeat(const Client& client, const ANS_JOIN_ROOM& room) {
        constexpr double kWaitingTime = 60;      // seconds
        constexpr double kMaxWaitingTime = 180;  // if the player looks at the list of rooms
        int minPlayers[3] = {}, maxPlayers[3] = {}, team = 0;
        // The new player's own entry gives his team and isn't counted, so that the numbers are
        // those of the others.
        for (const auto& user : room.UL)
            if (user.NN == client.name)
                team = user.TI;
            else
                ++minPlayers[user.TI], ++maxPlayers[user.TI];
        for (const auto& other : clients) {
            // Leaves out clients without a kept place and those who are in the list already, as
            // they would be counted twice.
            if (!other->mayReturn || std::ranges::count(room.UL, other->name, &RoomUserInfo::NN) > 0)
                continue;
            const double away = now - other->disconnectedAt;
            // A comparison adds 1 or 0. After 30 seconds a player is in both numbers. After 100
            // seconds he is just in the upper one, and not even there if he stays away. Within 0.1
            // seconds of a limit, both answers are allowed.
            minPlayers[other->team] += away < kWaitingTime - 0.1;
            maxPlayers[other->team] += away < (other->staysAway ? kWaitingTime : kMaxWaitingTime) + 0.1;
        }
        // The count in the answer includes the new player unless he observes, so he is taken off
        // before the comparison.
        const int playing = team != host::kObserverTeam, others = room.RI.MC - playing;
        EXPECT_TRUE(minPlayers[0] + minPlayers[1] <= others && others <= maxPlayers[0] + maxPlayers[1])
            << others << " players are counted, but the teams have at least " << minPlayers[0] << " and "
            << minPlayers[1] << "\n"
            << LastEvents();
        // Being made an observer is right only if the room can be full. A player who returns in
        // time has to get his old team, and one without a kept place must not join a team that is
        // surely larger.
        if (!playing)
            EXPECT_GE(maxPlayers[0] + maxPlayers[1], room.RI.MMC) << client.name << " only observes\n"
                                                                  << LastEvents();
        else if (client.mayReturn && now - client.disconnectedAt < kWaitingTime - 0.1)
            EXPECT_EQ(team, client.team) << client.name << " has lost his place\n" << LastEvents();
        else if (!client.mayReturn || now - client.disconnectedAt > kMaxWaitingTime + 0.1)
            EXPECT_LE(minPlayers[team], maxPlayers[1 - team]) << client.name << " joins the larger team\n"
                                                              << LastEvents();
    }
    void FinishJoining(Client& client) {
        client.view = {};
        // The snapshot replaces what was sent during loading. The old messages are removed before
        // the call, so that those sent after the snapshot are kept and handled.
        client.player->game.pushes.clear();
        const auto match =
            engine::FromJson<ANS_INTRUSION_LOADING_END>(client.Call("ANS_INTRUSION_LOADING_END"));
        // A refused client leaves and is Away again, so that it can try once more in a later step.
        if (match.RS != 0) {
            LogEvent(client.name + " is refused");
            client.Call("UPDATE_EXIT_WORLD");
            client.state = Client::State::Away;
            return;
        }
        const std::string key = client.player->userKey;
        // His index isn't known before this answer, so he finds himself by his user key.
        const auto snapshot = std::ranges::find(match.PSIL, key, &PlayerSnapshotInfo::UKey);
        ASSERT_NE(snapshot, match.PSIL.end());
        LogEvent(client.name + " has joined as " + std::to_string(snapshot->CI));
        client.state = Client::State::InMatch;
        // His place is taken again, so CheckSeat must not count him among those who are waited
        // for. The number of disconnects isn't reset here, as it goes on if he loses his
        // connection again.
        client.mayReturn = false;
        client.view.localIndex = snapshot->CI;
        client.view.LoadSnapshot(match, now);
        client.SetWeapons(snapshot->PWI);
    }
    void Move(Client& client) {
        LogEvent(client.name + " moves");
        GoTo(client, client.Self().position + glm::vec3(random.NextFloat(-2, 2), 0, random.NextFloat(-2, 2)));
    }
    // `position` is a copy, because it may be that of a player who leaves meanwhile.
    void GoTo(Client& client, glm::vec3 position) {
        constexpr float kSpeed = 8, kStep = 0.25f;
        // Walks with 8 units per second, which is 2 in each step. A way of 5 takes three steps: 2,
        // 2 and the last 1, where he is put exactly on the target. If he dies on the way, he
        // stops, and the caller goes on.
        for (bool isThere = false; !isThere;) {
            Wait(kStep);
            if (!client.view.IsAlive()) return;
            // The reference is taken again in each step, because Wait handles messages that can
            // change the players in the view.
            glm::vec3& current = client.Self().position;
            const glm::vec3 path = position - current;
            const float length = glm::length(path);
            isThere = length <= kSpeed * kStep;
            current = isThere ? position : current + path * (kSpeed * kStep / length);
            client.Call("UPDATE_VELOCITY_ROTATION", VectorField("vPos", current));
        }
    }
    void ChangePose(Client& client) {
        client.Self().pose = RandomBelow(4);
        LogEvent(client.name + " changes to pose " + std::to_string(client.Self().pose));
        client.Call("UPDATE_PLAYER_POS_STATE", NumberField("state", client.Self().pose));
    }
    void ChangeWeapon(Client& client) {
        if (client.weaponsBySlot.empty()) return;
        const auto [slot, weapon] = RandomElement(client.weaponsBySlot);
        LogEvent(client.name + " selects weapon " + std::to_string(slot));
        client.SelectSlot(slot);
    }
    int ChooseVictim(const Client& client) {  // -1: there is nobody to attack
        // The choice depends on what this client knows. In a deathmatch everybody else is an
        // enemy, even with the same team number.
        std::vector<int> possible;
        for (const auto& [index, player] : client.view.players)
            if (player.isAlive && index != client.view.localIndex &&
                (mode == ModeIndex_DeathMatch || player.team != client.view.LocalPlayer()->team))
                possible.push_back(index);
        return possible.empty() ? -1 : RandomElement(possible);
    }
    void Shoot(Client& client) {
        const int victim = ChooseVictim(client);
        const auto gun = client.weaponsBySlot.find(client.activeSlot);
        // He needs a gun in the selected slot, so the knife and grenades end this without a
        // message.
        if (victim < 0 || gun == client.weaponsBySlot.end() || gun->first >= kKnife) return;
        LogEvent(client.name + " shoots at " + std::to_string(victim));
        // The shots aren't stopped if one of the two dies meanwhile. The server has to cope with
        // such late messages.
        for (int shot = 1 + RandomBelow(6); shot > 0; --shot, Wait(0.1))
            client.Call("UPDATE_FIRE", NumberField("weaponIndex", gun->second) +
                                           R"(,"bulletList":[{"hitNodeType":1,)" +
                                           NumberField("hitCharIndex", victim) + "}]");
    }
    void Stab(Client& client) {
        const int victim = ChooseVictim(client);
        if (victim < 0 || !client.weaponsBySlot.contains(kKnife)) return;
        if (client.activeSlot != kKnife) client.SelectSlot(kKnife);
        LogEvent(client.name + " stabs " + std::to_string(victim));
        // The knife needs the victim close by, so he walks there first. The victim can have moved
        // on by the time of the stab, which is sent in any case.
        GoTo(client, client.view.players.at(victim).position);
        client.Call("UPDATE_KNIFE_ATTACK", NumberField("weaponIndex", client.weaponsBySlot[kKnife]) +
                                               R"(,"attackType":1,"hitNodeType":1,)" +
                                               NumberField("hitCharIndex", victim));
    }
    void ThrowGrenade(Client& client) {
        const int victim = ChooseVictim(client);
        if (victim < 0 || !client.weaponsBySlot.contains(kGrenade)) return;
        LogEvent(client.name + " throws at " + std::to_string(victim));
        const std::string grenade = NumberField("weaponIndex", client.weaponsBySlot[kGrenade]);
        // The position is copied, because the victim may move or leave in the three seconds before
        // the explosion.
        const glm::vec3 position = client.view.players.at(victim).position,
                        path = position - client.Self().position;
        // Dividing by the length plus 1 avoids a division by zero if both stand on one spot, and
        // keeps the speed below kThrowForce. A distance of 4 gives four fifths of it.
        client.Call(
            "UPDATE_THROW_GRENADE",
            grenade + "," + VectorField("shotPos", client.Self().position) + "," +
                VectorField("shotVel", path * (UPDATE_THROW_GRENADE::kThrowForce / (glm::length(path) + 1))));
        Wait(3);
        // The thrower is reported as hit as well, whether he is near or not. How far both are from
        // the explosion is for the server to judge.
        for (const int index : {victim, client.view.localIndex})
            client.Call("UPDATE_HIT_GRENADE", grenade + "," + VectorField("boomPos", position) + "," +
                                                  NumberField("hitCharIndex", index));
    }
    void FallToDeath(Client& client) {
        LogEvent(client.name + " falls to his death");
        client.Call("UPDATE_SUICIDE");
    }
    void BreakObject(Client& client) {  // usually, several clients report it at once
        const int object = RandomBelow(10);
        LogEvent(client.name + " breaks object " + std::to_string(object));
        for (const auto& other : clients)
            if (other.get() == &client || (other->state == Client::State::InMatch && Chance(0.3f))) {
                // Each client that reports the object notes it itself. The others have to learn it
                // from the server, and afterwards all have to know the same broken objects.
                other->view.brokenObjects.insert(object);
                other->Call("UPDATE_BREAK_OBJECT", NumberField("ON", object));
            }
    }
    void DropWeapon(Client& client) {
        // One weapon has to be left to change to, and the selected one must be a gun that he has.
        if (client.weaponsBySlot.size() < 2 || client.activeSlot >= kKnife ||
            !client.weaponsBySlot.contains(client.activeSlot))
            return;
        const int slot = client.activeSlot;
        client.weaponsBySlot.erase(slot);
        client.activeSlot = client.weaponsBySlot.begin()->first;
        LogEvent(client.name + " drops weapon " + std::to_string(slot) + " and has " +
                 std::to_string(client.activeSlot));
        // The client changes its own view before it tells the server, so the message and the view
        // name the same new slot.
        client.Self().weapon = client.weaponsBySlot[client.activeSlot];
        client.Call("UPDATE_DROP_ITEM",
                    NumberField("SI", slot) + "," + NumberField("NEWSI", client.activeSlot) +
                        R"(,"CA":10,"MA":20,"pos":{)" + VectorField("vP", client.Self().position) + "}");
    }
    void PickUpWeapon(Client& client) {
        if (client.view.droppedItems.empty()) return;
        // Number and item are copies, because the calls below can change the list of items.
        const auto [number, item] = RandomElement(client.view.droppedItems);
        if (glm::distance(item.second, client.Self().position) > 12) return;
        const int slot = RandomBelow(3);
        if (client.weaponsBySlot.contains(slot)) {
            // DropWeapon drops the selected weapon, so the slot that is to be freed has to be
            // selected first.
            if (client.activeSlot != slot) client.SelectSlot(slot);
            DropWeapon(client);
        }
        // With fewer than three weapons he always takes the new one into his hands, otherwise in
        // half of the cases.
        const bool selects = client.weaponsBySlot.size() < 3 || Chance(0.5f);
        const auto answer = engine::FromJson<ANS_GET_DROP_ITEM>(
            client.Call("ANS_GET_DROP_ITEM", NumberField("GUID", number) + "," + NumberField("WS", slot) +
                                                 ",\"ISCW\":" + (selects ? "true" : "false")));
        LogEvent(client.name + " picks up " + std::to_string(number) +
                 (answer.RS == 0 ? "" : ", but is refused"));
        if (answer.RS != 0) return;
        // The slot and the weapon come from the answer and not from the request, because the
        // server decides both.
        client.weaponsBySlot[answer.WS] = answer.ID;
        if (!selects) return;
        client.activeSlot = answer.WS;
        client.Self().weapon = answer.ID;
    }
    void UseBomb(Client& client) {
        const auto& bomb = client.view.bomb;
        const bool attacks = client.Self().team == client.view.attackers;
        const std::string site = R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})";
        // The bomb exists in one mode only, and nothing can be done with it before or after a
        // round.
        if (mode != ModeIndex_BombMatch || !client.view.IsPlaying()) return;
        if (bomb.carrier == client.view.localIndex && Chance(0.3f)) {
            LogEvent(client.name + " drops the bomb");
            // He notes the loss himself, as Difference compares his view with that of the others.
            client.view.bomb.carrier = -1;
            client.Call("UPDATE_DROP_C4_POS", "\"Pos\":{" + VectorField("vP", client.Self().position) + "}");
        } else if (bomb.carrier == client.view.localIndex) {
            LogEvent(client.name + " plants the bomb");
            client.Call("UPDATE_START_SETUP_C4", "\"SI\":1");
            // Four seconds are meant to be long enough. After one second the end is reported too
            // early, and the server has to keep all clients in agreement then, too.
            Wait(Chance(0.7f) ? 4 : 1);
            client.Call("UPDATE_FINISH_SETUP_C4", site);
        } else if (bomb.isOnGround && attacks) {
            LogEvent(client.name + " picks up the bomb");
            client.Call("UPDATE_GET_DROP_C4");
        } else if (bomb.site != 0 && !attacks) {
            LogEvent(client.name + " defuses the bomb");
            client.Call("UPDATE_START_DEFUSE_C4", "\"SI\":1");
            // As with planting, some attempts are too short, and one of five is cancelled instead
            // of finished.
            Wait(Chance(0.7f) ? 8 : 1);
            client.Call(Chance(0.8f) ? "UPDATE_FINISH_DEFUSE_C4" : "UPDATE_CANCEL_DEFUSE_C4", "\"SI\":1");
        }
    }

    // ---- the end ----

    std::string RoomCount() const { return TestHost::FindJsonValue(clients[0]->Call("ANS_ROOM_LIST"), "RC"); }
    // Clients that are Away aren't enough, because the room is kept while the server waits for
    // disconnected players. The server is asked only if everybody is away.
    bool IsOver() const {
        return std::ranges::all_of(clients,
                                   [](const auto& client) { return client->state == Client::State::Away; }) &&
               RoomCount() == "0";
    }
    // Everybody but one player leaves. He has to be told that he has won, even if others are disconnected,
    // and no room may be left. Returns an error, or "".
    std::string FinishMatch() {
        // Longer than the 180 seconds for which CheckSeat expects a place to be kept at most, so
        // that no room may wait for anybody afterwards.
        constexpr double kMaxWaitingTime = 200;
        // The first client in the match stays. Those who are still loading leave as well. If
        // nobody is in the match, only the rooms are checked.
        Client* last = nullptr;
        for (const auto& client : clients) {
            if (client->state == Client::State::InMatch && !last)
                last = client.get();
            else if (client->state != Client::State::Away)
                Leave(*client);
        }
        Wait(kMaxWaitingTime);
        if (last && last->view.phase != MatchPhase::Over) return last->name + " waits forever";
        return RoomCount() == "0" ? "" : "a room is left";
    }

    // ---- what they see ----

    void HandleAllPushes() {
        // Handling a message can make a client send something that brings new messages to others,
        // so this goes on until a whole round finds none.
        for (bool hasNewPushes = true; hasNewPushes;) {
            hasNewPushes = false;
            // The operator evaluates its right side every time, so that each client gets its turn
            // in each round. A logical "or" would skip those behind the first one with messages.
            for (const auto& client : clients) hasNewPushes |= client->HandlePushes(now);
        }
    }
    // Compares what all clients in the match know. Returns "" if it is the same.
    std::string Difference() const {
        const auto isStalled = [this](const auto& client) { return now < client->view.stalledUntil; };
        if (std::ranges::any_of(clients, isStalled))
            return "";  // the others don't know yet what that client does
        const Client* first = nullptr;
        for (const auto& client : clients) {
            if (client->state != Client::State::InMatch) continue;
            // A room has ten players, so a team has at most five. Observers aren't counted.
            for (const int team : {0, 1})
                if (client->view.Count(team) > 5)
                    return client->name + " sees more players than a team can have";
            if (!first) {
                first = client.get();
                continue;
            }
            // Each view is compared with the first one. If all are equal to it, they are also
            // equal to each other.
            const std::string difference = ClientView::DescribeDifference(first->view, client->view, now);
            if (!difference.empty()) return first->name + " and " + client->name + ": " + difference;
        }
        return "";
    }

    OfflineHost& host;
    engine::Random random;
    // The clients are held by pointers, so references to them stay valid wherever they are stored.
    std::vector<std::unique_ptr<Client>> clients;
    int mode = 0;
    // Seconds since the match was made. Only Wait moves this clock, together with the host's.
    double now = 0;
    std::vector<std::string> events;
};

// Plays matches on the offline host. Play alternates actions and waits, and compares the clients
// in between until the match is over or the steps are used up.
struct RandomMatches : OfflineHost {
    // Returns an error, or "" if everything was right.
    static std::string Play(RandomMatch& match) {
        constexpr int kSteps = 300;
        match.StartMatch();
        for (int step = 0; step < kSteps && !match.IsOver(); ++step) {
            match.DoRandomAction();
            // Mostly short waits of up to a second, and up to 20 seconds in one of ten cases.
            if (match.Chance(0.3f)) match.Wait(match.random.NextFloat(0, match.Chance(0.1f) ? 20 : 1));
            // These rare waits can be longer than the times for which a place is kept, so that
            // players also come back too late.
            if (match.Chance(0.01f)) match.Wait(match.random.NextFloat(0, 200));
            if (match.Chance(0.3f))
                continue;  // sometimes, players act before they have received all messages
            // Views can only be compared after everybody has handled his messages, which is why
            // the branch above skips the comparison, too.
            match.HandleAllPushes();
            if (std::string difference = match.Difference(); !difference.empty()) return difference;
        }
        return match.FinishMatch();
    }
};

TEST_F(RandomMatches, EverybodySeesTheSameMatchUntilItEnds) {
    for (const int seed : Seeds(12)) {
        // Each seed gets a host that has just started, because the clients use the same names and
        // room 1 each time. The match is destroyed at the end of each round, before the next
        // start.
        Start();
        RandomMatch match(*this, seed);
        const std::string error = Play(match);
        EXPECT_EQ(error, "") << "SEED=" << seed << "\n" << match.LastEvents();
    }
}

}  // namespace
