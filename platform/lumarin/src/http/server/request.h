#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/basic_parser.hpp>
#include <boost/beast/http/verb.hpp>

namespace Lumarin {
namespace Http {

// A request as it comes off the wire: first its head, which then never changes, and after that its body,
// piece by piece. The caller's lock covers all that parses; the head may be read without it once it is
// complete.
class RequestParser : private boost::beast::http::basic_parser<true> {
public:
   typedef boost::beast::flat_buffer Input;
   enum class Outcome { NeedsMore, Done, Malformed, TooLarge };

   RequestParser();

   // Some clients end a body with a line break too many.
   static void SkipEmptyLines(Input& input);

   // Takes the head out of the input.
   Outcome ParseHead(Input& input);

   // Takes of the body what the input has: a count, -1 at the end, 0 when more input is needed. Throws
   // MalformedHeaderException for a broken chunk.
   int ReadBody(Input& input, char* buffer, int length);

   bool IsBodyRead() const { return is_done(); }

   // Whether the body was read to its end, but for what carries no text.
   bool FinishBody(Input& input);

   boost::beast::http::verb GetVerb() const { return _verb; }
   // Path and query, also when the client has named the server before them.
   const std::string& GetTarget() const { return _target; }
   bool IsOldVersion() const { return _version < 11; }
   bool WantsReuse() const { return keep_alive() && !_isFramingDoubtful; }
   std::size_t GetHeldBytes() const;

   // Whether the client waits for a word before it sends the body. True only once.
   bool TakeContinue() { return std::exchange(_awaitsContinue, false); }

   // All values of the name, whatever its letter case, joined by ",".
   bool GetHeader(std::string_view name, std::string& out) const;
   // Name and password of basic authentication.
   bool GetCredentials(std::string& user, std::string& password) const;

private:
   typedef boost::beast::string_view Text;
   typedef boost::beast::error_code Error;

   // A header's place in the text of all of them.
   struct Header {
      std::size_t begin, nameLength, valueLength;
   };

   void on_request_impl(boost::beast::http::verb verb, Text, Text target, int version, Error&) override;
   void on_response_impl(int, Text, int, Error&) override {}
   void on_field_impl(boost::beast::http::field, Text name, Text value, Error&) override;
   void on_header_impl(Error&) override;
   void on_body_init_impl(const boost::optional<std::uint64_t>&, Error&) override {}
   std::size_t on_body_impl(Text body, Error&) override;
   void on_chunk_header_impl(std::uint64_t, Text, Error&) override {}
   std::size_t on_chunk_body_impl(std::uint64_t, Text body, Error&) override;
   void on_finish_impl(Error&) override {}

   boost::beast::http::verb _verb;
   std::string _target;
   int _version;
   std::string _headerText;  // of all headers
   std::vector<Header> _headers;
   std::size_t _headSize;
   bool _headComplete;
   bool _awaitsContinue;
   bool _isFramingDoubtful = false;  // a proxy may have seen the body end elsewhere

   // Where ReadBody's caller wants the text, while it runs.
   char* _out;
   std::size_t _room;
};

}  // namespace Http
}  // namespace Lumarin
