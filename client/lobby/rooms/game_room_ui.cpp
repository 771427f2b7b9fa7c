#include "client/lobby/rooms/game_room_ui.h"

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_ui.h"
#include "client/core/ui/ui_contents_loader.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/events/notification.h"
#include "client/lobby/lobby_scene.h"
#include "client/net/game_hub.h"
#include "client/net/protocol/match_start.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/room_protocol.h"
#include "client/world/sound/scene_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/ui.h"

using namespace engine;
using QivData::GameData;
using QivServerCommon::LobbyProtocol::eRoomAllowType;
using QivSignalR::GameHub;

FIELDS(GameRoomUi, UiContents, _btnLockChange, _allowIntrusionUiBtn, StartButton, CancleButton,
       _toggleLockState, _allowIntrusionUiToggle, password, TitleName, passwordRoot, _allowIntrusionUiRoot,
       _userViewerRoot, StartButtonFill, StartButtonFillBox, _countVeil, _startText, _ownerStarts, setting,
       _gameProgressInfo)
METHODS(GameRoomUi, UiBtn_ClickStartBtn, UiBtn_ClickCancleBtn, OnClickUiBtn_Bag)
REGISTER_COMPONENT(GameRoomUi)

namespace {

constexpr int kTeamEmpty = 1210;            // "Each team needs at least one player."
constexpr int kNoOpponents = 110876;        // "Nobody is here to play against. Try Training or a Raid!"
constexpr int kOnlyMasterCanStart = 731;    // "Only the room's owner can start the match."
constexpr int kServersClose = 300435;       // "The servers close soon. No match can start."
constexpr int kJoin = 300407;               // "Join"
constexpr int kStart = 300421;              // "Start"
constexpr int kModeChanged = 100973;        // "The mode has changed."
constexpr int kObserversAllowed = 100971;   // "Observers are welcome."
constexpr int kObserversRefused = 100972;   // "Observers are shut out."
constexpr int kJoiningAllowed = 101152;     // "Players may join during the match."
constexpr int kJoiningRefused = 101153;     // "Nobody may join during the match."
constexpr int kUnlockQuestion = 100902;     // "Remove the password?"
constexpr float kChangeMessageSeconds = 1;  // how long messages about changes of the room are shown

constexpr int kRedTeam = 0, kBlueTeam = 1;

GameRoom::RoomInfo& Room() { return GameRoom::currentRoomInfo(); }
const QivData::ModeInfoTable::Info* RoomModeInfo() { return GameRoom::FindModeInfo(GameRoom::Mode()); }

int TeamSize(int team) { return static_cast<int>(GameRoom::GetTeamToList(team).size()); }

// Whether only the countdown's cancel button takes touches now.
bool AreTouchesLimited() { return Ui::current && !Ui::current->modalObjects.empty(); }

}  // namespace

// ---- opening and closing the page ----

// Connects the buttons, and finds the lists of the room's users: one for raids, and one for the other modes.
void GameRoomUi::OnCreated() {
    StartButtonFill->finished.Add({this, [this] { StartButtonFillBox->SetActive(false); }});
    _allowIntrusionUiBtn->onClick.Set({this, &GameRoomUi::ToggleLateJoining});
    _btnLockChange->onClick.Set({this, &GameRoomUi::LockOrUnlockRoom});
    _userViewers = _userViewerRoot->FindAllInDescendants<GameRoomUserViewerBase>();
    for (const auto& viewer : _userViewers) {
        viewer->SetupUiElements();
        viewer->SetActive(false);
    }
    _bgmPlayer = World::current->Find<BGMPlayer>();
}

// Opens the page for the room that the player has entered, or for a new training. With kAutoStart, the match
// starts by itself after a pause, in which the player can read the message that the lobby shows when it opens
// this page.
void GameRoomUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    constexpr double kAutoStartDelay = 2.5;  // seconds
    if (contentsInfo->openEvent == eLoadContents::training) GameRoom::CreateTrainingRoom();
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
    OnReceiveSyncPacket_JoinRoom();                                // shows the room
    const bool startsByItself = contentsInfo->argm == kAutoStart;  // the page's argument
    if (startsByItself) _autoStart = CallLater(kAutoStartDelay, {this, &GameRoomUi::UiBtn_ClickStartBtn});
}

// Shows the room that the player has just entered, and keeps the page up to date from now on.
void GameRoomUi::OnReceiveSyncPacket_JoinRoom() {
    GameRoom::onExitRoom() = {};  // a callback of the last room would keep Exit() from leaving this one
    SubscribeToRoom();
    _isGameCountDownStarted = false;
    _isSpecialWarfare = GameRoom::IsSpecialWarfare();
    UpdateRoomInfo();
    EnablePermittedControls();
}

// Sets the callbacks with which the room notifies the page of changes.
void GameRoomUi::SubscribeToRoom() {
    GameRoom::onRefreshUserList() = {this, &GameRoomUi::UpdateUserList};
    GameRoom::onChangeTeam() = {this, &GameRoomUi::UpdateUserList};
    GameRoom::onChangeMode() = {this, &GameRoomUi::OnChangeMode};
    GameRoom::onChangeRoomInfo() = {this, &GameRoomUi::UpdateRoomInfo};
    GameRoom::onGameStartCount() = {this, &GameRoomUi::OnGameStartCount};
    GameRoom::onGameStartCancel() = {this, &GameRoomUi::OnGameStartCancel};
    GameRoom::onChangeRoomMaster() = {this, &GameRoomUi::EnablePermittedControls};
    GameRoom::onChangeAllowObserver() = {this, &GameRoomUi::OnChangeAllowObserver};
    GameRoom::onChangeAllowIntrusion() = {this, &GameRoomUi::OnLateJoiningChanged};
    if (auto* hub = GameHub::Instance()) hub->onChangeLockRoomState = {this, &GameRoomUi::UpdateUiLockState};
}

// Removes the callbacks that SubscribeToRoom() has set.
void GameRoomUi::ClearCallBack() {
    for (GameRoom::Callback* callback :
         {&GameRoom::onRefreshUserList(), &GameRoom::onChangeTeam(), &GameRoom::onChangeMode(),
          &GameRoom::onChangeRoomInfo(), &GameRoom::onGameStartCount(), &GameRoom::onGameStartCancel(),
          &GameRoom::onChangeRoomMaster()})
        *callback = {};
    GameRoom::onChangeAllowObserver() = {};
    GameRoom::onChangeAllowIntrusion() = {};
    if (auto* hub = GameHub::Instance()) hub->onChangeLockRoomState = {};
}

namespace {

// Forgets the room on this client, and tells the server that the player has left it. A training has no
// server.
void LeaveCurrentRoom() {
    GameRoom::onExitRoom() = &GameRoom::ClearRoom;
    if (GameRoom::IsTrainingRoom())
        GameRoom::onExitRoom()();
    else
        GameRoom::update_leave_waiting_room();  // calls onExitRoom() as well
}

}  // namespace

// Closes the page, and leaves the room. If QivClient has set onExitRoom() because a match has ended, the room
// isn't left here, but when that callback runs.
void GameRoomUi::Exit() {
    _autoStart.Stop();
    if (_isGameCountDownStarted) StopCountdown();
    _coroutineBgmControl.Stop();
    BGMPlayer::SetFadeVolume(1);
    if (_bgmPlayer) _bgmPlayer->PlayBgm();
    ClearCallBack();
    UiContents::Exit();
    const bool isLeftLater = GameRoom::onExitRoom().IsValid();
    if (!isLeftLater) LeaveCurrentRoom();
}

// Watches for what stops an automatic start or the countdown: a touch, the back key, or a popup.
void GameRoomUi::OnFrame() {
    const bool isPopupOpen = PopupManager::IsShowingPopup();
    const bool isTouched = Controls::Instance().WasPressed(keys::Mouse0) && !isPopupOpen;
    if (isTouched) {
        _autoStart.Stop();  // the player wants to change something, or presses the start button himself
        CancelTrainingCountdown();
    }
    if (_coroutineCountDown.IsRunning() && _gameStartIssueToken.TryConsumeBackKey()) UiBtn_ClickCancleBtn();
    if (AreTouchesLimited() && _isGameCountDownStarted && isPopupOpen) StopCountdownForPopup();
}

// A popup has opened during the countdown, for example about a lost connection. The countdown stops, because
// only its cancel button takes touches while it runs, so that the player couldn't press the popup's buttons.
// A training starts again when the popup has closed.
void GameRoomUi::StopCountdownForPopup() {
    StopCountdown();
    if (GameRoom::IsTrainingRoom()) _autoStart = RunCoroutine(StartAfterPopup());
}

Coroutine GameRoomUi::StartAfterPopup() {
    co_await Until([] { return !PopupManager::IsShowingPopup(); });
    UiBtn_ClickStartBtn();
}

// Stops the countdown of a training if the player touches anything but the start and the cancel button,
// because he may want to change the rules. The countdown of an online room goes on, because the other players
// would have to wait for a new one.
void GameRoomUi::CancelTrainingCountdown() {
    if (!_coroutineCountDown.IsRunning() || !GameRoom::IsTrainingRoom()) return;
    const auto touched = Ui::current->TouchAreaAt(Controls::Instance().PointerPosition());
    if (touched != StartButton && touched != CancleButton) UiBtn_ClickCancleBtn();
}

void GameRoomUi::OnDestroyed() {
    ClearCallBack();
    BGMPlayer::SetFadeVolume(1);
}

// ---- what the page shows ----

// Shows the room's title, rules and users, and how far a running match is.
void GameRoomUi::UpdateRoomInfo() {
    UpdateTitle();
    setting->Show();
    if (_isGameCountDownStarted) setting->SetDropDownsInteract(false);
    SetupUserView();
    ShowLateJoining();
    UpdateGamePvInfo();
}

// The title is the room's number and name, or the mode if it is a training.
void GameRoomUi::UpdateTitle() {
    const auto* mode = RoomModeInfo();
    if (GameRoom::IsTrainingRoom() && mode)
        TitleName->text = UILabelEx::GetString(mode->NameStringID);
    else
        TitleName->text = Format("{0}, {1}", Room().Number(), Room().Title());
}

// The page has a list of players for raids, and one for the other modes: shows the one that suits the mode,
// and hides the other. The chosen list becomes `_currentUserViewer`.
void GameRoomUi::SelectPlayerList(bool isRaid) {
    _currentUserViewer = nullptr;
    for (const auto& playerList : _userViewers) {
        const bool suitsMode = playerList->ShowsRaid() == isRaid;
        playerList->SetActive(suitsMode);
        if (suitsMode) _currentUserViewer = playerList;
    }
}

// Shows the list of players that suits the room's mode, and fills it.
void GameRoomUi::SetupUserView() {
    const bool isRaid = GameRoom::Mode() == ModeIndex_AIRaid;
    SelectPlayerList(isRaid);
    if (!_currentUserViewer)
        return QivLog::LogError(
            Format(" *** [ GameRoomUi.SetupUserView ] typeof {0} is Not included in _userViewer List",
                   isRaid ? "PVEUserViewer" : "TDUserviewer"));
    _currentUserViewer->IsCountDownStarted = _isGameCountDownStarted;
    _currentUserViewer->OnUpdateRoomInfo(Room());
    UpdateUserList();
}

void GameRoomUi::UpdateUserList() {
    if (!_currentUserViewer)
        return QivLog::LogError(" *** [ GameRoomUi.UpdateUserList ] CurretUserViewer is null");
    _currentUserViewer->OnUpdatePlayerList(GameRoom::UsersByKey().ToArrayValue());
}

// Shows whether players can join during the match. Only the master can change it.
void GameRoomUi::ShowLateJoining() {
    const auto* mode = RoomModeInfo();
    if (!mode) return;
    const bool allowsJoining = Room().AllowsLateJoin();
    _allowIntrusionUiRoot->SetActive(mode->CanInstrusion);
    _allowIntrusionUiToggle->isOn = allowsJoining;
    _allowIntrusionUiBtn->SetEnabled(GameRoom::IsMaster());
}

// Shows how far the match is, if one runs.
void GameRoomUi::UpdateGamePvInfo() {
    if (!GameRoom::IsMatchRunning()) return _gameProgressInfo->SetActive(false);
    const int mode = GameRoom::IsSpecialWarfare() ? ModeIndex_SpecialWarfare : GameRoom::Mode();
    const int secondsOrRound = Room().MatchProgress();
    _gameProgressInfo->SetProgressInfo(mode, secondsOrRound);
}

// Shows whether the room has a password. Only the master can read it.
void GameRoomUi::UpdateUiLockState() {
    const bool isLocked = Room().HasPassword();
    const std::string& roomPassword = Room().Password();
    _toggleLockState->isOn = isLocked;
    if (!isLocked)
        password->text = "------";
    else if (GameRoom::IsMaster())
        password->text = roomPassword;
    else
        password->text = std::string(CountCodePoints(roomPassword), '*');
}

// Enables the buttons and rules that the player may use. Only the master can start the match, change the
// rules and set a password.
void GameRoomUi::EnablePermittedControls() {
    SetStartButtonInteractable();
    UpdateUiLockState();
    ShowLateJoining();
    if (_currentUserViewer) _currentUserViewer->OnUpdateRoomInfo(Room());
}

namespace {

// Whether a room with this mode can be locked. Trainings against bots can't, because nobody else sees them.
bool CanHavePassword(int mode) { return mode != ModeIndex_BotMode_TD && mode != ModeIndex_BotMode_DM; }

}  // namespace

// Updates everything on the page that depends on the room's state and on whether the player is its master.
// Only the master can change the rules, until the countdown starts.
void GameRoomUi::SetStartButtonInteractable() {
    UpdateStartButton();
    passwordRoot->SetActive(CanHavePassword(GameRoom::Mode()));
    UpdateWaitingText();
    setting->SetDropDownsInteract(GameRoom::IsMaster() && !_isGameCountDownStarted);
}

// While a match runs, everybody sees the start button, which then joins the match. Before the match, only the
// master sees it, because only he can start the countdown.
void GameRoomUi::UpdateStartButton() {
    const bool isMaster = GameRoom::IsMaster(), isWaiting = GameRoom::IsWaitingForMatch();
    if (GameRoom::IsMatchRunning()) SetStartButtonState(true);
    if (isWaiting && isMaster) SetStartButtonState(!_isGameCountDownStarted);
    if (isWaiting && !isMaster) {
        StartButton->Owner().SetActive(false);
        CancleButton->Owner().SetActive(false);
    }
}

// Tells users who aren't the master that they have to wait until he starts the match.
void GameRoomUi::UpdateWaitingText() {
    const bool waitsForMaster =
        GameRoom::IsWaitingForMatch() && !GameRoom::IsMaster() && !_isGameCountDownStarted;
    const auto& waitingText = _ownerStarts;
    if (waitingText) waitingText->Owner().SetActive(waitsForMaster);
}

// Shows the start button. During the countdown, `isOpen` is false, and the cancel button appears beside the
// start button. The start button stays visible, because the countdown may have begun by itself just before
// the player presses Start, and that press must not hit Cancel.
void GameRoomUi::SetStartButtonState(bool isOpen) {
    StartButton->Owner().SetActive(true);
    CancleButton->Owner().SetActive(!isOpen);
    if (!isOpen) return;
    if (_startText) _startText->SetStringID(GameRoom::IsMatchRunning() ? kJoin : kStart);
    StartButtonFillBox->SetActive(true);
    StartButtonFill->Restart();  // an animation fills the button
}

// Tells the player that the mode has changed. Special warfare has its own message, see GameRoomSetting.
void GameRoomUi::OnChangeMode() {
    const bool wasSpecialWarfare = _isSpecialWarfare;
    _isSpecialWarfare = GameRoom::IsSpecialWarfare();
    const bool beginsSpecialWarfare = _isSpecialWarfare && !wasSpecialWarfare;
    if (!beginsSpecialWarfare) MessageManager::AddMessage(kModeChanged, kChangeMessageSeconds);
    // The message has replaced the last error on the screen, so the error may be shown again at once.
    _lastStartErrorTime = kNever;
}

void GameRoomUi::OnChangeAllowObserver(bool allowed) {
    MessageManager::AddMessage(allowed ? kObserversAllowed : kObserversRefused, kChangeMessageSeconds);
    if (_currentUserViewer) _currentUserViewer->OnUpdateRoomInfo(Room());
}

// The master has changed whether players can join during the match.
void GameRoomUi::OnLateJoiningChanged(bool allowed) {
    MessageManager::AddMessage(allowed ? kJoiningAllowed : kJoiningRefused, kChangeMessageSeconds);
    UpdateRoomInfo();
}

// ---- the buttons ----

// Joins the match if one runs already. Otherwise starts the countdown, if the player may do that.
void GameRoomUi::UiBtn_ClickStartBtn() {
    if (GameRoom::IsMatchRunning()) {
        // Closing the bag's page chooses a bag with weapons, if the player was looking at an empty one.
        const auto lobby = LobbyScene::instance();
        if (lobby) lobby->ClosePage(eLoadContents::bagpreset);
        return GameRoom::req_intrusion_start();
    }
    if (CheckCanStartMatch()) RequestCountdown();
}

// Returns whether the room has enough players and the player is its master. Otherwise a message tells him why
// the match can't start.
bool GameRoomUi::CheckCanStartMatch() {
    const int redPlayers = TeamSize(kRedTeam), bluePlayers = TeamSize(kBlueTeam);
    if (!HasEnoughPlayers(GameRoom::Mode(), redPlayers, bluePlayers)) {
        const bool isAlone = redPlayers + bluePlayers <= 1;
        ShowStartError(isAlone ? kNoOpponents : kTeamEmpty);
        return false;
    }
    if (!GameRoom::IsMaster()) {
        ShowStartError(kOnlyMasterCanStart);
        return false;
    }
    return true;
}

// Asks the server for the countdown. If none begins within some seconds, the player can try again.
void GameRoomUi::RequestCountdown() {
    constexpr double kAnswerTimeout = 3;  // seconds
    if (_isGameCountDownStarted) return;
    _isGameCountDownStarted = true;
    const auto onTimeout = [this] { _isGameCountDownStarted = _coroutineCountDown.IsRunning(); };
    _startTimeout = CallLater(kAnswerTimeout, {this, onTimeout});
    GameRoom::update_game_start_count();
}

// Tells the player why the match can't start. Further presses don't repeat a message that can still be read.
void GameRoomUi::ShowStartError(int textID) {
    constexpr float kSeconds = 2;
    const double now = World::current->clock.realTime;
    if (now - _lastStartErrorTime < kSeconds) return;
    _lastStartErrorTime = now;
    MessageManager::ShowError(textID, kSeconds);
}

void GameRoomUi::UiBtn_ClickCancleBtn() {
    if (GameRoom::IsMaster()) GameRoom::update_game_start_cancel();
}

// Opens the page with the player's bags, which covers the room's rules, or closes it.
void GameRoomUi::OnClickUiBtn_Bag() {
    const auto lobby = LobbyScene::instance();
    if (lobby->uiContentsLoader->GetContent(eLoadContents::bagpreset))
        lobby->ClosePage(eLoadContents::bagpreset);
    else
        lobby->OpenAddOn(eLoadContents::bagpreset);
}

// Locks the room with a password, which the master types in a popup. If the room has a password already, the
// master is asked whether to remove it.
void GameRoomUi::LockOrUnlockRoom() {
    if (!GameRoom::IsMaster()) {
        MessageManager::ShowError(text_id::kOnlyOwnerLocksRoom, MessageManager::kErrorSeconds);
        return;
    }
    if (_isGameCountDownStarted) return;
    const int roomNumber = Room().Number();
    const bool isLocked = Room().HasPassword();
    if (isLocked)
        AskWhetherToUnlock();
    else
        LobbyScene::instance()->OpenPopupPage(eLoadContents::roomLockPopup, std::to_string(roomNumber));
}

// Opens a popup with the question whether to remove the room's password.
void GameRoomUi::AskWhetherToUnlock() {
    const Handler<> onYes{this, &GameRoomUi::ExecuteUnlockRoomState};
    const Handler<> onNo{this, [] {}};
    PopupUI::SetButtonCallback(onYes, onNo);
    // The popup's arguments are the text ids of its title and of the question.
    const std::string titleAndQuestion = Format("{0},{1}", text_id::kNotice, kUnlockQuestion);
    LobbyScene::instance()->OpenPopupPage(eLoadContents::popup, titleAndQuestion);
}

// Removes the room's password.
void GameRoomUi::ExecuteUnlockRoomState() {
    const auto onAnswer = [](int code) {
        constexpr float kMessageSeconds = 2;
        if (code == eRtn_Success) MessageManager::AddMessage(text_id::kRoomUnlocked, kMessageSeconds);
    };
    const std::string noPassword;
    const int roomNumber = Room().Number();
    if (auto* hub = GameHub::Instance()) hub->RequestLockRoom(roomNumber, noPassword, {this, onAnswer});
}

// The master allows players to join during the match, or forbids it.
void GameRoomUi::ToggleLateJoining() {
    const auto* mode = RoomModeInfo();
    const bool allowsJoining = Room().AllowsLateJoin();
    if (GameRoom::IsMaster() && mode && mode->CanInstrusion)
        GameRoom::req_change_room_allow_type(!allowsJoining, eRoomAllowType::Intrusion);
}

// ---- the countdown ----

// Starts the countdown. The music fades out meanwhile.
void GameRoomUi::BeginCountdown() {
    SetCountingDown(/*isCountingDown=*/true);
    _coroutineCountDown = RunCoroutine(CountDownToMatch());
}

// Stops the countdown. The music fades in again.
void GameRoomUi::StopCountdown() {
    SetCountingDown(/*isCountingDown=*/false);
    _coroutineBgmControl = RunCoroutine(FadeInBgm());
}

// A countdown begins or stops: ends the previous countdown, the fading of the music and the wait for the
// match, and updates what the player can press.
void GameRoomUi::SetCountingDown(bool isCountingDown) {
    _isGameCountDownStarted = isCountingDown;
    if (_currentUserViewer) _currentUserViewer->IsCountDownStarted = isCountingDown;
    _coroutineCountDown.Stop();
    _coroutineBgmControl.Stop();
    _startTimeout.Stop();            // cancels the error message for a match that doesn't begin
    SetStartButtonInteractable();    // updates all controls that depend on the countdown
    SetUiInteract(!isCountingDown);  // only the cancel button takes touches during the countdown
}

// Lets the player use the whole screen, or during the countdown only the cancel button and the back key. The
// pages for bags and chat, which lie over this one, are closed in both cases.
void GameRoomUi::SetUiInteract(bool on) {
    if (const auto lobby = LobbyScene::instance()) {
        lobby->ClosePage(eLoadContents::bagpreset);
        lobby->ClosePage(eLoadContents::chatting);
    }
    if (_countVeil) _countVeil->SetActive(!on);
    if (on)
        UnlockScreen();
    else
        LockScreen();
}

// The countdown has begun: only its cancel button takes touches, and the back key stops it.
void GameRoomUi::LockScreen() {
    _gameStartIssueToken.Acquire();  // the back key belongs to the countdown
    setting->OnGameStart();          // the rules can't be changed any more
    if (Ui::current) Ui::current->modalObjects = {&CancleButton->Owner()};
}

// The countdown was stopped: the whole screen takes touches again.
void GameRoomUi::UnlockScreen() {
    _gameStartIssueToken.Release();  // the back key belongs to the lobby again
    if (Ui::current) Ui::current->modalObjects.clear();
}

namespace {

// Shows a number of the countdown in the middle of the screen, and waits until the real time `end`.
Coroutine ShowCountdownNumber(int number, double end) {
    const int messageID = MessageManager::AddMessage({.Message = std::to_string(number),
                                                      .HoldTime = 0.2f,
                                                      .fontSize = 100,
                                                      .fontColor = {0.96f, 0.525f, 0.011f, 1}});
    while (World::current->clock.realTime < end) co_await NextFrame();
    MessageManager::ReleaseMessage(messageID);  // otherwise numbers would queue up on a slow device
}

// Makes the music quieter with each number of the countdown. It is silent at the last one.
void FadeOutMusic(int secondsLeft, int countdownSeconds) {
    const float volumeFactor = static_cast<float>(secondsLeft - 1) / countdownSeconds;
    BGMPlayer::SetFadeVolume(BGMPlayer::FadeVolume() * volumeFactor);
}

}  // namespace

// The servers are about to close, so that the match couldn't be finished: stops the countdown, and tells the
// player why.
void GameRoomUi::CancelForServerShutdown() {
    GameRoom::update_game_start_cancel();
    StopCountdown();
    ShowStartError(kServersClose);
}

// Counts down the seconds, and then starts the match, unless the servers are about to close.
Coroutine GameRoomUi::CountDownToMatch() {
    constexpr int kSeconds = 5;
    constexpr const char* kTickSound = "sound_daegi_bang_count";
    // Real time, so that the countdown takes equally long on slow and fast devices.
    const double countdownEnd = World::current->clock.realTime + kSeconds;
    for (int secondsLeft = kSeconds; secondsLeft > 0; --secondsLeft) {
        if (Notification::CurrentState().isServerClosing) {
            CancelForServerShutdown();
            co_return;
        }
        FadeOutMusic(secondsLeft, kSeconds);
        Define::SoundMgr().PlaySound(kTickSound, /*source=*/nullptr, /*isFromOtherPlayer=*/false);
        const double numberEnd = countdownEnd - secondsLeft + 1;  // each number is shown for a second
        co_await ShowCountdownNumber(secondsLeft, numberEnd);
    }
    StartMatch();  // each client does this; the server waits a short time for all of them
}

// The countdown has ended: tells the server. The login at the match can take long. If the match hasn't begun
// after kMatchTimeout, the login must have failed, and the waiting room becomes usable again.
void GameRoomUi::StartMatch() {
    constexpr double kMatchTimeout = 35;  // seconds
    CancleButton->Owner().SetActive(false);
    if (_bgmPlayer) _bgmPlayer->StopBgm();
    BGMPlayer::SetFadeVolume(1);
    _startTimeout = CallLater(kMatchTimeout, {this, &GameRoomUi::OnMatchMissing});
    GameRoom::update_game_start();
}

// The match hasn't begun soon enough after the countdown: makes the page usable again.
void GameRoomUi::OnMatchMissing() {
    StopCountdown();
    MessageManager::ShowError(text_id::kConnectionFailed, MessageManager::kErrorSeconds);
}

// Plays the music again, and raises its volume to the full one within a second.
Coroutine GameRoomUi::FadeInBgm() {
    constexpr int kSteps = 5;
    constexpr double kStepSeconds = 0.2;
    if (_bgmPlayer) _bgmPlayer->PlayBgm();
    const float volumeStep = (1 - BGMPlayer::FadeVolume()) / kSteps;
    for (int i = 0; i < kSteps; ++i) {
        BGMPlayer::SetFadeVolume(std::min(BGMPlayer::FadeVolume() + volumeStep, 1.0f));
        co_await Seconds(kStepSeconds);
    }
}
