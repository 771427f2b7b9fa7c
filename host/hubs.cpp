#include "host/hubs.h"

#include "engine/core/date.h"
#include "engine/core/files.h"
#include "engine/core/text.h"

namespace host {

namespace {

std::string ReadFacts(const std::filesystem::path& packed) {
    if (auto text = engine::ReadFile(packed / "host.json")) return *text;
    throw std::runtime_error("no packed content in " + packed.string());
}

bool Serves(const Connection& connection, Hub hub) {
    return std::ranges::find(connection.hubs, engine::ToLower(kHubNames[int(hub)])) != connection.hubs.end();
}

}  // namespace

Hubs::Hubs(const std::filesystem::path& packed, const std::filesystem::path& data, const std::string& address,
           Timers& timers, Log log)
    : log_(std::move(log)),
      realm_{GameTables(ReadFacts(packed)),
             Accounts(data, realm_.tables, log_),
             Players(timers),
             timers,
             address,
             engine::Date::UtcNow().Unix(),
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
    KeepCopy();
}

void Hubs::KeepCopy() {
    constexpr double kLook = 300;
    realm_.timers.After(kLook, [this] { KeepCopy(); });
    realm_.accounts.BackUpIfDue();
}

// The game hub hears of nobody's key but from the address: it must be that of somebody in the lobby.
PlayerPtr Hubs::Claimed(const Connection& connection) const {
    const auto value = [&](const char* name) {
        const auto found = connection.query.find(name);
        return found == connection.query.end() ? std::string() : found->second;
    };
    return realm_.players.Inside(value("ukey"), value("nick"));
}

bool Hubs::Accepts(const Connection& connection) {
    if (!Serves(connection, Hub::Game) || Claimed(connection)) return true;
    log_("somebody who isn't in the lobby asks for the game hub");
    return false;
}

void Hubs::OnConnected(Connection& connection) {
    if (!Serves(connection, Hub::Game)) return;
    if (const PlayerPtr player = Claimed(connection))
        realm_.players.Bind(connection, Hub::Game, player);
    else
        connection.Close("you have left the lobby");
}

std::optional<std::string> Hubs::Call(Connection& connection, std::string_view hub, std::string_view method,
                                      std::string_view text) {
    hangs.wait(true);
    if (isClosed) return Methods::Refuse(method, eRtn_Server_Closed_For_Check);
    if (std::ranges::find(connection.hubs, hub) == connection.hubs.end())
        return Methods::Refuse(method, eRtn_UnKnown_Protocol);
    return methods_.Call(connection, hub, method, text, log_);
}

void Hubs::OnDisconnected(Connection& connection) { realm_.players.Left(connection); }

}  // namespace host
