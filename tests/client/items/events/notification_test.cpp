// Notices that the servers send to all players, and bonus events.
#include "client/items/events/notification.h"

#include "client/core/qiv_client.h"
#include "client/items/events/lobby_event_manager.h"
#include "client/items/events/notification_manager.h"
#include "client/net/hub.h"
#include "client/net/protocol/base_protocol.h"
#include "engine/core/date.h"
#include "tests/test_app.h"

namespace {

// Calls the handlers directly with messages as the servers send them, and reads the result from
// the objects on the screen. The app is declared first, because members are created in this order
// and the client and the layout need it.
struct ServerNotices : testing::Test, engine::Object {
    engine::TestApp stage;
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    QivSignalR::Hub hub{QivSignalR::eHubType::lobby};
    // The line and the countdown are both hidden at the start, so a visible one was opened by a
    // notice.
    engine::Ref<NotificationManager> manager =
        stage
            .AddLayout(
                R"({ "NotificationManager": { "messageLineElement": "news", "countDownElement": "closing" },
        "children": [ { "name": "news", "NoticeMessageLineElement": { "flowText": "text", "lineWidget": "bar", "flowText_Tween": "text" }, "children": [
            { "name": "bar", "active": false, "Widget": { "size": [1000, 45] }, "children": [ { "name": "text", "Label": { "pivot": [0, 0.5] }, "PositionTween": { "enabled": false } } ] } ] },
          { "name": "closing", "active": false, "NoticeCountDownElement": { "_timeLabel": "." }, "Label": {} } ] })")
            ->Get<NotificationManager>();

    // The handlers are static and aren't given a manager, so it has to be made the current one
    // before the first notice.
    ServerNotices() { NotificationManager::SetCurrent(manager); }
    // Sends a notice whose text runs across the screen `playCount` times, with pauses of 5 seconds.
    void SendNotice(eNoticeType type, const std::string& text, int secondsUntilClose, int playCount) {
        // The text is put into the JSON as it is. A quote or a backslash in it would break the
        // message.
        Notification::FUNC_SYNC_NOTICE(
            hub, {"SYNC_NOTICE",
                  {R"({"NT":)" + std::to_string(static_cast<int>(type)) + R"(,"M":")" + text +
                   R"(","I":5,"ClosingRemain":)" + std::to_string(secondsUntilClose) + R"(,"PlayCnt":)" +
                   std::to_string(playCount) + "}"}});
    }
    bool IsLineVisible() { return manager->Owner().FindDescendant("bar")->IsActive(); }
    // The time until the servers close, as the player reads it.
    std::string VisibleCountdown() {
        const auto label = manager->Owner().FindDescendant("closing");
        // A hidden label may still hold an old time, so its text is only read while it is active.
        return label->IsActive() ? label->Get<engine::Label>()->text : "none";
    }
    // Taking the log also empties it, so each call only covers what has happened since the one
    // before.
    bool HasOpenedMaintenanceScreen() {
        // The test has no scenes, so switching to this one is logged as an error.
        return stage.TakeLog().find("serverCheckScene") != std::string::npos;
    }
};

TEST_F(ServerNotices, NewsRunAcrossTheScreenAsOftenAsTheServerSays) {
    SendNotice(eNoticeType::Normal, "Hello", 0, 2);
    // The checks come at 1, 13.5, 19, 31.5 and 37 seconds. The passes run from 0 to 12 and from 17
    // to 29. A third one would start at 34, so the last check shows that there is none.
    for (const bool isVisible : {true, false, true, false, false}) {
        stage.Advance(1);
        EXPECT_EQ(IsLineVisible(), isVisible);
        stage.Advance(isVisible ? 11.5 : 4.5);  // a pass takes 12 seconds, a pause 5
    }
    // The text outlasts its last pass on the screen.
    EXPECT_EQ(Notification::CurrentState().notificationLineText, "Hello")
        << "the next scene can't show the notice again";
}

TEST_F(ServerNotices, OnlyUrgentNoticesAreShownDuringAMatch) {
    // The notice has to be held back both while a match loads and while it is played.
    for (const auto scene : {QivClient::eLoading, QivClient::eGame}) {
        client->UserSceneStays = scene;
        SendNotice(eNoticeType::Normal, "A new map", 0, 1);
        EXPECT_FALSE(IsLineVisible());
    }
    // The notice arrives while its line can't be shown, so it has to be kept until the screen is
    // active again.
    manager->Owner().SetActive(false);  // the screen is hidden while the match loads
    Notification::FUNC_SYNC_EMERGENCY_NOTICE(hub, {"SYNC_EMERGENCY_NOTICE", {R"({"M":"Leave now","I":5})"}});
    manager->Owner().SetActive(true);
    EXPECT_TRUE(IsLineVisible());
    // The line disappears at once, without waiting for the end of the pass.
    Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE(hub, {"SYNC_CANCEL_EMERGENCY_NOTICE", {"{}"}});
    EXPECT_FALSE(IsLineVisible());
}

// The server also sends events that begin later.
TEST_F(ServerNotices, BonusEventsAreOnlyActiveBetweenStartAndEnd) {
    using engine::Date;
    const Date noon = *Date::FromParts(2026, 3, 4, 12);
    const auto createEvent = [&](const char* id, double start, double end) {  // seconds after noon
        LobbyEventManager::EventInfo info;
        info.ID = id;
        info.TS = noon.PlusSeconds(start).ticks;
        info.TE = noon.PlusSeconds(end).ticks;
        return info;
    };
    // The first event ends at the very second at which the second one starts.
    LobbyEventManager::SetGameEventInfo({createEvent("first", -9, 9), createEvent("second", 9, 30)});
    // At second 9 only the second event may be active, so the start belongs to an event and the
    // end doesn't.
    for (const auto& [seconds, id] : {std::pair(0, "first"), {9, "second"}}) {
        Date::SetFixedTime(noon.PlusSeconds(seconds));
        const auto events = LobbyEventManager::ActiveEvents();
        // The size is checked first, because reading events[0] from an empty list would be
        // undefined.
        EXPECT_TRUE(events.size() == 1 && events[0].ID == id) << id;
    }
    // Gives the clock back to the tests that follow.
    Date::SetFixedTime({});
}

TEST_F(ServerNotices, TheMaintenanceScreenOpensWhenTheCountdownEnds) {
    // 3700 seconds are 1:01:40. After 1.1 seconds 3698.9 are left, which is rounded up to 3699, or
    // 1:01:39.
    SendNotice(eNoticeType::ServerCheck, "Maintenance", 3700, 1);
    stage.Advance(1.1);
    EXPECT_EQ(VisibleCountdown(), "01:39");  // minutes and seconds, without the hour
    // A later notice replaces the running countdown. Of its 3 seconds 1.9 are left after the wait,
    // shown as 2.
    SendNotice(eNoticeType::ServerCheck, "Sooner", 3, 1);
    stage.Advance(1.1);
    EXPECT_EQ(VisibleCountdown(), "00:02");
    SendNotice(eNoticeType::Cancel, "Never mind", 0, 1);
    EXPECT_EQ(VisibleCountdown(), "none");
    EXPECT_FALSE(IsLineVisible());
    // Longer than the 3 seconds of the cancelled countdown, which would have ended by now.
    stage.Advance(5);
    EXPECT_EQ(client->UserSceneStays, QivClient::eNone);
    EXPECT_FALSE(Notification::CurrentState().isServerClosing);

    SendNotice(eNoticeType::ServerCheck, "Now", 2, 1);
    stage.Advance(2.2);
    // The flag is cleared when the countdown ends, and not only when it is cancelled.
    EXPECT_FALSE(Notification::CurrentState().isServerClosing);
    EXPECT_TRUE(HasOpenedMaintenanceScreen());

    // The servers close earlier than this client has counted.
    SendNotice(eNoticeType::ServerCheck, "Soon", 60, 1);
    // With no time left the screen opens during this call, before another frame runs. The
    // countdown of 60 seconds has to stop as well.
    SendNotice(eNoticeType::ServerCheck, "", 0, 0);
    EXPECT_TRUE(HasOpenedMaintenanceScreen());
    // Passes the point at which the replaced countdown would have ended.
    stage.Advance(61);
    EXPECT_FALSE(HasOpenedMaintenanceScreen()) << "the countdown went on and opened the screen again";

    // The player changes to the servers of another region.
    SendNotice(eNoticeType::ServerCheck, "In a minute", 60, 1);
    // The reset has to end the countdown of the old region, or it would send the player to the
    // maintenance screen long after the change.
    engine::GlobalObjects::ResetGame();
    stage.Advance(310);
    EXPECT_FALSE(HasOpenedMaintenanceScreen());
}

}  // namespace
