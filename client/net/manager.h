// The client's only road to the game servers.
//
//     Manager::Request<ANS_XJ_LOBBY_ENTER>(eHubType::lobby, request, {this, &ChannelListUi::ResLobbyEnter});
//     Manager::Notify(eHubType::game, UPDATE_RELOAD());
//     Manager::OnSyncAdd(eHubType::game, "SYNC_CHANGE_HOST", &PVEMode::FUNC_SYNC_CHANGE_HOST);
//
// Every request ends: its handler is called once, in a later frame. Without an answer that can be read (the
// call failed, the connection is lost, 30 seconds are over) the answer is empty but for the result code
// 10000. Only who closes the connection, or goes to the server-check scene, hears nothing.
#pragma once

#include <functional>
#include <string>
#include <type_traits>
#include <vector>

#include "client/net/hub.h"
#include "client/net/signal_r.h"

namespace QivSignalR {

using OnAnswer = engine::HubProxy::OnResult;  // with the answer's text

inline constexpr int kNoAnswer = 10000;  // eRtn_Unknown_Fail
inline const std::string kNoAnswerText = R"({"RS":10000})";

// What can't be read is an empty answer with that result code.
template <engine::HasFields Answer>
Answer ReadAnswer(const std::string& text) {
    try {
        return engine::FromJson<Answer>(text);
    } catch (const engine::JsonError&) {
        Answer none{};
        if constexpr (requires { none.RS; }) none.RS = kNoAnswer;
        return none;
    }
}

class Manager {
public:
    struct State;

    static void Init();  // makes the hubs; before it only addresses can be registered

    // ---- connections ----

    static void AddConnectAddress(eConnectAddressType slot, std::string serverName, std::string address);
    static const Define::ConnectAdrressInfo* GetConnectAddressInfo(eConnectAddressType slot);

    // Calls nobody if there is no address. See SignalR::Connect for connections that exist.
    static void Connect(eConnectAddressType slot, const std::vector<eHubType>& hubs,
                        engine::Handler<> onConnected, engine::Handler<> onReConnected = {},
                        SignalR::OnClose onClose = {}, SignalR::OnError onError = {},
                        const engine::HubTransport::Query& query = {});
    static void Close(eConnectAddressType slot);
    static void CloseAll();  // and drops all push bindings

    // The chat connections count as closed, whatever they are: who asks connects them again.
    static bool IsAlive(eConnectAddressType slot);
    static bool IsClosed(eConnectAddressType slot) { return !IsAlive(slot); }
    static SignalR* GetSignalR(eConnectAddressType slot);

    static Hub* GetHub(eHubType hub);  // none, and a line in the log, if it was not made

    // ---- messages ----

    // The server's method is called like the answer. `ignoreUiEvent` blocks the screens' input until the
    // handler has run, or one can play on without it. Answers whether the call went out; it runs in any case.
    template <engine::HasFields Answer, class Message>
    static bool Request(eHubType hub, Message request,
                        std::type_identity_t<engine::Handler<const Answer&>> handler,
                        bool ignoreUiEvent = false) {
        return Request<Answer>(hub, std::string(Answer::Fields().name), std::move(request),
                               std::move(handler), ignoreUiEvent);
    }

    // For the few answers that travel under another name than their class has.
    template <engine::HasFields Answer, class Message>
    static bool Request(eHubType hub, std::string answerName, Message request,
                        std::type_identity_t<engine::Handler<const Answer&>> handler,
                        bool ignoreUiEvent = false) {
        const auto read = [handler](engine::HubProxy&, const engine::HubMessage&, const std::string& text) {
            handler(ReadAnswer<Answer>(text));
        };
        return Send(hub, std::move(answerName), ToJsonWithUserKey(std::move(request)), NameOf<Message>(),
                    read, ignoreUiEvent);
    }

    // With the answer as text; kNoAnswerText if there is none.
    template <class Message>
    static bool Request(eHubType hub, std::string answerName, Message request, OnAnswer handler,
                        bool ignoreUiEvent = false) {
        return Send(hub, std::move(answerName), ToJsonWithUserKey(std::move(request)), NameOf<Message>(),
                    handler, ignoreUiEvent);
    }

    // Wants no answer. It arrives even if the line breaks, unless manager.cpp lists it as unreliable.
    template <engine::HasFields Message>
    static bool Notify(eHubType hub, Message notification) {
        const std::string name(Message::Fields().name);
        return SendNotification(hub, name, ToJsonWithUserKey(std::move(notification)));
    }

    static void OnSyncAdd(eHubType hub, const std::string& push, OnPush handler);
    static void OnSyncRemove(eHubType hub, const std::string& push, const OnPush& handler);
    static void OffAll(eHubType hub);
    static void PushFakeMessage(eHubType hub, const std::string& push, std::string json);

private:
    friend class SignalR;
    using AnswerHandler =
        std::function<void(engine::HubProxy&, const engine::HubMessage&, const std::string& text)>;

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
    static bool Send(eHubType hub, std::string answerName, std::string json, std::string_view requestName,
                     AnswerHandler answered, bool ignoreUiEvent);
    static bool SendNotification(eHubType hub, const std::string& name, std::string json);
    static void DropRequests(const SignalR& connection);  // what was asked over it

    // While a connection is being mended its requests wait: it still brings the answer, or says that it is
    // lost. Who gave up before would do a second time what is done already.
    static void UpdateTimeouts(const SignalR& connection, bool isMended);
};

}  // namespace QivSignalR
