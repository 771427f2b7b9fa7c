// One thing that came out of a box, or could.
#pragma once

#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/data/tables/shop_tables.h"
#include "client/items/shop/gacha.h"
#include "engine/ui/sprite.h"
#include "engine/ui/tweens.h"

// Its cover, which comes off when the thing is shown.
class GachaEffectSlot : public engine::Component {
public:
    engine::Ref<engine::Tween> _startTween, _endTweener;  // the cover shakes, then it goes
    engine::Ref<engine::SceneObject> _rareItemFrameEffect, _effectRoot;
    HAS_FIELDS(GachaEffectSlot)

    void Open(const Gacha::SelectedItem& resultItem);
    void ResetSlotEffect();
};

class GachaItemSlot : public engine::Component {
public:
    engine::Ref<UILabelEx> _itemName;
    engine::Ref<engine::Label> _percentageLabel, _remainTimeLabel;
    engine::Ref<engine::Sprite> _backGroundSprite;  // its colour says how good it is
    engine::Ref<UITextureLoader> _itemTextureLoader;
    engine::Ref<engine::SceneObject> _rareItemBackgroundEffect;
    engine::Ref<GachaEffectSlot> _effect;
    HAS_FIELDS(GachaItemSlot)

    void SetInfomation(const Gacha::SelectedItem& resultItem);
    void SetInfomation(const QivData::RandomBoxInfoTable::Info& randomboxInfo);
    void Open(const Gacha::SelectedItem& resultItem);
    void ResetSlot();  // covered

private:
    void Show(int item, int hours, int count, int grade, bool isRare);
};
