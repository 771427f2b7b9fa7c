#include "host/resend_buffer.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace host {

namespace {
constexpr std::size_t kMaxSentBytes = 256 * 1024;  // more than can be on its way when a connection breaks
constexpr std::size_t kMaxPacketBytes = 64 * 1024;
}  // namespace

// ---- messages to the client ----

void ResendBuffer::Add(Message message) {
    message.number = ++lastMessageNumber_;
    queuedBytes_ += message.json.size();
    queuedMessages_.push_back(std::move(message));
}

// Returns the next packet to send, which becomes a WebSocket frame. An answer gets a packet of its own,
// because the protocol allows neither a second answer nor other messages in the same packet. All other
// messages are in the list "M". Only to be called when the last packet was sent: see OnPacketSent().
std::string ResendBuffer::NextPacket() {
    if (queuedMessages_.empty()) return "";
    const bool isAnswer = queuedMessages_.front().isAnswer;
    if (isAnswer) return CreatePacket(MoveToPacket().json);
    std::string pushes;
    while (!queuedMessages_.empty() && !queuedMessages_.front().isAnswer && pushes.size() < kMaxPacketBytes) {
        if (!pushes.empty()) pushes += ',';
        pushes += MoveToPacket().json;
    }
    return CreatePacket("\"M\":[" + pushes + "]");
}

// Moves the oldest queued message into the packet that is sent next, and returns the message.
const ResendBuffer::Message& ResendBuffer::MoveToPacket() {
    queuedBytes_ -= queuedMessages_.front().json.size();
    messagesInPacket_.push_back(std::move(queuedMessages_.front()));
    queuedMessages_.pop_front();
    return messagesInPacket_.back();
}

// Adds the number of the packet's last message to the contents. A client that reconnects says which number it
// has got last.
std::string ResendBuffer::CreatePacket(const std::string& contents) const {
    return "{\"C\":\"" + std::to_string(messagesInPacket_.back().number) + "\"," + contents + "}";
}

// Keeps the messages of the packet for a reconnect, and drops the oldest messages if there are too many.
void ResendBuffer::OnPacketSent() {
    for (auto& message : messagesInPacket_) {
        if (message.isUnreliable) continue;
        sentBytes_ += message.Size();
        sentMessages_.push_back(std::move(message));
    }
    messagesInPacket_.clear();
    while (sentBytes_ > kMaxSentBytes) DropOldestSentMessage();
}

// Drops a message, and remembers its number, because a client that still needs it can't continue its
// connection. Clients ask for a lost answer by the number of their call.
void ResendBuffer::DropOldestSentMessage() {
    const Message& oldest = sentMessages_.front();
    sentBytes_ -= oldest.Size();
    if (oldest.isAnswer)
        lastCallWithDroppedAnswer_ = oldest.answeredCallNumber;
    else
        lastDroppedPushNumber_ = oldest.number;
    sentMessages_.pop_front();
}

// Returns all messages that are still kept, the oldest first, and empties the buffer.
std::deque<ResendBuffer::Message> ResendBuffer::TakeAllMessages() {
    std::deque<Message> messages = std::exchange(sentMessages_, {});
    std::ranges::move(messagesInPacket_, std::back_inserter(messages));
    std::ranges::move(queuedMessages_, std::back_inserter(messages));
    messagesInPacket_.clear();
    queuedMessages_.clear();
    sentBytes_ = queuedBytes_ = 0;
    return messages;
}

// Called when the client has reconnected. Queues all messages again that the client hasn't received. Returns
// false if one of them was dropped already, so that the connection can't go on. A dropped answer doesn't
// matter here, because the client may have received it. If not, the client repeats its call: see
// RegisterCall().
bool ResendBuffer::Resume(std::uint64_t lastReceived) {
    if (lastReceived < lastDroppedPushNumber_) return false;
    lastCallAtReconnect_ = lastCall_;
    lastCallWithDroppedAnswerAtReconnect_ = lastCallWithDroppedAnswer_;
    for (Message& message : TakeAllMessages()) {
        if (message.number <= lastReceived) continue;
        queuedBytes_ += message.json.size();
        queuedMessages_.push_back(std::move(message));
    }
    return true;
}

// ---- calls of the client ----

// Registers a call by its number, and returns whether the call is new. After a reconnect, the client repeats
// all calls without an answer. Those that have arrived before mustn't run twice. AnswerLost: the call has
// run, but its answer was dropped.
ResendBuffer::CallState ResendBuffer::RegisterCall(std::uint64_t callNumber) {
    lastCall_ = std::max(lastCall_, callNumber);
    const bool hasNumber = callNumber != 0;
    if (!hasNumber || callNumber > lastCallAtReconnect_) return CallState::New;
    return callNumber <= lastCallWithDroppedAnswerAtReconnect_ ? CallState::AnswerLost : CallState::Known;
}

void ResendBuffer::ForgetCall(std::uint64_t call) {
    lastCall_ = std::min(lastCall_, call - 1);
    lastCallAtReconnect_ = std::min(lastCallAtReconnect_, lastCall_);
}

}  // namespace host
