// Plays a match by itself, with the same keys and mouse movements as a person. Tests use it, and tours, in
// which the game plays by itself and takes screenshots.
//
//     AutoPlayer::StartActivity(AutoPlayer::Activity::Fight);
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
    enum class Activity {
        Stand,
        Fight,      // shoot monsters with the aim of an average player, other enemies with a perfect aim
        FightWell,  // shoot all enemies with a perfect aim
        Meet,       // walk to the nearest enemy without shooting
        Plant,      // the bomb
        Defuse,     // the bomb; guards the bomb site before the bomb is planted
        Collect,    // walk to boxes and weapons, and take them
        Use,        // an object of the map
        Watch       // turn to an object of the map
    };

    // Lets the player do something until the next call. `objectName` is the object to use or to watch, and
    // `useKey` the key that uses it. Objects to use have a child called "foot" where the player has to stand.
    static void StartActivity(Activity activity, const std::string& objectName = "", int useKey = 'e') {
        using namespace engine;
        auto self = World::current->Find<AutoPlayer>();
        if (!self) {
            const auto object = Create("hands");
            KeepAcrossScenes(object);
            self = object->Add<AutoPlayer>();
        }
        self->activity_ = activity;
        self->objectName_ = objectName;
        self->useKey_ = useKey;
        self->isAtObject_ = false;
    }

    // Makes all bots stand still for the rest of the match.
    static void StopBots() {
        ForEachActiveBot([](AIBotGame3rdPlayer& bot) { engine::Destroy(&bot.AIController->Owner()); });
    }

    // Stops all bots and makes them invisible.
    static void RemoveBots() {
        ForEachActiveBot([](AIBotGame3rdPlayer& bot) {
            engine::Destroy(&bot.AIController->Owner());
            if (const auto model = bot.GetTrans()) model->SetActive(false);
        });
    }

    // Puts a weapon into the player's hands for screenshots of a tour. A team mate in front
    // of the player holds the same weapon, to show it from outside, and an enemy waits at a distance that
    // suits the weapon.
    static void PresentWeapon(int item) {
        StartActivity(Activity::Stand);
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        const auto player = mode ? mode->GetGamePlayer() : nullptr;
        const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(item);
        if (!player || !weapon) return;
        GiveWeapon(*player, item, *weapon);
        const auto self = engine::World::current->Find<AutoPlayer>();
        self->ReturnToStage(player);
        StopBots();
        self->PlaceBotsOnStage(*mode, *player, item, weapon->nWeaponClass);
    }

private:
    using Vector = glm::vec3;
    using Keys = std::set<int>;

    static constexpr Vector kEyes{0, 3.5f, 0};  // above a player's feet

    template <class Action>
    static void ForEachActiveBot(Action action) {
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        if (!mode) return;
        for (const auto& [index, player] : mode->Get3rdPlayerDictionary()) {
            auto* const bot = dynamic_cast<AIBotGame3rdPlayer*>(player.Get());
            if (bot && bot->AIController) action(*bot);
        }
    }

    // ---- presenting a weapon ----

    // Puts a weapon with full ammunition into its slot, and makes the player take it in hand.
    static void GiveWeapon(GamePlayer& player, int item, const WEAPONINFO& weapon) {
        IngameLoader::Instance().DownLoadWeaponDatas(item);
        GameWeaponSlotMgr& slots = *player.weaponSlotMgr();
        // Despite its name, SetAmmoByLocalData() changes no weapon: it calculates the full ammunition, and
        // passes it to this function.
        PlayerWeapon::SetAmmoByLocalData(weapon, [&](int maxAmmo, int curAmmo, int magazine) {
            slots.Replace(weapon.equipSlot, item, maxAmmo, curAmmo, magazine);
        });
        player.SendChangeWeaponSlot(weapon.equipSlot);
    }

    // Moves the player back to where the first weapon of this match was presented.
    void ReturnToStage(const engine::Ref<GamePlayer>& player) {
        using engine::FromEuler, engine::ToEuler;
        if (presentingPlayer_ != player) {
            presentingPlayer_ = player;
            stageRotation_ = FromEuler({0, ToEuler(player->cameraLookRotation).y, 0});
            stagePosition_ = player->GetPlayerObject()->Owner().WorldPose().position;
        }
        player->GetPlayerObject()->Owner().SetPosition(stagePosition_);
        // Discards waiting mouse events, which would turn the player towards an earlier target.
        SDL_FlushEvent(SDL_MOUSEMOTION);
        player->SetViewDirection(stageRotation_);
    }

    // Returns how far away the enemy stands at whom the weapon is fired for a screenshot.
    static float EnemyDistance(eWeaponClass weaponClass) {
        constexpr float kMeleeDistance = 4.5f, kSafeFromExplosion = 22, kShotDistance = 8;
        const bool isExplosive = weaponClass == WEAPON_CLASS_THROWN || weaponClass == WEAPON_CLASS_LAUNCHER;
        if (weaponClass == WEAPON_CLASS_STRIKE) return kMeleeDistance;
        return isExplosive ? kSafeFromExplosion : kShotDistance;
    }

    // Moves one bot of each team in front of the player, for a screenshot of a weapon: a mate to the left,
    // who shows the same weapon from outside, and an enemy to shoot at.
    void PlaceBotsOnStage(const GameMode& mode, const GamePlayer& player, int item,
                          eWeaponClass weaponClass) const {
        bool hasMate = false, hasEnemy = false;
        for (const auto& [index, other] : mode.Get3rdPlayerDictionary()) {
            auto* const bot = dynamic_cast<AIBotGame3rdPlayer*>(other.Get());
            if (!bot || player.IsPlayer(index) || bot->IsDead) continue;
            const bool isMate = mode.IsSameTeam(player, *bot);
            bool& isPlaced = isMate ? hasMate : hasEnemy;
            if (isPlaced) continue;
            isPlaced = true;
            // x is to the player's right, and z is in front of the player.
            const Vector offset = isMate ? Vector(-2.4f, 0, 5) : Vector(0, 0, EnemyDistance(weaponClass));
            const Vector position = stagePosition_ + stageRotation_ * offset;
            const float yaw = isMate ? 90 : 180;  // the enemy faces the player, the mate shows a side view
            // A mate who has stayed there since the last screenshot doesn't have to spawn again.
            const bool isInPlace = isMate && glm::distance(bot->GetPos(), position) <= 1;
            if (!isInPlace) bot->OnRespawn(position, stageRotation_ * engine::FromEuler({0, yaw, 0}));
            if (isMate) bot->ChangeWeapon(item);
        }
    }

    // ---- each frame ----

    // Decides which keys the player holds in this frame.
    void OnFrame() override {
        Keys keys;
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        const auto player = mode ? mode->GetGamePlayer() : nullptr;
        const bool isInMenu = !engine::Controls::Instance().isCursorLocked;
        if (!isInMenu && player && player->CanAct() && player->GetMy3rdPlayer())
            ContinueActivity(*mode, *player, keys);
        if (activity_ != Activity::Meet && IsRevivalOffered()) keys.insert('h');
        HoldKeys(std::move(keys));
    }

    // Presses and releases keys so that exactly these are held.
    void HoldKeys(Keys keys) {
        for (const int key : heldKeys_)
            if (!keys.contains(key)) SendKey(key, /*isDown=*/false);
        for (const int key : keys)
            if (!heldKeys_.contains(key)) SendKey(key, /*isDown=*/true);
        heldKeys_ = std::move(keys);
    }

    // Adds the keys that the player holds in this frame for the present activity.
    void ContinueActivity(GameMode& mode, GamePlayer& player, Keys& keys) {
        switch (activity_) {
            case Activity::Stand:
                return;
            case Activity::Fight:
            case Activity::FightWell:
            case Activity::Meet:
                return Fight(mode, player, keys);
            case Activity::Plant:
            case Activity::Defuse:
                return PlantOrDefuse(player, keys);
            case Activity::Collect:
                Collect(player, keys);
                return;
            case Activity::Use:
                return Use(player, keys);
            case Activity::Watch:
                return Watch(player);
        }
    }

    static bool IsRevivalOffered() {
        const auto menu = NHUDManager::Find<NHUDZombieReviveMenu>();
        return menu && menu->AcceptsInput();
    }

    // Whether the first `duration` seconds of the present period are running. Some actions need a key that is
    // pressed again and again.
    static bool IsPulseOn(double period, double duration) {
        return std::fmod(engine::World::current->clock.realTime, period) < duration;
    }

    // ---- fighting ----

    // Returns the position of the chest of the nearest enemy or monster. In the game's names, a "3rd player"
    // is a player's body as other players see it, and PVE is a raid, in which players fight monsters.
    static std::optional<Vector> FindNearestEnemy(const GameMode& mode, const GamePlayer& player) {
        constexpr Vector kChest{0, 2.6f, 0};  // above a player's feet
        const Vector feet = player.Owner().WorldPose().position;
        std::optional<Vector> nearest;
        const auto consider = [&](const Vector& body) {
            if (!nearest || glm::distance(feet, body) < glm::distance(feet, *nearest)) nearest = body;
        };
        for (const auto& [index, other] : mode.Get3rdPlayerDictionary()) {
            const bool isFighting = other && !other->IsDead && other->team != Game3rdPlayer::OBSERVER_TEAM;
            if (isFighting && !mode.IsSameTeam(player, *other)) consider(other->GetPos() + kChest);
        }
        if (!PVE::PVEMode::Current()) return nearest;
        for (const auto& monster : PVE::Manager::Instance().GetLiveNpcList()) {
            const auto model = monster && !monster->_isDead ? monster->_modelObj : nullptr;
            const auto body = model ? model->GetHitBox(eHitBoxType::Body) : nullptr;
            if (body) consider(body->Owner().WorldPose().position);
        }
        return nearest;
    }

    // Walks to the nearest enemy, and shoots once the enemy is in sight. In a raid (PVEMode) the player also
    // reloads before the magazine is empty, fetches supplies, and keeps away from the monsters.
    void Fight(GameMode& mode, GamePlayer& player, Keys& keys) {
        const std::optional<Vector> enemy = FindNearestEnemy(mode, player);
        if (!enemy) return;
        const Vector feet = player.Owner().WorldPose().position;
        const Vector eyes = feet + kEyes, toEnemy = *enemy - eyes;
        constexpr float kGunRange = 45, kKnifeRange = 5;
        const float distance = glm::length(toEnemy), range = HasAmmo(player) ? kGunRange : kKnifeRange;
        const auto walls = engine::World::current->layers.Mask({"WorldModel"});
        const bool canHit = distance < range && !engine::CastRay(eyes, toEnemy, distance, walls);

        const bool isFightingMonsters = PVE::PVEMode::Current() && activity_ != Activity::Meet;
        if (isFightingMonsters && Resupply(player, canHit, keys)) return;
        if (!canHit || activity_ == Activity::Meet) return Walk(player, {enemy->x, feet.y, enemy->z}, keys);
        constexpr float kTooClose = 18;
        if (isFightingMonsters && distance < kTooClose && HasAmmo(player)) StepBack(keys);
        Shoot(player, *enemy, toEnemy, isFightingMonsters && activity_ == Activity::Fight, keys);
    }

    // Walks backwards in zigzags, so that the player doesn't end up in a corner.
    static void StepBack(Keys& keys) {
        keys.insert('s');
        keys.insert(IsPulseOn(6, 3) ? 'a' : 'd');
    }

    // Aims, and fires once the target is in the sights. An average player needs some time to find the target.
    void Shoot(GamePlayer& player, const Vector& enemy, const Vector& toEnemy, bool isAverage, Keys& keys) {
        constexpr float kAimedAngle = 0.04f;  // radians
        const WEAPONINFO* const weapon = player.GetMy3rdPlayer()->curWeaponInfo;
        const bool hasDelayedShot =
            weapon && weapon->CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eDelayFire);
        const bool pullsTrigger = IsPulseOn(0.8, 0.5) || hasDelayedShot;  // pistols fire once for each click
        const float angle = Turn(player, isAverage ? AddAimError(enemy, toEnemy) : toEnemy);
        const bool hasFoundTarget = !isAverage || HasFoundTarget();
        if (angle < kAimedAngle && pullsTrigger && hasFoundTarget) keys.insert(engine::keys::Mouse0);
    }

    // Reloads, or fetches medicine and ammunition, while no monster is in sight. Returns whether the player
    // is busy with that.
    bool Resupply(GamePlayer& player, bool seesEnemy, Keys& keys) {
        constexpr int kLowHealth = 60;
        if (!HasAmmo(player)) return Collect(player, keys);
        if (seesEnemy) return false;
        const auto& weapon = player.GetCurWeapon();
        if (weapon && weapon->CanReload() && weapon->CurAmmo * 2 < weapon->Magazine) keys.insert('r');
        return player.GetMy3rdPlayer()->replicationData._hp < kLowHealth && Collect(player, keys);
    }

    // Whether any gun is loaded. The game changes to the knife when all other weapons are empty. A knife in
    // the hand (the class "strike") therefore means that there is no ammunition.
    static bool HasAmmo(const GamePlayer& player) {
        const auto* weapon = player.GetMy3rdPlayer()->curWeaponInfo;
        return !weapon || weapon->nWeaponClass != WEAPON_CLASS_STRIKE;
    }

    // Returns the direction in which an average player aims: the aim sways around the target. Also notices
    // when the target has changed, see HasFoundTarget().
    Vector AddAimError(const Vector& target, const Vector& toTarget) {
        const double now = engine::World::current->clock.gameTime;
        constexpr float kNewTargetDistance = 2, kSway = 0.06f;
        if (glm::distance(target, lastTargetPosition_) > kNewTargetDistance) targetTime_ = now;
        lastTargetPosition_ = target;
        // Each axis has a rhythm of its own, so that the movement doesn't repeat.
        const Vector sway(std::sin(now * 1.7), 0.5 * std::sin(now * 2.3), std::sin(now * 1.1 + 2));
        return toTarget + kSway * glm::length(toTarget) * sway;
    }
    bool HasFoundTarget() const {
        constexpr double kReactionTime = 0.6;  // seconds
        return engine::World::current->clock.gameTime - targetTime_ > kReactionTime;
    }

    // ---- objects of the map ----

    // Walks to the nearest box or weapon, and takes it. Returns false if the map has neither.
    bool Collect(GamePlayer& player, Keys& keys) {
        const Vector feet = player.Owner().WorldPose().position;
        std::vector<Vector> itemPositions = InteractItemElement::FilledBoxPositions();
        if (const auto weapons = WeaponSpawns::instance())
            for (const auto& weapon : weapons->Owner().Children())
                itemPositions.push_back(weapon->WorldPose().position);
        const auto distance = [&](const Vector& itemPosition) { return glm::distance(feet, itemPosition); };
        const auto nearest = std::ranges::min_element(itemPositions, {}, distance);
        if (nearest == itemPositions.end()) return false;
        constexpr float kReach = 3.5f;
        if (distance(*nearest) > kReach)
            Walk(player, *nearest, keys);
        else if (IsPulseOn(1, 0.5))
            keys.insert('f');
        return true;
    }

    // Returns the nearest object with the name that the activity was started with, or null.
    engine::Ref<engine::SceneObject> FindNearestObject(const Vector& feet) const {
        engine::Ref<engine::SceneObject> nearest;
        const auto distance = [&](const engine::SceneObject& object) {
            return glm::distance(feet, object.WorldPose().position);
        };
        engine::World::current->Scene().VisitTree([&](engine::SceneObject& object) {
            const bool isWanted = object.name == objectName_ && object.IsActive();
            if (isWanted && (!nearest || distance(object) < distance(*nearest))) nearest = &object;
            return false;
        });
        return nearest;
    }

    // Turns to the object that the activity was started with, so that screenshots show it.
    void Watch(GamePlayer& player) {
        const Vector feet = player.Owner().WorldPose().position;
        if (const auto object = FindNearestObject(feet))
            Turn(player, object->WorldPose().position - feet - kEyes);
    }

    // Walks to the object's child "foot", turns to the object, and presses `useKey_`. For ladders and doors
    // that key is 'w', so that the player walks into them. The child "top" marks the end of a ladder.
    void Use(GamePlayer& player, Keys& keys) {
        const Vector feet = player.Owner().WorldPose().position;
        const auto object = FindNearestObject(feet);
        const auto foot = object ? object->FindDescendant("foot") : nullptr;
        if (!foot) return;
        const Vector footPosition = foot->WorldPose().position;
        constexpr float kNear = 1.6f;
        // The player only has to reach the "foot" once, because walking into the object, such as up a ladder,
        // leads away from the "foot" again.
        isAtObject_ = isAtObject_ || glm::distance(feet, footPosition) < kNear;
        if (!isAtObject_) return Walk(player, footPosition, keys);

        const bool walksIntoObject = useKey_ == 'w';
        Vector direction = object->WorldPose().position - footPosition;
        if (!walksIntoObject) direction.y = std::max(direction.y, 1.0f) - kEyes.y;
        constexpr float kAimedAngle = 0.1f;  // radians
        if (Turn(player, direction) > kAimedAngle) return;
        const auto top = object->FindDescendant("top");
        if (top && feet.y > top->WorldPose().position.y - 1) return;
        if (walksIntoObject || IsPulseOn(1, 0.5)) keys.insert(useKey_);
    }

    // ---- the bomb ----

    // Plants the bomb, or defuses it. Before the bomb is planted, a defender waits near the bomb site.
    void PlantOrDefuse(GamePlayer& player, Keys& keys) {
        const BombGameMode* const mode = BombGameMode::Current();
        const auto bombPlayer = mode ? mode->LocalBombPlayer() : nullptr;
        if (!bombPlayer) return;
        const bool hasBegun = bombPlayer->playerBombState != BombGamePlayer::PLAYER_BOMB_NONE;
        const bool isPlanted = mode->CurrentBombSite() != 0;
        if (hasBegun)
            keys.insert('e');  // has to be held until the end
        else if (activity_ == Activity::Plant)
            BeginPlanting(player, keys);
        else if (isPlanted)
            BeginDefusing(*mode, player, keys);
        else
            GuardBombSite(player, keys);
    }

    static engine::Ref<engine::SceneObject> FindBombSite() {
        return engine::World::current->Find("BombSite1");
    }

    void BeginPlanting(GamePlayer& player, Keys& keys) {
        constexpr Vector kNorth{0, 0, 1};
        const auto site = FindBombSite();
        if (site) WalkAndPressE(player, site->WorldPose().position, kNorth, keys);
    }

    void BeginDefusing(const BombGameMode& mode, GamePlayer& player, Keys& keys) {
        const auto bomb = mode.GetDroppedC4Transform();  // also finds a bomb that has been planted
        if (!bomb) return;
        const Vector position = bomb->WorldPose().position;
        const Vector toBomb = position - player.Owner().WorldPose().position - kEyes;
        WalkAndPressE(player, position, toBomb, keys);
    }

    // Walks to the bomb site, but leaves room for whoever plants the bomb.
    void GuardBombSite(GamePlayer& player, Keys& keys) {
        constexpr float kGuardDistance = 16;
        const auto site = FindBombSite();
        if (!site) return;
        const Vector goal = AtHeightOf(player, site->WorldPose().position);
        if (glm::distance(goal, player.Owner().WorldPose().position) >= kGuardDistance)
            Walk(player, goal, keys);
    }

    // Walks to a position, turns to the direction, and then presses the key that plants or defuses the bomb.
    void WalkAndPressE(GamePlayer& player, const Vector& position, const Vector& direction, Keys& keys) {
        constexpr float kReach = 3, kAimedAngle = 0.1f;  // the angle is in radians
        const Vector goal = AtHeightOf(player, position);
        if (glm::distance(goal, player.Owner().WorldPose().position) > kReach)
            return Walk(player, goal, keys);
        if (Turn(player, direction) < kAimedAngle && IsPulseOn(1, 0.8)) keys.insert('e');
    }

    // Returns the position, moved up or down to the height of the player's feet.
    static Vector AtHeightOf(const GamePlayer& player, const Vector& position) {
        return {position.x, player.Owner().WorldPose().position.y, position.z};
    }

    // ---- keys and mouse ----

    // Turns to the next corner of the path to `goal`, and walks there.
    void Walk(GamePlayer& player, const Vector& goal, Keys& keys) {
        const Vector feet = player.Owner().WorldPose().position;
        for (const Vector& corner : engine::FindPath(feet, goal).corners) {
            const Vector toCorner(corner.x - feet.x, 0, corner.z - feet.z);
            constexpr float kReached = 1.2f;
            if (glm::length(toCorner) < kReached) continue;
            constexpr float kMaxWalkAngle = 0.5f;  // radians; the player turns first if the angle is larger
            if (Turn(player, toCorner) < kMaxWalkAngle) keys.insert('w');
            break;
        }
    }

    // Moves the mouse so that the player turns to that direction. Returns the angle between the player's view
    // and the direction before this movement, in radians.
    static float Turn(const GamePlayer& player, const Vector& direction) {
        using namespace engine;
        const Vector current = ToEuler(player.cameraLookRotation),
                     wanted = ToEuler(RotationFacing(direction));
        const glm::vec2 angle(glm::radians(std::remainder(wanted.y - current.y, 360.0f)),
                              glm::radians(std::remainder(wanted.x - current.x, 360.0f)));
        const float sensitivity = player.GetZoomStep() ? QivInputManager::ZoomMouseSensitivity()
                                                       : QivInputManager::MouseSensitivity();
        constexpr float kTurnedFraction = 0.7f;  // below 1, so that the player doesn't turn too far
        constexpr float kMaxTurn = 0.35f;        // radians in one frame, as fast as a hand
        const float mouseStepsPerRadian = kTurnedFraction / QivInputManager::RadiansPerMouseStep(sensitivity);
        const float maxMouseSteps = kMaxTurn * mouseStepsPerRadian;
        SDL_Event event{};
        event.type = SDL_MOUSEMOTION;
        event.motion.xrel = static_cast<int>(
            std::round(glm::clamp(angle.x * mouseStepsPerRadian, -maxMouseSteps, maxMouseSteps)));
        event.motion.yrel = static_cast<int>(
            std::round(glm::clamp(angle.y * mouseStepsPerRadian, -maxMouseSteps, maxMouseSteps)));
        if (event.motion.xrel || event.motion.yrel) SDL_PushEvent(&event);
        return glm::length(angle);
    }

    static void SendKey(int key, bool isDown) {
        SDL_Event event{};
        if (key == engine::keys::Mouse0) {
            event.type = isDown ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP;
            event.button.button = SDL_BUTTON_LEFT;
        } else {
            event.type = isDown ? SDL_KEYDOWN : SDL_KEYUP;
            event.key.keysym.sym = key;
        }
        SDL_PushEvent(&event);
    }

    Activity activity_ = Activity::Stand;
    Keys heldKeys_;

    std::string objectName_;  // the object to use or to watch
    int useKey_ = 0;
    bool isAtObject_ = false;  // the player has reached the object's "foot"

    Vector lastTargetPosition_{};
    double targetTime_ = 0;  // when that target was chosen, in game time

    // The player for whom the stage was chosen, that is, the place where weapons are presented. Each match
    // has a new player object, and therefore needs a new stage.
    engine::Ref<GamePlayer> presentingPlayer_;
    Vector stagePosition_{};
    glm::quat stageRotation_{1, 0, 0, 0};
};
