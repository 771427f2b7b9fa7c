// A cell that shows an item of a random box: one that the player got, or one that the box can contain.
#pragma once

#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/data/tables/shop_tables.h"
#include "client/items/shop/gacha.h"
#include "engine/ui/sprite.h"
#include "engine/ui/tweens.h"

// The animated cover that hides the item until it is revealed.
class GachaEffectSlot : public engine::Component {
public:
    engine::Ref<engine::Tween> _startTween, _endTweener;  // shakes the cover, then removes it
    engine::Ref<engine::SceneObject> _rareItemFrameEffect, _effectRoot;
    HAS_FIELDS(GachaEffectSlot)

    void Open(const Gacha::SelectedItem& resultItem);
    void ResetSlotEffect();
};

class GachaItemSlot : public engine::Component {
public:
    engine::Ref<UILabelEx> _itemName;
    engine::Ref<engine::Label> _percentageLabel, _remainTimeLabel;
    engine::Ref<engine::Sprite> _backGroundSprite;  // coloured by the item's grade
    engine::Ref<UITextureLoader> _itemTextureLoader;
    engine::Ref<engine::SceneObject> _rareItemBackgroundEffect;
    engine::Ref<GachaEffectSlot> _effect;
    HAS_FIELDS(GachaItemSlot)

    void SetInfomation(const Gacha::SelectedItem& resultItem);
    void SetInfomation(const QivData::RandomBoxInfoTable::Info& randomboxInfo);
    void Open(const Gacha::SelectedItem& resultItem);
    void ResetSlot();  // covers the item again

private:
    void Show(int itemID, int hours, int count, int grade, bool isRare);
};
