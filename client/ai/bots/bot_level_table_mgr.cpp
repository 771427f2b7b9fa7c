#include "client/ai/bots/bot_level_table_mgr.h"

#include <map>

#include "client/data/json_loader.h"
#include "client/data/tables/game_data.h"
#include "engine/core/global_objects.h"
#include "engine/core/random.h"

using engine::Random;

namespace {

using BotLevels = std::map<int, BotLevelInfo>;  // by level number

// The levels of difficulty that LoadDataFromJson() has read.
BotLevels& LoadedBotLevels() { return engine::GlobalObjects::Get<BotLevels>(); }

// Reads a smallest and a largest value from a text like "0.3,0.7".
void ReadRange(const std::string& text, std::array<float, 2>& range) {
    JsonLoader::SetArrData(text, range);  // splits the text at its comma
}

// Converts a row of the bot level table to the values that bots use.
BotLevelInfo ReadLevel(const QivData::BotLevelInfo::Info& row) {
    BotLevelInfo level;
    level.WalkMoveSpeed = static_cast<float>(row.WalkSpeed);
    level.RunMoveSpeed = row.RunSpeed;
    level.AttackRange = static_cast<float>(row.AttackRange);
    level.Accuracy = static_cast<float>(row.Accuracy);
    level.ViewAngle = static_cast<float>(row.ViewAngle);
    ReadRange(row.ReactionRate, level.ReactionRate);  // seconds before the first burst
    ReadRange(row.AttackSpeed, level.AttackSpeed);    // seconds between bursts
    ReadRange(row.ShootCount, level.ShootCount);      // shots in a burst
    return level;
}

}  // namespace

// Replaces the loaded levels by the rows of the bot level table. A level says how well a bot plays.
void BotLevelTableMgr::LoadDataFromJson() {
    LoadedBotLevels().clear();
    const auto* table = QivData::GameData::getBotLevelInfoTable();
    if (!table) return;
    for (const auto& row : table->Infos.Info) LoadedBotLevels()[row.Level] = ReadLevel(row);
}

const BotLevelInfo* BotLevelTableMgr::GetBotLevelInfo(int level) {
    const auto found = LoadedBotLevels().find(level);
    return found == LoadedBotLevels().end() ? nullptr : &found->second;
}

void BotLevelTable::SetLevel(int level) {
    const BotLevelInfo* info = BotLevelTableMgr::GetBotLevelInfo(level);
    if (info) static_cast<BotLevelInfo&>(*this) = *info;
}

float BotLevelTable::RandomReactionTime() const {
    return Random::Instance().NextFloat(ReactionRate[0], ReactionRate[1]);
}
float BotLevelTable::RandomPauseBetweenBursts() const {
    return Random::Instance().NextFloat(AttackSpeed[0], AttackSpeed[1]);
}
int BotLevelTable::GetRandShootCount() const {
    return Random::Instance().NextInt(static_cast<int>(ShootCount[0]), static_cast<int>(ShootCount[1]));
}
bool BotLevelTable::RandAttackSuccess() const {
    const int percent = Random::Instance().NextInt(0, 100);
    return static_cast<float>(percent) < Accuracy;
}
