// Events of a match, for the HUD. The match, its players and their weapons don't know the HUD: they call
// these signals, and `client/hud/nhud_manager_bindings.cpp` lists which HUD elements react to them.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/core/signal.h"

namespace engine {
class SceneObject;
}
class NHUDManager;
struct CrossHairState;
struct TouchInput;
enum class ChattingType : int;
enum class ObjectMarkType : int;

class MatchEvents : public engine::Object {
public:
    template <class... Args>
    using Signal = engine::Signal<Args...>;

    static MatchEvents& Instance();

    // ---- what a match asks the HUD; these are null outside a match ----

    engine::Ref<NHUDManager> hud;
    engine::Ref<TouchInput> touchInput;  // the buttons on a touch screen
    engine::Ref<CrossHairState> crossHair;
    // Whether a menu or the score table is open, which needs a mouse pointer.
    std::function<bool()> needsCursor = [] { return false; };
    // Whether the player has just touched the screen outside the open chat. That touch closes the chat, and
    // also controls the player in the match.
    std::function<bool()> isChatClosing = [] { return false; };

    // ---- the match and its rounds ----

    Signal<> matchInitialised;  // the local player exists, and the HUD can initialise itself
    Signal<> worldEntered;
    Signal<> worldLeft;  // the local player has left the match
    // Tells the HUD to hide the elements that aren't needed yet (see NHUDBase::isHideOnStart). Sent when the
    // local player enters the match (false), and again when the loading screen has gone (true), because the
    // HUD may have shown such elements behind the loading screen.
    Signal<bool> startElementsHidden;
    Signal<bool> hudActivationRequested;  // whether the HUD is active; otherwise it ignores the server
    Signal<bool> hudVisibilityRequested;  // whether an active HUD is visible; false behind loading screens
    Signal<float> roundCountdownStarted;  // seconds until the round starts
    Signal<> roundCountdownEnded;
    Signal<int, bool> roundEnded;   // the team that has won, and whether the teams switch sides
    Signal<int, int> playerJoined;  // character index and team
    Signal<> joinedInProgress;      // the local player has joined a match that was already running

    // ---- the local player ----

    Signal<> localPlayerSpawned;
    Signal<> observingStarted;                        // the local player watches others until the next spawn
    Signal<> nobodyToObserve;                         // all others are dead
    Signal<> watchedPlayerChanged;                    // the camera follows another player, or a respawned one
    Signal<const std::string&, int> localPlayerDied;  // the killer's name, and the weapon's item id
    Signal<int, int, int> damageTaken;                // character index, damage, attacker's character index
    Signal<float> playerBlinded;                      // by a flash grenade, for this many seconds

    // A progress bar has started: the id of its text, the seconds until it is full, and the handler for that.
    Signal<int, float, engine::Handler<>> progressStarted;
    Signal<> progressEnded;

    // ---- the local player's weapons ----

    Signal<bool, int> crossHairVisibilityChanged;  // whether it is shown, and the weapon's item id
    Signal<bool> scopeVisibilityChanged;
    Signal<bool> hitConfirmed;  // whether the hit killed
    Signal<> weaponSlotsChanged;
    Signal<int, int> weaponChanged;  // character index, and the weapon's item id

    // A weapon on the ground can be picked up: the function that requests it (returns whether the request was
    // sent), and the weapon's item id.
    Signal<std::function<bool()>, int> pickupOffered;
    Signal<int> pickupWithdrawn;  // the weapon's item id

    // ---- texts ----

    Signal<const std::string&, float> promptShown;  // for this many seconds; 0: until promptHidden
    Signal<> promptHidden;
    Signal<const std::string&, ChattingType> chatMessageAdded;  // the text can contain mark-up
    // A line for the chat with a setting's new value. It replaces the previous line of this kind.
    Signal<const std::string&> settingChanged;
    Signal<> menuRequested;

    // ---- the bomb ----

    // A marker for an object of the map: its type, the object, and whether it is shown.
    Signal<ObjectMarkType, engine::Ref<engine::SceneObject>, bool> objectMarkerCreated;
    Signal<ObjectMarkType, bool> objectMarkerToggled;
    Signal<bool> bombCarryingChanged;  // whether the local player carries the bomb
    Signal<float> bombTimerStarted;    // seconds until the explosion
    Signal<> bombTimerStopped;
    Signal<bool> canPlant, canDefuse;  // whether the local player can do so now
};

// Objects that have a marker on the screen.
enum class ObjectMarkType : int { None, BombSiteA, BombSiteB, DropedC4, PlacedC4, ObserverPlayerName };
