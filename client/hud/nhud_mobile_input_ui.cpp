#include "client/hud/nhud_mobile_input_ui.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "client/core/qiv_client.h"
#include "client/data/json_loader.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_raid.h"
#include "client/hud/nhud_tab_board.h"
#include "client/hud/nhud_talk.h"
#include "client/hud/nhud_util.h"
#include "client/login/options/game_option.h"
#include "client/net/protocol/action_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/sprite.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/tweens.h"
#include "engine/ui/ui.h"
#include "engine/ui/ui_event.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive;

FIELDS(NHUDMobileInputUI, NHUDBase, commonRoot, inputRoot, MoveInput, AimInput, FireBtn, _infoBtn, StickIn,
       StickArea, SetUpBombBtn, DisarmBombBtn, ZoomBtn, _openChatButton, _changeChatTargetButton,
       _fireButtonBG, ZoomBtnList, duckIcon, RadioButton, DragAreas, OnlyThumbs, OnlyKeys)
METHODS(NHUDMobileInputUI, SetKeyCode, SwapWeapon, OnClickDuck, SetDuckMode, SwitchZoom, LetGoZoom, ExitZoom,
        OnRadioButton, OnSetUpBomb, OnDisarmBomb, OnCancelDisarm, OnFireEnd)
REGISTER_COMPONENT(NHUDMobileInputUI)
FIELDS(DelayFire, void)
REGISTER_COMPONENT(DelayFire)

namespace {

constexpr int kJumpKey = ' ', kZoomKey = 'z';
constexpr float kViewSlack = 0.5f;  // how far the view stays behind the finger that turns it, in pixels

// Positions of the finger that caused the current event, in units of the HUD's layout: where it is, and where
// it came down.
glm::vec2 FingerPosition() { return Screen::Instance().ToUnits(UiEvent::Current().position); }
glm::vec2 PressPosition() { return Screen::Instance().ToUnits(UiEvent::Current().pressPosition); }

void SetEnlarged(const Ref<TouchArea>& button, bool isEnlarged) {
    if (const auto tween = button ? button->Owner().Get<ScaleTween>() : nullptr) tween->Play(isEnlarged);
}

// A finger that was already on the screen when the widget appeared gets its press event late, after the
// finger has moved (see Ui::AttachHeldFinger). Such a finger turns the view, but isn't meant to fire.
bool WasDownBeforeWidgetAppeared() { return UiEvent::Current().position != UiEvent::Current().pressPosition; }

const WEAPONINFO* MyWeapon() {
    return hud::LocalPlayer() ? hud::LocalPlayer()->SelectedWeaponInfo() : nullptr;
}

}  // namespace

// ---- how the fire button follows the finger ----

// The fire button moves to a finger that touches the right half of the screen, and stays where the finger is
// lifted.
class FireButtonHandler {
public:
    explicit FireButtonHandler(const Ref<TouchArea>& button) : _button(button) {
        SetEnlarged(button, false);
        if (button) _home = button->Owner().LocalPose().position;
    }
    virtual ~FireButtonHandler() = default;
    virtual bool IsMeant() const { return false; }  // whether a touch beside the button should fire
    // A finger touches the screen. Answers whether the button follows it from now on.
    virtual bool OnClickEvent() {
        MoveTo(FingerPosition());
        return true;
    }
    virtual void OnDragEvent() { MoveTo(FingerPosition()); }
    virtual void OnDragEndEvent() {}
    void GoHome() {
        if (_button) _button->Owner().SetLocalPosition(_home);
    }

protected:
    void MoveTo(const glm::vec2& position) {
        if (_button) _button->Owner().SetPosition({std::max(position.x, 0.0f), position.y, 0});
    }
    Ref<TouchArea> _button;
    glm::vec3 _home{0};  // where the layout has put the button
};

namespace {

// For players who want a fire button with a fixed position: it follows the finger a little and then comes
// back.
class FixedPositionHandler : public FireButtonHandler {
public:
    using FireButtonHandler::FireButtonHandler;
    // A touch near the button fires, unless another button is nearer: then the player probably meant the
    // other button.
    bool IsMeant() const override {
        if (glm::length(OffsetFromHome()) > kReach) return false;
        const float reachInPixels = kReach * Screen::Instance().PixelsPerUnit();
        return Ui::current->TouchAreaAt(UiEvent::Current().position, reachInPixels) == _button;
    }
    bool OnClickEvent() override {
        if (!IsMeant()) return false;
        SetEnlarged(_button, true);
        return FireButtonHandler::OnClickEvent();
    }
    void OnDragEvent() override {
        const glm::vec2 offset = OffsetFromHome();
        const float distance = glm::length(offset);
        MoveTo(distance < kReach ? FingerPosition() : Home() + offset / distance * kFarthest);
    }
    void OnDragEndEvent() override {
        GoHome();
        SetEnlarged(_button, false);
    }

private:
    // In units of the HUD's layout: how far from the button a finger still counts, and how far the button
    // moves from its place at most, even if the finger goes farther.
    static constexpr float kReach = 110, kFarthest = 90;

    glm::vec2 Home() const {
        const auto parent = _button ? _button->Owner().Parent() : nullptr;
        return parent ? parent->WorldPose().FromLocal(_home) : _home;
    }
    glm::vec2 OffsetFromHome() const { return FingerPosition() - Home(); }
};

// Returns how far a finger can move in this direction until it reaches the edge of the screen.
float DistanceToScreenEdge(const glm::vec2& from, const glm::vec2& direction) {
    const Rect screen = Screen::Instance().Area();
    const glm::vec2 edges = glm::mix(screen.min, screen.max, glm::greaterThan(direction, glm::vec2(0)));
    const glm::vec2 distances = glm::abs(edges - from) / glm::max(glm::abs(direction), 0.001f);
    return std::min(distances.x, distances.y);
}

}  // namespace

// ---- initialisation and visibility ----

NHUDMobileInputUI::NHUDMobileInputUI() = default;
NHUDMobileInputUI::~NHUDMobileInputUI() = default;

// Prepares the controls for a match.
void NHUDMobileInputUI::OnInit() {
    EnableSetUpBomb(false);   // hides the button to plant the bomb
    EnableDisarmBomb(false);  // hides the button to defuse it
    SwitchZoomMode(false);
    PrepareFireButton();
    PrepareStick();
    BindTouchAreas();
}

// Takes the size and position of the stick from the layout.
void NHUDMobileInputUI::PrepareStick() {
    if (!StickArea) return;
    stickAreaSize = StickArea->size.x / 2;  // the radius
    _stickHome = StickArea->Owner().LocalPose().position;
}

// The options decide whether the fire button stays at its place or follows the finger everywhere.
void NHUDMobileInputUI::PrepareFireButton() {
    const bool hasFixedPosition = GameOption::IsFireButtonFix();
    SetActive(_fireButtonBG, hasFixedPosition);
    if (hasFixedPosition)
        _fireBtnHandler = std::make_unique<FixedPositionHandler>(FireBtn);
    else
        _fireBtnHandler = std::make_unique<FireButtonHandler>(FireBtn);
}

void NHUDMobileInputUI::BindTouchAreas() {
    BindStick();
    BindFire();
    BindView();
    BindScoreButton();
}

void NHUDMobileInputUI::BindStick() {
    if (!MoveInput) return;
    MoveInput->onPress.Add({this, &NHUDMobileInputUI::OnMovePress});
    MoveInput->onDrag.Add({this, &NHUDMobileInputUI::OnMoveDrag});
    MoveInput->onRelease.Add({this, &NHUDMobileInputUI::OnMoveRelease});
}

// The player fires with the fire button, or with a touch beside it where no button is.
void NHUDMobileInputUI::BindFire() {
    if (AimInput) AimInput->onPress.Add({this, &NHUDMobileInputUI::OnAimClick});
    if (FireBtn) FireBtn->onPress.Add({this, &NHUDMobileInputUI::OnFirePress});
    for (const auto& area : {AimInput, FireBtn})
        if (area) area->onRelease.Add({this, &NHUDMobileInputUI::OnFingerLifted});
}

// Dragging a finger turns the view, even if the finger came down on a button.
void NHUDMobileInputUI::BindView() {
    std::vector<Ref<TouchArea>> areas = DragAreas;
    areas.insert(areas.end(), {AimInput, FireBtn});
    for (const auto& area : areas) {
        if (!area) continue;
        area->onDragStart.Add({this, &NHUDMobileInputUI::OnAimDragStart});
        area->onDrag.Add({this, &NHUDMobileInputUI::OnAimDrag});
        area->onDragEnd.Add({this, &NHUDMobileInputUI::OnAimDragEnd});
    }
}

void NHUDMobileInputUI::BindScoreButton() {
    if (!_infoBtn) return;
    _infoBtn->onPress.Add({this, [this] { OnInfoBtnPress(true); }});
    _infoBtn->onRelease.Add({this, [this] { OnInfoBtnPress(false); }});
}

void NHUDMobileInputUI::AddPacketListner() {
    Subscribe<SYNC_RESPAWN>("SYNC_RESPAWN", [this](const auto& push) {
        if (hud::IsLocalPlayer(push.charIndex)) SetDuckMode(false);
    });
}

void NHUDMobileInputUI::OnFrame() {
    PassOnNextKey();
    UpdateVisibility();
    for (const auto& area : {MoveInput, AimInput, FireBtn}) Ui::current->AttachHeldFinger(area);
    const bool isFiring = IsFire;
    if (isFiring) ReleaseSilentFinger();
}

// GamePlayer reads only one pressed button in each frame. If two buttons were pressed at once, this function
// passes on the second one in the next frame.
void NHUDMobileInputUI::PassOnNextKey() {
    if (ButtonKeyCode != 0) return;  // not read yet
    ButtonKeyCode = _nextKeyCode;
    _nextKeyCode = 0;
}

// Stops firing if the finger hasn't moved for a minute, because the finger has then left the screen without a
// message from the system.
void NHUDMobileInputUI::ReleaseSilentFinger() {
    constexpr double kMaxSilentSeconds = 60;
    _trigger.ReleaseIfSilent(kMaxSilentSeconds);
    UpdateTrigger();
}

void NHUDMobileInputUI::UpdateVisibility() {
    const bool usesTouch = Controls::Instance().usesTouch;
    for (const auto& widget : OnlyThumbs)
        if (widget) widget->alpha = usesTouch ? 1 : 0;
    for (const auto& widget : OnlyKeys)
        if (widget) widget->alpha = usesTouch ? 0 : 1;
}

void NHUDMobileInputUI::Show() {
    NHUDBase::Show();
    ClearAimDelta();
    SetActive(_openChatButton, false);
    SetActive(_changeChatTargetButton, false);
}

void NHUDMobileInputUI::Hide() {
    NHUDBase::Hide();
    CentreStick();
}

// Shows all controls when the player spawns. Actions that a finger started before the player's death, such as
// firing, end. Only a stick that a finger still holds goes on moving the player.
void NHUDMobileInputUI::ShowLiveUI() {
    SetActive(inputRoot, true);
    SetActive(commonRoot, true);
    OnFireEnd();
    ClearAimDelta();
    _trigger = {};
    _firingFinger.reset();
    _fingerOnFireButton.reset();
    ButtonKeyCode = _nextKeyCode = 0;
    CancelDelayedShot();
    if (_fireBtnHandler) _fireBtnHandler->GoHome();
}

void NHUDMobileInputUI::ShowObserverUI() {
    SetActive(inputRoot, false);
    SetActive(commonRoot, true);
}

// ---- the stick; its centre is where the finger comes down ----

void NHUDMobileInputUI::CentreStick() {
    _stickDir = {0, 0};
    _stickPower = 0;
    if (StickArea) StickArea->Owner().SetLocalPosition(_stickHome);
    if (StickIn) StickIn->Owner().SetLocalPosition({0, 0, 0});
}

// Answers whether a finger at this position, in pixels, pulls the stick. A palm that lies on the screen rolls
// by some millimetres, which doesn't count.
static bool IsPulling(const glm::vec2& fingerPosition) {
    constexpr float kMinDistance = 50;  // from where the finger came down, in units of the HUD's layout
    return glm::distance(Screen::Instance().ToUnits(fingerPosition), PressPosition()) >= kMinDistance;
}

void NHUDMobileInputUI::OnMovePress() {
    _stick.Press();
    OnMoveDrag();
}

// A finger that begins to pull the stick takes it from a finger or palm that only rests there. A pulling
// finger also takes the stick from a finger that moves the player but has sent no events for some time. The
// system may have missed the release of that finger, and the player would run for ever.
void NHUDMobileInputUI::OnMoveDrag() {
    const UiEvent& event = UiEvent::Current();
    const bool isPulling = IsPulling(event.position);
    const bool wasPulling = IsPulling(event.position - event.movement);
    if (isPulling && !wasPulling) _stick.TakeOver();
    const bool isPlayerMoving = _stickPower > 0;
    if (isPulling && (isPlayerMoving || !_stick.FingerId())) _stick.Drag();
    UpdateStick();
}

// A finger that has pulled the stick and now rests in its centre keeps the stick while another finger pulls,
// because the player may stand still to defuse the bomb. When the other finger is lifted, the resting finger
// loses the stick if the system has probably missed its release. Then the next finger can move the player.
void NHUDMobileInputUI::OnMoveRelease() {
    if (_stickPower == 0 && IsPulling(UiEvent::Current().position)) _stick.Drag();
    _stick.Release();
    UpdateStick();
}

// Moves the stick with the finger that holds it. Events of other fingers don't move the stick.
void NHUDMobileInputUI::UpdateStick() {
    const bool hasNewFinger = _currTouchID != _stick.FingerId();
    _currTouchID = _stick.FingerId();
    if (hasNewFinger) CentreStick();
    const bool isEventOfStickFinger = _currTouchID == UiEvent::Current().fingerId;
    if (isEventOfStickFinger) PullStick(PressPosition(), FingerPosition());
}

// Sets the player's direction and speed by the finger's position relative to the centre of the stick. Small
// movements of a resting finger don't move the player, because even one step would interrupt planting or
// defusing the bomb.
void NHUDMobileInputUI::PullStick(const glm::vec2& centre, const glm::vec2& finger) {
    constexpr float kDeadZone = 10;  // in units of the HUD's layout
    const glm::vec2 offset = finger - centre;
    const float distance = glm::length(offset);
    const glm::vec2 direction = distance > 0 ? offset / distance : glm::vec2(0);
    // Near the edge of the screen, a shorter way is enough for full speed.
    const float fullSpeedDistance = std::min(stickAreaSize, DistanceToScreenEdge(centre, direction));
    _stickDir = direction * std::min(distance, stickAreaSize);
    _stickPower = distance > kDeadZone ? std::min(distance / fullSpeedDistance, 1.0f) : 0;
    ShowStickAt(centre, /*knobOffset=*/_stickDir);
}

// Moves the picture of the stick: the circle to `centre`, and the knob by `knobOffset` from there.
void NHUDMobileInputUI::ShowStickAt(const glm::vec2& centre, const glm::vec2& knobOffset) {
    if (StickArea) StickArea->Owner().SetPosition({centre, 0});
    if (StickIn) StickIn->Owner().SetLocalPosition({knobOffset, 0});
}

// ---- turning the view; the drags of all fingers add up ----

// A finger touches the screen where no button is. Near the fire button, the finger fires.
void NHUDMobileInputUI::OnAimClick() {
    if (WasDownBeforeWidgetAppeared()) return;
    if (_fireBtnHandler->IsMeant()) OnFirePress();
    const int finger = UiEvent::Current().fingerId;
    const bool isButtonHeldByOther = _fingerOnFireButton && _fingerOnFireButton != finger;
    if (!isButtonHeldByOther && _fireBtnHandler->OnClickEvent()) _fingerOnFireButton = finger;
}

void NHUDMobileInputUI::OnAimDragStart() {
    const UiEvent& event = UiEvent::Current();
    _viewFollowedTo[event.fingerId] = event.position - event.movement;
}

void NHUDMobileInputUI::OnAimDrag() {
    _trigger.Drag();
    UpdateTrigger();
    if (_fingerOnFireButton == UiEvent::Current().fingerId) _fireBtnHandler->OnDragEvent();
    TurnView();
}

// Turns the view in the direction in which the finger moves.
void NHUDMobileInputUI::TurnView() {
    // The change of AngleDelta for a drag across the whole screen, horizontally and vertically. See
    // TouchInput for the units.
    constexpr glm::vec2 kDeltaPerScreen(120, 2.5f);
    const glm::vec2 step = TakeViewMovement();
    const bool isResting = step == glm::vec2(0);
    if (isResting) return;
    AngleDelta += step / Screen::Instance().size * kDeltaPerScreen;
    if (const auto aim = NHUDUtil::instance()) aim->CheckDragAssist(UiEvent::Current().movement);
}

// `offset` is the part of the finger's movement, in pixels, that the view hasn't followed yet. Returns how
// much of it the view follows now. The view stays half a pixel behind the finger, so that the trembling of a
// resting finger doesn't turn the view.
static glm::vec2 StepTowardsFinger(const glm::vec2& offset) {
    const float distance = glm::length(offset);
    return distance <= kViewSlack ? glm::vec2(0) : offset * (1 - kViewSlack / distance);
}

// Returns how far the view follows the finger in this event, in pixels, and remembers up to which point on
// the screen the view has followed the finger.
glm::vec2 NHUDMobileInputUI::TakeViewMovement() {
    const UiEvent& event = UiEvent::Current();
    const glm::vec2 previousPosition = event.position - event.movement;
    glm::vec2& reachedPoint = _viewFollowedTo.try_emplace(event.fingerId, previousPosition).first->second;
    const bool hasMissedDrags = glm::distance(reachedPoint, previousPosition) > 2 * kViewSlack;
    if (hasMissedDrags) reachedPoint = previousPosition;  // touches were blocked for a while
    const glm::vec2 step = StepTowardsFinger(event.position - reachedPoint);
    reachedPoint += step;
    return step;
}

void NHUDMobileInputUI::OnAimDragEnd() { _viewFollowedTo.erase(UiEvent::Current().fingerId); }

void NHUDMobileInputUI::OnFingerLifted() {
    OnFireRelease();
    if (_fingerOnFireButton != UiEvent::Current().fingerId) return;
    _fingerOnFireButton.reset();
    _fireBtnHandler->OnDragEndEvent();
}

// ---- shooting ----

void NHUDMobileInputUI::SetFire(bool isFire) {
    IsFire = isFire;
    // IsCancelFire stays set until GamePlayer has read it. Otherwise GamePlayer would miss the release if
    // another finger fired again in the same frame.
    if (!isFire) IsCancelFire = true;
}

void NHUDMobileInputUI::OnFirePress() {
    if (WasDownBeforeWidgetAppeared()) return;
    _trigger.Press();
    UpdateTrigger();
}

void NHUDMobileInputUI::OnFireRelease() {
    // The finger that holds the fire button may have been lifted without a report. Drag() lets the current
    // finger take over the button in that case, so that its release ends the fire.
    _trigger.Drag();
    _trigger.Release();
    UpdateTrigger();
}

// Starts or stops firing when another finger has got hold of the fire button, or no finger holds the button
// any more.
void NHUDMobileInputUI::UpdateTrigger() {
    const auto previousFinger = _firingFinger;
    _firingFinger = _trigger.FingerId();
    if (_firingFinger == previousFinger) return;
    if (previousFinger) OnFireEnd();  // even if the player has changed weapons since the finger came down
    if (_firingFinger)
        BeginFire();
    else if (const auto delayFire = FindDelayFire())
        delayFire->OnReleaseFire();
}

// Fires until the finger is lifted. Sniper rifles only fire when the finger is lifted.
void NHUDMobileInputUI::BeginFire() {
    _fingerOnFireButton = _firingFinger;  // the button on the screen follows this finger
    if (!MyWeapon()) return;
    const auto delayFire = FindDelayFire();
    const bool firesOnRelease = delayFire && delayFire->OnPressFire();
    if (firesOnRelease) return;
    SetFire(true);
    SetEnlarged(FireBtn, true);
    hud::LocalPlayer()->ClearUnInputTime();  // lets aim assist help for another second
}

Ref<DelayFire> NHUDMobileInputUI::FindDelayFire() const {
    return FireBtn ? FireBtn->Owner().Get<DelayFire>() : nullptr;
}

void NHUDMobileInputUI::CancelDelayedShot() {
    if (const auto delayFire = FindDelayFire()) delayFire->ClearButton();
}

// Forgets the pressed buttons when the player changes weapons, except for jumping, which works with any
// weapon.
void NHUDMobileInputUI::Clear() {
    const bool mayBeFiring = IsFire || IsCancelFire;  // GamePlayer may not have read IsCancelFire yet
    IsFire = false;
    if (mayBeFiring && hud::LocalPlayer()) hud::LocalPlayer()->CancelFireInput();
    if (ButtonKeyCode != kJumpKey) ButtonKeyCode = 0;
    if (_nextKeyCode != kJumpKey) _nextKeyCode = 0;
    CancelDelayedShot();
}

void NHUDMobileInputUI::OnFireEnd() {
    SetFire(false);
    SetEnlarged(FireBtn, false);
}

// ---- buttons that act like keys ----

static bool IsReloading() { return hud::LocalPlayer() && hud::LocalPlayer()->GetHandAct() == HANDACT_RELOAD; }

// Makes GamePlayer act as if this key had been pressed. Zooming isn't possible while the player reloads.
void NHUDMobileInputUI::PressKey(int key) {
    const bool isCrouching = IsDuckMode;
    const bool isInputEnabled = QivClient::CanInputPlayer();
    if (!isInputEnabled) return;
    if (key == kZoomKey && IsReloading()) return;
    if (key == kJumpKey && isCrouching) return SetDuckMode(false);  // stands up instead of jumping
    QueueKey(key);
}

// Hands the key to GamePlayer, which reads one key in each frame. If another button was pressed in the same
// frame, the key waits for the next frame.
void NHUDMobileInputUI::QueueKey(int key) {
    if (ButtonKeyCode == 0 || ButtonKeyCode == key)
        ButtonKeyCode = key;
    else
        _nextKeyCode = key;
}

// Changes to the weapon that the player held before, or to the next slot if there was none.
void NHUDMobileInputUI::SwapWeapon() {
    const auto me = hud::LocalPlayer();
    if (!me || !QivClient::CanInputPlayer()) return;
    Clear();
    const bool hasPreviousWeapon = me->ChangePreWeapon();
    if (!hasPreviousWeapon) me->WheelSlotChange(1);
}

void NHUDMobileInputUI::OnClickDuck() {
    if (QivClient::CanInputPlayer()) SetDuckMode(!IsDuckMode);
}

void NHUDMobileInputUI::SetDuckMode(bool isDuck) {
    constexpr Colour kActiveYellow{0.957f, 1, 0.176f, 1};
    IsDuckMode = isDuck;
    hud::SetColour(duckIcon, isDuck ? kActiveYellow : hud::kWhite);
}

void NHUDMobileInputUI::OnRadioButton() {
    if (RadioButton) RadioButton->Toggle();
}

// Sends the radio message with this index if the list of messages is open. Answers whether the list is open.
bool NHUDMobileInputUI::ChooseRadioMessage(int index) {
    const auto radioMessages = NHUDManager::Find<NHUDMobileRadioMessage>();
    if (!radioMessages || !radioMessages->IsShown()) return false;
    radioMessages->InputPlayRadioSoundKey(index);
    return true;
}

Ref<NHUDBase> NHUDMobileInputUI::FindScoreBoard() {
    if (hud::IsMode(ModeIndex_AIRaid)) return NHUDManager::Find<NHUDZombieTabBoard>();
    return NHUDManager::Find<NHUDTabBoard>();
}

// Tapping the score button opens the scores, and the next tap closes them. Holding the button shows them
// until it is released.
void NHUDMobileInputUI::PressScoreButton() {
    const auto scores = FindScoreBoard();
    if (!scores) return;
    _closesScoresOnRelease = scores->IsShown();
    _scoreButtonPressTime = World::current->clock.realTime;
    scores->Show();
}

void NHUDMobileInputUI::ReleaseScoreButton() {
    constexpr double kTapSeconds = 0.3;
    const auto scores = FindScoreBoard();
    const bool wasHeld = World::current->clock.realTime > _scoreButtonPressTime + kTapSeconds;
    if (scores && (wasHeld || _closesScoresOnRelease)) scores->Hide();
}

// ---- the scope ----

// Called when the local player takes another weapon in hand. The zoom button only shows if that weapon can
// zoom.
void NHUDMobileInputUI::SetWeaponInfo(int charIndex, int weaponItemID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    if (!weapon || !hud::IsLocalPlayer(charIndex)) return;
    showZoomBtn = weapon->HasZoom();
    SwitchZoomMode(false);
}

void NHUDMobileInputUI::SwitchZoomMode(bool isZoomMode) {
    for (const auto& button : ZoomBtnList) SetActive(button, isZoomMode);
    SetActive(ZoomBtn, showZoomBtn && !isZoomMode);
}

void NHUDMobileInputUI::SwitchZoom() {
    if (hud::LocalPlayer() && QivClient::CanInputPlayer()) hud::LocalPlayer()->SwitchZoom();
}

// With a knife, holding the zoom button charges a strong attack, and releasing it strikes.
void NHUDMobileInputUI::LetGoZoom() {
    if (hud::LocalPlayer()) hud::LocalPlayer()->OnKnifeChargeCheck();
}

void NHUDMobileInputUI::ExitZoom() {
    if (!QivClient::CanInputPlayer()) return;
    if (hud::LocalPlayer()) hud::LocalPlayer()->ExitZoom();
    SwitchZoomMode(false);
    CancelDelayedShot();
}

// ---- the bomb ----

void NHUDMobileInputUI::EnableSetUpBomb(bool isEnable) {
    SetActive(SetUpBombBtn, isEnable);
    StopHiddenAction();
}
void NHUDMobileInputUI::EnableDisarmBomb(bool isEnable) {
    SetActive(DisarmBombBtn, isEnable);
    StopHiddenAction();
}

// Stops planting or defusing when both buttons have disappeared, because a hidden button gets no release.
void NHUDMobileInputUI::StopHiddenAction() {
    const auto isVisible = [](const auto& button) { return button && button->IsActive(); };
    if (!isVisible(SetUpBombBtn) && !isVisible(DisarmBombBtn)) IsBombButtonDown = false;
}

// ---- the fire button of sniper rifles ----

// Answers whether the player holds a sniper rifle, which shoots when the button is released.
bool DelayFire::OnPressFire() {
    _weapon = MyWeapon();
    _secondsHeld = 0;
    isPress = _weapon && _weapon->nWeaponClass == WEAPON_CLASS_SNIPER;
    // Otherwise the end of a rifle's delayed shot would also stop the fire of the new weapon.
    if (!isPress) _delayedFireEnd.Stop();
    return isPress;
}

static void PressZoomKey() {
    if (const auto controls = NHUDManager::Find<NHUDMobileInputUI>()) controls->SetKeyCode(kZoomKey);
}

// Answers whether the weapon in hand can open its scope at once. While the player fires or draws the weapon,
// the game would put that off, and the scope could then open after the player has released the button.
static bool CanOpenScopeNow() {
    const WEAPON_HANDACT action = hud::LocalPlayer()->GetHandAct();
    return action != HANDACT_ATTACK && action != HANDACT_SELECT;
}

// Opens the scope of a sniper rifle once the fire button has been held for a moment. The rifle fires when the
// button is released.
void DelayFire::OnFrame() {
    constexpr float kSecondsUntilZoom = 0.15f;
    const bool hasChangedWeapon = MyWeapon() != _weapon;
    if (hasChangedWeapon) return ClearButton();
    if (!isPress || hud::LocalPlayer()->GetZoomStep() != 0) return;
    _secondsHeld += static_cast<float>(World::current->clock.deltaTime);
    if (_secondsHeld > kSecondsUntilZoom && CanOpenScopeNow()) PressZoomKey();
}

// Fires a single shot, unless the player has changed weapons meanwhile.
void DelayFire::OnReleaseFire() {
    constexpr double kShotSeconds = 0.1;
    const auto controls = NHUDManager::Find<NHUDMobileInputUI>();
    const bool wasPressed = isPress;
    isPress = false;
    if (!wasPressed || MyWeapon() != _weapon || !controls) return;
    controls->SetFire(true);
    _delayedFireEnd.Stop();
    _delayedFireEnd = CallLater(kShotSeconds, {this, &DelayFire::EndShot});
}

void DelayFire::EndShot() {
    if (const auto controls = NHUDManager::Find<NHUDMobileInputUI>()) controls->SetFire(false);
}
