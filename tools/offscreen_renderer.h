// Renders models into textures: thumbnails, loading screens, maps from above. Needs OpenGL, but no display.
#pragma once

#include <memory>
#include <optional>

#include "engine/assets/template.h"
#include "engine/assets/texture.h"
#include "engine/render/window.h"
#include "tools/json_node.h"

namespace tools {

// How the camera shows a scene. The comment of each member begins with its JSON key.
struct ScreenshotSettings {
    glm::ivec2 size{280, 168};             // "size": pixels
    glm::vec2 cameraPitchAndYaw{12, 220};  // "turn": degrees down, and around the vertical axis
    float fieldOfView = 20;                // "lens": degrees from top to bottom
    float zoom = 0.9f;  // "fill": how large the models are; 1: they fill the image; above 1: a close-up
    std::optional<glm::vec3> cameraPosition;  // "eye"; without it, the camera moves until all models fit
    std::optional<engine::Colour> silhouetteColour;  // "tint": shows only a silhouette in this colour
    float fadedBottomFraction = 0;       // "fades": fraction of the image's height that fades out, from below
    double secondsBeforeScreenshot = 0;  // "seconds" that the models move before the screenshot is taken

    // Throws a SourceError for values that make no sense.
    static ScreenshotSettings Read(const std::string& nameInErrors, const JsonNode& json);
};

class OffscreenRenderer {
public:
    // Returns a screenshot of a scene. `sceneBytes` is the scene as a bundle stores it. Where the scene shows
    // nothing, the texture is transparent. A scene without a light gets a sun. Throws if an error is logged
    // while the scene is loaded or animated.
    std::shared_ptr<engine::Texture> Render(const ScreenshotSettings& settings,
                                            const std::string& sceneBytes);

private:
    engine::Window& OpenWindow(const glm::ivec2& size);

    std::unique_ptr<engine::Window> window_;  // created for the first screenshot, and resized for the others
};

}  // namespace tools
