// Draws what cameras see.
#pragma once

#include <array>
#include <map>

#include "engine/render/card.h"
#include "engine/render/scenery.h"

namespace engine {

class Painter {
public:
    explicit Painter(Card& card);
    void Draw(const Scenery& scenery, const Target& target);
    // Makes one of the programs ready that are needed for worlds, and for figures among widgets. Answers
    // whether there is such a step.
    bool MakeReady(std::size_t step, const Target& world, const Target& amongWidgets);
    // The whole picture into a larger or equal one, its edges smoothed if asked for.
    void Finish(const Target& from, const Target& to, bool smooth);

private:
    // What a program can do beyond the plainest, see shaders.h.
    enum Skill : unsigned {
        OfStaticBatch = 1,
        Ground = 2,
        Picture = 4,
        Shadows = 8,
        Soft = 16,
        Held = 32,
        Smooth = 64,
        Tone = 128,
        Sun = 256,
        Line = 512,
        Scaled = 1024,
        Even = 2048
    };
    struct SunPicture {
        GLuint frame = 0, picture = 0;
        glm::ivec2 size{0, 0};               // in pixels
        bool Fit(const glm::ivec2& pixels);  // answers whether it is a new one
    };

    GLuint Program(const char* vertices, const char* pixels, unsigned skills);
    void BindLight();
    void Leave();
    GLuint Take(unsigned skills);  // of those for surfaces, with the light of this scenery
    void SetLight(GLuint program);
    void OpenSurfaces();
    void FitStanding();
    void DrawShadows();
    void DrawStandingShadows();
    void DrawStanding(const Rect& part);
    unsigned ShadowSkills() const;
    void DrawSheer(const Target& target);
    void DrawStaticBatch();
    void OpenStaticBatch();
    void TakeStaticBatch(const std::vector<StaticBatch::Corner>& corners,
                         const StaticBatch::GroundLight& light);
    void DrawSky(const glm::vec2& reach);
    void DrawFlashes();
    void TakeDepths(const Target& target);
    void Draw(const Scenery::Draw& draw, std::size_t firstInstance);
    void DrawSmall(const Scenery::Crowd& crowd);
    void TakeInstances(std::size_t first);

    Card& card_;
    const Scenery* scenery_ = nullptr;  // what is being drawn
    glm::ivec2 pixels_{1, 1};           // of the picture
    std::shared_ptr<Texture> white_;
    std::map<std::pair<const char*, unsigned>, GLuint> programs_;
    std::vector<GLuint> lit_;      // those that know the light of this scenery
    std::shared_ptr<Mesh> least_;  // one triangle that shows nothing
    GLuint instances_ = 0;
    GLuint surfaces_ = 0;                                         // the layout of whatever is not still
    GLuint corners_ = 0, smallCorners_ = 0, smallTriangles_ = 0;  // what changes in every frame
    GLuint empty_ = 0;                                            // a layout without attributes

    // The sun's pictures: of what stands still, and with what moves on top.
    SunPicture standing_, present_;
    unsigned standingFor_ = 0;         // the static batch's changes when it was drawn
    std::size_t standingChanges_ = 0;  // since then
    std::vector<Rect> shaded_;         // by what moved in the last frame

    GLuint staticBatch_ = 0, staticBatchCorners_ = 0, staticBatchTriangles_ = 0, groundLight_ = 0;
    unsigned staticBatchChanges_ = 0;

    GLuint behindFrame_ = 0, behindPicture_ = 0;  // how far away the solid things are
    glm::ivec2 behindSize_{0, 0};
    bool hasDepths_ = true;
    GLuint repeating_ = 0;  // how textures of surfaces are read
};

}  // namespace engine
