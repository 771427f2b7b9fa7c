// A rank badge: the picture of the rank and, below it, of the step within it.
#pragma once

#include "engine/ui/sprite.h"

namespace QivData::ExpInfoTable {
struct Info;
}

class RankUI : public engine::Component {
public:
    engine::Ref<engine::Sprite> RankImage, RankStepImage;
    HAS_FIELDS(RankUI)

    void Init();             // shows nothing
    void UpdateUI(int exp);  // beyond the last rank it stays the last
    void ShowLevel(int level);

private:
    void Show(const QivData::ExpInfoTable::Info* row);
};
