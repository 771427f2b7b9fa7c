// Rooms and the players in them, as several messages carry them.
#pragma once

#include <utility>

#include "client/net/protocol/base_protocol.h"

// The state of a room, and of each player in it: some can wait while the others play.
enum eRoomState : int { eRoom_Waiting = 1, eRoom_Playing = 2 };

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// A room as its players see it.
struct QivRoomInfo {
    int RN = 0;              // room number
    std::string RT;          // title
    int eMI = 0;             // game mode, an eModeIndex
    int S = 0;               // eRoomState
    int OC = 0;              // number of observers
    int MOC = 0;             // number of observers that fit
    int MC = 0;              // number of players
    int MMC = 0;             // number of players that fit
    int MI = 0;              // map id
    std::string PW;          // password
    std::uint8_t HasPW = 0;  // 1 if the room has a password
    std::uint8_t AO = 0;     // 1 if observers may join
    std::uint8_t AI = 0;     // 1 if players may join while the match runs
    // Progress of the match: the round, or the seconds since the start if there are no rounds.
    int PV = 0;
    RoomRuleOption RO;  // rules of the match
    HAS_FIELDS(QivRoomInfo)

    int Number() const { return RN; }
    const std::string& Title() const { return RT; }
    int Mode() const { return eMI; }
    int MapID() const { return MI; }
    int State() const { return S; }
    int PlayerCount() const { return MC; }
    int MaxPlayers() const { return MMC; }
    int ObserverCount() const { return OC; }
    int MaxObservers() const { return MOC; }
    bool HasPassword() const { return HasPW == 1; }
    const std::string& Password() const { return PW; }
    bool AllowsObservers() const { return AO == 1; }
    bool AllowsLateJoin() const { return AI == 1; }
    int MatchProgress() const { return PV; }
    const RoomRuleOption& Rules() const { return RO; }
    RoomRuleOption& Rules() { return RO; }

    void SetNumber(int number) { RN = number; }
    void SetTitle(const std::string& title) { RT = title; }
    void SetMode(int mode) { eMI = mode; }
    void SetMap(int mapID) { MI = mapID; }
    void SetState(eRoomState state) { S = state; }
    void SetMaxPlayers(int maxPlayers) { MMC = maxPlayers; }
    void SetMaxObservers(int maxObservers) { MOC = maxObservers; }
    void SetUserCounts(int players, int observers) {
        MC = players;
        OC = observers;
    }
    void SetPassword(const std::string& password) {
        PW = password;
        HasPW = !password.empty();
    }
    void SetAllowsObservers(bool isAllowed) { AO = isAllowed; }
    void SetAllowsLateJoin(bool isAllowed) { AI = isAllowed; }
    void SetMatchProgress(int progress) { PV = progress; }
};

// A room as the list of rooms shows it.
struct RoomSimpleInfo {
    int RN = 0;              // room number
    std::string RT;          // title
    int Mode = 0;            // game mode, an eModeIndex
    int ST = 0;              // eRoomState
    int MC = 0;              // number of players
    int MMC = 0;             // number of players that fit
    int OC = 0;              // number of observers
    int MOC = 0;             // number of observers that fit
    int Map = 0;             // map id
    std::uint8_t HasPW = 0;  // 1 if the room has a password
    bool SPW = false;        // only one class of weapons is allowed
    std::uint8_t SPWT = 0;   // the allowed class if SPW is set, an eWeaponClass
    int GST = 0;             // how the player can join, an eRoomJoinOption
    std::uint8_t AO = 0;     // 1 if observers may join
    std::uint8_t AI = 0;     // 1 if players may join while the match runs
    // Progress of the match: the round, or the seconds since the start if there are no rounds.
    int PV = 0;
    HAS_FIELDS(RoomSimpleInfo)

    int Number() const { return RN; }
    const std::string& Title() const { return RT; }
    int State() const { return ST; }
    int PlayerCount() const { return MC; }
    int MaxPlayers() const { return MMC; }
    int MapID() const { return Map; }
    bool IsSpecialWarfare() const { return SPW; }
    bool AllowsLateJoin() const { return AI != 0; }
    int JoinOption() const { return GST; }
    int WeaponClass() const { return SPWT; }
    bool HasPassword() const { return HasPW == 1; }
    bool AllowsObservers() const { return AO == 1; }
    int ObserverCount() const { return OC; }
    int MaxObservers() const { return MOC; }

    void SetJoinOption(int option) { GST = option; }
    void SetHasPassword(bool hasPassword) { HasPW = hasPassword; }
    void SetAllowsLateJoin(bool isAllowed) { AI = isAllowed; }

    // Copies everything except for the join option, which depends on the player who asks.
    void Set(const QivRoomInfo& room) {
        RN = room.Number();
        RT = room.Title();
        Mode = room.Mode();
        ST = room.State();
        MC = room.PlayerCount();
        MMC = room.MaxPlayers();
        OC = room.ObserverCount();
        MOC = room.MaxObservers();
        Map = room.MapID();
        HasPW = room.HasPW;
        SPW = room.Rules().IsSpecialWarfare();
        SPWT = room.Rules().WeaponClass();
        AO = room.AO;
        AI = room.AI;
        PV = room.MatchProgress();
    }
};

// A player in a room.
struct RoomUserInfo {
    std::uint8_t TI = 0;   // team
    std::string UKey;      // the player's key
    int SI = 0;            // number of the player's seat
    int ST = 0;            // eRoomState: waiting or playing
    bool RM = false;       // the player owns the room
    std::string NN;        // nickname
    int TE = 0;            // total experience
    std::uint8_t VIP = 0;  // 1 if the player wears a premium item
    HAS_FIELDS(RoomUserInfo)

    std::uint8_t Team() const { return TI; }
    int Seat() const { return SI; }
    int State() const { return ST; }
    bool IsMaster() const { return RM; }
    const std::string& Nickname() const { return NN; }
    int TotalExperience() const { return TE; }
    bool WearsPremiumItem() const { return VIP == 1; }

    void SetTeam(int team) { TI = static_cast<std::uint8_t>(team); }
    void SetSeat(int seat) { SI = seat; }
    void SetState(eRoomState state) { ST = state; }
    void SetMaster(bool isMaster) { RM = isMaster; }
    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetTotalExperience(int experience) { TE = experience; }
    void SetWearsPremiumItem(bool wearsPremium) { VIP = wearsPremium; }
};

// What a player wears and carries into the match.
struct UserEquipData {
    std::string UKey;                            // the player's key
    std::vector<int> BID = std::vector<int>(9);  // item ids, by eEquipSlot
    int CID = 0;                                 // item id of the character
    HAS_FIELDS(UserEquipData)

    const std::vector<int>& ItemsBySlot() const { return BID; }
    int CharacterId() const { return CID; }

    void SetItemsBySlot(std::vector<int> itemIds) { BID = std::move(itemIds); }
    void SetCharacter(int itemId) { CID = itemId; }
};

}  // namespace QivServerCommon::LobbyProtocol
