#include "client/login/native_bridge.h"

#include "client/login/platform/platform_dependency.h"
#include "engine/application/application.h"
#include "engine/assets/texture.h"
#include "engine/core/files.h"
#include "engine/render/window.h"
#include "engine/scene/class_info.h"

using namespace engine;
using PlatformDependency::Elements;

FIELDS(NaverPlug, void)
FIELDS(NativeMessageReceiver, void)
METHODS(NaverPlug, OnClickGlinkButton, OnLogin, OnLogout, OnClickScreenShotButton)
METHODS(NativeMessageReceiver, OnNetworkChanged, OnReconnected, OnGoogleLoginResult, OnLogOutResult)
REGISTER_COMPONENT(NaverPlug)
REGISTER_COMPONENT(NativeMessageReceiver)

void NaverPlug::OnCreated() {
    auto* forum = Elements::naverCafe();
    Owner().SetActive(forum != nullptr);
    if (forum) forum->Init();
}
void NaverPlug::OnClickGlinkButton() {
    if (auto* forum = Elements::naverCafe()) forum->OnClickGlinkButton();
}
void NaverPlug::OnLogin() {
    if (auto* forum = Elements::naverCafe()) forum->Login();
}
void NaverPlug::OnLogout() {
    if (auto* forum = Elements::naverCafe()) forum->Logout();
}
void NaverPlug::SyncGameUserId(const std::string& userNickName) {
    if (auto* forum = Elements::naverCafe()) forum->SyncGameUserID(userNickName);
}

// Takes a screenshot and posts it in the forum. If the previous screenshot isn't posted yet, the new one
// replaces it.
void NaverPlug::OnClickScreenShotButton() {
    if (!Elements::naverCafe()) return;
    _coScreenShot.Stop();
    _coScreenShot = RunCoroutine(SaveScreenShot());
}

// Takes a screenshot once the frame is drawn, stores it as a file, and posts it in the forum.
Coroutine NaverPlug::SaveScreenShot() {
    co_await EndOfFrame();
    const auto screenshot = Window::instance ? Window::instance->Screenshot() : nullptr;
    co_await NextFrame();
    const auto path = Application::Instance().dataFolder / "GLShareImage.png";
    auto* forum = Elements::naverCafe();
    if (!forum || !screenshot) co_return;
    if (WriteFile(path, screenshot->ToPng())) forum->ArticlePostWithImage(path.string());
}
