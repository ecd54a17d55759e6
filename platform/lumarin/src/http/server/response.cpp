/*
 * Builds the answer to one request and hands it to the connection. Written text is held back in
 * _text; once it outgrows the limit, SendHeldBack sends the head and the text so far, and from
 * then on the framing is fixed. An answer that ends sooner goes out whole, with its length. Every
 * way to end it leads through Complete, which works once: later calls change nothing that the
 * client sees. The response's lock is held throughout, except while Write waits for the client.
 */
#include <charconv>
#include <cstdio>
#include <mutex>
#include <vector>

#include <lumarin/date_time.h>
#include <boost/beast/core/string.hpp>

#include "base/final_class.h"
#include "base/foreign_call.h"
#include "connection.h"

namespace Lumarin {
namespace Http {
namespace {

// Text that is held back. Until there is more the status and the headers can still change.
const std::size_t MOST_HELD_BACK = 64 * 1024;

// A line break inside a value would end its line early, and what follows would be read as another
// header. The message encodes the text so that the breaks show.
void CheckHeaderText(const std::string& text) {
   for (const char c : text)
      if (c == '\r' || c == '\n' || c == '\0')
         throw InvalidArgumentException("a header cannot hold line breaks: " + URLEncode(text));
}

// "Date: Sun, 06 Nov 1994 08:49:37 GMT" and its line's end. A thread writes it once a second.
const char* GetDateLine() {
   // One per thread, so no lock is needed, and the returned pointer stays valid until the same
   // thread calls again in a later second.
   static thread_local struct {
      long long second = -1;
      char line[64];
   } last;
   const long long now = System::GetRealTime();
   if (now / 1000000 != last.second) {
      const System::DateTime date = System::DateTimeFromUtc(now);
      // Names are cut out of one string, three letters each: month 11 starts at 30, which is
      // "Nov". The century 19 and the year 94 print as 1994.
      std::snprintf(last.line, sizeof last.line, "Date: %.3s, %02d %.3s %02d%02d %02d:%02d:%02d GMT\r\n",
                    &"SunMonTueWedThuFriSat"[3 * date.weekday], date.day,
                    &"JanFebMarAprMayJunJulAugSepOctNovDec"[3 * (date.month - 1)], date.century,
                    date.yearOfCentury, date.hour, date.minute, date.second);
      last.second = now / 1000000;
   }
   return last.line;
}

// The service itself says when the message was sent, how long it is and what becomes of the connection.
bool IsOwnBusiness(const std::string& header) {
   for (const char* own : {"Connection", "Content-Length", "Date", "Transfer-Encoding"})
      if (boost::beast::iequals(header, own))
         return true;
   return false;
}

// Two digits for each byte hold any value. 255 gives "ff"; to_chars writes no terminating null, so
// its end pointer sets the length.
std::string ToHex(std::size_t value) {
   char digits[2 * sizeof value];
   return std::string(digits, std::to_chars(digits, std::end(digits), value, 16).ptr);
}

// How the client finds the end of the body.
enum class Framing { Length, Chunks, Connection };

class ResponseImpl : public virtual ServerResponse, public ObjectImpl {
public:
   ResponseImpl(Connection* connection, const ResponseForm& form) : _connection(connection), _form(form) {}
   // Runs when the last reference goes. If the handler never ended the response, the client gets
   // status 500, or a broken-off answer if the head is already out.
   ~ResponseImpl() override {
      if (_complete)
         return;
      _sentStatus = 0;  // half an answer breaks off here, even one that began with status 500
      ContainExceptions([this] { CompleteWith(ResponseCode::InternalServerError, {}); },
                        [this](const char*) { _connection->BreakOff(true); });
   }

   void SetHeader(const std::string& name, const std::string& value) override;
   void SendStatus(const ResponseCode::Info& code) override { CompleteWith(code, {}); }
   void SendStatus(const ResponseCode::Info& code, const std::string& body) override {
      CompleteWith(code, std::list<std::string>(1, body));
   }
   void Redirect(const std::string& address) override {
      CompleteWith(ResponseCode::Found, {}, "Location", address);
   }
   void RequestAuthentication(const std::string& realm) override;
   void SetContentType(const std::string& type, const std::string& charset) override;
   void SetContentLength(long long length) override;
   void SetChunked() override {}  // what is written decides
   void Finish() override;
   void SetStatus(const ResponseCode::Info& code) override;

   void Write(const char* data, int length) override;
   void Close() override {}

   void SendBody(const ResponseCode::Info& code, std::list<std::string>&& body) override {
      CompleteWith(code, std::move(body));
   }
   bool AddHeldBytes(long long bytes) override;
   void HoldWhileUnderWay(Visit* visit) override;
   void WhenGone(const Functor<void>& work) override;

private:
   void CompleteWith(const ResponseCode::Info& code, std::list<std::string>&& body,
                     const char* headerName = nullptr, const std::string& headerValue = std::string());

   // All of these expect the lock held.
   bool HasBody() const;
   void Complete(std::list<std::string>&& body);
   void SendRest(std::list<std::string>&& body);
   void SendHeldBack();
   std::string ComposeHead(Framing framing, std::size_t length);

   const Ref<Connection> _connection;
   const ResponseForm _form;

   std::mutex _mutex;  // guards all that follows; taken before the connection's own
   bool _complete = false;
   ResponseCode::Info _status = ResponseCode::Ok;
   std::vector<std::pair<std::string, std::string>> _headers;
   std::string _contentType;
   // Negative while nobody has stated one.
   long long _statedLength = -1;
   std::string _text;             // written, but not sent yet
   std::size_t _droppedText = 0;  // length of what was written where no body may be
   bool _headSent = false;
   // The status that the client has seen. SendRest compares it with the final one.
   int _sentStatus = 0;
   // Means something only once _headSent is set.
   Framing _framing = Framing::Length;
};

void ResponseImpl::SetHeader(const std::string& name, const std::string& value) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (_complete)
      return;
   CheckHeaderText(name);
   CheckHeaderText(value);
   // Kept apart from the other headers, so that ComposeHead can tell whether a default is needed.
   if (boost::beast::iequals(name, "Content-Type")) {
      _contentType = value;
      return;
   }
   if (IsOwnBusiness(name))
      return;
   // Cookies need a header each, so they add up. Any other name replaces its earlier value: "X-A"
   // and then "x-a" leave one header, spelled "X-A".
   if (!boost::beast::iequals(name, "Set-Cookie")) {
      for (auto& header : _headers) {
         if (boost::beast::iequals(header.first, name)) {
            header.second = value;
            return;
         }
      }
   }
   _headers.emplace_back(name, value);
}

void ResponseImpl::RequestAuthentication(const std::string& realm) {
   std::string quoted;
   // Quotes and backslashes would end or garble the quoted string. The realm my "lab" is sent as
   // "my \"lab\"".
   for (char c : realm) {
      if (c == '"' || c == '\\')
         quoted += '\\';
      quoted += c;
   }
   CompleteWith(ResponseCode::Unauthorized, {}, "WWW-Authenticate", "Basic realm=\"" + quoted + "\"");
}

void ResponseImpl::SetContentType(const std::string& type, const std::string& charset) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (!_complete) {
      CheckHeaderText(type);
      CheckHeaderText(charset);
      _contentType = type;
      if (!charset.empty())
         _contentType.append("; charset=").append(charset);
   }
}

// Used only where no body is sent. A body goes out with its real length, whatever was stated here.
void ResponseImpl::SetContentLength(long long length) {
   std::lock_guard<std::mutex> lock(_mutex);
   _statedLength = length;
}

// Once the head is out, another status can't reach the client any more; the answer is then broken
// off when it completes.
void ResponseImpl::SetStatus(const ResponseCode::Info& code) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (!_complete) {
      CheckHeaderText(code.reason);
      _status = code;
   }
}

bool ResponseImpl::AddHeldBytes(long long bytes) {
   std::lock_guard<std::mutex> lock(_mutex);
   // After completion the connection may already be busy with its next request, which these bytes
   // must not be charged to. The two methods below check for the same reason.
   return !_complete && _connection->AddHeldBytes(bytes);
}

void ResponseImpl::HoldWhileUnderWay(Visit* visit) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (!_complete)
      _connection->HoldVisit(visit);
}

void ResponseImpl::WhenGone(const Functor<void>& work) {
   std::lock_guard<std::mutex> lock(_mutex);
   if (!_complete)
      _connection->WhenGone(work);
}

void ResponseImpl::Write(const char* data, int length) {
   {
      std::lock_guard<std::mutex> lock(_mutex);
      if (_complete || length <= 0)
         return;
      _text.append(data, length);
      // Exactly 64 KB are still held back; one byte more sends all of it.
      if (_text.size() <= MOST_HELD_BACK)
         return;
      SendHeldBack();
   }
   // Waits for a slow client without the lock, so that other threads can still use the response
   // meanwhile.
   _connection->WaitForRoom();
}

void ResponseImpl::Finish() {
   Ref<Visit> visit;  // released after the lock, like the next
   Functor<void> whenGone;
   std::lock_guard<std::mutex> lock(_mutex);
   if (!_complete) {
      _connection->TakeVisit(visit, whenGone);
      Complete({});
   }
}

void ResponseImpl::CompleteWith(const ResponseCode::Info& code, std::list<std::string>&& body,
                                const char* headerName, const std::string& headerValue) {
   Ref<Visit> visit;  // released after the lock, like the next
   Functor<void> whenGone;
   std::lock_guard<std::mutex> lock(_mutex);
   if (_complete)
      return;
   // Both checks come before any change. If one throws, the response is still open and can be
   // completed in another way.
   CheckHeaderText(code.reason);
   CheckHeaderText(headerValue);
   _status = code;
   if (headerName)
      _headers.emplace_back(headerName, headerValue);
   // Has to come before Complete, after which the connection may turn to another request.
   _connection->TakeVisit(visit, whenGone);
   Complete(std::move(body));
}

bool ResponseImpl::HasBody() const {
   // HTTP allows no body in answers to HEAD, nor with 1xx, 204 and 304. The result can change with
   // SetStatus until the head is sent.
   return !_form.isHead && _status.code >= 200 && _status.code != 204 && _status.code != 304;
}

void ResponseImpl::Complete(std::list<std::string>&& body) {
   // Set first, so that a failure while sending can't lead to a second ending, here or in the
   // destructor. The connection is broken off instead.
   _complete = true;
   ContainExceptions([&] { SendRest(std::move(body)); },
                     [this](const char*) { _connection->BreakOff(true); });
}

void ResponseImpl::SendRest(std::list<std::string>&& body) {
   // The client has been told another status, and only a broken-off answer can still show it that
   // something went wrong. If the body ends with the connection, an ordinary close would look like
   // success, hence the argument.
   if (_headSent && _status.code != _sentStatus)
      return _connection->BreakOff(_framing == Framing::Connection);
   if (!_text.empty())
      body.push_front(std::move(_text));
   std::size_t length = 0;
   for (const std::string& piece : body)
      length += piece.size();
   if (!_headSent) {
      // Composed before the body is dropped, so that an answer to HEAD states the length that GET
      // would have.
      std::string head = ComposeHead(Framing::Length, length);
      if (!HasBody())
         body.clear();
      body.push_front(std::move(head));
   } else if (_framing == Framing::Chunks) {
      // An empty chunk is the mark for the end, so it must not be sent as a piece. "hello" becomes
      // "5", the text and then "0", each with its line breaks.
      if (length > 0) {
         body.push_front(ToHex(length) + "\r\n");
         body.push_back("\r\n");
      }
      body.push_back("0\r\n\r\n");
   }
   _connection->SendLast(std::move(body));
}

void ResponseImpl::SendHeldBack() {
   if (!HasBody()) {
      // Only the length is remembered, so a handler may write any amount in answer to HEAD without
      // filling memory.
      _droppedText += _text.size();
      _text.clear();
      return;
   }
   std::string head;
   if (!_headSent) {
      // Clients before HTTP/1.1 don't know chunks; for them the body ends when the connection
      // closes.
      _framing = _form.isOldVersion ? Framing::Connection : Framing::Chunks;
      head = ComposeHead(_framing, _text.size());
      _headSent = true;
      _sentStatus = _status.code;
   }
   if (_framing == Framing::Chunks) {
      // The size is taken before the line break is added, which doesn't count: 70000 bytes are
      // announced as "11170".
      head += ToHex(_text.size()) + "\r\n";
      _text += "\r\n";
   }
   std::list<std::string> pieces;
   pieces.push_back(std::move(head));
   // The exchange surely leaves _text empty for the next Write, which a plain move doesn't
   // promise.
   pieces.push_back(std::exchange(_text, {}));
   _connection->Send(std::move(pieces));
}

std::string ResponseImpl::ComposeHead(Framing framing, std::size_t length) {
   std::string head;
   head.reserve(256);
   const auto add = [&head](std::string_view name, std::string_view value) {
      head.append(name).append(": ").append(value).append("\r\n");
   };
   head.append("HTTP/1.1 ")
      .append(std::to_string(_status.code))
      .append(" ")
      .append(_status.reason)
      .append("\r\n")
      .append(GetDateLine());
   for (const auto& header : _headers)
      add(header.first, header.second);
   if (!_contentType.empty())
      add("Content-Type", _contentType);
   else if (HasBody() && length > 0)
      add("Content-Type", "text/html; charset=utf-8");

   // Chunks exclude a length. Without a body, a stated length comes first; otherwise what was
   // dropped counts too. If a handler writes 70000 bytes for HEAD and then 500, the head says
   // 70500.
   if (framing == Framing::Chunks)
      add("Transfer-Encoding", "chunked");
   else if (!HasBody() && _statedLength >= 0)
      add("Content-Length", std::to_string(_statedLength));
   else if (framing == Framing::Length && (HasBody() || _form.isHead))
      add("Content-Length", std::to_string(length + _droppedText));

   // A body that ends with the connection rules out reuse. HTTP/1.1 keeps connections open by
   // default, so only older clients have to be told.
   if (!_connection->DecideReuse(framing != Framing::Connection))
      add("Connection", "close");
   else if (_form.isOldVersion)
      add("Connection", "keep-alive");
   head += "\r\n";
   return head;
}

}  // namespace

ServerResponse* AsServed(Response* response) {
   return CastToFinalClass<ResponseImpl>(response);
}

void CreateResponse(Connection* connection, const ResponseForm& form, Ref<ServerResponse>& out) {
   out = new ResponseImpl(connection, form);
}

// For turning a client away without a response object. The status holds code and reason, as in
// "503 Service Unavailable", and isn't checked for line breaks, so it has to be a fixed text.
std::string ComposeRefusal(const char* status) {
   return std::string("HTTP/1.1 ") + status + "\r\n" + GetDateLine() +
          "Content-Length: 0\r\nConnection: close\r\n\r\n";
}

}  // namespace Http
}  // namespace Lumarin
