// Bonus events, such as hours with more gold or experience, and the banner that shows them in the lobby.
#pragma once

#include <string>
#include <vector>

#include "client/net/protocol/base_protocol.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/label.h"

class LobbyEventManager {
public:
    using EventInfo = QivServerCommon::BaseProtocol::EventInfo;
    enum class eEventType : int { None, Burnning };                          // Burnning: bonus time
    enum class eEventValueType : int { None, AddGoldByRate, AddExpByRate };  // what a bonus increases

    static void SetGameEventInfo(const std::vector<EventInfo>& infos);  // replaces the known events
    static std::vector<EventInfo> ActiveEvents();                       // the known events that run now

    static void SetEventInfo(std::vector<EventInfo>& list);  // adds the known events that the list lacks
    static bool CheckBurningEvent(eEventType type);          // whether an event of that type runs now

    static std::string GetEventTitleString(const EventInfo& event);
    static std::string GetEventEndDateString(const EventInfo& event);
    static std::string GetEventContentsString(const EventInfo& event);  // "Gold +50% / Experience +100%"
};

// The banner in the lobby that shows the running events in turn.
class LobbyEventUI : public engine::Component {
public:
    engine::Ref<engine::Label> eventTitleTxt, eventEndDateTxt, eventDetailTxt;
    engine::Ref<engine::SceneObject> eventDetailObj;
    HAS_FIELDS(LobbyEventUI)

    void Show();  // stays hidden if no event runs
    void Hide();
    // Shows the event's details, or hides them if they are visible.
    void ShowEventDetail() { eventDetailObj->SetActive(!eventDetailObj->IsLocallyActive()); }

private:
    engine::Coroutine Loop();
    void SetEventInfo(const LobbyEventManager::EventInfo& event);

    engine::CoroutineHandle loopCoroutine;
};
