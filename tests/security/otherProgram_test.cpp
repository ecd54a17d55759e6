/*
 * Compares our XML signatures with those of the program xmlsec1 in both directions: it must verify
 * what SignRequest makes, and WsSecurityHelper must accept what it signs. Each test has a folder
 * for the key, the request and the log. Run writes the request there and turns the exit status
 * into true or false, and the log explains a failure.
 */
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include <gtest/gtest.h>

#include "support/signedRequest.h"

namespace Tavor {
namespace {

using TestSupport::GetAssertion;
using TestSupport::GetRequest;
using TestSupport::Identity;
using TestSupport::Replace;

// Signed requests against xmlsec1, an independent program that knows XML signatures.
class OtherProgram : public testing::Test {
protected:
   void SetUp() override {
      // Leaves before the folder exists. TearDown still runs, and remove_all doesn't mind a
      // missing folder.
      if (std::system("xmlsec1 --version > /dev/null 2>&1") != 0)
         GTEST_SKIP() << "xmlsec1 is missing; install the package xmlsec1";
      std::filesystem::create_directory(_folder);
      Write(_folder + "/key.pem", _holder.GetKeyPem());
   }

   void TearDown() override { std::filesystem::remove_all(_folder); }

   // Runs it on the text; true on success.
   bool Run(const std::string& options, const std::string& text) const {
      Write(_folder + "/request.xml", text);
      std::string utility =
         "http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-utility-1.0.xsd";
      // Without a DTD, XML has no ids, so the program must be told which attributes "#body" and
      // the timestamp's reference lead to. The path picks the request's own signature, as the
      // assertion has one too, a level deeper.
      std::string command = "xmlsec1 " + options + " --privkey-pem " + _folder + "/key.pem" +
                            " --id-attr:Id http://schemas.xmlsoap.org/soap/envelope/:Body" +
                            " --id-attr:Id " + utility + ":Timestamp --node-xpath " +
                            "\"/*/*[local-name()='Header']/*/*[local-name()='Signature']\" " + _folder +
                            "/request.xml > " + _folder + "/log 2>&1";
      return std::system(command.c_str()) == 0;
   }

   static void Write(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
   static std::string Read(const std::string& path) {
      std::ostringstream text;
      text << std::ifstream(path).rdbuf();
      return text.str();
   }

   // _holder must stay above _request, which is built from it.
   const Identity _holder{"holder"};
   const std::string _request = GetRequest(TestSupport::SignAssertion(GetAssertion(_holder), _holder));
   // The process number keeps test programs that run at the same time out of each other's folder.
   const std::string _folder = testing::TempDir() + "xmlsec1-" + std::to_string(getpid());
};

TEST_F(OtherProgram, AcceptsWhatWeSign) {
   std::string request = TestSupport::SignRequest(_request, _holder);
   EXPECT_TRUE(Run("--verify", request)) << Read(_folder + "/log") << request;
   EXPECT_FALSE(Run("--verify", Replace(request, ">10<", ">11<")));
}

TEST_F(OtherProgram, SignsWhatWeAccept) {
   // Ours serves as the form that it fills in anew.
   std::string form = Replace(TestSupport::SignRequest(_request, _holder), ">10<", ">11<");
   EXPECT_TRUE(Run("--sign --output " + _folder + "/signed.xml", form)) << Read(_folder + "/log");
   std::string request = Read(_folder + "/signed.xml");
   EXPECT_TRUE(WsSecurityHelper(nullptr, request, 0).VerifyRequestSignature()) << request;
   EXPECT_FALSE(WsSecurityHelper(nullptr, form, 0).VerifyRequestSignature());
}

}  // namespace
}  // namespace Tavor
