// All that the game's hubs do.
#pragma once

#include "host/connection.h"
#include "host/timers.h"

namespace host {

class Hubs : public Rules {
public:
    explicit Hubs(Timers& timers);

    bool Admits(const Connection& connection) override;
    void Came(Connection& connection) override;
    std::optional<std::string> Call(Connection& connection, std::string_view hub, std::string_view method,
                                    std::string_view text) override;
    void Left(Connection& connection) override;

private:
    [[maybe_unused]] Timers& timers_;
};

}  // namespace host
