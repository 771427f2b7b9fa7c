#include "client/core/ui/popup_manager.h"

#include <map>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/common_popup.h"
#include "client/data/qiv_data_loader.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/world.h"
#include "engine/ui/text_input.h"
#include "engine/ui/ui.h"

using namespace engine;

struct PopupManager::State {
    struct Opening {
        long frame;
        double time;
    };
    Ref<CommonPopup> common;
    Ref<TextViewPopup> textView;
    int lastToken = 0;
    std::map<int, Opening> openTokens;
    long keyTaken = -1;  // the frame
    std::string termsOfService, privacyPolicy;

    static State& Instance() { return ProcessState::Of<State>(); }

    // Made once for each scene, from the content or, before that is there, from what came with the program.
    // It covers all that the scene shows, also where that is only a match.
    template <class T>
    static const Ref<T>& Made(Ref<T>& known, const char* asset) {
        if (known) return known;
        auto* loader = Define::QivDataLoader();
        auto made = loader && loader->IsLoaded(asset) ? loader->GetAsset<Template>(asset) : nullptr;
        if (!made) made = Bundle::BuiltIn().Find<Template>(asset);
        if (made) known = made->Copy(World::current->Scene().Find("UI Root"))->template Get<T>();
        if (!known) QivLog::LogError(std::string("no popup: ") + asset);
        return known;
    }
};

PopupText::PopupText(int id) : _text(UILabelEx::GetString(id)) {}

namespace {

PopupText Agreement(const std::string& text) {
    constexpr int kNotHere = 110141;  // the host may have none
    return IsBlank(text) ? PopupText(kNotHere) : PopupText(text);
}

}  // namespace

// ---- tokens ----

void PopupManager::Token::Acquire() {
    Release();
    auto& state = State::Instance();
    _number = ++state.lastToken;
    state.openTokens[_number] = {World::current->clock.frame, World::current->clock.realTime};
}

// Or Enter would send what was written behind it as well.
void PopupManager::Token::AcquireWithKeyboard() {
    Acquire();
    _previousInput = TextInput::Current();
    if (Ui::current) Ui::current->Select(nullptr);
}

void PopupManager::Token::Release() {
    if (_number == -1) return;
    auto& open = State::Instance().openTokens;
    const bool isInFront = open.upper_bound(_number) == open.end();
    open.erase(std::exchange(_number, -1));
    const auto writing = std::exchange(_previousInput, nullptr);
    if (writing && writing->IsRunning() && isInFront) writing->Focus();
}

bool PopupManager::Token::TryConsumeBackKey(bool always) const { return TryConsumeKey(keys::Escape, always); }

// Nobody answers a popup that he can't have seen yet: who presses a key twice meant what was there before.
// And one press closes one.
bool PopupManager::Token::TryConsumeKey(int key, bool always) const {
    constexpr double kNotices = 0.3;  // seconds
    constexpr long kPress = 2;        // frames, however long they are
    if (_number == -1 || !Controls::Instance().Pressed(key)) return false;
    auto& state = State::Instance();
    const Clock& clock = World::current->clock;
    const auto& [front, opened] = *state.openTokens.rbegin();
    const bool isSeen = clock.frame - opened.frame > kPress && clock.realTime - opened.time > kNotices;
    if (front != _number || !isSeen || state.keyTaken == clock.frame || (Ui::current->blocked && !always))
        return false;
    state.keyTaken = clock.frame;
    return true;
}

bool PopupManager::IsActiveIssueToken() {
    const auto& state = State::Instance();
    return !state.openTokens.empty() || state.keyTaken == World::current->clock.frame;
}

// ---- the common popup ----

void PopupManager::ShowCommonPopup(ePopupType popupType, const PopupText& title, const PopupText& content,
                                   Action confirm, Action cancel) {
    if (const auto& popup = State::Made(State::Instance().common, "commonpopup"))
        popup->Show(popupType, title, content, std::move(confirm), std::move(cancel));
}

void PopupManager::ShowCommonPopup(ePopupType popupType, const PopupText& content, Action confirm,
                                   Action cancel) {
    ShowCommonPopup(popupType, "", content, std::move(confirm), std::move(cancel));
}

void PopupManager::ShowError(const PopupText& title, const PopupText& content) {
    Define::SoundMgr().PlaySound("ui_error", {}, false);
    ShowCommonPopup(ePopupType::OneButton, title, content, {}, {});
}

void PopupManager::ShowReward(const PopupText& title, const PopupText& content, Action confirm) {
    Define::SoundMgr().PlaySound("ui_buy", {}, false);
    ShowCommonPopup(ePopupType::OneButton, title, content, std::move(confirm), {});
}

void PopupManager::HideCommomPopup() {
    if (const auto& popup = State::Instance().common) popup->Hide();
}

bool PopupManager::IsShowingPopup() {
    const auto& popup = State::Instance().common;
    return popup && popup->Owner().IsLocallyActive();
}

void PopupManager::SetCommonPopupMessage(const std::string& newMsg) {
    if (const auto& popup = State::Instance().common) popup->_contentLabel->text = newMsg;
}

// ---- the text view ----

void PopupManager::ShowTextViewPopup(const PopupText& title, const PopupText& content) {
    if (const auto& popup = State::Made(State::Instance().textView, "textviewpopup"))
        popup->Show(title, content);
}

bool PopupManager::IsTextViewPopupRunning() {
    const auto& popup = State::Instance().textView;
    return popup && popup->Owner().IsLocallyActive();
}

void PopupManager::SetTermsOfService(const std::string& text) { State::Instance().termsOfService = text; }
void PopupManager::SetPrivacyPolicy(const std::string& text) { State::Instance().privacyPolicy = text; }
void PopupManager::ShowTermsOfServicePopup() {
    ShowTextViewPopup(101150, Agreement(State::Instance().termsOfService));
}
void PopupManager::ShowPrivacyPolicyPopup() {
    ShowTextViewPopup(101151, Agreement(State::Instance().privacyPolicy));
}
