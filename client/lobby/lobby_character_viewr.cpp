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

namespace {

constexpr float kFacingAngle = -143.09f;  // degrees around the vertical axis: the character faces the camera

// Layers of the character's animator.
constexpr int kBodyLayer = 0, kArmsLayer = 1;

// Puts a weapon into the character's hands. Some weapons are a pair, with one for each hand.
void GiveWeapon(const Ref<QivGVModelObject>& character, int weaponItemID) {
    Define::QivGVModelFactory().ChangeWeapondDummy(character, weaponItemID);
    for (const auto& weapon : {character->weaponObj, character->_DualWeaponObj})
        if (weapon) weapon->_itemID = weaponItemID;
}

bool IsWeaponLoaded(int weaponItemID) {
    return Define::QivGVModelFactory().IsCompleteLoadingWeaponAssets(weaponItemID);
}

void DownloadWeapon(int weaponItemID) { Define::QivGVModelFactory().DownloadWeaponAssets(weaponItemID, {}); }

}  // namespace

void LobbyCharacterViewr::OnCreated() {
    if (DragObject) DragObject->Dele = {this, &LobbyCharacterViewr::Rotate};
}

void LobbyCharacterViewr::OnDestroyed() { ReleaseModel(); }

// Returns the character's model to the factory's pool. In matches, a model turns to where its player aims.
// The lobby switches that off, so it has to be switched on again for the next match.
void LobbyCharacterViewr::ReleaseModel() {
    if (characterObj) characterObj->SetLookIKActive(true);
    Define::QivGVModelFactory().Remove3rdPlayer(std::exchange(characterObj, nullptr));
}

// Turns the character around the vertical axis while the player drags over him.
void LobbyCharacterViewr::Rotate(float velocity) {
    if (characterObj) ModelPos->SetRotation(AxisAngle({0, 1, 0}, -velocity) * ModelPos->WorldPose().rotation);
}

// Shows the player's own character with the equipment that he wears and his first weapon.
void LobbyCharacterViewr::SetLobbymain(const glm::vec3& position) {
    ModelPos->SetLocalPosition(position);
    PreviewCostume(0);
    const ItemManager& inventory = ItemManager::Instance();
    if (const auto weapon = inventory.GetEquipFirstWeapon())
        Show(inventory.currentCharactorID(), weapon->itemID);
}

// Dresses the character as the player is dressed, but with this costume item in place of the one that he
// wears in the same slot. That lets him see an item before he buys it or puts it on. 0 stands for no item.
void LobbyCharacterViewr::PreviewCostume(int costumeItemID) {
    const auto* previewed = GameData::FindCostume(costumeItemID);
    costumes.clear();
    for (const auto slot : {eEquipSlot::HELMET, eEquipSlot::ARMOR, eEquipSlot::BOOT}) {
        const auto worn = ItemManager::Instance().GetItemByEquipInfo(slot);
        if (previewed && previewed->EquipSlot == static_cast<int>(slot))
            costumes.push_back(costumeItemID);
        else if (worn)
            costumes.push_back(worn->itemID);
    }
    if (characterObj) characterObj->WearCostumes(costumes);
}

// Shows this character with this weapon as soon as both have been downloaded.
void LobbyCharacterViewr::Show(int characterItemID, int weaponItemID) {
    shouldBeVisible = true;
    if (weaponItemID > 0) weaponID = weaponItemID;
    if (characterItemID > 0) SetCharacter(characterItemID);
    coWaitWeaponDownloadAssets.Stop();
    coWaitWeaponDownloadAssets = RunCoroutine(ShowCharacterWithWeapon());
}

// Hides the character. A download that still runs goes on, but its result stays hidden, too.
void LobbyCharacterViewr::Off() {
    shouldBeVisible = false;
    if (characterObj) characterObj->Owner().SetActive(false);
    if (DragObject) DragObject->Owner().SetActive(false);
}

void LobbyCharacterViewr::SetCharacter(int id) {
    if (id == characterID) return;
    characterID = id;
    if (!AttachModel()) Define::QivGVModelFactory().DownloadCharacterAsset(id);
}

// Replaces the shown model with that of `characterID`. The new model stays hidden until the character holds a
// weapon. Returns false if the model hasn't been downloaded yet.
bool LobbyCharacterViewr::AttachModel() {
    const auto model = Define::QivGVModelFactory().GetCharacterGVModel(characterID);
    if (!model) return false;
    ReleaseModel();
    characterObj = model;
    DressModel(*model);
    PlaceModel(model->Owner());
    model->Owner().SetActive(false);  // until the character holds his weapon
    return true;
}

// Prepares a model from the factory's pool. It may still wear the costumes of its last use.
void LobbyCharacterViewr::DressModel(QivGVModelObject& model) const {
    model.ModelClear();  // removes the costumes and other changes
    model.WearCostumes(costumes);
    model.SetLookIKActive(false);  // the model doesn't follow an aim here, as it does in matches
    model.Show();
}

// Lets the character stand at his place in the lobby, with his face to the camera.
void LobbyCharacterViewr::PlaceModel(SceneObject& model) {
    constexpr glm::quat kNoRotation{1, 0, 0, 0};
    const auto& modelParent = ModelPos;
    modelParent->SetLocalRotation(kNoRotation);  // the player may have rotated the last model
    model.SetParent(modelParent, /*keepWorldPose=*/false);
    model.SetLocalPose({.rotation = FromEuler({0, kFacingAngle, 0})});
}

// Attaches the character's model, unless it is attached already. Returns false if it isn't downloaded yet.
bool LobbyCharacterViewr::TryAttachCharacter() {
    if (characterObj && characterObj->_itemID == characterID) return true;
    return AttachModel();
}

// Shows the character with the weapon. Returns false if one of them hasn't been downloaded yet.
bool LobbyCharacterViewr::TryShowCharacterWithWeapon() {
    const bool isCharacterAttached = TryAttachCharacter();
    if (!isCharacterAttached || !IsWeaponLoaded(weaponID)) return false;
    EquipWeaponAndShow();
    return true;
}

// Shows the character with the weapon once both are downloaded. SetCharacter() has already started the
// character's download.
Coroutine LobbyCharacterViewr::ShowCharacterWithWeapon() {
    constexpr double kTimeout = 30;  // seconds; a missing asset never gets downloaded
    const double deadline = World::current->clock.realTime + kTimeout;
    if (!IsWeaponLoaded(weaponID)) DownloadWeapon(weaponID);
    while (!TryShowCharacterWithWeapon()) {
        if (World::current->clock.realTime > deadline) {
            QivLog::LogError("can't load character " + std::to_string(characterID) + " with weapon " +
                             std::to_string(weaponID));
            co_return;
        }
        co_await EndOfFrame();
    }
}

// Puts the weapon `weaponID` into the character's hands, and shows him unless Off() has hidden him.
// ShowCharacter() also chooses the pose for the weapon, so it runs after every change of weapon.
void LobbyCharacterViewr::EquipWeaponAndShow() {
    const auto& heldWeapon = characterObj->weaponObj;
    const bool needsWeapon = !heldWeapon || heldWeapon->_itemID != weaponID;
    if (needsWeapon) GiveWeapon(characterObj, weaponID);
    const bool isModelHidden = !characterObj->Owner().IsLocallyActive();
    if (shouldBeVisible && (needsWeapon || isModelHidden)) ShowCharacter();
}

// Makes the character visible in a pose that suits his weapon.
void LobbyCharacterViewr::ShowCharacter() {
    if (DragObject) DragObject->Owner().SetActive(true);
    characterObj->Owner().SetActive(true);
    if (const auto& animator = characterObj->GetAnimator()) animator->SetLayerWeight(kArmsLayer, 0);
    characterObj->PlayAnimState(GetLobbyIdleName(), kBodyLayer);
}

// Moves the character's arms, in addition to the body's animation: repeatedly in the states Idle and Ready,
// and once in the others.
Coroutine LobbyCharacterViewr::AnimationStart() {
    using enum LobbyCharacterAnimation;
    if (!characterObj || CurrentAnimationState == Max) co_return;
    if (const auto& animator = characterObj->GetAnimator()) animator->SetLayerWeight(kArmsLayer, 1);
    const bool isWaiting = CurrentAnimationState == Idle || CurrentAnimationState == Ready;
    if (isWaiting)
        co_await RepeatArmsIdle();
    else
        PlayArmsIdle();
}

void LobbyCharacterViewr::PlayArmsIdle() { characterObj->PlayAnimState("idle", kArmsLayer); }

// Plays the arms' animation twice in a row, and then again and again after random pauses.
Coroutine LobbyCharacterViewr::RepeatArmsIdle() {
    constexpr double kAnimationSeconds = 3;
    constexpr float kMinPause = 10, kMaxPause = 20;  // seconds
    double pause = 0;                                // no pause before the second time
    while (characterObj) {
        PlayArmsIdle();
        co_await Seconds(kAnimationSeconds + pause);
        pause = Random::Instance().NextFloat(kMinPause, kMaxPause);
    }
}

namespace {

constexpr const char* kDefaultIdleAnimation = "lobby_idle_1";

// Picks one name at random from a list like "lobby_idle_1,lobby_idle_2".
std::string PickIdleAnimation(const std::string& commaSeparatedNames) {
    std::vector<std::string> names;
    std::istringstream list(commaSeparatedNames);
    for (std::string name; std::getline(list, name, ',');) names.push_back(name);
    if (names.empty()) return kDefaultIdleAnimation;
    return names[Random::Instance().NextInt(0, static_cast<int>(names.size()))];
}

}  // namespace

// Name of the animation in which the character stands with his weapon. If the weapon table lists several for
// the weapon, one of them is picked at random.
std::string LobbyCharacterViewr::GetLobbyIdleName() const {
    const auto* weapon = GameData::FindWeapon(weaponID);
    if (!weapon) {
        QivLog::LogError(Owner().name + ".ShowCharacter [ WeaponInfo is null] " + std::to_string(weaponID));
        return kDefaultIdleAnimation;
    }
    return PickIdleAnimation(weapon->LobbyIdleAnimation);
}
