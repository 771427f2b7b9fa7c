// The course of a match: waiting until everybody has loaded, players who join later, rounds, and whom the
// dead watch.
#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/text_ids.h"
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
#include "client/net/protocol/room_info.h"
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

namespace {

constexpr int kPlayerJoined = 110679;  // "{0} has joined the match."
constexpr int kDraw = -1;              // in place of the team that has won

}  // namespace

// ---- loading: the match begins when all character models exist ----

void GameMode::AddCreatingModelList(const std::string& ukey, int id) {
    UnfinishedModels()[ukey].push_back(id);
}

namespace {

// Removes a character model from the lists of unfinished models. Returns whether it was the last unfinished
// model of all players.
bool RemoveUnfinishedModel(std::map<std::string, std::vector<int>>& modelsByUser, const std::string& ukey,
                           int characterID) {
    const auto user = modelsByUser.find(ukey);
    if (user == modelsByUser.end()) return false;
    std::vector<int>& models = user->second;
    const auto model = std::ranges::find(models, characterID);
    if (model == models.end()) return false;
    models.erase(model);
    if (models.empty()) modelsByUser.erase(user);
    return modelsByUser.empty();
}

}  // namespace

// A character model is finished, or its player has left. After the last model, the server is told that
// loading has ended, because the match begins when all clients have said so. If the last model belongs to a
// player who joins a running match, nothing is sent.
void GameMode::OnModelFinished(const std::string& userKey, int characterItemID) {
    const bool wasLastModel = RemoveUnfinishedModel(UnfinishedModels(), userKey, characterItemID);
    if (!wasLastModel) return;
    if (IsJoiningRunningMatch())
        GameRoom::ans_intrusion_start() = nullptr;  // the local player has joined now
    else if (IsLateJoinerLoading())
        _sync_intrusion_start_player_info = nullptr;  // the other player has joined now
    else
        SendLoadingEnd();
}

// Creates all players of the match. Their character models follow later; OnModelFinished() counts them.
void GameMode::OnRecevieSetEnterWorld(const std::vector<std::string>& userKeys) {
    UnfinishedModels().clear();  // no model is being created yet
    for (const std::string& ukey : userKeys) CreatePlayerObject(ukey, playerDatas()[ukey]._characterID);
}

// Creates the object of a player whom the server has announced. The player's name, team and character model
// follow with OnRecevieSetPlayerIn(). Until the model is finished, it is in the list of unfinished models.
void GameMode::CreatePlayerObject(const std::string& userKey, int characterItemID) {
    AddCreatingModelList(userKey, characterItemID);
    Add3rdPlayer(userKey, Create3rdPlayer());
}

// ---- joining a running match ----

namespace {

UserEquipData EquipmentOf(const PlayerSnapshotInfo& player) {
    UserEquipData equipment;
    equipment.UKey = player.UKey;
    equipment.SetItemsBySlot(player.ItemsBySlot());
    equipment.SetCharacter(player.CharacterId());
    return equipment;
}

// Makes the entry for the room's list of users from what the server has sent about a player of the match.
RoomUserInfo RoomUserOf(const PlayerSnapshotInfo& player) {
    RoomUserInfo user;
    user.UKey = player.UKey;
    user.SetNickname(player.Nickname());
    user.SetTeam(player.Team());
    user.SetSeat(player.PlayerIndex());
    user.SetState(eRoom_Waiting);
    user.SetTotalExperience(player.TotalExperience());
    return user;
}

// The text that tells the player why joining a running match has failed.
int JoinErrorText(int resultCode) {
    switch (resultCode) {
        case eRtn_Room_End_Game_Soon:
            return text_id::kMatchEndsSoon;
        case eRtn_Room_Ended_Game:
        case eRtn_User_Game_Not_Found:
            return text_id::kMatchIsOver;
        default:
            return text_id::kConnectionFailed;
    }
}

}  // namespace

bool GameMode::IsJoiningRunningMatch() { return GameRoom::ans_intrusion_start() != nullptr; }

void GameMode::OnReceiveIntrusionLoadingEnd(const std::string& json) {
    const auto answer = QivSignalR::ReadAnswer<ANS_INTRUSION_LOADING_END>(json);
    JoinRunningMatch(answer.ResultCode(), answer.Players(), answer.MatchState());
}

// Lets the local player take part in a match that is already running. The server has sent all players and the
// present state. If joining has failed, the player leaves.
void GameMode::JoinRunningMatch(int resultCode, const std::vector<PlayerSnapshotInfo>& players,
                                const GameSnapshotInfo& matchState) {
    if (resultCode != eRtn_Success) return Define::QivClient()->LeaveMatch(JoinErrorText(resultCode));
    const auto localPlayer = std::ranges::find(players, MyInfo::Instance().UKey, &PlayerSnapshotInfo::UKey);
    if (localPlayer == players.end()) return Define::QivClient()->LeaveMatch(text_id::kConnectionFailed);

    SetLocalPlayerInfo(*localPlayer);
    AddPlayersOfRunningMatch(players);  // the local player, too
    ApplySnapshot(matchState);
    ActivateHudBehindLoadingScreen();  // from now on, the HUD receives the server's messages
    // For observers, the HUD's observer menu sets the camera.
    if (!Cameras::isObserverTeam()) WatchMatchUntilFirstSpawn(localPlayer->PlayerIndex());
}

// Stores the local player's index, team and name, which the server has sent.
void GameMode::SetLocalPlayerInfo(const PlayerSnapshotInfo& localPlayer) {
    OnRecevieSetEnterMyInfo(localPlayer.PlayerIndex(), localPlayer.Team(), localPlayer.Nickname());
}

// The local player has joined a running match: lets the player watch it like a dead player until the first
// spawn.
void GameMode::WatchMatchUntilFirstSpawn(int localPlayerIndex) {
    const Player noKiller;
    Cameras::Instance().SetPlayer(localPlayerIndex, Cameras::CameraState::DeadCam);
    StartDieCamera(noKiller);  // after some seconds, the camera leaves the local player
}

// Stores what a player brings into the match, and starts to download the models and sounds.
void GameMode::LoadEquipment(const PlayerSnapshotInfo& player) {
    const std::string& userKey = player.UKey;
    SetPlayerEquipData(EquipmentOf(player));
    IngameLoader::Instance().DownloadDuringMatch(userKey);
}

// Adds all players of a running match that the local player joins. The equipment of players who joined while
// this client was loading isn't known yet, so it is loaded here.
void GameMode::AddPlayersOfRunningMatch(const std::vector<PlayerSnapshotInfo>& players) {
    std::vector<std::string> userKeys;
    for (const PlayerSnapshotInfo& player : players) {
        userKeys.push_back(player.UKey);
        const bool isEquipmentKnown = playerDatas().contains(player.UKey);
        if (!isEquipmentKnown) LoadEquipment(player);
    }
    OnRecevieSetEnterWorld(userKeys);  // creates the players' objects, which the snapshots fill
    for (const PlayerSnapshotInfo& player : players) AddPlayerFromSnapshot(player);
}

namespace {

// Shows the HUD of a dead player, because the local player has just joined a running match and hasn't spawned
// yet. Observers have a HUD of their own.
void ShowHudOfDeadPlayer() {
    constexpr bool kIsCrossHairVisible = false;
    constexpr int kNoWeapon = 0;
    if (Cameras::isObserverTeam()) return;
    MatchEvents::Instance().crossHairVisibilityChanged(kIsCrossHairVisible, kNoWeapon);
    MatchEvents::Instance().observingStarted();
}

}  // namespace

// Shows a running match as it is now: phase, scores, items on the ground and the map's objects.
void GameMode::ApplySnapshot(const GameSnapshotInfo& snapshot) {
    const auto secondsLeft = static_cast<float>(snapshot.SecondsLeft());  // until the round starts or ends
    phase = snapshot.Phase();
    OnRecevieSetGameReplicationInfoAll(snapshot.TeamAScore(), snapshot.TeamBScore());  // sets the scores
    ShowItemsOnGround(snapshot.ItemsOnGround());
    ApplyMapSnapshot(snapshot);
    MatchEvents::Instance().joinedInProgress();
    if (phase == Phase::Ready) MatchEvents::Instance().roundCountdownStarted(secondsLeft);
    ShowHudOfDeadPlayer();  // until the local player spawns
}

// Shows the items that players have dropped. Those that belong to the map are only downloaded, because the
// map creates them itself.
void GameMode::ShowItemsOnGround(const std::vector<DropItem>& items) {
    for (const DropItem& item : items) {
        const int itemID = item.ItemID(), secondsUntilRemoved = item.SecondsLeft();
        IngameLoader::Instance().DownloadDuringMatch(itemID);
        const bool belongsToMap = secondsUntilRemoved <= 0;
        if (!belongsToMap) DropItemElement::Create(item);
    }
}

// Shows which objects of the map are broken, and which doors and the like have been used.
void GameMode::ApplyMapSnapshot(const GameSnapshotInfo& snapshot) {
    constexpr int kUsed = 1;  // a state of the map's usable objects; they all begin with 0
    for (const int objectNumber : snapshot.BrokenObjects()) QivBreakableObject::HideBroken(objectNumber);
    for (const int objectNumber : snapshot.UsedObjects())
        if (const auto world = QivWorld::instance()) world->DoInteractionEvent(objectNumber, kUsed);
}

// Another player joins the running match. A message about the local player is ignored.
void GameMode::OnPlayerJoinedLate(const SYNC_INTRUSION_START_PLAYER_INFO& message) {
    const PlayerSnapshotInfo& player = message.Player();
    const bool isLocalPlayer = player.UKey == MyInfo::Instance().UKey;
    if (isLocalPlayer) return;
    // Makes IsLateJoinerLoading() true, so that OnModelFinished() doesn't report the end of loading again.
    _sync_intrusion_start_player_info = std::make_unique<SYNC_INTRUSION_START_PLAYER_INFO>(message);
    AddLateJoiner(player);
}

// Adds a late joiner both to the match and to the room's list of users. The character model appears as soon
// as it is loaded.
void GameMode::AddLateJoiner(const PlayerSnapshotInfo& player) {
    const std::string& userKey = player.UKey;
    auto& usersInRoom = GameRoom::sData();
    usersInRoom.Set(userKey, RoomUserOf(player));
    LoadEquipment(player);
    CreatePlayerObject(userKey, player.CharacterId());
    AddPlayerFromSnapshot(player);
    if (player.Team() != Game3rdPlayer::OBSERVER_TEAM) AddSystemChatMessage(kPlayerJoined, player.Nickname());
}

// ---- rounds ----

void GameMode::OnMsgSCRoundStartReady(Hub&, const Push& push) {
    OnRecevieSetRoundStartReady(QivSignalR::ReadPush<SYNC_ROUND_START_READY>(push).waitingTime);
}

// A round begins in `waitingTime` seconds: items of the last one disappear, and the map is reset.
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

// Plays the music of victory if the team of the player whom the camera follows has won, otherwise that of
// defeat. A draw counts as a victory.
void GameMode::PlayRoundEndBGM(int winningTeam) {
    const Player watched = Get3rdPlayer(Cameras::Instance().currentPlayer);
    if (!watched) return;
    const bool hasWon = winningTeam == kDraw || winningTeam == watched->team;
    Define::SoundMgr().PlayBgm(hasWon ? "roundwin" : "roundlose");
}

// Plays the music of victory or defeat at the end of the match, for the team of the player whom the camera
// follows. If an observer's watched player has left, there is no team to go by, and the music of victory is
// played.
void GameMode::PlayGameEndBGM(int winningTeam) {
    const int watchedIndex = Cameras::Instance().currentPlayer;
    const Player watched = Get3rdPlayer(watchedIndex);
    if (!watched && !Cameras::isObserverTeam())
        return QivLog::LogError(" *** [ GameMode.PlayGameEndBGM ] currentPlayer is null Index : " +
                                std::to_string(watchedIndex));
    const bool hasWon = !watched || winningTeam == kDraw || winningTeam == watched->team;
    Define::SoundMgr().PlayBgm(hasWon ? "gamewin" : "gamelose");
}

void GameMode::OnReceiveGameEnd(int winningTeam) { PlayGameEndBGM(winningTeam); }

void GameMode::OnRecevieSetGameReplicationInfoAll(int redScore, int blueScore) {
    RedTeamScore = redScore;
    BlueTeamScore = blueScore;
}

// Updates the score of one or both teams. `type`, an eGameReplicationType, says which. If it is both,
// `value1` is the red team's score and `value2` the blue team's. The other types only matter to some modes,
// which override this function.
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
    constexpr eModeIndex kModesWithoutRespawn[] = {ModeIndex_BombMatch, ModeIndex_Eliminate,
                                                   ModeIndex_AIRaid};
    return std::ranges::count(kModesWithoutRespawn, gameModeIndex) == 0;
}

// Waits until the player has respawned, or until the camera may leave the body. The server respawns players
// after about two seconds. If the camera left sooner, it would show another player for a moment, and betray
// where that player is.
Wait GameMode::WaitForRespawn(const Player& deadPlayer) const {
    const bool respawnsSoon = AllowsRespawn() || phase == Phase::Waiting;
    const int maxSeconds = respawnsSoon ? 3 : 2;
    const double endTime = World::current->clock.realTime + maxSeconds;
    return Until([deadPlayer, endTime] {
        const bool hasRespawned = deadPlayer && !deadPlayer->IsDead;
        return hasRespawned || World::current->clock.realTime >= endTime;
    });
}

// Shows the body of the player whom the camera followed. If neither the local player nor the dead player has
// respawned after that, ObserveAfterDeath() decides what the camera shows next.
Coroutine GameMode::DieCamera(Player killer) {
    const Player deadPlayer = Get3rdPlayer(Cameras::Instance().currentPlayer);
    co_await WaitForRespawn(deadPlayer);
    const bool hasLocalPlayerRespawned = _gamePlayer && !_gamePlayer->GetDeadState();
    if (hasLocalPlayerRespawned) co_return;
    // The dead player may be a teammate whom the local player watched, and who lives again.
    if (deadPlayer && ObserveNextPlayer(deadPlayer->playerIndex)) co_return;
    ObserveAfterDeath(killer);
}

// By default, the camera stays at the local player's own body. While the match waits for opponents, a player
// whom nobody has killed, for example after joining late, watches a teammate.
void GameMode::ObserveAfterDeath(const Player& killer) {
    if (!killer && phase == Phase::Waiting) ObserveTeammates();
}

// The player whom the camera followed has left the match: finds another one, or returns to the own body.
void GameMode::OnObservedPlayerLeft() {
    auto& cameras = Cameras::Instance();
    if (!_gamePlayer || Cameras::isObserverTeam()) return;  // the HUD's observer menu finds the next player
    ObserveAfterDeath({});
    const bool followsMissingPlayer =
        cameras.currentState == Cameras::CameraState::ObservePV && !Get3rdPlayer(cameras.currentPlayer);
    if (!followsMissingPlayer) return;
    cameras.SetPlayer(_gamePlayer->GetPlayerIndex(), Cameras::CameraState::DeadCam);
    MatchEvents::Instance().nobodyToObserve();
}

// Watches a living teammate. If there is none and the local player has just joined, shows the map instead of
// the loading screen, because the player has no body yet. Returns false if the camera stays where it is.
bool GameMode::ObserveTeammates() {
    if (ObserveNextPlayer()) return true;
    const bool hasJustJoined = QivSceneManager::IsLoadingScreenShown();
    if (!hasJustJoined) return false;
    Cameras::Instance().SetCameraMode(Cameras::CameraState::BombCam);
    MatchEvents::Instance().nobodyToObserve();
    QivSceneManager::UnLoadInGameLoadingScene({});
    return true;
}

// Watches the next living player through that player's eyes. Returns false if there is none.
bool GameMode::ObserveNextPlayer() {
    int nextIndex = -1;
    if (!GetNextObserverPlayer(nextIndex)) return false;
    Cameras::Instance().SetPlayer(nextIndex, Cameras::CameraState::ObservePV);
    return true;
}

// Watches the player with this character index. Returns false for the dead and for the local player.
bool GameMode::ObserveNextPlayer(int index) {
    const Player player = Get3rdPlayer(index);
    if (!player || player->IsDead) return false;
    const bool isLocalPlayer = _gamePlayer && _gamePlayer->GetPlayerIndex() == index;
    if (isLocalPlayer) return false;
    Cameras::Instance().SetPlayer(index, Cameras::CameraState::ObservePV);
    return true;
}

// Finds whom the dead local player can watch after the present one: a teammate, or anybody in a mode without
// teams. Returns false if there is nobody else, or if the local player lives.
bool GameMode::GetNextObserverPlayer(int& next) const {
    next = -1;
    if (!_gamePlayer || !_gamePlayer->GetDeadState()) return false;
    const int currentIndex = Cameras::Instance().currentPlayer;
    const Player nextPlayer = HasTeams() ? GetSurvivalNext3rdPlayer(_gamePlayer->team, currentIndex)
                                         : GetSurvivalNext3rdPlayer(currentIndex);
    if (!nextPlayer || nextPlayer->playerIndex == currentIndex) return false;
    next = nextPlayer->playerIndex;
    return true;
}

// Finds the living player whose character index follows `index`, so that the dead can switch from one player
// to the next. Only the `count` indices from `firstIndex` on are searched; after the last comes the first
// again. Returns null if nobody else lives.
GameMode::Player GameMode::FindNextAlivePlayer(int firstIndex, int count, int index) const {
    for (int step = 1; step <= count; ++step) {
        const int candidateIndex = firstIndex + (index + step) % count;
        if (candidateIndex == index) return {};
        const auto candidate = _3rdPlayers.find(candidateIndex);
        if (candidate == _3rdPlayers.end()) continue;
        const Player& player = candidate->second;
        if (!player->IsDead && player->isParticipate) return player;
    }
    return {};
}

GameMode::Player GameMode::GetSurvivalNext3rdPlayer(int index) const {
    constexpr int kMaxPlayers = 15;
    return FindNextAlivePlayer(0, kMaxPlayers, index);
}

// Finds the living player of `team` who follows the player `index`. If the player `index` belongs to the
// other team, returns the next living player of either team.
GameMode::Player GameMode::GetSurvivalNext3rdPlayer(int team, int index) const {
    constexpr int kTeamSize = 7;  // team 0 has the character indices 0 to 6, team 1 those from 7 to 13
    const bool isIndexOfFirstTeam = index < kTeamSize;
    const bool isOtherTeam = (team == 1 && isIndexOfFirstTeam) || (team == 0 && !isIndexOfFirstTeam);
    if (isOtherTeam) return GetSurvivalNext3rdPlayer(index);
    return FindNextAlivePlayer(team == 0 ? 0 : kTeamSize, kTeamSize, index);
}
