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

constexpr int kServersClose = 300435;

GameRoom::RoomInfo& Room() { return GameRoom::currentRoomInfo(); }
const QivData::ModeInfoTable::Info* RoomMode() { return GameRoom::FindModeInfo(Room().eMI); }

}  // namespace

// ---- coming and going ----

void GameRoomUi::OnCreated() {
    StartButtonFill->finished.Add({this, [this] { StartButtonFillBox->SetActive(false); }});
    _allowIntrusionUiBtn->onClick.Set({this, &GameRoomUi::OnClickIntrusionAllow});
    _btnLockChange->onClick.Set({this, &GameRoomUi::OnClickLockChange});
    _userViewers = _userViewerRoot->FindAllInDescendants<GameRoomUserViewerBase>();
    for (const auto& viewer : _userViewers) {
        viewer->SetupUiElements();
        viewer->SetActive(false);
    }
    _bgmPlayer = World::current->Find<BGMPlayer>();
}

void GameRoomUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    if (contentsInfo->openEvent == eLoadContents::training) GameRoom::CreateTrainingRoom();
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
    OnReceiveSyncPacket_JoinRoom();
    constexpr double kRead = 2.5;  // seconds, for the message that he comes with
    if (contentsInfo->argm == kAutoStart) _start = CallLater(kRead, {this, &GameRoomUi::UiBtn_ClickStartBtn});
}

void GameRoomUi::OnReceiveSyncPacket_JoinRoom() {
    GameRoom::onExitRoom() = {};  // whatever was left of another room
    GameRoom::onRefreshUserList() = {this, &GameRoomUi::UpdateUserList};
    GameRoom::onChangeTeam() = {this, &GameRoomUi::UpdateUserList};
    GameRoom::onChangeMode() = {this, &GameRoomUi::OnChangeMode};
    GameRoom::onChangeRoomInfo() = {this, &GameRoomUi::UpdateRoomInfo};
    GameRoom::onGameStartCount() = {this, &GameRoomUi::OnGameStartCount};
    GameRoom::onGameStartCancel() = {this, &GameRoomUi::OnGameStartCancel};
    GameRoom::onChangeRoomMaster() = {this, &GameRoomUi::SetupUiInteractable};
    GameRoom::onChangeAllowObserver() = {this, &GameRoomUi::OnChangeAllowObserver};
    GameRoom::onChangeAllowIntrusion() = {this, &GameRoomUi::OnChagneAllowIntrusion};
    if (auto* hub = GameHub::Instance()) hub->onChangeLockRoomState = {this, &GameRoomUi::UpdateUiLockState};
    _isGameCountDownStarted = false;
    _isSpecialWarfare = Room().RO.SPW;
    UpdateRoomInfo();
    SetupUiInteractable();
}

void GameRoomUi::ClearCallBack() {
    for (GameRoom::Callback* hook :
         {&GameRoom::onRefreshUserList(), &GameRoom::onChangeTeam(), &GameRoom::onChangeMode(),
          &GameRoom::onChangeRoomInfo(), &GameRoom::onGameStartCount(), &GameRoom::onGameStartCancel(),
          &GameRoom::onChangeRoomMaster()})
        *hook = {};
    GameRoom::onChangeAllowObserver() = {};
    GameRoom::onChangeAllowIntrusion() = {};
    if (auto* hub = GameHub::Instance()) hub->onChangeLockRoomState = {};
}

void GameRoomUi::Exit() {
    _start.Stop();
    if (_isGameCountDownStarted) CountDown(false);
    _coroutineBgmControl.Stop();
    BGMPlayer::SetFade(1);
    if (_bgmPlayer) _bgmPlayer->PlayBgm();
    ClearCallBack();
    UiContents::Exit();
    if (GameRoom::onExitRoom().Alive()) return;  // somebody else sees to it
    GameRoom::onExitRoom() = &GameRoom::ClearRoom;
    if (Room().RN == GameRoom::sAIRoomNo)
        GameRoom::onExitRoom()();
    else
        GameRoom::update_leave_waiting_room();
}

void GameRoomUi::OnFrame() {
    const bool isAsked = PopupManager::IsShowingPopup();
    if (Controls::Instance().Pressed(keys::Mouse0) && !isAsked) {
        _start.Stop();  // he wants to change something, or starts himself
        CancelTrainingCountdown();
    }
    if (_coroutineCountDown.IsRunning() && _gameStartIssueToken.TryConsumeBackKey()) UiBtn_ClickCancleBtn();
    // A popup that comes up meanwhile, such as one about a lost connection, has to be answered.
    const bool isCounting = Ui::current && !Ui::current->modalObjects.empty();
    if (!isCounting || !_isGameCountDownStarted || !isAsked) return;
    CountDown(false);
    if (Room().RN == GameRoom::sAIRoomNo) _start = RunCoroutine(StartAfterPopup());
}

Coroutine GameRoomUi::StartAfterPopup() {
    co_await Until([] { return !PopupManager::IsShowingPopup(); });
    UiBtn_ClickStartBtn();
}

// Nobody else waits for a training: whoever reaches for its rules during the count may change them.
void GameRoomUi::CancelTrainingCountdown() {
    if (!_coroutineCountDown.IsRunning() || Room().RN != GameRoom::sAIRoomNo) return;
    const auto touched = Ui::current->TouchAreaAt(Controls::Instance().Pointer());
    if (touched != StartButton && touched != CancleButton) UiBtn_ClickCancleBtn();
}

void GameRoomUi::OnDestroyed() {
    ClearCallBack();
    BGMPlayer::SetFade(1);
}

// ---- what it shows ----

void GameRoomUi::UpdateRoomInfo() {
    UpdateTitle();
    setting->Show();
    if (_isGameCountDownStarted) setting->SetDropDownsInteract(false);
    SetupUserView();
    UpdateIntrusionAllow();
    UpdateGamePvInfo();
}

void GameRoomUi::UpdateTitle() {
    const auto* mode = RoomMode();
    const bool isTraining = Room().RN == GameRoom::sAIRoomNo;
    TitleName->text = isTraining && mode ? UILabelEx::GetString(mode->NameStringID)
                                         : Format("{0}, {1}", Room().RN, Room().RT);
}

void GameRoomUi::SetupUserView() {
    const bool isRaid = Room().eMI == ModeIndex_AIRaid;
    _currentUserViewer = nullptr;
    for (const auto& viewer : _userViewers) {
        const bool fits = viewer->ShowsRaid() == isRaid;
        viewer->SetActive(fits);
        if (fits) _currentUserViewer = viewer;
    }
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
    _currentUserViewer->OnUpdatePlayerList(GameRoom::sData().ToArrayValue());
}

void GameRoomUi::UpdateIntrusionAllow() {
    const auto* mode = RoomMode();
    if (!mode) return;
    _allowIntrusionUiRoot->SetActive(mode->CanInstrusion);
    _allowIntrusionUiToggle->on = Room().AI == 1;
    _allowIntrusionUiBtn->SetEnabled(GameRoom::IsMaster());
}

void GameRoomUi::UpdateGamePvInfo() {
    if (Room().S == eRoom_Playing)
        _gameProgressInfo->SetProgressInfo(Room().RO.SPW ? ModeIndex_SpecialWarfare : Room().eMI, Room().PV);
    else
        _gameProgressInfo->SetActive(false);
}

void GameRoomUi::UpdateUiLockState() {
    const bool locked = Room().HasPW == 1;
    _toggleLockState->on = locked;
    password->text = !locked                ? "------"
                     : GameRoom::IsMaster() ? Room().PW
                                            : std::string(CountLetters(Room().PW), '*');
}

void GameRoomUi::SetupUiInteractable() {
    SetStartButtonInteractable();
    UpdateUiLockState();
    UpdateIntrusionAllow();
    if (_currentUserViewer) _currentUserViewer->OnUpdateRoomInfo(Room());
}

void GameRoomUi::SetStartButtonInteractable() {
    if (Room().S == eRoom_Playing) SetStartButtonState(true);
    if (Room().S == eRoom_Waiting) {
        if (GameRoom::IsMaster()) {
            SetStartButtonState(!_isGameCountDownStarted);
        } else {
            StartButton->Owner().SetActive(false);
            CancleButton->Owner().SetActive(false);
        }
    }
    const int mode = Room().eMI;
    passwordRoot->SetActive(mode != ModeIndex_BotMode_TD && mode != ModeIndex_BotMode_DM);
    const bool isWaited = Room().S == eRoom_Waiting && !GameRoom::IsMaster() && !_isGameCountDownStarted;
    if (_ownerStarts) _ownerStarts->Owner().SetActive(isWaited);
    setting->SetDropDownsInteract(GameRoom::IsMaster() && !_isGameCountDownStarted);
}

// The start button stays during the count, which may begin by itself: whoever presses it then means to start.
void GameRoomUi::SetStartButtonState(bool isOpen) {
    StartButton->Owner().SetActive(true);
    CancleButton->Owner().SetActive(!isOpen);
    if (!isOpen) return;
    if (_startText) _startText->SetStringID(Room().S == eRoom_Playing ? 300407 : 300421);
    StartButtonFillBox->SetActive(true);
    StartButtonFill->Restart();
}

// Where special warfare begins, its own message says more.
void GameRoomUi::OnChangeMode() {
    const bool wasSpecial = std::exchange(_isSpecialWarfare, Room().RO.SPW);
    if (wasSpecial || !_isSpecialWarfare) MessageManager::AddMessage(100973, 1);
    _lastStartErrorTime = kNever;  // what was said before is gone
}

void GameRoomUi::OnChangeAllowObserver(bool allowed) {
    MessageManager::AddMessage(allowed ? 100971 : 100972, 1);
    if (_currentUserViewer) _currentUserViewer->OnUpdateRoomInfo(Room());
}

void GameRoomUi::OnChagneAllowIntrusion(bool allowed) {
    MessageManager::AddMessage(allowed ? 101152 : 101153, 1);
    UpdateRoomInfo();
}

// ---- the buttons ----

void GameRoomUi::UiBtn_ClickStartBtn() {
    constexpr int kAlone = 110876, kOneSide = 1210, kNotTheMaster = 731;
    const auto in = [](int team) { return static_cast<int>(GameRoom::GetTeamToList(team).size()); };
    if (Room().S == eRoom_Playing) {  // others may yet come back
        const auto lobby = LobbyScene::instance();
        if (lobby) lobby->CloseContentsByContentsKey(eLoadContents::bagpreset);  // so he takes a gun along
        return GameRoom::req_intrusion_start();
    }
    if (!HasEnoughPlayers(Room().eMI, in(0), in(1)))
        return ShowStartError(in(0) + in(1) > 1 ? kOneSide : kAlone);
    if (GameRoom::IsMaster()) {
        if (std::exchange(_isGameCountDownStarted, true)) return;
        // The server may think otherwise, and says nothing then.
        constexpr double kCountBegins = 3;
        const auto ask = [this] { _isGameCountDownStarted = _coroutineCountDown.IsRunning(); };
        _startTimeout = CallLater(kCountBegins, {this, ask});
        GameRoom::update_game_start_count();
    } else {
        ShowStartError(kNotTheMaster);
    }
}

// Once for as long as it can be read.
void GameRoomUi::ShowStartError(int why) {
    constexpr float kSeconds = 2;
    const double now = World::current->clock.realTime;
    if (now - _lastStartErrorTime < kSeconds) return;
    _lastStartErrorTime = now;
    MessageManager::ShowError(why, kSeconds);
}

void GameRoomUi::UiBtn_ClickCancleBtn() {
    if (GameRoom::IsMaster()) GameRoom::update_game_start_cancel();
}

void GameRoomUi::OnClickUiBtn_Bag() {
    const auto lobby = LobbyScene::instance();
    if (lobby->uiContentsLoader->GetContent(eLoadContents::bagpreset))
        lobby->CloseContentsByContentsKey(eLoadContents::bagpreset);
    else
        lobby->LoadContents_addon(eLoadContents::bagpreset);
}

void GameRoomUi::OnClickLockChange() {
    if (!GameRoom::IsMaster()) {
        MessageManager::ShowError(text_id::kOnlyOwnerLocksRoom, 2);
    } else if (_isGameCountDownStarted) {
        return;
    } else if (Room().HasPW != 1) {
        LobbyScene::instance()->LoadContents_popup(eLoadContents::roomLockPopup, std::to_string(Room().RN));
    } else {
        PopupUI::SetButtonCallback({this, &GameRoomUi::ExecuteUnlockRoomState}, {this, [] {}});
        LobbyScene::instance()->LoadContents_popup(eLoadContents::popup, "620,100902");
    }
}

void GameRoomUi::ExecuteUnlockRoomState() {
    const auto answered = [](int code) {
        if (code == eRtn_Success) MessageManager::AddMessage(text_id::kRoomUnlocked, 2);
    };
    if (auto* hub = GameHub::Instance()) hub->RequestLockRoom(Room().RN, "", {this, answered});
}

void GameRoomUi::OnClickIntrusionAllow() {
    const auto* mode = RoomMode();
    if (GameRoom::IsMaster() && mode && mode->CanInstrusion)
        GameRoom::req_change_room_allow_type(Room().AI != 1, eRoomAllowType::Intrusion);
}

// ---- the count ----

void GameRoomUi::CountDown(bool start) {
    _isGameCountDownStarted = start;
    if (_currentUserViewer) _currentUserViewer->IsCountDownStarted = start;
    _coroutineCountDown.Stop();
    _coroutineBgmControl.Stop();
    _startTimeout.Stop();
    SetStartButtonInteractable();
    SetUiInteract(!start);
    if (start)
        _coroutineCountDown = RunCoroutine(CountDowner());
    else
        _coroutineBgmControl = RunCoroutine(FadeInBgm());
}

// Only the cancel button takes touches until the count has ended.
void GameRoomUi::SetUiInteract(bool on) {
    if (const auto lobby = LobbyScene::instance()) {
        lobby->CloseContentsByContentsKey(eLoadContents::bagpreset);
        lobby->CloseContentsByContentsKey(eLoadContents::chatting);
    }
    if (_countVeil) _countVeil->SetActive(!on);
    if (on) {
        _gameStartIssueToken.Release();
        if (Ui::current) Ui::current->modalObjects.clear();
    } else {
        _gameStartIssueToken.Acquire();
        setting->OnGameStart();
        if (Ui::current) Ui::current->modalObjects = {&CancleButton->Owner()};
    }
}

Coroutine GameRoomUi::CountDowner() {
    constexpr int kSeconds = 5;  // of real time: all players count alike, however slow their devices are
    const double end = World::current->clock.realTime + kSeconds;
    for (int i = kSeconds; i > 0; --i) {
        if (Notification::CurrentState().isServerClosing) {  // nobody could end that match
            GameRoom::update_game_start_cancel();
            CountDown(false);
            ShowStartError(kServersClose);
            co_return;
        }
        BGMPlayer::SetFade(BGMPlayer::Fade() * static_cast<float>(i - 1) / kSeconds);
        Define::SoundMgr().PlaySound("sound_daegi_bang_count", nullptr, false);
        const int number = MessageManager::AddMessage({.Message = std::to_string(i),
                                                       .HoldTime = 0.2f,
                                                       .fontSize = 100,
                                                       .fontColor = {0.96f, 0.525f, 0.011f, 1}});
        while (World::current->clock.realTime < end - i + 1) co_await NextFrame();
        MessageManager::ReleaseMessage(number);  // a slow device would show it after the match
    }
    CancleButton->Owner().SetActive(false);
    if (_bgmPlayer) _bgmPlayer->StopBgm();
    BGMPlayer::SetFade(1);
    constexpr double kMatchComes = 35;  // a login that fails has ended by then
    _startTimeout = CallLater(kMatchComes, {this, &GameRoomUi::OnMatchMissing});
    GameRoom::update_game_start();
}

void GameRoomUi::OnMatchMissing() {
    CountDown(false);
    MessageManager::ShowError(text_id::kConnectionFailed, 2);
}

Coroutine GameRoomUi::FadeInBgm() {
    constexpr int kSteps = 5;
    if (_bgmPlayer) _bgmPlayer->PlayBgm();
    const float step = (1 - BGMPlayer::Fade()) / kSteps;
    for (int i = 0; i < kSteps; ++i) {
        BGMPlayer::SetFade(std::min(BGMPlayer::Fade() + step, 1.0f));
        co_await Seconds(0.2);
    }
}
