#include "host/clan_service.h"

#include <charconv>

#include "client/net/protocol/mail_protocol.h"
#include "engine/core/text.h"

using namespace engine;
using namespace QivServerCommon::ClanProtocol;

namespace host {

namespace {

constexpr std::size_t kShortestName = 2, kLongestName = 12, kShortestText = 10, kLongestText = 200;
constexpr int kNoClan = 100, kWaits = 0, kBelongs = 1;
constexpr std::size_t kListed = 50, kMostWaiting = 50;
enum JoinType : int { kAtOnce, kWhenAccepted };
constexpr RateLimit kAsks{.burst = 20, .interval = 30};  // its leaders hear of each

bool IsName(const std::string& name) {
    for (std::size_t at = 0; at < name.size();)
        if (ClassOf(NextLetter(name, at)) == LetterClass::Other) return false;
    const std::size_t length = Utf16Length(name);
    return length >= kShortestName && length <= kLongestName;
}

enum News : int {
    kAsksToJoin = 110712,
    kIsAccepted = 110714,
    kIsRefused = 110716,
    kIsSentAway = 110718,
    kLeads = 110727
};

int SubLeadersAt(int level) { return level < 3 ? 2 : level < 7 ? 3 : 4; }

}  // namespace

ClanService::ClanService(Realm& realm, Methods& methods) : realm_(realm) {
    methods.Add(Hub::Clan, *this, &ClanService::LogIn, &ClanService::Info, &ClanService::Recommend,
                &ClanService::Search, &ClanService::Found, &ClanService::Join, &ClanService::CancelJoin,
                &ClanService::Leave, &ClanService::Close, &ClanService::Members, &ClanService::FindMember,
                &ClanService::Accept, &ClanService::ChangeGrade);
}

ANS_LOGIN ClanService::LogIn(Connection& from, const REQ_LOGIN& asked) {
    Player& player = SignIn(realm_.players, from, Hub::Clan, asked.UKey, asked.NN);
    realm_.TryChange(player, "a clan doesn't see when somebody was here",
                     [&] { realm_.clans.Saw(player.account.id, realm_.UnixTime()); });
    return {};
}

// ---- finding one ----

ANS_CLAN_INFO ClanService::Info(Player& player, const REQ_CLAN_INFO&) {
    ANS_CLAN_INFO answer;
    answer.S = kNoClan;
    const auto place = realm_.clans.Of(player.account.id);
    if (!place) return answer;
    answer.S = place->grade == kWaiting ? kWaits : kBelongs;
    answer.ci = realm_.clans.Ranked(place->clan).value_or(ClanInfo());
    answer.cm = Shown(player, *place).value();
    if (answer.S == kBelongs) realm_.missions.Count(player, {{eMissionConditionType::eClan}});
    return answer;
}

ANS_RECOMMEND_CLAN_LIST ClanService::Recommend(Player&, const REQ_RECOMMEND_CLAN_LIST&) {
    ANS_RECOMMEND_CLAN_LIST answer;
    answer.cl = realm_.clans.WithRoom();
    return answer;
}

ANS_CLAN_SEARCH ClanService::Search(Player&, const REQ_CLAN_SEARCH& asked) {
    const auto found = asked.ST == 0 ? realm_.clans.Named(asked.SS) : realm_.clans.LedBy(asked.SS);
    if (!found) throw Refusal{eRtn_DB_Clan_Dont_Exist};
    ANS_CLAN_SEARCH answer;
    answer.ci = *found;
    return answer;
}

// ---- coming and going ----

// Who only waits for a clan may still choose another one.
ANS_CLAN_CREATE ClanService::Found(Player& player, const REQ_CLAN_CREATE& asked) {
    const std::int64_t account = player.account.id;
    const std::size_t text = Utf16Length(asked.DSC);
    if (const auto place = realm_.clans.Of(account); place && place->grade != kWaiting)
        throw Refusal{eRtn_Clan_Another_Join};
    const bool hasMark = asked.MI.M && asked.MI.BG && asked.MI.F;
    if (!IsName(asked.CN) || realm_.tables.IsForbiddenName(asked.CN) || text < kShortestText ||
        text > kLongestText || asked.JT > kWhenAccepted || !hasMark)
        throw Refusal{eRtn_NameInvalid};
    if (realm_.clans.IsTaken(asked.CN)) throw Refusal{eRtn_Clan_Name_Already_Use};
    ANS_CLAN_CREATE answer;
    realm_.accounts.Transaction([&] {
        const std::int64_t clan = realm_.clans.Found(asked, realm_.UnixTime());
        realm_.clans.Add(account, clan, kLeader, realm_.UnixTime());
        answer.CU = ClanKey(clan);
    });
    return answer;
}

ANS_CLAN_JOIN ClanService::Join(Player& player, const REQ_CLAN_JOIN& asked) {
    const std::int64_t clan = ClanOfKey(asked.CU);
    const auto info = realm_.clans.Ranked(clan);
    if (!info) throw Refusal{eRtn_DB_Clan_Dont_Exist};
    if (const auto place = realm_.clans.Of(player.account.id); place && place->grade != kWaiting)
        throw Refusal{eRtn_Clan_Another_Join};
    if (info->MC >= info->MMC) throw Refusal{eRtn_DB_Clan_User_Max};
    if (!realm_.MayWrite(player, kAsks, "clans asked", ClanKey(clan)))
        throw Refusal{eRtn_DB_Too_Many_Request};
    realm_.clans.Remove(player.account.id);  // he may have asked before
    if (const auto waiting = realm_.clans.In(clan, true);
        info->JT != kAtOnce && waiting.size() >= kMostWaiting) {
        const std::int64_t last = realm_.MakesRoom(waiting);
        realm_.clans.Remove(last);
        Write(last, info->CN, kIsRefused, info->CN);
    }
    realm_.clans.Add(player.account.id, clan, info->JT == kAtOnce ? kMember : kWaiting, realm_.UnixTime());
    for (const ClanPlace& member : realm_.clans.In(clan, false))
        if (info->JT != kAtOnce && member.grade >= kSubLeader)
            Write(member.account, info->CN, kAsksToJoin, player.account.name);
    ANS_CLAN_JOIN answer;
    answer.JT = info->JT;
    return answer;
}

ANS_CLAN_JOIN_CANCEL ClanService::CancelJoin(Player& player, const REQ_CLAN_JOIN_CANCEL&) {
    const auto place = realm_.clans.Of(player.account.id);
    if (place && place->grade != kWaiting) throw Refusal{eRtn_Clan_Another_Join};  // he was accepted
    realm_.clans.Remove(player.account.id);
    return {};
}

// By himself, or sent away by who stands above him.
ANS_CLAN_LEAVE ClanService::Leave(Player& player, const REQ_CLAN_LEAVE& asked) {
    const ClanPlace own = OwnPlace(player), who = PlaceOf(player, asked.MU, own.clan);
    if (who.account == own.account && own.grade == kLeader) throw Refusal{eRtn_DB_Clan_Dont_Leave};
    if (who.account != own.account && who.grade >= own.grade) throw Refusal{eRtn_DB_Clan_Dont_Have_Auth};
    realm_.clans.Remove(who.account);
    if (who.account != own.account) {
        const std::string clan = realm_.clans.Joined(own.account)->CN;
        Write(who.account, clan, kIsSentAway, clan);
    }
    return {};
}

ANS_BREAK_CLAN ClanService::Close(Player& player, const REQ_BREAK_CLAN&) {
    const ClanPlace own = OwnPlace(player, kLeader);
    if (realm_.clans.In(own.clan, false).size() > 1) throw Refusal{eRtn_DB_Clan_Dont_Break};
    const std::string name = realm_.clans.Joined(own.account)->CN;
    const auto waiting = realm_.clans.In(own.clan, true);
    realm_.clans.Close(own.clan);
    for (const ClanPlace& player : waiting) Write(player.account, name, kIsRefused, name);
    return {};
}

void ClanService::Write(std::int64_t account, const std::string& clan, int title, const std::string& about) {
    const auto words = [&](int text) { return "#" + std::to_string(text) + " " + about; };
    realm_.accounts.Send(account,
                         {.sender = clan, .title = words(title), .text = words(title + 1), .box = kClanMail},
                         realm_.UnixTime());
    if (const PlayerPtr here = realm_.players.WithId(account))
        here->Send(Hub::Lobby, QivServerCommon::LobbyProtocol::SYNC_NEW_MAIL());
}

// ---- its members ----

ClanPlace ClanService::OwnPlace(const Player& player, int leastGrade) {
    const auto place = realm_.clans.Of(player.account.id);
    if (!place || place->grade == kWaiting) throw Refusal{eRtn_DB_Clan_User_Dont_Exist};
    if (place->grade < leastGrade) throw Refusal{eRtn_DB_Clan_Dont_Have_Auth};
    return *place;
}

// Clients name others by their public keys.
ClanPlace ClanService::PlaceOf(const Player& player, const std::string& key, std::int64_t clan) {
    std::int64_t account = 0;
    if (key == player.account.key)
        account = player.account.id;
    else if (key.starts_with('p'))
        std::from_chars(key.data() + 1, key.data() + key.size(), account);
    const auto place = realm_.clans.Of(account);
    if (!place || place->clan != clan) throw Refusal{eRtn_DB_Clan_User_Dont_Exist};
    return *place;
}

std::optional<clan::ClanMember> ClanService::Shown(const Player& viewer, const ClanPlace& member) {
    const auto account = realm_.accounts.FindById(member.account);
    if (!account) return std::nullopt;
    clan::ClanMember shown;
    shown.Idx = member.number;
    shown.UKey = Player::KeyFor(viewer, member.account);
    shown.NN = account->name;
    shown.P = shown.TE = account->Counter(eFixedItem::Exp);
    shown.G = std::max(member.grade, int{kMember});
    shown.JD = Day(member.since);
    shown.VD = Day(member.seen);
    shown.CMC = member.matches;
    return shown;
}

ANS_CLAN_MEMBER_LIST ClanService::Members(Player& player, const REQ_CLAN_MEMBER_LIST& asked) {
    const bool areWaiting = asked.T == 0;
    const ClanPlace own = OwnPlace(player, areWaiting ? kSubLeader : kMember);
    ANS_CLAN_MEMBER_LIST answer;
    for (const ClanPlace& member : realm_.clans.In(own.clan, areWaiting))
        if (member.number > asked.LI && answer.ml.size() < kListed)
            if (const auto shown = Shown(player, member)) answer.ml.push_back(*shown);
    return answer;
}

ANS_CLAN_FIND_MEMBER ClanService::FindMember(Player& player, const REQ_CLAN_FIND_MEMBER& asked) {
    const ClanPlace own = OwnPlace(player);
    ANS_CLAN_FIND_MEMBER answer;  // of nobody, if there is no such
    const auto account = realm_.accounts.FindIdByName(asked.NN);
    const auto place = account ? realm_.clans.Of(*account) : std::nullopt;
    if (place && place->clan == own.clan && place->grade != kWaiting)
        answer.mu = Shown(player, *place).value();
    return answer;
}

ANS_CLAN_JOIN_ACCEPT ClanService::Accept(Player& player, const REQ_CLAN_JOIN_ACCEPT& asked) {
    const ClanPlace own = OwnPlace(player, kSubLeader), who = PlaceOf(player, asked.MU, own.clan);
    if (who.grade != kWaiting) throw Refusal{eRtn_DB_Clan_User_Dont_Exist};
    const auto info = realm_.clans.Ranked(own.clan);
    if (asked.T == 0)
        realm_.clans.Remove(who.account);
    else if (info->MC >= info->MMC)
        throw Refusal{eRtn_DB_Clan_User_Max};
    else
        realm_.clans.SetGrade(who.account, kMember);
    Write(who.account, info->CN, asked.T == 0 ? kIsRefused : kIsAccepted, info->CN);
    return {};
}

ANS_CLAN_CHANGE_MEMBER_GRADE ClanService::ChangeGrade(Player& player,
                                                      const REQ_CLAN_CHANGE_MEMBER_GRADE& asked) {
    const ClanPlace own = OwnPlace(player, kLeader), who = PlaceOf(player, asked.MU, own.clan);
    const bool isGrade = asked.MG == kMember || asked.MG == kSubLeader || asked.MG == kLeader;
    if (!isGrade || who.account == own.account || who.grade == kWaiting)
        throw Refusal{eRtn_DB_Clan_Dont_Have_Auth};
    const auto members = realm_.clans.In(own.clan, false);
    if (asked.MG == kSubLeader && std::ranges::count(members, kSubLeader, &ClanPlace::grade) >=
                                      SubLeadersAt(realm_.clans.Ranked(own.clan)->L))
        throw Refusal{eRtn_DB_Clan_SubReader_Count_Over};
    realm_.accounts.Transaction([&] {
        if (asked.MG == kLeader) realm_.clans.SetGrade(own.account, kMember);  // there is only one
        realm_.clans.SetGrade(who.account, asked.MG);
    });
    if (const auto clan = realm_.clans.Joined(own.account); asked.MG == kLeader)
        Write(who.account, clan->CN, kLeads, clan->CN);
    return {};
}

}  // namespace host
