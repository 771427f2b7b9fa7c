#include "engine/net/connections.h"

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

#include "engine/core/global_objects.h"
#include "engine/core/text.h"

namespace engine {

namespace beast = boost::beast;
namespace http = boost::beast::http;
using asio::ip::tcp;
using boost::system::error_code;
using SteadyClock = std::chrono::steady_clock;

namespace {

constexpr std::uint32_t kMaxResponseHeaderSize = 64 * 1024, kMaxRequestSize = 16 * 1024;  // bytes

bool IsClosedByOtherSideOrFailed(int socket) {
    // poll() also reports failures, although POLLRDHUP only asks whether the other side has closed the
    // connection.
    pollfd query{.fd = socket, .events = POLLRDHUP, .revents = 0};
    constexpr int kDontWait = 0;
    return poll(&query, 1, kDontWait) > 0;
}

// A TCP connection, encrypted or not. The functions with names like async_read_some are called by Boost.
class Stream {
public:
    using executor_type = beast::tcp_stream::executor_type;

    // Creates a stream for Connect().
    explicit Stream(const asio::any_io_executor& executor)
        : connection_(std::make_shared<Connection>(executor)) {}
    // Creates a stream for a connection that a server has accepted.
    explicit Stream(tcp::socket socket) : connection_(std::make_shared<Connection>(std::move(socket))) {}

    Task<> Connect(Url url, NetSettings settings);
    Task<> AcceptTls(std::shared_ptr<asio::ssl::context> tlsContext);

    // Operations that start after this call fail if they haven't ended by the deadline.
    void SetDeadline(Milliseconds fromNow) { connection_->tcp.expires_after(fromNow); }
    void RemoveDeadline() { connection_->tcp.expires_never(); }
    // Closes the connection if the other machine can't be reached for this time. A program that merely sends
    // nothing doesn't count.
    void EnableTcpKeepAlive(Milliseconds timeout);
    void Close() { connection_->tcp.close(); }
    // Whether either side has closed the connection, or the connection has failed.
    bool IsDisconnected() const {
        const int socket = connection_->tcp.socket().native_handle();
        const bool isClosedHere = socket < 0;
        return isClosedHere || IsClosedByOtherSideOrFailed(socket);
    }

    executor_type get_executor() const { return connection_->tcp.get_executor(); }

    template <class Buffers, class Token>
    auto async_read_some(const Buffers& buffers, Token&& token) {
        const auto startReading = [connection = connection_](auto handler, asio::mutable_buffer buffer) {
            connection->Read(buffer, connection->WrapHandler(std::move(handler)));
        };
        return asio::async_initiate<Token, OnTransferred>(startReading, token, FirstNonEmpty(buffers));
    }
    template <class Buffers, class Token>
    auto async_write_some(const Buffers& buffers, Token&& token) {
        const auto startWriting = [connection = connection_](auto handler, const WriteBuffers& firstBuffers) {
            connection->Write(firstBuffers, connection->WrapHandler(std::move(handler)));
        };
        // Boost calls this function again for the buffers that haven't been sent.
        return asio::async_initiate<Token, OnTransferred>(startWriting, token, FirstBuffers(buffers));
    }
    friend void beast_close_socket(Stream& stream) { stream.Close(); }
    template <class Token>
    friend void async_teardown(beast::role_type role, Stream& stream, Token&& token) {
        using beast::websocket::async_teardown;
        async_teardown(role, stream.connection_->tcp.socket(), std::forward<Token>(token));
    }

private:
    using OnTransferred = void(error_code, std::size_t bytes);
    using TransferHandler = std::function<OnTransferred>;
    // The list of buffers that Connection::Write() takes. A single type keeps the compile time short.
    using WriteBuffers = std::array<asio::const_buffer, 8>;

    // The TCP connection and its encryption. Read and Write take only one type of handler, because the
    // compiler would instantiate the templates of the encryption for each type, which takes minutes.
    struct Connection : std::enable_shared_from_this<Connection> {
        template <class Source>
        explicit Connection(Source&& source) : tcp(std::forward<Source>(source)) {}

        // The wrapped handler keeps the connection alive until it has been called.
        template <class Handler>
        TransferHandler WrapHandler(Handler handler) {
            return [shared = std::make_shared<Handler>(std::move(handler)), connection = shared_from_this()](
                       error_code error, std::size_t bytes) { (*shared)(error, bytes); };
        }
        void Read(asio::mutable_buffer buffer, TransferHandler handler) {
            if (tls) return tls->async_read_some(buffer, std::move(handler));
            tcp.async_read_some(buffer, std::move(handler));
        }
        void Write(const WriteBuffers& buffers, TransferHandler handler) {
            if (tls) return tls->async_write_some(buffers, std::move(handler));
            tcp.async_write_some(buffers, std::move(handler));
        }

        beast::tcp_stream tcp;
        std::shared_ptr<asio::ssl::context> tlsContext;
        std::optional<asio::ssl::stream<beast::tcp_stream&>> tls;  // null if the connection isn't encrypted
    };

    // Returns as many buffers as fit into the list. If there are fewer, the rest of the list stays empty.
    template <class Buffers>
    static WriteBuffers FirstBuffers(const Buffers& buffers) {
        WriteBuffers firstBuffers;
        std::size_t count = 0;
        for (auto next = asio::buffer_sequence_begin(buffers);
             next != asio::buffer_sequence_end(buffers) && count < firstBuffers.size(); ++next) {
            firstBuffers[count] = *next;
            ++count;
        }
        return firstBuffers;
    }

    template <class Buffers>
    static asio::mutable_buffer FirstNonEmpty(const Buffers& buffers) {
        for (auto next = asio::buffer_sequence_begin(buffers); next != asio::buffer_sequence_end(buffers);
             ++next) {
            const asio::mutable_buffer buffer = *next;
            if (buffer.size() > 0) return buffer;
        }
        return {};
    }

    Task<> ConnectTls(std::string host, std::string trustedCertificates);

    std::shared_ptr<Connection> connection_;
};

// Returns null if the host is a name like "example.com".
std::optional<asio::ip::address> ParseIpAddress(const std::string& host) {
    error_code error;
    const auto address = asio::ip::make_address(host, error);
    return error ? std::nullopt : std::optional(address);
}

std::shared_ptr<asio::ssl::context> CreateClientTlsContext(const std::string& trustedCertificates) {
    const auto context = std::make_shared<asio::ssl::context>(asio::ssl::context::tls_client);
    context->set_default_verify_paths();
    if (!trustedCertificates.empty()) context->add_certificate_authority(asio::buffer(trustedCertificates));
    context->set_verify_mode(asio::ssl::verify_peer);
    return context;
}

// Returns a TLS context that trusts the system's certificate authorities and `trustedCertificates`. Each
// thread caches the context of its last call, because reading the system's certificates takes long.
std::shared_ptr<asio::ssl::context> ClientTlsContext(const std::string& trustedCertificates) {
    struct Cache {
        std::string trustedCertificates;
        std::shared_ptr<asio::ssl::context> context;
    };
    static thread_local Cache cache;
    const bool isCached = cache.context && cache.trustedCertificates == trustedCertificates;
    if (!isCached) cache = {trustedCertificates, CreateClientTlsContext(trustedCertificates)};
    return cache.context;
}

// Returns the addresses of a host. The system's function for that can block for long if the name server
// doesn't respond, so it runs on a separate thread, and the network thread can go on.
Task<std::vector<tcp::endpoint>> ResolveHost(std::string host, std::string port, Milliseconds timeout) {
    struct Lookup {
        std::atomic<bool> isFinished = false;
        error_code error;
        std::vector<tcp::endpoint> endpoints;
    };
    const auto lookup = std::make_shared<Lookup>();
    std::thread([lookup, host, port] {
        asio::io_context io;
        for (const auto& result : tcp::resolver(io).resolve(host, port, lookup->error))
            lookup->endpoints.push_back(result.endpoint());
        lookup->isFinished = true;
    }).detach();

    // The lookup can outlast the network thread, so it mustn't wake this coroutine. The coroutine checks at
    // short intervals whether the lookup has finished.
    constexpr Milliseconds kPollInterval{5};
    const auto deadline = SteadyClock::now() + timeout;
    while (!lookup->isFinished) {
        if (SteadyClock::now() >= deadline) throw std::runtime_error("can't resolve " + host);
        co_await Pause(kPollInterval);
    }
    if (lookup->error) throw boost::system::system_error(lookup->error);
    co_return lookup->endpoints;
}

Task<std::vector<tcp::endpoint>> FindEndpoints(Url url, Milliseconds timeout) {
    const auto address = ParseIpAddress(url.host);
    if (!address) co_return co_await ResolveHost(url.host, url.port, timeout);
    const auto port = static_cast<unsigned short>(std::stoi(url.port));
    co_return std::vector<tcp::endpoint>{{*address, port}};
}

void KeepOnlyThisMachine(std::vector<tcp::endpoint>& endpoints) {
    std::erase_if(endpoints, [](const auto& endpoint) { return !endpoint.address().is_loopback(); });
    if (endpoints.empty())
        throw std::runtime_error("connections to other machines must be encrypted (https)");
}

// Connects to the server of this URL. Without encryption (http instead of https), only servers on this
// machine are allowed, because others on the network could read the data.
Task<> Stream::Connect(Url url, NetSettings settings) {
    std::vector<tcp::endpoint> endpoints = co_await FindEndpoints(url, settings.connectTimeout);
    if (!url.isSecure) KeepOnlyThisMachine(endpoints);
    SetDeadline(settings.connectTimeout);  // also for ConnectTls()
    co_await connection_->tcp.async_connect(endpoints, asio::use_awaitable);
    connection_->tcp.socket().set_option(tcp::no_delay(true));
    if (url.isSecure) co_await ConnectTls(url.host, settings.trustedCertificates);
}

// Throws the error of a failed TLS handshake. If the certificate isn't valid yet or has expired, that is a
// CertificateDateError, because usually this machine's clock is wrong then, which the player can correct.
[[noreturn]] void ThrowHandshakeError(error_code error, SSL* tls) {
    const long verifyResult = SSL_get_verify_result(tls);
    const bool isDateWrong =
        verifyResult == X509_V_ERR_CERT_NOT_YET_VALID || verifyResult == X509_V_ERR_CERT_HAS_EXPIRED;
    if (isDateWrong) throw CertificateDateError(X509_verify_cert_error_string(verifyResult));
    throw boost::system::system_error(error);
}

// Begins the encryption. Throws if the server has no valid certificate for this host.
Task<> Stream::ConnectTls(std::string host, std::string trustedCertificates) {
    connection_->tlsContext = ClientTlsContext(trustedCertificates);
    auto& tls = connection_->tls.emplace(connection_->tcp, *connection_->tlsContext);
    tls.set_verify_callback(asio::ssl::host_name_verification(host));
    // The server may have a certificate for each of several names, so it has to know which one is meant.
    const bool isIpAddress = ParseIpAddress(host).has_value();
    if (!isIpAddress) SSL_set_tlsext_host_name(tls.native_handle(), host.c_str());
    error_code error;
    co_await tls.async_handshake(asio::ssl::stream_base::client,
                                 asio::redirect_error(asio::use_awaitable, error));
    if (error) ThrowHandshakeError(error, tls.native_handle());
}

Task<> Stream::AcceptTls(std::shared_ptr<asio::ssl::context> tlsContext) {
    connection_->tlsContext = std::move(tlsContext);
    connection_->tls.emplace(connection_->tcp, *connection_->tlsContext);
    co_await connection_->tls->async_handshake(asio::ssl::stream_base::server, asio::use_awaitable);
}

// Closes the connection if the other machine can't be reached for `timeout`, for example after a phone has
// changed its network. The operating system of a slow server still answers the keep-alive packets.
void Stream::EnableTcpKeepAlive(Milliseconds timeout) {
    const int milliseconds = static_cast<int>(timeout.count());
    // The first packet is sent after a quarter of the timeout, and the others follow more quickly.
    const int firstPacketDelay = std::max(milliseconds / 4000, 1);  // seconds
    constexpr int kPacketInterval = 1;                              // seconds
    tcp::socket& socket = connection_->tcp.socket();
    socket.set_option(asio::socket_base::keep_alive(true));
    for (const auto& [option, value] :
         {std::pair(TCP_KEEPIDLE, firstPacketDelay), std::pair(TCP_KEEPINTVL, kPacketInterval),
          std::pair(TCP_USER_TIMEOUT, milliseconds)})
        setsockopt(socket.native_handle(), IPPROTO_TCP, option, &value, sizeof value);
}

std::map<std::string, std::string> ToHeaders(const http::fields& fields) {
    std::map<std::string, std::string> headers;
    for (const auto& field : fields) headers[ToLower(field.name_string())] = field.value();
    return headers;
}

// ---- requests ----

using ResponseParser = http::response_parser<http::string_body>;

// Returns the text of an HTTP request. If a part of the file has already been downloaded, the request asks
// only for the missing bytes, unless the file has changed on the server.
std::string FormatRequest(const std::string& method, const std::string& target, const Url& server,
                          const PartialFile* partialFile) {
    std::string request = method + " " + target + " HTTP/1.1\r\nHost: " + server.HostAndPort() + "\r\n";
    if (partialFile && !partialFile->bytes.empty()) {
        request += "Range: bytes=" + std::to_string(partialFile->bytes.size()) + "-\r\n";
        request += "If-Range: " + partialFile->etag + "\r\n";
    }
    if (method != "GET") request += "Content-Length: 0\r\n";
    return request + "\r\n";
}

// Returns the size limit for the response to a request. `maxSize` limits the whole file, so the part that
// earlier requests have loaded is subtracted. If the server sends the whole file again, the limit is too low
// by that part, and the download may fail. But the limit has to be set before the response comes.
std::size_t RemainingSizeLimit(std::size_t maxSize, const PartialFile* partialFile) {
    const std::size_t loadedBefore = partialFile ? partialFile->bytes.size() : 0;
    return maxSize - std::min(loadedBefore, maxSize);
}

// Whether the response contains only the part of the file that is missing in `partialFile`. A server can also
// send the whole file again.
bool IsPartialContent(const ResponseParser& parser, const PartialFile* partialFile) {
    if (!partialFile || parser.get().result() != http::status::partial_content) return false;
    const std::string range = "bytes " + std::to_string(partialFile->bytes.size()) + "-";
    return parser.get()[http::field::content_range].starts_with(range);
}

// Returns which fraction of the file has been downloaded, including the part from earlier requests. Returns
// null if the server doesn't tell the file's size.
std::optional<float> LoadedFraction(const ResponseParser& parser, const PartialFile* partialFile) {
    const std::uint64_t bodySize = parser.content_length().value_or(0);
    if (bodySize == 0) return std::nullopt;
    const std::size_t loadedBefore = IsPartialContent(parser, partialFile) ? partialFile->bytes.size() : 0;
    const std::size_t loaded = loadedBefore + parser.get().body().size();
    return static_cast<float>(loaded) / static_cast<float>(loadedBefore + bodySize);
}

// Calls `onProgress` with the downloaded fraction of the file, if the server tells the file's size.
void ReportProgress(const ResponseParser& parser, const PartialFile* partialFile,
                    const std::function<void(float)>& onProgress) {
    if (const auto fraction = LoadedFraction(parser, partialFile)) onProgress(*fraction);
}

// Returns the received part of a response that begins with the file's first byte. Returns an empty part if a
// later request can't continue the download.
PartialFile StartPartialFile(http::response<http::string_body>& response) {
    const auto etag = response[http::field::etag];
    // Weak etags, which don't begin with a quotation mark, don't prove that the file is still the same.
    const bool canBeContinued = response.result() == http::status::ok && etag.starts_with('"');
    if (!canBeContinued) return {};
    return {std::string(etag), std::move(response.body())};
}

// Keeps the received part of an interrupted response in `partialFile`, so that the next request can continue
// the download.
void SavePartialFile(ResponseParser& parser, PartialFile& partialFile) {
    if (!parser.is_header_done()) return;
    if (IsPartialContent(parser, &partialFile))
        partialFile.bytes += parser.get().body();
    else
        partialFile = StartPartialFile(parser.get());
}

// Puts the beginning of a file, which earlier requests have loaded, before the rest in the response. The
// caller gets the whole file, as if it had been downloaded at once.
void PrependDownloadedPart(http::response<http::string_body>& response, const PartialFile& partialFile) {
    response.result(http::status::ok);
    response.body().insert(0, partialFile.bytes);
}

HttpResponse ToHttpResponse(http::response<http::string_body> response) {
    return {.status = static_cast<int>(response.result_int()),
            .headers = ToHeaders(response),
            .body = std::move(response.body())};
}

// ---- WebSockets ----

// Implements WebSocket with Boost.
class BoostWebSocket : public WebSocket, public std::enable_shared_from_this<BoostWebSocket> {
public:
    explicit BoostWebSocket(Stream stream) : socket_(std::move(stream)) {}

    // Throws HandshakeRefused if the server refuses the connection, because callers needn't try again after
    // a status like 403.
    Task<> Handshake(Url url, Options options) override {
        SetOptions(options);
        beast::websocket::response_type response;
        error_code error;
        co_await socket_.async_handshake(response, url.HostAndPort(), url.target,
                                         asio::redirect_error(asio::use_awaitable, error));
        if (error == beast::websocket::error::upgrade_declined)
            throw HandshakeRefused(error.message(), static_cast<int>(response.result_int()));
        if (error) throw boost::system::system_error(error);
    }
    Task<> AcceptHandshake(http::request<http::string_body> request, Options options) {
        SetOptions(options);
        co_await socket_.async_accept(request, asio::use_awaitable);
    }

    Task<std::string_view> Read() override {
        buffer_.clear();
        error_code error;
        co_await socket_.async_read(buffer_, asio::redirect_error(asio::use_awaitable, error));
        if (error == beast::websocket::error::message_too_big) throw MessageTooLong(error.message());
        if (error) throw boost::system::system_error(error);
        co_return std::string_view(static_cast<const char*>(buffer_.cdata().data()), buffer_.size());
    }
    void Write(std::shared_ptr<const std::string> text, std::function<void(bool)> onSent) override {
        const auto buffer = asio::buffer(*text);
        socket_.async_write(buffer, [self = shared_from_this(), text, onSent = std::move(onSent)](
                                        error_code error, std::size_t) { onSent(!error); });
    }
    void SetIdleTimeout(Milliseconds timeout) override {
        using beast::websocket::stream_base;
        const auto idleTimeout = timeout > timeout.zero() ? timeout : stream_base::none();
        socket_.set_option(stream_base::timeout{options_.handshakeTimeout, idleTimeout, options_.sendsPings});
    }
    void Close() override { socket_.next_layer().Close(); }
    bool IsDisconnected() const override { return socket_.next_layer().IsDisconnected(); }

private:
    void SetOptions(const Options& options) {
        socket_.next_layer().RemoveDeadline();  // because the WebSocket has a timeout of its own
        options_ = options;
        SetIdleTimeout(options.idleTimeout);
        socket_.read_message_max(options.maxMessageSize);
    }

    beast::websocket::stream<Stream, false> socket_;
    Options options_{};
    beast::flat_buffer buffer_;
};

// ---- servers ----

// Implements HttpServerConnection with Boost.
class ServerConnectionOnStream : public HttpServerConnection {
public:
    // Without a TLS context, the connection isn't encrypted.
    ServerConnectionOnStream(tcp::socket socket, std::shared_ptr<asio::ssl::context> tlsContext,
                             Milliseconds timeout)
        : clientAddress_(AddressOf(socket)),
          stream_(std::move(socket)),
          pendingTlsContext_(std::move(tlsContext)),
          timeout_(timeout) {}
    // Returns the client's IP address. The constructor has stored it, because the socket doesn't know the
    // address any more once the client has left.
    std::string ClientAddress() const override { return clientAddress_; }

    // Waits for the client's next request. Returns null if the connection has ended or none comes in time.
    // Throws if the request isn't valid HTTP.
    Task<std::optional<Request>> ReadRequest() override {
        stream_.SetDeadline(timeout_);
        const bool isReady = co_await AcceptTlsHandshakeIfNeeded();
        if (!isReady) co_return std::nullopt;
        http::request_parser<http::string_body> parser;
        parser.header_limit(kMaxRequestSize);
        parser.body_limit(kMaxRequestSize);
        error_code error;
        co_await http::async_read(stream_, buffer_, parser, asio::redirect_error(asio::use_awaitable, error));
        if (IsInvalidRequest(error)) throw std::runtime_error(error.message());
        if (error) co_return std::nullopt;
        request_ = parser.release();  // the request is kept, because UpgradeToWebSocket() needs all of it
        // The body isn't returned, because the servers don't need it.
        co_return Request{.method = std::string(request_.method_string()),
                          .target = std::string(request_.target()),
                          .headers = ToHeaders(request_),
                          .isWebSocketUpgrade = beast::websocket::is_upgrade(request_),
                          .keepsAlive = request_.keep_alive()};
    }
    Task<> Send(std::string_view head, std::string_view body) override {
        stream_.SetDeadline(timeout_);
        const std::array buffers{asio::buffer(head), asio::buffer(body)};
        co_await asio::async_write(stream_, buffers, asio::use_awaitable);
    }
    Task<std::shared_ptr<WebSocket>> UpgradeToWebSocket(WebSocket::Options options) override {
        const auto socket = std::make_shared<BoostWebSocket>(std::move(stream_));
        co_await socket->AcceptHandshake(request_, options);
        co_return socket;
    }
    void Close() override { stream_.Close(); }

private:
    // Accepts the TLS handshake before the first request of an encrypted connection. Returns false if the
    // client doesn't trust the certificate, or if the connection has ended.
    Task<bool> AcceptTlsHandshakeIfNeeded() {
        if (!pendingTlsContext_) co_return true;
        const auto tlsContext = std::exchange(pendingTlsContext_, nullptr);
        try {
            co_await stream_.AcceptTls(tlsContext);
            co_return true;
        } catch (const std::exception&) {
            co_return false;
        }
    }
    // Whether a request couldn't be read because it isn't valid HTTP, not because the connection has ended.
    static bool IsInvalidRequest(error_code error) {
        const bool isHttpError =
            error.category() == http::make_error_code(http::error::bad_method).category();
        return isHttpError && error != http::error::end_of_stream && error != http::error::partial_message;
    }
    static std::string AddressOf(const tcp::socket& socket) {
        error_code ignored;  // the client may have left already
        return socket.remote_endpoint(ignored).address().to_string();
    }

    const std::string clientAddress_;
    Stream stream_;
    // For the TLS handshake. Null after the handshake, and without encryption. HttpListener::Accept() doesn't
    // wait for the handshake, because a slow client would hold up the others.
    std::shared_ptr<asio::ssl::context> pendingTlsContext_;
    const Milliseconds timeout_;
    beast::flat_buffer buffer_;
    http::request<http::string_body> request_;  // the last request that was read
};

}  // namespace

NetSettings& NetSettings::Instance() { return GlobalObjects::GetPersistent<NetSettings>(); }

Task<> Pause(Milliseconds time) {
    asio::steady_timer timer(co_await asio::this_coro::executor, time);
    co_await timer.async_wait(asio::use_awaitable);
}

std::string ErrorText(const std::exception& error) {
    const auto* boostError = dynamic_cast<const boost::system::system_error*>(&error);
    return boostError ? boostError->code().message() : error.what();
}

struct HttpConnection::State {
    Url server;
    Stream stream;
    beast::flat_buffer buffer{};
    bool isReusable = true;  // false during a request, and if the server will close the connection after it
    bool hasResponseBegun = false;  // the response to the last request
    SteadyClock::time_point lastResponseTime{};

    Task<> Send(std::string request, Milliseconds timeout);
    Task<> ReceiveResponse(ResponseParser* parser, Milliseconds idleTimeout, PartialFile* partialFile,
                           std::function<void(float)> onProgress);
};

HttpConnection::HttpConnection(std::unique_ptr<State> state) : state_(std::move(state)) {}
HttpConnection::HttpConnection(HttpConnection&&) noexcept = default;
HttpConnection& HttpConnection::operator=(HttpConnection&&) noexcept = default;
HttpConnection::~HttpConnection() = default;

Task<HttpConnection> HttpConnection::Open(Url server, NetSettings settings) {
    constexpr std::size_t kReadSize = 64 * 1024;  // Boost reads only 512 bytes at once into a smaller buffer
    Stream stream(co_await asio::this_coro::executor);
    co_await stream.Connect(server, settings);
    stream.EnableTcpKeepAlive(settings.keepAliveTimeout);
    auto state = std::make_unique<State>(std::move(server), std::move(stream));
    state->buffer.reserve(kReadSize);
    co_return HttpConnection(std::move(state));
}

bool HttpConnection::CanBeReusedFor(const Url& url) const {
    return state_->isReusable && state_->server.HasSameServer(url) && !state_->stream.IsDisconnected();
}
bool HttpConnection::HasResponseBegun() const { return state_->hasResponseBegun; }
SteadyClock::duration HttpConnection::IdleTime() const {
    return SteadyClock::now() - state_->lastResponseTime;
}

// Closes the connection to the server at once. If a request is still running, it fails.
void HttpConnection::Close() { state_->stream.Close(); }

// Sends a request and receives the response, which contains the whole file. If `partialFile` isn't null, only
// the bytes that it doesn't have yet are downloaded, and after an error `partialFile` keeps what has arrived.
// `maxSize` limits the size of the whole file.
Task<HttpResponse> HttpConnection::Request(std::string method, std::string target, std::size_t maxSize,
                                           Milliseconds idleTimeout, PartialFile* partialFile,
                                           std::function<void(float)> onProgress) {
    State& state = *state_;
    state.isReusable = false;        // until the response is complete
    state.hasResponseBegun = false;  // stays false if no response arrives
    co_await state.Send(FormatRequest(method, target, state.server, partialFile), idleTimeout);

    ResponseParser parser;
    parser.header_limit(kMaxResponseHeaderSize);
    parser.body_limit(RemainingSizeLimit(maxSize, partialFile));
    co_await state.ReceiveResponse(&parser, idleTimeout, partialFile, std::move(onProgress));

    // The server may have sent the whole file, although only the rest was requested.
    if (IsPartialContent(parser, partialFile)) PrependDownloadedPart(parser.get(), *partialFile);
    auto response = parser.release();
    state.isReusable = response.keep_alive();
    co_return ToHttpResponse(std::move(response));
}

Task<> HttpConnection::State::Send(std::string request, Milliseconds timeout) {
    stream.SetDeadline(timeout);
    co_await asio::async_write(stream, asio::buffer(request), asio::use_awaitable);
}

// Reads from the connection until the response is complete. If the connection breaks, adds the received part
// to `partialFile`, so that the next attempt can continue there, and throws. `partialFile` and `onProgress`
// can be null.
Task<> HttpConnection::State::ReceiveResponse(ResponseParser* parser, Milliseconds idleTimeout,
                                              PartialFile* partialFile,
                                              std::function<void(float)> onProgress) {
    while (!parser->is_done()) {
        stream.SetDeadline(idleTimeout);
        error_code error;
        co_await http::async_read_some(stream, buffer, *parser,
                                       asio::redirect_error(asio::use_awaitable, error));
        if (error) {
            // A part of a file that is too large is useless, because the next attempt would fail, too.
            const bool isTooLarge = error == http::error::body_limit;
            if (partialFile && !isTooLarge) SavePartialFile(*parser, *partialFile);
            throw boost::system::system_error(error);
        }
        hasResponseBegun = true;
        if (onProgress) ReportProgress(*parser, partialFile, onProgress);
    }
    stream.RemoveDeadline();
    lastResponseTime = SteadyClock::now();
}

Task<HttpResponse> RequestOnce(std::string method, std::string url, std::size_t maxSize,
                               NetSettings settings) {
    const Url server = Url::Parse(url);
    HttpConnection connection = co_await HttpConnection::Open(server, settings);
    co_return co_await connection.Request(std::move(method), server.target, maxSize, settings.readTimeout);
}

Task<std::shared_ptr<WebSocket>> WebSocket::ConnectSocket(Url server, NetSettings settings) {
    Stream stream(co_await asio::this_coro::executor);
    co_await stream.Connect(std::move(server), std::move(settings));
    co_return std::make_shared<BoostWebSocket>(std::move(stream));
}

struct HttpListener::State {
    tcp::acceptor acceptor;
    Milliseconds timeout;
    std::shared_ptr<asio::ssl::context> tlsContext{};  // null if connections aren't encrypted
};

namespace {

// Opens a port that only programs on this machine can reach, at the IPv4 address 127.0.0.1 or, if the machine
// has no IPv4, at the IPv6 address ::1.
tcp::acceptor OpenPort(asio::io_context& io, unsigned short port, const asio::ip::address& loopback) {
    try {
        return {io, {loopback, port}};
    } catch (const boost::system::system_error& error) {
        const bool hasOnlyIpV6 = error.code() == asio::error::address_family_not_supported ||
                                 error.code() == boost::system::errc::address_not_available;
        if (loopback.is_v4() && hasOnlyIpV6) return OpenPort(io, port, asio::ip::address_v6::loopback());
        throw std::runtime_error("No port can be opened on this machine: " + ErrorText(error));
    }
}

}  // namespace

// Opens the port. `certificate` also contains the private key. If it's empty, connections aren't encrypted.
HttpListener::HttpListener(asio::io_context& io, unsigned short port, const std::string& certificate,
                           Milliseconds timeout)
    : state_(new State{OpenPort(io, port, asio::ip::address_v4::loopback()), timeout}) {
    if (certificate.empty()) return;
    const auto tlsContext = std::make_shared<asio::ssl::context>(asio::ssl::context::tls_server);
    tlsContext->use_certificate_chain(asio::buffer(certificate));
    tlsContext->use_private_key(asio::buffer(certificate), asio::ssl::context::pem);
    state_->tlsContext = tlsContext;
}

HttpListener::~HttpListener() = default;

unsigned short HttpListener::Port() const { return state_->acceptor.local_endpoint().port(); }

std::string HttpListener::Address() const {
    const tcp::endpoint endpoint = state_->acceptor.local_endpoint();
    return Url{.host = endpoint.address().to_string(), .port = std::to_string(endpoint.port())}.HostAndPort();
}

Task<std::shared_ptr<HttpServerConnection>> HttpListener::Accept() {
    tcp::socket socket = co_await state_->acceptor.async_accept(asio::use_awaitable);
    error_code ignored;  // the client may have left already
    socket.set_option(tcp::no_delay(true), ignored);
    co_return std::make_shared<ServerConnectionOnStream>(std::move(socket), state_->tlsContext,
                                                         state_->timeout);
}

std::shared_ptr<NetThread> NetThread::Instance() {
    struct SharedThread {
        std::shared_ptr<NetThread> thread = std::make_shared<NetThread>();
    };
    return GlobalObjects::GetPersistent<SharedThread>().thread;
}

NetThread::NetThread() {
    thread_ = std::thread([this] {
        io_.run();
        isFinished_.release();
    });
}

// Gives running operations a short time to finish, for example telling a server that this client has left.
NetThread::~NetThread() {
    constexpr Milliseconds kTimeToFinish{500};
    work_.reset();
    if (!isFinished_.try_acquire_for(kTimeToFinish)) io_.stop();
    thread_.join();
}

}  // namespace engine
