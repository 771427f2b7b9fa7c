// Conditions that the steps of a tour can wait for in a match. In a tour, the game plays by itself and takes
// screenshots. Widgets are checked elsewhere, in tools/tour.cpp.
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
    using Screenshot = std::shared_ptr<engine::Texture>;

    // `takeScreenshot` runs the next frame and returns its screenshot.
    explicit TourConditions(std::function<Screenshot()> takeScreenshot)
        : takeScreenshot_(std::move(takeScreenshot)) {}

    // Whether the player sees an enemy on the screen.
    bool IsEnemyVisible() const {
        const auto camera = WorldCamera();
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        const auto player = mode ? mode->GetGamePlayer() : nullptr;
        if (!camera || !player) return false;
        for (const auto& [index, other] : mode->Get3rdPlayerDictionary()) {
            const bool isEnemy = other && !other->IsDead && !mode->IsSameTeam(*player, *other);
            const auto model = isEnemy ? other->GetTrans() : nullptr;
            if (model && IsVisible(*model, *camera)) return true;
        }
        return false;
    }

    // Whether the world fills a third of the screen, and is neither dark nor covered there. Compares a normal
    // screenshot with one that leaves out everything but the nearest objects.
    bool IsWorldVisible() const {
        const auto camera = WorldCamera();
        if (!camera) return false;
        const Screenshot normal = takeScreenshot_();
        const float farPlane = camera->farPlane;
        camera->farPlane = camera->nearPlane * 2;
        const Screenshot empty = takeScreenshot_();
        if (camera) camera->farPlane = farPlane;  // the camera may be gone if the match has ended meanwhile

        const auto &normalPixels = normal->Pixels(), &emptyPixels = empty->Pixels();
        std::size_t worldPixels = 0;
        for (std::size_t i = 0; i < std::min(normalPixels.size(), emptyPixels.size()); i += 4) {
            const std::uint8_t* const pixel = &normalPixels[i];
            const bool isDark = std::max({pixel[0], pixel[1], pixel[2]}) <= kVisibleDifference;
            if (!isDark && Difference(pixel, &emptyPixels[i]) > kVisibleDifference) ++worldPixels;
        }
        const std::size_t pixelCount = normalPixels.size() / 4;
        return worldPixels * 3 > pixelCount;
    }

    // Whether the dead player watches through the eyes of another one: the camera is where another player
    // stands, and points where that player looks.
    bool IsSpectating() const {
        const auto camera = WorldCamera();
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        if (!camera || !mode) return false;
        const auto player = mode->GetGamePlayer();
        const engine::Pose& view = camera->Owner().WorldPose();
        for (const auto& [index, other] : mode->Get3rdPlayerDictionary()) {
            if (!other || other->IsDead || (player && player->IsPlayer(index))) continue;
            constexpr glm::vec3 kForward(0, 0, 1), kHorizontal(1, 0, 1);
            constexpr float kSamePosition = 1.5f;    // units of the map
            constexpr float kSameDirection = 0.97f;  // the cosine of the angle between both views
            const float distance = glm::length((view.position - other->GetPos()) * kHorizontal);
            const float cosine = glm::dot(view.rotation * kForward, other->Gv_LookRot() * kForward);
            if (distance < kSamePosition && cosine > kSameDirection) return IsWorldVisible();
        }
        return false;
    }

    // Whether the player stands at the upper end of a ladder.
    static bool IsAtLadderTop() {
        GameMode* const mode = GameModeAdapter::Instance().GameMode();
        const auto player = mode ? mode->GetGamePlayer() : nullptr;
        if (!player) return false;
        const glm::vec3 feet = player->Owner().WorldPose().position;
        bool isAtTop = false;
        engine::World::current->Scene().VisitTree([&](engine::SceneObject& object) {
            const bool isLadder = object.name == "ladder" && object.IsActive();
            const auto top = isLadder ? object.FindDescendant("top") : nullptr;
            if (!top) return false;
            constexpr float kNear = 4;
            const glm::vec3 end = top->WorldPose().position;
            const float distance = glm::distance(glm::vec2(feet.x, feet.z), glm::vec2(end.x, end.z));
            isAtTop = feet.y > end.y - 1 && distance < kNear;
            return isAtTop;  // ends the search
        });
        return isAtTop;
    }

    // Whether the crane's load hangs lower than at the first call.
    bool IsLoadLowered() {
        const auto load = engine::World::current->Find("load");
        if (!load) return false;
        const float height = load->WorldPose().position.y;
        if (!firstLoadHeight_) firstLoadHeight_ = height;
        return height < *firstLoadHeight_ - 1;
    }

private:
    // Two colours look different if a channel, which goes from 0 to 255, differs by more than this.
    static constexpr int kVisibleDifference = 24;

    static engine::Ref<engine::Camera> WorldCamera() {
        for (engine::Camera* camera : engine::Camera::AllInDrawOrder())
            if (!camera->isUiCamera) return camera;
        return nullptr;
    }

    // Whether a player's model is on the screen. Compares a screenshot with the model to one without it: if
    // the colour at the model's centre stays the same, something hides it. For the second screenshot, the
    // model's renderers draw only its shadow: the model disappears, but the shadow doesn't change the
    // colours.
    bool IsVisible(engine::SceneObject& model, const engine::Camera& camera) const {
        using engine::Renderer;
        const auto renderers =
            model.FindAllInDescendants<engine::SkinnedRenderer>(engine::ObjectFilter::Active);
        if (renderers.empty() || !renderers[0]->IsVisible()) return false;
        const glm::vec3 centre = camera.ToScreen(renderers[0]->Bounds().Centre());
        const Screenshot withModel = takeScreenshot_();
        std::vector<Renderer::Shadows> previousShadows;
        for (const auto& renderer : renderers)
            previousShadows.push_back(std::exchange(renderer->shadows, Renderer::Shadows::Only));
        const Screenshot withoutModel = takeScreenshot_();
        for (std::size_t i = 0; i < renderers.size(); ++i)
            if (renderers[i]) renderers[i]->shadows = previousShadows[i];
        return AverageDifference(*withModel, *withoutModel, centre) > kVisibleDifference;
    }

    // Returns how different two colours are: the largest difference of red, green and blue.
    static int Difference(const std::uint8_t* pixel, const std::uint8_t* other) {
        int largest = 0;
        for (int channel = 0; channel < 3; ++channel)
            largest = std::max(largest, std::abs(pixel[channel] - other[channel]));
        return largest;
    }

    // Returns how different two screenshots are around a position on the screen, in 7 x 7 pixels.
    static int AverageDifference(const engine::Texture& screenshot, const engine::Texture& other,
                                 const glm::vec3& position) {
        constexpr int kRadius = 3;
        const glm::ivec2 size = screenshot.Size(),
                         centre(position.x, static_cast<float>(size.y) - position.y);
        int sum = 0, count = 0;
        for (int y = centre.y - kRadius; y <= centre.y + kRadius; ++y)
            for (int x = centre.x - kRadius; x <= centre.x + kRadius; ++x) {
                if (x < 0 || y < 0 || x >= size.x || y >= size.y) continue;
                const std::size_t offset = static_cast<std::size_t>(y * size.x + x) * 4;
                sum += Difference(&screenshot.Pixels()[offset], &other.Pixels()[offset]);
                ++count;
            }
        return count > 0 ? sum / count : 0;
    }

    const std::function<Screenshot()> takeScreenshot_;
    std::optional<float> firstLoadHeight_;
};
