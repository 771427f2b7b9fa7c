// Two popups for messages and questions about the options. Layouts bind their buttons.
//
// No layout contains them at present: the options page uses the popups of client/core/ui/popup_manager.h.
#pragma once

#include <string>

#include "engine/ui/label.h"

// Shows a message with one button.
class OptionNoticePopup : public engine::Component {
public:
    engine::Ref<engine::Label> notice;
    HAS_FIELDS(OptionNoticePopup)

    engine::Handler<> ConfirmmCallBack;  // runs once, when the player clicks the button

    void Show(const std::string& conctent, engine::Handler<> callBack);
    void OnClickOk() { Close(ConfirmmCallBack); }

protected:
    void Close(engine::Handler<>& callBack);
};

// Shows a question with a button to confirm and one to cancel.
class OptionConfirmPopup : public OptionNoticePopup {
public:
    HAS_FIELDS(OptionConfirmPopup)

    engine::Handler<> CancelCallBack;

    void Show(const std::string& conctent, engine::Handler<> callBack, engine::Handler<> cancelCallBack);
    void OnClickCancel() { Close(CancelCallBack); }
};
