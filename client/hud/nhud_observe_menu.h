// For who came to watch: all players in two lists, and the one he follows.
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

class ObserverUserProp : public engine::Component {  // a row of the lists
public:
    engine::Ref<engine::Button> _playerBtn;
    engine::Ref<engine::Label> _userNameLabel, _userKDLabel;
    engine::Ref<engine::Picture> _userWeapon;
    engine::Ref<engine::ProgressBar> _userHpBar;
    engine::Ref<engine::SceneObject> _selectedSprite;
    HAS_FIELDS(ObserverUserProp)

    int targetUserIndex = -1;  // the character; -1 is free

    void UpdateUser(const Game3rdPlayer& player, bool isWatched);

private:
    int _shownWeaponID = 0;  // the weapon
};

class ObserverUserInfo : public engine::Component {  // the watched player
public:
    engine::Ref<engine::Label> _userHpLabel, _userApLabel, _userNameLabel, _weaponName;
    engine::Ref<engine::Picture> _userWeaponTexture;
    HAS_FIELDS(ObserverUserInfo)

    void UpdateUser(const Game3rdPlayer& player);

private:
    int _shownWeaponID = 0;
};

class NHUDObserveMenu : public NHUDBase {
public:
    using CameraState = GameCameraManager::CameraState;

    engine::Ref<ObserverUserProp> _originRedProp, _originBlueProp;
    engine::Ref<engine::Grid> _redBtnRoot, _blueBtnRoot;
    engine::Ref<ObserverUserInfo> _UserInfoUi;
    engine::Ref<engine::Button> _changePVObserverBtn, _changeGVObserverBtn, _userLeftBtn, _userRightBtn;
    engine::Ref<engine::SceneObject> _pvObserverSelected, _gvObserverSelected;
    std::vector<engine::Ref<engine::Tween>> _userPropTweener;  // they slide the lists in
    engine::Ref<engine::Button> _openBtn, _closeBtn, _helpPopupCloseBtn;
    engine::Ref<NHUDWindow> _helpPopup;
    engine::Ref<UiDrag> _uiDrag;  // turns the camera behind a player
    engine::Ref<engine::TouchArea> _showMenuTrigger, _showTabBoardTrigger;
    HAS_FIELDS(NHUDObserveMenu)

    void OnRoundStartReady();
    void DisableInteract() { _canInteract = false; }

    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;
    bool NeedsPointer() const;

private:
    using Prop = engine::Ref<ObserverUserProp>;

    Prop FindUserProp(int index) const;
    void AddUser(const Game3rdPlayer& player);
    void RemoveUser(ObserverUserProp& prop);
    void MoveToPlayer(int index);
    void MoveToNextPlayer(bool isRight);
    void ChangeObserverView(bool isPV);
    void OnClickListShowBtn(bool isOpen);
    void Rotate3rdCamera(const glm::vec2& drag);
    void OnFrame() override;
    void CheckKeyPress();
    void CheckMouseClick();
    void WatchNextPlayer();
    engine::Coroutine DieObserverChange();

    std::vector<Prop> _userProps;
    bool _canInteract = false;   // from each round's readiness to its end
    bool _turnsByMouse = false;  // the camera behind a player
    CameraState _currentObserveMode = CameraState::Max;
    engine::CoroutineHandle _changeNextObserver;
};
