// The client of one player in the lobby, connected to real servers in the same process.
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

    // Signs in as a new player. `server` is the one that the test is about.
    JourneyClient(int port, const std::string& name, QivSignalR::eConnectAddressType server)
        : account(port, name) {
        MyInfo::Instance().UKey = account.userKey;
        MyInfo::Instance().NickName = name;
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(server, "server",
                                               "http://127.0.0.1:" + std::to_string(port) + "/hub");
    }
    ~JourneyClient() override { QivSignalR::Manager::CloseAll(); }

    // Runs frames until the condition is true. If that takes too long, the test fails, and `description` says
    // what was missing.
    void WaitUntil(const char* description, const std::function<bool()>& condition) {
        constexpr std::chrono::seconds kTimeout(20);
        const auto end = std::chrono::steady_clock::now() + kTimeout;
        while (!condition() && std::chrono::steady_clock::now() < end) {
            stage.RunFrames(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(4));
        }
        ASSERT_TRUE(condition()) << account.device << " waited in vain: " << description;
    }

    // Opens a page as the lobby does, together with the layout that shows short messages over it.
    template <class Page>
    engine::Ref<Page> OpenPage(const std::string& layoutName, ContentsInfo& info) {
        engine::Copy(tools::ReadSourceLayout("content", "parts/messages").get());
        const auto layout = tools::ReadSourceLayout("content", layoutName);
        layout->SetActive(false);
        const auto page = engine::Copy(layout.get())->template Get<Page>();
        page->Enter(&info, {});
        stage.RunFrames(20);
        stage.TakeLog();  // errors about textures that only the game has
        return page;
    }
};
