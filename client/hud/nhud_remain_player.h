// Shows how many players of each team are alive. A heart in the team's colour marks the player's own team.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class Sprite;
}  // namespace engine

class NHUDRemainPlayer : public NHUDBase {
public:
    std::vector<engine::Ref<engine::Sprite>> hearts;  // hearts of the red and the blue team
    engine::Ref<engine::Label> MyteamScore, OtherteamScore;
    HAS_FIELDS(NHUDRemainPlayer)

    void SetTeam();
    void SetTeamRemain(int red, int blue);

    void AddPacketListner() override;

private:
    void ShowHeart(int team);
};
