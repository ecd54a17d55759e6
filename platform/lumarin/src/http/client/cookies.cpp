// A client's cookies. One store serves one server, so domains and paths play no part.

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <mutex>
#include <optional>
#include <sstream>

#include <lumarin/date_time.h>
#include <lumarin/http_client.h>
#include <lumarin/string_util.h>

namespace Lumarin {
namespace Http {
namespace {

// Moments are microseconds since 1970.
const long long NEVER = std::numeric_limits<long long>::max();
const std::size_t MOST_BYTES = 16 * 1024;  // of all cookies, as they go out with each request
const long long LONGEST_AGE = 100LL * 365 * 24 * 3600;

const char* const MONTHS[] = {"jan", "feb", "mar", "apr", "may", "jun",
                              "jul", "aug", "sep", "oct", "nov", "dec"};

struct Cookie {
   std::string name, value;
   long long end = NEVER;
};

// "Thu, 01 Jan 1970 00:00:00 GMT" and the older forms: each part is known by its form,
// not by its place.
std::optional<long long> ParseDate(std::string text) {
   std::replace_if(
      text.begin(), text.end(), [](char c) { return c == '-' || c == ','; }, ' ');
   int day = -1, month = -1, year = -1, hour = -1, minute = -1, second = -1;
   std::istringstream words(StringUtil::ToLower(text));
   for (std::string word; words >> word;) {
      const auto named = std::find(std::begin(MONTHS), std::end(MONTHS), word.substr(0, 3));
      if (named != std::end(MONTHS))
         month = 1 + static_cast<int>(named - MONTHS);
      else if (word.find(':') != std::string::npos)
         std::sscanf(word.c_str(), "%2d:%2d:%2d", &hour, &minute, &second);
      else if (year < 0)
         std::sscanf(word.c_str(), "%4d", day < 0 ? &day : &year);
   }
   if (year >= 0 && year < 100)
      year += year < 70 ? 2000 : 1900;
   char standard[80];
   std::snprintf(standard, sizeof standard, "%04d-%02d-%02dT%02d:%02d:%02dZ", year, month, day, hour, minute,
                 second);
   try {
      return System::DateTime(standard).GetUtcTime();
   } catch (const InvalidArgumentException&) {
      return std::nullopt;
   }
}

std::optional<long long> ParseMaxAge(const std::string& text) {
   try {
      return System::GetRealTime() + std::clamp(StringUtil::ParseLong(text), -1LL, LONGEST_AGE) * 1000000;
   } catch (const NumberFormatException&) {
      return std::nullopt;
   }
}

std::string Print(const Cookie& cookie) {
   return cookie.name + "=" + cookie.value;
}

// The name is empty when the text is no "name=value".
Cookie ParsePair(const std::string& text) {
   const std::size_t equals = text.find('=');
   if (equals == std::string::npos)
      return {};
   return {StringUtil::Trim(text.substr(0, equals)), StringUtil::Trim(text.substr(equals + 1))};
}

Cookie ParseCookie(const std::string& text) {
   std::istringstream parts(text);
   std::string part;
   std::getline(parts, part, ';');
   Cookie cookie = ParsePair(part);
   std::optional<long long> byAge, byDate;
   while (std::getline(parts, part, ';')) {
      const Cookie attribute = ParsePair(part);
      const std::string name = StringUtil::ToLower(attribute.name);
      if (name == "max-age")
         byAge = ParseMaxAge(attribute.value);
      else if (name == "expires")
         byDate = ParseDate(attribute.value);
   }
   cookie.end = byAge.value_or(byDate.value_or(NEVER));
   return cookie;
}

class CookieStoreImpl : public virtual CookieStore, public ObjectImpl {
public:
   std::string GetCookies() override {
      std::string text;
      const std::lock_guard<std::mutex> lock(_lock);
      for (const Cookie& cookie : _cookies)
         if (!IsOver(cookie))
            text.append(text.empty() ? "" : "; ").append(Print(cookie));
      return text;
   }

   void SetCookie(const std::string& setCookieValue) override {
      Take(setCookieValue, [](const Cookie&) { return true; });
   }
   void UpdateCookie(const std::string& setCookieValue, const std::string& sent) override {
      Take(setCookieValue, [&](const Cookie& known) {
         return ("; " + sent + "; ").find("; " + Print(known) + "; ") != std::string::npos;
      });
   }

private:
   template<class F>
   void Take(const std::string& setCookieValue, const F& mayReplace) {
      const Cookie cookie = ParseCookie(setCookieValue);
      if (cookie.name.empty() || GetSize(cookie) > MOST_BYTES)
         return;
      const std::lock_guard<std::mutex> lock(_lock);
      const auto known = std::find_if(_cookies.begin(), _cookies.end(),
                                      [&](const Cookie& other) { return other.name == cookie.name; });
      if (known == _cookies.end())
         _cookies.push_back(cookie);
      else if (IsOver(*known) || mayReplace(*known))
         *known = cookie;
      _cookies.erase(std::remove_if(_cookies.begin(), _cookies.end(), IsOver), _cookies.end());

      std::size_t size = 0;
      for (const Cookie& kept : _cookies)
         size += GetSize(kept);
      for (; size > MOST_BYTES; _cookies.erase(_cookies.begin()))
         size -= GetSize(_cookies.front());
   }

   static std::size_t GetSize(const Cookie& cookie) {
      return cookie.name.size() + std::strlen("=; ") + cookie.value.size();
   }
   static bool IsOver(const Cookie& cookie) {
      return cookie.end != NEVER && cookie.end <= System::GetRealTime();
   }

   std::mutex _lock;
   std::vector<Cookie> _cookies;  // guarded by _lock; the oldest first
};

}  // namespace

CookieStoreReadOnlyProxy::CookieStoreReadOnlyProxy(CookieStore* store) : _store(store) {}

std::string CookieStoreReadOnlyProxy::GetCookies() {
   return _store ? _store->GetCookies() : "";
}

void CookieStoreReadOnlyProxy::SetCookie(const std::string&) {}

void CreateCookieStore(Ref<CookieStore>& out) {
   out = new CookieStoreImpl;
}

}  // namespace Http
}  // namespace Lumarin
