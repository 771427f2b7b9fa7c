// Two players become friends on a real host; one of them through the friends' page.
#include "client/core/ui/message_manager.h"
#include "client/data/tables/game_data.h"
#include "client/social/buddy/buddy_menu_ui.h"
#include "engine/core/text.h"
#include "tests/journeys/client.h"

using namespace engine;
using QivSignalR::eConnectAddressType;

namespace {

struct FriendsOfAHost : TestHost {};

struct PageClient : JourneyClient {
    ContentsInfo info{eLoadContents::Friend, "friend", "", ""};
    Ref<SceneObject> page;

    PageClient(int port, const std::string& name) : JourneyClient(port, name, eConnectAddressType::buddy) {
        QivData::GameData::SetStringInfoTable(R"([{"Index":110360,"Value":"away"},
            {"Index":110361,"Value":"in the lobby"},{"Index":110362,"Value":"in a room"},{"Index":100357,"Value":"delete"}])");
        page = &OpenPage<BuddyMenuUi>("ui_lobby/friend", info)->Owner();
    }
    Ref<SceneObject> FindObject(const std::string& path) const {
        Ref<SceneObject> object = page;
        for (std::size_t from = 0, slash = 0; object && slash != path.npos; from = slash + 1) {
            slash = path.find('/', from);
            object = object->FindDescendant(path.substr(from, slash - from));
        }
        return object;
    }
    bool Shows(const std::string& path) const {
        const auto object = FindObject(path);
        return object && object->IsActive();
    }
    std::string Text(const std::string& path) const {
        return Shows(path) ? FindObject(path)->Get<Label>()->text : "";
    }
    void Tap(const std::string& path) {
        WaitUntil(path.c_str(), [&] { return Shows(path) && !Ui::current->isBlocked; });
        const auto area = stage.ui.TouchAreaAt(TestApp::CentreInPixels(*FindObject(path)));
        ASSERT_TRUE(area) << path << " can't be touched";
        stage.Tap(area);
        stage.RunFrames(2);
    }
};

TEST_F(FriendsOfAHost, FindAskAnswerAndPart) {
    GameClient bruno(port, "Bruno");
    RawClient brunos(port, "BuddyHub");
    const auto ask = [&](const std::string& method, const std::string& fields) {
        return FindJsonValue(brunos.Call(method, bruno.RequestJson(fields)), "RS");
    };
    EXPECT_EQ(ask("ANS_LOGIN", R"("NN":"Bruno")"), "0");

    PageClient anna(port, "Anna");
    anna.WaitUntil("the lists", [&] { return !anna.Shows("waiting"); });

    // He is found by his name and asked.
    anna.Tap("tabs/search");
    anna.FindObject("pages/search/field")->Get<TextInput>()->text = "bruno";
    anna.Tap("pages/search/find");
    anna.WaitUntil("Bruno", [&] { return anna.Text("pages/search/friend/name") == "Bruno"; });
    anna.Tap("pages/search/friend/ask");
    anna.WaitUntil("an answer", [&] { return !anna.Shows("pages/search/friend"); });
    EXPECT_FALSE(Buddy_Interwork::Find("Bruno")) << "he was suggested before";
    EXPECT_EQ(ask("ANS_PROCESS_BUDDY_REQUEST", R"("NN":"Anna","R":1)"), "0");

    anna.Tap("tabs/friends");
    anna.WaitUntil("a friend", [&] { return anna.Text("mine/players/friend/name") == "Bruno"; });
    EXPECT_EQ(anna.Text("mine/head/count"), "1 / 1");
    EXPECT_EQ(anna.Text("mine/players/friend/state"), "in the lobby");
    for (const char* name : {"Bertram", "Bruno"}) {
        bruno.CallLobby("ANS_XJ_SET_NICKNAME", "\"NN\":\"" + std::string(name) + "\"");
        anna.WaitUntil("another name", [&] { return anna.Text("mine/players/friend/name") == name; });
        EXPECT_EQ(anna.Text("mine/head/count"), "1 / 1");
    }
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    anna.WaitUntil("in a room", [&] { return anna.Text("mine/players/friend/state") == "in a room"; });
    bruno.CallLobby("ANS_CHANNEL_LEAVE");
    anna.WaitUntil("offline", [&] { return anna.Text("mine/players/friend/state") == "away"; });
    EXPECT_EQ(anna.Text("mine/head/count"), "0 / 1");

    // He goes for good, and comes back by asking himself.
    EXPECT_EQ(ask("ANS_DELETE_BUDDY", R"("NN":"Anna")"), "0");
    anna.WaitUntil("nobody", [&] { return anna.Shows("mine/empty"); });
    EXPECT_EQ(ask("ANS_REQUEST_BUDDY", R"("NN":"Anna")"), "0");
    anna.WaitUntil("news", [&] { return anna.Shows("tabs/requests/news"); });
    anna.Tap("tabs/requests");
    anna.Tap("pages/requests/friend/yes");
    anna.WaitUntil("no more requests", [&] { return anna.Shows("pages/requests/empty"); });
    EXPECT_FALSE(anna.Shows("tabs/requests/news"));
    anna.Tap("tabs/friends");
    anna.WaitUntil("a friend again", [&] { return anna.Text("mine/players/friend/name") == "Bruno"; });

    // Who looks for him needn't ask him again.
    anna.Tap("tabs/search");
    anna.FindObject("pages/search/field")->Get<TextInput>()->text = "bruno";
    anna.Tap("pages/search/find");
    anna.WaitUntil("him", [&] { return anna.Text("pages/search/friend/name") == "Bruno"; });
    EXPECT_FALSE(anna.Shows("pages/search/friend/ask"));
    anna.Tap("tabs/friends");

    // The word protects him from a slip of the finger.
    anna.Tap("mine/players/friend");
    anna.Tap("ofFriend/part");
    anna.Tap("remove/yes");
    EXPECT_TRUE(anna.Shows("remove/question"));
    anna.FindObject("remove/field")->Get<TextInput>()->text = "delete";
    anna.Tap("remove/yes");
    anna.WaitUntil("nobody again", [&] { return anna.Shows("mine/empty"); });

    // Both ask at once: the later one has said yes.
    anna.Tap("tabs/search");
    anna.FindObject("pages/search/field")->Get<TextInput>()->text = "bruno";
    anna.Tap("pages/search/find");
    anna.WaitUntil("him again", [&] { return anna.Shows("pages/search/friend/ask"); });
    EXPECT_EQ(ask("ANS_REQUEST_BUDDY", R"("NN":"Anna")"), "0");
    anna.Tap("pages/search/friend/ask");
    const auto message = World::current->Find<MessageElement>(ObjectFilter::All);
    anna.WaitUntil("the news", [&] { return message->m_Label->text == "No Message110374"; });
    anna.stage.TakeLog();
}

}  // namespace
