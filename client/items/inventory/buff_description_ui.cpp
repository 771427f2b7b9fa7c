#include "client/items/inventory/buff_description_ui.h"

#include "client/core/qiv_log.h"
#include "client/core/ui_element_pool.h"
#include "client/data/tables/game_data.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/grid.h"

using namespace engine;
using QivData::GameData;

FIELDS(BuffDetailToopTip, void, _detailDescription)
FIELDS(BuffDescriptionUI, void, _buffExplain, _backGround)
REGISTER_COMPONENT(BuffDetailToopTip)
REGISTER_COMPONENT(BuffDescriptionUI)

void BuffDetailToopTip::OnCreated() {
    if (!_wasShown) Hide();
}

void BuffDetailToopTip::Show(const std::string& descriptionString, const Ref<SceneObject>& parent,
                             const glm::vec3& showPosition) {
    _wasShown = true;
    _detailDescription->SetText(descriptionString);
    Owner().SetParent(parent, false);
    Owner().SetLocalPosition(showPosition);
    Owner().SetActive(true);
}

// Shows the buff's name and prepares the tooltip. Both texts can contain the buff's value, like "+{0}%".
void BuffDescriptionUI::Init(int buffID) {
    Owner().SetActive(true);
    const auto* buffs = GameData::getBuffSkillTable();
    const auto* buff = buffs ? buffs->GetItem(buffID) : nullptr;
    if (!buff) return QivLog::LogError("unknown buff: " + std::to_string(buffID));
    _buffExplain->SetText(Format(UILabelEx::GetString(buff->NameStringID), buff->Value1));
    _toolTipString = Format(UILabelEx::GetString(buff->DescStringID), buff->Value1);
}

// Replaces the lines below `listRoot` by the buffs of an item, and returns how many there are.
int BuffDescriptionUI::ShowBuffsOfItem(int itemID, const Ref<SceneObject>& listRoot,
                                       const Ref<BuffDetailToopTip>& toolTip) {
    if (toolTip) toolTip->Hide();  // the tooltip may describe a buff of the previous item
    UiElementPool<BuffDescriptionUI> lines;
    lines.InitPool(listRoot);  // reuses the lines that are already there
    lines.DisableObjects();
    const auto* items = GameData::getItemInfoTable();
    const auto buffIDs = items ? items->GetBuffIDs(itemID) : std::vector<int>();
    for (const int buffID : buffIDs) {
        const auto line = lines.GetPoolElement();
        line->Init(buffID);
        line->SetToolTipObj(toolTip);
    }
    if (const auto grid = listRoot->Get<Grid>()) grid->LayOutLater();
    return static_cast<int>(buffIDs.size());
}

// Shows the tooltip above this line.
void BuffDescriptionUI::Over() {
    const float lineHeight = _backGround ? _backGround->size.y : 0;
    if (toolTip) toolTip->Show(_toolTipString, &Owner(), {0, lineHeight, 0});
}

void BuffDescriptionUI::OnOverOut() {
    if (toolTip) toolTip->Hide();
}
