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

FIELDS(Particles, Renderer, playsAtOnce, loops, duration, delay, rate, burst, maxParticles, life, speed,
       width, angle, spin, spread, radius, gravityScale, drag, stretch, growth, maxScreenSize, startColour,
       endColour, faces, follows, onStopped)
METHODS(Particles, Play, Clear)
REGISTER_COMPONENT(Particles)

namespace {

constexpr float kGravity = 9.81f;

constexpr float kLongestStep = 0.05f;

// Its own dice: what is only seen must not change what the game rolls.
float Between(const glm::vec2& range) {
    static std::minstd_rand dice;
    return range.x + (range.y - range.x) * static_cast<float>(dice() - dice.min()) /
                         static_cast<float>(dice.max() - dice.min());
}

// Anywhere within this angle around z, evenly.
glm::vec3 Stray(float degrees) {
    const float z = Between({std::cos(glm::radians(std::clamp(degrees, 0.0f, 180.0f))), 1});
    const float around = Between({0, glm::radians(360.0f)}), side = std::sqrt(std::max(0.0f, 1 - z * z));
    return {side * std::cos(around), side * std::sin(around), z};
}

}  // namespace

template <class Act>
void Particles::ForEachInTree(Act act) {
    for (const auto& particles : Owner().FindAllInDescendants<Particles>())
        if (particles) act(*particles);
}

void Particles::Play() {
    ForEachInTree([](Particles& one) {
        if (one.IsRunning() && !one.emitting_) one.Begin();
    });
}

void Particles::Stop(StopMode ending) {
    ForEachInTree([=](Particles& one) {
        one.emitting_ = false;
        if (ending == StopMode::StopEmitting) return;
        one.playing_ = false;
        one.particles_.clear();
    });
}

void Particles::Clear() {
    ForEachInTree([](Particles& one) { one.particles_.clear(); });
}

void Particles::OnActivated() {
    Renderer::OnActivated();
    if (playsAtOnce) Begin();
}

void Particles::Begin() {
    time_ = -delay - 1e-6f;
    unemitted_ = 0;
    playing_ = emitting_ = fresh_ = true;
}

void Particles::OnDeactivated() {
    Renderer::OnDeactivated();
    playing_ = emitting_ = false;
    particles_.clear();
}

void Particles::Emit(int count) {
    if (count > 3)
        count =
            std::max(3, static_cast<int>(static_cast<float>(count) * Quality::Instance().particleDensity));
    const Pose& pose = Owner().Global();
    for (; count > 0 && particles_.size() < static_cast<std::size_t>(std::max(maxParticles, 0)); --count) {
        const glm::vec3 start = Stray(180) * (radius * std::cbrt(Between({0, 1})));
        const glm::vec3 flight = Stray(spread) * Between(speed);
        particles_.push_back({follows ? start : pose.FromLocal(start),
                              follows ? flight : pose.rotation * flight, 0, std::max(Between(life), 0.001f),
                              Between(width), Between(angle), Between(spin)});
    }
}

void Particles::Move(float seconds) {
    const float slows = std::max(0.0f, 1 - drag * seconds);
    for (Particle& one : particles_) {
        one.age += seconds;
        one.velocity.y -= gravityScale * kGravity * seconds;
        one.velocity *= slows;
        one.position += one.velocity * seconds;
        one.angle += one.spin * seconds;
    }
    std::erase_if(particles_, [](const Particle& one) { return one.age >= one.life; });
    if (!emitting_) return;
    const float before = std::exchange(time_, time_ + seconds);
    if (time_ < 0) return;
    if (before < 0) Emit(burst);
    if (time_ >= duration && !loops) {
        emitting_ = false;
        return;
    }
    if (time_ >= duration && duration > 0) {
        time_ = std::fmod(time_, duration);
        Emit(burst);
    }
    unemitted_ += rate * seconds;
    const float whole = std::floor(unemitted_);
    unemitted_ -= whole;
    Emit(static_cast<int>(std::min(whole, 1e6f)));
}

void Particles::OnLateFrame() {
    if (!playing_) return;
    // The first frame shows its first moment: a flash is seen however long frames take.
    const double passed = std::exchange(fresh_, false) ? 1e-5 : World::current->clock.delta;
    for (float left = static_cast<float>(passed); left > 0; left -= kLongestStep)
        Move(std::min(left, kLongestStep));
    if (emitting_ || !particles_.empty()) return;
    playing_ = false;
    onStopped();
}

Aabb Particles::Bounds() const {
    const Pose& pose = Owner().Global();
    Aabb all{pose.position, pose.position};
    for (const Particle& one : particles_) {
        const glm::vec3 place = follows ? pose.FromLocal(one.position) : one.position;
        const glm::vec3 half(one.width * std::max(growth, 1.0f));
        all.Include(place - half), all.Include(place + half);
    }
    return all;
}

void Particles::AddDrawCalls(DrawList& scenery) const {
    if (particles_.empty() || !scenery.view.Intersects(Bounds())) return;
    const Pose& pose = Owner().Global();
    const float scale = std::max({std::abs(pose.scale.x), std::abs(pose.scale.y), std::abs(pose.scale.z)});
    std::vector<std::pair<float, const Particle*>> order;
    for (const Particle& one : particles_) {
        const glm::vec3 place = follows ? pose.FromLocal(one.position) : one.position;
        order.emplace_back(-glm::dot(place - scenery.eye, scenery.forward), &one);
    }
    std::sort(order.begin(), order.end());

    std::vector<Mesh::Vertex> corners;
    float widest = 0;
    for (const auto& [distance, one] : order) {
        glm::vec3 place = follows ? pose.FromLocal(one->position) : one->position;
        const float part = one->age / one->life;
        const float turn = glm::radians(one->angle), c = std::cos(turn), s = std::sin(turn);
        glm::vec3 x = scenery.right * c + scenery.up * s, y = scenery.up * c - scenery.right * s;
        float tail = 0;  // half of it
        if (faces == Faces::Still) {
            const glm::vec3 right = pose.rotation * glm::vec3(1, 0, 0),
                            up = pose.rotation * glm::vec3(0, 1, 0);
            x = right * c + up * s, y = up * c - right * s;
        } else if (faces == Faces::Flight && one->velocity != glm::vec3(0)) {
            const glm::vec3 flight = follows ? pose.rotation * one->velocity : one->velocity;
            y = glm::normalize(flight);
            x = Normalised(glm::cross(y, place - scenery.eye));
            tail = glm::length(flight) * std::min(stretch, one->age) / 2;  // not beyond its start
            place -= y * tail;
        }
        float half = one->width * scale * (1 + (growth - 1) * part) / 2;
        if (maxScreenSize > 0) {  // where it is nearest
            const float along = std::clamp(glm::dot(scenery.eye - place, y), -tail, tail);
            half = std::min(half, maxScreenSize * glm::distance(place + y * along, scenery.eye) / 2);
        }
        widest = std::max(widest, half);
        const float length = half + tail;
        const std::uint32_t colour = PackColour(Mix(startColour, endColour, part));
        const auto add = [&](float along, float across) {
            corners.push_back({place + x * half * along + y * length * across,
                               {0, 1, 0},
                               {along / 2 + 0.5f, 0.5f - across / 2},
                               colour});
        };
        add(-1, -1), add(1, -1), add(1, 1), add(-1, 1);
    }
    scenery.Add(*this, corners, pose.position, nullptr, faces == Faces::Camera ? widest / 2 : 0);
}

}  // namespace engine
