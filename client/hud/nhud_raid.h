// What only the raid shows. The raid itself calls these; none listens to the server.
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

class NHUDZombieScoreBoard : public NHUDBase {
public:
    engine::Ref<UILabelEx> _goalText;
    engine::Ref<engine::Label> _goalValueText, _timeValueText, _playerKillCount, _teamKillCount;
    HAS_FIELDS(NHUDZombieScoreBoard)

    void SetScore(int myScore, int teamScore);  // a negative one stays as it is
    void ResetGoalValues();
    void InitGoalUi(MapTool::eStageClearCondition clearCondition, int value);
    void UpdateGoalValueText(int currentValue);
    void SyncTimeLeft(int seconds);

    void OnInit() override;
    void OnUpdate() override;

private:
    double _gameTime = 0;  // when it ends, on the real-time clock
    bool _calcTime = false;
    int _targetKillCount = 0;
};

class NHUDZombieRankSlot : public engine::Component {
public:
    engine::Ref<engine::Label> _userRankText, _userNameText, _userSocre;
    engine::Ref<engine::SceneObject> _mySlotEffect;
    HAS_FIELDS(NHUDZombieRankSlot)

    void Show(const std::string& userName, int userScore, int userRank, bool isMe);
};

class NHUDZombieRank : public NHUDBase {
public:
    engine::Ref<engine::SceneObject> _slotRoot;  // has the slots
    HAS_FIELDS(NHUDZombieRank)

    void UpdateRank(const std::vector<engine::Ref<Game3rdPlayer>>& players);
    void OnInit() override;
};

class NHUDZombieTabBoard : public NHUDWindow {
public:
    engine::Ref<engine::Grid> _userSlotGrid;
    engine::Ref<NHUDWideMap> _minimap;
    HAS_FIELDS(NHUDZombieTabBoard)

    void UpdateScore(const std::vector<engine::Ref<Game3rdPlayer>>& players);
    void Show() override;
    void OnInit() override;
};

class NHUDZombieReviveMenu : public NHUDWindow, public PVE::ReviveMenu {
public:
    NHUDZombieReviveMenu() : NHUDWindow(Kind::Question) {}

    engine::Ref<engine::SceneObject> _revivePopupRoot, _reviveMessageRoot, _loadingRoot;
    engine::Ref<engine::Button> _reviveBtn, _exitBtn;
    engine::Ref<engine::Label> _popupCoinCountText, _coinCountext, _reviveCountDownText, _reviveMessageText;
    HAS_FIELDS(NHUDZombieReviveMenu)

    bool IsRevivePopupActive() const override;
    void ShowRevivePopup(float waitTime);  // seconds to decide
    void SyncTimeLeft(int seconds);
    void ShowReviveMessage(const std::string& userName);
    void HidePopups();
    bool AcceptsInput() const;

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
    void RequestRevival(PVE::RaidResapwnType type);
    void SetCoins(int count);
    void ShowMessage(const std::string& text, double seconds);
    void HideMessage();

    int _coinCount = 0;
    double _askedAt = 0, _waitTime = 0;  // since and until when, on the real-time clock …
    double _longest = 0;                 // … and until when at most
    bool _isPossiableRevive = false;     // he decides, and his time runs
    NHUDQuestion _question;              // whether he gives up
    engine::CoroutineHandle _hideWaitCoroutine;
};

class NHUDZombieStageInfo : public NHUDBase {
public:
    engine::Ref<engine::SceneObject> _messageBoxRoot;  // its tweens bring the message
    engine::Ref<UILabelEx> _titleText, _messageText;
    engine::Ref<engine::Sprite> _messageIcon;
    engine::Ref<engine::SceneObject> _backGround;
    engine::Ref<engine::Tween> _endTweener;
    HAS_FIELDS(NHUDZombieStageInfo)

    void ShowStageInfo(int titleStringID, int messageStringID, const std::string& iconName);
    void OnInit() override { Hide(); }

private:
    engine::Coroutine ShowAnimation();

    engine::CoroutineHandle _animationCoroutine;
};

class NHUDZombieHPinfo : public NHUDBase {  // a boss's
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

class NHUDToastMessage : public NHUDBase {  // what he has just picked up
public:
    struct ToastItemMessageSet {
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

    void ShowMessage(const std::string& st);
    void OnInit() override;
};
