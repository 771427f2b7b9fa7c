// Shows a rank badge. It consists of two images: the rank, and below it the step within the rank.
#pragma once

#include "engine/ui/sprite.h"

namespace QivData::ExpInfoTable {
struct Info;
}

class RankUI : public engine::Component {
public:
    engine::Ref<engine::Sprite> RankImage, RankStepImage;
    HAS_FIELDS(RankUI)

    void Init();                // hides the badge
    void UpdateUI(int exp);     // shows the rank of a player with `exp` experience points
    void ShowLevel(int level);  // shows the rank of a level

private:
    void Show(const QivData::ExpInfoTable::Info* level);
};
