// The screen after a match: who won, who did best, and what it brought. Then back to the lobby.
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

// One player. Layouts leave out what a board doesn't show.
class LobbyRoundResultProp : public engine::Component {
public:
    using UserGameResult = QivServerCommon::GameProtocol::UserGameResult;

    engine::Ref<engine::Label> NameLable, ClanName, KDALable, GoldLable, ExpLable, RankLable, ScoreLabel;
    engine::Ref<engine::SceneObject> BestPlayerMark, AceMark, levelUpMark, vipBonusSpriteRoot, buffExp,
        buffGold;
    engine::Ref<engine::Sprite> vipMark;
    engine::Ref<RankUI> _RankUi;
    HAS_FIELDS(LobbyRoundResultProp)

    void Set(const UserGameResult& uinfo, int rank, bool isBestPlayer, bool isAce);

private:
    void SetColor(const engine::Colour& colour);
};

// A board for one kind of match.
class ResultViewerBase : public engine::Component {
public:
    using UserGameResult = LobbyRoundResultProp::UserGameResult;
    using Users = std::vector<UserGameResult>;
    using Props = std::vector<engine::Ref<LobbyRoundResultProp>>;

    using Rewards = std::vector<QivServerCommon::LobbyProtocol::InventoryItem>;

    virtual void Setup() = 0;  // finds its parts by their names
    virtual void SetupResultProp(const Users& users, int winTeam) = 0;
    virtual void SetupRewardView(const Rewards& /*reward*/) {}

    void Show(const Users& users, int winTeam);
    void Hide() { Owner().SetActive(false); }

    static void SortByUserRank(Users& users);  // more kills, then fewer deaths, then more assists

protected:
    Props GetUserProps(const char* root);

    // Rows without a player are hidden. Who leads may have marks.
    static void SetupUserProp(const Users& users, const Props& props, bool isBestPlayer, bool isAce);
};

class TDResultViewer : public ResultViewerBase {
public:
    void Setup() override;
    void SetupResultProp(const Users& users, int winTeam) override;

    // 1: the first did better, -1: the second, 0: neither. Here assists count before deaths.
    static int FindAcePlayer(const UserGameResult& a, const UserGameResult& b);

private:
    Props _redTeamProps, _blueTeamProps;
};

class DMResultViewer : public ResultViewerBase {
public:
    void Setup() override;
    void SetupResultProp(const Users& users, int winTeam) override;

private:
    Props _userProps;
};

// What the players of a raid achieved together, and what it brought the local one.
class AiRaidResultViewer : public ResultViewerBase {
public:
    void Setup() override;
    void SetupResultProp(const Users& users, int winTeam) override;
    void SetupRewardView(const Rewards& reward) override;

private:
    engine::Ref<UILabelEx> FindLabel(const char* name);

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

    // His share of a match that he has left, or didn't come back to.
    static void FUNC_SYNC_GAME_END(engine::HubProxy& hub, const engine::HubMessage& push);

private:
    void OnStart() override;
    void OnFrame() override;
    bool ShowResult();
    static void ApplyRewards(const QivServerCommon::GameProtocol::SYNC_GAME_END& end);
    engine::Ref<ResultViewerBase> FindResultViewer(eModeIndex mode) const;
    engine::Coroutine WaitForEndDispose(bool goesOn);

    bool CanGotoLobby = false;
    engine::Ref<ResultViewerBase> _currentResultViewer;
};
