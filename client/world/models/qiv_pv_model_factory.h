// Provides the arms and weapons of the local player's first-person view. There is one object for each model,
// because only one player uses them.
#pragma once

#include "client/world/models/qiv_model_factory_base.h"

class QivModelObject;
class QivPVModelObject;
struct WEAPONINFO;

class QivPVModelFactory : public QivModelFactoryBase {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    enum WeaponHandType : int { WeaponHandType_Base, WeaponHandType_Dual_Left, WeaponHandType_Dual_Right };

    void Init() override;
    void DisposePool();

    void DownloadBaseController();
    void DownloadCharacterAsset(int characterItemID);
    void DownloadWeaponAssets(int weaponID);

    ObjectRef GetPVModel(const std::string& name);
    Ref<QivModelObject> GetWeaponObject(const std::string& model, WeaponHandType hand);
    bool ChangeWeapondDummy(const Ref<QivPVModelObject>& model, int weaponID);
    void RemovePvModel(const Ref<QivPVModelObject>& model);  // returns the arms and their weapon to the pools

private:
    Ref<QivModelObject> AttachWeapon(const QivPVModelObject& arms, const std::string& weaponModel,
                                     WeaponHandType hand);
    void RemoveWeapon(const Ref<QivPVModelObject>& model);
    void FinishedDownloadModel(const std::string& assetName, int itemID);
    void OnFinishedWeaponDownLoad(const std::string& assetName, int itemID);
    Ref<QivModelObject> CreateWeapon(const ObjectRef& weaponTemplate, const std::string& assetName,
                                     int itemID);
    bool ReplaceWeapon(const Ref<QivPVModelObject>& arms, int weaponID);
    Controller FirstPersonAnimations(const WEAPONINFO& weapon);
    static void SetAnimations(QivPVModelObject& arms, const Controller& animations);
    void EquipWeapon(QivPVModelObject& arms, const std::string& weaponModel, bool isPair);

    // The keys are asset names in lower case, with a suffix for weapons that have an object for each hand.
    std::unordered_map<std::string, Ref<QivModelObject>> pvWeaponPool;
    std::unordered_map<std::string, ObjectRef> pvModelPool;
    Controller BaseController;
};
