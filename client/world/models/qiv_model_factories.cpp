#include "client/core/define.h"
#include "client/core/qiv_object_pool.h"
#include "client/data/qiv_data_loader.h"
#include "client/world/models/gv_model_anim_controller.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_pv_model_factory.h"

using namespace engine;

namespace {

Ref<SceneObject> Root(const char* name) {
    const auto root = Create(name);
    Keep(root);
    return root;
}

}  // namespace

void QivModelFactoryBase::AddAssetDownLoadQueue(const std::string& name, Handler<> completion) {
    Define::QivDataLoader()->LoadResourceBundle(name, std::move(completion), 256);
}

QivGVModelFactory::QivGVModelFactory() = default;
QivGVModelFactory::~QivGVModelFactory() = default;

void QivGVModelFactory::Init() {
    WeaponPoolRoot = Root("GvWeaponPoolRoot");
    ModelPoolRoot = Root("GvModelPoolRoot");
}

void QivGVModelFactory::DisposePool() {
    for (Pools* pools : {&GvModelPool, &pvWeaponPool, &ZombiePool}) pools->clear();
}

void QivPVModelFactory::Init() {
    WeaponPoolRoot = Root("PvWeaponPoolRoot");
    ModelPoolRoot = Root("PvModelPoolRoot");
}

void QivPVModelFactory::DisposePool() {
    pvWeaponPool.clear();
    pvModelPool.clear();
}

void GVModelAnimController::Init() {}
