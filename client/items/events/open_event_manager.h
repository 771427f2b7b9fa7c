// Opens pages and popups by itself when the player comes to the lobby's main page: gifts, level-up rewards,
// today's attendance reward. Each of them opens after the one before has finished.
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

// Bits of the account's state that the server keeps.
inline constexpr std::uint8_t kFirstGiftClaimedBit = 0;
// Whether to ask the server for the reward that customers of a partner, a mobile network, get.
inline constexpr std::uint8_t kPartnerRewardBit = 2;

class ILobbyEvent : public engine::Object {
public:
    virtual void OpenEvent() = 0;
    void CloseEvent();  // marks the event as finished and opens the next one

    bool isOpen = false;  // true once the event has finished

protected:
    void OpenPopup(eLoadContents page);  // the event finishes when the player closes the popup
    // Opens a page in place of the lobby's main page. The event finishes when the player closes the page. The
    // next event opens once the main page shows again.
    void OpenPage(eLoadContents page);
};

class OpenEventManager : public AccountSingleton<OpenEventManager> {
public:
    OpenEventManager();

    void InitOpenEvent();  // called whenever the lobby's main page is shown
    void AddEvent(eLobbyEvent lobbyEvent);
    void AddAndOpenEvent(eLobbyEvent lobbyEvent);  // opens the event at once if no other one is open
    void StartOpenEvent();
    void CheckIsOpenEvent();  // opens the next event if the current one has finished

    static void FUNC_SYNC_NEW_MISSION_DATA(engine::HubProxy& hub, const engine::HubMessage& push);
    bool isNewDay = false;  // a new day has begun on the server since the main page was last shown

private:
    struct OpenEventInfo {
        eLobbyEvent lobbyEvent;
        engine::Owned<ILobbyEvent> OpenCallBackEvent;
        int openCount = -1;  // how often the event may still be queued; -1: without limit
    };

    void RequestUserBlobData() { RequestPendingEvents(); }
    void RequestPendingEvents();
    void ParseEventBlobData(std::span<const std::uint8_t> accountState,
                            std::span<const std::uint8_t> pendingEvents);
    void QueuePendingEvents(std::span<const std::uint8_t> accountState,
                            std::span<const std::uint8_t> pendingEvents);
    void UpdateAttendanceIndicator();

    std::vector<OpenEventInfo> openEventInfoList;  // all events that can be queued
    std::deque<ILobbyEvent*> openEventList;        // the queue; its first event is open
    bool isLobbyFirst = true;                      // the server has to be asked which events are pending
};
