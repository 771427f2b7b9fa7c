#include "client/hud/nhud_question.h"

#include <utility>

using namespace engine;

void NHUDQuestion::Ask(const PopupText& text, Handler<> yes, Handler<> no) {
    constexpr int kNotice = 620;
    const auto thenForget = [this](const Handler<>& answer) {
        return PopupManager::Action(this, [this, answer] {
            _isAsked = false;
            answer();
        });
    };
    _isAsked = true;
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, kNotice, text, thenForget(yes), thenForget(no));
}

void NHUDQuestion::Withdraw() {
    if (std::exchange(_isAsked, false)) PopupManager::HideCommomPopup();
}
