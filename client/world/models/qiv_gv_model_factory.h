// Characters, weapons and zombies as others see them: fetched ahead, then taken and given back.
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

    // ---- fetching ----

    void DownloadBaseController();
    void DownloadCharacterAsset(int characterItemID, engine::Handler<> finishedFunc = {});
    void DownloadModelAsset(const std::string& key, int id, engine::Handler<> finishedFunc);
    void DownloadWeaponAssets(int weaponID, engine::Handler<> finishedFunc);  // called for each piece
    bool IsCompleteLoadingWeaponAssets(int weaponID) const;
    void DownloadZombie(const std::string& bundleName);
    void FinishDownZombies(const std::string& bundleName);

    // ---- taking; none if it was not fetched ----

    Ref<QivGVModelObject> GetCharacterGVModel(int characterItemID);
    Ref<QivModelObject> GetModel(const std::string& key);
    Ref<QivModelObject> GetWeaponObject(const WEAPONINFO& weaponInfo);
    ObjectRef CreateAndGetZombie(const std::string& bundleName);

    // Puts a weapon in a figure's hands. 1: done; 0: its model is missing; below: it has to be fetched first.
    int ChangeWeapondDummy(const Ref<QivGVModelObject>& model, int weaponID);

    // ---- giving back ----

    void Remove3rdPlayer(const Ref<QivGVModelObject>& model);
    void RemoveWeapon(const Ref<QivGVModelObject>& model);
    void RemoveWeapon(const std::string& poolName, const Ref<QivModelObject>& weapon);
    void RemoveZombie(const ObjectRef& object, const std::string& bundleName);
    bool ReleaseGVModel(const std::string& key, const Ref<QivModelObject>& model);

private:
    enum GVBaseType : int { GV_Man, GV_Woman, MAX };
    using Pools = std::unordered_map<std::string, std::unique_ptr<QivObjectPool>>;

    void FinishedDownloadModel(const std::string& assetName, int itemID);
    void OnFinishedWeaponDownload(const std::string& assetName);
    ObjectRef TakeFromPool(Pools& pools, const std::string& key, const ObjectRef& parent);
    Ref<QivModelObject> TakeWeapon(const std::string& key);

    Pools pvWeaponPool, GvModelPool, ZombiePool;
    std::array<Controller, MAX> GV_BaseController_Simple;
};
