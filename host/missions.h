// Missions: what players are asked to do, and the rewards for it. Some missions are replaced every day or
// week, others lead from one to the next. The mission table defines them.
#pragma once

#include <vector>

#include "client/data/tables/reward_tables.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/reward_protocol.h"

namespace host {

class Methods;
class Player;
struct ServerContext;

// Something that a player has done, and that missions may count.
struct MissionEvent {
    MissionEvent(eMissionConditionType condition, int detail = 0, int count = 1)
        : condition(condition), detail(detail), count(count) {}
    MissionEvent(eMissionConditionType condition, eMissionConditionDetailType detail, int count = 1)
        : MissionEvent(condition, static_cast<int>(detail), count) {}

    eMissionConditionType condition;
    int detail;  // for example, which kind of item was bought
    int count;
};

class Missions {
public:
    explicit Missions(ServerContext& server) : server_(server) {}
    void Start(Methods& methods);

    // Replaces the player's expired missions by new ones. To be called when he enters the lobby.
    void RenewMissions(Player& player);
    void AddMissionsTo(QivServerCommon::LobbyProtocol::ANS_XJ_LOBBY_ENTER& answer,
                       const Player& player) const;
    // Adds to the progress of the player's missions, and saves it. If a purchase or a match has caused the
    // events, its changes of the account have to be saved before this call.
    void AddProgress(Player& player, const std::vector<MissionEvent>& events);

private:
    using Mission = QivServerCommon::BaseProtocol::MissionData;
    using MissionDefinition = QivData::MissionInfoTable::Info;

    QivServerCommon::LobbyProtocol::ANS_MISSION_REWARD ClaimReward(
        Player& player, const QivServerCommon::LobbyProtocol::REQ_MISSION_REWARD& request);
    void OnTrainingReported(Player& player, const QivServerCommon::BaseProtocol::UPDATE_MISSION_DATA& update);

    std::vector<Mission> ReplaceExpiredMissions(Player& player);
    void AddProgressForExpiredUnclaimedMissions(Player& player, std::int64_t lastMissionReset);
    bool AdvanceMission(Mission& mission, const std::vector<MissionEvent>& events) const;
    bool AddProgressIfCountsMissions(Mission& mission, int completedCount) const;
    void MailUnclaimedRewards(Player& player, std::int64_t lastMissionReset);
    std::vector<Mission> AddNewMissions(std::vector<Mission>& missions) const;
    void CheckForNewDay();
    void RenewForOnlinePlayers();

    static Mission& MissionOf(Player& player, int missionId);
    const MissionDefinition* DefinitionOf(const Mission& mission) const;
    bool HasExpired(const Mission& mission, std::int64_t lastMissionReset) const;
    bool HasExpiredWithUnclaimedReward(const Mission& mission, std::int64_t lastMissionReset) const;
    QivServerCommon::LobbyProtocol::ANS_MISSION_REWARD GiveRewardAndStartNext(
        Player& player, const MissionDefinition& definition);
    int ReasonToRefuseReward(const Mission& mission, const MissionDefinition& definition) const;
    int GroupCount(int missionClass) const;
    bool IsGivenOnDay(const MissionDefinition& definition, std::int64_t day) const;

    ServerContext& server_;
};

}  // namespace host
