#include "tests/client/data/file_server.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>
#include <utility>

FileServer::FileServer() : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in here{};
    here.sin_family = AF_INET;
    here.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof here;
    auto* address = reinterpret_cast<sockaddr*>(&here);
    if (bind(socket_, address, size) || listen(socket_, 128) || getsockname(socket_, address, &size))
        throw std::runtime_error("no port for the test's server");
    port_ = ntohs(here.sin_port);
    thread_ = std::thread([this] { Run(); });
}

FileServer::~FileServer() {
    shutdown(socket_, SHUT_RDWR);
    thread_.join();
    close(socket_);
    for (const int client : silent_) close(client);
}

void FileServer::Run() {
    for (int client; (client = accept(socket_, nullptr, nullptr)) >= 0;) Answer(client);
}

void FileServer::Answer(int client) {
    std::string request;
    char bytes[2048];
    while (request.find("\r\n\r\n") == request.npos) {
        const ssize_t count = recv(client, bytes, sizeof bytes, 0);
        if (count <= 0) break;
        request.append(bytes, static_cast<std::size_t>(count));
    }
    const auto start = request.find('/');
    const std::string target =
        start == request.npos ? "" : request.substr(start + 1, request.find(' ', start) - start - 1);
    const std::string file = target.substr(0, target.find('?'));
    {
        const std::lock_guard lock(mutex_);
        asked_.push_back(target);
    }
    const auto found = files.find(file);
    const Fault now = found == files.end() ? Missing : chooseFault(file);
    if (now == NoAnswer) return silent_.push_back(client);

    std::string status = "200 OK", type = "application/octet-stream",
                body = now == Missing ? "" : found->second;
    if (now == Missing) status = "404 Not Found";
    if (now == Empty) body.clear();
    if (now == CaptivePortal)
        type = "text/html; charset=utf-8", body = "<html>Please sign in to this network</html>";
    if (now == Damaged) body[body.size() / 2] ^= 1;
    std::string answer = "HTTP/1.1 " + status + "\r\nContent-Type: " + type +
                         "\r\nContent-Length: " + std::to_string(body.size()) +
                         "\r\nConnection: close\r\n\r\n" + body;
    if (now == Truncated) answer.resize(answer.size() - body.size() / 2 - 1);
    for (std::size_t sent = 0; now != ClosedConnection && sent < answer.size();) {
        const ssize_t count = send(client, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
        if (count <= 0) break;
        sent += static_cast<std::size_t>(count);
    }
    close(client);
}

std::vector<std::string> FileServer::TakeRequests() {
    const std::lock_guard lock(mutex_);
    return std::exchange(asked_, {});
}
