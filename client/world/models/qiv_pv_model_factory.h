// Arms and weapons as the player himself sees them. There is one of each.
#pragma once

#include "client/world/models/qiv_model_factory_base.h"

class QivModelObject;
class QivPVModelObject;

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
    bool ChangeWeapondDummy(const Ref<QivPVModelObject>& model, int weaponID);  // puts it in those arms
    void RemovePvModel(const Ref<QivPVModelObject>& model);                     // with its weapon

private:
    void RemoveWeapon(const Ref<QivPVModelObject>& model);
    void FinishedDownloadModel(const std::string& assetName, int itemID);
    void OnFinishedWeaponDownLoad(const std::string& assetName, int itemID);

    std::unordered_map<std::string, Ref<QivModelObject>> pvWeaponPool;  // by name in lower case
    std::unordered_map<std::string, ObjectRef> pvModelPool;
    Controller BaseController;
};
