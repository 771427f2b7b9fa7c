#include "client/hud/nhud_mobile_input_ui.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "client/data/json_loader.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_raid.h"
#include "client/hud/nhud_tab_board.h"
#include "client/hud/nhud_talk.h"
#include "client/hud/nhud_util.h"
#include "client/login/game_option.h"
#include "client/match/bomb_game_mode.h"
#include "client/net/protocol/game_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/cause.h"
#include "engine/ui/sprite.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/tweens.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::Switch;

FIELDS(NHUDMobileInputUI, NHUDBase, commonRoot, inputRoot, MoveInput, AimInput, FireBtn, _infoBtn, StickIn,
       StickArea, SetUpBombBtn, DisarmBombBtn, ZoomBtn, _openChatButton, _changeChatTargetButton,
       _fireButtonBG, ZoomBtnList, duckIcon, RadioButton)
METHODS(NHUDMobileInputUI, SetKeyCode, SwapWeapon, OnClickDuck, SetDuckMode, SwitchZoom, ExitZoom,
        OnRadioButton, OnSetUpBomb, OnDisarmBomb, OnCancelDisarm, OnFireEnd)
REGISTER_COMPONENT(NHUDMobileInputUI)
FIELDS(DelayFire, void)
METHODS(DelayFire, OnPressFire, OnReleaseFire)
REGISTER_COMPONENT(DelayFire)

namespace {

glm::vec2 Finger() { return Screen::Now().ToPlace(Cause::Now().position); }

void Grow(const Ref<TouchArea>& button, bool grows) {
    if (const auto tween = button ? button->Owner().Get<ScaleTween>() : nullptr) tween->Play(grows);
}

const WEAPONINFO* MyWeapon() { return hud::Me() ? hud::Me()->CurWeaponInfo() : nullptr; }

Ref<BombGamePlayer> BombPlayer() {
    return BombGameMode::Now() ? BombGameMode::Now()->GetBombPlayer() : nullptr;
}

}  // namespace

// ---- how the fire button follows the finger ----

class FireButtonHandler {  // it jumps to the finger and stays on its half of the screen
public:
    explicit FireButtonHandler(const Ref<TouchArea>& button) : button_(button) { Grow(button, false); }
    virtual ~FireButtonHandler() = default;
    virtual void OnClickEvent() { MoveTo(Finger()); }
    virtual void OnDragStartEvent() { MoveTo(Finger()); }
    virtual void OnDragEvent() { MoveTo(Finger()); }
    virtual void OnDragEndEvent() {}

protected:
    void MoveTo(const glm::vec2& place) {
        if (button_) button_->Owner().SetPosition({std::max(place.x, 0.0f), place.y, 0});
    }
    Ref<TouchArea> button_;
};

namespace {

class FixedPositionHandler : public FireButtonHandler {  // it gives way a little, and comes back
public:
    explicit FixedPositionHandler(const Ref<TouchArea>& button) : FireButtonHandler(button) {
        if (button) home_ = button->Owner().Local().position;
    }
    void OnClickEvent() override {
        if (glm::length(Way()) > kNear) return;
        Grow(button_, true);
        MoveTo(Finger());
    }
    void OnDragStartEvent() override {
        moves_ = glm::length(Way()) <= kNear;
        if (moves_) MoveTo(Finger());
    }
    void OnDragEvent() override {
        if (!moves_) return;
        const glm::vec2 way = Way();
        const float length = glm::length(way);
        MoveTo(length < 110 ? Finger() : Home() + way / length * 90.0f);
    }
    void OnDragEndEvent() override {
        moves_ = false;
        if (button_) button_->Owner().SetLocalPosition(home_);
        Grow(button_, false);
    }

private:
    static constexpr float kNear = 140;

    glm::vec2 Home() const {
        const auto parent = button_ ? button_->Owner().Parent() : nullptr;
        return parent ? parent->Global().Outside(home_) : home_;
    }
    glm::vec2 Way() const { return Finger() - Home(); }

    glm::vec3 home_{0};
    bool moves_ = false;
};

}  // namespace

// ---- from match to match ----

NHUDMobileInputUI::NHUDMobileInputUI() = default;
NHUDMobileInputUI::~NHUDMobileInputUI() = default;

void NHUDMobileInputUI::OnInit() {
    EnableSetUpBomb(false);
    EnableDisarmBomb(false);
    SwitchZoomMode(false);
    const bool isFixed = GameOption::IsFireButtonFix();
    Switch(_fireButtonBG, isFixed);
    if (isFixed)
        _fireBtnHandler = std::make_unique<FixedPositionHandler>(FireBtn);
    else
        _fireBtnHandler = std::make_unique<FireButtonHandler>(FireBtn);
    if (StickArea) stickAreaSize = StickArea->size.x / 2;

    using Self = NHUDMobileInputUI;
    if (MoveInput) {
        MoveInput->onDragStart.Add({this, &Self::OnMoveDragStart});
        MoveInput->onDrag.Add({this, &Self::OnMoveDrag});
        MoveInput->onDragEnd.Add({this, &Self::OnMoveDragEnd});
    }
    if (AimInput) AimInput->onPress.Add({this, &Self::OnAimClick});
    for (const auto& area : {AimInput, FireBtn}) {
        if (!area) continue;
        area->onDragStart.Add({this, &Self::OnAimDragStart});
        area->onDrag.Add({this, &Self::OnAimDrag});
        area->onDragEnd.Add({this, &Self::OnAimDragEnd});
    }
    if (FireBtn) {
        FireBtn->onPress.Add({this, [this] { OnFireClick(true); }});
        FireBtn->onRelease.Add({this, [this] { OnFireClick(false); }});
    }
    if (_infoBtn) {
        _infoBtn->onPress.Add({this, [this] { OnInfoBtnPress(true); }});
        _infoBtn->onRelease.Add({this, [this] { OnInfoBtnPress(false); }});
    }
}

void NHUDMobileInputUI::AddPacketListner() {
    AddListner("SYNC_WEAPON_INFO", hud::Reads<SYNC_WEAPON_INFO>(this, [this](const SYNC_WEAPON_INFO& push) {
                   SetWeaponInfo(push.charIndex, push.weaponIndex);
               }));
    AddListner("SYNC_RESPAWN", hud::Reads<SYNC_RESPAWN>(this, [this](const SYNC_RESPAWN& push) {
                   if (hud::IsMe(push.charIndex)) SetDuckMode(false);
               }));
}

void NHUDMobileInputUI::Show() {
    NHUDBase::Show();
    ClearAimDelta();
    OnMoveDragEnd();
    Switch(_openChatButton, false);
    Switch(_changeChatTargetButton, false);
}

void NHUDMobileInputUI::Hide() {
    NHUDBase::Hide();
    StickInit({0, 0});
}

void NHUDMobileInputUI::ShowLiveUI() {
    Switch(inputRoot, true);
    Switch(commonRoot, true);
    StickInit({0, 0});
    SetFire(false);
    if (_fireBtnHandler) _fireBtnHandler->OnDragEndEvent();
}

void NHUDMobileInputUI::ShowObserverUI() {
    Switch(inputRoot, false);
    Switch(commonRoot, true);
}

// ---- the stick: it begins where the finger goes down ----

void NHUDMobileInputUI::StickInit(const glm::vec2& place) {
    _startMovePos = place;
    _stickDir = {0, 0};
    _stickPower = 0;
    if (StickIn) StickIn->Owner().SetLocalPosition({0, 0, 0});
}

void NHUDMobileInputUI::OnMoveDragStart() {
    if (std::exchange(_isMoveDragging, true)) return;
    _currTouchID = Cause::Now().touch;
    _isMovePlayer = true;
    StickInit(Finger());
}

void NHUDMobileInputUI::OnMoveDrag() {
    if (Cause::Now().touch != _currTouchID) return;
    if (std::exchange(_isMovePlayer, false)) return StickInit(Finger());
    const glm::vec2 way = Finger() - _startMovePos;
    const float length = glm::length(way);
    _stickDir = length > 0 ? way / length * std::min(length, stickAreaSize) : glm::vec2(0);
    _stickPower = std::min(length / stickAreaSize, 1.0f);
    if (StickIn) StickIn->Owner().SetLocalPosition({_stickDir, 0});
}

void NHUDMobileInputUI::OnMoveDragEnd() {
    if (_isMoveDragging && Cause::Now().touch != _currTouchID) return;
    _isMovePlayer = _isMoveDragging = false;
    StickInit({0, 0});
}

// ---- turning the view ----

void NHUDMobileInputUI::OnAimClick() {
    _startAimMove = true;
    _fireBtnHandler->OnClickEvent();
}

void NHUDMobileInputUI::OnAimDragStart() {
    _startAimMove = true;
    _fireBtnHandler->OnDragStartEvent();
}

void NHUDMobileInputUI::OnAimDrag() {
    if (std::exchange(_startAimMove, false)) return;
    const glm::vec2 moved = Cause::Now().moved;
    const float length = glm::length(moved);
    if (length <= 0.1f) {
        ClearAimDelta();
        if (!GameOption::IsFireButtonFix()) _fireBtnHandler->OnDragEvent();
        return;
    }
    AngleDelta = (moved - moved / length * 0.5f) / Screen::Now().size * glm::vec2(120, 2.5f);
    _fireBtnHandler->OnDragEvent();
    if (const auto aim = NHUDUtil::instance()) aim->CheckDragAssist(moved);
}

void NHUDMobileInputUI::OnAimDragEnd() {
    ClearAimDelta();
    _fireBtnHandler->OnDragEndEvent();
}

// ---- shooting ----

void NHUDMobileInputUI::SetFire(bool isFire) {
    IsFire = isFire;
    IsCancelFire = !isFire;
    if (!isFire) ClearAimDelta();
}

void NHUDMobileInputUI::OnFireClick(bool pressed) {
    const WEAPONINFO* weapon = MyWeapon();
    if (!weapon || weapon->nWeaponClass == WEAPON_CLASS_SNIPER) return;  // DelayFire has those
    SetFire(pressed);
    Grow(FireBtn, pressed);
    if (pressed) hud::Me()->ClearUnInputTime();
}

void NHUDMobileInputUI::OnFireEnd() {
    SetFire(false);
    Grow(FireBtn, false);
}

// ---- buttons that are keys ----

void NHUDMobileInputUI::SetKeyCode(int key) {
    if (key == 'z' && hud::Me() && hud::Me()->GetHandAct() == HANDACT_RELOAD) return;
    if (key == ' ' && IsDuckMode) return SetDuckMode(false);  // he only gets up
    ButtonKeyCode = key;
}

void NHUDMobileInputUI::SwapWeapon() { ButtonKeyCode = _currentWeapon = _currentWeapon == '1' ? '2' : '1'; }

void NHUDMobileInputUI::SetDuckMode(bool isDuck) {
    IsDuckMode = isDuck;
    hud::Paint(duckIcon, isDuck ? Colour{0.957f, 1, 0.176f, 1} : hud::kWhite);
}

void NHUDMobileInputUI::OnRadioButton() {
    if (RadioButton) RadioButton->Toggle();
}

void NHUDMobileInputUI::OnInfoBtnPress(bool pressed) {
    Ref<NHUDBase> board = NHUDManager::Find<NHUDTabBoard>();
    if (hud::IsMode(ModeIndex_AIRaid)) board = NHUDManager::Find<NHUDZombieTabBoard>();
    if (board) pressed ? board->Show() : board->Hide();
}

// ---- the scope ----

void NHUDMobileInputUI::SetWeaponInfo(int charIndex, int weaponIndex) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIndex);
    if (!weapon || !hud::IsMe(charIndex)) return;
    showZoomBtn = !weapon->CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eNoZoom);
    SwitchZoomMode(false);
    if (const auto delayed = FireBtn ? FireBtn->Owner().Get<DelayFire>() : nullptr) delayed->ClearButton();
}

void NHUDMobileInputUI::SwitchZoomMode(bool isZoomMode) {
    for (const auto& step : ZoomBtnList) Switch(step, isZoomMode);
    Switch(ZoomBtn, showZoomBtn && !isZoomMode);
}

void NHUDMobileInputUI::ExitZoom() {
    if (hud::Me()) hud::Me()->ExitZoom();
    SwitchZoomMode(false);
    if (const auto delayed = FireBtn ? FireBtn->Owner().Get<DelayFire>() : nullptr) delayed->ClearButton();
}

// ---- the bomb ----

void NHUDMobileInputUI::EnableSetUpBomb(bool isEnable) { Switch(SetUpBombBtn, isEnable); }
void NHUDMobileInputUI::EnableDisarmBomb(bool isEnable) { Switch(DisarmBombBtn, isEnable); }

void NHUDMobileInputUI::ShowSetUpBombButton() {
    const auto player = BombPlayer();
    if (player && player->PlayerRule == BombGamePlayer::BombRule::Attack &&
        player->IsPlayer(BombGameMode::Now()->c4HavePlayerIndex))
        EnableSetUpBomb(true);
}

void NHUDMobileInputUI::HideSetUpBombButton() {
    EnableSetUpBomb(false);
    if (const auto player = BombPlayer()) player->OnCommandBtnUpOn_Shoot();
}

void NHUDMobileInputUI::OnSetUpBomb() {
    if (const auto player = BombPlayer()) player->ActionByModeItem();
}
void NHUDMobileInputUI::OnDisarmBomb() {
    if (const auto player = BombPlayer()) player->StartDefuseBomb();
}
void NHUDMobileInputUI::OnCancelDisarm() {
    const auto player = BombPlayer();
    if (player && player->playerBombState != BombGamePlayer::PLAYER_BOMB_NONE) player->SetToCancleState();
}

// ---- the sniper's fire button ----

void DelayFire::OnPressFire() {
    const WEAPONINFO* weapon = MyWeapon();
    if (!weapon || weapon->nWeaponClass != WEAPON_CLASS_SNIPER) return;
    ending_.Stop();
    isPress = true;
    held_ = 0;
}

void DelayFire::OnFrame() {
    constexpr float kLooks = 0.15f;  // seconds
    if (!isPress || !hud::Me() || hud::Me()->GetZoomStep() != 0) return;
    held_ += static_cast<float>(World::now->clock.delta);
    const auto controls = NHUDManager::Find<NHUDMobileInputUI>();
    if (held_ > kLooks && controls) controls->SetKeyCode('z');
}

void DelayFire::OnReleaseFire() {
    const auto controls = NHUDManager::Find<NHUDMobileInputUI>();
    if (!isPress || !controls) return;
    controls->SetFire(true);
    ClearButton();
    ending_ = CallLater(0.1, {this, &DelayFire::EndShot});
}

void DelayFire::EndShot() {
    if (const auto controls = NHUDManager::Find<NHUDMobileInputUI>()) controls->SetFire(false);
}

void DelayFire::ClearButton() {
    isPress = false;
    held_ = 0;
}
