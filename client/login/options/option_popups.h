// Waits for layouts that name them; the options ask with `core/ui/popup_manager.h`.
//
// Two small popups for whoever has something to say about the options. Their buttons are bound by layouts.
#pragma once

#include <string>

#include "engine/ui/label.h"

class OptionNoticePopup : public engine::Component {
public:
    engine::Ref<engine::Label> notice;
    HAS_FIELDS(OptionNoticePopup)

    engine::Handler<> ConfirmmCallBack;  // called once

    void Show(const std::string& conctent, engine::Handler<> callBack);
    void OnClickOk() { Close(ConfirmmCallBack); }

protected:
    void Close(engine::Handler<>& callBack);
};

class OptionConfirmPopup : public OptionNoticePopup {
public:
    HAS_FIELDS(OptionConfirmPopup)

    engine::Handler<> CancelCallBack;

    void Show(const std::string& conctent, engine::Handler<> callBack, engine::Handler<> cancelCallBack);
    void OnClickCancel() { Close(CancelCallBack); }
};
