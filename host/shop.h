// What players buy, draw from boxes, and get as rewards. The methods belong to the lobby hub.
#pragma once

#include "client/net/protocol/shop_protocol.h"
#include "engine/core/random.h"
#include "host/methods.h"
#include "host/realm.h"

namespace host {

namespace lobby = QivServerCommon::LobbyProtocol;

class Shop {
public:
    Shop(Realm& realm, Methods& methods);

private:
    using Offer = QivData::ShopItemInfo::Info;
    using Package = QivData::PackageInfoTable::Info;
    using BoxRow = QivData::RandomBoxInfoTable::Info;  // something that a box can contain
    using Event = QivData::EventDataTable::Info;
    using AttendanceReward = QivData::AttendanceRewardTable::Info;

    lobby::ANS_USER_SHOP_INFO Info(Player& player, const lobby::REQ_USER_SHOP_INFO& request);
    lobby::ANS_BUY_ITEM Buy(Player& player, const lobby::REQ_BUY_ITEM& request);
    lobby::ANS_ITEM_PERIOD_EXTENTION Extend(Player& player, const lobby::REQ_ITEM_PERIOD_EXTENTION& request);

    lobby::ANS_PACKAGE_INFO Packages(Player& player, const lobby::REQ_PACKAGE_INFO& request);
    lobby::ANS_PACKAGE_REWARD ClaimPackageReward(Player& player, const lobby::REQ_PACKAGE_REWARD& request);

    lobby::ANS_ATTENDANCE_EVENT_LIST StartAndListEvents(Player& player,
                                                        const lobby::REQ_ATTENDANCE_EVENT_LIST& request);
    lobby::ANS_CHECK_ATTENDANCE_EVENT Attend(Player& player,
                                             const lobby::REQ_CHECK_ATTENDANCE_EVENT& request);

    lobby::ANS_REFERRAL_REWARD RewardLevels(Player& player, const lobby::REQ_REFERRAL_REWARD& request);
    lobby::ANS_COUPON_REWARD RedeemCoupon(Player& player, const lobby::REQ_COUPON_REWARD& request);
    lobby::ANS_KT_REWARD RewardPartner(Player& player, const lobby::REQ_KT_REWARD& request);
    lobby::ANS_PRE_REGISTER_REWARD RewardPreRegistration(Player& player,
                                                         const lobby::REQ_PRE_REGISTER_REWARD& request);

    const Offer& FindOffer(int id) const;
    void DeliverPurchase(Player& player, const Offer& offer, eItemCode itemType, lobby::ANS_BUY_ITEM& answer);
    int Pay(Player& player, int currencyItem, int price);
    void CountPayment(Player& player, int counter, int price);
    void CountPurchase(Player& player, int item);

    void OpenBoxes(Player& player, int box, int count);
    const BoxRow& DrawFromBox(const std::vector<const BoxRow*>& rows, int drawsSinceRare);

    void MailContents(Player& player, int package);
    void AddPackage(Player& player, const Package& package);
    void StartRewards(Player& player, const Package& package, bool isMonthly);
    int ClaimError(const Player& player, const lobby::PackageInfo& package, const Package* reward,
                   bool isMonthly, int level) const;
    bool IsRewardClaimed(const lobby::PackageInfo& package, bool isMonthly, int level) const;

    bool IsRunning(const Event& event) const;
    Attended& ContinueOrStart(Player& player, const Event& event) const;
    int CurrentDay(const Attended& attendance, const Event& event) const;
    const AttendanceReward& FindAttendanceReward(const Attended& attendance, const Event& event, int day,
                                                 bool isToday) const;

    Realm& realm_;
    engine::Random random_;
};

}  // namespace host
