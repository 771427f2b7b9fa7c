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

// Returns the next WebSocket frame to send. An answer gets a frame of its own, because the protocol allows
// only one, without other messages. All other messages are in the list "M". The last frame must have been
// sent: see OnFrameSent().
std::string ResendBuffer::NextFrame() {
    if (queued_.empty()) return "";
    const bool isAnswer = queued_.front().isAnswer;
    if (isAnswer) return Frame(MoveToFrame().json);
    std::string pushes;
    while (!queued_.empty() && !queued_.front().isAnswer && pushes.size() < kMaxFrameBytes) {
        if (!pushes.empty()) pushes += ',';
        pushes += MoveToFrame().json;
    }
    return Frame("\"M\":[" + pushes + "]");
}

// Moves the oldest queued message into the frame that is sent next, and returns it.
const ResendBuffer::Message& ResendBuffer::MoveToFrame() {
    queuedBytes_ -= queued_.front().json.size();
    messagesInFrame_.push_back(std::move(queued_.front()));
    queued_.pop_front();
    return messagesInFrame_.back();
}

// Adds the number of the frame's last message. A client that reconnects says which number it has got last.
std::string ResendBuffer::Frame(const std::string& contents) const {
    return "{\"C\":\"" + std::to_string(messagesInFrame_.back().number) + "\"," + contents + "}";
}

// Keeps the messages of the frame for a reconnect, and drops the oldest messages if there are too many.
// Remembers the last ones that were dropped, because a client that hasn't received them can't continue its
// connection.
void ResendBuffer::OnFrameSent() {
    for (auto& message : messagesInFrame_) {
        if (message.isUnreliable) continue;
        sentBytes_ += message.Size();
        sent_.push_back(std::move(message));
    }
    messagesInFrame_.clear();
    while (sentBytes_ > kMaxSentBytes) {
        const Message& oldest = sent_.front();
        sentBytes_ -= oldest.Size();
        if (oldest.isAnswer)
            lastCallWithDroppedAnswer_ = oldest.answeredCall;
        else
            lastDroppedPushNumber_ = oldest.number;
        sent_.pop_front();
    }
}

// Called when the client has reconnected. Queues all messages again that it hasn't received, in their order.
// Returns false if one of them was dropped already, so that the connection can't go on. A dropped answer only
// matters if the client repeats its call: see OnCall().
bool ResendBuffer::Resume(std::uint64_t lastReceived) {
    if (lastReceived < lastDroppedPushNumber_) return false;
    // The client will repeat calls that it has got no answer to. OnCall() recognises them by these numbers.
    lastCallBeforeReconnect_ = lastCall_;
    lastCallWithLostAnswer_ = lastCallWithDroppedAnswer_;

    std::deque<Message> messages = std::exchange(sent_, {});
    std::ranges::move(messagesInFrame_, std::back_inserter(messages));
    std::ranges::move(queued_, std::back_inserter(messages));
    messagesInFrame_.clear();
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
ResendBuffer::CallState ResendBuffer::OnCall(std::uint64_t callNumber) {
    lastCall_ = std::max(lastCall_, callNumber);
    const bool hasNumber = callNumber != 0;
    if (!hasNumber || callNumber > lastCallBeforeReconnect_) return CallState::New;
    return callNumber <= lastCallWithLostAnswer_ ? CallState::AnswerLost : CallState::Known;
}

void ResendBuffer::ForgetCall(std::uint64_t call) {
    lastCall_ = std::min(lastCall_, call - 1);
    lastCallBeforeReconnect_ = std::min(lastCallBeforeReconnect_, lastCall_);
}

}  // namespace host
