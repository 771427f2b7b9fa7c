// Takes pictures of models: thumbnails, loading screens, maps from above. Needs OpenGL, but no display.
#pragma once

#include <memory>
#include <optional>

#include "engine/assets/template.h"
#include "engine/assets/texture.h"
#include "engine/render/window.h"
#include "tools/json_node.h"

namespace tools {

struct Shot {
    glm::ivec2 size{280, 168};  // in pixels
    glm::vec2 turn{12, 220};    // where the camera looks: down, and round about. It finds its place by itself
    float lens = 20;            // degrees it sees from top to bottom
    float fill = 0.9f;          // how much of the picture the models take
    std::optional<glm::vec3> eye;        // a place for the camera, which then looks as `turn` says
    std::optional<engine::Colour> tint;  // only the outline, filled with this
    float fades = 0;     // how much of the picture, from below, lets what it cuts off fade out
    double seconds = 0;  // that the models move before

    // The keys of the same names; throws for what makes no sense.
    static Shot Read(const std::string& file, const JsonNode& source);
};

class OffscreenRenderer {
public:
    // What is empty in the scene, which is packed as templates are, is see-through in the picture. Without a
    // light it gets a sun.
    std::shared_ptr<engine::Texture> Take(const Shot& shot, const std::string& scene);

private:
    std::unique_ptr<engine::Window> window_;  // as large as the last picture
};

}  // namespace tools
