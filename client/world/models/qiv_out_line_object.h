// Has an outline while the player stands in one of its areas, such as a machine that he can use from there.
#pragma once

#include <memory>
#include <vector>

#include "engine/render/renderer.h"

class AreaPosName;

class QivOutLineObject : public engine::Component {
public:
    std::vector<engine::Ref<AreaPosName>> _areaPosName;
    engine::Ref<engine::Renderer> _meshRenderer;         // its own, if none is named
    std::shared_ptr<engine::Material> _outLineMaterial;  // its shader is "outline"
    HAS_FIELDS(QivOutLineObject)

private:
    void OnStart() override;
    void TriggerEnterEvnetFunc();
    void TriggerExitEvnetFunc();

    std::vector<std::shared_ptr<engine::Material>> _baseMaterials;
    int _triggerRefCount = 0;  // areas can overlap
};
