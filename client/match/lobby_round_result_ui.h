// The result screen after a match: the winner, the players' scores and the rewards. Then the lobby follows.
#pragma once

#include <vector>

#include "client/core/qiv_client.h"
#include "client/core/ui/rank_ui.h"
#include "client/net/protocol/mode_index.h"
#include "engine/net/hub_client.h"
#include "engine/ui/label.h"

class NotificationManager;
class UILabelEx;
namespace QivServerCommon::LobbyProtocol {
struct InventoryItem;
}
namespace QivServerCommon::GameProtocol {
struct SYNC_GAME_END;
struct UserGameResult;
}  // namespace QivServerCommon::GameProtocol

// A row of a result table, with one player. References are null for columns that a layout doesn't have.
class LobbyRoundResultProp : public engine::Component {
public:
    using UserGameResult = QivServerCommon::GameProtocol::UserGameResult;

    engine::Ref<engine::Label> NameLable, ClanName, KDALable, GoldLable, ExpLable, RankLable, ScoreLabel;
    engine::Ref<engine::SceneObject> BestPlayerMark, AceMark, levelUpMark, vipBonusSpriteRoot, buffExp,
        buffGold;
    engine::Ref<engine::Sprite> vipMark;
    engine::Ref<RankUI> _RankUi;
    HAS_FIELDS(LobbyRoundResultProp)

    void Set(const UserGameResult& user, int rank, bool isBestOfTeam, bool isBestOfMatch);  // shows a player

private:
    void ShowPlayer(const UserGameResult& user, int rank);
    void ShowNames(const std::string& nickname, const std::string& clan);
    void ShowStatistics(int kills, int deaths, int score, int rank);
    void ShowRewards(int gainedGold, int gainedExperience);
    void ShowBonusArrows(const UserGameResult& user);
    void SetColor(const engine::Colour& colour);
};

// A result table. Each kind of match has its own.
class ResultViewerBase : public engine::Component {
public:
    using UserGameResult = LobbyRoundResultProp::UserGameResult;
    using Users = std::vector<UserGameResult>;
    using Props = std::vector<engine::Ref<LobbyRoundResultProp>>;

    using Rewards = std::vector<QivServerCommon::LobbyProtocol::InventoryItem>;

    virtual void Setup() = 0;  // finds the table's objects by their names in the layout
    virtual void SetupResultProp(const Users& users, int winningTeam) = 0;
    virtual void SetupRewardView(const Rewards& /*rewards*/) {}

    void Show(const Users& users, int winningTeam);
    void Hide() { Owner().SetActive(false); }

    static void SortByUserRank(Users& users);

protected:
    Props GetUserProps(const char* rootName);

    // The marks that the player in the first row gets.
    struct FirstPlayerMarks {
        bool isBestOfTeam = false, isBestOfMatch = false;
    };
    static void SetupUserProp(const Users& users, const Props& rows, FirstPlayerMarks marks);

    // Fills the rows of a table with players, and hides the rows that are left.
    static void FillRows(const Props& rows, const Users& sortedUsers, FirstPlayerMarks marks) {
        SetupUserProp(sortedUsers, rows, marks);
    }
};

class TDResultViewer : public ResultViewerBase {
public:
    void Setup() override;
    void SetupResultProp(const Users& users, int winningTeam) override;

    // 1 if `a` was better, -1 if `b` was, 0 if they are equal.
    static int FindAcePlayer(const UserGameResult& a, const UserGameResult& b);
    static bool WasBetter(const UserGameResult& a, const UserGameResult& b) {
        return FindAcePlayer(a, b) > 0;
    }

private:
    void FillTeamTables(const Users& users);
    void ShowTeamScores();
    void ShowTitle(const Users& users, int winningTeam);

    Props _redTeamProps, _blueTeamProps;
};

class DMResultViewer : public ResultViewerBase {
public:
    void Setup() override;
    void SetupResultProp(const Users& users, int winningTeam) override;

private:
    void FillTable(const Users& users, bool isDraw);
    void HideUnusedColumn(std::size_t playerCount);

    Props _userProps;
};

// The result of a raid, whose players fight monsters together, and the local player's rewards.
class AiRaidResultViewer : public ResultViewerBase {
public:
    void Setup() override;
    void SetupResultProp(const Users& users, int winningTeam) override;
    void SetupRewardView(const Rewards& rewards) override;

private:
    engine::Ref<UILabelEx> FindLabel(const char* name);
    void ShowDifficulty();
    void ShowOutcome(bool hasWon);
    void ShowRankOrStage(const Users& sortedUsers, bool hasWon);

    Props _userProps;
    engine::Ref<engine::SceneObject> _rewardRoot, _rewardGrid;
    engine::Ref<UILabelEx> _gradeText, _difficultText, _gameResultText;
};

class LobbyRoundResultUI : public engine::Component {
public:
    static QivClient::ExitGameReason& CurrentExitReason();  // why the last match ended

    engine::Ref<engine::SceneObject> _uiRoot, ExitGameReasonErrorPopup, LoadingUI, OkButton, ButtonLoading;
    engine::Ref<NotificationManager> notificationManager;
    float STATIC_WAITTIME_FORDISPOSE = 1;
    HAS_FIELDS(LobbyRoundResultUI)

    void BackToLobby();
    void OnClick_ExitGameReasonError();

    // The result of a match that the local player has left before its end. Only the rewards are applied.
    static void FUNC_SYNC_GAME_END(engine::HubProxy& hub, const engine::HubMessage& push);

private:
    void OnStart() override;
    void OnFrame() override;
    void ShowNotifications();
    bool ShowResult();
    void ShowUnloadingSign(bool isResultShown);
    static void ApplyRewards(const QivServerCommon::GameProtocol::SYNC_GAME_END& result);
    engine::Ref<ResultViewerBase> FindResultTable(eModeIndex mode) const;
    engine::Coroutine UnloadMatch(bool continuesToLobby);
    void OnMatchUnloaded(bool continuesToLobby);

    bool CanGotoLobby = false;  // the match's assets are unloaded
    engine::Ref<ResultViewerBase> _currentResultViewer;
};
