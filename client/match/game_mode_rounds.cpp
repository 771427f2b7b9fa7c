// A match in time: everybody's models load, rounds begin and end, late players join, the dead watch.
#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/popup_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/ingame_loader.h"
#include "client/match/match_events.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/manager.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/social/profile/profile.h"
#include "client/world/map/breakables.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/event_object_manager.h"
#include "client/world/map/qiv_world.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::LobbyProtocol::RoomUserInfo;
using QivServerCommon::LobbyProtocol::UserEquipData;
using Cameras = GameCameraManager;

// ---- until all models are there ----

void GameMode::AddCreatingModelList(const std::string& ukey, int id) {
    sPlayRoomUserList()[ukey].push_back(id);
}

void GameMode::RemoveCreatingList(const std::string& ukey, int id) {
    auto& all = sPlayRoomUserList();
    const auto user = all.find(ukey);
    if (user == all.end()) return;
    const auto model = std::ranges::find(user->second, id);
    if (model == user->second.end()) return;
    user->second.erase(model);
    if (user->second.empty()) all.erase(user);
    if (!all.empty()) return;
    if (GameRoom::ans_intrusion_start())  // the server knows from the answer that this one came late
        GameRoom::ans_intrusion_start() = nullptr;
    else if (_sync_intrusion_start_player_info)
        _sync_intrusion_start_player_info = nullptr;
    else
        SendLoadingEnd();
}

void GameMode::OnRecevieSetEnterWorld(const std::vector<std::string>& ukeys) {
    sPlayRoomUserList().clear();
    for (const std::string& ukey : ukeys) {
        AddCreatingModelList(ukey, playerDatas()[ukey]._characterID);
        Add3rdPlayer(ukey, Create3rdPlayer());
    }
}

// ---- joining a match that runs ----

namespace {

UserEquipData EquipmentOf(const PlayerSnapshotInfo& player) {
    UserEquipData equipment;
    equipment.UKey = player.UKey;
    equipment.BID = player.BID;
    equipment.CID = player.CID;
    return equipment;
}

int WhyNotIn(int result) {
    constexpr int kEndsSoon = 101117, kIsOver = 300432, kFailed = 100459;
    if (result == eRtn_Room_End_Game_Soon) return kEndsSoon;
    return result == eRtn_Room_Ended_Game || result == eRtn_User_Game_Not_Found ? kIsOver : kFailed;
}

}  // namespace

void GameMode::OnReceiveIntrusionLoadingEnd(const std::string& text) {
    const auto answer = QivSignalR::ReadAnswer<ANS_INTRUSION_LOADING_END>(text);
    const auto mine = std::ranges::find(answer.PSIL, MyInfo::Instance().UKey, &PlayerSnapshotInfo::UKey);
    if (answer.RS != 0 || mine == answer.PSIL.end())  // without a place in the match there is nothing to join
        return Define::QivClient()->LeaveMatch(WhyNotIn(answer.RS));
    OnRecevieSetEnterMyInfo(mine->CI, mine->T, mine->NN);
    std::vector<std::string> keys;
    for (const PlayerSnapshotInfo& player : answer.PSIL) {
        keys.push_back(player.UKey);
        if (playerDatas().contains(player.UKey)) continue;
        SetPlayerEquipData(EquipmentOf(player));  // he has come while this one loaded
        IngameLoader::Instance().DownloadDuringMatch(player.UKey);
    }
    OnRecevieSetEnterWorld(keys);
    for (const PlayerSnapshotInfo& player : answer.PSIL) AddPlayerFromSnapshot(player);
    ApplySnapshot(answer.GSI);
    SetShowGameHudRoot(true);
    SetGameHudRootAlpha(false, 0);
    if (Cameras::isObserverTeam()) return;  // his menu has found somebody whom he follows
    Cameras::Instance().SetPlayer(mine->CI, Cameras::CameraState::DeadCam);
    StartDieCamera({});
}

void GameMode::ApplySnapshot(const GameSnapshotInfo& match) {
    phase = match.PH;
    OnRecevieSetGameReplicationInfoAll(match.ATS, match.BTS);
    for (const DropItem& thing : match.DI) {
        IngameLoader::Instance().DownloadDuringMatch(thing.ID);
        if (thing.RM > 0) DropItemElement::Create(thing);  // else it is one of the map's own
    }
    ApplyMapSnapshot(match);
    MatchEvents& view = MatchEvents::Instance();
    view.joinedInProgress();
    if (phase == Phase::Ready) view.roundCountdownStarted(static_cast<float>(match.LT));
    if (Cameras::isObserverTeam()) return;
    view.crossHairVisibilityChanged(false, 0);
    view.observingStarted();
}

void GameMode::ApplyMapSnapshot(const GameSnapshotInfo& match) {
    for (const int thing : match.BO) QivBreakableObject::HideBroken(thing);
    for (const int thing : match.UO)
        if (const auto world = QivWorld::instance()) world->DoInteractionEvent(thing, 1);
}

void GameMode::OnIntrusionStartPlayerInfo(const SYNC_INTRUSION_START_PLAYER_INFO& info) {
    const PlayerSnapshotInfo& player = info.PSI;
    if (player.UKey == MyInfo::Instance().UKey) return;
    _sync_intrusion_start_player_info = std::make_unique<SYNC_INTRUSION_START_PLAYER_INFO>(info);

    RoomUserInfo user;
    user.TI = player.T;
    user.UKey = player.UKey;
    user.SI = static_cast<decltype(user.SI)>(player.CI);
    user.ST = 1;
    user.TE = player.TE;
    user.NN = player.NN;
    GameRoom::sData().Set(player.UKey, user);

    SetPlayerEquipData(EquipmentOf(player));
    IngameLoader::Instance().DownloadDuringMatch(player.UKey);
    AddCreatingModelList(player.UKey, player.CID);
    Add3rdPlayer(player.UKey, Create3rdPlayer());
    AddPlayerFromSnapshot(player);
    constexpr int kHasCome = 110679;
    if (player.T != Game3rdPlayer::OBSERVER_TEAM) AddSystemChatMessage(kHasCome, player.NN);
}

// ---- rounds ----

void GameMode::OnMsgSCRoundStartReady(Hub&, const Push& push) {
    OnRecevieSetRoundStartReady(QivSignalR::ReadPush<SYNC_ROUND_START_READY>(push).waitingTime);
}

void GameMode::OnRecevieSetRoundStartReady(float waitingTime) {
    phase = Phase::Ready;
    if (_gamePlayer) _gamePlayer->ClearDropWeaponList();
    EventObjectManager::SetEventObjectActive(true);
    DropItemElement::ClearManagedElement();
    MatchEvents::Instance().roundCountdownStarted(waitingTime);
}

void GameMode::OnRecevieSetRoundStart() {
    phase = Phase::Playing;
    Define::SoundMgr().PlaySound("sound_ann_round_start", nullptr, false);
}

void GameMode::OnRecevieSetRoundEnd() {
    phase = Phase::RoundEnded;
    Profile::sData().Clear();
}

void GameMode::PlayRoundEndBGM(int winTeam) {
    const Player watched = Get3rdPlayer(Cameras::Instance().currentPlayer);
    if (watched)
        Define::SoundMgr().PlayBgm(winTeam == -1 || winTeam == watched->team ? "roundwin" : "roundlose");
}

void GameMode::PlayGameEndBGM(int winTeam) {
    const int index = Cameras::Instance().currentPlayer;
    const Player watched = Get3rdPlayer(index);
    if (!watched && !Cameras::isObserverTeam())  // the one he watched may have ended it by leaving
        return QivLog::LogError(" *** [ GameMode.PlayGameEndBGM ] currentPlayer is null Index : " +
                                std::to_string(index));
    const bool isWon = !watched || winTeam == -1 || winTeam == watched->team;
    Define::SoundMgr().PlayBgm(isWon ? "gamewin" : "gamelose");
}

void GameMode::OnReceiveGameEnd(int winTeam) { PlayGameEndBGM(winTeam); }

void GameMode::OnRecevieSetGameReplicationInfoAll(int blScore, int grScore) {
    RedTeamScore = blScore;
    BlueTeamScore = grScore;
}

void GameMode::OnRecevieSetGameReplicationInfo(int type, int value1, int value2) {
    if (type == eChangeATeamScore || type == eChangeBothTeamScore) RedTeamScore = value1;
    if (type == eChangeBTeamScore) BlueTeamScore = value1;
    if (type == eChangeBothTeamScore) BlueTeamScore = value2;
}

// ---- after death ----

void GameMode::StartDieCamera(const Player& killer) {
    Cameras::Instance().SetCameraMode(Cameras::CameraState::DeadCam);
    _coDieCamera.Stop();
    _coDieCamera = Define::QivClient()->RunCoroutine(DieCamera(killer));
}

bool GameMode::AllowsRespawn() const {
    constexpr eModeIndex kForGood[] = {ModeIndex_BombMatch, ModeIndex_Eliminate, ModeIndex_AIRaid};
    return std::ranges::count(kForGood, gameModeIndex) == 0;
}

// Servers bring one back after two seconds, a little sooner or later: others' eyes would only flash up then,
// and betray where somebody stands. Whoever comes late is brought soon, too.
Wait GameMode::WaitForRespawn(const Player& fallen) const {
    const double enough =
        World::current->clock.realTime + (AllowsRespawn() || phase == Phase::Waiting ? 3 : 2);
    return Until(
        [fallen, enough] { return (fallen && !fallen->IsDead) || World::current->clock.realTime >= enough; });
}

Coroutine GameMode::DieCamera(Player killer) {
    const Player fallen = Get3rdPlayer(Cameras::Instance().currentPlayer);
    co_await WaitForRespawn(fallen);
    if (_gamePlayer && !_gamePlayer->GetDeadState()) co_return;       // he is back already
    if (fallen && ObserveNextPlayer(fallen->playerIndex)) co_return;  // the one he watches is
    ObserveAfterDeath(killer);
}

void GameMode::ObserveAfterDeath(const Player& killer) {
    if (!killer && phase == Phase::Waiting) ObserveTeammates();  // until there is somebody to fight
}

void GameMode::OnObservedPlayerLeft() {
    auto& cameras = Cameras::Instance();
    if (!_gamePlayer || Cameras::isObserverTeam()) return;  // the observer's menu finds one
    ObserveAfterDeath({});
    if (cameras.currentState != Cameras::CameraState::ObservePV || Get3rdPlayer(cameras.currentPlayer))
        return;
    cameras.SetPlayer(_gamePlayer->GetPlayerIndex(), Cameras::CameraState::DeadCam);
    MatchEvents::Instance().nobodyToObserve();
}

// Who has come late has no body that he could look at.
bool GameMode::ObserveTeammates() {
    if (ObserveNextPlayer()) return true;
    if (!QivSceneManager::IsLoadingScreenShown()) return false;
    Cameras::Instance().SetCameraMode(Cameras::CameraState::BombCam);
    MatchEvents::Instance().nobodyToObserve();
    QivSceneManager::UnLoadInGameLoadingScene({});
    return true;
}

bool GameMode::ObserveNextPlayer() {
    int next = -1;
    if (!GetNextObserverPlayer(next)) return false;
    Cameras::Instance().SetPlayer(next, Cameras::CameraState::ObservePV);
    return true;
}

bool GameMode::ObserveNextPlayer(int index) {
    const Player player = Get3rdPlayer(index);
    if (!player || player->IsDead || (_gamePlayer && _gamePlayer->GetPlayerIndex() == index)) return false;
    Cameras::Instance().SetPlayer(index, Cameras::CameraState::ObservePV);
    return true;
}

bool GameMode::GetNextObserverPlayer(int& next) const {
    next = -1;
    if (!_gamePlayer || !_gamePlayer->GetDeadState()) return false;
    const int current = Cameras::Instance().currentPlayer;
    const Player found =
        HasTeams() ? GetSurvivalNext3rdPlayer(_gamePlayer->team, current) : GetSurvivalNext3rdPlayer(current);
    if (!found || found->playerIndex == current) return false;
    next = found->playerIndex;
    return true;
}

// Tries `count` numbers in a circle, the one after `first` to begin with, and stops at `index`.
GameMode::Player GameMode::FindNextAlivePlayer(int first, int count, int offset, int index) const {
    for (int tried = 0, at = (first + 1) % count; tried < count; ++tried, at = (at + 1) % count) {
        if (at + offset == index) return {};
        const auto found = _3rdPlayers.find(at + offset);
        if (found != _3rdPlayers.end() && !found->second->IsDead && found->second->isParticipate)
            return found->second;
    }
    return {};
}

GameMode::Player GameMode::GetSurvivalNext3rdPlayer(int index) const {
    return FindNextAlivePlayer(index, 15, 0, index);
}

// Team A has the numbers 0 to 6, the others 7 to 13.
GameMode::Player GameMode::GetSurvivalNext3rdPlayer(int team, int index) const {
    if ((team == 1 && index <= 6) || (team == 0 && index > 6)) return GetSurvivalNext3rdPlayer(index);
    return FindNextAlivePlayer(index, 7, team == 0 ? 0 : 7, index);
}
