// Offers the weapon at the player's feet.
#pragma once

#include <functional>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class Picture;
class TouchArea;
class Tween;
}  // namespace engine

class NHUDWeaponChange : public NHUDBase {
public:
    using OnClickChange = std::function<bool()>;  // answers whether it was asked for

    engine::Ref<engine::TouchArea> _weaponChangeBtn;
    engine::Ref<engine::Picture> _weaponTexture;
    engine::Ref<engine::Label> _weaponNameText;
    engine::Ref<engine::Tween> _weaponChangeTweener;
    HAS_FIELDS(NHUDWeaponChange)

    void ShowWeaponChange(OnClickChange onClickChange, int itemID);
    void HideWeaponChange(int itemID);  // if it is the one on offer

    void OnInit() override;

private:
    void OnFrame() override;
    void OnClickWeaponChangeBtn();
    void OnTweenFinished();

    OnClickChange _onClickChangeCallBack;
    int _currentShow = -1;  // the item on offer; -1 is none
};
