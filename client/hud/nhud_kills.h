// Shows kills: large medals and a row of icons for the player's own, and a kill feed of everybody's.
#pragma once

#include <deque>
#include <vector>

#include "client/hud/nhud_base.h"
#include "client/world/sound/sound_object.h"

namespace engine {
class AlphaTween;
class Grid;
class Label;
class Picture;
class ScaleTween;
class Sprite;
class Widget;
}  // namespace engine
class Game3rdPlayer;

// Shows a medal in the middle of the screen for each kill of the player, and for the first kill of the match.
class NHUDKillMarkShower : public NHUDBase {
public:
    // Medals 1 to 7 stand for the number of kills since the player last died. The first kill and head shots
    // have an additional medal.
    enum eKillMarkType : int { None, KillMark_kill_1, KillMark_kill_7 = 7, KillMark_FirstKill, HeadShot };

    engine::Ref<engine::Sprite> KillMarkImage;
    engine::Ref<engine::Label> KillMarkText;
    // Contains the picture and the text of the medal. Has a ScaleTween and an AlphaTween.
    engine::Ref<engine::Widget> KillMarkWidget;
    HAS_FIELDS(NHUDKillMarkShower)

    void OnKill(int victimIndex, int killerIndex, int weaponItemID, int hitBoxType);
    void OnLateJoin();  // the player has joined a running match

    void OnInit() override;
    void AddPacketListner() override;

private:
    struct Medal {
        int type = None;       // eKillMarkType
        float seconds = 0.6f;  // how long the medal shows after it has grown
        std::string text{};
    };
    engine::Coroutine ShowKillMark() { return ShowWaitingMedals(); }
    engine::Coroutine ShowWaitingMedals();
    void ShowMedalPicture(const Medal& medal);
    void ShowMedalText(const std::string& text);
    void PlayVoice(const Medal& medal);
    void AddOwnMedals(int killStreak, bool isHeadShot);
    void AnnounceIfFirstKill(const Game3rdPlayer& killer, const std::string& victimName);
    void ClearOwnMedals();
    void Add(const Medal& medal);
    void StartShowingMedals();

    std::deque<Medal> _medals;  // the first medal is on the screen, the others wait
    engine::CoroutineHandle _showMarker;
    engine::Ref<SoundObject> _voice;
    bool _hadFirstKill = false;  // whether the first kill of the match, or of the player's team, has happened
};

// A row with an icon for each of the player's kills in this match, the newest on the right.
class NHUDKillMarkSaver : public NHUDBase {
public:
    engine::Ref<engine::Grid> MarkshowerRoot;
    engine::Ref<engine::Sprite> OriginMarker;  // copied for each kill; has a ScaleTween
    HAS_FIELDS(NHUDKillMarkSaver)

    void AddKillMark(const std::string& sprite);

    void OnInit() override;

private:
    using Icon = engine::Ref<engine::Sprite>;
    static constexpr std::size_t MaxShow = 12;

    void ShowMark(const Icon& icon, const std::string& sprite);
    void ShowLater(const std::string& sprite);
    engine::Coroutine MarkMover() { return ShowWaitingKills(); }
    engine::Coroutine ShowWaitingKills();
    Icon RecycleOldestIcon();
    void MoveToEndOfRow(const Icon& icon);

    std::deque<Icon> MarkList;         // the oldest first
    std::deque<std::string> waitList;  // sprites of the kills that aren't shown yet
    engine::CoroutineHandle markMoveCo;
};

// A line of the kill feed: "killer, weapon, victim".
class NHUDKillMessageSlot : public engine::Component {
public:
    engine::Ref<engine::Label> KilledNameText, KillerNameText;
    engine::Ref<engine::Picture> GunImage;
    engine::Ref<engine::Widget> Plate;
    engine::Ref<engine::AlphaTween> AlphaTween;          // fades the line out
    engine::Ref<engine::AlphaTween> _textureAlphaTween;  // lets the picture of a premium weapon blink
    HAS_FIELDS(NHUDKillMessageSlot)

    // `causeOfDeath` is the item id of a weapon, or a value that stands for an accident.
    void Appear(const Game3rdPlayer* killer, const Game3rdPlayer& victim, int causeOfDeath);
    void SetInfomation(const Game3rdPlayer* killer, const Game3rdPlayer& victim, int causeOfDeath) {
        ShowKill(killer, victim, causeOfDeath);
    }

private:
    void ShowKill(const Game3rdPlayer* killer, const Game3rdPlayer& victim, int causeOfDeath);
    void ShowWeapon(int causeOfDeath);
    void ShowNames(const Game3rdPlayer* killer, const Game3rdPlayer& victim, bool isAccident);
    void SetPictureBlinking(bool isBlinking);
};

// The kill feed: the latest kills of all players.
class NHUDKillMessage : public NHUDBase {
public:
    engine::Ref<engine::Grid> KillMessageRoot;
    engine::Ref<NHUDKillMessageSlot> OriginSlot;
    HAS_FIELDS(NHUDKillMessage)

    void OnMsgSCDie(int victimIndex, int weaponItemID, int killerIndex);

    void OnInit() override;
    void AddPacketListner() override;

private:
    using Line = engine::Ref<NHUDKillMessageSlot>;
    static constexpr std::size_t MaxShow = 3;

    void AddKill(const Game3rdPlayer* killer, const Game3rdPlayer& victim, int causeOfDeath);
    Line TakeHiddenLine();
    void StartHidingOldLines();
    engine::Coroutine HideCheck() { return HideOldLines(); }
    engine::Coroutine HideOldLines();
    engine::Coroutine WaitUntilOldestLineExpires();

    std::deque<Line> ShowList;   // the visible lines, the oldest first
    std::vector<Line> OffSlots;  // hidden lines to use again
    engine::CoroutineHandle HiderCoroutine;
};
