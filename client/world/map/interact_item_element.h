// A box at a fixed position in a stage of a raid. A filled box glows. When a player comes near who can pay
// for the content, the box opens and offers its content to the player.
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

// Marks the area in a box's model where players are noticed.
class InteractColliderObject : public engine::Component {
public:
    engine::Ref<engine::Collider> _collider;
    HAS_FIELDS(InteractColliderObject)

    engine::Ref<engine::Collider> Collider();  // `_collider`, by default the collider on the same object
};

class InteractItemElement : public TriggerVolume {
public:
    using DropItem = QivServerCommon::GameProtocol::DropItem;
    // Requests the content from the server. Returns whether the request was sent; if so, the content can't be
    // requested again until AllowPickupAgain is called.
    using PurchaseRequest = std::function<bool(int itemID, int itemUid, int price)>;

    ~InteractItemElement() override;

    // The local player has come near: opens the box and offers its content. False if the player can't pay.
    bool OnInteraction(PurchaseRequest requestPurchase, int playerCost);
    bool OnClickChangeWeapon();  // the local player accepts the offer
    void OnExitBound();          // the local player has gone away: withdraws the offer

    static void Create(int stageID, int spawnIndex, const glm::vec3& pos, const glm::quat& rot,
                       const std::string& modelName);
    static bool Activate(int stageID, int spawnIndex, const DropItem& dropItem, int price);
    static bool Deactivate(int guid);
    static void AllowPickupAgain(int guid);  // after a request that the server has refused
    static void DeactivateStageItem(int stageID);
    static void RemoveAll();  // at the end of the match
    static std::vector<glm::vec3> FilledBoxPositions();
    // Opens the boxes next to a teammate. A box that a teammate opens has to look open on this client, too.
    static void OpenBoxesNear(const glm::vec3& teammate);

private:
    static engine::Ref<InteractItemElement> FindBox(int stageID, int spawnIndex);  // null if there is none
    static engine::Ref<InteractItemElement> TurnIntoBox(engine::SceneObject& model);
    void Init(const engine::Ref<QivModelObject>& model, const glm::vec3& pos, const glm::quat& rot);
    void Fill(const DropItem& content, int price);
    int Price() const { return _getCost; }
    void AddCollider();
    void OfferContent(PurchaseRequest requestPurchase);
    void SetInteractable(bool isInteractable);
    void DeactivateInteraction();
    void OpenLid();
    void PlayAnimation(const std::string& key) const;
    void OnDestroyed() override;

    static constexpr int kNoEffect = -1;

    std::unique_ptr<DropItem> _dropItem;  // the content; null if the box is closed and can't be opened
    bool _isOpen = false;
    int _getCost = 0;  // the price of the content
    int _stageID = -1, _spawnIndex = -1;
    int _indicatorKey = kNoEffect;    // the glow of a box that contains something
    int _spawnEffectKey = kNoEffect;  // the effect of opening the box
    engine::Ref<QivModelObject> _targetModel;
    // Requests the offered content from the server. Null while the content isn't offered.
    PurchaseRequest _onClickChangeWeapon;
};
