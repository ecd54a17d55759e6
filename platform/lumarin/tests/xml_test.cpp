/*
 * Covers the node tree, the parser's limits and messages, and the helpers that write text and
 * check URIs. Parse sends its input through SlowReader, so the tests that use it also show that a
 * token may be split between two reads. Describe flattens a tree into a string, which lets a tree
 * built by hand be compared with the one read back from its own output. Refusals are checked by
 * exception type, and for malformed documents by message as well.
 */
#include <lumarin/xml.h>

#include <gtest/gtest.h>

namespace Lumarin {
namespace Xml {
namespace {

// Hands a text out in small pieces, with reads that bring nothing in between, as a slow connection does.
class SlowReader : public Reader, public ObjectImpl {
public:
   explicit SlowReader(const std::string& text, int pieceLength = 7)
      : _text(text), _pieceLength(pieceLength) {}

   // Returns 0 for "nothing yet" and -1 for the end, and a caller must not confuse the two. The
   // first call and every second one after it return 0: "<a/>" gives 0, 4, 0, -1.
   int Read(char* buffer, int length) override {
      _pause = !_pause;
      if (_pause)
         return 0;
      // At the end of the text the position equals its size, which copy accepts and answers with
      // 0; it would throw only beyond that.
      int count = static_cast<int>(_text.copy(buffer, std::min(length, _pieceLength), _position));
      _position += count;
      return count ? count : -1;
   }
   void Close() override {}

private:
   std::string _text;
   int _pieceLength;
   std::size_t _position = 0;
   bool _pause = false;
};

// Fails at the first read, with an exception that does not come from the parser.
class BrokenReader : public Reader, public ObjectImpl {
public:
   int Read(char*, int) override { throw TimeoutException(); }
   void Close() override {}
};

Ref<Document> Parse(const std::string& text) {
   Ref<XMLHandler> handler;
   CreateXMLDocumentHandler(handler);
   Ref<XMLParser> parser;
   CreateXMLParser(handler, parser);
   Ref<Node> node;
   // Short texts come 7 bytes at a time, which cuts through tags and entities. For the longest
   // text here, some 22 million bytes, that would mean over six million calls, so larger texts
   // come in big pieces.
   parser->Parse(Ref<Reader>(new SlowReader(text, text.size() < 1000 ? 7 : 100000)), node);
   return NarrowToType<Document>(node);
}

// Every name of a tree with its namespace, and every text.
std::string Describe(const Node* node) {
   std::string text;
   if (const auto* element = dynamic_cast<const ElementNode*>(node)) {
      text = "<{" + element->GetQName().ns + "}" + element->GetQName().name;
      std::map<std::string, std::string> attributes;
      element->GetAttributes(attributes);
      for (const auto& [name, value] : attributes) {
         // Without a colon, find returns npos, and adding 1 wraps to 0, so the whole name is
         // taken.
         std::string local = name.substr(name.find(':') + 1);
         std::string found;
         // The star marks an attribute that cannot be found without a namespace. With q bound,
         // q:c='1' is described as " q:c*=1"; with an unbound prefix, nobody:h='2' stays "
         // nobody:h=2".
         bool isPlain = element->GetAttribute(QName("", local), found) && found == value;
         text += " " + name + (isPlain ? "" : "*") + "=" + value;
      }
      text += ">";
   } else if (const auto* piece = dynamic_cast<const TextNode*>(node)) {
      text = piece->GetText();
   }
   for (Node* child = node->GetFirstChild(); child; child = child->GetNextSibling())
      text += Describe(child);
   // The semicolon closes each node, so two neighbouring texts "a" and "b" give "a;b;" and a
   // single one gives "ab;". A comment leaves only its semicolon.
   return text + ";";
}

TEST(XmlDocument, KeepsNamesTextAndStructure) {
   Ref<Document> document = Parse(
      "<?xml version='1.0'?><!-- a --><e:Envelope xmlns:e='urn:e' xmlns='urn:d'>\n"
      "<e:Body a='1'>one &lt;&#x20AC;<![CDATA[<two>]]> three<!-- b -->four</e:Body><x/><x "
      "n='2'/></e:Envelope>");
   ElementNode* root = document->GetRootElement();
   EXPECT_EQ(root->GetName(), "Envelope");
   EXPECT_EQ(NarrowToType<Document>(root->GetParent()), document);
   // White space between elements is kept as a text node, which the element helpers below have to
   // step over.
   EXPECT_EQ(NarrowToType<TextNode>(root->GetFirstChild())->GetText(), "\n");

   // A plain string matches the local name in any namespace, whereas a QName must match both
   // parts.
   ElementNode* body = root->FindChild("Body");
   EXPECT_EQ(body, root->FindChild(QName("urn:e", "Body")));
   EXPECT_EQ(body, GetFirstChildElement(root));
   EXPECT_EQ(root->FindChild(QName("urn:d", "Body")), nullptr);
   // The entity, the character reference and the CDATA section join the text around them in one
   // node. Only the comment ends it, and "four" starts a new one.
   EXPECT_EQ(NarrowToType<TextNode>(body->GetFirstChild())->GetText(), "one <\xE2\x82\xAC<two> three");
   Node* comment = body->GetFirstChild()->GetNextSibling();
   EXPECT_THROW(NarrowToType<TextNode>(comment), TypeMismatchException);
   EXPECT_EQ(NarrowToType<TextNode>(comment->GetNextSibling())->GetText(), "four");

   ElementNode* first = root->FindChild(QName("urn:d", "x"));
   ElementNode* second = first->FindNext(QName("urn:d", "x"));
   EXPECT_EQ(second, GetNextSiblingElement(first));
   EXPECT_EQ(second->FindNext(QName("urn:d", "x")), nullptr);
   EXPECT_EQ(GetNextSiblingElement(second), nullptr);
   // Null is accepted and gives null, so a call can be fed with the result of another that found
   // nothing.
   EXPECT_EQ(GetFirstChildElement(nullptr), nullptr);
}

TEST(XmlDocument, AnswersAlikeForDeclaredAndUndeclaredPrefixes) {
   // The first round leaves both prefixes undeclared. They then count as bound to no namespace,
   // and the lookups by written name and by local name give the same answers as in the second
   // round.
   for (const std::string declaration : {"", "xmlns:xsi='urn:i' xmlns:p='urn:p' "}) {
      Ref<Document> document = Parse("<p:a " + declaration + "xsi:type='t' versionId='5'/>");
      ElementNode* root = document->GetRootElement();
      std::string uri = declaration.empty() ? "" : "urn:i";
      std::string value;
      EXPECT_EQ(root->GetName(), "a");
      EXPECT_EQ(root->GetQName().ns, declaration.empty() ? "" : "urn:p");
      EXPECT_TRUE(root->GetAttribute("xsi:type", value));
      EXPECT_EQ(value, "t");
      EXPECT_TRUE(root->GetAttribute(QName(uri, "type"), value));
      EXPECT_TRUE(root->GetAttributeByLocalName("type", value));
      EXPECT_TRUE(root->GetAttribute("versionId", value));
      EXPECT_EQ(value, "5");
      // A string is compared with the name as written, prefix included, so "type" does not find
      // xsi:type.
      EXPECT_FALSE(root->GetAttribute("type", value));
      // A declaration such as xmlns:xsi does not count as an attribute with the local name xsi.
      EXPECT_FALSE(root->GetAttributeByLocalName("xsi", value));
      EXPECT_EQ(root->GetAttribute("xmlns:xsi", value), !declaration.empty());
      // A failed lookup leaves the value alone: the "5" from versionId survives the lookups that
      // found nothing.
      EXPECT_EQ(value, declaration.empty() ? "5" : "urn:i");
   }
}

TEST(XmlDocument, AnyNodeKeepsItAlive) {
   Ref<ElementNode> kept;
   {
      Ref<Document> document = Parse("<a><b>text</b></a>");
      kept = document->GetRootElement()->FindChild("b");
   }
   // Only the reference to b is left here, and yet the way up through a to the document still
   // works.
   EXPECT_EQ(kept->GetParent()->GetParent()->ToString(),
             "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<a><b>text</b></a>\n");
}

// Signatures depend on it: what is built must mean the same as what is read after writing it.
TEST(XmlDocument, BuiltNodesMeanWhatTheyMeanAfterWritingAndReading) {
   Ref<Document> document = Parse(
      "<a xmlns='urn:d' xmlns:p='urn:p'><b q:c='1' xmlns:s='urn:s'><q:d/><e xmlns:q='urn:own' "
      "q:f=''/></b></a>");
   ElementNode* b = document->GetRootElement()->FindChild("b");
   // Declares q after q:c and q:d were read without it, so both change their namespace. The e
   // element has its own q and must keep it.
   b->SetAttribute("xmlns:q", "urn:q");
   b->SetAttribute("p:g", "<&\">");
   // Setting the same name again replaces the value. Both values hold characters that have to be
   // escaped when written.
   b->SetAttribute("p:g", "<&'>");
   b->SetAttribute("xmlns:s", "urn:changed");
   b->SetAttribute("nobody:h", "2");

   Ref<ElementNode> outer, inner;
   Ref<TextNode> text, more;
   CreateElementNode("p", "outer", outer);
   CreateElementNode("", "inner", inner);
   CreateTextNode(text);
   CreateTextNode(more);
   // The prefix s is not declared anywhere in outer's own tree yet; it gets its meaning when outer
   // is put below b.
   outer->SetAttribute("s:i", "3");
   inner->SetAttribute("xmlns:own", "urn:o");
   inner->SetAttribute("own:j", "4");
   text->SetText("a < b & ");
   more->SetText("c");
   inner->AppendChild(text);
   inner->AppendChild(more);
   outer->AppendChild(inner);
   b->AppendChild(outer);
   // A node that already has a parent is refused, even by that same parent.
   EXPECT_THROW(b->AppendChild(outer), InvalidArgumentException);
   EXPECT_THROW(inner->AppendChild(document), InvalidArgumentException);

   // inner was added to outer before outer got its place, so the default namespace has to reach
   // nodes further down as well.
   EXPECT_EQ(inner->GetQName().ns, "urn:d");
   EXPECT_EQ(Describe(document), [&] {
      std::string described = Describe(Parse(document->ToString()));
      // The built tree gives "a < b & ;c;" and the one read back "a < b & c;". The semicolon goes
      // in after the "& " to make them equal.
      return described.insert(described.find("& c") + 2, ";");  // two texts were written, one is read
   }());
   document = nullptr;
   EXPECT_EQ(text->GetParent(), inner);  // still alive, through any of its nodes
}

TEST(XmlDocument, NewNodesFormTheirOwnTree) {
   Ref<ElementNode> parent, child;
   CreateElementNode("", "parent", parent);
   CreateElementNode("", "child", child);
   EXPECT_THROW(parent->AppendChild(parent), InvalidArgumentException);
   EXPECT_THROW(parent->AppendChild(nullptr), InvalidArgumentException);
   parent->AppendChild(child);
   // Would close a circle, as parent already holds child.
   EXPECT_THROW(child->AppendChild(parent), InvalidArgumentException);
   // Gives up the test's only reference to parent; child must keep it alive from below.
   parent = nullptr;
   EXPECT_EQ(NarrowToType<ElementNode>(child->GetParent())->GetName(), "parent");
}

TEST(XmlParser, RefusesWhatIsNoPlainDocument) {
   auto nested = [](int depth) {
      std::string text;
      for (int i = 0; i < depth; ++i)
         text += "<a>\n";
      for (int i = 0; i < depth; ++i)
         text += "</a>";
      return text;
   };
   // Namespace declarations count towards the limit on attributes, even when they all name the
   // same URI.
   std::string manyAttributes;
   for (int i = 0; i < 1001; ++i)
      manyAttributes += " xmlns:a" + std::to_string(i) + "='u'";
   struct {
      std::string text, message;
      int line;
   } const cases[] = {
      {"", "no element found", 1},
      {"  \n", "no element found", 2},
      {"<a>\n<b></a>", "mismatched tag", 2},
      {"<a>\n\n", "no element found", 3},
      {"<a/><b/>", "junk after document element", 1},
      {"<a>\n&b;</a>", "undefined entity", 2},
      {"<a b='1' b='2'/>", "duplicate attribute", 1},
      {"<a>\x01</a>", "not well-formed (invalid token)", 1},
      {"\n<!DOCTYPE a>\n<a/>", "A DOCTYPE is not allowed", 2},
      {"<!DOCTYPE a [<!ENTITY b 'c'>]><a>&b;</a>", "A DOCTYPE is not allowed", 1},
      {"<!DOCTYPE a SYSTEM 'file:///etc/passwd'><a/>", "A DOCTYPE is not allowed", 1},
      {nested(1001), "Elements are nested too deep", 1001},
      {"<a" + manyAttributes + "/>", "An element has too many attributes", 1},
   };
   for (const auto& refused : cases) {
      // Only the beginning is shown, as some of the texts run to thousands of characters.
      SCOPED_TRACE(refused.text.substr(0, 60));
      try {
         Parse(refused.text);
         ADD_FAILURE() << "accepted";
      } catch (const XMLParseException& e) {
         EXPECT_EQ(std::string(e.what()), refused.message);
         EXPECT_EQ(e.GetLine(), refused.line);
      }
   }
   // The greatest depth allowed; one more is refused above.
   EXPECT_TRUE(Parse(nested(1000)));
}

TEST(XmlParser, CountsNodesOfEveryKindTogether) {
   std::string text = "<a>";
   // Each round adds a processing instruction, a text, a comment and an element, so there are
   // 560000 nodes even without the attributes, but only about 140000 of each of these kinds.
   for (int i = 0; i < 140000; ++i)
      text += "<?a?>a<!----><a a='' xmlns:a='u'/>";
   try {
      Parse(text + "</a>");
      ADD_FAILURE() << "accepted";
   } catch (const XMLParseException& e) {
      EXPECT_STREQ(e.what(), "The document has too many nodes");
   }
}

TEST(XmlParser, ReadsLongTextsAndOtherEncodings) {
   std::string longText(11000000, 'x');
   // The text reaches the parser in many pieces and must still end up in a single node.
   Ref<Document> document = Parse("<a b='" + longText + "'>" + longText + "</a>");
   EXPECT_EQ(NarrowToType<TextNode>(document->GetRootElement()->GetFirstChild())->GetText(), longText);

   // The same letter as ISO-8859-1, as UTF-8 and as UTF-16, the last two with a byte order mark.
   // The length 18 is given because the UTF-16 text contains zero bytes: two for the mark and two
   // for each of its eight characters.
   for (const std::string& text :
        {std::string("<?xml version='1.0' encoding='ISO-8859-1'?><a>\xE9</a>"),
         std::string("\xEF\xBB\xBF<a>\xC3\xA9</a>"), std::string("\xFF\xFE<\0a\0>\0\xE9\0<\0/\0a\0>\0", 18)})
      EXPECT_EQ(Parse(text)->ToString(), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<a>\xC3\xA9</a>\n");
}

TEST(XmlParser, PassesTheReadersExceptionAndGoesOn) {
   Ref<XMLParserPool> pool;
   CreateXMLParserPool(pool);
   Ref<XMLParser> parser;
   pool->GetParser(parser);
   Ref<Node> node;
   EXPECT_THROW(parser->Parse(Ref<Reader>(new BrokenReader), node), TimeoutException);
   EXPECT_FALSE(node);
   // The same parser is used again, so a failed run must leave nothing behind that disturbs the
   // next.
   parser->Parse(Ref<Reader>(new SlowReader("<a/>")), node);
   EXPECT_TRUE(node);
}

TEST(XmlText, NilIsTheSchemaAttribute) {
   // An undeclared xsi prefix is accepted like a declared namespace, but a nil without any prefix
   // is not.
   struct {
      const char* attributes;
      bool isNil;
   } const cases[] = {
      {"xmlns:i='http://www.w3.org/2001/XMLSchema-instance' i:nil='true'", true},
      {"xsi:nil='1'", true},
      {"xsi:nil='false'", false},
      {"nil='true'", false},
      {"", false},
   };
   for (const auto& c : cases) {
      EXPECT_EQ(IsNil(Parse(std::string("<a ") + c.attributes + "/>")->GetRootElement()), c.isNil)
         << c.attributes;
   }
}

TEST(XmlText, IsWrittenSoThatItCanBeReadBack) {
   Ref<StringWriter> writer;
   CreateStringWriter(writer);
   // The length is needed because of the zero byte. A carriage return is written as a reference,
   // since a parser would read a bare one as a line feed. The characters 0 and 1f may not occur in
   // XML 1.0 even as references, so they become percent forms.
   WriteText(writer, std::string("a<b>&\"c\"'\r\n\t\0\x1f\xC3\xA9", 16));
   EXPECT_EQ(writer->ToString(), "a&lt;b&gt;&amp;\"c\"'&#13;\n\t%00%1f\xC3\xA9");

   CreateStringWriter(writer);
   // E9 before "<" and the cut-off E2 82 are no UTF-8. EF BF BF is well-formed but encodes U+FFFF,
   // which XML excludes, while U+FFFD right after it is allowed and stays.
   WriteText(writer, "caf\xE9<\xEF\xBF\xBF\xEF\xBF\xBD\xE2\x82");
   EXPECT_EQ(writer->ToString(), "caf%e9&lt;%ef%bf%bf\xEF\xBF\xBD%e2%82")
      << "what is no UTF-8, or no character";
}

TEST(XmlText, UriReferencesMayHoldUnescapedCharacters) {
   for (const char* uri :
        {"", "urn:x", "a b", "mailto:a@b", "../a/b.html#c", "http://[::1]:80/\xC3\xA9?a={b}", "`"})
      EXPECT_NO_THROW(ValidateAnyURI(uri)) << uri;
   // These are strings with a length because a plain literal with a zero byte would end after the
   // "a".
   for (const std::string& uri : {std::string("%zz"), std::string("::"), std::string("http://[::1"),
                                  std::string("http://a:x/"), std::string("a\0b", 3), std::string("a\x01")})
      EXPECT_THROW(ValidateAnyURI(uri), InvalidArgumentException) << uri;
}

}  // namespace
}  // namespace Xml
}  // namespace Lumarin
