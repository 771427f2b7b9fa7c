// The players of the older raid.
#pragma once

#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"

class ABRGamePlayer : public GamePlayer {  // what he hits are zombies
public:
    HAS_FIELDS(ABRGamePlayer)

    void EnterMyInfo(std::int16_t index, std::uint8_t team, const std::string& nickName) override;
    void OnRespawn(const glm::vec3& pos, const glm::quat& rot) override;
    void SetDeadState(bool dead) override;
    void ChangeWeapon(const Weapon& weapon) override;
    void SendFire(int weaponIndex, const Bullets& bulletList) override;

    // Begins to use a supply; without a callback he stops.
    void SetInterectSupply(int type, const engine::Ref<engine::SceneObject>& seeTarget,
                           engine::Handler<> endCallback);
    void OnLifeChange(bool usedUp);                                     // an item has healed him
    bool HitZombie(const AttackRayResult& hit, const glm::vec3& from);  // false if it is none, or dead

    bool isUsingSpecialWeapon = false;
    engine::Ref<engine::SceneObject> SeeTargetObject;  // the supply he uses
    int SupplyType = 0;                                // and its kind
    bool EnterMyinfoDone = false;                      // the server has said who he is
    int hitType = -1;                                  // -1 while he strikes nobody

private:
    void OnPelletTraced(const AttackRayResult& hit, const glm::vec3& from,
                        QivServerCommon::GameProtocol::FIREBULLETINFO& bullet) override;
    engine::Coroutine WaitForModel();
    void OnSupplyEnd();

    HitBoxManager hitboxM;  // zombies strike these
    engine::CoroutineHandle Wm;
    engine::Handler<> SupplyEndCallback;
    std::vector<std::int16_t> _hits;  // of this shot: the zombies it has met
};

class ABRGame3rdPlayer : public Game3rdPlayer {
public:
    using Game3rdPlayer::Game3rdPlayer;

    void Update(float deltaTime) override;

    glm::vec3 Abs_Floor{0};                   // the ground below him: zombies walk there
    glm::vec3 HalfSizeBox{0.3f, 0.1f, 0.3f};  // what he takes up of it
};
