// What the raid shows. A HUD without one of its elements says so in the log.
#include <algorithm>

#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/hud/nhud_hit_effect.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_raid.h"
#include "client/match/camera/game_camera_manager.h"

using engine::Ref;
using MapTool::eStageClearCondition;

namespace PVE {

namespace {

template <class Element>
Ref<Element> Find(const char* missing) {
    const auto element = NHUDManager::Find<Element>();
    if (!element) QivLog::LogError(missing);
    return element;
}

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
    if (const auto banner = Find<NHUDZombieStageInfo>("[ ShowStageStartUi ] NHUDZombieStageInfo is null"))
        banner->ShowStageInfo(titleID, messageID, iconName);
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
    const auto board = Find<NHUDZombieScoreBoard>("[ ResetScoreBoard ] ScoreBoardHUD is null");
    if (!board) return;
    board->SetScore(0, 0);
    board->ResetGoalValues();
}

void PVEMode::InitScoreBoardUi(const StageData& stage) {
    const auto board = Find<NHUDZombieScoreBoard>("[ SetScoreBoardUi ] ScoreBoardHUD is null");
    if (!board) return;
    board->ResetGoalValues();
    for (const auto& condition : stage._stageClearCondList)
        board->InitGoalUi(condition._scc, condition._vbscc);
}

void PVEMode::UpdateScoreBoardGoalKil(int killCount) {
    if (const auto board = Find<NHUDZombieScoreBoard>("[ UpdateScoreBoardKillCount ] ScoreBoardHUD is null"))
        board->UpdateGoalValueText(killCount);
}

void PVEMode::UpdateScoreBoardTeamKillCount(int myKillCount, int allKillCount) {
    if (const auto board =
            Find<NHUDZombieScoreBoard>("[ UpdateScoreBoardTeamKillCount ] ScoreBoardHUD is null"))
        board->SetScore(myKillCount, allKillCount);
}

void PVEMode::UpdateRanks() {
    const auto rank = GetUserRank();
    if (const auto board = Find<NHUDZombieTabBoard>("[ InitTabBoardUI ] NHUDZombieTabBoard is null"))
        board->UpdateScore(rank);
    if (const auto list = Find<NHUDZombieRank>("[ NHUDZombieRank ] NHUDZombieRank is null"))
        list->UpdateRank(rank);
}

// ---- the boss ----

void PVEMode::CheckBossStage(const StageData& stage) {
    const auto bar = Find<NHUDZombieHPinfo>("[ CheckBossStage ] NHUDZombieHPinfo is null");
    const auto* info = Manager::Instance().playingStageInfo();
    if (!bar || !info) return;
    const auto& goals = stage._stageClearCondList;
    const auto boss = std::ranges::find(goals, eStageClearCondition::tagetMonsterKill,
                                        &MapTool::StageClearConditionInfo::_scc);
    if (boss == goals.end()) return bar->Hide();
    const auto* monsters = QivData::GameData::getZombieInfoTable();
    const auto* row = monsters ? monsters->GetItem(boss->_vbscc) : nullptr;
    if (!row)
        return QivLog::LogError("[ CheckBossStage ] Can't Find ZombieInfo from ZombieInfotable ID : " +
                                std::to_string(boss->_vbscc));
    bar->ShowHPBar(row->ThumbNail, row->NameID, info->TGMH, info->TGMH);
}

void PVEMode::ShowBossHPUi(int curHP, int maxHP) {
    if (const auto bar = Find<NHUDZombieHPinfo>("[ DamageUpdate ] NHUDZombieHPinfo is null"))
        bar->SetHP(maxHP, curHP);
}

void PVEMode::HideBossHPUi() {
    if (const auto bar = Find<NHUDZombieHPinfo>("[ ResetHPBarUi ] NHUDZombieHPinfo is null")) bar->Hide();
}

// ---- the player ----

void PVEMode::ShowHitUi(int characterIndex, int attackerIndex, int damage) {
    if (GameCameraManager::Instance().currentPlayer != characterIndex) return;
    const auto effect = Find<NHUDHitEffect>(" [ OnPlayerGetDamage ] NHUDHitEffect is null");
    if (!effect) return;
    effect->ShowHitScreen(characterIndex, damage);
    effect->ShowDamageArrow(attackerIndex);
}

void PVEMode::ShowReviveMenuUi(float dieWaitTime) {
    if (const auto menu = Find<NHUDZombieReviveMenu>(" [ ShowReviveMenuUi ] NHUDZombieReviveMenu is null"))
        menu->ShowRevivePopup(dieWaitTime);
}

}  // namespace PVE
