#include "client/login/options/option_popups.h"

#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(OptionNoticePopup, void, notice)
FIELDS(OptionConfirmPopup, OptionNoticePopup)
METHODS(OptionNoticePopup, OnClickOk)
METHODS(OptionConfirmPopup, OnClickCancel)
REGISTER_COMPONENT(OptionNoticePopup)
REGISTER_COMPONENT(OptionConfirmPopup)

void OptionNoticePopup::Show(const std::string& conctent, Handler<> callBack) {
    Owner().SetActive(true);
    notice->text = conctent;
    ConfirmmCallBack = std::move(callBack);
}

// Hides the popup and runs the handler of the clicked button. A second click finds no handler any more.
void OptionNoticePopup::Close(Handler<>& callBack) {
    const Handler<> onClicked = std::exchange(callBack, {});
    Owner().SetActive(false);
    onClicked();
}

void OptionConfirmPopup::Show(const std::string& conctent, Handler<> callBack, Handler<> cancelCallBack) {
    OptionNoticePopup::Show(conctent, std::move(callBack));
    CancelCallBack = std::move(cancelCallBack);
}
