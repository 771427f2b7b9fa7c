#include "host/match/raid_match.h"

#include <glm/geometric.hpp>
#include <limits>
#include <set>

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/round_protocol.h"
#include "host/methods.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using MapTool::eSpawnType;
using MapTool::eStageClearCondition;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

namespace {

constexpr int kFirstNumber = 1000;  // of monsters and boxes: below are players
constexpr int kDropOfEvery = 3;     // so many monsters, one leaves something
constexpr double kBoxAgain = 30;    // seconds until a box of the map is full again
constexpr int kDecision = 60;       // seconds in which a fallen player may come back …
constexpr double kHeldBack = 15;    // … once he hears of it, over a bad line so much later
constexpr double kSafeAgain = 8;    // so long nothing hurts who has come back: monsters may stand near
constexpr double kReady = GameDefine::ROUND_START_READY_WAITING_TIME_SEC;
constexpr double kStageTakes = 15;           // seconds at least: who never misses gets through four in 64
constexpr int kConsumables = 1'000'000'000;  // their item numbers: this and that of their row

// Monsters, by the room's difficulty.
constexpr struct { double health, damage; } kLevels[] = {{1, 1}, {1.5, 2}, {2.2, 3}};

// Few players meet few monsters: each level can be won by each number of players (see app/raid_matches.cpp).
double CrowdFor(const std::vector<int>& ratio, std::size_t players) {
    return ratio.empty() ? 1 : std::clamp(ratio[std::min(players, ratio.size()) - 1], 1, 100) / 100.0;
}

enum Decision : int { kGivesUp, kPaysCoin };

glm::vec3 PlaceOf(const MapTool::SpawnPointData& point) { return {point._pos.x, point._pos.y, point._pos.z}; }

}  // namespace

// ---- stages ----

// What boxes and monsters hold.
std::vector<const QivData::ConsumableInfo::Info*> RaidMatch::Goods() const {
    std::vector<const QivData::ConsumableInfo::Info*> goods;
    for (const auto& row : realm_.tables.consumables.Infos.Info)
        if (const auto effect = ItemFuncType{row.FuncType};
            effect == ItemFuncType::HealPlayer_Absolute || effect == ItemFuncType::AllAmmoRefill)
            goods.push_back(&row);
    return goods;
}

// Those that nobody has brought.
std::vector<int> RaidMatch::NewGuns() const {
    std::set<int> carried;
    for (const Seat& seat : room_.seats) {
        const auto kit = KitOf(*seat.player);
        carried.insert(kit.BID.begin(), kit.BID.end());
    }
    std::vector<int> guns;
    for (const auto& row : realm_.tables.items.Infos.Info)
        if (const auto* gun = WeaponRow(row.ID);
            gun && IsMainWeaponSlot(eEquipSlot{gun->TargetSlot}) && !carried.contains(row.ID))
            guns.push_back(row.ID);
    return guns;
}

// Every client learns at once who and what will stand where.
RaidMatch::RaidMatch(Realm& realm, Room& room) : Match(realm, room) {
    const auto& maps = realm_.tables.raids._dataList;
    const auto map = std::ranges::find(maps, room_.info.MI, &MapTool::DataV2::MapDataElement::_mapID);
    if (map == maps.end()) return;
    const auto goods = Goods();
    std::vector<int> guns, launchers;
    for (const int item : NewGuns())
        (WeaponRow(item)->Class == WEAPON_CLASS_LAUNCHER ? launchers : guns).push_back(item);
    const int difficulty = std::clamp<int>(room_.info.RO.D, 0, std::size(kLevels) - 1);
    const auto& [tougher, harder] = kLevels[difficulty];
    const double crowd = CrowdFor(map->_ratio, room_.seats.size());

    int number = kFirstNumber;
    for (const auto& data : map->_stageDataList) {
        Stage& stage = stages_.emplace_back();
        stage.data = &data;
        stage.info.ID = static_cast<std::int16_t>(data._id);
        const auto addBox = [&](int place, const glm::vec3& where) {
            const auto* row = goods[number % goods.size()];
            stage.info.bil.push_back(
                {.UID = number, .ID = kConsumables + row->ID, .SP = static_cast<std::int16_t>(place)});
            boxes_[number] = {row, where, place >= 0};
            return number++;
        };
        // The first stage's boxes cost all of a player's points: they hold guns, every other one a launcher.
        const auto addGun = [&](int place, const glm::vec3& where) {
            const auto& rack = number % 2 == 0 || launchers.empty() ? guns : launchers;
            const int item = rack[random_.NextInt(0, static_cast<int>(rack.size()))];
            stage.info.bil.push_back({.UID = number, .ID = item, .SP = static_cast<std::int16_t>(place)});
            dropped_[number] = Lying(item, where);
            return number++;
        };
        double due = 1;  // of the monsters: the first always comes
        for (const auto& point : data._spawnPointDataList) {
            if (point._type == eSpawnType::staticItem && data._stageNumber == 0 && !guns.empty())
                stage.info.sbil.push_back(addGun(point._index, PlaceOf(point)));
            else if (point._type == eSpawnType::staticItem && !goods.empty())
                stage.info.sbil.push_back(addBox(point._index, PlaceOf(point)));
            const auto* row = point._type != eSpawnType::staticMonster || point._monsters.empty()
                                  ? nullptr
                                  : realm_.tables.monsters.GetItem(point._monsters.front());
            if (!row) continue;
            const bool comes = due >= 1;
            due += comes ? crowd - 1 : crowd;
            if (!comes) continue;
            const int monster = number++;
            const int health = static_cast<int>(row->HP * tougher * (row->isBoss ? crowd : 1));
            stage.info.mil.push_back({monster, static_cast<std::uint8_t>(row->ID),
                                      static_cast<std::int16_t>(point._index), health});
            stage.info.sml.push_back(monster);
            const int damage = static_cast<int>(row->Damage * harder);
            stage.monsters[monster] = {row, health, damage, PlaceOf(point), PlaceOf(point)};
            if (stage.monsters.size() % kDropOfEvery == 0 && !goods.empty())
                stage.monsters[monster].drop = addBox(-1, {});
            for (const auto& goal : data._stageClearCondList)
                if (goal._scc == eStageClearCondition::tagetMonsterKill && goal._vbscc == row->ID) {
                    stage.info.TGMUID = monster;
                    stage.info.TGMH = health;
                }
        }
    }
}

void RaidMatch::Announce() {
    leader_ = fighters_.front()->index;
    for (const auto& viewer : fighters_) viewer->player->Send(Hub::Game, ListFor(*viewer->player));
}

SYNC_STAGE_LIST_INFO RaidMatch::ListFor(const Player& viewer) {
    SYNC_STAGE_LIST_INFO list;
    for (const Stage& stage : stages_) list.SI.push_back(stage.info);
    list.hostIndex = leader_;
    ForAll([&](std::int64_t account, const Fighter& fighter) {
        const auto known = realm_.accounts.FindById(account);
        list.ul.push_back({Player::KeyFor(viewer, account), static_cast<std::int16_t>(fighter.index),
                           WeaponsOf(fighter), known ? known->name : ""});
    });
    return list;
}

void RaidMatch::Begin() {
    if (stages_.empty()) return End(1);
    phase_ = Phase::Ready;
    round_ = 1;
    began_ = Now();
    for (const auto& fighter : fighters_) Rise(*fighter);
    SYNC_STAGE_START_READY ready;
    ready.waitingTime = static_cast<std::int16_t>(kReady);
    ready.StartStageID = stages_[0].info.ID;
    Broadcast(ready);
    for (const auto& [account, his] : disconnected_) Broadcast(FallOf(*his));  // since it loaded
    After(kReady, [this] {
        if (phase_ != Phase::Ready) return;
        phase_ = Phase::Playing;
        Broadcast(SYNC_STAGE_START());
        BeginStage();
    });
}

int RaidMatch::Progress() const { return phase_ == Phase::Playing ? static_cast<int>(Now() - began_) : 0; }

// Lost is a raid when nobody stands, may get up again, or is on his way back to do so.
std::optional<int> RaidMatch::WinnerIfAlone() const {
    const double now = Now();
    const auto goesOn = [&](const auto& one) { return one->isAlive || one->revivalDeadline > now; };
    const auto comesBack = [&](const auto& his) {
        const Fighter& away = *his.second;
        return IsAwaited(away) &&
               (fighters_.empty() || away.health > 0 || away.revivalDeadline > away.leftAt);
    };
    return std::ranges::any_of(fighters_, goesOn) || std::ranges::any_of(disconnected_, comesBack)
               ? std::nullopt
               : std::optional(1);
}

void RaidMatch::CheckForWinner() {
    if (phase_ != Phase::Playing) return;
    if (const auto winner = WinnerIfAlone()) return End(*winner);
    if (StandsSomebody()) return;
    for (const auto& fallen : fighters_)  // in a siege all have less time now
        if (fallen->revivalDeadline > Now()) TellTimeToDecide(*fallen);
}

void RaidMatch::BeginStage() {
    kills_ = 0;
    for (const auto& fighter : fighters_) fighter->MayBeginAt(StartOf(*fighter), Now());
    stageBegan_ = emptySince_ = Now();
    CheckClock();
}

// Nobody sits out a siege in the lobby.
double RaidMatch::StageTime() const { return (fighters_.empty() ? emptySince_ : Now()) - stageBegan_; }

// Nobody outlives a siege lying down. A coin that he has paid in time may still be on its way.
void RaidMatch::CheckClock() {
    constexpr double kMoment = 0.01, kOnItsWay = 1.5, kLook = 0.5;
    if (fighters_.empty()) return;
    for (const auto& goal : stages_[stage_].data->_stageClearCondList) {
        const bool isSiege = goal._scc == eStageClearCondition::outTime;
        if (!isSiege && goal._scc != eStageClearCondition::limitTime) continue;
        const double left = goal._vbscc - StageTime();
        if (left >= kMoment) {
            EndIn(left, [this] { CheckClock(); });
            continue;
        }
        if (isSiege && StandsSomebody()) return EndStage();
        if (!isSiege || TimeToGetUp() < -kOnItsWay) return End(1);
        return InThisRound(kLook, [this] { CheckClock(); });
    }
}

// Who falls as a siege ends reads it first.
double RaidMatch::TimeToGetUp() const {
    constexpr double kReads = 5;
    for (const auto& goal : stages_[stage_].data->_stageClearCondList)
        if (goal._scc == eStageClearCondition::outTime) return goal._vbscc + kReads - StageTime();
    return std::numeric_limits<double>::infinity();
}

// Or did when his line broke, and is awaited.
bool RaidMatch::StandsSomebody() const {
    return std::ranges::any_of(fighters_, [](const auto& one) { return one->isAlive; }) ||
           std::ranges::any_of(disconnected_, [this](const auto& his) {
               return IsAwaited(*his.second) && his.second->health > 0;
           });
}

void RaidMatch::EndStage() {
    ++round_;  // its clocks stop
    const bool isLast = stage_ + 1 == stages_.size();
    if (!isLast) ++stage_;
    SYNC_STAGE_END end;
    end.NextStageID = isLast ? 0 : stages_[stage_].info.ID;
    Broadcast(end);
    if (isLast) return End(0);
    ForAll([this](std::int64_t, Fighter& fighter) { Recover(fighter); });
    BeginStage();
}

// Behind the gate he takes a breath, also if his line is broken: then he hears of it when he is back.
void RaidMatch::Recover(Fighter& fighter) {
    if (fighter.health == 0) return;
    fighter.health = kFullHealth;
    if (fighter.isAlive) Count(fighter, eUserReplicationInfoType::Health, fighter.health);
}

// In this stage; clients place their players themselves.
glm::vec3 RaidMatch::StartOf(const Fighter& fighter) const {
    for (const auto& point : stages_[stage_].data->_spawnPointDataList)
        if (point._type == eSpawnType::player && point._vbspt == fighter.index) return PlaceOf(point);
    return fighter.position;
}

void RaidMatch::Rise(Fighter& fighter) {
    fighter.isAlive = true;
    Heal(fighter);
    fighter.invulnerableUntil = Now() + GameDefine::RESAWN_SUPERMODE_TIME_SEC;
    fighter.revivalDeadline = 0;
    fighter.Teleport(StartOf(fighter), Now());
    Arm(fighter);  // clients give him back what he came with
}

// Not among the monsters that have felled him, and may still stand there, and not where a friend stands.
glm::vec3 RaidMatch::PlaceToReturn(const Fighter& fighter) const {
    constexpr float kFarEnough = 60, kBeside = 3;  // monsters need some seconds for it
    const Stage& stage = stages_[stage_];
    const auto room = [&](const glm::vec3& place) {
        float least = kFarEnough * 10;
        for (const auto& [number, monster] : stage.monsters)
            if (monster.health > 0) least = std::min(least, glm::distance(place, WhereIs(monster)));
        for (const auto& mate : fighters_)
            if (mate.get() != &fighter && mate->isAlive && glm::distance(place, mate->position) < kBeside)
                least = 0;
        return least;
    };
    glm::vec3 best = fighter.position;
    for (const auto& point : stage.data->_spawnPointDataList)
        if (room(best) < kFarEnough && point._type != eSpawnType::staticItem &&
            room(PlaceOf(point)) > room(best))
            best = PlaceOf(point);
    return best;
}

RaidMatch::Monster* RaidMatch::Alive(int monster) {
    if (phase_ != Phase::Playing) return nullptr;
    auto& here = stages_[stage_].monsters;
    const auto found = here.find(monster);
    return found == here.end() || found->second.health <= 0 ? nullptr : &found->second;
}

// It is sent on only when its victim walks away; till then it comes nearer.
glm::vec3 RaidMatch::WhereIs(const Monster& monster) const {
    const float way = glm::distance(monster.place, monster.goal);
    const double speed = monster.row->MoveSpeed * (monster.whirls ? monster.row->kWhirlSpeedFactor : 1);
    const float gone = static_cast<float>((Now() - monster.left) * speed);
    return way <= gone ? monster.goal : monster.place + (monster.goal - monster.place) * (gone / way);
}

// ---- what the leader says of monsters ----

void RaidMatch::Lead(const Fighter& fighter) {
    SYNC_CHANGE_HOST change;
    change.CI = leader_ = fighter.index;
    Broadcast(change);
}

// Monsters stand still while their leader's client does: on a phone, somebody calls him.
void RaidMatch::GoOn(Fighter& from, const UPDATE_GAME_FRAME&) {
    constexpr double kSilence = 10;
    from.lastFrame = Now();
    from.player->Send(Hub::Game, SYNC_PING(), Connection::Delivery::Unreliable);
    const Fighter* leader = At(leader_);
    if (phase_ == Phase::Playing && leader && from.lastFrame - leader->lastFrame > kSilence) Lead(from);
}

// Over a slow line he sees everything late, and is heard of late.
void RaidMatch::Answer(Fighter& from, const UPDATE_PONG&) { from.lag = Now() - from.lastFrame; }

// To him as well: his monsters wait for it.
void RaidMatch::MoveMonster(Fighter& from, const UPDATE_MONSTER_VELOCITY_ROTATION& notice) {
    Monster* monster = Alive(notice.UID);
    if (!monster || from.index != leader_) return;
    monster->place = notice.vFromPos;
    monster->goal = notice.vToPos;
    monster->left = Now();
    SYNC_MONSTER_VELOCITY_ROTATION push;
    push.UID = notice.UID;
    push.vFromPos = notice.vFromPos;
    push.vToPos = notice.vToPos;
    Broadcast(push);
}

void RaidMatch::ChangeMonster(Fighter& from, const UPDATE_MONSTER_CHANGE_STATE& notice) {
    Monster* monster = Alive(notice.UID);
    if (!monster || from.index != leader_) return;
    if (notice.State != MonsterAction::kStrike)
        monster->whirls = monster->row->isBoss && notice.State == MonsterAction::kWhirl;
    SYNC_MONSTER_CHANGE_STATE push;
    push.UID = notice.UID;
    push.State = notice.State;
    Broadcast(push, from.player);
}

// Others see a blow land later than its leader, and where they were then is heard later still: who has
// stepped back from it on his own screen isn't hurt.
void RaidMatch::MonsterStrikes(Fighter& from, const UPDATE_MONSTER_ATTACK_PLAYER& notice) {
    constexpr double kWaited = 0.1;  // its leader's client has waited a little, too
    constexpr double kLongest = 0.5;
    const Monster* monster = Alive(notice.UID);
    Fighter* victim = At(notice.VI);
    if (!monster || !victim || from.index != leader_) return;
    InThisLife(victim == &from ? 0 : std::min(victim->lag - kWaited, kLongest), *victim,
               [this, number = notice.UID, place = WhereIs(*monster)](Fighter& still) {
                   Strike(number, place, still);
               });
}

// Not through a wall. It stretches for who stands higher.
bool RaidMatch::CanGetAt(const glm::vec3& from, const glm::vec3& victim) const {
    const glm::vec3 arm(from.x, std::max(from.y, victim.y), from.z);
    return realm_.tables.walls.HasLineOfSight(room_.info.MI, arm, {&victim, 1});
}

void RaidMatch::Strike(int number, const glm::vec3& from, Fighter& victim) {
    const double now = Now();
    Monster* monster = Alive(number);
    glm::vec3 way = victim.position - from;
    way.y = 0;  // it stretches for who stands higher
    if (!monster || !victim.isAlive || now < victim.invulnerableUntil ||
        now < monster->strikesAgain[victim.index] || glm::length(way) > monster->row->MaxHitDistance() ||
        !CanGetAt(from, victim.position))
        return;
    const double pause = monster->whirls ? monster->row->kWhirlInterval : monster->row->Attack_rate;
    monster->strikesAgain[victim.index] = now + pause * 0.7;
    SYNC_MONSTER_ATTACK_PLAYER blow;
    blow.UID = number;
    blow.VI = static_cast<std::int16_t>(victim.index);
    Broadcast(blow);
    SYNC_DAMAGE hurt;
    hurt.hitNodeType = kBody;
    hurt.victimCharIndex = blow.VI;
    hurt.attackerIndex = static_cast<std::int16_t>(number);
    hurt.damage = static_cast<std::int16_t>(ApplyDamage(victim, hurt.hitNodeType, monster->damage));
    hurt.health = static_cast<std::int16_t>(victim.health);
    hurt.AC = static_cast<std::uint8_t>(victim.armour);
    Broadcast(hurt);
    Count(victim, eUserReplicationInfoType::Health, victim.health);
    if (victim.health == 0) Die(victim);
}

// ---- falling, and coming back for a coin ----

void RaidMatch::Die(Fighter& victim) {
    victim.isAlive = false;
    victim.health = 0;
    ++victim.deaths;
    OfferRevival(victim);
    Broadcast(FallOf(victim));
    Count(victim, Death, victim.deaths);
    CheckForWinner();
}

void RaidMatch::OfferRevival(Fighter& fallen) {
    const bool hasCoin = fallen.player->account.Counter(eFixedItem::Revival_coin) > 0;
    constexpr double kEnds = kDecision + kHeldBack;  // his client says so sooner
    fallen.revivalDeadline = hasCoin ? Now() + kEnds : 0;
    After(kEnds, [this] { CheckForWinner(); });
    if (hasCoin) KeepTimeToDecide(fallen);
}

// His phone may be away when he falls: then he hears late that he may decide, and counts from there.
void RaidMatch::KeepTimeToDecide(const Fighter& fallen) {
    constexpr double kPause = 2;
    After(kPause, [this, index = fallen.index, until = fallen.revivalDeadline] {
        const Fighter* still = At(index);
        if (still && still->revivalDeadline == until && TellTimeToDecide(*still) > 0)
            KeepTimeToDecide(*still);
    });
}

// While nobody stands in a siege, its end is theirs.
double RaidMatch::TellTimeToDecide(const Fighter& fallen) const {
    const double own = fallen.revivalDeadline - kHeldBack - Now(),
                 left = StandsSomebody() ? own : std::min(own, TimeToGetUp());
    SYNC_GAME_REPLICATION_INFO time;
    time.type = eRevivalRemainTime;
    time.value1 = std::max(static_cast<int>(std::ceil(left)), 0);
    fallen.player->Send(Hub::Game, time,
                        own > 0 ? Connection::Delivery::Unreliable : Connection::Delivery::Reliable);
    return own;
}

SYNC_DIE RaidMatch::FallOf(const Fighter& fighter) {
    SYNC_DIE push;
    push.charIndex = push.killerIndex = push.assistCharIndex = static_cast<std::int16_t>(fighter.index);
    push.hitNode = kBody;
    push.dp.pos = Falling(fighter.position);
    push.RDW = kDecision;
    return push;
}

ANS_PLAYER_REVIVAL RaidMatch::Revive(Fighter& from, const REQ_PLAYER_REVIVAL& asked) {
    Player& player = *from.player;
    int& coins = player.account.Counter(eFixedItem::Revival_coin);
    const bool mayReturn =
        phase_ == Phase::Playing && !from.isAlive && from.revivalDeadline > Now() && coins > 0;
    ANS_PLAYER_REVIVAL answer;
    answer.UT = asked.UT;
    if (asked.UT == kPaysCoin && mayReturn) {
        realm_.Change(player, [&] { --coins; });
        Rise(from);
        GetUp(from);
    } else if (asked.UT == kGivesUp) {
        from.revivalDeadline = 0;
        CheckForWinner();
    } else {
        answer.RS = eRtn_ShopItem_Not_Enough_Goods;
    }
    answer.RaidCoin = coins;
    return answer;
}

void RaidMatch::GetUp(Fighter& fighter, const Player* knows) {
    fighter.isAlive = true;
    fighter.invulnerableUntil = Now() + kSafeAgain;
    fighter.Teleport(PlaceToReturn(fighter), Now());
    SYNC_PLAYER_REVIVAL back;
    back.UT = kPaysCoin;  // what clients have a word for
    back.CI = static_cast<std::int16_t>(fighter.index);
    Broadcast(back, knows);
    SYNC_RESPAWN place;
    place.charIndex = back.CI;
    place.vPos = fighter.position;
    place.superModeTime = kSafeAgain;
    Broadcast(place, knows);
}

void RaidMatch::HasLeft(int index) {
    if (fighters_.empty())
        emptySince_ = Now();
    else if (index == leader_)
        Lead(*fighters_.front());
}

// ---- a broken line ----

// Clients know from the start who takes part: till he is back, he lies there.
void RaidMatch::BroadcastDisconnect(const Fighter& fighter) {
    if (fighter.isAlive) Broadcast(FallOf(fighter), fighter.player);
}

void RaidMatch::Forget(Player& player) {
    if (const auto his = disconnected_.find(player.account.id); his != disconnected_.end())
        BroadcastPlayerLeft(*his->second);
    Match::Forget(player);
}

// Who comes back has what he had, and no round more.
void RaidMatch::Equip(Fighter& fighter) {
    if (!fighter.weapons.empty()) return;
    Match::Equip(fighter);
    Heal(fighter);
}

void RaidMatch::Heal(Fighter& fighter) const {
    fighter.health = kFullHealth;
    fighter.armour = IsArmoured(fighter) ? kFullArmour : 0;
}

// His client has to learn anew who and what is there.
std::vector<PlayerLoadingInfo> RaidMatch::Brief(Player& late) {
    late.Send(Hub::Game, ListFor(late), Connection::Delivery::BeforeAnswer);
    std::vector<PlayerLoadingInfo> all;
    ForAll([&](std::int64_t account, const Fighter& fighter) {
        all.push_back({Player::KeyFor(late, account), fighter.kit.CID, fighter.kit.BID});
    });
    return all;
}

ANS_INTRUSION_LOADING_END RaidMatch::Join(Player& player, int team) {
    if (const int why = WhyNotJoin(player)) throw Refusal{why};
    if (phase_ == Phase::Ready) throw RetryLater();  // it begins in a moment
    const bool wasEmpty = fighters_.empty();
    Fighter& back = Add(player, team);
    if (wasEmpty) {
        stageBegan_ += Now() - emptySince_;
        CheckClock();
    }
    if (!At(leader_)) Lead(back);
    ComeBack(back);
    for (const int box : opened_)  // that is full again costs nothing
        if (IsOfMap(box) && IsFull(box)) player.Send(Hub::Game, Full(box));
    ANS_INTRUSION_LOADING_END answer;
    answer.GSI = Snapshot();
    answer.RSI = Current();
    answer.RSI.SMT = back.isAlive ? kSafeAgain : 0;
    answer.RSI.RDW = back.revivalDeadline > 0 ? kDecision : 0;
    answer.RSI.PB = back.hasPaidForBox;
    for (const EquipWeaponInfo& weapon : back.weapons) {
        ANS_GET_DROP_ITEM& his = answer.RSI.WL.emplace_back();
        his.ID = weapon.WID;
        his.WS = weapon.ES;
        his.CA = std::min(back.magazineAmmo[weapon.WID], back.ammo[weapon.WID]);
        his.MA = back.ammo[weapon.WID] - his.CA;
        his.MZ = weapon.MG;
    }
    return answer;
}

// Who lay there when his line broke still does.
void RaidMatch::ComeBack(Fighter& fighter) {
    constexpr double kSees = 2;  // that he lies there, before he hears that all is lost
    if (fighter.health == 0) {
        OfferRevival(fighter);
        return After(kSees, [this] { CheckForWinner(); });
    }
    GetUp(fighter, fighter.player);
    Count(fighter, eUserReplicationInfoType::Health, fighter.health);
}

RaidSnapshotInfo RaidMatch::Current() const {
    const Stage& stage = stages_[stage_];
    RaidSnapshotInfo now;
    now.SID = stage.info.ID;
    now.ST = static_cast<int>(StageTime());
    now.HI = leader_;
    now.SK = kills_;
    now.TK = score_[0];
    ForAll([&](std::int64_t, const Fighter& fighter) {
        const auto* weapon = fighter.WeaponIn(fighter.activeSlot);
        now.RL.push_back({static_cast<std::int16_t>(fighter.index),
                          static_cast<std::int16_t>(fighter.isAlive ? fighter.health : 0),
                          static_cast<std::int16_t>(fighter.kills), static_cast<std::int16_t>(fighter.deaths),
                          fighter.Score(), weapon ? weapon->WID : 0, fighter.activeSlot, fighter.position,
                          static_cast<std::uint8_t>(fighter.armour)});
    });
    for (const auto& [number, monster] : stage.monsters)
        if (monster.health > 0)
            now.ML.push_back(
                {number, monster.health,
                 static_cast<std::int16_t>(monster.whirls ? MonsterAction::kWhirl : MonsterAction::kEndWhirl),
                 WhereIs(monster), monster.goal});
    std::ranges::copy_if(stage.info.sbil, std::back_inserter(now.BL),
                         [this](int box) { return IsFull(box); });
    return now;
}

// ---- players against monsters ----

// Whom it hits comes with StrikeMonsters.
void RaidMatch::Fire(Fighter& from, const UPDATE_FIRE& notice) {
    if (IsPossible(notice) && from.isAlive) ShowFire(from, notice);
}

// One number a pellet; misses name nobody.
void RaidMatch::StrikeMonsters(Fighter& from, const UPDATE_PLAYER_ATTACK_MONSTER& notice) {
    if (phase_ != Phase::Playing) return;
    if (notice.weaponIndex == 0) return BlowUpMonsters(from, notice.ml);
    const auto* row = WeaponRow(notice.weaponIndex);
    if (!row || std::ssize(notice.ml) > std::max(row->ShotsPerAmmo, 1) || !Use(from, notice.weaponIndex))
        return;
    const auto turn = TimeShot(from, notice.weaponIndex);
    if (!turn) return;

    constexpr float kFarOff = 20;  // where a monster is follows from what its leader says
    std::map<int, SYNC_MONSTER_DAMAGE> hits;
    for (std::size_t i = 0; i < notice.ml.size(); ++i) {
        const Monster* monster = Alive(notice.ml[i]);
        const float distance = monster ? glm::distance(from.position, WhereIs(*monster)) : 0;
        if (!monster || distance > row->Range + kFarOff) continue;
        const int node = i < notice.bulletList.size() ? notice.bulletList[i].hitNodeType : kBody;
        const double damage = row->Class == WEAPON_CLASS_STRIKE ? row->MeleeDamage(from.blow, node)
                                                                : row->DamageAt(distance, node);
        auto& hit = hits[notice.ml[i]];
        hit.MD = static_cast<std::int16_t>(hit.MD + damage);
        hit.hbt.push_back(static_cast<std::uint8_t>(node));
    }
    AtShotTime(*turn, from, [=, this, item = notice.weaponIndex](Fighter& shooter) {
        for (const auto& [number, hit] : hits)
            if (HurtMonster(shooter, number, item, hit)) return;
    });
}

void RaidMatch::BlowUpMonsters(Fighter& from, const std::vector<std::int16_t>& monsters) {
    for (const std::int16_t number : monsters) {
        const Monster* monster = Alive(number);
        if (!monster) continue;
        const Projectile* grenade = from.ExplodedNear(WhereIs(*monster), number, Now());
        if (!grenade) {
            AtNextExplosion(from, number, [=, this](Fighter& still) { BlowUpMonsters(still, {number}); });
            continue;
        }
        SYNC_MONSTER_DAMAGE hit;
        hit.MD = static_cast<std::int16_t>(WeaponRow(grenade->item)->AmmoDamage);
        hit.hbt = {kBody};
        if (HurtMonster(from, number, grenade->item, hit)) return;
    }
}

// Answers whether that was the end of the stage.
bool RaidMatch::HurtMonster(Fighter& from, int number, int item, SYNC_MONSTER_DAMAGE hit) {
    Monster* monster = Alive(number);
    if (!monster) return false;
    monster->health = std::max(monster->health - hit.MD, 0);
    hit.UID = static_cast<std::int16_t>(number);
    hit.AI = static_cast<std::int16_t>(from.index);
    hit.MH = monster->health;
    hit.WID = item;
    Broadcast(hit);
    if (monster->health > 0) return false;
    KillMonster(from, number, *monster);
    if (!IsStageDone(number)) return false;
    EndStage();
    return true;
}

void RaidMatch::KillMonster(Fighter& from, int number, Monster& monster) {
    SYNC_MONSTER_DIE push;
    push.UID = number;
    push.DropItemUID = monster.drop;
    push.MDC = ++kills_;
    if (const auto box = boxes_.find(monster.drop); box != boxes_.end()) {
        push.DP = box->second.place = WhereIs(monster);
        box->second.isFull = true;
    }
    Broadcast(push);
    ++from.kills;
    Count(from, eUserReplicationInfoType::Kill, from.kills);
    Count(from, Score, from.Score());
    SYNC_GAME_REPLICATION_INFO all;
    all.value1 = ++score_[0];
    Broadcast(all);
}

bool RaidMatch::IsStageDone(int killed) const {
    const Stage& stage = stages_[stage_];
    const auto isDead = [](const auto& monster) { return monster.second.health <= 0; };
    if (std::ranges::all_of(stage.monsters, isDead)) return true;  // there is nothing left to wait for
    return std::ranges::any_of(stage.data->_stageClearCondList, [&](const auto& goal) {
        return (goal._scc == eStageClearCondition::monsterKillCount &&
                kills_ >= stage.data->RequiredKills(goal, stage.monsters.size())) ||
               (goal._scc == eStageClearCondition::tagetMonsterKill && killed == stage.info.TGMUID);
    });
}

// ---- what lies in boxes ----

void RaidMatch::TakeGoods(Fighter& from, const UPDATE_STAGE_GET_ITEM& notice) {
    const auto found = boxes_.find(notice.UID);
    if (phase_ != Phase::Playing || found == boxes_.end() || !found->second.isFull || !from.isAlive ||
        glm::distance(found->second.place, from.position) > kDropReach)
        return Refuse(from, notice.UID);
    Box& box = found->second;
    box.isFull = false;
    const auto effect = ItemFuncType{box.row->FuncType};
    const bool heals = effect == ItemFuncType::HealPlayer_Absolute;
    if (heals) from.health = std::min(from.health + box.row->FuncValue, kFullHealth);
    if (effect == ItemFuncType::AllAmmoRefill) from.RefillAmmo();
    SYNC_STAGE_GET_ITEM push;
    push.UID = notice.UID;
    push.CI = static_cast<std::int16_t>(from.index);
    push.FT = box.row->FuncType;
    push.TV = heals ? from.health : box.row->FuncValue;
    Broadcast(push);
    Emptied(notice.UID, from, [&box] { box.isFull = true; });
}

// His client waits until it knows what has become of it. What he meant may lie in the stage before.
void RaidMatch::Refuse(const Fighter& from, int box) const {
    const auto& here = stages_[stage_].info.bil;
    if (IsFull(box) && std::ranges::count(here, box, &BoxInfo::UID) > 0)
        return from.player->Send(Hub::Game, Full(box));
    SYNC_REMOVE_DROP_ITEM gone;
    gone.GUID = box;
    from.player->Send(Hub::Game, gone);
}

ANS_GET_DROP_ITEM RaidMatch::PickUp(Fighter& from, const REQ_GET_DROP_ITEM& asked) {
    const auto found = dropped_.find(asked.GUID);
    const Dropped item = found == dropped_.end() ? Dropped() : found->second;
    const ANS_GET_DROP_ITEM answer = Match::PickUp(from, asked);
    Emptied(asked.GUID, from, [this, number = asked.GUID, item] { dropped_[number] = item; });
    return answer;
}

// A box of the map is full again later; what a monster has left is gone.
void RaidMatch::Emptied(int number, Fighter& finder, std::function<void()> fill) {
    if (!IsOfMap(number)) return;
    const bool costs = opened_.insert(number).second && stages_[stage_].data->_stageNumber == 0;
    finder.hasPaidForBox = finder.hasPaidForBox || costs;
    InThisRound(kBoxAgain, [this, number, fill = std::move(fill)] {
        fill();
        if (IsOfMap(number)) Broadcast(Full(number));
    });
}

bool RaidMatch::IsOfMap(int box) const { return std::ranges::count(stages_[stage_].info.sbil, box) > 0; }
bool RaidMatch::IsFull(int box) const {
    const auto goods = boxes_.find(box);
    return goods == boxes_.end() ? dropped_.contains(box) : goods->second.isFull;
}

SYNC_ITEM_RESPAWN RaidMatch::Full(int box) const {
    SYNC_ITEM_RESPAWN again;
    again.UID = box;
    again.stageID = stages_[stage_].info.ID;
    return again;
}

// ---- its end ----

// Who gets farther gets more.
double RaidMatch::LosersPart() const {
    return stages_.empty() ? 0 : static_cast<double>(stage_) / static_cast<double>(stages_.size());
}

// By his place on the list that everybody sees at the end. Who is away isn't on it: he has his place among
// all, or several could close their games and all be the first.
std::vector<Gift> RaidMatch::RewardOf(const Fighter& fighter, bool hasWon) const {
    if (!hasWon || Lasted() < kStageTakes * static_cast<double>(stages_.size())) return {};
    std::vector<const Fighter*> list;
    for (const auto& other : fighters_) list.push_back(other.get());
    if (std::ranges::count(list, &fighter) == 0)
        for (const auto& [account, other] : disconnected_) list.push_back(other.get());
    int place = 1;
    bool isBehind = false;
    for (const Fighter* other : list) {
        isBehind = isBehind || other == &fighter;
        if (other->Rank() < fighter.Rank() || (!isBehind && other->Rank() == fighter.Rank())) ++place;
    }
    std::vector<Gift> gifts;
    for (const auto* row : realm_.tables.raidRewards.GetItem(room_.info.MI)) {
        if (row->Mode_Level != room_.info.RO.D || row->Mode_Rank != place) continue;
        if (const auto* reward = realm_.tables.rewards.GetItem(row->RewardID))
            gifts.push_back({reward->RewardItemID, reward->RewardItemCount, reward->RewardItemHour});
    }
    return gifts;
}

}  // namespace host
