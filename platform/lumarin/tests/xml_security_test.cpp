/*
 * Signs small documents, alters the written text and checks which alterations make verification
 * fail. Sign and Verify exchange nothing but strings, so each round trip goes through the writer
 * and the parser as well as the signature code. Two resolvers play the part of the application
 * that decides whose keys count. The last test turns to loading certificates and private keys, and
 * to the OpenSSL error queue afterwards.
 */
#include <lumarin/xml_security.h>

#include <gmock/gmock.h>
#include <openssl/err.h>

#include "support/signing.h"

namespace Lumarin {
namespace Xml {
namespace Security {
namespace {

using TestSupport::Identity;
using TestSupport::Replace;

const char C14N[] = "http://www.w3.org/2001/10/xml-exc-c14n#";
const char RSA_SHA256[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha256";
const char SHA1_DIGEST[] = "http://www.w3.org/2000/09/xmldsig#sha1";
const char SHA256_DIGEST[] = "http://www.w3.org/2001/04/xmlenc#sha256";

// The Id's prefix is declared above the element, a prefix in the text is not used by any name, and a
// namespace changes on the way: what makes canonical forms differ from what stands there.
const char ORDER[] =
   "<o:order xmlns:o='urn:o' xmlns='urn:d' xmlns:unused='urn:u'"
   " xmlns:w='http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-utility-1.0.xsd'>\n"
   "<item w:Id='body' b='2' a=\"1&#10;\"><name>x &amp; <!-- no comment --> y</name><o:x/><e xmlns=''/></item>"
   "<time xml:id='time'>now</time></o:order>";

// Made at the first call and kept until the program ends, so FixedKeys may hold its address, and a
// text signed in one test step verifies in another.
const Identity& GetSigner() {
   static const Identity signer("signer");
   return signer;
}

// Offers the same keys whatever the KeyInfo says. It keeps pointers only, so the identities must
// outlive it.
class FixedKeys : public KeyInfoResolver, public ObjectImpl {
public:
   explicit FixedKeys(std::vector<const Identity*> identities) : _identities(identities) {}

   // Appends an empty Ref for each identity and lets GetPublicKey fill it in place, in the order
   // given. With no identities the list stays as it came.
   void ResolveKeys(const KeyInfo* keyInfo, std::list<Ref<const Crypto::PublicKey>>& keys) const override {
      hasDirectKey = keyInfo ? keyInfo->HasDirectKey() : -1;
      for (const Identity* identity : _identities) {
         keys.emplace_back();
         identity->GetCertificate()->GetPublicKey(keys.back());
      }
   }

   // Mutable because ResolveKeys is const. It is -1 until the resolver is asked, and again if it
   // is asked without a KeyInfo.
   mutable int hasDirectKey = -1;

private:
   const std::vector<const Identity*> _identities;
};

class BrokenResolver : public KeyInfoResolver, public ObjectImpl {
public:
   void ResolveKeys(const KeyInfo*, std::list<Ref<const Crypto::PublicKey>>&) const override {
      throw InvalidArgumentException("broken");
   }
};

Ref<Document> Parse(const std::string& text) {
   Ref<Reader> reader;
   CreateStringReader(text, reader);
   Ref<XMLParser> parser;
   CreateXMLParser(nullptr, parser);
   Ref<Node> document;
   parser->Parse(reader, document);
   return NarrowToType<Document>(document);
}

// Puts the signature in as the last child of the root, and signs only after the references, the
// element and the KeyInfo are in place. The text must declare the prefix o, which the token uses.
std::string Sign(const std::string& text, const char* digestMethod = SHA1_DIGEST) {
   Ref<Document> document = Parse(text);
   ElementNode* root = document->GetRootElement();
   Ref<Signature> signature;
   CreateBlankSignature(root, C14N, RSA_SHA256, "ds", signature);
   // Each of the two Ids has to occur exactly once in the text, otherwise signing throws.
   for (const char* uri : {"#body", "#time"}) {
      Ref<Reference> reference;
      signature->AddReference(uri, digestMethod, reference);
      reference->AddTransform(C14N);
   }
   Ref<ElementNode> element, token;
   signature->GetElement(element);
   root->AppendChild(element);
   // The KeyInfo gets a reference to a token and no key of its own, which is why a test expects
   // hasDirectKey to be 0.
   CreateElementNode("o", "SecurityTokenReference", token);
   signature->AddKeyInfoElement(token);
   signature->Sign(GetSigner().GetKey());
   return document->ToString();
}

// The signature is looked for among the children of the root, by local name. The set holds the
// URIs that must be signed; an empty set asks for no particular one.
bool Verify(const std::string& text, KeyInfoResolver* resolver, const std::set<std::string>& required) {
   Ref<Document> document = Parse(text);
   ElementNode* root = document->GetRootElement();
   Ref<Signature> signature;
   CreateSignatureFromDom(root, root->FindChild("Signature"), signature);
   return signature->Verify(resolver, required);
}

TEST(XmlSignature, VerifiesAfterWritingAndReading) {
   Ref<FixedKeys> keys = new FixedKeys({&GetSigner()});
   for (const char* digestMethod : {SHA1_DIGEST, SHA256_DIGEST}) {
      std::string text = Sign(ORDER, digestMethod);
      EXPECT_TRUE(Verify(text, keys, {"#body", "#time"}));
      EXPECT_TRUE(Verify(text, keys, {}));
      EXPECT_EQ(keys->hasDirectKey, 0);
   }
   // What does not matter in the canonical form may change on the way.
   EXPECT_TRUE(Verify(Replace(Sign(ORDER), "b=\"2\" a=\"1&#10;\"", "a='1&#xA;'  b = '2'"), keys, {}));
   // The algorithm is the one without comments, so dropping the comment leaves the digest of #body
   // as it was.
   EXPECT_TRUE(Verify(Replace(Sign(ORDER), "<!-- no comment -->", ""), keys, {}));
}

TEST(XmlSignature, RefusesEveryOtherDocument) {
   const std::string text = Sign(ORDER);
   // The 7 is the length of "</item>", so the piece cut out includes its end tag.
   std::size_t start = text.find("<item"), end = text.find("</item>") + 7;
   const std::string item = text.substr(start, end - start);
   // Some cases leave the signed element's own text alone: changing the root's xmlns alters the
   // canonical form of item, which inherits it, and a second element with the Id body makes the
   // reference ambiguous.
   struct {
      const char* attack;
      std::string text;
   } const cases[] = {
      {"changed text", Replace(text, "x &amp;", "y &amp;")},
      {"moved into another namespace", Replace(text, "xmlns=\"urn:d\"", "xmlns=\"urn:e\"")},
      {"replaced by a namesake, the original kept elsewhere",
       Replace(text, item, Replace(item, "x &amp;", "y &amp;") + "<old>" + item + "</old>")},
      {"the same Id of another kind", Replace(text, "</o:order>", "<a xml:id='body'/></o:order>")},
      {"no Id any more", Replace(text, "w:Id", "Id")},
      {"one reference taken away", Replace(text, "URI=\"#time\"", "URI=\"#body\"")},
      {"another transform",
       Replace(text, "<ds:Transform Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#",
               "<ds:Transform Algorithm=\"http://www.w3.org/TR/1999/REC-xpath-19991116")},
      {"another signature method", Replace(text, "xmldsig-more#rsa-sha256", "xmldsig-more#hmac-sha256")},
      {"a second SignedInfo", Replace(text, "<ds:SignatureValue>", "<ds:SignedInfo/><ds:SignatureValue>")},
      {"another value", Replace(text, "<ds:SignatureValue>", "<ds:SignatureValue>AAAA")},
   };
   Ref<FixedKeys> keys = new FixedKeys({&GetSigner()});
   // Without this check the refusals below could have another cause than the alteration.
   ASSERT_TRUE(Verify(text, keys, {}));
   for (const auto& c : cases)
      EXPECT_FALSE(Verify(c.text, keys, {})) << c.attack;
   // The untouched text is refused too when a required URI is not among the signed ones.
   EXPECT_FALSE(Verify(text, keys, {"#body", "#other"}));
}

// Other programs must come to the same texts.
TEST(XmlSignature, IsMadeOfTheExclusiveCanonicalForm) {
   // In the second case the inner d needs xmlns="" because c has already written urn:d, while the
   // d directly under o:a needs none, as no default namespace was written above it. In the third,
   // attributes are sorted by namespace URI and then by name, so o:c comes before u:b.
   struct {
      const char *written, *canonical;
   } const cases[] = {
      {"<a xml:id='body'/>", "<a xmlns=\"urn:d\" xml:id=\"body\"></a>"},
      {"<o:a xml:id='body'><o:b/><c><d xmlns=''/></c><o:b xmlns:o='urn:p'><o:b/></o:b><d xmlns=''/></o:a>",
       "<o:a xmlns:o=\"urn:o\" xml:id=\"body\"><o:b></o:b><c xmlns=\"urn:d\"><d xmlns=\"\"></d></c>"
       "<o:b xmlns:o=\"urn:p\"><o:b></o:b></o:b><d></d></o:a>"},
      {"<a z='1' u:b='2' o:c='3' xml:id='body' a='4'/>",
       "<a xmlns=\"urn:d\" xmlns:o=\"urn:o\" xmlns:u=\"urn:u\" a=\"4\" z=\"1\" xml:id=\"body\" o:c=\"3\""
       " u:b=\"2\"></a>"},
      {"<o:a xml:id='body' b='&lt;&amp;>\"&#9;&#10;&#13;'>&lt;&amp;>\"&#9;&#10;&#13;<![CDATA[<]]><!-- c "
       "--><?p  q?>"
       "</o:a>",
       "<o:a xmlns:o=\"urn:o\" b=\"&lt;&amp;>&quot;&#x9;&#xA;&#xD;\" "
       "xml:id=\"body\">&lt;&amp;&gt;\"\t\n&#xD;&lt;"
       "<?p q?></o:a>"},
      {"<a xml:id='body' xmlns='urn:a?b&amp;c'/>", "<a xmlns=\"urn:a?b&amp;c\" xml:id=\"body\"></a>"},
   };
   for (const auto& c : cases) {
      // The t element is there because Sign always refers to #time as well.
      const std::string text =
         Sign("<o:top xmlns:o='urn:o' xmlns='urn:d' xmlns:u='urn:u'><t xml:id='time'/>" +
              std::string(c.written) + "</o:top>");
      // The angle brackets make the digest match the whole content of an element, not a part of
      // some longer value.
      EXPECT_THAT(text, testing::HasSubstr(">" + TestSupport::GetDigest(c.canonical, "SHA1") + "<"))
         << c.written;
   }
}

TEST(XmlSignature, OnlyTheResolverKnowsWhoMaySign) {
   // Has the same name as the signer but another key, so a match by name would show.
   const Identity stranger("signer");
   const std::string text = Sign(ORDER);
   EXPECT_FALSE(Verify(text, Ref<FixedKeys>(new FixedKeys({})), {}));
   EXPECT_FALSE(Verify(text, Ref<FixedKeys>(new FixedKeys({&stranger})), {}));
   // A key that does not fit is no obstacle as long as another one in the list does.
   EXPECT_TRUE(Verify(text, Ref<FixedKeys>(new FixedKeys({&stranger, &GetSigner()})), {}));
   EXPECT_THROW(Verify(text, Ref<BrokenResolver>(new BrokenResolver), {}), InvalidArgumentException);
}

TEST(XmlSignature, SignsOnlyWhatCanBeVerified) {
   // Now #body names two elements and #time none.
   EXPECT_THROW(Sign(Replace(ORDER, "xml:id='time'", "xml:id='body'")), InvalidArgumentException);
   EXPECT_THROW(Sign(Replace(ORDER, "xml:id='time'", "")), InvalidArgumentException);
   EXPECT_THROW(Sign(ORDER, "http://www.w3.org/2001/04/xmldsig-more#md5"), InvalidArgumentException);
}

TEST(Crypto, TakesOnlyCertificatesAndRsaKeys) {
   EXPECT_EQ(GetSigner().GetCertificate()->GetDescription(), "CN=signer, serial number 1234");

   std::vector<unsigned char> der = GetSigner().GetDer();
   Ref<Crypto::Certificate> certificate;
   // One byte after the end of a good certificate is enough to have it refused.
   der.push_back(0);
   EXPECT_THROW(Crypto::CreateCertificate(der.data(), static_cast<int>(der.size()), certificate),
                InvalidArgumentException);
   EXPECT_THROW(Crypto::CreateCertificate(der.data(), 100, certificate), InvalidArgumentException);
   EXPECT_THROW(Crypto::CreateCertificate(nullptr, 0, certificate), InvalidArgumentException);

   std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> curve(EVP_EC_gen("P-256"), EVP_PKEY_free);
   std::string rsa = GetSigner().GetKeyPem();
   // The keys that are well-formed PEM are refused as well: one is for an elliptic curve, the
   // other is encrypted.
   for (const std::string& pem :
        {std::string(), std::string("key"), rsa.substr(0, rsa.size() / 2), TestSupport::ToPem(curve.get()),
         TestSupport::ToPem(GetSigner().GetOpenSslKey(), "password")}) {
      Ref<Crypto::PrivateKey> key;
      EXPECT_THROW(Crypto::CreatePrivateKey(pem, key), InvalidArgumentException) << pem;
      EXPECT_FALSE(key);
   }
   EXPECT_EQ(ERR_peek_error(), 0u);  // the host's own use of OpenSSL sees nothing of all this
}

}  // namespace
}  // namespace Security
}  // namespace Xml
}  // namespace Lumarin
