// A match: who is where, who hits whom, and who wins. Clients say what they do and see; this keeps the score.
#pragma once

#include <deque>
#include <glm/vec3.hpp>
#include <set>

#include "client/net/protocol/game_protocol.h"
#include "engine/core/random.h"
#include "host/realm.h"
#include "host/room.h"

namespace host {

namespace game = QivServerCommon::GameProtocol;

enum Mode : int { kTeams = 0, kAll = 2, kBomb = 8, kLastOnes = 13 };
inline constexpr int kThrown = 6, kKnives = 7, kLaunchers = 8;  // classes of weapons
inline constexpr int kNobody = -1;
inline constexpr int kFullArmour = 100;
inline constexpr double kFuse = 12;  // the longest from throw to bang
inline constexpr float kReach = 15;  // from where a thing was dropped; it rolls

// A grenade, or whatever else goes off later.
struct Thrown {
    int item = 0;
    glm::vec3 from{};
    double when = 0;
    std::set<int> hurt;
};

// One who takes part.
struct Fighter {
    Player* player = nullptr;
    int index = 0, team = 0;
    QivServerCommon::LobbyProtocol::UserEquipData kit;
    std::vector<game::EquipWeaponInfo> weapons;
    int slot = 0;  // in his hand
    bool isLoaded = false, isAlive = false;
    int health = 0, armour = 0;
    glm::vec3 place{}, start{};                      // where he is, and where he was last put
    std::deque<std::pair<double, glm::vec3>> trail;  // since when he was where, until now
    float way = 0;                                   // how far he can have come …
    double walked = 0;                               // … since then
    double safeUntil = 0;                            // after he came back
    std::map<int, int> rounds;                       // left, by weapon
    std::map<int, double> shootsAgain;               // not before, by weapon
    std::vector<Thrown> thrown;
    int kills = 0, deaths = 0, assists = 0;
    double lastKill = -100;
    int killsInARow = 0, killsInALife = 0;
    std::array<int, kWeaponSlots> killsBySlot{};                                        // of the weapon
    std::vector<int> baseLog = std::vector<int>(24), weaponLog = std::vector<int>(15);  // what is added
    int lastAttacker = -1, attackerBefore = -1;
    double decidesUntil = 0;  // whether he gets up again
    double lastFrame = 0;     // when his client last said how far his raid is

    int Score() const { return 300 * kills + 100 * assists; }
    // Who is less stands higher on the list that everybody sees at the end.
    auto Rank() const { return std::tuple(-kills, deaths, -assists); }
    const game::EquipWeaponInfo* WeaponIn(int slot) const;
    const game::EquipWeaponInfo* Holds(int item) const;
};

// What an account's record counts, by place.
enum Record : int {
    kWon = 1,  // matches; lost ones stand behind them
    kKills = 3,
    kDeaths = 4,
    kAssists = 5,
    kHeadShots = 6,
    kDoubleKills = 7,
    kTripleKills = 8,
    kStreaks = 9,
    kFirstKills = 10,
    kPlanted = 11,
    kDefused = 12,
    kWonTeams = 15,
    kWonBomb = 17,
    kWonLastOnes = 19,
    kMinutes = 23
};

double PauseAfter(const QivData::WeaponInfo::Info& weapon);  // seconds until it can be used again

game::InGamePos Falling(const glm::vec3& place);  // straight down

class Match {
public:
    // `onOver` may destroy it.
    Match(Realm& realm, Room& room, std::function<void()> onOver);

    Fighter* Find(const Player& player);
    int WhyNotJoin() const;  // a result code, 0 if one can still come
    int Progress() const;    // rounds played, or seconds
    QivServerCommon::LobbyProtocol::UserEquipData KitOf(const Player& player) const;
    std::vector<QivServerCommon::LobbyProtocol::UserEquipData> Kits()
        const;  // in the order of the room's seats
    void Leave(Player& player);
    // With something from his pocket: heals himself, or gets a fallen mate up. Answers whether it helped.
    bool Help(Fighter& from, int index, const QivData::ConsumableInfo::Info& use);
    int HealthOf(int index) { return At(index) ? At(index)->health : 0; }

    // Somebody whose client has loaded comes into the running match.
    game::ANS_INTRUSION_LOADING_END Join(Player& player, int team);

    // ---- what clients say ----
    void Enter(Fighter& from, const game::UPDATE_ENTER_WORLD& notice);
    void EndLoading(Fighter& from, const game::UPDATE_LOADING_END& notice);
    void Move(Fighter& from, const game::UPDATE_VELOCITY_ROTATION& notice);
    void ChangePose(Fighter& from, const game::UPDATE_PLAYER_POS_STATE& notice);
    void Animate(Fighter& from, const game::UPDATE_SYNC_GV_ANIM_TYPE& notice);
    void Zoom(Fighter& from, const game::UPDATE_USER_ZOOM_STEP& notice);
    void Reload(Fighter& from, const game::UPDATE_RELOAD& notice);
    void EndReload(Fighter& from, const game::UPDATE_RELOAD_FINISH& notice);
    void ChangeWeapon(Fighter& from, const game::UPDATE_CHANGE_WEAPON_SLOT& notice);
    void Fire(Fighter& from, const game::UPDATE_FIRE& notice);
    void Stab(Fighter& from, const game::UPDATE_KNIFE_ATTACK& notice);
    void Throw(Fighter& from, const game::UPDATE_THROW_GRENADE& notice);
    void HitByGrenade(Fighter& from, const game::UPDATE_HIT_GRENADE& notice);
    void FireLauncher(Fighter& from, const game::UPDATE_FIRE_LAUNCHER& notice);
    void BlowUp(Fighter& from, const game::UPDATE_EXPLOSION_LAUNCHER& notice);
    void Fall(Fighter& from, const game::UPDATE_SUICIDE& notice);
    void Call(Fighter& from, const game::UPDATE_RADIO_MESSAGE& notice);
    void Drop(Fighter& from, const game::UPDATE_DROP_ITEM& notice);
    game::ANS_GET_DROP_ITEM PickUp(Fighter& from, const game::REQ_GET_DROP_ITEM& asked);

    void StartPlanting(Fighter& from, const game::UPDATE_START_SETUP_C4& notice);
    void StopPlanting(Fighter& from, const game::UPDATE_CANCEL_SETUP_C4& notice);
    void EndPlanting(Fighter& from, const game::UPDATE_FINISH_SETUP_C4& notice);
    void StartDefusing(Fighter& from, const game::UPDATE_START_DEFUSE_C4& notice);
    void StopDefusing(Fighter& from, const game::UPDATE_CANCEL_DEFUSE_C4& notice);
    void EndDefusing(Fighter& from, const game::UPDATE_FINISH_DEFUSE_C4& notice);
    void DropBomb(Fighter& from, const game::UPDATE_DROP_C4_POS& notice);
    void TakeBomb(Fighter& from, const game::UPDATE_GET_DROP_C4& notice);
    void FindBomb(Fighter& from, const game::UPDATE_FIND_OUT_C4& notice);

    void TellOfRaid();  // before the start, if it is one
    void GoOn(Fighter& from, const game::UPDATE_GAME_FRAME& notice);
    void MoveMonster(Fighter& from, const game::UPDATE_MONSTER_VELOCITY_ROTATION& notice);
    void ChangeMonster(Fighter& from, const game::UPDATE_MONSTER_CHANGE_STATE& notice);
    void MonsterStrikes(Fighter& from, const game::UPDATE_MONSTER_ATTACK_PLAYER& notice);
    void StrikeMonsters(Fighter& from, const game::UPDATE_PLAYER_ATTACK_MONSTER& notice);
    void TakeGoods(Fighter& from, const game::UPDATE_STAGE_GET_ITEM& notice);
    game::ANS_PLAYER_REVIVAL Revive(Fighter& from, const game::REQ_PLAYER_REVIVAL& asked);

private:
    enum class Phase { Loading, Ready, Playing, Between, Over };
    struct Dropped {
        int item = 0, magazine = 0, spare = 0;
        std::optional<glm::vec3> place;  // none: where the map has it
    };

    struct Monster {
        const QivData::ZombieInfoTable::Info* row = nullptr;
        int health = 0, damage = 0;
        glm::vec3 place{}, goal{};             // it walks from here to there …
        double left = 0;                       // … since then
        int drop = 0;                          // the box it leaves
        std::map<int, double> strikesAgain{};  // by victim
    };
    struct Box {
        const QivData::ConsumableInfo::Info* row = nullptr;
        glm::vec3 place{};
        bool isFull = false;
    };
    struct RaidStage {
        const MapTool::DataV2::StageData* data = nullptr;
        game::StageInfo info;  // as clients know it
        std::map<int, Monster> monsters;
    };
    struct Raid {
        std::vector<RaidStage> stages;
        std::size_t stage = 0;
        std::map<int, Box> boxes;
        int kills = 0;   // in this stage
        int leader = 0;  // whose client thinks for the monsters
    };

    bool HasRounds() const { return mode_ == kBomb || mode_ == kLastOnes; }
    Fighter& Add(Player& player, int team);
    game::PlayerSnapshotInfo Snapshot(const Player& viewer, const Fighter& fighter) const;
    int TimeLeft() const;
    template <engine::HasFields Push>
    void Tell(const Push& push, const Player* sender = nullptr,
              Connection::Weight weight = Connection::Weight::Kept) {
        const std::string json = engine::ToJson(push);
        for (const auto& fighter : fighters_)
            if (fighter->player != sender)
                fighter->player->Tell(Hub::Game, Push::Fields().name, json, weight);
    }
    void After(double seconds, std::function<void()> action);  // not if the match is over by then
    void InThisRound(double seconds, std::function<void()> action);
    Fighter* At(int index);
    int Living(int team) const;
    std::vector<game::EquipWeaponInfo> WeaponsOf(const Fighter& fighter) const;
    const QivData::WeaponInfo::Info* WeaponRow(int item) const;

    void BeginWhenLoaded();
    void Begin();
    void BeginRound();
    bool EndIfAlone();
    bool HasWon(const Fighter& fighter, int winner) const;
    int Best() const;
    void Place(Fighter& fighter);
    std::size_t FarFromEnemies(const Fighter& fighter, const std::vector<StartPoint>& starts,
                               std::size_t& next) const;
    void EndRound(int winner, int how);
    void CheckSides();
    void TimeIsUp();

    // ---- what can be true ----
    void Arm(Fighter& fighter);
    void Load(Fighter& fighter);
    void Put(Fighter& fighter, const glm::vec3& place);
    bool Walk(Fighter& fighter, const glm::vec3& place);
    float Gap(const glm::vec3& from, const Fighter& victim) const;
    const QivData::WeaponInfo::Info* Use(Fighter& from, int item);
    void InTurn(Fighter& from, int item, std::function<void(Fighter& from)> shoot);
    void Launch(Fighter& from, int item);
    const Thrown* Exploded(Fighter& from, int item, const glm::vec3& place, int victim);

    void End(int winner);  // a team, or the number of a player who fights for himself
    std::vector<Deed> DeedsOf(const Fighter& fighter, bool hasWon) const;

    void HurtByBlast(Fighter& from, int item, const glm::vec3& place, int index);
    const QivData::CostumeTable::Info* ArmourOf(const Fighter& fighter, int slot) const;
    bool IsArmoured(const Fighter& fighter) const;
    double TakenByArmour(const Fighter& victim, int node, double damage) const;
    int Wound(Fighter& victim, int node, double damage) const;
    void Hurt(Fighter& victim, Fighter& attacker, double damage, int weapon, int node);
    void Kill(Fighter& victim, Fighter& attacker, int weapon, int node);
    void Count(const Fighter& fighter, QivServerCommon::GameProtocol::eUserReplicationInfoType what,
               int value);
    void Remember(Fighter& attacker, int node);
    void LoseBomb(Fighter& carrier);
    bool IsDone(const Fighter& from, double seconds, std::function<void(Fighter& still)> later);

    void PrepareRaid();
    void Lead(const Fighter& fighter);
    void BeginRaid();
    void BeginStage();
    void EndStage();
    void Rise(Fighter& fighter);
    glm::vec3 StartOf(const Fighter& fighter) const;
    glm::vec3 PlaceToReturn(const Fighter& fighter) const;
    Monster* Alive(int monster);
    glm::vec3 WhereIs(const Monster& monster) const;
    void Strike(int number, Monster& monster, Fighter& victim);
    void FallInRaid(Fighter& victim);
    void EndIfFallen();
    void FillAgain(int number, std::function<void()> fill);
    void BlowUpMonsters(Fighter& from, const std::vector<std::int16_t>& monsters);
    bool HurtMonster(Fighter& from, int number, int item, game::SYNC_MONSTER_DAMAGE hit);
    void KillMonster(Fighter& from, int number, Monster& monster);
    bool IsStageDone(int killed) const;
    std::vector<Gift> RewardOfRaid(const Fighter& fighter) const;

    template <class Push, class Fill>
    void Relay(Fighter& from, const Fill& fill, Connection::Weight weight = Connection::Weight::Kept) {
        Push push;
        push.charIndex = static_cast<std::int16_t>(from.index);
        fill(push);
        Tell(push, from.player, weight);
    }

    Realm& realm_;
    Room& room_;
    const std::function<void()> onOver_;
    const int mode_;
    std::shared_ptr<bool> alive_ = std::make_shared<bool>(true);
    engine::Random random_;

    std::vector<std::unique_ptr<Fighter>> fighters_;
    Phase phase_ = Phase::Loading;
    int round_ = 0;
    int score_[2] = {};
    int attackers_ = 0;  // the team that plants
    double began_ = 0;   // the first round
    double ends_ = 0;    // this round's time
    glm::vec3 bombPlace_{};
    bool isFirstKill_ = true;
    std::size_t nextStart_[3] = {};
    std::map<int, Dropped> dropped_;  // by number
    int nextDrop_ = 1;

    int carrier_ = -1;  // of the bomb
    bool isPlanted_ = false;
    int site_ = 0;  // where
    double explodes_ = 0;
    double workingSince_ = -1;  // to plant or defuse it; below 0: nobody does
    int defuser_ = -1;

    Raid raid_;
};

}  // namespace host
