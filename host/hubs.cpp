#include "host/hubs.h"

#include "engine/core/date.h"
#include "engine/core/files.h"
#include "engine/core/text.h"

namespace host {

namespace {

std::string ReadTables(const std::filesystem::path& contentFolder) {
    if (auto json = engine::ReadFile(contentFolder / "host.json")) return *json;
    throw std::runtime_error("no packed content in " + contentFolder.string());
}

bool IsConnectedTo(const Connection& connection, Hub hub) {
    return std::ranges::count(connection.hubs, engine::ToLower(kHubNames[int(hub)])) > 0;
}

std::string QueryParameter(const Connection& connection, const char* name) {
    const auto found = connection.query.find(name);
    return found == connection.query.end() ? "" : found->second;
}

}  // namespace

// Loads the game's tables and the players' accounts, and creates the services that answer the clients. The
// accounts need the tables, which are therefore created before them.
Hubs::Hubs(const std::filesystem::path& contentFolder, const std::filesystem::path& dataFolder,
           const std::string& url, Timers& timers, Log log)
    : log_(std::move(log)),
      realm_{GameTables(ReadTables(contentFolder)),
             Accounts(dataFolder, realm_.tables, log_),
             Players(timers),
             timers,
             url,
             engine::Date::UtcNow().ToUnixTime(),
             log_},
      auth_(realm_, methods_),
      lobby_(realm_, methods_),
      shop_(realm_, methods_),
      chat_(realm_, methods_),
      game_(realm_, methods_),
      clan_(realm_, methods_),
      buddy_(realm_, methods_) {
    realm_.missions.Start(methods_);
    realm_.announcements.Start([this] { isClosed = true; });
    BackUpRegularly();
}

void Hubs::BackUpRegularly() {
    constexpr double kCheckInterval = 300;  // seconds
    realm_.timers.After(kCheckInterval, [this] { BackUpRegularly(); });
    realm_.accounts.BackUpIfDue();
}

// The game hub has no method for signing in: the connection's URL names a player, who must be in the lobby.
PlayerPtr Hubs::FindGamePlayer(const Connection& connection) const {
    return realm_.players.FindInLobby(QueryParameter(connection, "ukey"), QueryParameter(connection, "nick"));
}

bool Hubs::Accepts(const Connection& connection) {
    if (!IsConnectedTo(connection, Hub::Game) || FindGamePlayer(connection)) return true;
    log_("a client that isn't in the lobby asked for the game hub");
    return false;
}

void Hubs::OnConnected(Connection& connection) {
    if (!IsConnectedTo(connection, Hub::Game)) return;
    if (const PlayerPtr player = FindGamePlayer(connection))
        realm_.players.SetConnection(connection, Hub::Game, player);
    else
        connection.Close("you have left the lobby");
}

std::optional<std::string> Hubs::Call(Connection& connection, std::string_view hub, std::string_view method,
                                      std::string_view argumentJson) {
    isFrozen.wait(true);  // blocks while the servers are frozen: see Host::SetFrozen()
    if (isClosed) return Methods::Refuse(method, eRtn_Server_Closed_For_Check);
    if (std::ranges::count(connection.hubs, hub) == 0) return Methods::Refuse(method, eRtn_UnKnown_Protocol);
    return methods_.Call(connection, hub, method, argumentJson, log_);
}

void Hubs::OnDisconnected(Connection& connection) { realm_.players.OnDisconnected(connection); }

}  // namespace host
