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

constexpr int kQuitQuestion = 100761;
constexpr int kNewVersionTitle = 100918;
constexpr int kUpdateQuestion = 100919;  // "A newer version is out. Get it now?"
constexpr int kUpdateRequired = 100939;  // "This version is too old to play. Please update."

constexpr const char* kPlayStorePage = "https://play.google.com/store/apps/details?id=com.qiv.client";
constexpr const char* kOneStorePage = "https://m.onestore.co.kr/mobilepoc/apps/appsDetail.omp?prodId=qiv";

// Opens the app's page in the store that it was installed from, and quits so that it can be updated.
void OpenStoreAndQuit() {
    const auto* device = PlatformDependency::Elements::nativeProxy();
    const std::string storeName = device ? device->GetStoreName() : "";
    Application::Instance().OpenUrl(storeName == "playstore" ? kPlayStorePage : kOneStorePage);
    LoginChecks::QuitGame();
}

// Reads the major, minor and patch number of a version like "1.3.0". Missing or unreadable numbers are 0.
std::array<int, 3> ParseVersion(const std::string& text) {
    std::array<int, 3> numbers{};
    const char* position = text.data();
    const char* const end = position + text.size();
    for (int& number : numbers) {
        position = std::from_chars(position, end, number).ptr;
        if (position == end || *position != '.') break;
        ++position;
    }
    return numbers;
}

}  // namespace

void LoginChecks::QuitGame() {
    if (const auto client = Define::QivClient()) client->QuitGame();
}

// If the player presses the back key, asks whether to quit the game. Does nothing while a popup is open or
// input is blocked.
void LoginChecks::UpdateEscapeKeyDown() {
    const bool hasOpenPopup = PopupManager::IsActiveIssueToken();
    const bool isInputBlocked = Ui::current && Ui::current->isInputBlocked;
    if (hasOpenPopup || isInputBlocked) return;
    if (Controls::Instance().WasPressed(keys::Escape))
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, kQuitQuestion, &QuitGame, {});
}

// Shows a popup if a newer version of the app is out, and returns whether it did. A new major version is
// required; other updates can be declined.
bool LoginChecks::ShowUpdatePopupIfOutdated(Handler<> onDeclined) {
    const auto installed = ParseVersion(Application::Instance().version);
    const auto newest = ParseVersion(ServiceManager::Instance().platformConfig.BuildVersion);
    if (installed >= newest) return false;

    const bool isUpdateRequired = installed[0] < newest[0];  // the first number is the major version
    if (isUpdateRequired)
        PopupManager::ShowCommonPopup(ePopupType::OneButton, kNewVersionTitle, kUpdateRequired,
                                      &OpenStoreAndQuit, {});
    else
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, kNewVersionTitle, kUpdateQuestion,
                                      &OpenStoreAndQuit, std::move(onDeclined));
    return true;
}
