#include "tools/other_player.h"

#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <optional>
#include <stdexcept>
#include <utility>

namespace tools {

namespace {

constexpr const char *kReached = "#reached", *kMissed = "#missed";

// The next line that has come; `ended` when there will be none.
std::optional<std::string> NextLine(int from, std::string& read, bool& ended) {
    pollfd ready{from, POLLIN, 0};
    char bytes[4096];
    while (read.find('\n') == std::string::npos && poll(&ready, 1, 0) > 0) {
        const ssize_t count = ::read(from, bytes, sizeof bytes);
        if (count <= 0) return ended = true, std::nullopt;
        read.append(bytes, static_cast<std::size_t>(count));
    }
    const std::size_t end = read.find('\n');
    if (end == std::string::npos) return std::nullopt;
    std::string line = read.substr(0, end);
    read.erase(0, end + 1);
    return line;
}

}  // namespace

OtherPlayer::OtherPlayer(std::vector<std::string> command) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw std::runtime_error("no socket pair");
    std::vector<char*> words;
    for (std::string& word : command) words.push_back(word.data());
    words.push_back(nullptr);
    process_ = fork();
    if (process_ == 0) {
        dup2(ends[1], STDIN_FILENO);
        dup2(ends[1], STDOUT_FILENO);
        close_range(3, ~0u, 0);  // the servers' port among them
        execv(words[0], words.data());
        _exit(127);
    }
    close(ends[1]);
    line_ = ends[0];
    if (process_ < 0) throw std::runtime_error("no other player could be started");
}

OtherPlayer::~OtherPlayer() { End(); }

bool OtherPlayer::End() {
    if (line_ < 0) return true;
    close(std::exchange(line_, -1));  // it ends by itself then
    int status = -1;
    for (int wait = 0; wait < 300; ++wait) {
        if (waitpid(process_, &status, WNOHANG) != 0) return status == 0;
        usleep(100'000);
    }
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
    return false;
}

bool OtherPlayer::Play(const std::string& step, const std::function<void()>& meanwhile,
                       const std::function<void(const std::string& line)>& print) {
    const std::string line = step + "\n";
    if (send(line_, line.data(), line.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(line.size()))
        return false;
    for (bool ended = false; !ended; meanwhile())
        while (const auto said = NextLine(line_, read_, ended)) {
            if (*said == kReached || *said == kMissed) return *said == kReached;
            print(*said);
        }
    print("the other player has gone");
    return false;
}

void OtherPlayer::Follow(const std::function<bool(const std::string& step)>& play,
                         const std::function<void()>& meanwhile) {
    std::string read;
    for (bool ended = false; !ended; meanwhile())
        while (const auto step = NextLine(STDIN_FILENO, read, ended)) {
            std::printf("%s\n", play(*step) ? kReached : kMissed);
            std::fflush(stdout);
        }
}

}  // namespace tools
