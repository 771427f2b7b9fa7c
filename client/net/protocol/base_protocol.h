// The base classes of all messages, and the records and messages that several servers use.
//
// Messages travel as JSON, with the fields' names as keys: that is why these are so short, and can't be
// changed. Where a message, record or field is marked as unused, neither this client nor this project's
// servers send or read it. Unused parts are kept because they belong to the protocol.
#pragma once

#include <cstdint>
#include <glm/fwd.hpp>
#include <string>
#include <utility>
#include <vector>

#include "engine/core/fields.h"

namespace QivServerCommon::BaseProtocol {

// ---- base classes of all messages ----

// A request of the client. The server answers with the ANS_ message of the same name.
struct REQ_BASE {
    std::string UKey;  // the sender's account key; QivSignalR::Manager fills it in
    int H = 0;         // unused, always 0
    HAS_FIELDS(REQ_BASE)
};

// The server's answer to a request.
struct ANS_BASE {
    int RS = 0;  // result code, an eReturnType: 0 is success
    HAS_FIELDS(ANS_BASE)

    int ResultCode() const { return RS; }
    void SetResultCode(int code) { RS = code; }
};

// A message that the server sends without being asked.
struct SYNC_BASE {
    HAS_FIELDS(SYNC_BASE)
};

// A message of the client that the server doesn't answer.
struct UPDATE_BASE {
    std::string UKey;  // the sender's account key; QivSignalR::Manager fills it in
    HAS_FIELDS(UPDATE_BASE)
};

// ---- records ----

// The rules of a room's matches, as the room's owner has chosen them.
struct RoomRuleOption {
    int GK = 0;             // kills that win the match
    int GT = 0;             // seconds that a round lasts; without rounds, seconds that the match lasts
    std::int16_t GRW = 0;   // rounds that win the match
    bool TB = false;        // whether this is a training match; nothing reads this
    bool TC = false;        // attackers and defenders swap sides during a bomb match
    bool SPW = false;       // only one class of weapons is allowed
    std::uint8_t SPWT = 0;  // the allowed class if SPW is set, an eWeaponClass
    std::uint8_t D = 0;     // difficulty of a raid
    HAS_FIELDS(RoomRuleOption)

    int KillsToWin() const { return GK; }
    std::int16_t RoundsToWin() const { return GRW; }
    int TimeLimit() const { return GT; }
    bool ChangesSides() const { return TC; }
    bool IsSpecialWarfare() const { return SPW; }
    std::uint8_t WeaponClass() const { return SPWT; }
    std::uint8_t Difficulty() const { return D; }

    void SetKillsToWin(int kills) { GK = kills; }
    void SetRoundsToWin(int rounds) { GRW = static_cast<std::int16_t>(rounds); }
    void SetTimeLimit(int seconds) { GT = seconds; }
    void SetTraining(bool isTraining) { TB = isTraining; }
    void SetChangesSides(bool changesSides) { TC = changesSides; }
    void SetSpecialWarfare(bool isSpecialWarfare) { SPW = isSpecialWarfare; }
    void SetWeaponClass(int weaponClass) { SPWT = static_cast<std::uint8_t>(weaponClass); }
    void SetDifficulty(int difficulty) { D = static_cast<std::uint8_t>(difficulty); }
};

// The player's selection and statistics, sent when the player enters the lobby.
struct GameInfo {
    int LBP = 0;            // index of the selected bag
    int K = 0;              // kills in all matches
    int D = 0;              // deaths in all matches
    int A = 0;              // assists in all matches
    std::int64_t CUID = 0;  // UID of the selected character in the inventory
    int INM = 0;            // 1 if there is new mail
    std::string CU;         // key of the player's clan, or empty
    HAS_FIELDS(GameInfo)

    int SelectedBag() const { return LBP; }
    std::int64_t SelectedCharacterUid() const { return CUID; }
    bool HasNewMail() const { return INM == 1; }
    const std::string& ClanKey() const { return CU; }

    void SetStatistics(int kills, int deaths, int assists) {
        K = kills;
        D = deaths;
        A = assists;
    }
    void SetSelectedBag(int index) { LBP = index; }
    void SetSelectedCharacter(std::int64_t uid) { CUID = uid; }
    void SetHasNewMail(bool hasNewMail) { INM = hasNewMail; }
    void SetClanKey(const std::string& key) { CU = key; }
};

// Where a player is. Unused.
enum UserLocation : int { Lobby = 0, Room = 1 };

// A player of the same channel.
struct QivUserInfo {
    std::string UKey;     // the player's key
    std::string FBI;      // unused
    std::string NN;       // nickname
    std::int16_t LC = 0;  // unused
    int GP = 0;           // unused
    int CP = 0;           // unused
    HAS_FIELDS(QivUserInfo)
};

// What other players can see about a player.
struct USER_PROFILE {
    std::string UKey;     // the player's key
    std::string NN;       // nickname
    std::string CN;       // clan name
    std::uint8_t CM = 0;  // symbol of the clan's mark
    // Statistics of all matches: first the experience, then wins, losses, kills, deaths …
    std::vector<int> userbaselog = std::vector<int>(24);
    // For each class of weapon, the number of hits and then of shots. The last number counts thrown grenades.
    std::vector<int> userweaponlog = std::vector<int>(15);
    HAS_FIELDS(USER_PROFILE)

    const std::string& Nickname() const { return NN; }
    const std::string& ClanName() const { return CN; }

    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetClan(const std::string& name, std::uint8_t symbol) {
        CN = name;
        CM = symbol;
    }
};

// A note from another player.
struct NoteBox {
    int UID = 0;      // number of the note or mail
    std::string SN;   // sender's nickname
    std::string DES;  // text
    std::string RD;   // day on which the note was sent
    HAS_FIELDS(NoteBox)

    int Uid() const { return UID; }
    const std::string& SenderName() const { return SN; }
    const std::string& Text() const { return DES; }
    const std::string& SentDay() const { return RD; }

    void SetUid(int uid) { UID = uid; }
    void SetSenderName(const std::string& name) { SN = name; }
    void SetText(const std::string& text) { DES = text; }
    void SetSentDay(const std::string& day) { RD = day; }
};

// A mail. An item can be attached to it.
struct MailBox : NoteBox {
    int ID = 0;   // item id of the attachment, 0 for none
    int C = 0;    // number of attached items
    int IEH = 0;  // hours for which the item can be used, -1 for ever
    int ERT = 0;  // seconds until the mail is deleted; in the client's list, the time at which it is deleted
    std::uint8_t IT = 0;  // 1 if the attachment has been taken
    std::string TT;       // title
    HAS_FIELDS(MailBox)

    int AttachedItemId() const { return ID; }
    int ItemCount() const { return C; }
    int ItemHours() const { return IEH; }
    int ExpiryTime() const { return ERT; }
    bool IsItemTaken() const { return IT != 0; }
    const std::string& Title() const { return TT; }

    void SetAttachedItem(int itemId, int count, int hours) {
        ID = itemId;
        C = count;
        IEH = hours;
    }
    void SetExpiryTime(int seconds) { ERT = seconds; }
    void SetItemTaken(bool isTaken) { IT = isTaken; }
    void SetTitle(const std::string& title) { TT = title; }
};

// The player's progress in one mission.
struct MissionData {
    int ID = 0;       // mission id
    int V = 0;        // progress towards the mission's goal
    bool IC = false;  // the reward has been collected
    HAS_FIELDS(MissionData)

    int Id() const { return ID; }
    int Progress() const { return V; }
    bool IsRewardClaimed() const { return IC; }

    void SetId(int id) { ID = id; }
    void SetProgress(int progress) { V = progress; }
    void SetRewardClaimed(bool isClaimed) { IC = isClaimed; }
};

// The contents of one bag.
struct BagPackItem {
    int Idx = 0;  // index of the bag
    // UIDs of the items, by eEquipSlot; 0 is an empty slot.
    std::vector<std::int64_t> UID = std::vector<std::int64_t>(9);
    HAS_FIELDS(BagPackItem)

    int BagIndex() const { return Idx; }
    const std::vector<std::int64_t>& ItemUidsBySlot() const { return UID; }
    std::vector<std::int64_t>& ItemUidsBySlot() { return UID; }

    void SetBagIndex(int index) { Idx = index; }
};

// The game options that the server stores. Effect levels start with 0 as the highest. Volumes and
// sensitivities are percentages.
struct OptionData {
    std::uint8_t GQ = 0;    // graphics quality
    std::uint8_t BM = 0;    // bullet marks; 255 means that no options were saved yet
    std::uint8_t FE = 0;    // muzzle flash
    std::uint8_t BT = 0;    // bullet trails
    std::uint8_t GBGM = 0;  // music volume
    std::uint8_t GS = 0;    // sound volume
    std::uint8_t BMS = 0;   // mouse sensitivity
    std::uint8_t AMS = 0;   // mouse sensitivity while aiming
    HAS_FIELDS(OptionData)

    int GraphicsQuality() const { return GQ; }
    int BulletMarks() const { return BM; }
    int MuzzleFlash() const { return FE; }
    int BulletTrails() const { return BT; }
    int MusicVolume() const { return GBGM; }
    int SoundVolume() const { return GS; }
    int Sensitivity() const { return BMS; }
    int SensitivityWhileAiming() const { return AMS; }
    bool IsSaved() const { return BM != 255; }

    void MarkAsNotSaved() { BM = 255; }
    void SetGraphicsQuality(std::uint8_t quality) { GQ = quality; }
    void SetEffectLevels(std::uint8_t bulletMarks, std::uint8_t muzzleFlash, std::uint8_t bulletTrails) {
        BM = bulletMarks;
        FE = muzzleFlash;
        BT = bulletTrails;
    }
    void SetVolumes(std::uint8_t music, std::uint8_t sound) {
        GBGM = music;
        GS = sound;
    }
    void SetSensitivity(std::uint8_t normal, std::uint8_t whileAiming) {
        BMS = normal;
        AMS = whileAiming;
    }
};

// A weapon that a player carries in a match.
struct EquipWeaponInfo {
    int ES = 0;   // slot, an eEquipSlot
    int WID = 0;  // item id of the weapon
    int CMA = 0;  // rounds in reserve
    int MG = 0;   // rounds in a full magazine
    HAS_FIELDS(EquipWeaponInfo)

    int Slot() const { return ES; }
    int WeaponId() const { return WID; }
    int ReserveAmmo() const { return CMA; }
    int MagazineSize() const { return MG; }
};

// A bonus that an event brings.
struct EventContent {
    std::uint8_t Key = 0;  // LobbyEventManager::eEventValueType: more gold or more experience
    int Value = 0;         // bonus in percent
    HAS_FIELDS(EventContent)
};

// An event of limited time, such as a weekend with more experience.
struct EventInfo {
    std::string ID;       // identifies the event
    std::uint8_t T = 0;   // LobbyEventManager::eEventType
    std::int64_t TS = 0;  // start in UTC, in ticks of engine::Date
    std::int64_t TE = 0;  // end in UTC, in ticks of engine::Date
    std::vector<EventContent> contents;
    HAS_FIELDS(EventInfo)

    const std::string& Id() const { return ID; }
    int Type() const { return T; }
    std::int64_t StartTicks() const { return TS; }
    std::int64_t EndTicks() const { return TE; }

    void SetId(const std::string& id) { ID = id; }
    void SetType(std::uint8_t type) { T = type; }
    void SetPeriod(std::int64_t startTicks, std::int64_t endTicks) {
        TS = startTicks;
        TE = endTicks;
    }
};

// A position, direction or velocity.
struct float3 {
    float x = 0, y = 0, z = 0;

    float3() = default;
    float3(const glm::vec3& vector);
    operator glm::vec3() const;

    HAS_FIELDS(float3)
};

// Position and velocity of a player. Unused.
struct stPlayerPos {
    float3 pos, vel;
    HAS_FIELDS(stPlayerPos)
};

// A rotation. A sender that sets none leaves all components 0; that is read as no rotation.
struct float4 {
    float x = 0, y = 0, z = 0, w = 0;

    float4() = default;
    float4(const glm::quat& rotation);
    operator glm::quat() const;

    HAS_FIELDS(float4)
};

// ---- messages that several hubs use ----

// The server has counted progress in missions.
struct SYNC_MISSION_DATA : SYNC_BASE {
    std::vector<MissionData> MD;  // missions whose progress has changed
    HAS_FIELDS(SYNC_MISSION_DATA)

    const std::vector<MissionData>& Missions() const { return MD; }
    void AddMission(const MissionData& mission) { MD.push_back(mission); }
};

// The client reports progress in missions that it has counted itself.
struct UPDATE_MISSION_DATA : UPDATE_BASE {
    std::vector<MissionData> MD;  // missions whose progress has changed
    HAS_FIELDS(UPDATE_MISSION_DATA)

    void SetMissions(std::vector<MissionData> missions) { MD = std::move(missions); }
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_CLIENT_LOG : UPDATE_BASE {
    std::string A, D;
    HAS_FIELDS(UPDATE_CLIENT_LOG)
};

// The player has changed the game options.
struct UPDATE_GAME_OPTION : UPDATE_BASE {
    OptionData OD;  // all options as they are now
    HAS_FIELDS(UPDATE_GAME_OPTION)

    const OptionData& Options() const { return OD; }
    void SetOptions(const OptionData& options) { OD = options; }
};

// The application goes to the background, or returns from there.
struct UPDATE_APP_BACKGROUND_NOTIFY : UPDATE_BASE {
    bool IsBG = false;  // true when the application goes to the background
    HAS_FIELDS(UPDATE_APP_BACKGROUND_NOTIFY)

    void SetInBackground(bool isInBackground) { IsBG = isInBackground; }
};

// The server checks whether the client still responds. The client answers with UPDATE_PONG.
struct SYNC_PING : SYNC_BASE {
    std::int64_t T = 0;  // the server's time stamp; the client doesn't read it
    HAS_FIELDS(SYNC_PING)
};

// The client answers SYNC_PING.
struct UPDATE_PONG : UPDATE_BASE {
    std::int64_t T = 0;  // the client leaves it 0
    HAS_FIELDS(UPDATE_PONG)
};

// A line of text that runs across the screen.
struct SYNC_NOTICE : SYNC_BASE {
    std::int64_t NID = 0;   // unused
    int NT = 0;             // eNoticeType
    std::string M;          // text
    int I = 0;              // seconds between two passes of the text
    int ClosingRemain = 0;  // seconds until the servers close
    int PlayCnt = 0;        // number of passes
    HAS_FIELDS(SYNC_NOTICE)

    int Type() const { return NT; }
    const std::string& Text() const { return M; }
    int PauseSeconds() const { return I; }
    int SecondsUntilClosing() const { return ClosingRemain; }
    int PlayCount() const { return PlayCnt; }

    void SetType(int type) { NT = type; }
    void SetText(const std::string& text) { M = text; }
    void SetPauseSeconds(int seconds) { I = seconds; }
    void SetSecondsUntilClosing(int seconds) { ClosingRemain = seconds; }
    void SetPlayCount(int count) { PlayCnt = count; }
};

}  // namespace QivServerCommon::BaseProtocol

// Notices that the servers' operators send.
namespace QivServerCommon::ServerProtocol {

// This message is unused, and only kept because the protocol has it.
struct UPDATE_EMERGENCY_NOTICE {
    int UID = 0;
    std::string M;
    int RT = 0;
    HAS_FIELDS(UPDATE_EMERGENCY_NOTICE)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_CANCLE_EMERGENCY_NOTICE {
    HAS_FIELDS(UPDATE_CANCLE_EMERGENCY_NOTICE)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_NOTICE {
    std::string M;
    HAS_FIELDS(UPDATE_NOTICE)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_CANCEL_NOTICE {
    HAS_FIELDS(UPDATE_CANCEL_NOTICE)
};

}  // namespace QivServerCommon::ServerProtocol
