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

constexpr double kUnknown = std::numeric_limits<double>::infinity();

// Reads a push if it is of that kind.
template <class Push>
bool Is(std::string_view name, std::string_view json, Push& push) {
    if (name != Push::Fields().name) return false;
    push = engine::FromJson<Push>(json);
    return true;
}

std::ostream& operator<<(std::ostream& out, const glm::vec3& place) {
    return out << place.x << "/" << place.y << "/" << place.z;
}

}  // namespace

void ClientView::HandlePush(std::string_view push, double now) {
    const std::size_t space = push.find(' ');
    const std::string_view name = push.substr(0, space), json = push.substr(space + 1);
    HandlePlayerPush(name, json);
    HandleItemPush(name, json, now);
    HandleBombPush(name, json, now);
    HandleRoundPush(name, json, now);
}

// News of somebody unknown goes nowhere.
ClientView::PlayerState& ClientView::FindPlayer(int index) {
    static PlayerState nobody;
    const auto player = players.find(index);
    return player == players.end() ? nobody : player->second;
}

void ClientView::HandlePlayerPush(std::string_view name, std::string_view json) {
    if (SYNC_ENTER_MY_INFO m; Is(name, json, m)) me = m.charIndex;
    if (SYNC_PLAYER_IN m; Is(name, json, m)) {
        const int weapon = m.equipWeaponInfos.empty() ? 0 : m.equipWeaponInfos.front().WID;
        players[m.charIndex] = {.name = m.nickName, .team = m.team, .weapon = weapon};
    }
    if (SYNC_INTRUSION_START_PLAYER_INFO m; Is(name, json, m)) AddPlayer(m.PSI);
    if (SYNC_PLAYER_OUT m; Is(name, json, m)) players.erase(m.charIndex);
    if (SYNC_RESPAWN m; Is(name, json, m)) {
        PlayerState& player = FindPlayer(m.charIndex);
        player.isAlive = true;
        player.health = 100;
        player.pose = 0;
        player.place = m.vPos;
    }
    if (SYNC_VELOCITY_ROTATION m; Is(name, json, m)) FindPlayer(m.charIndex).place = m.vPos;
    if (SYNC_PLAYER_POS_STATE m; Is(name, json, m)) FindPlayer(m.charIndex).pose = m.state;
    if (SYNC_WEAPON_INFO m; Is(name, json, m)) FindPlayer(m.charIndex).weapon = m.weaponIndex;
    if (SYNC_DAMAGE m; Is(name, json, m)) FindPlayer(m.victimCharIndex).health = m.health;
    if (SYNC_DIE m; Is(name, json, m)) FindPlayer(m.charIndex).isAlive = false;
    if (SYNC_USER_REPLICATION_INFO m; Is(name, json, m)) {
        PlayerState& player = FindPlayer(m.charIndex);
        if (m.type == Health) player.health = m.value;
        if (m.type == Kill) player.kills = m.value;
        if (m.type == Death) player.deaths = m.value;
        if (m.type == Assist) player.assists = m.value;
        if (m.type == Score) player.score = m.value;
    }
}

void ClientView::HandleItemPush(std::string_view name, std::string_view json, double now) {
    const auto lies = [&](const DropItem& drop) { droppedItems[drop.GUID] = {now + drop.RM, drop.pos.vP}; };
    if (SYNC_DIE m; Is(name, json, m) && m.dp.ID != 0) lies(m.dp);
    if (SYNC_DROP_ITEM m; Is(name, json, m)) {
        if (m.WID != 0) FindPlayer(m.charIndex).weapon = m.WID;
        lies(m.dp);
    }
    if (SYNC_REMOVE_DROP_ITEM m; Is(name, json, m)) droppedItems.erase(m.GUID);
    if (SYNC_BREAK_OBJECT m; Is(name, json, m)) brokenObjects.insert(m.ON);
    if (name == "SYNC_ROUND_START_READY") droppedItems.clear();
    std::erase_if(droppedItems, [now](const auto& thing) { return thing.second.first <= now; });
}

void ClientView::HandleBombPush(std::string_view name, std::string_view json, double now) {
    if (SYNC_ROUND_START_READY m; Is(name, json, m)) bomb = {.carrier = m.HBCI};
    if (SYNC_GET_DROP_C4 m; Is(name, json, m)) bomb = {.carrier = m.CI};
    if (SYNC_DROP_C4_POS m; Is(name, json, m)) bomb = {.lies = true, .place = m.Pos.vP};
    if (SYNC_FINISH_SETUP_C4 m; Is(name, json, m))
        bomb = {.site = m.SI, .place = m.Pos}, endsAt = now + m.bombTime;
    if (name == "SYNC_FINISH_DEFUSE_C4") bomb = {};
    if (SYNC_ROUND_END m; Is(name, json, m)) bomb = {}, attackers = m.ATS;
    if (SYNC_BLASTING_MODE_STATE_INFO m; Is(name, json, m)) {
        const glm::vec3 place(m.PX, m.PY, m.PZ);
        if (m.BS != 0)
            bomb = {.site = m.BS, .place = place};
        else if (m.HBCI < 0)
            bomb = {.lies = true, .place = place};
        else
            bomb = {.carrier = m.HBCI};
    }
}

void ClientView::HandleRoundPush(std::string_view name, std::string_view json, double now) {
    if (SYNC_GAME_REPLICATION_INFO_ALL m; Is(name, json, m)) scores[0] = m.blScore, scores[1] = m.grScore;
    if (SYNC_GAME_REPLICATION_INFO m; Is(name, json, m)) {
        if (m.type == eBombRemainTime) endsAt = std::min(endsAt, now + m.value1);
        if (m.type < eBombRemainTime) scores[m.type] = m.value1;
    }
    if (SYNC_ROUND_START_READY m; Is(name, json, m)) phase = MatchPhase::Ready, endsAt = now + m.waitingTime;
    if (name == "SYNC_ROUND_START") phase = MatchPhase::Playing, endsAt = kUnknown;
    if (name == "SYNC_WAIT_OTHER_PLAYER") phase = MatchPhase::Waiting;
    if (SYNC_ROUND_TIME m; Is(name, json, m) && IsPlaying()) endsAt = std::min(endsAt, now + m.roundTime);
    if (SYNC_ROUND_END m; Is(name, json, m)) {
        phase = MatchPhase::RoundEnded;
        scores[0] = m.teamAScore, scores[1] = m.teamBScore;
    }
    if (SYNC_GAME_END m; Is(name, json, m)) {
        phase = MatchPhase::Over, winner = m.winTeam;
        scores[0] = m.teamAScore, scores[1] = m.teamBScore;
    }
}

void ClientView::AddPlayer(const PlayerSnapshotInfo& player) {
    const auto& counts = player.PRI;
    players[player.CI] = {.name = player.NN,
                          .team = player.T,
                          .health = counts.HP,
                          .kills = counts.KC,
                          .deaths = counts.DC,
                          .assists = counts.AC,
                          .score = counts.S,
                          .isAlive = !counts.DS,
                          .weapon = player.CWID,
                          .pose = player.state,
                          .place = player.vPos};
}

void ClientView::LoadSnapshot(const ANS_INTRUSION_LOADING_END& match, double now) {
    players.clear();
    for (const auto& player : match.PSIL) AddPlayer(player);
    scores[0] = match.GSI.ATS, scores[1] = match.GSI.BTS;
    attackers = match.GSI.TS;
    phase = match.GSI.PH;
    endsAt = IsPlaying() ? kUnknown : now + match.GSI.LT;
    brokenObjects.insert(match.GSI.BO.begin(), match.GSI.BO.end());
    for (const DropItem& thing : match.GSI.DI) droppedItems[thing.GUID] = {now + thing.RM, thing.pos.vP};
}

std::string ClientView::DescribeDifference(const ClientView& a, const ClientView& b, double now) {
    const double late = now - std::max(a.stalledUntil, b.stalledUntil);  // seconds after a line stood still
    std::ostringstream out;
    const auto compare = [&](const std::string& what, const auto& one, const auto& other) {
        if (one != other) out << what << ": " << one << " or " << other << "; ";
    };
    const auto near = [&](const std::string& what, const glm::vec3& one, const glm::vec3& other) {
        if (glm::distance(one, other) > 0.01f) out << what << ": " << one << " or " << other << "; ";
    };
    const auto soon = [&](const std::string& what, double one,
                          double other) {  // they hear whole seconds, a moment later
        if (std::abs(one - other) > 1.3) out << what << ": " << one << " or " << other << "; ";
    };

    for (const auto& [index, player] : a.players)
        if (!b.players.contains(index)) out << player.name << " is unknown to the second; ";
    for (const auto& [index, player] : b.players) {
        const auto found = a.players.find(index);
        if (found == a.players.end()) {
            out << player.name << " is unknown to the first; ";
            continue;
        }
        const PlayerState& same = found->second;
        const std::string& name = player.name;
        compare("the name of " + name, same.name, name);
        compare(name + "'s team", same.team, player.team);
        compare(name + "'s kills", same.kills, player.kills);
        compare(name + "'s deaths", same.deaths, player.deaths);
        compare(name + "'s assists", same.assists, player.assists);
        compare(name + "'s score", same.score, player.score);
        compare(name + " lives", same.isAlive, player.isAlive);
        if (!same.isAlive || !player.isAlive) continue;
        compare(name + "'s health", same.health, player.health);
        compare(name + "'s weapon", same.weapon, player.weapon);
        compare(name + "'s pose", same.pose, player.pose);
        near(name + "'s place", same.place, player.place);
    }
    for (const int team : {0, 1}) compare("score " + std::to_string(team), a.scores[team], b.scores[team]);
    compare("phase", int(a.phase), int(b.phase));
    if ((a.phase == MatchPhase::Ready && late > 5) || (a.IsPlaying() && late > 2.3))
        soon("the round ends", a.endsAt, b.endsAt);

    compare("who attacks", a.attackers, b.attackers);
    if (a.phase == MatchPhase::Ready || a.IsPlaying()) {  // else it counts no longer
        compare("the bomb's carrier", a.bomb.carrier, b.bomb.carrier);
        compare("it ticks at", a.bomb.site, b.bomb.site);
        compare("it lies about", a.bomb.lies, b.bomb.lies);
        near("its place", a.bomb.place, b.bomb.place);
    }

    if (a.brokenObjects != b.brokenObjects) out << "other things of the map are broken; ";
    if (!a.IsAlive() || !b.IsAlive()) return out.str();  // who is down can take nothing
    if (late < 20) return out.str();                     // what is gone goes when he wants it
    const auto lies = [&](const ClientView& one, const ClientView& other, const char* whom) {
        for (const auto& [number, thing] : one.droppedItems)
            if (thing.first > now + 1.5 && !other.droppedItems.contains(number))
                out << "thing " << number << " is unknown to the " << whom << "; ";
    };
    lies(a, b, "second");
    lies(b, a, "first");
    return out.str();
}
