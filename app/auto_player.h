// Plays a match by itself, with the keys and the mouse that a person has: what a tour calls its player's
// deeds.
#pragma once

#include <SDL.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

#include "client/ai/bots/ai_bot_controller.h"
#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/data/json_loader.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_raid.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/match/ingame_loader.h"
#include "client/player/game_player.h"
#include "client/player/game_player_object.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/interact_item_element.h"
#include "client/world/map/weapon_spawns.h"
#include "engine/core/maths.h"
#include "engine/input/controls.h"
#include "engine/input/keys.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

class AutoPlayer : public engine::Component {
public:
    enum class Activity { Stand, Fight, FightWell, Meet, Plant, Defuse, Collect, Use, Watch };

    // `what`: to be used, with that key, by whoever stands at its "foot"; or to be looked at.
    static void Begin(Activity deed, const std::string& what = "", int key = 'e') {
        using namespace engine;
        auto self = World::current->Find<AutoPlayer>();
        if (!self) {
            const auto object = Create("hands");
            KeepAcrossScenes(object);
            self = object->Add<AutoPlayer>();
        }
        self->deed_ = deed;
        self->what_ = what;
        self->key_ = key;
        self->isThere_ = false;
    }

    // From now on; or they are gone.
    static void BotsStandStill(bool areThere = true) {
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        if (!mode) return;
        for (const auto& [index, one] : mode->Get3rdPlayerDictionary())
            if (auto* const bot = dynamic_cast<AIBotGame3rdPlayer*>(one.Get()); bot && bot->AIController) {
                engine::Destroy(&bot->AIController->Owner());
                if (const auto figure = areThere ? nullptr : bot->GetTrans()) figure->SetActive(false);
            }
    }

    // He has that weapon in his hand. A mate before him shows it from outside, and an enemy waits for it.
    static void Hold(int item) {
        using engine::FromEuler, engine::ToEuler;
        Begin(Activity::Stand);
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        const auto me = mode ? mode->GetGamePlayer() : nullptr;
        const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(item);
        if (!me || !weapon) return;
        IngameLoader::Instance().DownLoadWeaponDatas(item);
        const auto take = [&](GameWeaponSlotMgr& slots) {
            PlayerWeapon::SetAmmoByLocalData(*weapon, [&](int maxAmmo, int curAmmo, int magazine) {
                slots.Replace(weapon->equipSlot, item, maxAmmo, curAmmo, magazine);
            });
        };
        take(*me->weaponSlotMgr());
        me->SendChangeWeaponSlot(weapon->equipSlot);

        const eWeaponClass kind = weapon->nWeaponClass;
        const bool isBlast = kind == WEAPON_CLASS_THROWN || kind == WEAPON_CLASS_LAUNCHER;
        const float away = kind == WEAPON_CLASS_STRIKE ? 4.5f : isBlast ? 22 : 8;
        const auto self = engine::World::current->Find<AutoPlayer>();
        if (std::exchange(self->shows_, me) != me) {
            self->ahead_ = FromEuler({0, ToEuler(me->cameraLookRotation).y, 0});
            self->stage_ = me->GetPlayerObject()->Owner().Global().position;
        }
        const Vector feet = self->stage_;
        me->GetPlayerObject()->Owner().SetPosition(feet);
        const glm::quat look = self->ahead_;
        SDL_FlushEvent(SDL_MOUSEMOTION);  // he has let go of whom he turned to
        me->Face(look);
        BotsStandStill();
        bool isShown = false, isMet = false;
        for (const auto& [index, one] : mode->Get3rdPlayerDictionary()) {
            auto* const bot = dynamic_cast<AIBotGame3rdPlayer*>(one.Get());
            if (!bot || me->IsPlayer(index) || bot->IsDead) continue;
            const bool isMate = mode->IsSameTeam(*me, *bot);
            if (std::exchange(isMate ? isShown : isMet, true)) continue;
            const Vector place = isMate ? Vector(-2.4f, 0, 5) : Vector(0, 0, away);
            const glm::quat turned = look * FromEuler({0, isMate ? 90.0f : 180.0f, 0});
            const Vector there = feet + look * place;
            if (!isMate || glm::distance(bot->GetPos(), there) > 1) bot->OnRespawn(there, turned);
            if (isMate) bot->ChangeWeapon(item);
        }
    }

private:
    using Vector = glm::vec3;

    bool Fights() const { return deed_ == Activity::Fight || deed_ == Activity::FightWell; }

    void OnFrame() override {
        std::set<int> wanted;
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        const auto me = mode ? mode->GetGamePlayer() : nullptr;
        const bool aims = engine::Controls::Instance().isCursorLocked;  // else the mouse is for a menu
        if (aims && me && me->CanAct() && me->GetMy3rdPlayer()) {
            if (Fights() || deed_ == Activity::Meet) Fight(*mode, *me, wanted);
            if (deed_ == Activity::Collect) Collect(*me, wanted);
            if (deed_ == Activity::Use) Use(*me, wanted);
            if (deed_ == Activity::Watch) Watch(*me);
            if (deed_ == Activity::Plant || deed_ == Activity::Defuse) WorkOnBomb(*me, wanted);
        }
        if (const auto offer = NHUDManager::Find<NHUDZombieReviveMenu>();
            deed_ != Activity::Meet && offer && offer->AcceptsInput())
            wanted.insert('h');
        for (const int key : held_)
            if (!wanted.contains(key)) Press(key, false);
        for (const int key : wanted)
            if (!held_.contains(key)) Press(key, true);
        held_ = std::move(wanted);
    }

    void Fight(GameMode& mode, GamePlayer& me, std::set<int>& keys) {
        const Vector feet = me.Owner().Global().position;
        std::optional<Vector> chest;
        const auto consider = [&](const Vector& one) {
            if (!chest || glm::distance(feet, one) < glm::distance(feet, *chest)) chest = one;
        };
        for (const auto& [index, other] : mode.Get3rdPlayerDictionary())
            if (other && !other->IsDead && other->team != Game3rdPlayer::OBSERVER_TEAM &&
                !mode.IsSameTeam(me, *other))
                consider(other->GetPos() + Vector(0, 2.6f, 0));
        if (PVE::PVEMode::Current())
            for (const auto& monster : PVE::Manager::Instance().GetLiveNpcList()) {
                const auto model = monster && !monster->_isDead ? monster->_modelObj : nullptr;
                const auto body = model ? model->GetHitBox(eHitBoxType::Body) : nullptr;
                if (body) consider(body->Owner().Global().position);
            }
        if (!chest) return;
        const float kFar = HasBullets(me) ? 45 : 5;
        const Vector eye = feet + Vector(0, 3.5f, 0), way = *chest - eye;
        const bool sees =
            glm::length(way) < kFar &&
            !engine::CastRay(eye, way, glm::length(way), engine::World::current->layers.Mask({"WorldModel"}));
        const bool isRaider = PVE::PVEMode::Current() && deed_ != Activity::Meet;
        if (isRaider && LookAfterHimself(me, sees, keys)) return;
        if (!sees || deed_ == Activity::Meet) return Walk(me, {chest->x, feet.y, chest->z}, keys);
        constexpr float kClose = 18;
        if (isRaider && glm::length(way) < kClose && HasBullets(me)) {  // out of its reach, not into a corner
            keys.insert('s');
            keys.insert(std::fmod(engine::World::current->clock.realTime, 6) < 3 ? 'a' : 'd');
        }
        constexpr float kSure = 0.04f;
        const bool isOrdinary = isRaider && deed_ == Activity::Fight;
        const auto* gun = me.GetMy3rdPlayer()->curWeaponInfo;
        const bool pulls =
            std::fmod(engine::World::current->clock.realTime, 0.8) < 0.5 ||  // pistols want it each time
            (gun && gun->CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eDelayFire));
        const Vector aim = isOrdinary ? Unsteady(*chest, way) : way;
        if (Turn(me, aim) < kSure && pulls && (!isOrdinary || HasFoundIt()))
            keys.insert(engine::keys::Mouse0);
    }

    // Between monsters he reloads, and fetches medicine or bullets. Answers whether he is busy with that.
    bool LookAfterHimself(GamePlayer& me, bool seesOne, std::set<int>& keys) {
        constexpr int kHurt = 60;
        if (!HasBullets(me)) return Collect(me, keys);
        if (seesOne) return false;
        const auto& gun = me.GetCurWeapon();
        if (gun && gun->CanReload() && gun->CurAmmo * 2 < gun->Magazine) keys.insert('r');
        return me.GetMy3rdPlayer()->replicationData._hp < kHurt && Collect(me, keys);
    }
    static bool HasBullets(const GamePlayer& me) {  // the knife comes last
        const auto* weapon = me.GetMy3rdPlayer()->curWeaponInfo;
        return !weapon || weapon->nWeaponClass != WEAPON_CLASS_STRIKE;
    }

    // An ordinary player takes a moment to find the next one, and has no steady hand.
    Vector Unsteady(const Vector& target, const Vector& way) {
        const double now = engine::World::current->clock.gameTime;
        constexpr float kAnother = 2, kHand = 0.06f;
        if (glm::distance(target, target_) > kAnother) found_ = now;
        target_ = target;
        return way + kHand * glm::length(way) *
                         Vector(std::sin(now * 1.7), 0.5 * std::sin(now * 2.3), std::sin(now * 1.1 + 2));
    }
    bool HasFoundIt() const { return engine::World::current->clock.gameTime - found_ > 0.6; }

    // To the next box or weapon, and takes it. Answers whether there is one.
    bool Collect(GamePlayer& me, std::set<int>& keys) {
        const Vector feet = me.Owner().Global().position;
        auto boxes = InteractItemElement::FilledBoxPositions();
        if (const auto weapons = WeaponSpawns::instance())  // or to what lies in the map
            for (const auto& place : weapons->Owner().Children()) boxes.push_back(place->Global().position);
        const auto next =
            std::ranges::min_element(boxes, {}, [&](const Vector& box) { return glm::distance(feet, box); });
        if (next == boxes.end()) return false;
        if (glm::distance(feet, *next) > 3.5f)
            Walk(me, *next, keys);
        else if (std::fmod(engine::World::current->clock.realTime, 1) < 0.5)
            keys.insert('f');
        return true;
    }

    engine::Ref<engine::SceneObject> Nearest(const Vector& feet) const {  // of that name
        engine::Ref<engine::SceneObject> thing;
        engine::World::current->Scene().Walk([&](engine::SceneObject& each) {
            const auto away = [&](const auto& one) { return glm::distance(feet, one.Global().position); };
            if (each.name == what_ && each.IsActive() && (!thing || away(each) < away(*thing))) thing = &each;
            return false;
        });
        return thing;
    }

    void Watch(GamePlayer& me) {
        const Vector feet = me.Owner().Global().position;
        if (const auto thing = Nearest(feet)) Turn(me, thing->Global().position - feet - Vector(0, 3.5f, 0));
    }

    void Use(GamePlayer& me, std::set<int>& keys) {
        const Vector feet = me.Owner().Global().position;
        const auto thing = Nearest(feet);
        const auto foot = thing ? thing->Find("foot") : nullptr;
        if (!foot) return;
        const Vector place = foot->Global().position;
        isThere_ = isThere_ || glm::distance(feet, place) < 1.6f;
        if (!isThere_) return Walk(me, place, keys);
        Vector look = thing->Global().position - place;
        if (key_ != 'w') look.y = std::max(look.y, 1.0f) - 3.5f;  // from his eyes
        if (Turn(me, look) > 0.1f) return;
        if (const auto top = thing->Find("top"); top && feet.y > top->Global().position.y - 1) return;
        if (key_ == 'w' || std::fmod(engine::World::current->clock.realTime, 1) < 0.5) keys.insert(key_);
    }

    void WorkOnBomb(GamePlayer& me, std::set<int>& keys) {
        const auto* mode = BombGameMode::Current();
        const bool guards = mode && deed_ == Activity::Defuse && !mode->CurrentBombSite();
        const auto goal = !mode                                ? nullptr
                          : deed_ == Activity::Plant || guards ? engine::World::current->Find("BombSite1")
                                                               : mode->GetDroppedC4Transform();
        const auto player = mode ? mode->GetBombPlayer() : nullptr;
        if (player && player->playerBombState != BombGamePlayer::PLAYER_BOMB_NONE)
            return void(keys.insert('e'));
        if (!goal || !player) return;
        const Vector feet = me.Owner().Global().position, place = goal->Global().position;
        const Vector way(place.x - feet.x, 0, place.z - feet.z);
        constexpr float kGuarded = 16;  // from there he keeps out of the way
        if (guards && glm::length(way) < kGuarded) return;
        if (glm::length(way) > 3) return Walk(me, {place.x, feet.y, place.z}, keys);
        const Vector look = deed_ == Activity::Plant ? Vector(0, 0, 1) : place - feet - Vector(0, 3.5f, 0);
        if (Turn(me, look) < 0.1f && std::fmod(engine::World::current->clock.realTime, 1) < 0.8)
            keys.insert('e');
    }

    void Walk(GamePlayer& me, const Vector& goal, std::set<int>& keys) {
        const Vector feet = me.Owner().Global().position;
        for (const Vector& corner : engine::FindPath(feet, goal).corners) {
            const Vector way(corner.x - feet.x, 0, corner.z - feet.z);
            if (glm::length(way) < 1.2f) continue;
            if (Turn(me, way) < 0.5f) keys.insert('w');
            break;
        }
    }

    // Towards that direction; answers how far it is still off, in radians.
    static float Turn(const GamePlayer& me, const Vector& way) {
        using namespace engine;
        const Vector now = ToEuler(me.cameraLookRotation), then = ToEuler(RotationFacing(way));
        const glm::vec2 off(glm::radians(std::remainder(then.y - now.y, 360.0f)),
                            glm::radians(std::remainder(then.x - now.x, 360.0f)));
        // A bit less than it takes, so that he doesn't turn too far, and not faster than a hand.
        const float steps = 0.7f / QivInputManager::RadiansPerMouseStep(
                                       me.GetZoomStep() ? QivInputManager::ZoomMouseSensitivity()
                                                        : QivInputManager::MouseSensitivity());
        const float fastest = 0.35f * steps;
        SDL_Event event{};
        event.type = SDL_MOUSEMOTION;
        event.motion.xrel = static_cast<int>(std::round(glm::clamp(off.x * steps, -fastest, fastest)));
        event.motion.yrel = static_cast<int>(std::round(glm::clamp(off.y * steps, -fastest, fastest)));
        if (event.motion.xrel || event.motion.yrel) SDL_PushEvent(&event);
        return glm::length(off);
    }

    static void Press(int key, bool down) {
        SDL_Event event{};
        if (key == engine::keys::Mouse0) {
            event.type = down ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP;
            event.button.button = SDL_BUTTON_LEFT;
        } else {
            event.type = down ? SDL_KEYDOWN : SDL_KEYUP;
            event.key.keysym.sym = key;
        }
        SDL_PushEvent(&event);
    }

    Activity deed_ = Activity::Stand;
    std::string what_;  // he uses, with this key
    int key_ = 0;
    bool isThere_ = false;
    Vector target_{};
    double found_ = 0;  // then
    std::set<int> held_;
    engine::Ref<GamePlayer> shows_;  // weapons in this match …
    Vector stage_{};                 // … where he stood first
    glm::quat ahead_{1, 0, 0, 0};    // … and looked: there is room
};
