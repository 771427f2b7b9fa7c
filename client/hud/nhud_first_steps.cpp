#include "client/hud/nhud_first_steps.h"

#include <array>

#include "client/hud/nhud_match.h"
#include "client/player/game_player.h"
#include "client/player/input/match_keys.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/assets/settings.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/input/keys.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(NHUDFirstSteps, NHUDBase, Text)
REGISTER_COMPONENT(NHUDFirstSteps)

namespace {

const char* KeptAs(bool byFinger) { return byFinger ? "firstStepsThumbs" : "firstStepsKeys"; }

// In the order of the steps: which keys, or what a thumb touches, and what that does.
struct Lesson {
    std::array<int, 4> keys;
    int thumb, does;
};
constexpr Lesson kLessons[] = {{{'w', 'a', 's', 'd'}, 111261, 111201},
                               {{kMouseKey}, 111262, 111202},
                               {{keys::Mouse0}, 111263, 111207},
                               {{'r'}, 111264, 111209},
                               {{'1', '2', '3'}, 111265, 111203}};

std::string HandsOf(const Lesson& lesson, bool byFinger) {
    if (byFinger) return UILabelEx::GetString(lesson.thumb);
    std::string names;
    for (const int key : lesson.keys)
        if (key != 0) names += (names.empty() ? "" : " ") + NameOfKey(key);
    return names;
}

}  // namespace

void NHUDFirstSteps::OnInit() {
    Hide();
    _seen.reset();
    _byFinger = Controls::Now().byFinger;
    _known = static_cast<unsigned>(Settings::Now().Whole(KeptAs(_byFinger)));
}

void NHUDFirstSteps::OnUpdate() {
    if (Controls::Now().byFinger != _byFinger) OnInit();
    const GamePlayer* me = hud::Me();
    const auto slots = me && me->GetMy3rdPlayer() ? me->weaponSlotMgr() : nullptr;
    if (_known == kAll) return;
    if (!slots || me->GetDeadState()) {
        _seen.reset();
        return Hide();
    }
    Watch(*me, *slots);
    const auto step = Next(*me, *slots);
    if (!step) return Hide();
    if (*step == Change && _changeToldAt == 0) _changeToldAt = hud::Now();
    const Lesson& lesson = kLessons[*step];
    hud::Write(Text,
               Format("[f58603]{0}[-]  {1}", HandsOf(lesson, _byFinger), UILabelEx::GetString(lesson.does)));
    Show();
}

// A gun that is emptied reloads by itself, and its kick turns the view: neither is his own doing.
void NHUDFirstSteps::Watch(const GamePlayer& me, const GameWeaponSlotMgr& slots) {
    constexpr int kSome = 3;
    constexpr float kStep = 0.1f, kTurn = 0.01f;
    const auto weapon = slots.GetCurPlayerWeapon();
    const Seen now{slots.curSlot, weapon ? weapon->CurAmmo : 0, me.Owner().Global().position,
                   me.cameraLookRotation};
    if (!_seen) {
        _shotAt = _changeToldAt = 0;
    } else if (!me.isRoundReady) {
        const bool isSameGun = now.slot == _seen->slot, hasFired = isSameGun && now.ammo < _seen->ammo;
        const glm::vec3 way = now.place - _seen->place;
        if (glm::length(glm::vec2(way.x, way.z)) > kStep && ++_walked >= kSome) Learn(Walk);
        if (!hasFired && std::abs(glm::dot(now.look, _seen->look)) < std::cos(kTurn / 2) &&
            ++_turned >= kSome)
            Learn(Look);
        if (hasFired) Learn(Fire), _shotAt = hud::Now();
        if (isSameGun && now.ammo > _seen->ammo && _seen->ammo > 0) Learn(Reload);
        if (!isSameGun) Learn(Change);
    }
    _seen = now;
}

// What he needs now. Without walking and looking he isn't there yet; the rest waits for its moment.
std::optional<NHUDFirstSteps::Step> NHUDFirstSteps::Next(const GamePlayer& me,
                                                         const GameWeaponSlotMgr& slots) const {
    constexpr double kQuiet = 3, kRead = 8;  // seconds without a shot, and for as long as it takes
    if (!Knows(Walk)) return Walk;
    if (!Knows(Look)) return Look;
    if (me.isRoundReady) return {};
    if (!Knows(Fire)) return Fire;
    const auto weapon = slots.GetCurPlayerWeapon();
    if (!Knows(Reload) && weapon && weapon->CanReload() && weapon->CurAmmo * 2 <= weapon->Magazine)
        return Reload;
    const double now = hud::Now();
    const bool isTold = _changeToldAt != 0 && now - _changeToldAt > kRead;
    if (!Knows(Change) && !isTold && _shotAt != 0 && now - _shotAt > kQuiet) return Change;
    return {};
}

void NHUDFirstSteps::Learn(Step step) {
    if (Knows(step)) return;
    _known |= 1u << step;
    Settings::Now().Set(KeptAs(_byFinger), static_cast<int>(_known));
    Settings::Now().Save();
    if (_known == kAll) Hide();
}
