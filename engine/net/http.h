// Files from the web.
//
//     Http::Get({.url = address + "config.json"}, {this, &Boot::OnConfig});
//
// Every request ends: its answer comes once, at the start of a later frame, whatever happened. Only an
// owner that is gone by then hears nothing.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "engine/core/signal.h"

namespace engine {

struct HttpRequest {
    std::string url;                         // blanks and the like in it are escaped, "%20" stays
    int priority = 0;                        // of those that wait for their turn, the highest goes first
    std::size_t largest = 64 * 1024 * 1024;  // a longer body is a failure
    std::function<bool(std::string_view body)> check = {};  // done beside the frames
    std::chrono::milliseconds patience{};  // for a new line, and for an answer; 0: as for large files
};

struct HttpAnswer {
    int status = 0;                                   // 0: no whole answer came, `error` says why
    std::map<std::string, std::string> headers = {};  // names in lower case
    std::string body = {};
    std::string error = {};
    bool isUntimely = false;  // the server can't be trusted on this machine's date
    bool isGood = false;  // so says the request's check

    bool Ok() const { return status == 200; }
    bool IsFile() const;     // and no web page: a hotel's network answers with one in place of any file
    bool IsMissing() const;  // the server says that it has no such file
};

class Http {
public:
    static void Get(HttpRequest request, Handler<const HttpAnswer&> answer);

    // How many files are half here, so to say: what has come of all those that are on their way.
    static float UnderWay();

    // Tests answer in place of the web: asked at the start of the next frame, instead of any server.
    static void AnswerBy(std::function<HttpAnswer(const HttpRequest&)> standIn);
};

}  // namespace engine
