#pragma once

#include <map>
#include <string>

#include <lumarin/exception.h>
#include <lumarin/stream.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace Xml {
class XMLParseException : public Exception {
public:
   XMLParseException(const std::string& message, int line);  // what() = message alone
   int GetLine() const;
   LUMARIN_EXCEPTION(XMLParseException)
};

struct QName {
   std::string ns, name;
   QName(const std::string& ns, const std::string& name);
};

class Node : public virtual Object {
public:
   virtual Node* GetParent() const = 0;
   virtual Node* GetFirstChild() const = 0;
   virtual Node* GetNextSibling() const = 0;
};

class TextNode : public virtual Node {
public:
   virtual std::string GetText() const = 0;
   virtual void SetText(const std::string& text) = 0;
};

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
   virtual void SetAttribute(const std::string& writtenName, const std::string& value) = 0;
   virtual void AppendChild(Node* child) = 0;
};

class Document : public virtual Node {  // ToString: the whole text
public:
   virtual ElementNode* GetRootElement() const = 0;
   virtual void Write(Writer* writer) = 0;
};

class XMLHandler : public virtual Object {};
class XMLParser : public virtual Object {
public:
   virtual void Parse(Reader* reader, Ref<Node>& out) = 0;
};

class XMLParserPool : public virtual Object {
public:
   virtual void GetParser(Ref<XMLParser>& out) = 0;
};

void CreateXMLDocumentHandler(Ref<XMLHandler>& out);
void CreateXMLParser(XMLHandler* handler, Ref<XMLParser>& out);
void CreateXMLParserPool(Ref<XMLParserPool>& out);
void CreateElementNode(const std::string& prefix, const std::string& name, Ref<ElementNode>& out);
void CreateTextNode(Ref<TextNode>& out);
ElementNode* GetFirstChildElement(const Node* node);
ElementNode* GetNextSiblingElement(const Node* node);
bool IsNil(const ElementNode* element);
void WriteText(Writer* writer, const std::string& text);
void ValidateAnyURI(const std::string& uri);
}  // namespace Xml

}  // namespace Lumarin
