#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/gv_model_anim_controller.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_gv_model_object.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "client/world/models/qiv_pv_model_object.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;

FIELDS(AnimationContainer, void, Clips, Moves)
REGISTER_COMPONENT(AnimationContainer)

namespace {

constexpr const char* kThirdPerson = "GVModel";
constexpr const char* kFirstPerson = "PV";

Ref<SceneObject> Root(const char* name) {
    const auto root = Create(name);
    Keep(root);
    return root;
}

const QivData::CharacterInfoTable::Info* CharacterOf(int itemID) {
    const auto* items = GameData::getItemInfoTable();
    const auto* item = items ? items->GetItem(itemID) : nullptr;
    const auto* characters = GameData::getCharacterInfotable();
    return item && characters ? characters->GetItem(item->LinkID) : nullptr;
}

// At the parent's own place, in its direction.
void Hang(const Ref<SceneObject>& object, const Ref<SceneObject>& parent, float scale = 1) {
    object->SetParent(parent, false);
    object->SetLocal({{0, 0, 0}, {1, 0, 0, 0}, glm::vec3(scale)});
}

Ref<QivModelObject> ModelOf(const Ref<SceneObject>& object) {
    const auto model = object->Get<QivModelObject>();
    return model ? model : object->Add<QivModelObject>();
}

}  // namespace

// ---- clips ----

std::shared_ptr<OverrideController> AnimationContainer::Over(
    const std::shared_ptr<AnimationController>& base) const {
    auto controller = std::make_shared<OverrideController>(base);
    auto pairs = controller->Overrides();
    for (auto& pair : pairs)
        for (const ClipList& clips : {Moves ? Moves->clips : ClipList(), Clips})
            for (const auto& clip : clips)
                if (clip && EqualIgnoringCase(clip->name, pair.base->name)) pair.other = clip;
    controller->SetOverrides(pairs);
    return controller;
}

// ---- what both share ----

void QivModelFactoryBase::AddAssetDownLoadQueue(const std::string& name, Handler<> completion) {
    Define::QivDataLoader()->LoadResourceBundle(name, std::move(completion), 256);
}

QivModelFactoryBase::Thing QivModelFactoryBase::GetTemplate(const std::string& name) {
    auto& known = _templates[name];
    if (!known) known = Define::QivDataLoader()->GetAsset<Template>(name);
    return known ? known->root.get() : nullptr;
}

void QivModelFactoryBase::DownloadAnimations(const std::string& name, Handler<> completion) {
    if (name.empty() || Animations(name)) return;
    const auto arrived = [this, name, completion] {
        if (const Thing asset = GetTemplate(name)) animContainer[name] = asset->Get<AnimationContainer>();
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

// ---- third person: fetching ----

void QivGVModelFactory::Init() {
    WeaponPoolRoot = Root("GvWeaponPoolRoot");
    ModelPoolRoot = Root("GvModelPoolRoot");
}

void QivGVModelFactory::DisposePool() {
    for (Pools* pools : {&GvModelPool, &pvWeaponPool, &ZombiePool}) pools->clear();
    DisposeAssets();
}

void QivGVModelFactory::DownloadBaseController() {
    for (const auto& [type, name] :
         {std::pair(GV_Woman, "gv_woman_basecontroller"), std::pair(GV_Man, "gv_man_basecontroller")}) {
        const auto arrived = [this, type, name] {
            if (auto base = Define::QivDataLoader()->GetAsset<AnimationController>(name))
                GV_BaseController_Simple[type] = base;
        };
        AddAssetDownLoadQueue(name, {this, arrived});
    }
}

void QivGVModelFactory::DownloadModelAsset(const std::string& key, int id, Handler<> finishedFunc) {
    if (key.empty() || GvModelPool.contains(key)) return;
    const auto arrived = [this, key, id, finishedFunc] {
        FinishedDownloadModel(key, id);
        finishedFunc();
    };
    AddAssetDownLoadQueue(key, {this, arrived});
}

void QivGVModelFactory::FinishedDownloadModel(const std::string& assetName, int itemID) {
    const Thing asset = GetTemplate(assetName);
    if (!asset || GvModelPool.contains(assetName)) return;
    const auto model = asset->Get<QivModelObject>();
    if (!model) return QivLog::LogError(" qivModelObject is null " + assetName);
    model->_itemID = itemID;  // the copies take it over
    model->AssetBundleFileName = assetName;
    auto& pool = GvModelPool[assetName] = std::make_unique<QivObjectPool>();
    pool->Create(asset, 1, ModelPoolRoot);
}

void QivGVModelFactory::DownloadCharacterAsset(int characterItemID, Handler<> finishedFunc) {
    if (const auto* character = CharacterOf(characterItemID))
        DownloadModelAsset(character->GVModel, characterItemID, std::move(finishedFunc));
}

void QivGVModelFactory::DownloadWeaponAssets(int weaponID, Handler<> finishedFunc) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon) return;
    DownloadAnimations(weapon->_GVManAnimController, finishedFunc);
    DownloadAnimations(weapon->_GVWomanAnimController, finishedFunc);
    for (const auto& name :
         {weapon->_GVWeaponModel, weapon->bPairWeapon ? weapon->_GVDualWeaponModel : std::string()}) {
        if (name.empty() || pvWeaponPool.contains(name)) continue;
        const auto arrived = [this, name, finishedFunc] {
            OnFinishedWeaponDownload(name);
            finishedFunc();
        };
        AddAssetDownLoadQueue(name, {this, arrived});
    }
}

// The weapon lies a step below its asset's top.
void QivGVModelFactory::OnFinishedWeaponDownload(const std::string& assetName) {
    const Thing asset = GetTemplate(assetName);
    if (!asset || pvWeaponPool.contains(assetName)) return;
    Thing root;
    for (const char* name : {"b_weapon_root", "weapon_root", "Dummy01", "dummy01"})
        if (!root) root = asset->Child(name);
    if (!root) root = asset->ChildCount() ? asset->Child(0) : asset;
    root->name = assetName;
    auto& pool = pvWeaponPool[assetName] = std::make_unique<QivObjectPool>();
    pool->Create(root, 1, WeaponPoolRoot);
}

bool QivGVModelFactory::IsCompleteLoadingWeaponAssets(int weaponID) const {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    return weapon && Animations(weapon->_GVManAnimController) && Animations(weapon->_GVWomanAnimController) &&
           pvWeaponPool.contains(weapon->_GVWeaponModel) &&
           (!weapon->bPairWeapon || pvWeaponPool.contains(weapon->_GVDualWeaponModel));
}

void QivGVModelFactory::DownloadZombie(const std::string& bundleName) {
    if (!ZombiePool.contains(bundleName))
        AddAssetDownLoadQueue(bundleName, {this, [this, bundleName] { FinishDownZombies(bundleName); }});
}

void QivGVModelFactory::FinishDownZombies(const std::string& bundleName) {
    const Thing asset = GetTemplate(bundleName);
    if (!asset || ZombiePool.contains(bundleName)) return;
    auto& pool = ZombiePool[bundleName] = std::make_unique<QivObjectPool>();
    pool->Create(asset, 1, ModelPoolRoot);
}

// ---- third person: taking and giving back ----

QivModelFactoryBase::Thing QivGVModelFactory::Take(Pools& pools, const std::string& key,
                                                   const Thing& parent) {
    const auto pool = pools.find(key);
    const auto* item = pool == pools.end() ? nullptr : pool->second->NewItem(parent);
    if (!item) return nullptr;
    SetObjectLayer(*item->_gameobject, kThirdPerson);
    return item->_gameobject;
}

Ref<QivModelObject> QivGVModelFactory::GetModel(const std::string& key) {
    const Thing object = Take(GvModelPool, key, ModelPoolRoot);
    if (!object) return nullptr;
    object->SetActive(true);
    object->SetLocalScale(glm::vec3(1));
    return object->Get<QivModelObject>();
}

Ref<QivGVModelObject> QivGVModelFactory::GetCharacterGVModel(int characterItemID) {
    const auto* character = CharacterOf(characterItemID);
    const auto model =
        character ? dynamic_cast<QivGVModelObject*>(GetModel(character->GVModel).Get()) : nullptr;
    if (model) model->_itemID = characterItemID;  // several items can look the same
    return model;
}

Ref<QivModelObject> QivGVModelFactory::TakeWeapon(const std::string& key) {
    const Thing object = Take(pvWeaponPool, key, WeaponPoolRoot);
    return object ? ModelOf(object) : nullptr;
}

Ref<QivModelObject> QivGVModelFactory::GetWeaponObject(const WEAPONINFO& weaponInfo) {
    return TakeWeapon(weaponInfo._GVWeaponModel);
}

QivModelFactoryBase::Thing QivGVModelFactory::CreateAndGetZombie(const std::string& bundleName) {
    FinishDownZombies(bundleName);
    return Take(ZombiePool, bundleName, ModelPoolRoot);
}

int QivGVModelFactory::ChangeWeapondDummy(const Ref<QivGVModelObject>& model, int weaponID) {
    constexpr int kAttached = 1, kNoModel = 0, kNoWeapon = -1, kNotReady = -2;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon) return kNoWeapon;
    const auto* character = CharacterOf(model->_itemID);
    const bool isMan = character && character->Gender == "man";
    const std::string& clips = isMan ? weapon->_GVManAnimController : weapon->_GVWomanAnimController;
    const Controller controller = Override(Format("{0}_{1}", weaponID, clips), clips,
                                           GV_BaseController_Simple[isMan ? GV_Man : GV_Woman]);
    if (!controller || !model->GetAnimator()) return kNotReady;
    model->_lookAtOffset =
        weapon->nWeaponClass == WEAPON_CLASS_PISTOL ? glm::vec3(0, 5.2f, 0.5f) : glm::vec3(0, 4.1f, 0);

    // A new controller begins anew, but the player goes on with what he does.
    Animator& animator = *model->GetAnimator();
    std::vector<std::pair<StateMachine::Parameter, float>> values;
    for (const auto& parameter : animator.Parameters())
        values.emplace_back(parameter, animator.GetFloat(parameter.name));
    model->SetAnimatorController(controller);
    for (const auto& [parameter, value] : values)
        if (parameter.type != StateMachine::Parameter::Type::Trigger)
            animator.SetFloat(parameter.name, value);

    RemoveWeapon(model);
    GVModelAnimController::PlayAnim(*model, GVAnimType::Select, animator.speed);
    const auto hold = [](const Ref<QivModelObject>& taken, const Thing& hand, float scale) {
        if (!taken) return;
        taken->Owner().SetActive(true);
        Hang(&taken->Owner(), hand, scale);
    };
    model->weaponObj = GetWeaponObject(*weapon);
    model->_weaponName = weapon->_GVWeaponModel;
    hold(model->weaponObj, model->_RightWeaponPoint, weapon->_GVModelScale);
    if (!weapon->bPairWeapon || !model->weaponObj) return model->weaponObj ? kAttached : kNoModel;
    model->_DualWeaponObj = TakeWeapon(weapon->_GVDualWeaponModel);
    model->_DualWeaponName = weapon->_GVDualWeaponModel;
    hold(model->_DualWeaponObj, model->_LeftWeaponPoint, 1);
    return model->_DualWeaponObj ? kAttached : kNoModel;
}

void QivGVModelFactory::RemoveWeapon(const std::string& poolName, const Ref<QivModelObject>& weapon) {
    if (!weapon) return;
    weapon->ModelClear();
    weapon->Show();  // its next holder may be seen
    const Thing object = &weapon->Owner();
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

bool QivGVModelFactory::ReleaseGVModel(const std::string& key, const Ref<QivModelObject>& model) {
    const auto pool = GvModelPool.find(key);
    if (pool == GvModelPool.end() || !model) return false;
    model->Owner().SetParent(ModelPoolRoot);
    model->Owner().SetActive(false);
    pool->second->RemoveItem(&model->Owner());
    return true;
}

void QivGVModelFactory::RemoveZombie(const Thing& object, const std::string& bundleName) {
    const auto pool = ZombiePool.find(bundleName);
    if (pool == ZombiePool.end() || !object) return;
    object->SetActive(false);
    object->SetParent(ModelPoolRoot);
    pool->second->RemoveItem(object);
}

// ---- first person ----

void QivPVModelFactory::Init() {
    WeaponPoolRoot = Root("PvWeaponPoolRoot");
    ModelPoolRoot = Root("PvModelPoolRoot");
}

void QivPVModelFactory::DisposePool() {
    for (const auto& [name, weapon] : pvWeaponPool)
        if (weapon) Destroy(&weapon->Owner());
    for (const auto& [name, arms] : pvModelPool)
        if (arms) Destroy(arms);
    pvWeaponPool.clear();
    pvModelPool.clear();
    DisposeAssets();
}

void QivPVModelFactory::DownloadBaseController() {
    BaseController = nullptr;
    const auto arrived = [this] {
        BaseController = Define::QivDataLoader()->GetAsset<AnimationController>("pv_basecontroller");
    };
    AddAssetDownLoadQueue("pv_basecontroller", {this, arrived});
}

void QivPVModelFactory::DownloadCharacterAsset(int characterItemID) {
    const auto* character = CharacterOf(characterItemID);
    if (!character || character->PVModel.empty()) return;
    const auto arrived = [this, name = character->PVModel, characterItemID] {
        FinishedDownloadModel(name, characterItemID);
    };
    AddAssetDownLoadQueue(character->PVModel, {this, arrived});
}

void QivPVModelFactory::FinishedDownloadModel(const std::string& assetName, int itemID) {
    const Thing asset = GetTemplate(assetName);
    if (!asset || pvModelPool.contains(assetName)) return;
    const Thing arms = pvModelPool[assetName] = Copy(asset, ModelPoolRoot);
    SetObjectLayer(*arms, kFirstPerson);
    const auto model = ModelOf(arms);
    model->_itemID = itemID;
    model->AssetBundleFileName = assetName;
    arms->SetActive(false);
}

void QivPVModelFactory::DownloadWeaponAssets(int weaponID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon) return;
    DownloadAnimations(weapon->_PVManAnimController, {});
    for (const auto& name :
         {weapon->_PVWeaponModel, weapon->bPairWeapon ? weapon->_PVDualWeaponModel : std::string()}) {
        if (name.empty() || pvWeaponPool.contains(name)) continue;
        const auto arrived = [this, name, weaponID] { OnFinishedWeaponDownLoad(name, weaponID); };
        AddAssetDownLoadQueue(name, {this, arrived});
    }
}

void QivPVModelFactory::OnFinishedWeaponDownLoad(const std::string& assetName, int itemID) {
    const std::string key = ToLower(assetName);
    const Thing asset = GetTemplate(key);
    if (!asset) return;
    for (const auto& [part, hand] :
         {std::pair("weapon_root", ""), std::pair("weapon_root_L", "_l"), std::pair("weapon_root_R", "_r")}) {
        const Thing root = asset->Child(part);
        auto& weapon = pvWeaponPool[key + hand];
        if (!root || weapon) continue;
        const Thing copy = Copy(root, WeaponPoolRoot);
        SetObjectLayer(*copy, kFirstPerson);
        weapon = ModelOf(copy);
        weapon->_itemID = itemID;
        weapon->AssetBundleFileName = key;
        copy->SetActive(false);
    }
}

QivModelFactoryBase::Thing QivPVModelFactory::GetPVModel(const std::string& name) {
    const auto found = pvModelPool.find(name);
    if (found != pvModelPool.end()) return found->second;
    QivLog::LogError("GetPVModel is null / _characterID : " + name);
    return nullptr;
}

Ref<QivModelObject> QivPVModelFactory::GetWeaponObject(const std::string& model, WeaponHandType hand) {
    static constexpr const char* kHands[] = {"", "_l", "_r"};
    const auto found = pvWeaponPool.find(ToLower(model) + kHands[hand]);
    if (found == pvWeaponPool.end() || !found->second) return nullptr;
    found->second->Owner().SetActive(true);
    return found->second;
}

bool QivPVModelFactory::ChangeWeapondDummy(const Ref<QivPVModelObject>& model, int weaponID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon || !model) return false;
    const std::string& clips = weapon->_PVManAnimController;
    const Controller controller = Override(clips, clips, BaseController);
    if (!controller) return false;
    model->SetAnimatorController(controller);
    if (model->GetAnimator()) model->GetAnimator()->animateUnseen = true;
    RemoveWeapon(model);
    const auto hold = [&](WeaponHandType hand) {
        const auto taken = GetWeaponObject(weapon->_PVWeaponModel, hand);
        if (!taken) return taken;
        Hang(&taken->Owner(), model->_WeaponParent);
        taken->RebindAnimator();
        return taken;
    };
    const bool isPair = weapon->bPairWeapon;
    model->_WeaponObj = hold(isPair ? WeaponHandType_Dual_Right : WeaponHandType_Base);
    model->_DualWeaponObj = isPair ? hold(WeaponHandType_Dual_Left) : nullptr;
    model->RebindAnimator();
    return true;
}

void QivPVModelFactory::RemovePvModel(const Ref<QivPVModelObject>& model) {
    model->Owner().SetParent(ModelPoolRoot);
    model->Owner().SetActive(false);
}

void QivPVModelFactory::RemoveWeapon(const Ref<QivPVModelObject>& model) {
    for (auto* weapon : {&model->_WeaponObj, &model->_DualWeaponObj}) {
        const auto held = std::exchange(*weapon, nullptr);
        if (!held) continue;
        Hang(&held->Owner(), WeaponPoolRoot);
        held->Owner().SetActive(false);
    }
}

// ---- states of a figure ----

void GVModelAnimController::PlayAnim(QivGVModelObject& model, GVAnimType kind, float speed) {
    struct Row {
        GVAnimType kind;
        const char* state;
        int layer;  // 0 the whole body, 1 the upper one
    };
    using enum GVAnimType;
    static constexpr Row kRows[] = {
        {Default, "Stand Move BlendTree", 0},
        {Select, "Upper.swap", 1},
        {Idle, "Upper.idle", 1},
        {Fire, "Upper.zoom_fire", 1},
        {ZoomFire, "Upper.zoom_fire", 1},
        {Zoom, "Upper.idle", 1},
        {Reload, "Upper.reload", 1},
        {Dash, "front_dash", 0},
        {AttackA, "Upper.fire", 1},
        {AttackB, "Upper.fire00", 1},
        {AttackC, "Upper.charge", 1},
        {Charge, "Upper.idletocharge", 1},
        {JumpStart, "jump", 0},
        {LeftTurn, "left_turn", 0},
        {RightTurn, "right_turn", 0},
        {LadderUp, "up_ladder", 0},
        {LadderDown, "down_Ladder", 0},
        {DieFrontBody, "GV_Death.Death_Stand_Body_Front", 0},
        {DieFrontHead, "GV_Death.Death_stand_Head_Front", 0},
        {DieFrontCrouch, "GV_Death.Death_Crouch_Head_Front", 0},
        {DamageBack, "Upper.GV_Hit.Hit_Body_Back", 1},
        {DamageFront, "Upper.GV_Hit.Hit_Body_Front", 1},
        {DamageLeft, "Upper.GV_Hit.Hit_Body_Left", 1},
        {DamageRight, "Upper.GV_Hit.Hit_Body_Right", 1},
        {Custom_A, "Upper.Custom_A", 1},
    };
    if (model.GetAnimator()) model.GetAnimator()->speed = speed;
    const auto* row = std::ranges::find(kRows, kind, &Row::kind);
    if (row != std::end(kRows)) model.PlayAnimState(row->state, row->layer);
}
