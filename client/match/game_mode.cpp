#include "client/match/game_mode.h"

#include <algorithm>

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
#include "engine/application/application.h"
#include "engine/core/process_state.h"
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
    return ProcessState::Of<State>().playerDatas;
}
std::map<std::string, std::vector<int>>& GameMode::sPlayRoomUserList() {
    return ProcessState::Of<State>().sPlayRoomUserList;
}
std::unique_ptr<QivServerCommon::GameProtocol::SYNC_GAME_END>& GameMode::sync_game_end() {
    return ProcessState::Of<State>().sync_game_end;
}

// ---- what users brought along ----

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

// Weapons come first, by slot; after them costumes, which know themselves where they are worn.
GameMode::PlayerData& GameMode::SetPlayerEquipData(const UserEquipData& user) {
    PlayerData& data = playerDatas()[user.UKey];
    data._armors.clear();
    data._characterID = user.CID;
    for (std::size_t i = 0; i < user.BID.size(); ++i) {
        if (i < ItemManager::MaxWeaponSlot) {
            data._weaponIDs[i] = std::max(user.BID[i], 0);  // some say -1 where there is none
            continue;
        }
        if (const auto* costume = GameData::CostumeOf(user.BID[i]))
            data._armors[static_cast<eEquipSlot>(costume->EquipSlot)] = user.BID[i];
    }
    return data;
}

void GameMode::UpdateModeItem(const std::vector<UserEquipData>& list) {
    for (const UserEquipData& user : list) UpdateModeItem(user);
}

GameMode::PlayerData& GameMode::UpdateModeItem(const UserEquipData& user) {
    PlayerData& data = playerDatas()[user.UKey];
    const auto& rules = GameRoom::currentRoomInfo().RO;
    if (rules.SPW) CalcItem(rules.SPWT, data._weaponIDs);
    data._weaponIDs[static_cast<std::size_t>(eEquipSlot::MODEITEMSLOT1)] = 0;
    return data;
}

// Knives are always allowed.
void GameMode::CalcItem(int selectWeapon, std::array<int, 9>& itemCodes) {
    for (std::size_t slot = 0; slot < ItemManager::MaxWeaponSlot; ++slot) {
        const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(itemCodes[slot]);
        if (weapon && weapon->nWeaponClass != selectWeapon && weapon->nWeaponClass != WEAPON_CLASS_STRIKE)
            itemCodes[slot] = 0;
    }
}

// ---- players ----

void GameMode::AddGamePlayerComponent(SceneObject& object) { _gamePlayer = object.Add<GamePlayer>(); }
Owned<Game3rdPlayer> GameMode::Create3rdPlayer() { return Owned<Game3rdPlayer>(new Game3rdPlayer(*this)); }

GameMode::Player GameMode::Create3rdPlayer(const std::string& ukey, int playerIndex) {
    auto made = Create3rdPlayer();
    made->playerIndex = playerIndex;
    const Player player = made.get();
    Add3rdPlayer(ukey, std::move(made));
    _3rdPlayers[playerIndex] = player;
    return player;
}

void GameMode::Add3rdPlayer(const std::string& ukey, Owned<Game3rdPlayer> player) {
    const auto before = std::exchange(_3rdPlayersByUkey[ukey], std::move(player));
    if (!before) return;  // else he was in already, and comes in anew
    if (const auto known = _3rdPlayers.find(before->playerIndex);
        known != _3rdPlayers.end() && known->second == before.get())
        _3rdPlayers.erase(known);
    before->ExitWorld();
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

int GameMode::GetRemainPlayablePlayerCount() const {
    return static_cast<int>(std::ranges::count_if(
        _3rdPlayers, [](const auto& entry) { return entry.second->team != Game3rdPlayer::OBSERVER_TEAM; }));
}

bool GameMode::IsSameTeam(const Game3rdPlayer& a, const Game3rdPlayer& b) const { return a.team == b.team; }
bool GameMode::IsSameTeam(const GamePlayer& a, const Game3rdPlayer& b) const { return a.team == b.team; }

bool GameMode::IsTeamMatch() const {
    constexpr eModeIndex kTeams[] = {ModeIndex_TeamDeath, ModeIndex_TeamMatch, ModeIndex_BotMode_DM,
                                     ModeIndex_BombMatch, ModeIndex_Eliminate};
    return std::ranges::count(kTeams, gameModeIndex) > 0;
}

// Marks are for the eyes of whoever is being watched, and only over those who have come.
void GameMode::SetTeam(Game3rdPlayer& player) {
    const Player watched = Get3rdPlayer(GameCameraManager::Instance().currentPlayer);
    const bool enemy = watched && player.isParticipate && player.team != Game3rdPlayer::OBSERVER_TEAM &&
                       !IsSameTeam(*watched, player);
    player.SetTeam(enemy ? 0 : -1);
}

void GameMode::SetTeamBeacon() {
    for (const auto& [index, player] : _3rdPlayers) SetTeam(*player);
}

void GameMode::OnVisibleGVModel(const Player& player, bool visible) {
    if (!player) return;
    visible = visible && player->isParticipate;  // until then he stands nowhere
    player->SetGVModelRender(visible);
    const bool isArmed = visible && !player->IsDead;  // what he held lies beside him
    player->SetGVWeaponRender(isArmed);
    player->SetHitBoxActiveCollider(isArmed);
    player->SetAnimatorEnable(visible);
}

void GameMode::IgnoreOwnsHitBoxes(int characterIndex, const Ref<Collider>& collider) {
    if (const Player player = Get3rdPlayer(characterIndex)) player->IgnoreCollision(collider);
}

// More kills, then fewer deaths, then more assists.
bool GameMode::SortUserScore(const Player& a, const Player& b) {
    const auto rank = [](const Player& player) {
        const ReplicationData& data = player->replicationData;
        return std::tuple(-data._kill, data._death, -data._assist);
    };
    return rank(a) < rank(b);
}

void GameMode::UpdateUserRank() {
    _UserRankTaeamA.clear();
    _UserRankTaeamB.clear();
    for (const auto& [index, player] : _3rdPlayers) {
        if (player->team == 0) _UserRankTaeamA.push_back(player);
        if (player->team == 1) _UserRankTaeamB.push_back(player);
    }
    std::ranges::sort(_UserRankTaeamA, &SortUserScore);
    std::ranges::sort(_UserRankTaeamB, &SortUserScore);
}

void GameMode::Clear() {
    _UserRankTaeamA.clear();
    _UserRankTaeamB.clear();
    _3rdPlayers.clear();
    _3rdPlayersByUkey.clear();
}

// ---- the local player and his HUD ----

Ref<GamePlayer> GameMode::GetGamePlayer() const { return _gamePlayer; }
bool GameMode::IsLocalPlayer(int charIndex) const { return _gamePlayer && _gamePlayer->IsPlayer(charIndex); }
Ref<NHUDManager> GameMode::GetGameHud() const { return _gameHud; }
PvPlayerViewer& GameMode::GetPvPlayerViewer() const { return *_pvPlayerViewer; }

void GameMode::SetShowGameHudRoot(bool show) {
    if (_gameHud) MatchEvents::Instance().shown(show);
}

void GameMode::SetGameHudRootAlpha(bool isShow, float /*duration*/) {
    if (_gameHud) MatchEvents::Instance().hudVisibilityChanged(isShow);
}

// ---- the match in the frame ----

void GameMode::Initialize() {
    Application::Instance().runsInBackground = true;
    const auto client = Define::QivClient();
    const int map = client->QivSceneManager().curMapIndex;
    const auto* maps = GameData::getMapInfoTable();
    if (!maps || !maps->GetItem(map))
        return QivLog::LogError("GameMode.Initialize MapTable Error Index - " + std::to_string(map));

    const auto body = Copy(client->_playableObject.Get());
    body->SetActive(true);
    const auto cameraOf = [&](const char* name) {
        const auto eye = body->Find(name);
        return eye ? eye->Get<Camera>() : nullptr;
    };
    auto& cameras = GameCameraManager::Instance();
    cameras.Initialize(cameraOf("PVCamera"), cameraOf("GameCamera"));
    cameras.SetCameraMode(GameCameraManager::CameraState::WorldCamera);

    _pvPlayerViewer = Owned<PvPlayerViewer>(new PvPlayerViewer);
    _pvPlayerViewer->Initialize();
    AddGamePlayerComponent(*body);
    _gamePlayer->Initialize();

    _gameHud = MatchEvents::Instance().hud;
    InitHud();
    SetShowGameHudRoot(false);
}

void GameMode::InitHud() {
    if (_gameHud) MatchEvents::Instance().initialised();
}

void GameMode::EnterWorld() {
    if (const auto objects = Define::QivWorldObjMgr()) objects->EnterWorld();
    if (_gameHud) {
        MatchEvents::Instance().worldEntered();
        MatchEvents::Instance().startCameraChanged(false);
    }
    SetShowGameHudRoot(true);
    SetGameHudRootAlpha(false, 0);  // until the loading screen has gone
    if (GameRoom::ans_intrusion_start())
        SendIntrusionLoadingEnd();
    else
        SendEnterWorld();
    UpdateUserRank();
}

void GameMode::ExitWorld() {
    _subscriptionOwner = nullptr;
    sPlayRoomUserList().clear();
    // Its end may be on the way to him: what he has gained is his.
    QivSignalR::Manager::OnSyncAdd(QivSignalR::eHubType::game, "SYNC_GAME_END",
                                   &LobbyRoundResultUI::FUNC_SYNC_GAME_END);
    _coDieCamera.Stop();
    DropItemElement::ClearManagedElement();
    InteractItemElement::RemoveAll();
    if (const auto objects = Define::QivWorldObjMgr()) objects->ExitWorld();
    if (_gameHud) MatchEvents::Instance().left();
    if (_pvPlayerViewer) _pvPlayerViewer->OnExitWorld();
    for (const auto& [index, player] : std::map(_3rdPlayers)) player->ExitWorld();
    GameCameraManager::Instance().OnExitWorld();
}

void GameMode::FirstUpdate() {
    if (_gamePlayer) _gamePlayer->FirstUpdate();
}

void GameMode::OnKeyInputUpdate() { QivInputManager::OnUpdate(); }

void GameMode::Update() {
    const auto delta = static_cast<float>(World::current->clock.delta);
    if (_gamePlayer) _gamePlayer->OnUpdate(delta);
    for (const auto& [index, player] : std::map(_3rdPlayers))
        if (player) player->Update(delta);
    GameCameraManager::Instance().Update();  // whom it follows stands where he is drawn
    Define::EffectManager().Update();
}
