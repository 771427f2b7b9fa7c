/*
 * Registers an atlas under InsertKey once, however often Init runs, and keeps its scene object
 * alive across scenes.
 */
#include "client/data/atlas_register.h"

#include "client/core/ui/atlas_manager.h"
#include "engine/scene/class_info.h"
#include "engine/ui/atlas.h"

FIELDS(AtlasRegister, void, InsertKey)
REGISTER_COMPONENT(AtlasRegister)

void AtlasRegister::Init() {
    if (isInit) return;
    isInit = true;
    AtlasManager::Add(InsertKey, Owner().Get<engine::Atlas>());
    engine::KeepAcrossScenes(&Owner());
}
