// A running match: its players, its pushes and the rules that all modes share.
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
class NHUDManager;
class PvPlayerViewer;
struct WEAPONINFO;
enum class CharPoseState : int;
enum class PlayerVoiceType : int;

class GameMode : public engine::Object {
public:
    // What one user brought along.
    struct PlayerData {
        int _characterID = 0;
        std::array<int, static_cast<int>(eEquipSlot::MAX)> _weaponIDs{};  // by slot, 0 is empty
        std::map<eEquipSlot, int> _armors;
        int _revivalCoinCount = 0;

        int GetEquipFirstWeapon() const;
        int GetCostumeItemID(eEquipSlot slot) const;
    };
    struct State;  // what outlives a match

    using Player = engine::Ref<Game3rdPlayer>;
    using Hub = engine::HubProxy;
    using Push = engine::HubMessage;
    using WeaponList = std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>;
    using DropItem = QivServerCommon::GameProtocol::DropItem;
    using Phase = QivServerCommon::GameProtocol::MatchPhase;

    GameMode();
    ~GameMode() override;

    static std::map<std::string, PlayerData>& playerDatas();  // by user key
    static std::map<std::string, std::vector<int>>&
    sPlayRoomUserList();  // models still being made, by user key
    static std::unique_ptr<QivServerCommon::GameProtocol::SYNC_GAME_END>&
    sync_game_end();  // the last match's

    // ---- the match in the frame ----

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
    void InitDone3rdPlayer(int idx, const Player& player);
    Player Get3rdPlayer(int index) const;
    Player Get3rdPlayer(const std::string& ukey) const;
    void Remove3rdplayer(int idx, const std::string& ukey);
    const std::map<int, Player>& Get3rdPlayerDictionary() const { return _3rdPlayers; }
    int GetRemainPlayablePlayerCount() const;

    const std::vector<Player>& GetUserRank(int team) const {
        return team == 0 ? _UserRankTaeamA : _UserRankTaeamB;
    }
    virtual void UpdateUserRank();
    static bool SortUserScore(const Player& a, const Player& b);  // whether a stands above b
    virtual bool IsSameTeam(const Game3rdPlayer& a, const Game3rdPlayer& b) const;
    virtual bool IsSameTeam(const GamePlayer& a, const Game3rdPlayer& b) const;
    bool IsTeamMatch() const;
    virtual bool HasTeams() const { return true; }  // that fight each other
    void SetTeam(Game3rdPlayer& player);
    void SetTeamBeacon();
    void OnVisibleGVModel(const Player& player, bool visible);
    void IgnoreOwnsHitBoxes(int characterIndex, const engine::Ref<engine::Collider>& collider);

    engine::Ref<GamePlayer> GetGamePlayer() const;
    engine::Ref<NHUDManager> GetGameHud() const;
    PvPlayerViewer& GetPvPlayerViewer() const;
    void SetShowGameHudRoot(bool show);
    void SetGameHudRootAlpha(bool isShow, float duration);

    // ---- equipment ----

    static void SetPlayerEquipData(const std::vector<QivServerCommon::LobbyProtocol::UserEquipData>& list);
    static PlayerData& SetPlayerEquipData(const QivServerCommon::LobbyProtocol::UserEquipData& user);
    void UpdateModeItem(const std::vector<QivServerCommon::LobbyProtocol::UserEquipData>& list);
    virtual PlayerData& UpdateModeItem(const QivServerCommon::LobbyProtocol::UserEquipData& user);
    static void CalcItem(int selectWeapon, std::array<int, 9>& itemCodes);

    // What a mode needs besides what players bring along.
    virtual void DownloadResource(const QivData::MapInfoTable::Info& /*map*/) {}

    // A user's model `id` is to be made, or is made: when all are, the server hears that loading has ended.
    static void AddCreatingModelList(const std::string& ukey, int id);
    void RemoveCreatingList(const std::string& ukey, int id);

    // ---- pushes: each is read, then passed on to what modes can replace ----

    virtual void RegisterPacketMessages();
    virtual void OnMsgSCAllSackInfo(Hub& hub, const Push& push);
    virtual void OnMsgSCPlayerIn(Hub& hub, const Push& push);
    virtual void OnMsgSCReplicationInfo(Hub& hub, const Push& push);
    virtual void OnMsgSCReplicationInfoAll(Hub& hub, const Push& push);
    virtual void OnSYNC_REMOVE_DROP_ITEM(Hub& hub, const Push& push);
    virtual void OnMsgSCDie(Hub& hub, const Push& push);
    virtual void OnMsgSCRoundStartReady(Hub& hub, const Push& push);
    void OnMsgSCForcedExitWorld(Hub& hub, const Push& push);
    void OnIntrusionStartPlayerInfo(
        const QivServerCommon::GameProtocol::SYNC_INTRUSION_START_PLAYER_INFO& info);

    virtual void OnRecevieSetEnterWorld(const std::vector<std::string>& ukeys);
    virtual void OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName);
    virtual void OnRecevieSetPlayerIn(const std::string& uKey, int charIndex, int characterID, int team,
                                      const std::string& nickName, int respawnTime,
                                      const WeaponList& equipWeaponList);
    virtual void OnRecevieSetPlayerOut(int charIndex);
    virtual void OnRecevieSetSyncPack(int charIndex, const glm::vec3& vPos, const glm::vec3& vVel,
                                      const glm::quat& rot);
    virtual void OnRecevieSetRespawn(int charIndex, const glm::vec3& vPos, float superModeTime);
    virtual glm::vec3 GetLookPosOnSpawn(int team, int index) const;
    virtual void OnRecevieSetFire(int charIndex, int weaponIndex, const std::vector<glm::vec3>& directions);
    virtual void OnRecevieSetKnifeAttack(int charIndex, int attackType, int weaponIndex);
    virtual void OnRecevieSetThrowGrenade(int charIndex, int weaponIndex, const glm::vec3& shotPos,
                                          const glm::vec3& shotVel);
    virtual void OnRecevieSetFireLauncher(int charIndex, int weaponIndex, const glm::vec3& from,
                                          const glm::vec3& to);
    virtual void OnRecevieSetExplosionLauncher(const std::vector<int>& charIndices, const glm::vec3& point);
    virtual void OnRecevieSetReplicationInfo(int charIndex, int type, int value);
    virtual void OnRecevieSetReplicationInfoAll(int charIndex, int kill, int death, int assist, int health,
                                                bool participateGame, bool deadState);
    virtual void OnRecevieSetDamage(int victim, int attacker, int damage, int hitNodeType, int health,
                                    int weaponID, int armour);
    virtual void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode);
    virtual void OnRecevieSetReload(int charIndex);
    virtual void OnRecevieSetGameReplicationInfoAll(int blScore, int grScore);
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
    virtual void OnReceiveGameEnd(int winTeam);
    void AddSystemChatMessage(int textID, const std::string& name);  // what has happened to him

    // ---- sends; `sender` is the local player's record, or a bot's ----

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
    // False while he is taking something else.
    virtual bool SendGetDropItem(Game3rdPlayer& sender, int _guid, eEquipSlot _slot, bool _change,
                                 int points = 0);
    bool IsPickupPending() const { return _pendingPickup.has_value(); }
    virtual void SendDropC4(Game3rdPlayer& sender, eEquipSlot nextEquipSlot, const glm::vec3& _pos,
                            const glm::vec3& _vel, const glm::quat& _rot);
    virtual void SendExplosion(int weaponItemID, const glm::vec3& place, const std::vector<int>& hurt);
    virtual void SendSuicide();
    virtual void SendBreakObject(int number);           // a thing of the map
    virtual void SendUseObject(int number, int state);  // the same
    virtual void SendIntrusionLoadingEnd();

    // ---- between rounds, and after death ----

    virtual int CurrentBombSite() const { return 0; }  // where the bomb ticks: 1 is A

    void PlayRoundEndBGM(int winTeam);
    void PlayGameEndBGM(int winTeam);
    bool AllowsRespawn() const;                               // who falls, and not only to the next round
    engine::Wait WaitForRespawn(const Player& fallen) const;  // or until nobody waits for it any longer
    void StartDieCamera(const Player& killer);
    bool ObserveNextPlayer();
    bool ObserveNextPlayer(int index);
    bool GetNextObserverPlayer(int& next) const;       // whom the dead local player could watch
    Player GetSurvivalNext3rdPlayer(int index) const;  // the next one alive, in a circle
    Player GetSurvivalNext3rdPlayer(int team, int index) const;

    // ---- voices and shots ----

    void PlayVoiceSound(int charIndex, PlayerVoiceType voiceType);
    void LeaveKnifeMark(const AttackRayResult& ray, float angle);  // on a wall
    virtual AttackRayResult CheckAttackRay(const glm::vec3& vStart, const glm::vec3& vDir, float fDist,
                                           int enemyHitBoxLayer);
    virtual AttackRayResult ProcFire(const WEAPONINFO& weaponInfo, const glm::vec3& vStart,
                                     const glm::vec3& vDir, int enemyHitBoxLayer, bool isMyShoot);
    virtual bool SendsToServer() const { return true; }            // that hear of the local player
    virtual bool HasInfiniteReserveAmmo() const { return false; }  // magazines still have to be changed
    virtual bool HasMonsters() const { return false; }  // whom explosions hurt in place of players: see next
    virtual std::vector<std::int16_t> CheckAIBomb(int /*attacker*/, const WEAPONINFO&, const glm::vec3&) {
        return {};
    }
    virtual void ProcKnifeAttack(const WEAPONINFO& weaponInfo, int attackType, const glm::vec3& vStart,
                                 const glm::vec3& vDir, int enemyHitBoxLayer, int comboCount);

    void SetModeIndex(eModeIndex mode) { gameModeIndex = mode; }

    eModeIndex gameModeIndex = ModeIndex_None;
    int RedTeamScore = 0, BlueTeamScore = 0;  // of team 0 and team 1
    Phase phase = Phase::Loading;

protected:
    // Pushes are taken only until the match is left: some still come while the next scene loads.
    void Subscribe(const std::string& push, std::function<void(Hub& hub, const Push& push)> take);
    void Subscribe(const std::string& push, void (GameMode::*take)(Hub& hub, const Push& push));
    template <class Mode, class Message>
    void Listen(const std::string& push, void (*act)(Mode& mode, const Message& message)) {
        Subscribe(push, [this, act](Hub&, const Push& text) {
            act(static_cast<Mode&>(*this), QivSignalR::ReadPush<Message>(text));
        });
    }
    void SubscribeToCommonPushes();  // all that matches with rounds and those without have in common

    // ---- coming in: at the start of the match, late, or after a lost line ----

    void AddPlayerFromSnapshot(
        const QivServerCommon::GameProtocol::PlayerSnapshotInfo& player);  // with all that he is now
    virtual void ApplySnapshot(
        const QivServerCommon::GameProtocol::GameSnapshotInfo& match);  // it runs already
    static void ApplyMapSnapshot(const QivServerCommon::GameProtocol::GameSnapshotInfo& match);

    void OnObservedPlayerLeft();  // whom he watched has gone
    bool ObserveTeammates();      // or, for who has only come to watch, the map
    void RespawnLocalPlayer(Game3rdPlayer& mine, const glm::vec3& place, const glm::quat& rotation);
    void PlayKillVoices(const Game3rdPlayer& victim, const Game3rdPlayer& killer);
    void CountMultiKill();
    bool HasOpponents() const;
    virtual void ObserveAfterDeath(const Player& killer);  // once he has seen himself lie there
    engine::Coroutine DieCamera(Player killer);
    Player FindNextAlivePlayer(int first, int count, int offset, int index) const;
    bool IsLocalPlayer(int charIndex) const;  // whether it is the local player's
    void FinishPickup(int uid, bool hasIt);
    virtual void SpendPoints(int /*points*/) {}

    // What the local player is taking, until the servers have said whether he has it.
    struct Find {
        int uid = 0, points = 0;  // and what it costs him
        bool isWeapon = true;     // then the answer says so, else a push

        // What he has put down for it is his again if he doesn't get it.
        eEquipSlot slot = eEquipSlot::None;
        int droppedItemUid = 0;
        int selectionCount = 0;  // of weapons, by then
    };

    engine::Owned<engine::Object> _subscriptionOwner;
    std::map<std::string, engine::Owned<Game3rdPlayer>> _3rdPlayersByUkey;
    std::map<int, Player> _3rdPlayers;                  // by character index: those who are in
    std::map<PlayerVoiceType, double> _lastVoiceTimes;  // when one's own team was last heard to say it
    std::vector<Player> _UserRankTaeamA, _UserRankTaeamB;
    engine::Ref<GamePlayer> _gamePlayer;
    engine::Ref<NHUDManager> _gameHud;
    engine::Owned<PvPlayerViewer> _pvPlayerViewer;
    engine::CoroutineHandle _coDieCamera;
    std::unique_ptr<QivServerCommon::GameProtocol::SYNC_INTRUSION_START_PLAYER_INFO>
        _sync_intrusion_start_player_info;
    std::optional<Find> _pendingPickup;
};
