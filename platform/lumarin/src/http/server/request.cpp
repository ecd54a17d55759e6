/*
 * Parses one request on top of Beast's parser, which calls the on_..._impl methods from within
 * put. ParseHead collects target and headers until the head is complete; after that ReadBody lends
 * the caller's buffer to on_body_impl through _out and _room. Both consume only what put has
 * taken, so the rest of the input stays for the next call. Header lookups work on the collected
 * text.
 */
#include "request.h"

#include <lumarin/http.h>
#include <lumarin/string_util.h>

namespace Lumarin {
namespace Http {

namespace beast = boost::beast;

namespace {

const std::size_t MOST_HEAD = 64 * 1024;
const std::size_t USUAL_HEAD = 500;

// "/path?query" of "http://host/path?query".
std::string CutServer(beast::string_view target) {
   const std::size_t scheme = target.starts_with('/') ? target.npos : target.find("://");
   if (scheme == target.npos || !(beast::iequals(target.substr(0, scheme), "http") ||
                                  beast::iequals(target.substr(0, scheme), "https")))
      return target;
   const std::string rest = target.substr(std::min(target.find_first_of("/?", scheme + 3), target.size()));
   return rest[0] == '/' ? rest : "/" + rest;
}

}  // namespace

RequestParser::RequestParser()
   : _verb(beast::http::verb::unknown),
     _version(0),
     _headSize(0),
     _headComplete(false),
     _awaitsContinue(false),
     _out(nullptr),
     _room(0) {
   _headerText.reserve(USUAL_HEAD);
   _headers.reserve(16);
   header_limit(MOST_HEAD);
   // Without this, Beast would end bodies at a default limit of its own.
   body_limit(boost::none);
}

void RequestParser::SkipEmptyLines(Input& input) {
   const Text text(static_cast<const char*>(input.data().data()), input.size());
   // If there is nothing but line breaks, find_first_not_of gives npos, and the minimum consumes
   // the whole input.
   input.consume(std::min(text.find_first_not_of("\r\n"), text.size()));
}

std::size_t RequestParser::GetHeldBytes() const {
   return _target.capacity() + _headerText.capacity() + _headers.capacity() * sizeof(Header);
}

RequestParser::Outcome RequestParser::ParseHead(Input& input) {
   while (!is_header_done()) {
      Error error;
      const std::size_t count = put(input.data(), error);
      input.consume(count);
      _headSize += count;
      const bool needsMore = error == beast::http::error::need_more;
      // Checked before the other errors, so that an endless head isn't answered with NeedsMore
      // forever. Bytes still waiting count too: 60 KB consumed and 5 KB left over make 65 KB,
      // which is too large.
      if (error == beast::http::error::header_limit || _headSize + (needsMore ? input.size() : 0) > MOST_HEAD)
         return Outcome::TooLarge;
      if (error)
         return needsMore ? Outcome::NeedsMore : Outcome::Malformed;
   }
   std::string coding;
   if (!GetHeader("Transfer-Encoding", coding))
      return Outcome::Done;
   // The request is still served, but WantsReuse is then false, so its connection takes no other
   // after it.
   _isFramingDoubtful = IsOldVersion() || content_length();
   // A body in an unknown coding has no end that we could find, and would be taken for the next request.
   return chunked() || beast::iequals(coding, "identity") ? Outcome::Done : Outcome::Malformed;
}

int RequestParser::ReadBody(Input& input, char* buffer, int length) {
   _out = buffer;
   _room = static_cast<std::size_t>(length);
   while (!is_done() && input.size() > 0) {
      Error error;
      input.consume(put(input.data(), error));
      if (error == beast::http::error::need_buffer)
         break;
      // More input can help only while little is waiting. If over 64 KB are there and the parser
      // still can't go on, the error is thrown below.
      if (error == beast::http::error::need_more && input.size() <= MOST_HEAD)
         break;
      if (error)
         throw MalformedHeaderException("The body of the request is malformed: " + error.message());
   }
   // With a length of 100 and 30 left in _room, the count is 70. The end is reported by itself:
   // the call that reads the last text returns its count, the next one -1.
   int count = length - static_cast<int>(_room);
   return count == 0 && is_done() ? -1 : count;
}

bool RequestParser::FinishBody(Input& input) {
   try {
      // With no room, the first byte of text makes on_body_impl fail with need_buffer, so is_done
      // stays false. A closing chunk without text still gets parsed.
      ReadBody(input, nullptr, 0);
   } catch (const MalformedHeaderException&) {
      return false;
   }
   return is_done();
}

bool RequestParser::GetHeader(std::string_view name, std::string& out) const {
   bool found = false;
   std::string joined;
   for (const Header& header : _headers) {
      const char* const text = &_headerText[header.begin];
      if (header.nameLength != name.size() || !beast::iequals(Text(text, header.nameLength), name))
         continue;
      if (found)
         joined += ',';
      joined.append(text + header.nameLength, header.valueLength);
      found = true;
   }
   // The output is left alone when the header is missing. One with an empty value counts as found.
   if (found)
      out = std::move(joined);
   return found;
}

bool RequestParser::GetCredentials(std::string& user, std::string& password) const {
   const std::string scheme = "basic ";
   std::string header;
   if (!GetHeader("Authorization", header) || StringUtil::ToLower(header.substr(0, scheme.size())) != scheme)
      return false;
   std::vector<unsigned char> bytes;
   try {
      StringUtil::Base64Decode(header.substr(scheme.size()), bytes);
   } catch (const InvalidArgumentException&) {
      return false;
   }
   const std::string text(bytes.begin(), bytes.end());
   // Only the first colon separates: "ann:a:b" gives the user "ann" and the password "a:b".
   const std::size_t colon = text.find(':');
   if (colon == std::string::npos)
      return false;
   user = text.substr(0, colon);
   password = text.substr(colon + 1);
   return true;
}

void RequestParser::on_request_impl(beast::http::verb verb, Text, Text target, int version, Error&) {
   _verb = verb;
   _target = CutServer(target);
   _version = version;
}

void RequestParser::on_field_impl(beast::http::field, Text name, Text value, Error&) {
   // What follows the chunks of a body is no part of the head, which others may be reading by now.
   if (_headComplete)
      return;
   // Positions, not pointers, as the text moves when it grows. "Host: a" as the first header is
   // stored as "Hosta" with begin 0, lengths 4 and 1; the next one begins at 5.
   _headers.push_back({_headerText.size(), name.size(), value.size()});
   _headerText.append(name.data(), name.size()).append(value.data(), value.size());
}

void RequestParser::on_header_impl(Error&) {
   _headComplete = true;
   std::string expectation;
   _awaitsContinue =
      !IsOldVersion() && GetHeader("Expect", expectation) && beast::iequals(expectation, "100-continue");
}

std::size_t RequestParser::on_body_impl(Text body, Error& error) {
   if (_room == 0) {
      error = beast::http::error::need_buffer;
      return 0;
   }
   // May take less than was offered; the parser learns from the count how much to offer again.
   std::size_t count = std::min(body.size(), _room);
   std::memcpy(_out, body.data(), count);
   _out += count;
   _room -= count;
   return count;
}

std::size_t RequestParser::on_chunk_body_impl(std::uint64_t, Text body, Error& error) {
   return on_body_impl(body, error);
}

}  // namespace Http
}  // namespace Lumarin
