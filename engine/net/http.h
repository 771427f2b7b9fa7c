// Downloads files from web servers.
//
//     Http::Get({.url = address + "config.json"}, {this, &Boot::OnConfig});
//
// The handler is called once, at the start of a later frame, whether the request has succeeded or failed. If
// its owner has been destroyed by then, it isn't called.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "engine/core/signal.h"

namespace engine {

struct HttpRequest {
    std::string url;   // spaces and other forbidden characters are encoded automatically
    int priority = 0;  // the waiting request with the highest priority starts first
    std::size_t maxSize = 64 * 1024 * 1024;  // bytes; the request fails if the body is longer
    // Checks the downloaded data, and sets HttpResponse::isValid. `validate` is called on the network thread,
    // because checking the data may take longer than a frame.
    std::function<bool(std::string_view body)> validate = {};
    // How long the server may be silent. 0 stands for the timeouts of NetSettings, which suit large files.
    std::chrono::milliseconds timeout{};
};

struct HttpResponse {
    int status = 0;                                   // HTTP status like 404; 0 without a complete response
    std::map<std::string, std::string> headers = {};  // by name, in lower case
    std::string body = {};
    std::string error = {};                // why there is no complete response
    bool hasCertificateDateError = false;  // usually because this machine's clock is wrong
    bool isValid = false;                  // HttpRequest::validate has accepted the body

    bool Ok() const { return status == 200; }
    // Whether the body is the file, and not a web page like the login of a public Wi-Fi network.
    bool IsFile() const;
    bool IsNotFound() const;  // the server says that it has no such file
};

class Http {
public:
    static void Get(HttpRequest request, Handler<const HttpResponse&> handler);

    // Returns the progress of all running downloads added up, like 1.5 for three files that are half loaded.
    static float ProgressOfRunningDownloads();

    // Lets tests answer all further requests themselves, at the start of the next frame. With null, requests
    // go to the real servers again.
    static void SetMockServer(std::function<HttpResponse(const HttpRequest&)> mockServer);
};

}  // namespace engine
