// A particle system for smoke, sparks, shells and the like. An effect can be a tree of objects with particle
// systems, which are played and stopped together. Particles also move while no camera sees them.
//
// Each vec2 setting is a range from which every particle gets a random value. Particles start along the
// object's z axis.
#pragma once

#include "engine/render/renderer.h"
#include "engine/scene/event.h"

namespace engine {

class Particles : public Renderer {
public:
    enum class Alignment : int {
        Camera,   // particles face the camera
        Velocity  // particles face the camera and are stretched along their path, like sparks and tracers
    };
    enum class StopMode : int { StopEmitting, StopAndClear };

    bool playsOnActivation = true;
    bool loops = true;
    float duration = 1;       // seconds that a cycle of emission takes
    float delay = 0;          // seconds before the first cycle
    float emissionRate = 10;  // particles per second
    int burstCount = 0;       // particles that are emitted at once when a cycle starts
    int maxParticles = 500;

    // For each particle, a random value between x and y is chosen.
    glm::vec2 life{1, 1};         // seconds until a particle disappears
    glm::vec2 speed{1, 1};        // metres per second
    glm::vec2 width{0.1f, 0.1f};  // metres
    glm::vec2 angle{0, 0};        // the rotation on the screen, in degrees
    glm::vec2 spin{0, 0};         // degrees per second
    float spreadAngle = 20;  // the largest angle between z and the direction of flight; 180 is all directions
    float radius = 0;        // particles start within this distance of the object
    float gravityScale = 0;  // with 1, particles fall like stones; with a negative value, they rise
    float drag = 0;          // the fraction of the speed that is lost per second
    float streakDuration = 0.05f;  // with Alignment::Velocity, how many seconds of flight a particle shows
    float endScale = 1;            // the width at the end of a particle's life, as a multiple of `width`
    float maxScreenSize = 0;       // the largest width of near particles, per metre of distance; 0: no limit
    Colour startColour{1, 1, 1, 1}, endColour{1, 1, 1, 0};
    Alignment alignment = Alignment::Camera;
    bool movesWithObject = false;  // whether emitted particles move along with the object

    // Fires when the last particle has disappeared, but not after StopMode::StopAndClear.
    Event onStopped;
    HAS_FIELDS(Particles)

    Particles() { shadows = Shadows::Off; }

    // Play(), Stop() and Clear() also affect the particle systems of all descendants.
    void Play();
    void Stop(StopMode mode = StopMode::StopEmitting);
    void Clear();  // removes all particles, but continues to emit new ones

    bool IsPlaying() const { return isPlaying_; }  // until the last particle has disappeared
    std::size_t Count() const { return particles_.size(); }
    Aabb Bounds() const override;

private:
    struct Particle {
        glm::vec3 position, velocity;
        float age, life, width, angle, spin;
    };
    struct Billboard {  // the rectangle that shows a particle
        glm::vec3 centre, right, up;
        float halfStreakLength = 0;  // half the length of the path that is shown, in metres
        float halfWidth = 0, halfHeight = 0;
    };

    template <class Function>
    void ForEachInTree(Function function);
    void StartEmitting();
    void Emit(int count);
    Particle MakeParticle(const Pose& objectPose) const;
    void Simulate(float seconds);
    void EmitDuring(float timeStep);
    void StartNextCycleOrStop();
    void EmitSteadily(float timeStep);
    void MoveParticles(float timeStep);
    glm::vec3 WorldPosition(const Particle& particle, const Pose& pose) const;
    Billboard PlaceStreak(const Particle& particle, const Pose& pose, const glm::vec3& eye) const;
    Billboard PlaceBillboard(const Particle& particle, const Pose& pose, const DrawList& drawList) const;
    float CurrentWidth(const Particle& particle, const Pose& pose) const;
    float MaxWidth(const Billboard& billboard, const glm::vec3& eye) const;
    Billboard MakeBillboard(const Particle& particle, const Pose& pose, const DrawList& drawList) const;
    std::vector<std::pair<float, const Particle*>> SortFarthestFirst(const DrawList& drawList) const;
    float DepthFadeDistance(float largestHalfWidth) const;
    void OnActivated() override;
    void OnDeactivated() override;
    void OnLateFrame() override;
    void AddTo(DrawList& drawList) const override;

    std::vector<Particle> particles_;  // in the object's space if `movesWithObject`, otherwise in the world's
    bool isPlaying_ = false;
    bool isEmitting_ = false;
    bool isFirstFrame_ = false;
    float cycleTime_ = 0;  // seconds since the current cycle of emission started; negative before the first
    // The fraction of a particle that is due, but not emitted yet, because only whole particles are emitted.
    float fractionOfNextParticle_ = 0;
};

}  // namespace engine
