#include "client/match/team_modes.h"

#include <algorithm>

#include "client/match/match_events.h"
#include "client/net/hub.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/room_info.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/mode_players.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/weapon_spawns.h"
#include "engine/scene/scene_object.h"

using namespace engine;

// ---- team match ----

void TMGameMode::AddGamePlayerComponent(SceneObject& object) { _gamePlayer = object.Add<TMGamePlayer>(); }
Owned<Game3rdPlayer> TMGameMode::Create3rdPlayer() {
    return Owned<Game3rdPlayer>(new TMGame3rdPlayer(*this));
}

// ---- deathmatch ----

void DMGameMode::AddGamePlayerComponent(SceneObject& object) { _gamePlayer = object.Add<DMGamePlayer>(); }
Owned<Game3rdPlayer> DMGameMode::Create3rdPlayer() {
    return Owned<Game3rdPlayer>(new DMGame3rdPlayer(*this));
}

bool DMGameMode::IsSameTeam(const Game3rdPlayer& a, const Game3rdPlayer& b) const {
    return a.playerIndex == b.playerIndex;
}
bool DMGameMode::IsSameTeam(const GamePlayer& a, const Game3rdPlayer& b) const {
    return a.GetPlayerIndex() == b.playerIndex;
}

void DMGameMode::UpdateUserRank() {
    _UserRank.clear();
    for (const auto& [index, player] : _3rdPlayers)
        if (player->team != Game3rdPlayer::OBSERVER_TEAM) _UserRank.push_back(player);
    std::ranges::sort(_UserRank, &SortUserScore);
}

// Lets the dead player watch the killer, or another living player.
void DMGameMode::ObserveAfterDeath(const Player& killer) {
    if (killer && !ObserveNextPlayer(killer->playerIndex)) ObserveNextPlayer();
    GameMode::ObserveAfterDeath(killer);
}

// ---- head shots only ----

void HeadShotTDGameMode::AddGamePlayerComponent(SceneObject& object) {
    _gamePlayer = object.Add<HeadShotTDGamePlayer>();
}
Owned<Game3rdPlayer> HeadShotTDGameMode::Create3rdPlayer() {
    return Owned<Game3rdPlayer>(new HeadShotTDGame3rdPlayer(*this));
}
void HeadShotTMGameMode::AddGamePlayerComponent(SceneObject& object) {
    _gamePlayer = object.Add<HeadShotTMGamePlayer>();
}
Owned<Game3rdPlayer> HeadShotTMGameMode::Create3rdPlayer() {
    return Owned<Game3rdPlayer>(new HeadShotTMGame3rdPlayer(*this));
}

// ---- elimination ----

void GameMode_Eliminate::RegisterPacketMessages() {
    GameMode::RegisterPacketMessages();
    Subscribe("SYNC_ROUND_END", [this](Hub& hub, const Push& push) { OnMsgSCRoundEnd(hub, push); });
}

GameMode::PlayerData& GameMode_Eliminate::UpdateModeItem(
    const QivServerCommon::LobbyProtocol::UserEquipData& user) {
    PlayerData& data = GameMode::UpdateModeItem(user);
    CalcItem(WEAPON_CLASS_STRIKE, data._weaponIDs);  // players start with knives only
    return data;
}

// Places the map's weapons anew. The weapons of the last round are removed first, because a round that waited
// for players can restart without having ended.
void GameMode_Eliminate::OnRecevieSetRoundStartReady(float startWaitTime) {
    GameMode::OnRecevieSetRoundStartReady(startWaitTime);
    const auto weaponSpawns = WeaponSpawns::instance();
    if (!weaponSpawns) return;
    weaponSpawns->RoundEnd();
    weaponSpawns->SpawnWeapons();
    MatchEvents::Instance().weaponSlotsChanged();
}

void GameMode_Eliminate::OnRecevieSetRoundEnd() {
    GameMode::OnRecevieSetRoundEnd();
    if (const auto weaponSpawns = WeaponSpawns::instance()) weaponSpawns->RoundEnd();
}

// A round has ended: shows the new scores and the winner. In this mode the teams never switch sides.
void GameMode_Eliminate::OnMsgSCRoundEnd(Hub&, const Push& push) {
    const auto message = QivSignalR::ReadPush<QivServerCommon::GameProtocol::SYNC_ROUND_END>(push);
    constexpr bool kTeamsSwitchSides = false;
    OnRecevieSetRoundEnd();
    RedTeamScore = message.teamAScore;
    BlueTeamScore = message.teamBScore;
    PlayRoundEndBGM(message.winTeam);
    MatchEvents::Instance().roundEnded(message.winTeam, kTeamsSwitchSides);
}

// The dead don't respawn before the next round, so the HUD changes to that of an observer.
void GameMode_Eliminate::OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponItemID,
                                         int hitBoxType) {
    GameMode::OnRecevieSetDie(charIndex, killerIndex, killWeaponItemID, hitBoxType);
    if (IsLocalPlayer(charIndex)) MatchEvents::Instance().observingStarted();
}

// The local player has joined a running match: shows the map's weapons that nobody has taken yet. Spawn
// points are numbered from 1, and a weapon's GUID is the number of its spawn point.
void GameMode_Eliminate::ApplySnapshot(const QivServerCommon::GameProtocol::GameSnapshotInfo& snapshot) {
    GameMode::ApplySnapshot(snapshot);
    const auto weaponSpawns = WeaponSpawns::instance();
    if (!weaponSpawns) return;
    if (IsRoundOver(phase)) return weaponSpawns->RoundEnd();
    weaponSpawns->SpawnWeapons();
    const std::vector<DropItem>& itemsOnGround = snapshot.ItemsOnGround();
    for (int spawnPoint = 1; spawnPoint <= weaponSpawns->SpawnPointCount(); ++spawnPoint) {
        const bool isTaken = std::ranges::count(itemsOnGround, spawnPoint, &DropItem::Uid) == 0;
        if (isTaken) DropItemElement::Remove(spawnPoint);
    }
}

void GameMode_Eliminate::ExitWorld() {
    GameMode::ExitWorld();
    if (const auto weaponSpawns = WeaponSpawns::instance()) weaponSpawns->RoundEnd();
}
