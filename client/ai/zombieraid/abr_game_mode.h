// The match mode of the older raid: players defend themselves against waves of zombies, which the AIManager
// of the map creates. No room offers it at present; PVE::PVEMode is the raid that players can choose.
#pragma once

#include <cstdint>

#include "client/match/game_mode.h"
#include "client/net/protocol/room_info.h"

class ABRGamePlayer;
namespace QivServerCommon::GameProtocol {
struct Monster_Info;
}

class ABRGameMode : public GameMode {
public:
    enum class ABRDifficult : int { Easy, Normal, Hard };

    static ABRGameMode* Current();  // null unless the current match is in this mode

    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    using GameMode::Create3rdPlayer;
    void EnterWorld() override;
    void ExitWorld() override;
    PlayerData& UpdateModeItem(const QivServerCommon::LobbyProtocol::UserEquipData& user) override;
    using GameMode::UpdateModeItem;
    void DownloadResource(const QivData::MapInfoTable::Info& map) override;
    void RegisterPacketMessages() override;

    // ---- players ----

    engine::Ref<ABRGamePlayer> LocalPlayer() const;
    void UpdateUserRank() override;
    const std::vector<Player>& GetUserRankABR() const { return UserRank; }  // sorted by score, the best first
    static bool SortUserByScore(const Player& a, const Player& b);
    int GetAllScore() const;

    // ---- attacks, supplies and deaths ----

    void SendSupply(int playerIndex, int supplyType, int specialWeaponID, int supplyIndex);
    void SendKnifeAttack(Game3rdPlayer& attacker, int attackType, int weaponItemID, int zombieUid,
                         int hitBoxType, const glm::vec3& shotDir) override;
    bool HasMonsters() const override { return true; }
    std::vector<std::int16_t> CheckAIBomb(int attacker, const WEAPONINFO& weapon,
                                          const glm::vec3& explosion) override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void OnRecevieSetDieDropItem(const DropItem&) override {}  // dead players drop no weapons

    void OnMsgSCPlayerIn(Hub& hub, const Push& push) override;

private:
    struct ZombiePushHandlers;  // unpack the server's messages, and call the functions below
    void SubscribeToZombiePushes();
    void SubscribeToPlayerPushes();
    std::vector<std::int16_t> HitZombiesWithExplosion(const WEAPONINFO& weapon, const glm::vec3& explosion);
    void StartRound(const std::vector<QivServerCommon::GameProtocol::Monster_Info>& zombies);
    void OnLifeChange(int charIdx, int value, std::int64_t itemUID);
    void OnCrateWeaponTaken(int charIndex, int type, int supplyIndex, int weaponID);
    void OnHealedOrRevived(int charIndex, int type, int newHealth, int coinsLeft);
    void OnRaidDamage(int victim, int damage);

    std::vector<Player> UserRank;
};
