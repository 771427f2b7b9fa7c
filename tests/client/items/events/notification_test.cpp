#include "client/items/events/notification.h"

#include "client/core/qiv_client.h"
#include "client/items/events/lobby_event_manager.h"
#include "client/items/events/notification_manager.h"
#include "client/net/hub.h"
#include "client/net/protocol/base_protocol.h"
#include "engine/core/date.h"
#include "tests/test_app.h"

namespace {

struct ServerNotices : testing::Test, engine::Object {
    engine::TestApp stage;
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    QivSignalR::Hub hub{QivSignalR::eHubType::lobby};
    engine::Ref<NotificationManager> shown =
        stage
            .AddLayout(
                R"({ "NotificationManager": { "messageLineElement": "news", "countDownElement": "closing" },
        "children": [ { "name": "news", "NoticeMessageLineElement": { "flowText": "text", "lineWidget": "bar", "flowText_Tween": "text" }, "children": [
            { "name": "bar", "active": false, "Widget": { "size": [1000, 45] }, "children": [ { "name": "text", "Label": { "pivot": [0, 0.5] }, "PositionTween": { "enabled": false } } ] } ] },
          { "name": "closing", "active": false, "NoticeCountDownElement": { "_timeLabel": "." }, "Label": {} } ] })")
            ->Get<NotificationManager>();

    ServerNotices() { NotificationManager::SetCurrent(shown); }
    void Tell(int type, const std::string& text, int seconds, int passes) {
        Notification::FUNC_SYNC_NOTICE(
            hub, {"SYNC_NOTICE",
                  {R"({"NT":)" + std::to_string(type) + R"(,"M":")" + text + R"(","I":5,"ClosingRemain":)" +
                   std::to_string(seconds) + R"(,"PlayCnt":)" + std::to_string(passes) + "}"}});
    }
    bool Line() { return shown->Owner().FindDescendant("bar")->IsActive(); }
    std::string Closing() {
        const auto label = shown->Owner().FindDescendant("closing");
        return label->IsActive() ? label->Get<engine::Label>()->text : "none";
    }
};

TEST_F(ServerNotices, NewsRunAcrossAsOftenAsAsked) {
    Tell(0, "Hello", 0, 2);
    for (const bool visible : {true, false, true, false, false}) {
        stage.Advance(1);
        EXPECT_EQ(Line(), visible);
        stage.Advance(visible ? 11.5 : 4.5);
    }
    EXPECT_EQ(Notification::CurrentState().notificationLineText, "Hello") << "the next scene shows it again";
}

TEST_F(ServerNotices, OnlyWhatIsUrgentReachesAMatch) {
    for (const auto place : {QivClient::eLoading, QivClient::eGame}) {
        client->UserSceneStays = place;
        Tell(0, "A new map", 0, 1);
        EXPECT_FALSE(Line());
    }
    shown->Owner().SetActive(false);  // the match still loads
    Notification::FUNC_SYNC_EMERGENCY_NOTICE(hub, {"SYNC_EMERGENCY_NOTICE", {R"({"M":"Leave now","I":5})"}});
    shown->Owner().SetActive(true);
    EXPECT_TRUE(Line());
    Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE(hub, {"SYNC_CANCEL_EMERGENCY_NOTICE", {"{}"}});
    EXPECT_FALSE(Line());
}

// The server also tells what comes next.
TEST_F(ServerNotices, ABonusShowsWhileItRuns) {
    using engine::Date;
    const Date noon = *Date::FromParts(2026, 3, 4, 12);
    const auto event = [&](const char* id, double from, double to) {
        LobbyEventManager::EventInfo info;
        info.ID = id;
        info.TS = noon.PlusSeconds(from).ticks;
        info.TE = noon.PlusSeconds(to).ticks;
        return info;
    };
    LobbyEventManager::SetGameEventInfo({event("today", -9, 9), event("tomorrow", 9, 30)});
    for (const auto& [now, id] : {std::pair(0, "today"), {9, "tomorrow"}}) {
        Date::SetFixedTime(noon.PlusSeconds(now));
        const auto events = LobbyEventManager::ActiveEvents();
        EXPECT_TRUE(events.size() == 1 && events[0].ID == id) << id;
    }
    Date::SetFixedTime({});
}

TEST_F(ServerNotices, ServersCloseWhenTheTimeIsOver) {
    Tell(1, "Maintenance", 3700, 1);
    stage.Advance(1.1);
    EXPECT_EQ(Closing(), "01:39");
    Tell(1, "Sooner", 3, 1);
    stage.Advance(1.1);
    EXPECT_EQ(Closing(), "00:02");
    Tell(5, "Never mind", 0, 1);
    EXPECT_EQ(Closing(), "none");
    EXPECT_FALSE(Line());
    stage.Advance(5);
    EXPECT_EQ(client->UserSceneStays, QivClient::eNone);
    EXPECT_FALSE(Notification::CurrentState().isServerClosing);

    Tell(1, "Now", 2, 1);
    stage.Advance(2.2);
    EXPECT_FALSE(Notification::CurrentState().isServerClosing);
    EXPECT_NE(stage.TakeLog().find("serverCheckScene"), std::string::npos);

    Tell(1, "Soon", 60, 1);
    Tell(1, "", 0, 0);  // his clock was late
    EXPECT_NE(stage.TakeLog().find("serverCheckScene"), std::string::npos);
    stage.Advance(61);
    EXPECT_EQ(stage.TakeLog().find("serverCheckScene"), std::string::npos) << "once is enough";

    Tell(1, "In a minute", 60, 1);
    engine::ProcessState::ResetGame();  // he goes to another region
    stage.Advance(310);
    EXPECT_EQ(stage.TakeLog().find("serverCheckScene"), std::string::npos);
}

}  // namespace
