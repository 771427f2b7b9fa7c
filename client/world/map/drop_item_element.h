// A weapon on the ground: it falls, comes to rest, and then offers itself to whoever stands near. What raids
// leave behind, medicine and ammunition, is taken by walking there.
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
    // Asks for the item; answers whether the request went out: then nobody can ask for it again.
    using OnPick = std::function<bool(int itemID, int itemGuid)>;

    ~DropItemElement() override;

    void OnInteraction(OnPick onInteractSuccess);  // offers itself to the local player
    bool OnClickChangeWeapon();                    // he wants it
    void OnExitBound();                            // he has gone away
    int ItemID() const;

    static void Create(const QivServerCommon::GameProtocol::DropItem& dropItem);
    static void Remove(int uid);
    static void AllowPickupAgain(int uid);  // somebody asked for it, and didn't get it
    static void ClearManagedElement();

private:
    void Init(const QivServerCommon::GameProtocol::DropItem& dropItem);
    void CreateModel();  // once it has been fetched
    void OnCollisionEnter(engine::Collider& other) override;
    void OnDestroyed() override;
    engine::Coroutine EnablePickup();
    void End();

    std::unique_ptr<QivServerCommon::GameProtocol::DropItem> _dropItem;
    engine::Ref<QivModelObject> _object;
    std::string _goKey;  // the pool it came from, if it is no weapon
    engine::CoroutineHandle coDestory;
    OnPick _onClickChangeWeapon;
};
