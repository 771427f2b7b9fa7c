// Waits for content that names it; `core/ui/atlas_manager.h` knows those that are downloaded.
//
// Puts the atlas beside it into the register of atlases, for as long as the program runs.
#pragma once

#include "engine/scene/component.h"

class AtlasRegister : public engine::Component {
public:
    std::string InsertKey;
    HAS_FIELDS(AtlasRegister)

    void OnCreated() override { Init(); }
    void Init();

private:
    bool isInit = false;
};
