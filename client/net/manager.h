// Sends requests and notifications to the game servers, and receives their pushes.
//
//     Manager::Request<ANS_XJ_LOBBY_ENTER>(eHubType::lobby, request, {this, &ChannelListUi::ResLobbyEnter});
//     Manager::Notify(eHubType::game, UPDATE_RELOAD());
//     Manager::OnSyncAdd(eHubType::game, "SYNC_CHANGE_HOST", &PVEMode::FUNC_SYNC_CHANGE_HOST);
//
// The handler of a request is called exactly once, in a later frame. If the request fails, the connection is
// lost, or no answer comes within 30 seconds, the answer is empty except for the result code kNoAnswer. There
// are two exceptions: the handler isn't called when the client closes the connection, or when the server is
// closed for maintenance and the client switches to the server-check scene.
#pragma once

#include <functional>
#include <string>
#include <type_traits>
#include <vector>

#include "client/net/hub.h"
#include "client/net/signal_r.h"

namespace QivSignalR {

using OnAnswer = engine::HubProxy::OnResult;  // receives the answer as JSON

// What a handler receives if a request gets no answer: the result code eRtn_Unknown_Fail, and the same as
// JSON.
inline constexpr int kNoAnswer = 10000;
inline const std::string kNoAnswerText = R"({"RS":10000})";

// Reads an answer from JSON. If the text is invalid, returns an empty answer with the result code kNoAnswer.
template <engine::HasFields Answer>
Answer ReadAnswer(const std::string& text) {
    try {
        return engine::FromJson<Answer>(text);
    } catch (const engine::JsonError&) {
        Answer emptyAnswer{};
        if constexpr (requires { emptyAnswer.RS; }) emptyAnswer.RS = kNoAnswer;
        return emptyAnswer;
    }
}

class Manager {
public:
    struct State;

    static void Init();  // creates the hubs; only AddConnectAddress can be called before

    // ---- connections ----

    // Sets the address to which Connect will connect. Servers with the same `serverName` share a connection.
    static void AddConnectAddress(eConnectAddressType server, std::string serverName, std::string address);

    // Returns null if no address was set.
    static const Define::ConnectAdrressInfo* GetConnectAddressInfo(eConnectAddressType server);

    // Connects these hubs to the server. An empty address only closes an existing connection, and no callback
    // is called. See SignalR::Connect for what happens if there is a connection to the same address.
    static void Connect(eConnectAddressType server, const std::vector<eHubType>& hubTypes,
                        engine::Handler<> onConnected, engine::Handler<> onReConnected = {},
                        SignalR::OnClose onClose = {}, SignalR::OnError onError = {},
                        const engine::HubTransport::Query& query = {});
    static void Close(eConnectAddressType server);
    static void CloseAll();  // also removes all push handlers

    // Connections to the chat servers always count as closed, so that callers connect them again.
    static bool IsAlive(eConnectAddressType server);
    static bool IsClosed(eConnectAddressType server) { return !IsAlive(server); }
    static SignalR* GetSignalR(eConnectAddressType server);  // null for chat servers, and before Connect

    static Hub* GetHub(eHubType type);  // null, and an error in the log, if Init hasn't created it

    // ---- messages ----

    static constexpr bool kBlockInput = true;  // for `blocksInput`

    // Sends a request. On the server, it calls the method that has the answer's name. `blocksInput` blocks
    // the player's input until the request has ended; requests to servers that aren't needed to play block it
    // for a few seconds at most. Returns whether the request was sent. The handler is called in any case.
    template <engine::HasFields Answer, class Message>
    static bool Request(eHubType hub, Message request,
                        std::type_identity_t<engine::Handler<const Answer&>> handler,
                        bool blocksInput = false) {
        return Request<Answer>(hub, std::string(NameOf<Answer>()), std::move(request), std::move(handler),
                               blocksInput);
    }

    // Like Request() above, for requests whose server method isn't named like the class of the answer.
    template <engine::HasFields Answer, class Message>
    static bool Request(eHubType hub, std::string methodName, Message request,
                        std::type_identity_t<engine::Handler<const Answer&>> handler,
                        bool blocksInput = false) {
        const auto onAnswer = [handler](engine::HubProxy&, const engine::HubMessage&,
                                        const std::string& text) { handler(ReadAnswer<Answer>(text)); };
        return Send(hub, std::move(methodName), ToJsonWithUserKey(std::move(request)), NameOf<Message>(),
                    onAnswer, blocksInput);
    }

    // Sends a request, and passes the answer on as JSON. It is kNoAnswerText if the request fails.
    template <class Message>
    static bool Request(eHubType hub, std::string methodName, Message request, OnAnswer handler,
                        bool blocksInput = false) {
        return Send(hub, std::move(methodName), ToJsonWithUserKey(std::move(request)), NameOf<Message>(),
                    handler, blocksInput);
    }

    // Sends a message that has no answer. If the connection is broken, the message arrives once it is
    // restored, unless manager.cpp lists it as unreliable. Returns whether it was sent.
    template <engine::HasFields Message>
    static bool Notify(eHubType hub, Message notification) {
        const std::string name(NameOf<Message>());
        return SendNotification(hub, name, ToJsonWithUserKey(std::move(notification)));
    }

    // Shortcuts for the functions of the same names in Hub.
    static void OnSyncAdd(eHubType hub, const std::string& pushName, OnPush handler);
    static void OnSyncRemove(eHubType hub, const std::string& pushName, const OnPush& handler);
    static void OffAll(eHubType hub);
    static void PushFakeMessage(eHubType hub, const std::string& pushName, std::string json);

private:
    friend class SignalR;
    using AnswerHandler =
        std::function<void(engine::HubProxy&, const engine::HubMessage&, const std::string& text)>;

    // Writes a message as JSON, after filling in the player's account key.
    template <engine::HasFields Message>
    static std::string ToJsonWithUserKey(Message message) {
        if constexpr (requires { message.UKey; }) message.UKey = UserKey();
        return engine::ToJson(message);
    }
    template <class Message>
    static std::string_view NameOf() {
        return Message::Fields().name;
    }
    static const std::string& UserKey();
    static bool Send(eHubType hubType, std::string methodName, std::string json, std::string_view requestName,
                     AnswerHandler onAnswer, bool blocksInput);
    static bool SendNotification(eHubType hubType, const std::string& name, std::string json);
    static std::vector<Hub*> FindHubs(const std::vector<eHubType>& types);
    static void DropRequests(const SignalR& connection);
    static void UpdateTimeouts(const SignalR& connection, bool isConnected);
};

}  // namespace QivSignalR
