// A client of the hubs that shares no code with ours: plain sockets, and the protocol as others know it.
#pragma once

#include <deque>
#include <memory>
#include <string>

class RawSocket {
public:
    explicit RawSocket(int port);
    ~RawSocket();
    RawSocket(const RawSocket&) = delete;

    void Send(const std::string& bytes);
    // Up to and including `end`, or so many bytes. What comes too late, or after the end, is an exception.
    std::string ReadTo(const std::string& end);
    std::string Read(std::size_t count);
    bool IsClosed();  // waits for it

private:
    bool Fill();

    int handle_;
    std::string buffer_;
};

class RawClient {
public:
    // `query` stands behind every address: "&ukey=...".
    RawClient(int port, const std::string& hub, const std::string& query = "");
    ~RawClient();

    std::string Call(const std::string& method, const std::string& json);  // the answer's text
    void Send(const std::string& method, const std::string& json);
    std::string ReadPush();                     // the next one: "METHOD {...}"
    bool HasNoPush();                           // no push is on the way
    void DropConnection() { socket_.reset(); }  // as a program does: the other end hears no goodbye
    void SendFrame(const std::string& text, int kind = 1);
    std::string ReadFrame();                                      // a whole text; "" for the end
    static std::string Get(int port, const std::string& target);  // the body; the status if it isn't 200

private:
    void HandleFrame(const std::string& frame);

    const int port_;
    const std::string hub_;
    std::string suffix_;
    std::unique_ptr<RawSocket> socket_;
    int calls_ = 0;
    std::string result_;
    int answered_ = -1;
    std::deque<std::string> pushes_;
};
