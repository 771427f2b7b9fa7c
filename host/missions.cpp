#include "host/missions.h"

#include "host/methods.h"
#include "host/server_context.h"

using namespace QivServerCommon::BaseProtocol;
using namespace QivServerCommon::LobbyProtocol;

namespace host {

namespace {

// MissionDefinition::Class. A permanent mission stays until the player has completed it.
enum MissionClass : int { kDaily, kWeekly, kPermanent };

// Returns the number of the day or week in which a mission is available. When that number changes, the
// mission has expired.
std::int64_t DayOrWeekNumber(int missionClass, std::int64_t day) {
    switch (missionClass) {
        case kDaily:
            return day;
        case kWeekly:
            return day / 7;
        default:
            return 0;  // permanent missions never expire
    }
}

// Returns how much the events add to the progress of a mission. In the mission's definition, `Condition` and
// `Data1` say which events count.
int CountMatchingEvents(const QivData::MissionInfoTable::Info& definition,
                        const std::vector<MissionEvent>& events) {
    int count = 0;
    for (const MissionEvent& event : events)
        if (static_cast<int>(event.condition) == definition.Condition && event.detail == definition.Data1)
            count += event.count;
    return count;
}

}  // namespace

void Missions::Start(Methods& methods) {
    methods.Add(Hub::Lobby, *this, &Missions::ClaimReward, &Missions::OnTrainingReported);
    CheckForNewDay();
}

// ---- new missions every day and week ----

// Returns null if the table no longer has the mission.
const Missions::MissionDefinition* Missions::DefinitionOf(const Mission& mission) const {
    return server_.tables.missions.GetItem(mission.Id());
}

bool Missions::HasExpired(const Mission& mission, std::int64_t lastMissionReset) const {
    const MissionDefinition* definition = DefinitionOf(mission);
    return !definition || DayOrWeekNumber(definition->Class, lastMissionReset) !=
                              DayOrWeekNumber(definition->Class, server_.LocalDayNumber());
}

// Whether the player has completed a mission, but hasn't claimed its reward before it expired.
bool Missions::HasExpiredWithUnclaimedReward(const Mission& mission, std::int64_t lastMissionReset) const {
    const MissionDefinition* definition = DefinitionOf(mission);
    const bool isClaimed = mission.IsRewardClaimed();
    const int progress = mission.Progress();
    return definition && !isClaimed && progress >= definition->Value && HasExpired(mission, lastMissionReset);
}

// Returns the number of groups that take turns, for example from day to day. They are numbered from 1.
int Missions::GroupCount(int missionClass) const {
    int groupCount = 1;
    for (const MissionDefinition& definition : server_.tables.missions.Infos.Info)
        if (definition.Class == missionClass) groupCount = std::max(groupCount, definition.group);
    return groupCount;
}

// Whether the mission is given to all players automatically on that day.
bool Missions::IsGivenOnDay(const MissionDefinition& definition, std::int64_t day) const {
    if (definition.Class == kPermanent) {
        const auto* previousMission = server_.tables.missions.GetRinkItem(definition.ID);
        return !previousMission;  // otherwise this one starts when the player claims that one's reward
    }
    const bool belongsToGroup = definition.group != 0;
    if (!belongsToGroup) return true;
    const std::int64_t activeGroup =
        1 + DayOrWeekNumber(definition.Class, day) % GroupCount(definition.Class);
    return definition.group == activeGroup;
}

// Replaces the missions that have expired since the last reset, and returns the new ones. The caller saves
// the account.
std::vector<MissionData> Missions::ReplaceExpiredMissions(Player& player) {
    Account& account = player.account;
    const std::int64_t lastMissionReset = std::exchange(account.missionsRenewedOn, server_.LocalDayNumber());
    // Comes before the mails, because it can complete further missions that have expired.
    AddProgressForExpiredUnclaimedMissions(player, lastMissionReset);
    MailUnclaimedRewards(player, lastMissionReset);
    std::erase_if(account.missions,
                  [&](const Mission& mission) { return HasExpired(mission, lastMissionReset); });
    return AddNewMissions(account.missions);
}

// Adds to the progress of a mission like "complete three missions". Returns whether the mission has made
// progress.
bool Missions::AddProgressIfCountsMissions(Mission& mission, int completedCount) const {
    const MissionDefinition* definition = DefinitionOf(mission);
    const bool countsCompletedMissions =
        definition && eMissionConditionType{definition->Condition} == eMissionConditionType::eMission;
    const bool isClaimed = mission.IsRewardClaimed();
    if (!countsCompletedMissions || isClaimed) return false;
    const int progress = mission.Progress(), requiredCount = definition->Value;
    if (progress >= requiredCount) return false;
    mission.SetProgress(std::min(progress + completedCount, requiredCount));
    return true;
}

// Counts the missions that were completed, but have expired before their reward was claimed, for missions
// like "complete three missions". All others are counted when their reward is claimed.
void Missions::AddProgressForExpiredUnclaimedMissions(Player& player, std::int64_t lastMissionReset) {
    auto& missions = player.account.missions;
    const auto completedCount = static_cast<int>(std::ranges::count_if(missions, [&](const Mission& mission) {
        return HasExpiredWithUnclaimedReward(mission, lastMissionReset);
    }));
    if (completedCount == 0) return;

    SYNC_MISSION_DATA update;
    for (Mission& mission : missions) {
        // Also for expired missions, because their rewards are mailed if this completes them.
        const bool hasProgress = AddProgressIfCountsMissions(mission, completedCount);
        const bool isShownByClient = !HasExpired(mission, lastMissionReset);
        if (hasProgress && isShownByClient) update.AddMission(mission);
    }
    if (!update.Missions().empty()) server_.SendAfterCommit(player, update);
}

// Sends the player by mail the rewards that he hasn't claimed before their missions expired.
void Missions::MailUnclaimedRewards(Player& player, std::int64_t lastMissionReset) {
    for (const Mission& mission : player.account.missions) {
        if (!HasExpiredWithUnclaimedReward(mission, lastMissionReset)) continue;
        const MissionDefinition& definition = *DefinitionOf(mission);
        server_.SendMail(player, {.title = text_id::IdOf(definition.TitleID),
                                  .text = text_id::kMissionDoneInTime,
                                  .gift = {definition.RewardItem, definition.RewardValue}});
    }
}

// Adds today's missions that the player doesn't have yet, and returns them, so that his client can be told.
std::vector<MissionData> Missions::AddNewMissions(std::vector<Mission>& missions) const {
    const std::int64_t today = server_.LocalDayNumber();
    const std::vector<MissionDefinition>& allMissions = server_.tables.missions.Infos.Info;
    std::vector<Mission> added;
    for (const MissionDefinition& definition : allMissions) {
        const bool hasMission = std::ranges::count(missions, definition.ID, &Mission::Id) > 0;
        if (hasMission || !IsGivenOnDay(definition, today)) continue;
        added.emplace_back().SetId(definition.ID);
        missions.push_back(added.back());
    }
    return added;
}

// Gives new missions to players who are online at midnight. Checks the date every few seconds, because a
// single timer for midnight would be late if the machine sleeps. One of the checks is right after midnight,
// so that players needn't wait for the next one.
void Missions::CheckForNewDay() {
    constexpr double kDay = 86'400, kCheckInterval = 5;  // seconds
    const engine::Date now = server_.LocalTime();
    // The next midnight, plus one second so that the new day has begun for sure.
    const double untilMidnight = kDay + 1 - now.SecondsSince(now.StartOfDay());
    server_.timers.After(std::min(untilMidnight, kCheckInterval), [this] {
        CheckForNewDay();
        RenewForOnlinePlayers();
    });
}

// Renews the missions of all players who are online and still have those of an earlier day, and shows them
// the new ones. If an account can't be saved, the disk is probably full. Then the next check tries again.
void Missions::RenewForOnlinePlayers() {
    for (const PlayerPtr& player : server_.players.All()) {
        if (player->account.missionsRenewedOn == server_.LocalDayNumber()) continue;
        std::vector<Mission> newMissions;
        const bool isSaved = server_.TryChangeAccount(*player, "can't save new daily missions",
                                                      [&] { newMissions = ReplaceExpiredMissions(*player); });
        if (!isSaved) return;
        if (newMissions.empty()) continue;
        SYNC_NEW_MISSION_DATA push;
        push.SetMissions(std::move(newMissions));
        player->Send(Hub::Lobby, push);
    }
}

void Missions::RenewMissions(Player& player) {
    server_.TryChangeAccount(player, "can't save new missions", [&] { ReplaceExpiredMissions(player); });
}

// Adds the player's missions to the answer: the current ones, and only the ids of those that he has finished
// for good.
void Missions::AddMissionsTo(ANS_XJ_LOBBY_ENTER& answer, const Player& player) const {
    for (const Mission& mission : player.account.missions) {
        const MissionDefinition* definition = DefinitionOf(mission);
        if (!definition) continue;
        const bool isFinishedForGood = definition->Class == kPermanent && mission.IsRewardClaimed();
        if (isFinishedForGood)
            answer.AddCompletedMission(mission.Id());
        else
            answer.AddMission(mission);
    }
}

// ---- progress ----

// Adds the events that a mission asks for to its progress. Returns whether the mission has made progress.
bool Missions::AdvanceMission(Mission& mission, const std::vector<MissionEvent>& events) const {
    const MissionDefinition* definition = DefinitionOf(mission);
    const bool isRewardClaimed = mission.IsRewardClaimed();
    if (!definition || isRewardClaimed) return false;
    const int oldProgress = mission.Progress(), goal = definition->Value;
    const int newProgress = std::min(oldProgress + CountMatchingEvents(*definition, events), goal);
    if (newProgress <= oldProgress) return false;
    mission.SetProgress(newProgress);
    return true;
}

// Adds each event to all missions that ask for it, and tells the client the new progress. Not to be called
// inside ChangeAccount(): the client is told at once, even if the outer change fails later.
void Missions::AddProgress(Player& player, const std::vector<MissionEvent>& events) {
    auto updatedMissions = player.account.missions;  // a copy: only TryChangeAccount() may change the account
    SYNC_MISSION_DATA update;
    for (Mission& mission : updatedMissions)
        if (AdvanceMission(mission, events)) update.AddMission(mission);
    if (update.Missions().empty()) return;
    // An error here must not undo the purchase or match that has caused the progress.
    const bool isSaved = server_.TryChangeAccount(player, "can't save the progress of missions",
                                                  [&] { player.account.missions = updatedMissions; });
    if (isSaved) player.Send(Hub::Lobby, update);
}

// Counts a match against bots for the player's missions. The server ignores the number of matches that the
// client reports, and counts one each time after such a match has ended: see
// Player::canCountTrainingForMissions.
void Missions::OnTrainingReported(Player& player, const UPDATE_MISSION_DATA&) {
    if (!player.canCountTrainingForMissions) return;
    player.canCountTrainingForMissions = false;
    AddProgress(player, {{eMissionConditionType::eMatchGame, eMissionConditionDetailType::eTraining}});
}

// ---- rewards ----

// Returns a result code that says why the mission's reward can't be claimed, or 0 if it can.
int Missions::ReasonToRefuseReward(const Mission& mission, const MissionDefinition& definition) const {
    const bool isClaimed = mission.IsRewardClaimed();
    const int progress = mission.Progress();
    if (isClaimed || progress < definition.Value) return eRtn_Mission_Not_Complete;
    // The answer to the client can only describe rewards that are a number in the account, like gold, and no
    // items of the inventory.
    const bool isCounter = server_.tables.CounterIndex(definition.RewardItem) >= 0;
    return isCounter ? 0 : eRtn_Mission_RewardItem_Error;
}

// The player must have the mission.
Missions::Mission& Missions::MissionOf(Player& player, int missionId) {
    return *std::ranges::find(player.account.missions, missionId, &Mission::Id);
}

// Gives the player the reward of a completed mission, and starts the mission that follows it, if there is
// one. The answer contains the mission that the client shows from now on.
ANS_MISSION_REWARD Missions::GiveRewardAndStartNext(Player& player, const MissionDefinition& definition) {
    const MissionDefinition* const next = server_.tables.missions.GetItem(definition.Link);
    ANS_MISSION_REWARD answer;
    server_.ChangeAccount(player, [&] {
        MissionOf(player, definition.ID).SetRewardClaimed(true);
        const auto granted = server_.GrantGift(player, {definition.RewardItem, definition.RewardValue});
        // Rewards of missions are always gold or the like.
        answer.SetBalance(granted.currency, granted.newBalance);
        if (next) player.account.missions.emplace_back().SetId(next->ID);
    });
    // For missions like "complete three missions", a mission is completed when its reward is claimed.
    const MissionEvent missionCompleted{eMissionConditionType::eMission,
                                        eMissionConditionDetailType::eCompleteMissionCount};
    AddProgress(player, {missionCompleted});
    answer.SetMission(MissionOf(player, next ? next->ID : definition.ID));
    return answer;
}

// Gives the player the reward of a mission that he has completed. If that is refused, the answer contains the
// mission with its true progress.
ANS_MISSION_REWARD Missions::ClaimReward(Player& player, const REQ_MISSION_REWARD& request) {
    const int missionId = request.MissionId();
    const auto mission = std::ranges::find(player.account.missions, missionId, &Mission::Id);
    const MissionDefinition* const definition = server_.tables.missions.GetItem(missionId);
    if (mission == player.account.missions.end() || !definition)
        throw RequestError{eRtn_User_Mission_Not_Found};

    const int reasonToRefuse = ReasonToRefuseReward(*mission, *definition);
    if (reasonToRefuse == 0) return GiveRewardAndStartNext(player, *definition);
    ANS_MISSION_REWARD answer;
    answer.SetResultCode(reasonToRefuse);
    answer.SetMission(*mission);
    return answer;
}

}  // namespace host
