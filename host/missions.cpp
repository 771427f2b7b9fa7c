#include "host/missions.h"

#include "host/methods.h"
#include "host/realm.h"

using namespace QivServerCommon::BaseProtocol;
using namespace QivServerCommon::LobbyProtocol;

namespace host {

namespace {

// MissionDefinition::Class. A permanent mission stays until the player has completed it.
enum MissionClass : int { kDaily, kWeekly, kPermanent };

// Returns the number of the day or week in which a mission is available. When that number changes, the
// mission has expired.
std::int64_t PeriodOf(int missionClass, std::int64_t day) {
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
    return realm_.tables.missions.GetItem(mission.ID);
}

bool Missions::HasExpired(const Mission& mission, std::int64_t lastMissionReset) const {
    const MissionDefinition* definition = DefinitionOf(mission);
    return !definition || PeriodOf(definition->Class, lastMissionReset) !=
                              PeriodOf(definition->Class, realm_.LocalDayNumber());
}

// Whether the player has completed a mission, but hasn't claimed its reward before it expired.
bool Missions::HasExpiredUnclaimed(const Mission& mission, std::int64_t lastMissionReset) const {
    const MissionDefinition* definition = DefinitionOf(mission);
    const bool isClaimed = mission.IC;
    const int progress = mission.V;
    return definition && !isClaimed && progress >= definition->Value && HasExpired(mission, lastMissionReset);
}

// Whether the mission is given to all players automatically on that day. Groups of daily missions alternate
// from day to day, and groups of weekly ones from week to week.
bool Missions::IsGivenOnDay(const MissionDefinition& definition, std::int64_t day) const {
    const auto& table = realm_.tables.missions;
    if (definition.Class == kPermanent) {
        // A mission that follows another one starts when the player claims that one's reward. GetRinkItem()
        // finds the mission before this one.
        const bool followsAnother = table.GetRinkItem(definition.ID) != nullptr;
        return !followsAnother;
    }
    if (definition.group == 0) return true;  // belongs to no group, and is given on every day
    int groupCount = 1;                      // groups are numbered from 1
    for (const MissionDefinition& other : table.Infos.Info)
        if (other.Class == definition.Class) groupCount = std::max(groupCount, other.group);
    return definition.group == 1 + PeriodOf(definition.Class, day) % groupCount;
}

// Replaces the missions that have expired since the last reset, and returns the new ones. The caller saves
// the account.
std::vector<MissionData> Missions::ReplaceExpiredMissions(Player& player) {
    Account& account = player.account;
    const std::int64_t lastMissionReset = std::exchange(account.missionDay, realm_.LocalDayNumber());
    // This comes first, because it can complete further missions.
    AddProgressForUnclaimedMissions(player, lastMissionReset);
    MailUnclaimedRewards(player, lastMissionReset);
    std::erase_if(account.missions,
                  [&](const Mission& mission) { return HasExpired(mission, lastMissionReset); });
    return AddNewMissions(account.missions);
}

// Adds to the progress of a mission that asks to complete other missions, for example three of them. Returns
// whether the mission has made progress.
bool Missions::AddProgressForCompletedMissions(Mission& mission, int completedCount) const {
    const MissionDefinition* definition = DefinitionOf(mission);
    const bool countsCompletedMissions =
        definition && eMissionConditionType{definition->Condition} == eMissionConditionType::eMission;
    const bool isClaimed = mission.IC;
    if (!countsCompletedMissions || isClaimed) return false;
    int& progress = mission.V;
    const int requiredCount = definition->Value;
    if (progress >= requiredCount) return false;
    progress = std::min(progress + completedCount, requiredCount);
    return true;
}

// Adds progress to missions that ask to complete other missions. Normally, a completed mission counts for
// them when the player claims its reward. Those that have expired unclaimed are counted here instead, before
// they are removed.
void Missions::AddProgressForUnclaimedMissions(Player& player, std::int64_t lastMissionReset) {
    auto& missions = player.account.missions;
    const auto hasExpiredUnclaimed = [&](const Mission& mission) {
        return HasExpiredUnclaimed(mission, lastMissionReset);
    };
    const auto expiredUnclaimedCount = static_cast<int>(std::ranges::count_if(missions, hasExpiredUnclaimed));
    if (expiredUnclaimedCount == 0) return;

    SYNC_MISSION_DATA update;
    for (Mission& mission : missions) {
        // This can still complete an expired mission. Its reward is then sent by mail, but the mission
        // doesn't count for those that ask to complete missions.
        const bool hasProgress = AddProgressForCompletedMissions(mission, expiredUnclaimedCount);
        const bool isShown = !HasExpired(mission, lastMissionReset);  // on the client
        if (hasProgress && isShown) update.MD.push_back(mission);     // missions with progress
    }
    if (!update.MD.empty()) realm_.SendAfterCommit(player, update);
}

// Sends the player by mail the rewards that he hasn't claimed before their missions expired.
void Missions::MailUnclaimedRewards(Player& player, std::int64_t lastMissionReset) {
    for (const Mission& mission : player.account.missions) {
        if (!HasExpiredUnclaimed(mission, lastMissionReset)) continue;
        const MissionDefinition& definition = *DefinitionOf(mission);
        realm_.SendMail(player, {.title = text_id::IdOf(definition.TitleID),
                                 .text = text_id::kMissionDoneInTime,
                                 .gift = {definition.RewardItem, definition.RewardValue}});
    }
}

// Adds today's missions that the player doesn't have yet, and returns them, so that his client can be told.
std::vector<MissionData> Missions::AddNewMissions(std::vector<Mission>& missions) const {
    const std::int64_t today = realm_.LocalDayNumber();
    const std::vector<MissionDefinition>& allMissions = realm_.tables.missions.Infos.Info;
    std::vector<Mission> added;
    for (const MissionDefinition& definition : allMissions) {
        const bool hasMission = std::ranges::count(missions, definition.ID, &Mission::ID) > 0;
        if (hasMission || !IsGivenOnDay(definition, today)) continue;
        added.push_back({.ID = definition.ID});
        missions.push_back(added.back());
    }
    return added;
}

// Gives new missions to players who are online at midnight. Checks the date every few seconds, because a
// single timer for midnight would be late if the machine sleeps. One of the checks is right after midnight,
// so that players needn't wait for the next one.
void Missions::CheckForNewDay() {
    constexpr double kDay = 86'400, kCheckInterval = 5;  // seconds
    const engine::Date now = realm_.LocalTime();
    // The next midnight, plus one second so that the new day has begun for sure.
    const double untilMidnight = kDay + 1 - now.SecondsSince(now.StartOfDay());
    realm_.timers.After(std::min(untilMidnight, kCheckInterval), [this] {
        CheckForNewDay();
        RenewForOnlinePlayers();
    });
}

// Renews the missions of all players who are online and still have those of an earlier day, and shows them
// the new ones. If an account can't be saved, the disk is probably full. Then the next check tries again.
void Missions::RenewForOnlinePlayers() {
    for (const PlayerPtr& player : realm_.players.All()) {
        if (player->account.missionDay == realm_.LocalDayNumber()) continue;
        SYNC_NEW_MISSION_DATA push;
        std::vector<Mission>& newMissions = push.MD;
        const bool isSaved = realm_.TryChangeAccount(*player, "can't save new daily missions",
                                                     [&] { newMissions = ReplaceExpiredMissions(*player); });
        if (!isSaved) return;
        if (!newMissions.empty()) player->Send(Hub::Lobby, push);
    }
}

// Called when the player enters the lobby. Replaces his expired missions, and adds all missions to the
// answer: the current ones, and the ids of the permanent missions that he has finished.
void Missions::RenewAndListMissions(Player& player, ANS_XJ_LOBBY_ENTER& answer) {
    std::vector<Mission>& currentMissions = answer.MD;
    auto& finishedMissionIds = answer.CSM;
    realm_.TryChangeAccount(player, "can't save new missions", [&] { ReplaceExpiredMissions(player); });
    for (const Mission& mission : player.account.missions) {
        const MissionDefinition* definition = DefinitionOf(mission);
        if (!definition) continue;
        const bool isPermanent = definition->Class == kPermanent;
        const bool isRewardClaimed = mission.IC;
        if (isPermanent && isRewardClaimed)
            finishedMissionIds.push_back(mission.ID);
        else
            currentMissions.push_back(mission);
    }
}

// ---- progress ----

// Adds each event to all missions that ask for it, and tells the client the new progress. Not to be called
// inside ChangeAccount(): the client is told at once, even if the outer change fails later.
void Missions::AddProgress(Player& player, const std::vector<MissionEvent>& events) {
    auto updatedMissions = player.account.missions;  // a copy, which is saved at the end
    SYNC_MISSION_DATA update;
    for (Mission& mission : updatedMissions) {
        const MissionDefinition* definition = DefinitionOf(mission);
        const bool isClaimed = mission.IC;
        if (!definition || isClaimed) continue;  // null: the mission was removed from the table
        int& progress = mission.V;
        const int requiredCount = definition->Value;
        const int newProgress = std::min(progress + CountMatchingEvents(*definition, events), requiredCount);
        if (newProgress <= progress) continue;
        progress = newProgress;
        update.MD.push_back(mission);  // missions with progress
    }
    if (update.MD.empty()) return;
    // If this can't be saved, only the progress is lost: the purchase or match that has caused it isn't
    // undone.
    const bool isSaved = realm_.TryChangeAccount(player, "can't save the progress of missions",
                                                 [&] { player.account.missions = updatedMissions; });
    if (isSaved) player.Send(Hub::Lobby, update);
}

// Counts a match against bots for the player's missions. The server ignores the number of matches that the
// client reports, and counts one each time after such a match has ended: see Player::hasUncountedTraining.
void Missions::OnTrainingReported(Player& player, const UPDATE_MISSION_DATA&) {
    if (!player.hasUncountedTraining) return;
    player.hasUncountedTraining = false;
    AddProgress(player, {{eMissionConditionType::eMatchGame, eMissionConditionDetailType::eTraining}});
}

// ---- rewards ----

// Returns a result code that says why the mission's reward can't be claimed, or 0 if it can.
int Missions::ClaimError(const Mission& mission, const MissionDefinition& definition) const {
    const bool isClaimed = mission.IC;
    const int progress = mission.V;
    if (isClaimed || progress < definition.Value) return eRtn_Mission_Not_Complete;
    // The answer to the client can only describe rewards that are a number in the account, like gold, and no
    // items of the inventory.
    const bool isCounter = realm_.tables.CounterIndex(definition.RewardItem) >= 0;
    return isCounter ? 0 : eRtn_Mission_RewardItem_Error;
}

// Gives the player the reward of a mission, and starts the mission that follows it, if there is one. Returns
// the id of the mission that the client shows from now on: the next one, or else the completed one. `mission`
// can be invalid after this call, because the next one is added to the same list.
int Missions::GiveRewardAndStartNext(Player& player, Mission& mission, const MissionDefinition& definition,
                                     ANS_MISSION_REWARD& answer) {
    const int nextMissionId = definition.Link;
    const MissionDefinition* nextMission = realm_.tables.missions.GetItem(nextMissionId);
    realm_.ChangeAccount(player, [&] {
        mission.IC = true;  // claimed
        const auto granted = realm_.GrantGift(player, {definition.RewardItem, definition.RewardValue});
        answer.GI = granted.currency;   // the reward's currency; ClaimError() refuses items
        answer.C = granted.newBalance;  // how much of that currency the player has now
        if (nextMission) player.account.missions.push_back({.ID = nextMission->ID});
    });
    return nextMission ? nextMission->ID : definition.ID;
}

// Gives the player the reward of a completed mission. The answer contains the mission that the client shows
// from now on. If the reward is refused, that is the same mission with its true progress.
ANS_MISSION_REWARD Missions::ClaimReward(Player& player, const REQ_MISSION_REWARD& request) {
    auto& missions = player.account.missions;
    const int missionId = request.MI;
    const auto mission = std::ranges::find(missions, missionId, &Mission::ID);
    const MissionDefinition* const definition = realm_.tables.missions.GetItem(missionId);
    if (mission == missions.end() || !definition) throw Refusal{eRtn_User_Mission_Not_Found};
    ANS_MISSION_REWARD answer;
    const int error = ClaimError(*mission, *definition);
    answer.RS = error;  // result code
    if (error != 0) {
        answer.MI = *mission;  // the mission to show
        return answer;
    }

    const int shownMissionId = GiveRewardAndStartNext(player, *mission, *definition, answer);
    // Some missions ask to complete missions. Their progress is saved after the reward, so that an error here
    // doesn't cost the player the reward.
    AddProgress(player,
                {{eMissionConditionType::eMission, eMissionConditionDetailType::eCompleteMissionCount}});
    answer.MI = *std::ranges::find(missions, shownMissionId, &Mission::ID);  // the mission to show
    return answer;
}

}  // namespace host
