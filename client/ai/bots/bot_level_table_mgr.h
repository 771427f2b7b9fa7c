// How well the bots of each level move, see and shoot.
#pragma once

#include <array>

struct BotLevelInfo {
    float WalkMoveSpeed = 3, RunMoveSpeed = 5.5f, AttackRange = 20, Accuracy = 30, ViewAngle = 55;
    std::array<float, 2> ReactionRate{0.4f, 0.65f}, AttackSpeed{0.3f, 0.7f},
        ShootCount{1, 3};  // least and most
};

class BotLevelTableMgr {
public:
    static void LoadDataFromJson();
    static const BotLevelInfo* GetBotLevelInfo(int level);
};

// The same for one bot, with its luck.
struct BotLevelTable : BotLevelInfo {
    void SetLevel(int level);  // an unknown one changes nothing

    float GetRandReactionRate() const;  // seconds until it fires
    float GetRandAttackSpeed() const;   // and between two bursts
    int GetRandShootCount() const;      // of a burst
    bool RandAttackSuccess() const;
};
