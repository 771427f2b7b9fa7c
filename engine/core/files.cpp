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

namespace {

// Writes all bytes to an open file. Returns false if that fails; errno says why.
bool WriteAll(int descriptor, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t written = write(descriptor, bytes.data(), bytes.size());
        const bool wasInterrupted = written < 0 && errno == EINTR;
        if (written <= 0 && !wasInterrupted) return false;
        if (written > 0) bytes.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

// Writes the content of an open file, and closes the file. Returns false if writing fails; errno says why.
bool WriteAndClose(int descriptor, std::string_view bytes, bool syncsToDisk) {
    const bool isWritten = WriteAll(descriptor, bytes) && (!syncsToDisk || fsync(descriptor) == 0);
    const int error = errno;  // close() may change errno
    close(descriptor);
    errno = error;
    return isWritten;
}

// Reads a file to its end. The first read asks for `firstReadSize` bytes, and each further one for twice as
// many as the last.
std::string ReadToEnd(std::FILE* stream, std::size_t firstReadSize) {
    std::string bytes;
    for (std::size_t readSize = firstReadSize;; readSize *= 2) {
        const std::size_t sizeBefore = bytes.size();
        bytes.resize(sizeBefore + readSize);
        const std::size_t count = std::fread(bytes.data() + sizeBefore, 1, readSize, stream);
        bytes.resize(sizeBefore + count);
        if (count < readSize) return bytes;
    }
}

}  // namespace

// Reads a whole file, or returns null if that fails.
std::optional<std::string> ReadFile(const std::filesystem::path& file) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> stream(std::fopen(file.c_str(), "rb"),
                                                                 &std::fclose);
    if (!stream) return std::nullopt;
    std::error_code error;
    const auto fileSize = std::filesystem::file_size(file, error);
    const bool isSizeKnown = !error;  // a pipe has none
    // With the additional byte, a single read is enough to notice the end of the file.
    std::string bytes = ReadToEnd(stream.get(), isSizeKnown ? fileSize + 1 : 64 * 1024);
    if (std::ferror(stream.get())) return std::nullopt;
    return bytes;
}

// Maps a file into memory, so that only the parts that are used are read from the disk. The deleter of the
// returned pointer ends the mapping. Returns null if the file is empty or can't be read. A mapped file may be
// replaced, as WriteFile() does, but not changed or shortened.
std::shared_ptr<const std::string_view> MemoryMapFile(const std::filesystem::path& file) {
    const int descriptor = open(file.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return nullptr;
    std::error_code error;
    const auto size = std::filesystem::file_size(file, error);
    // mmap() also fails if the file is empty.
    void* const memory = error ? MAP_FAILED : mmap(nullptr, size, PROT_READ, MAP_PRIVATE, descriptor, 0);
    close(descriptor);  // the file stays mapped
    if (memory == MAP_FAILED) return nullptr;
    return {new std::string_view(static_cast<const char*>(memory), size),
            [memory](const std::string_view* view) {
                munmap(memory, view->size());
                delete view;
            }};
}

// Writes a temporary file and then renames it, so that other programs see either the old or the new content,
// and never half of it. Two threads must not write the same file at once.
bool WriteFile(const std::filesystem::path& file, std::string_view bytes, bool syncsToDisk,
               unsigned permissions) {
    std::error_code ignored;  // if the folder is still missing, open() fails, and its error is logged
    std::filesystem::create_directories(file.parent_path(), ignored);
    // The name contains the process id, because two programs may write the same file at once.
    const std::string temporary = file.string() + "." + std::to_string(getpid()) + ".new";
    const int descriptor = open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, permissions);
    const bool isOpen = descriptor >= 0;
    const bool isReplaced = isOpen && WriteAndClose(descriptor, bytes, syncsToDisk) &&
                            std::rename(temporary.c_str(), file.c_str()) == 0;
    if (isReplaced) return true;

    const int error = errno;  // std::remove() may change errno
    if (isOpen) std::remove(temporary.c_str());
    Log(file.string() + " can't be written: " + std::strerror(error));
    return false;
}

}  // namespace engine
