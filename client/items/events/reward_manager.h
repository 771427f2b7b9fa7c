// Rewards for reaching a level. They wait on the server until the lobby asks for them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/core/account_state.h"
#include "client/net/protocol/reward_protocol.h"
#include "engine/core/signal.h"

class RewardManager : public AccountSingleton<RewardManager> {
public:
    using LevelReward = QivServerCommon::LobbyProtocol::LevelUp_Reward;

    void LevelUpRewardExist() { isLevelUpReward = true; }  // some wait on the server

    // Called in any case, at once if none wait. What has come is shown level by level.
    void SendLevelUpReward(engine::Handler<> callback);
    const std::vector<LevelReward>& GetLevelUpRewardList() const { return _levelUpRewardList; }
    std::optional<LevelReward> GetLevepUpReward();  // takes the next one

    // For a message that the phone has shown, with what that says of it. Called once it is given.
    void SendPushReward(const std::string& msg, engine::Handler<> callback);

    bool isLevelUpReward = false;

private:
    std::vector<LevelReward> _levelUpRewardList;
};
