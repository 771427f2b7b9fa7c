#include "client/ai/bots/bot_level_table_mgr.h"

#include <map>

#include "client/data/json_loader.h"
#include "client/data/tables/game_data.h"
#include "engine/core/process_state.h"
#include "engine/core/random.h"

using engine::Random;

namespace {

using Levels = std::map<int, BotLevelInfo>;
Levels& All() { return engine::ProcessState::Of<Levels>(); }

}  // namespace

void BotLevelTableMgr::LoadDataFromJson() {
    All().clear();
    const auto* table = QivData::GameData::getBotLevelInfoTable();
    if (!table) return;
    for (const auto& row : table->Infos.Info) {
        BotLevelInfo level;
        level.WalkMoveSpeed = static_cast<float>(row.WalkSpeed);
        level.RunMoveSpeed = row.RunSpeed;
        level.AttackRange = static_cast<float>(row.AttackRange);
        level.Accuracy = static_cast<float>(row.Accuracy);
        level.ViewAngle = static_cast<float>(row.ViewAngle);
        JsonLoader::SetArrData(row.ReactionRate, level.ReactionRate);
        JsonLoader::SetArrData(row.AttackSpeed, level.AttackSpeed);
        JsonLoader::SetArrData(row.ShootCount, level.ShootCount);
        All()[row.Level] = level;
    }
}

const BotLevelInfo* BotLevelTableMgr::GetBotLevelInfo(int level) {
    const auto found = All().find(level);
    return found == All().end() ? nullptr : &found->second;
}

void BotLevelTable::SetLevel(int level) {
    if (const BotLevelInfo* info = BotLevelTableMgr::GetBotLevelInfo(level)) BotLevelInfo::operator=(*info);
}

float BotLevelTable::GetRandReactionRate() const {
    return Random::Instance().NextFloat(ReactionRate[0], ReactionRate[1]);
}
float BotLevelTable::GetRandAttackSpeed() const {
    return Random::Instance().NextFloat(AttackSpeed[0], AttackSpeed[1]);
}
int BotLevelTable::GetRandShootCount() const {
    return Random::Instance().NextInt(static_cast<int>(ShootCount[0]), static_cast<int>(ShootCount[1]));
}
bool BotLevelTable::RandAttackSuccess() const {
    return static_cast<float>(Random::Instance().NextInt(0, 100)) < Accuracy;
}
