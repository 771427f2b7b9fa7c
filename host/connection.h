// A client's connection to the hubs, as the game's rules see it: hub_server.h has the transport.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace host {

class Player;

// Thrown by Connection::RunInBackground() while a client's call is handled. The hub server runs `work` on
// another thread, and then runs the handler again.
struct NeedsBackgroundWork {
    std::function<std::string()> work;
};

// A handler throws this if the client has to wait, for example for other players: the hub server repeats the
// call a little later.
struct RetryLater {};

class Connection {
public:
    // Unreliable messages are dropped while the connection is slow. A message that is sent during a call goes
    // out after the call's answer, unless it is BeforeAnswer.
    enum class Delivery { Reliable, Unreliable, BeforeAnswer };

    virtual ~Connection() = default;
    virtual void Push(std::string_view hub, std::string_view method, std::string_view argumentJson,
                      Delivery delivery = Delivery::Reliable) = 0;
    virtual void Close(const std::string& reason) = 0;

    // Runs slow work without blocking other clients, and returns its result. The call is interrupted, and
    // runs a second time from its beginning. Therefore a call can use this only once, and must not change
    // anything before.
    std::string RunInBackground(std::function<std::string()> work) {
        if (!backgroundResult) throw NeedsBackgroundWork{std::move(work)};
        return *std::exchange(backgroundResult, std::nullopt);
    }
    std::optional<std::string> backgroundResult;  // set while a call is repeated after its background work

    std::vector<std::string> hubs;             // lower-case names of the hubs that the client uses
    std::map<std::string, std::string> query;  // the parameters of the connection's URL
    std::string address;                       // the client's IP address
    std::shared_ptr<Player> player;            // null until the client has signed in
    bool hasLoggedError = false;               // further errors of the same client aren't logged

    // To be called for each received message. Returns the seconds since the one before.
    double OnDataReceived(double now) {
        const double pause = now - std::exchange(lastReceived, now);
        networkDelay = std::max(pause, networkDelay - pause);
        return pause;
    }
    // When the connection was lost, on the servers' clock; null while there is a connection.
    std::optional<double> disconnectedAt;
    double lastReceived = 0;  // when the last message was received, on the servers' clock
    // Estimate of how many seconds the network may have delayed a message. It rises to the length of each
    // pause between messages, and falls while they arrive regularly.
    double networkDelay = 0;
};

class HubHandler {
public:
    virtual ~HubHandler() = default;
    virtual bool Accepts(const Connection& connection) = 0;
    virtual void OnConnected(Connection& connection) = 0;
    // Returns the answer as JSON, or null if the method has none.
    virtual std::optional<std::string> Call(Connection& connection, std::string_view hub,
                                            std::string_view method, std::string_view argumentJson) = 0;
    virtual void OnDisconnected(Connection& connection) = 0;
};

}  // namespace host
