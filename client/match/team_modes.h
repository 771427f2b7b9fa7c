// Modes in which players fight each other. Each class only contains what differs from GameMode.
#pragma once

#include "client/match/game_mode.h"
#include "client/net/protocol/room_info.h"

class TMGameMode : public GameMode {
public:
    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    void ObserveAfterDeath(const Player&) override { ObserveTeammates(); }
};

// Deathmatch: everybody fights everybody. The teams that the server assigns have no meaning.
class DMGameMode : public GameMode {
public:
    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    bool IsSameTeam(const Game3rdPlayer& a, const Game3rdPlayer& b) const override;
    bool IsSameTeam(const GamePlayer& a, const Game3rdPlayer& b) const override;
    void UpdateUserRank() override;
    void ObserveAfterDeath(const Player& killer) override;
    void SendRadioMessage(int, int) override {}  // without teams, radio messages reach nobody
    bool HasTeams() const override { return false; }

    using GameMode::GetUserRank;
    const std::vector<Player>& GetUserRank() const { return _UserRank; }

private:
    std::vector<Player> _UserRank;
};

// Modes in which only head shots count. No room offers them yet, and the server has no rules for them.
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

// Elimination: rounds without respawn. Players start with knives, and find better weapons on the map.
class GameMode_Eliminate : public GameMode {
public:
    void RegisterPacketMessages() override;
    PlayerData& UpdateModeItem(const QivServerCommon::LobbyProtocol::UserEquipData& user) override;
    using GameMode::UpdateModeItem;
    void OnRecevieSetRoundStartReady(float startWaitTime) override;
    void OnRecevieSetRoundEnd() override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void ObserveAfterDeath(const Player&) override { ObserveTeammates(); }
    void ApplySnapshot(const QivServerCommon::GameProtocol::GameSnapshotInfo& snapshot) override;
    void ExitWorld() override;

private:
    void OnMsgSCRoundEnd(Hub& hub, const Push& push);
};
