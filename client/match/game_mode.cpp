#include "client/match/game_mode.h"

#include <algorithm>
#include <span>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/lobby_round_result_ui.h"
#include "client/match/match_events.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/manager.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/room_info.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/game_player.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/interact_item_element.h"
#include "client/world/map/world_object_mgr.h"
#include "engine/core/global_objects.h"
#include "engine/render/camera.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;
using QivServerCommon::LobbyProtocol::UserEquipData;

struct GameMode::State {
    std::map<std::string, PlayerData> playerDatas;
    std::map<std::string, std::vector<int>> sPlayRoomUserList;
    std::unique_ptr<QivServerCommon::GameProtocol::SYNC_GAME_END> sync_game_end;
};

GameMode::GameMode() = default;
GameMode::~GameMode() = default;

std::map<std::string, GameMode::PlayerData>& GameMode::playerDatas() {
    return GlobalObjects::Get<State>().playerDatas;
}
std::map<std::string, std::vector<int>>& GameMode::sPlayRoomUserList() {
    return GlobalObjects::Get<State>().sPlayRoomUserList;
}
std::unique_ptr<QivServerCommon::GameProtocol::SYNC_GAME_END>& GameMode::sync_game_end() {
    return GlobalObjects::Get<State>().sync_game_end;
}

// ---- the players' equipment ----

int GameMode::PlayerData::GetEquipFirstWeapon() const {
    const auto found = std::ranges::find_if(_weaponIDs, [](int id) { return id != 0; });
    return found == _weaponIDs.end() ? 0 : *found;
}

int GameMode::PlayerData::GetCostumeItemID(eEquipSlot slot) const {
    const auto found = _armors.find(slot);
    return found == _armors.end() ? 0 : found->second;
}

void GameMode::SetPlayerEquipData(const std::vector<UserEquipData>& list) {
    playerDatas().clear();
    for (const UserEquipData& user : list) SetPlayerEquipData(user);
}

GameMode::PlayerData& GameMode::SetPlayerEquipData(const UserEquipData& user) {
    return StoreEquipment(user.UKey, user.CharacterId(), user.ItemsBySlot());
}

namespace {

// Stores `itemIds` as the weapons of the slots from 0 on. Slots beyond the end of the list aren't changed.
void StoreWeapons(GameMode::PlayerData& equipment, std::span<const int> itemIds) {
    for (std::size_t slot = 0; slot < itemIds.size(); ++slot)
        equipment._weaponIDs[slot] = std::max(itemIds[slot], 0);  // the server can send -1 for an empty slot
}

// Replaces all costumes. The costume table has the slot of each.
void StoreCostumes(GameMode::PlayerData& equipment, std::span<const int> itemIds) {
    equipment._armors.clear();
    for (const int itemId : itemIds)
        if (const auto* costume = GameData::FindCostume(itemId))
            equipment._armors[static_cast<eEquipSlot>(costume->EquipSlot)] = itemId;
}

}  // namespace

// Stores a user's character, weapons and costumes. The server sends one list of item ids: first the weapons,
// in the order of their slots, then the costumes.
GameMode::PlayerData& GameMode::StoreEquipment(const std::string& userKey, int characterItemID,
                                               const std::vector<int>& itemIds) {
    constexpr std::size_t kWeaponSlotCount = ItemManager::MaxWeaponSlot;
    const std::span items(itemIds);
    const std::size_t weaponCount = std::min(items.size(), kWeaponSlotCount);
    PlayerData& equipment = StoredEquipment(userKey);
    equipment._characterID = characterItemID;
    StoreWeapons(equipment, items.first(weaponCount));
    StoreCostumes(equipment, items.subspan(weaponCount));
    return equipment;
}

// Makes an entry for the list of weapons with which a player joins the match.
GameMode::WeaponList::value_type GameMode::MakeWeaponEntry(int slot, int weaponItemID, int reserveAmmo,
                                                           int magazineSize) {
    return {slot, weaponItemID, reserveAmmo, magazineSize};
}

void GameMode::UpdateModeItem(const std::vector<UserEquipData>& list) {
    for (const UserEquipData& user : list) UpdateModeItem(user);
}

// Removes the weapons that the room's rules don't allow, and empties the slot for the item that only some
// modes hand out, like the bomb.
GameMode::PlayerData& GameMode::UpdateModeItem(const UserEquipData& user) {
    PlayerData& data = StoredEquipment(user.UKey);
    const auto& rules = GameRoom::currentRoomInfo().Rules();
    // Special warfare allows only one class of weapons.
    if (rules.IsSpecialWarfare()) CalcItem(/*allowedWeaponClass=*/rules.WeaponClass(), data._weaponIDs);
    data._weaponIDs[static_cast<std::size_t>(eEquipSlot::MODEITEMSLOT1)] = 0;
    return data;
}

// Empties the slots whose weapon is of another class than the allowed one. Knives are always allowed.
void GameMode::CalcItem(int allowedWeaponClass, std::array<int, 9>& weaponIds) {
    for (std::size_t slot = 0; slot < ItemManager::MaxWeaponSlot; ++slot) {
        const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIds[slot]);
        if (!weapon) continue;
        const bool isAllowed =
            weapon->nWeaponClass == allowedWeaponClass || weapon->nWeaponClass == WEAPON_CLASS_STRIKE;
        if (!isAllowed) weaponIds[slot] = 0;
    }
}

// ---- players ----

void GameMode::AddGamePlayerComponent(SceneObject& object) { _gamePlayer = object.Add<GamePlayer>(); }
Owned<Game3rdPlayer> GameMode::Create3rdPlayer() { return Owned<Game3rdPlayer>(new Game3rdPlayer(*this)); }

GameMode::Player GameMode::Create3rdPlayer(const std::string& ukey, int playerIndex) {
    auto newPlayer = Create3rdPlayer();
    newPlayer->playerIndex = playerIndex;
    const Player player = newPlayer.get();
    Add3rdPlayer(ukey, std::move(newPlayer));
    _3rdPlayers[playerIndex] = player;
    return player;
}

// Adds a player of the match. If the player has joined before, and lost the connection, the new object
// replaces the earlier one.
void GameMode::Add3rdPlayer(const std::string& ukey, Owned<Game3rdPlayer> player) {
    const auto replaced = std::exchange(_3rdPlayersByUkey[ukey], std::move(player));
    if (!replaced) return;
    const auto entry = _3rdPlayers.find(replaced->playerIndex);
    if (entry != _3rdPlayers.end() && entry->second == replaced.get()) _3rdPlayers.erase(entry);
    replaced->ExitWorld();
}

void GameMode::InitDone3rdPlayer(int idx, const Player& player) { _3rdPlayers[idx] = player; }

GameMode::Player GameMode::Get3rdPlayer(int index) const {
    for (const auto& [ukey, player] : _3rdPlayersByUkey)
        if (player->playerIndex == index) return player.get();
    return {};
}

GameMode::Player GameMode::Get3rdPlayer(const std::string& ukey) const {
    const auto found = _3rdPlayersByUkey.find(ukey);
    return found == _3rdPlayersByUkey.end() ? nullptr : found->second.get();
}

void GameMode::Remove3rdplayer(int idx, const std::string& ukey) {
    _3rdPlayers.erase(idx);
    _3rdPlayersByUkey.erase(ukey);
}

// Counts the players in the match. Observers don't count.
int GameMode::GetRemainPlayablePlayerCount() const {
    return static_cast<int>(std::ranges::count_if(
        _3rdPlayers, [](const auto& entry) { return entry.second->team != Game3rdPlayer::OBSERVER_TEAM; }));
}

bool GameMode::IsSameTeam(const Game3rdPlayer& a, const Game3rdPlayer& b) const { return a.team == b.team; }
bool GameMode::IsSameTeam(const GamePlayer& a, const Game3rdPlayer& b) const { return a.team == b.team; }

bool GameMode::IsTeamMatch() const {
    constexpr eModeIndex kTeamModes[] = {ModeIndex_TeamDeath, ModeIndex_TeamMatch, ModeIndex_BotMode_DM,
                                         ModeIndex_BombMatch, ModeIndex_Eliminate};
    return std::ranges::count(kTeamModes, gameModeIndex) > 0;
}

// Shows the enemy marker above a player who has spawned, if the player whom the camera follows is of another
// team. Otherwise hides it.
void GameMode::UpdateEnemyMarker(Game3rdPlayer& player) {
    constexpr int kEnemyMarker = 0, kNoMarker = -1;
    const Player watched = Get3rdPlayer(GameCameraManager::Instance().currentPlayer);
    const bool isPlaying = player.isParticipate && player.team != Game3rdPlayer::OBSERVER_TEAM;
    const bool isEnemy = watched && isPlaying && !IsSameTeam(*watched, player);
    player.SetTeam(isEnemy ? kEnemyMarker : kNoMarker);  // sets only the marker, not the team
}

void GameMode::SetTeamBeacon() {
    for (const auto& [index, player] : _3rdPlayers) UpdateEnemyMarker(*player);
}

// Shows or hides a player's third-person model, with its weapon and hit boxes. Before the first spawn the
// model has no position, so it stays hidden.
void GameMode::SetPlayerModelVisible(const Player& player, bool isVisible) {
    if (!player) return;
    const bool hasSpawned = player->isParticipate;
    const bool showsModel = isVisible && hasSpawned;
    const bool showsLivingPlayer = showsModel && !player->IsDead;  // the dead have dropped their weapon
    player->SetGVModelRender(showsModel);
    player->SetGVWeaponRender(showsLivingPlayer);
    player->SetHitBoxActiveCollider(showsLivingPlayer);
    player->SetAnimatorEnable(showsModel);
}

void GameMode::IgnoreOwnsHitBoxes(int characterIndex, const Ref<Collider>& collider) {
    if (const Player player = Get3rdPlayer(characterIndex)) player->IgnoreCollision(collider);
}

// More kills rank higher; with equal kills fewer deaths, then more assists.
bool GameMode::SortUserScore(const Player& a, const Player& b) {
    const auto sortKey = [](const Player& player) {
        const ReplicationData& stats = player->replicationData;
        return std::tuple(-stats._kill, stats._death, -stats._assist);
    };
    return sortKey(a) < sortKey(b);
}

// Sorts the players of each team by their statistics, because the HUD lists them in this order.
void GameMode::UpdateUserRank() {
    auto &redTeam = _UserRankTaeamA, &blueTeam = _UserRankTaeamB;
    redTeam.clear();
    blueTeam.clear();
    for (const auto& [index, player] : _3rdPlayers) {
        if (player->team == 0) redTeam.push_back(player);
        if (player->team == 1) blueTeam.push_back(player);
    }
    std::ranges::sort(redTeam, &SortUserScore);
    std::ranges::sort(blueTeam, &SortUserScore);
}

void GameMode::Clear() {
    _UserRankTaeamA.clear();
    _UserRankTaeamB.clear();
    _3rdPlayers.clear();
    _3rdPlayersByUkey.clear();
}

// ---- the local player and the HUD ----

Ref<GamePlayer> GameMode::GetGamePlayer() const { return _gamePlayer; }
bool GameMode::IsLocalPlayer(int charIndex) const { return _gamePlayer && _gamePlayer->IsPlayer(charIndex); }
Ref<NHUDManager> GameMode::GetGameHud() const { return _gameHud; }
PvPlayerViewer& GameMode::GetPvPlayerViewer() const { return *_pvPlayerViewer; }

void GameMode::SetShowGameHudRoot(bool show) {
    if (_gameHud) MatchEvents::Instance().hudActivationRequested(show);
}

void GameMode::SetGameHudRootAlpha(bool isShow, float /*duration*/) {
    if (_gameHud) MatchEvents::Instance().hudVisibilityRequested(isShow);
}

// ---- lifetime of the match, and its frames ----

namespace {

// Hands the two cameras of the local player's object to the camera manager: one shows the first-person arms
// and the weapon, the other one the world.
void SetUpCameras(SceneObject& playerObject) {
    const auto findCamera = [&](const char* name) {
        const auto cameraObject = playerObject.FindDescendant(name);
        return cameraObject ? cameraObject->Get<Camera>() : nullptr;
    };
    const auto armsCamera = findCamera("PVCamera"), worldCamera = findCamera("GameCamera");
    auto& cameras = GameCameraManager::Instance();
    cameras.Initialize(armsCamera, worldCamera);
    cameras.SetCameraMode(GameCameraManager::CameraState::WorldCamera);
}

}  // namespace

// Prepares the match once the map is loaded: creates the local player and initialises the HUD, which stays
// hidden until EnterWorld().
void GameMode::Initialize() {
    const int mapIndex = Define::QivClient()->QivSceneManager().curMapIndex;
    const auto* mapTable = GameData::getMapInfoTable();
    const bool isMapKnown = mapTable && mapTable->GetItem(mapIndex);
    if (!isMapKnown)
        return QivLog::LogError("GameMode.Initialize MapTable Error Index - " + std::to_string(mapIndex));
    CreateLocalPlayer();
    _gameHud = MatchEvents::Instance().hud;
    InitHud();
    SetShowGameHudRoot(false);
}

// Creates the local player's object with both cameras, and the first-person view of the arms and the weapon.
void GameMode::CreateLocalPlayer() {
    const auto& playerTemplate = Define::QivClient()->_playableObject;
    const auto playerObject = Copy(playerTemplate.Get());
    playerObject->SetActive(true);
    SetUpCameras(*playerObject);
    _pvPlayerViewer = Owned<PvPlayerViewer>(new PvPlayerViewer);  // the first-person view
    _pvPlayerViewer->Initialize();
    AddGamePlayerComponent(*playerObject);  // sets _gamePlayer
    _gamePlayer->Initialize();
}

void GameMode::InitHud() {
    if (_gameHud) MatchEvents::Instance().matchInitialised();
}

// Starts the match on this client, and tells the server. If the match is already running, the client asks the
// server for the match's present state instead. The loading screen still covers the match.
void GameMode::EnterWorld() {
    if (const auto objects = Define::QivWorldObjMgr()) objects->EnterWorld();
    ResetHud();
    ActivateHudBehindLoadingScreen();
    if (IsJoiningRunningMatch())
        SendIntrusionLoadingEnd();  // asks for the present state
    else
        SendEnterWorld();
    UpdateUserRank();
}

// Prepares the HUD for a new match, and hides the elements that aren't needed yet (see
// NHUDBase::isHideOnStart).
void GameMode::ResetHud() {
    constexpr bool kIsLoadingScreenGone = false;
    if (!_gameHud) return;
    MatchEvents::Instance().worldEntered();
    MatchEvents::Instance().startElementsHidden(kIsLoadingScreenGone);  // hides the elements
}

// Activates the HUD, because an inactive one ignores the server's messages. It stays invisible until the
// loading screen fades out.
void GameMode::ActivateHudBehindLoadingScreen() {
    constexpr bool kIsActive = true, kIsVisible = false;
    constexpr float kNoFade = 0;
    SetShowGameHudRoot(kIsActive);
    SetGameHudRootAlpha(kIsVisible, kNoFade);
}

// Leaves the match: ends its subscriptions to messages, and removes its objects and players.
void GameMode::ExitWorld() {
    _subscriptionOwner = nullptr;  // ends the subscriptions
    UnfinishedModels().clear();    // character models that were still being created
    ListenForLateResult();
    _coDieCamera.Stop();
    RemovePlayersAndItems();
    GameCameraManager::Instance().OnExitWorld();
}

// The result can arrive after the player has left the match. Then only the player's rewards are applied.
void GameMode::ListenForLateResult() {
    QivSignalR::Manager::OnSyncAdd(QivSignalR::eHubType::game, "SYNC_GAME_END",
                                   &LobbyRoundResultUI::FUNC_SYNC_GAME_END);
}

void GameMode::RemovePlayersAndItems() {
    DropItemElement::ClearManagedElement();  // removes the weapons on the ground
    InteractItemElement::RemoveAll();
    if (const auto objects = Define::QivWorldObjMgr()) objects->ExitWorld();
    if (_gameHud) MatchEvents::Instance().worldLeft();
    if (_pvPlayerViewer) _pvPlayerViewer->OnExitWorld();
    // The loop uses a copy of the list, so that the list may change meanwhile.
    for (const auto& [index, player] : std::map(_3rdPlayers)) player->ExitWorld();
}

void GameMode::FirstUpdate() {
    if (_gamePlayer) _gamePlayer->FirstUpdate();
}

void GameMode::OnKeyInputUpdate() { QivInputManager::OnUpdate(); }

// Updates the players, the camera and the effects, once a frame.
void GameMode::Update() {
    const auto delta = static_cast<float>(World::current->clock.deltaTime);
    if (_gamePlayer) _gamePlayer->OnUpdate(delta);
    // The loop uses a copy of the list, because players can be removed meanwhile.
    for (const auto& [index, player] : std::map(_3rdPlayers))
        if (player) player->Update(delta);
    GameCameraManager::Instance().Update();  // after the players, because the camera follows one of them
    Define::EffectManager().Update();
}
