// A raid: the players of a room together against the monsters of a map, stage by stage.
//
// The server decides all that counts. One client, the host, thinks for the monsters and tells the server.
#pragma once

#include <functional>
#include <memory>

#include "client/match/game_mode.h"
#include "client/net/protocol/return_type.h"

enum class ItemFuncType : int;
class QivAnimationObject;
namespace MapTool::DataV2 {
struct StageData;
}
namespace QivServerCommon::GameProtocol {
struct SYNC_STAGE_LIST_INFO;
}

namespace PVE {

class NPC;

class PVEMode : public GameMode {
public:
    static constexpr int cStartPvePoint = 1000;
    enum class RaidResapwnType : std::uint8_t { eGameOver, eCashCoin };
    using OnRevival = engine::Handler<eReturnType, int, int>;  // and: what was asked, the coins left

    static PVEMode* Now();  // none outside a raid
    static QivServerCommon::GameProtocol::SYNC_STAGE_LIST_INFO& _ansSYNC_STAGE_LIST_INFO();

    void AddGamePlayerComponent(engine::SceneObject& object) override;
    engine::Owned<Game3rdPlayer> Create3rdPlayer() override;
    using GameMode::Create3rdPlayer;
    void Initialize() override;
    void EnterWorld() override;
    void ExitWorld() override;
    void Update() override;
    void DownloadResource(const QivData::MapInfoTable::Info& map) override;
    void RegisterPacketMessages() override;

    // ---- the host's decisions about monsters; from others they go nowhere ----

    bool _isHost = false;
    void SendMoveMonster(int uid, const glm::vec3& from, const glm::vec3& to);
    void SendMonsterState(int uid, std::int16_t state);
    void SendMonsterAttack(int uid, const std::string& ukey);

    // ---- players ----

    void RequestPlayerRevival(RaidResapwnType respawnType, OnRevival onResult);
    std::vector<Player> GetUserRank() const;  // the best first
    bool SendGetGameConsumable(int uid);      // false while another one is being taken
    std::vector<std::int16_t> CheckAIBomb(int attacker, const WEAPONINFO& wi, const glm::vec3& Expos);
    void SendKnifeAttack(Game3rdPlayer& sender, int attackType, int weaponIndex, int hitCharIndex,
                         int hitNode, const glm::vec3& shotDir) override;
    void OnSYNC_REMOVE_DROP_ITEM(Hub& hub, const Push& push) override;
    void OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) override;
    void OnRecevieSetRoundStartReady(float waitingTime) override;
    void OnRecevieSetGetDropItem(int resultCode, int guid, int weaponItemID, int slot, int maxAmmo,
                                 int currAmmo, int magazine, bool change) override;

    // Its private half is the raid's own: pushes, stages, the HUD.
};

}  // namespace PVE
