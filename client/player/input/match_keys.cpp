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

template <int Right, int Ahead>
void Walk(GamePlayer& me) {
    me.movement.AddInputDir({Right, 0, Ahead}, 1);
}

template <bool On>
void Duck(GamePlayer&) {
    if (const auto thumbs = MatchEvents::Instance().touchInput) thumbs->SetDuckMode(On);
}

template <int Number>
void Take(GamePlayer& me) {  // a weapon, or one of the calls that are listed
    const auto thumbs = MatchEvents::Instance().touchInput;
    if (!thumbs || !thumbs->ChooseRadioMessage(Number - '1')) me.UpdateInputWeaponSlot(Number);
}

constexpr MatchKey InTurn(MatchKey row) {
    row.dependsOnOrder = true;
    return row;
}

constexpr MatchKey kKeys[] = {
    {'w', text_id::kKeyWalk, nullptr, &Walk<0, 1>},
    {'a', text_id::kKeyWalk, nullptr, &Walk<-1, 0>},
    {'s', text_id::kKeyWalk, nullptr, &Walk<0, -1>},
    {'d', text_id::kKeyWalk, nullptr, &Walk<1, 0>},
    {keys::Space, text_id::kKeyJump, [](GamePlayer& me) { me.movement.OnCommandOn_Jump(); }},
    {keys::LeftShift, text_id::kKeyDuck, nullptr, &Duck<true>, &Duck<false>},
    {keys::Mouse0, text_id::kKeyFire, nullptr, [](GamePlayer& me) { me.OnCommandOn_Shoot(); },
     [](GamePlayer& me) { me.OnCommandBtnUpOn_Shoot(); }},
    {keys::Mouse1, 111208, [](GamePlayer& me) { me.OnCommandOn_WeaponSpecial(); }, nullptr,
     [](GamePlayer& me) { me.OnKnifeChargeCheck(); }},
    {'r', text_id::kKeyReload, [](GamePlayer& me) { me.OnCommandOn_WeaponReaload(); }},
    {'e', 111216, [](GamePlayer&) { Interaction::RequestUse(); },
     [](GamePlayer& me) { me.OnCommandOn_Action(); }},
    InTurn({'g', 111217, [](GamePlayer& me) { me.DropItem(me.weaponSlotMgr()->curSlot); }}),
    InTurn({'1', 111210, &Take<'1'>}),
    InTurn({'2', 111211, &Take<'2'>}),
    InTurn({'3', 111212, &Take<'3'>}),
    InTurn({'4', 111213, &Take<'4'>}),
    InTurn({'5', 111214, &Take<'5'>}),
    InTurn({'q', 111215, [](GamePlayer& me) { me.ChangePreWeapon(); }}),
    {kWheelKey, 111224},
    {'f', 111225},
    {'z', 111218},
    {'x', 111218},
    {'c', 111218},
    {keys::Tab, 111219},
    {keys::Return, 111220},
    {keys::Escape, 111221},
    {'[', 111222},
    {']', 111222},
    {'-', 111229},
    {'=', 111229},
    {keys::F11, 111223},
};

}  // namespace

std::span<const MatchKey> MatchKeys() { return kKeys; }

// Letters and signs are their own names.
std::string KeyName(int key) {
    static const std::map<int, int> kTexts = {
        {keys::Space, 111251},  {keys::LeftShift, 111252}, {keys::Tab, 111253},
        {keys::Return, 111254}, {keys::Escape, 111255},    {keys::Mouse0, 111256},
        {keys::Mouse1, 111257}, {kWheelKey, 111258},       {kMouseKey, 111259}};
    if (const auto text = kTexts.find(key); text != kTexts.end()) return UILabelEx::GetString(text->second);
    if (key >= keys::F1 && key <= keys::F11) return "F" + std::to_string(key - keys::F1 + 1);
    return engine::Application::Instance().KeyLabel(key);
}
