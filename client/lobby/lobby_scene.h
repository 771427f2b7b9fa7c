// The lobby. It opens pages by their number, and has the ways back: to the previous page, the channel list
// and the login.
//
//     LobbyScene::instance()->OpenPage(eLoadContents::roomlist);
//     LobbyScene::instance()->OpenPopupPage(eLoadContents::profile);  // over that page
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/load_contents.h"
#include "client/core/ui/ui_contents_loader.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "engine/audio/audio_source.h"
#include "engine/render/camera.h"
#include "engine/render/light.h"

struct ContentsInfo;
namespace QivServerCommon::LobbyProtocol {
struct ANS_CHANNEL_LEAVE;
}

class LobbyCharacterViewr;
class LobbySceneBtn;
class NotificationManager;

class LobbyScene : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    using ObjectRef = Ref<engine::SceneObject>;

    static Ref<LobbyScene> instance();                                   // null outside the lobby
    static const ContentsInfo* GetContentStaticInfo(eLoadContents key);  // null if there is no such page
    static bool HasPage(const std::string& contentsKey);
    // Connects to the servers for chat, friends and clan, unless the client is connected already. Does
    // nothing outside the lobby.
    static void ConnectSocialHubs();

    // ---- marks at the menu buttons, for what is new; they can be changed outside the lobby, too ----

    static bool& isShowNewShopItems();  // whether the player has seen the shop's new items
    static void AddNewEventIndicator(const std::string& key);  // marks the menu button with this key
    // Removes the mark. Call this when the player has pressed the menu button, or its page has nothing new
    // any more.
    static void RemoveNewEventIndicator(const std::string& key);

    Ref<engine::Camera> uiCamera, _modelCamera;
    Ref<UiContentsLoader> uiContentsLoader;
    Ref<NotificationManager> notificationManager;
    Ref<engine::Label> channelNumLabel, gamePoint, cashPoint;
    Ref<UILabelEx> title;
    eLoadContents startContentsKey = eLoadContents::lobbymain;
    std::vector<Ref<engine::Light>> lobbyLights;
    ObjectRef lobbyBackground, lobbyTopBar, rightBottomMenu, backBtn, optionBtn;
    Ref<LobbyCharacterViewr> lobbyCharacterViewer;
    ObjectRef lobbycharacterViewerPivot;
    std::vector<eLoadContents> CharacterAccept;  // pages that show the player's character
    Ref<engine::Widget> uiSelectedSprite;
    std::vector<Ref<LobbySceneBtn>> contentsBtns;
    Ref<UITextureLoader> sceneBackgroundLoader;
    Ref<engine::AlphaTween> userEventCloseTween;  // blocks all touches during a purchase
    Ref<engine::AlphaTween> _loadingUiTween;      // covers the lobby while something loads
    Ref<engine::AudioSource> bgm;
    ObjectRef qualityPanel;  // graphics settings for developers; F2 shows it
    HAS_FIELDS(LobbyScene)

    // ---- pages ----

    // `onClosed` runs when the page has closed again. A popup lies over all pages. An add-on belongs to the
    // page below it, and closes with that page.
    void OpenPage(eLoadContents pageId, const std::string& arguments = "", engine::Handler<> onClosed = {});
    void OpenPopupPage(eLoadContents pageId, const std::string& arguments = "",
                       engine::Handler<> onClosed = {});
    void OpenAddOn(eLoadContents pageId);
    void ClosePage(const std::string& contentsKey);
    void ClosePage(eLoadContents pageId);
    void GoBack();

    void LoadContents(eLoadContents pageId, const std::string& arguments, engine::Handler<> onClosed = {}) {
        OpenPage(pageId, arguments, std::move(onClosed));
    }
    void LoadContents_popup(eLoadContents pageId, const std::string& arguments,
                            engine::Handler<> onClosed = {}) {
        OpenPopupPage(pageId, arguments, std::move(onClosed));
    }
    void LoadContents_addon(eLoadContents pageId) { OpenAddOn(pageId); }
    void CloseContentsByContentsKey(const std::string& contentsKey) { ClosePage(contentsKey); }
    void CloseContentsByContentsKey(eLoadContents key) { ClosePage(key); }
    void ContentsToBack() { GoBack(); }
    bool IsOpenPopupContent(eLoadContents key) const;

    // ---- menu ----

    void OnClickUiBtn_Back() { GoBack(); }
    void OnClickUiBtn_lobbymain();
    void OnClickUiBtn_inven();
    void OnClickUiBtn_store();
    void OnClickUiBtn_store_GP();
    void OnClickUiBtn_store_CP();
    void OnClickUiBtn_friend();
    void OnClickUiBtn_mission();
    void OnClickUiBtn_clan();
    void OnClickUiBtn_mail();
    void OnClickUiBtn_option();
    void OnClickUiBtn_attendanceEvent();
    void OpenEventPopup() { OpenDailyRewards(); }
    void OpenDailyRewards();
    void SelectContents(const std::string& name);
    void SetLobbyMainIndicator() { MarkNewItems(); }
    void MarkNewItems();

    // ---- the character, and what lies around the pages ----

    void Show3DCharacter_lobbymain();
    void Hide3DCharacter();
    void LobbyCharacterUpdateItem(int characterItemID, int weaponItemID);
    void PreviewCostume(int costumeItemID);  // 0: only what the player wears
    void ResetCharacterPreview();            // shows the player's own equipment again
    void SetLobbyBackGroundActive(bool active);
    void SetLobbyTopBarActive(bool active);
    void SetLobbyLightActive(bool active);
    void SetCameraEnabled(bool enabled);
    int ShowLoadingUi();  // returns a ticket for OnLoadingUiDone()
    void OnLoadingUiDone(int ticket);
    void SetUserEventClose(bool set);  // blocks all touches during a purchase

    // ---- leaving the lobby ----

    void OnClickBackToChannel();
    void LeaveChannel();
    bool ExitServer(engine::Handler<> onLeft);  // false if the player is leaving already
    void ChangeServer();
    void CloseHubs();
    void LogoutMoveToLoginScene();

private:
    struct State;
    struct NewIndicators;

    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;

    eLoadContents MainPage() const;
    void OpenForumOnFirstVisit();
    static void RequestPushMessageReward();
    void CompleteInterruptedPurchases();
    void OnExitServerAnswer(const QivServerCommon::LobbyProtocol::ANS_CHANNEL_LEAVE& answer);
    void OnExitCommand();
    void ConfirmLeavingRoom(engine::Handler<> next);
    void HandleQualityKeys();
    void OpenPageOrShowNotice(eLoadContents page, const std::string& arguments = "");
    void OpenPopupPageOrShowNotice(eLoadContents page);
    void OpenCurrencyShop(int shopCategory);
    void LoadPage(ContentsInfo page, const std::string& arguments, engine::Handler<> onClosed);
    void ShowTitleAndButtonsOf(const ContentsInfo& page);
    void ShowBackgroundOf(const ContentsInfo& page);
    void SelectMenu(const std::string& key);
    void ShowFirstPage();
    void MarkMenuButtons();
    void SetContentsIconState();
    void ApplyNewEventIndicator();
    bool NewEventIndicator(const std::string& name);
    void ShowCurrencies();
    bool MayShowCharacter() const;
    void ShowChannel();

    const ContentsInfo* curContentsInfo = nullptr;  // the page that was opened last
    // Runs when the player has left the channel. Set only while the server's answer is awaited.
    engine::Handler<> _leaveServerCallback;
    std::vector<int> _uiLoadingCaller;  // tickets of callers that still load; see ShowLoadingUi()
    int uniqueKey = 0;                  // the next ticket
};
