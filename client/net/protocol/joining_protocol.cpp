/*
 * Names the fields of the messages for joining a running match, with one FIELDS entry for each
 * struct that has HAS_FIELDS in the header.
 */
#include "client/net/protocol/joining_protocol.h"

namespace QivServerCommon::GameProtocol {

// The second argument is the struct's base, or void if it has none; the base's own fields aren't
// repeated. The rest are the struct's fields in the order of their declaration, unused ones such
// as GS included.
FIELDS(GameSnapshotInfo, void, ATS, BTS, GS, TS, PH, LT, DI, BO, UO)
FIELDS(PlayerLoadingInfo, void, UKey, CID, BID)
FIELDS(UserReplicationData, void, S, KC, DC, AC, HP, PG, DS)
FIELDS(PlayerSnapshotInfo, void, UKey, NN, T, TE, CID, CI, BID, PRI, PWI, CWID, CWS, RT, RF, vPos, rot, state,
       AP)
FIELDS(REQ_INTRUSION_START, REQ_BASE)
FIELDS(ANS_INTRUSION_START, ANS_BASE, PLIL)
FIELDS(SYNC_INTRUSION_START, void, RN, UKey)
FIELDS(SYNC_INTRUSION_START_PLAYER_INFO, void, PSI)
FIELDS(REQ_INTRUSION_LOADING_END, REQ_BASE)
FIELDS(RaiderSnapshotInfo, void, CI, HP, KC, DC, S, WID, WS, vPos, AP)
FIELDS(MonsterSnapshotInfo, void, UID, HP, S, vPos, vToPos)
FIELDS(RaidSnapshotInfo, void, SID, ST, HI, SK, TK, SMT, RDW, PB, RL, ML, BL, WL)
FIELDS(ANS_INTRUSION_LOADING_END, ANS_BASE, GSI, PSIL, RSI, OS)
FIELDS(SYNC_INTRUSION_PLAYER_LOADING_END, void, UKey)

}  // namespace QivServerCommon::GameProtocol
