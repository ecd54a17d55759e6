/*
 * Tests the making of tokens from outside, mostly by the message of the exception that refuses an
 * assertion. The tests build an assertion, sign it as some identity and edit the text. An edit
 * before signing leaves the signature good and so reaches the rules about content, while an edit
 * after signing shows what the signature itself protects. Read puts the text into a surrounding
 * message and parses it, and GetRefusal turns the outcome into a string that tables of cases can
 * hold. The root, the issuer and the holder are made on first use and shared between the tests.
 */
#include <quillet/saml_token.h>

#include <algorithm>

#include <gtest/gtest.h>

#include "support/signing.h"

namespace Quillet {
namespace {

using Lumarin::Ref;
using TestSupport::GetAssertion;
using TestSupport::GetTime;
using TestSupport::Identity;
using TestSupport::Replace;
using TestSupport::SignAssertion;

typedef std::list<Ref<const Lumarin::Crypto::Certificate>> Certificates;

// In seconds, and used for each Read. The times in the tests below are set around this limit.
const int TOLERANCE = 60;
// Whole messages are compared, so this text and the next must equal those in saml_token.cpp to the
// letter.
const char UNTRUSTED[] = "The SAML assertion is not signed by a trusted certificate that is valid now";
const char NOT_COVERED[] = "The signature of the SAML assertion must cover the whole assertion, with SHA-256";

const Identity& GetRoot() {
   static const Identity root("root");
   return root;
}

const Identity& GetIssuer() {
   // GetRoot runs while the issuer is being made, so the root exists before the issuer and is
   // destroyed after it.
   static const Identity issuer("issuer", &GetRoot());
   return issuer;
}

// Is put into the assertions, but never signs one here and is never on a list of trusted
// certificates.
const Identity& GetHolder() {
   static const Identity holder("holder");
   return holder;
}

// Takes the assertion out of a message around it, as a server does.
boost::shared_ptr<const SamlToken> Read(const std::string& text, const Certificates& trusted) {
   Ref<Lumarin::Reader> reader;
   // The message declares a default namespace and a prefix that the assertion does not use, and
   // has a line break before it. None of this may find its way into the token or upset the digest.
   Lumarin::CreateStringReader("<a xmlns:unused='urn:u' xmlns='urn:d'>\n" + text + "</a>", reader);
   Ref<Lumarin::Xml::XMLParserPool> pool;
   Lumarin::Xml::CreateXMLParserPool(pool);
   Ref<Lumarin::Xml::XMLParser> parser;
   pool->GetParser(parser);
   Ref<Lumarin::Xml::Node> document;
   parser->Parse(reader, document);
   Lumarin::Xml::ElementNode* message = GetFirstChildElement(document);
   // The parsed document belongs to this function, so what a test asks of the token later must
   // come from the token's own copy.
   return CreateSamlTokenFromDom(GetFirstChildElement(message), trusted, TOLERANCE);
}

// The count must not be negative, as the loop ends only when it meets 0.
std::string Repeat(const std::string& text, int count) {
   std::string repeated;
   while (count--)
      repeated += text;
   return repeated;
}

// Why the assertion is refused; an empty text when it is not.
std::string GetRefusal(const std::string& text, const Certificates& trusted) {
   // Only a Lumarin::Exception counts as a refusal. Anything else that is thrown passes through
   // and fails the test.
   try {
      Read(text, trusted);
      return "";
   } catch (const Lumarin::Exception& e) {
      return e.what();
   }
}

TEST(SamlToken, GivesATextThatStandsAloneAndVerifiesAgain) {
   std::string assertion = GetAssertion(GetHolder());
   std::string text = SignAssertion(assertion, GetIssuer());
   Certificates trusted = {GetIssuer().GetCertificate()};
   boost::shared_ptr<const SamlToken> token = Read(text, trusted);
   // The token equals the signed text byte for byte, so nothing of the surrounding message has
   // come along.
   EXPECT_EQ(token->GetXml(), text);
   EXPECT_EQ(token->GetConfirmationType(), 1);

   // The method is changed before signing, so the signature is good and only the type of
   // confirmation differs.
   std::string bearer = Replace(assertion, "cm:holder-of-key", "cm:bearer");
   EXPECT_EQ(Read(SignAssertion(bearer, GetIssuer()), trusted)->GetConfirmationType(), 0);
}

// The signer may declare prefixes that nothing uses, for the assertion and for the signature's own part. Both
// declarations stand at the top here.
TEST(SamlToken, IsHandedOnWithAllThatWasSigned) {
   const Certificates trusted = {GetIssuer().GetCertificate()};
   const std::string xs = " xmlns:xs=\"http://www.w3.org/2001/XMLSchema\"";
   // The end of the tag at which a prefix list for the signature's own part can be inserted.
   const std::string method = "#\"></ds:CanonicalizationMethod>";
   const std::string list =
      "<ec:InclusiveNamespaces xmlns:ec=\"http://www.w3.org/2001/10/xml-exc-c14n#\""
      " PrefixList=\"xs\"></ec:InclusiveNamespaces>";
   const std::string assertion = GetAssertion(GetHolder());
   for (bool isOfAssertion : {false, true})
      for (bool isOfSignature : {false, true}) {
         // Without a prefix list the exclusive canonical form leaves out a declaration that
         // nothing uses. The digest is therefore taken of an assertion without xs, and the list is
         // removed from the info to match.
         std::string info =
            TestSupport::GetSignedInfo(isOfAssertion ? assertion : Replace(assertion, xs, ""));
         if (!isOfAssertion)
            info = Replace(info, list, "");
         // With the list in CanonicalizationMethod, the canonical SignedInfo carries xs in its
         // start tag. The declaration is written there for signing and taken out again below,
         // because in the finished text SignedInfo inherits it from the assertion.
         if (isOfSignature) {
            info = Replace(info, method, "#\">" + list + "</ds:CanonicalizationMethod>");
            info = Replace(info, "><ds:CanonicalizationMethod", xs + "><ds:CanonicalizationMethod");
         }
         std::string text = TestSupport::AddSignature(assertion, info, GetIssuer());
         if (isOfSignature)
            text = Replace(text, "<ds:SignedInfo" + xs, "<ds:SignedInfo");
         // Each round reads the text that the round before gave, as when services pass a token on.
         // A declaration lost on the way would make the next round fail. In the check after the
         // loop, a missing declaration gives npos, which is greater than any position and so
         // counts as not standing at the top.
         for (int hop = 0; hop < 3; ++hop) {
            ASSERT_EQ(GetRefusal(text, trusted), "") << isOfAssertion << isOfSignature << hop;
            text = Read(text, trusted)->GetXml();
         }
         // What is declared only for the signature's own part is not signed for the assertion.
         EXPECT_EQ(text.find(xs) < text.find("<ds:SignedInfo"), isOfAssertion);
      }
}

// What is in no namespace stays so, also where the signer lists the default one without having any.
TEST(SamlToken, IsHandedOnBelowADefaultNamespace) {
   const Certificates trusted = {GetIssuer().GetCertificate()};
   // The role element has no prefix, so a default namespace declared further out would take it in.
   const std::string assertion = Replace(GetAssertion(GetHolder()), ">users<", "><role>users</role><");
   const std::string info = TestSupport::GetSignedInfo(assertion);
   const std::string method = "#\"></ds:CanonicalizationMethod>";
   const std::string list =
      "<ec:InclusiveNamespaces xmlns:ec=\"http://www.w3.org/2001/10/xml-exc-c14n#\""
      " PrefixList=\"#default\"></ec:InclusiveNamespaces>";
   // The default namespace is listed nowhere, then for the assertion, then for the signature's own
   // part.
   for (const std::string& signedInfo :
        {info, Replace(info, "\"xs\"", "\"xs #default\""),
         Replace(info, method, "#\">" + list + "</ds:CanonicalizationMethod>")}) {
      const std::string text = TestSupport::AddSignature(assertion, signedInfo, GetIssuer());
      // Read wraps the text in a message with the default namespace "urn:d". The empty declaration
      // keeps role out of it, and since it has no effect on the canonical form, it can be added
      // after signing.
      const std::string alone = Replace(text, "<saml:Assertion", "<saml:Assertion xmlns=\"\"");
      // The inner Read gives the token's text, and GetRefusal puts that below "urn:d" once more.
      // It passes only if the token itself keeps role out of the default namespace.
      EXPECT_EQ(GetRefusal(Read(alone, trusted)->GetXml(), trusted), "") << signedInfo;
   }
}

TEST(SamlToken, TrustsWhomTheListVouchesForNow) {
   const int day = 24 * 3600;
   // Valid from two days ago until one day ago.
   const Identity oldRoot("old root", nullptr, -2 * day, -day);
   const Identity issuerOfOldRoot("issuer of old root", &oldRoot);
   // Shares only the name with GetRoot(), so trusting it must not help an issuer that the real
   // root vouches for.
   const Identity namesake("root");
   struct {
      const char* trusted;
      std::vector<const Identity*> list;
      const Identity& signer;
      std::string refusal;
   } const cases[] = {
      {"the signer's root", {&GetRoot()}, GetIssuer(), ""},
      {"the signer, but not its root", {&namesake, &GetIssuer()}, GetIssuer(), ""},
      {"nobody", {}, GetIssuer(), UNTRUSTED},
      {"a namesake of the root", {&namesake}, GetIssuer(), UNTRUSTED},
      {"a root that ended yesterday", {&oldRoot}, issuerOfOldRoot, UNTRUSTED},
      {"a signer that ended yesterday", {&oldRoot}, oldRoot, UNTRUSTED},
   };
   for (const auto& c : cases) {
      Certificates trusted;
      for (const Identity* identity : c.list)
         trusted.push_back(identity->GetCertificate());
      // The signature names its certificate, so the signer need not be on the list if its root is.
      std::string text = SignAssertion(GetAssertion(GetHolder()), c.signer);
      EXPECT_EQ(GetRefusal(text, trusted), c.refusal) << c.trusted;

      // A signature that does not name its certificate must come from one that is on the list itself.
      std::size_t keyInfo = text.rfind("<ds:KeyInfo>", text.find("</ds:Signature>"));
      // The search goes backwards from the end of the signature, since the assertion may hold
      // another KeyInfo for its holder. KeyInfo is the last part of the signature and is not
      // signed, so cutting it out leaves the signature good.
      text.erase(keyInfo, text.find("</ds:Signature>") - keyInfo);
      // Addresses are compared, so a namesake does not count. In the first case the list holds
      // only the root: the named signer is accepted, but unnamed it is refused, because the root's
      // key did not make the signature.
      bool isListed = std::count(c.list.begin(), c.list.end(), &c.signer) != 0;
      EXPECT_EQ(GetRefusal(text, trusted), isListed ? c.refusal : UNTRUSTED) << c.trusted << ", unnamed";
   }
}

TEST(SamlToken, AcceptsOnlyWholeAssertionsThatAreValidNow) {
   // With a tolerance of 60, an end 60 seconds ago is just too old and one 30 seconds ago still
   // passes. A start in 30 seconds passes and one in 90 does not. The distance of 30 leaves time
   // for a slow run.
   const std::string past = GetTime(-TOLERANCE), recent = GetTime(-TOLERANCE + 30);
   const std::string soon = GetTime(TOLERANCE - 30), later = GetTime(TOLERANCE + 30);
   // To change a time, the replacement writes a new attribute and gives the old value to one that
   // nobody reads, such as NotBeforeOld. "Data NotOnOrAfter" hits the confirmation data, and the
   // pattern that begins with a quote hits Conditions.
   struct {
      std::string from, to;  // in the assertion, or else in what is signed of it; before it is signed
      std::string refusal;
   } const cases[] = {
      {"Version=\"2.0\"", "Version=\"1.1\"", "The security token is no SAML 2.0 assertion"},
      {"NotBefore=\"", "NotBefore=\"" + later + "\" NotBeforeOld=\"",
       "The SAML assertion is not valid before " + later},
      {"NotBefore=\"", "NotBefore=\"" + soon + "\" NotBeforeOld=\"", ""},
      {"Data NotOnOrAfter=\"", "Data NotOnOrAfter=\"" + past + "\" Old=\"",
       "The SAML assertion was valid until " + past},
      {"Data NotOnOrAfter=\"", "Data NotOnOrAfter=\"" + recent + "\" Old=\"", ""},
      {"Data NotOnOrAfter=\"", "Data Old=\"", ""},
      {"\" NotOnOrAfter=\"", "\" Old=\"", "The SAML assertion has no end of validity"},
      {"\" NotOnOrAfter=\"", "\" NotOnOrAfter=\"" + past + "\" Old=\"",
       "The SAML assertion was valid until " + past},
      {"#enveloped-signature", "#base64", "Reference \"#_token\" must end in one canonical form"},
      {"xml-exc-c14n#\"><ec", "xml-exc-c14n#WithComments\"><ec",
       "Transform \"http://www.w3.org/2001/10/xml-exc-c14n#WithComments\" is not accepted"},
      {"2001/04/xmlenc#sha256", "2000/09/xmldsig#sha1", NOT_COVERED},
      {"URI=\"#_token\"", "URI=\"\"", NOT_COVERED},
   };
   for (const auto& c : cases) {
      std::string assertion = GetAssertion(GetHolder());
      // A pattern that the assertion lacks, such as "#enveloped-signature", is meant for
      // SignedInfo.
      bool isInAssertion = assertion.find(c.from) != std::string::npos;
      assertion = isInAssertion ? Replace(assertion, c.from, c.to) : assertion;
      // The digest is taken after the assertion was changed and the signature is made after the
      // info was changed. Both fit, so a refusal comes from the rule under test.
      std::string signedInfo = TestSupport::GetSignedInfo(assertion);
      signedInfo = isInAssertion ? signedInfo : Replace(signedInfo, c.from, c.to);
      std::string text = TestSupport::AddSignature(assertion, signedInfo, GetIssuer());
      EXPECT_EQ(GetRefusal(text, {GetIssuer().GetCertificate()}), c.refusal) << c.from << " -> " << c.to;
   }
}

TEST(SamlToken, RefusesWhatWasChangedAfterSigning) {
   const std::string assertion = GetAssertion(GetHolder());
   const std::string text = SignAssertion(assertion, GetIssuer());
   const std::string changed = "The element \"#_token\" was changed after it was signed";
   // Everything from the first Reference to the end of SignedInfo, to be repeated below.
   std::size_t referenceStart = text.find("<ds:Reference ");
   const std::string reference = text.substr(referenceStart, text.find("</ds:SignedInfo>") - referenceStart);
   const std::string name = "<saml:NameID>root</saml:NameID>";
   const std::string smuggled = "The signature of the SAML assertion holds what nobody has signed";
   // One tag with 400 prefixes of over 200 letters, about 170000 characters in all. Each prefix is
   // used by an attribute, so the canonical form has to write out every declaration. The cases
   // with it expect the usual refusals, not one about size.
   std::string manyNamespaces = "<a";
   for (int i = 0; i < 400; ++i) {
      const std::string prefix = std::string(200, 'p') + std::to_string(i);
      manyNamespaces += " xmlns:" + prefix + "='urn:p' " + prefix + ":a=''";
   }
   manyNamespaces += "/>";
   // The outer element does not use x itself, so the exclusive canonical form declares it anew in
   // each of the 100 children. A text of about 100000 characters would grow to some 10 million.
   const std::string longNamespace =
      "<a xmlns:x='urn:" + std::string(100000, 'x') + "'>" + Repeat("<x:a/>", 100) + "</a>";
   // The 15 is the length of the closing tag.
   std::size_t start = text.find("<ds:Signature ");
   std::string signature = text.substr(start, text.find("</ds:Signature>") + 15 - start);
   // The messages also pin down the order of the checks. A changed digest value spoils SignedInfo
   // and gives UNTRUSTED, while a changed ID leaves the signer good and fails at the reference.
   // Foreign parts in the signature are reported before any key is tried.
   struct {
      std::string text, refusal;
   } const cases[] = {
      {Replace(text, ">admin<", ">root<"), changed},
      // Without its namespace the subject would not be found, nor what it limits the assertion to.
      {Replace(text, "<saml:Subject>", "<saml:Subject xmlns:saml=''>"), changed},
      // The signed assertion survives, inside another one with its Id and its signature.
      {Replace(Replace(text, ">admin<", ">root<"), "</saml:Subject>", "</saml:Subject>" + text), changed},
      {Replace(text, "ID=\"_token\"", "ID=\"_other\""), NOT_COVERED},
      {Replace(text, TestSupport::GetDigest(assertion), TestSupport::GetDigest("")), UNTRUSTED},
      {Replace(text, signature, ""), "The SAML assertion must have exactly one signature"},
      {Replace(text, signature, signature + signature), "The SAML assertion must have exactly one signature"},
      {Replace(text, "</ds:SignatureValue><ds:KeyInfo><ds:X509Data><ds:X509Certificate>",
               "</ds:SignatureValue><ds:KeyInfo><ds:X509Data><ds:X509Certificate>AAAA"),
       "Invalid argument : not an X.509 certificate in DER form"},
      {Replace(text, "</ds:SignedInfo>", "</ds:SignedInfo>" + name), smuggled},
      {Replace(text, "</ds:SignatureValue>", name + "</ds:SignatureValue>"), smuggled},
      {Replace(text, "</ds:X509Certificate>", "</ds:X509Certificate>" + name), smuggled},
      {Replace(text, "</ds:Signature>", "<ds:KeyInfo/></ds:Signature>"), smuggled},
      {Replace(text, "</ds:Signature>", "<ds:Object/></ds:Signature>"), smuggled},
      {Replace(text, "<ds:SignatureValue>", "<ds:SignatureValue>!"), "SignatureValue is not in Base64"},
      {Replace(text, "</ds:SignedInfo>", Repeat("<a b=''/>", 5000) + "</ds:SignedInfo>"),
       "SignedInfo is too long"},
      {Replace(text, "PrefixList=\"", "PrefixList=\"" + Repeat("xs ", 100)), "PrefixList is too long"},
      {Replace(text, "</ds:SignedInfo>", Repeat(reference, 30) + "</ds:SignedInfo>"),
       "Too many elements are signed"},
      {Replace(text, "</ds:SignedInfo>", manyNamespaces + "</ds:SignedInfo>"), UNTRUSTED},
      {Replace(text, "</saml:Subject>", manyNamespaces + "</saml:Subject>"), changed},
      {Replace(text, "</ds:SignedInfo>", longNamespace + "</ds:SignedInfo>"),
       "Too many namespaces are declared"},
   };
   // Nothing is signed anew here. Cases that make SignedInfo too large, such as 5000 elements of 9
   // characters, expect a message about the limit and not UNTRUSTED, so the limits must take
   // effect before a key is tried.
   for (const auto& c : cases)
      EXPECT_EQ(GetRefusal(c.text, {GetIssuer().GetCertificate()}), c.refusal);
}

TEST(SamlToken, KeepsTheDefaultNamespaceThatWasSigned) {
   const std::string ns = " xmlns=\"urn:oasis:names:tc:SAML:2.0:assertion\"";
   // The default namespace is that of SAML, so Subject can lose its prefix and still be found.
   std::string assertion = Replace(GetAssertion(GetHolder()), "<saml:Assertion", "<saml:Assertion" + ns);
   assertion = Replace(Replace(assertion, "<saml:Subject>", "<Subject>"), "</saml:Subject>", "</Subject>");
   // Listing #default makes the declaration part of what is signed for the assertion, next to xs.
   const std::string signedInfo =
      Replace(TestSupport::GetSignedInfo(assertion), "PrefixList=\"", "PrefixList=\"#default ");
   const std::string text = TestSupport::AddSignature(assertion, signedInfo, GetIssuer());
   const Certificates trusted = {GetIssuer().GetCertificate()};
   EXPECT_EQ(GetRefusal(text, trusted), "");
   // Each variant tampers with the namespace of Subject after signing, two of them with a
   // declaration that has an empty prefix. Parser and digest may each be the one to refuse, so any
   // message will do.
   for (const std::string& other : {std::string(" xmlns=''"), ns + " xmlns:=''", ns + " xmlns:='urn:x'"})
      EXPECT_NE(GetRefusal(Replace(text, "<Subject>", "<Subject" + other + ">"), trusted), "") << other;
}

}  // namespace
}  // namespace Quillet
