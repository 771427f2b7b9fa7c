// The controls under the player's thumbs.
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
    engine::Ref<engine::SceneObject> commonRoot, inputRoot;  // always, and while the player lives
    engine::Ref<engine::TouchArea> MoveInput, AimInput, FireBtn, _infoBtn;
    engine::Ref<engine::Widget> StickIn, StickArea;
    engine::Ref<engine::SceneObject> SetUpBombBtn, DisarmBombBtn, ZoomBtn, _openChatButton,
        _changeChatTargetButton, _fireButtonBG;
    std::vector<engine::Ref<engine::SceneObject>> ZoomBtnList;  // while he looks through a scope
    engine::Ref<engine::Sprite> duckIcon;
    engine::Ref<NHUDMobileRadioMessage> RadioButton;
    std::vector<engine::Ref<engine::TouchArea>>
        DragAreas;  // a drag that begins on a button in them turns the view
    std::vector<engine::Ref<engine::Widget>> OnlyThumbs, OnlyKeys;  // seen by who plays with these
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
    static engine::Ref<NHUDBase> FindScoreBoard();  // of all players, in this mode

    // ---- what buttons call ----

    void SetKeyCode(int key);
    void SwapWeapon();
    void OnClickDuck();
    void SetDuckMode(bool isDuck) override;
    bool ChooseRadioMessage(int place) override;
    void SwitchZoom();
    void LetGoZoom();
    void ExitZoom();
    void OnRadioButton();
    void OnSetUpBomb() { IsAction = true; }
    void OnDisarmBomb() { IsAction = true; }
    void OnCancelDisarm() { IsAction = false; }
    void OnFireEnd();

private:
    void OnFrame() override;
    void OnMovePress();
    void OnMoveDrag();
    void OnMoveRelease();
    void UpdateStick();
    void OnAimClick();
    void OnAimDragStart();
    void OnAimDrag();
    void OnAimDragEnd();
    void OnAimRelease();
    void OnFirePress();
    void OnFireRelease();
    void UpdateTrigger();
    engine::Ref<DelayFire> FindDelayFire() const;
    void CancelDelayedShot();  // that would go off when the button is let go
    void OnInfoBtnPress(bool pressed);
    void CentreStick();
    void StopHiddenAction();

    std::unique_ptr<FireButtonHandler> _fireBtnHandler;
    int _nextKeyCode = 0;  // of a button that another finger pressed at the same moment
    engine::TouchCapture _trigger, _stick;
    std::optional<int> _fireFinger;      // that has pulled the trigger
    std::optional<int> _buttonFinger;    // that the fire button goes with
    std::map<int, glm::vec2> _followed;  // where the view has followed each finger to, in pixels
    float stickAreaSize = 1;             // in units
    glm::vec3 _stickHome{0};             // where its picture waits for the next thumb
    std::optional<int> _currTouchID;     // that steers
    bool showZoomBtn = true;
    double _infoTapEnds = 0;  // real time until which letting go of the scores' button leaves them open
};

// Holding the fire button of a sniper rifle looks through the scope, letting go of it shoots.
class DelayFire : public engine::Component {
public:
    HAS_FIELDS(DelayFire)

    bool OnPressFire();  // answers whether the hands hold such a rifle
    void OnReleaseFire();
    void ClearButton() { isPress = false; }

private:
    void OnFrame() override;
    void EndShot();

    float _held = 0;
    const WEAPONINFO* _weapon = nullptr;  // that was pressed for
    bool isPress = false;
    engine::CoroutineHandle _ending;
};
