#include "client/hud/nhud_question.h"

#include "client/data/text_ids.h"

using namespace engine;

// Shows the question with a button for each answer. The buttons' handlers own a token: when the popup drops
// the handlers, the token is gone, and the question knows that it isn't shown any more.
void NHUDQuestion::Ask(const PopupText& text, Handler<> yes, Handler<> no) {
    const auto token = std::make_shared<char>();
    const auto makeAction = [&](const Handler<>& onAnswer) {
        return PopupManager::Action(this, [this, token, onAnswer] {
            _popup.reset();
            onAnswer();
        });
    };
    _popup = token;
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, text, makeAction(yes),
                                  makeAction(no));
}

void NHUDQuestion::Withdraw() {
    if (!_popup.expired()) PopupManager::HideCommomPopup();
}
