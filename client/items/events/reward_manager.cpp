#include "client/items/events/reward_manager.h"

#include <utility>

#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {
// The REQ_REFERRAL_REWARD::ReferralType that requests the reward for opening a push message. Type 0 requests
// level-up rewards.
constexpr int kPushMessage = 1;

// In spite of their names, these messages are for level-up rewards by default.
using LevelUpRewardRequest = REQ_REFERRAL_REWARD;
using LevelUpRewardAnswer = ANS_REFERRAL_REWARD;
}  // namespace

// Requests the rewards for new levels, if there are any. The server sends the rewards by mail, and its answer
// lists them for the lobby. `onDone` also runs if the request fails.
void RewardManager::RequestLevelUpRewards(Handler<> onDone) {
    if (!isLevelUpReward) return onDone();
    isLevelUpReward = false;  // if the request fails, the server reports the rewards again
    _levelUpRewardList.clear();
    const auto onAnswer = [this, onDone](const LevelUpRewardAnswer& answer) {
        if (answer.ResultCode() == eRtn_Success) _levelUpRewardList = answer.LevelRewards();
        onDone();
    };
    Manager::Request<LevelUpRewardAnswer>(eHubType::lobby, LevelUpRewardRequest(), {this, onAnswer},
                                          Manager::kBlockInput);
}

// Requests the reward for opening a push message on the phone. `msg` is the text that came with the message.
// Without one, there is no reward.
void RewardManager::SendPushReward(const std::string& msg, Handler<> callback) {
    if (msg.empty()) return;
    REQ_REFERRAL_REWARD request;
    request.ReferralType = kPushMessage;
    request.ReferralStr = msg;
    const auto onAnswer = [callback](const ANS_REFERRAL_REWARD& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode == eRtn_Success) callback();
    };
    Manager::Request<ANS_REFERRAL_REWARD>(eHubType::lobby, request, {this, onAnswer}, Manager::kBlockInput);
}

// Removes the next level-up reward from the list and returns it, or null if there is none.
std::optional<RewardManager::LevelReward> RewardManager::GetLevepUpReward() {
    if (_levelUpRewardList.empty()) return std::nullopt;
    LevelReward next = std::move(_levelUpRewardList.front());
    _levelUpRewardList.erase(_levelUpRewardList.begin());
    return next;
}
