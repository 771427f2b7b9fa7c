#include "host/methods.h"

#include "engine/core/text.h"

namespace host {

std::string Methods::Place(std::string_view hub, std::string_view method) {
    std::string place = engine::ToLower(hub);
    place += '.';
    return place += method;
}

PlayerPtr Methods::Proven(const Connection& from, Hub hub, const std::string& key) {
    if (!from.player || from.player->account.key != key) throw Refusal{eRtn_Req_UKey_OutUKey_Not_Same};
    if (from.player->isReplaced) throw Refusal{eRtn_User_Duplicate_Connection};
    if (from.player->connections[int(hub)] != &from) throw Refusal{eRtn_User_Invalid_Session};
    return from.player;
}

std::optional<std::string> Methods::Call(Connection& from, std::string_view hub, std::string_view method,
                                         std::string_view text, const Log& complain) const {
    int code = eRtn_UnKnown_Protocol;
    const auto found = methods_.find(Place(hub, method));
    if (found != methods_.end()) try {
            return found->second.call(from, text);
        } catch (const Refusal& refusal) {
            code = refusal.code;
        } catch (const engine::JsonError&) {
            code = eRtn_Req_Invalid_Message;
        } catch (const std::exception& error) {
            complain(std::string(method) + " failed: " + error.what());
            code = eRtn_Server_Exception;
        }
    const bool isForeign = code == eRtn_Req_UKey_OutUKey_Not_Same,
               isBroken = code == eRtn_Req_Invalid_Message;
    if ((isForeign || isBroken) && !std::exchange(from.hasErred, true))
        complain(std::string(method) + (isForeign ? " came with somebody else's key" : " can't be read"));
    return Refuse(method, code);
}

Player& SignIn(Players& players, Connection& from, Hub hub, const std::string& key, const std::string& name) {
    const PlayerPtr player = players.WithKey(key);
    if (!player || player->account.name != name) throw Refusal{eRtn_Req_UKey_OutUKey_Not_Same};
    if (!player->isInLobby) throw Refusal{eRtn_User_Invalid_Session};  // he left while this was on its way
    players.Bind(from, hub, player);
    return *player;
}

// Only requests want to hear it.
std::optional<std::string> Methods::Refuse(std::string_view method, int code) {
    if (!method.starts_with("FUNC_ANS_")) return std::nullopt;
    return "{\"RS\":" + std::to_string(code) + "}";
}

}  // namespace host
