// Who takes part in a match: who comes in time or late, leaves, loses his line and comes back.
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "host/match/match.h"
#include "host/match/match_results.h"
#include "host/methods.h"

using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

Fighter& Match::Add(Player& player, int team) {
    constexpr int kFirst[] = {GameDefine::TEAM_A_CHARACTER_INDEX_START_NUM,
                              GameDefine::TEAM_B_CHARACTER_INDEX_START_NUM,
                              GameDefine::OBSERVER_CHARACTER_INDEX_START_NUM};
    decltype(disconnected_)::node_type
        back;  // with all that he had done; who only watches now is paid for it later
    if (team != kObserverTeam) back = disconnected_.extract(player.account.id);
    Fighter& fighter = *fighters_.emplace_back(back ? std::move(back.mapped()) : std::make_unique<Fighter>());
    int index = std::exchange(fighter.index, -1);
    if (!back || fighter.team != team || At(index)) index = kFirst[team];
    while (At(index)) ++index;
    fighter.index = index;
    fighter.player = &player;
    fighter.team = team;
    fighter.since = Now();
    fighter.isElsewhere = false;
    fighter.StandNowhere();
    Equip(fighter);
    return fighter;
}

void Match::Equip(Fighter& fighter) {
    fighter.kit = KitOf(*fighter.player);
    Arm(fighter);
}

void Match::Enter(Fighter& from, const UPDATE_ENTER_WORLD&) {
    Player& viewer = *from.player;
    SYNC_ENTER_WORLD world;
    for (const auto& fighter : fighters_) world.RUI.push_back(fighter->player->KeyFor(viewer));
    viewer.Send(Hub::Game, world);
    Introduce(from);
}

void Match::Introduce(const Fighter& newcomer) {
    Player& viewer = *newcomer.player;
    SYNC_ENTER_MY_INFO me;
    me.charIndex = static_cast<std::int16_t>(newcomer.index);
    me.team = static_cast<std::uint8_t>(newcomer.team);
    me.nickName = viewer.account.name;
    viewer.Send(Hub::Game, me);
    for (const auto& fighter : fighters_) {
        SYNC_PLAYER_IN in;
        in.UKey = fighter->player->KeyFor(viewer);
        in.charIndex = static_cast<std::int16_t>(fighter->index);
        in.charID = fighter->kit.CID;
        in.team = static_cast<std::uint8_t>(fighter->team);
        in.nickName = fighter->player->account.name;
        in.respawnTime = GameDefine::TD_RespawnTime;
        in.equipWeaponInfos = fighter->weapons;
        viewer.Send(Hub::Game, in);
    }
}

void Match::EndLoading(Fighter& from, const UPDATE_LOADING_END&) {
    if (phase_ != Phase::Loading) return;
    from.isLoaded = true;
    BeginWhenLoaded();
    if (phase_ == Phase::Loading) from.player->Send(Hub::Game, SYNC_WAIT_OTHER_PLAYER());
}

void Match::BeginWhenLoaded() {
    if (std::ranges::all_of(fighters_, [](const auto& fighter) { return fighter->isLoaded; })) Begin();
}

// A game that has ended without a word isn't waited for. A line that has only broken is soon taken up again,
// though clients try that every two seconds only.
void Match::AwaitLoading(double until) {
    constexpr double kLook = 1, kSoon = 8;
    if (phase_ != Phase::Loading) return;
    std::vector<Player*> late;
    for (const auto& fighter : fighters_)
        if (!fighter->isLoaded) late.push_back(fighter->player);
    const auto hasGone = [&](const Player* player) { return player->IsAway(Now(), kSoon); };
    const bool doOthersWait = late.size() < fighters_.size();
    if (Now() >= until || (doOthersWait && std::ranges::all_of(late, hasGone)))
        for (Player* player : late) {
            player->Send(Hub::Game, SYNC_FORCED_EXIT_WORLD());
            Leave(*player, true);
        }
    After(kLook, [this, until] { AwaitLoading(until); });
}

// ---- a line that breaks, and the way back ----

void Match::BroadcastPlayerLeft(const Fighter& fighter) {
    SYNC_PLAYER_OUT out;
    out.charIndex = static_cast<std::int16_t>(fighter.index);
    Broadcast(out, fighter.player);
}

void Match::Leave(Player& player, bool mayReturn) {
    Fighter* fighter = Find(player);
    if (!fighter) return mayReturn ? void() : Forget(player);  // he was still on his way back
    const int index = fighter->index;
    wasFought_ = wasFought_ || fighter->Score() > 0;
    OnDeathOrLeave(*fighter);
    constexpr int kMostBreaks = 3;  // nobody keeps the others waiting again and again
    mayReturn = mayReturn && fighter->team != kObserverTeam && ++fighter->breaks <= kMostBreaks;
    mayReturn ? BroadcastDisconnect(*fighter) : BroadcastPlayerLeft(*fighter);
    const auto place = std::ranges::find(fighters_, fighter, &std::unique_ptr<Fighter>::get);
    if (mayReturn || (isDecided_ && fighter->team != kObserverTeam)) {
        fighter->isAlive = false;
        fighter->played = fighter->Played(Now(), Lasted());
        fighter->since.reset();
        fighter->player = nullptr;
        fighter->leftAt = Now();
        fighter->awaitedUntil = 0;
        Await(*(disconnected_[player.account.id] = std::move(*place)));
    } else if (!isForsaken_ && phase_ != Phase::Over && fighter->team != kObserverTeam) {
        Ending().GiveUp(player, *fighter);
    }
    fighters_.erase(place);
    HasLeft(index);
    if (phase_ == Phase::Loading) return BeginWhenLoaded();
    if (!EndIfAlone()) CheckForWinner();
}

bool Match::IsAwaited(const Fighter& away) const { return Now() < away.awaitedUntil; }

// His own place waits for him only as long as the others do. Later he gets one like anybody who comes late.
std::optional<int> Match::TeamToReturnTo(const Player& player) const {
    const auto his = disconnected_.find(player.account.id);
    if (isDecided_ || his == disconnected_.end() || his->second->isElsewhere) return std::nullopt;
    const int own = his->second->team;
    const Seat* const seat = room_.SeatOf(player);
    if (!seat && IsAwaited(*his->second)) return own;
    const auto team = seat ? seat->team : room_.FreeTeam(own);
    return team == kObserverTeam ? std::nullopt : team;
}

int Match::ReservedSeats(int team) const {
    int places = 0;
    for (const auto& [account, fighter] : disconnected_) {
        const auto isHis = [account](const Seat& seat) { return seat.player->account.id == account; };
        if (fighter->team == team && IsAwaited(*fighter) && std::ranges::none_of(room_.seats, isHis))
            ++places;
    }
    return isDecided_ ? 0 : places;
}

// Whose own place has been taken meanwhile isn't awaited anew.
void Match::WaitFor(const Player& player) {
    const auto his = disconnected_.find(player.account.id);
    if (his != disconnected_.end() && TeamToReturnTo(player) == his->second->team) Await(*his->second);
}

void Match::Await(Fighter& away) {
    constexpr double kPatience = 60, kMostPatience = 180;  // seconds: a game that crashed is back by then
    constexpr double kSoon = 5;                            // clients ask as often
    const double now = Now();
    const double until = std::min(now + kPatience, away.leftAt + kMostPatience);
    if (until < away.awaitedUntil + kSoon) return;
    away.awaitedUntil = until;
    After(until - now, [this] { EndIfAlone(); });
}

void Match::Forget(Player& player) {
    const auto his = disconnected_.find(player.account.id);
    if (phase_ == Phase::Over || his == disconnected_.end()) return;
    const bool hadTheChoice = TeamToReturnTo(player).has_value();
    his->second->isElsewhere = true;
    if (!hadTheChoice) return;  // he is paid with the others
    const auto gone = disconnected_.extract(his);
    if (round_ > 0) Ending().PayAbsent(gone.key(), *gone.mapped(), Outcome::Lost);
    EndIfAlone();
}

// One after the other, all may have lost their lines.
bool Match::IsSomebodyAwaited() const {
    const auto plays = [](const auto& one) { return one->team != kObserverTeam; };
    const bool isEmpty = std::ranges::none_of(fighters_, plays);
    return std::ranges::any_of(disconnected_, [&](const auto& his) {
        const auto isEnemy = [&](const auto& one) { return plays(one) && AreEnemies(*one, *his.second); };
        return IsAwaited(*his.second) && (isEmpty || std::ranges::any_of(fighters_, isEnemy));
    });
}

// Answers whether nothing goes on, for there is nobody to fight. Who has only lost his line is waited for.
// What is decided stays so, whoever leaves before its end.
bool Match::EndIfAlone() {
    if (phase_ == Phase::Over) return true;
    if (isDecided_) return false;
    const auto winner = phase_ == Phase::Loading ? std::nullopt : WinnerIfAlone();
    isForsaken_ = winner.has_value();
    if (!winner) return false;
    if (!IsSomebodyAwaited()) {
        End(*winner);
        return true;
    }
    if (phase_ == Phase::Playing && LosesRound()) return false;
    Pause();
    return true;
}

// The round begins anew when he is back.
void Match::Pause() {
    if (phase_ == Phase::Playing) leftWhenPaused_ = std::max(TimeLeft(), 1);
    if (std::exchange(phase_, Phase::Waiting) != Phase::Waiting) Broadcast(SYNC_WAIT_OTHER_PLAYER());
}

std::optional<int> Match::WinnerIfAlone() const {
    const auto plays = [this](int team) {
        return std::ranges::any_of(fighters_, [team](const auto& fighter) { return fighter->team == team; });
    };
    if (plays(0) && plays(1)) return std::nullopt;
    return plays(0) ? 0 : plays(1) ? 1 : kNobody;
}

// ---- coming late ----

int Match::WhyNotJoin(const Player& player) const {
    if (phase_ == Phase::Loading) return eRtn_Room_Loading_Game;
    if (phase_ == Phase::Over) return eRtn_Room_Ended_Game;
    const Seat* const seat = room_.SeatOf(player);
    const bool isInvited = !isDecided_ && seat && Now() < seat->invitedUntil;
    return EndsSoon() && !isInvited && !TeamToReturnTo(player) ? eRtn_Room_End_Game_Soon : 0;
}

std::vector<PlayerLoadingInfo> Match::Brief(Player& late) {
    std::vector<PlayerLoadingInfo> all;
    for (const Seat& seat : room_.seats) {
        const Fighter* plays = Find(*seat.player);
        if (!plays && seat.player.get() != &late) continue;
        const auto kit = plays ? plays->kit : KitOf(late);
        all.push_back({seat.player->KeyFor(late), kit.CID, kit.BID});
    }
    return all;
}

GameSnapshotInfo Match::Snapshot() const {
    const double now = Now();
    GameSnapshotInfo seen;
    seen.ATS = score_[0];
    seen.BTS = score_[1];
    seen.TS = attackers_ == 1;
    seen.PH = phase_;
    seen.LT = std::max(static_cast<int>(std::lround(ends_ - now)), 0);
    for (const auto& [number, thing] : dropped_)
        seen.DI.push_back({number, thing.item, std::max(static_cast<int>(thing.until - now), 0),
                           Falling(thing.place.value_or(glm::vec3(0)))});
    seen.BO.assign(broken_.begin(), broken_.end());
    seen.UO.assign(moved_.begin(), moved_.end());
    return seen;
}

PlayerSnapshotInfo Match::Snapshot(const Player& viewer, const Fighter& fighter) const {
    PlayerSnapshotInfo seen;
    seen.UKey = fighter.player->KeyFor(viewer);
    seen.NN = fighter.player->account.name;
    seen.T = static_cast<std::uint8_t>(fighter.team);
    seen.TE = fighter.player->Experience();
    seen.CID = fighter.kit.CID;
    seen.CI = static_cast<std::int16_t>(fighter.index);
    seen.BID = fighter.kit.BID;
    seen.PRI.S = fighter.Score();
    seen.PRI.KC = static_cast<std::int16_t>(fighter.kills);
    seen.PRI.DC = static_cast<std::int16_t>(fighter.deaths);
    seen.PRI.AC = static_cast<std::int16_t>(fighter.assists);
    seen.PRI.HP = static_cast<std::int16_t>(fighter.health);
    seen.PRI.PG = fighter.HasStood();
    seen.PRI.DS = !fighter.isAlive;
    seen.PWI = fighter.weapons;
    const auto* weapon = fighter.WeaponIn(fighter.activeSlot);
    const bool holdsBomb = fighter.activeSlot == kWeaponSlots && fighter.index == Carrier();
    seen.CWID = weapon ? weapon->WID : holdsBomb ? GameDefine::C4_ITEM_CODE : 0;
    seen.CWS = fighter.activeSlot;
    seen.RT = GameDefine::TD_RespawnTime;
    seen.vPos = fighter.position;
    seen.rot = fighter.look;
    seen.state = static_cast<std::int16_t>(fighter.pose);
    seen.AP = static_cast<std::uint8_t>(fighter.armour);
    return seen;
}

ANS_INTRUSION_LOADING_END Match::Join(Player& player, int team) {
    if (const int why = WhyNotJoin(player)) throw Refusal{why};
    if (Find(player)) throw Refusal{eRtn_JoinRoom_Already_Join_User};
    Fighter& joiner = Add(player, team);
    ANS_INTRUSION_LOADING_END answer;
    answer.GSI = Snapshot();
    for (const auto& fighter : fighters_) {
        answer.PSIL.push_back(Snapshot(player, *fighter));
        if (fighter.get() == &joiner) continue;
        SYNC_INTRUSION_START_PLAYER_INFO news;
        news.PSI = Snapshot(*fighter->player, joiner);
        fighter->player->Send(Hub::Game, news);
    }
    if (phase_ == Phase::Ready && team != kObserverTeam) Spawn(joiner);
    OnLateJoin(joiner);
    SYNC_ROUND_TIME time;
    time.roundTime = TimeLeft();
    player.Send(Hub::Game, time);
    constexpr double kSeesTheOthers = 2;
    if (phase_ == Phase::Waiting)
        After(kSeesTheOthers, [this] {
            if (phase_ != Phase::Waiting) return;
            if (!EndIfAlone())
                BeginRound();
            else if (phase_ == Phase::Waiting)  // for another one, too
                Broadcast(SYNC_WAIT_OTHER_PLAYER());
        });
    return answer;
}

}  // namespace host
