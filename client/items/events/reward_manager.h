// Rewards for reaching a new level, and for opening messages that the phone has shown. The server keeps
// level-up rewards until the lobby requests them.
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

    void LevelUpRewardExist() { isLevelUpReward = true; }

    // Requests the level-up rewards if the server has any. `onDone` always runs.
    void SendLevelUpReward(engine::Handler<> onDone) { RequestLevelUpRewards(std::move(onDone)); }
    const std::vector<LevelReward>& GetLevelUpRewardList() const { return _levelUpRewardList; }
    std::optional<LevelReward> GetLevepUpReward();  // removes the next reward from the list and returns it

    // Requests the reward for opening a push message. `msg` is the text that came with the message. The
    // callback runs only if the server grants the reward.
    void SendPushReward(const std::string& msg, engine::Handler<> callback);

    bool isLevelUpReward = false;  // whether the server has level-up rewards for the player

private:
    void RequestLevelUpRewards(engine::Handler<> onDone);

    std::vector<LevelReward> _levelUpRewardList;  // the requested rewards that the player hasn't seen yet
};
