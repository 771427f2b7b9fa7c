// The tabs of the options page for the account, coupons, language and region.
#include <algorithm>

#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_main.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/login/nickname_popup.h"
#include "client/login/options/game_option_ui.h"
#include "client/login/service_manager.h"
#include "client/login/web_pages.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/return_type.h"
#include "engine/application/application.h"
#include "engine/core/date.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon;
using PlatformDependency::Elements;

namespace {

constexpr int kLogoutQuestion = 100848;
constexpr int kLoginQuestion = 100847;         // "Log in with this account?"
constexpr int kChangeRegionQuestion = 101175;  // "Changing the region logs you out. Go on?"
constexpr int kNewsSettings = 100834;          // "News by day: {1}. At night: {2}. ({0})"
constexpr int kYes = 100835, kNo = 100836;     // the values in the text above

constexpr int kCouponTitle = 101017;
constexpr int kCouponInvalid = 101006;
constexpr int kCouponExpired = 101008;
constexpr int kCouponUsed = 101009;
constexpr int kCouponAccepted = 101010;
constexpr int kCouponLength = 16;

// Returns the id of the text that tells the player whether a coupon was accepted, or why not.
int CouponResultText(int result) {
    switch (result) {
        case eRtn_Success:
            return kCouponAccepted;
        case eRtn_Already_Used_Coupon:
            return kCouponUsed;
        case eRtn_Period_Expired_Coupon:
            return kCouponExpired;
        default:
            return QivSignalR::ErrorTextId(result, kCouponInvalid);
    }
}

}  // namespace

// ---- the account ----

// Binds the buttons of the tab for the player's account and for push messages.
void GameOptionUi::InitAccountTab() {
    _pushAccepBtn->_OnClickEvent.Add({this, [this] { OnTogglePushAccept(true); }});
    _pushDeniedBtn->_OnClickEvent.Add({this, [this] { OnTogglePushAccept(false); }});
    _nightPushAcceptBtn->_OnClickEvent.Add({this, [this] { OnToggleNightPushAccept(true); }});
    _nightPushDeniedBtn->_OnClickEvent.Add({this, [this] { OnToggleNightPushAccept(false); }});
    _privacyPolicyBtn->onClick.Set(&PopupManager::ShowPrivacyPolicyPopup);
    _termsOfServiceBtn->onClick.Set(&PopupManager::ShowTermsOfServicePopup);
    _logoutButton->onClick.Set({this, &GameOptionUi::OnClickLogout});
    if (nickNameChange) nickNameChange->onClick.Set({this, &GameOptionUi::OnClickNickNameChange});
    if (auto* webView = Elements::webView()) webView->Init();
}

void GameOptionUi::OnFrame() { WebPages::CloseOnTouch(); }
void GameOptionUi::OnDestroyed() {
    if (auto* webView = Elements::webView()) webView->OnDestroy();
}

void GameOptionUi::OpenPrivacyPolicy() { WebPages::Open(&PlatformDependency::IWebView::OpenPrivacyPolicy); }
void GameOptionUi::OpenTermsOfService() { WebPages::Open(&PlatformDependency::IWebView::OpenTermsOfService); }

// Updates the tab that shows the account.
void GameOptionUi::UpdateSocialTabUi() {
    CheckPushAccepted();
    SetUserLoginInfomation();
}

// Selects the buttons that show whether the player accepts push messages, by day and at night. Each choice
// has two buttons: one for yes and one for no.
void GameOptionUi::CheckPushAccepted() {
    const auto* push = Elements::pushMessage();
    const bool isAccepted = push && push->GetAgreeToProvide();
    const bool isAcceptedAtNight = push && push->GetNightAgreeToProvide();
    _pushAccepBtn->SetSelect(isAccepted);
    _pushDeniedBtn->SetSelect(!isAccepted);
    _nightPushAcceptBtn->SetSelect(isAcceptedAtNight);
    _nightPushDeniedBtn->SetSelect(!isAcceptedAtNight);
}

// Accepts or refuses push messages. Refusing them includes those at night.
void GameOptionUi::OnTogglePushAccept(bool isOn) {
    if (auto* push = Elements::pushMessage()) {
        push->SetAgreeToProvide(isOn);
        if (!isOn) push->SetNightAgreeToProvide(false);
    }
    CheckPushAccepted();
    ShowPushToastMessage();
}

// Accepts or refuses push messages at night. Accepting them includes those by day.
void GameOptionUi::OnToggleNightPushAccept(bool isOn) {
    if (auto* push = Elements::pushMessage()) {
        push->SetNightAgreeToProvide(isOn);
        if (isOn) push->SetAgreeToProvide(true);
    }
    CheckPushAccepted();
    ShowPushToastMessage();
}

// Confirms to the player which push messages are accepted from today on.
void GameOptionUi::ShowPushToastMessage() {
    constexpr float kMessageSeconds = 1;
    const auto* push = Elements::pushMessage();
    const bool isAccepted = push && push->GetAgreeToProvide();
    const bool isAcceptedAtNight = push && push->GetNightAgreeToProvide();
    const auto yesOrNo = [](bool isYes) { return UILabelEx::GetString(isYes ? kYes : kNo); };
    const std::string today =
        ServiceManager::Instance().localizing.FormatDate(Date::LocalNow(), "yyyy.MM.dd");
    const std::string message =
        Format(UILabelEx::GetString(kNewsSettings), today, yesOrNo(isAccepted), yesOrNo(isAcceptedAtNight));
    MessageManager::AddMessage(MessageManager::Normal, message, kMessageSeconds);
}

// Shows the icon of the provider whose account the player uses, and the first characters of the account's
// key.
void GameOptionUi::SetUserLoginInfomation() {
    // By eProviderType: guest, Facebook, Google, the publisher, Apple.
    static constexpr const char* providerIcons[] = {"login_id_icon", "icon_facebook", "", "icon_xj",
                                                    "icon_apple"};
    const auto provider = static_cast<std::size_t>(Blackboard::Instance().LastLoginType);
    if (provider >= std::size(providerIcons))
        return QivLog::LogError(" *** [ GameOptionUi.socialLogin.CheckSocialLogined ] " +
                                std::to_string(provider) + " is not contain on Dictonary");
    _platformIcon->name = providerIcons[provider];  // a sprite's name chooses its picture
    ShowAccountKey();
}

// Shows the beginning of the account's key, which is enough for the support to find the account. The whole
// key stays hidden, because the servers identify the player by it.
void GameOptionUi::ShowAccountKey() {
    constexpr std::size_t kMaxShownLetters = 8;  // but never more than a quarter of the key
    const std::string& accountKey = MyInfo::Instance().UKey;
    const std::size_t shownLetters = std::min(kMaxShownLetters, accountKey.size() / 4);
    _uidText->text = accountKey.substr(0, shownLetters);
}

// ---- changing the nickname ----

void GameOptionUi::OnClickNickNameChange() {
    NickNamePopup::ShowChangePopup({this, &GameOptionUi::ChangeNickname});
}

// Shows the player's new nickname on this page and in the lobby.
void GameOptionUi::ApplyNickname(const std::string& name) {
    nickName->text = name;
    MyInfo::Instance().NickName = name;
    if (const auto lobbyMain = World::current->Find<LobbyMain>()) lobbyMain->nickName->text = name;
}

// The server has accepted or refused a new nickname. The popup may have been closed meanwhile.
void GameOptionUi::OnNicknameAnswer(const std::string& name, int resultCode) {
    const auto popup = World::current->Find<NickNamePopup>();
    if (resultCode != eRtn_Success) {
        if (popup) popup->ShowFailure(QivSignalR::ErrorTextId(resultCode, text_id::kNicknameRejected));
        return;
    }
    ApplyNickname(name);
    if (popup) popup->OnClose();
}

// Asks the server for a new nickname, and applies it once it is accepted.
void GameOptionUi::ChangeNickname(const std::string& name) {
    const auto onAnswer = [this, name](const AuthProtocol::ANS_XJ_SET_NICKNAME& answer) {
        OnNicknameAnswer(name, answer.ResultCode());
    };
    // The lobby server gets the request, because the connection to the auth server is closed in the lobby.
    AuthProtocol::REQ_XJ_SET_NICKNAME request;
    request.SetNickname(name);
    QivSignalR::Manager::Request<AuthProtocol::ANS_XJ_SET_NICKNAME>(
        QivSignalR::eHubType::lobby, request, {this, onAnswer}, QivSignalR::Manager::kBlockInput);
}

// ---- logging out ----

void GameOptionUi::OnClickLogout() {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kLogoutQuestion,
                                  {this, &GameOptionUi::LogoutProcess}, {});
}
void GameOptionUi::OnClickLogin() {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kLoginQuestion,
                                  {this, &GameOptionUi::LogoutProcess}, {});
}

// Signs out at the outside provider, if the player uses one, and returns to the login scene.
void GameOptionUi::LogoutProcess() {
    if (auto* analytics = Elements::analytics())
        analytics->SendEventMessage("LogOut", {{"NickName", MyInfo::Instance().NickName},
                                               {"Time", Date::LocalNow().Format("yyyy-MM-dd HH:mm:ss")}});
    const auto* provider = Elements::login();
    const bool isSignedIn = provider && provider->IsSignIn();
    if (!isSignedIn) return MoveToLoginScene();
    _corotuine.Stop();
    _corotuine = RunCoroutine(
        WaitForLogoutResult({this, &GameOptionUi::MoveToLoginScene}, {this, &GameOptionUi::OnLogoutFail}));
}

// Clears the account's data, and returns to the login scene, where the player has to choose an account.
void GameOptionUi::MoveToLoginScene() {
    MyInfo::Instance().Initialize();
    Blackboard::Instance().FromOption = true;  // the player has logged out
    const std::string allAccounts;
    ItemManager::Clear(allAccounts);
    Define::QivDataLoader()->UnLoadAllAssets();
    LobbyScene::instance()->LogoutMoveToLoginScene();
}

void GameOptionUi::OnLogoutFail() {
    MessageManager::AddMessage(MessageManager::Normal, "[ dev ] Social Louout Fail",
                               MessageManager::kErrorSeconds);
}

// Signs out at the outside provider, and calls one of the handlers with the result.
Coroutine GameOptionUi::WaitForLogoutResult(Handler<> onSuccess, Handler<> onFail) {
    const auto result = std::make_shared<std::string>("success");
    if (auto* provider = Elements::login())
        co_await provider->SignOut({this, [result](const std::string& text) { *result = text; }});
    if (*result == "success")
        onSuccess();
    else
        onFail();
}

// ---- coupons ----

void GameOptionUi::InitCouponTab() {
    _couponInput->maxLength = kCouponLength;
    _couponInput->accepts = TextInput::Accepts::LettersAndDigits;
    _pasteBtn->onClick.Set({this, &GameOptionUi::OnClickPasteBtn});
    _requestBtn->onClick.Set({this, &GameOptionUi::OnClickRequestBtn});
}

// Replaces the input by the clipboard's text. The input drops dashes, and all that isn't a letter or digit.
void GameOptionUi::OnClickPasteBtn() {
    _couponInput->SelectAll();
    _couponInput->Type(Application::Instance().Clipboard());
}

// Redeems the entered coupon, and clears the input.
void GameOptionUi::OnClickRequestBtn() {
    const std::string coupon = std::exchange(_couponInput->text, "");
    if (coupon.empty()) return;
    if (Utf16Length(coupon) != kCouponLength) return PopupManager::ShowError(kCouponTitle, kCouponInvalid);
    _loadingRoot->SetActive(true);
    requestCouponReward(coupon);
}

// Sends a coupon's number to the lobby server, which gives the reward for it.
void GameOptionUi::requestCouponReward(const std::string& couponNumber) {
    LobbyProtocol::REQ_COUPON_REWARD request;
    request.couponNumber = couponNumber;
    QivSignalR::Manager::Request<LobbyProtocol::ANS_COUPON_REWARD>(
        QivSignalR::eHubType::lobby, request, {this, &GameOptionUi::responseCouponReward},
        QivSignalR::Manager::kBlockInput);
}

// Shows whether the coupon was accepted.
void GameOptionUi::responseCouponReward(const LobbyProtocol::ANS_COUPON_REWARD& answer) {
    const int resultCode = answer.ResultCode();
    _loadingRoot->SetActive(false);
    PopupManager::ShowCommonPopup(ePopupType::OneButton, kCouponTitle, CouponResultText(resultCode), {}, {});
    if (resultCode != 0)
        QivLog::LogError("[ responseCouponReward ] fail request coupon. code : " +
                         std::to_string(resultCode));
}

// ---- the language ----

// Fills the list of languages. Each entry is a sprite that shows the language's name.
void GameOptionUi::InitializeLanguageUi() {
    std::vector<UIDropDown::DropDownValue> entries;
    for (const auto& language : LocalizingSystemManager::SelectableLanguages())
        entries.emplace_back().spriteName = language.SpriteName;
    _localizingDropdown->SetLine(std::move(entries));
    _localizingDropdown->OnValueChange.Add({this, &GameOptionUi::OnLocalizingDropdownValueChange});
    ShowCurrentLanguage();
}

// Selects the current language in the list, or the first one if the list doesn't contain it.
void GameOptionUi::ShowCurrentLanguage() {
    using Language = LocalizingSystemManager::LanguageDPInfomation;
    const auto& languages = LocalizingSystemManager::SelectableLanguages();
    const auto current =
        std::ranges::find(languages, ServiceManager::Instance().localizingType(), &Language::LocalizingType);
    const bool isListed = current != languages.end();
    _localizingDropdown->ChangeIndex(isListed ? static_cast<int>(current - languages.begin()) : 0);
}

// The player has chosen a language in the list.
void GameOptionUi::OnLocalizingDropdownValueChange(int index) {
    const eLocalizing language = LocalizingSystemManager::SelectableLanguages().at(index).LocalizingType;
    if (language == ServiceManager::Instance().localizingType()) return;
    _changeLanguage.Stop();
    _changeLanguage = RunCoroutine(ChangeLanguage(language));
}

// Loads a language and then switches to it. If its texts can't be loaded, the previous language stays.
Coroutine GameOptionUi::ChangeLanguage(eLocalizing language) {
    const auto inputBlock = IgnoreUiEventManager::BlockInput("waitForChangeLanguage");
    co_await LoadLanguageAssets(language);  // assets that can't be loaded don't prevent the switch
    bool areTextsLoaded = false;
    const auto onTextsLoaded = [&areTextsLoaded](bool isLoaded) { areTextsLoaded = isLoaded; };
    co_await BundlePatcher::Instance()->DownloadLanguageDataFile(language, {this, onTextsLoaded});
    if (!areTextsLoaded) {
        ShowCurrentLanguage();  // instead of the player's choice
        MessageManager::ShowError(text_id::kConnectionFailed, MessageManager::kErrorSeconds);
        co_return;
    }
    SwitchLanguage(language);
}

// Switches the client to a language whose assets are loaded, saves the choice on this device, and tells the
// server, which writes mails and news in that language.
void GameOptionUi::SwitchLanguage(eLocalizing language) {
    auto& localizing = ServiceManager::Instance().localizing;
    const std::vector<std::string> missingAssets = localizing.UpdateLocalizing(language);
    for (const auto& name : missingAssets)
        QivLog::LogError("GameOptionUi waitForDownloadLocalizingAssets() : !! asset not found : " + name);
    localizing.SaveUserLocalizeInfomation();
    AuthProtocol::UPDATE_LANGUAGE update;
    update.lang = ServiceManager::Instance().GetStringTableSuffix();
    QivSignalR::Manager::Notify(QivSignalR::eHubType::lobby, update);
}

// Loads the assets that differ between languages, and waits until each of them is loaded or has failed.
Coroutine GameOptionUi::LoadLanguageAssets(eLocalizing languageType) {
    constexpr int kStaysLoaded = 100;  // the loader keeps asset files with this priority open
    const auto missingAssets = LocalizingSystemManager::MissingAssets(languageType);
    const auto pendingCount = std::make_shared<std::size_t>(missingAssets.size());
    const auto onLoaded = [pendingCount] { --*pendingCount; };
    for (const auto& name : missingAssets)
        Define::QivDataLoader()->LoadResourceBundle(name, {this, onLoaded}, kStaysLoaded);
    co_await Until([pendingCount] { return *pendingCount == 0; });
}

// ---- the region ----

// Fills the list of regions. The region decides which servers the client uses.
void GameOptionUi::InitializeRegionUi() {
    std::vector<UIDropDown::DropDownValue> entries;
    for (const auto& region : ServiceManager::GetRegionInfoList())
        entries.emplace_back().TextID = region.NameID;
    _regionDropdown->SetLine(std::move(entries));
    _regionDropdown->OnValueChange.Add({this, &GameOptionUi::OnRegionDropdownValueChange});
    ShowCurrentRegion();
}

// Selects the current region in the list.
void GameOptionUi::ShowCurrentRegion() {
    const auto regions = ServiceManager::GetRegionInfoList();
    const auto* current = ServiceManager::Instance().CurrentServiceRegion();
    for (std::size_t i = 0; i < regions.size(); ++i)
        if (current && regions[i].CC == current->CC)  // region code
            _regionDropdown->ChangeIndex(static_cast<int>(i));
}

// Asks before changing the region, because the player is logged out then. Until that has happened, the list
// keeps showing the current region.
void GameOptionUi::OnRegionDropdownValueChange(int index) {
    const std::string newRegion = ServiceManager::GetRegionInfoList().at(index).CC;  // region code
    const auto* current = ServiceManager::Instance().CurrentServiceRegion();
    if (current && current->CC == newRegion) return;
    ShowCurrentRegion();
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kAccountNotice, kChangeRegionQuestion,
                                  {this, [this, newRegion] { LogoutForChangeRegion(newRegion); }}, {});
}

// Signs out at the outside provider, if the player uses one, and changes the region.
void GameOptionUi::LogoutForChangeRegion(const std::string& toRegion) {
    const auto* provider = Elements::login();
    const bool isSignedIn = provider && provider->IsSignIn();
    if (!isSignedIn) return ChangeRegion(toRegion);
    _regionChange.Stop();
    const auto onSignedOut = [this, toRegion] { ChangeRegion(toRegion); };
    _regionChange =
        RunCoroutine(WaitForLogoutResult({this, onSignedOut}, {this, &GameOptionUi::OnLogoutFail}));
}

// Leaves the lobby, and starts the client again in the new region.
void GameOptionUi::ChangeRegion(const std::string& toRegion) {
    const auto onLobbyLeft = [toRegion] {
        ServiceManager::Instance().SetServiceRegion(toRegion);
        MyInfo::Instance().Initialize();
        Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::firstScene);
    };
    LobbyScene::instance()->ExitServer({Define::QivClient().Get(), onLobbyLeft});
}
