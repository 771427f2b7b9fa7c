/*
 * Answers HTTP requests one at a time on a background thread, at a loopback port that the system
 * picks. The constructor listens before it starts the thread, so clients can connect as soon as it
 * returns. For each connection, Answer reads the request, records its path, picks a fault and
 * sends the file, altered to fit that fault. The mutex guards just the recorded paths. The
 * destructor stops and joins the thread before it closes any socket.
 */
#include "tests/client/data/file_server.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>
#include <utility>

namespace {

// Reads the head of an HTTP request, which ends with an empty line.
std::string ReadRequest(int connection) {
    std::string request;
    char buffer[2048];
    while (request.find("\r\n\r\n") == request.npos) {
        const ssize_t byteCount = recv(connection, buffer, sizeof buffer, 0);
        if (byteCount <= 0) break;
        request.append(buffer, static_cast<std::size_t>(byteCount));
    }
    return request;
}

// Returns the path in a request like "GET /json/a.json?version=8 HTTP/1.1", without the first slash.
std::string RequestedPath(const std::string& request) {
    const auto slash = request.find('/');
    if (slash == request.npos) return "";
    return request.substr(slash + 1, request.find(' ', slash) - slash - 1);
}

void SendAll(int connection, const std::string& bytes) {
    std::size_t sentBytes = 0;
    while (sentBytes < bytes.size()) {
        // MSG_NOSIGNAL turns a client that hung up into an error here, not a SIGPIPE that would
        // end the test process.
        const ssize_t byteCount =
            send(connection, bytes.data() + sentBytes, bytes.size() - sentBytes, MSG_NOSIGNAL);
        if (byteCount <= 0) break;
        sentBytes += static_cast<std::size_t>(byteCount);
    }
}

}  // namespace

FileServer::FileServer() : listeningSocket_(socket(AF_INET, SOCK_STREAM, 0)) {
    // The port stays zero, so bind picks a free one, which getsockname reads back.
    sockaddr_in localAddress{};
    localAddress.sin_family = AF_INET;
    localAddress.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof localAddress;
    auto* address = reinterpret_cast<sockaddr*>(&localAddress);
    const bool hasFailed = bind(listeningSocket_, address, size) || listen(listeningSocket_, 128) ||
                           getsockname(listeningSocket_, address, &size);
    if (hasFailed) throw std::runtime_error("no port for the test's server");
    port_ = ntohs(localAddress.sin_port);
    thread_ = std::thread([this] { AcceptConnections(); });
}

FileServer::~FileServer() {
    // This makes the blocked accept fail, which ends the thread. Closing before the join could let
    // another socket reuse the descriptor while the thread still uses it.
    shutdown(listeningSocket_, SHUT_RDWR);
    thread_.join();
    close(listeningSocket_);
    for (const int connection : unansweredConnections_) close(connection);
}

// Runs in a thread of its own, until the destructor shuts the socket down.
void FileServer::AcceptConnections() {
    while (true) {
        const int connection = accept(listeningSocket_, nullptr, nullptr);
        if (connection < 0) return;
        Answer(connection);
    }
}

void FileServer::Answer(int connection) {
    const std::string path = RequestedPath(ReadRequest(connection));
    const std::string file = path.substr(0, path.find('?'));
    {
        // The lock ends before chooseFault runs, so that function may call TakeRequests without a
        // deadlock.
        const std::lock_guard lock(mutex_);
        requestedPaths_.push_back(path);
    }
    const auto found = files.find(file);
    // For an unknown file chooseFault isn't asked, and `found` isn't dereferenced below.
    const Fault fault = found == files.end() ? Missing : chooseFault(file);
    if (fault == NoAnswer) return unansweredConnections_.push_back(connection);

    std::string status = "200 OK", contentType = "application/octet-stream";
    std::string body = fault == Missing ? "" : found->second;
    if (fault == Missing) status = "404 Not Found";
    if (fault == Empty) body.clear();
    if (fault == CaptivePortal) {
        contentType = "text/html; charset=utf-8";
        body = "<html>Please sign in to this network</html>";
    }
    // The length stays the same, so just the content shows the damage.
    if (fault == Damaged) body[body.size() / 2] ^= 1;
    std::string answer = "HTTP/1.1 " + status + "\r\nContent-Type: " + contentType +
                         "\r\nContent-Length: " + std::to_string(body.size()) +
                         "\r\nConnection: close\r\n\r\n" + body;
    // The header still promises the full length: of a file with 10 bytes, 4 are sent.
    if (fault == Truncated) answer.resize(answer.size() - body.size() / 2 - 1);
    if (fault != ClosedConnection) SendAll(connection, answer);
    close(connection);
}

std::vector<std::string> FileServer::TakeRequests() {
    const std::lock_guard lock(mutex_);
    return std::exchange(requestedPaths_, {});
}
