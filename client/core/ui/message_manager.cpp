#include "client/core/ui/message_manager.h"

#include <algorithm>
#include <cmath>

#include "client/core/define.h"
#include "client/core/ui/atlas_manager.h"
#include "client/data/tables/game_data.h"
#include "client/login/my_info.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/process_state.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(MessageManager, void, m_MessageElementPrefab)
FIELDS(MessageElement, void, m_Label, OkButton, tweenScale, Image01, Image02)
REGISTER_COMPONENT(MessageManager)
REGISTER_COMPONENT(MessageElement)

// Messages wait through scene changes.
struct MessageManager::State {
    std::deque<MessageInfo> waiting;
    Ref<MessageElement> shown;
    int lastUid = -1;

    static State& Instance() { return ProcessState::Of<State>(); }
};

int MessageManager::AddMessage(MessageInfo info) {
    info.uid = ++State::Instance().lastUid;
    State::Instance().waiting.push_back(std::move(info));
    return State::Instance().lastUid;
}

int MessageManager::AddMessage(MessageType type, std::string message, float showTime, Handler<> call) {
    return AddMessage({.type = type, .Message = std::move(message), .HoldTime = showTime, .callBack = call});
}

namespace {

std::string TextOf(int textID) {
    std::string text = "No Message" + std::to_string(textID);
    if (const auto* table = QivData::GameData::getStringInfoTable()) table->GetItem(textID, text);
    return text;
}

}  // namespace

int MessageManager::AddMessage(MessageType type, int textID, float showTime, Handler<> call) {
    return AddMessage(type, TextOf(textID), showTime, std::move(call));
}

int MessageManager::ShowError(int textID, float showTime) {
    Define::SoundMgr().PlaySound("ui_error", {}, false);
    return AddMessage(textID, showTime);
}

int MessageManager::AddNetWorkError(int errorCode, Handler<> call, int reasonID) {
    Define::SoundMgr().PlaySound("ui_error", {}, false);
    return AddMessage(OkBtn,
                      reasonID == -1 ? "[dev] net work error " + std::to_string(errorCode) : TextOf(reasonID),
                      2, std::move(call));
}

void MessageManager::ReleaseMessage(int _uid) {
    const auto& shown = State::Instance().shown;
    if (shown && shown->IsShown() && shown->Uid() == _uid) return shown->Hide();
    std::erase_if(State::Instance().waiting, [&](const MessageInfo& info) { return info.uid == _uid; });
}

bool MessageManager::IsAliveMessage(int) {
    const auto& shown = State::Instance().shown;
    return shown && shown->Owner().IsActive();
}

void MessageManager::OnActivated() {
    queueCoroutine.Stop();
    queueCoroutine = RunCoroutine(ProcessQueue());
}

// Whoever waits for one that is left out goes on.
void MessageManager::SkipToNewest() {
    auto& waiting = State::Instance().waiting;
    std::deque<MessageInfo> skipped = std::exchange(waiting, {});
    waiting.push_back(std::move(skipped.back()));
    skipped.pop_back();
    for (const MessageInfo& info : skipped) info.callBack();
}

Coroutine MessageManager::ProcessQueue() {
    auto& waiting = State::Instance().waiting;
    while (true) {
        co_await NextFrame();
        if (waiting.empty() || !m_MessageElementPrefab) continue;
        if (waiting.size() > 3) SkipToNewest();
        if (m_MessageElementPrefab->IsShown()) {
            m_MessageElementPrefab->Renew_Release(0.01f);
            co_await Seconds(0.1);
            if (waiting.empty()) continue;
        }
        const MessageInfo next = waiting.front();
        waiting.pop_front();
        State::Instance().shown = m_MessageElementPrefab;
        m_MessageElementPrefab->Owner().SetActive(true);
        m_MessageElementPrefab->Set(next);
    }
}

// ---- the one on screen ----

namespace {

// In one line if it can be, else in lines of about the same length.
void Fit(Label& label) {
    constexpr float kMargin = 64, kWord = 100, kLine = 40;
    const Screen& screen = Screen::Instance();
    const float hidden = std::max(screen.safeInsetLow.x, screen.safeInsetHigh.x) / screen.PixelsPerUnit();
    const float room = screen.Area().Size().x - 2 * (kMargin + hidden);
    label.fit = Label::Fit::Free;
    const float length = label.UpdateSize().x;
    if (length > room) {
        label.fit = Label::Fit::Wrap;
        label.size.x = std::min(room, length / std::ceil(length / room) + kWord);
    }
    const float more = std::max(label.UpdateSize().y - kLine, 0.0f);  // grows downwards: it stands high up
    label.Owner().SetLocalPosition({0, -more / 2, 0});
}

}  // namespace

void MessageElement::Set(MessageManager::MessageInfo info) {
    Coroutine_Release.Stop();  // in a slow frame the last one would take this one along
    if (tweenScale) tweenScale->finished.Clear();
    std::exchange(_info.callBack, {})();  // of one that was still on its way out
    _info = std::move(info);
    isIng = true;
    m_Label->text = _info.Message;
    m_Label->fontSize = _info.fontSize;
    Fit(*m_Label);
    m_Label->colour = _info.fontColor;
    for (const auto& image : {Image01, Image02})
        if (image) image->SetEnabled(false);
    if (OkButton) OkButton->Owner().SetActive(false);
    tweenScale->duration = 0.2f;
    tweenScale->finished.Set({this, &MessageElement::OnFinishShow});
    tweenScale->Restart();
}

void MessageElement::OnFinishShow() {
    if (_info.type != MessageManager::OkBtn) {
        Renew_Release(_info.HoldTime);
    } else if (OkButton) {
        OkButton->Owner().SetActive(true);
        OkButton->onClick.Set({this, &MessageElement::Hide});
    }
    const auto* table = QivData::GameData::getExpInfoTable();
    const auto* row = table ? table->LevelOf(MyInfo::Instance().CurExp) : nullptr;
    if (_info.type != MessageManager::LevelUp || !row || !Image01 || !Image02) return;
    Image01->name = row->Step_Icon;
    Image02->name = row->Rank_Icon;
    if (const auto badges = AtlasManager::GetAtlas("atlas_rank_ko_obj"))
        Image01->atlas = Image02->atlas = badges;
    Image01->SetEnabled(true);
    Image02->SetEnabled(true);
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
    std::exchange(_info.callBack, {})();
}
