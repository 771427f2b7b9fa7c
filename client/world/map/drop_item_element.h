// A weapon on the ground.
#pragma once

#include <functional>
#include <string>

#include "engine/scene/component.h"

namespace QivServerCommon::GameProtocol {
struct DropItem;
}

class DropItemElement : public engine::Component {
public:
    // Asks for the item; answers whether the request went out: then nobody can ask for it again.
    using OnPick = std::function<bool(int itemID, int itemGuid)>;

    void OnInteraction(OnPick onInteractSuccess);  // offers itself to the local player
    void OnExitBound();                            // he has gone away

    static void Create(const QivServerCommon::GameProtocol::DropItem& dropItem,
                       const std::string& replaceModel, bool traceMark);
    static void Remove(int uid);
    static void ClearManagedElement();
};
