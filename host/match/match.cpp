#include "host/match/match.h"

#include <glm/geometric.hpp>
#include <ranges>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "host/match/bomb_match.h"
#include "host/match/match_end.h"
#include "host/match/raid_match.h"
#include "host/match/round_match.h"
#include "host/match/team_match.h"
#include "host/methods.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::LobbyProtocol::UserEquipData;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

namespace {

constexpr double kLoading = GameDefine::WaitOtherUserTime / 1000.0;
constexpr double kReady = GameDefine::ROUND_START_READY_WAITING_TIME_SEC;
constexpr double kBetweenRounds = GameDefine::RoundEndWaitTime / 1000.0;
constexpr double kSafe = GameDefine::RESAWN_SUPERMODE_TIME_SEC;
constexpr int kFullHealth = GameDefine::DEFAULT_CHARACTER_HEALTH;

std::unique_ptr<Match> OfMode(int mode, Realm& realm, Room& room) {
    switch (mode) {
        case kAll:
            return std::make_unique<DeathMatch>(realm, room);
        case kBomb:
            return std::make_unique<BombMatch>(realm, room);
        case kLastOnes:
            return std::make_unique<EliminationMatch>(realm, room);
        case kRaidMode:
            return std::make_unique<RaidMatch>(realm, room);
        default:
            return std::make_unique<TeamMatch>(realm, room);
    }
}

}  // namespace

InGamePos Falling(const glm::vec3& place) {
    InGamePos pos;
    pos.vP = place;
    pos.vVel = glm::vec3(0, -1, 0);
    return pos;
}

std::unique_ptr<Match> Match::In(Room& room, Realm& realm, std::function<void()> onOver) {
    std::unique_ptr<Match> match = OfMode(room.info.eMI, realm, room);
    match->Open(std::move(onOver));
    return match;
}

void Match::Open(std::function<void()> onOver) {
    onOver_ = std::move(onOver);
    for (const Seat& seat : room_.seats) Add(*seat.player, seat.team);
    After(kLoading, [this] {
        if (phase_ != Phase::Loading) return;
        for (auto& fighter : std::vector(room_.seats))
            if (Fighter* slow = Find(*fighter.player); slow && !slow->isLoaded) {
                slow->player->Tell(Hub::Game, SYNC_FORCED_EXIT_WORLD());
                Leave(*slow->player, true);
            }
        if (phase_ == Phase::Loading) Begin();
    });
}

Fighter& Match::Add(Player& player, int team) {
    constexpr int kFirst[] = {GameDefine::TEAM_A_CHARACTER_INDEX_START_NUM,
                              GameDefine::TEAM_B_CHARACTER_INDEX_START_NUM,
                              GameDefine::OBSERVER_CHARACTER_INDEX_START_NUM};
    decltype(away_)::node_type back;  // with all that he had done; who only watches now is paid for it later
    if (team != kObservers) back = away_.extract(player.account.id);
    Fighter& fighter = *fighters_.emplace_back(back ? std::move(back.mapped()) : std::make_unique<Fighter>());
    int index = std::exchange(fighter.index, -1);
    if (!back || fighter.team != team || At(index)) index = kFirst[team];
    while (At(index)) ++index;
    fighter.index = index;
    fighter.player = &player;
    fighter.team = team;
    fighter.since = Now();
    fighter.kit = KitOf(player);
    fighter.trail.clear();
    Arm(fighter);
    return fighter;
}

// The items of his current bag. For one that has run out he gets what everybody has.
UserEquipData Match::KitOf(const Player& player) const {
    const Account& account = player.account;
    const auto bag = realm_.accounts.InBags(account.id).at(account.bag);
    const auto owned = realm_.accounts.Items(account.id);
    const auto usable = [&](const Item& item, const auto& fits) {
        if (!item.HasEnded(realm_.Now())) return item.id;
        const auto usual = std::ranges::find_if(
            owned, [&](const Item& one) { return Accounts::IsStarter(one) && fits(one.id); });
        return usual == owned.end() ? 0 : usual->id;
    };
    UserEquipData kit;
    for (const Item& item : owned) {
        if (item.uid == account.character)
            kit.CID = usable(item, [&](int id) { return realm_.facts.KindOf(id) == ItemKind::Character; });
        for (int slot = 0; slot < kBagSlots; ++slot)
            if (bag.UID[slot] == item.uid)
                kit.BID[slot] = usable(item, [&](int id) {
                    return realm_.facts.Fits(id, slot) && std::ranges::count(kit.BID, id) == 0;
                });
    }

    // Who has no weapon of the one class that counts here is lent one.
    const auto& rules = room_.info.RO;
    const auto counts = [&](int item) {
        const auto* row = WeaponRow(item);
        return row && row->Class == rules.SPWT;
    };
    if (!rules.SPW || std::ranges::any_of(kit.BID, counts)) return kit;
    const auto& items = realm_.facts.items.Infos.Info;
    const auto lent = std::ranges::find_if(items, counts, &QivData::ItemInfoTable::Info::ID);
    if (lent != items.end())
        kit.BID.at(std::clamp(WeaponRow(lent->ID)->TargetSlot, 0, kWeaponSlots - 1)) = lent->ID;
    return kit;
}

std::vector<UserEquipData> Match::Kits() const {
    std::vector<UserEquipData> kits;
    for (const auto& fighter : fighters_) kits.push_back(fighter->kit);
    return kits;
}

const Weapon* Match::WeaponRow(int item) const { return realm_.facts.WeaponRow(item); }

EquipWeaponInfo Match::Loaded(int slot, int item) const {
    const auto rounds = realm_.facts.RoundsOf(item);
    return {slot, item, rounds.spare, rounds.magazine};
}

Match::Dropped Match::Lying(int item, std::optional<glm::vec3> place) const {
    const auto rounds = realm_.facts.RoundsOf(item);
    return {item, rounds.magazine, rounds.spare, place};
}

// Some matches are for one class of weapons and knives.
bool Match::Allows(const Weapon& weapon) const {
    const auto& rules = room_.info.RO;
    return weapon.Class == kKnives || !rules.SPW || weapon.Class == rules.SPWT;
}

std::vector<EquipWeaponInfo> Match::WeaponsOf(const Fighter& fighter) const {
    std::vector<EquipWeaponInfo> weapons;
    for (int slot = 0; slot < kWeaponSlots; ++slot) {
        const int item = fighter.kit.BID[slot];
        const auto* row = WeaponRow(item);
        if (row && Allows(*row)) weapons.push_back(Loaded(slot, item));
    }
    return weapons;
}

void Match::Arm(Fighter& fighter) {
    fighter.weapons = WeaponsOf(fighter);
    if (!fighter.weapons.empty()) fighter.slot = fighter.weapons.front().ES;
    fighter.Load();
}

void Match::After(double seconds, std::function<void()> action) {
    realm_.timers.After(seconds, [alive = std::weak_ptr(alive_), action = std::move(action)] {
        if (!alive.expired()) action();
    });
}

void Match::InThisRound(double seconds, std::function<void()> action) {
    After(seconds, [this, round = round_, action = std::move(action)] {
        if (round == round_ && phase_ != Phase::Between && phase_ != Phase::Waiting && phase_ != Phase::Over)
            action();
    });
}

void Match::InThisRound(double seconds, const Fighter& who, std::function<void(Fighter& still)> action) {
    InThisRound(seconds, [this, index = who.index, action = std::move(action)] {
        if (Fighter* still = At(index)) action(*still);
    });
}

Fighter* Match::Find(const Player& player) const {
    for (const auto& fighter : fighters_)
        if (fighter->player == &player) return fighter.get();
    return nullptr;
}

Fighter* Match::At(int index) const {
    for (const auto& fighter : fighters_)
        if (fighter->index == index) return fighter.get();
    return nullptr;
}

int Match::Living(int team) const {
    return static_cast<int>(std::ranges::count_if(
        fighters_, [team](const auto& fighter) { return fighter->team == team && fighter->isAlive; }));
}

namespace {
constexpr double kPatience = 60;  // seconds: a game that crashed is in the lobby by then
constexpr double kMostPatience = 180;
}  // namespace

void Match::TellOut(const Fighter& fighter) {
    SYNC_PLAYER_OUT out;
    out.charIndex = static_cast<std::int16_t>(fighter.index);
    Tell(out, fighter.player);
}

void Match::Leave(Player& player, bool mayReturn) {
    Fighter* fighter = Find(player);
    if (!fighter) return mayReturn ? void() : Forget(player);  // he was still on his way back
    const int index = fighter->index;
    LetGo(*fighter);
    constexpr int kMostBreaks = 3;  // nobody keeps the others waiting again and again
    mayReturn = mayReturn && fighter->team != kObservers && ++fighter->breaks <= kMostBreaks;
    mayReturn ? TellOfBreak(*fighter) : TellOut(*fighter);
    const auto place = std::ranges::find(fighters_, fighter, &std::unique_ptr<Fighter>::get);
    if (mayReturn || (isDecided_ && fighter->team != kObservers)) {
        fighter->isAlive = false;
        fighter->played = fighter->Played(Now(), Lasted());
        fighter->since.reset();
        fighter->player = nullptr;
        fighter->leftAt = Now();
        fighter->awaitedUntil = 0;
        Await(*(away_[player.account.id] = std::move(*place)));
    } else if (!isForsaken_ && phase_ != Phase::Over && fighter->team != kObservers) {
        Ending().GiveUp(player, *fighter);
    }
    fighters_.erase(place);
    HasLeft(index);
    if (phase_ == Phase::Loading) return BeginWhenLoaded();
    if (!EndIfAlone()) CheckSides();
}

bool Match::IsAwaited(const Fighter& away) const { return Now() < away.awaitedUntil; }

// His own place waits for him only as long as the others do. Later he gets one like anybody who comes late.
std::optional<int> Match::TeamToReturnTo(const Player& player) const {
    const auto his = away_.find(player.account.id);
    if (isDecided_ || his == away_.end()) return std::nullopt;
    const int own = his->second->team;
    const Seat* const seat = room_.SeatOf(player);
    if (!seat && IsAwaited(*his->second)) return own;
    const auto team = seat ? seat->team : room_.FreeTeam(own);
    return team == kObservers ? std::nullopt : team;
}

int Match::Kept(int team) const {
    int places = 0;
    for (const auto& [account, fighter] : away_) {
        const auto isHis = [account](const Seat& seat) { return seat.player->account.id == account; };
        if (fighter->team == team && IsAwaited(*fighter) && std::ranges::none_of(room_.seats, isHis))
            ++places;
    }
    return isDecided_ ? 0 : places;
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

// Whose own place has been taken meanwhile isn't awaited anew.
void Match::WaitFor(const Player& player) {
    const auto his = away_.find(player.account.id);
    if (his != away_.end() && TeamToReturnTo(player) == his->second->team) Await(*his->second);
}

void Match::Await(Fighter& away) {
    constexpr double kSoon = 5;  // clients ask as often
    const double now = Now();
    const double until = std::min(now + kPatience, away.leftAt + kMostPatience);
    if (until < away.awaitedUntil + kSoon) return;
    away.awaitedUntil = until;
    After(until - now, [this] { EndIfAlone(); });
}

void Match::Forget(Player& player) {
    if (phase_ == Phase::Over || !TeamToReturnTo(player)) return;  // he has been paid, or will be
    const auto his = away_.extract(player.account.id);
    if (round_ > 0) Ending().PayAbsent(his.key(), *his.mapped(), Outcome::Lost);
    EndIfAlone();
}

// One after the other, all may have lost their lines.
bool Match::IsSomebodyAwaited() const {
    const auto plays = [](const auto& one) { return one->team != kObservers; };
    const bool isEmpty = std::ranges::none_of(fighters_, plays);
    return std::ranges::any_of(away_, [&](const auto& his) {
        const Fighter& awaited = *his.second;
        return IsAwaited(awaited) && (isEmpty || std::ranges::any_of(fighters_, [&](const auto& one) {
                                          return plays(one) && AreEnemies(*one, awaited);
                                      }));
    });
}

// The round begins anew when he is back.
void Match::Pause() {
    if (phase_ == Phase::Playing) leftWhenPaused_ = std::max(TimeLeft(), 1);
    if (std::exchange(phase_, Phase::Waiting) != Phase::Waiting) Tell(SYNC_WAIT_OTHER_PLAYER());
}

std::optional<int> Match::WinnerIfAlone() const {
    const auto plays = [this](int team) {
        return std::ranges::any_of(fighters_, [team](const auto& fighter) { return fighter->team == team; });
    };
    if (plays(0) && plays(1)) return std::nullopt;
    return plays(0) ? 0 : plays(1) ? 1 : kNobody;
}

// ---- coming in ----

void Match::Enter(Fighter& from, const UPDATE_ENTER_WORLD&) {
    Player& viewer = *from.player;
    SYNC_ENTER_WORLD world;
    for (const auto& fighter : fighters_) world.RUI.push_back(fighter->player->KeyFor(viewer));
    viewer.Tell(Hub::Game, world);
    Introduce(from);
}

void Match::Introduce(const Fighter& newcomer) {
    Player& viewer = *newcomer.player;
    SYNC_ENTER_MY_INFO me;
    me.charIndex = static_cast<std::int16_t>(newcomer.index);
    me.team = static_cast<std::uint8_t>(newcomer.team);
    me.nickName = viewer.account.name;
    viewer.Tell(Hub::Game, me);
    for (const auto& fighter : fighters_) {
        SYNC_PLAYER_IN in;
        in.UKey = fighter->player->KeyFor(viewer);
        in.charIndex = static_cast<std::int16_t>(fighter->index);
        in.charID = fighter->kit.CID;
        in.team = static_cast<std::uint8_t>(fighter->team);
        in.nickName = fighter->player->account.name;
        in.respawnTime = GameDefine::TD_RespawnTime;
        in.equipWeaponInfos = fighter->weapons;
        viewer.Tell(Hub::Game, in);
    }
}

void Match::EndLoading(Fighter& from, const UPDATE_LOADING_END&) {
    if (phase_ != Phase::Loading) return;
    from.isLoaded = true;
    BeginWhenLoaded();
    if (phase_ == Phase::Loading) from.player->Tell(Hub::Game, SYNC_WAIT_OTHER_PLAYER());
}

void Match::BeginWhenLoaded() {
    if (std::ranges::all_of(fighters_, [](const auto& fighter) { return fighter->isLoaded; })) Begin();
}

// ---- coming late ----

// Clients believe the earliest end that they hear of, so nobody hears of one too early.
int Match::TimeLeft() const {
    constexpr double kMoment = 0.001;
    return phase_ == Phase::Playing ? static_cast<int>(std::ceil(ends_ - Now() - kMoment)) : RoundTime();
}

int Match::WhyNotJoin(const Player& player) const {
    if (phase_ == Phase::Loading) return eRtn_Room_Loading_Game;
    if (phase_ == Phase::Over) return eRtn_Room_Ended_Game;
    return EndsSoon() && !TeamToReturnTo(player) ? eRtn_Room_End_Game_Soon : 0;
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
    for (const auto& [number, moved] : moved_)
        if (moved.times % 2 == 1) seen.UO.push_back(number);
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
    seen.PRI.PG = !fighter.trail.empty();  // he has stood somewhere
    seen.PRI.DS = !fighter.isAlive;
    seen.PWI = fighter.weapons;
    const auto* weapon = fighter.WeaponIn(fighter.slot);
    const bool holdsBomb = fighter.slot == kWeaponSlots && fighter.index == Carrier();
    seen.CWID = weapon ? weapon->WID : holdsBomb ? GameDefine::C4_ITEM_CODE : 0;
    seen.CWS = fighter.slot;
    seen.RT = GameDefine::TD_RespawnTime;
    seen.vPos = fighter.place;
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
        fighter->player->Tell(Hub::Game, news);
    }
    if (phase_ == Phase::Ready && team != kObservers) Place(joiner);
    Admit(joiner);
    SYNC_ROUND_TIME time;
    time.roundTime = TimeLeft();
    player.Tell(Hub::Game, time);
    constexpr double kSeesTheOthers = 2;
    if (phase_ == Phase::Waiting)
        After(kSeesTheOthers, [this] {
            if (phase_ != Phase::Waiting) return;
            if (!EndIfAlone())
                BeginRound();
            else if (phase_ == Phase::Waiting)  // for another one, too
                Tell(SYNC_WAIT_OTHER_PLAYER());
        });
    return answer;
}

// ---- rounds ----

void Match::BeginRound() {
    ++round_;
    phase_ = Phase::Ready;
    if (round_ == 1) began_ = Now();
    const auto& rules = room_.info.RO;
    SYNC_GAME_REPLICATION_INFO_ALL state;
    state.blScore = static_cast<std::int16_t>(score_[0]);
    state.grScore = static_cast<std::int16_t>(score_[1]);
    state.goalKill = rules.GK;
    state.goalTime = rules.GT;
    state.goalRoundWin = rules.GRW;
    Tell(state);

    dropped_.clear();
    nextDrop_ = 1;
    for (const auto& fighter : fighters_) fighter->isAlive = false;  // where they were counts no longer
    for (const auto& fighter : fighters_)
        if (fighter->team != kObservers) Place(*fighter);
    Deal();

    SYNC_ROUND_START_READY ready;
    ready.waitingTime = static_cast<std::int16_t>(kReady);
    ready.goalKill = rules.GK;
    ready.goalTime = RoundTime();
    ready.goalRoundWin = rules.GRW;
    ready.HBCI = static_cast<std::int16_t>(Carrier());
    Tell(ready);
    ends_ = Now() + kReady;
    InThisRound(kReady, [this] {
        if (EndIfAlone()) return;  // the others left while it loaded
        phase_ = Phase::Playing;
        Tell(SYNC_ROUND_START());
        EndIn(RoundTime(), [this] { TimeIsUp(); });
        CheckSides();  // of one there may be only who came late
    });
}

void Match::EndIn(double seconds, std::function<void()> end) {
    ends_ = Now() + seconds;
    InThisRound(seconds, std::move(end));
    KeepTime();
}

// Where a line stands still for some seconds, all comes late, and nobody notices. Clients count from what
// they hear, so they hear it again and again.
void Match::KeepTime() {
    constexpr double kPause = 2;
    TellTime();
    InThisRound(kPause, [this, told = ends_] {
        if (ends_ == told) KeepTime();
    });
}

void Match::TellTime() {
    SYNC_ROUND_TIME time;
    time.roundTime = TimeLeft();
    Tell(time, nullptr, Connection::Weight::Fleeting);
}

// The next start where no enemy is near, else the one that is farthest from all. Where a friend stands there
// is no room.
std::size_t Match::FarFromEnemies(const Fighter& fighter, const std::vector<StartPoint>& starts,
                                  std::size_t& next) const {
    constexpr float kFar = 45, kRoom = 3;
    std::size_t best = next % starts.size();
    float most = -1;
    for (std::size_t tried = 0; tried < starts.size() && most < kFar; ++tried) {
        const std::size_t at = (next + tried) % starts.size();
        const glm::vec3 place(starts[at].X, starts[at].Y, starts[at].Z);
        float nearest = kFar;
        for (const auto& other : fighters_) {
            if (!other->isAlive || other.get() == &fighter) continue;
            const float away = glm::distance(other->place, place);
            if (AreEnemies(*other, fighter) || away < kRoom) nearest = std::min(nearest, away);
        }
        if (nearest > most) best = at, most = nearest;
    }
    next = best + 1;
    return best;
}

void Match::Place(Fighter& fighter) {
    const int kind = StartsFor(fighter);
    const auto& starts = realm_.facts.StartsOf(room_.info.MI, kind);
    SYNC_RESPAWN back;
    back.charIndex = static_cast<std::int16_t>(fighter.index);
    back.superModeTime = GameDefine::RESAWN_SUPERMODE_TIME_SEC;
    if (!starts.empty()) {
        const StartPoint& start = starts[FarFromEnemies(fighter, starts, nextStart_[kind])];
        back.vPos = glm::vec3(start.X, start.Y, start.Z);
        const float half = start.Turn * 3.14159265f / 360;
        back.rot.y = std::sin(half);
        back.rot.w = std::cos(half);
    }
    fighter.Put(back.vPos, Now());
    fighter.look = back.rot;
    fighter.pose = 0;
    Arm(fighter);  // what he had dropped or found is forgotten
    fighter.isAlive = true;
    fighter.health = kFullHealth;
    fighter.armour = IsArmoured(fighter) ? kFullArmour : 0;
    fighter.lastAttacker = fighter.attackerBefore = 0;
    fighter.safeUntil = Now() + kSafe + (phase_ == Phase::Ready ? kReady : 0);
    Tell(back);
}

int Match::Ahead() const { return score_[0] == score_[1] ? kNobody : score_[0] > score_[1] ? 0 : 1; }

void Match::EndRound(int winner, int how) {
    phase_ = Phase::Between;
    if (winner >= 0) ++score_[winner];
    ChangeSides();
    SYNC_ROUND_END end;
    end.winTeam = winner;
    end.EndType = static_cast<std::uint8_t>(how);
    end.teamAScore = score_[0];
    end.teamBScore = score_[1];
    end.ATS = static_cast<std::uint8_t>(attackers_);
    Tell(end);
    // Undecided rounds count, too: a match in which nobody fights has to end.
    const int goal = room_.info.RO.GRW, most = std::max(score_[0], score_[1]);
    isDecided_ = ++roundsPlayed_ >= 2 * goal - 1 || most >= goal;
    After(kBetweenRounds, [this] {
        if (phase_ == Phase::Over) return;
        if (isDecided_) return End(Ahead());
        if (phase_ == Phase::Between) BeginRound();
    });
}

// ---- the end ----

double Match::Lasted() const { return round_ > 0 ? Now() - began_ : 0; }

MatchEnd Match::Ending() const {
    const auto hasScored = [](const auto& one) { return one->Score() > 0; };
    return {realm_,
            {.mode = room_.info.eMI,
             .hasBegun = round_ > 0,
             .lasted = Lasted(),
             .isForsaken = isForsaken_,
             .wasFought = !isFirstKill_ || std::ranges::any_of(fighters_, hasScored),
             .scoreForGain = ScoreForGain(),
             .winsAt = WinsAt(),
             .prizes = [this](const Fighter& fighter, bool hasWon) { return RewardOf(fighter, hasWon); }}};
}

void Match::End(int winner) {
    constexpr const char* kCountsForNothing = "#110742";
    if (phase_ == Phase::Over) return;
    phase_ = Phase::Over;
    After(0, onOver_);  // whatever goes wrong until then
    const auto outcome = [&](const Fighter& one) {
        return winner == kNobody ? Outcome::Even : HasWon(one, winner) ? Outcome::Won : Outcome::Lost;
    };
    const auto plays = [](const auto& one) { return one->team != kObservers; };
    MatchEnd end = Ending();
    for (const auto& fighter : fighters_ | std::views::filter(plays)) end.Pay(*fighter, outcome(*fighter));
    for (const auto& fighter : fighters_) {
        SYNC_GAME_END news = end.ListFor(*fighter->player);
        news.winTeam = WinnerFor(*fighter, winner);
        news.teamAScore = score_[0];
        news.teamBScore = score_[1];
        fighter->player->Tell(Hub::Game, news);
    }
    if (round_ > 0 && !end.CountsVictories())
        for (const auto& fighter : fighters_) realm_.news.Tell(*fighter->player, kCountsForNothing);
    for (const auto& fighter : fighters_ | std::views::filter(plays))
        end.CountDeeds(*fighter->player, *fighter, outcome(*fighter));
    for (const auto& [account, fighter] : away_) end.PayAbsent(account, *fighter, outcome(*fighter));
}

// ---- what is passed on ----

// Below the ground nobody could hit him, and he everybody.
bool Match::IsOnMap(const glm::vec3& place) const {
    constexpr glm::vec3 kBelow{4, 1.5f, 4}, kAbove{4, 10, 4};  // he jumps onto things without ground
    const auto* ground = realm_.facts.AreaOf(room_.info.MI, 0);
    return !ground || ground->Holds(place, kBelow, kAbove);
}

void Match::Move(Fighter& from, const UPDATE_VELOCITY_ROTATION& notice) {
    if (!IsOnMap(notice.vPos) || !from.Walk(notice.vPos, Now())) return;
    from.look = notice.rot;
    const bool moves = glm::vec3(notice.vVel) != glm::vec3(0);
    const bool stops = std::exchange(from.moves, moves) && !moves;  // that has to arrive: he may stay there
    const auto fill = [&](SYNC_VELOCITY_ROTATION& push) {
        push.vPos = notice.vPos;
        push.vVel = notice.vVel;
        push.rot = notice.rot;
    };
    Relay<SYNC_VELOCITY_ROTATION>(from, fill,
                                  stops ? Connection::Weight::Kept : Connection::Weight::Fleeting);
}
void Match::ChangePose(Fighter& from, const UPDATE_PLAYER_POS_STATE& notice) {
    from.pose = notice.state;
    Relay<SYNC_PLAYER_POS_STATE>(from, [&](auto& push) { push.state = notice.state; });
}
void Match::Animate(Fighter& from, const UPDATE_SYNC_GV_ANIM_TYPE& notice) {
    constexpr int kFirstBlow = 2;  // among all that can be shown
    if (notice.animType >= kFirstBlow && notice.animType <= kFirstBlow + QivData::WeaponInfo::kHeavyBlow)
        from.blow = notice.animType - kFirstBlow;
    Relay<SYNC_SYNC_GV_ANIM_TYPE>(from, [&](auto& push) { push.animType = notice.animType; });
}
void Match::Zoom(Fighter& from, const UPDATE_USER_ZOOM_STEP& notice) {
    Relay<SYNC_USER_ZOOM_STEP>(from, [&](auto& push) { push.zoomStep = notice.zoomStep; });
}
void Match::Reload(Fighter& from, const UPDATE_RELOAD&) {
    if (const auto* weapon = WeaponRow(from.InHand())) from.BeginToLoad(*weapon, Now());
    Relay<SYNC_RELOAD>(from, [](auto&) {});
}
void Match::EndReload(Fighter& from, const UPDATE_RELOAD_FINISH&) {
    if (const auto* weapon = WeaponRow(from.InHand())) from.EndToLoad(*weapon);
    SYNC_RELOAD_FINISH push;
    push.characterIndex = from.index;
    Tell(push, from.player);
}

void Match::ChangeWeapon(Fighter& from, const UPDATE_CHANGE_WEAPON_SLOT& notice) {
    TakeInHand(from, notice.slot);
}

void Match::TakeInHand(Fighter& from, int slot) {
    const auto* weapon = from.WeaponIn(slot);
    const bool isBomb = slot == kWeaponSlots && from.index == Carrier();
    if (!weapon && !isBomb) return;
    from.slot = slot;
    SYNC_WEAPON_INFO push;
    push.charIndex = static_cast<std::int16_t>(from.index);
    push.weaponIndex = weapon ? weapon->WID : GameDefine::C4_ITEM_CODE;
    push.WS = slot;
    Tell(push);
}

void Match::Call(Fighter& from, const UPDATE_RADIO_MESSAGE& notice) {
    constexpr Allowance kCalls{.atOnce = 3, .pause = 2};  // honest clients send none sooner than that
    if (!realm_.allowances.Take(kCalls, "calls of " + from.player->account.key)) return;
    SYNC_RADIO_MESSAGE push;
    push.charIndex = static_cast<std::int16_t>(from.index);
    push.VT = notice.voiceType;
    push.VC = notice.voiceCategory;
    for (const auto& mate : fighters_)
        if (mate->team == from.team && mate.get() != &from) mate->player->Tell(Hub::Game, push);
}

}  // namespace host
