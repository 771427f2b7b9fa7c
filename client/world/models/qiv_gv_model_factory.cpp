#include "client/world/models/qiv_gv_model_factory.h"

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/gv_model_anim_controller.h"
#include "client/world/models/qiv_gv_model_object.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "engine/core/text.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr const char* kThirdPersonLayer = "GVModel";

// Replaces the character's animations. The parameters of his animator keep their values, so that he goes on
// running or crouching. Parameters of the type "trigger" aren't copied, because they would start their
// animations again.
void SetControllerKeepingParameters(QivGVModelObject& model,
                                    const std::shared_ptr<AnimationController>& controller) {
    using Parameter = StateMachine::Parameter;
    Animator& animator = *model.GetAnimator();
    std::vector<std::pair<Parameter, float>> values;
    for (const auto& parameter : animator.Parameters())
        values.emplace_back(parameter, animator.GetFloat(parameter.name));
    model.SetAnimatorController(controller);
    for (const auto& [parameter, value] : values)
        if (parameter.type != Parameter::Type::Trigger) animator.SetFloat(parameter.name, value);
}

}  // namespace

// ---- loading assets ----

void QivGVModelFactory::Init() {
    WeaponPoolRoot = CreatePoolRoot("GvWeaponPoolRoot");
    ModelPoolRoot = CreatePoolRoot("GvModelPoolRoot");
}

void QivGVModelFactory::DisposePool() {
    for (Pools* pools : {&GvModelPool, &pvWeaponPool, &ZombiePool}) pools->clear();
    DisposeAssets();
}

// Loads the animations that all characters share: one set for men, one for women.
void QivGVModelFactory::DownloadBaseController() {
    for (const auto& [type, name] :
         {std::pair(GV_Woman, "gv_woman_basecontroller"), std::pair(GV_Man, "gv_man_basecontroller")}) {
        const auto onLoaded = [this, type, name] {
            if (auto base = Define::QivDataLoader()->GetAsset<AnimationController>(name))
                GV_BaseController_Simple[type] = base;
        };
        AddAssetDownLoadQueue(name, {this, onLoaded});
    }
}

// Loads the model `key` of a character or another item, and creates a pool of copies. `id` is the item's id.
void QivGVModelFactory::DownloadModelAsset(const std::string& key, int id, Handler<> finishedFunc) {
    if (key.empty() || GvModelPool.contains(key)) return;
    const auto onLoaded = [this, key, id, finishedFunc] {
        FinishedDownloadModel(key, id);
        finishedFunc();
    };
    AddAssetDownLoadQueue(key, {this, onLoaded});
}

// Creates the pool of a model whose asset is loaded.
void QivGVModelFactory::FinishedDownloadModel(const std::string& assetName, int itemID) {
    const ObjectRef asset = GetTemplate(assetName);
    if (!asset || GvModelPool.contains(assetName)) return;
    const auto model = asset->Get<QivModelObject>();
    if (!model) return QivLog::LogError(" qivModelObject is null " + assetName);
    model->_itemID = itemID;  // copied into all models of the pool
    model->AssetBundleFileName = assetName;
    auto& pool = GvModelPool[assetName] = std::make_unique<QivObjectPool>();
    pool->Create(asset, 1, ModelPoolRoot);
}

void QivGVModelFactory::DownloadCharacterAsset(int characterItemID, Handler<> finishedFunc) {
    if (const auto* character = GameData::FindCharacter(characterItemID))
        DownloadModelAsset(character->GVModel, characterItemID, std::move(finishedFunc));
}

// Loads the models and animations with which other players see a weapon. `finishedFunc` is called after each
// asset that was missing, so that the caller can try again to show the weapon.
void QivGVModelFactory::DownloadWeaponAssets(int weaponID, Handler<> finishedFunc) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon) return;
    const Handler<>& onAssetLoaded = finishedFunc;
    DownloadAnimations(weapon->_GVManAnimController, onAssetLoaded);
    DownloadAnimations(weapon->_GVWomanAnimController, onAssetLoaded);
    DownloadWeaponModel(weapon->_GVWeaponModel, onAssetLoaded);
    if (weapon->bPairWeapon) DownloadWeaponModel(weapon->_GVDualWeaponModel, onAssetLoaded);
}

// Loads the model that a character holds in one of his hands, unless the model is loaded already. A pair of
// weapons has two such models.
void QivGVModelFactory::DownloadWeaponModel(const std::string& modelName, const Handler<>& onLoaded) {
    if (modelName.empty() || pvWeaponPool.contains(modelName)) return;
    const auto createPool = [this, modelName, onLoaded] {
        OnFinishedWeaponDownload(modelName);
        onLoaded();
    };
    AddAssetDownLoadQueue(modelName, {this, createPool});
}

void QivGVModelFactory::OnFinishedWeaponDownload(const std::string& assetName) {
    const ObjectRef asset = GetTemplate(assetName);
    const bool hasPool = pvWeaponPool.contains(assetName);
    if (asset && !hasPool) CreateWeaponPool(assetName, asset);
}

// Creates the pool from which players and dropped items take a weapon's third-person model.
void QivGVModelFactory::CreateWeaponPool(const std::string& assetName, const ObjectRef& asset) {
    constexpr int kFirstCopies = 1;
    const ObjectRef weapon = FindWeaponRoot(asset);
    weapon->name = assetName;
    auto& pool = pvWeaponPool[assetName] = std::make_unique<QivObjectPool>();
    pool->Create(weapon, kFirstCopies, WeaponPoolRoot);
}

// Finds the weapon's object in an asset. It is a child whose name differs from asset to asset, or the asset's
// root if the root has no children.
QivModelFactoryBase::ObjectRef QivGVModelFactory::FindWeaponRoot(const ObjectRef& asset) {
    constexpr const char* kRootNames[] = {"b_weapon_root", "weapon_root", "Dummy01", "dummy01"};
    for (const char* name : kRootNames)
        if (const ObjectRef root = asset->Child(name)) return root;
    const bool hasChildren = asset->ChildCount() > 0;
    return hasChildren ? asset->Child(0) : asset;
}

bool QivGVModelFactory::IsCompleteLoadingWeaponAssets(int weaponID) const {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    return weapon && FindAnimations(weapon->_GVManAnimController) &&
           FindAnimations(weapon->_GVWomanAnimController) && pvWeaponPool.contains(weapon->_GVWeaponModel) &&
           (!weapon->bPairWeapon || pvWeaponPool.contains(weapon->_GVDualWeaponModel));
}

void QivGVModelFactory::DownloadZombie(const std::string& bundleName) {
    if (!ZombiePool.contains(bundleName))
        AddAssetDownLoadQueue(bundleName, {this, [this, bundleName] { FinishDownZombies(bundleName); }});
}

void QivGVModelFactory::FinishDownZombies(const std::string& bundleName) {
    const ObjectRef asset = GetTemplate(bundleName);
    if (!asset || ZombiePool.contains(bundleName)) return;
    auto& pool = ZombiePool[bundleName] = std::make_unique<QivObjectPool>();
    pool->Create(asset, 1, ModelPoolRoot);
}

// ---- taking and returning models ----

// Returns null if the pool doesn't exist, because its asset isn't loaded.
QivModelFactoryBase::ObjectRef QivGVModelFactory::TakeFromPool(Pools& pools, const std::string& key,
                                                               const ObjectRef& parent) {
    const auto pool = pools.find(key);
    const auto* item = pool == pools.end() ? nullptr : pool->second->NewItem(parent);
    if (!item) return nullptr;
    SetObjectLayer(*item->_gameobject, kThirdPersonLayer);
    return item->_gameobject;
}

// Takes a visible model out of the pool. Returns null if its asset isn't loaded.
Ref<QivModelObject> QivGVModelFactory::GetModel(const std::string& key) {
    const ObjectRef object = TakeFromPool(GvModelPool, key, ModelPoolRoot);
    if (!object) return nullptr;
    object->SetActive(true);
    object->SetLocalScale(glm::vec3(1));
    return object->Get<QivModelObject>();
}

// Takes the model of a character out of the pool. Returns null if its asset isn't loaded.
Ref<QivGVModelObject> QivGVModelFactory::GetCharacterGVModel(int characterItemID) {
    const auto* character = GameData::FindCharacter(characterItemID);
    const auto model =
        character ? dynamic_cast<QivGVModelObject*>(GetModel(character->GVModel).Get()) : nullptr;
    if (model) model->_itemID = characterItemID;  // several characters can have the same model
    return model;
}

Ref<QivModelObject> QivGVModelFactory::TakeWeapon(const std::string& key) {
    const ObjectRef object = TakeFromPool(pvWeaponPool, key, WeaponPoolRoot);
    return object ? GetOrAddModel(object) : nullptr;
}

Ref<QivModelObject> QivGVModelFactory::GetWeaponObject(const WEAPONINFO& weaponInfo) {
    return TakeWeapon(weaponInfo._GVWeaponModel);
}

QivModelFactoryBase::ObjectRef QivGVModelFactory::CreateAndGetZombie(const std::string& bundleName) {
    FinishDownZombies(bundleName);
    return TakeFromPool(ZombiePool, bundleName, ModelPoolRoot);
}

// Returns the animations of a character who holds this weapon, or null if they aren't loaded.
QivModelFactoryBase::Controller QivGVModelFactory::GetWeaponController(const QivGVModelObject& model,
                                                                       int weaponID,
                                                                       const WEAPONINFO& weapon) {
    const auto* character = GameData::FindCharacter(model._itemID);
    const bool isMan = character && character->Gender == "man";
    const std::string& clipSet = isMan ? weapon._GVManAnimController : weapon._GVWomanAnimController;
    const Controller& base = GV_BaseController_Simple[isMan ? GV_Man : GV_Woman];
    return GetControllerWithClips(Format("{0}_{1}", weaponID, clipSet), clipSet, base);
}

// Takes a weapon's model out of the pool, and shows it in a character's hand. Returns null if the model isn't
// loaded.
Ref<QivModelObject> QivGVModelFactory::AttachWeaponModel(const std::string& weaponModel,
                                                         const ObjectRef& hand, float scale) {
    const Ref<QivModelObject> weapon = TakeWeapon(weaponModel);
    if (!weapon) return nullptr;
    weapon->Owner().SetActive(true);
    AttachTo(&weapon->Owner(), hand, scale);
    return weapon;
}

int QivGVModelFactory::ChangeWeapondDummy(const Ref<QivGVModelObject>& model, int weaponID) {
    return ReplaceWeapon(model, weaponID);
}

// Replaces the weapon in a character's hands, together with his animations. Returns 1 if that worked, and 0
// if a model of the weapon is missing. A negative number means that nothing has changed, because the weapon
// is unknown or its animations aren't loaded.
int QivGVModelFactory::ReplaceWeapon(const Ref<QivGVModelObject>& character, int weaponID) {
    constexpr int kEquipped = 1, kNoModel = 0, kUnknownWeapon = -1, kNotLoaded = -2;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon) return kUnknownWeapon;
    const Controller animations = GetWeaponController(*character, weaponID, *weapon);
    if (!animations || !character->GetAnimator()) return kNotLoaded;
    PrepareAnimations(*character, *weapon, animations);
    RemoveWeapon(character);
    const float currentSpeed = character->GetAnimator()->speed;
    GVModelAnimController::PlayAnim(*character, GVAnimType::Select, currentSpeed);  // takes the new weapon
    return PutWeaponIntoHands(*character, *weapon) ? kEquipped : kNoModel;
}

// Gives the character the animations for a weapon, and the height of the eyes in these animations.
void QivGVModelFactory::PrepareAnimations(QivGVModelObject& model, const WEAPONINFO& weapon,
                                          const Controller& animations) {
    constexpr glm::vec3 kPistolEyes{0, 5.2f, 0.5f}, kDefaultEyes{0, 4.1f, 0};
    const bool isPistol = weapon.nWeaponClass == WEAPON_CLASS_PISTOL;
    model._lookAtOffset = isPistol ? kPistolEyes : kDefaultEyes;
    SetControllerKeepingParameters(model, animations);
}

// Puts a weapon into the empty hands of a character: into the right hand and, if it is a pair, also into the
// left one. Returns false if a model is missing.
bool QivGVModelFactory::PutWeaponIntoHands(QivGVModelObject& character, const WEAPONINFO& weapon) {
    character._weaponName = weapon._GVWeaponModel;
    character.weaponObj =
        AttachWeaponModel(weapon._GVWeaponModel, character._RightWeaponPoint, weapon._GVModelScale);
    if (!character.weaponObj) return false;
    if (!weapon.bPairWeapon) return true;

    constexpr float kLeftScale = 1;  // the weapon table only has a scale for the right weapon
    character._DualWeaponName = weapon._GVDualWeaponModel;
    character._DualWeaponObj =
        AttachWeaponModel(weapon._GVDualWeaponModel, character._LeftWeaponPoint, kLeftScale);
    return bool(character._DualWeaponObj);
}

// Returns a weapon to its pool.
void QivGVModelFactory::RemoveWeapon(const std::string& poolName, const Ref<QivModelObject>& weapon) {
    if (!weapon) return;
    weapon->ModelClear();
    weapon->Show();  // in case it was hidden together with the player who held it
    const ObjectRef object = &weapon->Owner();
    object->SetParent(WeaponPoolRoot);
    if (const auto pool = pvWeaponPool.find(poolName); pool != pvWeaponPool.end())
        pool->second->RemoveItem(object);
}

void QivGVModelFactory::RemoveWeapon(const Ref<QivGVModelObject>& model) {
    RemoveWeapon(model->_weaponName, std::exchange(model->weaponObj, nullptr));
    RemoveWeapon(model->_DualWeaponName, std::exchange(model->_DualWeaponObj, nullptr));
}

void QivGVModelFactory::Remove3rdPlayer(const Ref<QivGVModelObject>& model) {
    if (!model) return;
    model->ReleaseIndentifications();
    RemoveWeapon(model);
    ReleaseGVModel(model->AssetBundleFileName, model);
}

// Puts a model back into its pool. Returns false if the model has no pool.
bool QivGVModelFactory::ReleaseGVModel(const std::string& key, const Ref<QivModelObject>& model) {
    const auto pool = GvModelPool.find(key);
    if (pool == GvModelPool.end() || !model) return false;
    model->Owner().SetParent(ModelPoolRoot);
    model->Owner().SetActive(false);
    pool->second->RemoveItem(&model->Owner());
    return true;
}

void QivGVModelFactory::RemoveZombie(const ObjectRef& object, const std::string& bundleName) {
    const auto pool = ZombiePool.find(bundleName);
    if (pool == ZombiePool.end() || !object) return;
    object->SetActive(false);
    object->SetParent(ModelPoolRoot);
    pool->second->RemoveItem(object);
}
