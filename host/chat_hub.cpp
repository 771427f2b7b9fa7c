#include "host/chat_hub.h"

#include "engine/core/text.h"
#include "host/room.h"

using namespace engine;
using namespace QivServerCommon::ChatProtocol;

namespace host {

namespace {

enum Kind : int { kToLobby, kToRoom, kToTeam, kToClan, kWhisper };  // those above are the system's own

constexpr std::size_t kLongestLine = 50;
// Faster than that nobody writes for long. A bad line brings several at once.
constexpr Allowance kLines{.atOnce = 8, .pause = 1.5};

}  // namespace

ChatHub::ChatHub(Realm& realm, Methods& methods) : realm_(realm) {
    methods.Add(Hub::Chat, *this, &ChatHub::LogIn, &ChatHub::JoinRoom, &ChatHub::Say);
}

ANS_LOBBY_CHAT_LOGIN ChatHub::LogIn(Connection& from, const REQ_LOBBY_CHAT_LOGIN& asked) {
    const PlayerPtr player = realm_.players.Inside(asked.UKey, asked.NN);
    if (!player) throw Refusal{eRtn_Req_UKey_OutUKey_Not_Same};
    realm_.players.Bind(from, Hub::Chat, player);
    return {};
}

// Who sits where is known; all that is left to say is whether it is true. Who leaves may say so here sooner
// than over his game line.
ANS_JOIN_WATING_ROOM ChatHub::JoinRoom(Player& player, const REQ_JOIN_WATING_ROOM& asked) {
    constexpr int kNone = -2;
    if (asked.RN != kNone && (!player.room || asked.RN != player.room->info.RN))
        throw Refusal{eRtn_Room_Not_Your_Room};
    return {};
}

// The sender's own screen has shown the line already.
void ChatHub::Say(Player& player, const UPDATE_USER_CHAT& line) {
    if (line.CT > kWhisper || IsBlank(line._msg) || Utf16Length(line._msg) > kLongestLine ||
        !realm_.allowances.Take(kLines, "lines of " + player.account.key))
        return;

    SYNC_USER_CHAT said;
    said.CT = line.CT;
    said.NN = player.account.name;
    said._msg = line._msg;
    const auto clanOf = [&](const Player& who) {
        const auto place = line.CT == kToClan ? realm_.clans.Of(who.account.id) : std::nullopt;
        return place && place->grade != kWaiting ? place->clan : 0;
    };
    const std::int64_t clan = clanOf(player);
    const Seat* seat = player.room ? player.room->SeatOf(player) : nullptr;
    for (const PlayerPtr& other : realm_.players.All()) {
        if (other.get() == &player) continue;
        const bool sharesRoom = player.room && other->room == player.room;
        const bool hears[] = {
            !other->room, sharesRoom, sharesRoom && player.room->SeatOf(*other)->team == seat->team,
            clan && clanOf(*other) == clan, EqualIgnoringCase(other->account.name, line.UN)};
        if (hears[line.CT] && !realm_.friends.Blocks(other->account.id, player.account.id))
            other->Tell(Hub::Chat, said);
    }
}

}  // namespace host
