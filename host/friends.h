// Friends, blocked players and the like, stored beside the accounts.
#pragma once

#include <vector>

#include "client/net/protocol/buddy_protocol.h"
#include "engine/core/random.h"
#include "host/database.h"

namespace host {

// The relations between players. Each player has at most one state for another player: friend, blocked, has
// asked to become a friend, and so on. Player A can have another state for B than B has for A.
class Friends {
public:
    using State = QivServerCommon::BuddyProtocol::eBuddyState;
    struct Relation {
        std::int64_t accountId = 0;  // the other player
        State state = State::None;
    };

    explicit Friends(Database& database);

    State StateOf(std::int64_t accountId, std::int64_t otherId);
    bool HasBlocked(std::int64_t accountId, std::int64_t otherId) {
        return StateOf(accountId, otherId) == State::BlockList;
    }
    // The state that this player has for each other player, the oldest relation first.
    std::vector<Relation> RelationsFrom(std::int64_t accountId);
    int Count(std::int64_t accountId, State state);
    std::vector<Relation> RelationsTo(std::int64_t accountId);  // the state that others have for this player

    // Whether `otherId` can be recommended as a friend. A player is never recommended to himself.
    bool CanRecommend(std::int64_t accountId, std::int64_t otherId);
    std::vector<std::int64_t> RandomRecommendablePlayers(std::int64_t accountId, int maxCount);

    void SetState(std::int64_t accountId, std::int64_t otherId, State state);
    void RemoveAllWithState(std::int64_t accountId, State state);  // forgets all players with this state

private:
    std::vector<Relation> ReadRelations(std::string_view sql, std::int64_t accountId);
    std::vector<std::int64_t> FindRecommendablePlayers(std::int64_t accountId, std::int64_t firstId,
                                                       std::int64_t endId, int maxCount);

    Database& database_;
    engine::Random random_;
};

}  // namespace host
