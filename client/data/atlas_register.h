// Registers the atlas of the same scene object with the AtlasManager, so that sprites find it by name until
// the program ends. No content uses this component at present.
#pragma once

#include "engine/scene/component.h"

class AtlasRegister : public engine::Component {
public:
    std::string InsertKey;  // the name under which sprites find the atlas
    HAS_FIELDS(AtlasRegister)

    void OnCreated() override { Init(); }
    void Init();

private:
    bool isInit = false;
};
