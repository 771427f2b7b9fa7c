// Textures, meshes, shaders and framebuffers on the graphics card. Only files that draw include this header.
#pragma once

#include <epoxy/gl.h>

#include <functional>
#include <glm/mat4x4.hpp>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>

#include "engine/assets/mesh.h"
#include "engine/assets/texture.h"

namespace engine {

// Compiles and links a program. The same shader texts serve OpenGL 3.3 and ES 3.0, so they must not have a
// #version line, which this function adds. Throws the driver's message if the shaders have errors.
GLuint LinkProgram(const std::string& vertexShaderSource, const std::string& fragmentShaderSource);

// Sets a uniform of the program in use.
void SetUniform(GLuint program, const char* name, float value);
void SetUniform(GLuint program, const char* name, const glm::vec2& value);
void SetUniform(GLuint program, const char* name, const glm::vec3& value);
void SetUniform(GLuint program, const char* name, const glm::vec4& value);
void SetUniform(GLuint program, const char* name, const glm::mat4& value);

// Sets the filter of the bound texture, and repeats its outermost pixels beyond the edge.
void SetTextureFilter(GLint filter);

// Limits drawing and clearing to these pixels. `end` is the first pixel beyond them.
void SetScissor(const glm::ivec2& begin, const glm::ivec2& end);

// Fills the bound buffer with the elements of several lists, one list after the other. `getList` returns the
// list in each element of `lists`, for example a member.
template <class Lists, class GetList = std::identity>
void UploadConcatenated(GLenum target, const Lists& lists, const GetList& getList = {}) {
    std::size_t byteCount = 0;
    for (const auto& list : lists) byteCount += std::span(std::invoke(getList, list)).size_bytes();
    glBufferData(target, static_cast<GLsizeiptr>(byteCount), nullptr, GL_STREAM_DRAW);
    GLintptr offset = 0;
    for (const auto& list : lists) {
        const auto elements = std::span(std::invoke(getList, list));
        const auto listBytes = static_cast<GLsizeiptr>(elements.size_bytes());
        glBufferSubData(target, offset, listBytes, elements.data());
        offset += listBytes;
    }
}

// Creates and binds a framebuffer that only writes depths, into this texture.
GLuint CreateDepthFramebuffer(GLuint texture);

// Keeps copies of textures and meshes on the graphics card. Each is uploaded when it is first bound, and
// again after it has changed.
class GpuResources {
public:
    void Bind(const std::shared_ptr<const Texture>& texture);
    // Binds a mesh to the current vertex array: its vertices as attributes 0 to 3, and its indices. The
    // triangles in full detail come first, and then those in low detail.
    void Bind(const std::shared_ptr<const Mesh>& mesh);
    // Binds indices for drawing at least `count` quads, which have four vertices each.
    void BindQuadIndices(std::size_t count);
    // Draws quads with the indices that BindQuadIndices() has bound.
    static void DrawQuads(std::size_t firstQuad, std::size_t quadCount);
    void FreeGpuCopiesOfDestroyedAssets();

    // Sets attributes 0 to 3 of the current vertex array to the Mesh::Vertex data in the bound buffer.
    static void SetVertexAttributes();

private:
    struct GpuTexture {
        std::weak_ptr<const Asset> original;  // expires when the texture is destroyed
        GLuint texture = 0;
        std::optional<unsigned> uploadedRevision;  // the original's Revision() when it was uploaded
        void Free() const;
    };
    struct GpuMesh {
        std::weak_ptr<const Asset> original;
        GLuint vertexBuffer = 0, indexBuffer = 0;
        std::optional<unsigned> uploadedRevision;
        void Free() const;
    };
    std::unordered_map<const Asset*, GpuTexture> textures_;
    std::unordered_map<const Asset*, GpuMesh> meshes_;
    GLuint quadIndexBuffer_ = 0;
    std::size_t quadCount_ = 0;  // the number of quads for which quadIndexBuffer_ has indices
};

// A framebuffer with colours and depth. Shaders can read its colours as a texture. A multisampled target has
// to be copied into one without multisampling first.
class RenderTarget {
public:
    RenderTarget() = default;
    RenderTarget(const glm::ivec2& size, int sampleCount) { SetSizeAndSamples(size, sampleCount); }
    ~RenderTarget() { Free(); }
    RenderTarget(const RenderTarget&) = delete;
    RenderTarget& operator=(const RenderTarget&) = delete;

    static constexpr int kNoMultisampling = 0;  // as the number of samples for each pixel

    // Loses the content if the size or the number of samples for each pixel changes.
    void SetSizeAndSamples(const glm::ivec2& size, int sampleCount);
    // From now on, draws straight into the window instead of a framebuffer of its own.
    void UseWindow(const glm::ivec2& size);
    void CopyTo(GLuint framebuffer) const;  // into a framebuffer of the same size
    std::shared_ptr<Texture> ReadPixels() const;

    GLuint Framebuffer() const { return framebuffer_; }
    GLuint TextureId() const { return colourTexture_; }  // 0 with multisampling
    const glm::ivec2& Size() const { return size_; }

private:
    void Free();

    GLuint framebuffer_ = 0, colourTexture_ = 0, colourBuffer_ = 0, depthBuffer_ = 0;
    glm::ivec2 size_{0, 0};
    int sampleCount_ = kNoMultisampling;
};

}  // namespace engine
