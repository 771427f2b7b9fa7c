// A running match: its players, the server's messages about it, and the rules that all modes share.
#pragma once

#include <array>
#include <functional>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/match/attack_ray_result.h"
#include "client/net/hub.h"
#include "client/net/protocol/match_phase.h"
#include "client/net/protocol/mode_index.h"
#include "client/net/protocol/weapon_types.h"
#include "engine/net/hub_client.h"

namespace QivServerCommon {
namespace BaseProtocol {
struct EquipWeaponInfo;
}
namespace GameProtocol {
struct DropItem;
struct GameSnapshotInfo;
struct PlayerSnapshotInfo;
struct SYNC_GAME_END;
struct SYNC_INTRUSION_START_PLAYER_INFO;
}  // namespace GameProtocol
namespace LobbyProtocol {
struct UserEquipData;
}
}  // namespace QivServerCommon
namespace QivData::MapInfoTable {
struct Info;
}
class Game3rdPlayer;
class GamePlayer;
class GameWeaponSlotMgr;
class NHUDManager;
class PvPlayerViewer;
struct WEAPONINFO;
enum class CharPoseState : int;
enum class PlayerVoiceType : int;

class GameMode : public engine::Object {
public:
    // The character and the equipment that a user brings into the match.
    struct PlayerData {
        int _characterID = 0;                                             // item id of the character
        std::array<int, static_cast<int>(eEquipSlot::MAX)> _weaponIDs{};  // item id by slot, 0: empty
        std::map<eEquipSlot, int> _armors;                                // item id of a costume by slot
        int _revivalCoinCount = 0;

        int GetEquipFirstWeapon() const;              // item id, 0 without any weapon
        int GetCostumeItemID(eEquipSlot slot) const;  // 0 if the slot is empty
    };
    struct State;  // data that outlives a match

    using Player = engine::Ref<Game3rdPlayer>;
    using Hub = engine::HubProxy;
    using Push = engine::HubMessage;
    using WeaponList = std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>;
    using DropItem = QivServerCommon::GameProtocol::DropItem;
    using Phase = QivServerCommon::GameProtocol::MatchPhase;

    GameMode();
    ~GameMode() override;

    static std::map<std::string, PlayerData>& playerDatas();  // by user key
    static PlayerData& StoredEquipment(const std::string& userKey) { return playerDatas()[userKey]; }

    // Item ids of the character models that are still being created, by user key.
    static std::map<std::string, std::vector<int>>& sPlayRoomUserList();

    // The result of the last match, null if there is none.
    static std::unique_ptr<QivServerCommon::GameProtocol::SYNC_GAME_END>& sync_game_end();
    static auto& LastMatchResult() { return sync_game_end(); }

    // ---- lifetime of the match, and its frames ----

    virtual void Initialize();
    virtual void EnterWorld();
    virtual void ExitWorld();
    virtual void FirstUpdate();
    virtual void OnKeyInputUpdate();
    virtual void Update();
    virtual void InitHud();
    void Clear();

    // ---- players ----

    virtual void AddGamePlayerComponent(engine::SceneObject& object);
    virtual engine::Owned<Game3rdPlayer> Create3rdPlayer();
    Player Create3rdPlayer(const std::string& ukey, int playerIndex);
    void Add3rdPlayer(const std::string& ukey, engine::Owned<Game3rdPlayer> player);
    // Adds a player who has been initialised to _3rdPlayers, whose key is the character index.
    void InitDone3rdPlayer(int idx, const Player& player);
    Player Get3rdPlayer(int index) const;
    Player Get3rdPlayer(const std::string& ukey) const;
    void Remove3rdplayer(int idx, const std::string& ukey);
    const std::map<int, Player>& Get3rdPlayerDictionary() const { return _3rdPlayers; }
    int GetRemainPlayablePlayerCount() const;

    const std::vector<Player>& GetUserRank(int team) const {
        return team == 0 ? _UserRankTaeamA : _UserRankTaeamB;
    }
    virtual void UpdateUserRank();                                // sorts the ranking of each team
    static bool SortUserScore(const Player& a, const Player& b);  // whether `a` ranks above `b`
    virtual bool IsSameTeam(const Game3rdPlayer& a, const Game3rdPlayer& b) const;
    virtual bool IsSameTeam(const GamePlayer& a, const Game3rdPlayer& b) const;
    bool IsTeamMatch() const;
    virtual bool HasTeams() const { return true; }  // false: everybody fights everybody
    void UpdateEnemyMarker(Game3rdPlayer& player);  // the marker above the player's head
    void SetTeam(Game3rdPlayer& player) { UpdateEnemyMarker(player); }
    void SetTeamBeacon();  // updates the enemy markers of all players
    void SetPlayerModelVisible(const Player& player, bool isVisible);  // the third-person model
    void OnVisibleGVModel(const Player& player, bool visible) { SetPlayerModelVisible(player, visible); }
    // Lets a projectile pass through the hit boxes of the player who fired it.
    void IgnoreOwnsHitBoxes(int characterIndex, const engine::Ref<engine::Collider>& collider);

    engine::Ref<GamePlayer> GetGamePlayer() const;
    engine::Ref<NHUDManager> GetGameHud() const;
    PvPlayerViewer& GetPvPlayerViewer() const;
    void SetShowGameHudRoot(bool show);
    void SetGameHudRootAlpha(bool isShow, float duration);

    // ---- equipment ----

    static void SetPlayerEquipData(const std::vector<QivServerCommon::LobbyProtocol::UserEquipData>& list);
    static PlayerData& SetPlayerEquipData(const QivServerCommon::LobbyProtocol::UserEquipData& user);
    static PlayerData& StoreEquipment(const std::string& userKey, int characterItemID,
                                      const std::vector<int>& itemIds);
    static QivServerCommon::BaseProtocol::EquipWeaponInfo MakeWeaponEntry(int slot, int weaponItemID,
                                                                          int reserveAmmo, int magazineSize);
    void UpdateModeItem(const std::vector<QivServerCommon::LobbyProtocol::UserEquipData>& list);
    virtual PlayerData& UpdateModeItem(const QivServerCommon::LobbyProtocol::UserEquipData& user);
    static void CalcItem(int allowedWeaponClass, std::array<int, 9>& weaponIds);

    // Downloads what the mode needs in addition to the players' equipment.
    virtual void DownloadResource(const QivData::MapInfoTable::Info& /*map*/) {}

    // Character models that are being created. When all exist, the server is told that loading has ended.
    static void AddCreatingModelList(const std::string& ukey, int id);
    void RemoveCreatingList(const std::string& ukey, int id) { OnModelFinished(ukey, id); }

    // ---- messages from the server: each is parsed, then passed to a function that modes can override ----

    virtual void RegisterPacketMessages();
    virtual void OnMsgSCAllSackInfo(Hub& hub, const Push& push);
    virtual void OnMsgSCPlayerIn(Hub& hub, const Push& push);
    virtual void OnMsgSCReplicationInfo(Hub& hub, const Push& push);
    virtual void OnMsgSCReplicationInfoAll(Hub& hub, const Push& push);
    virtual void OnSYNC_REMOVE_DROP_ITEM(Hub& hub, const Push& push);
    virtual void OnMsgSCDie(Hub& hub, const Push& push);
    virtual void OnMsgSCRoundStartReady(Hub& hub, const Push& push);
    void OnMsgSCForcedExitWorld(Hub& hub, const Push& push);
    void OnPlayerJoinedLate(const QivServerCommon::GameProtocol::SYNC_INTRUSION_START_PLAYER_INFO& message);

    virtual void OnRecevieSetEnterWorld(const std::vector<std::string>& ukeys);
    virtual void OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName);
    virtual void OnRecevieSetPlayerIn(const std::string& userKey, int playerIndex, int characterItemID,
                                      int team, const std::string& nickname, int respawnMilliseconds,
                                      const WeaponList& weapons);
    virtual void OnRecevieSetPlayerOut(int charIndex);
    virtual void OnRecevieSetSyncPack(int charIndex, const glm::vec3& position, const glm::vec3& velocity,
                                      const glm::quat& rotation);
    virtual void OnRecevieSetRespawn(int charIndex, const glm::vec3& position, float superModeTime);
    virtual glm::vec3 GetLookPosOnSpawn(int team, int index) const;
    virtual void OnRecevieSetFire(int charIndex, int weaponIndex, const std::vector<glm::vec3>& directions);
    virtual void OnRecevieSetKnifeAttack(int charIndex, int attackType, int weaponIndex);
    virtual void OnRecevieSetThrowGrenade(int charIndex, int weaponIndex, const glm::vec3& position,
                                          const glm::vec3& velocity);
    virtual void OnRecevieSetFireLauncher(int charIndex, int weaponIndex, const glm::vec3& from,
                                          const glm::vec3& to);
    virtual void OnRecevieSetExplosionLauncher(const std::vector<int>& shooterIndices,
                                               const glm::vec3& point);
    virtual void OnRecevieSetReplicationInfo(int charIndex, int type, int value);
    virtual void OnRecevieSetReplicationInfoAll(int playerIndex, int kills, int deaths, int assists,
                                                int health, bool hasSpawned, bool isDead);
    virtual void OnRecevieSetDamage(int victimIndex, int attackerIndex, int damage, int hitNodeType,
                                    int health, int weaponID, int armour);
    virtual void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode);
    virtual void OnRecevieSetReload(int charIndex);
    virtual void OnRecevieSetGameReplicationInfoAll(int redScore, int blueScore);
    virtual void OnRecevieSetGameReplicationInfo(int type, int value1, int value2);
    virtual void OnRecevieSetWeaponInfo(int charIndex, int weaponItemID, int slot, bool equip);
    virtual void OnRecevieSetPlayerPoseState(int charIndex, int state);
    virtual void OnRecevieSetGVSync(int charIndex, int animType);
    virtual void OnRecevieSetUserZoomStep(int charIndex, int zoomStep);
    virtual void OnRecevieSetRoundStartReady(float waitingTime);
    virtual void OnRecevieSetRoundStart();
    virtual void OnRecevieSetRoundEnd();
    virtual void OnRecevieSetDropItem(int charIndex, int dropSlot, const DropItem& drop);
    virtual void OnRecevieSetDieDropItem(const DropItem& drop);
    virtual void OnRecevieSetGetDropItem(int resultCode, int guid, int weaponItemID, int slot, int maxAmmo,
                                         int currAmmo, int magazine, bool change);
    virtual void OnReceiveIntrusionLoadingEnd(const std::string& answer);
    virtual void OnReceiveGameEnd(int winningTeam);
    void AddSystemChatMessage(int textID, const std::string& name);  // the name replaces {0} in the text

    // ---- messages to the server; `sender` is the local player's Game3rdPlayer, or a bot's ----

    virtual void SendEnterWorld();
    virtual void SendExitWorld();
    virtual void SendLoadingEnd();
    virtual void SendChangeWeaponSlot(Game3rdPlayer& sender, eEquipSlot _weaponSlot);
    virtual void SendHitGrenade(int AttackerIndex, const glm::vec3& boomPos, int weaponIndex,
                                int hitCharIndex);
    virtual void SendPlayerPoseState(Game3rdPlayer& sender, CharPoseState poseState);
    virtual void SendKnifeAttack(Game3rdPlayer& sender, int attackType, int weaponIndex, int hitCharIndex,
                                 int hitNode, const glm::vec3& shotDir);
    virtual void SendVelocityRotation(const glm::vec3& _pos, const glm::vec3& _vel, const glm::quat& _rot);
    virtual void SendGvAnimType(Game3rdPlayer& sender, int _type);
    virtual void SendRadioMessage(int voiceCategory, int voiceType);
    virtual void SendUserZoomStep(Game3rdPlayer& sender, int step);
    virtual void SendDropItem(Game3rdPlayer& sender, eEquipSlot _nextEquipSlot, eEquipSlot _dropSlot,
                              const glm::vec3& _pos, const glm::vec3& _vel, const glm::quat& _rot,
                              int maxAmmo, int curAmmo);
    // Asks for an item on the ground. While the answer to an earlier request is missing, nothing is sent, and
    // the result is false.
    virtual bool SendGetDropItem(Game3rdPlayer& sender, int _guid, eEquipSlot _slot, bool _change,
                                 int price = 0);
    bool IsPickupPending() const { return _pendingPickup.has_value(); }
    virtual void SendDropC4(Game3rdPlayer& sender, eEquipSlot nextEquipSlot, const glm::vec3& _pos,
                            const glm::vec3& _vel, const glm::quat& _rot);
    virtual void SendExplosion(int weaponItemID, const glm::vec3& position,
                               const std::vector<int>& hitCharIndices);
    virtual void SendSuicide();
    virtual void SendBreakObject(int objectNumber);           // a breakable object of the map
    virtual void SendUseObject(int objectNumber, int state);  // a door, lift … of the map
    virtual void SendIntrusionLoadingEnd();

    // ---- between rounds, and after death ----

    virtual int CurrentBombSite() const { return 0; }  // eBombSite of the planted bomb, 0 without one

    void PlayRoundEndBGM(int winningTeam);
    void PlayGameEndBGM(int winningTeam);
    bool AllowsRespawn() const;  // whether dead players respawn before the round ends
    // Waits until the player has respawned, but no longer than 2 or 3 seconds.
    engine::Wait WaitForRespawn(const Player& deadPlayer) const;
    void StartDieCamera(const Player& killer);
    bool ObserveNextPlayer();
    bool ObserveNextPlayer(int index);
    bool GetNextObserverPlayer(int& next) const;  // character index of the next player to watch
    // The living player with the next higher character index. After the highest index, the search goes on
    // with the lowest. Null if nobody else lives.
    Player GetSurvivalNext3rdPlayer(int index) const;
    Player GetSurvivalNext3rdPlayer(int team, int index) const;

    // ---- voices and shots ----

    void PlayVoiceSound(int charIndex, PlayerVoiceType voiceType);
    void LeaveKnifeMark(const AttackRayResult& ray, float angle);  // `angle` in degrees
    virtual AttackRayResult CheckAttackRay(const glm::vec3& start, const glm::vec3& direction, float distance,
                                           int enemyHitBoxLayer);
    virtual AttackRayResult ProcFire(const WEAPONINFO& weaponInfo, const glm::vec3& start,
                                     const glm::vec3& direction, int enemyHitBoxLayer, bool isMyShoot);
    virtual bool SendsToServer() const { return true; }            // false: the match is simulated locally
    virtual bool HasInfiniteReserveAmmo() const { return false; }  // the player still has to reload
    virtual bool HasMonsters() const { return false; }  // explosions then hit monsters instead of players

    // Damages the monsters near an explosion, and returns their ids.
    virtual std::vector<std::int16_t> CheckAIBomb(int /*attacker*/, const WEAPONINFO&, const glm::vec3&) {
        return {};
    }
    virtual void ProcKnifeAttack(const WEAPONINFO& weaponInfo, int attackType, const glm::vec3& start,
                                 const glm::vec3& direction, int enemyHitBoxLayer, int comboCount);

    void SetModeIndex(eModeIndex mode) { gameModeIndex = mode; }

    eModeIndex gameModeIndex = ModeIndex_None;
    int RedTeamScore = 0, BlueTeamScore = 0;  // team 0 is red, team 1 blue
    Phase phase = Phase::Loading;

protected:
    // An item that the local player has asked for, until the server has answered.
    struct PendingPickup {
        int uid = 0;
        int price = 0;  // in points; 0 outside raids

        // False for a consumable of a raid. The server doesn't answer the request for it, but sends a message
        // of its own when the player gets the consumable.
        bool isWeapon = true;

        // The weapon that the player dropped to make room. It is requested back if the new one was refused.
        eEquipSlot slot = eEquipSlot::None;
        int droppedItemUid = 0;
        // GameWeaponSlotMgr::weaponSwitchCount at the time of the request. If the player has switched weapons
        // since then, the new weapon isn't taken in hand.
        int weaponSwitchCount = 0;
    };

    // Handles a message of the server until the match is left. Some messages still arrive while the next
    // scene loads, and must not reach a match that is over.
    void Subscribe(const std::string& messageName, std::function<void(Hub& hub, const Push& push)> handler);
    void Subscribe(const std::string& messageName, void (GameMode::*handler)(Hub& hub, const Push& push));

    // Subscribes a handler that takes the parsed message.
    template <class Mode, class Message>
    void Listen(const std::string& messageName, void (*handler)(Mode& mode, const Message& message)) {
        Subscribe(messageName, [this, handler](Hub&, const Push& push) {
            handler(static_cast<Mode&>(*this), QivSignalR::ReadPush<Message>(push));
        });
    }
    struct PushHandlers;             // unpack messages and pass their values to the functions above
    void SubscribeToCommonPushes();  // messages of all modes, raids included
    static void SubscribeToLastingPushes();
    void SubscribeToMovementPushes();
    void SubscribeToShotPushes();
    void SubscribeToDamagePushes();
    void SubscribeToItemPushes();
    void SubscribeToPlayerPushes();
    void SubscribeToPlayerActionPushes();
    void SubscribeToRoundPushes();
    static void OnGameEndMessage(GameMode& mode, const QivServerCommon::GameProtocol::SYNC_GAME_END& message);

    // ---- loading: the match begins when all character models exist ----

    static auto& UnfinishedModels() { return sPlayRoomUserList(); }
    void OnModelFinished(const std::string& userKey, int characterItemID);
    void StopWaitingForModels(const std::string& userKey);

    // ---- joining: at the start of the match, late, or after a lost connection ----

    static bool IsJoiningRunningMatch();  // whether the local player joins a match that has already begun
    void JoinRunningMatch(int resultCode,
                          const std::vector<QivServerCommon::GameProtocol::PlayerSnapshotInfo>& players,
                          const QivServerCommon::GameProtocol::GameSnapshotInfo& matchState);
    void SetLocalPlayerInfo(const QivServerCommon::GameProtocol::PlayerSnapshotInfo& localPlayer);
    void AddLateJoiner(const QivServerCommon::GameProtocol::PlayerSnapshotInfo& player);
    void ShowWithFirstWeapon(const Player& player);
    void ShowPresentState(const Player& player,
                          const QivServerCommon::GameProtocol::PlayerSnapshotInfo& snapshot);
    void RemovePlayer(const Player& player);
    void ResetHud();
    void ActivateHudBehindLoadingScreen();
    void WatchMatchUntilFirstSpawn(int localPlayerIndex);
    static void LoadEquipment(const QivServerCommon::GameProtocol::PlayerSnapshotInfo& player);
    void CreatePlayerObject(const std::string& userKey, int characterItemID);
    static void ShowItemsOnGround(const std::vector<DropItem>& items);
    bool IsLateJoinerLoading() const { return _sync_intrusion_start_player_info != nullptr; }
    void CreateLocalPlayer();
    static void ListenForLateResult();
    void RemovePlayersAndItems();
    // Adds a player with the present score, health, weapon and position.
    void AddPlayerFromSnapshot(const QivServerCommon::GameProtocol::PlayerSnapshotInfo& snapshot);
    bool AddPlayerOrRenewWeapons(const QivServerCommon::GameProtocol::PlayerSnapshotInfo& snapshot);
    void ApplyStats(Game3rdPlayer& player, const QivServerCommon::GameProtocol::PlayerSnapshotInfo& snapshot);
    void AddPlayersOfRunningMatch(
        const std::vector<QivServerCommon::GameProtocol::PlayerSnapshotInfo>& players);
    // Shows the state of the running match that the local player has just joined: the phase, the scores, the
    // items on the ground and the map's objects.
    virtual void ApplySnapshot(const QivServerCommon::GameProtocol::GameSnapshotInfo& snapshot);
    // Shows the map's breakable and usable objects in their present state.
    static void ApplyMapSnapshot(const QivServerCommon::GameProtocol::GameSnapshotInfo& snapshot);

    // ---- the dead watch the others ----

    virtual void ObserveAfterDeath(const Player& killer);  // called when the death camera ends
    void OnObservedPlayerLeft();
    bool ObserveTeammates();
    engine::Coroutine DieCamera(Player killer);
    Player FindNextAlivePlayer(int firstIndex, int count, int index) const;

    bool IsLocalPlayer(int charIndex) const;
    bool IsNewPlayer(const Game3rdPlayer& player, const std::string& userKey, int playerIndex) const;
    void AddToMatch(const Player& player);
    static void RestoreHealth(Game3rdPlayer& player);
    void SetUpLocalPlayer(const Player& player);
    glm::quat RotationAtSpawnPoint(const Game3rdPlayer& player, const glm::vec3& position) const;
    void RespawnPlayer(const Player& player, const glm::vec3& position);
    void RespawnLocalPlayer(Game3rdPlayer& player, const glm::vec3& position, const glm::quat& rotation);
    void ShowHitOnModel(Game3rdPlayer& victim, const Player& attacker, int weaponItemID,
                        int hitBoxType) const;
    void ReportEnemyOnRadar(const Player& victim, const Player& attacker) const;
    void OnPlayerKilled(const Player& victim, const Player& killer, int weaponItemID, int hitBoxType);
    void OnLocalPlayerKilled(const Game3rdPlayer& killer, int weaponItemID);
    void OnPlayerAttacked(const Player& victim, int attackerIndex, int weaponItemID, int hitBoxType);
    void PlayKillVoices(const Game3rdPlayer& victim, const Game3rdPlayer& killer);
    void CountMultiKill();
    bool HasOpponents() const;
    // A weapon that the server gives to the local player, in answer to a request.
    struct GrantedWeapon {
        int uid = 0, itemID = 0, slot = 0;
        int reserveAmmo = 0, ammo = 0, magazineSize = 0;
        bool equip = false;  // whether the player wanted to hold the weapon when asking for it
    };
    void ReceiveWeapon(const GameWeaponSlotMgr& slots, const GrantedWeapon& weapon, int switchCountAtRequest);
    bool WasHeardRecently(PlayerVoiceType call) const;
    void FinishPickup(int itemUid, bool isGranted);  // the server has granted or refused the item
    void RequestPickup(const engine::Ref<GameWeaponSlotMgr>& playerWeapons, int itemUid, eEquipSlot slot,
                       bool equip, int price);
    static void SendPickupRequest(int itemUid, eEquipSlot slot, bool equip,
                                  std::function<void(int resultCode, const GrantedWeapon& weapon)> onAnswer);
    void RemoveDroppedWeapon(eEquipSlot slot, int droppedItemUid);
    void RequestDroppedWeaponBack(const PendingPickup& pickup);
    virtual void SpendPoints(int /*points*/) {}  // pays for an item that the local player has received

    engine::Owned<engine::Object> _subscriptionOwner;  // when it is destroyed, the subscriptions end
    std::map<std::string, engine::Owned<Game3rdPlayer>> _3rdPlayersByUkey;
    std::map<int, Player> _3rdPlayers;                  // by character index; players are added after joining
    std::map<PlayerVoiceType, double> _lastVoiceTimes;  // real time when each voice line was last heard
    std::vector<Player> _UserRankTaeamA, _UserRankTaeamB;
    engine::Ref<GamePlayer> _gamePlayer;  // the local player
    engine::Ref<NHUDManager> _gameHud;
    engine::Owned<PvPlayerViewer> _pvPlayerViewer;
    engine::CoroutineHandle _coDieCamera;

    // The server's message about a player who joins late. Kept until that player's character model has been
    // created, otherwise null.
    std::unique_ptr<QivServerCommon::GameProtocol::SYNC_INTRUSION_START_PLAYER_INFO>
        _sync_intrusion_start_player_info;
    std::optional<PendingPickup> _pendingPickup;
};
