// What both model factories share: where models wait until somebody wants one.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include "client/world/models/animation_container.h"
#include "engine/assets/template.h"
#include "engine/scene/scene_object.h"

class QivModelObject;

class QivModelFactoryBase : public engine::Object {
public:
    using ObjectRef = engine::Ref<engine::SceneObject>;

    virtual void Init() {}

protected:
    // The handler is called once the asset's bundle is open, or can't be had.
    void AddAssetDownLoadQueue(const std::string& name, engine::Handler<> completion);

    // Out of an open bundle; none otherwise. From then on it stays, though its bundle may be closed.
    ObjectRef GetTemplate(const std::string& name);

    // Sets of clips by name, and what came of them.
    void DownloadAnimations(const std::string& name, engine::Handler<> completion);
    const AnimationContainer* Animations(const std::string& name) const;
    using Controller = std::shared_ptr<engine::AnimationController>;
    Controller Override(const std::string& key, const std::string& clips, const Controller& base);

    void DisposeAssets();

    static ObjectRef Root(const char* name);  // outlives all scenes
    static engine::Ref<QivModelObject> GetOrAddModel(const ObjectRef& object);
    // At the parent's own place, in its direction.
    static void AttachTo(const ObjectRef& object, const ObjectRef& parent, float scale = 1);

    ObjectRef WeaponPoolRoot, ModelPoolRoot;

private:
    std::unordered_map<std::string, std::shared_ptr<engine::Template>> _templates;
    std::unordered_map<std::string, engine::Ref<AnimationContainer>> animContainer;
    std::unordered_map<std::string, Controller> animOverrideController;
};
