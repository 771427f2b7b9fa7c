#include "host/players.h"

#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
#include "engine/core/cipher.h"

using namespace engine;

namespace host {

namespace {
constexpr double kRemembered = 600;  // a session without any connection
}

std::string NewSecret() { return HashOf(RandomBytes(32)); }

void Player::Send(Hub hub, std::string_view push, std::string_view json, Connection::Delivery weight) {
    const int index = static_cast<int>(hub);
    if (connections[index])
        connections[index]->Push(kHubNames[index], "FUNC_" + std::string(push), json, weight);
}

PlayerPtr Players::Enter(Connection& auth, Account account) {
    const auto player = std::make_shared<Player>(std::move(account));
    player->token = NewSecret();
    player->address = auth.address;
    if (const auto said = auth.query.find("lang"); said != auth.query.end()) player->language = said->second;
    byId_[player->account.id] = player;
    PlayerPtr& known = byKey_[player->account.key];
    if (const PlayerPtr old = std::exchange(known, player)) {
        old->isReplaced = true;
        if (old->connections[int(Hub::Auth)] != &auth)
            old->Send(Hub::Auth, QivServerCommon::AuthProtocol::SYNC_DUPLICATE_AUTH());
        old->Send(Hub::Lobby, QivServerCommon::LobbyProtocol::SYNC_DUPLICATE_LOGIN());
        LeaveLobby(*old);
    }
    Bind(auth, Hub::Auth, player);
    return player;
}

PlayerPtr Players::WithKey(const std::string& key) const {
    const auto found = byKey_.find(key);
    return found == byKey_.end() ? nullptr : found->second;
}

PlayerPtr Players::Inside(const std::string& key, const std::string& name) const {
    const PlayerPtr player = WithKey(key);
    return player && player->isInLobby && player->account.name == name ? player : nullptr;
}

PlayerPtr Players::WithId(std::int64_t account) const {
    const auto found = byId_.find(account);
    return found == byId_.end() ? nullptr : found->second;
}

std::vector<PlayerPtr> Players::All() const {
    std::vector<PlayerPtr> all;
    for (const auto& [key, player] : byKey_) all.push_back(player);
    return all;
}

int Players::InLobby() const {
    return static_cast<int>(std::count_if(byKey_.begin(), byKey_.end(),
                                          [](const auto& known) { return known.second->isInLobby; }));
}

void Players::Bind(Connection& connection, Hub hub, const PlayerPtr& player) {
    if (connection.player && connection.player != player) Left(connection);
    connection.player = player;
    if (Connection* old = std::exchange(player->connections[int(hub)], &connection);
        old && old != &connection)
        old->Close("there is a newer connection");
}

void Players::Left(Connection& connection) {
    const PlayerPtr player = std::exchange(connection.player, nullptr);
    if (!player) return;
    bool wasLobby = false, wasGame = false;
    for (auto& line : player->connections) {
        if (line != &connection) continue;
        line = nullptr;
        wasLobby |= &line == &player->connections[int(Hub::Lobby)];
        wasGame |= &line == &player->connections[int(Hub::Game)];
    }
    if (wasLobby)
        LeaveLobby(*player);
    else if (wasGame)
        onGone(*player);
    ForgetLater(player);
}

void Players::LeaveLobby(Player& player) {
    onGone(player);
    player.isInLobby = false;
}

void Players::ForgetLater(const PlayerPtr& player) {
    const auto isAlone = [](const Player& one) {
        return std::all_of(one.connections.begin(), one.connections.end(), [](auto* line) { return !line; });
    };
    if (!isAlone(*player)) return;
    timers_.After(kRemembered, [this, isAlone, weak = std::weak_ptr(player)] {
        const PlayerPtr left = weak.lock();
        if (!left || !isAlone(*left) || WithKey(left->account.key) != left) return;
        LeaveLobby(*left);
        byKey_.erase(left->account.key);
        byId_.erase(left->account.id);
    });
}

}  // namespace host
