// The game hub during a match.
#pragma once

#include "client/net/protocol/belongings.h"
#include "client/net/protocol/match_phase.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;
using LobbyProtocol::InventoryItem;

// ---- entering and leaving a match ----

struct LoadEndUser {
    std::string UKey;
    bool IsLoadEnd = false;
    HAS_FIELDS(LoadEndUser)
};

struct REQ_LOGIN : REQ_BASE {
    std::int16_t roomID = 0;
    std::string nickName;
    std::uint8_t team = 0;
    std::int16_t MT = 0, mapIndex = 0;
    int characterID = 0;
    std::uint8_t CurRoomUserCount = 0;
    HAS_FIELDS(REQ_LOGIN)
};

struct ANS_LOGIN : ANS_BASE {
    bool loginResult = false;
    std::int16_t mapIndex = 0, team = 0, modeType = 0;
    std::vector<LoadEndUser> loadEndUser;
    HAS_FIELDS(ANS_LOGIN)
};

struct UPDATE_LOADING_END : UPDATE_BASE {
    std::int64_t UT = 0;
    HAS_FIELDS(UPDATE_LOADING_END)
};

struct SYNC_LOADING_END : SYNC_BASE {
    int CurRoomUserCount = 0;
    std::vector<LoadEndUser> loadEndUser;
    HAS_FIELDS(SYNC_LOADING_END)
};

struct UPDATE_ENTER_WORLD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_ENTER_WORLD)
};

struct SYNC_ENTER_WORLD {
    std::vector<std::string> RUI;
    HAS_FIELDS(SYNC_ENTER_WORLD)
};

struct SYNC_ENTER_MY_INFO {
    std::int16_t charIndex = 0;
    std::uint8_t team = 0;
    std::string nickName;
    HAS_FIELDS(SYNC_ENTER_MY_INFO)
};

struct SYNC_PLAYER_IN {
    std::string UKey;
    std::int16_t charIndex = 0;
    int charID = 0;
    std::uint8_t team = 0;
    std::string nickName;
    std::uint8_t RF = 0;
    int respawnTime = 0;
    std::vector<EquipWeaponInfo> equipWeaponInfos;
    HAS_FIELDS(SYNC_PLAYER_IN)
};

struct SYNC_PLAYER_OUT {
    std::int16_t charIndex = 0;
    HAS_FIELDS(SYNC_PLAYER_OUT)
};

struct UPDATE_EXIT_WORLD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_EXIT_WORLD)
};

struct SYNC_EXIT_WORLD {
    int RN = 0;
    HAS_FIELDS(SYNC_EXIT_WORLD)
};

struct SYNC_FORCED_EXIT_WORLD {
    HAS_FIELDS(SYNC_FORCED_EXIT_WORLD)
};

struct SYNC_FORCED_EXIT_WAITING_ROOM {
    int RN = 0, RLT = 0;
    HAS_FIELDS(SYNC_FORCED_EXIT_WAITING_ROOM)
};

struct SYNC_DUPLICATE_GAME : SYNC_BASE {
    HAS_FIELDS(SYNC_DUPLICATE_GAME)
};

struct REQ_TRAINING_GAME_END : REQ_BASE {
    int Kill = 0, Death = 0;
    HAS_FIELDS(REQ_TRAINING_GAME_END)
};

struct ANS_TRAINING_GAME_END : ANS_BASE {
    int GainExp = 0, GainGold = 0, TotalExp = 0, TotalGold = 0, Kill = 0, Death = 0;
    std::string ClanName;
    bool ISLVUP = false;
    HAS_FIELDS(ANS_TRAINING_GAME_END)
};

struct UPDATE_SERVER_BROADCAST : UPDATE_BASE {
    std::string TS;
    HAS_FIELDS(UPDATE_SERVER_BROADCAST)
};

struct SYNC_SERVER_BROADCAST : SYNC_BASE {
    std::string UKey, TS;
    HAS_FIELDS(SYNC_SERVER_BROADCAST)
};

// ---- joining a match that runs ----

// How a thrown thing flies.
struct InGamePos {
    float3 vP;    // place
    float3 vVel;  // velocity
    float4 rot;
    HAS_FIELDS(InGamePos)
};

// What lies on the ground.
struct DropItem {
    int GUID = 0;  // this one
    int ID = 0;    // what it is
    int RM = 0;    // for so many seconds
    InGamePos pos;
    HAS_FIELDS(DropItem)
};

struct GameSnapshotInfo {
    int ATS = 0, BTS = 0;  // scores
    std::uint8_t GS = 0;
    bool TS = false;  // team B attacks
    MatchPhase PH = MatchPhase::Playing;
    int LT = 0;                // seconds until the round starts, or ends
    std::vector<DropItem> DI;  // what lies about
    HAS_FIELDS(GameSnapshotInfo)
};

struct PlayerLoadingInfo {
    std::string UKey;
    int CID = 0;
    std::vector<int> BID = std::vector<int>(9);
    HAS_FIELDS(PlayerLoadingInfo)
};

struct UserReplicationData {
    int S = 0;            // score
    std::int16_t KC = 0;  // kills
    std::int16_t DC = 0;  // deaths
    std::int16_t AC = 0;  // assists
    std::int16_t HP = 0;  // health
    bool PG = false;      // takes part
    bool DS = false;      // is dead
    HAS_FIELDS(UserReplicationData)
};

// A player as one who joins late needs him.
struct PlayerSnapshotInfo {
    std::string UKey;
    std::string NN;                              // nickname
    std::uint8_t T = 0;                          // team
    int TE = 0;                                  // experience
    int CID = 0;                                 // character
    std::int16_t CI = 0;                         // index in the match
    std::vector<int> BID = std::vector<int>(9);  // items by slot
    UserReplicationData PRI;
    std::vector<EquipWeaponInfo> PWI;
    int CWID = 0;  // weapon in hand
    int CWS = 0;   // its slot
    int RT = 0;
    std::uint8_t RF = 0;
    float3 vPos;             // where he is …
    float4 rot;              // … and looks
    std::int16_t state = 0;  // his pose
    std::uint8_t AP = 0;     // armour
    HAS_FIELDS(PlayerSnapshotInfo)
};

struct REQ_INTRUSION_START : REQ_BASE {
    HAS_FIELDS(REQ_INTRUSION_START)
};

struct ANS_INTRUSION_START : ANS_BASE {
    std::vector<PlayerLoadingInfo> PLIL;
    HAS_FIELDS(ANS_INTRUSION_START)
};

struct SYNC_INTRUSION_START {
    int RN = 0;
    std::string UKey;
    HAS_FIELDS(SYNC_INTRUSION_START)
};

struct SYNC_INTRUSION_START_PLAYER_INFO {
    PlayerSnapshotInfo PSI;
    HAS_FIELDS(SYNC_INTRUSION_START_PLAYER_INFO)
};

struct REQ_INTRUSION_LOADING_END : REQ_BASE {
    HAS_FIELDS(REQ_INTRUSION_LOADING_END)
};

// A raid as it is now, for who comes back to it.
struct RaiderSnapshotInfo {
    std::int16_t CI = 0;  // index in the match
    std::int16_t HP = 0;  // 0: he lies there
    std::int16_t KC = 0, DC = 0;
    int S = 0, WID = 0, WS = 0;  // score, weapon in hand, its slot
    float3 vPos;
    HAS_FIELDS(RaiderSnapshotInfo)
};
struct MonsterSnapshotInfo {
    int UID = 0, HP = 0;
    std::int16_t S = 0;   // the state it is in
    float3 vPos, vToPos;  // where it is, and where it goes
    HAS_FIELDS(MonsterSnapshotInfo)
};
struct RaidSnapshotInfo {
    int SID = 0, ST = 0;                  // the stage, and the seconds since it began
    int HI = 0;                           // whose client thinks for the monsters
    int SK = 0, TK = 0;                   // kills in this stage, and in all
    std::int16_t SMT = 0;                 // so many seconds nothing hurts who is back …
    std::int16_t RDW = 0;                 // … or, if he lies there, he may decide to get up
    std::vector<RaiderSnapshotInfo> RL;   // everybody who takes part, also who is away
    std::vector<MonsterSnapshotInfo> ML;  // the stage's, but for the dead
    std::vector<int> BL;                  // its boxes, but for the empty
    HAS_FIELDS(RaidSnapshotInfo)
};

struct ANS_INTRUSION_LOADING_END : ANS_BASE {
    GameSnapshotInfo GSI;
    std::vector<PlayerSnapshotInfo> PSIL;
    RaidSnapshotInfo RSI;
    std::uint8_t OS = 0;
    HAS_FIELDS(ANS_INTRUSION_LOADING_END)
};

struct SYNC_INTRUSION_PLAYER_LOADING_END {
    std::string UKey;
    HAS_FIELDS(SYNC_INTRUSION_PLAYER_LOADING_END)
};

// ---- scores, rounds, the end ----

struct SYNC_GAME_REPLICATION_INFO_ALL {
    std::int16_t blScore = 0, grScore = 0;
    int goalKill = 0, goalTime = 0, goalRoundWin = 0;
    HAS_FIELDS(SYNC_GAME_REPLICATION_INFO_ALL)
};

struct SYNC_GAME_REPLICATION_INFO {
    std::int16_t type = 0;
    int value1 = 0, value2 = 0;
    HAS_FIELDS(SYNC_GAME_REPLICATION_INFO)
};

struct SYNC_USER_REPLICATION_INFO_ALL {
    std::int16_t charIndex = 0;
    int score = 0;
    std::int16_t kill = 0, death = 0, assist = 0, health = 0;
    bool ParticipateGame = false, DeadState = false;
    HAS_FIELDS(SYNC_USER_REPLICATION_INFO_ALL)
};

struct SYNC_USER_REPLICATION_INFO {
    std::int16_t charIndex = 0, type = 0;
    int value = 0;
    HAS_FIELDS(SYNC_USER_REPLICATION_INFO)
};

struct SYNC_SACK_INFO_ALL {
    std::vector<int> Sack1WeaponList, Sack2WeaponList, Sack3WeaponList;
    HAS_FIELDS(SYNC_SACK_INFO_ALL)
};

struct SYNC_WEAPON_INFO {
    std::int16_t charIndex = 0;
    int weaponIndex = 0, WS = 0;
    HAS_FIELDS(SYNC_WEAPON_INFO)
};

struct SYNC_WAIT_OTHER_PLAYER {
    HAS_FIELDS(SYNC_WAIT_OTHER_PLAYER)
};

struct SYNC_ROUND_START_READY {
    std::int16_t waitingTime = 0;
    int goalKill = 0, goalTime = 0, goalRoundWin = 0;
    std::int16_t HBCI = 0;
    HAS_FIELDS(SYNC_ROUND_START_READY)
};

struct SYNC_ROUND_START {
    HAS_FIELDS(SYNC_ROUND_START)
};

struct SYNC_ROUND_TIME {
    int roundTime = 0;
    HAS_FIELDS(SYNC_ROUND_TIME)
};

struct SYNC_ROUND_END {
    int winTeam = 0;
    std::uint8_t EndType = 0;
    int teamAScore = 0, teamBScore = 0;
    std::uint8_t ATS = 0;
    HAS_FIELDS(SYNC_ROUND_END)
};

struct SYNC_TM_ROUND_USER_INFO {
    std::int16_t TAUC = 0, TBUC = 0, TAAUC = 0, TBAUC = 0;
    HAS_FIELDS(SYNC_TM_ROUND_USER_INFO)
};

struct UserGameResult {
    std::string ukey;
    std::string nn;  // nickname
    bool IV = false;
    int TE = 0;          // experience in all
    int TG = 0;          // gold in all
    int GE = 0;          // experience of this match
    int GG = 0;          // gold of this match
    std::string CN;      // clan name
    std::uint8_t T = 0;  // team
    int K = 0, D = 0, A = 0, S = 0;
    bool ISLVUP = false;
    HAS_FIELDS(UserGameResult)
};

struct SYNC_GAME_END {
    int winTeam = 0, teamAScore = 0, teamBScore = 0;
    std::vector<EventInfo> ES;
    int buffRoomExpRate = 0, buffRoomGoldRate = 0;
    std::vector<InventoryItem> nrl, cil;
    std::vector<UserGameResult> ugrl;
    HAS_FIELDS(SYNC_GAME_END)
};

struct ANS_GET_SCORE {
    std::int16_t charIndex = 0;
    int addScore = 0;
    HAS_FIELDS(ANS_GET_SCORE)
};

// ---- what players do: each UPDATE_ reaches the others as the SYNC_ of that name ----

struct UPDATE_VELOCITY_ROTATION : UPDATE_BASE {
    float3 vPos, vVel;
    float4 rot;
    HAS_FIELDS(UPDATE_VELOCITY_ROTATION)
};

struct SYNC_VELOCITY_ROTATION {
    std::int16_t charIndex = 0;
    float3 vPos, vVel;
    float4 rot;
    HAS_FIELDS(SYNC_VELOCITY_ROTATION)
};

struct SYNC_VELOCITY_ROTATION_FOR_P2P {
    std::int16_t charIndex = 0;
    float3 vPos, vVel;
    float4 rot;
    HAS_FIELDS(SYNC_VELOCITY_ROTATION_FOR_P2P)
};

struct UPDATE_PLAYER_POS_STATE : UPDATE_BASE {
    std::int16_t state = 0;
    HAS_FIELDS(UPDATE_PLAYER_POS_STATE)
};

struct SYNC_PLAYER_POS_STATE {
    std::int16_t charIndex = 0, state = 0;
    HAS_FIELDS(SYNC_PLAYER_POS_STATE)
};

struct UPDATE_SYNC_GV_ANIM_TYPE : UPDATE_BASE {
    int animType = 0;
    HAS_FIELDS(UPDATE_SYNC_GV_ANIM_TYPE)
};

struct SYNC_SYNC_GV_ANIM_TYPE {
    std::int16_t charIndex = 0;
    int animType = 0;
    HAS_FIELDS(SYNC_SYNC_GV_ANIM_TYPE)
};

struct UPDATE_CHANGE_WEAPON_SLOT : UPDATE_BASE {
    int slot = 0;
    HAS_FIELDS(UPDATE_CHANGE_WEAPON_SLOT)
};

struct UPDATE_START_BATTLE_ENGAGEMENT : UPDATE_BASE {
    int EquipSlot = 0;
    HAS_FIELDS(UPDATE_START_BATTLE_ENGAGEMENT)
};

struct FIREBULLETINFO {
    float3 shotDir;
    std::int16_t hitCharIndex = 0, hitNodeType = 0;
    HAS_FIELDS(FIREBULLETINFO)
};

struct UPDATE_FIRE : UPDATE_BASE {
    std::int16_t UID = 0;
    int weaponIndex = 0, shotCount = 0;
    std::vector<FIREBULLETINFO> bulletList;
    HAS_FIELDS(UPDATE_FIRE)
};

struct SYNC_FIRE {
    std::int16_t charIndex = 0;
    int weaponIndex = 0, shotCount = 0;
    std::vector<float3> shotDirList;
    HAS_FIELDS(SYNC_FIRE)
};

struct UPDATE_KNIFE_ATTACK : UPDATE_BASE {
    int weaponIndex = 0;
    std::int16_t attackType = 0;
    float3 shotDir;
    std::int16_t hitCharIndex = 0, hitNodeType = 0;
    HAS_FIELDS(UPDATE_KNIFE_ATTACK)
};

struct SYNC_KNIFE_ATTACK {
    std::int16_t charIndex = 0, attackType = 0;
    int weaponIndex = 0;
    HAS_FIELDS(SYNC_KNIFE_ATTACK)
};

struct UPDATE_THROW_GRENADE : UPDATE_BASE {
    int weaponIndex = 0;
    float3 shotPos, shotVel;
    HAS_FIELDS(UPDATE_THROW_GRENADE)
};

struct SYNC_THROW_GRENADE {
    std::int16_t charIndex = 0;
    int weaponIndex = 0;
    float3 shotPos, shotVel;
    HAS_FIELDS(SYNC_THROW_GRENADE)
};

struct UPDATE_HIT_GRENADE : UPDATE_BASE {
    float3 boomPos;
    int weaponIndex = 0;
    std::int16_t hitCharIndex = 0;
    HAS_FIELDS(UPDATE_HIT_GRENADE)
};

struct SYNC_HIT_GRENADE {
    std::int16_t charIndex = 0;
    HAS_FIELDS(SYNC_HIT_GRENADE)
};

struct UPDATE_FIRE_LAUNCHER : UPDATE_BASE {
    int WI = 0;
    float3 SP, DP;
    HAS_FIELDS(UPDATE_FIRE_LAUNCHER)
};

struct SYNC_FIRE_LAUNCHER {
    std::int16_t CI = 0;
    int WI = 0;
    float3 SP, DP;
    HAS_FIELDS(SYNC_FIRE_LAUNCHER)
};

struct UPDATE_EXPLOSION_LAUNCHER : UPDATE_BASE {
    int WI = 0;
    float3 EP;
    std::vector<std::int16_t> CIL;
    HAS_FIELDS(UPDATE_EXPLOSION_LAUNCHER)
};

struct SYNC_EXPLOSION_LAUNCHER {
    std::int16_t CI = 0;
    float3 EP;
    std::vector<std::int16_t> CIL;
    HAS_FIELDS(SYNC_EXPLOSION_LAUNCHER)
};

struct UPDATE_DAMAGE : UPDATE_BASE {
    HAS_FIELDS(UPDATE_DAMAGE)
};

struct SYNC_DAMAGE {
    std::int16_t victimCharIndex = 0, attackerIndex = 0, damage = 0, hitNodeType = 0, health = 0;
    int WID = 0;  // weapon
    std::uint8_t AC = 0;
    HAS_FIELDS(SYNC_DAMAGE)
};

struct UPDATE_SUICIDE : UPDATE_BASE {
    std::int16_t charIndex = 0;
    HAS_FIELDS(UPDATE_SUICIDE)
};

struct UPDATE_SPECIAL_KILL : UPDATE_BASE {
    std::int16_t charIndex = 0, type = 0;
    HAS_FIELDS(UPDATE_SPECIAL_KILL)
};

struct SYNC_RESPAWN {
    std::int16_t charIndex = 0;
    float3 vPos;
    float4 rot;
    float superModeTime = 0;
    HAS_FIELDS(SYNC_RESPAWN)
};

struct UPDATE_RELOAD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_RELOAD)
};

struct SYNC_RELOAD {
    std::int16_t charIndex = 0;
    HAS_FIELDS(SYNC_RELOAD)
};

struct UPDATE_RELOAD_FINISH : UPDATE_BASE {
    int characterIndex = 0;
    HAS_FIELDS(UPDATE_RELOAD_FINISH)
};

struct SYNC_RELOAD_FINISH : SYNC_BASE {
    int characterIndex = 0;
    HAS_FIELDS(SYNC_RELOAD_FINISH)
};

struct UPDATE_USER_ZOOM_STEP : UPDATE_BASE {
    std::int16_t zoomStep = 0;
    HAS_FIELDS(UPDATE_USER_ZOOM_STEP)
};

struct SYNC_USER_ZOOM_STEP {
    std::int16_t charIndex = 0, zoomStep = 0;
    HAS_FIELDS(SYNC_USER_ZOOM_STEP)
};

struct UPDATE_PLAYER_VOICE : UPDATE_BASE {
    int VoiceType = 0;
    HAS_FIELDS(UPDATE_PLAYER_VOICE)
};

struct SYNC_PLAYER_VOICE {
    std::int16_t charIndex = 0;
    int VoiceType = 0;
    HAS_FIELDS(SYNC_PLAYER_VOICE)
};

struct UPDATE_RADIO_MESSAGE : UPDATE_BASE {
    std::int16_t voiceCategory = 0, voiceType = 0;
    HAS_FIELDS(UPDATE_RADIO_MESSAGE)
};

struct SYNC_RADIO_MESSAGE {
    std::int16_t charIndex = 0;
    int VT = 0, VC = 0;
    HAS_FIELDS(SYNC_RADIO_MESSAGE)
};

// ---- developers' commands ----

struct UPDATE_TEST_AI : UPDATE_BASE {
    std::string M;
    HAS_FIELDS(UPDATE_TEST_AI)
};

struct SYNC_TEST_AI : SYNC_BASE {
    std::string M;
    HAS_FIELDS(SYNC_TEST_AI)
};

struct UPDATE_CHANGE_DEVMODE_WEAPON : UPDATE_BASE {
    int weaponIdx = 0;
    HAS_FIELDS(UPDATE_CHANGE_DEVMODE_WEAPON)
};

struct REQ_Cheat_GameEnd {
    HAS_FIELDS(REQ_Cheat_GameEnd)
};

struct UPDATE_CHEAT_MATCHLESS : UPDATE_BASE {
    std::int16_t UID = 0;
    int shotCount = 0;
    bool isMatchless = false;
    HAS_FIELDS(UPDATE_CHEAT_MATCHLESS)
};

struct UPDATE_CHEAT_UNLIMIT : UPDATE_BASE {
    int weaponIndex = 0;
    bool isUnLimitAmmo = false;
    HAS_FIELDS(UPDATE_CHEAT_UNLIMIT)
};

struct UPDATE_CHEAT_AIGAME_MAP_SELECT : UPDATE_BASE {
    std::int16_t MapVariationIndex = -1;
    HAS_FIELDS(UPDATE_CHEAT_AIGAME_MAP_SELECT)
};

// ---- the bomb ----

struct UPDATE_START_SETUP_C4 : UPDATE_BASE {
    int SI = 0;
    float3 Pos, Rot;
    HAS_FIELDS(UPDATE_START_SETUP_C4)
};

struct SYNC_START_SETUP_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    float ST = 0;
    HAS_FIELDS(SYNC_START_SETUP_C4)
};

struct UPDATE_CANCEL_SETUP_C4 : UPDATE_BASE {
    int SI = 0;
    HAS_FIELDS(UPDATE_CANCEL_SETUP_C4)
};

struct UPDATE_FINISH_SETUP_C4 : UPDATE_BASE {
    int SI = 0;
    float3 Pos, Rot;
    HAS_FIELDS(UPDATE_FINISH_SETUP_C4)
};

struct SYNC_FINISH_SETUP_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    float bombTime = 0;
    float3 Pos, Rot;
    HAS_FIELDS(SYNC_FINISH_SETUP_C4)
};

struct UPDATE_START_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;
    HAS_FIELDS(UPDATE_START_DEFUSE_C4)
};

struct SYNC_START_DEFUSE_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    float defuseTime = 0;
    HAS_FIELDS(SYNC_START_DEFUSE_C4)
};

struct UPDATE_CANCEL_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;
    HAS_FIELDS(UPDATE_CANCEL_DEFUSE_C4)
};

struct SYNC_CANCEL_DEFUSE_C4 : SYNC_BASE {
    HAS_FIELDS(SYNC_CANCEL_DEFUSE_C4)
};

struct UPDATE_FINISH_DEFUSE_C4 : UPDATE_BASE {
    int SI = 0;
    HAS_FIELDS(UPDATE_FINISH_DEFUSE_C4)
};

struct SYNC_FINISH_DEFUSE_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    HAS_FIELDS(SYNC_FINISH_DEFUSE_C4)
};

struct UPDATE_GET_DROP_C4 : UPDATE_BASE {
    HAS_FIELDS(UPDATE_GET_DROP_C4)
};

struct SYNC_GET_DROP_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    HAS_FIELDS(SYNC_GET_DROP_C4)
};

struct UPDATE_FIND_OUT_C4 : UPDATE_BASE {
    int SI = 0;
    float3 Pos, Rot;
    HAS_FIELDS(UPDATE_FIND_OUT_C4)
};

struct SYNC_FIND_OUT_C4 : SYNC_BASE {
    std::int16_t CI = 0;
    int SI = 0;
    float3 Pos, Rot;
    HAS_FIELDS(SYNC_FIND_OUT_C4)
};

struct SYNC_BLASTING_MODE_STATE_INFO {
    int RBT = 0;
    std::uint8_t BS = 0;
    std::int16_t HBCI = 0;
    float PX = 0, PY = 0, PZ = 0;
    bool FO = false;  // the defenders have found it
    HAS_FIELDS(SYNC_BLASTING_MODE_STATE_INFO)
};

struct UPDATE_DROP_C4_POS : UPDATE_BASE {
    std::int16_t CI = 0;
    InGamePos Pos;
    HAS_FIELDS(UPDATE_DROP_C4_POS)
};

struct SYNC_DROP_C4_POS : SYNC_BASE {
    std::int16_t CI = 0;
    InGamePos Pos;
    HAS_FIELDS(SYNC_DROP_C4_POS)
};

// ---- what players do: each UPDATE_ reaches the others as the SYNC_ of that name ----

struct SYNC_DIE {
    std::int16_t charIndex = 0, killerIndex = 0;
    int killWeaponIndex = 0;
    std::int16_t hitNode = 0, assistCharIndex = 0;
    DropItem dp;  // what falls from his hands
    std::uint8_t RDW = 0;
    int RCC = 0;
    HAS_FIELDS(SYNC_DIE)
};

// ---- dropped weapons ----

struct UPDATE_DROP_ITEM : UPDATE_BASE {
    int NEWSI = 0;  // in hand now
    int SI = 0;     // from this slot
    int CA = 0;     // bullets in the magazine
    int MA = 0;     // and besides
    InGamePos pos;
    HAS_FIELDS(UPDATE_DROP_ITEM)
};

struct SYNC_DROP_ITEM {
    std::int16_t charIndex = 0;
    int WID = 0, NEWSI = 0, dropWSI = 0;
    DropItem dp;
    HAS_FIELDS(SYNC_DROP_ITEM)
};

struct REQ_GET_DROP_ITEM : REQ_BASE {
    int GUID = 0, WS = 0;
    bool ISCW = false;
    HAS_FIELDS(REQ_GET_DROP_ITEM)
};

struct ANS_GET_DROP_ITEM : ANS_BASE {
    int GUID = 0, ID = 0, CA = 0, MA = 0, WS = 0, MZ = 0;
    bool ISCW = false;
    HAS_FIELDS(ANS_GET_DROP_ITEM)
};

struct SYNC_REMOVE_DROP_ITEM {
    int GUID = 0;
    HAS_FIELDS(SYNC_REMOVE_DROP_ITEM)
};

// ---- the raid: stages, its host, monsters ----

struct AIGameUserData {
    std::string UKey;
    std::int16_t CI = 0;
    std::vector<EquipWeaponInfo> equipWeaponInfos;
    std::string NN;  // nickname
    HAS_FIELDS(AIGameUserData)
};

struct MonsterInfo {
    int UID = 0;
    std::uint8_t ID = 0;
    std::int16_t RP = 0;
    int HP = 0;
    HAS_FIELDS(MonsterInfo)
};

struct BoxInfo {
    int UID = 0;
    std::uint8_t spawnType = 0;
    int ID = 0;
    std::int16_t SP = -1;
    HAS_FIELDS(BoxInfo)
};

struct StageInfo {
    std::int16_t ID = 0;
    std::vector<MonsterInfo> mil;
    std::vector<int> sml;
    std::vector<BoxInfo> bil;
    std::vector<int> sbil;
    int TGMUID = 0, TGMH = 0;
    HAS_FIELDS(StageInfo)
};

struct SYNC_STAGE_LIST_INFO : SYNC_BASE {
    std::vector<StageInfo> SI;
    int hostIndex = 0;
    std::vector<AIGameUserData> ul;
    HAS_FIELDS(SYNC_STAGE_LIST_INFO)
};

struct SYNC_STAGE_START_READY : SYNC_BASE {
    std::int16_t waitingTime = 0;
    int StartStageID = 0;
    HAS_FIELDS(SYNC_STAGE_START_READY)
};

struct SYNC_STAGE_START : SYNC_BASE {
    HAS_FIELDS(SYNC_STAGE_START)
};

struct SYNC_STAGE_END : SYNC_BASE {
    int NextStageID = 0;
    HAS_FIELDS(SYNC_STAGE_END)
};

struct SYNC_CHANGE_HOST : SYNC_BASE {
    int CI = 0;
    HAS_FIELDS(SYNC_CHANGE_HOST)
};

struct UPDATE_GAME_FRAME : UPDATE_BASE {
    int frame = 0;
    HAS_FIELDS(UPDATE_GAME_FRAME)
};

struct SYNC_MONSTER_RESPAWN : SYNC_BASE {
    std::vector<int> ml;
    int Frame = 0;
    HAS_FIELDS(SYNC_MONSTER_RESPAWN)
};

struct MONSERT_MOVE {
    int UID = 0;
    float3 vFromPos, vToPos;
    HAS_FIELDS(MONSERT_MOVE)
};

struct UPDATE_MONSTER_VELOCITY_ROTATION : UPDATE_BASE {
    int UID = 0;
    float3 vFromPos, vToPos;
    HAS_FIELDS(UPDATE_MONSTER_VELOCITY_ROTATION)
};

struct SYNC_MONSTER_VELOCITY_ROTATION : SYNC_BASE {
    int UID = 0;
    float3 vFromPos, vToPos;
    HAS_FIELDS(SYNC_MONSTER_VELOCITY_ROTATION)
};

struct UPDATE_MONSTER_VELOCITY_ROTATION_LIST : UPDATE_BASE {
    std::vector<MONSERT_MOVE> mm;
    HAS_FIELDS(UPDATE_MONSTER_VELOCITY_ROTATION_LIST)
};

struct SYNC_MONSTER_VELOCITY_ROTATION_LIST : SYNC_BASE {
    std::vector<MONSERT_MOVE> mm;
    HAS_FIELDS(SYNC_MONSTER_VELOCITY_ROTATION_LIST)
};

struct UPDATE_MONSTER_CHANGE_STATE : UPDATE_BASE {
    int UID = 0;
    std::int16_t State = 0;
    HAS_FIELDS(UPDATE_MONSTER_CHANGE_STATE)
};

struct SYNC_MONSTER_CHANGE_STATE : SYNC_BASE {
    int UID = 0;
    std::int16_t State = 0;
    HAS_FIELDS(SYNC_MONSTER_CHANGE_STATE)
};

struct UPDATE_PLAYER_ATTACK_MONSTER : UPDATE_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(UPDATE_PLAYER_ATTACK_MONSTER)
};

struct SYNC_PLAYER_ATTACK_MONSTER : SYNC_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(SYNC_PLAYER_ATTACK_MONSTER)
};

struct SYNC_MONSTER_DAMAGE {
    std::int16_t UID = 0, AI = 0, MD = 0;
    int MH = 0, WID = 0;
    std::vector<std::uint8_t> hbt;
    HAS_FIELDS(SYNC_MONSTER_DAMAGE)
};

struct SYNC_MONSTER_DIE : UPDATE_BASE {
    int UID = 0, DropItemUID = 0, MDC = 0;
    HAS_FIELDS(SYNC_MONSTER_DIE)
};

struct UPDATE_MONSTER_ATTACK_PLAYER : UPDATE_BASE {
    int UID = 0;
    std::int16_t VI = 0;
    HAS_FIELDS(UPDATE_MONSTER_ATTACK_PLAYER)
};

struct SYNC_MONSTER_ATTACK_PLAYER : SYNC_BASE {
    int UID = 0;
    std::int16_t VI = 0;
    HAS_FIELDS(SYNC_MONSTER_ATTACK_PLAYER)
};

struct UPDATE_STAGE_GET_ITEM : UPDATE_BASE {
    int UID = 0;
    HAS_FIELDS(UPDATE_STAGE_GET_ITEM)
};

struct SYNC_STAGE_GET_ITEM : SYNC_BASE {
    int UID = 0;
    std::int16_t CI = 0;
    int FT = 0, TV = 0;
    HAS_FIELDS(SYNC_STAGE_GET_ITEM)
};

struct SYNC_ITEM_RESPAWN : SYNC_BASE {
    int UID = 0, stageID = 0;
    HAS_FIELDS(SYNC_ITEM_RESPAWN)
};

struct REQ_PLAYER_REVIVAL : REQ_BASE {
    std::uint8_t UT = 0;
    HAS_FIELDS(REQ_PLAYER_REVIVAL)
};

struct ANS_PLAYER_REVIVAL : ANS_BASE {
    std::uint8_t UT = 0;
    int RaidCoin = 0;
    HAS_FIELDS(ANS_PLAYER_REVIVAL)
};

struct SYNC_PLAYER_REVIVAL : SYNC_BASE {
    std::uint8_t UT = 0;
    std::int16_t CI = 0;
    HAS_FIELDS(SYNC_PLAYER_REVIVAL)
};

// ---- the older raid, and supply items ----

struct Monster_Info {
    int UID = 0;
    std::int16_t CI = 0;
    std::uint8_t ID = 0, RP = 0, WC = 0;
    HAS_FIELDS(Monster_Info)
};

struct Monster_Pick_Info {
    int UID = 0;
    std::int16_t CI = 0;
    HAS_FIELDS(Monster_Pick_Info)
};

struct SYNC_RAID_MONSTER_INFO : SYNC_BASE {
    std::vector<Monster_Info> ml;
    bool IH = false;
    HAS_FIELDS(SYNC_RAID_MONSTER_INFO)
};

struct UPDATE_CHANGE_MONSTER_PICK : UPDATE_BASE {
    std::vector<Monster_Pick_Info> mpi;
    HAS_FIELDS(UPDATE_CHANGE_MONSTER_PICK)
};

struct SYNC_CHANGE_MONSTER_PICK : SYNC_BASE {
    std::vector<Monster_Pick_Info> mpi;
    HAS_FIELDS(SYNC_CHANGE_MONSTER_PICK)
};

struct SYNC_RAID_MONSTER_DATA : SYNC_BASE {
    std::vector<Monster_Pick_Info> mpi;
    HAS_FIELDS(SYNC_RAID_MONSTER_DATA)
};

struct UPDATE_RAID_FIRE : UPDATE_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(UPDATE_RAID_FIRE)
};

struct SYNC_RAID_FIRE : SYNC_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(SYNC_RAID_FIRE)
};

struct UPDATE_RAID_DAMAGE : UPDATE_BASE {
    std::int16_t AI = 0, D = 0, VI = 0;
    HAS_FIELDS(UPDATE_RAID_DAMAGE)
};

struct SYNC_RAID_DAMAGE : SYNC_DAMAGE {
    std::int16_t AI = 0, D = 0, VI = 0;
    HAS_FIELDS(SYNC_RAID_DAMAGE)
};

struct SYNC_RAID_MONSTER_DAMAGE {
    std::int16_t UID = 0, AI = 0, MD = 0, MH = 0;
    int WID = 0;
    HAS_FIELDS(SYNC_RAID_MONSTER_DAMAGE)
};

struct SYNC_RAID_MONSETER_DIE {
    std::int16_t UID = 0;
    HAS_FIELDS(SYNC_RAID_MONSETER_DIE)
};

struct UPDATE_RAID_MONSTER_SUICIDE : UPDATE_BASE {
    std::int16_t UID = 0;
    HAS_FIELDS(UPDATE_RAID_MONSTER_SUICIDE)
};

struct REQ_RAID_RESPAWN_DECIDE : REQ_BASE {
    std::uint8_t T = 0, CI = 0;
    std::int64_t V = 0;
    HAS_FIELDS(REQ_RAID_RESPAWN_DECIDE)
};

struct ANS_RAID_RESPAWN_DECIDE : ANS_BASE {
    std::uint8_t C = 0;
    HAS_FIELDS(ANS_RAID_RESPAWN_DECIDE)
};

struct UPDATE_RAID_SUPPLY : UPDATE_BASE {
    std::uint8_t T = 0;
    int V = 0, V1 = 0;
    HAS_FIELDS(UPDATE_RAID_SUPPLY)
};

struct SYNC_RAID_SUPPLY : SYNC_BASE {
    std::int16_t CI = 0;
    int T = 0, V = 0, V1 = 0;
    HAS_FIELDS(SYNC_RAID_SUPPLY)
};

struct REQ_RAID_GET_DROP_ITEM : REQ_BASE {
    int WI = 0, WS = 0;
    HAS_FIELDS(REQ_RAID_GET_DROP_ITEM)
};

struct ANS_RAID_GET_DROP_ITEM : ANS_BASE {
    int GUID = 0, ID = 0, CA = 0, MA = 0, WS = 0;
    HAS_FIELDS(ANS_RAID_GET_DROP_ITEM)
};

struct REQ_USE_SUPPLY_ITEM : REQ_BASE {
    std::uint8_t T = 0;
    int GI = 0, CI = 0, C = 0;
    HAS_FIELDS(REQ_USE_SUPPLY_ITEM)
};

struct ANS_USE_SUPPLY_ITEM : ANS_BASE {
    std::uint8_t T = 0;
    int GI = 0, CI = 0, V = 0, C = 0;
    HAS_FIELDS(ANS_USE_SUPPLY_ITEM)
};

struct SYNC_USE_SUPPLY_ITEM : SYNC_BASE {
    std::uint8_t T = 0;
    int CI = 0, V = 0, C = 0;
    HAS_FIELDS(SYNC_USE_SUPPLY_ITEM)
};

// Which value SYNC_USER_REPLICATION_INFO changes: its field type.
enum eUserReplicationInfoType : int { Health, Kill, Death, Assist, DeadState, ParticipateGame, Score, LAST };

}  // namespace QivServerCommon::GameProtocol
