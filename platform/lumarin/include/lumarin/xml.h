#pragma once

#include <map>
#include <string>

#include <lumarin/exception.h>
#include <lumarin/stream.h>

// XML documents as trees: read them, look things up, add to them, write them again.
//
// A parser turns a text into a Document. It accepts well-formed text without DOCTYPE (so there are no
// entities to expand and nothing is ever fetched), nested at most 1,000 deep, whose tree takes some 200 MB at
// most: a good million of elements, texts and attributes together. Names keep the prefix they were written
// with. A prefix that nobody declared is accepted and stands for the empty namespace: fragments of messages
// often come without their envelope's declarations.
//
// A Ref to any node keeps its whole document alive, and plain pointers to nodes stay valid as long as the
// document. A document is used by one thread at a time; parsers come from a pool that any thread may ask.

namespace LUMARIN_PUBLIC Lumarin {

namespace Xml {

// The text is no document that we accept. The message says why, without the line.
class XMLParseException : public Exception {
public:
   XMLParseException(const std::string& message, int line);
   int GetLine() const;
   LUMARIN_EXCEPTION(XMLParseException)

private:
   int _line;
};

// A namespace URI and a local name. The prefix plays no part.
struct QName {
   std::string ns, name;
   QName(const std::string& ns, const std::string& name) : ns(ns), name(name) {}
};

// A document, an element, a text, or (as a plain Node) a comment or a processing instruction. NarrowToType
// tells them apart. The parent of the root element is the document.
class Node : public virtual Object {
public:
   virtual Node* GetParent() const = 0;
   virtual Node* GetFirstChild() const = 0;
   virtual Node* GetNextSibling() const = 0;
};

// Text between tags: character references decoded, CDATA sections merged in, blanks kept.
class TextNode : public virtual Node {
public:
   virtual std::string GetText() const = 0;
   virtual void SetText(const std::string& text) = 0;
};

// An element. Attributes are asked for by the name exactly as written on this element ("xsi:type",
// "xmlns:xsi"), by qualified name, or by local name whatever the prefix; the last two leave namespace
// declarations out. Each getter answers whether there is such an attribute, and leaves `out` alone when there
// is none.
class ElementNode : public virtual Node {
public:
   virtual std::string GetName() const = 0;  // without prefix
   virtual QName GetQName() const = 0;
   virtual ElementNode* FindChild(const std::string& name) const = 0;  // first child element, by local name
   virtual ElementNode* FindChild(const QName& name) const = 0;
   virtual ElementNode* FindNext(const QName& name) const = 0;  // next following sibling element so named
   virtual bool GetAttribute(const std::string& writtenName, std::string& out) const = 0;
   virtual bool GetAttribute(const QName& name, std::string& out) const = 0;
   virtual bool GetAttributeByLocalName(const std::string& name, std::string& out) const = 0;
   virtual void GetAttributes(std::map<std::string, std::string>& out) const = 0;  // by written name

   // "xmlns" and "xmlns:..." declare a namespace. Any other prefix means what is declared for it here.
   virtual void SetAttribute(const std::string& writtenName, const std::string& value) = 0;

   // Makes a new node the last child. The prefixes below it get the meaning that they have in this place, as
   // if the whole had been written and read again.
   virtual void AppendChild(Node* child) = 0;
};

// A whole text. Write and ToString give it in UTF-8 with an XML declaration, nothing indented or dropped.
class Document : public virtual Node {
public:
   virtual ElementNode* GetRootElement() const = 0;
   virtual void Write(Writer* writer) = 0;
};

// What a parser makes of the text. The document handler makes a Document.
class XMLHandler : public virtual Object {};

// Parses one text after the other. Throws XMLParseException, and passes on what the reader throws.
class XMLParser : public virtual Object {
public:
   virtual void Parse(Reader* reader, Ref<Node>& out) = 0;
   virtual void SetMaxNodes(int count) = 0;  // elements, texts and attributes, in place of a good million
};

// Lends parsers. A loan ends with the last reference to the parser.
class XMLParserPool : public virtual Object {
public:
   virtual void GetParser(Ref<XMLParser>& out) = 0;
};

void CreateXMLDocumentHandler(Ref<XMLHandler>& out);
void CreateXMLParser(XMLHandler* handler, Ref<XMLParser>& out);
void CreateXMLParserPool(Ref<XMLParserPool>& out);

// New nodes, for AppendChild.
void CreateElementNode(const std::string& prefix, const std::string& name, Ref<ElementNode>& out);
void CreateTextNode(Ref<TextNode>& out);

// Text, comments and the like are skipped. Null for a null node.
ElementNode* GetFirstChildElement(const Node* node);
ElementNode* GetNextSiblingElement(const Node* node);

// Whether xsi:nil says that the element has no value.
bool IsNil(const ElementNode* element);

// How many bytes the character at `position` has; 0 when they are no UTF-8,
// or when XML forbids the character.
std::size_t MeasureCharacter(const std::string& text, std::size_t position);

// Writes text so that it can stand between tags. What XML has no form for (control characters, bytes that are
// no UTF-8) becomes "%" and two hexadecimal digits for each byte.
void WriteText(Writer* writer, const std::string& text);

// Throws InvalidArgumentException unless the text is a URI reference once the characters that people leave
// unescaped (blanks, letters beyond ASCII and the like) are escaped.
void ValidateAnyURI(const std::string& uri);

}  // namespace Xml

}  // namespace Lumarin
