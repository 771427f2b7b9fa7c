#include "host/lobby_service.h"

#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/mail_protocol.h"
#include "engine/core/date.h"
#include "engine/core/text.h"
#include "host/bonus.h"
#include "host/match/match.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;

namespace host {

namespace {

constexpr double kTicket = 600;  // seconds to come back from a channel
constexpr std::size_t kStateBytes = 64;
constexpr int kHasFirstGift = 1;
constexpr int kAsksForPartners = 1 << 2;  // clients then tell whose SIM card they have
constexpr std::size_t kMostBagEvents = 100;
constexpr std::size_t kLongestNote = 200;
constexpr RateLimit kNotesOfOne{.burst = 20, .interval = 10};

}  // namespace

LobbyService::LobbyService(Realm& realm, Methods& methods) : realm_(realm) {
    methods.Add(Hub::Lobby, *this, &LobbyService::Enter, &LobbyService::Leave, &LobbyService::Time,
                &LobbyService::State, &LobbyService::ChangeState, &LobbyService::Profile,
                &LobbyService::KeepOptions, &LobbyService::Speak, &LobbyService::StarterItems,
                &LobbyService::MarkNewItems, &LobbyService::ChangeBags, &LobbyService::ChooseBag,
                &LobbyService::ChooseCharacter, &LobbyService::DropExpired, &LobbyService::Mails,
                &LobbyService::Notes, &LobbyService::Take, &LobbyService::Delete, &LobbyService::SendNote);
    methods.AddAs(Hub::Lobby, *this, "ANS_INVENTORY_NEW_ITEM", &LobbyService::NewItems);
    for (const Hub hub : {Hub::Lobby, Hub::Game})
        methods.AddAs(hub, *this, "ANS_LATENCY_CHECK", &LobbyService::CheckLatency);
}

// ---- coming, going, and what the client asks meanwhile ----

ANS_XJ_LOBBY_ENTER LobbyService::Enter(Connection& from, const REQ_XJ_LOBBY_ENTER& asked) {
    const PlayerPtr known = realm_.players.WithKey(asked.UKey);
    if (!known || known->account.name.empty()) throw Refusal{eRtn_User_Invalid_Session};
    if (known->token != asked.XjToken || known->lobbyKey.empty() || known->lobbyKey != asked.HashKey)
        throw Refusal{eRtn_User_Duplicate_Connection};
    Player& player = *known;
    realm_.players.Bind(from, Hub::Lobby, known);
    player.isInLobby = true;
    realm_.TryChange(player, "somebody keeps what has run out", [&] {
        TakeBack(player);
        FreeExpired(player);
        realm_.accounts.KeepWaiting(player.account, realm_.UnixTime());
    });

    const Account& account = player.account;
    ANS_XJ_LOBBY_ENTER answer;
    answer.NN = account.name;
    answer.GI.LBP = account.bag;
    answer.GI.K = account.baseLog[kKills];
    answer.GI.D = account.baseLog[kDeaths];
    answer.GI.A = account.baseLog[kAssists];
    answer.GI.CUID = account.character;
    if (const auto clan = realm_.clans.Joined(account.id)) answer.GI.CU = clan->CU;
    answer.OD = account.options;
    answer.GD = account.counts;
    answer.IL = Shown(realm_.accounts.Items(account.id));
    answer.BPL = realm_.accounts.InBags(account.id);
    answer.ES = Bonus(realm_.Local()).events;
    answer.VIP = player.isVip = WearsPremium(player);
    realm_.missions.Enter(player, answer);
    answer.GI.INM = realm_.accounts.HasNews(account);  // what he has done yesterday may have brought some
    realm_.announcements.Enter(player);
    return answer;
}

ANS_CHANNEL_LEAVE LobbyService::Leave(Player& player, const REQ_CHANNEL_LEAVE&) {
    realm_.players.LeaveLobby(player);
    player.mayMoveUntil = realm_.timers.Now() + kTicket;
    return {};
}

ANS_SERVER_TIME LobbyService::Time(Player&, const REQ_SERVER_TIME&) {
    ANS_SERVER_TIME answer;
    answer.dt = realm_.Local().Format("yyyy-MM-dd HH:mm:ss");
    return answer;
}

ANS_BASE LobbyService::CheckLatency(Player&, const REQ_SERVER_TIME&) { return {}; }

ANS_USER_BLOB_DATA LobbyService::State(Player& player, const REQ_USER_BLOB_DATA&) {
    ANS_USER_BLOB_DATA answer;
    Account& account = player.account;
    const std::int64_t today = realm_.Today();
    const bool hasBegun = account.state.front() & kHasFirstGift;  // one thing at a time: he wants to play
    const bool isNewDay = hasBegun && account.greeted != today;
    const bool hasLevels = account.rewardedLevel < realm_.tables.LevelOf(player.Experience());
    const bool hasGifts = std::ranges::any_of(account.packages, [this](const PackageInfo& open) {
        using QivData::PackageInfoTable::PackageType;
        const auto* package = realm_.tables.packages.GetPackageHeadByPackageGroup(open.GID);
        return package && package->PackType == static_cast<int>(PackageType::MonthlyPackage);
    });
    answer.BSB = account.state;
    answer.BSB.front() |= kAsksForPartners;
    answer.BPB = {static_cast<std::uint8_t>(isNewDay | hasLevels << 1 | hasGifts << 3)};
    if (isNewDay)
        realm_.TryChange(player, "somebody will see the daily rewards once more",
                         [&] { account.greeted = today; });
    return answer;
}

ANS_CHANGE_USER_BLOB_DATA LobbyService::ChangeState(Player& player, const REQ_CHANGE_USER_BLOB_DATA& asked) {
    const std::size_t place = asked.blobIndex / 8;
    if (place >= kStateBytes) throw Refusal{eRtn_Unknown_Event_Blob_Type};
    realm_.Change(player, [&] {
        auto& state = player.account.state;
        if (state.size() <= place) state.resize(place + 1);
        state[place] |= 1 << asked.blobIndex % 8;
    });
    ANS_CHANGE_USER_BLOB_DATA answer;
    answer.BSB = player.account.state;
    return answer;
}

ANS_USER_PROFILE LobbyService::Profile(Player& player, const REQ_USER_PROFILE&) {
    ANS_USER_PROFILE answer;
    answer.userlog = realm_.ProfileOf(player.account);
    return answer;
}

void LobbyService::Speak(Player& player, const QivServerCommon::AuthProtocol::UPDATE_LANGUAGE& notice) {
    player.language = notice.lang;
}

void LobbyService::KeepOptions(Player& player, const UPDATE_GAME_OPTION& notice) {
    realm_.Change(player, [&] { player.account.options = notice.OD; });
}

// ---- items and bags ----

std::vector<InventoryItem> LobbyService::Shown(const std::vector<Item>& items) const {
    std::vector<InventoryItem> shown;
    for (const Item& item : items)
        if (realm_.tables.KindOf(item.id)) shown.push_back(item.ToMessage(realm_.UnixTime()));
    return shown;
}

// What ran out by a wrong date is his again with the right one, for as long as was left. If he got another
// one meanwhile, that lasts longer.
void LobbyService::TakeBack(Player& player) {
    constexpr std::int64_t kHour = 3600;
    const std::int64_t now = realm_.UnixTime();
    for (const Item& item : realm_.accounts.TakeBack(player.account.id, now)) {
        const auto left = static_cast<int>((item.expiresAt - now + kHour - 1) / kHour);
        if (!realm_.HasEnoughOf(player, item.id)) realm_.GiveItem(player, {item.id, item.count, left});
    }
}

// Answers what is gone. A player always has a character and a knife. Part of a Change.
std::vector<std::int64_t> LobbyService::FreeExpired(Player& player) {
    std::vector<std::int64_t> gone;
    Account& account = player.account;
    const std::int64_t now = realm_.UnixTime();
    const Bags before = realm_.accounts.InBags(account.id);
    std::int64_t spare = 0;
    bool hasCharacter = false;
    for (Item& item : realm_.accounts.Items(account.id)) {
        // It would have ended before he was last here: its time began while the clock was behind.
        if (item.HasEnded(now) && item.expiresAt < account.latest && account.latest <= now) {
            item.expiresAt = 0;
            realm_.accounts.Begin(item, now);
        }
        if (item.HasEnded(now)) {
            realm_.accounts.PutAside(account.id, item.uid);
            gone.push_back(item.uid);
            TellOfEnd(player, item);
        } else if (realm_.tables.KindOf(item.id) == eItemCode::character) {
            if (spare == 0) spare = item.uid;
            hasCharacter |= item.uid == account.character;
        }
    }
    if (!hasCharacter) account.character = spare;
    FillBags(account.id, before);
    return gone;
}

void LobbyService::TellOfEnd(Player& player, const Item& item) {
    if (const auto* row = realm_.tables.items.GetItem(item.id))
        realm_.Mail(player, {.title = "#110729 #" + std::to_string(row->NameStringID), .text = "#110730"});
}

// Where something has run out comes what everybody has, as long as it is in no other bag.
void LobbyService::FillBags(std::int64_t account, const Bags& before) {
    auto spare = realm_.accounts.Items(account);
    const Bags bags = realm_.accounts.InBags(account);
    std::erase_if(spare, [&](const Item& item) {
        return !Accounts::IsStarter(item) || std::ranges::any_of(bags, [&](const auto& bag) {
            return std::ranges::find(bag.UID, item.uid) != bag.UID.end();
        });
    });
    for (int bag = 0; bag < kBags; ++bag)
        for (int slot = 0; slot < kWeaponSlots; ++slot) {
            const bool hadOne =
                eEquipSlot{slot} == eEquipSlot::WEAPONSLOT_MELEE || before[bag].UID[slot] != 0;
            if (bags[bag].UID[slot] != 0 || !hadOne) continue;
            const auto found = std::ranges::find_if(
                spare, [&](const Item& item) { return realm_.tables.Fits(item.id, slot); });
            if (found == spare.end()) continue;
            realm_.accounts.Equip(account, bag, slot, found->uid);
            spare.erase(found);
        }
}

ANS_PLAYER_DEFAULT_ITEM LobbyService::StarterItems(Player& player, const REQ_PLAYER_DEFAULT_ITEM&) {
    ANS_PLAYER_DEFAULT_ITEM answer;
    auto items = realm_.accounts.Items(player.account.id);
    std::vector<int> shown;  // the knives of the other bags say nothing new
    std::erase_if(items, [&](const Item& item) {
        const bool known = !Accounts::IsStarter(item) || std::ranges::count(shown, item.id) > 0;
        shown.push_back(item.id);
        return known;
    });
    answer.IL = Shown(items);
    answer.GD = Accounts::StarterCounts();
    return answer;
}

ANS_INVETORY_NEW_ITEM LobbyService::NewItems(Player& player, const REQ_INVENTORY_NEW_ITEM&) {
    ANS_INVETORY_NEW_ITEM answer;
    answer.NewItemList = realm_.accounts.NewMarks(player.account.id);
    return answer;
}

void LobbyService::MarkNewItems(Player& player, const UPDATE_INVENTORY_NEW_ITEM& notice) {
    realm_.accounts.MarkNew(player.account.id, notice.NewItemList);
}

ANS_BAGPACK_EVENT LobbyService::ChangeBags(Player& player, const REQ_BAGPACK_EVENT& asked) {
    if (asked.EL.size() > kMostBagEvents) throw Refusal{eRtn_Fail_BagpackEventInvalid};
    const std::int64_t account = player.account.id;
    std::vector<Item> begun;
    realm_.accounts.Transaction([&] {
        for (const BagPackEvent& event : asked.EL) {
            auto item = realm_.accounts.Find(account, event.uid);
            if (!item || event.bagpackIndex < 0 || event.bagpackIndex >= kBags)
                throw Refusal{eRtn_Fail_BagpackEventInvalid};
            if (!event.equip) {
                realm_.accounts.Unequip(account, item->uid);
                continue;
            }
            if (event.slotIndex < 0 || event.slotIndex >= kBagSlots ||
                !realm_.tables.Fits(item->id, event.slotIndex))
                throw Refusal{eRtn_Fail_BagpackEventInvalid};
            realm_.accounts.Equip(account, event.bagpackIndex, event.slotIndex, item->uid);
            if (item->IsActive()) continue;
            realm_.accounts.Begin(*item, realm_.UnixTime());
            begun.push_back(*item);
        }
    });
    CountBags(player, asked.EL);
    LookAtDress(player);
    ANS_BAGPACK_EVENT answer;
    answer.II = Shown(begun);
    return answer;
}

bool LobbyService::WearsPremium(const Player& player) {
    const auto bag = realm_.accounts.InBags(player.account.id).at(player.account.bag);
    return std::ranges::any_of(realm_.accounts.Items(player.account.id), [&](const Item& item) {
        const auto* row = realm_.tables.items.GetItem(item.id);
        return row && row->IsPremium == 1 &&
               (item.uid == player.account.character ||
                std::ranges::find(bag.UID, item.uid) != bag.UID.end());
    });
}

// His client tells the room that he is in.
void LobbyService::LookAtDress(Player& player) {
    const bool isVip = WearsPremium(player);
    if (std::exchange(player.isVip, isVip) == isVip) return;
    SYNC_VIP_STATE news;
    news.VIP = isVip;
    player.Send(Hub::Lobby, news);
}

void LobbyService::CountBags(Player& player, const std::vector<BagPackEvent>& events) {
    std::vector<MissionEvent> deeds;
    if (std::ranges::any_of(events,
                            [](const auto& event) { return event.equip && event.slotIndex >= kWeaponSlots; }))
        deeds.push_back({eMissionConditionType::eArmorEquip});
    if (std::ranges::all_of(realm_.accounts.InBags(player.account.id), [](const auto& bag) {
            for (int slot = 0; slot < kWeaponSlots; ++slot)
                if (IsMainWeaponSlot(eEquipSlot{slot}) && bag.UID[slot] != 0) return true;
            return false;
        }))
        deeds.push_back({eMissionConditionType::eBagpack});
    realm_.missions.Count(player, deeds);
}

void LobbyService::ChooseBag(Player& player, const UPDATE_CHANGE_BAGPACK& notice) {
    if (notice.Idx < 0 || notice.Idx >= kBags) return;
    realm_.Change(player, [&] { player.account.bag = notice.Idx; });
    LookAtDress(player);
}

ANS_CHANGE_CHARACTER LobbyService::ChooseCharacter(Player& player, const REQ_CHANGE_CHARACTER& asked) {
    auto item = realm_.accounts.Find(player.account.id, asked.UID);
    if (!item || realm_.tables.KindOf(item->id) != eItemCode::character)
        throw Refusal{eRtn_User_Inven_Dont_Exist_UID};
    realm_.Change(player, [&] {
        player.account.character = item->uid;
        realm_.accounts.Begin(*item, realm_.UnixTime());
    });
    LookAtDress(player);
    ANS_CHANGE_CHARACTER answer;
    answer.activeCharacter = item->ToMessage(realm_.UnixTime());
    return answer;
}

ANS_DELETE_EXPIRE_ITEM LobbyService::DropExpired(Player& player, const REQ_DELETE_EXPIRE_ITEM&) {
    const std::int64_t before = player.account.character;
    ANS_DELETE_EXPIRE_ITEM answer;
    realm_.Change(player, [&] { answer.ItemUID = FreeExpired(player); });
    if (!answer.ItemUID.empty()) answer.BPL = realm_.accounts.InBags(player.account.id);
    if (player.account.character != before) answer.defaultCharcterUID = player.account.character;
    return answer;
}

// ---- mails and notes ----

// What it brings him now, and why if that isn't what was meant.
void LobbyService::Adapt(const Player& player, MailBox& mail) {
    if (mail.IT) return;
    const Gift due = realm_.ReplaceDuplicate(player, {mail.ID, mail.C, mail.IEH});
    if (due.item != mail.ID)
        mail.DES = "#110746 #" + std::to_string(realm_.tables.items.GetItem(mail.ID)->NameStringID);
    std::tie(mail.ID, mail.C, mail.IEH) = std::tie(due.item, due.count, due.hours);
}

ANS_MAILBOX_LIST LobbyService::Mails(Player& player, const REQ_MAILBOX_LIST& asked) {
    ANS_MAILBOX_LIST answer;
    answer.ML = realm_.accounts.Mails(player.account.id, asked.MT, realm_.UnixTime(), asked.LUID);
    answer.NB = realm_.accounts.BoxesWithNews(player.account);
    HasSeen(player, asked.MT, answer.ML, asked.LUID > 0);
    for (MailBox& mail : answer.ML) {
        Adapt(player, mail);
        for (std::string* text : {&mail.SN, &mail.TT, &mail.DES})
            *text = realm_.tables.LocalisedText(*text, player.language);
    }
    return answer;
}

ANS_NOTEBOX_LIST LobbyService::Notes(Player& player, const REQ_NOTEBOX_LIST& asked) {
    ANS_NOTEBOX_LIST answer;
    answer.ML = realm_.accounts.Notes(player.account.id, realm_.UnixTime(), asked.LUID);
    answer.NB = realm_.accounts.BoxesWithNews(player.account);
    HasSeen(player, kNotes, answer.ML, asked.LUID > 0);
    return answer;
}

template <class Mail>
void LobbyService::HasSeen(Player& player, std::size_t box, const std::vector<Mail>& mails, bool goesOn) {
    auto& seen = player.seenMails[static_cast<int>(box)];
    if (!goesOn) seen = {};
    for (const Mail& mail : mails) seen.insert(mail.UID);
    if (goesOn || mails.empty()) return;
    const int newest = mails.front().UID;
    const auto& read = player.account.readMail;
    if (box < read.size() && newest > read[box])
        realm_.TryChange(player, "somebody's mails look new though he has seen them",
                         [&] { player.account.readMail[box] = newest; });
}

ANS_TAKE_MAILBOX LobbyService::Take(Player& player, const REQ_TAKE_MAILBOX& asked) {
    Account& account = player.account;
    auto mails = realm_.accounts.Mails(account.id, asked.MT, realm_.UnixTime(), std::int64_t{asked.UID} + 1);
    const auto mail = mails.begin();
    if (mails.empty() || mail->UID != asked.UID) throw Refusal{eRtn_MailBox_Not_Found_UID};
    if (mail->IT) throw Refusal{eRtn_MailBox_Already_Take};
    Adapt(player, *mail);

    ANS_TAKE_MAILBOX answer;
    answer.UID = mail->UID;
    answer.ERT = mail->ERT;
    realm_.Change(player, [&] {
        realm_.accounts.MarkTaken(account.id, *mail);
        const auto granted = realm_.Grant(player, {mail->ID, mail->C, mail->IEH});
        if (granted.item) answer.II = granted.item->ToMessage(realm_.UnixTime());
        answer.GI = std::max(granted.slot, 0);
        answer.C = granted.count;
    });
    return answer;
}

ANS_DELETE_MAILBOX LobbyService::Delete(Player& player, const REQ_DELETE_MAILBOX& asked) {
    if (asked.RT == 0 && asked.UID <= 0) throw Refusal{eRtn_MailBox_Not_Found_UID};
    const std::set<int> meant = asked.RT != 0 ? player.seenMails[asked.MT] : std::set{asked.UID};
    ANS_DELETE_MAILBOX answer;
    answer.DM = realm_.accounts.Delete(player.account.id, asked.MT, meant);
    return answer;
}

ANS_SEND_NOTE LobbyService::SendNote(Player& player, const REQ_SEND_NOTE& asked) {
    const auto known = realm_.accounts.FindIdByName(asked.SN);
    const auto receiver = known ? realm_.accounts.FindById(*known) : std::nullopt;
    if (!receiver) throw Refusal{eRtn_MailBox_DB_Error};
    if (receiver->id == player.account.id) throw Refusal{eRtn_NoteBox_Dont_Send_Me};
    if (IsBlank(asked.DES) || Utf16Length(asked.DES) > kLongestNote) throw Refusal{eRtn_NoteBox_Msg_OverFlow};
    if (realm_.friends.Blocks(receiver->id, player.account.id)) return {};
    if (!realm_.MayWrite(player, kNotesOfOne, "notes", receiver->key) ||
        !realm_.accounts.SendNote(*receiver, player.account.name, asked.DES, realm_.UnixTime()))
        throw Refusal{eRtn_DB_Too_Many_Request};
    if (const PlayerPtr here = realm_.players.WithId(receiver->id)) here->Send(Hub::Lobby, SYNC_NEW_MAIL());
    return {};
}

}  // namespace host
