#include "engine/core/files.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

#include "engine/core/log.h"

namespace engine {

std::optional<std::string> ReadFile(const std::filesystem::path& file) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> in(std::fopen(file.c_str(), "rb"), &std::fclose);
    if (!in) return std::nullopt;
    std::error_code none;
    const auto size = std::filesystem::file_size(file, none);  // of a pipe: none
    std::string bytes;
    for (std::size_t got = 0, room = none ? 64 * 1024 : size + 1;; room *= 2) {
        bytes.resize(got + room);
        const std::size_t more = std::fread(bytes.data() + got, 1, room, in.get());
        bytes.resize(got += more);
        if (more < room) break;
    }
    if (std::ferror(in.get())) return std::nullopt;
    return bytes;
}

std::shared_ptr<const std::string_view> MapFile(const std::filesystem::path& file) {
    const int in = open(file.c_str(), O_RDONLY | O_CLOEXEC);
    if (in < 0) return nullptr;
    std::error_code none;
    const auto size = std::filesystem::file_size(file, none);
    void* const bytes = none ? MAP_FAILED : mmap(nullptr, size, PROT_READ, MAP_PRIVATE, in, 0);
    close(in);
    if (bytes == MAP_FAILED) return nullptr;
    return {new std::string_view(static_cast<const char*>(bytes), size),
            [bytes](const std::string_view* view) {
                munmap(bytes, view->size());
                delete view;
            }};
}

bool WriteFile(const std::filesystem::path& file, std::string_view bytes, bool flushed, unsigned rights) {
    std::error_code ignored;
    std::filesystem::create_directories(file.parent_path(), ignored);
    // Two programs may write the same file at once.
    const std::string next = file.string() + "." + std::to_string(getpid()) + ".new";
    const int out = open(next.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, rights);
    bool good = out >= 0;
    while (good && !bytes.empty()) {
        const ssize_t written = write(out, bytes.data(), bytes.size());
        good = written > 0 || (written < 0 && errno == EINTR);
        if (written > 0) bytes.remove_prefix(static_cast<std::size_t>(written));
    }
    if (flushed) good = good && fsync(out) == 0;
    const int error = errno;
    if (out >= 0) close(out);
    if (good && std::rename(next.c_str(), file.c_str()) == 0) return true;
    Log(file.string() + " can't be written: " + std::strerror(good ? errno : error));
    if (out >= 0) std::remove(next.c_str());
    return false;
}

}  // namespace engine
