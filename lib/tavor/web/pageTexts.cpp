#include "pageTexts.h"

#define DOC_TYPE                                                         \
   "<!DOCTYPE html PUBLIC \"-//W3C//DTD HTML 4.01 Transitional//EN\"\n " \
   "\"http://www.w3.org/TR/html4/loose.dtd\">"

namespace Tavor {

const char MobDocType[] = DOC_TYPE;

// The script writes "+" as a number, or the server would read a blank. It asks the prototype to submit the
// form, because a parameter called "submit" hides the form's own operation.
const char MobPageHead[] = DOC_TYPE
   "\n"
   "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\"><html>  <head>    <title>"
   "      Managed Object Browser    </title><style type=\"text/css\"><!--"
   "\nbody { font-family: Verdana, Arial, Helvetica, sans-serif; font-size: 12px; color: #000;"
   " background-color: #fff; margin-left: 2%; margin-right: 2%; }"
   "\na { color: #036; text-decoration: underline; }"
   "\na:visited { color: #036; text-decoration: underline; }"
   "\na:hover { color: #3366AA; text-decoration: none; }"
   "\np.table-title { font-weight: bold; margin: 10px 0 5px 5px; }"
   "\ntable { border-collapse:collapse; border-top: 1px solid #999; border-left: 1px solid #999;"
   " width: 100%; }"
   "\ntd, th { font-size: 12px; padding: 5px 10px 5px 10px; border-bottom: 1px solid #999;"
   " border-right: 1px solid #999; vertical-align: top; }"
   "\ntable.clean { border-top: 0px; border-left: 0px; width: auto; }"
   "\ntd.clean { padding: 0px 10px 5px 0px; border-bottom: 0px; border-right: 0px; }"
   "\nth { background-color: #555555; color: #fff; text-transform: uppercase; font-size: 10px;"
   " text-align: left; white-space: nowrap; }"
   "\ntr.title td { background-color: #F0F8FF; }"
   "\nspan.object { font-size: 150%; }"
   "\nspan.property { font-size: 125%; padding-left: 1em; }"
   "\ntd.c1 { width: 1%; text-align: right; }"
   "\ntd.c2 { width: 1%; text-align: right; }"
   "\nspan.nav-button { border-top: 1px solid #999; border-left: 1px solid #999;"
   " border-right: 1px solid #999; border-bottom: 0px; padding-left: 1em; padding-right: 1em;"
   " margin-right: 5px; text-decoration: none; cursor: pointer; background-color: #FFF0F0; color: #036;"
   " display: inline; float: left; }"
   "\nspan.logout-button { float: right; margin-right: 0px; }"
   "\ntd.header { background: aliceBlue; margin-top: 0px; border-left: 1px solid #999;"
   " border-top: 1px solid #999; border-right: 1px solid #999; border-bottom: 1px solid #999;"
   " padding: 5px 10px 5px 10px; width: 100%; }"
   "\n#header-table { padding: 0px; margin: 0px; border: 0px; width: 100%; }"
   "\nh1.title { font-size: 100%; }"
   "\nul.noindent { margin-bottom: 0; margin-left: 1em; }"
   "\nh1 { font-size: 18px; font-weight: bold; color: #3366AA; margin-bottom: 25px; padding-bottom: 5px;"
   " border-bottom-width: 1px; border-bottom-style: dashed; border-bottom-color: #95a8a6; }"
   "\ninput { font-family:verdana; width:100%; font-size: 12px; }"
   "\ntextarea { font-family:verdana; width:100%; font-size: 12px; }"
   "\ntd.header-cont { border: 0px; padding: 0px; }"
   "\n"
   "-->\n"
   "</style>  </head>  <body><script type=\"text/javascript\">/* <![CDATA[ */"
   "function openMethodInvocationWindow(svcName, moId, method, renderQadel) {  var url = svcName + "
   "'/?moid=' + escape(moId).replace(/\\+/g, '%2B') + '&method=' + method;"
   "  if (renderQadel) url += '&qadel=1';"
   "  window.open(url, "
   "'methodInvocation','width=600,height=400,scrollbars=yes,toolbar=yes,resizable=yes');"
   "}function invokeMethod() {HTMLFormElement.prototype.submit.call(document.method);}"
   "/* ]]> */</script>";

}  // namespace Tavor
