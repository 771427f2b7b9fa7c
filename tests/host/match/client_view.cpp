/*
 * Rebuilds the state of a match from the text messages that one client receives, and describes how
 * the states of two clients differ. HandlePush splits a message into name and JSON and offers it
 * to four handlers in turn, so that one message can change several parts: SYNC_DIE marks a player
 * as dead and may also add a dropped item. A client that joins late starts from LoadSnapshot and
 * then follows the same messages. Times are stored as absolute values of the caller's clock, so
 * that all calls, including DescribeDifference, need `now` from the same clock.
 */
#include "tests/host/match/client_view.h"

#include <cmath>
#include <glm/geometric.hpp>
#include <sstream>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/round_protocol.h"

using namespace QivServerCommon::GameProtocol;

namespace {

// Stands for an end that hasn't been announced yet. std::min replaces it with the first finite
// estimate: at 100 with 60 seconds left, min(infinity, 160) is 160.
constexpr double kUnknown = std::numeric_limits<double>::infinity();

// Parses the message if it has the type of `push`.
template <class Push>
bool TryParse(std::string_view name, std::string_view json, Push& push) {
    // The handlers try many types for one message. Comparing the name first means that the JSON is
    // parsed only as the matching type.
    if (name != Push::Fields().name) return false;
    push = engine::FromJson<Push>(json);
    return true;
}

std::ostream& operator<<(std::ostream& out, const glm::vec3& position) {
    return out << position.x << "/" << position.y << "/" << position.z;
}

}  // namespace

void ClientView::HandlePush(std::string_view push, double now) {
    // Without a space, find returns npos. The name is then the whole push, and npos + 1 wraps to
    // 0, so that json is the whole push too instead of an invalid range.
    const std::size_t space = push.find(' ');
    const std::string_view name = push.substr(0, space), json = push.substr(space + 1);
    HandlePlayerPush(name, json);
    HandleItemPush(name, json, now);
    HandleBombPush(name, json, now);
    HandleRoundPush(name, json, now);
}

// Messages about players whom this client doesn't know change nothing.
ClientView::PlayerState& ClientView::FindPlayer(int index) {
    // Takes the writes meant for unknown players. It isn't in `players`, so that neither Count nor
    // DescribeDifference sees it. It keeps old values and is shared by all views, so callers may
    // write to the result but shouldn't rely on what they read from it.
    static PlayerState unknownPlayer;
    const auto player = players.find(index);
    return player == players.end() ? unknownPlayer : player->second;
}

void ClientView::HandlePlayerPush(std::string_view name, std::string_view json) {
    if (SYNC_ENTER_MY_INFO push; TryParse(name, json, push)) localIndex = push.charIndex;
    // The entry is replaced completely: counters start at 0, and the player counts as dead until
    // SYNC_RESPAWN arrives.
    if (SYNC_PLAYER_IN push; TryParse(name, json, push)) {
        const int weapon = push.equipWeaponInfos.empty() ? 0 : push.equipWeaponInfos.front().WID;
        players[push.charIndex] = {.name = push.nickName, .team = push.team, .weapon = weapon};
    }
    if (SYNC_INTRUSION_START_PLAYER_INFO push; TryParse(name, json, push)) AddPlayer(push.PSI);
    if (SYNC_PLAYER_OUT push; TryParse(name, json, push)) players.erase(push.charIndex);
    // Only the position comes from the message; health and pose get their starting values here.
    // The weapon stays as it was.
    if (SYNC_RESPAWN push; TryParse(name, json, push)) {
        PlayerState& player = FindPlayer(push.charIndex);
        player.isAlive = true;
        player.health = 100;
        player.pose = 0;
        player.position = push.vPos;
    }
    if (SYNC_VELOCITY_ROTATION push; TryParse(name, json, push))
        FindPlayer(push.charIndex).position = push.vPos;
    if (SYNC_PLAYER_POS_STATE push; TryParse(name, json, push)) FindPlayer(push.charIndex).pose = push.state;
    if (SYNC_WEAPON_INFO push; TryParse(name, json, push))
        FindPlayer(push.charIndex).weapon = push.weaponIndex;
    // Health that reaches 0 doesn't make a player dead here. That takes SYNC_DIE.
    if (SYNC_DAMAGE push; TryParse(name, json, push)) FindPlayer(push.victimCharIndex).health = push.health;
    if (SYNC_DIE push; TryParse(name, json, push)) FindPlayer(push.charIndex).isAlive = false;
    if (SYNC_USER_REPLICATION_INFO push; TryParse(name, json, push)) {
        PlayerState& player = FindPlayer(push.charIndex);
        if (push.type == Health) player.health = push.value;
        if (push.type == Kill) player.kills = push.value;
        if (push.type == Death) player.deaths = push.value;
        if (push.type == Assist) player.assists = push.value;
        if (push.type == Score) player.score = push.value;
    }
}

void ClientView::HandleItemPush(std::string_view name, std::string_view json, double now) {
    const auto addItem = [&](const DropItem& drop) {
        // RM is relative, the stored time absolute: received at 100 with RM = 20, the item expires
        // at 120.
        droppedItems[drop.GUID] = {now + drop.RM, drop.pos.vP};
    };
    // An ID of 0 means that the dead player dropped nothing.
    if (SYNC_DIE push; TryParse(name, json, push) && push.dp.ID != 0) addItem(push.dp);
    if (SYNC_DROP_ITEM push; TryParse(name, json, push)) {
        // A WID of 0 leaves the known weapon unchanged.
        if (push.WID != 0) FindPlayer(push.charIndex).weapon = push.WID;
        addItem(push.dp);
    }
    if (SYNC_REMOVE_DROP_ITEM push; TryParse(name, json, push)) droppedItems.erase(push.GUID);
    if (SYNC_BREAK_OBJECT push; TryParse(name, json, push)) brokenObjects.insert(push.ON);
    if (name == "SYNC_ROUND_START_READY") droppedItems.clear();
    // Runs with each message, whatever its type, as there is no timer. Between two messages an
    // expired item can therefore still be in the map.
    std::erase_if(droppedItems, [now](const auto& item) { return item.second.first <= now; });
}

void ClientView::HandleBombPush(std::string_view name, std::string_view json, double now) {
    // Here and below, the whole Bomb is replaced, so that fields which aren't named fall back to
    // their defaults. A carried bomb thus can't keep an old site or position.
    if (SYNC_ROUND_START_READY push; TryParse(name, json, push)) bomb = {.carrier = push.HBCI};
    if (SYNC_GET_DROP_C4 push; TryParse(name, json, push)) bomb = {.carrier = push.CI};
    if (SYNC_DROP_C4_POS push; TryParse(name, json, push))
        bomb = {.isOnGround = true, .position = push.Pos.vP};
    // The fuse replaces the end of the round without std::min, because it may burn longer than the
    // round would have lasted.
    if (SYNC_FINISH_SETUP_C4 push; TryParse(name, json, push))
        bomb = {.site = push.SI, .position = push.Pos}, endsAt = now + push.bombTime;
    if (name == "SYNC_FINISH_DEFUSE_C4") bomb = {};
    if (SYNC_ROUND_END push; TryParse(name, json, push)) bomb = {}, attackers = push.ATS;
    if (SYNC_BLASTING_MODE_STATE_INFO push; TryParse(name, json, push)) {
        const glm::vec3 position(push.PX, push.PY, push.PZ);
        // The site decides first. Without one, a negative HBCI means that nobody carries the bomb,
        // so it lies at the position. The results have the same form as those of the single
        // messages above, so that a late joiner's view can equal the others.
        if (push.BS != 0)
            bomb = {.site = push.BS, .position = position};
        else if (push.HBCI < 0)
            bomb = {.isOnGround = true, .position = position};
        else
            bomb = {.carrier = push.HBCI};
    }
}

void ClientView::HandleRoundPush(std::string_view name, std::string_view json, double now) {
    if (SYNC_GAME_REPLICATION_INFO_ALL push; TryParse(name, json, push))
        scores[0] = push.blScore, scores[1] = push.grScore;
    if (SYNC_GAME_REPLICATION_INFO push; TryParse(name, json, push)) {
        // A delayed message yields too late an end, so the earliest estimate is kept: 60 seconds
        // received at 100.4 give 160.4, and 59 received at 101.9 would give 160.9.
        if (push.type == eBombRemainTime) endsAt = std::min(endsAt, now + push.value1);
        // The type itself is the index into `scores`, which has two elements, so only 0 and 1 may
        // lie below eBombRemainTime.
        if (push.type < eBombRemainTime) scores[push.type] = push.value1;
    }
    if (SYNC_ROUND_START_READY push; TryParse(name, json, push))
        phase = MatchPhase::Ready, endsAt = now + push.waitingTime;
    // Without this reset, std::min would keep the end of the countdown, which is earlier than any
    // end of the round.
    if (name == "SYNC_ROUND_START") phase = MatchPhase::Playing, endsAt = kUnknown;
    if (name == "SYNC_WAIT_OTHER_PLAYER") phase = MatchPhase::Waiting;
    if (SYNC_ROUND_TIME push; TryParse(name, json, push) && IsPlaying())
        endsAt = std::min(endsAt, now + push.roundTime);
    if (SYNC_ROUND_END push; TryParse(name, json, push)) {
        phase = MatchPhase::RoundEnded;
        scores[0] = push.teamAScore, scores[1] = push.teamBScore;
    }
    if (SYNC_GAME_END push; TryParse(name, json, push)) {
        phase = MatchPhase::Over, winner = push.winTeam;
        scores[0] = push.teamAScore, scores[1] = push.teamBScore;
    }
}

void ClientView::AddPlayer(const PlayerSnapshotInfo& player) {
    const auto& counters = player.PRI;
    players[player.CI] = {.name = player.NN,
                          .team = player.T,
                          .health = counters.HP,
                          .kills = counters.KC,
                          .deaths = counters.DC,
                          .assists = counters.AC,
                          .score = counters.S,
                          .isAlive = !counters.DS,
                          .weapon = player.CWID,
                          .pose = player.state,
                          .position = player.vPos};
}

void ClientView::LoadSnapshot(const ANS_INTRUSION_LOADING_END& snapshot, double now) {
    players.clear();
    for (const auto& player : snapshot.PSIL) AddPlayer(player);
    scores[0] = snapshot.GSI.ATS, scores[1] = snapshot.GSI.BTS;
    attackers = snapshot.GSI.TS;
    phase = snapshot.GSI.PH;
    // While a round is being played, the end stays unknown until a message about the time arrives.
    endsAt = IsPlaying() ? kUnknown : now + snapshot.GSI.LT;
    // Objects and items are added to those already known; only the players were cleared. The bomb
    // isn't touched here.
    brokenObjects.insert(snapshot.GSI.BO.begin(), snapshot.GSI.BO.end());
    for (const DropItem& item : snapshot.GSI.DI) droppedItems[item.GUID] = {now + item.RM, item.pos.vP};
}

std::string ClientView::DescribeDifference(const ClientView& a, const ClientView& b, double now) {
    // How long the connections of both clients have been working again.
    const double secondsSinceStall = now - std::max(a.stalledUntil, b.stalledUntil);
    std::ostringstream out;
    const auto compare = [&](const std::string& what, const auto& first, const auto& second) {
        if (first != second) out << what << ": " << first << " or " << second << "; ";
    };
    const auto comparePositions = [&](const std::string& what, const glm::vec3& first,
                                      const glm::vec3& second) {
        if (glm::distance(first, second) > 0.01f) out << what << ": " << first << " or " << second << "; ";
    };
    // Clients receive whole seconds, a moment later, so that their times differ a little.
    const auto compareTimes = [&](const std::string& what, double first, double second) {
        // Two unknown ends count as equal: infinity minus infinity is NaN, and NaN > 1.3 is false.
        // One unknown end gives infinity and is reported.
        if (std::abs(first - second) > 1.3) out << what << ": " << first << " or " << second << "; ";
    };

    for (const auto& [index, player] : a.players)
        if (!b.players.contains(index)) out << player.name << " is unknown to the second client; ";
    for (const auto& [index, player] : b.players) {
        const auto found = a.players.find(index);
        if (found == a.players.end()) {
            out << player.name << " is unknown to the first client; ";
            continue;
        }
        const PlayerState& stateForA = found->second;
        const std::string& name = player.name;
        compare("the name of " + name, stateForA.name, name);
        compare(name + "'s team", stateForA.team, player.team);
        compare(name + "'s kills", stateForA.kills, player.kills);
        compare(name + "'s deaths", stateForA.deaths, player.deaths);
        compare(name + "'s assists", stateForA.assists, player.assists);
        compare(name + "'s score", stateForA.score, player.score);
        compare(name + " is alive", stateForA.isAlive, player.isAlive);
        // A difference in isAlive has been reported by now. The remaining values mean nothing for
        // a dead player.
        if (!stateForA.isAlive || !player.isAlive) continue;
        compare(name + "'s health", stateForA.health, player.health);
        compare(name + "'s weapon", stateForA.weapon, player.weapon);
        compare(name + "'s pose", stateForA.pose, player.pose);
        comparePositions(name + "'s position", stateForA.position, player.position);
    }
    for (const int team : {0, 1}) compare("score " + std::to_string(team), a.scores[team], b.scores[team]);
    compare("phase", int(a.phase), int(b.phase));
    // A client works out the end from the moment of receipt, so messages held up by a stall give a
    // wrong end until newer ones correct it. If the stall ended 3 seconds ago, the ends are
    // compared during a round but not yet during the countdown.
    if ((a.phase == MatchPhase::Ready && secondsSinceStall > 5) || (a.IsPlaying() && secondsSinceStall > 2.3))
        compareTimes("the end of the round", a.endsAt, b.endsAt);

    compare("the attacking team", a.attackers, b.attackers);
    if (a.phase == MatchPhase::Ready || a.IsPlaying()) {  // otherwise the bomb doesn't matter any more
        compare("the bomb's carrier", a.bomb.carrier, b.bomb.carrier);
        compare("the bomb's site", a.bomb.site, b.bomb.site);
        compare("the bomb on the ground", a.bomb.isOnGround, b.bomb.isOnGround);
        comparePositions("the bomb's position", a.bomb.position, b.bomb.position);
    }

    if (a.brokenObjects != b.brokenObjects) out << "different objects are broken; ";
    if (!a.IsAlive() || !b.IsAlive()) return out.str();  // dead players can't pick up anything
    if (secondsSinceStall < 20) return out.str();        // a stalled client removes dropped items later
    const auto findMissing = [&](const ClientView& first, const ClientView& second, const char* missingFor) {
        // Items with at most 1.5 seconds left are skipped, because one client may have dropped
        // them already: at 100, an item that ends at 101.2 isn't reported.
        for (const auto& [number, item] : first.droppedItems)
            if (item.first > now + 1.5 && !second.droppedItems.contains(number))
                out << "item " << number << " is unknown to the " << missingFor << " client; ";
    };
    findMissing(a, b, "second");
    findMissing(b, a, "first");
    return out.str();
}
