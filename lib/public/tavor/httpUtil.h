#pragma once

// A page for every HTTP service that people log in to with a browser.

#include <lumarin/http_server.h>
#include <lumarin/log.h>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC HttpUtil {

// Answers with the page that follows a log-out: it asks to close the browser's windows, since a browser keeps
// name and password until then. `isGet` is false for a HEAD request, which gets only the length.
void GenerateLogoutConfirmationPage(Lumarin::Service::Logger* logger, Lumarin::Http::Request* request,
                                    Lumarin::Http::Response* response, bool isGet);

}  // namespace HttpUtil
