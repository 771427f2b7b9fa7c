#include "client/items/events/lobby_event_manager.h"

#include <algorithm>

#include "client/core/ui/ui_label_ex.h"
#include "client/login/service_manager.h"
#include "engine/core/date.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using EventInfo = LobbyEventManager::EventInfo;

FIELDS(LobbyEventUI, void, eventTitleTxt, eventEndDateTxt, eventDetailTxt, eventDetailObj)
METHODS(LobbyEventUI, ShowEventDetail)
REGISTER_COMPONENT(LobbyEventUI)

namespace {

constexpr int kBonusTime = 100955;
constexpr int kUntil = 100956;             // "Until {0}"
constexpr int kExtraInEachMatch = 100957;  // "Extra in each match: {0}"
constexpr int kGold = 200027;
constexpr int kExperience = 300080;

struct ServerEvents {
    std::vector<EventInfo> events;
};

// The events that the server has sent: those that run, and those that begin later.
std::vector<EventInfo>& KnownEvents() { return GlobalObjects::Get<ServerEvents>().events; }

// Adds those of `events` whose id isn't in the list yet.
void AddMissingEvents(std::vector<EventInfo>& list, const std::vector<EventInfo>& events) {
    for (const EventInfo& event : events)
        if (std::ranges::count(list, event.Id(), &EventInfo::Id) == 0) list.push_back(event);
}

// Returns the id of the text that names what a bonus increases (gold or experience), or 0 if this version of
// the game doesn't know that kind of bonus.
int BonusTextId(LobbyEventManager::eEventValueType valueType) {
    switch (valueType) {
        case LobbyEventManager::eEventValueType::AddGoldByRate:
            return kGold;
        case LobbyEventManager::eEventValueType::AddExpByRate:
            return kExperience;
        default:
            return 0;
    }
}

}  // namespace

// ---- known events ----

void LobbyEventManager::SetGameEventInfo(const std::vector<EventInfo>& infos) {
    KnownEvents().clear();
    AddMissingEvents(KnownEvents(), infos);
}

// Returns the events that run now. The server also sends events that begin later.
std::vector<EventInfo> LobbyEventManager::ActiveEvents() {
    auto events = KnownEvents();
    const std::int64_t now = Date::UtcNow().ticks;
    std::erase_if(events, [now](const EventInfo& event) {
        return now < event.StartTicks() || now >= event.EndTicks();
    });
    return events;
}

// Adds the events that the server has sent to `list`, except those that `list` already contains.
void LobbyEventManager::SetEventInfo(std::vector<EventInfo>& list) { AddMissingEvents(list, KnownEvents()); }

bool LobbyEventManager::CheckBurningEvent(eEventType type) {
    const auto isOfType = [type](const EventInfo& event) {
        return static_cast<eEventType>(event.Type()) == type;
    };
    return std::ranges::any_of(ActiveEvents(), isOfType);
}

// ---- texts ----

std::string LobbyEventManager::GetEventTitleString(const EventInfo& event) {
    const auto type = static_cast<eEventType>(event.Type());
    return type == eEventType::Burnning ? UILabelEx::GetString(kBonusTime) : "";
}

std::string LobbyEventManager::GetEventEndDateString(const EventInfo& event) {
    const Date localEnd = Date{event.EndTicks()}.ToLocal();
    return Format(UILabelEx::GetString(kUntil),
                  ServiceManager::Instance().localizing.FormatDateTime(localEnd));
}

// Lists what an event adds to the rewards of each match, like "Gold +50% / Experience +100%".
std::string LobbyEventManager::GetEventContentsString(const EventInfo& event) {
    std::string bonuses;
    for (std::size_t i = 0; i < event.contents.size(); ++i) {
        if (i > 0) bonuses += " / ";
        const int percent = event.contents[i].Value;
        const int textId = BonusTextId(static_cast<eEventValueType>(event.contents[i].Key));
        if (textId != 0) bonuses += Format("{0} +{1}%", UILabelEx::GetString(textId), percent);
    }
    return Format(UILabelEx::GetString(kExtraInEachMatch), bonuses);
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

// Shows the running events in turn, and hides the banner when none runs any more.
Coroutine LobbyEventUI::Loop() {
    constexpr float kSecondsPerEvent = 10;
    for (std::size_t shownCount = 0;; ++shownCount) {
        const auto events = LobbyEventManager::ActiveEvents();
        if (events.empty()) co_return Hide();
        SetEventInfo(events[shownCount % events.size()]);
        co_await Seconds(kSecondsPerEvent);
    }
}

void LobbyEventUI::SetEventInfo(const EventInfo& event) {
    eventTitleTxt->text = LobbyEventManager::GetEventTitleString(event);
    eventEndDateTxt->text = LobbyEventManager::GetEventEndDateString(event);
    eventDetailTxt->text = LobbyEventManager::GetEventContentsString(event);
}
