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

void OptionNoticePopup::Close(Handler<>& callBack) {
    const Handler<> once = std::exchange(callBack, {});
    Owner().SetActive(false);
    once();
}

void OptionConfirmPopup::Show(const std::string& conctent, Handler<> callBack, Handler<> cancelCallBack) {
    OptionNoticePopup::Show(conctent, std::move(callBack));
    CancelCallBack = std::move(cancelCallBack);
}
