/*
 * Passes signed SOAP requests to Activation::FindSamlToken and checks the answer, the token and
 * the exact log. An issuer signs the assertion, the holder named in it signs the request, and Call
 * hands over both with the certificate that the issuer must match. Most tests take one honest
 * request and change a piece of its text after signing. The last two cover RequestSigner with
 * incomplete envelopes and the list of STS certificates that the whole process shares.
 */
#include <gmock/gmock.h>

#include <quillet/saml_token.h>
#include <boost/make_shared.hpp>

#include <tavor/server.h>

#include "support/signedRequest.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::Service::Logger;
using TestSupport::GetAssertion;
using TestSupport::GetRequest;
using TestSupport::Identity;
using TestSupport::Replace;
using TestSupport::SignAssertion;
using TestSupport::SignRequest;

// In seconds, like the times given to GetRequest. It is allowed at both ends of a request's
// lifetime.
const long long TOLERANCE = 5;

// Made at first use and then kept, so the key that signs in one place is the key whose certificate
// is expected in another.
const Identity& GetIssuer() {
   static const Identity issuer("token service");
   return issuer;
}

const Identity& GetHolder() {
   static const Identity holder("admin");
   return holder;
}

// Asks for the token of a request, as a served method does, and keeps the log.
class Call {
public:
   // Does all its work in the constructor, so a test can read the results at once, even from a
   // temporary.
   explicit Call(const std::string& request, const Identity& trusted = GetIssuer()) {
      Logger* logger = Lumarin::Service::GetDefaultLogger();
      logger->SetLevelMask(Logger::Error | Logger::Warning | Logger::Info | Logger::Verbose);
      // The sink holds `this`, so it must be taken away again before the constructor ends. Each
      // entry starts with the level's number, which the expected texts therefore include.
      Lumarin::Service::SetLogSink(
         [this](Logger::LogLevel level, const std::string&, const std::string& text) {
            log.push_back(std::to_string(level) + " " + text);
         });
      Ref<Activation> activation(new Activation(nullptr, nullptr, {}, nullptr, nullptr, nullptr, nullptr,
                                                boost::make_shared<std::string>(request), TOLERANCE));
      // The pointer starts out filled, so a search that fails must clear it. If it were left
      // alone, the check below would find a token without success.
      token = boost::make_shared<OldToken>();
      isFound = activation->FindSamlToken({trusted.GetCertificate()}, token);
      Lumarin::Service::SetLogSink({});
      EXPECT_EQ(isFound, token != nullptr) << "only a verified token may be handed out";
   }

   bool isFound;
   boost::shared_ptr<const Quillet::SamlToken> token;
   std::vector<std::string> log;

private:
   class OldToken : public Quillet::SamlToken {
      std::string GetXml() const override { return ""; }
      int GetConfirmationType() const override { return 0; }
   };
};

// From where one text begins to where the next one does.
std::string GetPart(const std::string& text, const std::string& begin, const std::string& end) {
   // Includes the first text and excludes the second: in "<a><b/></a>", from "<b" to "</a>" gives
   // "<b/>". A missing first text makes substr throw, and a missing second one takes everything to
   // the end.
   std::size_t start = text.find(begin);
   return text.substr(start, text.find(end, start) - start);
}

TEST(SignedRequest, IsAcceptedWithItsToken) {
   // The assertion contains the holder's certificate, and that ties the two signatures together:
   // the request must be signed with the key that the issuer vouched for.
   std::string assertion = SignAssertion(GetAssertion(GetHolder()), GetIssuer());
   Call call(SignRequest(GetRequest(assertion), GetHolder()));
   ASSERT_TRUE(call.isFound) << testing::PrintToString(call.log);
   // The token must give back the assertion character for character, as the issuer signed it.
   EXPECT_EQ(call.token->GetXml(), assertion);
   EXPECT_EQ(call.log, (std::vector<std::string>{"32 Found confirmation cert: 'CN=admin, serial number 1234'",
                                                 "32 Found security token in request message"}));
}

TEST(SignedRequest, NeedsNoSignatureForOtherTokens) {
   // The method is changed before the issuer signs, because that signature covers it. The request
   // itself goes unsigned, which only a holder-of-key token forbids.
   std::string bearer = Replace(GetAssertion(GetHolder()), "cm:holder-of-key", "cm:bearer");
   EXPECT_TRUE(Call(GetRequest(SignAssertion(bearer, GetIssuer()))).isFound);
}

TEST(SignedRequest, MayComeFromAClockThatDiffersALittle) {
   std::string assertion = SignAssertion(GetAssertion(GetHolder()), GetIssuer());
   // The first request begins 3 seconds from now and the second ended 2 seconds ago, both within
   // the 5 of TOLERANCE.
   EXPECT_TRUE(Call(SignRequest(GetRequest(assertion, "", 3, 60), GetHolder())).isFound);
   EXPECT_TRUE(Call(SignRequest(GetRequest(assertion, "", -60, -2), GetHolder())).isFound);
}

TEST(SignedRequest, EveryAttackIsRefusedAndLogged) {
   const int day = 24 * 3600;
   // These have the names of the real holder and issuer but keys of their own, so a check that
   // went by names would let them through.
   const Identity attacker("admin"), unknownService("token service");
   // The root was valid from two days ago until yesterday, and the service's certificate hangs
   // from it.
   const Identity oldRoot("root", nullptr, -2 * day, -day), oldService("token service", &oldRoot);
   const std::string assertion = SignAssertion(GetAssertion(GetHolder()), GetIssuer());
   const std::string honest = SignRequest(GetRequest(assertion), GetHolder());
   // It ended 10 seconds ago, which is more than the tolerance of 5, while the assertion inside is
   // the same as in the honest request.
   const std::string expired = SignRequest(GetRequest(assertion, "10", -70, -10), GetHolder());
   // Pieces of the honest request, cut out so that the cases can swap them for others or put them
   // elsewhere.
   const std::string body = GetPart(honest, "<soapenv:Body", "</soapenv:Envelope>");
   const std::string forgedBody = Replace(body, ">10<", ">1000000<");
   const std::string keyReference = GetPart(honest, "<wsse:SecurityTokenReference", "</ds:KeyInfo>");
   const std::string attackersKey = GetPart(GetAssertion(attacker), "<ds:X509Data>", "</ds:KeyInfo>");
   // Puts the element into the header behind the security element. A signed body that moves there
   // keeps its Id and its digest, so the reference still finds what was signed while the
   // envelope's body is another one.
   auto hideInHeader = [](const std::string& request, const std::string& element) {
      return Replace(request, "</wsse:Security>", "</wsse:Security><old>" + element + "</old>");
   };

   // The two ways to fail. A bad token ends the search before the request's signature matters, and
   // its message already says why. For a bad signature the reason is a log entry of its own.
   const std::string badSignature = "4 Request signature verification failed";
   const std::string badToken = "16 Failed to find and verify security token: ";
   const std::string untrusted =
      badToken + "The SAML assertion is not signed by a trusted certificate that is valid now";
   // `outcome` must be the last log entry, `reason` may stand anywhere before it. An empty reason
   // means that the outcome says it all.
   struct {
      const char* attack;
      std::string request;
      std::string outcome, reason;
      // Only the case with the ended chain sets this. It offers the old root itself as the
      // accepted certificate, so the refusal can't come from an unknown issuer.
      const Identity& trusted = GetIssuer();
   } const cases[] = {
      {"the argument changed", Replace(honest, ">10<", ">1000000<"), badSignature,
       "32 Signature refused: The element \"#body\" was changed after it was signed"},
      {"the body moved away and replaced by another with its Id",
       hideInHeader(Replace(honest, body, forgedBody), body), badSignature,
       "32 Signature refused: \"#body\" does not lead to exactly one element"},
      {"a second element with the timestamp's Id", hideInHeader(honest, "<x xml:id=\"wssu-timestamp\"/>"),
       badSignature, "32 Signature refused: \"#wssu-timestamp\" does not lead to exactly one element"},
      {"a signature over other elements",
       hideInHeader(Replace(honest, body, Replace(forgedBody, "Id=\"body\"", "Id=\"other\"")), body),
       badSignature, "32 Signature refused: It does not cover \"#other\""},
      {"another key than the token's", SignRequest(GetRequest(assertion), attacker), badSignature,
       "32 Signature refused: No accepted key made it"},
      {"another key, which the signature brings along",
       Replace(SignRequest(GetRequest(assertion), attacker), keyReference, attackersKey), badSignature,
       "32 Signature refused: No accepted key made it"},
      {"another key, in a second assertion",
       Replace(honest, "<wsu:Timestamp", GetAssertion(attacker) + "<wsu:Timestamp"),
       badToken + "Invalid argument : Multiple saml:Assertion elements found", ""},
      {"a foreign transform",
       Replace(honest, "<ds:Transform Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"/>",
               "<ds:Transform Algorithm=\"http://www.w3.org/TR/1999/REC-xslt-19991116\"/>"),
       badSignature,
       "32 Signature refused: Transform \"http://www.w3.org/TR/1999/REC-xslt-19991116\" is not accepted"},
      {"a replay after the end, with a token that still lives", expired, badSignature,
       "32 The request has expired"},
      {"the same, with comments that signatures leave out",
       Replace(expired, "<wsu:Expires>", "<wsu:Expires><!---->"), badSignature, "32 The request has expired"},
      {"a request of tomorrow", SignRequest(GetRequest(assertion, "10", day, day + 60), GetHolder()),
       badSignature, "32 The request is not valid yet"},
      {"a token that nobody signed", SignRequest(GetRequest(GetAssertion(attacker)), attacker),
       badToken + "The SAML assertion must have exactly one signature", ""},
      {"a token of a service that is not trusted",
       SignRequest(GetRequest(SignAssertion(GetAssertion(GetHolder()), unknownService)), GetHolder()),
       untrusted, ""},
      {"a token whose chain ended yesterday",
       SignRequest(GetRequest(SignAssertion(GetAssertion(GetHolder()), oldService)), GetHolder()), untrusted,
       "", oldRoot},
      {"an entity declaration",
       Replace(honest, "<soapenv:Envelope", "<!DOCTYPE a [<!ENTITY b 'c'>]><soapenv:Envelope"),
       badToken + "A DOCTYPE is not allowed", ""},
   };
   for (const auto& c : cases) {
      // All cases share the checks below, so this puts the case's name into the message of a
      // failure.
      SCOPED_TRACE(c.attack);
      Call call(c.request, c.trusted);
      EXPECT_FALSE(call.isFound);
      EXPECT_EQ(call.log.back(), c.outcome);
      if (!c.reason.empty()) {
         EXPECT_THAT(call.log, testing::Contains(c.reason));
      }
   }
}

// The key information is not signed, so whoever forwards a request can change it.
TEST(SignedRequest, LogsWhyItFindsNoKey) {
   // The request's signature stays intact in these cases. Only the way from it to the token's key
   // is broken, so each log ends with the same two entries after its own reasons.
   const std::string assertion = SignAssertion(GetAssertion(GetHolder()), GetIssuer());
   const std::string honest = SignRequest(GetRequest(assertion), GetHolder());
   const std::string noTokenId = "32 Failed to find SAML token ID";
   // In the first case an empty reference comes before the good one, and the log shows that the
   // first is used. In the last case an id is found but has a space in front, so it is a mismatch
   // and not a missing id.
   struct {
      std::string from, to;
      std::vector<std::string> reasons;
   } const cases[] = {
      {"<wsse:SecurityTokenReference",
       "<wsse:SecurityTokenReference/><wsse:SecurityTokenReference",
       {"32 SecurityTokenReference TokenType missing or not SAML 2.0", noTokenId}},
      {"wsse11:TokenType",
       "wsse:TokenType",
       {"32 SecurityTokenReference TokenType missing or not SAML 2.0", noTokenId}},
      {"wsse:KeyIdentifier", "wsse:Reference", {"32 Failed to find KeyIdentifier", noTokenId}},
      {"#SAMLID", "#Other", {"32 KeyIdentifier ValueType missing or not SAML ID", noTokenId}},
      {">_token</wsse:KeyIdentifier>",
       "></wsse:KeyIdentifier>",
       {"32 KeyIdentifier value missing", noTokenId}},
      {">_token</wsse:KeyIdentifier>",
       "> _token</wsse:KeyIdentifier>",
       {"32 Missing or mismatched SAML token ID"}},
   };
   for (const auto& c : cases) {
      std::string request = Replace(honest, c.from, c.to);
      // This is an element with an end tag, which needs the same change to keep the XML
      // well-formed. The other cases touch attributes, values or whole elements.
      request = c.from == "wsse:KeyIdentifier" ? Replace(request, "/wsse:KeyIdentifier", "/wsse:Reference")
                                               : request;
      std::vector<std::string> expected = c.reasons;
      expected.push_back("32 Signature refused: No accepted key made it");
      expected.push_back("4 Request signature verification failed");
      // The whole log is compared, so an extra entry or another order fails as well.
      EXPECT_EQ(Call(request).log, expected) << c.to;
   }
}

TEST(SignedRequest, MustHaveEachPartOnce) {
   const std::string honest =
      SignRequest(GetRequest(SignAssertion(GetAssertion(GetHolder()), GetIssuer())), GetHolder());
   // Cut up to where the signature begins, so it can be removed or doubled without touching what
   // follows.
   const std::string timestamp = GetPart(honest, "<wsu:Timestamp", "<ds:Signature");
   // The order of the checks shows here. An empty envelope lacks both header and body, yet the
   // message names the body, so that is looked for first. The header, the security element and the
   // timestamp follow.
   struct {
      std::string request, message;
   } const cases[] = {
      {"<a/>", "Missing soapenv:Envelope element"},
      {Replace(honest, "schemas.xmlsoap.org/soap/envelope/", "www.w3.org/2003/05/soap-envelope"),
       "Missing soapenv:Envelope element"},
      {"<s:Envelope xmlns:s='http://schemas.xmlsoap.org/soap/envelope/'/>", "Missing soapenv:Body element"},
      {Replace(honest, "</soapenv:Header>", "</soapenv:Header><soapenv:Body/>"),
       "Multiple soapenv:Body elements found"},
      {"<s:Envelope xmlns:s='http://schemas.xmlsoap.org/soap/envelope/'><s:Body/></s:Envelope>",
       "Missing soapenv:Header element"},
      {Replace(honest, "</soapenv:Header>", "</soapenv:Header><soapenv:Header/>"),
       "Multiple soapenv:Header elements found"},
      {"<s:Envelope xmlns:s='http://schemas.xmlsoap.org/soap/envelope/'><s:Body/><s:Header/></s:Envelope>",
       "Missing wsse:Security element"},
      {Replace(honest, timestamp, ""), "Missing wsu:Timestamp element"},
      {Replace(honest, timestamp, timestamp + timestamp), "Multiple wsu:Timestamp elements found"},
      {Replace(honest, "wsu:Id=\"wssu-timestamp\"", "Id=\"wssu-timestamp\""),
       "Missing soapenv:timestamp wsu:Id attribute"},
      {Replace(honest, "wsu:Id=\"body\"", "Id=\"body\""), "Missing soapenv:Body wsu:Id attribute"},
   };
   for (const auto& c : cases) {
      // One entry is the whole log, so the search ends at the first part that is missing or
      // doubled and never comes to the signature that the change also broke.
      EXPECT_EQ(Call(c.request).log,
                std::vector<std::string>{"16 Failed to find and verify security token: Invalid argument : " +
                                         c.message});
   }
   // A request without an assertion is no error: it is logged as having no token. An empty text is
   // turned away even before that, with one entry.
   EXPECT_EQ(Call(GetRequest("")).log,
             (std::vector<std::string>{"32 FindSamlToken: No assertion in request.",
                                       "32 No security token found in request message"}));
   EXPECT_EQ(Call("").log, std::vector<std::string>{"32 FindSamlToken: request message is NULL or empty"});
}

TEST(RequestSigner, WritesNothingForAnIncompleteEnvelope) {
   struct {
      const char* envelope;
      const char* missing;
   } const cases[] = {
      {"<a/>", "Envelope element"},
      {"<Envelope/>", "Header element"},
      {"<Envelope><Header/></Envelope>", "Body element"},
      {"<Envelope><Header/><Body/></Envelope>", "Security element"},
      {"<Envelope><Header><Security/></Header><Body/></Envelope>", "Timestamp element"},
      {"<Envelope><Header><Security><Timestamp/></Security></Header><Body/></Envelope>", "Assertion element"},
      {"<Envelope><Header><Security><Timestamp/><Assertion/></Security></Header><Body/></Envelope>",
       "Assertion ID attribute"},
   };
   // One signer serves all cases, so a failed attempt must leave nothing behind that disturbs the
   // next.
   Ref<RequestSigner> signer(new RequestSigner);
   for (const auto& c : cases) {
      Ref<Lumarin::Reader> reader;
      Lumarin::CreateStringReader(c.envelope, reader);
      Ref<Lumarin::StringWriter> writer;
      Lumarin::CreateStringWriter(writer);
      try {
         signer->SignRequest(reader, GetHolder().GetKey(), writer);
         // Reached only when SignRequest returns instead of throwing.
         ADD_FAILURE() << c.envelope;
      } catch (const Lumarin::InvalidArgumentException& e) {
         EXPECT_EQ(std::string(e.what()), std::string("Invalid argument : Missing ") + c.missing);
      }
      // Nothing may be written before the envelope is known to be complete, or a caller would be
      // left with half a request.
      EXPECT_EQ(writer->ToString(), "");
   }
}

TEST(StsCertificates, AreCopiedInAndOut) {
   // `found` starts out filled to show that GetStsCertificates replaces the list and doesn't add
   // to it.
   Lumarin::RefList<const Lumarin::Crypto::Certificate> one = {GetIssuer().GetCertificate()}, found = one;
   // Expects that no earlier test in this process has left certificates behind.
   GetStsCertificates(found);
   EXPECT_TRUE(found.empty());
   SetStsCertificates(one);
   GetStsCertificates(found);
   EXPECT_EQ(found, one);
   // Empties the shared list for the tests that follow. `found` must keep its entry all the same,
   // because it is a copy.
   SetStsCertificates({});
   EXPECT_EQ(found, one);
   GetStsCertificates(found);
   EXPECT_TRUE(found.empty());
}

}  // namespace
}  // namespace Tavor
