// A client's connection to the hubs, as the game's rules see it. How bytes travel is hub_server.h.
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

// Ends a call until this is worked out on another thread; then the call is made again.
struct BackgroundWork {
    std::function<std::string()> work;
};

// Ends a call that has to wait for others; it is made again a little later.
struct RetryLater {};

class Connection {
public:
    // Where a connection is slow, fleeting pushes are left out. One that is ahead goes out before the answer.
    enum class Delivery { Reliable, Unreliable, BeforeAnswer };

    virtual ~Connection() = default;
    // A push that an answer causes goes out after that answer.
    virtual void Push(std::string_view hub, std::string_view method, std::string_view text,
                      Delivery weight = Delivery::Reliable) = 0;
    virtual void Close(const std::string& reason) = 0;

    // What would hold everybody up. A call may do one such thing, and nothing before that can't be done
    // twice.
    std::string RunInBackground(std::function<std::string()> work) {
        if (workedOut) return *std::exchange(workedOut, std::nullopt);
        throw BackgroundWork{std::move(work)};
    }
    std::optional<std::string> workedOut;

    std::vector<std::string> hubs;             // in lower case
    std::map<std::string, std::string> query;  // what the client added to the address
    std::string address;                       // of the machine where it begins
    std::shared_ptr<Player> player;            // who has proved to be behind it
    bool hasErred = false;                     // it stands in the log

    // Something has come. Answers how long nothing did before it.
    double Hear(double now) {
        const double quiet = now - std::exchange(heard, now);
        networkDelay = std::max(quiet, networkDelay - quiet);
        return quiet;
    }
    std::optional<double> brokenAt;  // none while its client is there
    double heard = 0;                // when something last came
    double networkDelay = 0;         // seconds it may be behind: so long nothing came just before
};

class HubHandler {
public:
    virtual ~HubHandler() = default;
    virtual bool Accepts(const Connection& connection) = 0;
    virtual void OnConnected(Connection& connection) = 0;
    // Answers none to what wants no answer.
    virtual std::optional<std::string> Call(Connection& connection, std::string_view hub,
                                            std::string_view method, std::string_view text) = 0;
    virtual void OnDisconnected(Connection& connection) = 0;
};

}  // namespace host
