/*
 * Gathers one HTTP response from input cut at any point; Boost.Beast does the reading. Put joins
 * new input to the bytes left in _rest, Parse feeds them to a Message, and the Message's callbacks
 * fill the one ReceivedResponse. A Message is made once HasWholeHead has found the end of a head,
 * and dropped after an interim answer, so that the next head gets a new one.
 */
#include "parser.h"

#include <boost/beast/http/basic_parser.hpp>
#include <boost/beast/http/status.hpp>

#include <lumarin/http.h>

namespace Lumarin {
namespace Http {

namespace beast = boost::beast;

namespace {

const std::size_t MOST_HEAD = 64 * 1024;
const std::size_t MOST_BODY = 256 * 1024 * 1024;
const std::size_t PIECE_SIZE = 64 * 1024;

const std::string_view HEAD_START = "HTTP/";
const std::string_view HEAD_END = "\r\n\r\n";

[[noreturn]] void ThrowMalformed(beast::error_code error) {
   throw MalformedHeaderException("The response cannot be read: " + error.message());
}

std::string GetStandardReason(int code) {
   const beast::http::status status = beast::http::int_to_status(code);
   return status == beast::http::status::unknown ? "" : std::string(beast::http::obsolete_reason(status));
}

}  // namespace

// One answer, interim or final.
class ResponseParser::Message : public beast::http::basic_parser<false> {
public:
   explicit Message(ReceivedResponse& response) : _response(response) {
      header_limit(MOST_HEAD);
      body_limit(MOST_BODY);
   }

private:
   typedef beast::string_view Text;
   typedef beast::error_code Error;

   void on_request_impl(beast::http::verb, Text, Text, int, Error&) override {}
   void on_response_impl(int code, Text reason, int, Error&) override {
      _response.code = code;
      _response.reason = reason.empty() ? GetStandardReason(code) : std::string(reason);
      // An interim answer writes to the same response, so the cookies of a 103 are dropped when
      // the 200 begins.
      _response.cookies.clear();
   }
   void on_field_impl(beast::http::field field, Text, Text value, Error&) override {
      // The trailer fields of a chunked body come here too, after the head is done; a cookie there
      // is not taken.
      if (field == beast::http::field::set_cookie && !is_header_done())
         _response.cookies.emplace_back(value);
   }
   void on_header_impl(Error&) override {}
   void on_body_init_impl(const boost::optional<std::uint64_t>&, Error&) override {}
   std::size_t on_body_impl(Text body, Error&) override {
      // Most answers are short: the first piece is only as long as what has come. Small chunks share a piece.
      std::vector<std::string>& pieces = _response.body;
      if (pieces.empty() || pieces.back().capacity() - pieces.back().size() < body.size()) {
         pieces.emplace_back();
         // A first part of 300 bytes gets a piece of that size; 100 more that don't fit open one
         // of 64 KiB, which later parts share while they fit.
         pieces.back().reserve(pieces.size() == 1 ? body.size() : PIECE_SIZE);
      }
      pieces.back().append(body.data(), body.size());
      return body.size();
   }
   void on_chunk_header_impl(std::uint64_t, Text, Error&) override {}
   std::size_t on_chunk_body_impl(std::uint64_t, Text body, Error& error) override {
      return on_body_impl(body, error);
   }
   void on_finish_impl(Error&) override {}

   ReceivedResponse& _response;
};

ResponseParser::ResponseParser() {}

ResponseParser::~ResponseParser() {}

bool ResponseParser::Put(std::string_view input) {
   if (!_rest.empty())
      input = _rest.append(input);
   if (Parse(input)) {
      // What follows the response would be taken for the next one.
      _response.allowsReuse = _message->keep_alive() && input.empty();
      return true;
   }
   if (input.size() > MOST_HEAD)
      ThrowMalformed(beast::http::error::header_limit);
   // Without a rest the input is still the caller's memory and must be copied. Else it is a view
   // of the end of _rest, so cutting the front keeps just what wasn't taken.
   if (_rest.empty())
      _rest = input;
   else
      _rest.erase(0, _rest.size() - input.size());
   return false;
}

bool ResponseParser::PutEnd() {
   // A response with neither a length nor chunks ends with the connection. Without a whole head
   // there is no message, and the end completes nothing.
   return _message && _message->need_eof();
}

// Takes from the input what can be read already.
bool ResponseParser::Parse(std::string_view& input) {
   while (!input.empty()) {
      if (!_message) {
         if (!HasWholeHead(input))
            return false;
         _message = std::make_unique<Message>(_response);
      }
      beast::error_code error;
      input.remove_prefix(_message->put(boost::asio::const_buffer(input.data(), input.size()), error));
      // Half a chunk header, say, stays in the input until more comes. Before the head is done
      // this is an error, as HasWholeHead has seen its end.
      if (error == beast::http::error::need_more && _message->is_header_done())
         return false;
      if (error)
         ThrowMalformed(error);
      if (_message->is_done() && _response.code / 100 != 1)
         return true;
      if (_message->is_done())
         _message.reset();
   }
   return false;
}

bool ResponseParser::HasWholeHead(std::string_view input) {
   // A server that speaks something else may never send an empty line.
   if (input.substr(0, HEAD_START.size()) != HEAD_START.substr(0, input.size()))
      ThrowMalformed(beast::http::error::bad_version);
   const bool isWhole = input.find(HEAD_END, _searched) != std::string_view::npos;
   // The end may be cut in two: after 100 bytes without one the next search starts at 96. After a
   // whole head it starts at 0, for the head that may follow an interim answer.
   _searched = isWhole ? 0 : input.size() - std::min(input.size(), HEAD_END.size());
   return isWhole;
}

}  // namespace Http
}  // namespace Lumarin
