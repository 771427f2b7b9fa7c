// What the lobby opens by itself when a player comes to its first page: gifts, rewards, today's attendance.
// One waits for the other to finish.
#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "client/core/account_state.h"
#include "client/core/ui/load_contents.h"
#include "engine/core/ref.h"
#include "engine/net/hub_client.h"

enum class eLobbyEvent : int {
    none = -1,
    accountMake,
    attendanceEvent,
    levelup,
    naverPlugin,
    ktReward,
    levelupPackage,
    dailyPackage,
    firstLogin
};

class ILobbyEvent : public engine::Object {
public:
    virtual void OpenEvent() = 0;
    void CloseEvent();  // it has finished: the next one may open

    bool isOpen = false;  // it has been, and is over

protected:
    void OpenPopup(eLoadContents page);  // closing the page ends the event
    void OpenPage(eLoadContents page);   // in place of the lobby's first one, which goes on once it is back
};

class OpenEventManager : public AccountSingleton<OpenEventManager> {
public:
    OpenEventManager();

    void InitOpenEvent();  // the lobby's first page shows
    void AddEvent(eLobbyEvent lobbyEvent);
    void AddAndOpenEvent(eLobbyEvent lobbyEvent);  // at once, if none is open
    void StartOpenEvent();
    void CheckIsOpenEvent();  // opens the next one if the present one is over

    static void FUNC_SYNC_NEW_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);
    bool isNewDay = false;  // one has begun there since then, and brings something, too

private:
    struct OpenEventInfo {
        eLobbyEvent lobbyEvent;
        engine::Owned<ILobbyEvent> OpenCallBackEvent;
        int openCount = -1;  // how often it may still be queued; -1 is always
    };

    void RequestUserBlobData();
    void ParseEventBlobData(std::span<const std::uint8_t> state, std::span<const std::uint8_t> event);
    void UpdateAttendanceIndicator();

    std::vector<OpenEventInfo> openEventInfoList;
    std::deque<ILobbyEvent*> openEventList;  // the first one is open
    bool isLobbyFirst = true;                // until the server has said what waits for the player
};
