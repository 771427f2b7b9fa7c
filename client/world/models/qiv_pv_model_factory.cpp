#include "client/world/models/qiv_pv_model_factory.h"

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_pv_model_object.h"
#include "engine/core/text.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr const char* kFirstPersonLayer = "PV";
constexpr const char* kControllerName = "pv_basecontroller";

// Suffixes of names in the pool. The asset of a pair of weapons contains an object for each hand.
constexpr const char* kLeftHandSuffix = "_l";
constexpr const char* kRightHandSuffix = "_r";

// The objects that an asset can contain: either one weapon, or a pair.
constexpr struct {
    const char* objectName;
    const char* suffix;
} kWeaponObjects[] = {
    {"weapon_root", ""}, {"weapon_root_L", kLeftHandSuffix}, {"weapon_root_R", kRightHandSuffix}};

}  // namespace

void QivPVModelFactory::Init() {
    WeaponPoolRoot = CreatePoolRoot("PvWeaponPoolRoot");
    ModelPoolRoot = CreatePoolRoot("PvModelPoolRoot");
}

// Destroys all arms and weapons at the end of a match.
void QivPVModelFactory::DisposePool() {
    for (const auto& [name, weapon] : pvWeaponPool)
        if (weapon) Destroy(&weapon->Owner());
    for (const auto& [name, arms] : pvModelPool)
        if (arms) Destroy(arms);
    pvWeaponPool.clear();
    pvModelPool.clear();
    DisposeAssets();
}

// Loads the basic animations of the arms. Each weapon replaces some of their clips with its own.
void QivPVModelFactory::DownloadBaseController() {
    BaseController = nullptr;
    const auto onLoaded = [this] {
        BaseController = Define::QivDataLoader()->GetAsset<AnimationController>(kControllerName);
    };
    AddAssetDownLoadQueue(kControllerName, {this, onLoaded});
}

// Loads the arms of a character.
void QivPVModelFactory::DownloadCharacterAsset(int characterItemID) {
    const auto* character = GameData::FindCharacter(characterItemID);
    if (!character || character->PVModel.empty()) return;
    const auto onLoaded = [this, name = character->PVModel, characterItemID] {
        FinishedDownloadModel(name, characterItemID);
    };
    AddAssetDownLoadQueue(character->PVModel, {this, onLoaded});
}

// Creates the arms from their loaded asset, hidden until they are needed.
void QivPVModelFactory::FinishedDownloadModel(const std::string& assetName, int itemID) {
    const ObjectRef asset = GetTemplate(assetName);
    if (!asset || pvModelPool.contains(assetName)) return;
    const ObjectRef arms = pvModelPool[assetName] = Copy(asset, ModelPoolRoot);
    SetObjectLayer(*arms, kFirstPersonLayer);
    const auto model = GetOrAddModel(arms);
    model->_itemID = itemID;
    model->AssetBundleFileName = assetName;
    arms->SetActive(false);
}

// Loads the models and animations of a weapon.
void QivPVModelFactory::DownloadWeaponAssets(int weaponID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon) return;
    DownloadAnimations(weapon->_PVManAnimController, {});
    for (const auto& name :
         {weapon->_PVWeaponModel, weapon->bPairWeapon ? weapon->_PVDualWeaponModel : std::string()}) {
        if (name.empty() || pvWeaponPool.contains(name)) continue;
        const auto onLoaded = [this, name, weaponID] { OnFinishedWeaponDownLoad(name, weaponID); };
        AddAssetDownLoadQueue(name, {this, onLoaded});
    }
}

// Creates the objects of a weapon: one, or one for each hand if the weapon is a pair. Objects that the asset
// doesn't contain are stored as null.
void QivPVModelFactory::OnFinishedWeaponDownLoad(const std::string& assetName, int itemID) {
    const std::string key = ToLower(assetName);
    const ObjectRef asset = GetTemplate(key);
    if (!asset) return;
    for (const auto& [objectName, suffix] : kWeaponObjects) {
        const ObjectRef weaponTemplate = asset->Child(objectName);
        auto& weapon = pvWeaponPool[key + suffix];
        if (weaponTemplate && !weapon) weapon = CreateWeapon(weaponTemplate, key, itemID);
    }
}

// Creates a weapon, hidden until the player takes it into his hands.
Ref<QivModelObject> QivPVModelFactory::CreateWeapon(const ObjectRef& weaponTemplate,
                                                    const std::string& assetName, int itemID) {
    const ObjectRef object = Copy(weaponTemplate, WeaponPoolRoot);
    SetObjectLayer(*object, kFirstPersonLayer);
    const auto weapon = GetOrAddModel(object);
    weapon->_itemID = itemID;
    weapon->AssetBundleFileName = assetName;
    object->SetActive(false);
    return weapon;
}

QivModelFactoryBase::ObjectRef QivPVModelFactory::GetPVModel(const std::string& name) {
    const auto found = pvModelPool.find(name);
    if (found != pvModelPool.end()) return found->second;
    QivLog::LogError("GetPVModel is null / _characterID : " + name);
    return nullptr;
}

// Shows a weapon's object and returns it. If the weapon is a pair, `hand` selects the object. Returns null if
// the weapon isn't loaded.
Ref<QivModelObject> QivPVModelFactory::GetWeaponObject(const std::string& model, WeaponHandType hand) {
    // Indexed by WeaponHandType.
    static constexpr const char* kSuffixes[] = {"", kLeftHandSuffix, kRightHandSuffix};
    const auto found = pvWeaponPool.find(ToLower(model) + kSuffixes[hand]);
    if (found == pvWeaponPool.end() || !found->second) return nullptr;
    found->second->Owner().SetActive(true);
    return found->second;
}

bool QivPVModelFactory::ChangeWeapondDummy(const Ref<QivPVModelObject>& model, int weaponID) {
    return ReplaceWeapon(model, weaponID);
}

// The animations of the first-person arms with this weapon, for men and women. Null if they aren't loaded.
QivModelFactoryBase::Controller QivPVModelFactory::FirstPersonAnimations(const WEAPONINFO& weapon) {
    const Controller& animationsOfAllWeapons = BaseController;
    const std::string& weaponClips = weapon._PVManAnimController;
    // The name of the clips is enough as cache key, because all weapons share the base controller.
    const std::string& cacheKey = weaponClips;
    return GetControllerWithClips(cacheKey, weaponClips, animationsOfAllWeapons);
}

// The arms also move while no camera shows them, so that they are in the right pose when they appear.
void QivPVModelFactory::SetAnimations(QivPVModelObject& arms, const Controller& animations) {
    arms.SetAnimatorController(animations);
    if (arms.GetAnimator()) arms.GetAnimator()->animateWhenInvisible = true;
}

// Puts a weapon into the first-person arms, in place of the last one, and plays the weapon's animations from
// then on. Returns false if the weapon isn't loaded.
bool QivPVModelFactory::ReplaceWeapon(const Ref<QivPVModelObject>& arms, int weaponID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (!weapon || !arms) return false;
    const Controller animations = FirstPersonAnimations(*weapon);
    if (!animations) return false;
    SetAnimations(*arms, animations);
    RemoveWeapon(arms);
    const std::string& weaponModel = weapon->_PVWeaponModel;
    EquipWeapon(*arms, weaponModel, /*isPair=*/weapon->bPairWeapon);
    arms->RebindAnimator();  // makes the animations move the new weapon, too
    return true;
}

// Puts a weapon into the right hand. If the weapon is a pair, the second one goes into the left hand.
void QivPVModelFactory::EquipWeapon(QivPVModelObject& arms, const std::string& weaponModel, bool isPair) {
    if (isPair) {
        arms._WeaponObj = AttachWeapon(arms, weaponModel, WeaponHandType_Dual_Right);
        arms._DualWeaponObj = AttachWeapon(arms, weaponModel, WeaponHandType_Dual_Left);
    } else {
        arms._WeaponObj = AttachWeapon(arms, weaponModel, WeaponHandType_Base);
        arms._DualWeaponObj = nullptr;
    }
}

// Returns null if the weapon isn't loaded.
Ref<QivModelObject> QivPVModelFactory::AttachWeapon(const QivPVModelObject& arms,
                                                    const std::string& weaponModel, WeaponHandType hand) {
    const auto weapon = GetWeaponObject(weaponModel, hand);
    if (!weapon) return nullptr;
    AttachTo(&weapon->Owner(), arms._WeaponParent);
    weapon->RebindAnimator();
    return weapon;
}

void QivPVModelFactory::RemovePvModel(const Ref<QivPVModelObject>& model) {
    RemoveWeapon(model);
    model->Owner().SetParent(ModelPoolRoot);
    model->Owner().SetActive(false);
}

// Takes the weapons out of the hands and hides them.
void QivPVModelFactory::RemoveWeapon(const Ref<QivPVModelObject>& model) {
    const Ref<QivModelObject> weapons[] = {model->_WeaponObj, model->_DualWeaponObj};
    model->_WeaponObj = model->_DualWeaponObj = nullptr;
    for (const auto& weapon : weapons) {
        if (!weapon) continue;
        AttachTo(&weapon->Owner(), WeaponPoolRoot);
        weapon->Owner().SetActive(false);
    }
}
