// What the HUD shows of a raid. The mode only sends events. If no HUD widget listens to one, the HUD's layout
// lacks that widget, and an error is logged.
#include <algorithm>
#include <type_traits>

#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/raid_events.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/match_events.h"
#include "client/net/protocol/raid_protocol.h"

using MapTool::eStageClearCondition;

namespace PVE {

namespace {

// Logs an error and returns false if no widget listens to the event.
template <class... Args>
bool HasListener(const engine::Signal<Args...>& event, const char* errorMessage) {
    if (event.IsEmpty()) QivLog::LogError(errorMessage);
    return !event.IsEmpty();
}

// Sends an event to the HUD, or logs an error if no widget listens to it.
template <class... Args>
void SendEvent(engine::Signal<Args...>& event, const char* errorMessage,
               const std::type_identity_t<Args>&... args) {
    if (HasListener(event, errorMessage)) event(args...);
}

RaidEvents& Events() { return RaidEvents::Instance(); }

}  // namespace

// ---- the stage ----

// Shows the goals of a new stage, and the boss's health if it has one.
void PVEMode::StageChangeUI(int stageID) {
    const StageData* stage = stageID != 0 ? Manager::Instance().playingStageData() : nullptr;
    if (!stage) {
        ResetScoreBoard();
        return HideBossHPUi();
    }
    InitScoreBoardUi(*stage);
    UpdateBossHealthBar(*stage);
}

// Announces the goal of a stage in the middle of the screen.
void PVEMode::ShowStageStartUi(const StageData& stage) {
    int titleID = 0, messageID = 0;
    std::string iconName;
    if (!GetStageInfoMessage(stage, titleID, messageID, iconName)) return;
    SendEvent(Events().stageStarted, "[ ShowStageStartUi ] NHUDZombieStageInfo is null", titleID, messageID,
              iconName);
}

// Finds the first goal of the stage for which an announcement exists, and returns its texts and icon. Returns
// false if no goal has an announcement.
bool PVEMode::GetStageInfoMessage(const StageData& stage, int& titleID, int& messageID,
                                  std::string& iconName) {
    struct Announcement {
        eStageClearCondition goal;
        int titleID, messageID;
        const char* iconName;
    };
    static constexpr Announcement kAnnouncements[] = {
        {eStageClearCondition::tagetMonsterKill, 101041, 101042, "Boss_mark"},  // "Boss"
        {eStageClearCondition::monsterKillCount, 101039, 101040, "Kill_mark"},  // "Clear the area"
        {eStageClearCondition::outTime, 101037, 101038, "item_mark"}};          // "Survive"
    titleID = messageID = -1;
    iconName.clear();
    for (const auto& condition : stage._stageClearCondList) {
        const auto goalType = condition._scc;
        const auto* found = std::ranges::find(kAnnouncements, goalType, &Announcement::goal);
        if (found == std::end(kAnnouncements)) continue;
        titleID = found->titleID;
        messageID = found->messageID;
        iconName = found->iconName;
        return true;
    }
    return false;
}

// ---- scores ----

void PVEMode::ResetScoreBoard() {
    SendEvent(Events().killCountsChanged, "[ ResetScoreBoard ] ScoreBoardHUD is null", 0, 0);
    Events().goalsReset();
}

// Shows the goals of a stage: the number of kills, or the seconds that are left.
void PVEMode::InitScoreBoardUi(const StageData& stage) {
    SendEvent(Events().goalsReset, "[ SetScoreBoardUi ] ScoreBoardHUD is null");
    const Manager& manager = Manager::Instance();
    const auto* stageInfo = manager.playingStageInfo();
    const std::size_t monsterCount = stageInfo ? stageInfo->sml.size() : 0;
    const int elapsedSeconds = static_cast<int>(manager.StageTime());  // not 0 for a player who joins late
    for (const auto& goal : stage._stageClearCondList) {
        using enum eStageClearCondition;
        const auto goalType = goal._scc;
        int killsOrSeconds = goal._vbscc;
        const bool isTimeGoal = goalType == outTime || goalType == limitTime;  // to survive, or to be fast
        if (goalType == monsterKillCount) killsOrSeconds = stage.RequiredKills(goal, monsterCount);
        if (isTimeGoal) killsOrSeconds -= elapsedSeconds;
        Events().goalAdded(goalType, killsOrSeconds);
    }
}

void PVEMode::UpdateScoreBoardGoalKil(int killCount) {
    SendEvent(Events().goalProgressChanged, "[ UpdateScoreBoardKillCount ] ScoreBoardHUD is null", killCount);
}

void PVEMode::UpdateScoreBoardTeamKillCount(int myKillCount, int allKillCount) {
    SendEvent(Events().killCountsChanged, "[ UpdateScoreBoardTeamKillCount ] ScoreBoardHUD is null",
              myKillCount, allKillCount);
}

void PVEMode::UpdateRanks() {
    const std::vector<Player> playersByScore = GetUserRank();
    SendEvent(Events().scoreboardChanged, "[ InitTabBoardUI ] NHUDZombieTabBoard is null", playersByScore);
    SendEvent(Events().rankingChanged, "[ NHUDZombieRank ] NHUDZombieRank is null", playersByScore);
}

// ---- the boss ----

namespace {

// Returns the goal to kill the boss, or null if the stage has no such goal.
const MapTool::StageClearConditionInfo* FindBossGoal(const MapTool::DataV2::StageData& stage) {
    const auto& goals = stage._stageClearCondList;
    const auto bossGoal = std::ranges::find(goals, eStageClearCondition::tagetMonsterKill,
                                            &MapTool::StageClearConditionInfo::_scc);
    return bossGoal == goals.end() ? nullptr : &*bossGoal;
}

}  // namespace

// Shows the boss's health bar in stages whose goal is to kill the boss, and hides it in all others.
void PVEMode::UpdateBossHealthBar(const StageData& stage) {
    const auto* stageInfo = Manager::Instance().playingStageInfo();
    if (!HasListener(Events().bossHealthShown, "[ CheckBossStage ] NHUDZombieHPinfo is null") || !stageInfo)
        return;
    const auto* bossGoal = FindBossGoal(stage);
    if (!bossGoal) return Events().bossHealthHidden();
    const int monsterID = bossGoal->_vbscc;
    const auto* monsterTable = QivData::GameData::getZombieInfoTable();
    const auto* row = monsterTable ? monsterTable->GetItem(monsterID) : nullptr;
    if (!row)
        return QivLog::LogError("[ CheckBossStage ] Can't Find ZombieInfo from ZombieInfotable ID : " +
                                std::to_string(monsterID));
    const int maxHealth = stageInfo->TGMH;
    Events().bossHealthShown(row->ThumbNail, row->NameID, maxHealth, maxHealth);
}

// Updates the health bar of the current stage's boss.
void PVEMode::ShowBossHealth(int health) {
    const auto* stageInfo = Manager::Instance().playingStageInfo();
    if (!stageInfo) return;
    const int maxHealth = stageInfo->TGMH;
    ShowBossHPUi(health, maxHealth);
}

void PVEMode::ShowBossHPUi(int curHP, int maxHP) {
    SendEvent(Events().bossHealthChanged, "[ DamageUpdate ] NHUDZombieHPinfo is null", maxHP, curHP);
}

void PVEMode::HideBossHPUi() {
    SendEvent(Events().bossHealthHidden, "[ ResetHPBarUi ] NHUDZombieHPinfo is null");
}

// ---- the player ----

// Shows that a monster has hit the player through whose eyes the camera looks.
void PVEMode::ShowHitUi(int characterIndex, int attackerIndex, int damage) {
    if (GameCameraManager::Instance().currentPlayer != characterIndex) return;
    SendEvent(MatchEvents::Instance().damageTaken, " [ OnPlayerGetDamage ] NHUDHitEffect is null",
              characterIndex, damage, attackerIndex);
}

// Asks the dead local player whether he pays for his revival. `dieWaitTime` is the time to decide, in
// seconds.
void PVEMode::ShowReviveMenuUi(float dieWaitTime) {
    SendEvent(Events().reviveOffered, " [ ShowReviveMenuUi ] NHUDZombieReviveMenu is null", dieWaitTime);
}

}  // namespace PVE
