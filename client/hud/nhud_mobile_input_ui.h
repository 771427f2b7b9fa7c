// The touch controls: a stick to walk, a fire button, and buttons that act like keys. Dragging a finger
// elsewhere turns the view. What the player wants is kept in TouchInput, which GamePlayer reads in each
// frame.
#pragma once

#include <glm/vec2.hpp>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "client/hud/nhud_base.h"
#include "client/player/input/touch_input.h"
#include "engine/ui/touch_capture.h"

namespace engine {
class Sprite;
class TouchArea;
class Widget;
}  // namespace engine
class DelayFire;
class FireButtonHandler;
class NHUDMobileRadioMessage;
struct WEAPONINFO;

class NHUDMobileInputUI : public NHUDBase, public TouchInput {
public:
    engine::Ref<engine::SceneObject> commonRoot;         // controls that observers have, too
    engine::Ref<engine::SceneObject> inputRoot;          // controls that show while the player is alive
    engine::Ref<engine::TouchArea> MoveInput, AimInput;  // areas for the stick and for turning the view
    engine::Ref<engine::TouchArea> FireBtn, _infoBtn;    // _infoBtn shows the scores
    engine::Ref<engine::Widget> StickIn, StickArea;      // the knob of the stick, and the circle around it
    engine::Ref<engine::SceneObject> SetUpBombBtn, DisarmBombBtn, ZoomBtn, _openChatButton,
        _changeChatTargetButton, _fireButtonBG;
    std::vector<engine::Ref<engine::SceneObject>> ZoomBtnList;  // replace ZoomBtn while a scope is in use
    engine::Ref<engine::Sprite> duckIcon;
    engine::Ref<NHUDMobileRadioMessage> RadioButton;
    // Areas with buttons. A drag that begins on one of the buttons turns the view.
    std::vector<engine::Ref<engine::TouchArea>> DragAreas;
    // Widgets that are visible only with touch controls, or only with keyboard and mouse.
    std::vector<engine::Ref<engine::Widget>> OnlyThumbs, OnlyKeys;
    HAS_FIELDS(NHUDMobileInputUI)

    NHUDMobileInputUI();
    ~NHUDMobileInputUI() override;

    void ClearAimDelta() { AngleDelta = {0, 0}; }
    void SetFire(bool isFire);

    void Show() override;
    void Hide() override;
    void OnInit() override;
    void AddPacketListner() override;

    void ShowLiveUI();
    void ShowObserverUI();
    void SetWeaponInfo(int charIndex, int weaponIndex);
    void SwitchZoomMode(bool isZoomMode);
    void EnableSetUpBomb(bool isEnable);
    void EnableDisarmBomb(bool isEnable);
    void Clear() override;
    static engine::Ref<NHUDBase> FindScoreBoard();  // the current mode's list of players and scores

    // ---- called by buttons ----

    void SetKeyCode(int key) { PressKey(key); }
    void SwapWeapon();
    void OnClickDuck();
    void SetDuckMode(bool isDuck) override;
    bool ChooseRadioMessage(int index) override;
    void SwitchZoom();
    void LetGoZoom();  // the zoom button is released
    void ExitZoom();
    void OnRadioButton();
    void OnSetUpBomb() { IsBombButtonDown = true; }
    void OnDisarmBomb() { IsBombButtonDown = true; }
    void OnCancelDisarm() { IsBombButtonDown = false; }
    void OnFireEnd();

private:
    void PrepareFireButton();
    void PrepareStick();
    void BindTouchAreas();
    void BindStick();
    void BindFire();
    void BindView();
    void BindScoreButton();
    void UpdateVisibility();

    void OnFrame() override;
    void PressKey(int key);
    void QueueKey(int key);
    void PassOnNextKey();
    void ReleaseSilentFinger();
    void OnMovePress();
    void OnMoveDrag();
    void OnMoveRelease();
    void UpdateStick();
    void PullStick(const glm::vec2& centre, const glm::vec2& finger);
    void ShowStickAt(const glm::vec2& centre, const glm::vec2& knobOffset);
    void OnAimClick();  // a finger touches the screen where no button is
    void OnAimDragStart();
    void OnAimDrag();
    void TurnView();
    glm::vec2 TakeViewMovement();
    void OnAimDragEnd();
    void OnFingerLifted();
    void OnFirePress();
    void OnFireRelease();
    void UpdateTrigger();
    void BeginFire();
    engine::Ref<DelayFire> FindDelayFire() const;
    void CancelDelayedShot();  // releasing the fire button of a sniper rifle won't shoot
    void OnInfoBtnPress(bool pressed) { pressed ? PressScoreButton() : ReleaseScoreButton(); }
    void PressScoreButton();
    void ReleaseScoreButton();
    void CentreStick();
    void StopHiddenAction();

    std::unique_ptr<FireButtonHandler> _fireBtnHandler;
    int _nextKeyCode = 0;                    // a second button, pressed in the same frame as ButtonKeyCode
    engine::TouchCapture _trigger, _stick;   // decide which of several fingers fires, and which one walks
    std::optional<int> _firingFinger;        // the finger that fires
    std::optional<int> _fingerOnFireButton;  // the finger that the fire button follows
    // For each finger, the position on the screen up to which the view has followed the finger, in pixels.
    std::map<int, glm::vec2> _viewFollowedTo;
    float stickAreaSize = 1;             // radius of the stick's circle, in units of the HUD's layout
    glm::vec3 _stickHome{0};             // where the circle shows while no finger touches it
    std::optional<int> _currTouchID;     // the finger that holds the stick
    bool showZoomBtn = true;             // whether the weapon can zoom
    double _scoreButtonPressTime = 0;    // on the real-time clock
    bool _closesScoresOnRelease = true;  // whether the scores were open when the button was pressed
};

// The fire button of sniper rifles: holding it looks through the scope, releasing it shoots.
class DelayFire : public engine::Component {
public:
    HAS_FIELDS(DelayFire)

    bool OnPressFire();  // answers whether the player holds a sniper rifle
    void OnReleaseFire();
    void ClearButton() { isPress = false; }

private:
    void OnFrame() override;
    void EndShot();

    float _secondsHeld = 0;
    const WEAPONINFO* _weapon = nullptr;  // the weapon in hand when the button was pressed
    bool isPress = false;                 // whether a sniper rifle fires when the button is released
    engine::CoroutineHandle _delayedFireEnd;
};
