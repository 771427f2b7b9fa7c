// Base of the factories for first-person and third-person models. Loads their assets, and keeps the pools of
// unused models.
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
    // The handler is called once the asset's bundle is open, or has failed to load.
    void AddAssetDownLoadQueue(const std::string& name, engine::Handler<> completion);

    // The root object of an asset; null if its bundle isn't open. The asset stays loaded when its bundle is
    // closed.
    ObjectRef GetTemplate(const std::string& name);

    // Animations are loaded as sets of clips, by the name of the set.
    void DownloadAnimations(const std::string& name, engine::Handler<> completion);
    const AnimationContainer* FindAnimations(const std::string& name) const;  // null while they aren't loaded

    // The base controller with the clips of a set, made once for each key. Null if either is missing.
    using Controller = std::shared_ptr<engine::AnimationController>;
    Controller GetControllerWithClips(const std::string& key, const std::string& clipSet,
                                      const Controller& base);

    void DisposeAssets();

    static ObjectRef CreatePoolRoot(const char* name);  // an object that stays when the scene changes
    static engine::Ref<QivModelObject> GetOrAddModel(const ObjectRef& object);
    // Gives the object the position and rotation of its new parent.
    static void AttachTo(const ObjectRef& object, const ObjectRef& parent, float scale = 1);

    ObjectRef WeaponPoolRoot, ModelPoolRoot;  // parents of the unused models

private:
    std::unordered_map<std::string, std::shared_ptr<engine::Template>> _templates;
    std::unordered_map<std::string, engine::Ref<AnimationContainer>> animContainer;
    std::unordered_map<std::string, Controller> animOverrideController;
};
