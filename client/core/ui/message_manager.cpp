#include "client/core/ui/message_manager.h"

#include <algorithm>
#include <cmath>

#include "client/core/define.h"
#include "client/core/ui/atlas_manager.h"
#include "client/data/tables/game_data.h"
#include "client/login/my_info.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/global_objects.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(MessageManager, void, m_MessageElementPrefab)
FIELDS(MessageElement, void, m_Label, OkButton, tweenScale, Image01, Image02)
REGISTER_COMPONENT(MessageManager)
REGISTER_COMPONENT(MessageElement)

// The queue of messages. It is kept when the scene changes.
struct MessageManager::State {
    std::deque<MessageInfo> queue;
    Ref<MessageElement> element;  // widget of the latest message, which may be hidden already
    int lastUid = -1;

    static State& Instance() { return GlobalObjects::Get<State>(); }
};

int MessageManager::AddMessage(MessageInfo info) {
    State& state = State::Instance();
    info.uid = ++state.lastUid;
    state.queue.push_back(std::move(info));
    return state.lastUid;
}

int MessageManager::AddMessage(MessageType type, std::string message, float showTime, Handler<> call) {
    return AddMessage({.type = type, .Message = std::move(message), .HoldTime = showTime, .callBack = call});
}

namespace {

std::string MessageText(int textID) {
    std::string text = "No Message" + std::to_string(textID);
    if (const auto* table = QivData::GameData::getStringInfoTable()) table->GetItem(textID, text);
    return text;
}

}  // namespace

int MessageManager::AddMessage(MessageType type, int textID, float showTime, Handler<> call) {
    return AddMessage(type, MessageText(textID), showTime, std::move(call));
}

int MessageManager::ShowError(int textID, float showTime) {
    Define::SoundMgr().PlaySound("ui_error", {}, false);
    return AddMessage(textID, showTime);
}

int MessageManager::AddNetWorkError(int errorCode, Handler<> call, int reasonID) {
    constexpr float kShowTime = 2;  // seconds
    Define::SoundMgr().PlaySound("ui_error", {}, false);
    const std::string text =
        reasonID == -1 ? "[dev] net work error " + std::to_string(errorCode) : MessageText(reasonID);
    return AddMessage(OkBtn, text, kShowTime, std::move(call));
}

// Withdraws a message: hides it if it is visible, otherwise removes it from the queue.
void MessageManager::ReleaseMessage(int messageNumber) {
    const auto& element = State::Instance().element;
    const bool isVisible = element && element->IsShown() && element->Uid() == messageNumber;
    if (isVisible) return element->Hide();
    std::erase_if(State::Instance().queue,
                  [&](const MessageInfo& info) { return info.uid == messageNumber; });
}

bool MessageManager::IsAliveMessage(int) {
    const auto& element = State::Instance().element;
    return element && element->Owner().IsActive();
}

void MessageManager::OnActivated() {
    queueCoroutine.Stop();
    queueCoroutine = RunCoroutine(ProcessQueue());
}

// Removes all messages but the newest from the queue. The callbacks of the removed ones are still called,
// because other code may wait for them.
void MessageManager::SkipToNewest() {
    auto& queue = State::Instance().queue;
    std::deque<MessageInfo> skipped = std::exchange(queue, {});
    queue.push_back(std::move(skipped.back()));
    skipped.pop_back();
    for (const MessageInfo& info : skipped) info.callBack();
}

// Fades the current message out, and waits until the next one can replace it.
Coroutine MessageManager::HideCurrentMessage() {
    constexpr float kHideDelay = 0.01f;  // seconds
    constexpr double kFadeOutDuration = 0.1;
    const auto& messageWidget = m_MessageElementPrefab;
    messageWidget->Renew_Release(kHideDelay);  // hides the message after that time
    co_await Seconds(kFadeOutDuration);
}

// Shows the queued messages. A new message replaces the visible one at once. If too many are waiting, only
// the newest is shown, so that it doesn't come too late.
Coroutine MessageManager::ProcessQueue() {
    constexpr std::size_t kMaxQueueLength = 3;
    const auto& messageWidget = m_MessageElementPrefab;
    auto& queue = State::Instance().queue;
    while (true) {
        co_await NextFrame();
        if (queue.empty() || !messageWidget) continue;
        if (queue.size() > kMaxQueueLength) SkipToNewest();
        if (messageWidget->IsShown()) co_await HideCurrentMessage();
        if (!queue.empty()) ShowNext();  // ReleaseMessage() can have emptied the queue during the wait
    }
}

// Takes the first message from the queue and shows it.
void MessageManager::ShowNext() {
    const auto& messageWidget = m_MessageElementPrefab;
    auto& queue = State::Instance().queue;
    const MessageInfo next = queue.front();
    queue.pop_front();
    State::Instance().element = messageWidget;
    messageWidget->Owner().SetActive(true);
    messageWidget->Set(next);
}

// ---- the visible message ----

namespace {

// Returns how wide a message can be: the width of the screen without margins and notches.
float AvailableTextWidth() {
    constexpr float kMargin = 64;  // free space at both sides of the screen
    const Screen& screen = Screen::Instance();
    const float leftNotch = screen.safeInsetBottomLeft.x, rightNotch = screen.safeInsetTopRight.x;  // pixels
    const float notchWidth = std::max(leftNotch, rightNotch) / screen.PixelsPerUnit();
    return screen.Area().Size().x - 2 * (kMargin + notchWidth);
}

// Puts the text into a single line if the screen is wide enough, otherwise into lines of about the same
// length.
void BreakIntoLines(Label& label) {
    constexpr float kWordWidth = 100;  // spare width of each line, because lines only break between words
    const float availableWidth = AvailableTextWidth();
    label.fit = Label::Fit::NoWrap;
    const float textWidth = label.MeasureSize().x;
    if (textWidth <= availableWidth) return;
    const float lineCount = std::ceil(textWidth / availableWidth);
    label.fit = Label::Fit::Wrap;
    label.size.x = std::min(availableWidth, textWidth / lineCount + kWordWidth);
}

// Moves a text of several lines down, because the message is near the upper edge of the screen.
void MoveDownByExtraLines(Label& label) {
    constexpr float kLineHeight = 40;  // in the font size of most messages
    const float extraHeight = std::max(label.MeasureSize().y - kLineHeight, 0.0f);
    label.Owner().SetLocalPosition({0, -extraHeight / 2, 0});
}

}  // namespace

void MessageElement::Set(MessageManager::MessageInfo info) { ShowMessage(std::move(info)); }

// Replaces the visible message by another one.
void MessageElement::ShowMessage(MessageManager::MessageInfo info) {
    EndPreviousMessage();
    _info = std::move(info);
    isIng = true;  // visible
    ShowText();
    HideRankBadgeAndButton();
    PlayAppearAnimation();
}

void MessageElement::ShowText() {
    m_Label->text = _info.Message;
    m_Label->fontSize = _info.fontSize;
    BreakIntoLines(*m_Label);
    MoveDownByExtraLines(*m_Label);
    m_Label->colour = _info.fontColor;
}

// Lets the message grow to its full size. OnFinishShow() then adds the rank badge or the button.
void MessageElement::PlayAppearAnimation() {
    constexpr float kAppearDuration = 0.2f;  // seconds
    tweenScale->duration = kAppearDuration;
    tweenScale->finished.Set({this, &MessageElement::OnFinishShow});
    tweenScale->Restart();
}

// Calls the callback of the previous message, and stops its timer and animation, because these would hide the
// new message.
void MessageElement::EndPreviousMessage() {
    Coroutine_Release.Stop();
    if (tweenScale) tweenScale->finished.Clear();
    NotifyHidden();
}

void MessageElement::HideRankBadgeAndButton() {
    for (const auto& image : {Image01, Image02})
        if (image) image->SetEnabled(false);
    if (OkButton) OkButton->Owner().SetActive(false);
}

// The message has appeared. Depending on its type, it waits for its button or for its time to pass.
void MessageElement::OnFinishShow() {
    if (_info.type != MessageManager::OkBtn) {
        Renew_Release(_info.HoldTime);  // hides it after that time
    } else if (OkButton) {
        OkButton->Owner().SetActive(true);
        OkButton->onClick.Set({this, &MessageElement::Hide});
    }
    if (_info.type == MessageManager::LevelUp) ShowRankBadge();
}

// Shows the badge of the player's new level. It consists of two images: the rank, and the step within it.
void MessageElement::ShowRankBadge() {
    const auto* expTable = QivData::GameData::getExpInfoTable();
    const auto* level = expTable ? expTable->FindLevelByExp(MyInfo::Instance().CurExp) : nullptr;
    const auto &stepImage = Image01, &rankImage = Image02;
    if (!level || !stepImage || !rankImage) return;
    stepImage->name = level->Step_Icon;
    rankImage->name = level->Rank_Icon;
    if (const auto rankAtlas = AtlasManager::GetAtlas(AtlasManager::kRankAtlas))
        stepImage->atlas = rankImage->atlas = rankAtlas;
    stepImage->SetEnabled(true);
    rankImage->SetEnabled(true);
}

void MessageElement::Renew_Release(float holdTime) {
    if (!isIng) return;
    Coroutine_Release.Stop();
    Coroutine_Release = RunCoroutine(HideAfter(holdTime));
}

Coroutine MessageElement::HideAfter(float seconds) {
    co_await Seconds(seconds);
    Hide();
}

void MessageElement::Hide() {
    isIng = false;
    Coroutine_Release.Stop();
    tweenScale->finished.Set({this, &MessageElement::OnHidden});
    tweenScale->Play(false);
}

void MessageElement::OnHidden() {
    Owner().SetActive(false);
    NotifyHidden();
}

// Calls the callback of the message that has disappeared, and only once.
void MessageElement::NotifyHidden() {
    const Handler<> onHidden = std::exchange(_info.callBack, {});
    onHidden();
}
