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

// Uses the font and the atlas that are part of the program, until the patch scene has downloaded newer ones.
void UseBuiltInFontAndAtlas() {
    const Bundle& builtIn = Bundle::BuiltIn();
    if (const auto atlas = builtIn.Find<Template>("atlas_ver2"))
        Atlas::defaultAtlas = atlas->root->Get<Atlas>();
    if (const auto font = builtIn.Find<Template>("dynamicfonttype2"))
        SharedFont::defaultFont = font->root->Get<SharedFont>();
}

// Deletes the objects that are kept when the scene changes, except the QivClient object and its scene
// switcher.
void DestroyPersistentObjects() {
    const auto client = Define::QivClient();
    SceneObject* const clientObject = &client->Owner();
    SceneObject* const switcherObject = &client->SceneSwitcher()->Owner();
    for (const auto& object : World::current->PersistentRoot().Children())
        if (object != clientObject && object != switcherObject) DestroyNow(object);
}

// What the player has chosen before the game is reset.
struct PlayerChoices {
    std::string regionCode;  // empty if no region was chosen
    eLocalizing language;
    bool hasLoggedOut;
};

PlayerChoices CurrentChoices() {
    const auto& service = ServiceManager::Instance();
    const auto* region = service.CurrentServiceRegion();
    return {.regionCode = region ? region->CC : "",
            .language = service.localizingType(),
            .hasLoggedOut = Blackboard::Instance().FromOption};
}

void RestoreChoices(const PlayerChoices& choices) {
    auto& service = ServiceManager::Instance();
    if (!choices.regionCode.empty()) service.SetServiceRegion(choices.regionCode);
    service.localizing.SetLocalizingType(choices.language);
    Blackboard::Instance().FromOption = choices.hasLoggedOut;
}

// Returns the region that the player has chosen, now or at an earlier start. Null if it isn't available.
const RegionInfomation* FindChosenRegion() {
    auto& service = ServiceManager::Instance();
    service.SetupRegion();  // restores the saved region unless the player has just chosen one
    return service.CurrentServiceRegion();
}

// Resets the whole game, because the region or the content has changed. Keeps only the client, its scene
// switcher and the player's choices.
void ResetGameState() {
    const PlayerChoices choices = CurrentChoices();
    const auto client = Define::QivClient();
    DestroyPersistentObjects();
    GlobalObjects::ResetGame();
    client->CreateManagers();  // the old ones were deleted by the reset
    GameOption::Init();
    RestoreChoices(choices);
}

}  // namespace

// Starts the game. This scene also opens again when the region or the content has changed. Players choose
// region and language once, before anything is downloaded.
void FirstScene::OnStart() {
    Application::Instance().keepsScreenOn = true;
    const bool hasRunBefore = Define::QivDataLoader() != nullptr;  // this scene creates the loader
    if (hasRunBefore) ResetGameState();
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

// Starts the downloads from the servers of the player's region. If the region isn't available any more, the
// player has to choose again.
Coroutine FirstScene::SetUp() {
    ServiceManager::Instance().localizing.Setup();
    const auto* region = FindChosenRegion();
    if (!region) {
        QivLog::LogError("[ FirstScene::Start ] ip data is invalid");
        AskForRegion();
        co_return;
    }
    const std::string configPath = region->ConfigPath;
    co_await PlatformDependency::Elements::Init();  // keeps the phone's screen on
    StartDownloads(configPath);
}

// Downloads the configuration, the texts and the list of assets. When all of them have arrived, the patch
// scene opens.
void FirstScene::StartDownloads(const std::string& configPath) {
    Define::CreateQivDataLoader(eDataLoaderType::Predownload);
    BundlePatcher::CreateBundlePatcher(eDataLoaderType::Predownload);
    auto& patcher = *BundlePatcher::Instance();
    patcher.onRetryCountdown.Add({this, &FirstScene::OnRetryCountdown});
    ShowConnectingIfSlow();
    patcher.Init(configPath);
    const auto onConfig = [this](const std::string& json) { OnFinishDownloadConfig(json); };
    const Handler<> onAllDownloaded{this, &FirstScene::MoveToPatchScene};
    patcher.StartDownloadConfig(this, onAllDownloaded, onConfig);
}

void FirstScene::ShowConnecting() { ShowStatus("Connecting to the server", "Conectando ao servidor"); }

// Tells the player after a moment that the game is connecting. A quick download needs no message.
void FirstScene::ShowConnectingIfSlow() {
    constexpr double kDelay = 1;  // seconds
    const auto showUnlessOtherMessage = [this] {
        const bool hasNoMessageYet = _status && _status->text.empty();
        if (hasNoMessageYet) ShowConnecting();
    };
    CallLater(kDelay, {this, showUnlessOtherMessage});
}

// Shows what the scene is waiting for, in English or Portuguese. In the texts, {0} stands for `secondsLeft`,
// and {1} for `detail`, for example the name of a missing file.
void FirstScene::ShowStatus(const char* inEnglish, const char* inPortuguese, int secondsLeft,
                            const std::string& detail) {
    const bool isBrazilian = ServiceManager::Instance().localizingType() == eLocalizing::br;
    if (_status) _status->text = Format(isBrazilian ? inPortuguese : inEnglish, secondsLeft, detail);
}

// Tells the player why a download has failed, and when the next attempt starts. `secondsLeft` is 0 when that
// attempt begins. `missingFile` is empty if the server doesn't answer at all. The texts are written here in
// English and Portuguese, because the table of texts isn't downloaded yet.
void FirstScene::OnRetryCountdown(int secondsLeft, const std::string& missingFile) {
    if (secondsLeft == 0)
        ShowConnecting();
    else if (BundlePatcher::Instance()->hasCertificateDateError)
        ShowStatus("This device's date seems wrong: {1}. Next try in {0} s",
                   "A data deste aparelho parece errada: {1}. Nova tentativa em {0} s", secondsLeft,
                   ServiceManager::Instance().localizing.FormatDate(Date::LocalNow(), "yyyy-MM-dd"));
    else if (missingFile.empty())
        ShowStatus("The server doesn't answer. Next try in {0} s",
                   "O servidor não responde. Nova tentativa em {0} s", secondsLeft);
    else
        ShowStatus("The server lacks {1}. Next try in {0} s",
                   "O servidor não tem {1}. Nova tentativa em {0} s", secondsLeft, missingFile);
}

void FirstScene::OnFinishDownloadConfig(const std::string& configJson) {
    SetupServiceManagerConfig(configJson);
    SetContentsOnoff(configJson);
    SetSlangFilterDataRange();
}

// Reads the addresses of the servers from the configuration.
void FirstScene::SetupServiceManagerConfig(const std::string& json) {
    auto& service = ServiceManager::Instance();
    if (!service.CurrentServiceRegion())
        return QivLog::LogError(
            " *** [ FirstScene.SetupServiceManagerConfig ] Can't find current RegionInfo");
    const std::string authHost = service.ConfigValue(json, "Host");
    const std::string assetUrl = service.ConfigValue(json, "ResourcePath");
    service.platformConfig = service.ParsePlatformConfig(json);
    service.serverURL = {.AssetURL = assetUrl, .AuthHOST = authHost};
    service.servicePlatform = eServicePlatform::mobile_aos;  // Android
}

// Reads from the configuration which pages of the lobby are closed in this region.
void FirstScene::SetContentsOnoff(const std::string& json) {
    constexpr const char* kClosedByDefault = "7,8,9";  // eLoadContents: friends, missions and clans
    const auto* region = ServiceManager::Instance().CurrentServiceRegion();
    const std::string countryCode = region ? region->CC : "";
    // The configuration has a part for each platform; AOS is Android.
    const auto pageNumbers = FindJsonValue(json, {"AOS", countryCode, "production", "ClosedContents"});
    auto& closedPages = DialogPopup::closeContentsList();
    closedPages.clear();
    for (const int page : DataUtil::SplitValueBy(pageNumbers.value_or(kClosedByDefault)))
        closedPages.push_back(static_cast<eLoadContents>(page));
}

namespace {

using CodePointRanges = std::vector<std::pair<int, int>>;  // first and last code point

// The letters that player names may contain in this language, in addition to the usual ones.
const CodePointRanges& ExtraLetters(eLocalizing language) {
    static const CodePointRanges korean{{0xAC00, 0xD7AF}};
    static const CodePointRanges chinese{{0x2E80, 0x2EFF}, {0x3400, 0x4DBF},   {0x4E00, 0x9FBF},
                                         {0xF900, 0xFAFF}, {0x20000, 0x2A6DF}, {0x2F800, 0x2FA1F}};
    static const CodePointRanges none;
    if (language == eLocalizing::ko) return korean;
    if (language == eLocalizing::cn) return chinese;
    return none;
}

}  // namespace

// Lets players write their names in the letters of the current language.
void FirstScene::SetSlangFilterDataRange() {
    for (const auto& [first, last] : ExtraLetters(ServiceManager::Instance().localizingType()))
        TextFilter::SlangFilter::Instance().AddValidateDataRange(first, last);
}

void FirstScene::MoveToPatchScene() {
    QivSignalR::Manager::Init();
    ServiceManager::Instance().Init();
    Create("NetworkStatusObserver")->Add<NetworkStatusObserver>()->Initialize();
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::patchScene);
}
