// What a match announces to whoever shows it. The match, its players and their weapons know no HUD: they say
// what happens, and `client/hud/nhud_match_view.cpp` lists what is shown then.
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
struct ThumbInput;
enum class ChattingType : int;
enum class ObjectMarkType : int;

class MatchView : public engine::Object {
public:
    template <class... Args>
    using Signal = engine::Signal<Args...>;

    static MatchView& Now();

    // None outside a match.
    engine::Ref<NHUDManager> hud;    // what shows it
    engine::Ref<ThumbInput> thumbs;  // and what it tells back
    engine::Ref<CrossHairState> crossHair;
    std::function<bool()> needsPointer = [] { return false; };  // a menu or a table is open
    std::function<bool()> isChatLeft = [] { return false; };  // for something beside it: it is about to close

    // ---- the match and its rounds ----

    Signal<> begins;              // and who plays in it is known
    Signal<> entered, left;       // its world
    Signal<bool> firstCamera;     // begins, or ends
    Signal<bool> shown;           // whether there is anything of it to be seen
    Signal<bool> unveiled;        // whether its loading picture has gone
    Signal<float> roundReady;     // and starts in so many seconds
    Signal<> roundRuns;           // for whom nothing counts down any more
    Signal<int, bool> roundOver;  // who won, and whether the teams change sides
    Signal<int, int> playerIn;    // his number and team
    Signal<> goesOn;              // for one who comes into it late, or again

    // ---- the local player ----

    Signal<> appears;                             // at a place to start from
    Signal<> watches, watchesNobody;              // until then
    Signal<> eyesChanged;                         // he sees through others than before, or in a new life
    Signal<const std::string&, int> fell;         // by whose hand, and with which weapon
    Signal<int, int, int> hurt;                   // who, by how much, and by whom
    Signal<float> blinded;                        // for so many seconds
    Signal<int, float, engine::Handler<>> works;  // at what, for how long, and what follows
    Signal<> worksNoMore;

    // ---- his weapons ----

    Signal<bool, int> aims;  // with or without a cross-hair, that weapon's
    Signal<bool> looksThroughScope;
    Signal<bool> hits;  // and whether it was deadly
    Signal<> slotsChanged;
    Signal<int, int> tookWeapon;                       // who, and which
    Signal<std::function<bool()>, int> weaponOffered;  // how to take it, and which
    Signal<int> weaponWithdrawn;

    // ---- words ----

    Signal<const std::string&, float> prompted;  // for so many seconds; 0: until it is withdrawn
    Signal<> promptWithdrawn;
    Signal<const std::string&, ChattingType> said;  // with its mark-up
    Signal<const std::string&> adjusted;            // a setting: only where it stands now counts
    Signal<> menuWanted;

    // ---- the bomb ----

    Signal<ObjectMarkType, engine::Ref<engine::SceneObject>, bool> marksPlaced;  // on what, and whether shown
    Signal<ObjectMarkType, bool> marked;
    Signal<bool> carriesBomb;
    Signal<float> bombTicks;  // for so many seconds
    Signal<> bombQuiet;
    Signal<bool> canPlant, canDefuse;
};

// Places that a match marks on the screen.
enum class ObjectMarkType : int { None, BombSiteA, BombSiteB, DropedC4, PlacedC4, ObserverPlayerName };
