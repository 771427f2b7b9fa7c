// The elements of the HUD that only raids against monsters have. They show what PVE::RaidEvents announces,
// and don't listen to the server themselves.
#pragma once

#include <cstdint>
#include <vector>

#include "client/ai/raid/raid_events.h"
#include "client/hud/nhud_question.h"
#include "client/hud/nhud_window.h"

namespace engine {
class Button;
class Grid;
class Label;
class ProgressBar;
class Sprite;
class Tween;
}  // namespace engine
class NHUDTabPlayerSlot;
class NHUDWideMap;
class UILabelEx;
class UITextureLoader;

namespace PVE {
enum class RaidResapwnType : std::uint8_t;
}

// The goal of the current stage, the time left, and the kills of the player and the team.
class NHUDZombieScoreBoard : public NHUDBase {
public:
    engine::Ref<UILabelEx> _goalText;
    engine::Ref<engine::Label> _goalValueText, _timeValueText, _playerKillCount, _teamKillCount;
    HAS_FIELDS(NHUDZombieScoreBoard)

    void SetScore(int myScore, int teamScore);  // a negative number leaves that score as it is
    void ResetGoalValues();
    void InitGoalUi(MapTool::eStageClearCondition clearCondition, int value);
    void UpdateGoalValueText(int currentValue);
    void SyncTimeLeft(int seconds);

    void OnInit() override;
    void OnUpdate() override;

private:
    void ShowTimeGoal(int seconds);
    void ShowKillGoal(int monsterCount);

    double _gameTime = 0;    // when the stage ends, on the real-time clock
    bool _calcTime = false;  // whether the stage has a time limit
    int _targetKillCount = 0;
};

class NHUDZombieRankSlot : public engine::Component {
public:
    engine::Ref<engine::Label> _userRankText, _userNameText, _userSocre;
    engine::Ref<engine::SceneObject> _mySlotEffect;
    HAS_FIELDS(NHUDZombieRankSlot)

    void Show(const std::string& userName, int userScore, int userRank, bool isMe);
};

// The ranking of the players, at the side of the screen.
class NHUDZombieRank : public NHUDBase {
public:
    engine::Ref<engine::SceneObject> _slotRoot;  // contains the NHUDZombieRankSlots
    HAS_FIELDS(NHUDZombieRank)

    void UpdateRank(const std::vector<engine::Ref<Game3rdPlayer>>& players) { ShowRanking(players); }
    void OnInit() override;

private:
    void ShowRanking(const std::vector<engine::Ref<Game3rdPlayer>>& playersByRank);
};

// The list of all players with their scores, which shows together with the large map.
class NHUDZombieTabBoard : public NHUDWindow {
public:
    engine::Ref<engine::Grid> _userSlotGrid;
    engine::Ref<NHUDWideMap> _minimap;
    HAS_FIELDS(NHUDZombieTabBoard)

    void UpdateScore(const std::vector<engine::Ref<Game3rdPlayer>>& players);
    void Show() override;
    void OnInit() override;
};

// Asks a player who has died whether they spend a coin to revive. Without an answer in time, they give up.
class NHUDZombieReviveMenu : public NHUDWindow, public PVE::ReviveMenu {
public:
    NHUDZombieReviveMenu() : NHUDWindow(Kind::Question) {}

    engine::Ref<engine::SceneObject> _revivePopupRoot, _reviveMessageRoot, _loadingRoot;
    engine::Ref<engine::Button> _reviveBtn, _exitBtn;
    engine::Ref<engine::Label> _popupCoinCountText, _coinCountext, _reviveCountDownText, _reviveMessageText;
    HAS_FIELDS(NHUDZombieReviveMenu)

    bool IsRevivePopupActive() const override;
    void ShowRevivePopup(float secondsToAnswer);
    void SyncTimeLeft(int seconds);
    void ShowReviveMessage(const std::string& userName);  // another player has revived
    void HidePopups();
    bool AcceptsInput() const;  // false for a moment after the question appears

    void OnInit() override;
    void OnUpdate() override;
    void ExitWorld() override { _hideWaitCoroutine.Stop(); }
    bool IsOpen() const override { return IsRevivePopupActive(); }
    void Close() override { HidePopups(); }
    void OnBack() override {}
    bool CapturesKeys() const override { return AcceptsInput(); }

private:
    void OnFrame() override;
    void OnClickReviveBtn();
    void OnClickExitBtn();
    void StartWaitingForAnswer(float seconds);
    bool CanAnswer() const { return _isPossiableRevive; }
    int SecondsLeftToAnswer() const;
    void DeclineRevival();
    void RequestRevival(PVE::RaidResapwnType type);
    void OnRevivalAnswer(PVE::RaidResapwnType type, bool isAccepted, int coinsLeft);
    void SetCoins(int count);
    void ShowMessage(const std::string& text, double seconds);
    void HideMessage();

    int _coinCount = 0;
    // Times on the real-time clock:
    double _questionTime = 0;      // when the question appeared; input is ignored for a moment after it
    double _waitTime = 0;          // until when the player can answer; the server can shorten it
    double _originalDeadline = 0;  // the first value of _waitTime, which applies again when a player revives
    bool _isPossiableRevive = false;  // whether the player can answer now
    NHUDQuestion _question;           // whether the player really wants to give up
    engine::CoroutineHandle _hideWaitCoroutine;
};

// Announces a new stage.
class NHUDZombieStageInfo : public NHUDBase {
public:
    engine::Ref<engine::SceneObject> _messageBoxRoot;  // contains the tweens that let the message appear
    engine::Ref<UILabelEx> _titleText, _messageText;
    engine::Ref<engine::Sprite> _messageIcon;
    engine::Ref<engine::SceneObject> _backGround;
    engine::Ref<engine::Tween> _endTweener;
    HAS_FIELDS(NHUDZombieStageInfo)

    void ShowStageInfo(int titleStringID, int messageStringID, const std::string& iconSprite);
    void OnInit() override { Hide(); }

private:
    engine::Coroutine ShowAnimation() { return PlayAnnouncement(); }
    engine::Coroutine PlayAnnouncement();
    void RestartAnimation();
    float StartAppearing();
    void MakeOpaqueAgain();

    engine::CoroutineHandle _animationCoroutine;
};

class NHUDZombieHPinfo : public NHUDBase {  // name and health of a boss monster
public:
    engine::Ref<engine::ProgressBar> _hpBar;
    engine::Ref<engine::Label> _zombieHPText;
    engine::Ref<UILabelEx> _zombieNameText;
    engine::Ref<UITextureLoader> _thumbnailLoader;
    HAS_FIELDS(NHUDZombieHPinfo)

    void ShowHPBar(const std::string& thumbnailName, int nameStringID, int maxHp, int curHp);
    void SetHP(int maxHp, int curHp);
    void OnInit() override { Hide(); }
};

// Shows which item the player has just picked up.
class NHUDToastMessage : public NHUDBase {
public:
    struct ToastItemMessageSet {  // the message for one kind of item
        ItemFuncType _itemType{};
        engine::Ref<engine::SceneObject> _rootGO;
        engine::Ref<engine::Tween> _tween;
        HAS_FIELDS(ToastItemMessageSet)
    };
    std::vector<ToastItemMessageSet> _itemMessageSetList;
    HAS_FIELDS(NHUDToastMessage)

    void ShowMessage(ItemFuncType itemType);
    void OnInit() override { Hide(); }
};

class NHUDZombieMessage : public NHUDBase {
public:
    engine::Ref<engine::Label> TextLable;
    HAS_FIELDS(NHUDZombieMessage)

    void ShowMessage(const std::string& message);
    void OnInit() override;
};
