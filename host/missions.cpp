#include "host/missions.h"

#include "host/methods.h"
#include "host/realm.h"

using namespace QivServerCommon::BaseProtocol;
using namespace QivServerCommon::LobbyProtocol;

namespace host {

namespace {

enum MissionClass : int { kDaily, kWeekly, kOnce };

// Returns the number of the day or week in which a mission is available. When it changes, the mission is
// over.
std::int64_t PeriodOf(int missionClass, std::int64_t day) {
    switch (missionClass) {
        case kDaily:
            return day;
        case kWeekly:
            return day / 7;
        default:
            return 0;  // such a mission stays until it is completed
    }
}

}  // namespace

void Missions::Start(Methods& methods) {
    methods.Add(Hub::Lobby, *this, &Missions::ClaimReward, &Missions::OnTrainingReported);
    RenewAtMidnight();
}

// ---- new missions every day and week ----

// Returns null if the table no longer has the mission.
const Missions::Row* Missions::RowOf(const Mission& mission) const {
    return realm_.tables.missions.GetItem(mission.ID);
}

bool Missions::IsOver(const Mission& mission, std::int64_t lastRenewal) const {
    const Row* row = RowOf(mission);
    return !row || PeriodOf(row->Class, lastRenewal) != PeriodOf(row->Class, realm_.Today());
}

// Whether the player has completed a mission, but not claimed its reward before it was over.
bool Missions::IsUnclaimed(const Mission& mission, std::int64_t lastRenewal) const {
    const Row* row = RowOf(mission);
    const bool isClaimed = mission.IC;
    const int progress = mission.V;
    return row && !isClaimed && progress >= row->Value && IsOver(mission, lastRenewal);
}

// Whether players get this mission by themselves on that day. Groups of daily missions alternate from day to
// day, and groups of weekly ones from week to week.
bool Missions::IsAvailable(const Row& row, std::int64_t day) const {
    const auto& table = realm_.tables.missions;
    if (row.Class == kOnce) {
        const bool followsAnother = table.GetRinkItem(row.ID) != nullptr;
        return !followsAnother;
    }
    if (row.group == 0) return true;  // belongs to no group, and is always available
    int groups = 1;                   // number of groups, which are numbered from 1
    for (const Row& other : table.Infos.Info)
        if (other.Class == row.Class) groups = std::max(groups, other.group);
    return row.group == 1 + PeriodOf(row.Class, day) % groups;
}

// Replaces the missions that are over since the last renewal, and returns the new ones. The caller saves the
// account.
std::vector<MissionData> Missions::Renew(Player& player) {
    Account& account = player.account;
    const std::int64_t lastRenewal = std::exchange(account.missionDay, realm_.Today());
    CountUnclaimedMissions(player, lastRenewal);  // first, because this can complete further missions
    MailUnclaimedRewards(player, lastRenewal);
    std::erase_if(account.missions, [&](const Mission& mission) { return IsOver(mission, lastRenewal); });
    return AddNewMissions(account.missions);
}

// Some missions ask to complete other missions. Those count when their reward is claimed, or here, if the
// player hasn't claimed it in time.
void Missions::CountUnclaimedMissions(Player& player, std::int64_t lastRenewal) {
    auto& missions = player.account.missions;
    const auto isUnclaimed = [&](const Mission& mission) { return IsUnclaimed(mission, lastRenewal); };
    const auto unclaimed = static_cast<int>(std::ranges::count_if(missions, isUnclaimed));
    if (unclaimed == 0) return;

    SYNC_MISSION_DATA update;
    for (Mission& mission : missions) {
        const Row* row = RowOf(mission);
        const bool countsMissions =
            row && eMissionConditionType{row->Condition} == eMissionConditionType::eMission;
        const bool isClaimed = mission.IC;
        int& progress = mission.V;
        if (!countsMissions || isClaimed || progress >= row->Value) continue;
        progress = std::min(progress + unclaimed, row->Value);
        if (!IsOver(mission, lastRenewal)) update.MD.push_back(mission);  // changed missions
    }
    if (!update.MD.empty()) realm_.SendAfterCommit(player, update);
}

// Players who forget to claim a reward in time get it by mail.
void Missions::MailUnclaimedRewards(Player& player, std::int64_t lastRenewal) {
    for (const Mission& mission : player.account.missions) {
        if (!IsUnclaimed(mission, lastRenewal)) continue;
        const Row& row = *RowOf(mission);
        realm_.SendMail(player, {.title = text_id::IdOf(row.TitleID),
                                 .text = text_id::kMissionDoneInTime,
                                 .gift = {row.RewardItem, row.RewardValue}});
    }
}

// Adds today's missions that the player doesn't have yet, and returns them, so that his client can be told.
std::vector<MissionData> Missions::AddNewMissions(std::vector<Mission>& missions) const {
    const std::int64_t today = realm_.Today();
    const std::vector<Row>& allMissions = realm_.tables.missions.Infos.Info;
    std::vector<Mission> added;
    for (const Row& row : allMissions) {
        const bool hasMission = std::ranges::count(missions, row.ID, &Mission::ID) > 0;
        if (hasMission || !IsAvailable(row, today)) continue;
        added.push_back({.ID = row.ID});
        missions.push_back(added.back());
    }
    return added;
}

// Gives new missions to players who are online at midnight. If the changes can't be saved, the next check
// tries again.
void Missions::RenewAtMidnight() {
    constexpr double kDay = 86'400, kCheckInterval = 5;  // seconds; the machine may sleep past midnight
    const engine::Date now = realm_.LocalTime();
    // The next midnight, plus one second so that the new day has begun for sure.
    const double untilMidnight = kDay + 1 - now.SecondsSince(now.StartOfDay());
    realm_.timers.After(std::min(untilMidnight, kCheckInterval), [this] {
        RenewAtMidnight();
        for (const PlayerPtr& player : realm_.players.All()) {
            if (player->account.missionDay == realm_.Today()) continue;
            SYNC_NEW_MISSION_DATA push;
            const bool isSaved = realm_.TryChangeAccount(*player, "can't save new daily missions",
                                                         [&] { push.MD = Renew(*player); });  // new missions
            if (!isSaved) return;
            if (!push.MD.empty()) player->Send(Hub::Lobby, push);
        }
    });
}

// Adds the player's missions to the answer: active ones in `MD`, and the ids of those that are finished
// forever in `CSM`.
void Missions::Enter(Player& player, ANS_XJ_LOBBY_ENTER& answer) {
    realm_.TryChangeAccount(player, "can't save new missions", [&] { Renew(player); });
    for (const Mission& mission : player.account.missions) {
        const Row* row = RowOf(mission);
        if (!row) continue;
        const bool isClaimed = mission.IC;
        const bool isFinished = isClaimed && row->Class == kOnce;
        if (isFinished)
            answer.CSM.push_back(mission.ID);  // finished missions
        else
            answer.MD.push_back(mission);  // active missions
    }
}

// ---- progress ----

// Adds each event to all missions that ask for it, and tells the client the new progress. In the table,
// `Condition` and `Data1` say what a mission asks for, and `Value` how often.
void Missions::AddProgress(Player& player, const std::vector<MissionEvent>& events) {
    auto missions = player.account.missions;
    SYNC_MISSION_DATA update;
    for (Mission& mission : missions) {
        const Row* row = RowOf(mission);
        if (!row) continue;  // a player who is offline can still have a mission that was removed
        int& savedProgress = mission.V;
        int progress = savedProgress;
        for (const MissionEvent& event : events)
            if (static_cast<int>(event.condition) == row->Condition && event.detail == row->Data1)
                progress += event.count;
        progress = std::min(progress, row->Value);
        const bool isRewarded = mission.IC;
        if (isRewarded || progress <= savedProgress) continue;
        savedProgress = progress;
        update.MD.push_back(mission);  // changed missions
    }
    if (update.MD.empty()) return;
    // What the player did stays valid if its progress can't be saved.
    const bool isSaved = realm_.TryChangeAccount(player, "can't save the progress of missions",
                                                 [&] { player.account.missions = missions; });
    if (isSaved) player.Send(Hub::Lobby, update);
}

// A client counts its matches against bots itself. The server ignores that number, and counts one match for
// each whose end it was told of.
void Missions::OnTrainingReported(Player& player, const UPDATE_MISSION_DATA&) {
    if (!player.hasNewTraining) return;
    player.hasNewTraining = false;
    AddProgress(player, {{eMissionConditionType::eMatchGame, eMissionConditionDetailType::eTraining}});
}

// ---- rewards ----

// Returns a result code that says why the mission's reward can't be claimed, or 0 if it can.
int Missions::ClaimError(const Mission& mission, const Row& row) const {
    const bool isClaimed = mission.IC;
    const int progress = mission.V;
    if (isClaimed || progress < row.Value) return eRtn_Mission_Not_Complete;
    // The answer to the client can only describe gold and other counters.
    const bool isCounter = realm_.tables.CounterIndex(row.RewardItem) >= 0;
    return isCounter ? 0 : eRtn_Mission_RewardItem_Error;
}

// Gives the player the reward of a completed mission, and starts the mission that follows it, if there is
// one. A refusal tells the client the true progress.
ANS_MISSION_REWARD Missions::ClaimReward(Player& player, const REQ_MISSION_REWARD& request) {
    auto& missions = player.account.missions;
    const int missionId = request.MI;
    const auto mission = std::ranges::find(missions, missionId, &Mission::ID);
    const Row* const row = realm_.tables.missions.GetItem(missionId);
    if (mission == missions.end() || !row) throw Refusal{eRtn_User_Mission_Not_Found};
    ANS_MISSION_REWARD answer;
    Mission& shownMission = answer.MI;
    shownMission = *mission;
    const int error = ClaimError(*mission, *row);
    answer.RS = error;  // result code
    if (error != 0) return answer;

    const Row* next = realm_.tables.missions.GetItem(row->Link);
    realm_.ChangeAccount(player, [&] {
        mission->IC = true;  // claimed
        const auto granted = realm_.GrantGift(player, {row->RewardItem, row->RewardValue});
        answer.GI = granted.counter;  // index of the changed counter
        answer.C = granted.newCount;  // how much of it the player has now
        if (next) missions.push_back({.ID = next->ID});
    });
    AddProgress(player,
                {{eMissionConditionType::eMission, eMissionConditionDetailType::eCompleteMissionCount}});
    const int shownId = next ? next->ID : row->ID;
    shownMission = *std::ranges::find(missions, shownId, &Mission::ID);
    return answer;
}

}  // namespace host
