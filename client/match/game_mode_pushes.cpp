// Messages from the server about players, weapons and items on the ground. Each is parsed here, then passed
// to a function that modes can override.
#include <array>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/events/mission_ui.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/ingame_loader.h"
#include "client/match/match_events.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/game_player.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/social/chat/chatting_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/breakables.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/qiv_world.h"
#include "client/world/map/rocket.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::BaseProtocol::SYNC_MISSION_DATA;
using QivSignalR::eHubType;
using QivSignalR::Manager;
using Cameras = GameCameraManager;

namespace {

constexpr int kPlayerLeft = 110672;     // "{0} has left the match."
constexpr int kOpponentsLeft = 110673;  // "Your opponents have left the match."
constexpr int kFullHealth = 100, kFullArmour = 100;
constexpr bool kTakesInHand = true;                // OnRecevieSetWeaponInfo(): the player holds the weapon
constexpr const char* kUninitialisedKey = "none";  // Game3rdPlayer::ukey before Init()

std::vector<glm::vec3> ToVectors(const std::vector<QivServerCommon::BaseProtocol::float3>& list) {
    return {list.begin(), list.end()};
}

// Whether any of the costumes protects against damage. Caps, for example, don't.
bool WearsArmour(const std::map<eEquipSlot, int>& costumeIdBySlot) {
    return std::ranges::any_of(costumeIdBySlot, [](const auto& entry) {
        const auto* costume = QivData::GameData::FindCostume(entry.second);
        return costume && costume->FuncType == static_cast<int>(ItemFuncType::ReduceDamageByShiled);
    });
}

}  // namespace

// ---- which message goes where ----

void GameMode::Subscribe(const std::string& messageName, std::function<void(Hub&, const Push&)> handler) {
    if (!_subscriptionOwner) _subscriptionOwner = Owned<Object>(new Object);
    Manager::OnSyncAdd(eHubType::game, messageName, {_subscriptionOwner.get(), std::move(handler)});
}

void GameMode::Subscribe(const std::string& messageName, void (GameMode::*handler)(Hub&, const Push&)) {
    Subscribe(messageName, [this, handler](Hub& hub, const Push& push) { (this->*handler)(hub, push); });
}

// The handlers of messages that modes have in common. Each unpacks its message, and most pass the values to a
// function that modes can override. Some also notify the camera manager: if the player is watched in first
// person, the first-person arms show the action.
struct GameMode::PushHandlers {
    // A team's score has changed, or the time that is left for the bomb or for a revival.
    static void OnMatchValueChanged(GameMode& mode, const SYNC_GAME_REPLICATION_INFO& message) {
        const int valueType = message.type;  // an eGameReplicationType
        mode.OnRecevieSetGameReplicationInfo(valueType, message.value1, message.value2);
    }

    static void OnPlayerLeft(GameMode& mode, const SYNC_PLAYER_OUT& message) {
        const int leavingPlayerIndex = message.charIndex;
        mode.OnRecevieSetPlayerOut(leavingPlayerIndex);
    }

    static void OnPlayerMoved(GameMode& mode, const SYNC_VELOCITY_ROTATION& message) {
        const glm::vec3 position = message.vPos, velocity = message.vVel;
        const glm::quat viewRotation = message.rot;
        mode.OnRecevieSetSyncPack(message.charIndex, position, velocity, viewRotation);
    }

    static void OnPlayerSpawned(GameMode& mode, const SYNC_RESPAWN& message) {
        const glm::vec3 spawnPoint = message.vPos;
        const float invulnerableSeconds = message.superModeTime;
        mode.OnRecevieSetRespawn(message.charIndex, spawnPoint, invulnerableSeconds);
    }

    static void OnAnimationStarted(GameMode& mode, const SYNC_SYNC_GV_ANIM_TYPE& message) {
        const int playerIndex = message.charIndex, animation = message.animType;
        Cameras::Instance().OnAnimSync(playerIndex, animation);
        mode.OnRecevieSetGVSync(playerIndex, animation);
    }

    static void OnShotFired(GameMode& mode, const SYNC_FIRE& message) {
        const int shooterIndex = message.charIndex, weaponItemID = message.weaponIndex;
        const auto bulletDirections = ToVectors(message.shotDirList);
        Cameras::Instance().OnFire(shooterIndex, bulletDirections);
        mode.OnRecevieSetFire(shooterIndex, weaponItemID, bulletDirections);
    }

    // The camera manager isn't notified here. For the thrower's first-person view, there is a separate
    // message with the animation, see OnAnimationStarted().
    static void OnGrenadeThrown(GameMode& mode, const SYNC_THROW_GRENADE& message) {
        const int throwerIndex = message.charIndex, weaponItemID = message.weaponIndex;
        const glm::vec3 position = message.shotPos, velocity = message.shotVel;
        mode.OnRecevieSetThrowGrenade(throwerIndex, weaponItemID, position, velocity);
    }

    // A player has fired a rocket. The camera manager only shows the firing weapon and no bullets, because
    // the rocket is an object that all cameras see.
    static void OnRocketFired(GameMode& mode, const SYNC_FIRE_LAUNCHER& message) {
        const int shooterIndex = message.ShooterIndex(), weaponItemID = message.WeaponId();
        const glm::vec3 start = message.Start(), target = message.Target();
        Cameras::Instance().OnFire(shooterIndex, {});
        mode.OnRecevieSetFireLauncher(shooterIndex, weaponItemID, start, target);
    }

    // A player's rocket has exploded. That of the local player has been shown already.
    static void OnRocketExploded(GameMode& mode, const SYNC_EXPLOSION_LAUNCHER& message) {
        const int shooterIndex = message.ShooterIndex();
        const glm::vec3 explosionPoint = message.Position();
        if (mode.IsLocalPlayer(shooterIndex)) return;
        const std::vector<int> shooterIndices{shooterIndex};  // the function takes several
        mode.OnRecevieSetExplosionLauncher(shooterIndices, explosionPoint);
    }

    static void OnPlayerHit(GameMode& mode, const SYNC_DAMAGE& message) {
        const int weaponItemID = message.WeaponId(), hitBoxType = message.hitNodeType;
        const int newHealth = message.health, newArmour = message.Armour();
        mode.OnRecevieSetDamage(message.victimCharIndex, message.attackerIndex, message.damage, hitBoxType,
                                newHealth, weaponItemID, newArmour);
    }

    static void OnWeaponTakenInHand(GameMode& mode, const SYNC_WEAPON_INFO& message) {
        const int playerIndex = message.charIndex, weaponItemID = message.weaponIndex, slot = message.Slot();
        Cameras::Instance().OnChangeWeapon(playerIndex, weaponItemID);
        mode.OnRecevieSetWeaponInfo(playerIndex, weaponItemID, slot, kTakesInHand);
    }

    // A player has dropped a weapon, and takes the one of another slot in hand.
    static void OnWeaponDropped(GameMode& mode, const SYNC_DROP_ITEM& message) {
        const int playerIndex = message.charIndex, droppedFromSlot = message.DroppedSlot();
        const int nextWeaponItemID = message.NewWeaponId(), nextSlot = message.NewSlot();
        mode.OnRecevieSetDropItem(playerIndex, droppedFromSlot, message.DroppedWeapon());
        Cameras::Instance().OnChangeWeapon(playerIndex, nextWeaponItemID);
        mode.OnRecevieSetWeaponInfo(playerIndex, nextWeaponItemID, nextSlot, kTakesInHand);
        MatchEvents::Instance().weaponSlotsChanged();
    }

    static void OnObjectBroken(GameMode&, const SYNC_BREAK_OBJECT& message) {
        if (const auto object = QivBreakableObject::FindIntact(message.ObjectNumber())) object->Breake();
    }

    static void OnObjectUsed(GameMode&, const SYNC_USE_OBJECT& message) {
        if (const auto world = QivWorld::instance())
            world->DoInteractionEvent(message.ObjectNumber(), message.State());
    }

    // The server has sent the user keys of all players. Now the players' objects can be created.
    static void OnPlayersKnown(GameMode& mode, const SYNC_ENTER_WORLD& message) {
        mode.OnRecevieSetEnterWorld(message.PlayerKeys());
    }

    // The server has given the local player an index and a team.
    static void OnLocalPlayerAssigned(GameMode& mode, const SYNC_ENTER_MY_INFO& message) {
        const int localPlayerIndex = message.charIndex, team = message.team;
        mode.OnRecevieSetEnterMyInfo(localPlayerIndex, team, message.nickName);
    }

    static void OnPlayerJoinedLate(GameMode& mode, const SYNC_INTRUSION_START_PLAYER_INFO& message) {
        mode.OnPlayerJoinedLate(message);
    }

    // The camera manager isn't notified here. For the attacker's first-person view, there is a separate
    // message with the animation, see OnAnimationStarted().
    static void OnKnifeAttack(GameMode& mode, const SYNC_KNIFE_ATTACK& message) {
        const int weaponItemID = message.weaponIndex;
        mode.OnRecevieSetKnifeAttack(message.charIndex, message.attackType, weaponItemID);
    }

    static void OnReloadStarted(GameMode& mode, const SYNC_RELOAD& message) {
        Cameras::Instance().OnReload(message.charIndex);
        mode.OnRecevieSetReload(message.charIndex);
    }

    static void OnReloadFinished(GameMode& mode, const SYNC_RELOAD_FINISH& message) {
        Cameras::Instance().OnReloadFinish(message.characterIndex);
        if (mode.IsLocalPlayer(message.characterIndex)) mode._gamePlayer->OnMessageReloadFinish();
    }

    static void OnPoseChanged(GameMode& mode, const SYNC_PLAYER_POS_STATE& message) {
        const int playerIndex = message.charIndex, pose = message.state;  // standing, crouching …
        Cameras::Instance().OnPoseStateChange(playerIndex, pose);
        mode.OnRecevieSetPlayerPoseState(playerIndex, pose);
    }

    static void OnVoicePlayed(GameMode& mode, const SYNC_PLAYER_VOICE& message) {
        const int speakerIndex = message.charIndex;
        if (mode.IsLocalPlayer(speakerIndex)) return;
        mode.PlayVoiceSound(speakerIndex, static_cast<PlayerVoiceType>(message.VoiceType));
    }

    static void OnZoomChanged(GameMode& mode, const SYNC_USER_ZOOM_STEP& message) {
        Cameras::Instance().OnChangeZoom(message.charIndex, message.zoomStep);
        mode.OnRecevieSetUserZoomStep(message.charIndex, message.zoomStep);
    }

    static void OnRoundStarted(GameMode& mode, const SYNC_ROUND_START&) { mode.OnRecevieSetRoundStart(); }

    // The match waits for more players. While this client loads, the phase stays Loading, because
    // OnMsgSCForcedExitWorld() sees by it whether the player can still join late or has to leave.
    static void OnWaitingForPlayers(GameMode& mode, const SYNC_WAIT_OTHER_PLAYER&) {
        if (mode.phase != Phase::Loading) mode.phase = Phase::Waiting;
    }

    static void OnScoresReceived(GameMode& mode, const SYNC_GAME_REPLICATION_INFO_ALL& message) {
        const int redScore = message.blScore, blueScore = message.grScore;
        mode.OnRecevieSetGameReplicationInfoAll(redScore, blueScore);
    }
};

// Subscribes to the server's messages that all modes have in common, raids included.
void GameMode::SubscribeToCommonPushes() {
    SubscribeToLastingPushes();
    SubscribeToMovementPushes();
    SubscribeToShotPushes();
    SubscribeToDamagePushes();
    SubscribeToItemPushes();
    Listen("SYNC_GAME_REPLICATION_INFO", &PushHandlers::OnMatchValueChanged);
    Subscribe("SYNC_USER_REPLICATION_INFO", &GameMode::OnMsgSCReplicationInfo);  // a player's statistics
    Listen("SYNC_GAME_END", &GameMode::OnGameEndMessage);
    Subscribe("SYNC_FORCED_EXIT_WORLD", &GameMode::OnMsgSCForcedExitWorld);
}

// Subscribes to messages that also matter after the match: missions, a second login of the same user, and the
// ping. Each match adds these handlers again, because all handlers are removed when a match begins.
void GameMode::SubscribeToLastingPushes() {
    Manager::OnSyncAdd(eHubType::game, "SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA);
    Manager::OnSyncAdd(eHubType::game, "SYNC_DUPLICATE_GAME", &QivClient::FUNC_SYNC_DUPLICATE_GAME);
    Manager::OnSyncAdd(eHubType::game, "SYNC_PING", &QivClient::FUNC_SYNC_PING);
}

// Subscribes to messages about players who move, spawn and leave.
void GameMode::SubscribeToMovementPushes() {
    Listen("SYNC_PLAYER_OUT", &PushHandlers::OnPlayerLeft);
    Listen("SYNC_VELOCITY_ROTATION", &PushHandlers::OnPlayerMoved);
    Listen("SYNC_RESPAWN", &PushHandlers::OnPlayerSpawned);
    Listen("SYNC_SYNC_GV_ANIM_TYPE", &PushHandlers::OnAnimationStarted);
}

// Subscribes to messages about shots, grenades and rockets.
void GameMode::SubscribeToShotPushes() {
    Listen("SYNC_FIRE", &PushHandlers::OnShotFired);
    Listen("SYNC_THROW_GRENADE", &PushHandlers::OnGrenadeThrown);
    Listen("SYNC_FIRE_LAUNCHER", &PushHandlers::OnRocketFired);
    Listen("SYNC_EXPLOSION_LAUNCHER", &PushHandlers::OnRocketExploded);
}

void GameMode::SubscribeToDamagePushes() {
    Listen("SYNC_DAMAGE", &PushHandlers::OnPlayerHit);
    Subscribe("SYNC_DIE", &GameMode::OnMsgSCDie);
}

// Subscribes to messages about weapons in the players' hands and on the ground, and about objects of the map
// that players break or use, like doors. The map numbers these objects.
void GameMode::SubscribeToItemPushes() {
    Listen("SYNC_WEAPON_INFO", &PushHandlers::OnWeaponTakenInHand);
    Listen("SYNC_DROP_ITEM", &PushHandlers::OnWeaponDropped);
    Subscribe("SYNC_REMOVE_DROP_ITEM", &GameMode::OnSYNC_REMOVE_DROP_ITEM);
    Listen("SYNC_BREAK_OBJECT", &PushHandlers::OnObjectBroken);
    Listen("SYNC_USE_OBJECT", &PushHandlers::OnObjectUsed);
}

// Subscribes to all messages of a match with rounds. The handlers of the waiting room are removed first; the
// lobby adds them again.
void GameMode::RegisterPacketMessages() {
    Manager::OffAll(eHubType::game);
    SubscribeToCommonPushes();
    SubscribeToPlayerPushes();
    SubscribeToPlayerActionPushes();
    SubscribeToRoundPushes();
}

// Subscribes to messages about players who join at the start or late, and about their equipment and scores.
void GameMode::SubscribeToPlayerPushes() {
    Listen("SYNC_ENTER_WORLD", &PushHandlers::OnPlayersKnown);
    Listen("SYNC_ENTER_MY_INFO", &PushHandlers::OnLocalPlayerAssigned);
    Subscribe("SYNC_PLAYER_IN", &GameMode::OnMsgSCPlayerIn);
    Listen("SYNC_INTRUSION_START_PLAYER_INFO", &PushHandlers::OnPlayerJoinedLate);
    Subscribe("SYNC_SACK_INFO_ALL", &GameMode::OnMsgSCAllSackInfo);  // ignored
    // The server's name for this message has no underscore in REPLICATIONINFO, unlike the message's type.
    Subscribe("SYNC_USER_REPLICATIONINFO_ALL", &GameMode::OnMsgSCReplicationInfoAll);
}

// Subscribes to messages about what players do, apart from moving and shooting.
void GameMode::SubscribeToPlayerActionPushes() {
    Listen("SYNC_KNIFE_ATTACK", &PushHandlers::OnKnifeAttack);
    Listen("SYNC_RELOAD", &PushHandlers::OnReloadStarted);
    Listen("SYNC_RELOAD_FINISH", &PushHandlers::OnReloadFinished);
    Listen("SYNC_PLAYER_POS_STATE", &PushHandlers::OnPoseChanged);
    Listen("SYNC_PLAYER_VOICE", &PushHandlers::OnVoicePlayed);
    Listen("SYNC_USER_ZOOM_STEP", &PushHandlers::OnZoomChanged);
}

// Subscribes to messages about the phase of the match and the teams' scores.
void GameMode::SubscribeToRoundPushes() {
    Subscribe("SYNC_ROUND_START_READY", &GameMode::OnMsgSCRoundStartReady);
    Listen("SYNC_ROUND_START", &PushHandlers::OnRoundStarted);
    Listen("SYNC_WAIT_OTHER_PLAYER", &PushHandlers::OnWaitingForPlayers);
    Listen("SYNC_GAME_REPLICATION_INFO_ALL", &PushHandlers::OnScoresReceived);
}

// The match is over: keeps the result for the screen that shows it.
void GameMode::OnGameEndMessage(GameMode& mode, const SYNC_GAME_END& message) {
    LastMatchResult() = std::make_unique<SYNC_GAME_END>(message);
    mode.OnRecevieSetRoundEnd();
    mode.phase = Phase::Over;
    mode.OnReceiveGameEnd(message.winTeam);
    constexpr int kMessageSeconds = 4;
    if (!mode.HasMonsters() && !mode.HasOpponents())
        MessageManager::AddMessage(kOpponentsLeft, kMessageSeconds);
    MissionUI::GameEndSync(mode.gameModeIndex);
}

// The server has removed the local player from the match. If this client is still loading the match, the
// match has begun without the local player, who then joins it like a late joiner.
void GameMode::OnMsgSCForcedExitWorld(Hub&, const Push&) {
    const auto client = Define::QivClient();
    if (phase != Phase::Loading) return client->EndSession("", text_id::kAwayTooLong);
    if (IsJoiningRunningMatch()) return;
    // Makes IsJoiningRunningMatch() true.
    GameRoom::ans_intrusion_start() = std::make_unique<GameRoom::IntrusionStart>();
    const bool isMapLoaded = client->UserSceneStays == QivClient::eGame;
    if (isMapLoaded) SendIntrusionLoadingEnd();  // asks for the match's present state
}

// ---- players who join and leave ----

void GameMode::OnMsgSCAllSackInfo(Hub&, const Push&) {}

void GameMode::OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName) {
    if (_gamePlayer)
        _gamePlayer->EnterMyInfo(static_cast<std::int16_t>(charIndex), static_cast<std::uint8_t>(team),
                                 nickName);
}

namespace {

// Makes a PlayerSnapshotInfo for a player who joins at the start of the match. All players are dead until the
// first round begins.
PlayerSnapshotInfo SnapshotOfNewPlayer(const SYNC_PLAYER_IN& message, int characterItemID) {
    PlayerSnapshotInfo player;
    player.UKey = message.UKey;  // user key
    player.SetPlayerIndex(message.charIndex);
    player.SetCharacter(characterItemID);
    player.SetTeam(message.team);
    player.SetNickname(message.nickName);
    player.SetRespawnTime(message.respawnTime);
    player.SetWeapons(message.equipWeaponInfos);
    player.Stats().SetDead(true);
    return player;
}

// Downloads a player's weapons, which can include some that the player has found during the match.
void DownloadWeapons(const GameMode::WeaponList& weapons) {
    for (const auto& weapon : weapons) IngameLoader::Instance().DownloadDuringMatch(weapon.WeaponId());
}

}  // namespace

// A player joins at the start of the match. The server announces late joiners with a PlayerSnapshotInfo,
// which has their score, health, weapon and position. This message is converted to one, so that
// AddPlayerFromSnapshot() can add all players.
void GameMode::OnMsgSCPlayerIn(Hub&, const Push& push) {
    const auto message = QivSignalR::ReadPush<SYNC_PLAYER_IN>(push);
    const int characterItemID = playerDatas()[message.UKey]._characterID;
    AddPlayerFromSnapshot(SnapshotOfNewPlayer(message, characterItemID));
}

// Adds a player who joins the match, with the score, health, weapon and position in `snapshot`. Somebody who
// is in the match already only gets the snapshot's weapons.
void GameMode::AddPlayerFromSnapshot(const PlayerSnapshotInfo& snapshot) {
    const bool wasAdded = AddPlayerOrRenewWeapons(snapshot);
    if (!wasAdded) return;
    ShowPresentState(Get3rdPlayer(snapshot.UKey), snapshot);
    MatchEvents::Instance().playerJoined(snapshot.PlayerIndex(), snapshot.Team());
    UpdateUserRank();
}

// Returns whether the player was added. Somebody who is in the match already only gets the snapshot's
// weapons.
bool GameMode::AddPlayerOrRenewWeapons(const PlayerSnapshotInfo& snapshot) {
    const int playerIndex = snapshot.PlayerIndex();
    const std::string& userKey = snapshot.UKey;
    const bool wasInMatch = _3rdPlayers.contains(playerIndex);
    OnRecevieSetPlayerIn(userKey, playerIndex, snapshot.CharacterId(), snapshot.Team(), snapshot.Nickname(),
                         snapshot.RespawnTime(), snapshot.Weapons());
    const Player player = Get3rdPlayer(userKey);
    const bool isInMatch = player && player->playerIndex == playerIndex;
    return isInMatch && !wasInMatch;
}

// Gives a player who has just been added the weapon, position, pose and health of the snapshot. The model is
// hidden if the player is dead, observes or is the local player.
void GameMode::ShowPresentState(const Player& player, const PlayerSnapshotInfo& snapshot) {
    const int playerIndex = snapshot.PlayerIndex();
    const auto pose = static_cast<CharPoseState>(snapshot.state);
    DownloadWeapons(snapshot.Weapons());
    OnRecevieSetWeaponInfo(playerIndex, snapshot.ActiveWeaponId(), snapshot.ActiveSlot(), kTakesInHand);
    player->Teleport(snapshot.vPos, snapshot.rot, pose);
    ApplyStats(*player, snapshot);
    const bool isObserver = snapshot.Team() == Game3rdPlayer::OBSERVER_TEAM;
    const bool isModelVisible = !player->IsDead && !IsLocalPlayer(playerIndex) && !isObserver;
    SetPlayerModelVisible(player, isModelVisible);
}

// Shows a player's score, health and armour.
void GameMode::ApplyStats(Game3rdPlayer& player, const PlayerSnapshotInfo& snapshot) {
    const int playerIndex = snapshot.PlayerIndex();
    const UserReplicationData& stats = snapshot.Stats();
    OnRecevieSetReplicationInfoAll(playerIndex, stats.Kills(), stats.Deaths(), stats.Assists(),
                                   stats.Health(), stats.HasSpawned(), stats.IsDead());
    OnRecevieSetReplicationInfo(playerIndex, Score, stats.Score());
    player.replicationData._ap = snapshot.Armour();
}

namespace {

// Puts exactly these weapons into a player's slots.
void ReplaceWeapons(GameWeaponSlotMgr& slots, const GameMode::WeaponList& weapons) {
    slots.Clear();
    slots.InitByServerData(weapons);
    slots.RestoreToOriginal();
}

// Creates the model that others see of a player. The match begins only when the model exists, but doesn't
// wait for a model that has to be downloaded, because that can take long.
void CreateThirdPersonModel(Game3rdPlayer& player) {
    constexpr bool kMatchWaitsForModel = true;
    player.CreateGvViewer();
    player.CreateModel(kMatchWaitsForModel);
}

}  // namespace

// Adds a player to the match. The server can announce the local player again; then only the weapons are
// replaced.
void GameMode::OnRecevieSetPlayerIn(const std::string& userKey, int playerIndex, int characterItemID,
                                    int team, const std::string& nickname, int respawnMilliseconds,
                                    const WeaponList& weapons) {
    const Player player = Get3rdPlayer(userKey);  // CreatePlayerObject() has created the empty object
    if (!player)  // the user key isn't logged, because it identifies an account
        return QivLog::LogError(
            Format("GameMode.OnRecevieSetPlayerIn() _3rdPlayer is null. UKey:*** Nick:{0}", nickname));
    if (!IsNewPlayer(*player, userKey, playerIndex)) return ReplaceWeapons(*player->weaponSlotMgr, weapons);
    player->Init(userKey, playerIndex, team, characterItemID, nickname, &weapons);
    player->respawnTime = static_cast<float>(respawnMilliseconds);
    AddToMatch(player);
}

// Whether a player isn't in the match yet. The server can announce the local player again, but if it
// announces another player with an index that is in use, that is an error.
bool GameMode::IsNewPlayer(const Game3rdPlayer& player, const std::string& userKey, int playerIndex) const {
    const bool isLocalPlayer = userKey == MyInfo::Instance().UKey;
    const bool hasJoinedBefore = player.ukey != kUninitialisedKey;
    if (isLocalPlayer && hasJoinedBefore) return false;
    const bool isIndexInUse = _3rdPlayers.contains(playerIndex);
    if (isIndexInUse)
        QivLog::LogError("*** [ OnRecevieSetPlayerIn ] Duplicate 3rdPlayer Please check packet. Index : " +
                         std::to_string(playerIndex));
    return !isIndexInUse;
}

// Lets a player whose name and team are known appear in the match: creates the character model, and shows it
// with the first weapon.
void GameMode::AddToMatch(const Player& player) {
    const int playerIndex = player->playerIndex;
    CreateThirdPersonModel(*player);
    SetTeam(*player);                        // updates the enemy marker
    InitDone3rdPlayer(playerIndex, player);  // enters the player in the list by index
    if (IsLocalPlayer(playerIndex)) SetUpLocalPlayer(player);
    ShowWithFirstWeapon(player);
}

// Shows a player who has joined, with the first weapon in hand. Observers have no visible model, and the
// local player's own model would be in front of the camera.
void GameMode::ShowWithFirstWeapon(const Player& player) {
    if (player->team == Game3rdPlayer::OBSERVER_TEAM) return SetPlayerModelVisible(player, false);
    SetPlayerModelVisible(player, !IsLocalPlayer(player->playerIndex));
    const int firstWeaponItemID = playerDatas()[player->ukey].GetEquipFirstWeapon();
    if (firstWeaponItemID != 0) player->ChangeWeapon(firstWeaponItemID);
    UpdateUserRank();
}

// Connects the local player with its Game3rdPlayer, which has the model that cameras see from outside, and
// creates the first-person models of all weapons. The player is dead until the first spawn.
void GameMode::SetUpLocalPlayer(const Player& player) {
    _gamePlayer->SetMy3rdPlayer(player);
    _gamePlayer->SetDeadState(true);
    player->SetModelTag("Player");
    for (int slot = 0; slot < static_cast<int>(eEquipSlot::MAX); ++slot)
        if (const auto weapon = player->weaponSlotMgr->GetPlayerWeapon(static_cast<eEquipSlot>(slot)))
            _pvPlayerViewer->SetWeaponModel(weapon->weaponItemID);
}

void GameMode::OnRecevieSetPlayerOut(int charIndex) {
    if (const Player player = Get3rdPlayer(charIndex)) RemovePlayer(player);
}

// Removes a player who has left the match, and shows a message about it in the chat. If the local player has
// watched that player in first person, the camera has to follow another player.
void GameMode::RemovePlayer(const Player& player) {
    const int playerIndex = player->playerIndex;
    const std::string userKey = player->ukey;
    if (player->team != Game3rdPlayer::OBSERVER_TEAM) AddSystemChatMessage(kPlayerLeft, player->strUserName);
    player->ExitWorld();
    Remove3rdplayer(playerIndex, userKey);
    UpdateUserRank();
    if (Cameras::Instance().IsPVObserve(playerIndex)) OnObservedPlayerLeft();
    StopWaitingForModels(userKey);
}

// The match begins when all character models exist. It no longer waits for those of a player who has left.
void GameMode::StopWaitingForModels(const std::string& userKey) {
    const auto entry = UnfinishedModels().find(userKey);
    if (entry == UnfinishedModels().end()) return;
    const std::vector<int> models = entry->second;  // a copy, because OnModelFinished() changes the list
    for (const int characterItemID : models) OnModelFinished(userKey, characterItemID);
}

void GameMode::AddSystemChatMessage(int textID, const std::string& name) {
    ChattingManager::Instance().OnGetChatting_Game("", ChattingType::SystemMessage,
                                                   Format(UILabelEx::GetString(textID), name));
}

// Whether the local player has enemies in the match. An observer needs none, so the answer is always true.
bool GameMode::HasOpponents() const {
    if (!_gamePlayer || _gamePlayer->team == Game3rdPlayer::OBSERVER_TEAM) return true;
    return std::ranges::any_of(_3rdPlayers, [this](const auto& entry) {
        const Player& player = entry.second;
        return player->team != Game3rdPlayer::OBSERVER_TEAM && !IsSameTeam(*_gamePlayer, *player);
    });
}

// ---- movement and spawning ----

// Moves another player. The server sends each player's position, velocity and view direction several times a
// second.
void GameMode::OnRecevieSetSyncPack(int charIndex, const glm::vec3& position, const glm::vec3& velocity,
                                    const glm::quat& rotation) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return;
    player->SetGoalPos(position, velocity);
    player->SetLookRot(rotation, false);
}

// Returns the point that a team's players look at when they spawn. Maps define one for each team.
glm::vec3 GameMode::GetLookPosOnSpawn(int team, int /*index*/) const {
    const auto& world = Define::QivClient()->QivSceneManager().qivWorld;
    if (!world) return {0, 0, 0};
    const auto& lookTarget = team == 0 ? world->SpawnLookTeamA : world->SpawnLookTeamB;
    return lookTarget ? lookTarget->WorldPose().position : glm::vec3(0);
}

namespace {

// The directions around a spawn point. Direction 0 leads to the point that GetLookPosOnSpawn() returns, which
// is called the fight here. Negative directions are to the left of it.
constexpr int kDirectionCount = 24;
constexpr int kDegreesPerDirection = 360 / kDirectionCount;
using DistanceByDirection = std::array<float, kDirectionCount>;

glm::vec3 RotateToDirection(const glm::vec3& forward, int direction) {
    return AxisAngle({0, 1, 0}, static_cast<float>(direction * kDegreesPerDirection)) * forward;
}

// How far a player who stands at `position` can see in each direction before a wall is in the way.
DistanceByDirection MeasureViewDistances(const glm::vec3& position, const glm::vec3& forward) {
    constexpr float kEyeHeight = 3, kMaxDistance = 25;
    DistanceByDirection distances;
    for (int direction = 0; direction < kDirectionCount; ++direction) {
        const Hit wall =
            CastRay(position + glm::vec3(0, kEyeHeight, 0), RotateToDirection(forward, direction),
                    kMaxDistance, World::current->layers.Mask({"WorldModel"}));
        distances[static_cast<std::size_t>(direction)] = wall ? wall.distance : kMaxDistance;
    }
    return distances;
}

// Rates a direction in which a player could look after spawning: by how far the player would see, less a
// penalty for each degree away from the fight. The neighbouring directions count, too, because the screen
// shows them.
float RateDirection(const DistanceByDirection& distances, int direction) {
    constexpr float kPenaltyPerDegree = 0.08f;
    const auto distanceAt = [&](int offset) {
        const int index = (direction + offset + kDirectionCount) % kDirectionCount;
        return distances[static_cast<std::size_t>(index)];
    };
    const float averageDistance =  // the middle of the screen counts twice
        (distanceAt(-2) + distanceAt(-1) + 2 * distanceAt(0) + distanceAt(1) + distanceAt(2)) / 6;
    const int degreesFromFight = std::abs(direction) * kDegreesPerDirection;
    return averageDistance - kPenaltyPerDegree * static_cast<float>(degreesFromFight);
}

// Where a player looks after spawning: as nearly as possible towards the fight, but not at a wall.
glm::vec3 ChooseViewDirection(const glm::vec3& position, glm::vec3 towardsFight) {
    towardsFight.y = 0;
    if (glm::length(towardsFight) == 0) return {0, 0, 1};
    const glm::vec3 forward = glm::normalize(towardsFight);
    const DistanceByDirection distances = MeasureViewDistances(position, forward);
    int best = 0;  // 0: straight towards the fight; negative: to the left of it
    for (int direction = 1 - kDirectionCount / 2; direction < kDirectionCount / 2; ++direction)
        if (RateDirection(distances, direction) > RateDirection(distances, best)) best = direction;
    return RotateToDirection(forward, best);
}

}  // namespace

// A player respawns. The time of the spawn protection isn't needed, because the server prevents the damage,
// and the arms of the first-person view glow for a fixed time.
void GameMode::OnRecevieSetRespawn(int charIndex, const glm::vec3& position, float /*superModeTime*/) {
    const Player player = Get3rdPlayer(charIndex);
    if (player && player->team != Game3rdPlayer::OBSERVER_TEAM) RespawnPlayer(player, position);
}

glm::quat GameMode::RotationAtSpawnPoint(const Game3rdPlayer& player, const glm::vec3& position) const {
    const glm::vec3 fightCentre = GetLookPosOnSpawn(player.team, player.playerIndex);
    return RotationFacing(ChooseViewDirection(position, fightCentre - position));
}

// Shows a player at a spawn point, alive and with full health. The enemy marker is updated, because players
// have none before their first spawn.
void GameMode::RespawnPlayer(const Player& player, const glm::vec3& position) {
    const glm::quat rotation = RotationAtSpawnPoint(*player, position);
    if (IsLocalPlayer(player->playerIndex)) {
        RespawnLocalPlayer(*player, position, rotation);
    } else {
        player->OnRespawn(position, rotation);
        SetPlayerModelVisible(player, true);
    }
    UpdateEnemyMarker(*player);
    RestoreHealth(*player);
}

// Gives a player full health, and full armour if one of the player's costumes protects against damage.
void GameMode::RestoreHealth(Game3rdPlayer& player) {
    const auto& costumeIdBySlot = playerDatas()[player.ukey]._armors;
    player.replicationData._hp = kFullHealth;
    player.replicationData._ap = WearsArmour(costumeIdBySlot) ? kFullArmour : 0;
}

// The local player appears at a spawn point, with the full equipment and the first weapon in hand.
void GameMode::RespawnLocalPlayer(Game3rdPlayer& player, const glm::vec3& position,
                                  const glm::quat& rotation) {
    GameWeaponSlotMgr& slots = *player.weaponSlotMgr;
    slots.RestoreToOriginal();
    _gamePlayer->OnRespawn(position, rotation);
    _gamePlayer->SendChangeWeaponSlot(slots.GetFirstEquipSlot());
    MatchEvents::Instance().localPlayerSpawned();
}

void GameMode::OnRecevieSetPlayerPoseState(int charIndex, int state) {
    if (const Player player = Get3rdPlayer(charIndex))
        player->SetPoseState(static_cast<CharPoseState>(state));
}

void GameMode::OnRecevieSetGVSync(int charIndex, int animType) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return QivLog::LogError(Format("SCPlayerPoseState 3rdPlayer is null : {0}", charIndex));
    player->OnGvAnimSync(animType);
}

void GameMode::OnRecevieSetUserZoomStep(int charIndex, int zoomStep) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return;
    player->SetCurZoomStep(static_cast<std::int16_t>(zoomStep));
}

// ---- shots and other attacks of players ----

void GameMode::OnRecevieSetFire(int charIndex, int weaponItemID, const std::vector<glm::vec3>& directions) {
    if (const Player player = Get3rdPlayer(charIndex)) player->OnMsgFire(weaponItemID, directions);
}

void GameMode::OnRecevieSetKnifeAttack(int charIndex, int attackType, int weaponItemID) {
    if (const Player player = Get3rdPlayer(charIndex))
        player->OnKnifeAttack(charIndex, weaponItemID, attackType);
}

void GameMode::OnRecevieSetThrowGrenade(int charIndex, int weaponItemID, const glm::vec3& position,
                                        const glm::vec3& velocity) {
    if (const Player player = Get3rdPlayer(charIndex))
        player->OnThrowGrenade(charIndex, weaponItemID, position, velocity);
}

// Another player has fired a rocket.
void GameMode::OnRecevieSetFireLauncher(int charIndex, int weaponItemID, const glm::vec3& from,
                                        const glm::vec3& to) {
    const Player player = Get3rdPlayer(charIndex);
    if (player && !IsLocalPlayer(charIndex)) player->OnFireLauncher(charIndex, weaponItemID, from, to);
}

// Shows the explosion of the players' rockets at `point`. A message that names an unknown player is ignored.
void GameMode::OnRecevieSetExplosionLauncher(const std::vector<int>& shooterIndices, const glm::vec3& point) {
    const bool areAllKnown =
        std::ranges::all_of(shooterIndices, [this](int index) { return bool(Get3rdPlayer(index)); });
    if (!areAllKnown) return;
    QivExplosionObject::Explosion(point);
    for (const int index : shooterIndices) QivRoketObject::ExplodeRocketOf(index, point);
}

void GameMode::OnRecevieSetReload(int charIndex) {
    if (const Player player = Get3rdPlayer(charIndex)) player->OnReload();
}

// ---- scores, health and damage ----

void GameMode::OnMsgSCReplicationInfo(Hub&, const Push& push) {
    const auto message = QivSignalR::ReadPush<SYNC_USER_REPLICATION_INFO>(push);
    OnRecevieSetReplicationInfo(message.charIndex, message.type, message.value);
    UpdateUserRank();
}

// A value of a player's statistics has changed. `type` is an eUserReplicationInfoType and says which one.
void GameMode::OnRecevieSetReplicationInfo(int charIndex, int type, int value) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return;
    ReplicationData& stats = player->replicationData;
    if (type == Health) stats._hp = value;
    if (type == Kill) stats._kill = value;
    if (type == Death) stats._death = value;
    if (type == Assist) stats._assist = value;
    if (type == Score) stats._score = value;
}

// The server has sent all values of a player's statistics, which it calls replication info.
void GameMode::OnMsgSCReplicationInfoAll(Hub&, const Push& push) {
    const auto message = QivSignalR::ReadPush<SYNC_USER_REPLICATION_INFO_ALL>(push);
    OnRecevieSetReplicationInfoAll(message.charIndex, message.kill, message.death, message.assist,
                                   message.health, message.ParticipateGame, message.DeadState);
    UpdateUserRank();
}

// Sets all values of a player's statistics at once. `hasSpawned`: the player has spawned at least once.
void GameMode::OnRecevieSetReplicationInfoAll(int playerIndex, int kills, int deaths, int assists, int health,
                                              bool hasSpawned, bool isDead) {
    const Player player = Get3rdPlayer(playerIndex);
    if (!player) return;
    ReplicationData& stats = player->replicationData;
    stats._kill = kills;
    stats._death = deaths;
    stats._assist = assists;
    stats._hp = health;
    player->IsDead = isDead;
    player->isParticipate = hasSpawned;
}

namespace {

const char* HitSoundName(const WEAPONINFO& weapon, int hitBoxType) {
    if (weapon.nWeaponClass == WEAPON_CLASS_STRIKE) return "sound_karambit_hit_body";
    const bool isHeadShot = hitBoxType == static_cast<int>(eHitBoxType::Head);
    return isHeadShot ? "headshot" : "sound_hit_a";
}

}  // namespace

// A player was hurt: updates the victim's health and armour, and shows who has attacked. Damage that players
// do to themselves has no attacker.
void GameMode::OnRecevieSetDamage(int victimIndex, int attackerIndex, int /*damage*/, int hitBoxType,
                                  int health, int weaponID, int armour) {
    const Player victim = Get3rdPlayer(victimIndex), attacker = Get3rdPlayer(attackerIndex);
    const bool isFollowedByCamera = Cameras::Instance().currentPlayer == victimIndex;
    if (isFollowedByCamera && _gamePlayer) _gamePlayer->OnDamage(weaponID, attacker);
    if (!victim) return;
    victim->replicationData._hp = health;
    victim->replicationData._ap = armour;
    const bool isOwnDamage = victimIndex == attackerIndex;
    if (!isOwnDamage) OnPlayerAttacked(victim, attackerIndex, weaponID, hitBoxType);
}

// A player was hit by another one: shows the hit, and lets the attacker call out that an enemy is there. The
// attacker doesn't repeat the call with each further hit.
void GameMode::OnPlayerAttacked(const Player& victim, int attackerIndex, int weaponItemID, int hitBoxType) {
    const Player attacker = Get3rdPlayer(attackerIndex);
    const bool isNewAttacker = victim->ShootedPlayer != attackerIndex;
    victim->ShootedPlayer = attackerIndex;  // the last attacker
    if (isNewAttacker) PlayVoiceSound(attackerIndex, PlayerVoiceType::LocateEnemy);
    if (attacker) ReportEnemyOnRadar(victim, attacker);
    ShowHitOnModel(*victim, attacker, weaponItemID, hitBoxType);
}

// Plays the sound and the effects of a hit at the victim's third-person model. Nothing is shown if the camera
// looks through the victim's eyes.
void GameMode::ShowHitOnModel(Game3rdPlayer& victim, const Player& attacker, int weaponItemID,
                              int hitBoxType) const {
    const int victimIndex = victim.playerIndex;
    const bool isSeenInFirstPerson =
        Cameras::Instance().IsPVObserve(victimIndex) || IsLocalPlayer(victimIndex);
    if (isSeenInFirstPerson) return;
    if (const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID))
        Define::SoundMgr().PlaySound(HitSoundName(*weapon, hitBoxType), victim.GetPos());
    if (attacker) victim.OnHit(attacker->GetEyePos(), hitBoxType);
}

// Shows an enemy on the map for some seconds: the one who has hit the player whom the camera follows, or the
// one whom that player's team has hit.
void GameMode::ReportEnemyOnRadar(const Player& victim, const Player& attacker) const {
    const Player watched = Get3rdPlayer(Cameras::Instance().currentPlayer);
    if (!watched) return;
    if (victim == watched)
        attacker->WaitSetIsDiscoveredEnemy();  // shows the attacker on the map for some seconds
    else if (IsSameTeam(*watched, *attacker))
        victim->WaitSetIsDiscoveredEnemy();
}

// ---- death ----

void GameMode::OnMsgSCDie(Hub&, const Push& push) {
    const auto message = QivSignalR::ReadPush<SYNC_DIE>(push);
    const int victimIndex = message.charIndex, weaponItemID = message.killWeaponIndex;
    OnRecevieSetDie(victimIndex, message.killerIndex, weaponItemID, message.hitNode);
    OnRecevieSetDieDropItem(message.DroppedWeapon());
    UpdateUserRank();
}

void GameMode::OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponItemID, int hitBoxType) {
    const Player victim = Get3rdPlayer(charIndex), killer = Get3rdPlayer(killerIndex);
    if (victim && killer) OnPlayerKilled(victim, killer, killWeaponItemID, hitBoxType);
}

// A player has died: lets the body fall, and the camera watch it if the camera followed the player. Voices
// comment the kill, and the local player's kills in a row are counted.
void GameMode::OnPlayerKilled(const Player& victim, const Player& killer, int weaponItemID, int hitBoxType) {
    victim->lastKillerIndex = killer->playerIndex;
    if (IsLocalPlayer(victim->playerIndex)) OnLocalPlayerKilled(*killer, weaponItemID);
    const bool isFollowedByCamera = Cameras::Instance().currentPlayer == victim->playerIndex;
    if (isFollowedByCamera && !Cameras::isObserverTeam()) StartDieCamera(killer);
    const bool isSuicide = victim == killer;
    if (!isSuicide) PlayKillVoices(*victim, *killer);
    const bool hasLocalPlayerKilled = IsLocalPlayer(killer->playerIndex) && !isSuicide;
    if (hasLocalPlayerKilled && !IsSameTeam(*victim, *killer)) CountMultiKill();
    UpdateEnemyMarker(*victim);
    victim->OnDie(killer->GetPos(), weaponItemID, hitBoxType);  // the body falls
}

// Ends what the local player is doing, and lets the HUD hide the cross-hair and name the killer.
void GameMode::OnLocalPlayerKilled(const Game3rdPlayer& killer, int weaponItemID) {
    _gamePlayer->OnDie();
    constexpr bool kIsCrossHairVisible = false;
    MatchEvents::Instance().crossHairVisibilityChanged(kIsCrossHairVisible, weaponItemID);
    MatchEvents::Instance().localPlayerDied(killer.strUserName, weaponItemID);
}

namespace {

// Whether a position is in front of the local player, and at most about two metres away.
bool IsRightInFront(const GamePlayer& localPlayer, const glm::vec3& position) {
    constexpr float kMaxSquaredDistance = 5;
    const glm::vec3 offset = position - localPlayer.Owner().WorldPose().position;
    const glm::vec3 positionInView =
        Cameras::Instance().GetInverseTransformPoint(Cameras::CameraType::GameCamera, position);
    const bool isNear = glm::dot(offset, offset) <= kMaxSquaredDistance;
    const bool isInFront = positionInView.z > 0;
    return isNear && isInFront;
}

}  // namespace

// The local player's team comments a kill: a killer boasts, and a dying teammate warns of the enemy's weapon.
// A warning about a sniper is heard only if the teammate fell right in front of the local player.
void GameMode::PlayKillVoices(const Game3rdPlayer& victim, const Game3rdPlayer& killer) {
    if (!_gamePlayer) return;
    if (IsSameTeam(*_gamePlayer, killer)) PlayVoiceSound(killer.playerIndex, PlayerVoiceType::KillEnemy);

    const bool isTeammate = !IsLocalPlayer(victim.playerIndex) && IsSameTeam(*_gamePlayer, victim);
    if (!isTeammate || !killer.curWeaponInfo) return;
    const int weaponClass = killer.curWeaponInfo->nWeaponClass;
    if (weaponClass == WEAPON_CLASS_RIFLE)
        PlayVoiceSound(victim.playerIndex, PlayerVoiceType::EnemyMachineGun);
    if (weaponClass == WEAPON_CLASS_SNIPER && IsRightInFront(*_gamePlayer, victim.GetPos()))
        PlayVoiceSound(victim.playerIndex, PlayerVoiceType::EnemySniper);
}

// Counts the local player's kills in a row, and shows the sign for a kill at the cross-hair. The count starts
// again after some seconds without a kill.
void GameMode::CountMultiKill() {
    constexpr float kMaxSecondsBetweenKills = 7;
    _gamePlayer->ResetMultiKillTime();
    if (_gamePlayer->multikillCount <= 0) _gamePlayer->StartMultiKillTimer(kMaxSecondsBetweenKills);
    _gamePlayer->SetMultikillCount(_gamePlayer->multikillCount + 1);
    constexpr bool kWasKill = true;
    MatchEvents::Instance().hitConfirmed(kWasKill);
}

// ---- weapons in the players' hands, and on the ground ----

// A player has a weapon in this slot, and holds it if `equip` is true. The local player's hands don't change,
// because the player may have selected another weapon since.
void GameMode::OnRecevieSetWeaponInfo(int charIndex, int weaponItemID, int slot, bool equip) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player || player->team == Game3rdPlayer::OBSERVER_TEAM) return;
    if (weaponItemID == 0 || slot < 0) return;
    // This client may not have downloaded the weapon yet, for example because it missed a message about the
    // weapon while the connection was lost.
    IngameLoader::Instance().DownloadDuringMatch(weaponItemID);
    if (equip && !IsLocalPlayer(charIndex)) player->ChangeWeapon(weaponItemID);
}

// A player has dropped the weapon of slot `dropSlot`, which now lies on the ground.
void GameMode::OnRecevieSetDropItem(int charIndex, int dropSlot, const DropItem& drop) {
    const Player player = Get3rdPlayer(charIndex);
    const bool isLocalPlayer = player && _gamePlayer && _gamePlayer->GetMy3rdPlayer() == player;
    if (isLocalPlayer)
        RemoveDroppedWeapon(static_cast<eEquipSlot>(dropSlot), drop.Uid());
    else if (player)
        player->RemoveWeapon();  // from the model's hand; OnRecevieSetWeaponInfo() puts the next one there
    DropItemElement::Create(drop);
}

// Empties the slot of a weapon that the local player has dropped. If the player has made room for a new
// weapon that the server then refuses, the player gets the old one back.
void GameMode::RemoveDroppedWeapon(eEquipSlot slot, int droppedItemUid) {
    const bool makesRoomForPickup = _pendingPickup && _pendingPickup->slot == slot;
    if (makesRoomForPickup) _pendingPickup->droppedItemUid = droppedItemUid;
    _gamePlayer->UpdateDropWeaponSlot(slot);
}

// A player has died: shows the dropped weapon on the ground.
void GameMode::OnRecevieSetDieDropItem(const DropItem& drop) {
    const bool hasDroppedWeapon = drop.ItemID() != 0;
    if (hasDroppedWeapon) DropItemElement::Create(drop);
}

void GameMode::OnSYNC_REMOVE_DROP_ITEM(Hub&, const Push& push) {
    const int itemUid = QivSignalR::ReadPush<SYNC_REMOVE_DROP_ITEM>(push).ItemUid();
    DropItemElement::Remove(itemUid);
}

// The server's answer when the local player picks up a weapon: puts it into its slot, and into the player's
// hands if `equip` is true.
void GameMode::OnRecevieSetGetDropItem(int resultCode, int /*itemUid*/, int weaponItemID, int slot,
                                       int reserveAmmo, int ammo, int magazineSize, bool equip) {
    const Player localPlayer = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (resultCode != 0 || !localPlayer) return;
    const auto equipSlot = static_cast<eEquipSlot>(slot);
    localPlayer->weaponSlotMgr->Replace(equipSlot, weaponItemID, reserveAmmo, ammo, magazineSize);
    OnRecevieSetWeaponInfo(localPlayer->playerIndex, weaponItemID, slot, equip);
    if (equip) _gamePlayer->EquipWeapon(equipSlot);
}
