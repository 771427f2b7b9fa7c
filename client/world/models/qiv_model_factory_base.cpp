#include "client/world/models/qiv_model_factory_base.h"

#include "client/core/define.h"
#include "client/data/qiv_data_loader.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/models/qiv_pv_model_factory.h"

using namespace engine;

void QivModelFactoryBase::AddAssetDownLoadQueue(const std::string& name, Handler<> completion) {
    constexpr int kClosedAfterUse = 256;  // the loader closes bundles with this priority after use
    Define::QivDataLoader()->LoadResourceBundle(name, std::move(completion), kClosedAfterUse);
}

QivModelFactoryBase::ObjectRef QivModelFactoryBase::GetTemplate(const std::string& name) {
    auto& asset = _templates[name];
    if (!asset) asset = Define::QivDataLoader()->GetAsset<Template>(name);
    return asset ? asset->root.get() : nullptr;
}

// Loads a set of animation clips. If the set is loaded already, nothing happens, and `completion` isn't
// called.
void QivModelFactoryBase::DownloadAnimations(const std::string& name, Handler<> completion) {
    if (name.empty() || FindAnimations(name)) return;
    const auto onLoaded = [this, name, completion] {
        if (const ObjectRef asset = GetTemplate(name)) animContainer[name] = asset->Get<AnimationContainer>();
        completion();
    };
    AddAssetDownLoadQueue(name, {this, onLoaded});
}

const AnimationContainer* QivModelFactoryBase::FindAnimations(const std::string& name) const {
    const auto found = animContainer.find(name);
    return found == animContainer.end() ? nullptr : found->second.Get();
}

// Replaces the clips of a base controller by the clips of a set, for example a weapon's. The result is cached
// under `key`.
QivModelFactoryBase::Controller QivModelFactoryBase::GetControllerWithClips(const std::string& key,
                                                                            const std::string& clipSet,
                                                                            const Controller& base) {
    const auto existing = animOverrideController.find(key);
    if (existing != animOverrideController.end()) return existing->second;
    const AnimationContainer* clips = FindAnimations(clipSet);
    if (!clips || !base) return nullptr;
    const Controller controller = clips->CreateOverrideController(base);
    animOverrideController[key] = controller;
    return controller;
}

void QivModelFactoryBase::DisposeAssets() {
    animOverrideController.clear();
    animContainer.clear();
    _templates.clear();
}

QivModelFactoryBase::ObjectRef QivModelFactoryBase::CreatePoolRoot(const char* name) {
    const ObjectRef root = Create(name);
    KeepAcrossScenes(root);
    return root;
}

Ref<QivModelObject> QivModelFactoryBase::GetOrAddModel(const ObjectRef& object) {
    const auto model = object->Get<QivModelObject>();
    return model ? model : object->Add<QivModelObject>();
}

void QivModelFactoryBase::AttachTo(const ObjectRef& object, const ObjectRef& parent, float scale) {
    object->SetParent(parent, false);
    object->SetLocalPose({{0, 0, 0}, {1, 0, 0, 0}, glm::vec3(scale)});
}
