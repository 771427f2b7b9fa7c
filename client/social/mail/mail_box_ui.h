// The mail page with its three boxes: general mail and clan mail, which can contain items to take, and notes
// between players. If the page is opened with a player's name, it starts with a new note to that player.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/ui_contents.h"
#include "client/social/mail/mail_box_rows.h"
#include "engine/net/hub_client.h"

class PageButtons;
namespace QivServerCommon::LobbyProtocol {
struct ANS_MAILBOX_LIST;
struct ANS_NOTEBOX_LIST;
struct ANS_TAKE_MAILBOX;
struct ANS_DELETE_MAILBOX;
struct ANS_SEND_NOTE;
struct InventoryItem;
}  // namespace QivServerCommon::LobbyProtocol

enum class eMailBoxType : int { eNormalBox, eClanBox, eNoteBox, eMax };

class MailBoxUI : public UiContents {
public:
    // Indexed by eMailBoxType.
    std::vector<engine::Ref<UIButtonContainer>> _taps;
    std::vector<engine::Ref<engine::SceneObject>> _tapNews;   // marks boxes with new mail or items to take
    std::vector<engine::Ref<engine::SceneObject>> _pageRoot;  // the list of each box

    engine::Ref<PageButtons> _pages;
    engine::Ref<engine::SceneObject> _waitingPage;  // covers the page while the server is working
    engine::Ref<engine::SceneObject> _emptyPage;    // says that the box is empty
    engine::Ref<engine::SceneObject> _bottomBtns;   // the two buttons for all mails of the box
    engine::Ref<engine::Button> _removeAllBtn, _getAllBtn;
    engine::Ref<MailBoxUIMailDetail> _mailDetail;
    engine::Ref<MailBoxLetterUI> _letterSystem;
    HAS_FIELDS(MailBoxUI)

    static void FUNC_SYNC_NEW_MAIL(engine::HubProxy& hub, const engine::HubMessage& push);

    void OnCreated() override;
    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    void OnClickMailBoxType(eMailBoxType box);
    void OnClick_Exit();
    void OnClick_RecevieAll();
    void OnClick_RemoveAll();

private:
    // ---- mail_box_ui.cpp: what the page shows ----

    void UpdatePageView(int page);
    void UpdateView();  // shows `sData`
    void OpenBox(eMailBoxType box);
    void SelectTab(eMailBoxType box);
    void CloseOpenMail();
    void ShowListOfBox(eMailBoxType box);
    void UpdateRows();
    void ShowMails(const std::vector<engine::Ref<MailBoxUIElement>>& rows, std::size_t firstMail);
    void UpdateUntakenItemBadge(bool holdsItems);
    int ClampCurrentPage(int pageCount);
    void OnNoteListShown();
    void UpdateMailElement(MailBoxUIElement& element, const MailMessage* mail);
    void OpenMail(const MailMessage& mail, const MailActions& actions);
    void UpdateLobbyIndicator(bool hasUnreadBoxes);
    void StartWaiting();
    void StopWaiting();
    void FinishRequest(int resultCode);
    static void ShowRequestError(int resultCode);
    void UpdateUnreadBoxes(std::vector<int> boxes);
    void UpdateNewIndicators();
    static void ShowAlert(const std::string& text);

    // ---- mail_box_ui_requests.cpp: the requests to the server ----

    void req_mailbox_list();
    void ShowLoadingPage();
    void RefreshList();
    void RequestList(bool blocksInput);
    template <class Answer, class Request>
    void SendListRequest(const Request& request, bool blocksInput,
                         void (MailBoxUI::*showList)(const Answer&));
    void req_take_mailbox(int uid);
    void req_delete_mailbox(int uid);  // 0 deletes all mails of the box
    void req_send_mail(const std::string& recipient, const std::string& message);
    void ans_mailbox_list(const QivServerCommon::LobbyProtocol::ANS_MAILBOX_LIST& answer);
    void ans_notebox_list(const QivServerCommon::LobbyProtocol::ANS_NOTEBOX_LIST& answer);
    void ans_take_mailbox(const QivServerCommon::LobbyProtocol::ANS_TAKE_MAILBOX& answer);
    void ans_delete_mailbox(const QivServerCommon::LobbyProtocol::ANS_DELETE_MAILBOX& answer);
    void ans_send_mail(const QivServerCommon::LobbyProtocol::ANS_SEND_NOTE& answer);
    void StartRecevieAll();
    void RequestNextItems();
    void ApplyTakenItem(const QivServerCommon::LobbyProtocol::ANS_TAKE_MAILBOX& answer);
    void ReceiveItem(const MailMessage& mail, const QivServerCommon::LobbyProtocol::InventoryItem& item);
    void ReceiveCurrency(MailMessage& mail, int currencyIndex, int newTotal);
    static void ShowCurrencyInMail(MailMessage& mail, int currencyIndex, int newTotal);
    void AddToReceivedItems(const MailMessage& mail, std::int64_t inventoryUid);
    void ShowReceivedItems(int lastResultCode);
    std::uint8_t MailType() const { return static_cast<std::uint8_t>(_currentType); }

    std::string _noteRecipient;  // recipient if the page opens with a new note; empty: it opens general mail
    eMailBoxType _currentType = eMailBoxType::eMax;
    // The mails of the open box. ERT is the real time at which a mail expires.
    std::vector<MailMessage> sData;
    std::array<int, 3> _pageSave{};  // the page that was last open in each box
    std::vector<int> _unreadBoxes;   // boxes with new mail, without the open one
    // Whether each box has items to take. Null if the player hasn't seen the box yet.
    std::array<std::optional<bool>, 3> _boxHoldsItems;
    // Whether the page may open another box with new mail if the general box has nothing new. False once the
    // first list has arrived or the player has chosen a box.
    bool _jumpsToUnreadBox = false;
    bool _isOutdated = false;  // new notes arrived while an open note covered the list

    // ---- taking all items ----

    IgnoreUiEventManager::InputBlock _waitForUiContentsShow;
    std::vector<int> _itemsToRequest;  // UIDs of the mails whose items are still to be taken
    int _pendingRequests = 0;          // requests without an answer yet
    struct ReceivedItem {
        int itemID, count;
        std::int64_t inventoryUid;  // the item's number in the inventory, or kCurrencyUid
    };
    static constexpr std::int64_t kCurrencyUid = 0;  // currencies have no number in the inventory
    static bool ExtendsTimeOf(const ReceivedItem& known, std::int64_t inventoryUid, int hours);
    // The items taken so far, for the summary that the player sees when all requests are answered.
    std::vector<ReceivedItem> _receivedItems;
    static std::string FormatItemList(const std::vector<ReceivedItem>& items);
};
