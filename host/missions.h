// What players are asked to do, and what they get for it: some missions are new every day or week, others
// lead from one to the next. Their rules stand in a table.
//
//     realm_.missions.Count(player, {{eMissionConditionType::eQuickPlay}});
#pragma once

#include <vector>

#include "client/data/tables/reward_tables.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/reward_protocol.h"

namespace host {

class Methods;
class Player;
struct Realm;

// Something that a player has done.
struct MissionEvent {
    MissionEvent(eMissionConditionType what, int kind = 0, int count = 1)
        : what(what), kind(kind), count(count) {}
    MissionEvent(eMissionConditionType what, eMissionConditionDetailType kind, int count = 1)
        : MissionEvent(what, static_cast<int>(kind), count) {}

    eMissionConditionType what;
    int kind, count;
};

class Missions {
public:
    explicit Missions(Realm& realm) : realm_(realm) {}
    void Start(Methods& methods);

    void Enter(Player& player, QivServerCommon::LobbyProtocol::ANS_XJ_LOBBY_ENTER& answer);
    void Count(Player& player,
               const std::vector<MissionEvent>& deeds);  // after the Change that they were part of

private:
    using Data = QivServerCommon::BaseProtocol::MissionData;
    using Row = QivData::MissionInfoTable::Info;

    QivServerCommon::LobbyProtocol::ANS_MISSION_REWARD Reward(
        Player& player, const QivServerCommon::LobbyProtocol::REQ_MISSION_REWARD& asked);
    void Report(Player& player, const QivServerCommon::BaseProtocol::UPDATE_MISSION_DATA& notice);

    std::vector<Data> Renew(Player& player);  // answers the new ones
    void RenewAtMidnight();
    bool IsDue(const Row& row, std::int64_t day) const;

    Realm& realm_;
};

}  // namespace host
