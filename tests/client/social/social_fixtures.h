// The pages for chat, mail, profile and friends with their own layouts, on mocked servers.
#pragma once

#include "client/core/ui/contents_info.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/lobby_scene_btn.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "tests/client/screen_fixtures.h"

// The local player "Heron_7" is in the lobby, with the user key "me".
struct SocialTest : PopupTest {
    using Strings = std::vector<std::string>;

    ContentsInfo info;  // the argument with which a page is opened

    SocialTest() {
        using QivSignalR::eConnectAddressType;
        using QivSignalR::Manager;
        QivData::GameData::SetStringInfoTable(R"([
            {"Index":153,"Value":"matches"},{"Index":154,"Value":"won"},{"Index":155,"Value":"lost"},
            {"Index":157,"Value":"h"},{"Index":158,"Value":"min"},{"Index":300020,"Value":"Rifle"},
            {"Index":200027,"Value":"gold"},{"Index":407,"Value":"You received {0} and {1} more."},
            {"Index":110856,"Value":"{0:N0} {1}"},
            {"Index":2084,"Value":"You received {0}."},{"Index":110316,"Value":"Taken already"},
            {"Index":100410,"Value":"System"},{"Index":100914,"Value":"Connection lost"},
            {"Index":200172,"Value":"Again in {0} s"},{"Index":100367,"Value":"Sent"}])");
        MyInfo::Instance().UKey = "me";
        MyInfo::Instance().NickName = "Heron_7";
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
        Manager::AddConnectAddress(eConnectAddressType::chatLobby, "chat_lobby_server", "http://chat");
        Manager::Connect(eConnectAddressType::lobby, {QivSignalR::eHubType::lobby}, {});
        stage.RunFrames(1);
    }

    template <class Page>
    engine::Ref<Page> OpenPage(const std::string& layout) {
        const auto page = LoadLayout(layout)->template Get<Page>();
        page->Enter(&info, {});
        stage.Advance(0.5);
        return page;
    }
    // The text of a label, or "" if it isn't visible.
    std::string TextOf(const std::string& name) {
        const auto object = FindObject(name);
        return object && object->IsActive() ? object->Get<engine::Label>()->text : "";
    }
    // The contents of all messages that the client has sent with this method.
    Strings SentMessages(const std::string& method) const {
        Strings texts;
        for (const auto& request : servers.requests)
            if (request.method == "FUNC_" + method) texts.push_back(request.text);
        return texts;
    }

    // Creates a lobby whose only menu button opens this page. Returns the mark that the button shows when the
    // page has news.
    engine::Ref<engine::SceneObject> CreateMenuMark(const std::string& page) {
        for (const char* request : {"INVENTORY_NEW_ITEM", "DELETE_EXPIRE_ITEM"})
            servers.answers[std::string("FUNC_ANS_") + request] = R"({"RS":0})";
        stage.AddLayout(R"({"name":"lobby","LobbyScene":{"contentsBtns":["button"]},"children":[
            {"name":"button","LobbySceneBtn":{"indicator":"news"},"children":[
                {"name":"news","active":false,"Sprite":{}}]}]})");
        const auto button = stage.world.Find<LobbySceneBtn>();
        button->key = page;
        return &button->indicator->Owner();
    }
};
