#include "client/core/qiv_client.h"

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

QivClient::QivClient() = default;
QivClient::~QivClient() = default;

// ---- life ----

void QivClient::OnCreated() {
    Application::Instance().frameRate = _MAX_FPS;
    KeepAcrossScenes(&Owner());
    QivHudUtility::ITweenInitalize();
    CreateManagers();
    GameOption::Init();  // before anything can be heard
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

// The player's own arms touch nothing but what is made for them. Places and things to take look for players,
// not for what only shots and the eye meet.
void QivClient::OnStart() {
    const auto& layers = World::current->layers;
    const int arms = layers.Number("PV");
    QivPhysics::IgnoreLayerCollisionAll(arms);
    for (const char* name : {"Character_Collider", "GVModel", "Character_Trigger"})
        QivPhysics::IgnoreLayerCollision(arms, layers.Number(name), false);
    QivPhysics::IgnoreLayerCollisionAll(layers.Number("AssistCollider"));
    for (const char* name : {"HitBox_BL", "HitBox_GR"})
        QivPhysics::IgnoreLayerCollision(layers.Number(name), layers.Number("Character_Trigger"), true);
}

void QivClient::OnFrame() {
    SubLoading::Update();
    if (Controls::Instance().Pressed(keys::F11)) SetScreenMode(!GetIsFullScreen());
    if (!IsStart) return;
    auto& match = GameModeAdapter::Instance();
    match.OnFirstUpdate();
    match.OnKeyInputUpdate();
    match.OnUpdate();
}

void QivClient::OnPhysicsStep() {
    if (latencyListener) latencyListener->CheckLatency(IsStart);
}

void QivClient::OnLateFrame() { Controls::Instance().isCursorLocked = !NeedsMouseCursor(); }

void QivClient::OnApplicationQuit() {
    if (auto* device = PlatformDependency::Elements::nativeProxy()) device->Quit();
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

void QivClient::OnEnterWorld() {
    UserSceneStays = eGame;  // the map's scene was no request of the switcher
    if (latencyListener) latencyListener->ResetLatencyListener();
    if (auto* mode = GetGameMode()) {
        mode->Initialize();
        GameModeAdapter::Instance().OnEnterWorld();
    }
    GameRoom::sPlaying() = false;
}

namespace {

// The match had the game hub for itself; from now on it speaks of rooms again.
void RestoreRoomPushes() {
    QivSignalR::GameHub::SetSyncLobby();
    GameRoom::ClearRoom();
}

}  // namespace

void QivClient::LeaveGameRoom() { GameRoom::onExitRoom() = &RestoreRoomPushes; }

// ---- ways out ----

// Nothing of the match goes on, however far it has come: neither its loading nor its world, and what it knew
// of itself is forgotten but for the result. What can still be seen of it goes with the scene.
void QivClient::EndMatch() {
    IngameLoader::Instance().Stop();
    QivSceneManager().Stop();
    if (const auto loading = World::current->Find<InGameLoadingScene>()) loading->KeepOnlyPicture();
    IsStart = false;
    Define::EffectManager().OnExitWorld();
    GameModeAdapter::Instance().OnExitWorld();
    if (auto* mode = GetGameMode()) {
        mode->SetShowGameHudRoot(false);
        LastMatch::Instance().mode = mode->gameModeIndex;
    }
    if (auto* loader = Define::QivDataLoader()) loader->StartLoadCoroutine(10);
    GameRoom::ans_intrusion_start() = nullptr;
}

void QivClient::OnExitWorld(ExitGameReason reason) {
    if (auto* mode = GetGameMode(); mode && reason == eReasonExit_Btn) mode->SendExitWorld();
    EndMatch();
    LastMatch::Instance().reason = reason;
    LeaveGameRoom();
    _sceneSwitcher->SwitchScene(eSceneName::endgamescene_new);
}

void QivClient::ReturnToLogin() {
    Manager::CloseAll();
    QivInputManager::init() = false;
    if (!latencyListener) latencyListener = Owned<LatencyListener>(new LatencyListener);
    latencyListener->ResetLatencyListener();
    if (IsStart) LastMatch::Instance().reason = eReasonExit_Error;
    EndMatch();
    GameRoom::ClearRoom();
    _sceneSwitcher->SwitchScene(eSceneName::mobileloginscene_new);
    login = false;
}

void QivClient::OnDisconnecting() {
    if (login) ReturnToLogin();
}

void QivClient::MoveToServerCheckScene() {
    EndMatch();
    _sceneSwitcher->SwitchScene(eSceneName::serverCheckScene);
    Manager::CloseAll();
}

void QivClient::LeaveMatch(const PopupText& why) {
    if (auto* mode = GetGameMode()) mode->SendExitWorld();
    EndMatch();
    ShowExitPopup("", why, &QivClient::ExitToResultScene);
}

// The scene stays until the player has read it, though it may have been about to change.
void QivClient::EndSession(const PopupText& title, const PopupText& why) {
    Manager::CloseAll();
    EndMatch();
    _sceneSwitcher->BlockSceneChanges();
    ShowExitPopup(title, why, &QivClient::ReturnToLogin);
}

// Whatever keeps him from pressing its button goes first.
void QivClient::ShowExitPopup(const PopupText& title, const PopupText& why, void (QivClient::*way)()) {
    if (const auto lobby = LobbyScene::instance()) lobby->SetUserEventClose(false);
    if (Ui::current) Ui::current->modalObjects.clear();
    IgnoreUiEventManager::Clear();
    SpawnSubLoading(false, "");
    PopupManager::ShowCommonPopup(ePopupType::OneButton, title, why, {this, way}, {});
}

void QivClient::QuitGame() { Application::Instance().Quit(); }

// ---- what the servers ask and hear ----

namespace {

// Each server wants to hear it, whoever asked.
template <class Notification>
void NotifyAllServers(const Notification& notification) {
    constexpr std::pair<eConnectAddressType, eHubType> servers[] = {
        {eConnectAddressType::auth, eHubType::auth},
        {eConnectAddressType::game, eHubType::game},
        {eConnectAddressType::lobby, eHubType::lobby},
    };
    for (const auto& [address, hub] : servers)
        if (Manager::IsAlive(address)) Manager::Notify(hub, notification);
}

}  // namespace

REGISTER_PUSH_HANDLER("SYNC_PING", &QivClient::FUNC_SYNC_PING, auth, lobby, game)
void QivClient::FUNC_SYNC_PING(HubProxy&, const HubMessage&) {
    NotifyAllServers(QivServerCommon::BaseProtocol::UPDATE_PONG());
}

REGISTER_PUSH_HANDLER("SYNC_DUPLICATE_AUTH", &QivClient::FUNC_SYNC_DUPLICATE_AUTH, auth)
// The login waits then: signing in by itself would push out the other device.
void QivClient::FUNC_SYNC_DUPLICATE_AUTH(HubProxy&, const HubMessage&) {
    const auto client = Define::QivClient();
    if (!client) return;
    Blackboard::Instance().FromOption = true;
    client->EndSession("", 100458);
}
REGISTER_PUSH_HANDLER("SYNC_DUPLICATE_LOGIN", &QivClient::FUNC_SYNC_DUPLICATE_LOGIN, lobby)
void QivClient::FUNC_SYNC_DUPLICATE_LOGIN(HubProxy& hub, const HubMessage& push) {
    FUNC_SYNC_DUPLICATE_AUTH(hub, push);
}

void QivClient::FUNC_SYNC_DUPLICATE_GAME(HubProxy& hub, const HubMessage& push) {
    const auto client = Define::QivClient();
    if (client) client->latencyListener = nullptr;  // until he signs in again
    FUNC_SYNC_DUPLICATE_AUTH(hub, push);
}

void QivClient::OnApplicationPause(bool paused) {
    QivServerCommon::BaseProtocol::UPDATE_APP_BACKGROUND_NOTIFY notice;
    notice.IsBG = paused;
    NotifyAllServers(notice);

    const double now = World::current->clock.realTime;
    if (paused) {
        _pausedAt = now;
        return;
    }
    const double away = now - std::exchange(_pausedAt, now);
    if (away >= MAX_PAUSED_TIME && UserSceneStays != eNone && UserSceneStays != eGame)
        EndSession("", text_id::kAwayTooLong);
}

// ---- where the player is ----

void QivClient::SetUserSceneStays(const std::string& sceneName) {
    struct Stay {
        const char* part;
        USER_STAYS_SCENE stays;
        const char* event;
        bool named;
    };
    static constexpr Stay stays[] = {
        {"mobileloginscene", eLogin, "JoinLogin", false}, {"channelscene", eChannel, "JoinChannel", true},
        {"lobbyscene", eLobby, "JoinLobby", true},        {"ingame", eGame, "JoinGame", true},
        {"endgamescene", eResult, "EndGame", true},
    };
    UserSceneStays = eNone;
    for (const Stay& stay : stays) {
        if (sceneName.find(stay.part) == std::string::npos) continue;
        UserSceneStays = stay.stays;
        if (auto* analytics = PlatformDependency::Elements::analytics())
            analytics->SendEventMessage(
                stay.event,
                stay.named ? PlatformDependency::EventParameters{{"NickName", MyInfo::Instance().NickName}}
                           : PlatformDependency::EventParameters{});
        return;
    }
}

// ---- input, cursor, screen ----

// A touch beside the chat closes it, and is meant for the match already.
bool QivClient::CanInputPlayer() {
    return Controls::Instance().isCursorLocked || MatchEvents::Instance().isChatClosing();
}

// Asked in each frame: whatever opens or closes has nobody to tell.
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
