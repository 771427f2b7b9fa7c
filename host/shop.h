// What players buy, draw and earn by coming every day. Its methods are the lobby hub's.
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
    using Row = QivData::ShopItemInfo::Info;

    lobby::ANS_USER_SHOP_INFO Info(Player& player, const lobby::REQ_USER_SHOP_INFO& asked);
    lobby::ANS_BUY_ITEM Buy(Player& player, const lobby::REQ_BUY_ITEM& asked);
    lobby::ANS_ITEM_PERIOD_EXTENTION Extend(Player& player, const lobby::REQ_ITEM_PERIOD_EXTENTION& asked);

    lobby::ANS_PACKAGE_INFO Packages(Player& player, const lobby::REQ_PACKAGE_INFO& asked);
    lobby::ANS_PACKAGE_REWARD OpenPackage(Player& player, const lobby::REQ_PACKAGE_REWARD& asked);

    lobby::ANS_ATTENDANCE_EVENT_LIST Events(Player& player, const lobby::REQ_ATTENDANCE_EVENT_LIST& asked);
    lobby::ANS_CHECK_ATTENDANCE_EVENT Attend(Player& player, const lobby::REQ_CHECK_ATTENDANCE_EVENT& asked);

    lobby::ANS_REFERRAL_REWARD RewardLevels(Player& player, const lobby::REQ_REFERRAL_REWARD& asked);
    lobby::ANS_COUPON_REWARD TakeCoupon(Player& player, const lobby::REQ_COUPON_REWARD& asked);
    lobby::ANS_KT_REWARD RewardPhone(Player& player, const lobby::REQ_KT_REWARD& asked);
    lobby::ANS_PRE_REGISTER_REWARD RewardEarly(Player& player, const lobby::REQ_PRE_REGISTER_REWARD& asked);

    const Row& OnSale(int id) const;
    int Pay(Player& player, int priceType, int price);  // answers the counter
    void CountPurchase(Player& player, int item);
    void CountPayment(Player& player, int counter, int price);
    void Draw(Player& player, int box, int times);
    void SendContents(Player& player, int package);
    void TakeUp(Player& player, const QivData::PackageInfoTable::Info& package);

    bool IsOn(const QivData::EventDataTable::Info& event) const;
    Attended& StateOf(Player& player, int event) const;
    int TurnOf(const Attended& state) const;

    Realm& realm_;
    engine::Random random_;
};

}  // namespace host
