/*
 * Opens outgoing connections for HTTP/1.1 and WebSocket and serves a port on the loopback address,
 * all as coroutines on Asio and Beast. A Stream carries the bytes, with or without TLS, and
 * whoever owns it sets the deadlines. HttpLine connects one and puts requests on it one after
 * another, while WebSocket::To connects one for a SocketOnStream, whose Open must follow before
 * messages flow. On the other side, Port::Accept wraps each new socket in a VisitorOnStream, which
 * reads requests, sends answers, or gives its stream up to a SocketOnStream. NetThread runs an
 * io_context on a thread of its own.
 */
#include "engine/net/stream.h"

#include <poll.h>

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/websocket.hpp>

#include "engine/core/process_state.h"

namespace engine {

namespace beast = boost::beast;
namespace http = boost::beast::http;
using asio::ip::tcp;
using boost::system::error_code;

namespace {

// How long the end of a NetThread waits for work in progress before it is abandoned.
constexpr Milliseconds kGoodbye{500};
// The first limits the header of a server's answer; the second limits a visitor's request, its
// header and its body each.
constexpr std::uint32_t kLongestHeader = 64 * 1024, kLongestQuestion = 16 * 1024;

// TCP, encrypted or not.
class Stream {
public:
    using executor_type = beast::tcp_stream::executor_type;

    explicit Stream(const asio::any_io_executor& executor) : line_(std::make_shared<Line>(executor)) {}
    explicit Stream(tcp::socket socket) : line_(std::make_shared<Line>(std::move(socket))) {}

    // Connect leaves its deadline running. Whoever takes the stream next must set a new one, as
    // HttpLine::Ask does, or lift it, as SocketOnStream does.
    Task<> Connect(Url url, NetSettings settings);
    Task<> Accept(std::shared_ptr<asio::ssl::context> certificate);

    // How long the next things may take in all; then they fail.
    void Allow(Milliseconds time) { line_->tcp.expires_after(time); }
    void AllowForEver() { line_->tcp.expires_never(); }
    void EndWhenDead(Milliseconds doubt);
    void Close() { line_->tcp.close(); }
    // Asks the system without waiting, as the timeout of poll is 0. Unread data alone doesn't
    // count, since POLLIN isn't requested: only the other side's hang-up or an error does. A
    // closed socket has a negative handle and counts as gone.
    bool HasGone() const {
        pollfd end{.fd = line_->tcp.socket().native_handle(), .events = POLLRDHUP, .revents = 0};
        return end.fd < 0 || poll(&end, 1, 0) > 0;
    }

    executor_type get_executor() const { return line_->tcp.get_executor(); }

    // Fills only the first buffer that isn't empty. Reading less than there is room for is allowed
    // here, and the composed reads of Asio and Beast come back for the rest.
    template <class Buffers, class Token>
    auto async_read_some(const Buffers& buffers, Token&& token) {
        const auto read = [line = line_](auto handler, asio::mutable_buffer buffer) {
            line->Read(buffer, line->Once(std::move(handler)));
        };
        return asio::async_initiate<Token, Moved>(read, token, First(buffers));
    }
    // Passes on at most eight buffers and reports how many bytes went out. With ten buffers the
    // last two stay behind, and the composed write that called this offers them again. Places left
    // over in the array are empty buffers and add nothing.
    template <class Buffers, class Token>
    auto async_write_some(const Buffers& buffers, Token&& token) {
        const auto write = [line = line_](auto handler, const Pieces& pieces) {
            line->Write(pieces, line->Once(std::move(handler)));
        };
        Pieces pieces;
        auto piece = pieces.begin();
        for (auto next = asio::buffer_sequence_begin(buffers);
             next != asio::buffer_sequence_end(buffers) && piece != pieces.end(); ++next)
            *piece++ = *next;
        return asio::async_initiate<Token, Moved>(write, token, pieces);
    }
    // Beast's WebSocket code finds this function and the next by argument-dependent lookup when it
    // must drop a connection or end it. Both work on the TCP socket beneath any encryption.
    friend void beast_close_socket(Stream& stream) { stream.Close(); }
    template <class Token>
    friend void async_teardown(beast::role_type role, Stream& stream, Token&& token) {
        using beast::websocket::async_teardown;
        async_teardown(role, stream.line_->tcp.socket(), std::forward<Token>(token));
    }

private:
    using Moved = void(error_code, std::size_t);
    using Done = std::function<Moved>;
    using Pieces = std::array<asio::const_buffer, 8>;

    // Built once, whoever waits: the templates for each kind of handler would cost the compiler minutes.
    struct Line : std::enable_shared_from_this<Line> {
        template <class From>
        explicit Line(From&& from) : tcp(std::forward<From>(from)) {}

        // Stays until the handler has run, whatever becomes of the stream.
        template <class Handler>
        Done Once(Handler handler) {
            // std::function takes only what can be copied, while a handler may only be movable, so
            // the handler lives behind a shared_ptr. The second capture keeps the Line, and with
            // it the socket, until the operation has finished.
            return [kept = std::make_shared<Handler>(std::move(handler)), line = shared_from_this()](
                       error_code error, std::size_t size) { (*kept)(error, size); };
        }
        void Read(asio::mutable_buffer buffer, Done done) {
            if (secure) return secure->async_read_some(buffer, std::move(done));
            tcp.async_read_some(buffer, std::move(done));
        }
        void Write(const Pieces& pieces, Done done) {
            if (secure) return secure->async_write_some(pieces, std::move(done));
            tcp.async_write_some(pieces, std::move(done));
        }

        // `secure` holds a reference to `tcp`, so a Line must never move: a Stream moves only its
        // pointer to it. The order of the fields matters too, as `secure` has to be destroyed
        // before `tcp`. It stays empty on a plain connection.
        beast::tcp_stream tcp;
        std::shared_ptr<asio::ssl::context> context;
        std::optional<asio::ssl::stream<beast::tcp_stream&>> secure;
    };

    template <class Buffers>
    static asio::mutable_buffer First(const Buffers& buffers) {
        for (auto next = asio::buffer_sequence_begin(buffers); next != asio::buffer_sequence_end(buffers);
             ++next)
            if (const asio::mutable_buffer buffer = *next; buffer.size() > 0) return buffer;
        // With nothing to fill, the read is started with an empty buffer.
        return {};
    }

    std::shared_ptr<Line> line_;
};

// Reading the system's certificates takes a while: once for all connections that trust the same.
std::shared_ptr<asio::ssl::context> Trusting(const std::string& authorities) {
    // One context per thread needs no lock. Other authorities replace it, but connections that use
    // the old one hold it through their Line. The pointer is tested as well as the text, because
    // the pair starts with an empty text and no context, which would match a caller without
    // authorities.
    static thread_local std::pair<std::string, std::shared_ptr<asio::ssl::context>> last;
    if (last.second && last.first == authorities) return last.second;
    const auto context = std::make_shared<asio::ssl::context>(asio::ssl::context::tls_client);
    context->set_default_verify_paths();
    if (!authorities.empty()) context->add_certificate_authority(asio::buffer(authorities));
    // Without this a client's handshake would accept whatever certificate the server shows.
    context->set_verify_mode(asio::ssl::verify_peer);
    last = {authorities, context};
    return context;
}

// A name server that is silent holds a thread up for long, so that thread is one that nobody waits for:
// neither other connections nor the end of the program.
Task<std::vector<tcp::endpoint>> LookUp(std::string host, std::string port, Milliseconds wait) {
    // Shared between the coroutine and the detached thread, since either may end first: after a
    // timeout the thread still writes its result here.
    struct Search {
        std::atomic<bool> isOver = false;
        boost::system::error_code error;
        std::vector<tcp::endpoint> places;
    };
    const auto search = std::make_shared<Search>();
    std::thread([search, host, port] {
        // The blocking resolve needs an io_context only to be constructed. With its own, the
        // thread never touches the caller's, which may be gone by then.
        asio::io_context own;
        for (const auto& found : tcp::resolver(own).resolve(host, port, search->error))
            search->places.push_back(found.endpoint());
        // Must come last. The atomic store publishes `error` and `places`, which the coroutine
        // reads only after it has seen true.
        search->isOver = true;
    }).detach();

    // The coroutine looks every 5 ms instead of being woken, so the search needs no way back into
    // the caller's executor.
    constexpr Milliseconds kGlance{5};
    for (const auto end = std::chrono::steady_clock::now() + wait; !search->isOver;) {
        if (std::chrono::steady_clock::now() >= end)
            throw std::runtime_error("nobody knows where " + host + " is");
        co_await Pause(kGlance);
    }
    if (search->error) throw boost::system::system_error(search->error);
    co_return search->places;
}

Task<> Stream::Connect(Url url, NetSettings settings) {
    // Set if the host is a name and not a numeric address. Only a name has to be looked up, and
    // only a name is sent in the TLS greeting below.
    error_code noAddress;
    const auto address = asio::ip::make_address(url.host, noAddress);
    std::vector<tcp::endpoint> places;
    if (noAddress)
        places = co_await LookUp(url.host, url.port, settings.connectWait);
    else
        places.emplace_back(address, static_cast<unsigned short>(std::stoi(url.port)));
    // Judged by the addresses found and not by the name: if a name leads to one loopback address
    // and one other, only the loopback address is tried.
    if (!url.secure && !settings.plainAnywhere) {
        std::erase_if(places, [](const auto& place) { return !place.address().is_loopback(); });
        if (places.empty()) throw std::runtime_error("only https may leave this machine");
    }
    // Covers the TCP connection and the TLS handshake together. The lookup has had its own
    // `connectWait`, so connecting to a name may take up to about twice that time.
    Allow(settings.connectWait);
    co_await line_->tcp.async_connect(places, asio::use_awaitable);
    line_->tcp.socket().set_option(tcp::no_delay(true));
    if (!url.secure) co_return;

    line_->context = Trusting(settings.authorities);
    line_->secure.emplace(line_->tcp, *line_->context);
    // A valid chain only proves that some authority signed the certificate; this checks that it
    // was issued for this host.
    line_->secure->set_verify_callback(asio::ssl::host_name_verification(url.host));
    // Tells a server with several names which certificate to show. The TLS standard allows only
    // names here, no numeric addresses.
    if (noAddress) SSL_set_tlsext_host_name(line_->secure->native_handle(), url.host.c_str());
    error_code error;
    co_await line_->secure->async_handshake(asio::ssl::stream_base::client,
                                            asio::redirect_error(asio::use_awaitable, error));
    // The handshake's own error says just that verification failed. The verify result tells why,
    // so that a certificate outside its dates, often the sign of a wrong clock, gets an exception
    // of its own.
    const long doubt = SSL_get_verify_result(line_->secure->native_handle());
    if (error && (doubt == X509_V_ERR_CERT_NOT_YET_VALID || doubt == X509_V_ERR_CERT_HAS_EXPIRED))
        throw Untimely(X509_verify_cert_error_string(doubt));
    if (error) throw boost::system::system_error(error);
}

// The other machine answers for itself, however long its server thinks: only a dead line is silent. So it is
// after a phone has changed its network.
void Stream::EndWhenDead(Milliseconds doubt) {
    // With 8000 ms the probes start after 8000 / 4000 = 2 quiet seconds and follow each second,
    // and the line is given up after 8000 ms without an acknowledgement. With 3000 ms the division
    // gives 0, which is raised to 1 because the system takes no idle time of 0.
    const int time = static_cast<int>(doubt.count()), seconds = std::max(time / 4000, 1);
    tcp::socket& socket = line_->tcp.socket();
    socket.set_option(asio::socket_base::keep_alive(true));
    // The first two options count in seconds, TCP_USER_TIMEOUT in milliseconds. It also limits how
    // long sent data may stay unacknowledged.
    for (const auto& [option, value] :
         {std::pair(TCP_KEEPIDLE, seconds), std::pair(TCP_KEEPINTVL, 1), std::pair(TCP_USER_TIMEOUT, time)})
        setsockopt(socket.native_handle(), IPPROTO_TCP, option, &value, sizeof value);
}

Task<> Stream::Accept(std::shared_ptr<asio::ssl::context> certificate) {
    line_->context = std::move(certificate);
    line_->secure.emplace(line_->tcp, *line_->context);
    co_await line_->secure->async_handshake(asio::ssl::stream_base::server, asio::use_awaitable);
}

std::string Lower(std::string_view text) {
    std::string out(text);
    for (char& c : out) c = beast::detail::ascii_tolower(c);
    return out;
}

// Names become lower case, so look them up that way. If a header comes more than once, its last
// value stays.
std::map<std::string, std::string> Headers(const http::fields& fields) {
    std::map<std::string, std::string> headers;
    for (const auto& field : fields) headers[Lower(field.name_string())] = field.value();
    return headers;
}

using Body = http::response_parser<http::string_body>;

// Answers whether the server goes on where the part ends.
bool Continues(const Body& answer, const HttpPart& part) {
    // If 500 bytes are there, the status must be 206 and the range must start with "bytes 500-".
    // The dash keeps 5000 from passing for 500.
    return answer.get().result() == http::status::partial_content &&
           answer.get()[http::field::content_range].starts_with("bytes " + std::to_string(part.bytes.size()) +
                                                                "-");
}

// What a server gives no lasting name can't be asked for in parts.
void Keep(Body& answer, HttpPart& part) {
    // Without a complete header nothing is known about the new answer, so the old part stays as it
    // was.
    if (!answer.is_header_done()) return;
    auto& response = answer.get();
    // If 500 bytes were kept and 200 more came before the break, the part now has 700, and the
    // next Ask requests "bytes=700-".
    if (Continues(answer, part)) {
        part.bytes += response.body();
        return;
    }
    const auto tag = response[http::field::etag];
    // A strong tag starts with a quotation mark, a weak one with W/. If-Range works only with
    // strong ones, so any other answer empties the part.
    const bool isWorthIt = response.result() == http::status::ok && tag.starts_with('"');
    part = isWorthIt ? HttpPart{std::string(tag), std::move(response.body())} : HttpPart();
}

class SocketOnStream : public WebSocket, public std::enable_shared_from_this<SocketOnStream> {
public:
    explicit SocketOnStream(Stream stream) : socket_(std::move(stream)) {}
    // Zero or less means no limit on silence. The other two values come from `terms_`, so Agree
    // stores the terms before it calls this.
    void EndAfter(Milliseconds silence) override {
        using beast::websocket::stream_base;
        const auto longest = silence > silence.zero() ? silence : stream_base::none();
        socket_.set_option(stream_base::timeout{terms_.opening, longest, terms_.asks});
    }
    Task<> Open(Url place, Terms terms) override {
        Agree(terms);
        beast::websocket::response_type response;
        error_code error;
        co_await socket_.async_handshake(response, place.Server(), place.target,
                                         asio::redirect_error(asio::use_awaitable, error));
        // The server has answered, but with something other than an upgrade. Its HTTP status goes
        // into the exception, so that callers can tell this from a broken line.
        if (error == beast::websocket::error::upgrade_declined)
            throw Refused(error.message(), static_cast<int>(response.result_int()));
        if (error) throw boost::system::system_error(error);
    }
    // The visitor has already read the upgrade request from the stream, so it is passed in here
    // instead of being awaited.
    Task<> Accept(http::request<http::string_body> request, Terms terms) {
        Agree(terms);
        co_await socket_.async_accept(request, asio::use_awaitable);
    }

    // The view points into `buffer_` and is valid only until the next Read, which clears it.
    Task<std::string_view> Read() override {
        buffer_.clear();
        error_code error;
        co_await socket_.async_read(buffer_, asio::redirect_error(asio::use_awaitable, error));
        if (error == beast::websocket::error::message_too_big) throw TooLong(error.message());
        if (error) throw boost::system::system_error(error);
        co_return std::string_view(static_cast<const char*>(buffer_.cdata().data()), buffer_.size());
    }
    // The handler holds the text and the socket until the write is over. Beast permits one write
    // at a time, so the next may start only after `done` has been called.
    void Write(std::shared_ptr<const std::string> text, std::function<void(bool)> done) override {
        socket_.async_write(asio::buffer(*text), [self = shared_from_this(), text, done = std::move(done)](
                                                     error_code error, std::size_t) { done(!error); });
    }
    // Closes the TCP connection at once, without the closing handshake of WebSocket; a waiting
    // Read ends with an error.
    void Close() override { socket_.next_layer().Close(); }
    bool HasGone() const override { return socket_.next_layer().HasGone(); }

private:
    void Agree(const Terms& terms) {
        // Beast's WebSocket stream keeps time itself. A deadline left over from Connect or from
        // the visitor's request would cut the connection in the middle of its use.
        socket_.next_layer().AllowForEver();
        terms_ = terms;
        EndAfter(terms.silence);
        socket_.read_message_max(terms.longest);
    }

    // The `false` leaves out support for compressed messages.
    beast::websocket::stream<Stream, false> socket_;
    Terms terms_{};
    beast::flat_buffer buffer_;
};

class VisitorOnStream : public Visitor {
public:
    VisitorOnStream(tcp::socket socket, std::shared_ptr<asio::ssl::context> certificate,
                    Milliseconds patience)
        : address_(AddressOf(socket)),
          stream_(std::move(socket)),
          certificate_(std::move(certificate)),
          patience_(patience) {}
    std::string Address() const override { return address_; }

    // Returns nothing if the visitor has left, was too slow or rejected the certificate, and
    // throws if his request is malformed or too long. One deadline covers the handshake and the
    // whole request.
    Task<std::optional<Request>> Next() override {
        stream_.Allow(patience_);
        // The exchange leaves null behind, so the handshake happens only before the first request
        // of a connection.
        if (certificate_ && !co_await Show(std::exchange(certificate_, nullptr))) co_return std::nullopt;
        http::request_parser<http::string_body> parser;
        parser.header_limit(kLongestQuestion);
        parser.body_limit(kLongestQuestion);
        error_code error;
        co_await http::async_read(stream_, buffer_, parser, asio::redirect_error(asio::use_awaitable, error));
        if (error == http::error::partial_message) co_return std::nullopt;  // his line broke
        // Errors of Beast's HTTP category concern the request's content; those of the network
        // belong to other categories. The end of the stream is in the HTTP category too, but only
        // means that he hung up between two requests.
        if (error.category() == http::make_error_code(http::error::bad_method).category() &&
            error != http::error::end_of_stream)
            throw std::runtime_error(error.message());
        if (error) co_return std::nullopt;
        // Kept for Switch, which answers this very request. Bytes that follow it stay in `buffer_`
        // for the next call.
        request_ = parser.release();
        co_return Request{std::string(request_.method_string()), std::string(request_.target()),
                          Headers(request_), beast::websocket::is_upgrade(request_), request_.keep_alive()};
    }
    // Both texts go out in one write without being joined. They are only views, so the caller must
    // keep them until this has finished.
    Task<> Send(std::string_view text, std::string_view more) override {
        stream_.Allow(patience_);
        const std::array buffers{asio::buffer(text), asio::buffer(more)};
        co_await asio::async_write(stream_, buffers, asio::use_awaitable);
    }
    // Call it after Next has returned an upgrade request. It moves the stream away, so Next, Send
    // and Close must not be called on this visitor afterwards.
    Task<std::shared_ptr<WebSocket>> Switch(WebSocket::Terms terms) override {
        const auto socket = std::make_shared<SocketOnStream>(std::move(stream_));
        co_await socket->Accept(request_, terms);
        co_return socket;
    }
    void Close() override { stream_.Close(); }

private:
    // Answers whether he trusts it.
    Task<bool> Show(std::shared_ptr<asio::ssl::context> certificate) {
        try {
            co_await stream_.Accept(std::move(certificate));
            co_return true;
        } catch (const std::exception&) {
            co_return false;
        }
    }
    static std::string AddressOf(const tcp::socket& socket) {
        // If the visitor has already left, the error is ignored and the text is that of an
        // unspecified address.
        error_code gone;
        return socket.remote_endpoint(gone).address().to_string();
    }

    // Must be declared before `stream_`: fields are initialised in this order, and the stream's
    // constructor moves the socket from which the address is read.
    const std::string address_;
    Stream stream_;
    std::shared_ptr<asio::ssl::context> certificate_;  // until it has been shown
    const Milliseconds patience_;
    beast::flat_buffer buffer_;
    http::request<http::string_body> request_;
};

}  // namespace

NetSettings& NetSettings::Now() { return ProcessState::Lasting<NetSettings>(); }

// Only the calling coroutine waits; its thread goes on with other work.
Task<> Pause(Milliseconds time) {
    asio::steady_timer timer(co_await asio::this_coro::executor, time);
    co_await timer.async_wait(asio::use_awaitable);
}

// The `what` of a system_error may carry more than the message, such as the code's category, so
// the plain message is taken.
std::string Reason(const std::exception& error) {
    const auto* known = dynamic_cast<const boost::system::system_error*>(&error);
    return known ? known->code().message() : error.what();
}

struct HttpLine::State {
    Url server;
    Stream stream;
    beast::flat_buffer buffer{};
    // `keeps` tells whether another request may follow on this line, `silent` whether nothing of
    // the last answer has arrived.
    bool keeps = true, silent = true;
    std::chrono::steady_clock::time_point answered{};
};

HttpLine::HttpLine(std::unique_ptr<State> state) : state_(std::move(state)) {}
HttpLine::HttpLine(HttpLine&&) noexcept = default;
HttpLine& HttpLine::operator=(HttpLine&&) noexcept = default;
HttpLine::~HttpLine() = default;

Task<HttpLine> HttpLine::To(Url server, NetSettings settings) {
    Stream stream(co_await asio::this_coro::executor);
    co_await stream.Connect(server, settings);
    stream.EndWhenDead(settings.doubt);
    auto state = std::make_unique<State>(std::move(server), std::move(stream));
    state->buffer.reserve(64 * 1024);  // as much is read at once; on its own it takes 512 bytes
    co_return HttpLine(std::move(state));
}

// False during a request and after a failed one as well, since Ask sets `keeps` again only when an
// answer is complete.
bool HttpLine::Leads(const Url& url) const {
    return state_->keeps && state_->server.SameServer(url) && !state_->stream.HasGone();
}
bool HttpLine::Silent() const { return state_->silent; }
// Counts from the last complete answer. Before the first one, `answered` is the clock's epoch and
// the result has no meaning.
std::chrono::steady_clock::duration HttpLine::Idle() const {
    return std::chrono::steady_clock::now() - state_->answered;
}
void HttpLine::Close() { state_->stream.Close(); }

Task<HttpAnswer> HttpLine::Ask(std::string method, std::string target, std::size_t largest, Milliseconds wait,
                               HttpPart* part, std::function<void(float)> grows) {
    // Names the fields of State by position: whoever adds or reorders fields there must change
    // this line too.
    auto& [server, stream, buffer, keeps, silent, answered] = *state_;
    silent = true;
    keeps = false;  // until the whole answer is in
    std::string request = method + " " + target + " HTTP/1.1\r\nHost: " + server.Server() + "\r\n";
    // If 500 bytes are kept, this asks for "bytes=500-". If-Range makes the server send everything
    // anew, with status 200, when its tag has changed.
    if (part && !part->bytes.empty())
        request +=
            "Range: bytes=" + std::to_string(part->bytes.size()) + "-\r\nIf-Range: " + part->tag + "\r\n";
    // A request never has a body here, and some servers insist on a length for methods such as
    // POST.
    if (method != "GET") request += "Content-Length: 0\r\n";
    request += "\r\n";
    stream.Allow(wait);
    co_await asio::async_write(stream, asio::buffer(request), asio::use_awaitable);

    Body parser;
    parser.header_limit(kLongestHeader);
    // The limit is for the joined body: with `largest` 1000 and 300 bytes kept, 700 more may come.
    // The minimum keeps the unsigned subtraction from wrapping around.
    parser.body_limit(largest - (part ? std::min(part->bytes.size(), largest) : 0));
    while (!parser.is_done()) {
        // Renewed for each piece, so `wait` limits the silence between pieces and not the whole
        // download.
        stream.Allow(wait);
        error_code error;
        co_await http::async_read_some(stream, buffer, parser,
                                       asio::redirect_error(asio::use_awaitable, error));
        // What came before a break is saved for the next attempt. An answer over the limit isn't,
        // as continuing it would exceed the limit again.
        if (error && part && error != http::error::body_limit) Keep(parser, *part);
        if (error) throw boost::system::system_error(error);
        silent = false;
        // The length of a continued answer counts only the rest. With 300 bytes kept, 700
        // announced and 200 received, `grows` gets 500 / 1000 = 0.5. Without an announced length
        // it isn't called.
        if (const auto size = parser.content_length(); grows && size.value_or(0) > 0) {
            const std::size_t before = part && Continues(parser, *part) ? part->bytes.size() : 0;
            grows(static_cast<float>(before + parser.get().body().size()) /
                  static_cast<float>(before + *size));
        }
    }
    // The kept bytes go in front and the status becomes 200, so the caller sees one whole answer.
    // The header fields stay those of the partial one.
    if (part && Continues(parser, *part)) {
        parser.get().result(http::status::ok);
        parser.get().body().insert(0, part->bytes);
    }
    auto response = parser.release();
    keeps = response.keep_alive();
    answered = std::chrono::steady_clock::now();
    stream.AllowForEver();
    co_return HttpAnswer{.status = static_cast<int>(response.result_int()),
                         .headers = Headers(response),
                         .body = std::move(response.body())};
}

Task<HttpAnswer> AskOnce(std::string method, std::string url, std::size_t largest, NetSettings settings) {
    const Url place = Url::Read(url);
    HttpLine line = co_await HttpLine::To(place, settings);
    co_return co_await line.Ask(std::move(method), place.target, largest, settings.readWait);
}

// Only connects, including TLS if the URL asks for it. The WebSocket handshake is left to Open.
Task<std::shared_ptr<WebSocket>> WebSocket::To(Url server, NetSettings settings) {
    Stream stream(co_await asio::this_coro::executor);
    co_await stream.Connect(std::move(server), std::move(settings));
    co_return std::make_shared<SocketOnStream>(std::move(stream));
}

struct Port::State {
    tcp::acceptor acceptor;
    Milliseconds patience;
    std::shared_ptr<asio::ssl::context> certificate{};
};

namespace {

// Where the machine has no IPv4 loopback address, the IPv6 one is tried. That second call can't
// repeat itself, as its address isn't v4.
tcp::acceptor Listen(asio::io_context& io, unsigned short number, const asio::ip::address& address) {
    try {
        return {io, {address, number}};
    } catch (const boost::system::system_error& error) {
        const bool isOnlyV6 = error.code() == asio::error::address_family_not_supported ||
                              error.code() == boost::system::errc::address_not_available;
        if (address.is_v4() && isOnlyV6) return Listen(io, number, asio::ip::address_v6::loopback());
        throw std::runtime_error("No port can be opened on this machine: " + Reason(error));
    }
}

}  // namespace

// `certificate` is one PEM text with both the chain and the private key. If it is empty, the port
// speaks plain HTTP.
Port::Port(asio::io_context& io, unsigned short number, const std::string& certificate, Milliseconds patience)
    : state_(new State{Listen(io, number, asio::ip::address_v4::loopback()), patience}) {
    if (certificate.empty()) return;
    const auto context = std::make_shared<asio::ssl::context>(asio::ssl::context::tls_server);
    context->use_certificate_chain(asio::buffer(certificate));
    context->use_private_key(asio::buffer(certificate), asio::ssl::context::pem);
    state_->certificate = context;
}

Port::~Port() = default;

// Asks the socket, because a port opened with number 0 gets its real number from the system.
unsigned short Port::Number() const { return state_->acceptor.local_endpoint().port(); }

std::string Port::Address() const {
    const tcp::endpoint place = state_->acceptor.local_endpoint();
    return Url{.host = place.address().to_string(), .port = std::to_string(place.port())}.Server();
}

// The TLS handshake waits until the visitor's Next, so a slow visitor doesn't keep others from
// being accepted. An error of `set_option` is ignored, since he may have left already.
Task<std::shared_ptr<Visitor>> Port::Accept() {
    tcp::socket socket = co_await state_->acceptor.async_accept(asio::use_awaitable);
    error_code gone;
    socket.set_option(tcp::no_delay(true), gone);
    co_return std::make_shared<VisitorOnStream>(std::move(socket), state_->certificate, state_->patience);
}

std::shared_ptr<NetThread> NetThread::Now() {
    struct Kept {
        std::shared_ptr<NetThread> thread = std::make_shared<NetThread>();
    };
    return ProcessState::Lasting<Kept>().thread;
}

NetThread::NetThread() {
    // `run` returns once `work_` is released and nothing is pending, or after a stop. The
    // semaphore then reports it, because a std::thread can't be joined with a time limit.
    thread_ = std::thread([this] {
        io_.run();
        done_.release();
    });
}

// Work in progress gets 500 ms to finish; then `stop` makes `run` return without it. This must not
// run on the thread itself, which can't join itself.
NetThread::~NetThread() {
    work_.reset();
    if (!done_.try_acquire_for(kGoodbye)) io_.stop();
    thread_.join();
}

}  // namespace engine
