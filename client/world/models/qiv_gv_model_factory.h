// Characters, weapons and zombies as others see them: fetched ahead, then taken and given back.
#pragma once

#include <unordered_map>

#include "client/world/models/qiv_model_factory_base.h"

class QivGVModelObject;
class QivModelObject;
class QivObjectPool;
struct WEAPONINFO;

class QivGVModelFactory : public QivModelFactoryBase {
public:
    QivGVModelFactory();
    ~QivGVModelFactory() override;

    void Init() override;
    void DisposePool();

    void DownloadBaseController();
    void DownloadCharacterAsset(int characterItemID);
    void DownloadWeaponAssets(int weaponID, engine::Handler<> finishedFunc);
    void DownloadModelAsset(const std::string& key, int id, engine::Handler<> finishedFunc);
    void FinishDownZombies(const std::string& bundleName);

    engine::Ref<QivGVModelObject> GetCharacterGVModel(int characterItemID);
    engine::Ref<QivModelObject> GetModel(const std::string& key);
    engine::Ref<QivModelObject> GetWeaponObject(const WEAPONINFO& weaponInfo);  // none if it was not fetched

    void Remove3rdPlayer(const engine::Ref<QivGVModelObject>& model);
    void RemoveWeapon(const engine::Ref<QivGVModelObject>& model);
    void RemoveZombie(const engine::Ref<engine::SceneObject>& object, const std::string& bundleName);
    bool ReleaseGVModel(const std::string& key, const engine::Ref<QivModelObject>& model);

private:
    using Pools = std::unordered_map<std::string, std::unique_ptr<QivObjectPool>>;
    Pools pvWeaponPool, GvModelPool, ZombiePool;
};
