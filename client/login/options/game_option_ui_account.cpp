// The tabs of the options that act on the account, the language and the region.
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

// ---- the account ----

void GameOptionUi::InitAccountTab() {
    _pushAccepBtn->_OnClickEvent.Add({this, [this] { OnTogglePushAccept(true); }});
    _pushDeniedBtn->_OnClickEvent.Add({this, [this] { OnTogglePushAccept(false); }});
    _nightPushAcceptBtn->_OnClickEvent.Add({this, [this] { OnToggleNightPushAccept(true); }});
    _nightPushDeniedBtn->_OnClickEvent.Add({this, [this] { OnToggleNightPushAccept(false); }});
    _privacyPolicyBtn->onClick.Set(&PopupManager::ShowPrivacyPolicyPopup);
    _termsOfServiceBtn->onClick.Set(&PopupManager::ShowTermsOfServicePopup);
    _logoutButton->onClick.Set({this, &GameOptionUi::OnClickLogout});
    if (nickNameChange) nickNameChange->onClick.Set({this, &GameOptionUi::OnClickNickNameChange});
    if (auto* page = Elements::webView()) page->Init();
}

void GameOptionUi::OnFrame() { WebPages::CloseOnTouch(); }
void GameOptionUi::OnDestroyed() {
    if (auto* page = Elements::webView()) page->OnDestroy();
}
void GameOptionUi::OpenPrivacyPolicy() { WebPages::Open(&PlatformDependency::IWebView::OpenPrivacyPolicy); }
void GameOptionUi::OpenTermsOfService() { WebPages::Open(&PlatformDependency::IWebView::OpenTermsOfService); }

void GameOptionUi::UpdateSocialTabUi() {
    CheckPushAccepted();
    SetUserLoginInfomation();
}

void GameOptionUi::CheckPushAccepted() {
    const auto* push = Elements::pushMessage();
    const bool day = push && push->GetAgreeToProvide(), night = push && push->GetNightAgreeToProvide();
    _pushAccepBtn->SetSelect(day);
    _pushDeniedBtn->SetSelect(!day);
    _nightPushAcceptBtn->SetSelect(night);
    _nightPushDeniedBtn->SetSelect(!night);
}

void GameOptionUi::OnTogglePushAccept(bool isOn) {
    if (auto* push = Elements::pushMessage()) {
        push->SetAgreeToProvide(isOn);
        if (!isOn) push->SetNightAgreeToProvide(false);  // there is nothing left to come at night
    }
    CheckPushAccepted();
    ShowPushToastMessage();
}

void GameOptionUi::OnToggleNightPushAccept(bool isOn) {
    if (auto* push = Elements::pushMessage()) {
        push->SetNightAgreeToProvide(isOn);
        if (isOn) push->SetAgreeToProvide(true);
    }
    CheckPushAccepted();
    ShowPushToastMessage();
}

void GameOptionUi::ShowPushToastMessage() {
    const auto* push = Elements::pushMessage();
    const auto word = [](bool agreed) { return UILabelEx::GetString(agreed ? 100835 : 100836); };
    MessageManager::AddMessage(
        MessageManager::Normal,
        Format(UILabelEx::GetString(100834),
               ServiceManager::Instance().localizing.FormatDate(Date::LocalNow(), "yyyy.MM.dd"),
               word(push && push->GetAgreeToProvide()), word(push && push->GetNightAgreeToProvide())),
        1);
}

void GameOptionUi::SetUserLoginInfomation() {
    static constexpr const char* sprites[] = {"login_id_icon", "icon_facebook", "", "icon_xj", "icon_apple"};
    const auto provider = static_cast<std::size_t>(Blackboard::Instance().LastLoginType);
    if (provider >= std::size(sprites))
        return QivLog::LogError(" *** [ GameOptionUi.socialLogin.CheckSocialLogined ] " +
                                std::to_string(provider) + " is not contain on Dictonary");
    _platformIcon->name = sprites[provider];
    // Enough for the support to find the account by; the servers know its owner by the whole key.
    const std::string& key = MyInfo::Instance().UKey;
    _uidText->text = key.substr(0, std::min<std::size_t>(8, key.size() / 4));
}

// ---- another name ----

void GameOptionUi::OnClickNickNameChange() {
    NickNamePopup::ShowChangePopup({this, &GameOptionUi::RequestNickName});
}

void GameOptionUi::RequestNickName(const std::string& name) {
    const auto answered = [this, name](const AuthProtocol::ANS_XJ_SET_NICKNAME& answer) {
        const auto popup = World::current->Find<NickNamePopup>();
        if (answer.RS != 0) {
            if (popup) popup->ShowFailure(QivSignalR::ErrorTextId(answer.RS, text_id::kNicknameRejected));
            return;
        }
        MyInfo::Instance().NickName = nickName->text = name;
        if (const auto home = World::current->Find<LobbyMain>()) home->nickName->text = name;
        if (popup) popup->OnClose();
    };
    AuthProtocol::REQ_XJ_SET_NICKNAME request;
    request.NN = name;
    QivSignalR::Manager::Request<AuthProtocol::ANS_XJ_SET_NICKNAME>(QivSignalR::eHubType::lobby, request,
                                                                    {this, answered}, true);
}

// ---- logging out ----

void GameOptionUi::OnClickLogout() {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, 100848,
                                  {this, &GameOptionUi::LogoutProcess}, {});
}
void GameOptionUi::OnClickLogin() {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, 100847,
                                  {this, &GameOptionUi::LogoutProcess}, {});
}

void GameOptionUi::LogoutProcess() {
    if (auto* analytics = Elements::analytics())
        analytics->SendEventMessage("LogOut", {{"NickName", MyInfo::Instance().NickName},
                                               {"Time", Date::LocalNow().Format("yyyy-MM-dd HH:mm:ss")}});
    const auto* login = Elements::login();
    if (!login || !login->IsSignIn()) return MoveToLoginScene();
    _corotuine.Stop();
    _corotuine = RunCoroutine(
        WaitForLogoutResult({this, &GameOptionUi::MoveToLoginScene}, {this, &GameOptionUi::OnLogoutFail}));
}

void GameOptionUi::MoveToLoginScene() {
    MyInfo::Instance().Initialize();
    Blackboard::Instance().FromOption = true;
    ItemManager::Clear("");
    Define::QivDataLoader()->UnLoadAllAssets();
    LobbyScene::instance()->LogoutMoveToLoginScene();
}

void GameOptionUi::OnLogoutFail() {
    MessageManager::AddMessage(MessageManager::Normal, "[ dev ] Social Louout Fail", 2);
}

Coroutine GameOptionUi::WaitForLogoutResult(Handler<> onSuccess, Handler<> onFail) {
    const auto result = std::make_shared<std::string>("success");
    if (auto* login = Elements::login())
        co_await login->SignOut({this, [result](const std::string& text) { *result = text; }});
    if (*result == "success")
        onSuccess();
    else
        onFail();
}

// ---- coupons ----

void GameOptionUi::InitCouponTab() {
    _couponInput->limit = 16;
    _couponInput->accepts = TextInput::Accepts::LettersAndDigits;
    _pasteBtn->onClick.Set({this, &GameOptionUi::OnClickPasteBtn});
    _requestBtn->onClick.Set({this, &GameOptionUi::OnClickRequestBtn});
}

void GameOptionUi::OnClickPasteBtn() {
    _couponInput->SelectAll();
    _couponInput->Type(Application::Instance().Clipboard());  // without the dashes between its parts
}

void GameOptionUi::OnClickRequestBtn() {
    const std::string coupon = std::exchange(_couponInput->text, "");
    if (coupon.empty()) return;
    if (Utf16Length(coupon) != 16) return PopupManager::ShowError(101017, 101006);
    _loadingRoot->SetActive(true);
    requestCouponReward(coupon);
}

void GameOptionUi::requestCouponReward(const std::string& couponNumber) {
    LobbyProtocol::REQ_COUPON_REWARD request;
    request.couponNumber = couponNumber;
    QivSignalR::Manager::Request<LobbyProtocol::ANS_COUPON_REWARD>(
        QivSignalR::eHubType::lobby, request, {this, &GameOptionUi::responseCouponReward}, true);
}

void GameOptionUi::responseCouponReward(const LobbyProtocol::ANS_COUPON_REWARD& answer) {
    _loadingRoot->SetActive(false);
    const int text = answer.RS == eRtn_Success                 ? 101010
                     : answer.RS == eRtn_Already_Used_Coupon   ? 101009
                     : answer.RS == eRtn_Period_Expired_Coupon ? 101008
                                                               : QivSignalR::ErrorTextId(answer.RS, 101006);
    PopupManager::ShowCommonPopup(ePopupType::OneButton, 101017, text, {}, {});
    if (answer.RS != 0)
        QivLog::LogError("[ responseCouponReward ] fail request coupon. code : " + std::to_string(answer.RS));
}

// ---- the language ----

void GameOptionUi::InitializeLanguageUi() {
    std::vector<UIDropDown::DropDownValue> names;
    for (const auto& language : LocalizingSystemManager::SelectableLanguages())
        names.emplace_back().spriteName = language.SpriteName;
    _localizingDropdown->SetLine(std::move(names));
    _localizingDropdown->OnValueChange.Add({this, &GameOptionUi::OnLocalizingDropdownValueChange});
    ShowCurrentLanguage();
}

void GameOptionUi::ShowCurrentLanguage() {
    const auto& languages = LocalizingSystemManager::SelectableLanguages();
    const auto current = std::ranges::find(languages, ServiceManager::Instance().localizingType(),
                                           &LocalizingSystemManager::LanguageDPInfomation::LocalizingType);
    _localizingDropdown->ChangeIndex(
        current == languages.end() ? 0 : static_cast<int>(current - languages.begin()));
}

void GameOptionUi::OnLocalizingDropdownValueChange(int index) {
    const eLocalizing language = LocalizingSystemManager::SelectableLanguages().at(index).LocalizingType;
    if (language == ServiceManager::Instance().localizingType()) return;
    _changeLanguage.Stop();
    _changeLanguage = RunCoroutine(ApplyChangeLanguage(language));
}

// All of it comes at once, at the end: whoever is led away meanwhile keeps the language that he had.
Coroutine GameOptionUi::ApplyChangeLanguage(eLocalizing languageType) {
    const auto blocked = IgnoreUiEventManager::BlockInput("waitForChangeLanguage");
    auto& localizing = ServiceManager::Instance().localizing;
    const auto hasTexts = std::make_shared<bool>(false);

    const auto missing = LocalizingSystemManager::MissingAssets(languageType);
    const auto toCome = std::make_shared<std::size_t>(missing.size());
    for (const auto& name : missing)
        Define::QivDataLoader()->LoadResourceBundle(name, {this, [toCome] { --*toCome; }}, 100);
    co_await Until([toCome] { return *toCome == 0; });
    co_await BundlePatcher::Instance()->DownloadLanguageDataFile(
        static_cast<int>(languageType), {this, [hasTexts](bool are) { *hasTexts = are; }});

    if (!*hasTexts) {
        ShowCurrentLanguage();
        MessageManager::ShowError(text_id::kConnectionFailed, 2);
        co_return;
    }
    for (const auto& name : localizing.UpdateLocalizing(languageType))
        QivLog::LogError("GameOptionUi waitForDownloadLocalizingAssets() : !! asset not found : " + name);
    localizing.SaveUserLocalizeInfomation();
    AuthProtocol::UPDATE_LANGUAGE update;  // mails and news come in it from now on
    update.lang = ServiceManager::Instance().GetStringTableSuffix();
    QivSignalR::Manager::Notify(QivSignalR::eHubType::lobby, update);
}

// ---- the region ----

void GameOptionUi::InitializeRegionUi() {
    std::vector<UIDropDown::DropDownValue> names;
    for (const auto& region : ServiceManager::GetRegionInfoList())
        names.emplace_back().TextID = region.NameID;
    _regionDropdown->SetLine(std::move(names));
    _regionDropdown->OnValueChange.Add({this, &GameOptionUi::OnRegionDropdownValueChange});
    ShowCurrentRegion();
}

void GameOptionUi::ShowCurrentRegion() {
    const auto regions = ServiceManager::GetRegionInfoList();
    const auto* current = ServiceManager::Instance().CurrentServiceRegion();
    for (std::size_t i = 0; i < regions.size(); ++i)
        if (current && regions[i].CC == current->CC) _regionDropdown->ChangeIndex(static_cast<int>(i));
}

void GameOptionUi::OnRegionDropdownValueChange(int index) {
    const std::string chosen = ServiceManager::GetRegionInfoList().at(index).CC;
    const auto* current = ServiceManager::Instance().CurrentServiceRegion();
    if (current && current->CC == chosen) return;
    ShowCurrentRegion();  // that is where the player is until he has left it
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kAccountNotice, 101175,
                                  {this, [this, chosen] { LogoutForChangeRegion(chosen); }}, {});
}

void GameOptionUi::LogoutForChangeRegion(const std::string& toRegion) {
    const auto* login = Elements::login();
    if (!login || !login->IsSignIn()) return ChangeRegion(toRegion);
    _regionChange.Stop();
    _regionChange = RunCoroutine(WaitForLogoutResult({this, [this, toRegion] { ChangeRegion(toRegion); }},
                                                     {this, &GameOptionUi::OnLogoutFail}));
}

void GameOptionUi::ChangeRegion(const std::string& toRegion) {
    const auto left = [toRegion] {
        ServiceManager::Instance().SetServiceRegion(toRegion);
        MyInfo::Instance().Initialize();
        Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::firstScene);
    };
    LobbyScene::instance()->ExitServer({Define::QivClient().Get(), left});
}
