// A box at its place in a stage of the raid. While there is something in it, it glows; a player who comes
// near and can pay sees it open, and may take what it holds.
#pragma once

#include <functional>
#include <glm/gtc/quaternion.hpp>
#include <memory>
#include <string>

#include "client/world/map/trigger_volume.h"

namespace QivServerCommon::GameProtocol {
struct DropItem;
}
class QivModelObject;

// Stands in a box's model, where players shall notice it.
class InteractColliderObject : public engine::Component {
public:
    engine::Ref<engine::Collider> _collider;
    HAS_FIELDS(InteractColliderObject)

    engine::Ref<engine::Collider> Collider();  // its own, if none is named
};

class InteractItemElement : public TriggerVolume {
public:
    using DropItem = QivServerCommon::GameProtocol::DropItem;
    // Asks for the item; answers whether the request went out: then nobody can ask for it again.
    using OnPick = std::function<bool(int itemID, int itemGuid, int getCost)>;

    ~InteractItemElement() override;

    bool OnInteraction(OnPick onInteractSuccess, int playerCost);  // false if he can't pay
    bool OnClickChangeWeapon();                                    // he wants it
    void OnExitBound();                                            // he has gone away

    static void Create(int stageID, int spawnIndex, const glm::vec3& pos, const glm::quat& rot,
                       const std::string& modelName);
    static bool Activate(int stageID, int spawnIndex, const DropItem& dropItem, int getCost);
    static bool Deactivate(int guid);
    static void AllowPickupAgain(int guid);  // somebody asked for what is in it, and didn't get it
    static void DeactivateStageItem(int stageID);
    static void RemoveAll();                             // with their match
    static std::vector<glm::vec3> FilledBoxPositions();  // where they stand
    static void OpenBoxesNear(const glm::vec3& mate);    // everybody sees what he sees

private:
    void Init(const engine::Ref<QivModelObject>& model, const glm::vec3& pos, const glm::quat& rot);
    void SetInteractable(bool armed);
    void DeactivateInteraction();
    void OpenLid();
    void PlayAnimation(const std::string& key) const;
    void OnDestroyed() override;

    std::unique_ptr<DropItem> _dropItem;  // none: it is shut
    bool _isOpen = false;
    int _getCost = 0;
    int _stageID = -1, _spawnIndex = -1;
    int _indicatorKey = -1, _spawnEffectKey = -1;  // of the glow, and of what comes out when it opens
    engine::Ref<QivModelObject> _targetModel;
    OnPick _onClickChangeWeapon;
};
