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

// What the other player's process prints after each step of the tour, to tell this process the result.
constexpr const char *kSucceeded = "#succeeded", *kFailed = "#failed";

// Removes the first line from a text and returns it, or returns null if the text has no whole line.
std::optional<std::string> TakeLine(std::string& text) {
    const std::size_t end = text.find('\n');
    if (end == std::string::npos) return std::nullopt;
    std::string line = text.substr(0, end);
    text.erase(0, end + 1);
    return line;
}

bool HasInput(int fileDescriptor) {
    pollfd pollRequest{fileDescriptor, POLLIN, 0};
    return poll(&pollRequest, 1, 0) > 0;
}

// Reads lines from a socket or pipe without waiting for them.
struct LineReader {
    int fileDescriptor;
    std::string& buffer;    // text that has arrived after the last line
    bool isClosed = false;  // whether no more lines will come

    // Returns null if no whole line has arrived yet.
    std::optional<std::string> ReadIfAvailable() {
        for (;;) {
            if (auto line = TakeLine(buffer)) return line;
            if (!HasInput(fileDescriptor)) return std::nullopt;
            char chunk[4096];
            const ssize_t size = read(fileDescriptor, chunk, sizeof chunk);
            isClosed = size <= 0;
            if (isClosed) return std::nullopt;
            buffer.append(chunk, static_cast<std::size_t>(size));
        }
    }
};

// Replaces this process by a program that reads from and writes to the socket. After fork(), nothing may
// allocate memory, because another thread may have held the allocator's lock at that moment.
[[noreturn]] void Execute(char* const* arguments, int socket) {
    dup2(socket, STDIN_FILENO);
    dup2(socket, STDOUT_FILENO);
    constexpr int kFirstOtherFile = 3;     // after standard input, output and errors
    close_range(kFirstOtherFile, ~0u, 0);  // otherwise this process would keep the servers' port open
    execv(arguments[0], arguments);
    constexpr int kCommandNotFound = 127;
    _exit(kCommandNotFound);
}

// Waits until a process ends. Returns its exit status, or null if the process still runs after half a minute.
std::optional<int> WaitForExit(int processId) {
    constexpr int kMaxWait = 30'000, kCheckInterval = 100;  // milliseconds
    int status = -1;
    for (int waited = 0; waited < kMaxWait; waited += kCheckInterval) {
        if (waitpid(processId, &status, WNOHANG) != 0) return status;
        usleep(kCheckInterval * 1000);
    }
    return std::nullopt;
}

}  // namespace

// Starts the game of the other player in a new process. A pair of sockets connects the two processes.
OtherPlayerProcess::OtherPlayerProcess(std::vector<std::string> command) {
    int sockets[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets) != 0)
        throw std::runtime_error("can't connect to another player's process");
    const int ownSocket = sockets[0], otherPlayersSocket = sockets[1];
    // Prepared before fork(), because the new process must not allocate memory.
    std::vector<char*> arguments;
    for (std::string& word : command) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    processId_ = fork();
    if (processId_ == 0) Execute(arguments.data(), otherPlayersSocket);
    close(otherPlayersSocket);
    socket_ = ownSocket;
    if (processId_ < 0) throw std::runtime_error("can't start a process for another player");
}

OtherPlayerProcess::~OtherPlayerProcess() {
    const bool isStopped = socket_ < 0;
    if (!isStopped) Stop();
}

// Asks the process to end, and kills it if it doesn't. Returns whether the process has ended by itself and
// without an error.
bool OtherPlayerProcess::Stop() {
    close(socket_);  // closes the process's standard input, which asks the process to end
    socket_ = -1;
    if (const std::optional<int> exitStatus = WaitForExit(processId_)) return *exitStatus == 0;
    kill(processId_, SIGKILL);
    waitpid(processId_, nullptr, 0);
    return false;
}

// Lets the other player's process play a step of the tour, which is a TourStep as JSON. Returns whether the
// step has succeeded. Until the process answers, calls `runFrame` again and again, because both players are
// in the same match. `print` gets everything else that the process prints.
bool OtherPlayerProcess::PlayStep(const std::string& step, const std::function<void()>& runFrame,
                                  const std::function<void(const std::string& line)>& print) {
    const std::string request = step + "\n";
    const ssize_t sentSize = send(socket_, request.data(), request.size(), MSG_NOSIGNAL);
    const bool isSent = sentSize == static_cast<ssize_t>(request.size());
    if (!isSent) return false;  // the process has ended already
    LineReader output{socket_, buffer_};
    while (!output.isClosed) {
        while (const auto line = output.ReadIfAvailable()) {
            if (*line == kSucceeded) return true;
            if (*line == kFailed) return false;
            print(*line);
        }
        runFrame();
    }
    print("the other player's process has ended unexpectedly");
    return false;
}

// Runs in the other player's process, and plays the steps of the tour that are for this player. Answers each
// step with its result, because PlayStep() waits for that.
void OtherPlayerProcess::PlayStepsFromInput(const std::function<bool(const std::string& step)>& play,
                                            const std::function<void()>& runFrame) {
    std::string buffer;
    LineReader input{STDIN_FILENO, buffer};
    while (!input.isClosed) {
        while (const auto step = input.ReadIfAvailable()) {
            std::printf("%s\n", play(*step) ? kSucceeded : kFailed);
            std::fflush(stdout);
        }
        runFrame();
    }
}

}  // namespace tools
