// Arms and weapons as the player itself sees them.
#pragma once

#include <unordered_map>

#include "client/world/models/qiv_model_factory_base.h"

class QivModelObject;
class QivPVModelObject;

class QivPVModelFactory : public QivModelFactoryBase {
public:
    enum WeaponHandType : int { WeaponHandType_Base, WeaponHandType_Dual_Left, WeaponHandType_Dual_Right };

    void Init() override;
    void DisposePool();

    void DownloadBaseController();
    void DownloadCharacterAsset(int characterItemID);
    void DownloadWeaponAssets(int weaponID);

    engine::Ref<engine::SceneObject> GetPVModel(const std::string& name);
    engine::Ref<QivModelObject> GetWeaponObject(const std::string& model, WeaponHandType hand);
    void RemovePvModel(const engine::Ref<QivPVModelObject>& model);
    void RemoveWeapon(const engine::Ref<QivPVModelObject>& model);
    void ResetAnimator(const engine::Ref<QivPVModelObject>& model, const std::string& controller);

private:
    std::unordered_map<std::string, engine::Ref<QivModelObject>> pvWeaponPool;
    std::unordered_map<std::string, engine::Ref<engine::SceneObject>> pvModelPool;
};
