#include "client/core/qiv_client.h"

#include <algorithm>

#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/qiv_hud_utility.h"
#include "client/core/ui/sub_loading.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/login/options/game_option.h"
#include "client/login/platform/platform_dependency.h"
#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/match/in_game_loading_scene.h"
#include "client/match/ingame_loader.h"
#include "client/match/last_match.h"
#include "client/match/match_events.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/game_hub.h"
#include "client/net/latency_listener.h"
#include "client/net/manager.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/push_handlers.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/qiv_physics.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/application/application.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/ui.h"

using namespace engine;
using QivSignalR::eConnectAddressType;
using QivSignalR::eHubType;
using QivSignalR::Manager;

FIELDS(QivClient, void, _playableObject)
REGISTER_COMPONENT(QivClient)

constexpr int kLoggedInElsewhere = 100458;  // "Your account has logged in on another device."

QivClient::QivClient() = default;
QivClient::~QivClient() = default;

// ---- start and frames ----

// Starts the client: creates the managers and the scene switcher, which persist in all scenes.
void QivClient::OnCreated() {
    Application::Instance().frameRate = _MAX_FPS;
    KeepAcrossScenes(&Owner());
    QivHudUtility::ITweenInitalize();
    CreateManagers();
    GameOption::Init();  // before the first sound, because the options contain the volume
    latencyListener = Owned<LatencyListener>(new LatencyListener);
    const auto switcher = Create("SceneSwitcher");
    KeepAcrossScenes(switcher);
    _sceneSwitcher = switcher->Add<::SceneSwitcher>();
}

void QivClient::CreateManagers() {
    Define::SoundMgr().Initialize();
    Define::QivPVModelFactory().Init();
    Define::QivGVModelFactory().Init();
}

namespace {

void EnableCollisions(int layer, int otherLayer) {
    QivPhysics::IgnoreLayerCollision(layer, otherLayer, false);
}
void DisableCollisions(int layer, int otherLayer) {
    QivPhysics::IgnoreLayerCollision(layer, otherLayer, true);
}

// The local player collides only with the map's floors and walls, with other characters, and with triggers.
void SetUpPlayerCollisions(const Layers& layers) {
    const int localPlayer = layers.IndexOf("PV");
    const int floorsAndWalls = layers.IndexOf("Character_Collider");
    const int otherCharacters = layers.IndexOf("GVModel");
    const int triggers = layers.IndexOf("Character_Trigger");
    QivPhysics::IgnoreLayerCollisionAll(localPlayer);
    for (const int layer : {floorsAndWalls, otherCharacters, triggers}) EnableCollisions(localPlayer, layer);
}

// Hit boxes are only there for shots, so they must not set off triggers. Each team's hit boxes have their own
// layer.
void SetUpHitBoxCollisions(const Layers& layers) {
    const int triggers = layers.IndexOf("Character_Trigger");
    for (const char* teamHitBoxes : {"HitBox_BL", "HitBox_GR"})
        DisableCollisions(layers.IndexOf(teamHitBoxes), triggers);
}

}  // namespace

// Sets which layers of objects collide with each other.
void QivClient::OnStart() {
    const auto& layers = World::current->layers;
    SetUpPlayerCollisions(layers);
    // The aim assist searches for these colliders with rays. They must not push anything.
    QivPhysics::IgnoreLayerCollisionAll(layers.IndexOf("AssistCollider"));
    SetUpHitBoxCollisions(layers);
}

namespace {

// Updates the running match. The input comes first, so that the player reacts to it in the same frame.
void UpdateMatch() {
    auto& match = GameModeAdapter::Instance();
    match.OnFirstUpdate();     // forgets the input of the previous frame
    match.OnKeyInputUpdate();  // reads the keys
    match.OnUpdate();          // moves players, camera and effects
}

}  // namespace

// Updates the loading overlay and the running match, and switches full screen on or off when F11 is pressed.
void QivClient::OnFrame() {
    SubLoading::Update();  // the loading overlay
    if (Controls::Instance().WasPressed(keys::F11)) SetScreenMode(!GetIsFullScreen());
    const bool isMatchRunning = IsStart;
    if (isMatchRunning) UpdateMatch();
}

void QivClient::OnPhysicsStep() {
    if (latencyListener) latencyListener->CheckLatency(IsStart);
}

void QivClient::OnLateFrame() { Controls::Instance().isCursorLocked = !NeedsMouseCursor(); }

void QivClient::OnApplicationQuit() {
    if (auto* nativeProxy = PlatformDependency::Elements::nativeProxy()) nativeProxy->Quit();
    Manager::CloseAll();
    if (latencyListener) latencyListener->ResetLatencyListener();
    latencyListener = nullptr;
}

// ---- the match ----

GameMode* QivClient::GetGameMode() const { return GameModeAdapter::Instance().GameMode(); }
GamePlayer* QivClient::GetGamePlayer() const {
    return GetGameMode() ? GetGameMode()->GetGamePlayer().Get() : nullptr;
}
NHUDManager* QivClient::GetGameHUD() const {
    return GetGameMode() ? GetGameMode()->GetGameHud().Get() : nullptr;
}

::QivSceneManager& QivClient::QivSceneManager() {
    if (!_QivSceneManager) _QivSceneManager = std::make_unique<::QivSceneManager>();
    return *_QivSceneManager;
}

void QivClient::InitClient() { QivInputManager::Init(); }

// Starts the match once its map is loaded.
void QivClient::OnEnterWorld() {
    UserSceneStays = eGame;  // maps aren't loaded by the scene switcher, which sets this otherwise
    if (latencyListener) latencyListener->ResetLatencyListener();
    if (auto* mode = GetGameMode()) {
        mode->Initialize();
        GameModeAdapter::Instance().OnEnterWorld();
    }
    GameRoom::sPlaying() = false;
}

namespace {

// Registers the handlers for messages about waiting rooms again. They replace the handlers of the match.
void RestoreRoomPushes() {
    QivSignalR::GameHub::SetSyncLobby();
    GameRoom::ClearRoom();
}

}  // namespace

// During a match, messages about waiting rooms aren't handled. The client handles them again as soon as the
// player leaves the room.
void QivClient::LeaveGameRoom() { GameRoom::onExitRoom() = &RestoreRoomPushes; }

// ---- exits ----

namespace {

// The loader of assets stops when a map is entered, but the lobby needs it again.
void RestartAssetLoader() {
    constexpr int kParallelLoads = 10;  // bundles that load at the same time
    if (auto* loader = Define::QivDataLoader()) loader->StartLoadCoroutine(kParallelLoads);
}

}  // namespace

void QivClient::StopLoadingMatch() {
    IngameLoader::Instance().Stop();
    QivSceneManager().Stop();
    if (const auto loading = World::current->Find<InGameLoadingScene>()) loading->KeepOnlyPicture();
}

// Stops the match, whether it is still loading or already running, and keeps nothing of it but its result.
// Its objects stay visible until the scene changes.
void QivClient::EndMatch() {
    StopLoadingMatch();
    IsStart = false;  // from now on, OnFrame no longer updates the match
    Define::EffectManager().OnExitWorld();
    GameModeAdapter::Instance().OnExitWorld();
    if (auto* mode = GetGameMode()) {
        mode->SetShowGameHudRoot(false);
        LastMatch::Instance().mode = mode->gameModeIndex;
    }
    RestartAssetLoader();
    GameRoom::ans_intrusion_start() = nullptr;  // forgets the server's answer to joining a running match
}

// Ends the match and shows its result. If the player leaves early with the exit button, the server is told
// first.
void QivClient::OnExitWorld(ExitGameReason reason) {
    if (auto* mode = GetGameMode(); mode && reason == eReasonExit_Btn) mode->SendExitWorld();
    EndMatch();
    LastMatch::Instance().reason = reason;
    LeaveGameRoom();
    _sceneSwitcher->SwitchScene(eSceneName::endgamescene_new);
}

// Ends the session: closes all connections, stops the match if there is one, and opens the login scene.
void QivClient::ReturnToLogin() {
    Manager::CloseAll();
    QivInputManager::init() = false;  // the next match binds the keys anew
    if (!latencyListener) latencyListener = Owned<LatencyListener>(new LatencyListener);
    latencyListener->ResetLatencyListener();
    if (IsStart) LastMatch::Instance().reason = eReasonExit_Error;
    EndMatch();
    GameRoom::ClearRoom();
    _sceneSwitcher->SwitchScene(eSceneName::mobileloginscene_new);
    login = false;  // the player has left the channel, a group of servers
}

void QivClient::OnDisconnecting() {
    if (login) ReturnToLogin();
}

void QivClient::MoveToServerCheckScene() {
    EndMatch();
    _sceneSwitcher->SwitchScene(eSceneName::serverCheckScene);
    Manager::CloseAll();
}

// Stops the match because of a problem. The result screen opens when the player has confirmed the popup.
void QivClient::LeaveMatch(const PopupText& reason) {
    if (auto* mode = GetGameMode()) mode->SendExitWorld();
    EndMatch();
    ShowExitPopup("", reason, &QivClient::ExitToResultScene);
}

// Closes all connections and shows the reason in a popup. The login scene opens when the player has confirmed
// it. Scene changes that were already requested are cancelled, because they would remove the popup.
void QivClient::EndSession(const PopupText& title, const PopupText& reason) {
    Manager::CloseAll();
    EndMatch();
    _sceneSwitcher->BlockSceneChanges();
    ShowExitPopup(title, reason, &QivClient::ReturnToLogin);
}

// Shows a popup whose button calls `exit`. Everything that blocks touches is removed first, so that the
// player can press the button.
void QivClient::ShowExitPopup(const PopupText& title, const PopupText& reason, void (QivClient::*exit)()) {
    if (const auto lobby = LobbyScene::instance()) lobby->SetUserEventClose(false);
    if (Ui::current) Ui::current->modalObjects.clear();
    IgnoreUiEventManager::Clear();
    SpawnSubLoading(false, "");
    PopupManager::ShowCommonPopup(ePopupType::OneButton, title, reason, {this, exit}, {});
}

void QivClient::QuitGame() { Application::Instance().Quit(); }

// ---- messages from and to the servers ----

namespace {

// Sends a notification to the auth, game and lobby server, as far as they are connected.
template <class Notification>
void NotifyConnectedServers(const Notification& notification) {
    // Each server, and the hub (the client's interface to the server) that sends messages to it.
    constexpr std::pair<eConnectAddressType, eHubType> servers[] = {
        {eConnectAddressType::auth, eHubType::auth},
        {eConnectAddressType::game, eHubType::game},
        {eConnectAddressType::lobby, eHubType::lobby},
    };
    for (const auto& [server, hub] : servers)
        if (Manager::IsAlive(server)) Manager::Notify(hub, notification);
}

}  // namespace

REGISTER_PUSH_HANDLER("SYNC_PING", &QivClient::FUNC_SYNC_PING, auth, lobby, game)
void QivClient::FUNC_SYNC_PING(HubProxy&, const HubMessage&) {
    NotifyConnectedServers(QivServerCommon::BaseProtocol::UPDATE_PONG());
}

REGISTER_PUSH_HANDLER("SYNC_DUPLICATE_AUTH", &QivClient::FUNC_SYNC_DUPLICATE_AUTH, auth)
// The account has logged in on another device, which ends the session here. The login scene must not log in
// automatically after this, because that would end the session on the other device.
void QivClient::FUNC_SYNC_DUPLICATE_AUTH(HubProxy&, const HubMessage&) {
    const auto client = Define::QivClient();
    if (!client) return;
    Blackboard::Instance().FromOption = true;  // prevents the automatic login
    client->EndSession("", kLoggedInElsewhere);
}
REGISTER_PUSH_HANDLER("SYNC_DUPLICATE_LOGIN", &QivClient::FUNC_SYNC_DUPLICATE_LOGIN, lobby)
void QivClient::FUNC_SYNC_DUPLICATE_LOGIN(HubProxy& hub, const HubMessage& push) {
    FUNC_SYNC_DUPLICATE_AUTH(hub, push);
}

void QivClient::FUNC_SYNC_DUPLICATE_GAME(HubProxy& hub, const HubMessage& push) {
    const auto client = Define::QivClient();
    if (client) client->latencyListener = nullptr;  // until the next login
    FUNC_SYNC_DUPLICATE_AUTH(hub, push);
}

// Notifies the servers when the app goes to the background and when it returns.
void QivClient::OnApplicationPause(bool isInBackground) {
    QivServerCommon::BaseProtocol::UPDATE_APP_BACKGROUND_NOTIFY notification;
    notification.SetInBackground(isInBackground);
    NotifyConnectedServers(notification);

    const double now = World::current->clock.realTime;
    const double secondsAway = now - _pausedAt;
    _pausedAt = now;  // also when the app returns: if a phone reports that twice, the pause counts once
    if (!isInBackground) EndSessionAfterLongPause(secondsAway);
}

// Ends the session if the app was in the background for too long, except in a match.
void QivClient::EndSessionAfterLongPause(double secondsAway) {
    const auto currentScene = UserSceneStays;
    const bool canEndSession = currentScene != eNone && currentScene != eGame;
    if (secondsAway >= MAX_PAUSED_TIME && canEndSession) EndSession("", text_id::kAwayTooLong);
}

// ---- the current scene ----

namespace {

struct SceneStay {
    const char* namePart;                    // part of the scene's name
    QivClient::USER_STAYS_SCENE sceneStays;  // what UserSceneStays becomes
    const char* analyticsEvent;
    bool sendsNickname;  // whether the event contains the player's name
};
constexpr SceneStay kSceneStays[] = {
    {"mobileloginscene", QivClient::eLogin, "JoinLogin", false},
    {"channelscene", QivClient::eChannel, "JoinChannel", true},
    {"lobbyscene", QivClient::eLobby, "JoinLobby", true},
    {"ingame", QivClient::eGame, "JoinGame", true},
    {"endgamescene", QivClient::eResult, "EndGame", true},
};

void SendAnalyticsEvent(const SceneStay& scene) {
    auto* analytics = PlatformDependency::Elements::analytics();
    if (!analytics) return;
    PlatformDependency::EventParameters parameters;
    if (scene.sendsNickname) parameters = {{"NickName", MyInfo::Instance().NickName}};
    analytics->SendEventMessage(scene.analyticsEvent, parameters);
}

}  // namespace

// Remembers in which kind of scene the player is, and reports it to the analytics.
void QivClient::SetUserSceneStays(const std::string& sceneName) {
    const auto isPartOfName = [&](const char* part) { return sceneName.find(part) != std::string::npos; };
    const auto* scene = std::ranges::find_if(kSceneStays, isPartOfName, &SceneStay::namePart);
    const bool isKnown = scene != std::end(kSceneStays);
    UserSceneStays = isKnown ? scene->sceneStays : eNone;
    if (isKnown) SendAnalyticsEvent(*scene);
}

// ---- input, cursor, screen ----

// Whether keys and touches control the player's character: while the cursor is locked, and during the touch
// beside the chat that closes the chat.
bool QivClient::CanInputPlayer() {
    return Controls::Instance().isCursorLocked || MatchEvents::Instance().isChatClosing();
}

// Whether anything on the screen has to be clicked. This is checked in each frame, so that menus and popups
// needn't report when they open or close.
bool QivClient::NeedsMouseCursor() const {
    return !IsStart || InGameLoadingScene::IsShown() || PopupManager::IsActiveIssueToken() ||
           MatchEvents::Instance().needsCursor();
}

void QivClient::SetScreenMode(bool full) { Application::Instance().fullScreen = full; }
bool QivClient::GetIsFullScreen() const { return Application::Instance().fullScreen; }

void QivClient::SpawnSubLoading(bool show, const std::string& message) {
    _subLoading = show ? SubLoading::Show(message) : nullptr;
}

void QivClient::ShowReconnecting() { _subLoading = SubLoading::ShowReconnecting(); }
