// How well the bots of each level move, see and shoot.
#pragma once

#include <array>

struct BotLevelInfo {
    float WalkMoveSpeed = 0, RunMoveSpeed = 0, AttackRange = 0, Accuracy = 0, ViewAngle = 0;
    std::array<float, 2> ReactionRate{}, AttackSpeed{}, ShootCount{};  // least and most
};

class BotLevelTableMgr {
public:
    static void LoadDataFromJson();
    static const BotLevelInfo* GetBotLevelInfo(int level);
};
