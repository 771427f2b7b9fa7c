// What a match announces to whoever shows it. The match, its players and their weapons know no HUD: they say
// what happens, and `client/hud/nhud_manager_bindings.cpp` lists what is shown then.
// Two questions go the other way.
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

    // None outside a match.
    engine::Ref<NHUDManager> hud;        // what shows it
    engine::Ref<TouchInput> touchInput;  // and what it tells back
    engine::Ref<CrossHairState> crossHair;
    std::function<bool()> needsCursor = [] { return false; };  // a menu or a table is open
    std::function<bool()> isChatClosing = [] {
        return false;
    };  // for something beside it: it is about to close

    // ---- the match and its rounds ----

    Signal<> initialised;                 // and who plays in it is known
    Signal<> worldEntered, left;          // its world
    Signal<bool> startCameraChanged;      // begins, or ends
    Signal<bool> shown;                   // whether there is anything of it to be seen
    Signal<bool> hudVisibilityChanged;    // whether its loading picture has gone
    Signal<float> roundCountdownStarted;  // and starts in so many seconds
    Signal<> roundCountdownEnded;         // for whom nothing counts down any more
    Signal<int, bool> roundEnded;         // who won, and whether the teams change sides
    Signal<int, int> playerJoined;        // his number and team
    Signal<> joinedInProgress;            // for one who comes into it late, or again

    // ---- the local player ----

    Signal<> localPlayerSpawned;                      // at a place to start from
    Signal<> observingStarted, nobodyToObserve;       // until then
    Signal<> viewedPlayerChanged;                     // he sees through others than before, or in a new life
    Signal<const std::string&, int> localPlayerDied;  // by whose hand, and with which weapon
    Signal<int, int, int> damageTaken;                // who, by how much, and by whom
    Signal<float> blinded;                            // for so many seconds
    Signal<int, float, engine::Handler<>> progressStarted;  // at what, for how long, and what follows
    Signal<> progressEnded;

    // ---- his weapons ----

    Signal<bool, int> crossHairVisibilityChanged;  // with or without a cross-hair, that weapon's
    Signal<bool> scopeVisibilityChanged;
    Signal<bool> hitConfirmed;  // and whether it was deadly
    Signal<> weaponSlotsChanged;
    Signal<int, int> weaponChanged;                    // who, and which
    Signal<std::function<bool()>, int> pickupOffered;  // how to take it, and which
    Signal<int> pickupWithdrawn;

    // ---- words ----

    Signal<const std::string&, float> promptShown;  // for so many seconds; 0: until it is withdrawn
    Signal<> promptHidden;
    Signal<const std::string&, ChattingType> chatMessageAdded;  // with its mark-up
    Signal<const std::string&> settingChanged;                  // a setting: only where it stands now counts
    Signal<> menuRequested;

    // ---- the bomb ----

    Signal<ObjectMarkType, engine::Ref<engine::SceneObject>, bool>
        objectMarkerCreated;  // on what, and whether shown
    Signal<ObjectMarkType, bool> objectMarkerToggled;
    Signal<bool> bombCarryingChanged;
    Signal<float> bombTimerStarted;  // for so many seconds
    Signal<> bombTimerStopped;
    Signal<bool> canPlant, canDefuse;
};

// Places that a match marks on the screen.
enum class ObjectMarkType : int { None, BombSiteA, BombSiteB, DropedC4, PlacedC4, ObserverPlayerName };
