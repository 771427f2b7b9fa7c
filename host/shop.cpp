#include "host/shop.h"

#include "client/net/protocol/shop_protocol.h"
#include "engine/core/date.h"
#include "engine/core/text.h"
#include "host/bonus.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivData::PackageInfoTable::PackageType;

namespace host {

namespace {

constexpr int kTotalProbability = 100'000;   // the sum for everything that a box can contain
constexpr std::size_t kMonthlyRewards = 30;  // rewards of a monthly package
constexpr int kLevelRewards = 0;   // REQ_REFERRAL_REWARD::ReferralType, the only type that is supported
constexpr int kCalendarEvent = 1;  // EventDataTable::Info::EventType: see Shop::CurrentDay()
// The value of REQ_CHECK_ATTENDANCE_EVENT::ReqType that asks for today's reward. Any other value asks to buy
// the reward of a missed day.
constexpr int kAttendToday = 1;
constexpr RateLimit kCouponLimit{.burst = 10, .secondsPerUse = 30};  // keeps players from guessing codes

// Converts seconds since 1970 to the ticks of engine::Date, which messages contain.
std::int64_t UnixTimeToTicks(std::int64_t unixTime) { return Date::FromUnixTime(unixTime).ticks; }

// Returns the hours that an item lasts, for an Item or Gift. In the table, 0 means that the item lasts
// forever.
int ItemHoursFromTable(int tableHours) { return tableHours > 0 ? tableHours : kUnlimitedHours; }

// Returns the counter of how often the player has bought a package of that group. Adds it if he has none yet.
int& FindOrAddPurchaseCount(Account& account, int packageGroup) {
    auto& purchases = account.purchasedPackages;
    auto purchase = std::ranges::find(purchases, packageGroup, &PurchasedPackageInfo::PackageGroup);
    if (purchase == purchases.end()) {
        purchase = purchases.emplace(purchase);
        purchase->SetPackageGroup(packageGroup);
    }
    return purchase->PurchaseCount();
}

// Returns the number of boxes of this kind that the player has opened since the last one with a rare item.
int& FindOrAddDrawsSinceRare(Account& account, int box) {
    auto& history = account.randomBoxes;
    auto entry = std::ranges::find(history, box, &RandomboxStackInfo::BoxId);
    if (entry == history.end()) {  // the first box of this kind
        entry = history.emplace(entry);
        entry->SetBoxId(box);
    }
    return entry->BoxesSinceRare();
}

// What the client shows when a box is opened.
SelectedItem ShownContent(const QivData::RandomBoxInfoTable::Info& drawn, const Gift& gift) {
    SelectedItem shown;
    shown.SetGrade(drawn.Grade);
    shown.SetRarity(drawn.Rare);
    shown.SetItemId(gift.item);
    shown.SetLifetimeHours(gift.hours);
    shown.SetCount(gift.count);
    return shown;
}

// Adds the content of one box to the message about all boxes that the player opens.
void AddContent(SYNC_OPEN_RANDOMBOX& message, const QivData::RandomBoxInfoTable::Info& drawn,
                const ServerContext::Granted& granted, std::int64_t now) {
    if (granted.item)
        message.AddInventoryItem(granted.item->ToMessage(now));
    else
        message.AddCurrency(granted.currency, granted.received.count);
    message.AddReward(ShownContent(drawn, granted.received));
}

// Marks the reward for a level or day as claimed.
void MarkRewardAsClaimed(PackageInfo& package, int levelOrDay, std::size_t totalRewardCount,
                         std::int64_t now) {
    package.ClaimedLevels().push_back(levelOrDay);
    package.SetLastClaimTicks(UnixTimeToTicks(now));
    package.SetAllRewardsClaimed(package.ClaimedLevels().size() >= totalRewardCount);
}

// Describes a package that a player has just bought. `claimedSteps` are the levels or days whose reward he
// has, and `lastRewardTime` is in seconds since 1970.
PackageInfo NewPackage(int group, const std::vector<int>& claimedSteps, std::int64_t lastRewardTime) {
    PackageInfo package;
    package.SetPackageGroup(group);
    package.ClaimedLevels() = claimedSteps;
    package.SetLastClaimTicks(UnixTimeToTicks(lastRewardTime));
    return package;
}

// Returns the reward of a package for a level, or null. The rewards of monthly packages are in the table with
// level 0, and clients ask for them with level -1.
const QivData::PackageInfoTable::Info* FindPackageReward(
    const std::vector<const QivData::PackageInfoTable::Info*>& rewards, int level) {
    const auto found =
        std::ranges::find(rewards, std::max(level, 0), &QivData::PackageInfoTable::Info::GetLevel);
    return found == rewards.end() ? nullptr : *found;
}

bool IsMonthlyPackage(const std::vector<const QivData::PackageInfoTable::Info*>& rewards) {
    return !rewards.empty() && rewards.front()->PackType == static_cast<int>(PackageType::MonthlyPackage);
}

// Removes the package of that group, of which a player has only one at a time.
void RemovePackage(Account& account, int group) {
    std::erase_if(account.packages,
                  [group](const PackageInfo& owned) { return owned.PackageGroup() == group; });
}

// Creates the answer for a reward of a package that the player doesn't have. The client takes the package for
// completed, because packages are removed when all their rewards were claimed.
ANS_PACKAGE_REWARD AnswerForMissingPackage(int group) {
    ANS_PACKAGE_REWARD answer;
    answer.SetResultCode(eRtn_Not_Found_Incomplete_Package_Info);
    answer.Package().SetPackageGroup(group);
    answer.Package().SetAllRewardsClaimed(true);
    return answer;
}

// Creates the answer for a reward that the player can't claim. It also tells the client the state of the
// package, so that its page is right again.
ANS_PACKAGE_REWARD RefusedClaim(const PackageInfo& package, int error) {
    ANS_PACKAGE_REWARD answer;
    answer.SetResultCode(error);
    answer.Package() = package;
    answer.Package().ClaimedLevels().clear();  // the client knows the earlier claims
    return answer;
}

// A coupon whose date can't be read counts as expired.
bool HasExpired(const QivData::Coupon& coupon, const Date& now) {
    if (coupon.EndDate.empty()) return false;
    const auto end = QivData::ParseDateTime(coupon.EndDate);
    return !end || now >= *end;
}

}  // namespace

Shop::Shop(ServerContext& server, Methods& methods) : server_(server) {
    methods.Add(Hub::Lobby, *this, &Shop::Info, &Shop::Buy, &Shop::ExtendRental, &Shop::Packages,
                &Shop::ClaimPackageReward, &Shop::BeginAndListEvents, &Shop::ClaimAttendanceReward,
                &Shop::MailLevelUpRewards, &Shop::RedeemCoupon, &Shop::RewardPartner,
                &Shop::RewardPreRegistration);
}

// ---- buying ----

ANS_USER_SHOP_INFO Shop::Info(Player& player, const REQ_USER_SHOP_INFO&) {
    ANS_USER_SHOP_INFO answer;
    answer.SetOpenedBoxes(player.account.randomBoxes);
    return answer;
}

// Returns the shop's offer with that id. Throws if it isn't on sale at the moment.
const Shop::Offer& Shop::FindOffer(int id) const {
    const Offer* offer = server_.tables.shop.GetItem(id);
    if (!offer || !offer->Use) throw RequestError{eRtn_ShopItem_Is_Null};
    if (!offer->IsOnSale(server_.LocalTime())) throw RequestError{eRtn_ShopItem_Not_Selling_Time};
    return *offer;
}

// Takes the price from the player's counter of that currency, for example gold. Throws if the player can't
// afford it.
Shop::Payment Shop::Pay(Player& player, int currencyItem, int price) {
    const int counter = server_.tables.CounterIndex(currencyItem);
    if (counter < 0 || price < 0) throw RequestError{eRtn_ShopItem_Unknown_PriceType};
    int& balance = player.account.balances[counter];
    if (balance < price) {
        if (eFixedItem{counter} == kGold) throw RequestError{eRtn_DB_ShopItem_Not_Enough_Gold};
        if (eFixedItem{counter} == eFixedItem::Point2) throw RequestError{eRtn_ShopItem_Not_Enough_Cash};
        throw RequestError{eRtn_ShopItem_Not_Enough_Goods};
    }
    balance -= price;
    return {.currency = counter, .newBalance = balance};
}

// Reports spent gold to the missions that ask for it.
void Shop::ReportSpendingToMissions(Player& player, const Payment& payment, int price) {
    const bool isGold = eFixedItem{payment.currency} == kGold;
    if (!isGold) return;
    server_.missions.AddProgress(
        player, {{eMissionConditionType::eUsingMoney, eMissionConditionDetailType::eGoldPoint, price}});
}

// Reports a purchase to the missions that ask to buy any item, a character, or a weapon for a certain slot.
void Shop::ReportPurchaseToMissions(Player& player, int item) {
    using enum eMissionConditionDetailType;
    constexpr auto kPurchase = eMissionConditionType::eItemIncrease;
    constexpr std::pair<eEquipSlot, eMissionConditionDetailType> kMissionTargetBySlot[] = {
        {eEquipSlot::WEAPONSLOT_MAIN_1, eMainWeapon},  // the second main slot takes the same weapons
        {eEquipSlot::WEAPONSLOT_PISTOL, eSubWeapon},
        {eEquipSlot::WEAPONSLOT_MELEE, eMeleeWeapon},
        {eEquipSlot::WEAPONSLOT_THROWN, eThrowWeapon}};
    std::vector<MissionEvent> events{{kPurchase, eAllItem}};
    if (server_.tables.ItemType(item) == eItemCode::character) events.push_back({kPurchase, eCharacter});
    for (const auto& [slot, missionTarget] : kMissionTargetBySlot)
        if (server_.tables.FitsSlot(item, static_cast<int>(slot)))
            events.push_back({kPurchase, missionTarget});
    server_.missions.AddProgress(player, events);
}

// Gives the player what he has bought. The result is empty for boxes and packages: the client gets their
// content in other messages.
ServerContext::Granted Shop::DeliverPurchase(Player& player, const Offer& offer, eItemCode itemType) {
    const int itemId = offer.GetItemCode;
    const int count = std::max(offer.GetItemCount + offer.BonusGetItemCount, 1);  // the table can have 0
    const bool isContainer = itemType == eItemCode::RandomBox || itemType == eItemCode::Package;
    if (isContainer) {
        OpenBoughtContainer(player, itemId, itemType, count);
        return {};
    }
    return server_.GrantGift(player,
                             {.item = itemId, .count = count, .hours = ItemHoursFromTable(offer.Hour)});
}

// Opens the boxes or the package that the player has bought.
void Shop::OpenBoughtContainer(Player& player, int container, eItemCode containerType, int count) {
    const int contentId = server_.tables.items.GetItem(container)->LinkID;  // a row of boxes or packages
    if (containerType == eItemCode::RandomBox) return OpenLootBoxes(player, contentId, count);
    const auto* package = server_.tables.packages.GetItem(contentId);
    if (!package) throw RequestError{eRtn_Not_Found_Package_Table_Info};
    GivePackage(player, *package);  // always a single one
}

// Answers a purchase. `delivered` is an item, or gold and the like, and empty for boxes and packages.
ANS_BUY_ITEM Shop::PurchaseAnswer(const Payment& payment, const ServerContext::Granted& delivered,
                                  std::int64_t now) {
    ANS_BUY_ITEM answer;
    // The balance after paying: the client itself adds gold from a bought box.
    answer.SetPaidCurrency(payment.currency, payment.newBalance);
    answer.SetBoughtCurrency(delivered.currency, delivered.newBalance);
    if (delivered.item) answer.SetBoughtItem(delivered.item->ToMessage(now));
    return answer;
}

// Sells an item, a box or a package of the shop. The price is taken and the purchase delivered in one change
// of the account, so that an error costs the player nothing.
ANS_BUY_ITEM Shop::Buy(Player& player, const REQ_BUY_ITEM& request) {
    const Offer& offer = FindOffer(request.OfferId());
    const int itemId = offer.GetItemCode;
    const auto itemType = server_.tables.ItemType(itemId);
    if (!itemType) throw RequestError{eRtn_ShopItem_ItemInfo_Is_Null};
    if (server_.OwnsForever(player, itemId)) throw RequestError{eRtn_user_Inven_Item_Is_Unlimited};

    Payment payment;
    ServerContext::Granted delivered;
    server_.ChangeAccount(player, [&] {
        payment = Pay(player, offer.PriceType, offer.Price);
        delivered = DeliverPurchase(player, offer, *itemType);
    });
    ReportSpendingToMissions(player, payment, offer.Price);
    if (delivered.item) ReportPurchaseToMissions(player, itemId);  // not for boxes, packages and gold
    return PurchaseAnswer(payment, delivered, server_.UnixTime());
}

// Sells more time for an item that the player has for a limited time. Throws if the offer is for another
// item.
ANS_ITEM_PERIOD_EXTENTION Shop::ExtendRental(Player& player, const REQ_ITEM_PERIOD_EXTENTION& request) {
    const Offer& offer = FindOffer(request.OfferId());
    const int offeredItemId = offer.GetItemCode;
    auto rentedItem = server_.accounts.FindItem(player.account.id, request.ItemUid());
    if (!rentedItem || rentedItem->id != offeredItemId) throw RequestError{eRtn_User_Inven_Dont_Exist_UID};
    const bool isUnlimited = rentedItem->hours < 0;
    if (isUnlimited) throw RequestError{eRtn_user_Inven_Item_Is_Unlimited};

    const int addedHours = ItemHoursFromTable(offer.Hour);
    Payment payment;
    server_.ChangeAccount(player, [&] {
        payment = Pay(player, offer.PriceType, offer.Price);
        server_.accounts.ExtendItem(*rentedItem, addedHours, server_.UnixTime());
    });
    ANS_ITEM_PERIOD_EXTENTION answer;
    answer.SetPaidCurrency(payment.currency, payment.newBalance);
    answer.SetExtendedItem(rentedItem->ToMessage(server_.UnixTime()));
    ReportSpendingToMissions(player, payment, offer.Price);
    return answer;
}

// ---- boxes with random contents ----

// Draws one of the possible contents of a box by their probabilities. The range of random numbers is divided
// among the contents, and each gets a part that is as long as its probability.
const Shop::BoxContent& Shop::DrawRandomContent(const std::vector<const BoxContent*>& possibleContents) {
    int remaining = random_.NextInt(0, kTotalProbability);
    for (const BoxContent* content : possibleContents) {
        remaining -= content->Probability;
        if (remaining < 0) return *content;
    }
    return *possibleContents.back();  // if the probabilities in the table add up to too little
}

// Returns the rare item that the player is sure to get now, or null. A rare item is guaranteed when he has
// opened FixCount boxes without a rare one. If that is so for several items, returns the last one in the
// table.
const Shop::BoxContent* Shop::FindGuaranteedContent(const std::vector<const BoxContent*>& possibleContents,
                                                    int drawsSinceRare) {
    const BoxContent* guaranteed = nullptr;
    for (const BoxContent* content : possibleContents) {
        const bool isEverGuaranteed = content->Rare > 0 && content->FixCount > 0;
        if (isEverGuaranteed && drawsSinceRare >= content->FixCount) guaranteed = content;
    }
    return guaranteed;
}

// Chooses the content of a box: a random one, unless the player is sure to get a rare item now.
const Shop::BoxContent& Shop::DrawContent(const std::vector<const BoxContent*>& possibleContents,
                                          int drawsSinceRare) {
    const BoxContent& randomContent = DrawRandomContent(possibleContents);
    const BoxContent* const guaranteedContent = FindGuaranteedContent(possibleContents, drawsSinceRare);
    return guaranteedContent ? *guaranteedContent : randomContent;
}

// Opens one box: gives the player the content, and adds it to the message for his client. `drawsSinceRare`
// counts the boxes since his last rare item, because enough of them guarantee the next one.
void Shop::OpenLootBox(Player& player, const std::vector<const BoxContent*>& possibleContents,
                       int& drawsSinceRare, SYNC_OPEN_RANDOMBOX& message) {
    ++drawsSinceRare;
    const BoxContent& drawn = DrawContent(possibleContents, drawsSinceRare);
    if (drawn.Rare > 0) drawsSinceRare = 0;
    const auto* reward = server_.tables.rewards.GetItem(drawn.RewardID);
    if (!reward) throw RequestError{eRtn_Not_Found_Randombox_RewardItem_Info};
    const Gift gift{
        .item = reward->RewardItemID, .count = reward->RewardItemCount, .hours = reward->RewardItemHour};
    const auto granted = server_.GrantGift(player, gift);  // gold instead of an item that he owns forever
    AddContent(message, drawn, granted, server_.UnixTime());
}

// Opens boxes that the player has just bought, gives him what is in them, and sends the list to his client.
// The caller saves the account.
void Shop::OpenLootBoxes(Player& player, int boxId, int count) {
    const auto possibleContents = server_.tables.randomBoxes.GetItem(boxId);
    if (possibleContents.empty()) throw RequestError{eRtn_Not_Found_Randombox_Table_Info};
    int& drawsSinceRare = FindOrAddDrawsSinceRare(player.account, boxId);
    SYNC_OPEN_RANDOMBOX push;
    push.SetBoxId(boxId);
    push.SetCurrencyAmounts(std::vector<int>(kBalanceCount));
    for (int i = 0; i < count; ++i) OpenLootBox(player, possibleContents, drawsSinceRare, push);
    // The client shows how many draws are left until the guaranteed rare item.
    push.SetBoxesSinceRare(drawsSinceRare);
    server_.SendAfterCommit(player, push);
}

// ---- packages ----

ANS_PACKAGE_INFO Shop::Packages(Player& player, const REQ_PACKAGE_INFO&) {
    ANS_PACKAGE_INFO answer;
    answer.SetPurchasedPackages(player.account.purchasedPackages);
    answer.SetUnfinishedPackages(player.account.packages);
    answer.SetLastPaymentTicks(UnixTimeToTicks(0));  // never
    return answer;
}

// Returns the items of a package.
std::vector<Gift> Shop::ItemsOfPackage(int packageId) const {
    const auto& table = server_.tables.packages;
    const auto itemIds = table.GetItemCodes(packageId), hours = table.GetItemHours(packageId),
               counts = table.GetItemCounts(packageId);
    std::vector<Gift> items;
    for (std::size_t i = 0; i < itemIds.size(); ++i) {
        if (!server_.tables.ItemType(itemIds[i])) continue;  // an unused column of the table
        const int count = std::max(counts[i], 1);            // the table can have 0 for a single item
        items.push_back({.item = itemIds[i], .count = count, .hours = ItemHoursFromTable(hours[i])});
    }
    return items;
}

// Sends each item of a package by mail, from which the player takes it when he wants to.
void Shop::MailPackageItems(Player& player, int packageId) {
    for (const Gift& item : ItemsOfPackage(packageId))
        server_.SendMail(player, {.sender = text_id::kShopSender,
                                  .title = text_id::kPackageTitle,
                                  .text = text_id::kPackage,
                                  .gift = item});
}

// Gives the player a package that he has bought. Some packages give all their items at once. Others give some
// for each level that the player reaches, or for each day of a month. The caller saves the account.
void Shop::GivePackage(Player& player, const PackageRow& package) {
    const auto type = static_cast<PackageType>(package.PackType);
    const bool isSoldOnce = type == PackageType::GrowUpPackage || type == PackageType::FirstBuyPackage;
    int& purchaseCount = FindOrAddPurchaseCount(player.account, package.PackageGroup);
    if (isSoldOnce && purchaseCount > 0) throw RequestError{eRtn_Restricted_Package_By_Purchase_Count};
    ++purchaseCount;
    switch (type) {
        case PackageType::GrowUpPackage:
            return AddLevelPackage(player, package.PackageGroup);
        case PackageType::MonthlyPackage:
            return AddMonthlyPackage(player, package);
        default:
            return MailPackageItems(player, package.ID);
    }
}

// Throws if the player still has rewards to claim from an earlier package of the same group.
void Shop::CheckHasNoOpenPackage(const Account& account, int group) {
    if (std::ranges::count(account.packages, group, &PackageInfo::PackageGroup) > 0)
        throw RequestError{eRtn_Restricted_Package_By_IncompleteReward};
}

// Adds a package with a reward for each level that the player reaches.
void Shop::AddLevelPackage(Player& player, int group) {
    CheckHasNoOpenPackage(player.account, group);
    constexpr std::int64_t kNever = 0;
    AddOpenPackage(player, NewPackage(group, /*claimedSteps=*/{}, kNever));
}

// Adds a package with a reward for each day of a month, and sends the player the first one.
void Shop::AddMonthlyPackage(Player& player, const PackageRow& package) {
    CheckHasNoOpenPackage(player.account, package.PackageGroup);
    MailPackageItems(player, package.ID);
    constexpr int kFirstDay = 1;
    AddOpenPackage(player, NewPackage(package.PackageGroup, {kFirstDay}, server_.UnixTime()));
}

// Adds a package whose rewards the player claims one after the other: see ClaimPackageReward().
void Shop::AddOpenPackage(Player& player, const PackageInfo& newPackage) {
    player.account.packages.push_back(newPackage);
    SYNC_PACKAGE_REWARD push;
    push.SetPackage(newPackage);
    server_.SendAfterCommit(player, push);
}

// Returns a result code that says why the player can't claim today's reward of a monthly package, or 0 if he
// can. `reward` is null if the package has none.
int Shop::DailyClaimError(const PackageInfo& package, const PackageRow* reward) const {
    const Date lastClaim{package.LastClaimTicks()};
    const bool isClaimed = lastClaim.ToLocal().StartOfDay() == server_.LocalTime().StartOfDay();
    if (isClaimed) return eRtn_Already_Reward_Package_Level;
    return reward ? 0 : eRtn_Not_Found_Package_Table_Info;
}

// Returns a result code that says why the player can't claim a package's reward for a level, or 0 if he can.
// `reward` is null if the package has none for the level.
int Shop::LevelClaimError(const Player& player, const PackageInfo& package, const PackageRow* reward,
                          int level) const {
    const bool isClaimed = std::ranges::count(package.ClaimedLevels(), level) > 0;
    if (isClaimed) return eRtn_Already_Reward_Package_Level;
    if (!reward) return eRtn_Not_Found_Package_Table_Info;
    const bool hasReachedLevel = level <= server_.tables.LevelForExperience(player.Experience());
    return hasReachedLevel ? 0 : eRtn_Not_Yet_Level;
}

// Sends a reward of a package by mail, and marks it as claimed. Removes the package from the account after
// its last reward. `claimedLevelOrDay` is the level or day that the reward is for.
ANS_PACKAGE_REWARD Shop::GivePackageReward(Player& player, PackageInfo& package, const PackageRow& reward,
                                           int claimedLevelOrDay, std::size_t totalRewardCount) {
    ANS_PACKAGE_REWARD answer;
    server_.ChangeAccount(player, [&] {
        MailPackageItems(player, reward.ID);
        MarkRewardAsClaimed(package, claimedLevelOrDay, totalRewardCount, server_.UnixTime());
        answer.Package() = package;
        // The answer has only the new claim, because the client knows the earlier ones.
        answer.Package().ClaimedLevels() = {claimedLevelOrDay};
        if (package.AreAllRewardsClaimed())
            RemovePackage(player.account, package.PackageGroup());  // destroys `package`
    });
    return answer;
}

ANS_PACKAGE_REWARD Shop::ClaimDailyReward(Player& player, PackageInfo& package, const PackageRow* reward) {
    if (const int error = DailyClaimError(package, reward)) return RefusedClaim(package, error);
    const int day = static_cast<int>(package.ClaimedLevels().size()) + 1;  // missed days don't count
    return GivePackageReward(player, package, *reward, day, kMonthlyRewards);
}

ANS_PACKAGE_REWARD Shop::ClaimLevelReward(Player& player, PackageInfo& package, const PackageRow* reward,
                                          int level, std::size_t rewardCount) {
    if (const int error = LevelClaimError(player, package, reward, level))
        return RefusedClaim(package, error);
    return GivePackageReward(player, package, *reward, level, rewardCount);
}

// Gives the player the reward of a package that he claims: the one for a level that he has reached, or
// today's of a monthly package.
ANS_PACKAGE_REWARD Shop::ClaimPackageReward(Player& player, const REQ_PACKAGE_REWARD& request) {
    const int group = request.PackageGroup();
    const int level = request.Level();  // -1 for a monthly package, which has a reward for each day
    auto& ownedPackages = player.account.packages;
    const auto package = std::ranges::find(ownedPackages, group, &PackageInfo::PackageGroup);
    if (package == ownedPackages.end()) return AnswerForMissingPackage(group);

    const auto rewards = server_.tables.packages.GetPackagesByPackageGroup(group);
    const PackageRow* const reward = FindPackageReward(rewards, level);
    if (IsMonthlyPackage(rewards)) return ClaimDailyReward(player, *package, reward);
    return ClaimLevelReward(player, *package, reward, level, rewards.size());
}

// ---- attendance events: daily login rewards ----

bool Shop::IsOpen(const AttendanceEvent& event) const {
    const Date now = server_.LocalTime();
    const auto start = QivData::ParseDateTime(event.StartDate), end = QivData::ParseDateTime(event.EndDate);
    return start && end && *start <= now && now < *end;
}

// Whether the player has finished an event, so that it starts anew for him. A calendar event ends after its
// last day, and any other event on the day after the player has got its last reward.
bool Shop::IsFinished(const AttendanceProgress& progress, const AttendanceEvent& event) const {
    const std::int64_t today = server_.LocalDayNumber();
    const std::int64_t rewardCount =
        std::ssize(server_.tables.attendance.GetItemGroupID(event.RewardGroupID));
    if (event.EventType == kCalendarEvent) {
        const std::int64_t daysSinceStart = today - progress.startedOn;
        const bool hasWrongDate = daysSinceStart < 0;  // the clock was ahead when the event began
        return hasWrongDate || daysSinceStart >= rewardCount;
    }
    const bool hasAllRewards = std::ssize(progress.claimedDays) >= rewardCount;
    const bool hasAttendedToday = progress.lastClaimedOn == today;
    return hasAllRewards && !hasAttendedToday;
}

// Returns the player's progress in an event. Begins the event for him if it is new to him, or if he has
// finished it. The caller saves the account.
AttendanceProgress& Shop::FindOrBeginProgress(Player& player, const AttendanceEvent& event) const {
    const AttendanceProgress newProgress{
        .event = event.EventID, .startedOn = server_.LocalDayNumber(), .lastClaimedOn = 0, .claimedDays = {}};
    auto& allProgress = player.account.attendanceEvents;
    auto found = std::ranges::find(allProgress, event.EventID, &AttendanceProgress::event);
    if (found == allProgress.end()) found = allProgress.insert(found, newProgress);
    if (IsFinished(*found, event)) *found = newProgress;
    return *found;
}

// Returns which day of the event the player is at today, counted from 0. In calendar events, missed days
// count. In other events they don't: the day is the number of rewards that he got before today. The tables
// and the protocol call a day a turn.
int Shop::CurrentDay(const AttendanceProgress& progress, const AttendanceEvent& event) const {
    const std::int64_t today = server_.LocalDayNumber();
    if (event.EventType == kCalendarEvent) return static_cast<int>(today - progress.startedOn);
    const bool hasAttendedToday = progress.lastClaimedOn == today;
    const int claimedRewards = static_cast<int>(progress.claimedDays.size());
    return hasAttendedToday ? claimedRewards - 1 : claimedRewards;
}

// Lists the events that are open now, with the player's current day and the days whose reward he has. Begins
// those that are new to him. If that can't be saved, they are listed all the same, and begin at his next
// visit.
ANS_ATTENDANCE_EVENT_LIST Shop::BeginAndListEvents(Player& player, const REQ_ATTENDANCE_EVENT_LIST&) {
    ANS_ATTENDANCE_EVENT_LIST answer;
    server_.TryChangeAccount(player, "can't save the start of an attendance event", [&] {
        for (const AttendanceEvent& event : server_.tables.events.Infos.Info) {
            if (!IsOpen(event)) continue;
            const AttendanceProgress& progress = FindOrBeginProgress(player, event);
            answer.AddRunningEvent(
                {.EventID = event.EventID, .CurAttendanceTurn = CurrentDay(progress, event)});
            for (const int claimedDay : progress.claimedDays)
                answer.AddClaimedDay({.EventID = event.EventID, .AttendanceTurn = claimedDay});
        }
    });
    return answer;
}

// Returns the event's reward for a day. Throws if the player has got this reward already, or if the day is
// neither today nor a missed one.
const Shop::AttendanceReward& Shop::RequireClaimableReward(const AttendanceProgress& progress,
                                                           const AttendanceEvent& event, int day,
                                                           bool claimsToday) const {
    const bool isClaimed = std::ranges::count(progress.claimedDays, day) > 0;
    if (isClaimed) throw RequestError{eRtn_User_Attendance_Already_Exist};
    const int currentDay = CurrentDay(progress, event);
    const bool isValidDay = claimsToday ? day == currentDay : day < currentDay;
    const auto rewards = server_.tables.attendance.GetItemGroupID(event.RewardGroupID);
    const auto found = std::ranges::find(rewards, day, &AttendanceReward::AttendanceTurn);
    if (!isValidDay || found == rewards.end()) throw RequestError{eRtn_User_AttendanceTurn_Not_Match};
    return **found;
}

void Shop::MailAttendanceReward(Player& player, int day, const AttendanceReward& reward) {
    const int dayOnScreen = day + 1;  // `day` is counted from 0
    server_.SendMail(
        player,
        {.title = text_id::WithArgument(text_id::kAttendanceTitle, std::to_string(dayOnScreen)),
         .text = text_id::kAttendance,
         .gift = {
             .item = reward.RewardItemID, .count = reward.RewardItemCount, .hours = reward.RewardItemHour}});
}

// Sends the player his reward for visiting the game today, or that for a missed day, which he has to pay for.
ANS_CHECK_ATTENDANCE_EVENT Shop::ClaimAttendanceReward(Player& player,
                                                       const REQ_CHECK_ATTENDANCE_EVENT& request) {
    const auto* event = server_.tables.events.GetItem(request.EventID);
    if (!event || !IsOpen(*event)) throw RequestError{eRtn_User_Attendance_Event_is_End};
    const int day = request.AttendanceTurn;  // day of the event, counted from 0
    const bool claimsToday = request.ReqType == kAttendToday;
    ANS_CHECK_ATTENDANCE_EVENT answer;
    server_.ChangeAccount(player, [&] {
        AttendanceProgress& progress = FindOrBeginProgress(player, *event);
        const AttendanceReward& reward = RequireClaimableReward(progress, *event, day, claimsToday);
        if (claimsToday) {
            progress.lastClaimedOn = server_.LocalDayNumber();
        } else {
            const int currency = reward.exteraattendaceItemID, price = reward.exteraattendacePrice;
            const Payment payment = Pay(player, currency, price);
            answer.SetBalance(payment.currency, payment.newBalance);
        }
        progress.claimedDays.push_back(day);
        MailAttendanceReward(player, day, reward);
    });
    // Missions count only calendar events, so that a visit counts once even if several events are running.
    const bool countsForMissions = claimsToday && event->EventType == kCalendarEvent;
    if (countsForMissions) server_.missions.AddProgress(player, {{eMissionConditionType::eAttend}});
    return answer;
}

// ---- other rewards ----

// Sends the reward for a level by mail, and returns it as the client shows it after a match.
LevelUp_Reward Shop::MailLevelUpReward(Player& player, int level) {
    const Gift gold{.item = kGoldItemId, .count = LevelUpGold(level)};
    server_.SendMail(player, {.title = text_id::WithArgument(text_id::kLevelUpTitle, std::to_string(level)),
                              .text = text_id::kLevelUp,
                              .gift = gold});
    LevelUp_Reward reward;
    reward.Level = level;
    InventoryItem& item = reward.rewardList.emplace_back();
    item.SetItemId(gold.item);
    item.SetCount(gold.count);
    return reward;
}

// Sends a reward by mail for each level that the player has reached since his last level reward.
ANS_REFERRAL_REWARD Shop::MailLevelUpRewards(Player& player, const REQ_REFERRAL_REWARD& request) {
    ANS_REFERRAL_REWARD answer;
    answer.ReferralType = request.ReferralType;
    // The other types are rewards for opening the game by a link, which this server doesn't support.
    if (request.ReferralType != kLevelRewards) return answer;
    server_.ChangeAccount(player, [&] {
        const int reachedLevel = server_.tables.LevelForExperience(player.Experience());
        for (int level = player.account.lastRewardedLevel + 1; level <= reachedLevel; ++level) {
            answer.AddLevelReward(MailLevelUpReward(player, level));
            player.account.lastRewardedLevel = level;
        }
    });
    return answer;
}

// Sends the player the item of a coupon whose code he has typed. Each player can use a code once.
ANS_COUPON_REWARD Shop::RedeemCoupon(Player& player, const REQ_COUPON_REWARD& request) {
    const std::string code = ToUpper(request.couponNumber);
    const bool mayTry =
        server_.rateLimiter.TryConsume(kCouponLimit, "coupons of " + player.account.secretKey);
    if (!mayTry) throw RequestError{eRtn_CouponNum_Error};  // as for a wrong code
    const auto& coupons = server_.tables.coupons.Infos.Info;
    const auto coupon = std::ranges::find(coupons, code, &QivData::Coupon::Code);
    if (coupon == coupons.end()) throw RequestError{eRtn_CouponNum_Error};
    if (HasExpired(*coupon, server_.LocalTime())) throw RequestError{eRtn_Period_Expired_Coupon};

    auto& usedCodes = player.account.usedCoupons;
    if (std::ranges::count(usedCodes, code) > 0) throw RequestError{eRtn_Already_Used_Coupon};
    server_.ChangeAccount(player, [&] {
        usedCodes.push_back(code);
        server_.SendMail(player,
                         {.title = text_id::kCouponTitle,
                          .text = text_id::kCoupon,
                          .gift = {.item = coupon->ItemID, .count = coupon->Count, .hours = coupon->Hour}});
    });
    return {};
}

// Players whose SIM card is from a partner company get a reward. Here, every company is a partner.
ANS_KT_REWARD Shop::RewardPartner(Player&, const REQ_KT_REWARD& request) {
    const std::string& simOperator = request.simOP;
    ANS_KT_REWARD answer;
    answer.receiveReward = !simOperator.empty();
    return answer;
}

ANS_PRE_REGISTER_REWARD Shop::RewardPreRegistration(Player&, const REQ_PRE_REGISTER_REWARD&) { return {}; }

}  // namespace host
