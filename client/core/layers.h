// The layers of the game's objects. A layer decides with what an object collides, and which cameras draw it.
// Layouts refer to layers by name, so their numbers may change from version to version.
#pragma once

#include "engine/scene/layers.h"

// Gives the engine's numbered layers the names by which the game's code and layouts refer to them.
inline void SetLayerNames(engine::Layers& layers) {
    constexpr std::pair<int, const char*> kNames[] = {
        {5, "UI"},
        {6, "Background"},
        {8, "WorldModel"},
        {9, "Model"},
        {10, "Particle"},
        {11, "GVModel"},  // third-person models of characters
        {12, "C4"},
        {13, "HitBox_BL"},
        {14, "PV"},  // the local player, with first-person arms and weapons
        {15, "Shell"},
        {16, "Explosion"},
        {18, "HitBox_GR"},
        {19, "Character_Collider"},  // floors and walls that stop characters
        {20, "DropWeapon"},
        {21, "Character_Trigger"},
        {22, "CheckCharacter"},
        {23, "AssistCollider"},
        {24, "RagDoll_Collider"}};
    for (const auto& [number, name] : kNames) layers[number] = name;
}
