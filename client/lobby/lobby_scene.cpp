#include "client/lobby/lobby_scene.h"

#include <algorithm>

#include "client/core/account_state.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/events/attendance.h"
#include "client/items/events/notification_manager.h"
#include "client/items/inventory/bag_preset.h"
#include "client/items/model/item_manager.h"
#include "client/items/shop/shop_ui.h"
#include "client/lobby/lobby_character_viewr.h"
#include "client/lobby/lobby_scene_btn.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/login/native_bridge.h"
#include "client/login/options/game_option.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/social/buddy/buddy_interwork.h"
#include "client/social/chat/chatting_manager.h"
#include "client/social/clan/clan_interwork.h"
#include "engine/core/enum_names.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/text_input.h"
#include "engine/ui/ui.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using PlatformDependency::Elements;
using QivSignalR::eHubType;
using QivSignalR::Manager;

FIELDS(LobbyScene, void, uiCamera, _modelCamera, uiContentsLoader, notificationManager, channelNumLabel,
       gamePoint, cashPoint, title, startContentsKey, lobbyLights, lobbyBackground, lobbyTopBar,
       rightBottomMenu, backBtn, optionBtn, lobbyCharacterViewer, lobbycharacterViewerPivot, CharacterAccept,
       uiSelectedSprite, contentsBtns, sceneBackgroundLoader, userEventCloseTween, _loadingUiTween, bgm,
       qualityPanel)
METHODS(LobbyScene, OnClickUiBtn_Back, OnClickUiBtn_lobbymain, OnClickUiBtn_inven, OnClickUiBtn_store,
        OnClickUiBtn_store_GP, OnClickUiBtn_store_CP, OnClickUiBtn_friend, OnClickUiBtn_mission,
        OnClickUiBtn_clan, OnClickUiBtn_mail, OnClickUiBtn_option, OnClickUiBtn_attendanceEvent)
REGISTER_COMPONENT(LobbyScene)

namespace {

using enum eLoadContents;

// ---- titles of pages ----
constexpr int kRooms = 601, kShop = 640, kInventory = 100403, kWaitingRoom = 100417, kFriends = 100451,
              kMissions = 100452, kMail = 100453, kPackages = 100930;

constexpr int kChannel = 100502;               // "Channel no"
constexpr int kLeaveRoomQuestion = 110855;     // "Leave this room?"
constexpr int kLeaveChannelQuestion = 100815;  // "Leave this channel?"
constexpr int kNoDailyReward = 110910;         // "There is no daily reward right now."

// What belongs to a page of the lobby: its layout, background, menu button and title. See ContentsInfo.
struct Page {
    eLoadContents openEvent;
    const char *contentsKey, *background = "", *btnName = "";
    int stringID = -1;
};
// Some keys stand here several times, because the same page serves several purposes. A search by key finds
// the first of them.
constexpr Page kPages[] = {
    {lobbymain, "lobbymain_new", "bg_lobby", "lobbymain", text_id::kLobby},
    {quickjoin, "gameroom_new", "bg_lobby", "", kWaitingRoom},
    {training, "gameroom_new", "bg_lobby", "", kWaitingRoom},
    {roomlist, "roomlist_new", "bg_lobby", "", kRooms},
    {joinroom, "gameroom_new", "bg_lobby", "", kWaitingRoom},
    {makeroom, "gameroom_new", "bg_lobby", "", kWaitingRoom},
    {store, "shop_new", "bg_inventory", "store", kShop},
    {quickstore, "shop_new", "bg_inventory", "", kShop},
    {inven, "inventory_new", "bg_inventory", "inven", kInventory},
    {Friend, "friend", "", "friend", kFriends},
    {mission, "mission", "", "mission", kMissions},
    {clan, "clan", "", "clan", text_id::kClan},
    {mail, "mail_new", "", "mail", kMail},
    {bagpreset, "bagpreset_new"},
    {chatting, "chattingpopup_new"},
    {profile, "profile_new"},
    {invenNItemPopup, "invennitempopup_new"},
    {invenPItemPopup, "invenpitempopup_new"},
    {option, "optionpopup_new", "", "option"},
    {buygp, "buygppopup"},
    {firstLoginPopup, "startgiftpopup_new"},
    {popup, "popupui"},
    {changeNickNamePopup, "changeNickNamePopup"},
    {levelUpRewardPopup, "leveluppopup"},
    {roomMakePopup, "roommakepopup"},
    {roomEnterPopup, "roomenterpopup"},
    {roomLockPopup, "roompasswordpopup"},
    {attendanceEventPopup, "attendanceevent"},
    {attendanceProductInfoPopup, "attendanceproductpopup"},
    {packageShop, "eventpackage", "bg_inventory", "", kPackages},
    {gachaResult, "gachaopenevent"},
    {itempiecepopup, "itempiecepopup_new"},
    {firstLoginrewardPopup, "startgiftpopup_new"},
    {preResisterRewardPopup, "preregistpopup"},
};
static_assert(EnumName<eLoadContents{std::size(kPages) + 1}>().empty(),
              "a page without an entry in kPages would never open");

}  // namespace

struct LobbyScene::State {
    Ref<LobbyScene> instance;
    std::vector<ContentsInfo> pages;

    State() {
        for (const Page& page : kPages)
            pages.push_back({page.openEvent, page.contentsKey, page.background, page.btnName, page.stringID});
    }
    static State& Instance() { return GlobalObjects::Get<State>(); }
};

// What the lobby remembers for the marks on its menu buttons. A mark tells the player that the button's page
// has something new.
struct LobbyScene::NewIndicators {
    bool isShowNewShopItems = false;              // whether the player has seen the shop's new items
    std::vector<std::string> newEventIndicators;  // keys of the menu buttons whose pages have something new

    static NewIndicators& Instance() { return AccountState::Of<NewIndicators>(); }
};

Ref<LobbyScene> LobbyScene::instance() { return State::Instance().instance; }
bool& LobbyScene::isShowNewShopItems() { return NewIndicators::Instance().isShowNewShopItems; }

const ContentsInfo* LobbyScene::GetContentStaticInfo(eLoadContents key) {
    const auto& pages = State::Instance().pages;
    const auto found = std::ranges::find(pages, key, &ContentsInfo::openEvent);
    return found == pages.end() ? nullptr : &*found;
}

// Whether the game's content has a layout for this page.
bool LobbyScene::HasPage(const std::string& contentsKey) {
    const auto* resources = QivData::GameData::getResourcesTable();
    return resources && resources->GetData(contentsKey);
}

// ---- start, and what happens in each frame ----

void LobbyScene::ConnectSocialHubs() {
    if (!instance()) return;
    ChattingManager::Instance().ConnectChat_Lobby();
    Buddy_Interwork::ConnectBuddy();
    if (!DialogPopup::IsCloseContents(eLoadContents::clan)) Clan_Interwork::ConnectClanHub(-1);
}

// Connects to the servers for chat, friends and clan, continues to load the game's content in the background,
// and looks for new items in the player's inventory.
void LobbyScene::OnCreated() {
    constexpr int kParallelLoads = 10;
    State::Instance().instance = this;
    NotificationManager::SetCurrent(notificationManager);
    ConnectSocialHubs();
    if (auto* loader = Define::QivDataLoader()) loader->StartLoadCoroutine(kParallelLoads);
    ItemManager::RequestInventoryNewItems({this, &LobbyScene::MarkNewItems});
}

// The player has entered the lobby: opens its first page, and catches up on what has waited for him. Expired
// items are removed, and purchases that were interrupted are completed.
void LobbyScene::OnStart() {
    // A bag is the player's loadout. If all of its guns have expired, another bag is selected.
    ItemManager::RequestExpiredItemRemoval({this, &BagPreset::SwitchToArmedBag});
    ShowFirstPage();
    RequestPushMessageReward();  // for a player who has opened the game by a push message
    OpenForumOnFirstVisit();
    CompleteInterruptedPurchases();
    QivSignalR::GameHub::SetSyncLobby();  // from now on, the game server's messages can open pages
}

// Opens the page with which the lobby begins, and shows what surrounds all pages: the menu's marks and the
// channel's number. Starts the music, too.
void LobbyScene::ShowFirstPage() {
    const eLoadContents firstPage = startContentsKey;
    OpenPage(firstPage);
    MarkMenuButtons();
    if (bgm) bgm->Play();
    ShowChannel();
    ServiceManager::Instance().localizing.onLanguageChanged.Add({this, &LobbyScene::ShowChannel});
}

// Marks the menu buttons whose pages the servers have switched off, and then those whose pages have something
// new. The order matters, because the button of a switched-off page gets no mark for something new.
void LobbyScene::MarkMenuButtons() {
    SetContentsIconState();
    ApplyNewEventIndicator();
}

// Requests the reward for a player who has opened the game by a push message on his phone.
void LobbyScene::RequestPushMessageReward() {
    if (auto* pushMessages = Elements::pushMessage()) pushMessages->SendPushReward();
}

// Completes purchases that the player has paid, but for which he hasn't received the items yet. Touches are
// blocked meanwhile.
void LobbyScene::CompleteInterruptedPurchases() {
    auto* const purchases = Elements::iap();
    const bool hasInterruptedPurchases = purchases && purchases->hasConsumeList();
    if (!hasInterruptedPurchases) return;
    constexpr bool kBlockTouches = true;
    SetUserEventClose(kBlockTouches);
    purchases->ConsumeProcess();
}

// Opens the players' forum when the player comes from the channel list, but not after each match.
void LobbyScene::OpenForumOnFirstVisit() {
    const auto client = Define::QivClient();
    const bool isFirstVisit = client && client->SceneSwitcher()->PrevSceneName() == "channelscene_new";
    const auto forum = World::current->Find<NaverPlug>(ObjectFilter::Active);
    if (forum && isFirstVisit) forum->OnClickGlinkButton();
}

// Updates the player's money and his chat room, and handles the keys that work on all pages.
void LobbyScene::OnFrame() {
    ShowCurrencies();
    const auto* const me = GameRoom::me();
    const int roomNumber = GameRoom::currentRoomInfo().Number(), team = me ? me->Team() : 0;
    ChattingManager::Instance().SyncChatRoom(roomNumber, team);
    if (Ui::current && Ui::current->isInputBlocked) return;
    if (Controls::Instance().WasPressed(keys::Escape)) OnExitCommand();
    HandleQualityKeys();
}

// Keys for developers: F2 shows the panel with the graphics settings, and Shift with a number chooses the
// quality.
void LobbyScene::HandleQualityKeys() {
    if (TextInput::Current()) return;  // the player is typing
    const Controls& controls = Controls::Instance();
    if (controls.WasPressed(keys::F2) && qualityPanel)
        qualityPanel->SetActive(!qualityPanel->IsLocallyActive());
    if (!controls.IsHeld(keys::LeftShift)) return;
    constexpr int kLow = 0, kMedium = 1, kHigh = 2;
    if (controls.WasPressed('1')) GameOption::SetQualityLevel(kHigh);
    if (controls.WasPressed('2')) GameOption::SetQualityLevel(kMedium);
    if (controls.WasPressed('3')) GameOption::SetQualityLevel(kLow);
}

// Writes the player's two currencies, with the thousands separators of his language.
void LobbyScene::ShowCurrencies() {
    const ItemManager& inventory = ItemManager::Instance();
    const auto show = [&](eFixedItem currency, const Ref<Label>& label) {
        const int amount = inventory.GetFixedItemCountByIdx(static_cast<int>(currency));
        if (label) label->text = Format("{0:n0}", amount);
    };
    show(eFixedItem::Point1, gamePoint);
    show(eFixedItem::Point2, cashPoint);
}

void LobbyScene::ShowChannel() {
    if (channelNumLabel)
        channelNumLabel->text =
            Format("{0}. {1}", UILabelEx::GetString(kChannel), MyInfo::Instance().channelNum);
}

// The main page that is open, without the popups and add-ons on top of it (see ContentsInfo). `none` if no
// page is open.
eLoadContents LobbyScene::MainPage() const {
    const auto* main = uiContentsLoader->GetMainContents();
    return main ? main->contentsInfo.openEvent : none;
}

// The back key closes what is on top: a popup, the bag, or the page. On the first page it leaves the channel.
void LobbyScene::OnExitCommand() {
    if (PopupManager::IsActiveIssueToken()) return;  // a message or a countdown handles the key
    const eLoadContents page = MainPage();
    if (uiContentsLoader->IsOpenPopup()) return GoBack();
    if (page == lobbymain) return OnClickBackToChannel();
    // On the inventory page, the bag's page closes together with that page. In a room, the bag's page lies
    // over the room's rules, and the back key closes only the bag's page.
    const bool isBagOnTop = page != inven && uiContentsLoader->GetContent(bagpreset);
    if (isBagOnTop) return ClosePage(bagpreset);
    ConfirmLeavingRoom({this, &LobbyScene::GoBack});
}

// Runs `next`. A player who waits in an online room is asked first whether he wants to leave the room,
// because another player may take his place.
void LobbyScene::ConfirmLeavingRoom(Handler<> next) {
    const eLoadContents page = MainPage();
    const bool isInOnlineRoom = page == quickjoin || page == joinroom || page == makeroom;
    if (!isInOnlineRoom) return next();
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kLeaveRoomQuestion,
                                  std::move(next), {});
}

// ---- pages ----

namespace {

// Shows a dialog if the servers have closed a page for all players. Returns whether they have.
bool ShowDialogIfClosed(eLoadContents page) {
    const auto dialogs = DialogPopup::Instance();
    return dialogs ? dialogs->ContentsClose(page) : DialogPopup::IsCloseContents(page);
}

// Tells the player that a page can't be opened, because the game's content lacks its layout.
void ShowMissingPageError(const ContentsInfo& page) {
    QivLog::LogWarning("no layout for page " + page.contentsKey);
    MessageManager::ShowError(text_id::kNotAvailableYet, MessageManager::kErrorSeconds);
}

}  // namespace

// Opens a page, unless the servers have closed it or the game's content lacks its layout.
//
// `arguments` is a list like "popup,12". If its first word is "popup" or "addon", the page opens over the
// main page instead of replacing it, see ContentsInfo. The page itself reads the rest, for example which
// items the shop is to show first.
void LobbyScene::OpenPage(eLoadContents pageId, const std::string& arguments, Handler<> onClosed) {
    if (ShowDialogIfClosed(pageId)) return;
    const ContentsInfo* const page = GetContentStaticInfo(pageId);
    if (page && !HasPage(page->contentsKey))
        return ShowMissingPageError(*page);  // the present page stays open
    curContentsInfo = page;                  // the page that was opened last; null if there is no such page
    if (page) LoadPage(*page, arguments, std::move(onClosed));
}

// Loads a page's layout, and shows the title, buttons and background that belong to the page.
void LobbyScene::LoadPage(ContentsInfo page, const std::string& arguments, Handler<> onClosed) {
    page.argm = arguments;  // can make the page a popup or an add-on
    page.CloseUiEvent = std::move(onClosed);
    if (page.IsMain()) ShowTitleAndButtonsOf(page);
    ShowBackgroundOf(page);

    Handler<> openAddOn;
    if (page.addOn != none) openAddOn = {this, [this, addOn = page.addOn] { OpenAddOn(addOn); }};
    uiContentsLoader->Load(std::move(page), openAddOn);
}

// Shows the title and the buttons around a main page. Only the first page has the menu.
void LobbyScene::ShowTitleAndButtonsOf(const ContentsInfo& page) {
    if (page.stringID != -1 && title) title->SetStringID(page.stringID);
    const bool isFirstPage = page.openEvent == lobbymain;
    if (backBtn) backBtn->SetActive(!isFirstPage);
    if (optionBtn) optionBtn->SetActive(isFirstPage);
    if (rightBottomMenu) rightBottomMenu->SetActive(isFirstPage);
    SelectMenu(page.btnName);
}

// Shows the bar at the top of the lobby, and the picture behind the page.
void LobbyScene::ShowBackgroundOf(const ContentsInfo& page) {
    SetLobbyBackGroundActive(true);
    SetLobbyTopBarActive(true);
    if (sceneBackgroundLoader) sceneBackgroundLoader->SetTexture(page.background);
}

void LobbyScene::OpenPopupPage(eLoadContents pageId, const std::string& arguments, Handler<> onClosed) {
    const std::string popupMark = ContentsInfo::kPopup;
    OpenPage(pageId, arguments.empty() ? popupMark : popupMark + "," + arguments, std::move(onClosed));
}

void LobbyScene::OpenAddOn(eLoadContents pageId) { OpenPage(pageId, ContentsInfo::kAddon); }

void LobbyScene::ClosePage(const std::string& contentsKey) {
    uiContentsLoader->CloseContentsByContentsKey(contentsKey);
}

void LobbyScene::ClosePage(eLoadContents pageId) {
    if (const ContentsInfo* page = GetContentStaticInfo(pageId)) ClosePage(page->contentsKey);
}

// Whether this page is open as a popup, and was opened last.
bool LobbyScene::IsOpenPopupContent(eLoadContents key) const {
    return uiContentsLoader->IsOpenPopup() && curContentsInfo && curContentsInfo->openEvent == key;
}

// Goes back by one page or popup. The first page stays open; only its popups close.
void LobbyScene::GoBack() {
    if (MainPage() == lobbymain) {
        const auto* openPopup = uiContentsLoader->IsOpenPopup();
        if (openPopup) ClosePage(openPopup->contentsInfo.contentsKey);
        return;
    }
    const int remainingPages = uiContentsLoader->ExitTopContents(/*closesWholePage=*/false);
    if (remainingPages == 0) OpenPage(lobbymain);
}

// ---- the menu ----

// The buttons of the lobby's menu call these functions by their names. If the servers have closed a page,
// OpenPage() shows a dialog, and OpenPageOrShowNotice() only a short notice.
void LobbyScene::OnClickUiBtn_lobbymain() { OpenPage(lobbymain); }
void LobbyScene::OnClickUiBtn_inven() { OpenPage(inven); }  // inventory
void LobbyScene::OnClickUiBtn_store() { OpenPage(store); }
void LobbyScene::OnClickUiBtn_store_GP() { OpenCurrencyShop(ShopUi::Gp); }    // game points
void LobbyScene::OnClickUiBtn_store_CP() { OpenCurrencyShop(ShopUi::Cash); }  // cash points
void LobbyScene::OnClickUiBtn_mail() { OpenPageOrShowNotice(mail); }
void LobbyScene::OnClickUiBtn_friend() { OpenPopupPageOrShowNotice(Friend); }
void LobbyScene::OnClickUiBtn_mission() { OpenPopupPageOrShowNotice(mission); }
void LobbyScene::OnClickUiBtn_clan() { OpenPopupPageOrShowNotice(clan); }
void LobbyScene::OnClickUiBtn_attendanceEvent() { OpenDailyRewards(); }
void LobbyScene::OnClickUiBtn_option() {
    if (IsOpenPopupContent(option)) return;  // opening it again would discard unsaved changes
    OpenPopupPage(option);
}

// Opens the shop where the player can buy this currency. If he waits in an online room, he is asked first
// whether to leave it.
void LobbyScene::OpenCurrencyShop(int shopCategory) {
    const std::string argument = Format("{0},{1}", static_cast<int>(ShopUi::Billing), shopCategory);
    ConfirmLeavingRoom({this, [this, argument] { OpenPage(store, argument); }});
}

// Fetches the daily rewards, and shows them if there are any now.
void LobbyScene::OpenDailyRewards() {
    const auto onListReceived = [this] {
        if (AttendanceEventDataHandler::Instance().dataList.empty())
            MessageManager::ShowError(kNoDailyReward, MessageManager::kErrorSeconds);
        else
            OpenPopupPageOrShowNotice(attendanceEventPopup);
    };
    AttendanceEventDataHandler::Instance().SendEventList({this, onListReceived});
}

// Opens a page, or shows a short notice if the servers have closed it.
void LobbyScene::OpenPageOrShowNotice(eLoadContents page, const std::string& arguments) {
    if (DialogPopup::IsCloseContents(page))
        MessageManager::ShowError(text_id::kNotAvailableYet, MessageManager::kErrorSeconds);
    else
        OpenPage(page, arguments);
}

// Opens a page over the present one, or shows a short notice if the servers have closed it.
void LobbyScene::OpenPopupPageOrShowNotice(eLoadContents page) {
    OpenPageOrShowNotice(page, ContentsInfo::kPopup);
}

// Highlights the menu button whose object has this name, and no other.
void LobbyScene::SelectMenu(const std::string& key) {
    for (const auto& button : contentsBtns)
        if (button) button->SetFocus(button->Owner().name == key);
}

// Moves the selection frame to the menu button with this key. Without such a button the frame is hidden.
void LobbyScene::SelectContents(const std::string& name) {
    if (!uiSelectedSprite) return;
    const auto button =
        std::ranges::find_if(contentsBtns, [&](const auto& other) { return other && other->key == name; });
    SceneObject& frame = uiSelectedSprite->Owner();
    const bool hasButton = button != contentsBtns.end();
    frame.SetActive(hasButton);
    if (hasButton) frame.SetPosition((*button)->Owner().WorldPose().position);
}

// Marks the menu buttons whose pages the servers have closed.
void LobbyScene::SetContentsIconState() {
    const auto& pages = State::Instance().pages;
    for (const auto& button : contentsBtns) {
        if (!button) continue;
        const auto page = std::ranges::find(pages, button->key, &ContentsInfo::contentsKey);
        if (page != pages.end()) button->SetClosedIcon(DialogPopup::IsCloseContents(page->openEvent));
    }
}

namespace {

// Returns whether the shop has new items that the player hasn't seen yet.
bool HasUnseenShopItems() {
    const auto* shopTable = QivData::GameData::getShopInfoTabel();
    if (!shopTable) return false;
    const bool hasSeenNewItems = LobbyScene::isShowNewShopItems();
    if (hasSeenNewItems) return false;
    return std::ranges::any_of(shopTable->Infos.Info, [](const auto& row) { return row.IsNew != 0; });
}

}  // namespace

// Marks the menu buttons of the shop and the inventory if there are new items.
void LobbyScene::MarkNewItems() {
    const bool hasNewShopItems = HasUnseenShopItems();
    const bool hasNewInventoryItems = ItemManager::InvenNewItemUID_Count() > 0;
    for (const auto& button : contentsBtns) {
        if (button && button->key == "store") button->SetIndicator(hasNewShopItems, /*hidesOnPress=*/false);
        if (button && button->key == "inven")
            button->SetIndicator(hasNewInventoryItems, /*hidesOnPress=*/false);
    }
}

// Marks the menu button with this key, because its page has something new. The mark stays until the player
// presses the button or RemoveNewEventIndicator() is called. A match in between doesn't remove the mark.
void LobbyScene::AddNewEventIndicator(const std::string& key) {
    auto& buttonKeys = NewIndicators::Instance().newEventIndicators;
    if (std::ranges::count(buttonKeys, key) == 0) buttonKeys.push_back(key);
    if (const auto lobby = instance()) lobby->ApplyNewEventIndicator();
}

// The page of the menu button with this key has nothing new any more: forgets that, and hides the mark.
void LobbyScene::RemoveNewEventIndicator(const std::string& key) {
    std::erase(NewIndicators::Instance().newEventIndicators, key);
    if (const auto lobby = instance())
        for (const auto& button : lobby->contentsBtns)
            if (button && button->key == key) button->SetIndicator(/*show=*/false, /*hidesOnPress=*/true);
}

void LobbyScene::ApplyNewEventIndicator() {
    for (const std::string& key : NewIndicators::Instance().newEventIndicators) NewEventIndicator(key);
}

// Marks the menu button with this key as having something new. Returns false if no menu button has this key,
// or the servers have closed its page.
bool LobbyScene::NewEventIndicator(const std::string& name) {
    const auto button = std::ranges::find_if(contentsBtns, [&](const auto& other) {
        return other && !name.empty() && !other->IsClosed && other->key == name;
    });
    if (button == contentsBtns.end()) return false;
    (*button)->SetIndicator(/*show=*/true, /*hidesOnPress=*/true);
    return true;
}

// ---- the character, and what lies around the pages ----

// Shows the player's character at the pivot's position. If the pivot has a child object with the name of the
// open page, that object's position is added, because the page needs the character elsewhere.
void LobbyScene::Show3DCharacter_lobbymain() {
    if (!lobbyCharacterViewer || !lobbycharacterViewerPivot) return;
    const auto* page = uiContentsLoader->GetMainContents();
    const auto pageOffset =
        page ? lobbycharacterViewerPivot->FindDescendant(page->contentsInfo.contentsKey) : nullptr;
    glm::vec3 position = lobbycharacterViewerPivot->LocalPose().position;
    if (pageOffset) position += pageOffset->LocalPose().position;
    lobbyCharacterViewer->SetLobbymain(position);
}

void LobbyScene::Hide3DCharacter() {
    if (lobbyCharacterViewer) lobbyCharacterViewer->Off();
}

// Whether the open page is one of those that show the character.
bool LobbyScene::MayShowCharacter() const {
    const auto* main = uiContentsLoader->GetMainContents();
    return main && lobbyCharacterViewer &&
           std::ranges::count(CharacterAccept, main->contentsInfo.openEvent) > 0;
}

void LobbyScene::LobbyCharacterUpdateItem(int characterItemID, int weaponItemID) {
    if (MayShowCharacter()) lobbyCharacterViewer->Show(characterItemID, weaponItemID);
}

void LobbyScene::PreviewCostume(int costumeItemID) {
    if (MayShowCharacter()) lobbyCharacterViewer->PreviewCostume(costumeItemID);
}

void LobbyScene::ResetCharacterPreview() {
    if (MayShowCharacter()) Show3DCharacter_lobbymain();
}

void LobbyScene::SetLobbyBackGroundActive(bool active) {
    if (lobbyBackground) lobbyBackground->SetActive(active);
}
void LobbyScene::SetLobbyTopBarActive(bool active) {
    if (lobbyTopBar) lobbyTopBar->SetActive(active);
}
void LobbyScene::SetLobbyLightActive(bool active) {
    for (const auto& light : lobbyLights)
        if (light) light->Owner().SetActive(active);
}
void LobbyScene::SetCameraEnabled(bool enabled) {
    for (const auto& camera : {uiCamera, _modelCamera})
        if (camera) camera->SetEnabled(enabled);
}

namespace {

constexpr float kLoadingOpacity = 0.42f;

// Fades an overlay from one opacity to another. At opacity 0 its object becomes inactive.
void Fade(const Ref<AlphaTween>& overlay, float from, float to) {
    if (!overlay) return;
    overlay->finished.Clear();
    if (to == 0) overlay->finished.Set({overlay.Get(), [overlay] { overlay->Owner().SetActive(false); }});
    overlay->from = from;
    overlay->to = to;
    overlay->Owner().SetActive(true);
    overlay->Restart();
}

}  // namespace

// Darkens the lobby until OnLoadingUiDone() is called with the returned ticket. Several callers can wait at
// the same time; the last one makes the lobby bright again.
int LobbyScene::ShowLoadingUi() {
    if (_uiLoadingCaller.empty()) Fade(_loadingUiTween, 0, kLoadingOpacity);
    _uiLoadingCaller.push_back(uniqueKey);
    return uniqueKey++;
}

// A caller of ShowLoadingUi() has finished. If nobody else is loading, the lobby becomes bright again.
void LobbyScene::OnLoadingUiDone(int ticket) {
    const bool isKnownTicket = std::erase(_uiLoadingCaller, ticket) > 0;
    const bool isLoading = !_uiLoadingCaller.empty();
    if (!isKnownTicket || isLoading || !_loadingUiTween) return;
    Fade(_loadingUiTween, _loadingUiTween->Value(), 0);
}

// Covers the lobby, so that nothing can be pressed, or uncovers it.
void LobbyScene::SetUserEventClose(bool set) { Fade(userEventCloseTween, set ? 0 : 1, set ? 1 : 0); }

// ---- leaving the lobby ----

void LobbyScene::OnClickBackToChannel() {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kLeaveChannelQuestion,
                                  {this, &LobbyScene::LeaveChannel}, {});
}

// Closes all connections, and tells the channel list by `channelNum` to connect to the login server again.
void LobbyScene::CloseHubs() {
    Manager::CloseAll();
    MyInfo::Instance().channelNum = MyInfo::kReconnectAuthHub;
}

// Goes back to the channel list, once the lobby server has agreed. If it refuses, the player stays in the
// lobby.
void LobbyScene::LeaveChannel() {
    const auto onAnswer = [this](const ANS_CHANNEL_LEAVE& answer) {
        if (answer.ResultCode() != eRtn_Success) return;
        ChangeServer();
        Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::channelscene_new);
    };
    Manager::Request<ANS_CHANNEL_LEAVE>(eHubType::lobby, REQ_CHANNEL_LEAVE(), {this, onAnswer},
                                        Manager::kBlockInput);
}

// Leaves the channel and closes all connections, and then runs `onLeft`. The options page needs this before
// it can start the client in another region. Returns false if the request couldn't be sent, or an earlier one
// still waits for its answer.
bool LobbyScene::ExitServer(Handler<> onLeft) {
    const bool isLeaving = _leaveServerCallback.IsValid();
    if (isLeaving) return false;
    _leaveServerCallback = std::move(onLeft);
    return Manager::Request<ANS_CHANNEL_LEAVE>(eHubType::lobby, REQ_CHANNEL_LEAVE(),
                                               {this, &LobbyScene::OnExitServerAnswer}, Manager::kBlockInput);
}

// The lobby server has answered ExitServer(), or couldn't be asked. If it hasn't agreed, nothing happens, and
// the player can try again.
void LobbyScene::OnExitServerAnswer(const ANS_CHANNEL_LEAVE& answer) {
    const auto onLeft = std::exchange(_leaveServerCallback, {});  // allows the next attempt
    const bool hasLeft = answer.ResultCode() == eRtn_Success;
    if (!hasLeft) return;
    Manager::CloseAll();
    Define::QivDataLoader()->UnLoadAllAssets();
    onLeft();
}

void LobbyScene::ChangeServer() {
    Define::QivDataLoader()->UnLoadAllAssets();
    CloseHubs();
}

void LobbyScene::LogoutMoveToLoginScene() {
    Manager::CloseAll();
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::mobileloginscene_new);
}
