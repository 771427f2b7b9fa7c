// The older raid: players hold a map against waves of zombies that an AIManager brings. No room starts it at
// present; the raid that is played is PVE::PVEMode.
#pragma once

#include <cstdint>

#include "client/match/game_mode.h"
#include "client/net/protocol/room_info.h"

class ABRGamePlayer;

class ABRGameMode : public GameMode {
public:
    enum class ABRDifficult : int { Easy, Normal, Hard };

    static ABRGameMode* Current();  // none outside such a raid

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
    const std::vector<Player>& GetUserRankABR() const { return UserRank; }  // the best first
    static bool SortUserByScore(const Player& a, const Player& b);
    int GetAllScore() const;

    // ---- what they do ----

    void SendSupply(int playerIndex, int supplyType, int supplyValue, int supplyIndex);
    void SendKnifeAttack(Game3rdPlayer& sender, int attackType, int weaponIndex, int hitCharIndex,
                         int hitNode, const glm::vec3& shotDir) override;
    bool HasMonsters() const override { return true; }
    std::vector<std::int16_t> CheckAIBomb(int attacker, const WEAPONINFO& wi,
                                          const glm::vec3& Expos) override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void OnRecevieSetDieDropItem(const DropItem&) override {}  // he has nothing that others could use

    void OnMsgSCPlayerIn(Hub& hub, const Push& push) override;

private:
    void OnLifeChange(int charIdx, int value, std::int64_t itemUID);
    void OnRaidSupply(int charIndex, int type, int value, int weapon);
    void OnUseSupplyItem(int charIndex, int type, int value, int coins);
    void OnRaidDamage(int victim, int damage);

    std::vector<Player> UserRank;
};
