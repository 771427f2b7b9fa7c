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

glm::vec2 Finger() { return Screen::Instance().ToUnits(UiEvent::Current().position); }
glm::vec2 CameDown() { return Screen::Instance().ToUnits(UiEvent::Current().pressPosition); }

void Grow(const Ref<TouchArea>& button, bool grows) {
    if (const auto tween = button ? button->Owner().Get<ScaleTween>() : nullptr) tween->Play(grows);
}

// The finger was there before what it touches, see Ui::AttachHeldFinger: it looks around, and wants no shot.
bool CameBefore() { return UiEvent::Current().position != UiEvent::Current().pressPosition; }

const WEAPONINFO* MyWeapon() {
    return hud::LocalPlayer() ? hud::LocalPlayer()->RequestedWeaponInfo() : nullptr;
}

}  // namespace

// ---- how the fire button follows the finger ----

// It goes with the finger on its half of the screen, and stays where that leaves it.
class FireButtonHandler {
public:
    explicit FireButtonHandler(const Ref<TouchArea>& button) : _button(button) {
        Grow(button, false);
        if (button) _home = button->Owner().Local().position;
    }
    virtual ~FireButtonHandler() = default;
    virtual bool IsMeant() const { return false; }  // by a finger that has come down beside it
    // Answers whether that has the button now.
    virtual bool OnClickEvent() {
        MoveTo(Finger());
        return true;
    }
    virtual void OnDragEvent() { MoveTo(Finger()); }
    virtual void OnDragEndEvent() {}
    void GoHome() {
        if (_button) _button->Owner().SetLocalPosition(_home);
    }

protected:
    void MoveTo(const glm::vec2& place) {
        if (_button) _button->Owner().SetPosition({std::max(place.x, 0.0f), place.y, 0});
    }
    Ref<TouchArea> _button;
    glm::vec3 _home{0};
};

namespace {

class FixedPositionHandler : public FireButtonHandler {  // it gives way a little, and comes back
public:
    using FireButtonHandler::FireButtonHandler;
    bool IsMeant() const override {  // not if another button is nearer, which he has missed
        return glm::length(Way()) <= kNear &&
               Ui::current->TouchAreaAt(UiEvent::Current().position,
                                        kNear * Screen::Instance().PixelsPerUnit()) == _button;
    }
    bool OnClickEvent() override {
        if (!IsMeant()) return false;
        Grow(_button, true);
        return FireButtonHandler::OnClickEvent();
    }
    void OnDragEvent() override {
        const glm::vec2 way = Way();
        const float length = glm::length(way);
        MoveTo(length < kNear ? Finger() : Home() + way / length * 90.0f);
    }
    void OnDragEndEvent() override {
        GoHome();
        Grow(_button, false);
    }

private:
    static constexpr float kNear = 110;

    glm::vec2 Home() const {
        const auto parent = _button ? _button->Owner().Parent() : nullptr;
        return parent ? parent->Global().FromLocal(_home) : _home;
    }
    glm::vec2 Way() const { return Finger() - Home(); }
};

// How far a finger can go from there until the glass ends.
float WayToEdge(const glm::vec2& from, const glm::vec2& direction) {
    const Rect glass = Screen::Instance().Area();
    const glm::vec2 edge = glm::mix(glass.low, glass.high, glm::greaterThan(direction, glm::vec2(0))),
                    ways = glm::abs(edge - from) / glm::max(glm::abs(direction), 0.001f);
    return std::min(ways.x, ways.y);
}

}  // namespace

// ---- from match to match ----

NHUDMobileInputUI::NHUDMobileInputUI() = default;
NHUDMobileInputUI::~NHUDMobileInputUI() = default;

void NHUDMobileInputUI::OnInit() {
    EnableSetUpBomb(false);
    EnableDisarmBomb(false);
    SwitchZoomMode(false);
    const bool isFixed = GameOption::IsFireButtonFix();
    SetActive(_fireButtonBG, isFixed);
    if (isFixed)
        _fireBtnHandler = std::make_unique<FixedPositionHandler>(FireBtn);
    else
        _fireBtnHandler = std::make_unique<FireButtonHandler>(FireBtn);
    if (StickArea) stickAreaSize = StickArea->size.x / 2, _stickHome = StickArea->Owner().Local().position;

    using Self = NHUDMobileInputUI;
    if (MoveInput) {
        MoveInput->onPress.Add({this, &Self::OnMovePress});
        MoveInput->onDrag.Add({this, &Self::OnMoveDrag});
        MoveInput->onRelease.Add({this, &Self::OnMoveRelease});
    }
    if (AimInput) AimInput->onPress.Add({this, &Self::OnAimClick});
    std::vector<Ref<TouchArea>> areas = DragAreas;
    areas.insert(areas.end(), {AimInput, FireBtn});
    for (const auto& area : areas) {
        if (!area) continue;
        area->onDragStart.Add({this, &Self::OnAimDragStart});
        area->onDrag.Add({this, &Self::OnAimDrag});
        area->onDragEnd.Add({this, &Self::OnAimDragEnd});
    }
    for (const auto& area : {AimInput, FireBtn})
        if (area) area->onRelease.Add({this, &Self::OnAimRelease});
    if (FireBtn) FireBtn->onPress.Add({this, &Self::OnFirePress});
    if (_infoBtn) {
        _infoBtn->onPress.Add({this, [this] { OnInfoBtnPress(true); }});
        _infoBtn->onRelease.Add({this, [this] { OnInfoBtnPress(false); }});
    }
}

void NHUDMobileInputUI::AddPacketListner() {
    AddListner("SYNC_RESPAWN", hud::MakePushHandler<SYNC_RESPAWN>(this, [this](const SYNC_RESPAWN& push) {
                   if (hud::IsLocalPlayer(push.charIndex)) SetDuckMode(false);
               }));
}

void NHUDMobileInputUI::OnFrame() {
    if (ButtonKeyCode == 0) ButtonKeyCode = std::exchange(_nextKeyCode, 0);
    const bool byFinger = Controls::Instance().usesTouch;
    for (const auto& part : OnlyThumbs)
        if (part) part->alpha = byFinger ? 1 : 0;
    for (const auto& part : OnlyKeys)
        if (part) part->alpha = byFinger ? 0 : 1;
    for (const auto& area : {MoveInput, AimInput, FireBtn}) Ui::current->AttachHeldFinger(area);
    constexpr double kLongest = 60;  // seconds that anybody fires without moving a thumb
    if (IsFire) _trigger.ReleaseIfSilent(kLongest), UpdateTrigger();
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

void NHUDMobileInputUI::ShowLiveUI() {
    SetActive(inputRoot, true);
    SetActive(commonRoot, true);
    OnFireEnd();
    ClearAimDelta();  // of a dead man's thumb, as the next three; the stick goes on as it is held
    _trigger = {}, _fireFinger.reset(), _buttonFinger.reset();
    ButtonKeyCode = _nextKeyCode = 0;
    CancelDelayedShot();
    if (_fireBtnHandler) _fireBtnHandler->GoHome();
}

void NHUDMobileInputUI::ShowObserverUI() {
    SetActive(inputRoot, false);
    SetActive(commonRoot, true);
}

// ---- the stick: its middle is where the thumb comes down ----

void NHUDMobileInputUI::CentreStick() {
    _stickDir = {0, 0};
    _stickPower = 0;
    if (StickArea) StickArea->Owner().SetLocalPosition(_stickHome);
    if (StickIn) StickIn->Owner().SetLocalPosition({0, 0, 0});
}

constexpr float kRests = 10;  // units: a thumb that rests trembles

// A palm rolls some millimetres, wherever it lies.
static bool Pulls(const glm::vec2& finger) {
    constexpr float kPulls = 50;  // units
    return glm::distance(Screen::Instance().ToUnits(finger), CameDown()) >= kPulls;
}

void NHUDMobileInputUI::OnMovePress() {
    _stick.Press();
    OnMoveDrag();
}

// Where a palm lay first, the thumb takes the stick by pulling. One that runs and seems to have left is let
// go as soon as another one pulls: he would run for ever.
void NHUDMobileInputUI::OnMoveDrag() {
    const UiEvent& cause = UiEvent::Current();
    const bool pulls = Pulls(cause.position);
    if (pulls && !Pulls(cause.position - cause.moved)) _stick.TakeOver();
    if (pulls && (_stickPower > 0 || !_stick.FingerId())) _stick.Drag();
    UpdateStick();
}

// One that rests in the middle may be over the bomb: it is let go only after another one has pulled in vain.
void NHUDMobileInputUI::OnMoveRelease() {
    if (_stickPower == 0 && Pulls(UiEvent::Current().position)) _stick.Drag();
    _stick.Release();
    UpdateStick();
}

// No step comes of a thumb's trembling: it would break off what he does with the bomb.
void NHUDMobileInputUI::UpdateStick() {
    if (std::exchange(_currTouchID, _stick.FingerId()) != _stick.FingerId()) CentreStick();
    if (_currTouchID != UiEvent::Current().touch) return;
    const glm::vec2 from = CameDown(), way = Finger() - from;
    const float length = glm::length(way);
    const glm::vec2 direction = length > 0 ? way / length : glm::vec2(0);
    const float farthest = std::min(stickAreaSize, WayToEdge(from, direction));
    _stickDir = direction * std::min(length, stickAreaSize);
    _stickPower = length > kRests ? std::min(length / farthest, 1.0f) : 0;
    if (StickArea) StickArea->Owner().SetPosition({from, 0});
    if (StickIn) StickIn->Owner().SetLocalPosition({_stickDir, 0});
}

// ---- turning the view: every thumb adds its way ----

void NHUDMobileInputUI::OnAimClick() {
    if (CameBefore()) return;
    if (_fireBtnHandler->IsMeant()) OnFirePress();
    const int finger = UiEvent::Current().touch;
    if (_buttonFinger.value_or(finger) == finger && _fireBtnHandler->OnClickEvent()) _buttonFinger = finger;
}

void NHUDMobileInputUI::OnAimDragStart() {
    const UiEvent& cause = UiEvent::Current();
    _followed[cause.touch] = cause.position - cause.moved;
}

// The view follows half a pixel behind a finger: a thumb that rests trembles.
void NHUDMobileInputUI::OnAimDrag() {
    constexpr float kSlack = 0.5f;
    _trigger.Drag();
    UpdateTrigger();
    const UiEvent& cause = UiEvent::Current();
    if (_buttonFinger == cause.touch) _fireBtnHandler->OnDragEvent();
    const glm::vec2 before = cause.position - cause.moved;
    glm::vec2& followed = _followed.try_emplace(cause.touch, before).first->second;
    if (glm::distance(followed, before) > 2 * kSlack) followed = before;  // touches were blocked meanwhile
    const glm::vec2 way = cause.position - followed;
    const float length = glm::length(way);
    if (length <= kSlack) return;
    const glm::vec2 step = way * (1 - kSlack / length);
    followed += step;
    AngleDelta += step / Screen::Instance().size * glm::vec2(120, 2.5f);
    if (const auto aim = NHUDUtil::instance()) aim->CheckDragAssist(cause.moved);
}

void NHUDMobileInputUI::OnAimDragEnd() { _followed.erase(UiEvent::Current().touch); }

void NHUDMobileInputUI::OnAimRelease() {
    OnFireRelease();
    if (_buttonFinger != UiEvent::Current().touch) return;
    _buttonFinger.reset();
    _fireBtnHandler->OnDragEndEvent();
}

// ---- shooting ----

void NHUDMobileInputUI::SetFire(bool isFire) {
    IsFire = isFire;
    IsCancelFire = IsCancelFire || !isFire;  // another finger may press as soon
}

void NHUDMobileInputUI::OnFirePress() {
    if (CameBefore()) return;
    _trigger.Press();
    UpdateTrigger();
}

void NHUDMobileInputUI::OnFireRelease() {
    _trigger.Drag();  // until now
    _trigger.Release();
    UpdateTrigger();
}

// What a finger begins ends with it, whatever the hands hold by then. Another one pulls anew.
void NHUDMobileInputUI::UpdateTrigger() {
    const auto before = std::exchange(_fireFinger, _trigger.FingerId());
    if (before == _fireFinger) return;
    const auto delayed = FindDelayFire();
    if (before) OnFireEnd();
    if (!_fireFinger) {
        if (delayed) delayed->OnReleaseFire();
        return;
    }
    _buttonFinger = _fireFinger;
    if (!MyWeapon() || (delayed && delayed->OnPressFire())) return;
    SetFire(true);
    Grow(FireBtn, true);
    hud::LocalPlayer()->ClearUnInputTime();
}

Ref<DelayFire> NHUDMobileInputUI::FindDelayFire() const {
    return FireBtn ? FireBtn->Owner().Get<DelayFire>() : nullptr;
}

void NHUDMobileInputUI::CancelDelayedShot() {
    if (const auto delayed = FindDelayFire()) delayed->ClearButton();
}

void NHUDMobileInputUI::Clear() {
    const bool isPressed = std::exchange(IsFire, false) || IsCancelFire;  // for all that the player has heard
    if (isPressed && hud::LocalPlayer()) hud::LocalPlayer()->CancelFireInput();
    for (int* const key : {&ButtonKeyCode, &_nextKeyCode})
        if (*key != ' ') *key = 0;  // he jumps whatever he holds
    CancelDelayedShot();
}

void NHUDMobileInputUI::OnFireEnd() {
    SetFire(false);
    Grow(FireBtn, false);
}

// ---- buttons that are keys ----

void NHUDMobileInputUI::SetKeyCode(int key) {
    if (!QivClient::CanInputPlayer()) return;
    if (key == 'z' && hud::LocalPlayer() && hud::LocalPlayer()->GetHandAct() == HANDACT_RELOAD) return;
    if (key == ' ' && IsDuckMode) return SetDuckMode(false);  // he only gets up
    (ButtonKeyCode == 0 || ButtonKeyCode == key ? ButtonKeyCode : _nextKeyCode) = key;
}

void NHUDMobileInputUI::SwapWeapon() {
    const auto me = hud::LocalPlayer();
    if (!me || !QivClient::CanInputPlayer()) return;
    Clear();
    if (!me->ChangePreWeapon()) me->WheelSlotChange(1);  // before the first change there is no other yet
}

void NHUDMobileInputUI::OnClickDuck() {
    if (QivClient::CanInputPlayer()) SetDuckMode(!IsDuckMode);
}

void NHUDMobileInputUI::SetDuckMode(bool isDuck) {
    IsDuckMode = isDuck;
    hud::SetColour(duckIcon, isDuck ? Colour{0.957f, 1, 0.176f, 1} : hud::kWhite);
}

void NHUDMobileInputUI::OnRadioButton() {
    if (RadioButton) RadioButton->Toggle();
}

bool NHUDMobileInputUI::ChooseRadioMessage(int place) {
    const auto calls = NHUDManager::Find<NHUDMobileRadioMessage>();
    if (!calls || !calls->IsShown()) return false;
    calls->InputPlayRadioSoundKey(place);
    return true;
}

Ref<NHUDBase> NHUDMobileInputUI::FindScoreBoard() {
    if (hud::IsMode(ModeIndex_AIRaid)) return NHUDManager::Find<NHUDZombieTabBoard>();
    return NHUDManager::Find<NHUDTabBoard>();
}

// A tap opens the scores and the next one closes them; a finger that stays looks as long as it likes.
void NHUDMobileInputUI::OnInfoBtnPress(bool pressed) {
    constexpr double kTap = 0.3;  // seconds
    const auto board = FindScoreBoard();
    if (!board) return;
    const double now = World::current->clock.realTime;
    if (pressed) {
        _infoTapEnds = board->IsShown() ? 0 : now + kTap;
        board->Show();
    } else if (now > _infoTapEnds)
        board->Hide();
}

// ---- the scope ----

void NHUDMobileInputUI::SetWeaponInfo(int charIndex, int weaponIndex) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIndex);
    if (!weapon || !hud::IsLocalPlayer(charIndex)) return;
    showZoomBtn = !weapon->CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eNoZoom);
    SwitchZoomMode(false);
}

void NHUDMobileInputUI::SwitchZoomMode(bool isZoomMode) {
    for (const auto& step : ZoomBtnList) SetActive(step, isZoomMode);
    SetActive(ZoomBtn, showZoomBtn && !isZoomMode);
}

void NHUDMobileInputUI::SwitchZoom() {
    if (hud::LocalPlayer() && QivClient::CanInputPlayer()) hud::LocalPlayer()->SwitchZoom();
}

void NHUDMobileInputUI::LetGoZoom() {  // a blow that it has held back comes down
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

void NHUDMobileInputUI::StopHiddenAction() {  // a button that has gone hears of no finger that leaves it
    const auto shown = [](const auto& button) { return button && button->IsActive(); };
    if (!shown(SetUpBombBtn) && !shown(DisarmBombBtn)) IsAction = false;
}

// ---- the sniper's fire button ----

bool DelayFire::OnPressFire() {
    const WEAPONINFO* weapon = MyWeapon();
    isPress = weapon && weapon->nWeaponClass == WEAPON_CLASS_SNIPER;
    _weapon = weapon;
    _held = 0;
    if (!isPress) _ending.Stop();  // it is the finger's now
    return isPress;
}

void DelayFire::OnFrame() {
    constexpr float kLooks = 0.15f;  // seconds
    if (MyWeapon() != _weapon) ClearButton();
    if (!isPress || hud::LocalPlayer()->GetZoomStep() != 0) return;
    _held += static_cast<float>(World::current->clock.delta);
    const auto controls = NHUDManager::Find<NHUDMobileInputUI>();
    const WEAPON_HANDACT act = hud::LocalPlayer()->GetHandAct();
    const bool isBusy =
        act == HANDACT_ATTACK || act == HANDACT_SELECT;  // who lets go meanwhile wants no scope
    if (_held > kLooks && controls && !isBusy) controls->SetKeyCode('z');
}

void DelayFire::OnReleaseFire() {
    const auto controls = NHUDManager::Find<NHUDMobileInputUI>();
    if (!std::exchange(isPress, false) || MyWeapon() != _weapon || !controls) return;
    controls->SetFire(true);
    _ending.Stop();
    _ending = CallLater(0.1, {this, &DelayFire::EndShot});
}

void DelayFire::EndShot() {
    if (const auto controls = NHUDManager::Find<NHUDMobileInputUI>()) controls->SetFire(false);
}
