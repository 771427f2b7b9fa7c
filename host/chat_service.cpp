#include "host/chat_service.h"

#include <unordered_set>

#include "engine/core/text.h"
#include "host/room.h"

using namespace engine;
using namespace QivServerCommon::ChatProtocol;

namespace host {

namespace {

// UPDATE_USER_CHAT::Type()
enum ChatType : int { kLobbyChat, kRoomChat, kTeamChat, kClanChat, kWhisper, kSystemMessage };
// Players can send all types but the last one.
bool CanPlayersSend(int chatType) { return chatType >= kLobbyChat && chatType < kSystemMessage; }

constexpr std::size_t kMaxMessageLength = 50;  // UTF-16 units
// Clients limit themselves to the same rate. The server allows a few messages more at once, because a slow
// connection can deliver several of them together.
constexpr RateLimit kChatRateLimit{.burst = ChatLimit::kMaxMessages + 10,
                                   .secondsPerUse = ChatLimit::kPeriod / ChatLimit::kMaxMessages};

// Ids of the texts that tell a player why his message wasn't sent.
constexpr int kUnknownPlayerTextId = 1759, kPlayerIsOfflineTextId = 1760;
constexpr int kTooManyMessagesTextId = 200172;  // "You can chat again in {0} s."
constexpr const char* kShownWaitingTime = "1";  // seconds; kChatRateLimit allows the next message even sooner

// Returns the account ids of all players who have blocked this one.
std::unordered_set<std::int64_t> IdsOfPlayersWhoBlocked(std::int64_t accountId, Friends& friends) {
    std::unordered_set<std::int64_t> blockers;
    for (const auto& [otherId, state] : friends.RelationsTo(accountId))
        if (state == Friends::State::BlockList) blockers.insert(otherId);
    return blockers;
}

std::vector<PlayerPtr> PlayersInLobby(const Players& players) {
    std::vector<PlayerPtr> outside = players.All();
    std::erase_if(outside, [](const PlayerPtr& player) { return player->room != nullptr; });
    return outside;
}

std::vector<PlayerPtr> PlayersInRoomOf(const Player& player) {
    std::vector<PlayerPtr> players;
    if (!player.room) return players;
    for (const Seat& seat : player.room->seats) players.push_back(seat.player);
    return players;
}

std::vector<PlayerPtr> TeammatesOf(const Player& player) {
    std::vector<PlayerPtr> team;
    if (!player.room) return team;
    const Seat& ownSeat = *player.room->SeatOf(player);
    for (const Seat& seat : player.room->seats)
        if (player.room->AreTeammates(ownSeat, seat)) team.push_back(seat.player);
    return team;
}

// Returns nobody if the player has only applied to a clan.
std::vector<PlayerPtr> OnlineClanMembers(ServerContext& server, const Player& player) {
    std::vector<PlayerPtr> members;
    const auto membership = server.clans.MembershipOf(player.account.id);
    if (!membership || membership->IsApplicant()) return members;
    for (const ClanMembership& member : server.clans.MembersOf(membership->clanId))
        if (const PlayerPtr online = server.players.FindById(member.accountId)) members.push_back(online);
    return members;
}

}  // namespace

ChatService::ChatService(ServerContext& server, Methods& methods) : server_(server) {
    methods.Add(Hub::Chat, *this, &ChatService::LogIn, &ChatService::JoinRoom, &ChatService::SendChatMessage);
}

ANS_LOBBY_CHAT_LOGIN ChatService::LogIn(Connection& connection, const REQ_LOBBY_CHAT_LOGIN& request) {
    const std::string &playerKey = request.UKey, &name = request.Nickname();
    JoinHub(server_.players, connection, Hub::Chat, playerKey, name);
    return {};
}

// Checks that the player is in the room that his client names. The server doesn't store the number, because
// it knows the room from the game hub. A client that leaves its room sends kNoRoom, sometimes before it
// leaves the room on the game hub.
ANS_JOIN_WATING_ROOM ChatService::JoinRoom(Player& player, const REQ_JOIN_WATING_ROOM& request) {
    constexpr int kNoRoom = -2;
    const int roomNumber = request.RoomNumber();
    if (roomNumber == kNoRoom) return {};
    const bool isInThatRoom = player.room && player.room->Number() == roomNumber;
    if (!isInThatRoom) throw RequestError{eRtn_Room_Not_Your_Room};
    return {};
}

// Finds the receiver of a whispered message. Returns null if no such player is online and connected to the
// chat.
PlayerPtr ChatService::FindOnlineByName(const std::string& name) {
    const auto account = server_.accounts.FindIdByName(name);
    const PlayerPtr player = account ? server_.players.FindById(*account) : nullptr;
    const bool canReceive = player && player->hasEnteredLobby && player->connections[int(Hub::Chat)];
    return canReceive ? player : nullptr;
}

// Returns the players who get a chat message, depending on its type. The sender can be among them:
// Deliver() leaves him out.
std::vector<PlayerPtr> ChatService::ReceiversOf(const Player& sender, const UPDATE_USER_CHAT& message) {
    switch (message.Type()) {
        case kLobbyChat:
            return PlayersInLobby(server_.players);
        case kRoomChat:
            return PlayersInRoomOf(sender);
        case kTeamChat:
            return TeammatesOf(sender);
        case kClanChat:
            return OnlineClanMembers(server_, sender);
        case kWhisper:
            if (const PlayerPtr receiver = FindOnlineByName(message.ReceiverName())) return {receiver};
            return {};
        default:
            return {};
    }
}

// Returns a text that identifies a message's receivers for the rate limit: the type of the chat, and the
// number of a room or player. The receivers matter because new players behind one IP address share a limit
// for messages to the same ones: see ServerContext::TryCountMessageTo().
std::string ChatService::RateLimitKeyForReceivers(const Player& sender,
                                                  const UPDATE_USER_CHAT& message) const {
    const int chatType = message.Type();
    std::int64_t number = 0;
    if (sender.room && (chatType == kRoomChat || chatType == kTeamChat))
        number = sender.room->Number();
    else if (chatType == kWhisper)
        number = server_.accounts.FindIdByName(message.ReceiverName()).value_or(0);
    return std::to_string(chatType) + " " + std::to_string(number);
}

// Sends a chat message to these players. Left out are players who have blocked the sender, and the sender
// himself, whose client has shown the message already.
void ChatService::Deliver(const Player& sender, const UPDATE_USER_CHAT& message,
                          const std::vector<PlayerPtr>& receivers) {
    const auto blockers = IdsOfPlayersWhoBlocked(sender.account.id, server_.friends);
    SYNC_USER_CHAT push;
    push.SetType(message.Type());
    push.SetSenderName(sender.account.name);
    push.SetText(message.Text());
    for (const PlayerPtr& receiver : receivers)
        if (receiver.get() != &sender && !blockers.contains(receiver->account.id))
            receiver->Send(Hub::Chat, push);
}

// Tells a player why nobody has got his whispered message: its receiver is offline or doesn't exist.
void ChatService::ReportMissingReceiver(Player& sender, const std::string& receiverName) {
    const bool receiverExists = server_.accounts.FindIdByName(receiverName).has_value();
    SendSystemMessage(sender, receiverExists ? kPlayerIsOfflineTextId : kUnknownPlayerTextId);
}

// Sends a player's chat message to its receivers. If he sends too many messages, or whispers to somebody who
// isn't there, he gets a system message instead. Invalid messages are dropped.
void ChatService::SendChatMessage(Player& sender, const UPDATE_USER_CHAT& message) {
    const std::string& text = message.Text();
    const int chatType = message.Type();
    const bool isValid = CanPlayersSend(chatType) && !IsBlank(text) && Utf16Length(text) <= kMaxMessageLength;
    if (!isValid) return;
    const bool isWithinRateLimit = server_.TryCountMessageTo(RateLimitKeyForReceivers(sender, message),
                                                             sender, kChatRateLimit, "chat messages");
    if (!isWithinRateLimit) return SendSystemMessage(sender, kTooManyMessagesTextId, kShownWaitingTime);
    const std::vector<PlayerPtr> receivers = ReceiversOf(sender, message);
    if (chatType == kWhisper && receivers.empty())
        return ReportMissingReceiver(sender, message.ReceiverName());
    Deliver(sender, message, receivers);
}

// Tells a player why his message wasn't sent. `argument` is inserted into the text.
void ChatService::SendSystemMessage(Player& player, int textId, const std::string& argument) {
    SYNC_USER_CHAT push;
    push.SetType(kSystemMessage);
    push.SetText(server_.tables.LocalisedText(text_id::WithArgument(text_id::IdOf(textId), argument),
                                              player.language));
    player.Send(Hub::Chat, push);
}

}  // namespace host
