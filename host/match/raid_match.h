// A raid: everybody together against the monsters of a map, stage by stage. One client, the leader's, thinks
// for the monsters; what they do to players, and players to them, is decided here.
#pragma once

#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "host/match/match.h"

namespace host {

class RaidMatch : public Match {
public:
    RaidMatch(Realm& realm, Room& room);
    void Announce() override;
    int Progress() const override;
    void Forget(Player& player) override;
    std::vector<game::PlayerLoadingInfo> Brief(Player& late) override;
    game::ANS_INTRUSION_LOADING_END Join(Player& player, int team) override;

    void GoOn(Fighter& from, const game::UPDATE_GAME_FRAME& notice);
    void Answer(Fighter& from, const game::UPDATE_PONG& notice);
    void MoveMonster(Fighter& from, const game::UPDATE_MONSTER_VELOCITY_ROTATION& notice);
    void ChangeMonster(Fighter& from, const game::UPDATE_MONSTER_CHANGE_STATE& notice);
    void MonsterStrikes(Fighter& from, const game::UPDATE_MONSTER_ATTACK_PLAYER& notice);
    void Fire(Fighter& from, const game::UPDATE_FIRE& notice) override;
    void StrikeMonsters(Fighter& from, const game::UPDATE_PLAYER_ATTACK_MONSTER& notice);
    void TakeGoods(Fighter& from, const game::UPDATE_STAGE_GET_ITEM& notice);
    game::ANS_GET_DROP_ITEM PickUp(Fighter& from, const game::REQ_GET_DROP_ITEM& asked) override;
    game::ANS_PLAYER_REVIVAL Revive(Fighter& from, const game::REQ_PLAYER_REVIVAL& asked);

private:
    struct Monster {
        const QivData::ZombieInfoTable::Info* row = nullptr;
        int health = 0, damage = 0;
        glm::vec3 place{}, goal{};             // it walks from here to there …
        double left = 0;                       // … since then
        int drop = 0;                          // the box it leaves
        std::map<int, double> strikesAgain{};  // by victim
        bool whirls = false;                   // the boss: so it is faster, and hits all around it
    };
    struct Box {
        const QivData::ConsumableInfo::Info* row = nullptr;
        glm::vec3 place{};
        bool isFull = false;
    };
    struct Stage {
        const MapTool::DataV2::StageData* data = nullptr;
        game::StageInfo info;  // as clients know it
        std::map<int, Monster> monsters;
    };

    void Begin() override;
    void Introduce(const Fighter&) override {}  // clients know everybody from the list of stages
    void HasLeft(int index) override;
    bool CanRaise() const override { return false; }
    void BroadcastDisconnect(const Fighter& fighter) override;
    void Equip(Fighter& fighter) override;
    void Heal(Fighter& fighter) const;
    void Hurt(Fighter&, Fighter&, double, int, int) override {}  // players don't hurt each other
    void Die(Fighter& victim) override;
    void CheckForWinner() override;
    bool EndsSoon() const override { return true; }
    std::optional<int> WinnerIfAlone() const override;
    std::vector<int> WinsAt() const override { return {}; }
    int ScoreForGain() const override { return kRaidScoreForGain; }
    double LosersPart() const override;
    std::vector<Gift> RewardOf(const Fighter& fighter, bool hasWon) const override;

    std::vector<const QivData::ConsumableInfo::Info*> Goods() const;
    std::vector<int> NewGuns() const;  // items

    // Everybody who takes part, by account: also who is away.
    template <class Do>
    void ForAll(const Do& act) const {
        for (const auto& fighter : fighters_) act(fighter->player->account.id, *fighter);
        for (const auto& [account, fighter] : disconnected_) act(account, *fighter);
    }
    game::SYNC_STAGE_LIST_INFO ListFor(const Player& viewer);
    game::RaidSnapshotInfo Current() const;  // all that is true now
    static game::SYNC_DIE FallOf(const Fighter& fighter);
    void OfferRevival(Fighter& fallen);
    void KeepTimeToDecide(const Fighter& fallen);
    double TellTimeToDecide(const Fighter& fallen) const;  // answers it, also what no siege cuts short
    void ComeBack(Fighter& fighter);
    void GetUp(Fighter& fighter, const Player* knows = nullptr);
    void Lead(const Fighter& fighter);
    void BeginStage();
    void CheckClock();
    void EndStage();
    double StageTime() const;
    double TimeToGetUp() const;  // while nobody stands in a siege; for ever where there is none
    bool StandsSomebody() const;
    void Recover(Fighter& fighter);
    void Rise(Fighter& fighter);
    glm::vec3 StartOf(const Fighter& fighter) const;
    glm::vec3 PlaceToReturn(const Fighter& fighter) const;
    Monster* Alive(int monster);
    glm::vec3 WhereIs(const Monster& monster) const;
    bool CanGetAt(const glm::vec3& from, const glm::vec3& victim) const;
    void Strike(int number, const glm::vec3& from, Fighter& victim);
    void Emptied(int number, Fighter& finder, std::function<void()> fill);
    bool IsOfMap(int box) const;
    bool IsFull(int box) const;
    game::SYNC_ITEM_RESPAWN Full(int box) const;
    void Refuse(const Fighter& from, int box) const;
    void BlowUpMonsters(Fighter& from, const std::vector<std::int16_t>& monsters);
    bool HurtMonster(Fighter& from, int number, int item, game::SYNC_MONSTER_DAMAGE hit);
    void KillMonster(Fighter& from, int number, Monster& monster);
    bool IsStageDone(int killed) const;

    std::vector<Stage> stages_;
    std::size_t stage_ = 0;
    double stageBegan_ = 0, emptySince_ = 0;  // its clocks stand while nobody is there
    std::map<int, Box> boxes_;
    std::set<int> opened_;  // of the map's boxes, at least once
    int kills_ = 0;         // in this stage
    int leader_ = 0;        // whose client thinks for the monsters
};

}  // namespace host
