#include "client/hud/nhud_first_steps.h"

#include <algorithm>
#include <glm/geometric.hpp>
#include <limits>

#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/data/text_ids.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_manager.h"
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

const char* SettingsKey(bool byFinger) { return byFinger ? "firstStepsThumbs" : "firstStepsKeys"; }

// In the order of the steps: which keys, or what a thumb touches, and what that does.
struct Lesson {
    std::array<int, 4> keys;
    int thumb, does;
};
constexpr Lesson kLessons[] = {{{'w', 'a', 's', 'd'}, 111261, text_id::kKeyWalk},
                               {{kMouseKey}, 111262, 111202},
                               {{keys::Mouse0}, 111263, text_id::kKeyFire},
                               {{'r'}, 111264, text_id::kKeyReload},
                               {{'1', '2', '3'}, 111265, 111203},
                               {{keys::Space}, 111266, text_id::kKeyJump},
                               {{keys::LeftShift}, 111267, text_id::kKeyDuck},
                               {{keys::Mouse1}, 111268, 111226},
                               {{'4', keys::Mouse0}, 111269, 111227},
                               {{}, 111270, 111228}};

std::string HandsOf(const Lesson& lesson, bool byFinger) {
    if (byFinger || lesson.keys[0] == 0) return UILabelEx::GetString(lesson.thumb);
    std::string names;
    for (const int key : lesson.keys)
        if (key != 0) names += (names.empty() ? "" : " ") + KeyName(key);
    return names;
}

constexpr float kNone = std::numeric_limits<float>::infinity();

// How far away the nearest opponent is that he has before his eyes.
float FoeInSight(const GamePlayer& me) {
    constexpr float kAside = 0.8f;  // the cosine of the angle
    const glm::vec3 eyes = GameCameraManager::ViewPosition(), ahead = GameCameraManager::ViewDirection();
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
        if (player && !player->IsDead && player->isParticipate && !hud::IsLocalPlayer(index) &&
            !hud::Mode()->IsSameTeam(me, *player))
            look(player->GetEyePos());
    if (hud::IsMode(ModeIndex_AIRaid))
        for (const auto& monster : PVE::Manager::Instance().GetLiveNpcList())
            if (monster && !monster->_isDead) look(monster->GetPos() + glm::vec3(0, 3, 0));
    return nearest;
}

bool HasTeammates(const GamePlayer& me) {
    return std::ranges::any_of(hud::Mode()->Get3rdPlayerDictionary(), [&](const auto& entry) {
        const auto& [index, player] = entry;
        return player && !player->IsDead && !hud::IsLocalPlayer(index) &&
               hud::Mode()->IsSameTeam(me, *player);
    });
}

}  // namespace

bool NHUDFirstSteps::HasPlayed(bool byFinger) {
    return Settings::Instance().GetInt(SettingsKey(byFinger)) != 0;
}

void NHUDFirstSteps::OnInit() {
    Hide();
    _lastState.reset();
    _hintTimes = {};
    _byFinger = Controls::Instance().usesTouch;
    _learnedSteps = static_cast<unsigned>(Settings::Instance().GetInt(SettingsKey(_byFinger)));
}

void NHUDFirstSteps::OnUpdate() {
    if (Controls::Instance().usesTouch != _byFinger) OnInit();
    const GamePlayer* me = hud::LocalPlayer();
    const auto slots = me && me->GetMy3rdPlayer() ? me->weaponSlotMgr() : nullptr;
    if (_learnedSteps == kAll) return;
    if (!slots || me->GetDeadState()) {
        _lastState.reset();
        return Hide();
    }
    DetectLearnedSteps(*me, *slots);
    const auto step = NextHint(*me, *slots);
    const auto medals = NHUDManager::Find<NHUDKillMarkShower>();  // in the same place, and worth more
    const bool hasMedal = medals && medals->KillMarkWidget && medals->KillMarkWidget->IsRunning();
    const auto action = NHUDManager::Find<NHUDProgressBar>();  // as this is
    const bool isBusy = action && action->IsShown();
    if (!step || hasMedal || isBusy) return Hide();
    if (_hintTimes[*step] == 0) _hintTimes[*step] = hud::Now();
    const Lesson& lesson = kLessons[*step];
    hud::SetText(
        Text, Format("[f58603]{0}[-]  {1}", HandsOf(lesson, _byFinger), UILabelEx::GetString(lesson.does)));
    Show();
}

// A gun that is emptied reloads by itself, and its kick turns the view: neither is his own doing.
void NHUDFirstSteps::DetectLearnedSteps(const GamePlayer& me, const GameWeaponSlotMgr& slots) {
    constexpr int kSome = 3;
    constexpr float kStep = 0.1f, kTurn = 0.01f, kAround = 0.35f;  // radians
    const auto weapon = slots.GetCurPlayerWeapon(),
               grenade = slots.GetPlayerWeapon(eEquipSlot::WEAPONSLOT_THROWN);
    const PlayerState now{slots.curSlot, weapon ? weapon->CurAmmo : 0, grenade ? grenade->CurAmmo : 0,
                          me.Owner().Global().position, me.cameraLookRotation};
    _enemyDistance = FoeInSight(me);
    if (!_lastState) {
        _lastShotTime = 0;
        _enemySeenTime = hud::Now();
    } else if (!me.isRoundReady()) {
        const bool isSameGun = now.slot == _lastState->slot,
                   hasFired = isSameGun && now.ammo < _lastState->ammo;
        const glm::vec3 way = now.place - _lastState->place;
        if (glm::length(glm::vec2(way.x, way.z)) > kStep && ++_walked >= kSome) MarkLearned(Walk);
        const float turn = 2 * std::acos(std::min(std::abs(glm::dot(now.look, _lastState->look)), 1.0f));
        if (!hasFired && turn > kTurn && (_turned += turn) > kAround) MarkLearned(Look);
        if (hasFired) MarkLearned(Fire), _lastShotTime = hud::Now();
        if (isSameGun && now.ammo > _lastState->ammo && _lastState->ammo > 0) MarkLearned(Reload);
        if (!isSameGun) MarkLearned(Change);
        if (me.movement.GetInAirState() == PLAYER_JUMP_STATE) MarkLearned(Jump);
        if (me.movement.GetMovementType() == MOVETYPE_DUCKWALK) MarkLearned(Duck);
        if (me.GetZoomStep() > 0) MarkLearned(Aim);
        if (now.grenades < _lastState->grenades) MarkLearned(Throw);
        if (_enemyDistance < kNone) {
            if (_hintTimes[Follow] != 0) MarkLearned(Follow);
            _enemySeenTime = hud::Now();
        }
    }
    _lastState = now;
}

bool NHUDFirstSteps::CanShowHint(Step step) const {
    constexpr double kRead = 7;  // seconds
    return !HasLearned(step) && (_hintTimes[step] == 0 || hud::Now() - _hintTimes[step] < kRead);
}

// What he needs now. Without walking and looking he isn't there yet; the rest waits for its moment.
std::optional<NHUDFirstSteps::Step> NHUDFirstSteps::NextHint(const GamePlayer& me,
                                                             const GameWeaponSlotMgr& slots) const {
    constexpr double kQuiet = 3, kLost = 20;  // seconds without a shot, and without an opponent
    constexpr float kFar = 45;                // from there on sights are a help
    if (!HasLearned(Walk)) return Walk;
    if (!HasLearned(Look)) return Look;
    if (me.isRoundReady()) return {};
    const auto weapon = slots.GetCurPlayerWeapon();
    const bool isFight = _enemyDistance < kNone;
    if (!HasLearned(Fire) && isFight) return Fire;
    if (!HasLearned(Reload) && weapon && weapon->CanReload() && weapon->CurAmmo * 2 <= weapon->Magazine)
        return Reload;
    const WEAPONINFO* kind = me.CurWeaponInfo();
    const bool hasSights = kind && kind->uZoomFOVFullStep > 1;
    if (isFight)
        return hasSights && _enemyDistance > kFar && CanShowHint(Aim) ? std::optional(Aim) : std::nullopt;

    const double now = hud::Now();
    if (now - _lastShotTime < kQuiet) return {};
    if (now - _enemySeenTime > kLost && CanShowHint(Follow) && HasTeammates(me) &&
        !hud::IsMode(ModeIndex_AIRaid))
        return Follow;
    const bool hasFought = _lastShotTime != 0, hasGrenade = _lastState && _lastState->grenades > 0;
    for (const auto [step, isTime] :
         {std::pair(Jump, true), {Duck, true}, {Change, hasFought}, {Throw, hasFought && hasGrenade}})
        if (isTime && CanShowHint(step)) return step;
    return {};
}

void NHUDFirstSteps::MarkLearned(Step step) {
    if (HasLearned(step)) return;
    _learnedSteps |= 1u << step;
    Settings::Instance().Set(SettingsKey(_byFinger), static_cast<int>(_learnedSteps));
    Settings::Instance().Save();
    if (_learnedSteps == kAll) Hide();
}
