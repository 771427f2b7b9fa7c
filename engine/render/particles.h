// Many small pictures that fly, grow and fade: smoke, sparks, shells. An effect is a tree of such objects,
// played and stopped together. They fly on whether somebody looks or not.
//
// Two numbers are the least and the most that each particle gets. They start along the object's z.
#pragma once

#include "engine/render/renderer.h"
#include "engine/scene/event.h"

namespace engine {

class Particles : public Renderer {
public:
    enum class Faces : int {
        Camera,
        Flight,  // the camera, drawn out along its way: sparks, tracers
        Still    // lies across the object's z: marks on a wall
    };
    enum class StopMode : int { StopEmitting, StopAndClear };

    bool playsAtOnce = true;  // whenever it is switched on
    bool loops = true;
    float duration = 1;  // of a round, in seconds
    float delay = 0;     // before the first round
    float rate = 10;     // particles a second
    int burst = 0;       // and these at the start of each round
    int maxParticles = 500;

    glm::vec2 life{1, 1};
    glm::vec2 speed{1, 1};
    glm::vec2 width{0.1f, 0.1f};
    glm::vec2 angle{0, 0};    // degrees
    glm::vec2 spin{0, 0};     // degrees a second
    float spread = 20;        // degrees they stray from z; 180 is every way
    float radius = 0;         // they start within this distance
    float gravityScale = 0;   // 1 is as fast as a stone, less than 0 rises
    float drag = 0;           // the part of its speed it loses in a second
    float stretch = 0.05f;    // seconds of flight that Faces::Flight shows
    float growth = 1;         // how many times as wide it ends
    float maxScreenSize = 0;  // from near none looks wider than this, times its distance; 0 is any width
    Colour startColour{1, 1, 1, 1}, endColour{1, 1, 1, 0};
    Faces faces = Faces::Camera;
    bool follows = false;  // moves with the object instead of staying behind

    Event onStopped;  // by itself or told to, when the last particle has gone; never after
                      // StopMode::StopAndClear
    HAS_FIELDS(Particles)

    Particles() { shadows = Shadows::Off; }

    // Those below take part.
    void Play();
    void Stop(StopMode ending = StopMode::StopEmitting);
    void Clear();  // removes what flies, and goes on

    bool IsPlaying() const { return playing_; }  // until the last particle has gone
    std::size_t Count() const { return particles_.size(); }
    Aabb Bounds() const override;

private:
    struct Particle {
        glm::vec3 position, velocity;
        float age, life, width, angle, spin;
    };
    template <class Act>
    void ForEachInTree(Act act);
    void Begin();
    void Emit(int count);
    void Move(float seconds);
    void OnActivated() override;
    void OnDeactivated() override;
    void OnLateFrame() override;
    void AddDrawCalls(DrawList& scenery) const override;

    std::vector<Particle> particles_;  // in the world or, if it follows, around the object
    bool playing_ = false;
    bool emitting_ = false;
    bool fresh_ = false;   // its first frame is still to come
    float time_ = 0;       // since the round began; less than 0 waits
    float unemitted_ = 0;  // parts of a particle
};

}  // namespace engine
