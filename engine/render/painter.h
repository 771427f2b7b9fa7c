// Draws what cameras see.
#pragma once

#include "engine/render/card.h"
#include "engine/render/scenery.h"

namespace engine {

class Painter {
public:
    explicit Painter(Card& card);
    void Draw(const Scenery& scenery, const Target& target);

private:
    void DrawShadows();
    void DrawSky();
    void SetLights();
    void TakeDepths(const Target& target);
    void Draw(const Scenery::Draw& draw, std::size_t firstInstance);
    void TakeInstances(std::size_t first);

    Card& card_;
    const Scenery* scenery_ = nullptr;  // what is being drawn
    std::shared_ptr<Texture> white_;
    GLuint surfaces_ = 0, depths_ = 0, skies_ = 0;  // programs
    GLuint instances_ = 0;
    GLuint corners_ = 0, rectangles_ = 0;  // what changes in every frame, and its layout
    GLuint empty_ = 0;                     // a layout without attributes
    GLuint shadowFrame_ = 0, shadowPicture_ = 0;
    GLuint behindFrame_ = 0, behindPicture_ = 0;  // how far away the solid things are
    glm::ivec2 behindSize_{0, 0};
    GLuint repeating_ = 0;  // how textures of surfaces are read
};

}  // namespace engine
