#include "client/items/events/reward_manager.h"

#include <utility>

#include "client/net/manager.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

void RewardManager::SendLevelUpReward(Handler<> callback) {
    if (!std::exchange(isLevelUpReward, false)) return callback();
    _levelUpRewardList.clear();
    const auto answered = [this, callback](const ANS_REFERRAL_REWARD& answer) {
        if (answer.RS == 0) _levelUpRewardList = answer.LUR;
        callback();
    };
    Manager::Request<ANS_REFERRAL_REWARD>(eHubType::lobby, REQ_REFERRAL_REWARD(), {this, answered}, true);
}

void RewardManager::SendPushReward(const std::string& msg, Handler<> callback) {
    if (msg.empty()) return;
    REQ_REFERRAL_REWARD request;
    request.ReferralType = 1;
    request.ReferralStr = msg;
    const auto answered = [callback](const ANS_REFERRAL_REWARD& answer) {
        if (answer.RS == 0) callback();
    };
    Manager::Request<ANS_REFERRAL_REWARD>(eHubType::lobby, request, {this, answered}, true);
}

std::optional<RewardManager::LevelReward> RewardManager::GetLevepUpReward() {
    if (_levelUpRewardList.empty()) return std::nullopt;
    LevelReward next = std::move(_levelUpRewardList.front());
    _levelUpRewardList.erase(_levelUpRewardList.begin());
    return next;
}
