// The mail screen: items and clan mail, which can hold something to take, and notes between players. With a
// name as its argument it opens on a new note to that player.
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
}  // namespace QivServerCommon::LobbyProtocol

enum class eMailBoxType : int { eNormalBox, eClanBox, eNoteBox, eMax };

class MailBoxUI : public UiContents {
public:
    // Three of each, by eMailBoxType.
    std::vector<engine::Ref<UIButtonContainer>> _taps;
    std::vector<engine::Ref<engine::SceneObject>> _tapNews;   // something new is there, or can be taken
    std::vector<engine::Ref<engine::SceneObject>> _pageRoot;  // as many rows as a page has

    engine::Ref<PageButtons> _pages;
    engine::Ref<engine::SceneObject> _waitingPage;
    engine::Ref<engine::SceneObject> _emptyPage;  // says that there is nothing
    engine::Ref<engine::SceneObject> _bottomBtns;
    engine::Ref<engine::Button> _removeAllBtn, _getAllBtn;
    engine::Ref<MailBoxUIMailDetail> _mailDetail;
    engine::Ref<MailBoxLetterUI> _letterSystem;
    HAS_FIELDS(MailBoxUI)

    static void FUNC_SYNC_NEW_MAIL(engine::HubProxy& hub, const engine::HubMessage& push);

    void OnCreated() override;
    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    void OnClickMailBoxType(eMailBoxType tap);
    void OnClick_Exit();
    void OnClick_RecevieAll();
    void OnClick_RemoveAll();

private:
    // ---- mail_box_ui.cpp: the screen ----

    void UpdatePageView(int page);
    void UpdateView();  // the chosen box as it is known
    void ShowNotes();   // nothing lies over them any more
    void UpdateMailElement(MailBoxUIElement& element, const MailBox* mail);
    void StartWaiting();
    void EndWaiting(int result);                     // and tells the player if it has failed
    void UpdateUnreadBoxes(std::vector<int> boxes);  // those that held some until now
    void UpdateNewIndicators();
    static void ShowAlert(const std::string& text);

    // ---- mail_box_ui_requests.cpp ----

    void req_mailbox_list();
    void RefreshList();  // something has come
    void RequestList(bool waits);
    void req_take_mailbox(int uid);
    void req_delete_mailbox(int uid);  // 0: the whole box
    void req_send_mail(const std::string& userName, const std::string& message);
    void ans_mailbox_list(const QivServerCommon::LobbyProtocol::ANS_MAILBOX_LIST& answer);
    void ans_notebox_list(const QivServerCommon::LobbyProtocol::ANS_NOTEBOX_LIST& answer);
    void ans_take_mailbox(const QivServerCommon::LobbyProtocol::ANS_TAKE_MAILBOX& answer);
    void ans_delete_mailbox(const QivServerCommon::LobbyProtocol::ANS_DELETE_MAILBOX& answer);
    void ans_send_mail(const QivServerCommon::LobbyProtocol::ANS_SEND_NOTE& answer);
    void StartRecevieAll();
    void RequestNextItems();
    void ApplyTakenItem(const QivServerCommon::LobbyProtocol::ANS_TAKE_MAILBOX& answer);
    std::uint8_t MailType() const { return static_cast<std::uint8_t>(_currentType); }

    std::string _noteRecipient;  // until the note to him is open; none: the page opens on the items
    eMailBoxType _currentType = eMailBoxType::eMax;
    std::vector<MailBox> sData;  // in that box; ERT is the moment on the real-time clock at which one goes
    std::array<int, 3> _pageSave{};                  // the page of each box
    std::vector<int> _unreadBoxes;                   // the other boxes that hold some
    std::array<std::optional<bool>, 3> _holdsItems;  // that can still be taken; none: he hasn't looked
    bool _jumpsToUnreadBox = false;                  // and goes where the news is
    bool _isOutdated = false;                        // some came under an open note

    // While everything is taken.
    IgnoreUiEventManager::InputBlock _waitForUiContentsShow;
    std::vector<int> _itemsToRequest;
    int _pendingRequests = 0;  // asked for, without an answer yet
    struct ReceivedItem {
        int id, count;
        std::int64_t uid;  // 0: it is only counted, like money
    };
    std::vector<ReceivedItem> _receivedItems;
    static std::string FormatItemList(const std::vector<ReceivedItem>& taken);
};
