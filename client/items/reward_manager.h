// Rewards for reaching a level.
#pragma once

#include "engine/core/signal.h"

class RewardManager : public engine::Object {
public:
    static RewardManager& Instance();

    void LevelUpRewardExist() { isLevelUpReward = true; }  // some wait on the server

    bool isLevelUpReward = false;
};
