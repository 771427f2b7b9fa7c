// A client for the hubs that shares no code with ours: plain sockets, and the public rules of the protocol.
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
    // Return everything up to and including `end`, or `count` bytes. They throw if the data doesn't arrive in
    // time, or if the connection ends before.
    std::string ReadTo(const std::string& end);
    std::string Read(std::size_t count);
    bool IsClosed();  // waits until the other side has closed the connection

private:
    bool Fill();

    int handle_;
    std::string buffer_;
};

class RawClient {
public:
    // `query` is added to the URL of each request, for example "&ukey=...".
    RawClient(int port, const std::string& hub, const std::string& query = "");
    ~RawClient();

    std::string Call(const std::string& method, const std::string& json);  // returns the answer's text
    void Send(const std::string& method, const std::string& json);
    std::string ReadPush();                     // waits for the next message, for example "SYNC_DIE {...}"
    bool HasNoPush();                           // whether no message is on its way
    void DropConnection() { socket_.reset(); }  // like a program that crashes: the server isn't told
    // `type` is that of a WebSocket frame; 1 is a text.
    void SendFrame(const std::string& text, int type = 1);
    std::string ReadFrame();  // waits for a whole text; "" if the connection was closed
    // Sends an HTTP request, and returns the body of the answer, or the status if it isn't 200.
    static std::string Get(int port, const std::string& target);

private:
    void HandleFrame(const std::string& frame);

    const int port_;
    const std::string hub_;
    std::string suffix_;
    std::unique_ptr<RawSocket> socket_;
    int calls_ = 0;  // how many were sent
    std::string result_;
    int answered_ = -1;  // the number of the last call that was answered
    std::deque<std::string> pushes_;
};
