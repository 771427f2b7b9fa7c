#include "host/match/bomb_match.h"

#include <glm/geometric.hpp>

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/round_protocol.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

namespace {

constexpr double kBombTicks = GameDefine::bombTime / 1000.0;
constexpr double kDefuse = GameDefine::bombDefuseTimeMSec / 1000.0;
constexpr double kPlant = GameDefine::bombSetUpTimeMSec / 1000.0;
constexpr float kAtWork = 15;  // from him to the bomb, at most

}  // namespace

// ---- rounds ----

// The sites lie near where the defenders begin, whichever team that is. A map may have starts for this mode.
int BombMatch::StartsFor(const Fighter& fighter) const {
    const int side = fighter.team == attackers_ ? 0 : 1, own = 3 + side;
    return realm_.tables.SpawnPoints(room_.info.MI, own).empty() ? side : own;
}

void BombMatch::PrepareRound() {
    isPlanted_ = isFound_ = false;
    bombPlace_.reset();
    workingSince_.clear();
    std::vector<int> possible;
    for (const auto& fighter : fighters_)
        if (fighter->team == attackers_) possible.push_back(fighter->index);
    carrier_ = possible.empty() ? kNobody : possible[random_.NextInt(0, static_cast<int>(possible.size()))];
}

void BombMatch::TimeIsUp() {
    if (!isPlanted_) EndRound(1 - attackers_, 0);  // else the bomb decides
}

void BombMatch::BroadcastTimeLeft() {
    RoundMatch::BroadcastTimeLeft();
    if (!isPlanted_) return;
    SYNC_GAME_REPLICATION_INFO bomb;
    bomb.type = eBombRemainTime;
    bomb.value1 = TimeLeft();
    Broadcast(bomb, nullptr, Connection::Delivery::Unreliable);
}

// While it ticks, the defenders may still defuse it.
void BombMatch::CheckForWinner() {
    if (!isPlanted_ || Living(1 - attackers_) == 0) RoundMatch::CheckForWinner();
}

void BombMatch::ChangeSides() {
    const auto& rules = room_.info.RO;
    if (rules.TC && score_[0] + score_[1] == std::max(rules.GRW - 1, 1)) attackers_ = 1 - attackers_;
}

// Between rounds there is none, nor in one that began without attackers.
void BombMatch::OnLateJoin(const Fighter& joiner) {
    if (phase_ == Phase::Ready && carrier_ == kNobody && !bombPlace_ && joiner.team == attackers_) {
        SYNC_GET_DROP_C4 push;
        push.CI = static_cast<std::int16_t>(carrier_ = joiner.index);
        Broadcast(push);
    }
    if ((phase_ != Phase::Ready && phase_ != Phase::Playing) || (carrier_ == kNobody && !bombPlace_)) return;
    const glm::vec3 place = bombPlace_.value_or(glm::vec3(0));
    SYNC_BLASTING_MODE_STATE_INFO bomb;
    bomb.BS = isPlanted_ ? site_ : 0;
    bomb.RBT = isPlanted_ ? TimeLeft() : 0;
    bomb.HBCI = static_cast<std::int16_t>(carrier_);
    bomb.PX = place.x;
    bomb.PY = place.y;
    bomb.PZ = place.z;
    bomb.FO = isFound_;
    joiner.player->Send(Hub::Game, bomb, Connection::Delivery::BeforeAnswer);
}

// Who dies or leaves says nothing of the bomb.
void BombMatch::OnDeathOrLeave(Fighter& fighter) {
    if (fighter.index == carrier_) {
        UPDATE_DROP_C4_POS notice;
        notice.Pos = Falling(fighter.position);
        DropBomb(fighter, notice);
    }
    if (isPlanted_) StopDefusing(fighter, {});
}

// ---- the bomb ----

void BombMatch::StartPlanting(Fighter& from, const UPDATE_START_SETUP_C4& notice) {
    if (phase_ != Phase::Playing || from.index != carrier_ || !from.isAlive) return;
    workingSince_.try_emplace(from.index, Now());  // not anew for who tries again before he hears of it
    SYNC_START_SETUP_C4 push;
    push.CI = static_cast<std::int16_t>(from.index);
    push.SI = notice.SI;
    push.ST = static_cast<float>(kPlant);
    Broadcast(push);
}

bool BombMatch::IsSite(const glm::vec3& place) const {
    constexpr glm::vec3 kBeside{4, 4, 4};
    const MapArea* const sites[] = {realm_.tables.AreaOf(room_.info.MI, 1),
                                    realm_.tables.AreaOf(room_.info.MI, 2)};
    return std::ranges::any_of(
        sites, [&](const MapArea* site) { return !site || site->Holds(place, kBeside, kBeside); });
}

void BombMatch::StopPlanting(Fighter& from, const UPDATE_CANCEL_SETUP_C4&) {
    if (from.index == carrier_) workingSince_.erase(from.index);
}

void BombMatch::EndPlanting(Fighter& from, const UPDATE_FINISH_SETUP_C4& notice) {
    if (phase_ != Phase::Playing || from.index != carrier_ || !from.isAlive || isPlanted_ ||
        glm::distance(glm::vec3(notice.Pos), from.position) > kAtWork || !IsSite(notice.Pos))
        return;
    if (!IsDone(from, kPlant, [this, notice](Fighter& still) { EndPlanting(still, notice); })) return;
    isPlanted_ = true;
    site_ = std::clamp(static_cast<int>(notice.SI), 1, 2);
    ++from.baseLog[kPlanted];
    Reward(from);
    carrier_ = kNobody;
    SYNC_FINISH_SETUP_C4 push;
    push.CI = static_cast<std::int16_t>(from.index);
    push.SI = static_cast<decltype(push.SI)>(site_);
    push.bombTime = kBombTicks;
    push.Pos = notice.Pos;
    push.Rot = notice.Rot;
    Broadcast(push);
    bombPlace_ = notice.Pos;
    EndIn(kBombTicks, [this] { Explode(); });
}

// Whoever stands there falls, also of those who win by it. Clients colour him by his side, so they hear of it
// before the sides change.
void BombMatch::Explode() {
    constexpr double kInTheMiddle = 250, kReaches = 50;
    phase_ = Phase::RoundEnded;  // the round is decided by now, and the fallen change nothing of that
    for (const auto& fighter : fighters_)
        if (realm_.tables.walls.BlastReaches(room_.info.MI, *bombPlace_, fighter->position,
                                             fighter->pose == kDucks))
            Hurt(*fighter, *fighter,
                 QivData::DamageRules::ExplosionDamage(kInTheMiddle, kReaches,
                                                       glm::distance(*bombPlace_, fighter->position)),
                 GameDefine::C4_ITEM_CODE, kBody);
    isPlanted_ = false;
    EndRound(attackers_, 1);
}

void BombMatch::StartDefusing(Fighter& from, const UPDATE_START_DEFUSE_C4& notice) {
    if (phase_ != Phase::Playing || !isPlanted_ || !from.isAlive || from.team == attackers_) return;
    const bool goesOn = !workingSince_.try_emplace(from.index, Now()).second;
    if (goesOn) return;  // clients count who works at it, and hear it until all have stopped
    SYNC_START_DEFUSE_C4 push;
    push.CI = static_cast<std::int16_t>(from.index);
    push.SI = notice.SI;
    push.defuseTime = kDefuse;
    Broadcast(push);
}

void BombMatch::StopDefusing(Fighter& from, const UPDATE_CANCEL_DEFUSE_C4&) {
    if (workingSince_.erase(from.index) > 0) Broadcast(SYNC_CANCEL_DEFUSE_C4());
}

void BombMatch::EndDefusing(Fighter& from, const UPDATE_FINISH_DEFUSE_C4& notice) {
    if (phase_ != Phase::Playing || !isPlanted_ || !from.isAlive ||
        glm::distance(*bombPlace_, from.position) > kAtWork)
        return;
    if (!IsDone(from, kDefuse, [this, notice](Fighter& still) { EndDefusing(still, notice); })) return;
    ++from.baseLog[kDefused];
    Reward(from);
    SYNC_FINISH_DEFUSE_C4 push;
    push.CI = static_cast<std::int16_t>(from.index);
    push.SI = notice.SI;
    Broadcast(push);
    isPlanted_ = false;
    EndRound(1 - attackers_, 0);
}

void BombMatch::Reward(Fighter& worker) {
    ++worker.bombs;
    Count(worker, Score, worker.Score());
}

// Whether the work at the bomb has lasted long enough, since he was there. If the line has held back its
// beginning, `later` is called as soon as it has.
bool BombMatch::IsDone(const Fighter& from, double seconds, std::function<void(Fighter& still)> later) {
    const auto begun = workingSince_.find(from.index);
    if (begun == workingSince_.end()) return false;
    const double since = begun->second, wait = std::max(since, from.stays) + seconds - Now();
    if (wait > 0.001) {
        InThisRound(wait, [this, since, index = from.index, later = std::move(later)] {
            const auto goesOn = workingSince_.find(index);
            Fighter* still = At(index);
            if (still && goesOn != workingSince_.end() && goesOn->second == since) later(*still);
        });
        return false;
    }
    workingSince_.erase(begun);
    return true;
}

void BombMatch::DropBomb(Fighter& from, const UPDATE_DROP_C4_POS& notice) {
    if (from.index != carrier_) return;
    workingSince_.erase(from.index);
    carrier_ = kNobody;
    SYNC_DROP_C4_POS push;
    push.CI = static_cast<std::int16_t>(from.index);
    const bool isNear = glm::distance(glm::vec3(notice.Pos.vP), from.position) <= kDropReach;
    push.Pos = isNear ? notice.Pos : Falling(from.position);
    bombPlace_ = push.Pos.vP;
    Broadcast(push);
}

void BombMatch::TakeBomb(Fighter& from, const UPDATE_GET_DROP_C4&) {
    if (phase_ != Phase::Playing || !bombPlace_ || isPlanted_ || !from.isAlive || from.team != attackers_ ||
        glm::distance(*bombPlace_, from.position) > kDropReach)
        return;
    carrier_ = from.index;
    bombPlace_.reset();
    SYNC_GET_DROP_C4 push;
    push.CI = static_cast<std::int16_t>(from.index);
    Broadcast(push);
}

void BombMatch::FindBomb(Fighter& from, const UPDATE_FIND_OUT_C4& notice) {
    if (!isPlanted_ || from.team == attackers_) return;
    isFound_ = true;
    SYNC_FIND_OUT_C4 push;
    push.CI = static_cast<std::int16_t>(from.index);
    push.SI = notice.SI;
    push.Pos = notice.Pos;
    push.Rot = notice.Rot;
    Broadcast(push);
}

}  // namespace host
