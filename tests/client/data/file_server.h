// A web server for tests, which can simulate all kinds of faults.
//
//     FileServer server;
//     server.files["json/a.json"] = "[]";
//     server.chooseFault = [](const std::string& file) { return FileServer::Missing; };
//     Http::Get({.url = server.Address() + "json/a.json"}, ...);
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

class FileServer {
public:
    enum Fault {
        None,
        ClosedConnection,  // closes the connection without an answer
        NoAnswer,          // keeps the connection open, but never answers
        Missing,           // answers that there is no such file
        CaptivePortal,     // answers with a login page, like the networks of hotels
        Empty,             // sends an empty file
        Damaged,           // changes one bit of the file
        Truncated          // closes the connection in the middle of the file
    };

    FileServer();
    ~FileServer();
    std::string Address() const { return "http://127.0.0.1:" + std::to_string(port_) + "/"; }

    // Set these before the first request. The server's thread calls `chooseFault` for each request.
    std::map<std::string, std::string> files;  // contents by path
    std::function<Fault(const std::string& file)> chooseFault = [](const std::string&) { return None; };

    // Returns the requested paths, with their "?version=", since the last call.
    std::vector<std::string> TakeRequests();

private:
    void AcceptConnections();
    void Answer(int connection);

    int listeningSocket_, port_;
    std::mutex mutex_;  // protects requestedPaths_
    std::vector<std::string> requestedPaths_;
    std::vector<int> unansweredConnections_;
    std::thread thread_;
};
