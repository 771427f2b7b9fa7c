// What clans and their members can be, as the clan server numbers it.
#pragma once

enum class eClanJoinStatus : int {
    eJoinWating,  // has asked to join
    eJoinClan,
    eLeave,
    eReject,
    eForceWithdraw,
    eNoneState = 100
};

enum class eClanMemberGrade : int { NormalMember = 0, SubLeader = 10, Leader = 250 };
enum class eClanJoinType : int { eAuto, eNeedAccept };
enum class eClanCommandType : int { None, ToClanMaster, ToClanSubMaster, ToNormalMember, ToExile };
enum class eClanSearchType : int { ClanName = 0, ClanMasterName = 1, None = 100 };
