// What both model factories share: where models wait until somebody wants one.
#pragma once

#include <string>

#include "engine/scene/scene_object.h"

class QivModelFactoryBase : public engine::Object {
public:
    virtual void Init() {}

protected:
    // The handler is called once the asset's bundle is open, or can't be had.
    void AddAssetDownLoadQueue(const std::string& name, engine::Handler<> completion);

    engine::Ref<engine::SceneObject> WeaponPoolRoot, ModelPoolRoot;
    static constexpr glm::vec3 DummyModelPos{-1000, -1000, -1000};
};
