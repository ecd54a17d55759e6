/*
 * Turns messages into bytes and back. AppendMessage works out the size first, then writes the
 * fields in the order in which ReadMessage takes them. MessageReader remembers a fault once it has
 * met one, so fields are read without a check after each, and the last Require decides about the
 * whole message.
 */
#include "message.h"

#include <dorn/dorn.h>
#include <boost/endian/conversion.hpp>

namespace Lumarin {
namespace Dorn {
namespace {

// Both sizes must match what AppendMessage writes. One change with the path "/a" and the text
// "xyz" takes 25 + 17 + 2 + 3 = 47 bytes if the message's own text is empty.
const std::size_t BARE_MESSAGE_SIZE = LENGTH_SIZE + 1 + 4 + 8 + 4 + 4;
const std::size_t BARE_CHANGE_SIZE = 1 + 8 + 4 + 4;

std::string_view GetText(const Change& change) {
   return change.text ? *change.text : std::string_view();
}

std::uint64_t GetSize(const Changes& changes) {
   std::uint64_t size = BARE_MESSAGE_SIZE;
   for (const Change& change : changes)
      size += BARE_CHANGE_SIZE + change.path.size() + GetText(change).size();
   return size;
}

template<class T>
void AppendNumber(T number, std::string& out) {
   unsigned char bytes[sizeof number];
   boost::endian::endian_store<T, sizeof number, boost::endian::order::little>(bytes, number);
   out.append(reinterpret_cast<const char*>(bytes), sizeof bytes);
}

void AppendText(std::string_view text, std::string& out) {
   AppendNumber<std::uint32_t>(text.size(), out);
   out += text;
}

// After bytes that break the form it gives only zeros and empty texts.
class MessageReader {
public:
   explicit MessageReader(std::string_view bytes) : _rest(bytes) {}

   template<class T>
   T ReadNumber() {
      const auto* bytes = reinterpret_cast<const unsigned char*>(Take(sizeof(T)).data());
      // Take must run first: if too few bytes are left, it clears `_isSound`, and its empty view
      // must not be loaded from.
      return _isSound ? boost::endian::endian_load<T, sizeof(T), boost::endian::order::little>(bytes) : 0;
   }

   // The result points into the input, so it must be copied if it is to outlive those bytes.
   std::string_view ReadText(std::size_t most) {
      const std::string_view text = Take(ReadNumber<std::uint32_t>());
      return Require(text.size() <= most && text.find('\0') == std::string_view::npos) ? text : "";
   }

   Change ReadChange() {
      Change change{static_cast<Change::Kind>(ReadNumber<std::uint8_t>()), {}};
      change.author = ReadNumber<Number>();
      change.path = ReadText(DORN_PATH_SIZE);
      Require(change.kind >= Change::CREATE && change.kind <= Change::DECLARE && IsPlainPath(change.path));
      if (change.kind == Change::SET || change.kind == Change::DECLARE)
         change.text = MakeText(ReadText(MOST_MESSAGE_SIZE));
      else
         ReadText(0);
      return change;
   }

   bool Require(bool condition) { return _isSound = _isSound && condition; }
   bool IsAtEnd() const { return _rest.empty(); }

private:
   std::string_view Take(std::size_t size) {
      // After a fault Require stays false, so each further Take gives nothing and leaves the rest
      // as it is.
      const std::string_view taken = _rest.substr(0, Require(size <= _rest.size()) ? size : 0);
      _rest.remove_prefix(taken.size());
      return taken;
   }

   std::string_view _rest;
   bool _isSound = true;
};

}  // namespace

bool FitInMessage(const Changes& changes) {
   return changes.size() <= MOST_CHANGES && GetSize(changes) <= MOST_MESSAGE_SIZE;
}

std::uint64_t GetMessageSize(const Message& message) {
   return GetSize(message.changes) + message.text.size();
}

void AppendMessage(const Message& message, std::string& out) {
   const std::size_t size = GetMessageSize(message);
   ReserveText(out, out.size() + size);
   // The length doesn't count its own 4 bytes, which PeekMessageSize adds again: a bare message of
   // 25 bytes says 21.
   AppendNumber<std::uint32_t>(size - LENGTH_SIZE, out);
   AppendNumber<std::uint8_t>(message.type, out);
   AppendNumber(message.result, out);
   AppendNumber(message.number, out);
   AppendText(message.text, out);
   AppendNumber<std::uint32_t>(message.changes.size(), out);
   for (const Change& change : message.changes) {
      AppendNumber<std::uint8_t>(change.kind, out);
      AppendNumber(change.author, out);
      AppendText(change.path, out);
      AppendText(GetText(change), out);
   }
}

std::uint64_t PeekMessageSize(std::string_view bytes) {
   // Added in 64 bits, so that the greatest length, 4294967295, gives 4294967299 and doesn't wrap
   // round to 3.
   return LENGTH_SIZE + std::uint64_t{MessageReader(bytes).ReadNumber<std::uint32_t>()};
}

bool ReadMessage(std::string_view bytes, Message& out) {
   MessageReader reader(bytes.substr(LENGTH_SIZE));
   out.type = static_cast<Message::Type>(reader.ReadNumber<std::uint8_t>());
   out.result = reader.ReadNumber<std::int32_t>();
   out.number = reader.ReadNumber<Number>();
   out.text = reader.ReadText(DORN_PATH_SIZE + 2);  // a path, or the name of a user
   const std::uint32_t count = reader.ReadNumber<std::uint32_t>();
   // `out.changes` must be empty at the start. The count is only a claim: if it says 200000 and
   // the bytes end early, the loop stops after the first broken change. So `out` may be partly
   // filled when the result is false.
   while (reader.Require(count <= MOST_CHANGES) && out.changes.size() < count)
      out.changes.push_back(reader.ReadChange());
   return reader.Require(reader.IsAtEnd());
}

}  // namespace Dorn
}  // namespace Lumarin
