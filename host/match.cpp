/*
 * Runs one match of a room from loading to the final result. Notices of clients reach handlers
 * that take the sending fighter, and what follows from them goes out as SYNC_ messages. Control
 * runs through phase_: Loading, then rounds that pass through Ready, Playing and Between, and at
 * last Over, which ends it for good. Timers drive these steps and die with the match, and some of
 * them with their round. Messages name a fighter by his index, while the code finds him by the
 * address of his Player. Raids share seating, leaving and results but begin on a path of their
 * own.
 */
#include "host/match.h"

#include <glm/geometric.hpp>

#include "client/net/protocol/game_define.h"
#include "engine/core/text.h"
#include "host/bonus.h"
#include "host/methods.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::LobbyProtocol::UserEquipData;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

namespace {

// Timers here count in seconds. The constants that come in milliseconds are therefore divided by
// 1000, and by 1000.0 so that fractions survive: 2500 becomes 2.5, not 2.
constexpr double kLoading = GameDefine::WaitOtherUserTime / 1000.0;
constexpr double kReady = GameDefine::ROUND_START_READY_WAITING_TIME_SEC;
constexpr double kBetweenRounds = GameDefine::RoundEndWaitTime / 1000.0;
constexpr double kRespawn = GameDefine::TD_RespawnTime / 1000.0;
constexpr double kSafe = GameDefine::RESAWN_SUPERMODE_TIME_SEC;
constexpr int kFullHealth = GameDefine::DEFAULT_CHARACTER_HEALTH;

}  // namespace

// Starts with a speed of one unit downwards, so that whatever is put at this place sinks instead
// of hanging in the air.
InGamePos Falling(const glm::vec3& place) {
    InGamePos pos;
    pos.vP = place;
    pos.vVel = glm::vec3(0, -1, 0);
    return pos;
}

// The pointer leads into the fighter's own list of weapons. It must not be kept across a change of
// that list, as when he is armed anew. An empty slot gives nullptr.
const EquipWeaponInfo* Fighter::WeaponIn(int wanted) const {
    const auto weapon = std::ranges::find(weapons, wanted, &EquipWeaponInfo::ES);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

const EquipWeaponInfo* Fighter::Holds(int item) const {
    const auto weapon = std::ranges::find(weapons, item, &EquipWeaponInfo::WID);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

// Everybody seated becomes a fighter at once, observers included, and the wait for their clients
// begins. Begin() comes either from the last client that has loaded or from this timer, whichever
// is first.
Match::Match(Realm& realm, Room& room, std::function<void()> onOver)
    : realm_(realm), room_(room), onOver_(std::move(onOver)), mode_(room.info.eMI) {
    for (const Seat& seat : room.seats) Add(*seat.player, seat.team);
    if (mode_ == kRaidMode) PrepareRaid();
    After(kLoading, [this] {
        if (phase_ != Phase::Loading) return;
        // Works on a copy of the seats, so the room may change them while players are sent out.
        // Find gives nullptr for a seat whose player has already left the match.
        for (auto& fighter : std::vector(room_.seats))
            if (Fighter* slow = Find(*fighter.player); slow && !slow->isLoaded) {
                slow->player->Tell(Hub::Game, SYNC_FORCED_EXIT_WORLD());
                Leave(*slow->player);
            }
        // Leave() begins the match itself once the last slow player is gone. Without this second
        // look at the phase it would then begin twice.
        if (phase_ == Phase::Loading) Begin();
    });
}

// Gives the newcomer the first free index from the start of his team's range, so an index freed by
// a leaver is used again. The team must be 0, 1 or 2, as it picks the entry of kFirst.
Fighter& Match::Add(Player& player, int team) {
    constexpr int kFirst[] = {GameDefine::TEAM_A_CHARACTER_INDEX_START_NUM,
                              GameDefine::TEAM_B_CHARACTER_INDEX_START_NUM,
                              GameDefine::OBSERVER_CHARACTER_INDEX_START_NUM};
    // Each fighter lives in an allocation of his own, so references to him stay valid while the
    // list grows. They end when Leave erases him.
    Fighter& fighter = *fighters_.emplace_back(std::make_unique<Fighter>());
    // He is already in the list that At() searches, so until a free index is found he must not
    // appear to occupy one.
    fighter.index = -1;
    int index = kFirst[team];
    while (At(index)) ++index;
    fighter.index = index;
    fighter.player = &player;
    fighter.team = team;
    fighter.kit = KitOf(player);
    Arm(fighter);
    return fighter;
}

// The items of his current bag.
UserEquipData Match::KitOf(const Player& player) const {
    // A bag names items by the uid of the owned piece, while the kit holds the ids of the item
    // table. Hence the walk through all owned items: a uid in the bag that he no longer owns
    // matches nothing, and its slot keeps its default.
    const Account& account = player.account;
    const auto bag = realm_.accounts.InBags(account.id).at(account.bag);
    UserEquipData kit;
    for (const Item& item : realm_.accounts.Items(account.id)) {
        if (item.uid == account.character) kit.CID = item.id;
        for (int slot = 0; slot < kBagSlots; ++slot)
            if (bag.UID[slot] == item.uid) kit.BID[slot] = item.id;
    }

    // Who has no weapon of the one class that counts here is lent one.
    const auto& rules = room_.info.RO;
    const auto counts = [&](int item) {
        const auto* row = WeaponRow(item);
        return row && row->Class == rules.SPWT;
    };
    if (!rules.SPW || std::ranges::any_of(kit.BID, counts)) return kit;
    // Takes the first item of the table that has the wanted class and puts it into its target
    // slot, over whatever the bag had there. The clamp keeps the slot within the weapon slots: a
    // TargetSlot of -1 becomes 0. If the table has no such item, the kit stays as it is.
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

// Goes from the item to its weapon row through LinkID, as the two tables are numbered apart. The
// result can be nullptr, so test it before use.
const QivData::WeaponInfo::Info* Match::WeaponRow(int item) const {
    const auto* row = realm_.facts.items.GetItem(item);
    return row ? realm_.facts.weapons.GetItem(row->LinkID) : nullptr;
}

// Some matches are for knives, or for one class of weapons and knives.
std::vector<EquipWeaponInfo> Match::WeaponsOf(const Fighter& fighter) const {
    // Goes through the weapon slots of the kit and leaves out what has no weapon row or is not
    // allowed. Knives pass in each mode. In kLastOnes nothing else does, and under SPW just the
    // class SPWT does as well. A magazine holds at least 1 even where the table says 0.
    std::vector<EquipWeaponInfo> weapons;
    for (int slot = 0; slot < kWeaponSlots; ++slot) {
        const int item = fighter.kit.BID[slot];
        const auto* row = WeaponRow(item);
        if (!row) continue;
        const auto& rules = room_.info.RO;
        const bool isAllowed =
            row->Class == kKnives || (mode_ != kLastOnes && (!rules.SPW || row->Class == rules.SPWT));
        if (isAllowed) weapons.push_back({slot, item, row->MaxAmmo, std::max(row->AmmoPerMagazine, 1)});
    }
    return weapons;
}

// The action usually holds a bare this, and the timer may fire after the match is gone. The weak
// pointer to alive_ expires with the match, and the action is then dropped.
void Match::After(double seconds, std::function<void()> action) {
    realm_.timers.After(seconds, [alive = std::weak_ptr(alive_), action = std::move(action)] {
        if (!alive.expired()) action();
    });
}

// For actions that make sense in the current round alone. One set in round 2 does nothing once
// round_ is 3, nor in the pause after round 2, nor after the end. Ready passes, since the start of
// the round is itself such an action. What has to run during the pause must use After().
void Match::InThisRound(double seconds, std::function<void()> action) {
    After(seconds, [this, round = round_, action = std::move(action)] {
        if (round == round_ && phase_ != Phase::Between && phase_ != Phase::Over) action();
    });
}

Fighter* Match::Find(const Player& player) {
    for (const auto& fighter : fighters_)
        if (fighter->player == &player) return fighter.get();
    return nullptr;
}

Fighter* Match::At(int index) {
    for (const auto& fighter : fighters_)
        if (fighter->index == index) return fighter.get();
    return nullptr;
}

int Match::Living(int team) const {
    return static_cast<int>(std::ranges::count_if(
        fighters_, [team](const auto& fighter) { return fighter->team == team && fighter->isAlive; }));
}

// The order matters. The bomb and the defusing are settled while the fighter still exists, and
// whether he led the raid is noted before he is erased, since the pointer is dead afterwards. Then
// come the consequences: while loading he may have been the last one waited for, and later his
// side may have nobody left.
void Match::Leave(Player& player) {
    Fighter* fighter = Find(player);
    if (!fighter) return;
    if (fighter->index == carrier_) LoseBomb(*fighter);
    if (isPlanted_) StopDefusing(*fighter, {});
    SYNC_PLAYER_OUT out;
    out.charIndex = static_cast<std::int16_t>(fighter->index);
    Tell(out, &player);
    const bool led = mode_ == kRaidMode && fighter->index == raid_.leader;
    std::erase_if(fighters_, [&](const auto& one) { return one.get() == fighter; });
    if (led && !fighters_.empty()) Lead(*fighters_.front());
    if (phase_ == Phase::Loading) return BeginWhenLoaded();
    if (EndIfAlone()) return;
    CheckSides();
    if (mode_ == kRaidMode) EndIfFallen();
}

// Ends the match when too few are left to go on, and returns true if it is over, also when it was
// before. In kAll two fighters are needed and the last one wins by his index. Otherwise both teams
// need somebody, but a raid needs team 0 alone. If team 1 empties in a bomb match, team 0 wins; if
// both are empty, nobody does.
bool Match::EndIfAlone() {
    if (mode_ == kAll && phase_ != Phase::Over) {
        const auto fights = [](const auto& fighter) { return fighter->team != kObservers; };
        if (std::ranges::count_if(fighters_, fights) > 1) return false;
        const auto last = std::ranges::find_if(fighters_, fights);
        End(last == fighters_.end() ? kNobody : (*last)->index);
        return true;
    }
    const auto plays = [this](int team) {
        return std::ranges::any_of(fighters_, [team](const auto& fighter) { return fighter->team == team; });
    };
    if (phase_ == Phase::Over || (plays(0) && (plays(1) || mode_ == kRaidMode))) return phase_ == Phase::Over;
    End(plays(0) ? 0 : plays(1) ? 1 : kNobody);
    return true;
}

// ---- coming in ----

void Match::Enter(Fighter& from, const UPDATE_ENTER_WORLD&) {
    Player& viewer = *from.player;
    SYNC_ENTER_WORLD world;
    // The key of a player depends on who looks, so the list is built for this viewer and can't be
    // sent to another.
    for (const auto& fighter : fighters_) world.RUI.push_back(fighter->player->KeyFor(viewer));
    viewer.Tell(Hub::Game, world);
    if (mode_ == kRaidMode) return;  // clients have all the rest from the list of stages
    SYNC_ENTER_MY_INFO me;
    me.charIndex = static_cast<std::int16_t>(from.index);
    me.team = static_cast<std::uint8_t>(from.team);
    me.nickName = viewer.account.name;
    viewer.Tell(Hub::Game, me);
    // The loop includes the viewer himself, who thus gets a SYNC_PLAYER_IN about himself after his
    // own info.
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

// Counts during loading alone, so the notice of somebody who joined later changes nothing. The
// phase is read again after BeginWhenLoaded, because this very notice may have begun the match,
// and then there is nobody to wait for.
void Match::EndLoading(Fighter& from, const UPDATE_LOADING_END&) {
    if (phase_ != Phase::Loading) return;
    from.isLoaded = true;
    BeginWhenLoaded();
    if (phase_ == Phase::Loading) from.player->Tell(Hub::Game, SYNC_WAIT_OTHER_PLAYER());
}

// Observers are waited for too. Call it during loading only, as it does not look at the phase
// itself.
void Match::BeginWhenLoaded() {
    if (std::ranges::all_of(fighters_, [](const auto& fighter) { return fighter->isLoaded; })) Begin();
}

void Match::Begin() { mode_ == kRaidMode ? BeginRaid() : BeginRound(); }

// ---- coming late ----

int Match::TimeLeft() const {
    // In whole seconds, rounded towards zero. Outside Playing no clock runs and ends_ may belong
    // to an earlier round, so the full time of the rules is given.
    return phase_ == Phase::Playing ? static_cast<int>(ends_ - realm_.timers.Now()) : room_.info.RO.GT;
}

// Counts decided rounds where there are rounds, and a drawn one adds nothing. Elsewhere it is the
// seconds played: with GT 600 and 450 left it is 150.
int Match::Progress() const {
    if (HasRounds()) return score_[0] + score_[1];
    return phase_ == Phase::Playing ? room_.info.RO.GT - TimeLeft() : 0;
}

// Returns 0 when joining is allowed, else the code that Join throws. With rounds it looks at how
// many wins the leading side still lacks: at GRW 7 and a score of 6 to 2 that is 1. Without
// rounds, either too little time or a score too near the goal is enough to refuse.
int Match::WhyNotJoin() const {
    const auto& rules = room_.info.RO;
    const int most = std::max(score_[0], score_[1]);
    if (phase_ == Phase::Loading) return eRtn_Room_Loading_Game;
    if (phase_ == Phase::Over) return eRtn_Room_Ended_Game;
    const bool endsSoon =
        HasRounds() ? rules.GRW - most <= GameDefine::INTRUSION_ROUND_MATCH_WIN_ROUND_LIMIT
                    : TimeLeft() < GameDefine::INTRUSION_DEATH_MATCH_GOAL_TIME_LIMIT ||
                          static_cast<float>(most) >= static_cast<float>(rules.GK) *
                                                          GameDefine::INTRUSION_DEATH_MATCH_GOAL_KILL_LIMIT;
    return endsSoon ? eRtn_Room_End_Game_Soon : 0;
}

// Made for one viewer, as the key differs between viewers. The weapon in hand is 0 when the
// current slot holds none, for instance while he has the bomb in hand.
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
    seen.PRI.PG = true;
    seen.PRI.DS = !fighter.isAlive;
    seen.PWI = fighter.weapons;
    const auto* weapon = fighter.WeaponIn(fighter.slot);
    seen.CWID = weapon ? weapon->WID : 0;
    seen.CWS = fighter.slot;
    seen.RT = GameDefine::TD_RespawnTime;
    return seen;
}

// Both refusals are thrown before Add, so a refused player leaves no trace in the match. The
// joiner finds himself among the snapshots of the answer, and everybody else is told of him
// separately.
ANS_INTRUSION_LOADING_END Match::Join(Player& player, int team) {
    if (const int why = WhyNotJoin()) throw Refusal{why};
    if (Find(player)) throw Refusal{eRtn_JoinRoom_Already_Join_User};
    const Fighter& joiner = Add(player, team);
    ANS_INTRUSION_LOADING_END answer;
    answer.GSI.ATS = score_[0];
    answer.GSI.BTS = score_[1];
    answer.GSI.TS = attackers_ == 1;
    for (const auto& fighter : fighters_) {
        answer.PSIL.push_back(Snapshot(player, *fighter));
        if (fighter.get() == &joiner) continue;
        SYNC_INTRUSION_START_PLAYER_INFO news;
        news.PSI = Snapshot(*fighter->player, joiner);
        fighter->player->Tell(Hub::Game, news);
    }
    if (mode_ == kBomb) {
        SYNC_BLASTING_MODE_STATE_INFO bomb;
        bomb.BS = isPlanted_ ? site_ : 0;
        bomb.RBT = isPlanted_ ? static_cast<int>(explodes_ - realm_.timers.Now()) : 0;
        bomb.HBCI = static_cast<std::int16_t>(carrier_);
        bomb.PX = bombPlace_.x;
        bomb.PY = bombPlace_.y;
        bomb.PZ = bombPlace_.z;
        player.Tell(Hub::Game, bomb, Connection::Weight::Ahead);
    }
    SYNC_ROUND_TIME time;
    time.roundTime = TimeLeft();
    player.Tell(Hub::Game, time);
    // With rounds he waits for the next BeginRound, which places everybody. Without them no such
    // moment comes, so he is placed after the respawn time. The timer keeps his index and not a
    // reference, which would dangle if he left meanwhile.
    if (!HasRounds() && team != kObservers)
        InThisRound(kRespawn, [this, index = joiner.index] {
            if (Fighter* fighter = At(index)) Place(*fighter);
        });
    return answer;
}

// ---- rounds ----

void Match::BeginRound() {
    // Raising the number first cuts off what InThisRound still has waiting from the round before.
    ++round_;
    phase_ = Phase::Ready;
    if (round_ == 1) began_ = realm_.timers.Now();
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
    const auto* map = realm_.facts.maps.GetItem(room_.info.MI);
    // Both counters advance together, also past a place without a weapon, so a weapon's number
    // equals its place: if place 3 is empty, the weapon of place 4 is still number 4. After 40
    // places nextDrop_ stands at 41, clear of them.
    for (int place = 1; mode_ == kLastOnes && map && place <= 40; ++place, ++nextDrop_)
        if (const int item = realm_.facts.spawns.GetInfo(map->WeaponSpawnNum, place))
            if (const auto* row = WeaponRow(item))
                dropped_[nextDrop_] = {item, row->AmmoPerMagazine, row->MaxAmmo, std::nullopt};

    isPlanted_ = false;
    workingSince_ = -1;
    carrier_ = kNobody;
    std::vector<int> possible;
    for (const auto& fighter : fighters_) fighter->isAlive = false;  // where they were counts no longer
    for (const auto& fighter : fighters_) {
        if (fighter->team == kObservers) continue;
        Place(*fighter);
        if (fighter->team == attackers_) possible.push_back(fighter->index);
    }
    if (mode_ == kBomb && !possible.empty())
        carrier_ = possible[random_.Whole(0, static_cast<int>(possible.size()))];

    SYNC_ROUND_START_READY ready;
    ready.waitingTime = static_cast<std::int16_t>(kReady);
    ready.goalKill = rules.GK;
    ready.goalTime = rules.GT;
    ready.goalRoundWin = rules.GRW;
    ready.HBCI = static_cast<std::int16_t>(carrier_);
    Tell(ready);
    // The round counts as playing from here, and ends_ is set together with the timer that calls
    // TimeIsUp. If the round is decided earlier, that timer finds another phase or round and does
    // nothing.
    InThisRound(kReady, [this] {
        if (EndIfAlone()) return;  // the others left while it loaded
        phase_ = Phase::Playing;
        Tell(SYNC_ROUND_START());
        SYNC_ROUND_TIME time;
        time.roundTime = room_.info.RO.GT;
        Tell(time);
        ends_ = realm_.timers.Now() + room_.info.RO.GT;
        InThisRound(room_.info.RO.GT, [this] { TimeIsUp(); });
    });
}

// The next start where no enemy is near, else the one that is farthest from all. Where a friend stands there
// is no room.
std::size_t Match::FarFromEnemies(const Fighter& fighter, const std::vector<StartPoint>& starts,
                                  std::size_t& next) const {
    // The distance to the nearest one that matters is capped at kFar, so a start that reaches 45
    // ends the search. With nearest enemies at 20, 45 and 45 the second start is taken and the
    // third is next. If none reaches 45, the largest distance wins, and the earlier start on a
    // tie. The list must not be empty, as its size is a divisor.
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
            const bool isEnemy = mode_ == kAll || other->team != fighter.team;
            // A friend counts just within kRoom: one at 10 is ignored, while one at 1 makes the
            // start nearly the worst.
            if (isEnemy || away < kRoom) nearest = std::min(nearest, away);
        }
        if (nearest > most) best = at, most = nearest;
    }
    // May equal the number of starts. The remainder at the top of the function wraps it round at
    // the next call.
    next = best + 1;
    return best;
}

// Brings a fighter to life at a start, both at the beginning of a round and on joining late.
// Starts of kind 0 and 1 are for the sides and 2 is for kAll. If team 1 attacks in a bomb match,
// it gets kind 0. Each kind has its own nextStart_, so one side's turns do not shift the other's.
// A map without starts leaves the message's default position.
void Match::Place(Fighter& fighter) {
    // In a bomb match the sites lie near where the defenders begin, whichever team that is.
    const int side = mode_ == kBomb ? (fighter.team == attackers_ ? 0 : 1) : fighter.team;
    const int kind = mode_ == kAll ? 2 : side;
    const auto& starts = realm_.facts.StartsOf(room_.info.MI, kind);
    SYNC_RESPAWN back;
    back.charIndex = static_cast<std::int16_t>(fighter.index);
    back.superModeTime = GameDefine::RESAWN_SUPERMODE_TIME_SEC;
    if (!starts.empty()) {
        const StartPoint& start = starts[FarFromEnemies(fighter, starts, nextStart_[kind])];
        back.vPos = glm::vec3(start.X, start.Y, start.Z);
        // A quaternion for a turn about the upright axis needs half the angle, so degrees are
        // multiplied by pi and divided by 360. A Turn of 90 gives about 0.785, and y and w both
        // become about 0.707.
        const float half = start.Turn * 3.14159265f / 360;
        back.rot.y = std::sin(half);
        back.rot.w = std::cos(half);
    }
    Put(fighter, back.vPos);
    Arm(fighter);  // what he had dropped or found is forgotten
    fighter.isAlive = true;
    fighter.health = kFullHealth;
    fighter.armour = IsArmoured(fighter) ? kFullArmour : 0;
    fighter.lastAttacker = fighter.attackerBefore = kNobody;
    // While the round is not yet running, the waiting time is added, or the protection would be
    // used up before anybody can move.
    fighter.safeUntil = realm_.timers.Now() + kSafe + (phase_ == Phase::Ready ? kReady : 0);
    Tell(back);
}

// What the clock decides depends on the mode. An unplanted bomb gives the round to the defenders,
// and kLastOnes gives it to the side with more alive, or to nobody if they are equal. In the
// remaining modes the time of the round is that of the match, so it ends here by kills or score.
void Match::TimeIsUp() {
    if (mode_ == kBomb) {
        if (!isPlanted_) EndRound(1 - attackers_, 0);  // else the bomb decides
        return;
    }
    if (mode_ == kLastOnes) {
        const int a = Living(0), b = Living(1);
        return EndRound(a == b ? kNobody : a > b ? 0 : 1, 0);
    }
    if (mode_ == kAll) return End(Best());
    End(score_[0] == score_[1] ? kNobody : score_[0] > score_[1] ? 0 : 1);
}

// A side without anybody alive has lost, as long as nothing ticks.
void Match::CheckSides() {
    if (phase_ != Phase::Playing || !HasRounds()) return;
    const int a = Living(0), b = Living(1);
    if (a > 0 && b > 0) return;
    // With the bomb planted, dead attackers have not lost yet: living defenders still have to deal
    // with it. If the defenders are dead, the attackers win at once.
    if (mode_ == kBomb && isPlanted_ && Living(1 - attackers_) > 0) return;
    // If both sides are dead, a bomb round goes to the attackers and any other to nobody.
    EndRound(a > 0 ? 0 : b > 0 ? 1 : mode_ == kBomb ? attackers_ : kNobody, 0);
}

// A winner below 0 is a draw and scores for neither side. Setting Between first silences the
// round's remaining timers.
void Match::EndRound(int winner, int how) {
    phase_ = Phase::Between;
    if (winner >= 0) ++score_[winner];
    const auto& rules = room_.info.RO;
    // Sides change once GRW - 1 rounds are scored: with GRW 7 after the sixth, at 4 to 2 as well
    // as at 6 to 0. This comes before the message is filled, so clients learn who attacks in the
    // next round.
    if (mode_ == kBomb && rules.TC && score_[0] + score_[1] == std::max(rules.GRW - 1, 1))
        attackers_ = 1 - attackers_;
    SYNC_ROUND_END end;
    end.winTeam = winner;
    end.EndType = static_cast<std::uint8_t>(how);
    end.teamAScore = score_[0];
    end.teamBScore = score_[1];
    end.ATS = static_cast<std::uint8_t>(attackers_);
    Tell(end);
    const bool isDecided = winner >= 0 && score_[winner] >= rules.GRW;
    // Uses After, since InThisRound would drop the action in this phase. The match may end during
    // the pause when players leave, hence the look at Over.
    After(kBetweenRounds, [this, isDecided, winner] {
        if (phase_ == Phase::Over) return;
        if (isDecided) return End(winner);
        BeginRound();
    });
}

// The one with most kills; without any nobody has won.
int Match::Best() const {
    // Works by Rank(), where the smaller value is better, and on a tie keeps the one who comes
    // first in the list. The result is an index and not a team, as End expects in kAll.
    const Fighter* best = nullptr;
    for (const auto& fighter : fighters_)
        if (fighter->team != kObservers && fighter->kills > 0 && (!best || fighter->Rank() < best->Rank()))
            best = fighter.get();
    return best ? best->index : kNobody;
}

// The winner is an index in kAll and a team otherwise. Nobody matches kNobody, so after a draw
// each fighter counts as not having won.
bool Match::HasWon(const Fighter& fighter, int winner) const {
    return (mode_ == kAll ? fighter.index : fighter.team) == winner;
}

// Closes the match once; later calls return at the first line. It works out each fighter's result
// and books it to his account, then sends everyone his own view of the results, and then counts
// the missions. Observers get the message but no result.
void Match::End(int winner) {
    if (phase_ == Phase::Over) return;
    phase_ = Phase::Over;
    SYNC_GAME_END end;
    end.winTeam = winner;
    end.teamAScore = score_[0];
    end.teamBScore = score_[1];
    std::map<const Player*, std::vector<QivServerCommon::LobbyProtocol::InventoryItem>> rewards, received;
    const Bonus bonus(realm_.Local());
    end.ES = bonus.events;
    // With round_ still 0, as when all but one left during loading, no time has been played and
    // the gains below are skipped.
    const double seconds = round_ > 0 ? realm_.timers.Now() - began_ : 0;
    const int minutes = static_cast<int>(seconds / 60);
    for (const auto& fighter : fighters_) {
        if (fighter->team == kObservers) continue;
        Player& player = *fighter->player;
        Account& account = player.account;
        UserGameResult& result = end.ugrl.emplace_back();
        result.nn = account.name;
        if (const auto clan = realm_.clans.Joined(account.id)) result.CN = clan->CN;
        result.T = static_cast<std::uint8_t>(fighter->team);
        result.K = fighter->kills;
        result.D = fighter->deaths;
        result.A = fighter->assists;
        result.S = fighter->Score();
        result.IV = player.isVip;
        const bool hasWon = HasWon(*fighter, winner);
        if (round_ > 0) {
            constexpr double kMostPerSecond = 5;  // two friends could end one match after another at once
            const int forTime = static_cast<int>(std::min(seconds / 7.5, 40.0));  // who gives up gets little
            // Time brings up to 40, reached after 300 seconds, a win 30, and each full 30 points
            // of score 1. A win after 600 seconds with a score of 300 gives 40 + 30 + 10 = 80. A
            // win after 4 seconds would give 30, but the limit of 5 per second leaves 20.
            const int gain = std::min(forTime + (hasWon ? 30 : 0) + fighter->Score() / 30,
                                      static_cast<int>(seconds * kMostPerSecond));
            result.GE = bonus.With(Bonus::kExperience, gain);
            result.GG = bonus.With(Bonus::kGold, gain);
        }
        // Taken before the account changes, to tell afterwards whether the gain has raised the
        // level.
        const int level = realm_.facts.LevelOf(player.Experience());
        realm_.Change(player, [&] {
            for (const Gift& gift :
                 mode_ == kRaidMode && hasWon ? RewardOfRaid(*fighter) : std::vector<Gift>()) {
                rewards[&player].push_back(Item{0, gift.item, gift.count, gift.hours}.Shown(0));
                if (const auto granted = realm_.Grant(player, gift); granted.item)
                    received[&player].push_back(granted.item->Shown(realm_.Now()));
            }
            account.counts[0] += result.GE;
            account.counts[1] += result.GG;
            auto& log = fighter->baseLog;
            const int byMode = mode_ == kBomb ? kWonBomb : mode_ == kLastOnes ? kWonLastOnes : kWonTeams;
            // Counters for won and not won lie side by side, so one further is the lost one. A
            // raid has no pair of its own and moves the general one alone.
            ++log[hasWon ? kWon : kWon + 1];
            if (mode_ != kRaidMode) ++log[hasWon ? byMode : byMode + 1];
            // The log covers this match alone, so these values are set, and then the whole log is
            // added to that of the account. DeedsOf reads the same log later and relies on the
            // minutes written here.
            log[kKills] = fighter->kills;
            log[kDeaths] = fighter->deaths;
            log[kAssists] = fighter->assists;
            log[kMinutes] = minutes;
            std::ranges::transform(account.baseLog, log, account.baseLog.begin(), std::plus());
            std::ranges::transform(account.weaponLog, fighter->weaponLog, account.weaponLog.begin(),
                                   std::plus());
        });
        result.TE = account.counts[0];
        result.TG = account.counts[1];
        result.ISLVUP = realm_.facts.LevelOf(player.Experience()) > level;
    }
    for (const auto& receiver : fighters_) {
        const Player& viewer = *receiver->player;
        SYNC_GAME_END seen = end;
        // In kAll the winner is an index, which clients would take for a team. A winner on team 1
        // is therefore told 1, and a loser on team 1 is told 0.
        if (mode_ == kAll && winner != kNobody && receiver->team != kObservers)  // clients compare teams
            seen.winTeam = HasWon(*receiver, winner) ? receiver->team : 1 - receiver->team;
        if (mode_ == kAll && winner != kNobody && receiver->team == kObservers) seen.winTeam = 0;
        seen.nrl = rewards[&viewer];
        seen.cil = received[&viewer];
        // Results were added in the order of fighters_ without observers, so the same walk finds
        // each one's entry. The list must not change between the two loops.
        std::size_t i = 0;
        for (const auto& fighter : fighters_)
            if (fighter->team != kObservers) seen.ugrl[i++].ukey = fighter->player->KeyFor(viewer);
        receiver->player->Tell(Hub::Game, seen);
    }
    for (const auto& fighter : fighters_)
        if (fighter->team != kObservers && round_ > 0)
            realm_.missions.Count(*fighter->player, DeedsOf(*fighter, HasWon(*fighter, winner)));
    // Goes through the timer and not directly, so that callers such as Leave are done with the
    // match before the room hears that it is over.
    After(0, onOver_);
}

// Must run after End has filled the log. Besides the nine fixed counts, the match itself is
// reported by its mode and, except in a raid, once more for all modes together. A team match won
// without dying thus adds three deeds twice, 15 in all.
std::vector<Deed> Match::DeedsOf(const Fighter& fighter, bool hasWon) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    const auto& log = fighter.baseLog;
    std::vector<Deed> deeds{{eKillCount, eTotalKill, fighter.kills},
                            {eKillCount, eHeadShot, log[kHeadShots]},
                            {eKillCount, eFirstKill, log[kFirstKills]},
                            {eKillCount, eDoubleKill, log[kDoubleKills]},
                            {eKillCount, eTrippleKill, log[kTripleKills]},
                            {ePlayTime, eTotalPlayTime, log[kMinutes]},
                            {eKillCount, eSubWeaponKill, fighter.killsBySlot[2]},
                            {eKillCount, eKnifeKill, fighter.killsBySlot[3]},
                            {eKillCount, eThrowKill, fighter.killsBySlot[4]}};
    if (mode_ == kRaidMode && hasWon) deeds.push_back({eAIRaidProceed, eNormalGame});
    std::vector<int> kinds{mode_};
    if (mode_ != kRaidMode) kinds.push_back(static_cast<int>(eAllGame));  // against other players
    for (const int kind : kinds) {
        deeds.push_back({eMatchGame, kind});
        deeds.push_back({hasWon ? eMatchWin : eLoseCount, kind});
        if (hasWon && fighter.deaths == 0) deeds.push_back({eNoDeathWin, kind});
    }
    return deeds;
}

// ---- what is passed on ----

void Match::Move(Fighter& from, const UPDATE_VELOCITY_ROTATION& notice) {
    // A step that Walk refuses is not passed on, so the others go on seeing him where he was.
    if (!Walk(from, notice.vPos)) return;
    const auto fill = [&](SYNC_VELOCITY_ROTATION& push) {
        push.vPos = notice.vPos;
        push.vVel = notice.vVel;
        push.rot = notice.rot;
    };
    Relay<SYNC_VELOCITY_ROTATION>(from, fill, Connection::Weight::Fleeting);
}
void Match::ChangePose(Fighter& from, const UPDATE_PLAYER_POS_STATE& notice) {
    Relay<SYNC_PLAYER_POS_STATE>(from, [&](auto& push) { push.state = notice.state; });
}
void Match::Animate(Fighter& from, const UPDATE_SYNC_GV_ANIM_TYPE& notice) {
    Relay<SYNC_SYNC_GV_ANIM_TYPE>(from, [&](auto& push) { push.animType = notice.animType; });
}
void Match::Zoom(Fighter& from, const UPDATE_USER_ZOOM_STEP& notice) {
    Relay<SYNC_USER_ZOOM_STEP>(from, [&](auto& push) { push.zoomStep = notice.zoomStep; });
}
void Match::Reload(Fighter& from, const UPDATE_RELOAD&) {
    Relay<SYNC_RELOAD>(from, [](auto&) {});
}
// This message calls its index field characterIndex, unlike the others here with charIndex, so it
// is filled by hand.
void Match::EndReload(Fighter& from, const UPDATE_RELOAD_FINISH&) {
    SYNC_RELOAD_FINISH push;
    push.characterIndex = from.index;
    Tell(push, from.player);
}

// The slot right after the weapon slots stands for the bomb and is open to its carrier alone. A
// choice of an empty slot is ignored, and the weapon in hand stays as it was.
void Match::ChangeWeapon(Fighter& from, const UPDATE_CHANGE_WEAPON_SLOT& notice) {
    const auto* weapon = from.WeaponIn(notice.slot);
    const bool isBomb = notice.slot == kWeaponSlots && from.index == carrier_;
    if (!weapon && !isBomb) return;
    from.slot = notice.slot;
    SYNC_WEAPON_INFO push;
    push.charIndex = static_cast<std::int16_t>(from.index);
    push.weaponIndex = weapon ? weapon->WID : GameDefine::C4_ITEM_CODE;
    push.WS = notice.slot;
    Tell(push);
}

// Goes to the others of his own team, not to the enemy and not back to himself.
void Match::Call(Fighter& from, const UPDATE_RADIO_MESSAGE& notice) {
    SYNC_RADIO_MESSAGE push;
    push.charIndex = static_cast<std::int16_t>(from.index);
    push.VT = notice.voiceType;
    push.VC = notice.voiceCategory;
    for (const auto& mate : fighters_)
        if (mate->team == from.team && mate.get() != &from) mate->player->Tell(Hub::Game, push);
}

}  // namespace host
