// An item on the ground that the local player can pick up. It is a weapon, which falls, comes to rest and is
// then offered to players nearby, or a consumable of a raid, such as medicine and ammunition, which a player
// picks up by walking over it.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/world/map/trigger_volume.h"

namespace QivServerCommon::GameProtocol {
struct DropItem;
}
class QivModelObject;

class DropItemElement : public TriggerVolume {
public:
    // Requests the item from the server. Returns whether the request was sent; if so, the item can't be
    // requested again until AllowPickupAgain is called.
    using ItemRequest = std::function<bool(int itemID, int itemUid)>;

    ~DropItemElement() override;

    void OnInteraction(ItemRequest requestItem);  // the local player has come near: offers the item
    bool OnClickChangeWeapon();                   // the local player accepts the offer
    void OnExitBound();                           // the local player has gone away: withdraws the offer
    int ItemID() const;

    static void Create(const QivServerCommon::GameProtocol::DropItem& dropItem);
    static void Remove(int uid);
    static void AllowPickupAgain(int uid);  // after a request that the server has refused
    static void ClearManagedElement();      // removes all items

private:
    void Init(const QivServerCommon::GameProtocol::DropItem& dropItem);
    void Throw(const glm::vec3& from, const glm::quat& rotation, const glm::vec3& velocity);
    void CreateModel();  // does nothing while the model's assets aren't loaded
    engine::Ref<QivModelObject> TakeModelFromPool() const;
    void StartFalling(const glm::vec3& throwVelocity);
    void Offer(ItemRequest requestItem);
    void OnCollisionEnter(engine::Collider& other) override;
    void OnDestroyed() override;
    engine::Coroutine OfferUntilExpired();
    void BecomePickupTrigger();
    void End();

    std::unique_ptr<QivServerCommon::GameProtocol::DropItem> _dropItem;
    engine::Ref<QivModelObject> _object;  // the item's model
    std::string _goKey;                   // the name of the model's pool; empty for weapons
    engine::CoroutineHandle coDestory;    // offers the item, and removes it when its time is over

    // Requests the offered item from the server. Null while the item isn't offered.
    ItemRequest _onClickChangeWeapon;
};
