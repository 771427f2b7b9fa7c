// The lobby's first page, with the player's name, level and clan, and the buttons that lead into matches.
#pragma once

#include "client/core/ui/sub_loading.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/items/events/lobby_event_manager.h"
#include "engine/ui/progress_bar.h"

class ClanMarkUI;
namespace QivData::ExpInfoTable {
struct Info;
}

class LobbyMain : public UiContents {
public:
    engine::Ref<engine::Label> nickName, levelText, expText, clanName;
    engine::Ref<engine::ProgressBar> levelProgressBar;             // progress to the next level
    engine::Ref<engine::SceneObject> storeBtn, specialBtn;         // lead into the shop; hidden on iOS
    engine::Ref<engine::SceneObject> clanRoot;                     // hidden if the player has no clan
    engine::Ref<engine::SceneObject> trainingHint, quickPlayHint;  // show beginners what to press next
    engine::Ref<engine::SceneObject> packageNews;  // mark: a bought package has a reward to claim
    engine::Ref<ClanMarkUI> clanMarkUI;
    engine::Ref<LobbyEventUI> lobbyEventUI;
    HAS_FIELDS(LobbyMain)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Hide() override;

    void OnClickUiBtn_QuickPlay() { StartQuickMatch(); }
    void OnClickUiBtn_Roomlist();
    void OnClickUiBtn_Training();
    void OnClickUiBtn_Profile();
    void OnClickUiBtn_QuickStore();
    void OnClickUiBtn_PackageShop();
    void OnClickUiBtn_Clan();

private:
    void OnStart() override;
    void OnFrame() override;
    bool IsExperienceShown() const;
    void UpdateUI_Profile();
    void ShowProfile(const QivData::ExpInfoTable::Info& level, int experience);
    void UpdateUI_Clan();
    void ShowStoreButtons();
    void FollowClanChanges();
    void MarkMenuButtons();
    void ShowNewExperience();
    void UpdateTexts();
    void ShowGuidButton();
    void StartQuickMatch();
    void OnQuickJoinRequestResult(int code);
    void OnRoomListRequestResult(int code);
    void OfferRejoin();
    void RejoinMatch(int roomNumber);

    SubLoading::Handle _searchOverlay;     // shown while the servers look for a match
    int myTotalExp = -1, levelValue = -1;  // experience and level that the page shows now
};
