#include "host/players.h"

#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
#include "engine/core/cipher.h"

using namespace engine;

namespace host {

namespace {

constexpr double kSessionTimeout = 600;  // seconds without any connection

// Returns the language that the client has named in its request, or an empty text.
std::string LanguageOf(const Connection& connection) {
    const auto parameter = connection.query.find("lang");
    return parameter == connection.query.end() ? "" : parameter->second;
}

bool HasNoConnection(const Player& player) {
    return std::ranges::all_of(player.connections,
                               [](const Connection* connection) { return connection == nullptr; });
}

}  // namespace

std::string RandomSecret() { return HashHex(RandomBytes(32)); }

void Player::Send(Hub hub, std::string_view push, std::string_view json, Connection::Delivery delivery) {
    const auto index = static_cast<std::size_t>(hub);
    if (connections[index])
        connections[index]->Push(kHubNames[index], "FUNC_" + std::string(push), json, delivery);
}

// Ends the session of a player who has signed in again. The old client gets a message, and leaves the lobby.
// If the player has signed in again on the same connection, the connection belongs to the new session now,
// and gets no message.
void Players::EndReplacedSession(Player& old, const Connection& newConnection) {
    old.isReplaced = true;
    const bool isSameConnection = old.connections[int(Hub::Auth)] == &newConnection;
    if (!isSameConnection) old.Send(Hub::Auth, QivServerCommon::AuthProtocol::SYNC_DUPLICATE_AUTH());
    old.Send(Hub::Lobby, QivServerCommon::LobbyProtocol::SYNC_DUPLICATE_LOGIN());
    LeaveLobby(old);
}

// Signs a player in, and ends his older session if there is one, for example on another phone.
PlayerPtr Players::SignIn(Connection& connection, Account account) {
    const auto player = std::make_shared<Player>(std::move(account));
    player->sessionToken = RandomSecret();  // the client needs the token to enter the lobby
    player->address = connection.address;
    player->language = LanguageOf(connection);

    const PlayerPtr olderSession = std::exchange(bySecretKey_[player->account.secretKey], player);
    byAccountId_[player->account.id] = player;
    if (olderSession) EndReplacedSession(*olderSession, connection);
    SetConnection(connection, Hub::Auth, player);
    return player;
}

PlayerPtr Players::FindByKey(const std::string& key) const {
    const auto found = bySecretKey_.find(key);
    return found == bySecretKey_.end() ? nullptr : found->second;
}

PlayerPtr Players::FindInLobby(const std::string& key, const std::string& name) const {
    const PlayerPtr player = FindByKey(key);
    return player && player->hasEnteredLobby && player->account.name == name ? player : nullptr;
}

PlayerPtr Players::FindById(std::int64_t account) const {
    const auto found = byAccountId_.find(account);
    return found == byAccountId_.end() ? nullptr : found->second;
}

std::vector<PlayerPtr> Players::All() const {
    std::vector<PlayerPtr> players;
    for (const auto& [key, player] : bySecretKey_) players.push_back(player);
    return players;
}

int Players::CountInLobby() const {
    return static_cast<int>(
        std::ranges::count_if(bySecretKey_, [](const auto& entry) { return entry.second->hasEnteredLobby; }));
}

// Makes this the player's connection to the hub, and closes an older one.
void Players::SetConnection(Connection& connection, Hub hub, const PlayerPtr& player) {
    if (connection.player && connection.player != player) OnDisconnected(connection);
    connection.player = player;
    Connection* const old = std::exchange(player->connections[int(hub)], &connection);
    if (old && old != &connection) old->Close("there is a newer connection");
}

// Called when a player has lost a connection. Without the one to the lobby, he has left the lobby. Losing the
// game hub only takes him out of his room.
void Players::OnDisconnected(Connection& connection) {
    const PlayerPtr player = std::exchange(connection.player, nullptr);
    if (!player) return;
    const bool wasInLobby = player->connections[int(Hub::Lobby)] == &connection,
               wasInGame = player->connections[int(Hub::Game)] == &connection;
    std::ranges::replace(player->connections, &connection, nullptr);
    if (wasInLobby)
        LeaveLobby(*player);
    else if (wasInGame)
        onLeft(*player);
    EndSessionLater(player);
}

void Players::LeaveLobby(Player& player) {
    onLeft(player);
    player.hasEnteredLobby = false;
}

// Ends the session of a player who has no connection, unless he reconnects within kSessionTimeout. Mobile
// connections often break for a moment, and players needn't sign in again after that.
void Players::EndSessionLater(const PlayerPtr& player) {
    if (!HasNoConnection(*player)) return;
    timers_.After(kSessionTimeout, [this, weak = std::weak_ptr(player)] {
        const PlayerPtr gone = weak.lock();
        const bool isSignedIn = gone && FindByKey(gone->account.secretKey) == gone;
        if (!isSignedIn || !HasNoConnection(*gone)) return;
        LeaveLobby(*gone);
        bySecretKey_.erase(gone->account.secretKey);
        byAccountId_.erase(gone->account.id);
    });
}

}  // namespace host
