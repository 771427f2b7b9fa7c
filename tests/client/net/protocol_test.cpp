// Every message of the protocols, and a few whole texts as the servers write them.
#include <gtest/gtest.h>

#include <glm/gtc/quaternion.hpp>
#include <regex>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/buddy_protocol.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/net/protocol/clan_protocol.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/mail_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/reward_protocol.h"
#include "client/net/protocol/room_info.h"
#include "client/net/protocol/room_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/net/protocol/shop_protocol.h"
#include "client/net/protocol/zombie_raid_protocol.h"

using namespace QivServerCommon;
using engine::FromJson;
using engine::ToJson;

namespace {

struct Message {
    const engine::Record& record;
    std::string (*asNew)();
    std::string (*readAndWritten)(const std::string& text);
};

template <class... Records>
std::vector<Message> List() {
    return {{Records::Fields(), [] { return ToJson(Records()); },
             [](const std::string& text) { return ToJson(FromJson<Records>(text)); }}...};
}

const auto kMessages = [] {
    return List<
        BaseProtocol::REQ_BASE, BaseProtocol::ANS_BASE, BaseProtocol::SYNC_BASE, BaseProtocol::UPDATE_BASE,
        BaseProtocol::RoomRuleOption, BaseProtocol::GameInfo, BaseProtocol::QivUserInfo,
        BaseProtocol::USER_PROFILE, BaseProtocol::NoteBox, BaseProtocol::MailBox, BaseProtocol::MissionData,
        BaseProtocol::BagPackItem, BaseProtocol::OptionData, BaseProtocol::EquipWeaponInfo,
        BaseProtocol::EventContent, BaseProtocol::EventInfo, BaseProtocol::float3, BaseProtocol::stPlayerPos,
        BaseProtocol::float4, BaseProtocol::SYNC_MISSION_DATA, BaseProtocol::UPDATE_MISSION_DATA,
        BaseProtocol::UPDATE_CLIENT_LOG, BaseProtocol::UPDATE_GAME_OPTION,
        BaseProtocol::UPDATE_APP_BACKGROUND_NOTIFY, BaseProtocol::SYNC_PING, BaseProtocol::UPDATE_PONG,
        BaseProtocol::SYNC_NOTICE, ServerProtocol::UPDATE_EMERGENCY_NOTICE,
        ServerProtocol::UPDATE_CANCLE_EMERGENCY_NOTICE, ServerProtocol::UPDATE_NOTICE,
        ServerProtocol::UPDATE_CANCEL_NOTICE, AuthProtocol::REQ_IS_EXISTED_ACCOUNT,
        AuthProtocol::ANS_IS_EXISTED_ACCOUNT, AuthProtocol::REQ_SET_NICK, AuthProtocol::ANS_SET_NICK,
        AuthProtocol::SOCIAL_INFO, AuthProtocol::REQ_AUTH_CREATE_ACCOUNT,
        AuthProtocol::ANS_AUTH_CREATE_ACCOUNT, AuthProtocol::REQ_CHECK_DEVICE_USER,
        AuthProtocol::ANS_CHECK_DEVICE_USER, AuthProtocol::USER_DEVICE_INFO, AuthProtocol::REQ_LOGIN_AUTH,
        AuthProtocol::ANS_LOGIN_AUTH, AuthProtocol::UPDATE_PUSH_NIGHT_PERMISSION,
        AuthProtocol::SYNC_DUPLICATE_AUTH, AuthProtocol::ChannelInfo, AuthProtocol::REQ_CHANNEL_MOVER_ENTRY,
        AuthProtocol::ANS_CHANNEL_MOVER_ENTRY, AuthProtocol::REQ_GAME_CHANNEL_LIST,
        AuthProtocol::ANS_GAME_CHANNEL_LIST, AuthProtocol::REQ_XJ_SOCIAL_AUTH,
        AuthProtocol::ANS_XJ_SOCIAL_AUTH, AuthProtocol::REQ_XJ_APPLE_AUTH, AuthProtocol::ANS_XJ_APPLE_AUTH,
        AuthProtocol::REQ_XJ_APPLE_VERIFY, AuthProtocol::ANS_XJ_APPLE_VERIFY,
        AuthProtocol::REQ_XJ_BIND_USER_INFO, AuthProtocol::ANS_XJ_BIND_USER_INFO,
        AuthProtocol::REQ_XJ_AUTH_ENTER, AuthProtocol::ANS_XJ_AUTH_ENTER, AuthProtocol::REQ_XJ_SET_NICKNAME,
        AuthProtocol::ANS_XJ_SET_NICKNAME, AuthProtocol::REQ_XJ_AUTH, AuthProtocol::ANS_XJ_AUTH,
        AuthProtocol::REQ_XJ_REGISTER, AuthProtocol::ANS_XJ_REGISTER, AuthProtocol::REQ_CHECK_EXIST_GUEST,
        AuthProtocol::ANS_CHECK_EXIST_GUEST, AuthProtocol::REQ_CREATE_GUEST, AuthProtocol::ANS_CREATE_GUEST,
        AuthProtocol::REQ_GUEST_LOGIN, AuthProtocol::ANS_GUEST_LOGIN, LobbyProtocol::REQ_XJ_LOBBY_ENTER,
        LobbyProtocol::SYNC_XJ_REFRESH_TOKEN, LobbyProtocol::REQ_LOGIN, LobbyProtocol::REQ_LOGIN_V2,
        LobbyProtocol::REQ_CHANNEL_LEAVE, LobbyProtocol::ANS_CHANNEL_LEAVE,
        LobbyProtocol::SYNC_DUPLICATE_LOGIN, LobbyProtocol::SYNC_USER_KICK,
        LobbyProtocol::SYNC_CHANNEL_USERLIST, LobbyProtocol::SYNC_CHANNEL_USERINFO,
        LobbyProtocol::REQ_SERVER_TIME, LobbyProtocol::ANS_SERVER_TIME, LobbyProtocol::REQ_USER_PROFILE,
        LobbyProtocol::ANS_USER_PROFILE, LobbyProtocol::REQ_USER_BLOB_DATA, LobbyProtocol::ANS_USER_BLOB_DATA,
        LobbyProtocol::REQ_CHANGE_USER_BLOB_DATA, LobbyProtocol::ANS_CHANGE_USER_BLOB_DATA,
        LobbyProtocol::SYNC_VIP_STATE, LobbyProtocol::UPDATE_SERVER_BROADCAST,
        LobbyProtocol::SYNC_SERVER_BROADCAST, LobbyProtocol::QivRoomInfo, LobbyProtocol::RoomSimpleInfo,
        LobbyProtocol::RoomUserInfo, LobbyProtocol::UserEquipData, LobbyProtocol::REQ_ROOM_LIST,
        LobbyProtocol::ANS_ROOM_LIST, LobbyProtocol::REQ_MAKE_ROOM, LobbyProtocol::ANS_MAKE_ROOM,
        LobbyProtocol::REQ_JOIN_ROOM, LobbyProtocol::ANS_JOIN_ROOM, LobbyProtocol::REQ_QUICK_JOIN,
        LobbyProtocol::ANS_QUICK_JOIN, LobbyProtocol::REQ_INVITE_ROOM, LobbyProtocol::SYNC_REMOVE_WATING_ROOM,
        LobbyProtocol::SYNC_FORCED_EXIT, LobbyProtocol::REQ_CHANGE_WAITING_ROOM_INFO,
        LobbyProtocol::ANS_CHANGE_WAITING_ROOM_INFO, LobbyProtocol::SYNC_CHANGE_WAITING_ROOM_INFO,
        LobbyProtocol::REQ_CHANGE_WAITING_ROOM_PASSWORD, LobbyProtocol::ANS_CHANGE_WAITING_ROOM_PASSWORD,
        LobbyProtocol::SYNC_CHANGE_WAITING_ROOM_PASSWORD, LobbyProtocol::REQ_CHANGE_ROOM_ALLOW_TYPE,
        LobbyProtocol::ANS_CHANGE_ROOM_ALLOW_TYPE, LobbyProtocol::SYNC_CHANGE_ROOM_ALLOW_TYPE,
        LobbyProtocol::SYNC_WATING_ROOM_USER_INFO, LobbyProtocol::UPDATE_CHANGE_TEAM,
        LobbyProtocol::SYNC_CHANGE_TEAM, LobbyProtocol::UPDATE_LEAVE_WAITING_ROOM,
        LobbyProtocol::SYNC_LEAVE_WAITING_ROOM, LobbyProtocol::UPDATE_GAME_START_COUNT,
        LobbyProtocol::SYNC_GAME_START_GAME_COUNT, LobbyProtocol::UPDATE_GAME_START,
        LobbyProtocol::SYNC_GAME_START, LobbyProtocol::UPDATE_GAME_START_CANCEL,
        LobbyProtocol::SYNC_GAME_START_CANCEL, LobbyProtocol::UPDATE_ROOM_USER_VIP_STATE,
        LobbyProtocol::SYNC_ROOM_USER_VIP_STATE, LobbyProtocol::UPDATE_CLIENT_GAME_MODE,
        LobbyProtocol::InventoryItem, LobbyProtocol::ANS_XJ_LOBBY_ENTER, LobbyProtocol::ANS_LOGIN,
        LobbyProtocol::ANS_LOGIN_V2, LobbyProtocol::BagPackEvent, LobbyProtocol::REQ_BAGPACK_EVENT,
        LobbyProtocol::ANS_BAGPACK_EVENT, LobbyProtocol::UPDATE_CHANGE_BAGPACK,
        LobbyProtocol::REQ_CHANGE_CHARACTER, LobbyProtocol::ANS_CHANGE_CHARACTER,
        LobbyProtocol::REQ_DELETE_EXPIRE_ITEM, LobbyProtocol::ANS_DELETE_EXPIRE_ITEM,
        LobbyProtocol::REQ_PLAYER_DEFAULT_ITEM, LobbyProtocol::ANS_PLAYER_DEFAULT_ITEM,
        LobbyProtocol::REQ_INVENTORY_NEW_ITEM, LobbyProtocol::ANS_INVETORY_NEW_ITEM,
        LobbyProtocol::UPDATE_INVENTORY_NEW_ITEM, LobbyProtocol::REQ_BUY_ITEM, LobbyProtocol::ANS_BUY_ITEM,
        LobbyProtocol::REQ_ITEM_PERIOD_EXTENTION, LobbyProtocol::ANS_ITEM_PERIOD_EXTENTION,
        LobbyProtocol::REQ_USER_SHOP_INFO, LobbyProtocol::RandomboxStackInfo,
        LobbyProtocol::ANS_USER_SHOP_INFO, LobbyProtocol::REQ_OPEN_RANDOMBOX,
        LobbyProtocol::ANS_OPEN_RANDOMBOX, LobbyProtocol::SelectedItem, LobbyProtocol::SYNC_OPEN_RANDOMBOX,
        LobbyProtocol::RewardInventoryItem, LobbyProtocol::REQ_BUY_CASH_TOKEN,
        LobbyProtocol::ANS_BUY_CASH_TOKEN, LobbyProtocol::REQ_RECEIPT_VERIFY,
        LobbyProtocol::ANS_RECEIPT_VERIFY, LobbyProtocol::PurchasedPackageInfo, LobbyProtocol::PackageInfo,
        LobbyProtocol::REQ_PACKAGE_INFO, LobbyProtocol::ANS_PACKAGE_INFO, LobbyProtocol::REQ_PACKAGE_REWARD,
        LobbyProtocol::ANS_PACKAGE_REWARD, LobbyProtocol::SYNC_PACKAGE_REWARD,
        LobbyProtocol::REQ_MAILBOX_LIST, LobbyProtocol::ANS_MAILBOX_LIST, LobbyProtocol::REQ_NOTEBOX_LIST,
        LobbyProtocol::ANS_NOTEBOX_LIST, LobbyProtocol::REQ_TAKE_MAILBOX, LobbyProtocol::ANS_TAKE_MAILBOX,
        LobbyProtocol::REQ_DELETE_MAILBOX, LobbyProtocol::ANS_DELETE_MAILBOX, LobbyProtocol::SYNC_NEW_MAIL,
        LobbyProtocol::REQ_SEND_NOTE, LobbyProtocol::ANS_SEND_NOTE, LobbyProtocol::SYNC_NEW_MISSION_DATA,
        LobbyProtocol::REQ_MISSION_REWARD, LobbyProtocol::ANS_MISSION_REWARD, LobbyProtocol::AttendanceData,
        LobbyProtocol::CheckAttendanceData, LobbyProtocol::REQ_ATTENDANCE_EVENT_LIST,
        LobbyProtocol::ANS_ATTENDANCE_EVENT_LIST, LobbyProtocol::REQ_CHECK_ATTENDANCE_EVENT,
        LobbyProtocol::ANS_CHECK_ATTENDANCE_EVENT, LobbyProtocol::LevelUp_Reward,
        LobbyProtocol::REQ_REFERRAL_REWARD, LobbyProtocol::ANS_REFERRAL_REWARD,
        LobbyProtocol::REQ_COUPON_REWARD, LobbyProtocol::ANS_COUPON_REWARD, LobbyProtocol::REQ_KT_REWARD,
        LobbyProtocol::ANS_KT_REWARD, LobbyProtocol::REQ_PRE_REGISTER_REWARD,
        LobbyProtocol::ANS_PRE_REGISTER_REWARD, GameProtocol::LoadEndUser, GameProtocol::REQ_LOGIN,
        GameProtocol::ANS_LOGIN, GameProtocol::UPDATE_LOADING_END, GameProtocol::SYNC_LOADING_END,
        GameProtocol::UPDATE_ENTER_WORLD, GameProtocol::SYNC_ENTER_WORLD, GameProtocol::SYNC_ENTER_MY_INFO,
        GameProtocol::SYNC_PLAYER_IN, GameProtocol::SYNC_PLAYER_OUT, GameProtocol::UPDATE_EXIT_WORLD,
        GameProtocol::SYNC_EXIT_WORLD, GameProtocol::SYNC_FORCED_EXIT_WORLD,
        GameProtocol::SYNC_FORCED_EXIT_WAITING_ROOM, GameProtocol::SYNC_DUPLICATE_GAME,
        GameProtocol::REQ_TRAINING_GAME_END, GameProtocol::ANS_TRAINING_GAME_END,
        GameProtocol::UPDATE_SERVER_BROADCAST, GameProtocol::SYNC_SERVER_BROADCAST,
        GameProtocol::GameSnapshotInfo, GameProtocol::PlayerLoadingInfo, GameProtocol::UserReplicationData,
        GameProtocol::PlayerSnapshotInfo, GameProtocol::REQ_INTRUSION_START,
        GameProtocol::ANS_INTRUSION_START, GameProtocol::SYNC_INTRUSION_START,
        GameProtocol::SYNC_INTRUSION_START_PLAYER_INFO, GameProtocol::REQ_INTRUSION_LOADING_END,
        GameProtocol::ANS_INTRUSION_LOADING_END, GameProtocol::SYNC_INTRUSION_PLAYER_LOADING_END,
        GameProtocol::SYNC_GAME_REPLICATION_INFO_ALL, GameProtocol::SYNC_GAME_REPLICATION_INFO,
        GameProtocol::SYNC_USER_REPLICATION_INFO_ALL, GameProtocol::SYNC_USER_REPLICATION_INFO,
        GameProtocol::SYNC_SACK_INFO_ALL, GameProtocol::SYNC_WEAPON_INFO,
        GameProtocol::SYNC_WAIT_OTHER_PLAYER, GameProtocol::SYNC_ROUND_START_READY,
        GameProtocol::SYNC_ROUND_START, GameProtocol::SYNC_ROUND_TIME, GameProtocol::SYNC_ROUND_END,
        GameProtocol::SYNC_TM_ROUND_USER_INFO, GameProtocol::UserGameResult, GameProtocol::SYNC_GAME_END,
        GameProtocol::ANS_GET_SCORE, GameProtocol::UPDATE_VELOCITY_ROTATION,
        GameProtocol::SYNC_VELOCITY_ROTATION, GameProtocol::SYNC_VELOCITY_ROTATION_FOR_P2P,
        GameProtocol::UPDATE_PLAYER_POS_STATE, GameProtocol::SYNC_PLAYER_POS_STATE,
        GameProtocol::UPDATE_SYNC_GV_ANIM_TYPE, GameProtocol::SYNC_SYNC_GV_ANIM_TYPE,
        GameProtocol::UPDATE_CHANGE_WEAPON_SLOT, GameProtocol::UPDATE_START_BATTLE_ENGAGEMENT,
        GameProtocol::FIREBULLETINFO, GameProtocol::UPDATE_FIRE, GameProtocol::SYNC_FIRE,
        GameProtocol::UPDATE_KNIFE_ATTACK, GameProtocol::SYNC_KNIFE_ATTACK,
        GameProtocol::UPDATE_THROW_GRENADE, GameProtocol::SYNC_THROW_GRENADE,
        GameProtocol::UPDATE_HIT_GRENADE, GameProtocol::SYNC_HIT_GRENADE, GameProtocol::UPDATE_FIRE_LAUNCHER,
        GameProtocol::SYNC_FIRE_LAUNCHER, GameProtocol::UPDATE_EXPLOSION_LAUNCHER,
        GameProtocol::SYNC_EXPLOSION_LAUNCHER, GameProtocol::UPDATE_DAMAGE, GameProtocol::SYNC_DAMAGE,
        GameProtocol::UPDATE_SUICIDE, GameProtocol::UPDATE_SPECIAL_KILL, GameProtocol::SYNC_RESPAWN,
        GameProtocol::UPDATE_RELOAD, GameProtocol::SYNC_RELOAD, GameProtocol::UPDATE_RELOAD_FINISH,
        GameProtocol::SYNC_RELOAD_FINISH, GameProtocol::UPDATE_USER_ZOOM_STEP,
        GameProtocol::SYNC_USER_ZOOM_STEP, GameProtocol::UPDATE_PLAYER_VOICE, GameProtocol::SYNC_PLAYER_VOICE,
        GameProtocol::UPDATE_RADIO_MESSAGE, GameProtocol::SYNC_RADIO_MESSAGE, GameProtocol::UPDATE_TEST_AI,
        GameProtocol::SYNC_TEST_AI, GameProtocol::UPDATE_CHANGE_DEVMODE_WEAPON,
        GameProtocol::REQ_Cheat_GameEnd, GameProtocol::UPDATE_CHEAT_MATCHLESS,
        GameProtocol::UPDATE_CHEAT_UNLIMIT, GameProtocol::UPDATE_CHEAT_AIGAME_MAP_SELECT,
        GameProtocol::UPDATE_START_SETUP_C4, GameProtocol::SYNC_START_SETUP_C4,
        GameProtocol::UPDATE_CANCEL_SETUP_C4, GameProtocol::UPDATE_FINISH_SETUP_C4,
        GameProtocol::SYNC_FINISH_SETUP_C4, GameProtocol::UPDATE_START_DEFUSE_C4,
        GameProtocol::SYNC_START_DEFUSE_C4, GameProtocol::UPDATE_CANCEL_DEFUSE_C4,
        GameProtocol::SYNC_CANCEL_DEFUSE_C4, GameProtocol::UPDATE_FINISH_DEFUSE_C4,
        GameProtocol::SYNC_FINISH_DEFUSE_C4, GameProtocol::UPDATE_GET_DROP_C4, GameProtocol::SYNC_GET_DROP_C4,
        GameProtocol::UPDATE_FIND_OUT_C4, GameProtocol::SYNC_FIND_OUT_C4,
        GameProtocol::SYNC_BLASTING_MODE_STATE_INFO, GameProtocol::InGamePos,
        GameProtocol::UPDATE_DROP_C4_POS, GameProtocol::SYNC_DROP_C4_POS, GameProtocol::DropItem,
        GameProtocol::SYNC_DIE, GameProtocol::UPDATE_DROP_ITEM, GameProtocol::SYNC_DROP_ITEM,
        GameProtocol::REQ_GET_DROP_ITEM, GameProtocol::ANS_GET_DROP_ITEM, GameProtocol::SYNC_REMOVE_DROP_ITEM,
        GameProtocol::AIGameUserData, GameProtocol::MonsterInfo, GameProtocol::BoxInfo,
        GameProtocol::StageInfo, GameProtocol::SYNC_STAGE_LIST_INFO, GameProtocol::SYNC_STAGE_START_READY,
        GameProtocol::SYNC_STAGE_START, GameProtocol::SYNC_STAGE_END, GameProtocol::SYNC_CHANGE_HOST,
        GameProtocol::UPDATE_GAME_FRAME, GameProtocol::SYNC_MONSTER_RESPAWN, GameProtocol::MONSERT_MOVE,
        GameProtocol::UPDATE_MONSTER_VELOCITY_ROTATION, GameProtocol::SYNC_MONSTER_VELOCITY_ROTATION,
        GameProtocol::UPDATE_MONSTER_VELOCITY_ROTATION_LIST,
        GameProtocol::SYNC_MONSTER_VELOCITY_ROTATION_LIST, GameProtocol::UPDATE_MONSTER_CHANGE_STATE,
        GameProtocol::SYNC_MONSTER_CHANGE_STATE, GameProtocol::UPDATE_PLAYER_ATTACK_MONSTER,
        GameProtocol::SYNC_PLAYER_ATTACK_MONSTER, GameProtocol::SYNC_MONSTER_DAMAGE,
        GameProtocol::SYNC_MONSTER_DIE, GameProtocol::UPDATE_MONSTER_ATTACK_PLAYER,
        GameProtocol::SYNC_MONSTER_ATTACK_PLAYER, GameProtocol::UPDATE_STAGE_GET_ITEM,
        GameProtocol::SYNC_STAGE_GET_ITEM, GameProtocol::SYNC_ITEM_RESPAWN, GameProtocol::REQ_PLAYER_REVIVAL,
        GameProtocol::ANS_PLAYER_REVIVAL, GameProtocol::SYNC_PLAYER_REVIVAL, GameProtocol::Monster_Info,
        GameProtocol::Monster_Pick_Info, GameProtocol::SYNC_RAID_MONSTER_INFO,
        GameProtocol::UPDATE_CHANGE_MONSTER_PICK, GameProtocol::SYNC_CHANGE_MONSTER_PICK,
        GameProtocol::SYNC_RAID_MONSTER_DATA, GameProtocol::UPDATE_RAID_FIRE, GameProtocol::SYNC_RAID_FIRE,
        GameProtocol::UPDATE_RAID_DAMAGE, GameProtocol::SYNC_RAID_DAMAGE,
        GameProtocol::SYNC_RAID_MONSTER_DAMAGE, GameProtocol::SYNC_RAID_MONSETER_DIE,
        GameProtocol::UPDATE_RAID_MONSTER_SUICIDE, GameProtocol::REQ_RAID_RESPAWN_DECIDE,
        GameProtocol::ANS_RAID_RESPAWN_DECIDE, GameProtocol::UPDATE_RAID_SUPPLY,
        GameProtocol::SYNC_RAID_SUPPLY, GameProtocol::REQ_RAID_GET_DROP_ITEM,
        GameProtocol::ANS_RAID_GET_DROP_ITEM, GameProtocol::REQ_USE_SUPPLY_ITEM,
        GameProtocol::ANS_USE_SUPPLY_ITEM, GameProtocol::SYNC_USE_SUPPLY_ITEM, BuddyProtocol::REQ_LOGIN,
        BuddyProtocol::ANS_LOGIN, BuddyProtocol::QivBuddyInfo, BuddyProtocol::REQ_BUDDY_LIST,
        BuddyProtocol::ANS_BUDDY_LIST, BuddyProtocol::REQ_REQUEST_BUDDY, BuddyProtocol::ANS_REQUEST_BUDDY,
        BuddyProtocol::REQ_PROCESS_BUDDY_REQUEST, BuddyProtocol::ANS_PROCESS_BUDDY_REQUEST,
        BuddyProtocol::REQ_REGISTER_BLOCKLIST, BuddyProtocol::ANS_REGISTER_BLOCKLIST,
        BuddyProtocol::REQ_FIND_BUDDY, BuddyProtocol::ANS_FIND_BUDDY, BuddyProtocol::UPDATE_INVITE_GAME,
        BuddyProtocol::SYNC_INVITE_GAME, BuddyProtocol::REQ_DELETE_BUDDY, BuddyProtocol::ANS_DELETE_BUDDY,
        BuddyProtocol::SYNC_CHANGE_USER_STATE, BuddyProtocol::REQ_INVITE_ALL_RECOMMEND_BUDDY,
        BuddyProtocol::ANS_INVITE_ALL_RECOMMEND_BUDDY, BuddyProtocol::REQ_BUDDY_PROFILE_INFO,
        BuddyProtocol::ANS_BUDDY_PROFILE_INFO, BuddyProtocol::SYNC_DELETE_ALL_TEMP_BUDDY,
        BuddyProtocol::SYNC_NEW_REQUEST_BUDDY, BuddyProtocol::REQ_REFRESH_RECOMMEND_FRIEND,
        BuddyProtocol::ANS_REFRESH_RECOMMEND_FRIEND, ClanProtocol::REQ_LOGIN, ClanProtocol::ANS_LOGIN,
        ClanProtocol::ClanMarkInfo, ClanProtocol::ClanCombatResult, ClanProtocol::ClanInfo,
        ClanProtocol::ClanMember, ClanProtocol::REQ_CLAN_INFO, ClanProtocol::ANS_CLAN_INFO,
        ClanProtocol::REQ_CLAN_CREATE, ClanProtocol::ANS_CLAN_CREATE, ClanProtocol::REQ_RECOMMEND_CLAN_LIST,
        ClanProtocol::ANS_RECOMMEND_CLAN_LIST, ClanProtocol::REQ_CLAN_JOIN, ClanProtocol::ANS_CLAN_JOIN,
        ClanProtocol::REQ_CLAN_JOIN_CANCEL, ClanProtocol::ANS_CLAN_JOIN_CANCEL,
        ClanProtocol::REQ_CLAN_MEMBER_LIST, ClanProtocol::ANS_CLAN_MEMBER_LIST,
        ClanProtocol::REQ_CLAN_JOIN_ACCEPT, ClanProtocol::ANS_CLAN_JOIN_ACCEPT, ClanProtocol::REQ_CLAN_LEAVE,
        ClanProtocol::ANS_CLAN_LEAVE, ClanProtocol::REQ_BREAK_CLAN, ClanProtocol::ANS_BREAK_CLAN,
        ClanProtocol::REQ_CLAN_SEARCH, ClanProtocol::ANS_CLAN_SEARCH,
        ClanProtocol::REQ_CLAN_CHANGE_CLANMARKINFO, ClanProtocol::ANS_CLAN_CHANGE_CLANMARKINFO,
        ClanProtocol::REQ_CLAN_CHANGE_MEMBER_GRADE, ClanProtocol::ANS_CLAN_CHANGE_MEMBER_GRADE,
        ClanProtocol::REQ_CLAN_FIND_MEMBER, ClanProtocol::ANS_CLAN_FIND_MEMBER,
        ChatProtocol::REQ_LOBBY_CHAT_LOGIN, ChatProtocol::ANS_LOBBY_CHAT_LOGIN,
        ChatProtocol::REQ_JOIN_WATING_ROOM, ChatProtocol::ANS_JOIN_WATING_ROOM,
        ChatProtocol::REQ_GAME_CHAT_LOGIN, ChatProtocol::ANS_GAME_CHAT_LOGIN, ChatProtocol::UPDATE_USER_CHAT,
        ChatProtocol::SYNC_USER_CHAT, ChatProtocol::SYNC_EMERGENCY_NOTICE,
        ChatProtocol::SYNC_CANCEL_EMERGENCY_NOTICE, ChatProtocol::SYNC_ORDER_DISCONNECT>();
};

std::string Replaced(std::string text, const char* what, const char* by) {
    return std::regex_replace(text, std::regex(what), by);
}

TEST(Protocol, EveryFieldOfEveryMessageSurvivesTheWire) {
    for (const Message& message : kMessages()) {
        std::string text = message.asNew();
        text = Replaced(text, ":(0|-1|1)", ":7");
        text = Replaced(text, ":false", ":true");
        text = Replaced(text, ":\"\"", R"(:"\"x\"")");
        text = Replaced(text, ":\\[0", ":[5");
        EXPECT_EQ(message.readAndWritten(text), text) << message.record.name;
    }
}

TEST(Protocol, TextsAreAsTheServersWriteThem) {
    using namespace LobbyProtocol;
    const auto text = [](const auto& message) { return ToJson(message); };
    EXPECT_EQ(text(ANS_ROOM_LIST()), R"({"RS":0,"RC":0,"RIL":[]})");
    EXPECT_EQ(text(REQ_ROOM_LIST()), R"({"UKey":"","H":0})");
    EXPECT_EQ(text(InventoryItem()), R"({"UID":0,"ID":0,"C":1,"RemainTime":-1,"IA":false,"EH":-1})");
    EXPECT_EQ(text(SYNC_LEAVE_WAITING_ROOM()), R"({"RN":0,"UKey":"","RMU":""})");
    EXPECT_EQ(text(GameProtocol::SYNC_MONSTER_DIE()).substr(0, 8), R"({"UKey":)");
    EXPECT_EQ(text(ChatProtocol::UPDATE_USER_CHAT()), R"({"UKey":"","CT":0,"_msg":"","UN":""})");
}

TEST(Protocol, ARotationNobodySetIsNone) {
    EXPECT_EQ(glm::quat(BaseProtocol::float4()), glm::quat(1, 0, 0, 0));
    const glm::quat turned = glm::angleAxis(0.5f, glm::vec3(0, 1, 0));
    EXPECT_EQ(glm::quat(BaseProtocol::float4(turned)), turned);
}

// Another client's, that means harm: they end in physics and drawing.
TEST(Protocol, WildNumbersAreTamed) {
    const auto wild = FromJson<BaseProtocol::float3>(R"({"x":3e38,"y":-3e38,"z":7})");
    EXPECT_EQ(glm::vec3(wild), glm::vec3(1e5f, -1e5f, 7));
    const auto turned = FromJson<BaseProtocol::float4>(R"({"x":0,"y":3e38,"z":0,"w":0})");
    EXPECT_EQ(glm::quat(turned), glm::quat(0, 0, 1, 0));
}

}  // namespace
