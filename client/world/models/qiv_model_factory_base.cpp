#include "client/world/models/qiv_model_factory_base.h"

#include "client/core/define.h"
#include "client/data/qiv_data_loader.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/models/qiv_pv_model_factory.h"

using namespace engine;

void QivModelFactoryBase::AddAssetDownLoadQueue(const std::string& name, Handler<> completion) {
    Define::QivDataLoader()->LoadResourceBundle(name, std::move(completion), 256);
}

QivModelFactoryBase::ObjectRef QivModelFactoryBase::GetTemplate(const std::string& name) {
    auto& known = _templates[name];
    if (!known) known = Define::QivDataLoader()->GetAsset<Template>(name);
    return known ? known->root.get() : nullptr;
}

void QivModelFactoryBase::DownloadAnimations(const std::string& name, Handler<> completion) {
    if (name.empty() || Animations(name)) return;
    const auto arrived = [this, name, completion] {
        if (const ObjectRef asset = GetTemplate(name)) animContainer[name] = asset->Get<AnimationContainer>();
        completion();
    };
    AddAssetDownLoadQueue(name, {this, arrived});
}

const AnimationContainer* QivModelFactoryBase::Animations(const std::string& name) const {
    const auto found = animContainer.find(name);
    return found == animContainer.end() ? nullptr : found->second.Get();
}

QivModelFactoryBase::Controller QivModelFactoryBase::Override(const std::string& key,
                                                              const std::string& clips,
                                                              const Controller& base) {
    const auto known = animOverrideController.find(key);
    if (known != animOverrideController.end()) return known->second;
    const AnimationContainer* own = Animations(clips);
    return own && base ? animOverrideController[key] = own->Over(base) : nullptr;
}

void QivModelFactoryBase::DisposeAssets() {
    animOverrideController.clear();
    animContainer.clear();
    _templates.clear();
}

QivModelFactoryBase::ObjectRef QivModelFactoryBase::Root(const char* name) {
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
    object->SetLocal({{0, 0, 0}, {1, 0, 0, 0}, glm::vec3(scale)});
}
