// What the raid shows. A HUD without one of its elements says so in the log.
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

template <class... Said>
bool IsShown(const engine::Signal<Said...>& event, const char* missing) {
    if (event.Empty()) QivLog::LogError(missing);
    return !event.Empty();
}

template <class... Said>
void Say(engine::Signal<Said...>& event, const char* missing, const std::type_identity_t<Said>&... said) {
    if (IsShown(event, missing)) event(said...);
}

RaidEvents& View() { return RaidEvents::Instance(); }

}  // namespace

// ---- the stage ----

void PVEMode::StageChangeUI(int stageID) {
    const StageData* stage = stageID != 0 ? Manager::Instance().playingStageData() : nullptr;
    if (!stage) {
        ResetScoreBoard();
        return HideBossHPUi();
    }
    InitScoreBoardUi(*stage);
    CheckBossStage(*stage);
}

// Once everybody sees his HUD.
void PVEMode::ShowStageStartUi(const StageData& stage) {
    int titleID = 0, messageID = 0;
    std::string iconName;
    if (!GetStageInfoMessage(stage, titleID, messageID, iconName)) return;
    Say(View().stageStarted, "[ ShowStageStartUi ] NHUDZombieStageInfo is null", titleID, messageID,
        iconName);
}

bool PVEMode::GetStageInfoMessage(const StageData& stage, int& titleID, int& messageID,
                                  std::string& iconName) {
    static constexpr struct {
        eStageClearCondition goal;
        int title;  // its message follows
        const char* icon;
    } kRows[] = {{eStageClearCondition::tagetMonsterKill, 101041, "Boss_mark"},
                 {eStageClearCondition::monsterKillCount, 101039, "Kill_mark"},
                 {eStageClearCondition::outTime, 101037, "item_mark"}};
    titleID = messageID = -1;
    iconName.clear();
    for (const auto& condition : stage._stageClearCondList)
        for (const auto& row : kRows) {
            if (row.goal != condition._scc) continue;
            titleID = row.title;
            messageID = row.title + 1;
            iconName = row.icon;
            return true;
        }
    return false;
}

// ---- scores ----

void PVEMode::ResetScoreBoard() {
    Say(View().killCountsChanged, "[ ResetScoreBoard ] ScoreBoardHUD is null", 0, 0);
    View().goalsCleared();
}

void PVEMode::InitScoreBoardUi(const StageData& stage) {
    Say(View().goalsCleared, "[ SetScoreBoardUi ] ScoreBoardHUD is null");
    const auto* here = Manager::Instance().playingStageInfo();
    const std::size_t monsters = here ? here->sml.size() : 0;
    const int played = static_cast<int>(Manager::Instance().StageTime());  // before he came
    for (const auto& goal : stage._stageClearCondList) {
        using enum eStageClearCondition;
        int value = goal._vbscc;
        if (goal._scc == monsterKillCount) value = stage.RequiredKills(goal, monsters);
        if (goal._scc == outTime || goal._scc == limitTime) value -= played;
        View().goal(goal._scc, value);
    }
}

void PVEMode::UpdateScoreBoardGoalKil(int killCount) {
    Say(View().goalProgressChanged, "[ UpdateScoreBoardKillCount ] ScoreBoardHUD is null", killCount);
}

void PVEMode::UpdateScoreBoardTeamKillCount(int myKillCount, int allKillCount) {
    Say(View().killCountsChanged, "[ UpdateScoreBoardTeamKillCount ] ScoreBoardHUD is null", myKillCount,
        allKillCount);
}

void PVEMode::UpdateRanks() {
    const auto rank = GetUserRank();
    Say(View().table, "[ InitTabBoardUI ] NHUDZombieTabBoard is null", rank);
    Say(View().rankingChanged, "[ NHUDZombieRank ] NHUDZombieRank is null", rank);
}

// ---- the boss ----

void PVEMode::CheckBossStage(const StageData& stage) {
    const auto* info = Manager::Instance().playingStageInfo();
    if (!IsShown(View().bossHealthShown, "[ CheckBossStage ] NHUDZombieHPinfo is null") || !info) return;
    const auto& goals = stage._stageClearCondList;
    const auto boss = std::ranges::find(goals, eStageClearCondition::tagetMonsterKill,
                                        &MapTool::StageClearConditionInfo::_scc);
    if (boss == goals.end()) return View().bossHealthHidden();
    const auto* monsters = QivData::GameData::getZombieInfoTable();
    const auto* row = monsters ? monsters->GetItem(boss->_vbscc) : nullptr;
    if (!row)
        return QivLog::LogError("[ CheckBossStage ] Can't Find ZombieInfo from ZombieInfotable ID : " +
                                std::to_string(boss->_vbscc));
    View().bossHealthShown(row->ThumbNail, row->NameID, info->TGMH, info->TGMH);
}

void PVEMode::ShowBossHPUi(int curHP, int maxHP) {
    Say(View().bossHealthChanged, "[ DamageUpdate ] NHUDZombieHPinfo is null", maxHP, curHP);
}

void PVEMode::HideBossHPUi() { Say(View().bossHealthHidden, "[ ResetHPBarUi ] NHUDZombieHPinfo is null"); }

// ---- the player ----

void PVEMode::ShowHitUi(int characterIndex, int attackerIndex, int damage) {
    if (GameCameraManager::Instance().currentPlayer != characterIndex) return;
    Say(MatchEvents::Instance().damageTaken, " [ OnPlayerGetDamage ] NHUDHitEffect is null", characterIndex,
        damage, attackerIndex);
}

void PVEMode::ShowReviveMenuUi(float dieWaitTime) {
    Say(View().reviveOffered, " [ ShowReviveMenuUi ] NHUDZombieReviveMenu is null", dieWaitTime);
}

}  // namespace PVE
