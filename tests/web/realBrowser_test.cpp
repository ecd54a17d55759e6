// The pages in a real browser: what a person sees and clicks.

#include <set>

#include <gmock/gmock.h>

#include <lumarin/string_util.h>
#include "servedCabinet.h"
#include "support/builtProgram.h"
#include "webDriver.h"

namespace Cabinet {
namespace {

using testing::HasSubstr;

// Matches the whole text. It stands between single quotes in the XPath, so it must not hold one
// itself.
std::string Link(const std::string& text) {
   return "//a[text()='" + text + "']";
}

// The value in a row.
std::string Cell(const std::string& name) {
   // Takes the second cell after the name and skips the one between. `name` must hold no single
   // quote here either.
   return "//td[@class='c2' and text()='" + name + "']/following-sibling::td[2]";
}

// Opens all that can be reached from an address, the forms too. `look` sees each page, which must be
// complete.
template<class Look>
std::size_t Crawl(WebDriver& browser, const std::string& start, const Look& look) {
   // An address counts as seen when it is found, not when it is opened, so a page that is linked
   // from several places, or links to itself, goes on the stack once and the loop ends.
   std::set<std::string> seen = {start};
   for (std::vector<std::string> open = {start}; !open.empty();) {
      const std::string address = open.back();
      SCOPED_TRACE(address);
      open.pop_back();
      browser.Open(address);
      // WebDriver does not tell the HTTP status, so the page's own navigation entry is asked. Json
      // keeps numbers as text, hence the string.
      EXPECT_EQ(browser.Run("return performance.getEntriesByType('navigation')[0].responseStatus").data(),
                "200");
      EXPECT_NE(browser.GetText("//span[@class='object']"), "");
      // Has to come before the script below, which replaces `window.open` and runs the form links
      // inside the page.
      look();
      // The links to forms are scripts, which say their addresses to `window.open`.
      const WebDriver::Json links = browser.Run(R"(
         const found = [];
         window.open = address => found.push(location.origin + address);
         for (const link of document.links) {
            if (link.href.startsWith('http'))
               found.push(link.href);
            else if (link.href.includes('openMethod'))
               eval(decodeURIComponent(link.href.substring('javascript:'.length)));
         }
         return found;)");
      for (const auto& [index, link] : links)
         if (seen.insert(link.data()).second)
            open.push_back(link.data());
   }
   return seen.size();
}

TEST(RealBrowser, APersonsWayThroughTheSample) {
   Announcer host(BuiltProgram("inventory", {"0"}));
   const std::string address = Lumarin::StringUtil::Trim(host.WaitFor("Browser:"));
   WebDriver browser;
   browser.Open(address);
   // Notes the first window's handle before a click opens another, so that the new one is sure to
   // become number 1.
   browser.SwitchTo(0);

   browser.Click(Link("AddDevice"));
   browser.SwitchTo(1);
   browser.Type("//textarea",
                "<spec>\n<name>switch-7</name>\n<ports><number>1</number><cable>blue</cable></ports></spec>");
   browser.Click(Link("Invoke Method"));
   EXPECT_EQ(browser.GetText(Cell("val")), "device-1 (switch-7)");
   // The same form again: the name switch-7 is taken now, and the fault shows the device that has
   // it.
   browser.Click(Link("Invoke Method"));
   EXPECT_EQ(browser.GetText(Cell("device")), "device-1 (switch-7)");
   EXPECT_THAT(browser.GetText("//body"), HasSubstr("Method Invocation Result: NameTaken"));

   browser.SwitchTo(0);
   EXPECT_EQ(Crawl(browser, address, [] {}), 7u) << "list, device, spec, ports and three forms";
   browser.Open(address);
   for (const char* link : {"device-1", "spec", "ports"})
      browser.Click(Link(link));
   EXPECT_EQ(browser.GetText(Cell("cable")), "\"blue\"");
   browser.Click("//span[contains(text(), 'Logout')]");
   EXPECT_THAT(browser.GetText("//h2"), HasSubstr("Please close your browser's windows"));
}

TEST(RealBrowser, HostileNamesAreShownLetterByLetter) {
   // Holds what could end a script string, an attribute, a textarea or a tag, and parts that would
   // change if decoded once too often: %41 would turn into A, and &amp; into a bare ampersand.
   const std::string name =
      "'\");alert(1)//<script>window.hit=1</script></textarea><img src=x onerror=hit=1>%41&amp;+\\ä€";
   ServedCabinet cabinet;
   cabinet.home->values["peers"] = Tavor::NewDataArray(cabinet.AddFilledWith(name)->_GetRef());
   const std::string host = "http://127.0.0.1:" + std::to_string(cabinet.browserSocket->GetPort());
   const std::string address = host + "/browse/?moid=" + Lumarin::Http::URLEncode(name);
   WebDriver browser;
   const auto expectNoHarm = [&] {
      EXPECT_THAT(browser.GetText("//body"), HasSubstr("Object ID: " + name));
      // join() writes an undefined value as nothing, so ",1,0" means that `window.hit` was never
      // set and that the page has one script and no image.
      EXPECT_EQ(
         browser.Run("return [window.hit, document.scripts.length, document.images.length].join()").data(),
         ",1,0");
   };
   EXPECT_EQ(Crawl(browser, address, expectNoHarm), 11u) << "switch, config, label, notes and seven forms";

   browser.Open(host + "/browse");
   browser.SwitchTo(0);
   EXPECT_EQ(browser.GetText(Cell("peers")), name + " (" + name + ")");
   // Found by its cell, because the name has a single quote, which Link cannot take.
   browser.Click(Cell("peers") + "//a");
   browser.Click(Link("config"));
   EXPECT_EQ(browser.GetText(Cell("alpha")), '"' + name + '"');
   browser.Back();
   EXPECT_EQ(browser.GetText(Cell("tags")), '"' + name + '"');

   // Its form has a field called "submit".
   browser.Click(Link("Rename"));
   browser.SwitchTo(1);
   // The name goes in escaped and the result shows it plain: the form undoes one level of
   // escaping, and the switch's `run` hands its first argument back.
   browser.Type("//input[@name='name']", Lumarin::Http::HTMLEscape(name));
   browser.Click(Link("Invoke Method"));
   EXPECT_EQ(browser.GetText(Cell("val")), '"' + name + '"');
   expectNoHarm();
}

}  // namespace
}  // namespace Cabinet
