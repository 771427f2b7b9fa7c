#include "host/chat_service.h"

#include <unordered_set>

#include "engine/core/text.h"
#include "host/room.h"

using namespace engine;
using namespace QivServerCommon::ChatProtocol;

namespace host {

namespace {

enum Kind : int { kToLobby, kToRoom, kToTeam, kToClan, kWhisper, kSystem };  // the last is for us alone

constexpr std::size_t kLongestLine = 50;
// As clients hold it themselves. A bad line brings several at once.
constexpr RateLimit kLines{.burst = ChatLimit::kLines + 10,
                           .interval = ChatLimit::kSeconds / ChatLimit::kLines};

}  // namespace

ChatService::ChatService(Realm& realm, Methods& methods) : realm_(realm) {
    methods.Add(Hub::Chat, *this, &ChatService::LogIn, &ChatService::JoinRoom, &ChatService::Say);
}

ANS_LOBBY_CHAT_LOGIN ChatService::LogIn(Connection& from, const REQ_LOBBY_CHAT_LOGIN& asked) {
    SignIn(realm_.players, from, Hub::Chat, asked.UKey, asked.NN);
    return {};
}

// Who sits where is known; all that is left to say is whether it is true. Who leaves may say so here sooner
// than over his game line.
ANS_JOIN_WATING_ROOM ChatService::JoinRoom(Player& player, const REQ_JOIN_WATING_ROOM& asked) {
    constexpr int kNone = -2;
    if (asked.RN != kNone && (!player.room || asked.RN != player.room->info.RN))
        throw Refusal{eRtn_Room_Not_Your_Room};
    return {};
}

// All whom it reaches, and whoever has said it.
std::vector<PlayerPtr> ChatService::Listeners(const Player& player, const UPDATE_USER_CHAT& line) {
    std::vector<PlayerPtr> all;
    const Room* const room = player.room;
    if (line.CT == kToLobby) {
        all = realm_.players.All();
        std::erase_if(all, [](const PlayerPtr& other) { return other->room != nullptr; });
    } else if (room && (line.CT == kToRoom || line.CT == kToTeam)) {
        const Seat& own = *player.room->SeatOf(player);
        for (const Seat& seat : room->seats)
            if (line.CT == kToRoom || room->AreMates(own, seat)) all.push_back(seat.player);
    } else if (line.CT == kToClan) {
        const auto place = realm_.clans.Of(player.account.id);
        if (!place || place->grade == kWaiting) return all;
        for (const ClanPlace& member : realm_.clans.In(place->clan, false))
            if (const PlayerPtr here = realm_.players.WithId(member.account)) all.push_back(here);
    } else if (line.CT == kWhisper) {
        const auto account = realm_.accounts.FindIdByName(line.UN);
        const PlayerPtr here = account ? realm_.players.WithId(*account) : nullptr;
        if (here && here->isInLobby && here->connections[int(Hub::Chat)]) all.push_back(here);
    }
    return all;
}

// Where one reads it.
std::string ChatService::Place(const Player& player, const UPDATE_USER_CHAT& line) const {
    const bool isInRoom = player.room && (line.CT == kToRoom || line.CT == kToTeam);
    const std::int64_t number = isInRoom              ? player.room->info.RN
                                : line.CT == kWhisper ? realm_.accounts.FindIdByName(line.UN).value_or(0)
                                                      : 0;
    return std::to_string(line.CT) + " " + std::to_string(number);
}

// The sender's own screen has shown the line already.
void ChatService::Say(Player& player, const UPDATE_USER_CHAT& line) {
    constexpr int kPause = 200172, kNobody = 1759, kAway = 1760;
    if (line.CT > kWhisper || IsBlank(line._msg) || Utf16Length(line._msg) > kLongestLine) return;
    if (!realm_.MayWrite(player, kLines, "lines", Place(player, line))) return Explain(player, kPause, "1");
    const auto listeners = Listeners(player, line);
    if (line.CT == kWhisper && listeners.empty())
        return Explain(player, realm_.accounts.FindIdByName(line.UN) ? kAway : kNobody);

    SYNC_USER_CHAT said;
    said.CT = line.CT;
    said.NN = player.account.name;
    said._msg = line._msg;
    std::unordered_set<std::int64_t> blocking;
    for (const auto& [other, known] : realm_.friends.WhoKnow(player.account.id))
        if (known == Friends::State::BlockList) blocking.insert(other);
    for (const PlayerPtr& other : listeners)
        if (other.get() != &player && !blocking.contains(other->account.id)) other->Send(Hub::Chat, said);
}

// Why his line has reached nobody.
void ChatService::Explain(Player& player, int text, const std::string& about) {
    SYNC_USER_CHAT line;
    line.CT = kSystem;
    line._msg = realm_.tables.LocalisedText("#" + std::to_string(text) + " " + about, player.language);
    player.Send(Hub::Chat, line);
}

}  // namespace host
