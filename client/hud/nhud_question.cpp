#include "client/hud/nhud_question.h"

using namespace engine;

void NHUDQuestion::Ask(const PopupText& text, Handler<> yes, Handler<> no) {
    constexpr int kNotice = 620;
    const auto shown = std::make_shared<char>();
    const auto thenForget = [&](const Handler<>& answer) {
        return PopupManager::Action(this, [this, shown, answer] {
            _shown.reset();
            answer();
        });
    };
    _shown = shown;
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, kNotice, text, thenForget(yes), thenForget(no));
}

void NHUDQuestion::Withdraw() {
    if (!_shown.expired()) PopupManager::HideCommomPopup();
}
