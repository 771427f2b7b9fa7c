// The mode with a bomb: one team plants it at one of two sites, the other prevents that or defuses it. The
// server decides what happens to the bomb. The client sends requests, and shows what the server's messages
// say.
#pragma once

#include "client/match/c4_script.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/room_info.h"
#include "client/player/bomb_game_player.h"

namespace QivServerCommon::GameProtocol {
struct SYNC_BLASTING_MODE_STATE_INFO;
struct SYNC_ROUND_END;
}  // namespace QivServerCommon::GameProtocol

enum eBombSite : int { BOBMSITE_NONE, BOBMSITE_A, BOBMSITE_B, BOBMSITE_C };

class BombGameMode : public GameMode {
public:
    static constexpr int NOBODY = -1;
    using BombState = QivServerCommon::GameProtocol::SYNC_BLASTING_MODE_STATE_INFO;

    BombGameMode();
    ~BombGameMode() override;

    static BombGameMode* Current();  // null if no bomb match is running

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
    void OnRecevieSetPlayerIn(const std::string& userKey, int playerIndex, int characterItemID, int team,
                              const std::string& nickname, int respawnMilliseconds,
                              const WeaponList& weapons) override;
    void OnRecevieSetRespawn(int charIndex, const glm::vec3& position, float superModeTime) override;
    glm::vec3 GetLookPosOnSpawn(int team, int index) const override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void OnRecevieSetGameReplicationInfo(int type, int value1, int value2) override;
    void ApplySnapshot(const QivServerCommon::GameProtocol::GameSnapshotInfo& snapshot) override;
    void SendDropC4(Game3rdPlayer& sender, eEquipSlot nextEquipSlot, const glm::vec3& position,
                    const glm::vec3& velocity, const glm::quat& rotation) override;

    // ---- the bomb ----

    engine::Ref<BombGamePlayer> LocalBombPlayer() const;
    int CurrentBombSite() const override { return _curBombSite; }
    void GetC4();  // asks the server for the dropped bomb that the local player has touched
    bool DroppedC4ActiveSelf() const { return dropedC4 && dropedC4->IsOn(); }
    engine::Ref<engine::SceneObject> GetDroppedC4Transform() const;

    engine::Ref<C4Script> dropedC4;          // the bomb on the ground or planted, hidden while it is carried
    int c4HavePlayerIndex = NOBODY;          // character index of the player who carries the bomb
    eBombSite _curBombSite = BOBMSITE_NONE;  // where the bomb is planted
    bool IsReceiveFindOutC4 = false;         // the planted bomb has been seen, and the server knows it
    int currentAttackTeam = 0;               // the team that plants

private:
    struct BombPushHandlers;  // unpacks the server's messages about the bomb
    void SubscribeToCarryingPushes();
    void SubscribeToPlantingPushes();
    void OnGetC4(int playerIndex) { GiveBombTo(playerIndex); }
    void GiveBombTo(int playerIndex);
    void SetCarrier(int playerIndex);
    void UpdateC4Slot();
    void OnSetC4(const glm::vec3& position, float secondsLeft, int bombSite);
    void ShowPlantedBomb(const glm::vec3& position, float secondsLeft, eBombSite bombSite);
    void TakeBombFromCarrier();
    void StartBombTimer(float secondsLeft);
    void UpdateBombTimer(float secondsLeft);  // corrects the running timer
    void OnDefuseC4();
    void OnC4Dropped(const glm::vec3& position, const glm::vec3& velocity, int throwerIndex);
    static void OnRoundEndMessage(BombGameMode& mode,
                                  const QivServerCommon::GameProtocol::SYNC_ROUND_END& message);
    void OnRoundEnd(int winningTeam, bool hasBombExploded, int nextAttackTeam);
    void ShowExplosion() const;
    void StopBombActions();
    void ResetBomb();
    void SwitchSides(int nextAttackTeam);
    void ChangeRule() { UpdateRole(); }
    void UpdateRole();  // sets whether the local player attacks or defends
    bool IsAttacker() const;
    void ApplyBombState(const BombState& bomb);
    void ShowCarriedOrDroppedBomb(int carrierIndex, const glm::vec3& position);
    // The bomb's object. It also exists while a player carries the bomb, but is hidden then.
    const engine::Ref<C4Script>& Bomb() const { return dropedC4; }
    bool IsBombDiscovered() const { return IsReceiveFindOutC4; }
    void SetBombDiscovered(bool isDiscovered) { IsReceiveFindOutC4 = isDiscovered; }
    void ObserveAfterDeath(const Player& killer) override;

    engine::Ref<SoundObject> _c4PlacedBGM;  // music while the bomb is planted
    double _explosionTime = 0;              // when the bomb explodes, in seconds on the real-time clock

    // The bomb's state when the local player joins a running match, kept for ApplySnapshot(). The server
    // sends the other data of the match after it.
    std::unique_ptr<BombState> _bombState;
};
