// What the HUD shows of a raid. The mode only sends events. If no HUD widget listens to one, the HUD's
// layout lacks that widget, and an error is logged.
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

// Sends an event to the HUD, or logs an error if no widget listens to it.
template <class... Args>
void SendOrLogError(engine::Signal<Args...>& event, const char* errorMessage,
                    const std::type_identity_t<Args>&... args) {
    const bool hasListener = !event.IsEmpty();
    if (!hasListener) return QivLog::LogError(errorMessage);
    event(args...);
}

// The goals that a stage can have.
constexpr auto kKillBoss = eStageClearCondition::tagetMonsterKill;
constexpr auto kKillMonsters = eStageClearCondition::monsterKillCount;
constexpr auto kSurvive = eStageClearCondition::outTime;
constexpr auto kFinishInTime = eStageClearCondition::limitTime;

// What the HUD shows in the middle of the screen when a stage with a certain goal begins.
struct Announcement {
    eStageClearCondition goal;
    int titleID, messageID;  // text ids
    const char* iconName;
};

// Returns the announcement of the stage's first goal that has one, or null.
const Announcement* FindAnnouncement(const MapTool::DataV2::StageData& stage) {
    static constexpr Announcement kAnnouncements[] = {
        {kKillBoss, 101041, 101042, "Boss_mark"},      // "Boss"
        {kKillMonsters, 101039, 101040, "Kill_mark"},  // "Clear the area"
        {kSurvive, 101037, 101038, "item_mark"}};      // "Survive"
    for (const auto& condition : stage._stageClearCondList) {
        const auto goal = condition._scc;
        const auto* found = std::ranges::find(kAnnouncements, goal, &Announcement::goal);
        if (found != std::end(kAnnouncements)) return found;
    }
    return nullptr;
}

// Returns the number that the HUD shows for a goal: how many monsters players have to kill, or how many
// seconds are left. Players who join late have less time left than the others had.
int NumberOfGoal(const MapTool::DataV2::StageData& stage, const MapTool::StageClearConditionInfo& condition) {
    const Manager& manager = Manager::Instance();
    const auto goal = condition._scc;
    const int killsOrSeconds = condition._vbscc;
    if (goal == kKillMonsters) {
        const auto* serverInfo = manager.playingStageInfo();  // sent by the server
        const std::size_t monsterCount = serverInfo ? serverInfo->InitialMonsterUids().size() : 0;
        return stage.RequiredKills(condition, monsterCount);
    }
    const bool isTimeGoal = goal == kSurvive || goal == kFinishInTime;
    return isTimeGoal ? killsOrSeconds - static_cast<int>(manager.StageTime()) : killsOrSeconds;
}

}  // namespace

// ---- the stage ----

// Shows the goals of a new stage, and the boss's health if the stage has a boss.
void PVEMode::StageChangeUI(int stageID) {
    const StageData* stage = stageID != 0 ? Manager::Instance().playingStageData() : nullptr;
    if (!stage) {
        ResetScoreBoard();
        return HideBossHPUi();
    }
    ShowGoals(*stage);
    UpdateBossHealthBar(*stage);
}

// Announces the goal of a stage in the middle of the screen.
void PVEMode::ShowStageStartUi(const StageData& stage) {
    const Announcement* const announcement = FindAnnouncement(stage);
    if (!announcement) return;
    SendOrLogError(RaidEvents::Instance().stageStarted, "[ ShowStageStartUi ] NHUDZombieStageInfo is null",
                   announcement->titleID, announcement->messageID, announcement->iconName);
}

// Returns the texts and the icon of the stage's announcement. Returns false if it has none.
bool PVEMode::GetStageInfoMessage(const StageData& stage, int& titleID, int& messageID,
                                  std::string& iconName) {
    const Announcement* const announcement = FindAnnouncement(stage);
    titleID = announcement ? announcement->titleID : -1;
    messageID = announcement ? announcement->messageID : -1;
    iconName = announcement ? announcement->iconName : "";
    return announcement != nullptr;
}

// ---- scores ----

void PVEMode::ResetScoreBoard() {
    SendOrLogError(RaidEvents::Instance().killCountsChanged, "[ ResetScoreBoard ] ScoreBoardHUD is null", 0,
                   0);
    RaidEvents::Instance().goalsReset();
}

// Shows the goals of a stage, and removes the goals of the previous stage.
void PVEMode::ShowGoals(const StageData& stage) {
    SendOrLogError(RaidEvents::Instance().goalsReset, "[ SetScoreBoardUi ] ScoreBoardHUD is null");
    for (const auto& condition : stage._stageClearCondList) {
        const auto goal = condition._scc;
        RaidEvents::Instance().goalAdded(goal, NumberOfGoal(stage, condition));
    }
}

void PVEMode::UpdateScoreBoardGoalKil(int killCount) {
    SendOrLogError(RaidEvents::Instance().goalProgressChanged,
                   "[ UpdateScoreBoardKillCount ] ScoreBoardHUD is null", killCount);
}

void PVEMode::UpdateScoreBoardTeamKillCount(int myKillCount, int allKillCount) {
    SendOrLogError(RaidEvents::Instance().killCountsChanged,
                   "[ UpdateScoreBoardTeamKillCount ] ScoreBoardHUD is null", myKillCount, allKillCount);
}

void PVEMode::UpdateRanks() {
    const std::vector<Player> playersByScore = GetUserRank();
    SendOrLogError(RaidEvents::Instance().scoreboardChanged, "[ InitTabBoardUI ] NHUDZombieTabBoard is null",
                   playersByScore);
    SendOrLogError(RaidEvents::Instance().rankingChanged, "[ NHUDZombieRank ] NHUDZombieRank is null",
                   playersByScore);
}

// ---- the boss ----

namespace {

// Returns the goal to kill the boss, or null if the stage has no such goal.
const MapTool::StageClearConditionInfo* FindBossGoal(const MapTool::DataV2::StageData& stage) {
    const auto& goals = stage._stageClearCondList;
    const auto bossGoal = std::ranges::find(goals, kKillBoss, &MapTool::StageClearConditionInfo::_scc);
    return bossGoal == goals.end() ? nullptr : &*bossGoal;
}

// Shows the picture, the name and the full health of a boss.
void ShowFullHealthBar(int bossID, int maxHealth) {
    const auto* monsterTable = QivData::GameData::getZombieInfoTable();
    const auto* row = monsterTable ? monsterTable->GetItem(bossID) : nullptr;
    if (!row)
        return QivLog::LogError("[ CheckBossStage ] Can't Find ZombieInfo from ZombieInfotable ID : " +
                                std::to_string(bossID));
    const int health = maxHealth;
    RaidEvents::Instance().bossHealthShown(row->ThumbNail, row->NameID, maxHealth, health);
}

}  // namespace

// Shows the boss's health bar in stages whose goal is to kill the boss, and hides it in all others. The bar
// starts full. If the boss is hurt already when a player joins, RestoreHud() corrects it.
void PVEMode::UpdateBossHealthBar(const StageData& stage) {
    const bool hasListener = !RaidEvents::Instance().bossHealthShown.IsEmpty();
    if (!hasListener) return QivLog::LogError("[ CheckBossStage ] NHUDZombieHPinfo is null");
    const auto* serverInfo = Manager::Instance().playingStageInfo();  // sent by the server
    if (!serverInfo) return;
    const auto* bossGoal = FindBossGoal(stage);
    if (!bossGoal) return RaidEvents::Instance().bossHealthHidden();
    const int bossID = bossGoal->_vbscc, maxHealth = serverInfo->TargetMonsterHealth();
    ShowFullHealthBar(bossID, maxHealth);
}

// Updates the health bar of the current stage's boss.
void PVEMode::ShowBossHealth(int health) {
    const auto* serverInfo = Manager::Instance().playingStageInfo();  // sent by the server
    if (!serverInfo) return;
    const int maxHealth = serverInfo->TargetMonsterHealth();
    ShowBossHPUi(health, maxHealth);
}

void PVEMode::ShowBossHPUi(int curHP, int maxHP) {
    SendOrLogError(RaidEvents::Instance().bossHealthChanged, "[ DamageUpdate ] NHUDZombieHPinfo is null",
                   maxHP, curHP);
}

void PVEMode::HideBossHPUi() {
    SendOrLogError(RaidEvents::Instance().bossHealthHidden, "[ ResetHPBarUi ] NHUDZombieHPinfo is null");
}

// ---- the player ----

// Shows that a monster has hit the player through whose eyes the camera looks.
void PVEMode::ShowHitUi(int characterIndex, int attackerIndex, int damage) {
    if (GameCameraManager::Instance().currentPlayer != characterIndex) return;
    SendOrLogError(MatchEvents::Instance().damageTaken, " [ OnPlayerGetDamage ] NHUDHitEffect is null",
                   characterIndex, damage, attackerIndex);
}

// Asks the dead local player whether he pays for his revival. `dieWaitTime` is the time to decide, in
// seconds.
void PVEMode::ShowReviveMenuUi(float dieWaitTime) {
    SendOrLogError(RaidEvents::Instance().reviveOffered, " [ ShowReviveMenuUi ] NHUDZombieReviveMenu is null",
                   dieWaitTime);
}

}  // namespace PVE
