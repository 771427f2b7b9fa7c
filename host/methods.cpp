#include "host/methods.h"

#include "engine/core/text.h"

namespace host {

std::string Methods::FullName(std::string_view hub, std::string_view method) {
    std::string name = engine::ToLower(hub);
    name += '.';
    name += method;
    return name;
}

// Returns the player who has signed in on this connection, which must be his newest one to the hub. A hub is
// a group of methods, for example those of the chat. Each message contains a player's key, which must be the
// key of that player.
PlayerPtr Methods::FindCaller(const Connection& connection, Hub hub, const std::string& key) {
    if (!connection.player || connection.player->account.secretKey != key)
        throw RequestError{eRtn_Req_UKey_OutUKey_Not_Same};
    if (connection.player->isReplaced) throw RequestError{eRtn_User_Duplicate_Connection};
    if (connection.player->connections[int(hub)] != &connection)
        throw RequestError{eRtn_User_Invalid_Session};
    return connection.player;
}

namespace {

// Returns what the log says about an error that a correct client never causes, or null for all others.
const char* DescribeClientFault(int refusalCode) {
    switch (refusalCode) {
        case eRtn_Req_UKey_OutUKey_Not_Same:
            return " has another player's key";
        case eRtn_Req_Invalid_Message:
            return " can't be read";
        default:
            return nullptr;
    }
}

// Logs an error that a correct client never causes. Only the first one of each connection is logged, so that
// clients can't fill the log.
void LogClientFaultOnce(Connection& connection, std::string_view method, int refusalCode,
                        const Log& logError) {
    const char* const fault = DescribeClientFault(refusalCode);
    if (!fault || connection.hasLoggedError) return;
    connection.hasLoggedError = true;
    logError(std::string(method) + fault);
}

}  // namespace

// Finds the handler of a method, runs it, and turns exceptions into result codes. Returns the answer as JSON,
// or null if the method sends none.
std::optional<std::string> Methods::Call(Connection& connection, std::string_view hub,
                                         std::string_view method, std::string_view json,
                                         const Log& logError) const {
    const auto found = methods_.find(FullName(hub, method));
    if (found == methods_.end()) return MakeErrorAnswer(method, eRtn_UnKnown_Protocol);
    try {
        return found->second.call(connection, json);
    } catch (const RequestError& error) {
        LogClientFaultOnce(connection, method, error.code, logError);
        return MakeErrorAnswer(method, error.code);
    } catch (const engine::JsonError&) {
        LogClientFaultOnce(connection, method, eRtn_Req_Invalid_Message, logError);
        return MakeErrorAnswer(method, eRtn_Req_Invalid_Message);
    } catch (const std::exception& error) {
        logError(std::string(method) + " failed: " + error.what());
        return MakeErrorAnswer(method, eRtn_Server_Exception);
    }
}

// Connects a player who has signed in on another connection to a further hub. The client identifies its
// player by key and nickname. Throws if they are wrong, or if the player isn't in the lobby.
Player& JoinHub(Players& players, Connection& connection, Hub hub, const std::string& key,
                const std::string& name) {
    const PlayerPtr player = players.FindByKey(key);
    if (!player || player->account.name != name) throw RequestError{eRtn_Req_UKey_OutUKey_Not_Same};
    // The player may have left the lobby while this request was on its way.
    if (!player->hasEnteredLobby) throw RequestError{eRtn_User_Invalid_Session};
    players.SetConnection(connection, hub, player);
    return *player;
}

// Returns an answer with only a result code (RS), or null for messages that get no answer.
std::optional<std::string> Methods::MakeErrorAnswer(std::string_view method, int code) {
    const bool hasAnswer = method.starts_with("FUNC_ANS_");
    if (!hasAnswer) return std::nullopt;
    return "{\"RS\":" + std::to_string(code) + "}";
}

}  // namespace host
