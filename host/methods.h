// The methods that clients can call, by hub and name. The first parameter of a handler decides who may call
// it:
//
//     ANS_BUY_ITEM Shop::Buy(Player&, const REQ_BUY_ITEM&);                   clients that have signed in
//     ANS_GUEST_LOGIN AuthService::SignInGuest(Connection&, const REQ_...&);  all clients
//     void LobbyService::ChooseLoadout(Player&, const UPDATE_...&);           the method sends no answer
//
// A method is called by the name of its answer, or, if it sends none, by the name of its message.
#pragma once

#include <optional>
#include <unordered_map>

#include "client/net/protocol/return_type.h"
#include "host/limits.h"
#include "host/players.h"

namespace host {

// Thrown by a handler: the client gets this result code.
struct RequestError {
    int code;
};

class Methods {
public:
    template <class Service, class... Handlers>
    void Add(Hub hub, Service& service, Handlers... handlers) {
        (AddAs(hub, service, "", handlers), ...);
    }
    // Usually, a method has the name of its answer. This registers one under a different name.
    template <class Service, class Answer, class Caller, class Message>
    void AddAs(Hub hub, Service& service, std::string_view name,
               Answer (Service::*handler)(Caller&, const Message&)) {
        AddFunction<Answer, Caller, Message>(hub, name,
                                             [&service, handler](Caller& caller, const Message& message) {
                                                 return (service.*handler)(caller, message);
                                             });
    }
    // Registers a handler that isn't a member function: `run(Caller&, const Message&)` returns the answer.
    template <class Answer, class Caller, class Message, class Run>
    void AddFunction(Hub hub, std::string_view name, Run run) {
        constexpr bool hasAnswer = !std::is_void_v<Answer>;
        if constexpr (!hasAnswer)
            name = Message::Fields().name;
        else if (name.empty())
            name = Answer::Fields().name;
        Method& method = methods_[FullName(kHubNames[int(hub)], "FUNC_" + std::string(name))];
        method.emptyMessage = engine::ToJson(Message());
        method.call = [=](Connection& connection, std::string_view json) -> std::optional<std::string> {
            const auto message = engine::FromJson<Message>(json);
            const auto runFor = [&](Caller& caller) -> std::optional<std::string> {
                if constexpr (hasAnswer) {
                    return engine::ToJson(run(caller, message));
                } else {
                    run(caller, message);
                    return std::nullopt;
                }
            };
            if constexpr (std::is_same_v<Caller, Connection>) {
                return runFor(connection);
            } else {
                // Holds a reference to the Player, because he may sign in again during the call. Then the
                // server replaces his Player object by a new one.
                const PlayerPtr player = FindCaller(connection, hub, message.UKey);
                return runFor(*player);
            }
        };
    }

    // Runs a method and returns its answer as JSON, or null if it sends none. An error becomes a result code,
    // so that every request is answered; `logError` gets the errors that a correct client never causes.
    std::optional<std::string> Call(Connection& connection, std::string_view hub, std::string_view method,
                                    std::string_view json, const Log& logError) const;

    // Returns an answer with this result code, or null if the method sends no answers.
    static std::optional<std::string> MakeErrorAnswer(std::string_view method, int code);

    struct Method {
        std::function<std::optional<std::string>(Connection&, std::string_view json)> call;
        std::string emptyMessage;  // the JSON of its message with default values
    };
    const auto& ByFullName() const { return methods_; }  // for example "gamehub.FUNC_ANS_MAKE_ROOM"

private:
    static std::string FullName(std::string_view hub, std::string_view method);
    static PlayerPtr FindCaller(const Connection& connection, Hub hub, const std::string& key);

    std::unordered_map<std::string, Method> methods_;  // by full name
};

// Connects a player who is in the lobby to a further hub: chat, friends or clans.
Player& JoinHub(Players& players, Connection& connection, Hub hub, const std::string& key,
                const std::string& name);

}  // namespace host
