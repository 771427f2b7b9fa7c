#include "client/core/ui/popup_manager.h"

#include <map>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/common_popup.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/world.h"
#include "engine/ui/text_input.h"
#include "engine/ui/ui.h"

using namespace engine;

struct PopupManager::State {
    struct OpeningTime {
        long frame;
        double time;  // real time, in seconds
    };
    Ref<CommonPopup> commonPopup;  // the popups are deleted with their scene
    Ref<TextViewPopup> textViewPopup;
    int lastPopupId = 0;
    std::map<int, OpeningTime> openPopups;  // by id; the last one is in front
    long lastKeyFrame = -1;                 // the frame in which a popup received a key last
    std::string termsOfService, privacyPolicy;

    static State& Instance() { return GlobalObjects::Get<State>(); }

    bool IsInFront(int popupId) const { return !openPopups.empty() && openPopups.rbegin()->first == popupId; }
    // Whether an open popup is so new that the player can't have read it yet.
    bool HasJustOpened(int popupId) const {
        constexpr double kReadingSeconds = 0.3;
        constexpr long kReadingFrames = 2;  // for slow devices, where one frame can take kReadingSeconds
        const Clock& clock = World::current->clock;
        const OpeningTime& opened = openPopups.at(popupId);
        return clock.frameNumber - opened.frame <= kReadingFrames ||
               clock.realTime - opened.time <= kReadingSeconds;
    }

    // Whether a popup has received a key in this frame. Then no other popup receives it, too.
    bool IsKeyConsumed() const { return lastKeyFrame == World::current->clock.frameNumber; }

    // Returns the downloaded layout of a popup if it is loaded, otherwise the one that is part of the
    // program.
    static std::shared_ptr<Template> FindLayout(const char* assetName) {
        auto* loader = Define::QivDataLoader();
        auto layout = loader && loader->IsLoaded(assetName) ? loader->GetAsset<Template>(assetName) : nullptr;
        return layout ? layout : Bundle::BuiltIn().Find<Template>(assetName);
    }

    // Returns a popup, and creates it if there is none yet in this scene: `popup` becomes null when its scene
    // is closed.
    template <class T>
    static const Ref<T>& GetOrCreate(Ref<T>& popup, const char* assetName) {
        if (popup) return popup;
        if (const auto layout = FindLayout(assetName))
            popup = layout->Copy(World::current->Scene().FindDescendant("UI Root"))->template Get<T>();
        if (!popup) QivLog::LogError(std::string("can't create the popup ") + assetName);
        return popup;
    }
};

PopupText::PopupText(int textId) : _text(UILabelEx::GetString(textId)) {}

namespace {

constexpr int kTermsOfServiceTitle = 101150;
constexpr int kPrivacyPolicyTitle = 101151;

// Returns a legal text, or a note that there is none, because not every server has legal texts.
PopupText LegalText(const std::string& text) {
    return IsBlank(text) ? PopupText(text_id::kNotAvailableOnDevice) : PopupText(text);
}

}  // namespace

// ---- tokens ----

void PopupManager::Token::Acquire() {
    Release();
    auto& state = State::Instance();
    _number = ++state.lastPopupId;
    state.openPopups[_number] = {World::current->clock.frameNumber, World::current->clock.realTime};
}

// Acquires the token, and takes the focus away from the text input behind the popup. Otherwise Return would
// confirm the popup and also send the text.
void PopupManager::Token::AcquireWithKeyboard() {
    Acquire();
    _previousInput = TextInput::Current();
    if (Ui::current) Ui::current->Select(nullptr);
}

// Gives the focus back to the text input that had it before, unless another popup is still in front of it.
void PopupManager::Token::Release() {
    if (_number == -1) return;
    auto& openPopups = State::Instance().openPopups;
    const bool isInFront = openPopups.upper_bound(_number) == openPopups.end();
    openPopups.erase(_number);
    _number = -1;
    const auto textInput = std::exchange(_previousInput, nullptr);
    if (textInput && textInput->IsRunning() && isInFront) textInput->Focus();
}

bool PopupManager::Token::TryConsumeBackKey(bool worksWhileBlocked) const {
    return TryConsumeKey(keys::Escape, worksWhileBlocked);
}

// Returns whether a key was pressed in this frame and is meant for this token's popup. With
// `worksWhileBlocked`, keys also work while touches are blocked.
bool PopupManager::Token::TryConsumeKey(int key, bool worksWhileBlocked) const {
    if (!Controls::Instance().WasPressed(key)) return false;
    auto& state = State::Instance();
    if (!state.IsInFront(_number) || state.HasJustOpened(_number)) return false;
    if (state.IsKeyConsumed()) return false;
    if (Ui::current->isInputBlocked && !worksWhileBlocked) return false;
    state.lastKeyFrame = World::current->clock.frameNumber;
    return true;
}

bool PopupManager::IsActiveIssueToken() {
    const auto& state = State::Instance();
    return !state.openPopups.empty() || state.IsKeyConsumed();
}

// ---- the common popup ----

void PopupManager::ShowCommonPopup(ePopupType popupType, const PopupText& title, const PopupText& content,
                                   Action confirm, Action cancel) {
    if (const auto& popup = State::GetOrCreate(State::Instance().commonPopup, "commonpopup"))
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
    if (const auto& popup = State::Instance().commonPopup) popup->Hide();
}

bool PopupManager::IsShowingPopup() {
    const auto& popup = State::Instance().commonPopup;
    return popup && popup->Owner().IsLocallyActive();
}

void PopupManager::SetCommonPopupMessage(const std::string& newMsg) {
    if (const auto& popup = State::Instance().commonPopup) popup->_contentLabel->text = newMsg;
}

// ---- the text view ----

void PopupManager::ShowTextViewPopup(const PopupText& title, const PopupText& content) {
    if (const auto& popup = State::GetOrCreate(State::Instance().textViewPopup, "textviewpopup"))
        popup->Show(title, content);
}

bool PopupManager::IsTextViewPopupRunning() {
    const auto& popup = State::Instance().textViewPopup;
    return popup && popup->Owner().IsLocallyActive();
}

void PopupManager::SetTermsOfService(const std::string& text) { State::Instance().termsOfService = text; }
void PopupManager::SetPrivacyPolicy(const std::string& text) { State::Instance().privacyPolicy = text; }
void PopupManager::ShowTermsOfServicePopup() {
    ShowTextViewPopup(kTermsOfServiceTitle, LegalText(State::Instance().termsOfService));
}
void PopupManager::ShowPrivacyPolicyPopup() {
    ShowTextViewPopup(kPrivacyPolicyTitle, LegalText(State::Instance().privacyPolicy));
}
