// How many are left on either side, with the heart of the player's own.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class Sprite;
}  // namespace engine

class NHUDRemainPlayer : public NHUDBase {
public:
    std::vector<engine::Ref<engine::Sprite>> hearts;  // the red team's, the blue team's
    engine::Ref<engine::Label> MyteamScore, OtherteamScore;
    HAS_FIELDS(NHUDRemainPlayer)

    void SetTeam();
    void SetTeamRemain(int red, int blue);

    void AddPacketListner() override;

private:
    void ShowHeart(int team);
};
