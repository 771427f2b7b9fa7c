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

constexpr int kAllChances = 100'000;
constexpr int kMonthlyDays = 30;
constexpr int kDaily = 1;   // an event that goes on whether one comes or not; the other kind waits
constexpr int kOnTime = 1;  // a check on the day itself, not a late one

std::int64_t Ticks(std::int64_t time) { return Date::OfUnix(time).ticks; }  // as clients count

}  // namespace

Shop::Shop(Realm& realm, Methods& methods) : realm_(realm) {
    methods.Add(Hub::Lobby, *this, &Shop::Info, &Shop::Buy, &Shop::Extend, &Shop::Packages,
                &Shop::OpenPackage, &Shop::Events, &Shop::Attend, &Shop::RewardLevels, &Shop::TakeCoupon,
                &Shop::RewardPhone, &Shop::RewardEarly);
}

// ---- buying ----

ANS_USER_SHOP_INFO Shop::Info(Player& player, const REQ_USER_SHOP_INFO&) {
    ANS_USER_SHOP_INFO answer;
    answer.RBS = player.account.boxes;
    return answer;
}

const Shop::Row& Shop::OnSale(int id) const {
    const Row* row = realm_.tables.shop.GetItem(id);
    if (!row || !row->Use) throw Refusal{eRtn_ShopItem_Is_Null};
    if (!row->IsOnSale(realm_.Local())) throw Refusal{eRtn_ShopItem_Not_Selling_Time};
    return *row;
}

int Shop::Pay(Player& player, int priceType, int price) {
    const int slot = realm_.tables.FixedSlot(priceType);
    if (slot < 0 || price < 0) throw Refusal{eRtn_ShopItem_Unknown_PriceType};
    int& purse = player.account.counts[slot];
    if (purse < price)
        throw Refusal{eFixedItem{slot} == eFixedItem::Point1   ? eRtn_DB_ShopItem_Not_Enough_Gold
                      : eFixedItem{slot} == eFixedItem::Point2 ? eRtn_ShopItem_Not_Enough_Cash
                                                               : eRtn_ShopItem_Not_Enough_Goods};
    purse -= price;
    return slot;
}

void Shop::CountPayment(Player& player, int counter, int price) {
    if (eFixedItem{counter} != eFixedItem::Point1) return;
    realm_.missions.Count(
        player, {{eMissionConditionType::eUsingMoney, eMissionConditionDetailType::eGoldPoint, price}});
}

void Shop::CountPurchase(Player& player, int item) {
    using enum eMissionConditionDetailType;
    constexpr eMissionConditionDetailType kBySlot[] = {eMainWeapon, eMainWeapon, eSubWeapon, eMeleeWeapon,
                                                       eThrowWeapon};
    std::vector<MissionEvent> deeds{{eMissionConditionType::eItemIncrease, eAllItem}};
    if (realm_.tables.KindOf(item) == eItemCode::character)
        deeds.push_back({eMissionConditionType::eItemIncrease, eCharacter});
    for (int slot = 0; slot < kWeaponSlots; ++slot)
        if (eEquipSlot{slot} != eEquipSlot::WEAPONSLOT_MAIN_2 && realm_.tables.Fits(item, slot))
            deeds.push_back({eMissionConditionType::eItemIncrease, kBySlot[slot]});
    realm_.missions.Count(player, deeds);
}

ANS_BUY_ITEM Shop::Buy(Player& player, const REQ_BUY_ITEM& asked) {
    const Row& row = OnSale(asked.ID);
    const int count = std::max(row.GetItemCount + row.BonusGetItemCount, 1);
    const auto kind = realm_.tables.KindOf(row.GetItemCode);
    if (!kind) throw Refusal{eRtn_ShopItem_ItemInfo_Is_Null};
    if (realm_.HasEnoughOf(player, row.GetItemCode)) throw Refusal{eRtn_user_Inven_Item_Is_Unlimited};
    ANS_BUY_ITEM answer;
    realm_.Change(player, [&] {
        answer.GI = Pay(player, row.PriceType, row.Price);
        answer.C = player.account.counts[answer.GI];  // what a box holds is told on top of it
        const int link = realm_.tables.items.GetItem(row.GetItemCode)->LinkID;
        if (*kind == eItemCode::RandomBox) {
            Draw(player, link, count);
        } else if (*kind == eItemCode::Package) {
            const auto* package = realm_.tables.packages.GetItem(link);
            if (!package) throw Refusal{eRtn_Not_Found_Package_Table_Info};
            TakeUp(player, *package);
        } else {
            const auto granted = realm_.Grant(player, {row.GetItemCode, count, row.Hour > 0 ? row.Hour : -1});
            if (granted.item) answer.ii = granted.item->ToMessage(realm_.UnixTime());
            answer.PGI = granted.slot;
            answer.PC = granted.count;
        }
    });
    CountPayment(player, answer.GI, row.Price);
    if (answer.ii.UID != 0) CountPurchase(player, row.GetItemCode);
    return answer;
}

ANS_ITEM_PERIOD_EXTENTION Shop::Extend(Player& player, const REQ_ITEM_PERIOD_EXTENTION& asked) {
    const Row& row = OnSale(asked.SIID);
    auto item = realm_.accounts.Find(player.account.id, asked.IUID);
    if (!item || item->id != row.GetItemCode) throw Refusal{eRtn_User_Inven_Dont_Exist_UID};
    if (item->hours < 0) throw Refusal{eRtn_user_Inven_Item_Is_Unlimited};
    ANS_ITEM_PERIOD_EXTENTION answer;
    realm_.Change(player, [&] {
        answer.GI = Pay(player, row.PriceType, row.Price);
        answer.C = player.account.counts[answer.GI];
        realm_.accounts.Extend(*item, row.Hour > 0 ? row.Hour : -1, realm_.UnixTime());
    });
    answer.ii = item->ToMessage(realm_.UnixTime());
    CountPayment(player, answer.GI, row.Price);
    return answer;
}

// What is rare comes by luck, or at the latest when the box says so.
void Shop::Draw(Player& player, int box, int times) {
    const auto rows = realm_.tables.boxes.GetItem(box);
    if (rows.empty()) throw Refusal{eRtn_Not_Found_Randombox_Table_Info};
    auto& stacks = player.account.boxes;
    auto stack = std::ranges::find(stacks, box, &RandomboxStackInfo::BID);
    if (stack == stacks.end()) stack = stacks.insert(stack, {.BID = box});

    SYNC_OPEN_RANDOMBOX news;
    news.BID = box;
    news.GD.assign(kFixedItems, 0);
    for (int i = 0; i < times; ++i) {
        const auto* drawn = rows.back();
        int chance = random_.NextInt(0, kAllChances);
        for (const auto* row : rows) {
            chance -= row->Probability;
            if (chance >= 0) continue;
            drawn = row;
            break;
        }
        ++stack->SPC;
        for (const auto* row : rows)
            if (row->Rare > 0 && row->FixCount > 0 && stack->SPC >= row->FixCount) drawn = row;
        if (drawn->Rare > 0) stack->SPC = 0;

        const auto* reward = realm_.tables.rewards.GetItem(drawn->RewardID);
        if (!reward) throw Refusal{eRtn_Not_Found_Randombox_RewardItem_Info};
        const auto granted =
            realm_.Grant(player, {reward->RewardItemID, reward->RewardItemCount, reward->RewardItemHour});
        const Gift& gift = granted.gift;
        if (granted.item)
            news.IL.push_back(granted.item->ToMessage(realm_.UnixTime()));
        else
            news.GD[granted.slot] += gift.count;
        news.SIL.push_back(
            {.GR = drawn->Grade, .RA = drawn->Rare, .RIID = gift.item, .RIH = gift.hours, .RIC = gift.count});
    }
    news.SPC = stack->SPC;
    realm_.SendAfterCommit(player, news);
}

// ---- packages ----

ANS_PACKAGE_INFO Shop::Packages(Player& player, const REQ_PACKAGE_INFO&) {
    ANS_PACKAGE_INFO answer;
    answer.PC = player.account.bought;
    answer.ICP = player.account.packages;
    answer.LPT = Ticks(0);  // never
    return answer;
}

void Shop::SendContents(Player& player, int package) {
    const auto& table = realm_.tables.packages;
    const auto items = table.GetItemCodes(package), hours = table.GetItemHours(package),
               counts = table.GetItemCounts(package);
    for (std::size_t i = 0; i < items.size(); ++i)
        if (realm_.tables.KindOf(items[i]))
            realm_.Mail(player, {.sender = "#110701",
                                 .title = "#110706",
                                 .text = "#110707",
                                 .gift = {items[i], std::max(counts[i], 1), hours[i] > 0 ? hours[i] : -1}});
}

// Some are all there at once; others bring something with every level, or every day.
void Shop::TakeUp(Player& player, const QivData::PackageInfoTable::Info& package) {
    auto& bought = player.account.bought;
    auto known = std::ranges::find(bought, package.PackageGroup, &PurchasedPackageInfo::GID);
    if (known == bought.end()) known = bought.insert(known, {.GID = package.PackageGroup});
    const auto type = static_cast<PackageType>(package.PackType);
    const bool isSoldOnce = type == PackageType::FirstBuyPackage || type == PackageType::GrowUpPackage;
    if (++known->CT > 1 && isSoldOnce) throw Refusal{eRtn_Restricted_Package_By_Purchase_Count};
    if (type != PackageType::GrowUpPackage && type != PackageType::MonthlyPackage)
        return SendContents(player, package.ID);

    auto& packages = player.account.packages;
    if (std::ranges::find(packages, package.PackageGroup, &PackageInfo::GID) != packages.end())
        throw Refusal{eRtn_Restricted_Package_By_IncompleteReward};
    SYNC_PACKAGE_REWARD news;
    news.PI.GID = package.PackageGroup;
    news.PI.LD = Ticks(0);
    if (type == PackageType::MonthlyPackage) {  // its first day
        SendContents(player, package.ID);
        news.PI.LD = Ticks(realm_.UnixTime());
        news.PI.LSL = {1};
    }
    packages.push_back(news.PI);
    realm_.SendAfterCommit(player, news);
}

ANS_PACKAGE_REWARD Shop::OpenPackage(Player& player, const REQ_PACKAGE_REWARD& asked) {
    auto& packages = player.account.packages;
    const auto open = std::ranges::find(packages, asked.GID, &PackageInfo::GID);
    ANS_PACKAGE_REWARD answer;
    answer.PI.GID = asked.GID;
    answer.PI.IC = true;
    if (open == packages.end()) {
        answer.RS = eRtn_Not_Found_Incomplete_Package_Info;
        return answer;
    }
    answer.PI.IC = open->IC;  // clients take it over, refused or not
    answer.PI.LD = open->LD;
    const auto steps = realm_.tables.packages.GetPackagesByPackageGroup(asked.GID);
    const auto step =
        std::ranges::find(steps, std::max(asked.LV, 0), &QivData::PackageInfoTable::Info::GetLevel);
    const bool isMonthly =
        !steps.empty() && steps.front()->PackType == static_cast<int>(PackageType::MonthlyPackage);
    const bool isTaken = isMonthly ? Date{open->LD}.ToLocal().Midnight() == realm_.Local().Midnight()
                                   : std::ranges::find(open->LSL, asked.LV) != open->LSL.end();
    if (isTaken)
        answer.RS = eRtn_Already_Reward_Package_Level;
    else if (step == steps.end())
        answer.RS = eRtn_Not_Found_Package_Table_Info;
    else if (!isMonthly && asked.LV > realm_.tables.LevelOf(player.Experience()))
        answer.RS = eRtn_Not_Yet_Level;
    if (answer.RS != 0) return answer;

    realm_.Change(player, [&] {
        SendContents(player, (*step)->ID);
        const int taken = isMonthly ? static_cast<int>(open->LSL.size()) + 1 : asked.LV;
        open->LSL.push_back(taken);
        open->LD = Ticks(realm_.UnixTime());
        open->IC = open->LSL.size() >= (isMonthly ? kMonthlyDays : steps.size());
        answer.PI.LSL = {taken};
        answer.PI.LD = open->LD;
        answer.PI.IC = open->IC;
        if (open->IC) packages.erase(open);
    });
    return answer;
}

// ---- coming every day ----

bool Shop::IsOn(const QivData::EventDataTable::Info& event) const {
    const Date now = realm_.Local();
    const auto start = QivData::ParseDateTime(event.StartDate), end = QivData::ParseDateTime(event.EndDate);
    return start && end && *start <= now && now < *end;
}

// Begins anew after the last turn.
Attended& Shop::StateOf(Player& player, int event) const {
    auto& all = player.account.attended;
    auto state = std::ranges::find(all, event, &Attended::event);
    if (state == all.end()) state = all.insert(state, {event, realm_.Today(), 0, {}});
    const auto* row = realm_.tables.events.GetItem(event);
    const auto turns =
        static_cast<std::int64_t>(realm_.tables.attendance.GetItemGroupID(row->RewardGroupID).size());
    const std::int64_t day = realm_.Today() - state->since;
    const bool wasAhead = day < 0;  // the clock, when it began
    const bool isOver = row->EventType == kDaily
                            ? day >= turns || wasAhead
                            : std::ssize(state->turns) >= turns && state->last != realm_.Today();
    if (isOver) *state = {event, realm_.Today(), 0, {}};
    return *state;
}

int Shop::TurnOf(const Attended& state) const {
    if (realm_.tables.events.GetItem(state.event)->EventType == kDaily)
        return static_cast<int>(realm_.Today() - state.since);
    return static_cast<int>(state.turns.size()) - (state.last == realm_.Today() ? 1 : 0);
}

ANS_ATTENDANCE_EVENT_LIST Shop::Events(Player& player, const REQ_ATTENDANCE_EVENT_LIST&) {
    ANS_ATTENDANCE_EVENT_LIST answer;
    realm_.TryChange(player, "somebody's calendar begins later", [&] {
        for (const auto& event : realm_.tables.events.Infos.Info) {
            if (!IsOn(event)) continue;
            const Attended& state = StateOf(player, event.EventID);
            answer.al.push_back({.EventID = event.EventID, .CurAttendanceTurn = TurnOf(state)});
            for (const int turn : state.turns)
                answer.cal.push_back({.EventID = event.EventID, .AttendanceTurn = turn});
        }
    });
    return answer;
}

ANS_CHECK_ATTENDANCE_EVENT Shop::Attend(Player& player, const REQ_CHECK_ATTENDANCE_EVENT& asked) {
    const auto* event = realm_.tables.events.GetItem(asked.EventID);
    if (!event || !IsOn(*event)) throw Refusal{eRtn_User_Attendance_Event_is_End};
    ANS_CHECK_ATTENDANCE_EVENT answer;
    realm_.Change(player, [&] {
        Attended& state = StateOf(player, asked.EventID);
        const int turn = TurnOf(state);
        const auto rewards = realm_.tables.attendance.GetItemGroupID(event->RewardGroupID);
        const auto reward = std::ranges::find(rewards, asked.AttendanceTurn,
                                              &QivData::AttendanceRewardTable::Info::AttendanceTurn);
        if (std::ranges::find(state.turns, asked.AttendanceTurn) != state.turns.end())
            throw Refusal{eRtn_User_Attendance_Already_Exist};
        const bool isOnTime = asked.ReqType == kOnTime;
        if (reward == rewards.end() ||
            (isOnTime ? asked.AttendanceTurn != turn : asked.AttendanceTurn >= turn))
            throw Refusal{eRtn_User_AttendanceTurn_Not_Match};
        if (!isOnTime) {
            answer.GI = Pay(player, (*reward)->exteraattendaceItemID, (*reward)->exteraattendacePrice);
            answer.C = player.account.counts[answer.GI];
        }
        state.turns.push_back(asked.AttendanceTurn);
        if (isOnTime) state.last = realm_.Today();
        realm_.Mail(player, {.title = "#110708 " + std::to_string(asked.AttendanceTurn + 1),
                             .text = "#110709",
                             .gift = {(*reward)->RewardItemID, (*reward)->RewardItemCount,
                                      (*reward)->RewardItemHour}});
    });
    if (asked.ReqType == kOnTime && event->EventType == kDaily)  // the others come with the same visit
        realm_.missions.Count(player, {{eMissionConditionType::eAttend}});
    return answer;
}

// ---- other rewards ----

// The client shows them after a match; they come by mail.
ANS_REFERRAL_REWARD Shop::RewardLevels(Player& player, const REQ_REFERRAL_REWARD& asked) {
    ANS_REFERRAL_REWARD answer;
    answer.ReferralType = asked.ReferralType;
    if (asked.ReferralType != 0) return answer;  // for messages that nobody sends here
    realm_.Change(player, [&] {
        int& rewarded = player.account.rewardedLevel;
        for (const int level = realm_.tables.LevelOf(player.Experience()); rewarded < level;) {
            const Gift gift{kGoldItem, GoldOfLevel(++rewarded)};
            realm_.Mail(player,
                        {.title = "#110710 " + std::to_string(rewarded), .text = "#110711", .gift = gift});
            LevelUp_Reward& shown = answer.LUR.emplace_back();
            shown.Level = rewarded;
            shown.rewardList.emplace_back();
            shown.rewardList[0].ID = gift.item;
            shown.rewardList[0].C = gift.count;
        }
    });
    return answer;
}

ANS_COUPON_REWARD Shop::TakeCoupon(Player& player, const REQ_COUPON_REWARD& asked) {
    constexpr RateLimit kGuesses{.burst = 10, .interval = 30};
    const std::string code = ToUpper(asked.couponNumber), guesses = "coupons of " + player.account.key;
    const auto& coupons = realm_.tables.coupons.Infos.Info;
    const auto coupon = std::ranges::find(coupons, code, &QivData::Coupon::Code);
    if (!realm_.rateLimiter.TryConsume(kGuesses, guesses) || coupon == coupons.end())
        throw Refusal{eRtn_CouponNum_Error};
    const auto end = QivData::ParseDateTime(coupon->EndDate);
    if (!coupon->EndDate.empty() && (!end || realm_.Local() >= *end))
        throw Refusal{eRtn_Period_Expired_Coupon};
    auto& used = player.account.coupons;
    if (std::ranges::find(used, code) != used.end()) throw Refusal{eRtn_Already_Used_Coupon};
    realm_.Change(player, [&] {
        used.push_back(code);
        realm_.Mail(
            player,
            {.title = "#110725", .text = "#110726", .gift = {coupon->ItemID, coupon->Count, coupon->Hour}});
    });
    return {};
}
// Every company that has SIM cards is a partner here.
ANS_KT_REWARD Shop::RewardPhone(Player&, const REQ_KT_REWARD& asked) {
    ANS_KT_REWARD answer;
    answer.receiveReward = !asked.simOP.empty();
    return answer;
}
ANS_PRE_REGISTER_REWARD Shop::RewardEarly(Player&, const REQ_PRE_REGISTER_REWARD&) { return {}; }

}  // namespace host
