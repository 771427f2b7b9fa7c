// The game events that run now, such as hours with more gold, and the banner that shows them in the lobby.
#pragma once

#include <string>
#include <vector>

#include "client/net/protocol/base_protocol.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/label.h"

class LobbyEventManager {
public:
    using EventInfo = QivServerCommon::BaseProtocol::EventInfo;
    enum class eEventType : int { None, Burnning };
    enum class eEventValueType : int { None, AddGoldByRate, AddExpByRate };

    static void SetGameEventInfo(const std::vector<EventInfo>& infos);  // in place of the ones before
    static std::vector<EventInfo> ActiveEvents();                       // that run now, in the server's order

    static void SetEventInfo(std::vector<EventInfo>& list);  // adds those it lacks
    static bool CheckBurningEvent(eEventType type);

    static std::string GetEventTitleString(const EventInfo& event);
    static std::string GetEventEndDateString(const EventInfo& event);
    static std::string GetEventContentsString(const EventInfo& event);  // "GP 50% / EXP 100%"

private:
    static void SetEventInfo(std::vector<EventInfo>& list, const std::vector<EventInfo>& more);
};

class LobbyEventUI : public engine::Component {
public:
    engine::Ref<engine::Label> eventTitleTxt, eventEndDateTxt, eventDetailTxt;
    engine::Ref<engine::SceneObject> eventDetailObj;
    HAS_FIELDS(LobbyEventUI)

    void Show();  // one event after the other; nothing if none runs
    void Hide();
    void ShowEventDetail() { eventDetailObj->SetActive(!eventDetailObj->IsLocallyActive()); }

private:
    engine::Coroutine Loop();
    void SetEventInfo(const LobbyEventManager::EventInfo& event);

    engine::CoroutineHandle loopCoroutine;
};
