// A weapon on the ground.
#pragma once

#include <string>

#include "engine/scene/component.h"

namespace QivServerCommon::GameProtocol {
struct DropItem;
}

class DropItemElement : public engine::Component {
public:
    static void Create(const QivServerCommon::GameProtocol::DropItem& dropItem,
                       const std::string& replaceModel, bool traceMark);
    static void Remove(int uid);
    static void ClearManagedElement();
};
