#include "client/core/first_scene.h"

#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/dialog_popup.h"
#include "client/data/bundle_patcher.h"
#include "client/data/tables/data_util.h"
#include "client/data/text_filter.h"
#include "client/login/options/game_option.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/net/manager.h"
#include "client/net/network_status_observer.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "engine/core/json_path.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/atlas.h"
#include "engine/ui/shared_font.h"

using namespace engine;

FIELDS(FirstScene, void, _regionSelectPopupRoot, _status)
REGISTER_COMPONENT(FirstScene)

namespace {

// What came with the program, until the patch scene has something newer.
void UseBuiltInFontAndAtlas() {
    const Bundle& own = Bundle::BuiltIn();
    if (const auto pictures = own.Find<Template>("atlas_ver2"))
        Atlas::defaultAtlas = pictures->root->Get<Atlas>();
    if (const auto letters = own.Find<Template>("dynamicfonttype2"))
        SharedFont::defaultFont = letters->root->Get<SharedFont>();
}

// There is another region or other content: nothing of the old one stays but what the player has chosen.
void ResetGameState() {
    auto& service = ServiceManager::Instance();
    const auto* region = service.CurrentServiceRegion();
    const std::string code = region ? region->CC : "";
    const eLocalizing language = service.localizingType();
    const bool hasLoggedOut = Blackboard::Instance().FromOption;
    const auto client = Define::QivClient();
    for (const auto& kept : World::current->PersistentRoot().Children())
        if (kept != &client->Owner() && kept != &client->SceneSwitcher()->Owner()) DestroyNow(kept);
    ProcessState::ResetGame();
    client->CreateManagers();
    GameOption::Init();
    auto& fresh = ServiceManager::Instance();
    if (!code.empty()) fresh.SetServiceRegion(code);
    fresh.localizing.SetLocalizingType(language);
    Blackboard::Instance().FromOption = hasLoggedOut;
}

}  // namespace

void FirstScene::OnStart() {
    Application::Instance().keepsScreenOn = true;
    if (Define::QivDataLoader()) ResetGameState();
    UseBuiltInFontAndAtlas();
    const auto& service = ServiceManager::Instance();
    if (service.IsRegionSelected() && service.localizing.IsLanguageSelected())
        RunCoroutine(SetUp());
    else
        AskForRegion();
}

void FirstScene::AskForRegion() {
    _regionSelectPopup = Owned<RegionSelectPopupUiImpl>(
        new RegionSelectPopupUiImpl({this, &FirstScene::OnRegionPopupConfirm}, _regionSelectPopupRoot));
    _regionSelectPopup->SetActive(true);
}

void FirstScene::OnRegionPopupConfirm(eLocalizing toLanguage, const std::string& toRegion) {
    _regionSelectPopup->SetActive(false);
    ServiceManager::Instance().localizing.SetLocalizingType(toLanguage);
    ServiceManager::Instance().SetServiceRegion(toRegion);
    RunCoroutine(SetUp());
}

Coroutine FirstScene::SetUp() {
    auto& service = ServiceManager::Instance();
    service.localizing.Setup();
    service.SetupRegion();
    const auto* region = service.CurrentServiceRegion();
    if (!region) {
        QivLog::LogError("[ FirstScene::Start ] ip data is invalid");
        AskForRegion();
        co_return;
    }
    const std::string config = region->ConfigPath;
    co_await PlatformDependency::Elements::Init();

    Define::CreateQivDataLoader(eDataLoaderType::Predownload);
    BundlePatcher::CreateBundlePatcher(eDataLoaderType::Predownload);
    auto& patcher = *BundlePatcher::Instance();
    patcher.onRetryCountdown.Add({this, &FirstScene::OnRetryCountdown});
    constexpr double kNoticed = 1;  // seconds
    const auto connects = [this] {
        if (_status && _status->text.empty()) OnRetryCountdown(0, "");
    };
    CallLater(kNoticed, {this, connects});
    patcher.Init(config);
    patcher.StartDownloadConfig(this, {this, &FirstScene::MoveToPatchScene},
                                [this](const std::string& json) { OnFinishDownloadConfig(json); });
}

// The texts of the game are still to come.
void FirstScene::ShowStatus(const char* inEnglish, const char* inPortuguese, int number,
                            const std::string& name) {
    const bool isBrazilian = ServiceManager::Instance().localizingType() == eLocalizing::br;
    if (_status) _status->text = Format(isBrazilian ? inPortuguese : inEnglish, number, name);
}

void FirstScene::OnRetryCountdown(int seconds, const std::string& missing) {
    if (seconds == 0)
        ShowStatus("Connecting to the server", "Conectando ao servidor");
    else if (BundlePatcher::Instance()->hasCertificateDateError)
        ShowStatus("This device's date seems wrong: {1}. Next try in {0} s",
                   "A data deste aparelho parece errada: {1}. Nova tentativa em {0} s", seconds,
                   ServiceManager::Instance().localizing.FormatDate(Date::LocalNow(), "yyyy-MM-dd"));
    else if (missing.empty())
        ShowStatus("The server doesn't answer. Next try in {0} s",
                   "O servidor não responde. Nova tentativa em {0} s", seconds);
    else
        ShowStatus("The server lacks {1}. Next try in {0} s",
                   "O servidor não tem {1}. Nova tentativa em {0} s", seconds, missing);
}

void FirstScene::OnFinishDownloadConfig(const std::string& configJson) {
    SetupServiceManagerConfig(configJson);
    SetContentsOnoff(configJson);
    SetSlangFilterDataRange();
}

void FirstScene::SetupServiceManagerConfig(const std::string& json) {
    auto& service = ServiceManager::Instance();
    if (!service.CurrentServiceRegion())
        return QivLog::LogError(
            " *** [ FirstScene.SetupServiceManagerConfig ] Can't find current RegionInfo");
    const std::string host = service.ConfigValue(json, "Host"),
                      resources = service.ConfigValue(json, "ResourcePath");
    service.platformConfig = service.ParsePlatformConfig(json);
    service.serverURL = {.AssetURL = resources, .AuthHOST = host};
    service.servicePlatform = eServicePlatform::mobile_aos;
}

// Friends, missions and clans are closed where the configuration doesn't say otherwise.
void FirstScene::SetContentsOnoff(const std::string& json) {
    const auto* region = ServiceManager::Instance().CurrentServiceRegion();
    const auto closed = ValueAt(json, {"AOS", region ? region->CC : "", "production", "ClosedContents"});
    auto& list = DialogPopup::closeContentsList();
    list.clear();
    for (const int contents : DataUtil::SplitValueBy(closed.value_or("7,8,9")))
        list.push_back(static_cast<eLoadContents>(contents));
}

// Names may be written in the letters of the language.
void FirstScene::SetSlangFilterDataRange() {
    using Ranges = std::vector<std::pair<int, int>>;
    static const Ranges korean{{0xAC00, 0xD7AF}};
    static const Ranges chinese{{0x2E80, 0x2EFF}, {0x3400, 0x4DBF},   {0x4E00, 0x9FBF},
                                {0xF900, 0xFAFF}, {0x20000, 0x2A6DF}, {0x2F800, 0x2FA1F}};
    const eLocalizing language = ServiceManager::Instance().localizingType();
    for (const auto& [least, most] : language == eLocalizing::ko   ? korean
                                     : language == eLocalizing::cn ? chinese
                                                                   : Ranges{})
        TextFilter::SlangFilter::Instance().AddValidateDataRange(least, most);
}

void FirstScene::MoveToPatchScene() {
    QivSignalR::Manager::Init();
    ServiceManager::Instance().Init();
    Create("NetworkStatusObserver")->Add<NetworkStatusObserver>()->Initialize();
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::patchScene);
}
