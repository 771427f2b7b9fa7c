// Stands in for a phone's push messages: this machine gets none, but keeps what its player wants.
#pragma once

#include "client/login/platform/platform_dependency.h"
#include "engine/assets/settings.h"

class PushMessageSettings : public PlatformDependency::IPushMessage {
public:
    void SetupUserData() override {}
    void SendPushReward() override {}
    void SetAgreeToProvide(bool agreed) override { Keep(kDay, agreed); }
    void SetNightAgreeToProvide(bool agreed) override { Keep(kNight, agreed); }
    bool GetAgreeToProvide() const override { return engine::Settings::Instance().GetInt(kDay) != 0; }
    bool GetNightAgreeToProvide() const override { return engine::Settings::Instance().GetInt(kNight) != 0; }

private:
    static constexpr const char *kDay = "NewsByDay", *kNight = "NewsByNight";

    static void Keep(const char* key, bool agreed) {
        engine::Settings::Instance().Set(key, agreed ? 1 : 0);
        engine::Settings::Instance().Save();
    }
};
