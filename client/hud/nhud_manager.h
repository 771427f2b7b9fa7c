// The HUD of a match. It creates nothing itself: it finds the elements in its layout, connects them with the
// events of the match, and decides which elements players and observers see.
#pragma once

#include <typeindex>
#include <unordered_map>

#include "client/hud/nhud_window.h"

class MatchEvents;
class NotificationManager;

class NHUDManager : public engine::Component {
public:
    static engine::Ref<NHUDManager> instance();  // null outside a match

    engine::Ref<NotificationManager> notificationManager;
    HAS_FIELDS(NHUDManager)

    void OnCreated() override;

    void InitIalize();  // called at the beginning of a match; shows the elements that the player needs
    void EnterWorld();
    void ExitWorld();
    // Hides the elements whose isHideOnStart is set. The argument makes no difference.
    void SetStartCameraHudActive(bool active);
    void Show();
    void Hide();

    // ---- windows that the player has opened ----

    engine::Ref<NHUDWindow> FrontWindow() const;     // the window that gets Escape and Enter, or null
    bool CloseOtherWindows(const NHUDWindow& next);  // false if an open question prevents that
    bool NeedsCursor() const;
    bool CapturesKeys() const;
    bool IsInputBlocked() const;  // by a loading screen, a popup or a cut scene

    // ---- which elements show ----

    void SetBasicHUD();    // for players
    void SetAiRaidHUD();   // for players in a raid against monsters
    void SetObserveHUD();  // for observers

    template <class T>
    engine::Ref<T> GetHUD() const {  // the element of exactly this class, or null
        const auto found = _hudDict.find(typeid(T));
        return found == _hudDict.end() ? nullptr : static_cast<T*>(found->second.Get());
    }

    // The element of this class in the current match, or null.
    template <class T>
    static engine::Ref<T> Find() {
        const auto hud = instance();
        return hud ? hud->GetHUD<T>() : nullptr;
    }

    static void LoadEndGameScene();

private:
    void InitElements();
    void ShowElementsForPlayer();
    template <class... Elements>
    void SetElementsShown(bool shown);
    void BindMatch(MatchEvents& match);  // in nhud_manager_bindings.cpp
    void OnFrame() override;

    std::unordered_map<std::type_index, engine::Ref<NHUDBase>> _hudDict;
    std::vector<engine::Ref<NHUDWindow>> _windows;
};
