// What lies on the graphics card: textures and meshes, brought there when they are first drawn and again when
// they have changed. Only the files that draw include this.
#pragma once

#include <epoxy/gl.h>

#include <memory>
#include <string>
#include <unordered_map>

#include "engine/assets/mesh.h"
#include "engine/assets/texture.h"

namespace engine {

// The same shaders serve OpenGL 3.3 and ES 3.0. Throws when they don't compile.
GLuint LinkProgram(const std::string& vertexShader, const std::string& fragmentShader);

class GpuResources {
public:
    void Bind(const std::shared_ptr<const Texture>& texture);
    // Into the present layout: its corners are attributes 0 to 3, its coarse triangles follow the others.
    void Bind(const std::shared_ptr<const Mesh>& mesh);
    // Triangles for so many, four corners each, as the present indices.
    void BindQuadIndices(std::size_t count);
    void FreeUnused();  // what nobody uses any longer

    // Says where attributes 0 to 3 stand in the bound buffer, of corners as they are in a mesh.
    static void SetVertexAttributes();

private:
    struct Copy {
        std::weak_ptr<const Asset> of;
        GLuint id = 0;  // of a texture, or of a mesh's corners
        GLuint triangles = 0;
        unsigned changes = 0;
    };
    std::unordered_map<const Asset*, Copy> textures_, meshes_;
    GLuint rectangles_ = 0;
    std::size_t rectangleCount_ = 0;
};

// Where a picture is drawn: with a depth, and several samples a pixel if asked for. Without those it can be
// read as a texture.
class RenderTarget {
public:
    RenderTarget() = default;
    RenderTarget(const glm::ivec2& size, int samples) { Resize(size, samples); }
    ~RenderTarget() { Free(); }
    RenderTarget(const RenderTarget&) = delete;
    RenderTarget& operator=(const RenderTarget&) = delete;

    void Resize(const glm::ivec2& size, int samples);  // anew when they differ
    void UseWindow(const glm::ivec2& size);            // from now on this is the window's own picture
    void CopyTo(GLuint frame) const;                   // of the same size
    std::shared_ptr<Texture> Read() const;

    GLuint Framebuffer() const { return frame_; }
    GLuint TextureId() const { return picture_; }  // 0 if it has several samples
    const glm::ivec2& Size() const { return size_; }

private:
    void Free();

    GLuint frame_ = 0, picture_ = 0, colour_ = 0, depth_ = 0;
    glm::ivec2 size_{0, 0};
    int samples_ = 0;
};

}  // namespace engine
