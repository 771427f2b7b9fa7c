// Rounds about one bomb: a team plants it at one of two sites, the other keeps it from that or defuses it.
// The server confirms every change; what the players see follows from its pushes.
#pragma once

#include "client/match/c4_script.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/room_info.h"
#include "client/player/bomb_game_player.h"

namespace QivServerCommon::GameProtocol {
struct SYNC_BLASTING_MODE_STATE_INFO;
}

enum eBombSite : int { BOBMSITE_NONE, BOBMSITE_A, BOBMSITE_B, BOBMSITE_C };

class BombGameMode : public GameMode {
public:
    static constexpr int NOBODY = -1;
    using BombState = QivServerCommon::GameProtocol::SYNC_BLASTING_MODE_STATE_INFO;

    BombGameMode();
    ~BombGameMode() override;

    static BombGameMode* Current();  // none outside a bomb match

    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    using GameMode::Create3rdPlayer;
    void EnterWorld() override;
    void ExitWorld() override;
    void Update() override;

    PlayerData& UpdateModeItem(const QivServerCommon::LobbyProtocol::UserEquipData& user) override;
    using GameMode::UpdateModeItem;
    void DownloadResource(const QivData::MapInfoTable::Info& map) override;

    void RegisterPacketMessages() override;
    void OnMsgSCRoundStartReady(Hub& hub, const Push& push) override;
    void OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName) override;
    void OnRecevieSetPlayerIn(const std::string& uKey, int charIndex, int characterID, int team,
                              const std::string& nickName, int respawnTime,
                              const WeaponList& equipWeaponList) override;
    void OnRecevieSetRespawn(int charIndex, const glm::vec3& vPos, float superModeTime) override;
    glm::vec3 GetLookPosOnSpawn(int team, int index) const override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void OnRecevieSetGameReplicationInfo(int type, int value1, int value2) override;
    void ApplySnapshot(const QivServerCommon::GameProtocol::GameSnapshotInfo& match) override;
    void SendDropC4(Game3rdPlayer& sender, eEquipSlot nextEquipSlot, const glm::vec3& _pos,
                    const glm::vec3& _vel, const glm::quat& _rot) override;

    // ---- the bomb ----

    engine::Ref<BombGamePlayer> GetBombPlayer() const;
    int CurrentBombSite() const override { return _curBombSite; }
    void GetC4();  // asks for it: it lies at the player's feet
    bool DroppedC4ActiveSelf() const { return dropedC4 && dropedC4->IsOn(); }
    engine::Ref<engine::SceneObject> GetDroppedC4Transform() const;

    engine::Ref<C4Script> dropedC4;
    int c4HavePlayerIndex = NOBODY;          // who carries it
    eBombSite _curBombSite = BOBMSITE_NONE;  // where it ticks
    bool IsReceiveFindOutC4 = false;         // somebody has seen it there
    int currentAttackTeam = 0;

private:
    void OnGetC4(int playerIndex);
    void SetCarrier(int playerIndex);
    void UpdateC4Slot();
    void OnSetC4(const glm::vec3& pos, float BombTime, int BombSite);
    void UpdateBombTimer(float seconds);
    void OnDefuseC4();
    void OnC4Dropped(const glm::vec3& place, const glm::vec3& velocity, int thrower);
    void OnRoundEnd(int winTeam, bool exploded, int attackTeam);
    void StopBombActions();
    void ResetBomb();
    void ChangeRule();
    void ObserveAfterDeath(const Player& killer) override;

    engine::Ref<SoundObject> _c4PlacedBGM;
    double _explosionTime = 0;              // on the real-time clock
    std::unique_ptr<BombState> _bombState;  // for one who comes late: what he is shown once he is in
};
