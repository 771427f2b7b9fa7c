#include "engine/render/particles.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <random>

#include "engine/core/maths.h"
#include "engine/render/draw_list.h"
#include "engine/render/quality.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(Particles, Renderer, playsOnActivation, loops, duration, delay, emissionRate, burstCount, maxParticles,
       life, speed, width, angle, spin, spreadAngle, radius, gravityScale, drag, streakDuration, endScale,
       maxScreenSize, startColour, endColour, alignment, movesWithObject, onStopped)
METHODS(Particles, Play, Clear)
REGISTER_COMPONENT(Particles)

namespace {

constexpr float kGravity = 9.81f;  // metres per second squared

// Particles have their own random numbers, so that effects don't change those of the game.
float RandomBetween(const glm::vec2& range) {
    static std::minstd_rand generator;
    return range.x + (range.y - range.x) * static_cast<float>(generator() - generator.min()) /
                         static_cast<float>(generator.max() - generator.min());
}

// Returns a random direction at most `maxAngle` degrees away from z. All such directions are equally likely.
glm::vec3 RandomDirection(float maxAngle) {
    const float z = RandomBetween({std::cos(glm::radians(std::clamp(maxAngle, 0.0f, 180.0f))), 1});
    const float angleAroundZ = RandomBetween({0, glm::radians(360.0f)});
    const float distanceFromZ = std::sqrt(std::max(0.0f, 1 - z * z));
    return {distanceFromZ * std::cos(angleAroundZ), distanceFromZ * std::sin(angleAroundZ), z};
}

// Returns how many of `count` particles are emitted with the current graphics settings. Small bursts stay as
// they are.
int ReduceByQuality(int count) {
    constexpr int kMinReducedCount = 3;
    if (count <= kMinReducedCount) return count;
    const float reducedCount = static_cast<float>(count) * Quality::Instance().particleDensity;
    return std::max(kMinReducedCount, static_cast<int>(reducedCount));
}

// Appends the four vertices of a quad that shows the whole texture.
void AppendQuad(const glm::vec3& centre, const glm::vec3& halfRight, const glm::vec3& halfUp,
                std::uint32_t colour, std::vector<Mesh::Vertex>& vertices) {
    for (const glm::vec2& corner : kQuadCorners)
        vertices.push_back({.position = centre + halfRight * corner.x + halfUp * corner.y,
                            .normal = {0, 1, 0},
                            .uv = CornerUv(corner),
                            .colour = colour});
}

}  // namespace

// Calls the function for the particle systems of this object and all its descendants, which are one effect.
template <class Function>
void Particles::ForEachInTree(Function function) {
    for (const auto& particles : Owner().FindAllInDescendants<Particles>())
        if (particles) function(*particles);
}

void Particles::Play() {
    ForEachInTree([](Particles& system) {
        if (system.IsRunning() && !system.isEmitting_) system.StartEmitting();
    });
}

void Particles::Stop(StopMode mode) {
    ForEachInTree([=](Particles& system) {
        system.isEmitting_ = false;
        if (mode == StopMode::StopEmitting) return;
        system.isPlaying_ = false;
        system.particles_.clear();
    });
}

void Particles::Clear() {
    ForEachInTree([](Particles& system) { system.particles_.clear(); });
}

void Particles::OnActivated() {
    Renderer::OnActivated();
    if (playsOnActivation) StartEmitting();
}

void Particles::StartEmitting() {
    // Even without a `delay`, the effect starts a moment before its first cycle, which begins with a burst.
    // With a negative `delay`, it starts in the middle of the cycle, without the burst.
    constexpr float kShortestDelay = 1e-6f;  // seconds
    cycleTime_ = -(delay + kShortestDelay);
    fractionOfNextParticle_ = 0;
    isPlaying_ = isEmitting_ = isFirstFrame_ = true;
}

void Particles::OnDeactivated() {
    Renderer::OnDeactivated();
    isPlaying_ = isEmitting_ = false;
    particles_.clear();
}

// Adds up to `count` particles, or fewer with low graphics settings.
void Particles::Emit(int count) {
    const Pose& objectPose = Owner().WorldPose();
    const auto limit = static_cast<std::size_t>(std::max(maxParticles, 0));
    for (int i = ReduceByQuality(count); i > 0 && particles_.size() < limit; --i)
        particles_.push_back(MakeParticle(objectPose));
}

// Returns a new particle with random values from the settings.
Particles::Particle Particles::MakeParticle(const Pose& objectPose) const {
    constexpr float kAllDirections = 180;
    // Without the cube root, particles would start closer together near the sphere's centre than further out.
    const glm::vec3 localPosition =
        RandomDirection(kAllDirections) * (radius * std::cbrt(RandomBetween({0, 1})));
    const glm::vec3 localVelocity = RandomDirection(spreadAngle) * RandomBetween(speed);
    return {.position = movesWithObject ? localPosition : objectPose.FromLocal(localPosition),
            .velocity = movesWithObject ? localVelocity : objectPose.rotation * localVelocity,
            .age = 0,
            .life = std::max(RandomBetween(life), 0.001f),  // ages are divided by it
            .width = RandomBetween(width),
            .angle = RandomBetween(angle),
            .spin = RandomBetween(spin)};
}

// Moves all particles on by a time step in seconds, and removes those at the end of their life.
void Particles::MoveParticles(float timeStep) {
    const float speedFactor = std::max(0.0f, 1 - drag * timeStep);
    for (Particle& particle : particles_) {
        particle.age += timeStep;
        particle.velocity.y -= gravityScale * kGravity * timeStep;
        particle.velocity *= speedFactor;
        particle.position += particle.velocity * timeStep;
        particle.angle += particle.spin * timeStep;
    }
    std::erase_if(particles_, [](const Particle& particle) { return particle.age >= particle.life; });
}

// Emits the particles that are due in a time step: a burst at the start of each cycle, and `emissionRate`
// particles per second.
void Particles::EmitDuring(float timeStep) {
    const bool wasDelayed = cycleTime_ < 0;
    cycleTime_ += timeStep;
    const bool isDelayed = cycleTime_ < 0;
    if (isDelayed) return;
    if (wasDelayed) Emit(burstCount);
    if (cycleTime_ >= duration) StartNextCycleOrStop();
    if (isEmitting_) EmitSteadily(timeStep);
}

void Particles::StartNextCycleOrStop() {
    if (!loops) {
        isEmitting_ = false;
    } else if (duration > 0) {  // otherwise the effect has no cycles, and only emits steadily
        cycleTime_ = std::fmod(cycleTime_, duration);
        Emit(burstCount);
    }
}

// Emits `emissionRate` particles per second. The fraction of a particle that is left over is kept for the
// next time step, so that low rates work, too.
void Particles::EmitSteadily(float timeStep) {
    constexpr float kMaxCount = 1e6f;  // an int can't hold every float
    fractionOfNextParticle_ += emissionRate * timeStep;
    const float wholeParticles = std::floor(fractionOfNextParticle_);
    fractionOfNextParticle_ -= wholeParticles;
    Emit(static_cast<int>(std::min(wholeParticles, kMaxCount)));
}

// Moves the effect on by the time of the frame. Raises onStopped when the last particle has disappeared.
void Particles::OnLateFrame() {
    if (!isPlaying_) return;
    // The first frame shows the effect's first moment, so that even a short flash is seen when frames take
    // long. The time isn't 0, because Simulate() has to emit the first burst.
    constexpr double kFirstTimeStep = 1e-5;  // seconds
    const double elapsed = isFirstFrame_ ? kFirstTimeStep : World::current->clock.deltaTime;
    isFirstFrame_ = false;
    Simulate(static_cast<float>(elapsed));
    const bool hasEnded = !isEmitting_ && particles_.empty();
    if (hasEnded) {
        isPlaying_ = false;
        onStopped();
    }
}

// Moves and emits particles. A long time is divided into steps. Otherwise particles would leave their curved
// path, and many of them would be emitted at the same point.
void Particles::Simulate(float seconds) {
    constexpr float kMaxTimeStep = 0.05f;  // seconds
    for (float remainingTime = seconds; remainingTime > 0; remainingTime -= kMaxTimeStep) {
        const float timeStep = std::min(remainingTime, kMaxTimeStep);
        MoveParticles(timeStep);
        if (isEmitting_) EmitDuring(timeStep);
    }
}

glm::vec3 Particles::WorldPosition(const Particle& particle, const Pose& pose) const {
    return movesWithObject ? pose.FromLocal(particle.position) : particle.position;
}

// Returns a box around all particles, with room for the greatest width that they get during their life. The
// object's scale and the length of streaks aren't counted.
Aabb Particles::Bounds() const {
    const Pose& pose = Owner().WorldPose();
    Aabb box{pose.position, pose.position};
    for (const Particle& particle : particles_) {
        const glm::vec3 position = WorldPosition(particle, pose);
        const glm::vec3 halfSize(particle.width * std::max(endScale, 1.0f));
        box.Include(position - halfSize);
        box.Include(position + halfSize);
    }
    return box;
}

// Returns the position and direction of a streak, which reaches from the particle back along its path, and
// faces the camera. MakeBillboard() sets the width and height.
Particles::Billboard Particles::PlaceStreak(const Particle& particle, const Pose& pose,
                                            const glm::vec3& eye) const {
    Billboard streak;
    streak.centre = WorldPosition(particle, pose);
    const glm::vec3 velocity = movesWithObject ? pose.rotation * particle.velocity : particle.velocity;
    streak.up = glm::normalize(velocity);
    streak.right = Normalised(glm::cross(streak.up, streak.centre - eye));
    // The streak doesn't begin before the point where the particle was emitted.
    streak.halfStreakLength = glm::length(velocity) * std::min(streakDuration, particle.age) / 2;
    streak.centre -= streak.up * streak.halfStreakLength;
    return streak;
}

// Returns the position and direction of the rectangle that shows a particle: a streak if the particle moves
// and has Alignment::Velocity, otherwise a square. MakeBillboard() sets the width and height.
Particles::Billboard Particles::PlaceBillboard(const Particle& particle, const Pose& pose,
                                               const DrawList& drawList) const {
    const bool isStreak = alignment == Alignment::Velocity && particle.velocity != glm::vec3(0);
    if (isStreak) return PlaceStreak(particle, pose, drawList.eye);
    Billboard square;
    square.centre = WorldPosition(particle, pose);
    const float angle = glm::radians(particle.angle), cosine = std::cos(angle), sine = std::sin(angle);
    square.right = drawList.right * cosine + drawList.up * sine;
    square.up = drawList.up * cosine - drawList.right * sine;
    return square;
}

// Returns how wide a particle is at its age, in metres.
float Particles::CurrentWidth(const Particle& particle, const Pose& pose) const {
    const glm::vec3 scale = glm::abs(pose.scale);
    const float objectScale = std::max({scale.x, scale.y, scale.z});
    const float ageFraction = particle.age / particle.life;  // 0 for a new particle, 1 at the end of its life
    const float ageScale = 1 + (endScale - 1) * ageFraction;
    return particle.width * objectScale * ageScale;
}

// Returns how wide a particle may be, so that it doesn't cover the whole screen when it flies past the
// camera. The limit depends on the distance from the camera to the nearest point of the particle's streak.
float Particles::MaxWidth(const Billboard& billboard, const glm::vec3& eye) const {
    const float nearestOffset = std::clamp(glm::dot(eye - billboard.centre, billboard.up),
                                           -billboard.halfStreakLength, billboard.halfStreakLength);
    const glm::vec3 nearestPoint = billboard.centre + billboard.up * nearestOffset;
    return maxScreenSize * glm::distance(nearestPoint, eye);
}

// Returns the rectangle that shows a particle.
Particles::Billboard Particles::MakeBillboard(const Particle& particle, const Pose& pose,
                                              const DrawList& drawList) const {
    Billboard billboard = PlaceBillboard(particle, pose, drawList);
    float billboardWidth = CurrentWidth(particle, pose);
    if (maxScreenSize > 0) billboardWidth = std::min(billboardWidth, MaxWidth(billboard, drawList.eye));
    billboard.halfWidth = billboardWidth / 2;
    billboard.halfHeight = billboard.halfWidth + billboard.halfStreakLength;
    return billboard;
}

// Returns all particles from far to near, because each is blended over those behind it. The first value of a
// pair is the particle's negative distance from the camera, so that sorting puts the farthest particle first.
std::vector<std::pair<float, const Particles::Particle*>> Particles::SortFarthestFirst(
    const DrawList& drawList) const {
    const Pose& pose = Owner().WorldPose();
    std::vector<std::pair<float, const Particle*>> farthestFirst;
    farthestFirst.reserve(particles_.size());
    for (const Particle& particle : particles_) {
        const glm::vec3 fromCamera = WorldPosition(particle, pose) - drawList.eye;
        farthestFirst.emplace_back(-glm::dot(fromCamera, drawList.forward), &particle);
    }
    std::sort(farthestFirst.begin(), farthestFirst.end());
    return farthestFirst;
}

// Returns within how many metres in front of a surface the particles fade out. Only smoke does, because a
// line would show where its rectangles cut into a wall. Streaks, such as sparks, stay sharp.
float Particles::DepthFadeDistance(float largestHalfWidth) const {
    const bool isSmoke = alignment == Alignment::Camera;
    return isSmoke ? largestHalfWidth / 2 : 0;
}

// Draws each particle as a rectangle, from far to near because they are transparent.
void Particles::AddTo(DrawList& drawList) const {
    if (particles_.empty() || !drawList.view.Intersects(Bounds())) return;
    const Pose& pose = Owner().WorldPose();
    std::vector<Mesh::Vertex> vertices;
    vertices.reserve(particles_.size() * kVerticesPerQuad);
    float largestHalfWidth = 0;
    for (const auto& [negativeDistance, particle] : SortFarthestFirst(drawList)) {
        const Billboard billboard = MakeBillboard(*particle, pose, drawList);
        largestHalfWidth = std::max(largestHalfWidth, billboard.halfWidth);
        const std::uint32_t colour = PackColour(Mix(startColour, endColour, particle->age / particle->life));
        AppendQuad(billboard.centre, billboard.right * billboard.halfWidth,
                   billboard.up * billboard.halfHeight, colour, vertices);
    }
    drawList.AddTransparentQuads(*this, vertices, /*sortPosition=*/pose.position,
                                 DrawList::kTextureOfMaterial, DepthFadeDistance(largestHalfWidth));
}

}  // namespace engine
