#include "client/items/events/lobby_event_manager.h"

#include <algorithm>

#include "client/core/ui/ui_label_ex.h"
#include "client/login/service_manager.h"
#include "engine/core/date.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using EventInfo = LobbyEventManager::EventInfo;

FIELDS(LobbyEventUI, void, eventTitleTxt, eventEndDateTxt, eventDetailTxt, eventDetailObj)
METHODS(LobbyEventUI, ShowEventDetail)
REGISTER_COMPONENT(LobbyEventUI)

namespace {

struct Running {
    std::vector<EventInfo> events;
    static Running& Now() { return ProcessState::Of<Running>(); }
};

}  // namespace

// ---- what runs ----

void LobbyEventManager::SetGameEventInfo(const std::vector<EventInfo>& infos) {
    Running::Now().events.clear();
    SetEventInfo(Running::Now().events, infos);
}

// The server also names those that come next.
std::vector<EventInfo> LobbyEventManager::ActiveEvents() {
    auto events = Running::Now().events;
    const std::int64_t now = Date::UtcNow().ticks;
    std::erase_if(events, [now](const EventInfo& event) { return now < event.TS || event.TE <= now; });
    return events;
}

void LobbyEventManager::SetEventInfo(std::vector<EventInfo>& list) {
    SetEventInfo(list, Running::Now().events);
}

void LobbyEventManager::SetEventInfo(std::vector<EventInfo>& list, const std::vector<EventInfo>& more) {
    for (const EventInfo& event : more)
        if (std::ranges::count(list, event.ID, &EventInfo::ID) == 0) list.push_back(event);
}

bool LobbyEventManager::CheckBurningEvent(eEventType type) {
    return std::ranges::count(ActiveEvents(), static_cast<std::uint8_t>(type), &EventInfo::T) > 0;
}

// ---- in words ----

std::string LobbyEventManager::GetEventTitleString(const EventInfo& event) {
    constexpr int kBurning = 100955;
    return event.T == static_cast<std::uint8_t>(eEventType::Burnning) ? UILabelEx::GetString(kBurning) : "";
}

std::string LobbyEventManager::GetEventEndDateString(const EventInfo& event) {
    constexpr int kUntil = 100956;
    return Format(UILabelEx::GetString(kUntil),
                  ServiceManager::Instance().localizing.FormatDateTime(Date{event.TE}.ToLocal()));
}

std::string LobbyEventManager::GetEventContentsString(const EventInfo& event) {
    constexpr int kContents = 100957;
    std::string all;
    for (const auto& content : event.contents) {
        if (!all.empty() || &content != event.contents.data()) all += " / ";
        const auto key = static_cast<eEventValueType>(content.Key);
        constexpr int kGold = 200027, kExperience = 300080;
        const int what = key == eEventValueType::AddGoldByRate  ? kGold
                         : key == eEventValueType::AddExpByRate ? kExperience
                                                                : 0;
        if (what) all += Format("{0} +{1}%", UILabelEx::GetString(what), content.Value);
    }
    return Format(UILabelEx::GetString(kContents), all);
}

// ---- the banner ----

void LobbyEventUI::Show() {
    Hide();
    if (LobbyEventManager::ActiveEvents().empty()) return;
    Owner().SetActive(true);
    loopCoroutine = RunCoroutine(Loop());
}

void LobbyEventUI::Hide() {
    loopCoroutine.Stop();
    Owner().SetActive(false);
}

Coroutine LobbyEventUI::Loop() {
    constexpr float loopDelay = 10;
    for (std::size_t next = 0;; ++next) {
        const auto events = LobbyEventManager::ActiveEvents();
        if (events.empty()) co_return Hide();
        SetEventInfo(events[next % events.size()]);
        co_await Seconds(loopDelay);
    }
}

void LobbyEventUI::SetEventInfo(const EventInfo& event) {
    eventTitleTxt->text = LobbyEventManager::GetEventTitleString(event);
    eventEndDateTxt->text = LobbyEventManager::GetEventEndDateString(event);
    eventDetailTxt->text = LobbyEventManager::GetEventContentsString(event);
}
