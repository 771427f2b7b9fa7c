// What players buy, draw from boxes, and get as rewards. The methods belong to the lobby hub.
#pragma once

#include "client/net/protocol/shop_protocol.h"
#include "engine/core/random.h"
#include "host/methods.h"
#include "host/server_context.h"

namespace host {

namespace lobby = QivServerCommon::LobbyProtocol;

// Handles the hub's requests to buy offers, open random boxes, claim package and attendance
// rewards, and collect mailed rewards. Each handler takes the player and a request and returns the
// matching answer. Everything but the constructor is private, so outside code reaches the handlers
// only through what the constructor gives to the method table. A purchase is split into finding
// the offer, paying, delivering and building the answer. Packages and attendance events each have
// checks separate from the methods that give the reward.
class Shop {
public:
    // The server is kept by reference and must outlive the Shop, while the method table is not
    // stored as a member.
    Shop(ServerContext& server, Methods& methods);

private:
    using Offer = QivData::ShopItemInfo::Info;
    using PackageRow = QivData::PackageInfoTable::Info;    // a package, or one of its rewards
    using BoxContent = QivData::RandomBoxInfoTable::Info;  // a possible content of a box
    using AttendanceEvent = QivData::EventDataTable::Info;
    using AttendanceReward = QivData::AttendanceRewardTable::Info;

    lobby::ANS_USER_SHOP_INFO Info(Player& player, const lobby::REQ_USER_SHOP_INFO& request);
    lobby::ANS_BUY_ITEM Buy(Player& player, const lobby::REQ_BUY_ITEM& request);
    lobby::ANS_ITEM_PERIOD_EXTENTION ExtendRental(Player& player,
                                                  const lobby::REQ_ITEM_PERIOD_EXTENTION& request);

    lobby::ANS_PACKAGE_INFO Packages(Player& player, const lobby::REQ_PACKAGE_INFO& request);
    lobby::ANS_PACKAGE_REWARD ClaimPackageReward(Player& player, const lobby::REQ_PACKAGE_REWARD& request);

    lobby::ANS_ATTENDANCE_EVENT_LIST BeginAndListEvents(Player& player,
                                                        const lobby::REQ_ATTENDANCE_EVENT_LIST& request);
    lobby::ANS_CHECK_ATTENDANCE_EVENT ClaimAttendanceReward(Player& player,
                                                            const lobby::REQ_CHECK_ATTENDANCE_EVENT& request);

    lobby::LevelUp_Reward MailLevelUpReward(Player& player, int level);
    lobby::ANS_REFERRAL_REWARD MailLevelUpRewards(Player& player, const lobby::REQ_REFERRAL_REWARD& request);
    lobby::ANS_COUPON_REWARD RedeemCoupon(Player& player, const lobby::REQ_COUPON_REWARD& request);
    lobby::ANS_KT_REWARD RewardPartner(Player& player, const lobby::REQ_KT_REWARD& request);
    lobby::ANS_PRE_REGISTER_REWARD RewardPreRegistration(Player& player,
                                                         const lobby::REQ_PRE_REGISTER_REWARD& request);

    // Returns a reference, so an unknown id cannot come back as null.
    const Offer& FindOffer(int id) const;
    ServerContext::Granted DeliverPurchase(Player& player, const Offer& offer, eItemCode itemType);
    void OpenBoughtContainer(Player& player, int container, eItemCode containerType, int count);
    // Carries the result of Pay to the answer and the mission report, so neither has to work out
    // the currency or balance again.
    struct Payment {
        // The default 0 is an ordinary index, not a marker for "no currency", so set it before
        // use.
        int currency = 0;  // index into Account::balances
        int newBalance = 0;
    };
    Payment Pay(Player& player, int currencyItem, int price);
    // Static, so it cannot read the server's clock or state: the time and both results must be
    // passed in.
    static lobby::ANS_BUY_ITEM PurchaseAnswer(const Payment& payment, const ServerContext::Granted& delivered,
                                              std::int64_t now);
    void ReportSpendingToMissions(Player& player, const Payment& payment, int price);
    void ReportPurchaseToMissions(Player& player, int item);

    void OpenLootBoxes(Player& player, int boxId, int count);
    // The counter and the message are taken by reference, so changes made for one box can carry
    // over to the next when several are opened. The content pointers are borrowed, not owned.
    void OpenLootBox(Player& player, const std::vector<const BoxContent*>& possibleContents,
                     int& drawsSinceRare, lobby::SYNC_OPEN_RANDOMBOX& message);
    // Takes the counter by value, so a draw cannot reset or advance it; that is left to the
    // caller.
    const BoxContent& DrawContent(const std::vector<const BoxContent*>& possibleContents, int drawsSinceRare);
    // Not const, because drawing advances the state of random_.
    const BoxContent& DrawRandomContent(const std::vector<const BoxContent*>& possibleContents);
    // Can return null, unlike the two draws above, so test the result before dereferencing it.
    // Being static, it cannot touch random_, and looking for a guaranteed content uses up no
    // random number.
    static const BoxContent* FindGuaranteedContent(const std::vector<const BoxContent*>& possibleContents,
                                                   int drawsSinceRare);

    // Only builds the list of gifts; it has no player to send them to.
    std::vector<Gift> ItemsOfPackage(int packageId) const;
    void MailPackageItems(Player& player, int packageId);
    void GivePackage(Player& player, const PackageRow& package);
    // Returns nothing and cannot change the account, so a refusal can reach the caller only as an
    // exception. Call it before adding a package or taking anything for one.
    static void CheckHasNoOpenPackage(const Account& account, int group);
    void AddLevelPackage(Player& player, int group);
    void AddMonthlyPackage(Player& player, const PackageRow& package);
    void AddOpenPackage(Player& player, const lobby::PackageInfo& newPackage);
    // The reward is a pointer and may be null, whereas GivePackageReward needs a reference, so the
    // claim has to be checked before the pointer is dereferenced.
    lobby::ANS_PACKAGE_REWARD ClaimDailyReward(Player& player, lobby::PackageInfo& package,
                                               const PackageRow* reward);
    lobby::ANS_PACKAGE_REWARD ClaimLevelReward(Player& player, lobby::PackageInfo& package,
                                               const PackageRow* reward, int level, std::size_t rewardCount);
    // Shared end of the daily and level claims, which is why one number stands for either a level
    // or a day. The package is mutable so that the claim can be recorded in it.
    lobby::ANS_PACKAGE_REWARD GivePackageReward(Player& player, lobby::PackageInfo& package,
                                                const PackageRow& reward, int claimedLevelOrDay,
                                                std::size_t totalRewardCount);
    // Reports the outcome as an error code and changes neither the package nor the Shop, so it can
    // run before anything is given.
    int DailyClaimError(const lobby::PackageInfo& package, const PackageRow* reward) const;
    // Also needs the player, read-only, which the daily check does without.
    int LevelClaimError(const Player& player, const lobby::PackageInfo& package, const PackageRow* reward,
                        int level) const;

    bool IsOpen(const AttendanceEvent& event) const;
    bool IsFinished(const AttendanceProgress& progress, const AttendanceEvent& event) const;
    // Const covers just the Shop: the player is mutable because a missing progress is begun here.
    // The result is a reference, so changes to it are not made on a copy.
    AttendanceProgress& FindOrBeginProgress(Player& player, const AttendanceEvent& event) const;
    int CurrentDay(const AttendanceProgress& progress, const AttendanceEvent& event) const;
    void MailAttendanceReward(Player& player, int day, const AttendanceReward& reward);
    // Returns a reference rather than an error code, so it has no null or number with which to
    // report a refusal, unlike the package checks.
    const AttendanceReward& RequireClaimableReward(const AttendanceProgress& progress,
                                                   const AttendanceEvent& event, int day,
                                                   bool claimsToday) const;

    ServerContext& server_;
    // Kept as a member so that successive draws continue one random sequence instead of starting a
    // new one.
    engine::Random random_;
};

}  // namespace host
