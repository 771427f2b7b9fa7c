#include "client/lobby/rooms/game_room_ui.h"

#include "client/core/qiv_client.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/message_manager.h"
#include "client/data/text_ids.h"
#include "client/items/events/notification.h"
#include "client/login/options/game_option.h"
#include "client/login/service_manager.h"
#include "client/net/connection_popups.h"
#include "client/net/protocol/room_protocol.h"
#include "client/world/sound/scene_sounds.h"
#include "engine/assets/bundle.h"
#include "tests/client/lobby/rooms/room_fixtures.h"
#include "tools/sources.h"

using QivData::GameData;

namespace {

// The waiting room's page, opened for room 5 with its own layout.
struct WaitingRoom : RoomTest {
    ContentsInfo info{eLoadContents::joinroom, "gameroom_new", "", ""};
    engine::Ref<GameRoomUi> page;

    WaitingRoom() {
        GameRoom::currentRoomInfo().S = eRoom_Waiting;
        const auto layout = tools::ReadSourceLayout("content", "rooms/gameroom_new");
        page = engine::Copy(layout.get())->Get<GameRoomUi>();
        stage.TakeLog();  // textures are missing in tests
        page->Enter(&info, {});
        stage.RunFrames(20);
    }
    // Opens the page for a training against bots.
    void EnterTraining() {
        ServiceManager::Instance().platformConfig.AIPlayerCount = "5";
        info.openEvent = eLoadContents::training;
        page->Enter(&info, {});
    }
    bool IsShown(const engine::Ref<engine::Button>& button) { return button->Owner().IsActive(); }
    // During the countdown only its cancel button takes touches.
    bool AreTouchesLimited() const { return !stage.ui.modalObjects.empty(); }
};

// The countdown blocks all other buttons. They have to work again if no match follows.
TEST_F(WaitingRoom, ThePageIsUnlockedIfNoMatchFollowsTheCountdown) {
    const float musicVolume = GameOption::Current().BgmSound;
    const struct {
        const char* loginAnswer;  // null: the match doesn't start at all
        double secondsUntilUnlocked;
    } cases[] = {{nullptr, 36}, {R"({"loginResult":false})", 1}};
    for (const auto& testCase : cases) {
        TakeSentMethods();
        Push("SYNC_GAME_START_GAME_COUNT", "{}");
        EXPECT_EQ(stage.ui.modalObjects.size(), 1u);
        EXPECT_TRUE(IsShown(page->CancleButton) && PopupManager::IsActiveIssueToken());
        stage.Advance(4.5);
        EXPECT_EQ(BGMPlayer::FadeVolume(), 0);
        stage.Advance(1);
        EXPECT_EQ(TakeSentMethods(), Strings{"FUNC_UPDATE_GAME_START"});
        EXPECT_EQ(BGMPlayer::FadeVolume(), 1);
        EXPECT_FALSE(IsShown(page->CancleButton) || page->_ownerStarts->Owner().IsActive());
        if (testCase.loginAnswer) {
            servers.answers["FUNC_ANS_LOGIN"] = testCase.loginAnswer;
            Push("SYNC_GAME_START", "{}");
        }
        stage.Advance(testCase.secondsUntilUnlocked);
        EXPECT_FALSE(AreTouchesLimited());
        EXPECT_TRUE(IsShown(page->StartButton) && !PopupManager::IsActiveIssueToken());
    }
    EXPECT_EQ(GameOption::Current().BgmSound, musicVolume);
    stage.TakeLog();
}

TEST_F(WaitingRoom, EachModeOffersItsOwnRules) {
    GameData::SetModeInfoTable(R"([
        {"ModeType":0,"UseMode":true,"OptionGoal":"20,40,60","OptionTime":"180,300,600","CanObserver":true},
        {"ModeType":2,"UseMode":true,"OptionGoal":"10,20,30","OptionTime":"180,300,600"},
        {"ModeType":8,"UseMode":true,"OptionGoal":"3,4,5,6","OptionTime":"90,120"},
        {"ModeType":13,"UseMode":true,"OptionGoal":"3,4,5,6","OptionTime":"45,120"},
        {"ModeType":14,"UseMode":true,"OptionGoal":"1","OptionTime":"600"}])");
    GameData::SetStringInfoTable(
        R"([{"Index":110667,"Value":"Easy"},{"Index":110668,"Value":"Normal"},{"Index":110669,"Value":"Hard"}])");
    GameRoom::RoomInfo& room = GameRoom::currentRoomInfo();
    const auto rules = page->Owner().FindDescendant("rules");
    const auto dropDownTexts = [](const engine::Ref<engine::SceneObject>& panel) {
        std::string texts;
        for (const char* name : {"time", "goal", "hard"}) {
            const auto dropDown = panel->FindDescendant(name);
            if (!dropDown) continue;
            for (const auto& entry : dropDown->Get<UIDropDown>()->Values) texts += " " + entry.text;
        }
        return texts;
    };
    const struct {
        int mode;
        bool changesSides, isSpecialWarfare;
        std::string offeredRules;  // the name of the visible panel, and the texts in its drop-down lists
    } cases[] = {
        {0, false, false, "kills 3:00 5:00 10:00 20 40 60"},
        {0, false, true, "kills 3:00 5:00 10:00 20 40 60 weapon"},
        {2, false, false, "kills 3:00 5:00 10:00 10 20 30"},
        {8, false, false, "bombs 1:30 2:00 3 5"},
        {8, true, false, "bombs 1:30 2:00 4 6"},
        {13, false, false, "rounds 45 2:00 3 5"},
        {14, false, false, "raid Easy Normal Hard"},
    };
    for (const auto& testCase : cases) {
        room.eMI = testCase.mode;
        room.RO.TC = testCase.changesSides;
        room.RO.SPW = testCase.isSpecialWarfare;
        GameRoom::onChangeRoomInfo()();
        std::string offeredRules;
        for (const char* name : {"kills", "bombs", "rounds", "raid"})
            if (const auto panel = rules->FindDescendant(name); panel->IsActive())
                offeredRules += name + dropDownTexts(panel);
        if (rules->FindDescendant("special")->IsActive()) offeredRules += " weapon";
        if (rules->FindDescendant("sides")->IsActive())
            EXPECT_EQ(rules->FindDescendant("on")->FindDescendant("mark")->IsLocallyActive(),
                      testCase.changesSides)
                << "the toggle for changing sides shows the wrong state";
        EXPECT_EQ(offeredRules, testCase.offeredRules);
    }

    const auto modeList = rules->FindDescendant("mode")->FindDescendant("header")->Get<engine::Button>();
    EXPECT_TRUE(modeList->IsEnabled());
    GameRoom::me()->RM = false;  // no longer the master
    GameRoom::onChangeRoomInfo()();
    EXPECT_FALSE(modeList->IsEnabled()) << "a user who isn't the master can change the mode";
    stage.TakeLog();
}

// A running match can be joined without opponents, for example by the first player who comes back to it.
TEST_F(WaitingRoom, TheNewMasterOfARunningMatchCanJoinIt) {
    GameRoom::currentRoomInfo().S = eRoom_Playing;
    Push("SYNC_LEAVE_WAITING_ROOM", R"({"RN":5,"UKey":"other","RMU":"me"})");
    ASSERT_TRUE(GameRoom::GetTeamToList(1).empty());
    GameRoom::onChangeRoomMaster()();
    ASSERT_TRUE(GameRoom::IsMaster());
    stage.Advance(2);  // until the start button's animation has ended
    TakeSentMethods();
    stage.Tap(page->StartButton);
    EXPECT_EQ(TakeSentMethods(), Strings{"FUNC_ANS_INTRUSION_START"});
}

TEST_F(WaitingRoom, MatchesBetweenTeamsNeedAPlayerInEachTeam) {
    GameRoom::sData().Find("other")->TI = 0;  // both users are in the red team
    for (const auto& [mode, sentMethods] :
         {std::pair(ModeIndex_TeamDeath, Strings{}),
          {ModeIndex_DeathMatch, Strings{"FUNC_UPDATE_GAME_START_COUNT"}}}) {
        GameRoom::currentRoomInfo().eMI = mode;
        page->UiBtn_ClickStartBtn();
        EXPECT_EQ(TakeSentMethods(), sentMethods) << mode;
    }
    stage.TakeLog();
}

TEST_F(WaitingRoom, ThePasswordIsOnlyHiddenInATraining) {
    info.openEvent = eLoadContents::training;
    page->Enter(&info, {});
    EXPECT_FALSE(page->passwordRoot->IsActive());
    page->Exit();
    GameRoom::RoomInfo& room = GameRoom::currentRoomInfo();
    room.RN = 5, room.eMI = ModeIndex_TeamDeath, room.S = eRoom_Playing;
    info.openEvent = eLoadContents::joinroom;
    page->Enter(&info, {});
    EXPECT_TRUE(page->passwordRoot->IsActive());
    stage.TakeLog();
}

TEST_F(WaitingRoom, TheProgressOfSpecialWarfareShowsItsOwnName) {
    constexpr int kSpecialWarfare = 109;  // text id
    GameRoom::RoomInfo& room = GameRoom::currentRoomInfo();
    room.S = eRoom_Playing, room.RO.SPW = true;
    const auto modeLabel = stage.AddLayout(R"({"name":"mode","Label":{}})")->Get<engine::Label>();
    page->_gameProgressInfo->_gameModeLabel = modeLabel;  // the page's own layout has no such label
    GameRoom::onChangeRoomInfo()();
    EXPECT_EQ(modeLabel->text, UILabelEx::GetString(kSpecialWarfare));
}

// The messages are "Special Warfare: the room's weapon rule applies." and "The mode has changed."
TEST_F(WaitingRoom, AMessageAnnouncesANewMode) {
    GameData::SetMapInfoTable(R"([{"ID":63,"Use":true}])");
    engine::Copy(tools::ReadSourceLayout("content", "parts/messages").get());
    const auto message = engine::World::current->Find<MessageElement>(engine::ObjectFilter::All);
    for (const auto& [rules, text] : {std::pair(R"("eMI":0,"RO":{"SPW":true,"SPWT":4})", "No Message100418"),
                                      {R"("eMI":2,"RO":{"SPW":true,"SPWT":4})", "No Message100973"},
                                      {R"("eMI":2,"RO":{"SPW":false})", "No Message100973"}}) {
        message->m_Label->text = "";
        Push("SYNC_CHANGE_WAITING_ROOM_INFO", R"({"RN":5,"MI":63,)" + std::string(rules) + "}");
        stage.Advance(1.5);
        EXPECT_EQ(message->m_Label->text, text) << rules;
    }
    stage.TakeLog();
}

TEST_F(WaitingRoom, TheCountdownStopsIfTheServersAreAboutToClose) {
    Push("SYNC_GAME_START_GAME_COUNT", "{}");
    Notification::CurrentState().isServerClosing = true;
    stage.Advance(1.1);
    EXPECT_FALSE(AreTouchesLimited());
    EXPECT_EQ(TakeSentMethods().back(), "FUNC_UPDATE_GAME_START_CANCEL");
    stage.TakeLog();
}

// The countdown may begin by itself just before the player presses the start button. That press must not stop
// it, although a touch elsewhere on the page stops the countdown of a training.
TEST_F(WaitingRoom, PressingStartDuringTheCountdownDoesNotStopIt) {
    GameRoom::User me;
    me.UKey = MyInfo::Instance().UKey;
    me.RM = true;
    GameRoom::sData().Set(me.UKey, me);
    for (const bool isTraining : {false, true}) {
        if (isTraining) {
            info.argm = GameRoomUi::kAutoStart;
            EnterTraining();
            stage.Advance(2.6);
        } else {
            Push("SYNC_GAME_START_GAME_COUNT", "{}");
        }
        TakeSentMethods();
        for (const double secondsBeforeTap : {0.1, 1.0, 1.5}) {
            stage.Advance(secondsBeforeTap);
            stage.Tap(page->StartButton);
            EXPECT_TRUE(IsShown(page->CancleButton));
        }
        EXPECT_EQ(TakeSentMethods(), Strings{});
        if (isTraining)
            stage.Tap(page->CancleButton);
        else
            stage.SendKey(engine::keys::Escape, true);
        stage.RunFrames(1);
        EXPECT_EQ(TakeSentMethods(), isTraining ? Strings{} : Strings{"FUNC_UPDATE_GAME_START_CANCEL"});
        if (!isTraining) Push("SYNC_GAME_START_CANCEL", "{}");
        EXPECT_FALSE(IsShown(page->CancleButton));
    }
    stage.TakeLog();
}

TEST_F(WaitingRoom, TouchingTheRulesStopsTheCountdownOfATraining) {
    EnterTraining();
    page->UiBtn_ClickStartBtn();
    stage.Advance(1);
    EXPECT_TRUE(IsShown(page->CancleButton));
    stage.Tap(page->CancleButton);
    EXPECT_FALSE(IsShown(page->CancleButton));
    page->UiBtn_ClickStartBtn();
    stage.Advance(1);
    const auto timeList = page->Owner()
                              .FindDescendant("halves")
                              ->FindDescendant("time")
                              ->FindDescendant("header")
                              ->Get<engine::Button>();
    EXPECT_FALSE(timeList->IsEnabled());
    stage.Tap(timeList);
    stage.RunFrames(2);
    EXPECT_TRUE(!IsShown(page->CancleButton) && timeList->IsEnabled());
    const auto modeList =
        page->Owner().FindDescendant("rules")->FindDescendant("mode")->FindDescendant("header");
    EXPECT_FALSE(modeList->Get<engine::Button>()->IsEnabled() || modeList->FindDescendant("icon")->IsActive())
        << "the list of modes can be opened, although bots know only one mode";
    stage.Advance(6);
    EXPECT_TRUE(timeList->IsEnabled()) << "the match has begun all the same";
    stage.TakeLog();
}

// The countdown limits touches to its cancel button, so that it has to stop for a popup.
TEST_F(WaitingRoom, APopupDuringTheCountdownCanBeAnswered) {
    engine::Create("GameMain")->Add<QivClient>();
    auto popup = std::make_shared<engine::Template>();
    popup->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
    const_cast<engine::Bundle&>(engine::Bundle::BuiltIn()).Add("commonpopup", popup);
    const auto modeList = page->Owner().FindDescendant("rules")->FindDescendant("mode");
    stage.Tap(modeList->FindDescendant("header")->Get<engine::Button>());
    EXPECT_TRUE(modeList->FindDescendant("entry1")->IsActive());
    Push("SYNC_GAME_START_GAME_COUNT", "{}");
    stage.Advance(1);
    EXPECT_FALSE(modeList->FindDescendant("entry1")->IsActive())
        << "the list stays open during the countdown, when the player can't close it";
    EXPECT_TRUE(AreTouchesLimited());
    QivSignalR::EndSessionAfterConnectionLoss(false, QivSignalR::SignalR::Reason::ReconnectFail);
    stage.RunFrames(2);
    EXPECT_TRUE(PopupManager::IsShowingPopup());
    EXPECT_FALSE(AreTouchesLimited());
    PopupManager::HideCommomPopup();
    stage.RunFrames(2);
    EXPECT_FALSE(AreTouchesLimited()) << "the countdown of an online room has started again by itself";

    EnterTraining();
    page->UiBtn_ClickStartBtn();
    stage.Advance(1);
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, "Somebody waits", {}, {});
    stage.Advance(9);
    EXPECT_FALSE(AreTouchesLimited());
    PopupManager::HideCommomPopup();
    stage.RunFrames(2);
    EXPECT_TRUE(AreTouchesLimited()) << "the countdown of a training hasn't started again after the popup";
    stage.TakeLog();
}

TEST_F(WaitingRoom, ClosingThePageLeavesTheRoomOnce) {
    TakeSentMethods();
    page->Exit();
    EXPECT_EQ(TakeSentMethods(), Strings{"FUNC_UPDATE_LEAVE_WAITING_ROOM"});
    EXPECT_EQ(GameRoom::currentRoomInfo().RN, 0);
    EXPECT_EQ(GameRoom::sData().Count(), 0u);
    Push("SYNC_GAME_START_GAME_COUNT", "{}");
    EXPECT_FALSE(AreTouchesLimited()) << "the closed page has started a countdown";
    stage.TakeLog();
}

}  // namespace
