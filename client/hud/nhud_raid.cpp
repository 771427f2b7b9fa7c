#include "client/hud/nhud_raid.h"

#include <algorithm>
#include <cmath>

#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/pve_user_viewer.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/data/tables/map_data_manager.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_tab_board.h"
#include "client/items/model/item_manager.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/ui/button.h"
#include "engine/ui/grid.h"
#include "engine/ui/progress_bar.h"
#include "engine/ui/tween.h"

using namespace engine;
using hud::Now, hud::SetActive, hud::SetText;
using PVE::RaidResapwnType;

FIELDS(NHUDZombieScoreBoard, NHUDBase, _goalText, _goalValueText, _timeValueText, _playerKillCount,
       _teamKillCount)
FIELDS(NHUDZombieRankSlot, void, _userRankText, _userNameText, _userSocre, _mySlotEffect)
FIELDS(NHUDZombieRank, NHUDBase, _slotRoot)
FIELDS(NHUDZombieTabBoard, NHUDWindow, _userSlotGrid, _minimap)
FIELDS(NHUDZombieReviveMenu, NHUDWindow, _revivePopupRoot, _reviveMessageRoot, _loadingRoot, _reviveBtn,
       _exitBtn, _popupCoinCountText, _coinCountext, _reviveCountDownText, _reviveMessageText)
FIELDS(NHUDZombieStageInfo, NHUDBase, _messageBoxRoot, _titleText, _messageText, _messageIcon, _backGround,
       _endTweener)
FIELDS(NHUDZombieHPinfo, NHUDBase, _hpBar, _zombieHPText, _zombieNameText, _thumbnailLoader)
FIELDS(NHUDToastMessage::ToastItemMessageSet, void, _itemType, _rootGO, _tween)
FIELDS(NHUDToastMessage, NHUDBase, _itemMessageSetList)
FIELDS(NHUDZombieMessage, NHUDBase, TextLable)
REGISTER_COMPONENT(NHUDZombieScoreBoard)
REGISTER_COMPONENT(NHUDZombieRankSlot)
REGISTER_COMPONENT(NHUDZombieRank)
REGISTER_COMPONENT(NHUDZombieTabBoard)
REGISTER_COMPONENT(NHUDZombieReviveMenu)
REGISTER_COMPONENT(NHUDZombieStageInfo)
REGISTER_COMPONENT(NHUDZombieHPinfo)
REGISTER_COMPONENT(NHUDToastMessage)
REGISTER_COMPONENT(NHUDZombieMessage)

// ---- kills, and what ends the stage ----

void NHUDZombieScoreBoard::OnInit() {
    Hide();
    ResetGoalValues();
}

void NHUDZombieScoreBoard::SetScore(int myScore, int teamScore) {
    if (myScore >= 0) SetText(_playerKillCount, std::to_string(myScore));
    if (teamScore < 0) return;
    SetText(_teamKillCount, std::to_string(teamScore));
    const auto team = _teamKillCount ? _teamKillCount->Owner().Parent() : nullptr;
    if (const auto* mode = hud::Mode(); mode && team)  // alone one would read the same number twice
        team->SetActive(mode->Get3rdPlayerDictionary().size() > 1);
}

void NHUDZombieScoreBoard::ResetGoalValues() {
    _calcTime = false;
    if (_goalText) _goalText->SetText("");
    for (const auto& text : {_goalValueText, _timeValueText}) SetText(text, ""), SetActive(text, false);
}

void NHUDZombieScoreBoard::InitGoalUi(MapTool::eStageClearCondition clearCondition, int value) {
    using enum MapTool::eStageClearCondition;
    if (clearCondition == outTime || clearCondition == limitTime) {
        _gameTime = Now() + value;
        _calcTime = true;
        OnUpdate();
    } else if (clearCondition == monsterKillCount) {
        constexpr int kKills = 101026;
        hud::SetStringID(_goalText, kKills);
        _targetKillCount = value;
        UpdateGoalValueText(0);
        SetActive(_goalValueText, true);
    }
}

void NHUDZombieScoreBoard::UpdateGoalValueText(int currentValue) {
    SetText(_goalValueText, Format("{0}/{1}", currentValue, _targetKillCount));
}

// What is told of it may come late, but never early.
void NHUDZombieScoreBoard::SyncTimeLeft(int seconds) { _gameTime = std::min(_gameTime, Now() + seconds); }

void NHUDZombieScoreBoard::OnUpdate() {
    if (_calcTime) hud::ShowTime(_timeValueText, _gameTime - Now());
}

// ---- who leads ----

void NHUDZombieRankSlot::Show(const std::string& userName, int userScore, int userRank, bool isMe) {
    SetText(_userNameText, userName);
    SetText(_userSocre, Format("{0:N0}", userScore));
    SetText(_userRankText, std::to_string(userRank));
    SetActive(_mySlotEffect, isMe);
}

void NHUDZombieRank::OnInit() { Hide(); }

void NHUDZombieRank::UpdateRank(const std::vector<Ref<Game3rdPlayer>>& players) {
    const auto slots = _slotRoot ? _slotRoot->FindAllInDescendants<NHUDZombieRankSlot>()
                                 : std::vector<Ref<NHUDZombieRankSlot>>();
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const auto player = i < players.size() ? players[i] : nullptr;
        SetActive(slots[i], bool(player));
        if (!player) continue;
        slots[i]->Show(player->strUserName, player->replicationData._score, static_cast<int>(i) + 1,
                       player == hud::My3rdPlayer());
        constexpr Colour kFallen{1, 0.35f, 0.3f, 1};
        hud::SetColour(slots[i]->_userNameText, player->IsDead ? kFallen : hud::kWhite);
    }
}

void NHUDZombieTabBoard::OnInit() {
    Hide();
    if (!hud::IsMode(ModeIndex_AIRaid)) return;
    using enum QivInputCommand;
    QivInputManager::RegKeyEvent(StatusBoard, ButtonState::DOWN, {this, &NHUDZombieTabBoard::ShowOnKeyPress});
    QivInputManager::RegKeyEvent(StatusBoard, ButtonState::UP, {this, &NHUDZombieTabBoard::Hide});
}

void NHUDZombieTabBoard::Show() {
    if (_minimap) _minimap->OnUpdate();
    NHUDWindow::Show();
}

void NHUDZombieTabBoard::UpdateScore(const std::vector<Ref<Game3rdPlayer>>& players) {
    if (!_userSlotGrid) return;
    const auto slots = _userSlotGrid->Owner().FindAllInDescendants<NHUDTabPlayerSlot>();
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const auto player = i < players.size() ? players[i] : nullptr;
        SetActive(slots[i], bool(player));
        if (player) slots[i]->UpdateTabUIScore(*player);
    }
}

// ---- a coin for another life ----

void NHUDZombieReviveMenu::OnInit() {
    Hide();
    for (const auto& part : {_revivePopupRoot, _reviveMessageRoot, _loadingRoot}) SetActive(part, false);
    if (_reviveBtn) _reviveBtn->onClick.Add({this, &NHUDZombieReviveMenu::OnClickReviveBtn});
    if (_exitBtn) _exitBtn->onClick.Add({this, &NHUDZombieReviveMenu::OnClickExitBtn});
    SetCoins(ItemManager::Instance().GetFixedItemCountByIdx(static_cast<int>(eFixedItem::Revival_coin)));
}

void NHUDZombieReviveMenu::SetCoins(int count) {
    _coinCount = count;
    for (const auto& text : {_coinCountext, _popupCoinCountText}) SetText(text, Format("X {0:N0}", count));
}

bool NHUDZombieReviveMenu::IsRevivePopupActive() const {
    return _revivePopupRoot && _revivePopupRoot->IsActive();
}

void NHUDZombieReviveMenu::ShowRevivePopup(float waitTime) {
    constexpr double kReads = 5;
    if (waitTime == 0) return;
    if (_coinCount <= 0) return ShowMessage(FormatRevivalCoins(0), kReads);
    BringToFront();
    _askedAt = Now();
    _waitTime = _longest = _askedAt + waitTime;
    _isPossiableRevive = true;
    SetActive(_revivePopupRoot, true);
    OnUpdate();
}

// As with the stage's time: late, but never early.
void NHUDZombieReviveMenu::SyncTimeLeft(int seconds) { _waitTime = std::min(_waitTime, Now() + seconds); }

// Who hasn't decided at the end has given up.
void NHUDZombieReviveMenu::OnUpdate() {
    if (!_isPossiableRevive) return;
    const int left = static_cast<int>(std::ceil(_waitTime - Now()));
    _isPossiableRevive = left >= 0;
    SetText(_reviveCountDownText, left >= 0 ? Format(UILabelEx::GetString(100011), left) : "0");
    auto* const raid = left < 0 ? PVE::PVEMode::Current() : nullptr;
    if (!raid) return;
    raid->GiveUpRevival();
    raid->RequestPlayerRevival(RaidResapwnType::eGameOver, {});
}

// It spends a coin: who still shoots, or reaches for the chat, as the question comes hasn't seen it.
bool NHUDZombieReviveMenu::AcceptsInput() const {
    constexpr double kNotices = 1;
    return IsRevivePopupActive() && Now() > _askedAt + kNotices;
}

void NHUDZombieReviveMenu::OnFrame() {
    const Controls& controls = Controls::Instance();
    const bool isWanted = controls.Pressed(keys::Return) || controls.Pressed('h');
    if (isWanted && !NHUDManager::instance()->IsInputBlocked()) OnClickReviveBtn();
}

void NHUDZombieReviveMenu::OnClickReviveBtn() {
    if (!AcceptsInput() || !_isPossiableRevive || _coinCount <= 0) return;
    SetActive(_loadingRoot, true);
    _isPossiableRevive = false;
    RequestRevival(RaidResapwnType::eCashCoin);
}

void NHUDZombieReviveMenu::OnClickExitBtn() {
    constexpr int kGiveUp = 110677;
    _question.Ask(kGiveUp, {this, [this] { RequestRevival(RaidResapwnType::eGameOver); }}, {});
}

// A refused revival can be tried again while there is time.
void NHUDZombieReviveMenu::RequestRevival(RaidResapwnType type) {
    auto* const raid = PVE::PVEMode::Current();
    if (!raid) return;
    const auto answered = [this, type](eReturnType result, int, int coins) {
        SetActive(_loadingRoot, false);
        _isPossiableRevive = result != 0;
        if (_isPossiableRevive) return;
        if (type == RaidResapwnType::eCashCoin) {
            SetCoins(coins);
            ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Revival_coin), coins);
        }
        HidePopups();
    };
    raid->RequestPlayerRevival(type, {this, answered});
}

void NHUDZombieReviveMenu::HidePopups() {
    _question.Withdraw();
    _isPossiableRevive = false;
    SetActive(_reviveMessageRoot, false);
    SetActive(_revivePopupRoot, false);
}

// While nobody stood a siege may have left him less time.
void NHUDZombieReviveMenu::ShowReviveMessage(const std::string& userName) {
    _waitTime = _longest;
    constexpr double REVIVE_MESSAGE_WAIT_TIME = 2;
    ShowMessage(Format(UILabelEx::GetString(101030), userName), REVIVE_MESSAGE_WAIT_TIME);
}

void NHUDZombieReviveMenu::ShowMessage(const std::string& text, double seconds) {
    if (!_reviveMessageRoot || _reviveMessageRoot->IsLocallyActive()) return;
    SetText(_reviveMessageText, text);
    SetActive(_reviveMessageRoot, true);
    _hideWaitCoroutine = CallLater(seconds, {this, &NHUDZombieReviveMenu::HideMessage});
}

void NHUDZombieReviveMenu::HideMessage() { SetActive(_reviveMessageRoot, false); }

// ---- the stage ----

void NHUDZombieStageInfo::ShowStageInfo(int titleStringID, int messageStringID, const std::string& iconName) {
    SetActive(_messageIcon, !IsBlank(iconName));
    if (_messageIcon) _messageIcon->name = iconName;
    Show();
    hud::SetStringID(_titleText, titleStringID);
    hud::SetStringID(_messageText, messageStringID);
    _animationCoroutine.Stop();
    _animationCoroutine = RunCoroutine(ShowAnimation());
}

Coroutine NHUDZombieStageInfo::ShowAnimation() {
    constexpr double MESSAGE_SHOW_TIME = 1;
    SetActive(_backGround, true);
    float longest = 0;
    if (_messageBoxRoot)
        for (const auto& tween : _messageBoxRoot->FindAllInDescendants<Tween>()) {
            tween->Restart();
            longest = std::max(longest, tween->delay + tween->duration);
        }
    co_await Seconds(longest + MESSAGE_SHOW_TIME);
    if (_endTweener) _endTweener->Restart();
    co_await Seconds(_endTweener ? _endTweener->duration : 0);
    SetActive(_backGround, false);
    if (_endTweener) _endTweener->Restart(false);
    Hide();
}

// ---- the boss ----

void NHUDZombieHPinfo::ShowHPBar(const std::string& thumbnailName, int nameStringID, int maxHp, int curHp) {
    Show();
    if (_thumbnailLoader) _thumbnailLoader->SetTextureInBundle(thumbnailName);
    hud::SetStringID(_zombieNameText, nameStringID);
    SetHP(maxHp, curHp);
}

void NHUDZombieHPinfo::SetHP(int maxHp, int curHp) {
    SetText(_zombieHPText, Format("{0}/{1}", std::max(curHp, 0), maxHp));
    if (_hpBar)
        _hpBar->value = curHp > 0 && maxHp > 0 ? static_cast<float>(curHp) / static_cast<float>(maxHp) : 0;
}

// ---- finds ----

void NHUDToastMessage::ShowMessage(ItemFuncType itemType) {
    for (const auto& set : _itemMessageSetList) {
        SetActive(set._rootGO, set._itemType == itemType);
        if (set._tween && set._itemType == itemType) set._tween->Restart();
    }
    Show();
}

void NHUDZombieMessage::OnInit() {
    SetActive(TextLable, false);
    Hide();
}

void NHUDZombieMessage::ShowMessage(const std::string& st) {
    SetText(TextLable, st);
    SetActive(TextLable, true);
    Show();
}
