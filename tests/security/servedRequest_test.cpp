#include <quillet/saml_token.h>

#include <gmock/gmock.h>

#include <account.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/soapAdapter.h>
#include <tavor/soapSerialize.h>
#include "support/rawClient.h"
#include "support/signedRequest.h"

namespace Test {
namespace {

using Lumarin::Ref;
using testing::HasSubstr;
using TestSupport::Identity;

std::string GetSubject(const Quillet::SamlToken& token) {
   Ref<Lumarin::Reader> text;
   Lumarin::CreateStringReader(token.GetXml(), text);
   Ref<Lumarin::Xml::XMLParser> parser;
   Lumarin::Xml::CreateXMLParser(nullptr, parser);
   Ref<Lumarin::Xml::Node> document;
   parser->Parse(text, document);
   Lumarin::Xml::Node* name = GetFirstChildElement(document)->FindChild("Subject")->FindChild("NameID");
   return Lumarin::NarrowToType<Lumarin::Xml::TextNode>(name->GetFirstChild())->GetText();
}

class ServedAccount : public virtual Account, public Tavor::ManagedObjectImpl {
public:
   ServedAccount() : ManagedObjectImpl("a") {}

   std::string Greet(const std::string& greeting) override {
      Lumarin::RefList<const Lumarin::Crypto::Certificate> trusted;
      Tavor::GetStsCertificates(trusted);
      boost::shared_ptr<const Quillet::SamlToken> token;
      bool isKnown = Tavor::GetCurrentActivation()->FindSamlToken(trusted, token);
      return greeting + " " + (isKnown ? GetSubject(*token) : "nobody");
   }
};

// All the way: a client's context becomes a signed header, and the served method learns who called.
TEST(ServedRequest, ReachesTheMethodWithItsCaller) {
   Ref<Tavor::AdapterServer> server;
   Tavor::CreateDefaultAdapterServer(server);
   Ref<ServedAccount> account(new ServedAccount);
   server->RegisterManagedObject(account);
   Ref<Lumarin::System::ServerSocket> socket;
   Lumarin::System::CreateServerSocket("127.0.0.1", 0, socket);
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
   Ref<Tavor::SoapAdapter> adapter;
   Tavor::CreateSoapAdapter(logger, server, socket, "/soap", adapter);
   Tavor::Version* version = Tavor::FindVersionByQadelName("test.account.version1");
   adapter->AddVersion(version, Tavor::SoapAdapter::DEFAULT_VERSION_URI, logger);
   adapter->Start();

   const Identity service("token service"), holder("holder");
   Tavor::SetStsCertificates({service.GetCertificate()});
   const Ref<Tavor::RequestContext> context = TestSupport::MakeSigningContext(service, holder);

   Ref<Lumarin::StringWriter> writer;
   Lumarin::CreateStringWriter(writer);
   Lumarin::RefVector<Tavor::Any> arguments = {new Tavor::Primitive<std::string>("Good morning")};
   Tavor::SerializeSoapRequest(writer, "test", logger, true, version, account->_GetRef(),
                               Tavor::GetMoType<Account>()->GetMethod("greet"), arguments, context, "");
   const std::string request = TestSupport::SignRequest(writer->ToString(), holder);

   auto call = [&](const std::string& body) {
      RawClient client(socket->GetPort());
      client.Send("POST /soap HTTP/1.1\r\nHost: test\r\nSOAPAction: \"urn:account/1.0\"\r\nContent-Length: " +
                  std::to_string(body.size()) + "\r\n\r\n" + body);
      return client.Receive().body;
   };
   EXPECT_THAT(call(request), HasSubstr(">Good morning admin<"));
   EXPECT_THAT(call(TestSupport::Replace(request, "morning", "evening")), HasSubstr(">Good evening nobody<"));
   const std::string withKeyName =
      TestSupport::Replace(request, "<ds:X509Data>", "<ds:KeyName>root</ds:KeyName><ds:X509Data>");
   EXPECT_THAT(call(withKeyName), HasSubstr(">Good morning admin<"));

   adapter->Stop();
   server->UnregisterManagedObject(account);
   Tavor::SetStsCertificates({});
}

}  // namespace
}  // namespace Test
