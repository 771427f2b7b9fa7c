// Asks the lobby for the time. It outlives all scenes.
#pragma once

#include "engine/scene/scene_object.h"

class Alarm : public engine::Component {
public:
    HAS_FIELDS(Alarm)

    static Alarm& instance();

    // The handler runs whatever comes of it: the way into the lobby goes on from there.
    void Request_ServerTime(engine::Handler<> onRecevieSuccess);

private:
    void OnCreated() override;
};
