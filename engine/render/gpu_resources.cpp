#include "engine/render/gpu_resources.h"

#include <algorithm>
#include <cstddef>
#include <stdexcept>

namespace engine {

namespace {

GLuint Compile(GLenum kind, const std::string& body) {
    const char* head = epoxy_is_desktop_gl()
                           ? "#version 330 core\n"
                           : "#version 300 es\nprecision highp float;\nprecision highp sampler2D;\n"
                             "precision highp sampler2DShadow;\n";
    const char* const parts[] = {head, body.c_str()};
    const GLuint shader = glCreateShader(kind);
    glShaderSource(shader, 2, parts, nullptr);
    glCompileShader(shader);
    GLint good = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &good);
    if (good) return shader;
    char text[1000] = "";
    glGetShaderInfoLog(shader, sizeof(text), nullptr, text);
    throw std::runtime_error(text);
}

// Each pixel of the smaller picture is the middle of four.
void Halve(std::vector<std::uint8_t>& pixels, glm::ivec2& size) {
    const glm::ivec2 half = glm::max(size / 2, 1);
    const int right = size.x > 1 ? 4 : 0, below = size.y > 1 ? size.x * 4 : 0;
    std::uint8_t* to = pixels.data();
    for (int y = 0; y < half.y; ++y) {
        const std::uint8_t* from = pixels.data() + std::size_t(y) * 2 * size.x * 4;
        for (int x = 0; x < half.x; ++x, from += 8)
            for (int i = 0; i < 4; ++i)
                *to++ = static_cast<std::uint8_t>(
                    (from[i] + from[i + right] + from[i + below] + from[i + right + below] + 2) / 4);
    }
    size = half;
    pixels.resize(std::size_t(size.x) * size.y * 4);
}

// With colours multiplied by alpha, so that edges stay clean when the picture is shrunk.
void Upload(const Texture& texture) {
    const auto& size = texture.Size();
    if (texture.format == Texture::Format::Alpha) {
        constexpr GLint kWhite[] = {GL_RED, GL_RED, GL_RED, GL_RED};
        constexpr GLenum kChannels[] = {GL_TEXTURE_SWIZZLE_R, GL_TEXTURE_SWIZZLE_G, GL_TEXTURE_SWIZZLE_B,
                                        GL_TEXTURE_SWIZZLE_A};
        for (int i = 0; i < 4; ++i) glTexParameteri(GL_TEXTURE_2D, kChannels[i], kWhite[i]);
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);  // rows follow each other, however short they are
        glTexImage2D(GL_TEXTURE_2D, 0, GL_R8, size.x, size.y, 0, GL_RED, GL_UNSIGNED_BYTE,
                     texture.Pixels().data());
        return;
    }
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.x, size.y, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    const auto* const whole = texture.Pixels().data();
    constexpr int kRows = 16;  // few enough to stay near the processor
    std::vector<std::uint8_t> pixels, smaller;
    for (int y = 0; y < size.y; y += kRows) {
        glm::ivec2 part(size.x, std::min(kRows, size.y - y));
        const auto* const first = whole + std::size_t(y) * size.x * 4;
        pixels.assign(first, first + std::size_t(part.y) * size.x * 4);
        for (std::size_t i = 0; i < pixels.size(); i += 4)
            for (std::size_t colour = i; colour < i + 3; ++colour)
                pixels[colour] = static_cast<std::uint8_t>(pixels[colour] * pixels[i + 3] / 255);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, y, size.x, part.y, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        if (part.y == 1 && y > 0) break;  // the last of an odd number of rows
        Halve(pixels, part);
        smaller.insert(smaller.end(), pixels.begin(), pixels.end());
    }
    glm::ivec2 half = glm::max(size / 2, 1);
    for (int level = 1;; ++level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, half.x, half.y, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     smaller.data());
        if (half == glm::ivec2(1)) break;
        Halve(smaller, half);
    }
}

}  // namespace

GLuint LinkProgram(const std::string& vertexShader, const std::string& fragmentShader) {
    const GLuint program = glCreateProgram();
    for (const GLuint shader :
         {Compile(GL_VERTEX_SHADER, vertexShader), Compile(GL_FRAGMENT_SHADER, fragmentShader)}) {
        glAttachShader(program, shader);
        glDeleteShader(shader);
    }
    glLinkProgram(program);
    GLint good = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &good);
    if (good) return program;
    char text[1000] = "";
    glGetProgramInfoLog(program, sizeof(text), nullptr, text);
    throw std::runtime_error(text);
}

void GpuResources::Bind(const std::shared_ptr<const Texture>& texture) {
    Copy& copy = textures_[texture.get()];
    if (!copy.id) {
        copy.of = texture;
        glGenTextures(1, &copy.id);
    }
    glBindTexture(GL_TEXTURE_2D, copy.id);
    if (copy.changes == texture->ChangeCount()) return;
    copy.changes = texture->ChangeCount();
    const bool shrinks = texture->format == Texture::Format::Rgba;
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, shrinks ? GL_LINEAR_MIPMAP_NEAREST : GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    Upload(*texture);
    texture->FreePixels();
}

void GpuResources::SetVertexAttributes() {
    const auto take = [](GLuint place, GLint count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(place);
        glVertexAttribPointer(place, count, type, type == GL_UNSIGNED_BYTE, sizeof(Mesh::Vertex),
                              reinterpret_cast<const void*>(offset));
    };
    take(0, 3, GL_FLOAT, offsetof(Mesh::Vertex, position));
    take(1, 3, GL_FLOAT, offsetof(Mesh::Vertex, normal));
    take(2, 2, GL_FLOAT, offsetof(Mesh::Vertex, uv));
    take(3, 4, GL_UNSIGNED_BYTE, offsetof(Mesh::Vertex, colour));
}

void GpuResources::Bind(const std::shared_ptr<const Mesh>& mesh) {
    Copy& copy = meshes_[mesh.get()];
    if (!copy.id) {
        copy.of = mesh;
        glGenBuffers(1, &copy.id);
        glGenBuffers(1, &copy.triangles);
    }
    glBindBuffer(GL_ARRAY_BUFFER, copy.id);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, copy.triangles);
    SetVertexAttributes();
    if (copy.changes == mesh->ChangeCount()) return;
    copy.changes = mesh->ChangeCount();
    const auto load = [](GLenum kind, const auto& list) {
        glBufferData(kind, static_cast<GLsizeiptr>(list.size() * sizeof(list[0])), list.data(),
                     GL_STATIC_DRAW);
    };
    load(GL_ARRAY_BUFFER, mesh->vertices);
    auto triangles = mesh->triangles;
    triangles.insert(triangles.end(), mesh->lowDetailTriangles.begin(), mesh->lowDetailTriangles.end());
    load(GL_ELEMENT_ARRAY_BUFFER, triangles);
}

void GpuResources::BindQuadIndices(std::size_t count) {
    if (!rectangles_) glGenBuffers(1, &rectangles_);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, rectangles_);
    if (count <= rectangleCount_) return;
    rectangleCount_ = count * 2;
    std::vector<std::uint32_t> all;
    all.reserve(rectangleCount_ * 6);
    for (std::uint32_t first = 0; first < rectangleCount_ * 4; first += 4)
        for (const std::uint32_t corner : {0, 1, 2, 2, 3, 0}) all.push_back(first + corner);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(all.size() * sizeof(all[0])), all.data(),
                 GL_STATIC_DRAW);
}

void GpuResources::FreeUnused() {
    std::erase_if(textures_, [](auto& entry) {
        const bool gone = entry.second.of.expired();
        if (gone) glDeleteTextures(1, &entry.second.id);
        return gone;
    });
    std::erase_if(meshes_, [](auto& entry) {
        const bool gone = entry.second.of.expired();
        if (gone) glDeleteBuffers(1, &entry.second.id), glDeleteBuffers(1, &entry.second.triangles);
        return gone;
    });
}

// ---- targets ----

void RenderTarget::Resize(const glm::ivec2& size, int samples) {
    if (frame_ && size == size_ && samples == samples_) return;
    Free();
    size_ = size, samples_ = samples;
    GLint most = 0;
    glGetIntegerv(GL_MAX_SAMPLES, &most);
    glGenFramebuffers(1, &frame_);
    glBindFramebuffer(GL_FRAMEBUFFER, frame_);
    const auto add = [&](GLuint& buffer, GLenum format, GLenum place) {
        glGenRenderbuffers(1, &buffer);
        glBindRenderbuffer(GL_RENDERBUFFER, buffer);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, std::min(samples, most), format, size.x, size.y);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, place, GL_RENDERBUFFER, buffer);
    };
    if (samples > 0) {
        add(colour_, GL_RGBA8, GL_COLOR_ATTACHMENT0);
    } else {
        glGenTextures(1, &picture_);
        glBindTexture(GL_TEXTURE_2D, picture_);
        // In the order that windows have: then a copy to the screen is no more than that.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size.x, size.y, 0, epoxy_is_desktop_gl() ? GL_BGRA : GL_RGBA,
                     GL_UNSIGNED_BYTE, nullptr);
        for (const auto& [name, value] : {std::pair<GLenum, GLint>{GL_TEXTURE_MIN_FILTER, GL_LINEAR},
                                          {GL_TEXTURE_MAG_FILTER, GL_LINEAR},
                                          {GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE},
                                          {GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE}})
            glTexParameteri(GL_TEXTURE_2D, name, value);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, picture_, 0);
    }
    add(depth_, GL_DEPTH_COMPONENT24, GL_DEPTH_ATTACHMENT);
}

void RenderTarget::UseWindow(const glm::ivec2& size) {
    Free();
    size_ = size;
}

void RenderTarget::Free() {
    glDeleteFramebuffers(1, &frame_);
    const GLuint buffers[] = {colour_, depth_};
    glDeleteRenderbuffers(2, buffers);
    glDeleteTextures(1, &picture_);
    frame_ = picture_ = colour_ = depth_ = 0;
}

void RenderTarget::CopyTo(GLuint frame) const {
    glDisable(GL_SCISSOR_TEST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, frame_);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, frame);
    glBlitFramebuffer(0, 0, size_.x, size_.y, 0, 0, size_.x, size_.y, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

std::shared_ptr<Texture> RenderTarget::Read() const {
    if (samples_ > 0) {
        const RenderTarget plain(size_, 0);
        CopyTo(plain.frame_);
        return plain.Read();
    }
    std::vector<std::uint8_t> pixels(static_cast<std::size_t>(size_.x * size_.y * 4));
    glBindFramebuffer(GL_READ_FRAMEBUFFER, frame_);
    glReadPixels(0, 0, size_.x, size_.y, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    for (std::size_t i = 0; i < pixels.size(); i += 4) {
        const int alpha = pixels[i + 3];
        for (std::size_t j = i; alpha > 0 && alpha < 255 && j < i + 3; ++j)
            pixels[j] = static_cast<std::uint8_t>(std::min(pixels[j] * 255 / alpha, 255));
    }
    auto picture = std::make_shared<Texture>(size_);
    const auto row = static_cast<std::size_t>(size_.x * 4);
    for (int y = 0; y < size_.y; ++y)  // OpenGL starts at the bottom
        picture->Write({0, size_.y - 1 - y}, {size_.x, 1},
                       std::span(pixels).subspan(static_cast<std::size_t>(y) * row, row));
    return picture;
}

}  // namespace engine
