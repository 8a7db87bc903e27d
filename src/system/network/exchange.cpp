/*
 * Carries out one request with libcurl and hands the answer to a Receiver as it comes; `fetch`
 * uses the same way to gather a small answer in memory. Exchange::run sets the options, drives the
 * transfer in a loop that watches the budget and the silence, and turns the end into a Done. From
 * inside that loop libcurl calls `take`, which has begin() tell the head before the first data. A
 * receiver's failure or exception waits in done_ or thrown_ until libcurl has returned, and
 * outcome() then prefers it to libcurl's own code.
 */
#include <curl/curl.h>

#include <array>
#include <cstring>
#include <exception>
#include <memory>
#include <utility>

#include "base/ascii.h"
#include "system/network/network.h"

namespace quillvox::network {
namespace {

// Lets a unique_ptr release a C handle with the function named as the template argument.
template <auto release>
struct Releaser {
  void operator()(auto* held) const { release(held); }
};

// The lines that a request begins with. One of them may hold a token.
class Lines {
 public:
  Lines() = default;
  Lines(const Lines&) = delete;
  Lines& operator=(const Lines&) = delete;
  // curl_slist_append copies each line, so the token's copy lives here and has to be wiped before
  // the list is freed.
  ~Lines() {
    for (auto* line = first_; line; line = line->next) base::wipe(line->data, strlen(line->data));
    curl_slist_free_all(first_);
  }
  void add(const char* line) {
    // On failure the append gives null and leaves the old list alone; assigning that null would
    // lose the list.
    if (curl_slist* const longer = curl_slist_append(first_, line)) first_ = longer;
  }
  curl_slist* get() const { return first_; }

 private:
  curl_slist* first_ = nullptr;
};

// Parses once, in the constructor. Of a text that is no address, every part is nothing.
class Address {
 public:
  explicit Address(const std::string& url) {
    is_one_ = curl_url_set(parts_.get(), CURLUPART_URL, url.c_str(), 0) == CURLUE_OK;
  }
  // Nothing where it has no such part.
  std::optional<std::string> part(CURLUPart which, unsigned flags = 0) const {
    char* text = nullptr;
    if (!is_one_ || curl_url_get(parts_.get(), which, &text, flags) != CURLUE_OK) return {};
    // libcurl leaves the text to the caller. The returned string is a copy, made before the owner
    // frees it.
    const std::unique_ptr<char, Releaser<curl_free>> owner(text);
    return text;
  }

 private:
  const std::unique_ptr<CURLU, Releaser<curl_url_cleanup>> parts_{curl_url()};
  bool is_one_ = false;
};

// libcurl gives an IPv6 host with its brackets. Where there is no host, nothing equals these names
// and the stricter rules for other computers apply.
bool is_this_computer(const std::string& url) {
  const auto host = Address(url).part(CURLUPART_HOST);
  return host == "127.0.0.1" || host == "[::1]" || host == "localhost";
}

// What isn't listed, such as a certificate that fails verification, counts as the server's
// trouble.
Trouble trouble_of(CURLcode code) {
  switch (code) {
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_OPERATION_TIMEDOUT:  // of the connection: it has the only limit that libcurl knows
      return Trouble::Offline;
    case CURLE_GOT_NOTHING:
    case CURLE_PARTIAL_FILE:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
      return Trouble::Interrupted;
    default:
      return Trouble::Server;
  }
}

// One exchange with libcurl, which calls `take` for each piece of the answer's content.
class Exchange {
 public:
  Exchange(const Request& request, const base::OperationBudget& budget, const Receiver& receiver)
      : request_(request), budget_(budget), receiver_(receiver) {}

  Done run() {
    // Either handle is null if libcurl couldn't create it; no option may be set before this is
    // known.
    if (!easy_ || !multi_) return std::unexpected(Failure{Trouble::Storage, "out of memory"});
    choose_peer();
    choose_content();
    set(CURLOPT_ERRORBUFFER, error_.data());
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // or the end waits for a name that is still being looked up
    curl_multi_add_handle(multi_.get(), easy_.get());
    auto code = transfer();
    // A file ends before the byte to begin with: nothing comes.
    if (code == CURLE_BAD_DOWNLOAD_RESUME) code = CURLE_OK;
    // What has no content has told nothing yet.
    if (code == CURLE_OK) guard([&] { return begin(); });
    // The easy handle has to leave the multi handle before either is cleaned up.
    curl_multi_remove_handle(multi_.get(), easy_.get());
    return outcome(code);
  }

 private:
  // curl_easy_setopt takes its value through "...", which converts nothing to the option's type.
  // Numbers must therefore arrive as long or curl_off_t, hence the 1L and the casts at the calls.
  void set(CURLoption option, auto value) { curl_easy_setopt(easy_.get(), option, value); }

  // Whom to speak to, and whom to trust.
  void choose_peer() {
    set(CURLOPT_URL, request_.url.c_str());
    set(CURLOPT_HTTP_VERSION,
        long(CURL_HTTP_VERSION_1_1));  // in the next one, libcurl repeats some
    set(CURLOPT_FOLLOWLOCATION, long(request_.redirects));
    set(CURLOPT_MAXREDIRS, 10L);
    // Plain http is allowed for this computer alone, and the empty proxy switches off one named in
    // the environment. Elsewhere file is good for the address itself, but no redirect may lead to
    // one.
    if (is_this_computer(request_.url)) {
      set(CURLOPT_PROTOCOLS_STR, "http,https");
      set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
      set(CURLOPT_PROXY, "");
      set(CURLOPT_INTERFACE, "if!lo");  // so that no redirect leads out unencrypted
    } else {
      set(CURLOPT_PROTOCOLS_STR, "https,file");
      set(CURLOPT_REDIR_PROTOCOLS_STR, "https");
    }
    // libcurl reads the authority where it lies, so the request must outlive the exchange. Without
    // the null CAPATH, a default directory of authorities could vouch for a server as well.
    if (!request_.authority.empty()) {
      const curl_blob authority{const_cast<char*>(request_.authority.data()),
                                request_.authority.size(), CURL_BLOB_NOCOPY};
      set(CURLOPT_CAINFO_BLOB, &authority);
      set(CURLOPT_CAPATH, static_cast<char*>(nullptr));
    }
    set(CURLOPT_CONNECTTIMEOUT_MS, long(request_.connecting.count()));
  }

  void choose_content() {
    lines_.add("Expect:");  // or a large body waits a second for leave to come
    for (const auto& header : request_.headers) lines_.add(header.c_str());
    // The line is put together in secret memory and ends in a zero, because the list takes a C
    // string. Lines wipes the copy that it makes.
    if (!request_.token.empty()) {
      auto line = base::secret_copy(base::as_bytes("Authorization: Bearer "));
      line.insert(line.end(), request_.token.begin(), request_.token.end());
      line.push_back(0);
      lines_.add(reinterpret_cast<const char*>(line.data()));
    }
    set(CURLOPT_HTTPHEADER, lines_.get());
    // The body isn't copied either. Its size is given explicitly, so it may contain zeros.
    if (!request_.body.empty()) {
      set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request_.body.size()));
      set(CURLOPT_POSTFIELDS, request_.body.data());
    }
    // 100 becomes "100-", from that byte to the end. libcurl copies the string, so a temporary
    // will do. For 0 no range is sent, and an ordinary 200 can be expected.
    if (request_.first > 0) set(CURLOPT_RANGE, (std::to_string(request_.first) + "-").c_str());
    set(CURLOPT_BUFFERSIZE, 1L << 18);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_WRITEFUNCTION, take);
  }

  // How it ended; nothing when the budget or the silence ended it.
  std::optional<CURLcode> transfer() {
    // A stop may come from another thread while the poll sleeps; curl_multi_wakeup may be called
    // from there. The callback is gone before this method returns, so it can't reach a multi
    // handle that has been cleaned up.
    const std::stop_callback wake(budget_.stop_token(), [&] { curl_multi_wakeup(multi_.get()); });
    for (int running = 1; running != 0;) {
      const auto wait = budget_.next_wait();
      if (!wait || is_silent()) return {};
      // Rounded up: a wait of 0.4 ms would become 0, and the loop would spin until the time is
      // over.
      const auto most = std::chrono::ceil<std::chrono::milliseconds>(*wait);
      curl_multi_poll(multi_.get(), nullptr, 0, int(most.count()), nullptr);
      curl_multi_perform(multi_.get(), &running);
      receiver_.tick();
    }
    int left = 0;
    // The multi handle holds a single transfer, so when none is running, the message is about this
    // one.
    return curl_multi_info_read(multi_.get(), &left)->data.result;
  }

  bool is_silent() {
    curl_off_t came = 0, went = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_SIZE_DOWNLOAD_T, &came);
    curl_easy_getinfo(easy_.get(), CURLINFO_SIZE_UPLOAD_T, &went);
    const auto now = std::chrono::steady_clock::now();
    // std::exchange stores the new sum and returns the old one, so the clock starts again whenever
    // the two differ. Both directions count: a long upload without an answer isn't silence.
    if (std::exchange(moved_, came + went) != came + went) last_moved_ = now;
    silent_ = now - last_moved_ > request_.silence;
    return silent_;
  }

  // The order matters. When `take` refuses a piece, libcurl knows only of a write error, so the
  // receiver's exception or failure comes first, then the silence and the budget. The code is
  // empty if the loop gave up, and is read only after these.
  Done outcome(std::optional<CURLcode> code) {
    if (thrown_) std::rethrow_exception(thrown_);
    if (!done_ || code == CURLE_OK) return done_;
    if (silent_) {
      const auto seconds = std::to_string(request_.silence / std::chrono::seconds(1));
      return std::unexpected(Failure{Trouble::Interrupted, "no data for " + seconds + "s", true});
    }
    if (const auto status = budget_.status(); status == base::BudgetStatus::Expired) {
      return std::unexpected(Failure{Trouble::Interrupted, "not done in time", true});
    } else if (status == base::BudgetStatus::Stop) {
      return std::unexpected(Failure{Trouble::Stopped, "stopped"});
    }
    return std::unexpected(Failure{trouble_of(*code),
                                   error_[0] ? error_.data() : curl_easy_strerror(*code),
                                   code == CURLE_OPERATION_TIMEDOUT});
  }

  // Once all that stands before the content is there.
  Done begin() {
    // Called for each piece and again at the end, but the head is told only the first time.
    if (std::exchange(begun_, true)) return {};
    Head head;
    // libcurl reports an unknown length as -1, which leaves head.length empty.
    curl_off_t length = -1;
    curl_easy_getinfo(easy_.get(), CURLINFO_RESPONSE_CODE, &head.status);
    curl_easy_getinfo(easy_.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    if (head.status != 0 && length >= 0) head.length = length;
    // The -1 chooses the last request, so after redirects only the final answer's fields are
    // collected.
    for (curl_header* field = nullptr;
         (field = curl_easy_nextheader(easy_.get(), CURLH_HEADER, -1, field));) {
      head.fields.emplace_back(field->name, field->value);
    }
    return receiver_.head(head);
  }

  // Returning another number than `size` makes libcurl end the transfer with an error.
  static std::size_t take(char* data, std::size_t, std::size_t size, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    const bool wanted = exchange.guard([&] {
      const Done begun = exchange.begin();
      return begun ? exchange.receiver_.data({reinterpret_cast<std::uint8_t*>(data), size}) : begun;
    });
    // A file comes in one go, without the loop above.
    return wanted && exchange.budget_.may_continue() ? size : 0;
  }

  // Nothing may be thrown through libcurl, which is written in C.
  bool guard(const auto& step) {
    try {
      done_ = step();
      return done_.has_value();
    } catch (...) {
      thrown_ = std::current_exception();
      return false;
    }
  }

  const Request& request_;
  const base::OperationBudget& budget_;
  const Receiver& receiver_;
  Lines lines_;
  std::array<char, CURL_ERROR_SIZE> error_{};
  // Members are destroyed from the last to the first: both handles go before error_ and lines_, to
  // which the easy handle points without a copy. Keep this order.
  const std::unique_ptr<CURL, Releaser<curl_easy_cleanup>> easy_{curl_easy_init()};
  const std::unique_ptr<CURLM, Releaser<curl_multi_cleanup>> multi_{curl_multi_init()};

  curl_off_t moved_ = 0;
  std::chrono::steady_clock::time_point last_moved_ = std::chrono::steady_clock::now();
  bool silent_ = false;
  bool begun_ = false;
  Done done_;
  std::exception_ptr thrown_;
};

}  // namespace

Done exchange(const Request& request, const base::OperationBudget& budget,
              const Receiver& receiver) {
  return Exchange(request, budget, receiver).run();
}

// Any HTTP status counts as an answer, a 404 too. An announced length above `largest` ends it
// before the body comes. Since the length may be missing, the body is also measured after each
// piece, and can exceed the limit by one piece before it is refused.
std::expected<Answer, Failure> fetch(const Request& request, std::uint64_t largest,
                                     const base::OperationBudget& budget) {
  Answer answer;
  const auto fits = [&](std::uint64_t size) -> Done {
    if (size <= largest) return {};
    return std::unexpected(Failure{Trouble::Content, "the answer is too large"});
  };
  const auto head = [&](const Head& came) {
    // Assigns only the Head part of the answer and leaves its body alone.
    static_cast<Head&>(answer) = came;
    return fits(came.length.value_or(0));
  };
  const auto data = [&](base::ByteView piece) {
    answer.body.insert(answer.body.end(), piece.begin(), piece.end());
    return fits(answer.body.size());
  };
  if (const Done done = exchange(request, budget, {head, data}); !done) {
    return std::unexpected(done.error());
  }
  return answer;
}

// Path and query are left out, and capitals are lowered so that origins can be compared as text.
// Port 443 with https disappears; 8443 stays as ":8443".
std::optional<std::string> origin_of(const std::string& url) {
  const Address address(url);
  const auto scheme = address.part(CURLUPART_SCHEME), host = address.part(CURLUPART_HOST);
  const auto port = address.part(CURLUPART_PORT, CURLU_NO_DEFAULT_PORT);
  if (!scheme || !host || address.part(CURLUPART_USER) || address.part(CURLUPART_PASSWORD)) {
    return {};
  }
  return base::lower_ascii(*scheme + "://" + *host + (port ? ":" + *port : ""));
}

}  // namespace quillvox::network
