// The match's HUD and all its elements.
#pragma once

#include <typeindex>
#include <unordered_map>

#include "client/hud/nhud_window.h"

class MatchEvents;
class NotificationManager;

class NHUDManager : public engine::Component {
public:
    static engine::Ref<NHUDManager> instance();  // none outside a match

    engine::Ref<NotificationManager> notificationManager;
    HAS_FIELDS(NHUDManager)

    void OnCreated() override;

    void InitIalize();  // once a match: its elements begin, and what the player needs is shown
    void EnterWorld();
    void ExitWorld();
    void SetStartCameraHudActive(bool active);  // either way: hides what is not for the first camera
    void Show();
    void Hide();

    // ---- what he has opened ----

    engine::Ref<NHUDWindow> FrontWindow() const;     // or none
    bool CloseOtherWindows(const NHUDWindow& next);  // false where a question lies in front
    bool NeedsPointer() const;
    bool CapturesKeys() const;
    bool IsInputBlocked() const;  // by what is no part of it

    // What players, raiders and observers see.
    void SetBasicHUD();
    void SetAiRaidHUD();
    void SetObserveHUD();

    template <class T>
    engine::Ref<T> GetHUD() const {  // exactly this class, or none
        const auto found = _hudDict.find(typeid(T));
        return found == _hudDict.end() ? nullptr : static_cast<T*>(found->second.Get());
    }

    // The same of the present match: none outside one.
    template <class T>
    static engine::Ref<T> Find() {
        const auto hud = instance();
        return hud ? hud->GetHUD<T>() : nullptr;
    }

    static void LoadEndGameScene();

private:
    template <class... Elements>
    void SetElementsShown(bool shown);
    void BindMatch(MatchEvents& match);  // from now on
    void OnFrame() override;

    std::unordered_map<std::type_index, engine::Ref<NHUDBase>> _hudDict;
    std::vector<engine::Ref<NHUDWindow>> _windows;
};
