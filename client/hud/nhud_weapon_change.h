// Offers to pick up the weapon or item that lies at the player's feet.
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
    using OnClickChange = std::function<bool()>;  // picks the item up; answers whether the request was sent

    engine::Ref<engine::TouchArea> _weaponChangeBtn;
    engine::Ref<engine::Picture> _weaponTexture;
    engine::Ref<engine::Label> _weaponNameText;
    engine::Ref<engine::Tween> _weaponChangeTweener;
    HAS_FIELDS(NHUDWeaponChange)

    void ShowWeaponChange(OnClickChange pickUp, int itemID) { OfferPickup(std::move(pickUp), itemID); }
    void HideWeaponChange(int itemID) { WithdrawOffer(itemID); }

    void OnInit() override;

private:
    void OfferPickup(OnClickChange pickUp, int itemID);
    void WithdrawOffer(int itemID);  // does nothing if another item is offered by now
    void OnFrame() override;
    void OnClickWeaponChangeBtn();
    void OnTweenFinished();

    OnClickChange _onClickChangeCallBack;  // picks up the offered item
    int _currentShow = -1;                 // id of the offered item, or -1
};
