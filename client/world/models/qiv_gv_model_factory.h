// Provides the third-person models of characters, weapons and zombies. Their assets are loaded before a
// match. During the match, models are taken from pools and returned to them.
#pragma once

#include <array>

#include "client/core/qiv_object_pool.h"
#include "client/world/models/qiv_model_factory_base.h"

class QivGVModelObject;
class QivModelObject;
struct WEAPONINFO;

class QivGVModelFactory : public QivModelFactoryBase {
public:
    template <class T>
    using Ref = engine::Ref<T>;

    void Init() override;
    void DisposePool();

    // ---- loading assets ----

    void DownloadBaseController();
    void DownloadCharacterAsset(int characterItemID, engine::Handler<> finishedFunc = {});
    void DownloadModelAsset(const std::string& key, int id, engine::Handler<> finishedFunc);
    // `finishedFunc` is called after each asset that had to be loaded.
    void DownloadWeaponAssets(int weaponID, engine::Handler<> finishedFunc);
    bool IsCompleteLoadingWeaponAssets(int weaponID) const;
    void DownloadZombie(const std::string& bundleName);
    void FinishDownZombies(const std::string& bundleName);

    // ---- taking models from the pools; null if the assets aren't loaded ----

    Ref<QivGVModelObject> GetCharacterGVModel(int characterItemID);
    Ref<QivModelObject> GetModel(const std::string& key);
    Ref<QivModelObject> GetWeaponObject(const WEAPONINFO& weaponInfo);
    ObjectRef CreateAndGetZombie(const std::string& bundleName);

    // Puts a weapon into a character's hands. Returns 1 if that worked, 0 if the weapon has no model, and a
    // negative number if its assets have to be loaded first.
    int ChangeWeapondDummy(const Ref<QivGVModelObject>& model, int weaponID);

    // ---- returning models to the pools ----

    void Remove3rdPlayer(const Ref<QivGVModelObject>& model);
    void RemoveWeapon(const Ref<QivGVModelObject>& model);
    void RemoveWeapon(const std::string& poolName, const Ref<QivModelObject>& weapon);
    void RemoveZombie(const ObjectRef& object, const std::string& bundleName);
    bool ReleaseGVModel(const std::string& key, const Ref<QivModelObject>& model);

private:
    enum GVBaseType : int { GV_Man, GV_Woman, MAX };  // characters with different animations
    using Pools = std::unordered_map<std::string, std::unique_ptr<QivObjectPool>>;

    void FinishedDownloadModel(const std::string& assetName, int itemID);
    void DownloadWeaponModel(const std::string& modelName, const engine::Handler<>& onLoaded);
    void OnFinishedWeaponDownload(const std::string& assetName);
    void CreateWeaponPool(const std::string& assetName, const ObjectRef& asset);
    static ObjectRef FindWeaponRoot(const ObjectRef& asset);
    static void PrepareAnimations(QivGVModelObject& model, const WEAPONINFO& weapon,
                                  const Controller& animations);
    int ReplaceWeapon(const Ref<QivGVModelObject>& character, int weaponID);
    bool PutWeaponIntoHands(QivGVModelObject& character, const WEAPONINFO& weapon);
    ObjectRef TakeFromPool(Pools& pools, const std::string& key, const ObjectRef& parent);
    Ref<QivModelObject> TakeWeapon(const std::string& key);
    Controller GetWeaponController(const QivGVModelObject& model, int weaponID, const WEAPONINFO& weapon);
    Ref<QivModelObject> AttachWeaponModel(const std::string& weaponModel, const ObjectRef& hand, float scale);

    // Pools by asset name. All of them contain third-person models, also pvWeaponPool in spite of its name.
    Pools pvWeaponPool, GvModelPool, ZombiePool;
    std::array<Controller, MAX> GV_BaseController_Simple;  // by GVBaseType
};
