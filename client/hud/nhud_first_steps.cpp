#include "client/hud/nhud_first_steps.h"

#include <algorithm>
#include <glm/geometric.hpp>
#include <limits>

#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/input/match_keys.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/assets/settings.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/input/keys.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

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
constexpr Lesson kLessons[] = {{{'w', 'a', 's', 'd'}, 111261, 111201}, {{kMouseKey}, 111262, 111202},
                               {{keys::Mouse0}, 111263, 111207},       {{'r'}, 111264, 111209},
                               {{'1', '2', '3'}, 111265, 111203},      {{keys::Space}, 111266, 111205},
                               {{keys::LeftShift}, 111267, 111206},    {{keys::Mouse1}, 111268, 111226},
                               {{'4', keys::Mouse0}, 111269, 111227},  {{}, 111270, 111228}};

std::string HandsOf(const Lesson& lesson, bool byFinger) {
    if (byFinger || lesson.keys[0] == 0) return UILabelEx::GetString(lesson.thumb);
    std::string names;
    for (const int key : lesson.keys)
        if (key != 0) names += (names.empty() ? "" : " ") + NameOfKey(key);
    return names;
}

constexpr float kNone = std::numeric_limits<float>::infinity();

// How far away the nearest opponent is that he has before his eyes.
float FoeInSight(const GamePlayer& me) {
    constexpr float kAside = 0.8f;  // the cosine of the angle
    const glm::vec3 eyes = GameCameraManager::Eye(), ahead = GameCameraManager::Ahead();
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    float nearest = kNone;
    const auto look = [&](const glm::vec3& place) {
        const glm::vec3 way = place - eyes;
        const float distance = glm::length(way);
        if (distance < nearest && glm::dot(way, ahead) > kAside * distance &&
            !CastRay(eyes, way, distance, walls))
            nearest = distance;
    };
    for (const auto& [index, player] : hud::Mode()->Get3rdPlayerDictionary())
        if (player && !player->IsDead && player->isParticipate && !hud::IsMe(index) &&
            !hud::Mode()->IsSameTeam(me, *player))
            look(player->GetEyePos());
    if (hud::IsMode(ModeIndex_AIRaid))
        for (const auto& monster : PVE::Manager::Instance().GetLiveNpcList())
            if (monster && !monster->_isDead) look(monster->GetPos() + glm::vec3(0, 3, 0));
    return nearest;
}

bool HasMates(const GamePlayer& me) {
    return std::ranges::any_of(hud::Mode()->Get3rdPlayerDictionary(), [&](const auto& entry) {
        const auto& [index, player] = entry;
        return player && !player->IsDead && !hud::IsMe(index) && hud::Mode()->IsSameTeam(me, *player);
    });
}

}  // namespace

bool NHUDFirstSteps::HasPlayed(bool byFinger) { return Settings::Instance().GetInt(KeptAs(byFinger)) != 0; }

void NHUDFirstSteps::OnInit() {
    Hide();
    _seen.reset();
    _toldAt = {};
    _byFinger = Controls::Instance().usesTouch;
    _known = static_cast<unsigned>(Settings::Instance().GetInt(KeptAs(_byFinger)));
}

void NHUDFirstSteps::OnUpdate() {
    if (Controls::Instance().usesTouch != _byFinger) OnInit();
    const GamePlayer* me = hud::Me();
    const auto slots = me && me->GetMy3rdPlayer() ? me->weaponSlotMgr() : nullptr;
    if (_known == kAll) return;
    if (!slots || me->GetDeadState()) {
        _seen.reset();
        return Hide();
    }
    Watch(*me, *slots);
    const auto step = Next(*me, *slots);
    const auto medals = NHUDManager::Find<NHUDKillMarkShower>();  // in the same place, and worth more
    const bool hasMedal = medals && medals->KillMarkWidget && medals->KillMarkWidget->IsRunning();
    const auto action = NHUDManager::Find<NHUDProgressBar>();  // as this is
    const bool isBusy = action && action->IsShown();
    if (!step || hasMedal || isBusy) return Hide();
    if (_toldAt[*step] == 0) _toldAt[*step] = hud::Now();
    const Lesson& lesson = kLessons[*step];
    hud::Write(Text,
               Format("[f58603]{0}[-]  {1}", HandsOf(lesson, _byFinger), UILabelEx::GetString(lesson.does)));
    Show();
}

// A gun that is emptied reloads by itself, and its kick turns the view: neither is his own doing.
void NHUDFirstSteps::Watch(const GamePlayer& me, const GameWeaponSlotMgr& slots) {
    constexpr int kSome = 3;
    constexpr float kStep = 0.1f, kTurn = 0.01f, kAround = 0.35f;  // radians
    const auto weapon = slots.GetCurPlayerWeapon(),
               grenade = slots.GetPlayerWeapon(eEquipSlot::WEAPONSLOT_THROWN);
    const Seen now{slots.curSlot, weapon ? weapon->CurAmmo : 0, grenade ? grenade->CurAmmo : 0,
                   me.Owner().Global().position, me.cameraLookRotation};
    _foe = FoeInSight(me);
    if (!_seen) {
        _shotAt = 0;
        _foeAt = hud::Now();
    } else if (!me.isRoundReady()) {
        const bool isSameGun = now.slot == _seen->slot, hasFired = isSameGun && now.ammo < _seen->ammo;
        const glm::vec3 way = now.place - _seen->place;
        if (glm::length(glm::vec2(way.x, way.z)) > kStep && ++_walked >= kSome) Learn(Walk);
        const float turn = 2 * std::acos(std::min(std::abs(glm::dot(now.look, _seen->look)), 1.0f));
        if (!hasFired && turn > kTurn && (_turned += turn) > kAround) Learn(Look);
        if (hasFired) Learn(Fire), _shotAt = hud::Now();
        if (isSameGun && now.ammo > _seen->ammo && _seen->ammo > 0) Learn(Reload);
        if (!isSameGun) Learn(Change);
        if (me.feet.GetInAirState() == PLAYER_JUMP_STATE) Learn(Jump);
        if (me.feet.GetMovementType() == MOVETYPE_DUCKWALK) Learn(Duck);
        if (me.GetZoomStep() > 0) Learn(Aim);
        if (now.grenades < _seen->grenades) Learn(Throw);
        if (_foe < kNone) {
            if (_toldAt[Follow] != 0) Learn(Follow);
            _foeAt = hud::Now();
        }
    }
    _seen = now;
}

bool NHUDFirstSteps::MayTell(Step step) const {
    constexpr double kRead = 7;  // seconds
    return !Knows(step) && (_toldAt[step] == 0 || hud::Now() - _toldAt[step] < kRead);
}

// What he needs now. Without walking and looking he isn't there yet; the rest waits for its moment.
std::optional<NHUDFirstSteps::Step> NHUDFirstSteps::Next(const GamePlayer& me,
                                                         const GameWeaponSlotMgr& slots) const {
    constexpr double kQuiet = 3, kLost = 20;  // seconds without a shot, and without an opponent
    constexpr float kFar = 45;                // from there on sights are a help
    if (!Knows(Walk)) return Walk;
    if (!Knows(Look)) return Look;
    if (me.isRoundReady()) return {};
    const auto weapon = slots.GetCurPlayerWeapon();
    const bool isFight = _foe < kNone;
    if (!Knows(Fire) && isFight) return Fire;
    if (!Knows(Reload) && weapon && weapon->CanReload() && weapon->CurAmmo * 2 <= weapon->Magazine)
        return Reload;
    const WEAPONINFO* kind = me.CurWeaponInfo();
    const bool hasSights = kind && kind->uZoomFOVFullStep > 1;
    if (isFight) return hasSights && _foe > kFar && MayTell(Aim) ? std::optional(Aim) : std::nullopt;

    const double now = hud::Now();
    if (now - _shotAt < kQuiet) return {};
    if (now - _foeAt > kLost && MayTell(Follow) && HasMates(me) && !hud::IsMode(ModeIndex_AIRaid))
        return Follow;
    const bool hasFought = _shotAt != 0, hasGrenade = _seen && _seen->grenades > 0;
    for (const auto [step, isTime] :
         {std::pair(Jump, true), {Duck, true}, {Change, hasFought}, {Throw, hasFought && hasGrenade}})
        if (isTime && MayTell(step)) return step;
    return {};
}

void NHUDFirstSteps::Learn(Step step) {
    if (Knows(step)) return;
    _known |= 1u << step;
    Settings::Instance().Set(KeptAs(_byFinger), static_cast<int>(_known));
    Settings::Instance().Save();
    if (_known == kAll) Hide();
}
