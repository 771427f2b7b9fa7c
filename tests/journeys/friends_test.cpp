// Two players become friends on real servers. One of them uses the friends page, the other one sends messages
// directly.
#include "client/core/ui/message_manager.h"
#include "client/data/tables/game_data.h"
#include "client/social/buddy/buddy_menu_ui.h"
#include "engine/core/text.h"
#include "tests/journeys/client.h"

using namespace engine;
using QivSignalR::eConnectAddressType;

namespace {

// A player who has opened the friends page. Objects on the page are given by their path, like "tabs/search".
struct FriendsPageClient : JourneyClient {
    ContentsInfo info{eLoadContents::Friend, "friend", "", ""};
    Ref<SceneObject> page;

    FriendsPageClient(int port, const std::string& name)
        : JourneyClient(port, name, eConnectAddressType::buddy) {
        QivData::GameData::SetStringInfoTable(R"([{"Index":110360,"Value":"away"},
            {"Index":110361,"Value":"in the lobby"},{"Index":110362,"Value":"in a room"},{"Index":100357,"Value":"delete"}])");
        page = &OpenPage<BuddyMenuUi>("ui_lobby/friend", info)->Owner();
    }
    Ref<SceneObject> FindObject(const std::string& path) const {
        Ref<SceneObject> object = page;
        for (std::size_t begin = 0, slash = 0; object && slash != path.npos; begin = slash + 1) {
            slash = path.find('/', begin);
            object = object->FindDescendant(path.substr(begin, slash - begin));
        }
        return object;
    }
    bool Shows(const std::string& path) const {
        const auto object = FindObject(path);
        return object && object->IsActive();
    }
    std::string VisibleText(const std::string& path) const {
        return Shows(path) ? FindObject(path)->Get<Label>()->text : "";
    }
    void Tap(const std::string& path) {
        WaitUntil(path.c_str(), [&] { return Shows(path) && !Ui::current->isInputBlocked; });
        const auto area = stage.ui.TouchAreaAt(TestApp::CentreInPixels(*FindObject(path)));
        ASSERT_TRUE(area) << path << " can't be touched";
        stage.Tap(area);
        stage.RunFrames(2);
    }
    void EnterText(const std::string& path, const std::string& text) {
        FindObject(path)->Get<TextInput>()->text = text;
    }
    void SearchFor(const std::string& name) {
        Tap("tabs/search");
        EnterText("pages/search/field", name);
        Tap("pages/search/find");
    }
    void WaitForText(const std::string& path, const std::string& text) {
        WaitUntil(text.c_str(), [&] { return VisibleText(path) == text; });
    }
};

struct FriendsOnServers : TestHost {};

TEST_F(FriendsOnServers, CanBeFoundAddedAndRemoved) {
    const std::string kSuccess = "0", kFriendName = "mine/players/friend/name";
    const std::string kFriendState = "mine/players/friend/state", kFriendCount = "mine/head/count";
    GameClient bruno(port, "Bruno");
    RawClient brunosFriendsHub(port, "BuddyHub");
    const auto callAsBruno = [&](const std::string& method, const std::string& fields) {
        return FindJsonValue(brunosFriendsHub.Call(method, bruno.RequestJson(fields)), "RS");
    };
    EXPECT_EQ(callAsBruno("ANS_LOGIN", R"("NN":"Bruno")"), kSuccess);

    FriendsPageClient anna(port, "Anna");
    anna.WaitUntil("the lists", [&] { return !anna.Shows("waiting"); });

    // Anna finds Bruno by his name and sends him a request, which he accepts.
    anna.SearchFor("bruno");
    anna.WaitForText("pages/search/friend/name", "Bruno");
    anna.Tap("pages/search/friend/ask");
    anna.WaitUntil("the answer to her request", [&] { return !anna.Shows("pages/search/friend"); });
    EXPECT_FALSE(Buddy_Interwork::Find("Bruno")) << "Bruno is still in one of her lists";
    EXPECT_EQ(callAsBruno("ANS_PROCESS_BUDDY_REQUEST", R"("NN":"Anna","R":1)"), kSuccess);

    // Anna's page follows Bruno's name and where he is.
    anna.Tap("tabs/friends");
    anna.WaitForText(kFriendName, "Bruno");
    EXPECT_EQ(anna.VisibleText(kFriendCount), "1 / 1");
    EXPECT_EQ(anna.VisibleText(kFriendState), "in the lobby");
    for (const char* name : {"Bertram", "Bruno"}) {
        bruno.CallLobby("ANS_XJ_SET_NICKNAME", "\"NN\":\"" + std::string(name) + "\"");
        anna.WaitForText(kFriendName, name);
        EXPECT_EQ(anna.VisibleText(kFriendCount), "1 / 1");
    }
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    anna.WaitForText(kFriendState, "in a room");
    bruno.CallLobby("ANS_CHANNEL_LEAVE");
    anna.WaitForText(kFriendState, "away");
    EXPECT_EQ(anna.VisibleText(kFriendCount), "0 / 1");

    // Bruno removes Anna from his friends, and sends her a request later.
    EXPECT_EQ(callAsBruno("ANS_DELETE_BUDDY", R"("NN":"Anna")"), kSuccess);
    anna.WaitUntil("an empty list", [&] { return anna.Shows("mine/empty"); });
    EXPECT_EQ(callAsBruno("ANS_REQUEST_BUDDY", R"("NN":"Anna")"), kSuccess);
    anna.WaitUntil("the mark for new requests", [&] { return anna.Shows("tabs/requests/news"); });
    anna.Tap("tabs/requests");
    anna.Tap("pages/requests/friend/yes");
    anna.WaitUntil("an empty list of requests", [&] { return anna.Shows("pages/requests/empty"); });
    EXPECT_FALSE(anna.Shows("tabs/requests/news"));
    anna.Tap("tabs/friends");
    anna.WaitForText(kFriendName, "Bruno");

    // The search offers no request to players who are friends already.
    anna.SearchFor("bruno");
    anna.WaitForText("pages/search/friend/name", "Bruno");
    EXPECT_FALSE(anna.Shows("pages/search/friend/ask"));
    anna.Tap("tabs/friends");

    // To remove a friend, Anna has to type a word, so that she doesn't do it by mistake.
    anna.Tap("mine/players/friend");
    anna.Tap("ofFriend/part");
    anna.Tap("remove/yes");
    EXPECT_TRUE(anna.Shows("remove/question")) << "Bruno was removed without the word";
    anna.EnterText("remove/field", "delete");
    anna.Tap("remove/yes");
    anna.WaitUntil("an empty list", [&] { return anna.Shows("mine/empty"); });

    // If both send a request at the same time, they become friends at once.
    anna.SearchFor("bruno");
    anna.WaitUntil("the button for a request", [&] { return anna.Shows("pages/search/friend/ask"); });
    EXPECT_EQ(callAsBruno("ANS_REQUEST_BUDDY", R"("NN":"Anna")"), kSuccess);
    anna.Tap("pages/search/friend/ask");
    const auto message = World::current->Find<MessageElement>(ObjectFilter::All);
    const std::string nowFriends =
        "No Message110374";  // the text's id, because the test has no table of texts for it
    anna.WaitUntil("the message that they are friends", [&] { return message->m_Label->text == nowFriends; });
    anna.stage.TakeLog();
}

}  // namespace
