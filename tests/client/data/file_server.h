// A web server for tests that can have a bad day.
//
//     FileServer host;
//     host.files["json/a.json"] = "[]";
//     host.trouble = [](const std::string& file) { return FileServer::Missing; };
//     Http::Get({.url = host.Address() + "json/a.json"}, ...);
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

class FileServer {
public:
    enum Fault { None, ClosedConnection, NoAnswer, Missing, CaptivePortal, Empty, Damaged, Truncated };

    FileServer();
    ~FileServer();
    std::string Address() const { return "http://127.0.0.1:" + std::to_string(port_) + "/"; }

    // Set these before the first request. `trouble` is asked by the server's thread.
    std::map<std::string, std::string> files;
    std::function<Fault(const std::string& file)> chooseFault = [](const std::string&) { return None; };

    std::vector<std::string> TakeRequests();  // what was asked for since, with "?version="

private:
    void Run();
    void Answer(int client);

    int socket_, port_;
    std::mutex mutex_;
    std::vector<std::string> asked_;
    std::vector<int> silent_;
    std::thread thread_;
};
