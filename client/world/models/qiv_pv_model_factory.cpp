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

constexpr const char* kFirstPerson = "PV";

}  // namespace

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
    const auto* character = GameData::CharacterOf(characterItemID);
    if (!character || character->PVModel.empty()) return;
    const auto arrived = [this, name = character->PVModel, characterItemID] {
        FinishedDownloadModel(name, characterItemID);
    };
    AddAssetDownLoadQueue(character->PVModel, {this, arrived});
}

void QivPVModelFactory::FinishedDownloadModel(const std::string& assetName, int itemID) {
    const ObjectRef asset = GetTemplate(assetName);
    if (!asset || pvModelPool.contains(assetName)) return;
    const ObjectRef arms = pvModelPool[assetName] = Copy(asset, ModelPoolRoot);
    SetObjectLayer(*arms, kFirstPerson);
    const auto model = GetOrAddModel(arms);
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
    const ObjectRef asset = GetTemplate(key);
    if (!asset) return;
    for (const auto& [part, hand] :
         {std::pair("weapon_root", ""), std::pair("weapon_root_L", "_l"), std::pair("weapon_root_R", "_r")}) {
        const ObjectRef root = asset->Child(part);
        auto& weapon = pvWeaponPool[key + hand];
        if (!root || weapon) continue;
        const ObjectRef copy = Copy(root, WeaponPoolRoot);
        SetObjectLayer(*copy, kFirstPerson);
        weapon = GetOrAddModel(copy);
        weapon->_itemID = itemID;
        weapon->AssetBundleFileName = key;
        copy->SetActive(false);
    }
}

QivModelFactoryBase::ObjectRef QivPVModelFactory::GetPVModel(const std::string& name) {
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
        AttachTo(&taken->Owner(), model->_WeaponParent);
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
    RemoveWeapon(model);
    model->Owner().SetParent(ModelPoolRoot);
    model->Owner().SetActive(false);
}

void QivPVModelFactory::RemoveWeapon(const Ref<QivPVModelObject>& model) {
    for (auto* weapon : {&model->_WeaponObj, &model->_DualWeaponObj}) {
        const auto held = std::exchange(*weapon, nullptr);
        if (!held) continue;
        AttachTo(&held->Owner(), WeaponPoolRoot);
        held->Owner().SetActive(false);
    }
}
