// The map in the corner, with the player in its middle, and the whole one beside the scores.
#pragma once

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <map>
#include <memory>
#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class Picture;
class Sprite;
class Texture;
class Widget;
}  // namespace engine
class AreaPosName;
class Game3rdPlayer;

// A map's picture, as maps bring it along.
class MinimapPlane : public engine::Component {
public:
    std::shared_ptr<engine::Texture> texture;
    glm::vec2 size{0, 0};  // of what it shows, in the world, to the east and to the north
    HAS_FIELDS(MinimapPlane)
};

class NHUDMinimapProps : public engine::Component {  // a mark
public:
    engine::Ref<engine::Sprite> Icon;
    HAS_FIELDS(NHUDMinimapProps)

    int IconType = 0;
};

class NHUDMap : public NHUDBase {
public:
    enum MinimapPropType : int {
        None,
        Player,
        Ally,
        Enemy,
        BoomSiteA,
        BoomSiteB,
        C4Player,
        DropedC4,
        Dead,
        ItemBox
    };

    engine::Ref<engine::SceneObject> RotationObject;  // carries the map and the marks
    engine::Ref<engine::Picture> MapTexture;
    engine::Ref<engine::Widget> Mask;  // as large as what is seen
    engine::Ref<NHUDMinimapProps> OriginProp;
    HAS_FIELDS(NHUDMap)

    void OnInit() override;
    void OnUpdate() override;

protected:
    virtual float MapRotation() const { return 0; }  // the map, in degrees

    glm::vec2 GetRaderTargetPos(const glm::vec3& place) const;  // on the picture, from its middle
    static MinimapPropType GetUserPropType(const Game3rdPlayer& player);
    static bool IsShownOnMap(const Game3rdPlayer& player);

    float _miniMapScale = 1;
    bool _isActive = false;  // there is a map to show

private:
    void PlaceMark(std::size_t mark, MinimapPropType type, const glm::vec3& place, float turn);
    void PlaceBombMarks(std::size_t& next);
    void PlaceRaidMarks(std::size_t& next);

    std::vector<engine::Ref<NHUDMinimapProps>> _marks;
    glm::vec2 _pixelsPerUnit{1, 1};  // pixels of the picture for a unit of the world
};

class NHUDMinimap : public NHUDMap {
public:
    engine::Ref<engine::Label> AreaNameLabel;
    HAS_FIELDS(NHUDMinimap)

    void PlusScale();
    void MinusScale();
    bool Covers(engine::Widget& name) const;  // or the place's name does

    void OnInit() override;
    void OnUpdate() override;

private:
    float MapRotation() const override;
    void UpdateMinimapScale(float value);

    std::vector<engine::Ref<AreaPosName>> _areas;
};

class NHUDWideMap : public NHUDMap {};
