// The minimap in the corner, which turns with the player in its centre, and the whole map beside the scores.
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

// The picture of a map from above. The scene of each map contains a MinimapPlane.
class MinimapPlane : public engine::Component {
public:
    std::shared_ptr<engine::Texture> texture;
    glm::vec2 size{0, 0};  // size of the area on the texture, in world units along x and z
    HAS_FIELDS(MinimapPlane)
};

class NHUDMinimapProps : public engine::Component {  // an icon on the map
public:
    engine::Ref<engine::Sprite> Icon;
    HAS_FIELDS(NHUDMinimapProps)

    int IconType = 0;  // NHUDMap::MinimapPropType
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

    engine::Ref<engine::SceneObject> RotationObject;  // contains the map and its icons
    engine::Ref<engine::Picture> MapTexture;
    engine::Ref<engine::Widget> Mask;  // has the size of the visible part of the map
    engine::Ref<NHUDMinimapProps> OriginProp;
    HAS_FIELDS(NHUDMap)

    void OnInit() override;
    void OnUpdate() override;

protected:
    virtual float MapRotation() const { return 0; }  // rotation of the whole map, in degrees

    // Converts a position in the world to pixels of the map's texture, measured from its centre.
    glm::vec2 GetRaderTargetPos(const glm::vec3& position) const;
    static MinimapPropType GetUserPropType(const Game3rdPlayer& player);
    static bool IsShownOnMap(const Game3rdPlayer& player);

    float _miniMapScale = 1;
    bool _isActive = false;  // whether the current map has a MinimapPlane

private:
    const engine::Ref<NHUDMinimapProps>& TakeIcon();
    void AddIcon(MinimapPropType type, const glm::vec3& position, float rotation);
    void AddUprightIcon(MinimapPropType type, const glm::vec3& position);
    void AddPlayerIcons();
    void AddBombIcons();
    void AddSiteIcon(MinimapPropType icon, const std::string& siteObjectName);
    void AddRaidIcons();
    glm::vec2 ClampToMapEdge(const glm::vec2& position, const glm::vec2& iconSize) const;

    std::vector<engine::Ref<NHUDMinimapProps>> _icons;
    std::size_t _iconCount = 0;      // how many of the icons are in use; each update starts at 0
    glm::vec2 _pixelsPerUnit{1, 1};  // pixels of the texture for each unit of the world
};

class NHUDMinimap : public NHUDMap {
public:
    engine::Ref<engine::Label> AreaNameLabel;
    HAS_FIELDS(NHUDMinimap)

    void PlusScale();
    void MinusScale();
    bool Covers(engine::Widget& widget) const;  // whether the minimap or the label below it covers the widget

    void OnInit() override;
    void OnUpdate() override;

private:
    float MapRotation() const override;
    void UpdateMinimapScale(float value);
    void HandleZoomKeys();
    void CentreOnPlayer(const Game3rdPlayer& player);
    void ShowAreaName(const engine::Ref<Game3rdPlayer>& player);

    std::vector<engine::Ref<AreaPosName>> _areas;
};

class NHUDWideMap : public NHUDMap {};
