#include "engine/net/stream.h"

#include <atomic>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>

#include "engine/core/process_state.h"

namespace engine {

namespace {

constexpr Milliseconds kGoodbye{500};
constexpr std::uint32_t kLongestHeader = 64 * 1024;

// Reading the system's certificates takes a while: once for all connections that trust the same.
std::shared_ptr<asio::ssl::context> Trusting(const std::string& authorities) {
    static thread_local std::pair<std::string, std::shared_ptr<asio::ssl::context>> last;
    if (last.second && last.first == authorities) return last.second;
    const auto context = std::make_shared<asio::ssl::context>(asio::ssl::context::tls_client);
    context->set_default_verify_paths();
    if (!authorities.empty()) context->add_certificate_authority(asio::buffer(authorities));
    context->set_verify_mode(asio::ssl::verify_peer);
    last = {authorities, context};
    return context;
}

// A name server that is silent holds a thread up for long, so that thread is one that nobody waits for:
// neither other connections nor the end of the program.
Task<std::vector<asio::ip::tcp::endpoint>> LookUp(std::string host, std::string port, Milliseconds wait) {
    using asio::ip::tcp;
    struct Search {
        std::atomic<bool> isOver = false;
        boost::system::error_code error;
        std::vector<tcp::endpoint> places;
    };
    const auto search = std::make_shared<Search>();
    std::thread([search, host, port] {
        asio::io_context own;
        for (const auto& found : tcp::resolver(own).resolve(host, port, search->error))
            search->places.push_back(found.endpoint());
        search->isOver = true;
    }).detach();

    constexpr Milliseconds kGlance{5};
    asio::steady_timer timer(co_await asio::this_coro::executor);
    for (const auto end = std::chrono::steady_clock::now() + wait; !search->isOver;) {
        if (std::chrono::steady_clock::now() >= end)
            throw std::runtime_error("nobody knows where " + host + " is");
        timer.expires_after(kGlance);
        co_await timer.async_wait(asio::use_awaitable);
    }
    if (search->error) throw boost::system::system_error(search->error);
    co_return search->places;
}

}  // namespace

NetSettings& NetSettings::Now() { return ProcessState::OfEngine<NetSettings>(); }

Task<> Stream::Connect(Url url, NetSettings settings) {
    using asio::ip::tcp;
    boost::system::error_code noAddress;
    const auto address = asio::ip::make_address(url.host, noAddress);
    std::vector<tcp::endpoint> places;
    if (noAddress)
        places = co_await LookUp(url.host, url.port, settings.connectWait);
    else
        places.emplace_back(address, static_cast<unsigned short>(std::stoi(url.port)));
    if (!url.secure && !settings.plainAnywhere) {
        std::erase_if(places, [](const auto& place) { return !place.address().is_loopback(); });
        if (places.empty()) throw std::runtime_error("only https may leave this machine");
    }
    Allow(settings.connectWait);
    co_await tcp_->async_connect(places, asio::use_awaitable);
    tcp_->socket().set_option(tcp::no_delay(true));
    if (!url.secure) co_return;

    context_ = Trusting(settings.authorities);
    secure_ = std::make_unique<Secure>(*tcp_, *context_);
    secure_->set_verify_callback(asio::ssl::host_name_verification(url.host));
    if (noAddress) SSL_set_tlsext_host_name(secure_->native_handle(), url.host.c_str());
    co_await secure_->async_handshake(asio::ssl::stream_base::client, asio::use_awaitable);
}

Task<> Stream::Accept(std::shared_ptr<asio::ssl::context> certificate) {
    context_ = std::move(certificate);
    secure_ = std::make_unique<Secure>(*tcp_, *context_);
    co_await secure_->async_handshake(asio::ssl::stream_base::server, asio::use_awaitable);
}

namespace {

using Body = http::response_parser<http::string_body>;

// Answers whether the server goes on where the part ends.
bool Continues(const Body& answer, const HttpPart& part) {
    return answer.get().result() == http::status::partial_content &&
           answer.get()[http::field::content_range].starts_with("bytes " + std::to_string(part.bytes.size()) +
                                                                "-");
}

// What a server gives no lasting name can't be asked for in parts.
void Keep(Body& answer, HttpPart& part) {
    if (!answer.is_header_done()) return;
    auto& response = answer.get();
    if (Continues(answer, part)) {
        part.bytes += response.body();
        return;
    }
    const auto tag = response[http::field::etag];
    const bool isWorthIt = response.result() == http::status::ok && tag.starts_with('"');
    part = isWorthIt ? HttpPart{std::string(tag), std::move(response.body())} : HttpPart();
}

}  // namespace

Task<HttpAnswer> HttpLine::Ask(http::verb verb, std::string target, std::size_t largest, Milliseconds wait,
                               HttpPart* part, std::function<void(float)> grows) {
    silent_ = true;
    keeps_ = false;  // until the whole answer is in
    http::request<http::empty_body> request(verb, target, 11);
    request.set(http::field::host, server_.host + ":" + server_.port);
    if (part && !part->bytes.empty()) {
        request.set(http::field::range, "bytes=" + std::to_string(part->bytes.size()) + "-");
        request.set(http::field::if_range, part->tag);
    }
    request.prepare_payload();
    stream_.Allow(wait);
    co_await http::async_write(stream_, request, asio::use_awaitable);

    Body parser;
    parser.header_limit(kLongestHeader);
    parser.body_limit(largest - (part ? std::min(part->bytes.size(), largest) : 0));
    while (!parser.is_done()) {
        stream_.Allow(wait);
        boost::system::error_code error;
        co_await http::async_read_some(stream_, buffer_, parser,
                                       asio::redirect_error(asio::use_awaitable, error));
        if (error && part && error != http::error::body_limit) Keep(parser, *part);
        if (error) throw boost::system::system_error(error);
        silent_ = false;
        if (const auto size = parser.content_length(); grows && size.value_or(0) > 0) {
            const std::size_t before = part && Continues(parser, *part) ? part->bytes.size() : 0;
            grows(static_cast<float>(before + parser.get().body().size()) /
                  static_cast<float>(before + *size));
        }
    }
    if (part && Continues(parser, *part)) {
        parser.get().result(http::status::ok);
        parser.get().body().insert(0, part->bytes);
    }
    auto response = parser.release();
    keeps_ = response.keep_alive();
    stream_.AllowForEver();

    HttpAnswer answer{.status = static_cast<int>(response.result_int())};
    for (const auto& field : response) {
        std::string name = field.name_string();
        for (char& c : name) c = beast::detail::ascii_tolower(c);
        answer.headers[name] = field.value();
    }
    answer.body = std::move(response.body());
    co_return answer;
}

Task<HttpAnswer> AskOnce(http::verb verb, std::string url, std::size_t largest, NetSettings settings) {
    const Url place = Url::Read(url);
    Stream stream(co_await asio::this_coro::executor);
    co_await stream.Connect(place, settings);
    HttpLine line(place, std::move(stream));
    co_return co_await line.Ask(verb, place.target, largest, settings.readWait);
}

std::shared_ptr<NetThread> NetThread::Now() {
    struct Kept {
        std::shared_ptr<NetThread> thread = std::make_shared<NetThread>();
    };
    return ProcessState::OfEngine<Kept>().thread;
}

NetThread::NetThread() {
    thread_ = std::thread([this] {
        io_.run();
        done_.release();
    });
}

std::string Reason(const std::exception& error) {
    const auto* known = dynamic_cast<const boost::system::system_error*>(&error);
    return known ? known->code().message() : error.what();
}

NetThread::~NetThread() {
    work_.reset();
    if (!done_.try_acquire_for(kGoodbye)) io_.stop();
    thread_.join();
}

}  // namespace engine
