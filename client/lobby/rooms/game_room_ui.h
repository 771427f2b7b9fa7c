// The waiting room: who plays, what is played, and the count until it begins.
#pragma once

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_contents.h"
#include "client/lobby/rooms/game_room_setting.h"
#include "client/lobby/rooms/game_room_users.h"

class BGMPlayer;

class GameRoomUi : public UiContents {
public:
    static constexpr const char* kAutoStart = "start";  // opened with it, the count begins by itself

    template <class T>
    using Ref = engine::Ref<T>;
    using ObjectRef = Ref<engine::SceneObject>;

    Ref<engine::Button> _btnLockChange, _allowIntrusionUiBtn, StartButton, CancleButton;
    Ref<engine::Toggle> _toggleLockState, _allowIntrusionUiToggle;  // show only: the buttons take the touches
    Ref<engine::Label> password, TitleName;
    ObjectRef passwordRoot, _allowIntrusionUiRoot, _userViewerRoot;
    Ref<engine::Tween> StartButtonFill;  // runs over the start button when it comes up …
    ObjectRef StartButtonFillBox;        // … until it is full
    ObjectRef _countVeil;                // over all that takes no touches during the count
    Ref<UILabelEx> _startText;           // "Join", while a match runs
    Ref<UILabelEx> _ownerStarts;         // for those who don't, until he has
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
    void ClearCallBack();

    // ---- what it shows ----

    void UpdateRoomInfo();
    void UpdateTitle();
    void SetupUserView();
    void UpdateUserList();
    void UpdateIntrusionAllow();
    void UpdateGamePvInfo();
    void UpdateUiLockState();
    void SetStartButtonInteractable();
    void SetStartButtonState(bool isOpen);
    void SetupUiInteractable();
    void OnChangeMode();
    void OnChangeAllowObserver(bool allowed);
    void OnChagneAllowIntrusion(bool allowed);

    // ---- the lock, and who may come later ----

    void OnClickLockChange();
    void ExecuteUnlockRoomState();
    void OnClickIntrusionAllow();

    // ---- the count ----
    void ShowStartError(int why);

    void OnGameStartCount() { CountDown(true); }
    void OnGameStartCancel() { CountDown(false); }
    void CountDown(bool start);
    void CancelTrainingCountdown();
    engine::Coroutine StartAfterPopup();  // a training, which waits for nobody else
    void SetUiInteract(bool on);
    engine::Coroutine CountDowner();
    engine::Coroutine FadeInBgm();
    void OnMatchMissing();

    std::vector<Ref<GameRoomUserViewerBase>> _userViewers;
    Ref<GameRoomUserViewerBase> _currentUserViewer;
    bool _isGameCountDownStarted = false;  // or asked for
    bool _isSpecialWarfare = false;        // its warfare, as far as he has been told
    static constexpr double kNever = -10;
    double _lastStartErrorTime = kNever;  // the start button last said why it can't
    PopupManager::Token _gameStartIssueToken;
    engine::CoroutineHandle _coroutineCountDown, _coroutineBgmControl, _startTimeout, _start;
    Ref<BGMPlayer> _bgmPlayer;
};
