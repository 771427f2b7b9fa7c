// One player's client on a real host, from the lobby on.
#pragma once

#include <chrono>

#include "client/core/ui/contents_info.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "tests/host/test_host.h"
#include "tests/test_app.h"
#include "tools/sources.h"

struct JourneyClient : engine::Object {
    engine::TestApp stage;
    const LobbyClient account;

    JourneyClient(int port, const std::string& name, QivSignalR::eConnectAddressType server)
        : account(port, name) {
        MyInfo::Instance().UKey = account.userKey;
        MyInfo::Instance().NickName = name;
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(server, "server",
                                               "http://127.0.0.1:" + std::to_string(port) + "/hub");
    }
    ~JourneyClient() override { QivSignalR::Manager::CloseAll(); }

    void WaitUntil(const char* what, const std::function<bool()>& reached) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!reached() && std::chrono::steady_clock::now() < end) {
            stage.RunFrames(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(4));
        }
        ASSERT_TRUE(reached()) << account.device << ": " << what;
    }

    // A page as the lobby opens it, and the short messages over it.
    template <class Page>
    engine::Ref<Page> OpenPage(const std::string& name, ContentsInfo& info) {
        engine::Copy(tools::ReadSourceLayout("content", "parts/messages").get());
        const auto layout = tools::ReadSourceLayout("content", name);
        layout->SetActive(false);
        const auto page = engine::Copy(layout.get())->template Get<Page>();
        page->Enter(&info, {});
        stage.RunFrames(20);
        stage.TakeLog();  // pictures that only the program has
        return page;
    }
};
