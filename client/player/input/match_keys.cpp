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
#include "engine/input/controls.h"
#include "engine/input/keys.h"
#include "engine/scene/scene_object.h"

namespace keys = engine::keys;

namespace {

// Ids of the texts that say what the keys do. text_ids.h has further ones, which other classes also use.
constexpr int kZoomOrHeavyAttack = 111208;
constexpr int kMainWeapons = 111210, kPistol = 111211, kKnife = 111212, kGrenade = 111213, kBomb = 111214;
constexpr int kPreviousWeapon = 111215, kNextWeapon = 111224;
constexpr int kUseOrPlantBomb = 111216;
constexpr int kDropWeapon = 111217, kPickUp = 111225;
constexpr int kRadioCalls = 111218;
constexpr int kScoreBoard = 111219, kChat = 111220, kMenu = 111221;
constexpr int kSensitivity = 111222, kFullScreen = 111223, kZoomMap = 111229;

// Ids of the texts with the names of keys.
constexpr int kSpaceTextID = 111251, kShiftTextID = 111252, kTabTextID = 111253, kReturnTextID = 111254,
              kEscapeTextID = 111255;
constexpr int kLeftButtonTextID = 111256, kRightButtonTextID = 111257, kWheelTextID = 111258,
              kMouseTextID = 111259;

// Moves the player in a direction relative to his view, for example <-1, 0> to the left.
template <int Right, int Forward>
void Walk(GamePlayer& player) {
    player.movement.AddInputDir({Right, 0, Forward}, 1);
}

// Lets the player duck or stand up, like the duck button on the screen.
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

// Lets the player jump if he stands on the ground, or let go of the ladder that he climbs.
void Jump(GamePlayer& player) { player.movement.OnCommandOn_Jump(); }

void UseNearbyObject(GamePlayer&) { Interaction::RequestUse(); }
void DropCurrentWeapon(GamePlayer& player) { player.DropItem(player.weaponSlotMgr()->curSlot); }

// Calls a member function of the player, so that a row of kKeyBindings can name that function directly.
template <auto MemberFunction>
void Call(GamePlayer& player) {
    (player.*MemberFunction)();
}

constexpr KeyBinding WeaponKey(KeyBinding binding) {
    binding.changesWeapon = true;
    return binding;
}

constexpr KeyBinding kKeyBindings[] = {
    {.key = 'w', .descriptionID = text_id::kKeyWalk, .held = &Walk<0, 1>},
    {.key = 'a', .descriptionID = text_id::kKeyWalk, .held = &Walk<-1, 0>},
    {.key = 's', .descriptionID = text_id::kKeyWalk, .held = &Walk<0, -1>},
    {.key = 'd', .descriptionID = text_id::kKeyWalk, .held = &Walk<1, 0>},
    {.key = keys::Space, .descriptionID = text_id::kKeyJump, .pressed = &Jump},
    {.key = keys::LeftShift,
     .descriptionID = text_id::kKeyDuck,
     .held = &SetDucking<true>,
     .released = &SetDucking<false>},
    {.key = keys::Mouse0,
     .descriptionID = text_id::kKeyFire,
     .held = &Call<&GamePlayer::OnCommandOn_Shoot>,
     .released = &Call<&GamePlayer::OnCommandBtnUpOn_Shoot>},
    {.key = keys::Mouse1,
     .descriptionID = kZoomOrHeavyAttack,
     .pressed = &Call<&GamePlayer::OnCommandOn_WeaponSpecial>,
     .released = &Call<&GamePlayer::OnKnifeChargeCheck>},  // some knives strike when the button is released
    {.key = 'r',
     .descriptionID = text_id::kKeyReload,
     .pressed = &Call<&GamePlayer::OnCommandOn_WeaponReaload>},
    {.key = 'e',
     .descriptionID = kUseOrPlantBomb,
     .pressed = &UseNearbyObject,
     .held = &Call<&GamePlayer::OnCommandOn_Action>},  // plants or defuses the bomb
    WeaponKey({.key = 'g', .descriptionID = kDropWeapon, .pressed = &DropCurrentWeapon}),
    WeaponKey({.key = '1', .descriptionID = kMainWeapons, .pressed = &Select<'1'>}),
    WeaponKey({.key = '2', .descriptionID = kPistol, .pressed = &Select<'2'>}),
    WeaponKey({.key = '3', .descriptionID = kKnife, .pressed = &Select<'3'>}),
    WeaponKey({.key = '4', .descriptionID = kGrenade, .pressed = &Select<'4'>}),
    WeaponKey({.key = '5', .descriptionID = kBomb, .pressed = &Select<'5'>}),
    WeaponKey({.key = 'q', .descriptionID = kPreviousWeapon, .pressed = &Call<&GamePlayer::ChangePreWeapon>}),

    // Other classes react to these keys.
    {.key = kMouseWheel, .descriptionID = kNextWeapon},
    {.key = 'f', .descriptionID = kPickUp},
    {.key = 'z', .descriptionID = kRadioCalls},
    {.key = 'x', .descriptionID = kRadioCalls},
    {.key = 'c', .descriptionID = kRadioCalls},
    {.key = keys::Tab, .descriptionID = kScoreBoard},
    {.key = keys::Return, .descriptionID = kChat},
    {.key = keys::Escape, .descriptionID = kMenu},
    {.key = '[', .descriptionID = kSensitivity},
    {.key = ']', .descriptionID = kSensitivity},
    {.key = '-', .descriptionID = kZoomMap},
    {.key = '=', .descriptionID = kZoomMap},
    {.key = keys::F11, .descriptionID = kFullScreen},
};

}  // namespace

std::span<const KeyBinding> KeyBindings() { return kKeyBindings; }

void KeepOrderOfWeaponKeys() {
    for (const KeyBinding& binding : kKeyBindings)
        if (binding.changesWeapon) engine::Controls::Instance().orderedKeys.insert(binding.key);
}

// Returns the name of a key as the player sees it, in his language.
std::string KeyName(int key) {
    static const std::map<int, int> kTextIDByKey = {{keys::Space, kSpaceTextID},
                                                    {keys::LeftShift, kShiftTextID},
                                                    {keys::Tab, kTabTextID},
                                                    {keys::Return, kReturnTextID},
                                                    {keys::Escape, kEscapeTextID},
                                                    {keys::Mouse0, kLeftButtonTextID},
                                                    {keys::Mouse1, kRightButtonTextID},
                                                    {kMouseWheel, kWheelTextID},
                                                    {kMouseMovement, kMouseTextID}};
    if (const auto textID = kTextIDByKey.find(key); textID != kTextIDByKey.end())
        return UILabelEx::GetString(textID->second);
    const bool isFunctionKey = key >= keys::F1 && key <= keys::F11;  // the game uses no higher ones
    if (isFunctionKey) return "F" + std::to_string(key - keys::F1 + 1);
    return engine::Application::Instance().KeyLabel(key);
}
