// The modes in which people fight each other, where they differ from what all have in common.
#pragma once

#include "client/match/game_mode.h"
#include "client/net/protocol/room_info.h"

class TMGameMode : public GameMode {
public:
    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    void ObserveAfterDeath(const Player&) override { ObserveTeammates(); }
};

// Everybody for himself, whatever team the server puts him in.
class DMGameMode : public GameMode {
public:
    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    bool IsSameTeam(const Game3rdPlayer& a, const Game3rdPlayer& b) const override;
    bool IsSameTeam(const GamePlayer& a, const Game3rdPlayer& b) const override;
    void UpdateUserRank() override;
    void ObserveAfterDeath(const Player& killer) override;
    void SendRadioMessage(int, int) override {}  // there is nobody to talk to
    bool HasTeams() const override { return false; }

    using GameMode::GetUserRank;
    const std::vector<Player>& GetUserRank() const { return _UserRank; }

private:
    std::vector<Player> _UserRank;
};

// Where only heads count. No room offers them yet, and no server judges so.
class HeadShotTDGameMode : public GameMode {
public:
    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
};

class HeadShotTMGameMode : public TMGameMode {
public:
    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
};

// Rounds that begin with knives; better weapons lie in the map.
class GameMode_Eliminate : public GameMode {
public:
    void RegisterPacketMessages() override;
    PlayerData& UpdateModeItem(const QivServerCommon::LobbyProtocol::UserEquipData& user) override;
    using GameMode::UpdateModeItem;
    void OnRecevieSetRoundStartReady(float startWaitTime) override;
    void OnRecevieSetRoundEnd() override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void ObserveAfterDeath(const Player&) override { ObserveTeammates(); }
    void ApplySnapshot(const QivServerCommon::GameProtocol::GameSnapshotInfo& match) override;
    void ExitWorld() override;

private:
    void OnMsgSCRoundEnd(Hub& hub, const Push& push);
};
