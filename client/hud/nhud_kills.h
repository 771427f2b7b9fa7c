// What is told of kills: a mark for each of the player's own, and a line for everybody's.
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

class NHUDKillMarkShower : public NHUDBase {
public:
    // One to seven kills without dying, and what comes with them.
    enum eKillMarkType : int { None, KillMark_kill_1, KillMark_kill_7 = 7, KillMark_FirstKill, HeadShot };

    engine::Ref<engine::Sprite> KillMarkImage;
    engine::Ref<engine::Label> KillMarkText;
    engine::Ref<engine::Widget> KillMarkWidget;  // with a tween of its size and one of its alpha
    HAS_FIELDS(NHUDKillMarkShower)

    void OnKill(int _dieIndex, int _killIndex, int KillerWeaponIndex, int hitNode);
    void OnLateJoin();  // in a match that runs

    void OnInit() override;
    void AddPacketListner() override;

private:
    struct Mark {
        int type = None;
        float wait = 0;  // seconds for its text
        std::string text;
    };
    engine::Coroutine ShowKillMark();
    void ShowFirstKill(const Game3rdPlayer& killer, const std::string& victim);
    void ClearOwnMarks();
    void Add(int type, float wait = 0, std::string text = "");

    std::deque<Mark> _marks;  // the one on the screen is the first
    engine::CoroutineHandle _showMarker;
    engine::Ref<SoundObject> _voice;
    bool _hadFirstKill = false;  // one is told a match
};

// The marks of the match so far, the newest on the right.
class NHUDKillMarkSaver : public NHUDBase {
public:
    engine::Ref<engine::Grid> MarkshowerRoot;
    engine::Ref<engine::Sprite> OriginMarker;  // copied for each, with a tween of its size
    HAS_FIELDS(NHUDKillMarkSaver)

    void AddKillMark(const std::string& sprite);

    void OnInit() override;

private:
    using Mark = engine::Ref<engine::Sprite>;
    static constexpr std::size_t MaxShow = 12;

    void ShowMark(const Mark& mark, const std::string& sprite);
    engine::Coroutine MarkMover();

    std::deque<Mark> MarkList;  // the oldest first
    std::deque<std::string> waitList;
    engine::CoroutineHandle markMoveCo;
};

class NHUDKillMessageSlot : public engine::Component {
public:
    engine::Ref<engine::Label> KilledNameText, KillerNameText;
    engine::Ref<engine::Picture> GunImage;
    engine::Ref<engine::Widget> Plate;
    engine::Ref<engine::AlphaTween> AlphaTween,
        _textureAlphaTween;  // the line fades, a precious weapon blinks
    HAS_FIELDS(NHUDKillMessageSlot)

    void SetInfomation(const Game3rdPlayer* killer, const Game3rdPlayer& killed, int weaponIndex);
};

class NHUDKillMessage : public NHUDBase {
public:
    engine::Ref<engine::Grid> KillMessageRoot;
    engine::Ref<NHUDKillMessageSlot> OriginSlot;
    HAS_FIELDS(NHUDKillMessage)

    void OnMsgSCDie(int killedIdx, int WeaponIndex, int killerIdx);

    void OnInit() override;
    void AddPacketListner() override;

private:
    using Line = engine::Ref<NHUDKillMessageSlot>;
    static constexpr std::size_t MaxShow = 3;

    engine::Coroutine HideCheck();

    std::deque<Line> ShowList;  // the oldest first
    std::vector<Line> OffSlots;
    engine::CoroutineHandle HiderCoroutine;
};
