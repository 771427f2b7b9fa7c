/*
 * Decides who may connect to the hubs and turns each call into an answer. The constructor gives
 * the services one shared ServerContext and one table of methods, and Call() hands a client's call
 * to that table once it knows that the server is open and the connection belongs to the hub. Only
 * the game hub depends on a player whom the URL names, so Accepts() and OnConnected() both look
 * him up.
 */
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

// Lowers the case of the hub's name before it compares, so `connection.hubs` has to hold
// lower-case names.
bool IsConnectedTo(const Connection& connection, Hub hub) {
    return std::ranges::count(connection.hubs, engine::ToLower(kHubNames[int(hub)])) > 0;
}

// A parameter that the URL lacks counts as an empty one, so callers need no check of their own.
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
      server_{GameTables(ReadTables(contentFolder)),
              Accounts(dataFolder, server_.tables, log_),
              Players(timers),
              timers,
              url,
              engine::Date::UtcNow().ToUnixTime(),
              log_},
      auth_(server_, methods_),
      lobby_(server_, methods_),
      shop_(server_, methods_),
      chat_(server_, methods_),
      game_(server_, methods_),
      clan_(server_, methods_),
      friends_(server_, methods_) {
    server_.missions.Start(methods_);
    server_.announcements.Start([this] { isClosed = true; });
    BackUpRegularly();
}

void Hubs::BackUpRegularly() {
    constexpr double kCheckInterval = 300;  // seconds
    // Plans the next check before the backup, because an exception from BackUpIfDue() would
    // otherwise end the chain of checks.
    server_.timers.After(kCheckInterval, [this] { BackUpRegularly(); });
    server_.accounts.BackUpIfDue();
}

// The game hub has no method for signing in: the connection's URL names a player, who must be in the lobby.
PlayerPtr Hubs::FindGamePlayer(const Connection& connection) const {
    return server_.players.FindInLobby(QueryParameter(connection, "ukey"),
                                       QueryParameter(connection, "nick"));
}

bool Hubs::Accepts(const Connection& connection) {
    if (!IsConnectedTo(connection, Hub::Game) || FindGamePlayer(connection)) return true;
    log_("a client that isn't in the lobby asked for the game hub");
    return false;
}

void Hubs::OnConnected(Connection& connection) {
    if (!IsConnectedTo(connection, Hub::Game)) return;
    // Looks the player up again, because he can have left the lobby since he was accepted.
    if (const PlayerPtr player = FindGamePlayer(connection))
        server_.players.SetConnection(connection, Hub::Game, player);
    else
        connection.Close("you have left the lobby");
}

std::optional<std::string> Hubs::Call(Connection& connection, std::string_view hub, std::string_view method,
                                      std::string_view argumentJson) {
    // wait() can sleep on after the value has changed unless it is notified, so whoever sets this
    // to false must also call notify_one() or notify_all().
    isFrozen.wait(true);  // blocks while the servers are frozen: see Host::SetFrozen()
    if (isClosed) return Methods::MakeErrorAnswer(method, eRtn_Server_Closed_For_Check);
    if (std::ranges::count(connection.hubs, hub) == 0)
        return Methods::MakeErrorAnswer(method, eRtn_UnKnown_Protocol);
    return methods_.Call(connection, hub, method, argumentJson, log_);
}

void Hubs::OnDisconnected(Connection& connection) { server_.players.OnDisconnected(connection); }

}  // namespace host
