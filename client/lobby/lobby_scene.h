// The lobby: opens its pages by number, and leads back, out of the channel, or to the login.
//
//     LobbyScene::instance()->LoadContents(eLoadContents::roomlist, "");
//     LobbyScene::instance()->LoadContents_popup(eLoadContents::profile, "");  // over that page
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

class LobbyCharacterViewr;
class LobbySceneBtn;
class NotificationManager;

class LobbyScene : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    using ObjectRef = Ref<engine::SceneObject>;

    static Ref<LobbyScene> instance();                                   // none outside the lobby
    static const ContentsInfo* GetContentStaticInfo(eLoadContents key);  // none for an unknown number
    static bool HasPage(const std::string& contentsKey);                 // some are still to come
    static void
    ConnectSocialHubs();  // the lines for chat, friends and clan, as far as he is in and lacks them
    static bool& isShowNewShopItems();
    static void RemoveNewEventIndicator(const std::string& key);  // he has looked, or nothing is left
    static void AddNewEventIndicator(const std::string& key);  // at the menu button, once the lobby is open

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
    std::vector<eLoadContents> CharacterAccept;  // pages that may show the character
    Ref<engine::Widget> uiSelectedSprite;
    std::vector<Ref<LobbySceneBtn>> contentsBtns;
    Ref<UITextureLoader> sceneBackgroundLoader;
    Ref<engine::AlphaTween> userEventCloseTween, _loadingUiTween;
    Ref<engine::AudioSource> bgm;
    ObjectRef qualityPanel;  // for developers: F2 shows it
    HAS_FIELDS(LobbyScene)

    // ---- pages ----

    // The handler runs when the page has closed again.
    void LoadContents(eLoadContents openEvent, const std::string& argm, engine::Handler<> closed = {});
    void LoadContents_popup(eLoadContents openEvent, const std::string& argm, engine::Handler<> closed = {});
    void LoadContents_addon(eLoadContents openEvent);
    void CloseContentsByContentsKey(const std::string& contentsKey);
    void CloseContentsByContentsKey(eLoadContents key);
    bool IsOpenPopupContent(eLoadContents key) const;
    void ContentsToBack();

    // ---- menu ----

    void OnClickUiBtn_Back() { ContentsToBack(); }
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
    void OpenEventPopup();
    void SelectContents(const std::string& name);
    void SetLobbyMainIndicator();

    // ---- what pages use ----

    void Show3DCharacter_lobbymain();
    void Hide3DCharacter();
    void LobbyCharacterUpdateItem(int characterItemID, int weaponItemID);
    void PreviewCostume(int costumeItemID);  // 0: what the player has on
    void ResetCharacterPreview();            // all that was only looked at
    void SetLobbyBackGroundActive(bool active);
    void SetLobbyTopBarActive(bool active);
    void SetLobbyLightActive(bool active);
    void SetCameraEnabled(bool enabled);
    int ShowLoadingUi();  // answers what ends it
    void OnLoadingUiDone(int ticket);
    void SetUserEventClose(bool set);  // nothing can be pressed while a purchase is on its way

    // ---- ways out ----

    void OnClickBackToChannel();
    void LeaveChannel();
    bool ExitServer(engine::Handler<> callback);  // false while one is under way
    void ChangeServer();
    void CloseHubs();
    void LogoutMoveToLoginScene();

private:
    struct State;
    struct NewIndicators;

    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;

    void OnExitCommand();
    void ConfirmLeavingRoom(engine::Handler<> next);
    void HandleQualityKeys();
    void OpenIfAvailable(eLoadContents page, const std::string& argm);
    void SelectMenu(const std::string& key);
    void SetContentsIconState();
    void ApplyNewEventIndicator();
    bool NewEventIndicator(const std::string& name);
    void ShowCurrencies();
    bool MayShowCharacter() const;
    void ShowChannel();

    const ContentsInfo* curContentsInfo = nullptr;  // of the last page that was asked for
    engine::Handler<> _leaveServerCallback;
    std::vector<int> _uiLoadingCaller;
    int uniqueKey = 0;
};
