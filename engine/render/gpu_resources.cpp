#include "engine/render/gpu_resources.h"

#include <algorithm>
#include <cstddef>
#include <glm/gtc/type_ptr.hpp>
#include <stdexcept>

namespace engine {

namespace {

// Compiles a shader for the version of OpenGL that is in use. Throws the driver's message if it has errors.
GLuint CompileShader(GLenum kind, const std::string& source) {
    const char* header = epoxy_is_desktop_gl()
                             ? "#version 330 core\n"
                             : "#version 300 es\nprecision highp float;\nprecision highp sampler2D;\n"
                               "precision highp sampler2DShadow;\n";
    const char* const sources[] = {header, source.c_str()};
    const GLuint shader = glCreateShader(kind);
    glShaderSource(shader, 2, sources, nullptr);
    glCompileShader(shader);
    GLint isCompiled = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled) return shader;
    char error[1000] = "";
    glGetShaderInfoLog(shader, sizeof(error), nullptr, error);
    throw std::runtime_error(error);
}

constexpr int kBytesPerPixel = 4;  // red, green, blue and alpha, for colour textures

// Returns the rounded average of one colour channel in four neighbouring pixels.
std::uint8_t AverageOfFour(const std::uint8_t* topLeft, int offsetToRightPixel, int offsetToPixelBelow) {
    const int sum = topLeft[0] + topLeft[offsetToRightPixel] + topLeft[offsetToPixelBelow] +
                    topLeft[offsetToRightPixel + offsetToPixelBelow];
    return static_cast<std::uint8_t>((sum + 2) / 4);
}

// Replaces an image by one of half its size, for mipmaps, and returns the new size. An odd size above 1 loses
// its last column or row.
glm::ivec2 DownsampleByHalf(std::vector<std::uint8_t>& pixels, const glm::ivec2& size) {
    const glm::ivec2 halfSize = glm::max(size / 2, 1);
    // The only column or row of a narrow image is combined with itself.
    const int offsetToRightPixel = size.x > 1 ? kBytesPerPixel : 0;
    const int offsetToPixelBelow = size.y > 1 ? size.x * kBytesPerPixel : 0;
    // The new pixels replace the old ones, which is faster than a new image. `target` never overtakes
    // `source`, so each pixel is read before it is overwritten.
    std::uint8_t* target = pixels.data();
    for (int y = 0; y < halfSize.y; ++y) {
        const std::uint8_t* const sourceRow = pixels.data() + std::size_t(y) * 2 * size.x * kBytesPerPixel;
        for (int x = 0; x < halfSize.x; ++x) {
            const std::uint8_t* const source = sourceRow + std::size_t(x) * 2 * kBytesPerPixel;
            for (int channel = 0; channel < kBytesPerPixel; ++channel)
                *target++ = AverageOfFour(source + channel, offsetToRightPixel, offsetToPixelBelow);
        }
    }
    pixels.resize(std::size_t(halfSize.x) * halfSize.y * kBytesPerPixel);
    return halfSize;
}

void PremultiplyAlpha(std::vector<std::uint8_t>& pixels) {
    for (std::size_t pixel = 0; pixel < pixels.size(); pixel += 4)
        for (std::size_t colour = pixel; colour < pixel + 3; ++colour)
            pixels[colour] = static_cast<std::uint8_t>(pixels[colour] * pixels[pixel + 3] / 255);
}

// Reverses PremultiplyAlpha().
void UnpremultiplyAlpha(std::vector<std::uint8_t>& pixels) {
    for (std::size_t pixel = 0; pixel < pixels.size(); pixel += 4) {
        const int alpha = pixels[pixel + 3];
        if (alpha == 0 || alpha == 255) continue;
        for (std::size_t colour = pixel; colour < pixel + 3; ++colour)
            pixels[colour] = static_cast<std::uint8_t>(std::min(pixels[colour] * 255 / alpha, 255));
    }
}

// Uploads one byte for each pixel, which shaders read as red, green, blue and alpha. Such textures are for
// text, which is drawn in the size of its texture, so they need no mipmaps.
void UploadAlphaTexture(const Texture& texture) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    for (const GLenum channel :
         {GL_TEXTURE_SWIZZLE_R, GL_TEXTURE_SWIZZLE_G, GL_TEXTURE_SWIZZLE_B, GL_TEXTURE_SWIZZLE_A})
        glTexParameteri(GL_TEXTURE_2D, channel, GL_RED);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);  // rows have no padding
    glTexImage2D(GL_TEXTURE_2D, 0, GL_R8, texture.Size().x, texture.Size().y, 0, GL_RED, GL_UNSIGNED_BYTE,
                 texture.Pixels().data());
}

// Uploads all mipmaps of the bound texture, which are smaller versions for objects far away, down to a single
// pixel. `mipmap` is the first mipmap, with half of the texture's size. Each further one is made from the one
// before.
void UploadMipmaps(std::vector<std::uint8_t>& mipmap, glm::ivec2 size) {
    for (int level = 1;; ++level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size.x, size.y, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     mipmap.data());
        if (size == glm::ivec2(1)) break;
        size = DownsampleByHalf(mipmap, size);
    }
}

// Replaces `strip` by some rows of a texture, with premultiplied alpha, so that edges stay clean when the
// texture is scaled.
void ReadStrip(const Texture& texture, int firstRow, int rowCount, std::vector<std::uint8_t>& strip) {
    const std::size_t rowBytes = std::size_t(texture.Size().x) * kBytesPerPixel;
    const std::uint8_t* const source = texture.Pixels().data() + std::size_t(firstRow) * rowBytes;
    strip.assign(source, source + std::size_t(rowCount) * rowBytes);
    PremultiplyAlpha(strip);
}

// Scales the strip down to half of its size, and adds it to the end of the mipmap.
void AppendDownsampledStrip(std::vector<std::uint8_t>& strip, const glm::ivec2& stripSize,
                            std::vector<std::uint8_t>& mipmap) {
    DownsampleByHalf(strip, stripSize);
    mipmap.insert(mipmap.end(), strip.begin(), strip.end());
}

// Uploads a texture and its mipmaps into the bound OpenGL texture. Each strip of the image is uploaded and
// scaled down for the first mipmap before the next strip. That is faster than going through the whole image
// twice, because a strip stays in the processor's cache.
void UploadColourTexture(const Texture& texture) {
    constexpr int kRowsPerStrip = 16;  // an even number, because the mipmap combines two rows into one
    const glm::ivec2& size = texture.Size();
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.x, size.y, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    std::vector<std::uint8_t> strip, firstMipmap;
    for (int row = 0; row < size.y; row += kRowsPerStrip) {
        const int rowCount = std::min(kRowsPerStrip, size.y - row);
        ReadStrip(texture, row, rowCount, strip);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, row, size.x, rowCount, GL_RGBA, GL_UNSIGNED_BYTE, strip.data());
        const bool isUnpairedRow = rowCount == 1 && row > 0;  // the mipmap has no row for it
        if (!isUnpairedRow) AppendDownsampledStrip(strip, {size.x, rowCount}, firstMipmap);
    }
    UploadMipmaps(firstMipmap, glm::max(size / 2, 1));
}

// Uploads a texture into the bound one.
void UploadTexture(const Texture& texture) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    if (texture.format == Texture::Format::Rgba)
        UploadColourTexture(texture);
    else
        UploadAlphaTexture(texture);
}

template <class T>
void UploadBuffer(GLenum target, const std::vector<T>& content) {
    glBufferData(target, static_cast<GLsizeiptr>(content.size() * sizeof(T)), content.data(), GL_STATIC_DRAW);
}

// Uploads a mesh into the bound buffers. The triangles in full detail come first, and then those in low
// detail.
void UploadToBoundBuffers(const Mesh& mesh) {
    UploadBuffer(GL_ARRAY_BUFFER, mesh.vertices);
    std::vector<std::uint32_t> indices = mesh.indices;
    indices.insert(indices.end(), mesh.lowDetailIndices.begin(), mesh.lowDetailIndices.end());
    UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
}

}  // namespace

// Compiles both shaders and links them. Throws the driver's message if that fails.
GLuint LinkProgram(const std::string& vertexShaderSource, const std::string& fragmentShaderSource) {
    const GLuint program = glCreateProgram();
    for (const GLuint shader : {CompileShader(GL_VERTEX_SHADER, vertexShaderSource),
                                CompileShader(GL_FRAGMENT_SHADER, fragmentShaderSource)}) {
        glAttachShader(program, shader);
        glDeleteShader(shader);  // the program keeps the shader as long as it needs it
    }
    glLinkProgram(program);
    GLint isLinked = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    if (isLinked) return program;
    char error[1000] = "";
    glGetProgramInfoLog(program, sizeof(error), nullptr, error);
    throw std::runtime_error(error);
}

void SetUniform(GLuint program, const char* name, float value) {
    glUniform1f(glGetUniformLocation(program, name), value);
}
void SetUniform(GLuint program, const char* name, const glm::vec2& value) {
    glUniform2fv(glGetUniformLocation(program, name), 1, glm::value_ptr(value));
}
void SetUniform(GLuint program, const char* name, const glm::vec3& value) {
    glUniform3fv(glGetUniformLocation(program, name), 1, glm::value_ptr(value));
}
void SetUniform(GLuint program, const char* name, const glm::vec4& value) {
    glUniform4fv(glGetUniformLocation(program, name), 1, glm::value_ptr(value));
}
void SetUniform(GLuint program, const char* name, const glm::mat4& value) {
    glUniformMatrix4fv(glGetUniformLocation(program, name), 1, GL_FALSE, glm::value_ptr(value));
}

void SetTextureFilter(GLint filter) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
}

void SetScissor(const glm::ivec2& begin, const glm::ivec2& end) {
    const glm::ivec2 size = glm::max(end - begin, 0);
    glScissor(begin.x, begin.y, size.x, size.y);
}

// Creates a framebuffer without colours, for shadow maps and copies of depths.
GLuint CreateDepthFramebuffer(GLuint texture) {
    GLuint framebuffer = 0;
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glBindTexture(GL_TEXTURE_2D, texture);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
    // OpenGL only accepts a framebuffer without colours if none are written or read.
    constexpr GLenum kNoColours = GL_NONE;
    glDrawBuffers(1, &kNoColours);
    glReadBuffer(GL_NONE);
    return framebuffer;
}

// Binds the copy of a texture on the graphics card. Uploads the texture first if it is new or has changed.
void GpuResources::Bind(const std::shared_ptr<const Texture>& texture) {
    GpuTexture& gpuTexture = textures_[texture.get()];
    if (!gpuTexture.texture) {
        gpuTexture.original = texture;  // for FreeGpuCopiesOfDestroyedAssets()
        glGenTextures(1, &gpuTexture.texture);
    }
    glBindTexture(GL_TEXTURE_2D, gpuTexture.texture);
    if (gpuTexture.uploadedRevision == texture->Revision()) return;
    gpuTexture.uploadedRevision = texture->Revision();
    UploadTexture(*texture);
    texture->FreePixels();  // only if they can be decoded again from the texture's PNG file
}

// Tells the shaders where the members of Mesh::Vertex are in the bound buffer. The indices are the locations
// of the vertex shader's inputs, see kSurfaceVertexShader.
void GpuResources::SetVertexAttributes() {
    const auto setAttribute = [](GLuint index, GLint count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(index);
        glVertexAttribPointer(index, count, type, type == GL_UNSIGNED_BYTE, sizeof(Mesh::Vertex),
                              reinterpret_cast<const void*>(offset));
    };
    setAttribute(0, 3, GL_FLOAT, offsetof(Mesh::Vertex, position));
    setAttribute(1, 3, GL_FLOAT, offsetof(Mesh::Vertex, normal));
    setAttribute(2, 2, GL_FLOAT, offsetof(Mesh::Vertex, uv));
    setAttribute(3, 4, GL_UNSIGNED_BYTE, offsetof(Mesh::Vertex, colour));
}

// Binds the copy of a mesh on the graphics card to the current vertex array. Uploads the mesh if it is new or
// has changed.
void GpuResources::Bind(const std::shared_ptr<const Mesh>& mesh) {
    GpuMesh& gpuMesh = meshes_[mesh.get()];
    if (!gpuMesh.vertexBuffer) {
        gpuMesh.original = mesh;  // for FreeGpuCopiesOfDestroyedAssets()
        glGenBuffers(1, &gpuMesh.vertexBuffer);
        glGenBuffers(1, &gpuMesh.indexBuffer);
    }
    glBindBuffer(GL_ARRAY_BUFFER, gpuMesh.vertexBuffer);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, gpuMesh.indexBuffer);
    SetVertexAttributes();
    if (gpuMesh.uploadedRevision != mesh->Revision()) {
        gpuMesh.uploadedRevision = mesh->Revision();
        UploadToBoundBuffers(*mesh);
    }
}

namespace {

constexpr std::size_t kIndicesPerQuad = 6;  // for two triangles

}  // namespace

// Binds the index buffer that all quads share. It grows when needed.
void GpuResources::BindQuadIndices(std::size_t count) {
    constexpr std::uint32_t kVertices = 4;
    if (!quadIndexBuffer_) glGenBuffers(1, &quadIndexBuffer_);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, quadIndexBuffer_);
    if (count <= quadCount_) return;
    quadCount_ = count * 2;  // with room to grow
    std::vector<std::uint32_t> indices;
    indices.reserve(quadCount_ * kIndicesPerQuad);
    for (std::uint32_t first = 0; first < quadCount_ * kVertices; first += kVertices)
        for (const std::uint32_t corner : {0, 1, 2, 2, 3, 0}) indices.push_back(first + corner);
    UploadBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
}

void GpuResources::DrawQuads(std::size_t firstQuad, std::size_t quadCount) {
    const std::size_t firstByte = firstQuad * kIndicesPerQuad * sizeof(std::uint32_t);
    glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(quadCount * kIndicesPerQuad), GL_UNSIGNED_INT,
                   reinterpret_cast<const void*>(firstByte));
}

void GpuResources::GpuTexture::Free() const { glDeleteTextures(1, &texture); }

void GpuResources::GpuMesh::Free() const {
    const GLuint buffers[] = {vertexBuffer, indexBuffer};
    glDeleteBuffers(2, buffers);
}

// Frees the copies of textures and meshes that have been destroyed. Called before each draw, so that a new
// texture or mesh at the same address doesn't get an old copy.
void GpuResources::FreeGpuCopiesOfDestroyedAssets() {
    const auto freeIfOriginalIsDestroyed = [](const auto& addressAndCopy) {
        const auto& copy = addressAndCopy.second;
        const bool isOriginalDestroyed = copy.original.expired();
        if (isOriginalDestroyed) copy.Free();
        return isOriginalDestroyed;
    };
    std::erase_if(textures_, freeIfOriginalIsDestroyed);
    std::erase_if(meshes_, freeIfOriginalIsDestroyed);
}

// ---- render targets ----

namespace {

// Adds a buffer that shaders can't read to the bound framebuffer.
GLuint AttachRenderbuffer(GLenum attachment, GLenum format, const glm::ivec2& size, int sampleCount) {
    GLuint buffer = 0;
    glGenRenderbuffers(1, &buffer);
    glBindRenderbuffer(GL_RENDERBUFFER, buffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, sampleCount, format, size.x, size.y);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, buffer);
    return buffer;
}

// Adds colours that shaders can read to the bound framebuffer. Returns their texture.
GLuint AttachColourTexture(const glm::ivec2& size) {
    GLuint texture = 0;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    // Windows on desktops store colours as BGRA, and copying to them is fastest from the same format.
    const GLenum format = epoxy_is_desktop_gl() ? GL_BGRA : GL_RGBA;
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.x, size.y, 0, format, GL_UNSIGNED_BYTE, nullptr);
    SetTextureFilter(GL_LINEAR);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    return texture;
}

}  // namespace

// Creates and binds a new framebuffer if the size or the number of samples changes.
void RenderTarget::SetSizeAndSamples(const glm::ivec2& size, int sampleCount) {
    if (framebuffer_ && size == size_ && sampleCount == sampleCount_) return;
    Free();
    size_ = size;
    sampleCount_ = sampleCount;
    GLint maxSamples = 0;
    glGetIntegerv(GL_MAX_SAMPLES, &maxSamples);
    const int supportedSampleCount = std::min(sampleCount, maxSamples);
    glGenFramebuffers(1, &framebuffer_);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
    const bool isMultisampled = sampleCount > kNoMultisampling;
    if (isMultisampled)  // shaders only read a copy with averaged samples, see CopyTo()
        colourBuffer_ = AttachRenderbuffer(GL_COLOR_ATTACHMENT0, GL_RGBA8, size, supportedSampleCount);
    else
        colourTexture_ = AttachColourTexture(size);
    depthBuffer_ = AttachRenderbuffer(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, size, supportedSampleCount);
}

void RenderTarget::UseWindow(const glm::ivec2& size) {
    Free();
    size_ = size;
}

void RenderTarget::Free() {
    glDeleteFramebuffers(1, &framebuffer_);
    const GLuint buffers[] = {colourBuffer_, depthBuffer_};
    glDeleteRenderbuffers(2, buffers);
    glDeleteTextures(1, &colourTexture_);
    framebuffer_ = colourTexture_ = colourBuffer_ = depthBuffer_ = 0;
}

// Copies the colours into another framebuffer. The samples of each pixel are averaged.
void RenderTarget::CopyTo(GLuint framebuffer) const {
    glDisable(GL_SCISSOR_TEST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer_);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    glBlitFramebuffer(0, 0, size_.x, size_.y, 0, 0, size_.x, size_.y, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

// Copies the image from the graphics card into a texture in memory, for screenshots.
std::shared_ptr<Texture> RenderTarget::ReadPixels() const {
    // OpenGL can't read a multisampled image, so a copy with averaged samples is read.
    if (sampleCount_ > kNoMultisampling) {
        const RenderTarget resolvedTarget(size_, kNoMultisampling);
        CopyTo(resolvedTarget.framebuffer_);
        return resolvedTarget.ReadPixels();
    }
    std::vector<std::uint8_t> pixels(static_cast<std::size_t>(size_.x * size_.y * 4));
    glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer_);
    glReadPixels(0, 0, size_.x, size_.y, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    UnpremultiplyAlpha(pixels);  // drawn colours are multiplied by alpha, but those of a Texture aren't
    auto texture = std::make_shared<Texture>(size_);
    const auto rowBytes = static_cast<std::size_t>(size_.x * 4);
    for (int y = 0; y < size_.y; ++y) {
        const auto row = std::span(pixels).subspan(static_cast<std::size_t>(y) * rowBytes, rowBytes);
        const int textureRow = size_.y - 1 - y;  // OpenGL starts with the lowest row
        texture->WritePixels({0, textureRow}, {size_.x, 1}, row);
    }
    return texture;
}

}  // namespace engine
