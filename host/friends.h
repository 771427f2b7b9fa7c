// What players are to each other, kept beside the accounts. Each knows another one in one way at most.
#pragma once

#include <vector>

#include "client/net/protocol/buddy_protocol.h"
#include "engine/core/random.h"
#include "host/database.h"

namespace host {

class Friends {
public:
    using State = QivServerCommon::BuddyProtocol::eBuddyState;
    struct Known {
        std::int64_t account = 0;
        State state = State::None;
    };

    explicit Friends(Database& database);

    State Of(std::int64_t account, std::int64_t other);  // what the other one is to him
    bool Blocks(std::int64_t account, std::int64_t other) { return Of(account, other) == State::BlockList; }
    std::vector<Known> All(std::int64_t account);
    int Count(std::int64_t account, State state);
    std::vector<Known> WhoKnow(std::int64_t account);                     // and what he is to them
    std::vector<std::int64_t> Strangers(std::int64_t account, int most);  // any who have a name
    bool AreStrangers(std::int64_t account, std::int64_t other);          // so that one can be suggested

    void Set(std::int64_t account, std::int64_t other, State state);  // None: forgets him
    void Forget(std::int64_t account, State state);                   // all of that kind

private:
    Database& database_;
    engine::Random random_;
};

}  // namespace host
