// One item somebody owns.
#pragma once

#include <cstdint>

#include "engine/core/signal.h"

class ItemBase : public engine::Object {
public:
    virtual void Initialize() {}

    void SetCount(int _count) { ItemCount = _count; }

    std::int64_t UID = 0;  // the server's; below 0 if the client made it
    int itemID = 0;
    int remainTime = -1;  // seconds, or the moment on the real-time clock at which it ends; -1 lasts
    int ItemCount = 0;
    std::int16_t expiredHour = -1;
    bool isActive = false;
};
