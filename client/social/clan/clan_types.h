// States of clans and their members. The numbers are those of the clan server.
#pragma once

enum class eClanJoinStatus : int {
    eJoinWating,      // the player has asked to join a clan
    eJoinClan,        // the player is a member
    eLeave,           // the player has left the clan
    eReject,          // the clan has rejected the player's request
    eForceWithdraw,   // the clan has expelled the player
    eNoneState = 100  // the player has no clan
};

enum class eClanMemberGrade : int { NormalMember = 0, SubLeader = 10, Leader = 250 };
enum class eClanJoinType : int { eAuto, eNeedAccept };  // whether new members have to be accepted
// What a leader can do with a member.
enum class eClanCommandType : int { None, ToClanMaster, ToClanSubMaster, ToNormalMember, ToExile };
enum class eClanSearchType : int { ClanName = 0, ClanMasterName = 1, None = 100 };
