// Outlines an object while the local player stands in one of its areas, to show that he can use the object
// from there.
#pragma once

#include <memory>
#include <vector>

#include "engine/render/renderer.h"

class AreaPosName;

class QivOutLineObject : public engine::Component {
public:
    std::vector<engine::Ref<AreaPosName>> _areaPosName;
    engine::Ref<engine::Renderer> _meshRenderer;         // by default the renderer on the same object
    std::shared_ptr<engine::Material> _outLineMaterial;  // uses the shader "outline"
    HAS_FIELDS(QivOutLineObject)

private:
    void OnStart() override;
    void TriggerEnterEvnetFunc();
    void TriggerExitEvnetFunc();

    std::vector<std::shared_ptr<engine::Material>> _baseMaterials;  // without the outline
    int _triggerRefCount = 0;  // in how many of the areas the player stands, because they can overlap
};
