#pragma once

// The fixed texts of the browser's pages. People's scripts read them, so they stay as they are, blanks too.
//
// Those with "%1" are formats. What they are filled with is HTML already: ids, keys, paths and values pass
// `HTMLEscape` first, or `URLEncode` in an address. Names of types and their members are the host's own.

namespace Tavor {

// Every page is the head, a body and the tail.
extern const char MobDocType[];
extern const char MobPageHead[];
inline constexpr char MobPageTail[] = "  </body></html>";
inline constexpr char MobContentType[] = "text/html; charset=utf-8";
inline constexpr char MobPlainContentType[] = "text/html";
inline constexpr char MobTableEnd[] = "</table>";
inline constexpr char MobLineBreak[] = "<br />";
inline constexpr char MobUnset[] = "Unset";
inline constexpr char MobVoid[] = "void";

// Names on the wire.
inline constexpr char MobCookieName[] = "halden_debug_session";
inline constexpr char MobRealm[] = "Halden Meridan API Browser";
inline constexpr char MobNonceField[] = "halden-session-nonce";
inline constexpr char MobMoidKey[] = "moid";
inline constexpr char MobDoPathKey[] = "doPath";
inline constexpr char MobMethodKey[] = "method";
inline constexpr char MobQadelKey[] = "qadel";
inline constexpr char MobLogoutSuffix[] = "logout";
inline constexpr char MobLogoutFinishSuffix[] = "logout/finish";

// Home address, the adapter's path, type, id. Leaves the table of properties open, as the next two do.
inline constexpr char MobObjectHeader[] =
   "    <table cellspacing=\"0\" cellpadding=\"0\" border=\"0\"\n"
   "           id=\"header-table\">\n"
   "     <tbody>\n"
   "      <tr>\n"
   "       <td class=\"header-cont\">\n"
   "        <span class=\"nav-button\" \n"
   "              onclick=\"location='%1';\">\n"
   "         Home\n"
   "        </span>\n"
   "       </td>\n"
   "       <td align=\"right\" width=\"100%\" class=\"header-cont\">\n"
   "        <span class=\"nav-button logout-button\"\n"
   "              onclick=\"location='%2/logout';\">\n"
   "         Logout\n"
   "        </span>\n"
   "       </td>\n"
   "      </tr>\n"
   "      <tr>\n"
   "       <table summary=\"Table of properties for this Managed Object\">\n"
   "        <tr class=\"title\">\n"
   "         <td colspan=\"3\">\n"
   "          <span class=\"object\">\n"
   "           Managed Object Type: <strong>%3</strong>\n"
   "          </span>\n"
   "          <br />\n"
   "          <span class=\"property\">\n"
   "           Managed Object ID: <strong>%4</strong>\n"
   "          </span>\n"
   "          <br />\n"
   "          <span class=\"property\">&nbsp;</span>\n"
   "         </td>\n"
   "        </tr>\n"
   "       </table>\n"
   "      </tr>\n"
   "     </tbody>\n"
   "    </table>\n"
   "\n"
   "    <p class=\"table-title\">Properties</p>\n"
   "    <table>\n"
   "     <tr>\n"
   "      <th>Name</th>\n"
   "      <th>Type</th>\n"
   "      <th>Value</th>\n"
   "     </tr>\n";
// The same, and %5 the path of the data object.
inline constexpr char MobDataObjectHeader[] =
   "    <span class=\"nav-button\" onclick=\"location='%1';\">Home</span>"
   "    <span class=\"nav-button logout-button\" onclick=\"location='%2/logout';\">"
   "       Logout    </span>    <table summary=\"Table of properties for this Data Object\">"
   "      <tr class=\"title\">         <td colspan=\"3\">          <span class=\"object\">"
   "Data Object Type: <strong>%3</strong></span><br/>          <span class=\"property\">"
   "Parent Managed Object ID: <strong>%4</strong></span><br/>          <span class=\"property\">"
   "Property Path: <strong>%5</strong></span>         </td>      </tr>         </table>"
   "         <p class=\"table-title\">Properties</p>         <table>                <tr>"
   "                  <th>Name</th>                  <th>Type</th>                  <th>Value</th>"
   "                </tr>";
inline constexpr char MobEmbeddedDataObjectTable[] =
   "         <table summary=\"Table of properties for this Data Object\">                <tr>"
   "                  <th>Name</th>                  <th>Type</th>                  <th>Value</th>"
   "                </tr>";

// Type, name, value.
inline constexpr char MobPropertyRow[] =
   "<tr><td class=\"c2\">%2</td><td class=\"c1\">%1</td><td>%3</td></tr>";
// The label of a link among internal names: type, name.
inline constexpr char MobDataObjectLink[] = "%1:@link %2";
// The items of an array: one value a row, or a value and its type.
inline constexpr char MobCleanTable[] = "<table class=\"clean\">";
inline constexpr char MobCleanRow[] = "<tr><td class=\"clean\">%1</td></tr>";
inline constexpr char MobCleanKeyedRow[] = "<tr><td class=\"clean\">%1</td><td class=\"clean\">%2</td></tr>";

// Links and addresses begin with the adapter's path and an id. The last argument is `MobQadelQuery` or
// nothing.
inline constexpr char MobQadelQuery[] = "&amp;qadel=1";
// %3 path, %4 text.
inline constexpr char MobPropertyLink[] = "<a href=\"%1/?moid=%2&amp;doPath=%3%5\">%4</a>";
// %3 text, %4 what follows the link.
inline constexpr char MobObjectLink[] = "<a href=\"%1/?moid=%2%5\">%3</a>%4";
// %3 method.
inline constexpr char MobMethodAddress[] = "%1/?moid=%2&amp;method=%3%4";

inline constexpr char MobMethodsTableHead[] =
   "<p class=\"table-title\">Methods</p><table>  <tr>     <th>Return Type</th>     <th>Name</th>  </tr>";
// The adapter's path, id, method, whether names are internal, text.
inline constexpr char MobMethodLink[] =
   "<a href=\"javascript:openMethodInvocationWindow('%1','%2','%3', %4)\">%5</a>";
// Result type, link.
inline constexpr char MobMethodRow[] =
   "<tr><td class=\"c1\" nowrap=\"nowrap\">%1</td><td nowrap=\"nowrap\">%2</td></tr>";

// Type, id, method, result type.
inline constexpr char MobMethodHeader[] =
   "<table><tbody><tr class=\"title\"><td colspan=\"3\"><span class=\"object\">"
   "Managed Object Type: <strong>%1</strong></span><br /><span class=\"property\">"
   "Managed Object ID: <strong>%2</strong></span><br /><span class=\"property\">Method: <strong>"
   "%3</strong></span></td></tr></tbody></table><br /><h1>%4 %3</h1>";
// Name, text.
inline constexpr char MobParameterInput[] = "<input name=\"%1\" value=\"%2\" type=\"text\" />";
inline constexpr char MobParameterTextArea[] = "<textarea cols=\"10\" rows=\"5\" name=\"%1\">%2</textarea>";
// Name, "optional" or "required", type, control.
inline constexpr char MobParameterRow[] =
   "<tr><td class=\"c1\" nowrap=\"nowrap\"><strong>%1</strong> (%2)</td>"
   "<td class=\"c2\" nowrap=\"nowrap\">%3</td><td>%4</td></tr>";
// Address, rows, the nonce's field and its value.
inline constexpr char MobMethodForm[] =
   "<form name=\"method\" action=\"%1\" method=\"post\"><input name=\"%3\" type=\"hidden\" value=\"%4\">"
   "<p class=\"table-title\">Parameters</p><table cellspacing=\"0\"><tr><th>Name</th><th>Type</th><th>"
   "Value</th></tr>%2<tr><td colspan=\"3\"></td></tr></table></form><br /><table><tr>"
   "<td class=\"c1\" align=\"right\"><a href=\"javascript:invokeMethod()\">Invoke Method</a></td></tr>"
   "</table>";
inline constexpr char MobResultTitle[] = "<p class=\"table-title\">Method Invocation Result: %1</p>";
inline constexpr char MobReturnValue[] = "Return value";

inline constexpr char MobForbiddenReason[] = "Forbidden: Possible Cross-Site Request Forgery";
// The address of the form.
inline constexpr char MobForbiddenPage[] =
   "<h1>403: Forbidden</h1><h3>Possible XSRF (Cross-Site Request Forgery) detected.</h3>"
   "If you believe you have received this in error, follow the link <a href=\"%1\">here</a>"
   ", and resubmit your request.  If you continue to receive this error, please be sure you have "
   "cookies enabled.";

// Around the hidden SOAP text of what a page shows.
inline constexpr char MobIslandOpen[] =
   "<textarea style=\"visibility:hidden;\">\n"
   "<xml id=\"objData\">\n"
   "<object>\n";
inline constexpr char MobIslandClose[] =
   "</object>\n"
   "</xml>\n"
   "</textarea>";
inline constexpr char MobIslandDataObjectTag[] = "dataObject";

}  // namespace Tavor
