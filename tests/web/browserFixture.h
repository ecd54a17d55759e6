/*
 * Drives the served browser as one visitor and cuts what a test compares out of the returned HTML.
 * The config object is shared with the served home object, so a test can change it after setup and
 * see the change on the next page. Forms are read by the same markers that frame a method's result
 * or a field's text, so the markup and these helpers have to change together.
 */
#pragma once

#include <gmock/gmock.h>
#include <boost/algorithm/string/replace.hpp>

#include "servedCabinet.h"
#include "visitor.h"

namespace Cabinet {

typedef Lumarin::RefVector<Any> Arguments;

const char TAIL[] = "  </body></html>";
const char SWITCH[] = "/browse/?moid=switch-1";

inline std::string Row(const std::string& name, const std::string& type, const std::string& value) {
   return "<tr><td class=\"c2\">" + name + "</td><td class=\"c1\">" + type + "</td><td>" + value +
          "</td></tr>";
}

inline std::string Unescape(std::string html) {
   // The ampersand comes last: "&amp;lt;" has to end as "&lt;", while the other order would turn
   // it into "<".
   for (const auto& [entity, text] :
        {std::pair("&lt;", "<"), {"&gt;", ">"}, {"&quot;", "\""}, {"&amp;", "&"}})
      boost::algorithm::replace_all(html, entity, text);
   return html;
}

// A person who looks at the pages of "switch-1", and calls its methods.
class BrowserTest : public testing::Test, public ServedCabinet {
protected:
   BrowserTest() { home->values["config"] = _config; }

   // SWITCH already has its question mark, so a query has to begin with "&".
   std::string Show(const std::string& query = "") {
      const WireResponse response = _person.Get(SWITCH + query);
      EXPECT_EQ(response.status, 200) << query;
      EXPECT_THAT(response.body, testing::EndsWith(TAIL)) << query;
      return response.body;
   }

   std::string GetResult(const std::string& method, const std::map<std::string, std::string>& fields = {}) {
      const std::string page = _person.Call(method, fields).body;
      EXPECT_THAT(page, testing::EndsWith(TAIL));
      return Between(page, "Method Invocation Result: ", TAIL);
   }

   // What stands in the fields of a method's form at first.
   std::map<std::string, std::string> GetSamples(const std::string& method) {
      const std::string form = Show("&method=" + method);
      Lumarin::RefVector<Tavor::DataField> parameters;
      Tavor::GetMoType<Switch>()->GetMethod(method)->GetParameters(parameters);
      std::map<std::string, std::string> fields;
      for (Tavor::DataField* parameter : parameters)
         fields[parameter->GetName()] =
            Unescape(Between(form, "rows=\"5\" name=\"" + parameter->GetName() + "\">", "<"));
      return fields;
   }

   void Configure(const std::string& key, const std::string& value) {
      Ref<Lumarin::Service::Config::View> settings;
      // The setting is there just while InitBrowser runs, so later tests start without it.
      Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
      settings->SetString("tavor/mob/" + key, value);
      InitBrowser();
      settings->Remove("tavor/mob");
   }

   const Ref<Config> _config{new Config()};
   Visitor _person{browserSocket};
};

}  // namespace Cabinet
