// Stands in for the push messages of a phone. A desktop machine gets no push messages, but keeps the player's
// settings for them.
#pragma once

#include "client/login/platform/platform_dependency.h"
#include "engine/assets/settings.h"

class PushMessageSettings : public PlatformDependency::IPushMessage {
public:
    void SetupUserData() override {}
    void SendPushReward() override {}
    void SetAgreeToProvide(bool isAllowed) override { Save(kDaySetting, isAllowed); }
    void SetNightAgreeToProvide(bool isAllowed) override { Save(kNightSetting, isAllowed); }
    bool GetAgreeToProvide() const override { return Load(kDaySetting); }
    bool GetNightAgreeToProvide() const override { return Load(kNightSetting); }

private:
    static constexpr const char *kDaySetting = "NewsByDay", *kNightSetting = "NewsByNight";

    static bool Load(const char* setting) { return engine::Settings::Instance().GetInt(setting) != 0; }
    static void Save(const char* setting, bool isAllowed) {
        engine::Settings::Instance().Set(setting, isAllowed ? 1 : 0);
        engine::Settings::Instance().Save();
    }
};
