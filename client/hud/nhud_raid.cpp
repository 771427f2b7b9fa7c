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

namespace {

constexpr int kMonstersDefeated = 101026;
constexpr int kReviveCountdown = 100011;  // "Revive? {0} s"
constexpr int kPlayerRevived = 101030;    // "{0} is back on their feet."
constexpr int kGiveUpQuestion = 110677;

constexpr int kRevivalCoin = static_cast<int>(eFixedItem::Revival_coin);

}  // namespace

// ---- kills and the goal of the stage ----

void NHUDZombieScoreBoard::OnInit() {
    Hide();
    ResetGoalValues();
}

// Shows the player's kills and the team's. A negative number leaves that score as it is.
void NHUDZombieScoreBoard::SetScore(int myScore, int teamScore) {
    if (myScore >= 0) SetText(_playerKillCount, std::to_string(myScore));
    if (teamScore < 0) return;
    SetText(_teamKillCount, std::to_string(teamScore));
    const auto teamPanel = _teamKillCount ? _teamKillCount->Owner().Parent() : nullptr;
    if (!hud::Mode() || !teamPanel) return;
    const bool hasTeammates = hud::Players().size() > 1;
    teamPanel->SetActive(hasTeammates);  // otherwise both numbers would be the same
}

void NHUDZombieScoreBoard::ResetGoalValues() {
    _calcTime = false;
    if (_goalText) _goalText->SetText("");
    for (const auto& label : {_goalValueText, _timeValueText}) {
        SetText(label, "");
        SetActive(label, false);
    }
}

// Shows the goal of a raid's stage: a time that the players have to survive or must not exceed, or the number
// of monsters that they have to kill.
void NHUDZombieScoreBoard::InitGoalUi(MapTool::eStageClearCondition clearCondition, int value) {
    using enum MapTool::eStageClearCondition;
    const bool mustSurvive = clearCondition == outTime;
    const bool hasTimeLimit = clearCondition == limitTime;
    if (mustSurvive || hasTimeLimit)
        ShowTimeGoal(value);
    else if (clearCondition == monsterKillCount)
        ShowKillGoal(value);
}

void NHUDZombieScoreBoard::ShowTimeGoal(int seconds) {
    _gameTime = Now() + seconds;
    _calcTime = true;
    OnUpdate();  // shows the time left at once
}

void NHUDZombieScoreBoard::ShowKillGoal(int monsterCount) {
    hud::SetStringID(_goalText, kMonstersDefeated);
    _targetKillCount = monsterCount;
    UpdateGoalValueText(0);
    SetActive(_goalValueText, true);
}

void NHUDZombieScoreBoard::UpdateGoalValueText(int currentValue) {
    SetText(_goalValueText, Format("{0}/{1}", currentValue, _targetKillCount));
}

// The server sends the time left in the stage. A message that was delayed on its way would move the end of
// the stage to a later time, so only earlier ends are accepted.
void NHUDZombieScoreBoard::SyncTimeLeft(int seconds) { _gameTime = std::min(_gameTime, Now() + seconds); }

void NHUDZombieScoreBoard::OnUpdate() {
    if (_calcTime) hud::ShowTime(_timeValueText, _gameTime - Now());
}

// ---- ranking ----

void NHUDZombieRankSlot::Show(const std::string& userName, int userScore, int userRank, bool isMe) {
    SetText(_userNameText, userName);
    SetText(_userSocre, Format("{0:N0}", userScore));
    SetText(_userRankText, std::to_string(userRank));
    SetActive(_mySlotEffect, isMe);
}

void NHUDZombieRank::OnInit() { Hide(); }

// Shows the players of the raid, the best first. The names of dead players are red.
void NHUDZombieRank::ShowRanking(const std::vector<Ref<Game3rdPlayer>>& playersByRank) {
    constexpr Colour kDeadRed{1, 0.35f, 0.3f, 1};
    if (!_slotRoot) return;
    const auto slots = _slotRoot->FindAllInDescendants<NHUDZombieRankSlot>();
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const auto player = i < playersByRank.size() ? playersByRank[i] : nullptr;
        SetActive(slots[i], bool(player));
        if (!player) continue;
        const int rank = static_cast<int>(i) + 1;
        const bool isLocalPlayer = player == hud::MyCharacter();
        slots[i]->Show(player->strUserName, player->replicationData._score, rank, isLocalPlayer);
        hud::SetColour(slots[i]->_userNameText, player->IsDead ? kDeadRed : hud::kWhite);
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

// Shows the players of the raid in the given order, one in each row. Hides the rows that are left over.
void NHUDZombieTabBoard::UpdateScore(const std::vector<Ref<Game3rdPlayer>>& players) {
    if (!_userSlotGrid) return;
    const auto slots = _userSlotGrid->Owner().FindAllInDescendants<NHUDTabPlayerSlot>();
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const auto player = i < players.size() ? players[i] : nullptr;
        SetActive(slots[i], bool(player));
        if (player) slots[i]->UpdateTabUIScore(*player);
    }
}

// ---- reviving for a coin ----

void NHUDZombieReviveMenu::OnInit() {
    Hide();
    for (const auto& panel : {_revivePopupRoot, _reviveMessageRoot, _loadingRoot}) SetActive(panel, false);
    if (_reviveBtn) _reviveBtn->onClick.Add({this, &NHUDZombieReviveMenu::OnClickReviveBtn});
    if (_exitBtn) _exitBtn->onClick.Add({this, &NHUDZombieReviveMenu::OnClickExitBtn});
    SetCoins(ItemManager::Instance().GetFixedItemCountByIdx(kRevivalCoin));
}

void NHUDZombieReviveMenu::SetCoins(int count) {
    _coinCount = count;
    for (const auto& label : {_coinCountext, _popupCoinCountText}) SetText(label, Format("X {0:N0}", count));
}

bool NHUDZombieReviveMenu::IsRevivePopupActive() const {
    return _revivePopupRoot && _revivePopupRoot->IsActive();
}

// Asks a player who has died in a raid whether to revive for a coin. A player without coins only sees a
// message.
void NHUDZombieReviveMenu::ShowRevivePopup(float secondsToAnswer) {
    constexpr double kMessageSeconds = 5;
    const bool hasTimeToAnswer = secondsToAnswer != 0;
    if (!hasTimeToAnswer) return;
    if (_coinCount <= 0) return ShowMessage(FormatRevivalCoins(0), kMessageSeconds);
    BringToFront();
    StartWaitingForAnswer(secondsToAnswer);
    SetActive(_revivePopupRoot, true);
    OnUpdate();  // shows the seconds left at once
}

// The server can shorten the time to answer. When another player revives, the original deadline applies
// again.
void NHUDZombieReviveMenu::StartWaitingForAnswer(float seconds) {
    _questionTime = Now();
    _originalDeadline = _questionTime + seconds;
    _waitTime = _originalDeadline;  // the present deadline
    _isPossiableRevive = true;      // the player can answer now
}

// The server sends the time left to decide. A message that was delayed on its way would extend that time, so
// only earlier deadlines are accepted.
void NHUDZombieReviveMenu::SyncTimeLeft(int seconds) { _waitTime = std::min(_waitTime, Now() + seconds); }

// Rounds up, so the result stays 0 for a whole second after the deadline, and is negative after that.
int NHUDZombieReviveMenu::SecondsLeftToAnswer() const {
    return static_cast<int>(std::ceil(_waitTime - Now()));
}

// Counts down the seconds that a dead player has left to accept a revival. The countdown shows its last
// number, 0, for a second like all others. A player who hasn't answered by then declines the revival.
void NHUDZombieReviveMenu::OnUpdate() {
    if (!CanAnswer()) return;
    const int secondsLeft = SecondsLeftToAnswer();
    if (secondsLeft >= 0) {
        SetText(_reviveCountDownText, Format(UILabelEx::GetString(kReviveCountdown), secondsLeft));
    } else {
        SetText(_reviveCountDownText, "0");
        DeclineRevival();
    }
}

// Closes the question, lets the camera follow the players who are still alive, and tells the server.
void NHUDZombieReviveMenu::DeclineRevival() {
    _isPossiableRevive = false;
    auto* const raid = PVE::PVEMode::Current();
    if (!raid) return;
    raid->GiveUpRevival();
    raid->RequestPlayerRevival(RaidResapwnType::eGameOver, {});
}

// Reviving costs a coin. A player who is still shooting or opening the chat when the question appears could
// press the key by accident, so input counts only after a second.
bool NHUDZombieReviveMenu::AcceptsInput() const {
    constexpr double kSecondsToNotice = 1;
    return IsRevivePopupActive() && Now() > _questionTime + kSecondsToNotice;
}

void NHUDZombieReviveMenu::OnFrame() {
    const Controls& controls = Controls::Instance();
    const bool isReviveKeyPressed = controls.WasPressed(keys::Return) || controls.WasPressed('h');
    if (isReviveKeyPressed && !NHUDManager::instance()->IsInputBlocked()) OnClickReviveBtn();
}

void NHUDZombieReviveMenu::OnClickReviveBtn() {
    if (!AcceptsInput() || !CanAnswer() || _coinCount <= 0) return;
    SetActive(_loadingRoot, true);
    _isPossiableRevive = false;
    RequestRevival(RaidResapwnType::eCashCoin);
}

void NHUDZombieReviveMenu::OnClickExitBtn() {
    _question.Ask(kGiveUpQuestion, {this, [this] { RequestRevival(RaidResapwnType::eGameOver); }}, {});
}

// Asks the server to revive the player for a coin. With eGameOver, tells the server that the player gives up.
void NHUDZombieReviveMenu::RequestRevival(RaidResapwnType type) {
    auto* const raid = PVE::PVEMode::Current();
    if (!raid) return;
    const auto onAnswer = [this, type](eReturnType result, int, int coinsLeft) {
        OnRevivalAnswer(type, result == 0, coinsLeft);
    };
    raid->RequestPlayerRevival(type, {this, onAnswer});
}

// If the server refuses, the player can try again until the time is over.
void NHUDZombieReviveMenu::OnRevivalAnswer(RaidResapwnType type, bool isAccepted, int coinsLeft) {
    SetActive(_loadingRoot, false);
    _isPossiableRevive = !isAccepted;
    if (!isAccepted) return;
    if (type == RaidResapwnType::eCashCoin) {
        SetCoins(coinsLeft);
        ItemManager::Instance().SetFixedItemCountByIdx(kRevivalCoin, coinsLeft);
    }
    HidePopups();
}

void NHUDZombieReviveMenu::HidePopups() {
    _question.Withdraw();
    _isPossiableRevive = false;
    SetActive(_reviveMessageRoot, false);
    SetActive(_revivePopupRoot, false);
}

// Announces that another player has revived. The raid then goes on, so the local player has the full time to
// decide again; the server shortens it while no player is alive.
void NHUDZombieReviveMenu::ShowReviveMessage(const std::string& userName) {
    constexpr double REVIVE_MESSAGE_WAIT_TIME = 2;
    _waitTime = _originalDeadline;  // the present deadline
    ShowMessage(Format(UILabelEx::GetString(kPlayerRevived), userName), REVIVE_MESSAGE_WAIT_TIME);
}

void NHUDZombieReviveMenu::ShowMessage(const std::string& text, double seconds) {
    if (!_reviveMessageRoot || _reviveMessageRoot->IsLocallyActive()) return;
    SetText(_reviveMessageText, text);
    SetActive(_reviveMessageRoot, true);
    _hideWaitCoroutine = CallLater(seconds, {this, &NHUDZombieReviveMenu::HideMessage});
}

void NHUDZombieReviveMenu::HideMessage() { SetActive(_reviveMessageRoot, false); }

// ---- announcement of a stage ----

// Announces a stage of the raid. The icon is optional. An announcement that still shows is replaced.
void NHUDZombieStageInfo::ShowStageInfo(int titleStringID, int messageStringID,
                                        const std::string& iconSprite) {
    SetActive(_messageIcon, !IsBlank(iconSprite));
    hud::SetSpriteImage(_messageIcon, iconSprite);
    Show();
    hud::SetStringID(_titleText, titleStringID);
    hud::SetStringID(_messageText, messageStringID);
    RestartAnimation();
}

void NHUDZombieStageInfo::RestartAnimation() {
    _animationCoroutine.Stop();
    _animationCoroutine = RunCoroutine(ShowAnimation());
}

// Starts the tweens that let the message appear. Returns how many seconds the tweens take.
float NHUDZombieStageInfo::StartAppearing() {
    float seconds = 0;
    if (!_messageBoxRoot) return seconds;
    for (const auto& tween : _messageBoxRoot->FindAllInDescendants<Tween>()) {
        tween->Restart();
        seconds = std::max(seconds, tween->delay + tween->duration);
    }
    return seconds;
}

// Lets the announcement of a stage appear, shows it for a moment, and fades it out.
Coroutine NHUDZombieStageInfo::PlayAnnouncement() {
    constexpr double MESSAGE_SHOW_TIME = 1;
    SetActive(_backGround, true);
    const float appearSeconds = StartAppearing();
    co_await Seconds(appearSeconds + MESSAGE_SHOW_TIME);
    co_await Seconds(hud::PlayTween(_endTweener));
    SetActive(_backGround, false);
    MakeOpaqueAgain();
    Hide();
}

// Plays the fade-out backwards, because otherwise the next announcement would be transparent.
void NHUDZombieStageInfo::MakeOpaqueAgain() {
    if (_endTweener) _endTweener->Restart(/*forward=*/false);
}

// ---- boss monsters ----

void NHUDZombieHPinfo::ShowHPBar(const std::string& thumbnailName, int nameStringID, int maxHp, int curHp) {
    Show();
    if (_thumbnailLoader) _thumbnailLoader->SetTextureInBundle(thumbnailName);
    hud::SetStringID(_zombieNameText, nameStringID);
    SetHP(maxHp, curHp);
}

void NHUDZombieHPinfo::SetHP(int maxHp, int curHp) {
    SetText(_zombieHPText, Format("{0}/{1}", std::max(curHp, 0), maxHp));
    const bool hasHealth = curHp > 0 && maxHp > 0;
    if (_hpBar) _hpBar->value = hasHealth ? static_cast<float>(curHp) / static_cast<float>(maxHp) : 0;
}

// ---- messages ----

// Shows the message for this kind of item, and hides the messages for other kinds.
void NHUDToastMessage::ShowMessage(ItemFuncType itemType) {
    for (const auto& message : _itemMessageSetList) {
        const bool isShown = message._itemType == itemType;
        SetActive(message._rootGO, isShown);
        if (message._tween && isShown) message._tween->Restart();
    }
    Show();
}

void NHUDZombieMessage::OnInit() {
    SetActive(TextLable, false);
    Hide();
}

void NHUDZombieMessage::ShowMessage(const std::string& message) {
    SetText(TextLable, message);
    SetActive(TextLable, true);
    Show();
}
