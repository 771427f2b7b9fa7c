// What clients can call, by hub and name. Who may call what follows from the handlers' arguments:
//
//     ANS_BUY_ITEM Shop::Buy(Player&, const REQ_BUY_ITEM&);               whoever has proved to be him
//     ANS_GUEST_LOGIN AuthService::SignIn(Connection&, const REQ_...&);   anybody
//     void GameService::Leave(Player&, const UPDATE_...&);                wants no answer
//
// The client calls a method by the name of its answer, or of its message where it wants none.
#pragma once

#include <optional>
#include <unordered_map>

#include "client/net/protocol/return_type.h"
#include "host/limits.h"
#include "host/players.h"

namespace host {

// Ends a call: the client gets this result code.
struct Refusal {
    int code;
};

class Methods {
public:
    template <class Server, class... Handlers>
    void Add(Hub hub, Server& server, Handlers... handlers) {
        (AddAs(hub, server, "", handlers), ...);
    }
    // For the few that are called by another name.
    template <class Server, class Answer, class Who, class Message>
    void AddAs(Hub hub, Server& server, std::string_view name,
               Answer (Server::*handler)(Who&, const Message&)) {
        AddRun<Answer, Who, Message>(hub, name, [&server, handler](Who& who, const Message& message) {
            return (server.*handler)(who, message);
        });
    }
    // `run(Who&, const Message&)` gives the answer.
    template <class Answer, class Who, class Message, class Run>
    void AddRun(Hub hub, std::string_view name, Run run) {
        constexpr bool isNotice = std::is_void_v<Answer>;
        if constexpr (isNotice)
            name = Message::Fields().name;
        else if (name.empty())
            name = Answer::Fields().name;
        Method& method = methods_[Place(kHubNames[int(hub)], "FUNC_" + std::string(name))];
        method.message = engine::ToJson(Message());
        method.call = [=](Connection& from, std::string_view text) -> std::optional<std::string> {
            const auto message = engine::FromJson<Message>(text);
            const auto answer = [&](Who& who) -> std::optional<std::string> {
                if constexpr (isNotice) {
                    run(who, message);
                    return std::nullopt;
                } else {
                    return engine::ToJson(run(who, message));
                }
            };
            if constexpr (std::is_same_v<Who, Connection>) {
                return answer(from);
            } else {
                const PlayerPtr player = Proven(from, hub, message.UKey);  // he may be replaced meanwhile
                return answer(*player);
            }
        };
    }

    // Whatever happens, a request is answered. `complain` hears of what should never happen.
    std::optional<std::string> Call(Connection& from, std::string_view hub, std::string_view method,
                                    std::string_view text, const Log& complain) const;

    static std::optional<std::string> Refuse(std::string_view method, int code);

    struct Method {
        std::function<std::optional<std::string>(Connection&, std::string_view)> call;
        std::string message;  // that it takes, with nothing in it
    };
    const auto& ByPlace() const { return methods_; }  // "gamehub.FUNC_ANS_MAKE_ROOM"

private:
    static std::string Place(std::string_view hub, std::string_view method);
    static PlayerPtr Proven(const Connection& from, Hub hub, const std::string& key);

    std::unordered_map<std::string, Method> methods_;
};

// To the chat, the friends or the clans, as whoever is in the lobby with this key and name.
Player& SignIn(Players& players, Connection& from, Hub hub, const std::string& key, const std::string& name);

}  // namespace host
