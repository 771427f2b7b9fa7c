// Random boxes: what one can hold and how likely that is, and the page that shows what came out.
#pragma once

#include <vector>

#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/data/tables/shop_tables.h"
#include "client/items/gacha.h"
#include "engine/ui/progress_bar.h"

// One thing that came out, or could.
class GachaItemSlot : public engine::Component {
public:
    engine::Ref<UILabelEx> _itemName;
    engine::Ref<engine::Label> _percentageLabel, _remainTimeLabel;
    engine::Ref<engine::Sprite> _backGroundSprite;  // its colour says how good it is
    engine::Ref<UITextureLoader> _itemTextureLoader;
    engine::Ref<engine::SceneObject> _rareItemBackgroundEffect;
    HAS_FIELDS(GachaItemSlot)

    void SetInfomation(const Gacha::SelectedItem& resultItem);
    void SetInfomation(const QivData::RandomBoxInfoTable::Info& randomboxInfo);

private:
    void Show(int item, int hours, int count, int grade, bool isRare);
};

// The chances of a box, and how many more until something rare is certain.
class GachaPercentageViewer : public engine::Component {
public:
    std::vector<engine::Ref<GachaItemSlot>> _slots;
    engine::Ref<engine::ProgressBar> _boxStackProgress;
    engine::Ref<engine::Label> _fixStackLabel, _percentageLabel;
    HAS_FIELDS(GachaPercentageViewer)

    void SetItems(int itemID);  // nothing shows for what is no box
};

class GachaUi : public UiContents {
public:
    engine::Ref<engine::SceneObject> _box;  // shown until it has opened
    engine::Ref<engine::ScaleTween> _boxTween;
    engine::Ref<engine::SceneObject> _resultSlotRoot;
    engine::Ref<engine::SceneObject> _closeBtn;
    HAS_FIELDS(GachaUi)

    bool Show() override;
    void Exit() override;
    void OnClickClose();

private:
    engine::Routine ShowOpenEvent();

    std::vector<Gacha::SelectedItem> _resultItem;  // the best first
    engine::RoutineHandle _showEventCoroutine;
};
