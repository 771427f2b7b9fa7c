/*
 * Looks up a level in the experience table, by points or by number, and passes it to Show(), which
 * copies its two icon names into the images.
 */
#include "client/core/ui/rank_ui.h"

#include "client/core/ui/atlas_manager.h"
#include "client/data/tables/game_data.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;

FIELDS(RankUI, void, RankImage, RankStepImage)
REGISTER_COMPONENT(RankUI)

void RankUI::Init() {
    RankImage->name.clear();
    RankStepImage->name.clear();
}

void RankUI::UpdateUI(int exp) {
    const auto* table = GameData::getExpInfoTable();
    Show(table ? table->FindLevelByExp(exp) : nullptr);
}

void RankUI::ShowLevel(int level) {
    const auto* table = GameData::getExpInfoTable();
    Show(table ? table->FindLevel(level) : nullptr);
}

void RankUI::Show(const QivData::ExpInfoTable::Info* level) {
    // Null, as when there is no table, leaves the badge unchanged: hidden after Init(), or still
    // showing the previous rank.
    if (!level) return;
    // Without the atlas, both images keep their current one but still get the new names.
    if (const auto rankAtlas = AtlasManager::GetAtlas(AtlasManager::kRankAtlas))
        RankImage->atlas = RankStepImage->atlas = rankAtlas;
    RankImage->name = level->Rank_Icon;
    RankStepImage->name = level->Step_Icon;
}
