// What a tour can ask of a match besides what its widgets show.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/application/program.h"
#include "engine/render/camera.h"
#include "engine/render/renderer.h"
#include "engine/scene/world.h"

class TourConditions {
public:
    using Picture = std::shared_ptr<engine::Texture>;

    explicit TourConditions(std::function<Picture()> draw) : draw_(std::move(draw)) {}  // the next frame

    // An enemy is in the picture: where he stands it changes as soon as he isn't drawn.
    bool SeesAnEnemy() const {
        using engine::Renderer;
        const auto eye = Eye();
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        const auto me = mode ? mode->GetGamePlayer() : nullptr;
        if (!eye || !me) return false;
        for (const auto& [index, other] : mode->Get3rdPlayerDictionary()) {
            const bool isEnemy = other && !other->IsDead && !mode->IsSameTeam(*me, *other);
            const auto figure = isEnemy ? other->GetTrans() : nullptr;
            if (!figure) continue;
            const auto surfaces =
                figure->FindAllInDescendants<engine::SkinnedRenderer>(engine::ObjectFilter::Active);
            if (surfaces.empty() || !surfaces[0]->IsVisible()) continue;
            const auto place = eye->ToScreen(surfaces[0]->Bounds().Centre());
            const Picture with = draw_();
            std::vector<Renderer::Shadows> before;
            for (const auto& surface : surfaces)
                before.push_back(std::exchange(surface->shadows, Renderer::Shadows::Only));
            const Picture without = draw_();
            for (std::size_t i = 0; i < surfaces.size(); ++i)
                if (surfaces[i]) surfaces[i]->shadows = before[i];
            if (Difference(*with, *without, place) > kPlain) return true;
        }
        return false;
    }

    // The world fills much of the picture, and is neither dark nor covered: most of it changes if nothing far
    // away is drawn.
    bool SeesTheWorld() const {
        const auto eye = Eye();
        if (!eye) return false;
        const Picture with = draw_();
        const float farthest = std::exchange(eye->farthest, eye->nearest * 2);
        const Picture without = draw_();
        if (eye) eye->farthest = farthest;
        const auto &seen = with->Pixels(), &empty = without->Pixels();
        std::size_t world = 0;
        for (std::size_t at = 0; at < std::min(seen.size(), empty.size()); at += 4)
            world += std::max({seen[at], seen[at + 1], seen[at + 2]}) > kPlain &&
                     Difference(&seen[at], &empty[at]) > kPlain;
        return world * 3 > seen.size() / 4;
    }

    // It is another one who stands there and looks so.
    bool SeesThroughAnother() const {
        const auto eye = Eye();
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        if (!eye || !mode) return false;
        const auto me = mode->GetGamePlayer();
        const engine::Pose& seen = eye->Owner().Global();
        for (const auto& [index, other] : mode->Get3rdPlayerDictionary()) {
            if (!other || other->IsDead || (me && me->IsPlayer(index))) continue;
            constexpr glm::vec3 kAhead(0, 0, 1), kFlat(1, 0, 1);
            constexpr float kClose = 1.5f, kSame = 0.97f;
            const bool isHis = glm::length((seen.position - other->GetPos()) * kFlat) < kClose;
            if (isHis && glm::dot(seen.rotation * kAhead, other->Gv_LookRot() * kAhead) > kSame)
                return SeesTheWorld();
        }
        return false;
    }

    // He stands at the upper end of something that can be climbed.
    static bool IsUp() {
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        const auto me = mode ? mode->GetGamePlayer() : nullptr;
        if (!me) return false;
        const glm::vec3 feet = me->Owner().Global().position;
        bool isUp = false;
        engine::World::current->Scene().Walk([&](engine::SceneObject& each) {
            const auto top = each.name == "ladder" && each.IsActive() ? each.Find("top") : nullptr;
            const glm::vec3 end = top ? top->Global().position : glm::vec3(1e9f);
            constexpr float kNear = 4;
            isUp |= feet.y > end.y - 1 &&
                    glm::distance(glm::vec2(feet.x, feet.z), glm::vec2(end.x, end.z)) < kNear;
            return isUp;
        });
        return isUp;
    }

    // The crane's load hangs lower than when this was asked first.
    bool IsLoadLowered() {
        const auto load = engine::World::current->Find("load");
        if (!load) return false;
        const float now = load->Global().position.y;
        if (!load_) load_ = now;
        return now < *load_ - 1;
    }

private:
    static constexpr int kPlain = 24;  // of 255

    static engine::Ref<engine::Camera> Eye() {
        for (engine::Camera* camera : engine::Camera::AllInDrawOrder())
            if (!camera->flat) return camera;
        return nullptr;
    }

    static int Difference(const std::uint8_t* one, const std::uint8_t* other) {
        int most = 0;
        for (int colour = 0; colour < 3; ++colour)
            most = std::max(most, std::abs(one[colour] - other[colour]));
        return most;
    }

    // The mean of a few pixels around that place.
    static int Difference(const engine::Texture& a, const engine::Texture& b, const glm::vec3& place) {
        const glm::ivec2 size = a.Size(), middle(place.x, static_cast<float>(size.y) - place.y);
        int sum = 0, count = 0;
        for (int y = -3; y <= 3; ++y)
            for (int x = -3; x <= 3; ++x) {
                const glm::ivec2 at = middle + glm::ivec2(x, y);
                if (at.x < 0 || at.y < 0 || at.x >= size.x || at.y >= size.y) continue;
                const std::size_t pixel = static_cast<std::size_t>(at.y * size.x + at.x) * 4;
                sum += Difference(&a.Pixels()[pixel], &b.Pixels()[pixel]), ++count;
            }
        return count ? sum / count : 0;
    }

    const std::function<Picture()> draw_;
    std::optional<float> load_;
};
