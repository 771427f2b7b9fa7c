#include "client/lobby/lobby_character_viewr.h"

#include <sstream>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_gv_model_object.h"
#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;

FIELDS(LobbyCharacterViewr, void, DragObject, ModelPos)
REGISTER_COMPONENT(LobbyCharacterViewr)

void LobbyCharacterViewr::OnCreated() {
    if (DragObject) DragObject->Dele = {this, &LobbyCharacterViewr::Rotate};
}

void LobbyCharacterViewr::OnDestroyed() { ReleaseModel(); }

void LobbyCharacterViewr::ReleaseModel() {
    if (characterObj) characterObj->SetLookIKActive(true);
    Define::QivGVModelFactory().Remove3rdPlayer(std::exchange(characterObj, nullptr));
}

void LobbyCharacterViewr::Rotate(float velocity) {
    if (characterObj) ModelPos->SetRotation(AxisAngle({0, 1, 0}, -velocity) * ModelPos->Global().rotation);
}

void LobbyCharacterViewr::SetLobbymain(const glm::vec3& position) {
    ModelPos->SetLocalPosition(position);
    PreviewCostume(0);
    const ItemManager& mine = ItemManager::Instance();
    if (const auto weapon = mine.GetEquipFirstWeapon()) Show(mine.currentCharactorID(), weapon->itemID);
}

// It takes the place of what is worn there.
void LobbyCharacterViewr::PreviewCostume(int costumeItemID) {
    const auto* tried = GameData::CostumeOf(costumeItemID);
    costumes.clear();
    for (const auto slot : {eEquipSlot::HELMET, eEquipSlot::ARMOR, eEquipSlot::BOOT}) {
        const auto worn = ItemManager::Instance().GetItemByEquipInfo(slot);
        if (tried && tried->EquipSlot == static_cast<int>(slot))
            costumes.push_back(costumeItemID);
        else if (worn)
            costumes.push_back(worn->itemID);
    }
    if (characterObj) characterObj->WearCostumes(costumes);
}

void LobbyCharacterViewr::Show(int characterItemID, int weaponItemID) {
    isShown = true;
    if (weaponItemID > 0) weaponID = weaponItemID;
    if (characterItemID > 0) SetCharacter(characterItemID);
    coWaitWeaponDownloadAssets.Stop();
    coWaitWeaponDownloadAssets = RunCoroutine(LoadAndEquipWeapon());
}

// What is still on its way comes, but doesn't show.
void LobbyCharacterViewr::Off() {
    isShown = false;
    if (characterObj) characterObj->Owner().SetActive(false);
    if (DragObject) DragObject->Owner().SetActive(false);
}

void LobbyCharacterViewr::SetCharacter(int id) {
    if (id == characterID) return;
    characterID = id;
    if (!AttachModel()) Define::QivGVModelFactory().DownloadCharacterAsset(id);
}

bool LobbyCharacterViewr::AttachModel() {
    const auto model = Define::QivGVModelFactory().GetCharacterGVModel(characterID);
    if (!model) return false;
    ReleaseModel();
    characterObj = model;
    model->ModelClear();
    model->WearCostumes(costumes);
    model->SetLookIKActive(false);
    model->Show();
    ModelPos->SetLocalRotation({1, 0, 0, 0});
    SceneObject& figure = model->Owner();
    figure.SetParent(ModelPos, false);
    figure.SetLocal({{0, 0, 0}, FromEuler({0, -143.09f, 0}), {1, 1, 1}});
    figure.SetActive(false);
    return true;
}

// Figure and weapon may have to be fetched first. What can't be had ends the wait.
Coroutine LobbyCharacterViewr::LoadAndEquipWeapon() {
    auto& factory = Define::QivGVModelFactory();
    constexpr double kPatience = 30;  // seconds
    const double until = World::current->clock.realTime + kPatience;
    if (!factory.IsCompleteLoadingWeaponAssets(weaponID)) factory.DownloadWeaponAssets(weaponID, {});
    const auto isThere = [&] {
        return (characterObj && characterObj->_itemID == characterID) || AttachModel();
    };
    while (!isThere() || !factory.IsCompleteLoadingWeaponAssets(weaponID)) {
        if (World::current->clock.realTime > until) {
            QivLog::LogError("no figure " + std::to_string(characterID) + " with " +
                             std::to_string(weaponID));
            co_return;
        }
        co_await EndOfFrame();
    }
    const auto& held = characterObj->weaponObj;
    const bool holdsAnother = !held || held->_itemID != weaponID;
    if (holdsAnother) {
        factory.ChangeWeapondDummy(characterObj, weaponID);
        for (const auto& weapon : {characterObj->weaponObj, characterObj->_DualWeaponObj})
            if (weapon) weapon->_itemID = weaponID;
    }
    if (isShown && (holdsAnother || !characterObj->Owner().IsLocallyActive())) ShowCharacter();
}

void LobbyCharacterViewr::ShowCharacter() {
    if (DragObject) DragObject->Owner().SetActive(true);
    characterObj->Owner().SetActive(true);
    if (const auto& animator = characterObj->GetAnimator()) animator->SetLayerWeight(1, 0);
    characterObj->PlayAnimState(GetLobbyIdleName(), 0);
}

Coroutine LobbyCharacterViewr::AnimationStart() {
    using enum LobbyCharacterAnimation;
    if (!characterObj || CurrentAnimationState == Max) co_return;
    const bool goesOn = CurrentAnimationState == Idle || CurrentAnimationState == Ready;
    const auto animator = characterObj->GetAnimator();
    if (animator) animator->SetLayerWeight(1, 1);
    for (double pause = 0; characterObj; pause = Random::Instance().NextFloat(10, 20)) {
        characterObj->PlayAnimState("idle", 1);
        if (!goesOn) co_return;
        co_await Seconds(pause + 3);
    }
}

// The weapon says how one stands with it; some know several ways.
std::string LobbyCharacterViewr::GetLobbyIdleName() const {
    constexpr const char* kUsual = "lobby_idle_1";
    const auto* weapon = GameData::WeaponOf(weaponID);
    if (!weapon) {
        QivLog::LogError(Owner().name + ".ShowCharacter [ WeaponInfo is null] " + std::to_string(weaponID));
        return kUsual;
    }
    std::vector<std::string> names;
    std::istringstream list(weapon->LobbyIdleAnimation);
    for (std::string name; std::getline(list, name, ',');) names.push_back(name);
    return names.empty() ? kUsual : names[Random::Instance().NextInt(0, static_cast<int>(names.size()))];
}
