// Keeps what was sent over a connection, so that a client which reconnects loses no message, and the server
// runs no call twice.
//
// - Every message has a number, and each packet tells the client the number of the last message in it. A
//   client that reconnects sends the last number that it has received, and gets all later messages again. If
//   one of them is no longer kept, the connection can't be continued.
// - Unreliable messages aren't kept once they are sent.
// - Clients number their calls, and after a reconnect they repeat those without an answer. A call that the
//   server has received before isn't run again, because its answer is in the buffer, or will be. If the
//   answer is no longer kept, the connection can't be continued either.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <string>

namespace host {

class ResendBuffer {
public:
    struct Message {
        std::string json;
        bool isUnreliable = false;
        bool isAnswer = false;
        std::uint64_t answeredCallNumber = 0;  // the number of the call that this message answers
        std::uint64_t number = 0;              // set by Add()

        std::size_t Size() const { return json.size() + sizeof(Message); }
    };

    // ---- messages to the client ----

    void Add(Message message);
    std::size_t QueuedBytes() const { return queuedBytes_; }
    // Returns the next packet to send: one answer, or all messages up to the next answer. Empty if nothing is
    // queued.
    std::string NextPacket();
    void OnPacketSent();
    // Queues all messages after `lastReceived` again. Returns false if one of them is no longer kept.
    bool Resume(std::uint64_t lastReceived);

    // ---- calls of the client ----

    enum class CallState { New, Known, AnswerLost };
    CallState RegisterCall(std::uint64_t callNumber);
    void ForgetCall(std::uint64_t call);  // for a call that was not run: the client will repeat it

private:
    const Message& MoveToPacket();
    void DropOldestSentMessage();
    std::string CreatePacket(const std::string& contents) const;
    std::deque<Message> TakeAllMessages();

    std::deque<Message> queuedMessages_;    // to be sent
    std::deque<Message> messagesInPacket_;  // in the packet that is being sent
    std::deque<Message> sentMessages_;      // kept for a reconnect
    std::size_t queuedBytes_ = 0, sentBytes_ = 0;
    std::uint64_t lastMessageNumber_ = 0;      // the number of the newest message
    std::uint64_t lastDroppedPushNumber_ = 0;  // the newest message, except answers, that isn't kept any more
    std::uint64_t lastCallWithDroppedAnswer_ = 0;  // the newest call whose answer isn't kept any more
    std::uint64_t lastCall_ = 0;                   // the highest number of a call that has arrived
    // The values of lastCall_ and lastCallWithDroppedAnswer_ at the last reconnect. The client repeats only
    // calls up to lastCallAtReconnect_. Calls with higher numbers are new.
    std::uint64_t lastCallAtReconnect_ = 0, lastCallWithDroppedAnswerAtReconnect_ = 0;
};

}  // namespace host
