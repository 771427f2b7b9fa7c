#include "client/player/input/match_keys.h"

#include <map>

#include "client/core/ui/ui_label_ex.h"
#include "client/data/text_ids.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/input/touch_input.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "client/world/map/interaction.h"
#include "engine/application/application.h"
#include "engine/input/keys.h"
#include "engine/scene/scene_object.h"

namespace keys = engine::keys;

namespace {

// Texts for the list of keys, beside those that text_ids.h has.
constexpr int kScopeOrHeavyStrike = 111208;
constexpr int kMainWeapons = 111210, kPistol = 111211, kKnife = 111212, kGrenade = 111213, kBomb = 111214;
constexpr int kPreviousWeapon = 111215, kNextWeapon = 111224;
constexpr int kUseOrPlantBomb = 111216;
constexpr int kDropWeapon = 111217, kPickUp = 111225;
constexpr int kRadioCalls = 111218;
constexpr int kScoreBoard = 111219, kChat = 111220, kMenu = 111221;
constexpr int kSensitivity = 111222, kFullScreen = 111223, kZoomMap = 111229;

// Names of keys.
constexpr int kSpaceKeyName = 111251, kShiftKeyName = 111252, kTabKeyName = 111253, kReturnKeyName = 111254,
              kEscapeKeyName = 111255;
constexpr int kLeftButtonName = 111256, kRightButtonName = 111257, kWheelName = 111258, kMouseName = 111259;

template <int Right, int Forward>
void Walk(GamePlayer& player) {
    player.movement.AddInputDir({Right, 0, Forward}, 1);
}

template <bool IsDucking>
void SetDucking(GamePlayer&) {
    if (const auto touchInput = MatchEvents::Instance().touchInput) touchInput->SetDuckMode(IsDucking);
}

// Selects a weapon slot or, while the list of radio calls is open, one of these calls.
template <int NumberKey>
void Select(GamePlayer& player) {
    const auto touchInput = MatchEvents::Instance().touchInput;
    const bool hasChosenCall = touchInput && touchInput->ChooseRadioMessage(NumberKey - '1');
    if (!hasChosenCall) player.UpdateInputWeaponSlot(NumberKey);
}

void StartFiring(GamePlayer& player) { player.OnCommandOn_Shoot(); }
void StopFiring(GamePlayer& player) { player.OnCommandBtnUpOn_Shoot(); }
void StartSpecialAction(GamePlayer& player) { player.OnCommandOn_WeaponSpecial(); }
void StopSpecialAction(GamePlayer& player) { player.OnKnifeChargeCheck(); }
void Jump(GamePlayer& player) { player.movement.OnCommandOn_Jump(); }
void Reload(GamePlayer& player) { player.OnCommandOn_WeaponReaload(); }
void Use(GamePlayer&) { Interaction::RequestUse(); }
void PlantOrDefuse(GamePlayer& player) { player.OnCommandOn_Action(); }
void DropCurrentWeapon(GamePlayer& player) { player.DropItem(player.weaponSlotMgr()->curSlot); }
void TakePreviousWeapon(GamePlayer& player) { player.ChangePreWeapon(); }

constexpr MatchKey InOrder(MatchKey row) {
    row.dependsOnOrder = true;
    return row;
}

constexpr MatchKey kKeys[] = {
    {.key = 'w', .text = text_id::kKeyWalk, .held = &Walk<0, 1>},
    {.key = 'a', .text = text_id::kKeyWalk, .held = &Walk<-1, 0>},
    {.key = 's', .text = text_id::kKeyWalk, .held = &Walk<0, -1>},
    {.key = 'd', .text = text_id::kKeyWalk, .held = &Walk<1, 0>},
    {.key = keys::Space, .text = text_id::kKeyJump, .pressed = &Jump},
    {.key = keys::LeftShift,
     .text = text_id::kKeyDuck,
     .held = &SetDucking<true>,
     .released = &SetDucking<false>},
    {.key = keys::Mouse0, .text = text_id::kKeyFire, .held = &StartFiring, .released = &StopFiring},
    {.key = keys::Mouse1,
     .text = kScopeOrHeavyStrike,
     .pressed = &StartSpecialAction,
     .released = &StopSpecialAction},
    {.key = 'r', .text = text_id::kKeyReload, .pressed = &Reload},
    {.key = 'e', .text = kUseOrPlantBomb, .pressed = &Use, .held = &PlantOrDefuse},
    InOrder({.key = 'g', .text = kDropWeapon, .pressed = &DropCurrentWeapon}),
    InOrder({.key = '1', .text = kMainWeapons, .pressed = &Select<'1'>}),
    InOrder({.key = '2', .text = kPistol, .pressed = &Select<'2'>}),
    InOrder({.key = '3', .text = kKnife, .pressed = &Select<'3'>}),
    InOrder({.key = '4', .text = kGrenade, .pressed = &Select<'4'>}),
    InOrder({.key = '5', .text = kBomb, .pressed = &Select<'5'>}),
    InOrder({.key = 'q', .text = kPreviousWeapon, .pressed = &TakePreviousWeapon}),

    // Other classes react to these keys.
    {.key = kWheelKey, .text = kNextWeapon},
    {.key = 'f', .text = kPickUp},
    {.key = 'z', .text = kRadioCalls},
    {.key = 'x', .text = kRadioCalls},
    {.key = 'c', .text = kRadioCalls},
    {.key = keys::Tab, .text = kScoreBoard},
    {.key = keys::Return, .text = kChat},
    {.key = keys::Escape, .text = kMenu},
    {.key = '[', .text = kSensitivity},
    {.key = ']', .text = kSensitivity},
    {.key = '-', .text = kZoomMap},
    {.key = '=', .text = kZoomMap},
    {.key = keys::F11, .text = kFullScreen},
};

}  // namespace

std::span<const MatchKey> MatchKeys() { return kKeys; }

// Keys with a letter or a sign are named after it, other keys have a text.
std::string KeyName(int key) {
    static const std::map<int, int> kTextByKey = {
        {keys::Space, kSpaceKeyName},     {keys::LeftShift, kShiftKeyName}, {keys::Tab, kTabKeyName},
        {keys::Return, kReturnKeyName},   {keys::Escape, kEscapeKeyName},   {keys::Mouse0, kLeftButtonName},
        {keys::Mouse1, kRightButtonName}, {kWheelKey, kWheelName},          {kMouseKey, kMouseName}};
    if (const auto text = kTextByKey.find(key); text != kTextByKey.end())
        return UILabelEx::GetString(text->second);
    if (key >= keys::F1 && key <= keys::F11) return "F" + std::to_string(key - keys::F1 + 1);
    return engine::Application::Instance().KeyLabel(key);
}
