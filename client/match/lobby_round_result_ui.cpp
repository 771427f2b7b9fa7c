#include "client/match/lobby_round_result_ui.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/qiv_data_loader.h"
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

void Show(const Ref<SceneObject>& object, bool shown) {
    if (object) object->SetActive(shown);
}

constexpr Colour kWon{241 / 255.f, 182 / 255.f, 45 / 255.f, 1};

bool IsMe(const UserGameResult& user) { return user.ukey == MyInfo::Instance().UKey; }

}  // namespace

QivClient::ExitGameReason& LobbyRoundResultUI::CurrentExitReason() { return LastMatch::Instance().reason; }

// ---- a player ----

void LobbyRoundResultProp::Set(const UserGameResult& uinfo, int rank, bool isBestPlayer, bool isAce) {
    const auto write = [](const Ref<Label>& label, const std::string& text) {
        if (label) label->text = text;
    };
    write(NameLable, uinfo.nn);
    write(ClanName, uinfo.CN);
    write(KDALable, Format("{0} / {1}", uinfo.K, uinfo.D));
    for (const auto& [label, number] :
         {std::pair(GoldLable, uinfo.GG), {ExpLable, uinfo.GE}, {ScoreLabel, uinfo.S}})
        write(label, Format("{0:N0}", number));
    write(RankLable, Format("{0}nd", rank));
    SetColor(IsMe(uinfo) ? Colour{87 / 255.f, 193 / 255.f, 245 / 255.f, 1} : Colour{1, 1, 1, 1});

    const auto& end = GameMode::sync_game_end();
    const bool burning = LobbyEventManager::CheckBurningEvent(LobbyEventManager::eEventType::Burnning);
    Show(buffExp, uinfo.GE > 0 && (burning || (end && end->buffRoomExpRate > 0)));
    Show(buffGold, uinfo.GG > 0 && (burning || (end && end->buffRoomGoldRate > 0)));
    Show(levelUpMark, uinfo.ISLVUP);
    Show(BestPlayerMark, isBestPlayer);
    Show(AceMark, isAce);
    if (vipMark) vipMark->Owner().SetActive(uinfo.IV);
    if (_RankUi) _RankUi->UpdateUI(uinfo.TE);
}

void LobbyRoundResultProp::SetColor(const Colour& colour) {
    for (const auto& label : {NameLable, ClanName, KDALable, ScoreLabel, ExpLable, GoldLable})
        if (label) label->colour = colour;
}

// ---- the boards ----

void ResultViewerBase::Show(const Users& users, int winTeam) {
    SetupResultProp(users, winTeam);
    Owner().SetActive(true);
}

void ResultViewerBase::SortByUserRank(Users& users) {
    std::ranges::sort(users, {},
                      [](const UserGameResult& user) { return std::tuple(-user.K, user.D, -user.A); });
}

ResultViewerBase::Props ResultViewerBase::GetUserProps(const char* root) {
    const auto found = Owner().Child(root);
    Props props = found ? found->FindAllInDescendants<LobbyRoundResultProp>() : Props();
    if (props.empty())
        QivLog::LogError(Format(
            " *** [ ResultViewerBase.GetUserProps ] Can't find LobbyRoundResultProps in {0} Object", root));
    return props;
}

void ResultViewerBase::SetupUserProp(const Users& users, const Props& props, bool isBestPlayer, bool isAce) {
    for (std::size_t i = 0; i < props.size(); ++i) {
        props[i]->Owner().SetActive(i < users.size());
        if (i < users.size())
            props[i]->Set(users[i], static_cast<int>(i) + 1, i == 0 && isBestPlayer, i == 0 && isAce);
    }
}

void TDResultViewer::Setup() {
    _redTeamProps = GetUserProps("redTeamRoot");
    _blueTeamProps = GetUserProps("blueTeamRoot");
}

int TDResultViewer::FindAcePlayer(const UserGameResult& a, const UserGameResult& b) {
    const auto merit = [](const UserGameResult& user) { return std::tuple(user.K, user.A, -user.D); };
    return merit(a) > merit(b) ? 1 : merit(a) < merit(b) ? -1 : 0;
}

void TDResultViewer::SetupResultProp(const Users& users, int winTeam) {
    Users teams[2];
    for (const UserGameResult& user : users)
        if (user.T < 2) teams[user.T].push_back(user);
    for (Users& team : teams) SortByUserRank(team);
    const bool both = !teams[0].empty() && !teams[1].empty();
    const int ace = both ? FindAcePlayer(teams[0][0], teams[1][0]) : 0;
    SetupUserProp(teams[0], _redTeamProps, both, ace == 1);
    SetupUserProp(teams[1], _blueTeamProps, both, ace == -1);
    if (const auto& end = GameMode::sync_game_end())
        for (const auto& [name, score] :
             {std::pair("redScore", end->teamAScore), {"blueScore", end->teamBScore}})
            if (const auto stands = Owner().Child(name)) stands->Get<Label>()->text = std::to_string(score);
    const auto title = Owner().Parent() ? Owner().Parent()->Child("title") : nullptr;
    const auto mine = std::ranges::find_if(users, &IsMe);
    if (title && mine != users.end() && mine->T < 2) {  // else he has only watched
        const bool hasWon = winTeam == mine->T;
        title->Get<UILabelEx>()->SetStringID(winTeam == -1 ? 110607 : hasWon ? 110608 : 110609);
        if (hasWon) title->Get<UILabelEx>()->colour = kWon;
    }
    if (winTeam < -1 || winTeam > 1) return;
    ::Show(Owner().Child("redTeamWinRoot"), winTeam == 0);
    ::Show(Owner().Child("blueTeamWinRoot"), winTeam == 1);
}

void DMResultViewer::Setup() { _userProps = GetUserProps("userRoot"); }

void DMResultViewer::SetupResultProp(const Users& users, int winTeam) {
    Users sorted = users;
    SortByUserRank(sorted);
    const bool isRanked = winTeam != -1 && sorted.size() > 1;  // nobody is the best of one
    SetupUserProp(sorted, _userProps, isRanked, isRanked);

    // Who needs no second column has the first one in the middle.
    const auto first = Owner().Find("first"), then = Owner().Find("then");
    const bool isOne =
        first && then && sorted.size() <= first->FindAllInDescendants<LobbyRoundResultProp>().size();
    ::Show(then, !isOne);
    if (isOne) first->SetLocalPosition({0, first->Local().position.y, 0});
}

// ---- a raid ----

Ref<UILabelEx> AiRaidResultViewer::FindLabel(const char* name) {
    const auto found = Owner().Find(name);
    const auto label = found ? found->Get<UILabelEx>() : nullptr;
    if (!label) QivLog::LogError(Format(" *** [ AiRaidResultViewer.Setup ] SetupFail Can't Find {0} ", name));
    return label;
}

void AiRaidResultViewer::Setup() {
    _userProps = GetUserProps("userRoot");
    _rewardRoot = Owner().Child("Down");
    _rewardGrid = Owner().Find("GDRewards");  // holds one slot at least
    if (!_rewardRoot || !_rewardGrid)
        QivLog::LogError(" *** [ AiRaidResultViewer.Setup ] SetupFail Can't Find _rewardRoot");
    _gradeText = FindLabel("gradeLB");
    _difficultText = FindLabel("RewardText");
    _gameResultText = FindLabel("LBgameResult");
}

void AiRaidResultViewer::SetupResultProp(const Users& users, int winTeam) {
    constexpr int eBTeam = 1;  // the monsters
    const bool hasWon = winTeam != eBTeam;
    if (_gameResultText) _gameResultText->SetStringID(hasWon ? 101155 : 101154);
    if (_gameResultText && hasWon) _gameResultText->colour = kWon;
    Users sorted = users;
    SortByUserRank(sorted);
    const bool isRanked = hasWon && sorted.size() > 1;  // nobody is the best of one, nor of those who failed
    SetupUserProp(sorted, _userProps, isRanked, isRanked);
    if (!_gradeText) return;
    const auto mine = std::ranges::find_if(sorted, &IsMe);
    const bool hasPlace = isRanked && mine != sorted.end();
    const LastMatch& last = LastMatch::Instance();
    constexpr int kPlace = 101023, kReached = 300172;
    _gradeText->Owner().SetActive(hasPlace || (!hasWon && last.lastStage > 0));
    if (hasPlace)
        _gradeText->SetText(Format(UILabelEx::GetString(kPlace), mine - sorted.begin() + 1));
    else
        _gradeText->SetText(Format(UILabelEx::GetString(kReached), last.lastStage, last.stageCount));
}

void AiRaidResultViewer::SetupRewardView(const Rewards& reward) {
    if (!_rewardRoot || !_rewardGrid || _rewardGrid->ChildCount() == 0) return;
    _rewardRoot->SetActive(!reward.empty());
    const auto difficulty = static_cast<std::size_t>(std::clamp<int>(GameRoom::currentRoomInfo().RO.D, 0, 2));
    if (_difficultText)
        _difficultText->SetText(
            Format(UILabelEx::GetString(101033), AIRaidGameSetting::DifficultyNames()[difficulty]));
    while (_rewardGrid->ChildCount() < reward.size()) Copy(_rewardGrid->Child(0), _rewardGrid);
    const auto slots = _rewardGrid->FindAllInDescendants<LevelUpUIItem>();
    for (std::size_t i = 0; i < slots.size(); ++i) slots[i]->Show(i < reward.size() ? &reward[i] : nullptr);
}

// ---- the screen ----

void LobbyRoundResultUI::OnStart() {
    NotificationManager::SetCurrent(notificationManager);
    ItemManager::RequestExpiredItemRemoval({});
    if (notificationManager) notificationManager->CheckNotifications();
    if (CurrentExitReason() == QivClient::eReaonExit_Max) return;
    const auto& end = GameMode::sync_game_end();  // he may have left after it, without waiting for the result
    if (end) ApplyRewards(*end);
    const bool hasResult = CurrentExitReason() == QivClient::eReasonExit_Result && ShowResult();
    Show(LoadingUI, !hasResult);
    Show(OkButton, false);
    Show(ButtonLoading, hasResult);
    GameMode::sync_game_end() = nullptr;
    RunCoroutine(WaitForEndDispose(!hasResult));
}

// Answers whether there is something to see.
bool LobbyRoundResultUI::ShowResult() {
    const auto& end = GameMode::sync_game_end();
    if (!end) return false;
    if (end->ugrl.empty()) QivLog::LogError(" *** [ LobbyRoundResult.Show ] ugrl Count is Zero ");
    LobbyEventManager::SetGameEventInfo(end->ES);
    _currentResultViewer = FindResultViewer(LastMatch::Instance().mode);
    if (!_currentResultViewer) return false;
    _currentResultViewer->Setup();
    _currentResultViewer->SetupRewardView(end->nrl);
    _currentResultViewer->Show(end->ugrl, end->winTeam);
    Show(_uiRoot, true);
    return true;
}

void LobbyRoundResultUI::ApplyRewards(const SYNC_GAME_END& end) {
    const auto mine = std::ranges::find_if(end.ugrl, &IsMe);
    if (mine == end.ugrl.end()) return;
    ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Point1), mine->TG);
    MyInfo::Instance().SetExp(mine->TE);
    for (const auto& item : end.cil)
        if (item.UID != 0) ItemManager::ApplyReceivedItem(item);
    for (const auto& reward : end.nrl) {  // nothing else tells of coins and tickets
        const int counter = ItemManager::GetFixedItemIndexByItemID(reward.ID);
        if (counter > static_cast<int>(eFixedItem::Point1))
            MyInfo::Instance().AddFixedItemByIndex(counter, reward.C);
    }
    if (mine->ISLVUP) RewardManager::Instance().LevelUpRewardExist();
}

REGISTER_PUSH_HANDLER("SYNC_GAME_END", &LobbyRoundResultUI::FUNC_SYNC_GAME_END, lobby, game)
void LobbyRoundResultUI::FUNC_SYNC_GAME_END(HubProxy&, const HubMessage& push) {
    ApplyRewards(QivSignalR::ReadPush<SYNC_GAME_END>(push));
}

Ref<ResultViewerBase> LobbyRoundResultUI::FindResultViewer(eModeIndex mode) const {
    if (!_uiRoot) return {};
    if (mode == ModeIndex_AIRaid) return _uiRoot->FindInDescendants<AiRaidResultViewer>();
    if (mode == ModeIndex_DeathMatch) return _uiRoot->FindInDescendants<DMResultViewer>();
    return _uiRoot->FindInDescendants<TDResultViewer>();
}

// What the match had loaded goes before the lobby comes.
Coroutine LobbyRoundResultUI::WaitForEndDispose(bool goesOn) {
    co_await Seconds(1);
    Define::QivDataLoader()->UnLoadAllAssets();
    co_await Seconds(STATIC_WAITTIME_FORDISPOSE);
    CanGotoLobby = true;
    if (goesOn) {
        BackToLobby();
        co_return;
    }
    Show(OkButton, true);
    Show(ButtonLoading, false);
}

void LobbyRoundResultUI::BackToLobby() {
    if (!std::exchange(CanGotoLobby, false)) return;
    if (GameRoom::onExitRoom().Alive()) {
        if (GameRoom::currentRoomInfo().RN == GameRoom::sAIRoomNo)
            GameRoom::update_training_mode(eStartType::eGameEnd, ModeIndex_Training);
        else
            GameRoom::update_leave_waiting_room();
    }
    const bool failed = CurrentExitReason() == QivClient::eReasonExit_Error;
    if (_currentResultViewer) _currentResultViewer->Hide();
    Show(LoadingUI, !failed);
    Show(OkButton, false);
    if (!failed) return Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::lobbyscene_new);
    Show(_uiRoot, false);
    Show(ExitGameReasonErrorPopup, true);
}

// Either key does what the only button does, and so does the way to somebody who waits for him.
void LobbyRoundResultUI::OnFrame() {
    const Controls& controls = Controls::Instance();
    const bool leaves = controls.Pressed(keys::Escape) || controls.Pressed(keys::Return) ||
                        MatchFinder::Instance().IsJoining();
    if (!leaves || PopupManager::IsActiveIssueToken()) return;
    if (ExitGameReasonErrorPopup && ExitGameReasonErrorPopup->IsLocallyActive())
        return OnClick_ExitGameReasonError();
    BackToLobby();
}

void LobbyRoundResultUI::OnClick_ExitGameReasonError() {
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::mobileloginscene_new);
}
