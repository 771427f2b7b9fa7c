// The players of the older raid, whose match mode is ABRGameMode.
#pragma once

#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"

class AIZombieBase;

// The local player. His shots hit zombies instead of players, and he can use supplies.
class ABRGamePlayer : public GamePlayer {
public:
    HAS_FIELDS(ABRGamePlayer)

    void EnterMyInfo(std::int16_t index, std::uint8_t team, const std::string& nickName) override;
    void OnRespawn(const glm::vec3& pos, const glm::quat& rotation) override;
    void SetDeadState(bool dead) override;
    void ChangeWeapon(const Weapon& weapon) override;
    void SendFire(int weaponIndex, const Bullets& bulletList) override;

    void SetInterectSupply(int type, const engine::Ref<engine::SceneObject>& seeTarget,
                           engine::Handler<> endCallback);
    void StartUsingSupply(int type, const engine::Ref<engine::SceneObject>& seeTarget,
                          engine::Handler<> onReceived) {
        SetInterectSupply(type, seeTarget, std::move(onReceived));
    }
    void StopUsingSupply() { SetInterectSupply(0, {}, {}); }
    void OnLifeChange(bool usedUp);
    bool HitZombie(const AttackRayResult& hit, const glm::vec3& from);
    void ShowHit(AIZombieBase& zombie, const glm::vec3& hitPosition, const glm::vec3& shooterPosition);

    bool isUsingSpecialWeapon = false;
    engine::Ref<engine::SceneObject> SeeTargetObject;  // what the player looks at while he uses a supply
    int SupplyType = 0;                                // type of the supply that he uses
    bool EnterMyinfoDone = false;  // whether the server has sent the player's index and team
    int hitType = -1;              // unused

private:
    void OnPelletTraced(const AttackRayResult& hit, const glm::vec3& from,
                        QivServerCommon::GameProtocol::FIREBULLETINFO& bullet) override;
    engine::Coroutine WaitForModel();
    void StartSupplyTimer(int supplyType);
    void OnSupplyTimerEnd();

    HitBoxManager hitboxM;  // hit boxes that zombies can hit
    engine::CoroutineHandle Wm;
    engine::Handler<> SupplyEndCallback;
    std::vector<std::int16_t> _hitZombies;  // uids of the zombies that the current shot has hit
};

class ABRGame3rdPlayer : public Game3rdPlayer {
public:
    using Game3rdPlayer::Game3rdPlayer;

    void Update(float deltaTime) override;

    glm::vec3 Abs_Floor{0};                   // the ground below the player, where zombies can walk
    glm::vec3 HalfSizeBox{0.3f, 0.1f, 0.3f};  // half the size of the box that the feet take up on the ground
};
