#include "host/resend_buffer.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace host {

namespace {
constexpr std::size_t kMaxSentBytes = 256 * 1024;  // more than can be on its way when a connection breaks
constexpr std::size_t kMaxFrameBytes = 64 * 1024;
}  // namespace

// ---- messages to the client ----

void ResendBuffer::Add(Message message) {
    message.number = ++lastMessageNumber_;
    queuedBytes_ += message.json.size();
    queued_.push_back(std::move(message));
}

// Moves messages from the queue into a frame. An answer gets a frame of its own, because the protocol allows
// only one, without other messages. All other messages are in the list "M". The last frame must have been
// sent: see OnFrameSent().
std::string ResendBuffer::NextFrame() {
    if (queued_.empty()) return "";
    std::string pushes;
    while (!queued_.empty() && pushes.size() < kMaxFrameBytes) {
        const bool isAnswer = queued_.front().isAnswer;
        if (isAnswer && !inFrame_.empty()) break;
        queuedBytes_ -= queued_.front().json.size();
        inFrame_.push_back(std::move(queued_.front()));
        queued_.pop_front();
        const std::string& json = inFrame_.back().json;
        if (isAnswer) return Frame(json);
        if (!pushes.empty()) pushes += ',';
        pushes += json;
    }
    return Frame("\"M\":[" + pushes + "]");
}

// Adds the number of the frame's last message. A client that reconnects says which number it has got last.
std::string ResendBuffer::Frame(const std::string& contents) const {
    return "{\"C\":\"" + std::to_string(inFrame_.back().number) + "\"," + contents + "}";
}

// Keeps the messages of the frame for a reconnect, and drops the oldest messages if there are too many.
// Remembers the last ones that were dropped, because a client that hasn't received them can't continue its
// connection.
void ResendBuffer::OnFrameSent() {
    for (auto& message : inFrame_) {
        if (message.isUnreliable) continue;
        sentBytes_ += message.Size();
        sent_.push_back(std::move(message));
    }
    inFrame_.clear();
    while (sentBytes_ > kMaxSentBytes) {
        const Message& oldest = sent_.front();
        sentBytes_ -= oldest.Size();
        if (oldest.isAnswer)
            lastDroppedAnswerCall_ = oldest.answeredCall;
        else
            lastDroppedPushNumber_ = oldest.number;
        sent_.pop_front();
    }
}

// Called when the client has reconnected. Queues all messages again that it hasn't received, in their order.
// Returns false if some of them were dropped already, so that the connection can't go on.
bool ResendBuffer::Resume(std::uint64_t lastReceived) {
    if (lastReceived < lastDroppedPushNumber_) return false;
    // The client will repeat calls up to this one. OnCall() recognises them by these values.
    lastCallBeforeReconnect_ = lastCall_;
    lastDroppedAnswerCallBeforeReconnect_ = lastDroppedAnswerCall_;

    std::deque<Message> messages = std::exchange(sent_, {});
    std::ranges::move(inFrame_, std::back_inserter(messages));
    std::ranges::move(queued_, std::back_inserter(messages));
    inFrame_.clear();
    sentBytes_ = 0;
    std::erase_if(messages, [&](const Message& message) { return message.number <= lastReceived; });
    queued_ = std::move(messages);
    queuedBytes_ = 0;
    for (const auto& message : queued_) queuedBytes_ += message.json.size();
    return true;
}

// ---- calls of the client ----

// Registers a call by its number, and returns whether it is new. After a reconnect, the client repeats all
// calls without an answer, also those that have arrived before, and they mustn't run twice. AnswerLost: the
// call has run, but its answer was dropped.
ResendBuffer::CallState ResendBuffer::OnCall(std::uint64_t call) {
    lastCall_ = std::max(lastCall_, call);
    const bool hasNumber = call != 0;
    if (!hasNumber || call > lastCallBeforeReconnect_) return CallState::New;
    return call <= lastDroppedAnswerCallBeforeReconnect_ ? CallState::AnswerLost : CallState::Known;
}

void ResendBuffer::ForgetCall(std::uint64_t call) {
    lastCall_ = std::min(lastCall_, call - 1);
    lastCallBeforeReconnect_ = std::min(lastCallBeforeReconnect_, lastCall_);
}

}  // namespace host
