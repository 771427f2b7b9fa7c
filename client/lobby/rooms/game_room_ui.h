// The waiting room's page: its users, its rules, and the countdown before the match.
#pragma once

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_contents.h"
#include "client/lobby/rooms/game_room_setting.h"
#include "client/lobby/rooms/game_room_users.h"

class BGMPlayer;

class GameRoomUi : public UiContents {
public:
    static constexpr const char* kAutoStart = "start";  // page argument: the countdown begins by itself

    template <class T>
    using Ref = engine::Ref<T>;
    using ObjectRef = Ref<engine::SceneObject>;

    Ref<engine::Button> _btnLockChange, _allowIntrusionUiBtn, StartButton, CancleButton;
    // Toggles that only show the present state; the first two buttons above take the touches.
    Ref<engine::Toggle> _toggleLockState, _allowIntrusionUiToggle;
    Ref<engine::Label> password, TitleName;
    ObjectRef passwordRoot, _allowIntrusionUiRoot, _userViewerRoot;
    Ref<engine::Tween> StartButtonFill;  // fills the start button when it appears
    ObjectRef StartButtonFillBox;        // the object that StartButtonFill animates; hidden afterwards
    ObjectRef _countVeil;                // darkens what can't be used during the countdown
    Ref<UILabelEx> _startText;           // "Start", or "Join" while a match runs
    Ref<UILabelEx> _ownerStarts;         // tells users who aren't the room's owner that he starts the match
    Ref<GameRoomSetting> setting;
    Ref<GameRoomProgressInfo> _gameProgressInfo;
    HAS_FIELDS(GameRoomUi)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void Exit() override;

    void UiBtn_ClickStartBtn();
    void UiBtn_ClickCancleBtn();
    void OnClickUiBtn_Bag();

private:
    void OnCreated() override;
    void OnFrame() override;
    void OnDestroyed() override;
    void OnReceiveSyncPacket_JoinRoom();
    void SubscribeToRoom();
    void ClearCallBack();

    // ---- what the page shows ----

    void UpdateRoomInfo();
    void UpdateTitle();
    void SetupUserView();
    void SelectPlayerList(bool isRaid);
    void UpdateUserList();
    void UpdateIntrusionAllow() { ShowLateJoining(); }
    void ShowLateJoining();
    void UpdateGamePvInfo();
    void UpdateUiLockState();
    void SetStartButtonInteractable();
    void UpdateStartButton();
    void UpdateWaitingText();
    void SetStartButtonState(bool isOpen);
    void SetupUiInteractable() { EnablePermittedControls(); }
    void EnablePermittedControls();
    void OnChangeMode();
    void OnChangeAllowObserver(bool allowed);
    void OnChagneAllowIntrusion(bool allowed) { OnLateJoiningChanged(allowed); }
    void OnLateJoiningChanged(bool allowed);

    // ---- the password, and joining during the match ----

    void OnClickLockChange() { LockOrUnlockRoom(); }
    void LockOrUnlockRoom();
    void ExecuteUnlockRoomState();
    void AskWhetherToUnlock();
    void OnClickIntrusionAllow() { ToggleLateJoining(); }
    void ToggleLateJoining();

    // ---- the countdown ----

    bool CheckCanStartMatch();
    void RequestCountdown();
    void ShowStartError(int textID);
    void OnGameStartCount() { CountDown(true); }
    void OnGameStartCancel() { CountDown(false); }
    void CountDown(bool start) { start ? BeginCountdown() : StopCountdown(); }
    void BeginCountdown();
    void StopCountdown();
    void SetCountingDown(bool isCountingDown);
    void CancelTrainingCountdown();
    void StopCountdownForPopup();
    engine::Coroutine StartAfterPopup();
    void SetUiInteract(bool on);
    void LockScreen();
    void UnlockScreen();
    void CancelForServerShutdown();
    engine::Coroutine CountDowner() { return CountDownToMatch(); }
    engine::Coroutine CountDownToMatch();
    void StartMatch();
    engine::Coroutine FadeInBgm();
    void OnMatchMissing();

    std::vector<Ref<GameRoomUserViewerBase>> _userViewers;
    Ref<GameRoomUserViewerBase> _currentUserViewer;
    bool _isGameCountDownStarted = false;  // the countdown runs, or the server has been asked for it
    bool _isSpecialWarfare = false;        // whether the page shows special warfare
    static constexpr double kNever = -10;
    double _lastStartErrorTime = kNever;       // real time of the last message about a failed start
    PopupManager::Token _gameStartIssueToken;  // directs the back key to the countdown
    engine::CoroutineHandle _coroutineCountDown, _coroutineBgmControl;
    engine::CoroutineHandle _startTimeout;  // lets the player try again if no countdown or match begins
    engine::CoroutineHandle _autoStart;     // starts a match without a press on the start button
    Ref<BGMPlayer> _bgmPlayer;
};
