// Forward declarations of the messages that clients and matches exchange. Files that use a message's fields
// include the header that defines it.
#pragma once

namespace QivServerCommon::GameProtocol {
// Lets headers name the protocol's types in pointers, references and function declarations without
// pulling in their definitions, with `host::game` as the short name for their namespace. The
// structs are incomplete here, so creating one, storing one by value or reading a field doesn't
// compile until its definition is included.
struct ANS_GET_DROP_ITEM;
struct ANS_INTRUSION_LOADING_END;
struct ANS_INTRUSION_START;
struct ANS_LOGIN;
struct ANS_TRAINING_GAME_END;
struct ANS_USE_SUPPLY_ITEM;
struct DropItem;
struct GameSnapshotInfo;
struct InGamePos;
struct PlayerLoadingInfo;
struct PlayerSnapshotInfo;
struct REQ_GET_DROP_ITEM;
struct REQ_INTRUSION_LOADING_END;
struct REQ_INTRUSION_START;
struct REQ_LOGIN;
struct REQ_TRAINING_GAME_END;
struct REQ_USE_SUPPLY_ITEM;
struct SYNC_DROP_ITEM;
struct SYNC_REMOVE_DROP_ITEM;
struct SYNC_THROW_GRENADE;
struct SYNC_USE_OBJECT;
struct SYNC_GAME_END;
struct SYNC_USER_REPLICATION_INFO;
struct UPDATE_BREAK_OBJECT;
struct UPDATE_USE_OBJECT;
struct UPDATE_CHANGE_WEAPON_SLOT;
struct UPDATE_DROP_ITEM;
struct UPDATE_ENTER_WORLD;
struct UPDATE_EXIT_WORLD;
struct UPDATE_EXPLOSION_LAUNCHER;
struct UPDATE_FIRE;
struct UPDATE_FIRE_LAUNCHER;
struct UPDATE_HIT_GRENADE;
struct UPDATE_KNIFE_ATTACK;
struct UPDATE_LOADING_END;
struct UPDATE_PLAYER_POS_STATE;
struct UPDATE_RADIO_MESSAGE;
struct UPDATE_RELOAD;
struct UPDATE_RELOAD_FINISH;
struct UPDATE_SUICIDE;
struct UPDATE_SYNC_GV_ANIM_TYPE;
struct UPDATE_THROW_GRENADE;
struct UPDATE_USER_ZOOM_STEP;
struct UPDATE_VELOCITY_ROTATION;
struct UserGameResult;
struct UserReplicationData;
// Unlike the structs, this is a complete type already, because the fixed underlying type settles
// its size, so it can be stored and passed by value. The definition must also say `: int`, or the
// two declarations conflict. The enumerators' names stay unknown until then.
enum eUserReplicationInfoType : int;
}  // namespace QivServerCommon::GameProtocol

namespace host {
namespace game = QivServerCommon::GameProtocol;
}
