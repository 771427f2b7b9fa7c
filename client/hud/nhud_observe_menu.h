// The HUD of observers: lists of both teams to choose whom the camera follows, and the state of the watched
// player.
#pragma once

#include <glm/vec2.hpp>
#include <vector>

#include "client/hud/nhud_base.h"
#include "client/match/camera/game_camera_manager.h"

namespace engine {
class Button;
class Grid;
class Label;
class Picture;
class ProgressBar;
class Tween;
class TouchArea;
}  // namespace engine
class Game3rdPlayer;
class NHUDWindow;
class UiDrag;

class ObserverUserProp : public engine::Component {  // the row of a player in the lists
public:
    engine::Ref<engine::Button> _playerBtn;
    engine::Ref<engine::Label> _userNameLabel, _userKDLabel;
    engine::Ref<engine::Picture> _userWeapon;
    engine::Ref<engine::ProgressBar> _userHpBar;
    engine::Ref<engine::SceneObject> _selectedSprite;
    HAS_FIELDS(ObserverUserProp)

    int targetUserIndex = -1;  // character index of the player

    void UpdateUser(const Game3rdPlayer& player, bool isWatched);

private:
    int _shownWeaponID = 0;  // item id
};

class ObserverUserInfo : public engine::Component {  // the panel with the state of the watched player
public:
    engine::Ref<engine::Label> _userHpLabel, _userApLabel, _userNameLabel, _weaponName;
    engine::Ref<engine::Picture> _userWeaponTexture;
    HAS_FIELDS(ObserverUserInfo)

    void UpdateUser(const Game3rdPlayer& player);

private:
    int _shownWeaponID = 0;  // item id
};

class NHUDObserveMenu : public NHUDBase {
public:
    using CameraState = GameCameraManager::CameraState;

    engine::Ref<ObserverUserProp> _originRedProp, _originBlueProp;
    engine::Ref<engine::Grid> _redBtnRoot, _blueBtnRoot;
    engine::Ref<ObserverUserInfo> _UserInfoUi;
    engine::Ref<engine::Button> _changePVObserverBtn, _changeGVObserverBtn, _userLeftBtn, _userRightBtn;
    engine::Ref<engine::SceneObject> _pvObserverSelected, _gvObserverSelected;
    std::vector<engine::Ref<engine::Tween>> _userPropTweener;  // slide the lists in and out
    engine::Ref<engine::Button> _openBtn, _closeBtn, _helpPopupCloseBtn;
    engine::Ref<NHUDWindow> _helpPopup;
    engine::Ref<UiDrag> _uiDrag;  // dragging here turns the third-person camera
    engine::Ref<engine::TouchArea> _showMenuTrigger, _showTabBoardTrigger;
    HAS_FIELDS(NHUDObserveMenu)

    void OnRoundStartReady();  // begins to follow a random player
    void DisableInteract() { _canInteract = false; }

    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;
    bool NeedsCursor() const;

private:
    using Row = engine::Ref<ObserverUserProp>;

    void BindButtons();
    void BindTouchAreas();
    void AddNewPlayers();
    void UpdateRows();
    void UpdateWatchedPlayer();
    Row FindUserProp(int index) const;
    void AddUser(const Game3rdPlayer& player);
    void AddRow(const Row& row, int characterIndex);
    void HideNameTagsUnderLists();
    void RemoveUser(ObserverUserProp& row);
    void MoveToPlayer(int index);
    void MoveToNextPlayer(bool isDownTheList);
    void ChangeObserverView(bool isFirstPerson);
    void OnClickListShowBtn(bool isOpen) { SetListsOpen(isOpen); }
    void SetListsOpen(bool isOpen);
    void Rotate3rdCamera(const glm::vec2& drag);
    void OnFrame() override;
    void CheckKeyPress();
    void CheckMouseClick();
    void WatchNextPlayer();
    engine::Coroutine DieObserverChange() { return ShowDeathOfWatchedPlayer(); }
    engine::Coroutine ShowDeathOfWatchedPlayer();

    std::vector<Row> _userProps;
    bool _canInteract = false;  // whether the observer can choose players: only during a round
    // Whether the mouse turns the third-person camera. Otherwise the mouse moves the pointer.
    bool _mouseTurnsThirdPerson = false;
    CameraState _currentObserveMode = CameraState::Max;  // the chosen view; Max: none is chosen yet
    engine::CoroutineHandle _changeNextObserver;
};
