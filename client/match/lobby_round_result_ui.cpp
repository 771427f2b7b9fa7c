#include "client/match/lobby_round_result_ui.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "client/items/events/level_up_popup.h"
#include "client/items/events/lobby_event_manager.h"
#include "client/items/events/notification_manager.h"
#include "client/items/events/reward_manager.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/lobby/rooms/game_room_setting.h"
#include "client/lobby/rooms/match_finder.h"
#include "client/login/my_info.h"
#include "client/match/game_mode.h"
#include "client/match/last_match.h"
#include "client/net/manager.h"
#include "client/net/protocol/round_protocol.h"
#include "client/net/push_handlers.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;

FIELDS(LobbyRoundResultProp, void, NameLable, ClanName, KDALable, GoldLable, ExpLable, RankLable, ScoreLabel,
       BestPlayerMark, AceMark, levelUpMark, vipBonusSpriteRoot, buffExp, buffGold, vipMark, _RankUi)
REGISTER_COMPONENT(LobbyRoundResultProp)
REGISTER_COMPONENT(TDResultViewer)
REGISTER_COMPONENT(DMResultViewer)
REGISTER_COMPONENT(AiRaidResultViewer)
FIELDS(LobbyRoundResultUI, void, _uiRoot, ExitGameReasonErrorPopup, LoadingUI, OkButton, ButtonLoading,
       notificationManager, STATIC_WAITTIME_FORDISPOSE)
METHODS(LobbyRoundResultUI, BackToLobby, OnClick_ExitGameReasonError)
REGISTER_COMPONENT(LobbyRoundResultUI)

namespace {

constexpr int kDraw = 110607, kVictory = 110608, kDefeat = 110609;
constexpr int kMissionFailed = 101154, kMissionComplete = 101155;
constexpr int kReachedStage = 300172;      // "You reached area {0} of {1}"
constexpr int kDifficultyReward = 101033;  // "Reward: {0}", with the difficulty

constexpr int kRedTeam = 0, kBlueTeam = 1;  // observers have a higher number
constexpr int kNoWinner = -1;               // in place of the team that has won

constexpr Colour kVictoryColour{241 / 255.f, 182 / 255.f, 45 / 255.f, 1};
constexpr Colour kLocalPlayerColour{87 / 255.f, 193 / 255.f, 245 / 255.f, 1};
constexpr Colour kOtherPlayerColour{1, 1, 1, 1};

void SetActive(const Ref<SceneObject>& object, bool isShown) {
    if (object) object->SetActive(isShown);
}

void SetText(const Ref<Label>& label, const std::string& text) {
    if (label) label->text = text;
}

bool IsLocalUser(const UserGameResult& user) { return user.Key() == MyInfo::Instance().UKey; }

}  // namespace

QivClient::ExitGameReason& LobbyRoundResultUI::CurrentExitReason() { return LastMatch::Instance().reason; }

// ---- a row with one player ----

namespace {

// Which rewards of the last match were higher than usual, because of a bonus.
struct RewardBonus {
    bool hasMoreExperience = false, hasMoreGold = false;
};

// Finds out whether a bonus promotion, for all players or only for this room, has increased the rewards.
RewardBonus FindRewardBonus() {
    const auto& result = GameMode::LastMatchResult();
    const bool isBonusEvent = LobbyEventManager::CheckBurningEvent(LobbyEventManager::eEventType::Burnning);
    return {.hasMoreExperience = isBonusEvent || (result && result->buffRoomExpRate > 0),
            .hasMoreGold = isBonusEvent || (result && result->buffRoomGoldRate > 0)};
}

// The text for a player's rank. The result screen has the same ending for all ranks: "1nd", "2nd", "3nd".
std::string RankText(int rank) { return Format("{0}nd", rank); }

}  // namespace

// Shows a player's result in this row of the table. The best players get marks.
void LobbyRoundResultProp::Set(const UserGameResult& user, int rank, bool isBestOfTeam, bool isBestOfMatch) {
    ShowPlayer(user, rank);
    ShowBonusArrows(user);
    SetActive(levelUpMark, user.HasNewLevel());
    SetActive(BestPlayerMark, isBestOfTeam);
    SetActive(AceMark, isBestOfMatch);
    if (vipMark) vipMark->Owner().SetActive(user.WearsPremiumItem());
    if (_RankUi) _RankUi->UpdateUI(user.TotalExperience());
}

// Shows a player's name, statistics and rewards. The local player's row has another colour.
void LobbyRoundResultProp::ShowPlayer(const UserGameResult& user, int rank) {
    ShowNames(user.Nickname(), user.ClanName());
    ShowStatistics(user.Kills(), user.Deaths(), user.Score(), rank);
    ShowRewards(user.EarnedGold(), user.EarnedExperience());
    SetColor(IsLocalUser(user) ? kLocalPlayerColour : kOtherPlayerColour);
}

void LobbyRoundResultProp::ShowNames(const std::string& nickname, const std::string& clan) {
    SetText(NameLable, nickname);
    SetText(ClanName, clan);
}

void LobbyRoundResultProp::ShowStatistics(int kills, int deaths, int score, int rank) {
    SetText(KDALable, Format("{0} / {1}", kills, deaths));
    SetText(ScoreLabel, Format("{0:N0}", score));
    SetText(RankLable, RankText(rank));
}

void LobbyRoundResultProp::ShowRewards(int gainedGold, int gainedExperience) {
    SetText(GoldLable, Format("{0:N0}", gainedGold));
    SetText(ExpLable, Format("{0:N0}", gainedExperience));
}

// Marks with an arrow which of a player's rewards were higher because of a bonus.
void LobbyRoundResultProp::ShowBonusArrows(const UserGameResult& user) {
    const RewardBonus bonus = FindRewardBonus();
    SetActive(buffExp, user.EarnedExperience() > 0 && bonus.hasMoreExperience);
    SetActive(buffGold, user.EarnedGold() > 0 && bonus.hasMoreGold);
}

void LobbyRoundResultProp::SetColor(const Colour& colour) {
    for (const auto& label : {NameLable, ClanName, KDALable, ScoreLabel, ExpLable, GoldLable})
        if (label) label->colour = colour;
}

// ---- the result tables ----

void ResultViewerBase::Show(const Users& users, int winningTeam) {
    SetupResultProp(users, winningTeam);
    Owner().SetActive(true);
}

// More kills rank higher; with equal kills fewer deaths, then more assists.
void ResultViewerBase::SortByUserRank(Users& users) {
    const auto sortKey = [](const UserGameResult& user) {
        return std::tuple(-user.Kills(), user.Deaths(), -user.Assists());
    };
    std::ranges::sort(users, {}, sortKey);
}

// Returns the rows of the result table below the object `rootName`. The code also calls a row a "prop".
ResultViewerBase::Props ResultViewerBase::GetUserProps(const char* rootName) {
    const auto root = Owner().Child(rootName);
    Props rows = root ? root->FindAllInDescendants<LobbyRoundResultProp>() : Props();
    if (rows.empty())
        QivLog::LogError(
            Format(" *** [ ResultViewerBase.GetUserProps ] Can't find LobbyRoundResultProps in {0} Object",
                   rootName));
    return rows;
}

// Fills the rows with players, who are sorted by rank, and hides the rows that are left.
void ResultViewerBase::SetupUserProp(const Users& users, const Props& rows, FirstPlayerMarks marks) {
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const bool hasUser = i < users.size(), isFirst = i == 0;
        rows[i]->Owner().SetActive(hasUser);
        if (!hasUser) continue;
        const int rank = static_cast<int>(i) + 1;
        rows[i]->Set(users[i], rank, isFirst && marks.isBestOfTeam, isFirst && marks.isBestOfMatch);
    }
}

void TDResultViewer::Setup() {
    _redTeamProps = GetUserProps("redTeamRoot");
    _blueTeamProps = GetUserProps("blueTeamRoot");
}

// Compares the best players of both teams. Returns 1 if `a` was better, -1 if `b` was, and 0 if they are
// equal. Here, assists count before deaths; in SortByUserRank(), deaths count before assists.
int TDResultViewer::FindAcePlayer(const UserGameResult& a, const UserGameResult& b) {
    const auto sortKey = [](const UserGameResult& user) {
        return std::tuple(user.Kills(), user.Assists(), -user.Deaths());
    };
    if (sortKey(a) > sortKey(b)) return 1;
    return sortKey(a) < sortKey(b) ? -1 : 0;
}

namespace {

// Shows the winner's banner above the table of the team that has won. A draw shows none, and an unknown
// winner changes nothing.
void ShowWinningTeam(const SceneObject& resultTable, int winningTeam) {
    const bool isValidResult =
        winningTeam == kNoWinner || winningTeam == kRedTeam || winningTeam == kBlueTeam;
    if (!isValidResult) return;
    SetActive(resultTable.Child("redTeamWinRoot"), winningTeam == kRedTeam);
    SetActive(resultTable.Child("blueTeamWinRoot"), winningTeam == kBlueTeam);
}

}  // namespace

void TDResultViewer::SetupResultProp(const Users& users, int winningTeam) {
    FillTeamTables(users);
    ShowTeamScores();
    ShowTitle(users, winningTeam);
    ShowWinningTeam(Owner(), winningTeam);
}

// Returns the players of a team, the best first.
static ResultViewerBase::Users PlayersOfTeam(const ResultViewerBase::Users& users, int team) {
    ResultViewerBase::Users players;
    std::ranges::copy_if(users, std::back_inserter(players),
                         [team](const UserGameResult& user) { return user.Team() == team; });
    ResultViewerBase::SortByUserRank(players);
    return players;
}

// Fills both teams' tables. The best player of each team gets a mark, and the better of these two a second
// one. If a team is empty, nobody gets a mark.
void TDResultViewer::FillTeamTables(const Users& users) {
    const Users redTeam = PlayersOfTeam(users, kRedTeam), blueTeam = PlayersOfTeam(users, kBlueTeam);
    FirstPlayerMarks redMarks, blueMarks;
    const bool areMarksShown = !redTeam.empty() && !blueTeam.empty();
    if (areMarksShown) {
        const UserGameResult &bestOfRed = redTeam[0], &bestOfBlue = blueTeam[0];
        redMarks = {.isBestOfTeam = true, .isBestOfMatch = WasBetter(bestOfRed, bestOfBlue)};
        blueMarks = {.isBestOfTeam = true, .isBestOfMatch = WasBetter(bestOfBlue, bestOfRed)};
    }
    FillRows(_redTeamProps, redTeam, redMarks);
    FillRows(_blueTeamProps, blueTeam, blueMarks);
}

// Shows how many points each team has. The labels are found by name, because this component has no fields
// that the layout could connect with them.
void TDResultViewer::ShowTeamScores() {
    const auto& result = GameMode::LastMatchResult();
    if (!result) return;
    const auto showScore = [this](const char* labelName, int score) {
        if (const auto label = Owner().Child(labelName)) label->Get<Label>()->text = std::to_string(score);
    };
    showScore("redScore", result->teamAScore);
    showScore("blueScore", result->teamBScore);
}

namespace {

int OutcomeText(int winningTeam, int localTeam) {
    if (winningTeam == kNoWinner) return kDraw;
    return winningTeam == localTeam ? kVictory : kDefeat;
}

}  // namespace

// Shows "Victory", "Defeat" or "Draw" to a player of the match. Observers see no title.
void TDResultViewer::ShowTitle(const Users& users, int winningTeam) {
    const auto title = Owner().Parent() ? Owner().Parent()->Child("title") : nullptr;
    const auto localUser = std::ranges::find_if(users, &IsLocalUser);
    const bool hasPlayed = localUser != users.end() && localUser->Team() <= kBlueTeam;
    if (!title || !hasPlayed) return;
    const int localTeam = localUser->Team();
    const auto label = title->Get<UILabelEx>();
    label->SetStringID(OutcomeText(winningTeam, localTeam));
    if (winningTeam == localTeam) label->colour = kVictoryColour;
}

void DMResultViewer::Setup() { _userProps = GetUserProps("userRoot"); }

void DMResultViewer::SetupResultProp(const Users& users, int winningTeam) {
    const bool isDraw = winningTeam == kNoWinner;
    FillTable(users, isDraw);
}

// Fills the table of a deathmatch. The winner gets both marks, for the best of a team and for the best of the
// match, because all players are in the same list.
void DMResultViewer::FillTable(const Users& users, bool isDraw) {
    Users sortedUsers = users;
    SortByUserRank(sortedUsers);
    const bool hasWinner = !isDraw && sortedUsers.size() > 1;
    FillRows(_userProps, sortedUsers, {.isBestOfTeam = hasWinner, .isBestOfMatch = hasWinner});
    HideUnusedColumn(sortedUsers.size());
}

// The table of a deathmatch has two columns. If the first one is enough for all players, the second is hidden
// and the first one centred.
void DMResultViewer::HideUnusedColumn(std::size_t playerCount) {
    const auto firstColumn = Owner().FindDescendant("first"), secondColumn = Owner().FindDescendant("then");
    const bool isOneColumnEnough =
        firstColumn && secondColumn &&
        playerCount <= firstColumn->FindAllInDescendants<LobbyRoundResultProp>().size();
    SetActive(secondColumn, !isOneColumnEnough);
    if (isOneColumnEnough) firstColumn->SetLocalPosition({0, firstColumn->LocalPose().position.y, 0});
}

// ---- a raid ----

Ref<UILabelEx> AiRaidResultViewer::FindLabel(const char* name) {
    const auto found = Owner().FindDescendant(name);
    const auto label = found ? found->Get<UILabelEx>() : nullptr;
    if (!label) QivLog::LogError(Format(" *** [ AiRaidResultViewer.Setup ] SetupFail Can't Find {0} ", name));
    return label;
}

// Finds the parts of the table by their names in the layout. "Down" is the area with the rewards.
void AiRaidResultViewer::Setup() {
    _userProps = GetUserProps("userRoot");
    _rewardRoot = Owner().Child("Down");
    _rewardGrid = Owner().FindDescendant("GDRewards");  // has at least one slot, which SetupRewardView copies
    if (!_rewardRoot || !_rewardGrid)
        QivLog::LogError(" *** [ AiRaidResultViewer.Setup ] SetupFail Can't Find _rewardRoot");
    _gradeText = FindLabel("gradeLB");
    _difficultText = FindLabel("RewardText");
    _gameResultText = FindLabel("LBgameResult");
}

// Shows whether the players have beaten the raid, and their statistics. After a victory, the first player
// gets both marks, for the best of a team and for the best of the match, because there is only one team.
void AiRaidResultViewer::SetupResultProp(const Users& users, int winningTeam) {
    constexpr int kMonsterTeam = 1;
    const bool hasWon = winningTeam != kMonsterTeam;
    ShowOutcome(hasWon);
    Users sortedUsers = users;
    SortByUserRank(sortedUsers);
    const bool isFirstMarked = hasWon && sortedUsers.size() > 1;
    FillRows(_userProps, sortedUsers, {.isBestOfTeam = isFirstMarked, .isBestOfMatch = isFirstMarked});
    ShowRankOrStage(sortedUsers, hasWon);
}

void AiRaidResultViewer::ShowOutcome(bool hasWon) {
    if (!_gameResultText) return;
    _gameResultText->SetStringID(hasWon ? kMissionComplete : kMissionFailed);
    if (hasWon) _gameResultText->colour = kVictoryColour;
}

namespace {

// Returns the local player's rank among the players, or null for a player who was alone.
std::optional<std::string> LocalRankText(const ResultViewerBase::Users& sortedUsers) {
    const auto localUser = std::ranges::find_if(sortedUsers, &IsLocalUser);
    if (sortedUsers.size() < 2 || localUser == sortedUsers.end()) return std::nullopt;
    const auto rank = localUser - sortedUsers.begin() + 1;
    return Format(UILabelEx::GetString(text_id::kRank), rank);
}

// Returns how far the players have come in the raid, or null if they haven't reached any stage.
std::optional<std::string> ReachedStageText() {
    const LastMatch& lastMatch = LastMatch::Instance();
    if (lastMatch.reachedStage <= 0) return std::nullopt;
    return Format(UILabelEx::GetString(kReachedStage), lastMatch.reachedStage, lastMatch.stageCount);
}

}  // namespace

// After a victory, shows the local player's rank; after a defeat, the stage that the players have reached.
void AiRaidResultViewer::ShowRankOrStage(const Users& sortedUsers, bool hasWon) {
    if (!_gradeText) return;
    const auto text = hasWon ? LocalRankText(sortedUsers) : ReachedStageText();
    _gradeText->Owner().SetActive(text.has_value());
    if (text) _gradeText->SetText(*text);
}

// Shows the local player's rewards in a grid. Above the grid stands the raid's difficulty, because the
// rewards depend on it. The grid's first slot is copied until there is one for each reward.
void AiRaidResultViewer::SetupRewardView(const Rewards& rewards) {
    if (!_rewardRoot || !_rewardGrid || _rewardGrid->ChildCount() == 0) return;
    _rewardRoot->SetActive(!rewards.empty());
    ShowDifficulty();
    while (_rewardGrid->ChildCount() < rewards.size()) Copy(_rewardGrid->Child(0), _rewardGrid);
    const auto rewardSlots = _rewardGrid->FindAllInDescendants<LevelUpUIItem>();
    for (std::size_t i = 0; i < rewardSlots.size(); ++i)
        rewardSlots[i]->Show(i < rewards.size() ? &rewards[i] : nullptr);  // null empties the slot
}

void AiRaidResultViewer::ShowDifficulty() {
    if (!_difficultText) return;
    constexpr int kMaxDifficulty = 2;
    const auto& rules = GameRoom::currentRoomInfo().Rules();
    const int difficulty = std::clamp<int>(rules.Difficulty(), 0, kMaxDifficulty);
    const std::string difficultyName =
        AIRaidGameSetting::DifficultyNames()[static_cast<std::size_t>(difficulty)];
    _difficultText->SetText(Format(UILabelEx::GetString(kDifficultyReward), difficultyName));
}

// ---- the screen ----

// The exit reason as long as no match has been played.
static constexpr auto kNoMatchPlayed = QivClient::eReaonExit_Max;

// Applies the rewards of the last match, and shows its result if the player has stayed until the end.
// Otherwise, the screen only unloads the match and goes on to the lobby.
void LobbyRoundResultUI::OnStart() {
    ShowNotifications();
    if (CurrentExitReason() == kNoMatchPlayed) return;
    const auto& result = GameMode::LastMatchResult();
    if (result) ApplyRewards(*result);
    const bool hasStayedUntilEnd = CurrentExitReason() == QivClient::eReasonExit_Result;
    const bool isResultShown = hasStayedUntilEnd && ShowResult();
    ShowUnloadingSign(isResultShown);  // the match is unloaded while the player reads the result
    GameMode::LastMatchResult() = nullptr;
    const bool continuesToLobby = !isResultShown;
    RunCoroutine(UnloadMatch(continuesToLobby));
}

// Asks the server to remove expired items from the player's inventory, and shows notifications that are due.
void LobbyRoundResultUI::ShowNotifications() {
    NotificationManager::SetCurrent(notificationManager);
    ItemManager::RequestExpiredItemRemoval({});
    if (notificationManager) notificationManager->CheckNotifications();
}

// Shows that the match is being unloaded: below the result, in place of the OK button, or on the whole screen
// if there is no result.
void LobbyRoundResultUI::ShowUnloadingSign(bool isResultShown) {
    const auto &wholeScreenSign = LoadingUI, &signInPlaceOfButton = ButtonLoading;
    SetActive(wholeScreenSign, !isResultShown);
    SetActive(OkButton, false);
    SetActive(signInPlaceOfButton, isResultShown);
}

// Shows the table that belongs to the last match's mode. Returns false if there is no result or no table.
bool LobbyRoundResultUI::ShowResult() {
    const auto& result = GameMode::LastMatchResult();
    if (!result) return false;
    const std::vector<UserGameResult>& playerResults = result->PlayerResults();
    if (playerResults.empty())  // the table is shown without rows
        QivLog::LogError(" *** [ LobbyRoundResult.Show ] ugrl Count is Zero ");
    // The table asks LobbyEventManager which events have increased the rewards.
    LobbyEventManager::SetGameEventInfo(result->Events());
    _currentResultViewer = FindResultTable(LastMatch::Instance().mode);
    if (!_currentResultViewer) return false;
    _currentResultViewer->Setup();
    _currentResultViewer->SetupRewardView(result->Rewards());
    _currentResultViewer->Show(playerResults, result->winTeam);
    SetActive(_uiRoot, true);
    return true;
}

namespace {

// Adds the tickets, coins and the like among a match's rewards to the player's account. Gold and experience
// are skipped, because ApplyRewards() sets them to the totals that the server has sent.
void AddCurrencies(const std::vector<QivServerCommon::LobbyProtocol::InventoryItem>& rewards) {
    // Currencies are numbered by eFixedItem. Those up to Point1 are experience and gold.
    constexpr int kLastWithTotal = static_cast<int>(eFixedItem::Point1);
    for (const auto& reward : rewards) {
        const int currencyIndex =
            ItemManager::GetFixedItemIndexByItemID(reward.ItemId());  // -1: another item
        if (currencyIndex > kLastWithTotal)
            MyInfo::Instance().AddFixedItemByIndex(currencyIndex, reward.Count());
    }
}

// Updates the items in the player's inventory that the match has changed.
void UpdateInventory(const std::vector<QivServerCommon::LobbyProtocol::InventoryItem>& changedItems) {
    for (const auto& item : changedItems) {
        const bool isEmptyEntry = item.Uid() == 0;
        if (!isEmptyEntry) ItemManager::ApplyReceivedItem(item);
    }
}

void SetGoldAndExperience(int totalGold, int totalExperience) {
    constexpr int kGoldIndex = static_cast<int>(eFixedItem::Point1);
    ItemManager::Instance().SetFixedItemCountByIdx(kGoldIndex, totalGold);
    MyInfo::Instance().SetExp(totalExperience);
}

}  // namespace

// Updates the local player's gold, experience and items. The server sends gold and experience as new totals,
// items of the inventory one by one, and tickets, coins and the like as amounts to add.
void LobbyRoundResultUI::ApplyRewards(const SYNC_GAME_END& result) {
    const std::vector<UserGameResult>& playerResults = result.PlayerResults();
    const auto localUser = std::ranges::find_if(playerResults, &IsLocalUser);
    if (localUser == playerResults.end()) return;
    SetGoldAndExperience(localUser->TotalGold(), localUser->TotalExperience());
    UpdateInventory(result.ChangedItems());
    AddCurrencies(result.Rewards());
    if (localUser->HasNewLevel())
        RewardManager::Instance().LevelUpRewardExist();  // the lobby shows the reward
}

REGISTER_PUSH_HANDLER("SYNC_GAME_END", &LobbyRoundResultUI::FUNC_SYNC_GAME_END, lobby, game)
void LobbyRoundResultUI::FUNC_SYNC_GAME_END(HubProxy&, const HubMessage& push) {
    ApplyRewards(QivSignalR::ReadPush<SYNC_GAME_END>(push));
}

Ref<ResultViewerBase> LobbyRoundResultUI::FindResultTable(eModeIndex mode) const {
    if (!_uiRoot) return {};
    if (mode == ModeIndex_AIRaid) return _uiRoot->FindInDescendants<AiRaidResultViewer>();
    if (mode == ModeIndex_DeathMatch) return _uiRoot->FindInDescendants<DMResultViewer>();
    return _uiRoot->FindInDescendants<TDResultViewer>();
}

// Unloads the match's assets, before the lobby loads its own.
Coroutine LobbyRoundResultUI::UnloadMatch(bool continuesToLobby) {
    constexpr double kSecondsBeforeUnloading = 1;
    co_await Seconds(kSecondsBeforeUnloading);
    Define::QivDataLoader()->UnLoadAllAssets();
    const double secondsAfterUnloading = STATIC_WAITTIME_FORDISPOSE;
    co_await Seconds(secondsAfterUnloading);
    OnMatchUnloaded(continuesToLobby);
}

// Opens the lobby, or shows the button that does so if the player is reading the result.
void LobbyRoundResultUI::OnMatchUnloaded(bool continuesToLobby) {
    CanGotoLobby = true;
    if (continuesToLobby) return BackToLobby();
    SetActive(OkButton, true);
    SetActive(ButtonLoading, false);  // the sign in place of the button
}

namespace {

// Leaves the room of the match, if the player is still in it.
void LeaveRoom() {
    const bool isInRoom = GameRoom::onExitRoom().IsValid();  // cleared when the room is left
    if (!isInRoom) return;
    const int roomNumber = GameRoom::currentRoomInfo().Number();
    const bool isTrainingRoom = roomNumber == GameRoom::sAIRoomNo;
    if (isTrainingRoom)
        GameRoom::update_training_mode(eStartType::eGameEnd, ModeIndex_Training);
    else
        GameRoom::update_leave_waiting_room();
}

}  // namespace

// Leaves the room and opens the lobby. If the match ended with an error, a popup with the error is shown
// instead of the lobby; its button leads to the login.
void LobbyRoundResultUI::BackToLobby() {
    if (!CanGotoLobby) return;
    CanGotoLobby = false;  // further clicks have no effect
    LeaveRoom();
    const bool hasFailed = CurrentExitReason() == QivClient::eReasonExit_Error;
    if (_currentResultViewer) _currentResultViewer->Hide();
    SetActive(LoadingUI, !hasFailed);
    SetActive(OkButton, false);
    if (!hasFailed) return Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::lobbyscene_new);
    SetActive(_uiRoot, false);
    SetActive(ExitGameReasonErrorPopup, true);
}

// Escape and Return do the same as the visible button. The screen also closes by itself when the player has
// accepted an opponent whom MatchFinder has found, because the new match is entered from the lobby.
void LobbyRoundResultUI::OnFrame() {
    const Controls& controls = Controls::Instance();
    const bool closesScreen = controls.WasPressed(keys::Escape) || controls.WasPressed(keys::Return) ||
                              MatchFinder::Instance().IsJoining();
    if (!closesScreen || PopupManager::IsActiveIssueToken()) return;
    const bool isErrorShown = ExitGameReasonErrorPopup && ExitGameReasonErrorPopup->IsLocallyActive();
    if (isErrorShown)
        OnClick_ExitGameReasonError();
    else
        BackToLobby();
}

void LobbyRoundResultUI::OnClick_ExitGameReasonError() {
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::mobileloginscene_new);
}
