#include <tavor/httpUtil.h>

#include "pageTexts.h"

namespace HttpUtil {
namespace {

const char MobLogoutPage[] =
   "<html>\n"
   "<head><title>Please close your browser's windows</title></head>\n"
   "<body>\n"
   " <h2>\n"
   "  Please close your browser's windows to complete the logout process.\n"
   " </h2>\n"
   " <br/>\n"
   " This may be necessary to prevent your browser from keeping login data in memory.\n"
   "</body>\n"
   "</html>\n";

}  // namespace

void GenerateLogoutConfirmationPage(Lumarin::Service::Logger* logger, Lumarin::Http::Request* request,
                                    Lumarin::Http::Response* response, bool isGet) {
   const std::string page = std::string(Tavor::MobDocType) + MobLogoutPage;
   response->SetContentType(Tavor::MobPlainContentType, "");
   if (isGet)
      response->Write(page.data(), static_cast<int>(page.size()));
   else
      response->SetContentLength(page.size());
   response->Finish();
   LUMARIN_LOG(logger, Lumarin::Service::Logger::Trace, "Sent OK response for %1 %2", isGet ? "GET" : "HEAD",
               request->GetUri());
}

}  // namespace HttpUtil
