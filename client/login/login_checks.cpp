#include "client/login/login_checks.h"

#include <array>
#include <charconv>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/popup_manager.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "engine/application/application.h"
#include "engine/input/controls.h"
#include "engine/ui/ui.h"

using namespace engine;

namespace {

// Where the app's newer versions are.
constexpr const char* kPlayStorePage = "https://play.google.com/store/apps/details?id=com.qiv.client";
constexpr const char* kOneStorePage = "https://m.onestore.co.kr/mobilepoc/apps/appsDetail.omp?prodId=qiv";

void OpenStoreAndQuit() {
    const auto* device = PlatformDependency::Elements::nativeProxy();
    const std::string store = device ? device->GetStoreName() : "";
    Application::Instance().OpenUrl(store == "playstore" ? kPlayStorePage : kOneStorePage);
    LoginChecks::QuitGame();
}

// Major, minor, patch; what is missing or no number counts as 0.
std::array<int, 3> VersionOf(const std::string& text) {
    std::array<int, 3> parts{};
    const char* at = text.data();
    const char* const end = at + text.size();
    for (int& part : parts) {
        at = std::from_chars(at, end, part).ptr;
        if (at == end || *at++ != '.') break;
    }
    return parts;
}

}  // namespace

void LoginChecks::QuitGame() {
    if (const auto client = Define::QivClient()) client->QuitGame();
}

void LoginChecks::UpdateEscapeKeyDown() {
    const bool isBusy = PopupManager::IsActiveIssueToken() || (Ui::current && Ui::current->blocked);
    if (!isBusy && Controls::Instance().Pressed(keys::Escape))
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, 100761, &QuitGame, {});
}

bool LoginChecks::ShowUpdatePopupIfOutdated(Handler<> next) {
    const auto mine = VersionOf(Application::Instance().version);
    const auto newest = VersionOf(ServiceManager::Instance().platformConfig.BuildVersion);
    if (mine >= newest) return false;
    if (mine[0] < newest[0])
        PopupManager::ShowCommonPopup(ePopupType::OneButton, 100918, 100939, &OpenStoreAndQuit, {});
    else
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, 100918, 100919, &OpenStoreAndQuit,
                                      std::move(next));
    return true;
}
