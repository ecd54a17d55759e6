/*
 * Puts reference-counted wrappers around the nodes of libxml2. All nodes that hang together share
 * one Tree, which counts the references, owns the libxml2 nodes and makes each wrapper when it is
 * first asked for. A new node starts as a Tree of its own, and AppendChild hangs it into another
 * and merges the two. Names are bound to namespaces again whenever a declaration or a new parent
 * may change what a prefix stands for. Plain pointers to nodes stay valid as long as a reference
 * to some node of the same tree exists.
 */
#include "tree.h"

#include <memory>

#include <libxml/xmlsave.h>

namespace Lumarin {
namespace Xml {

namespace {

// The result points into the string and must not outlive it.
const xmlChar* ToXml(const std::string& text) {
   return reinterpret_cast<const xmlChar*>(text.c_str());
}

struct XmlFree {
   void operator()(xmlChar* text) const { xmlFree(text); }
};
using XmlText = std::unique_ptr<xmlChar, XmlFree>;

// The name of an element or attribute. libxml2 leaves a prefix that isn't declared inside the local name;
// here it looks like any other prefix.
struct WrittenName {
   const xmlChar* ns = nullptr;  // not measured: it may be long, and each element has one
   // Views into the strings of the node or its namespace, so renaming the node invalidates them.
   std::string_view prefix, local;

   template<class T>  // xmlNode or xmlAttr
   explicit WrittenName(const T* node) : local(View(node->name)) {
      if (node->ns) {
         ns = node->ns->href;
         prefix = View(node->ns->prefix);
      } else {
         SplitName name(local);
         prefix = name.prefix;
         local = name.local;
      }
   }

   // A name without a namespace equals only a QName whose namespace is empty.
   bool operator==(const QName& name) const {
      return local == name.name && (ns ? xmlStrEqual(ns, ToXml(name.ns)) : name.ns.empty());
   }

   std::string ToString() const {
      std::string text(prefix);
      if (!prefix.empty())
         text += ':';
      return text.append(local);
   }
};

std::string GetDeclarationName(const xmlNs* declaration) {
   return declaration->prefix ? "xmlns:" + std::string(View(declaration->prefix)) : "xmlns";
}

// Gives a name the namespace that its prefix stands for in its place.
template<class T>  // xmlNode or xmlAttr
void BindName(xmlNodePtr element, T* node, bool takesDefault) {
   WrittenName name(node);
   std::string prefix(name.prefix);
   // An attribute without a prefix has no namespace, even below a default one.
   if (prefix.empty() && !takesDefault)
      return;
   xmlNsPtr declaration = xmlSearchNs(element->doc, element, prefix.empty() ? nullptr : ToXml(prefix));
   // An empty URI, as in xmlns="", takes the default namespace away again.
   if (declaration && View(declaration->href).empty())
      declaration = nullptr;
   // A node whose prefix was not declared so far holds the whole written name. Once "ds:Reference"
   // finds its declaration, the name shrinks to "Reference" and the prefix comes from the
   // namespace. The local part is copied first, because xmlNodeSetName may free the string that
   // the view points into.
   if (declaration && !node->ns && !prefix.empty()) {
      std::string local(name.local);
      xmlNodeSetName(reinterpret_cast<xmlNodePtr>(node), ToXml(local));
   }
   node->ns = declaration;
}

// Covers everything below the top as well, since one new declaration can reach names at any depth.
void BindNames(xmlNodePtr top) {
   for (xmlNodePtr node = top; node; node = GetNextBelow(top, node)) {
      if (node->type == XML_ELEMENT_NODE) {
         BindName(node, node, true);
         for (xmlAttrPtr attribute = node->properties; attribute; attribute = attribute->next)
            BindName(node, attribute, false);
      }
   }
}

class NodeImpl;

// What lives and dies together: a document, or a new node with what was appended to it. References to any of
// its nodes count here.
class Tree {
public:
   explicit Tree(xmlNodePtr top) : _references(0), _top(top), _wrappers(nullptr) {}
   Tree(const Tree&) = delete;
   ~Tree();

   void IncRef() { _references.fetch_add(1, std::memory_order_relaxed); }
   // The last release must see what other threads did with the tree before they let go, hence the
   // stronger memory order. Taking a reference needs none, as whoever takes one already has access
   // to the tree.
   void DecRef() {
      if (_references.fetch_sub(1, std::memory_order_acq_rel) == 1)
         delete this;
   }
   int GetRefCount() const { return _references; }

   // The one wrapper of a node; null for null.
   NodeImpl* Wrap(xmlNodePtr node);

   // The other tree has been hung into this one.
   void Absorb(Tree* other);

private:
   // Starts at zero; the first Ref to a wrapper makes it one.
   std::atomic<int> _references;
   // Null once another tree has absorbed this one, so that the destructor leaves the nodes alone.
   xmlNodePtr _top;
   NodeImpl* _wrappers;
};

class NodeImpl : public virtual Node {
public:
   NodeImpl(Tree* tree, xmlNodePtr node) : _tree(tree), _node(node), _nextWrapper(nullptr) {}
   virtual ~NodeImpl() {}

   void IncRef() const override { _tree->IncRef(); }
   void DecRef() const override { _tree->DecRef(); }
   int GetRefCount() const override { return _tree->GetRefCount(); }
   std::string ToString() const override;
   Node* GetParent() const override { return _tree->Wrap(_node->parent); }
   Node* GetFirstChild() const override { return _tree->Wrap(_node->children); }
   Node* GetNextSibling() const override { return _tree->Wrap(_node->next); }

   Tree* GetTree() const { return _tree; }
   xmlNodePtr GetTreeNode() const { return _node; }

protected:
   // Not const, because Absorb points it to the tree that takes the node over.
   Tree* _tree;
   const xmlNodePtr _node;

private:
   friend class Tree;
   NodeImpl* _nextWrapper;
};

std::string NodeImpl::ToString() const {
   std::unique_ptr<xmlBuffer, decltype(&xmlBufferFree)> buffer(xmlBufferCreate(), xmlBufferFree);
   xmlNodeDump(buffer.get(), _node->doc, _node, 0, 0);
   return std::string(View(xmlBufferContent(buffer.get())));
}

class TextNodeImpl : public virtual TextNode, public NodeImpl {
public:
   using NodeImpl::NodeImpl;
   std::string GetText() const override { return std::string(View(_node->content)); }
   void SetText(const std::string& text) override { xmlNodeSetContent(_node, ToXml(text)); }
};

class ElementNodeImpl : public virtual ElementNode, public NodeImpl {
public:
   using NodeImpl::NodeImpl;
   std::string GetName() const override { return std::string(WrittenName(_node).local); }
   QName GetQName() const override;
   ElementNode* FindChild(const std::string& name) const override;
   ElementNode* FindChild(const QName& name) const override;
   ElementNode* FindNext(const QName& name) const override;
   bool GetAttribute(const std::string& writtenName, std::string& out) const override;
   bool GetAttribute(const QName& name, std::string& out) const override;
   bool GetAttributeByLocalName(const std::string& name, std::string& out) const override;
   void GetAttributes(std::map<std::string, std::string>& out) const override;
   void SetAttribute(const std::string& writtenName, const std::string& value) override;
   void AppendChild(Node* child) override;

private:
   // The first element whose name suits, from `node` on among its siblings.
   template<class F>
   ElementNode* FindElement(xmlNodePtr node, F suits) const;
   template<class F>
   bool FindAttribute(std::string& out, F suits) const;
   void Declare(const std::string& prefix, const std::string& uri);
};

class DocumentImpl : public virtual Document, public NodeImpl {
public:
   using NodeImpl::NodeImpl;
   std::string ToString() const override;
   ElementNode* GetRootElement() const override;
   void Write(Writer* writer) override;

private:
   XmlText GetWholeText(int& length) const;
};

Tree::~Tree() {
   while (NodeImpl* wrapper = _wrappers) {
      _wrappers = wrapper->_nextWrapper;
      delete wrapper;
   }
   if (_top && _top->type == XML_DOCUMENT_NODE)
      xmlFreeDoc(reinterpret_cast<xmlDocPtr>(_top));
   else
      xmlFreeNode(_top);
}

// The wrapper is kept in _private, the field that libxml2 leaves to applications, so one node
// always has the same wrapper. Even const getters such as GetParent come here and may add to the
// list.
NodeImpl* Tree::Wrap(xmlNodePtr node) {
   if (!node || node->_private)
      return node ? static_cast<NodeImpl*>(node->_private) : nullptr;
   NodeImpl* wrapper;
   switch (node->type) {
      case XML_DOCUMENT_NODE: wrapper = new DocumentImpl(this, node); break;
      case XML_ELEMENT_NODE: wrapper = new ElementNodeImpl(this, node); break;
      case XML_TEXT_NODE: wrapper = new TextNodeImpl(this, node); break;
      // Comments, processing instructions and CDATA sections end here, so a cast of their wrappers
      // to TextNode gives null.
      default: wrapper = new NodeImpl(this, node); break;
   }
   node->_private = wrapper;
   wrapper->_nextWrapper = _wrappers;
   _wrappers = wrapper;
   return wrapper;
}

void Tree::Absorb(Tree* other) {
   while (NodeImpl* wrapper = other->_wrappers) {
      other->_wrappers = wrapper->_nextWrapper;
      wrapper->_tree = this;
      wrapper->_nextWrapper = _wrappers;
      _wrappers = wrapper;
   }
   // References to the other tree's nodes are released here from now on, so they have to be
   // counted here: 3 here and 2 there make 5.
   _references += other->_references;
   other->_top = nullptr;
   delete other;
}

QName ElementNodeImpl::GetQName() const {
   WrittenName name(_node);
   return QName(std::string(View(name.ns)), std::string(name.local));
}

template<class F>
ElementNode* ElementNodeImpl::FindElement(xmlNodePtr node, F suits) const {
   // Nodes that are passed over get no wrapper. The cast below is sound because Wrap makes an
   // ElementNodeImpl for an element, and null stays null.
   while (node && !(node->type == XML_ELEMENT_NODE && suits(WrittenName(node))))
      node = node->next;
   return static_cast<ElementNodeImpl*>(_tree->Wrap(node));
}

ElementNode* ElementNodeImpl::FindChild(const std::string& name) const {
   return FindElement(_node->children, [&](const WrittenName& found) { return found.local == name; });
}

ElementNode* ElementNodeImpl::FindChild(const QName& name) const {
   return FindElement(_node->children, [&](const WrittenName& found) { return found == name; });
}

// Begins after this element, so FindChild followed by repeated calls of FindNext visits all
// children of that name.
ElementNode* ElementNodeImpl::FindNext(const QName& name) const {
   return FindElement(_node->next, [&](const WrittenName& found) { return found == name; });
}

template<class F>
bool ElementNodeImpl::FindAttribute(std::string& out, F suits) const {
   for (const xmlAttr* attribute = _node->properties; attribute; attribute = attribute->next) {
      if (suits(WrittenName(attribute))) {
         out = GetValue(attribute);
         return true;
      }
   }
   // The output is left as it was, which callers use to keep their own default.
   return false;
}

// libxml2 keeps namespace declarations apart from attributes, so both lists are searched. Only
// declarations on this very element count, not those it inherits.
bool ElementNodeImpl::GetAttribute(const std::string& writtenName, std::string& out) const {
   for (const xmlNs* declaration = _node->nsDef; declaration; declaration = declaration->next) {
      if (GetDeclarationName(declaration) == writtenName) {
         out = View(declaration->href);
         return true;
      }
   }
   return FindAttribute(out, [&](const WrittenName& found) { return found.ToString() == writtenName; });
}

bool ElementNodeImpl::GetAttribute(const QName& name, std::string& out) const {
   return FindAttribute(out, [&](const WrittenName& found) { return found == name; });
}

bool ElementNodeImpl::GetAttributeByLocalName(const std::string& name, std::string& out) const {
   return FindAttribute(out, [&](const WrittenName& found) { return found.local == name; });
}

void ElementNodeImpl::GetAttributes(std::map<std::string, std::string>& out) const {
   out.clear();
   for (const xmlNs* declaration = _node->nsDef; declaration; declaration = declaration->next)
      out[GetDeclarationName(declaration)] = View(declaration->href);
   for (const xmlAttr* attribute = _node->properties; attribute; attribute = attribute->next)
      out[WrittenName(attribute).ToString()] = GetValue(attribute);
}

void ElementNodeImpl::SetAttribute(const std::string& writtenName, const std::string& value) {
   SplitName name(writtenName);
   if (name.IsDeclaration()) {
      Declare(std::string(name.GetDeclaredPrefix()), value);
      return;
   }
   std::string prefix(name.prefix), local(name.local);
   // With a declared prefix the attribute gets the namespace and its local name. Otherwise it
   // keeps the whole written name, such as "a:b", until BindName meets a declaration for the
   // prefix.
   xmlNsPtr declaration = prefix.empty() ? nullptr : xmlSearchNs(_node->doc, _node, ToXml(prefix));
   xmlSetNsProp(_node, declaration, ToXml(declaration ? local : writtenName), ToXml(value));
}

void ElementNodeImpl::Declare(const std::string& prefix, const std::string& uri) {
   xmlNsPtr declaration = _node->nsDef;
   while (declaration && View(declaration->prefix) != prefix)
      declaration = declaration->next;
   // An existing declaration is changed in place, because nodes point to it and xmlNewNs does not
   // add a prefix twice. The old URI is freed at the end of the block.
   if (declaration) {
      XmlText replaced(const_cast<xmlChar*>(declaration->href));
      declaration->href = xmlStrdup(ToXml(uri));
   } else {
      xmlNewNs(_node, ToXml(uri), prefix.empty() ? nullptr : ToXml(prefix));
   }
   BindNames(_node);
}

void ElementNodeImpl::AppendChild(Node* child) {
   xmlNodePtr added = Xml::GetTreeNode(child);
   Tree* addedTree = static_cast<NodeImpl*>(added->_private)->GetTree();
   // A node of the same tree is refused too: hanging a top node below itself would close a circle,
   // and Absorb would delete the tree it works for.
   if (added->parent || added->type == XML_DOCUMENT_NODE || addedTree == _tree)
      throw InvalidArgumentException("only a new node can be appended to " + GetName());
   // Not xmlAddChild: it merges a text into the one before it and frees the node.
   xmlSetTreeDoc(added, _node->doc);
   added->parent = _node;
   added->prev = _node->last;
   (_node->last ? _node->last->next : _node->children) = added;
   _node->last = added;
   // Only now can prefixes be looked up in the new ancestors, since xmlSearchNs follows the parent
   // links set above. Absorb comes last and deletes the other tree.
   BindNames(added);
   _tree->Absorb(addedTree);
}

ElementNode* DocumentImpl::GetRootElement() const {
   xmlNodePtr root = xmlDocGetRootElement(reinterpret_cast<xmlDocPtr>(_node));
   return static_cast<ElementNodeImpl*>(_tree->Wrap(root));
}

// If libxml2 can't write the document, the text is null and the length 0.
XmlText DocumentImpl::GetWholeText(int& length) const {
   xmlChar* text = nullptr;
   length = 0;
   xmlDocDumpMemoryEnc(reinterpret_cast<xmlDocPtr>(_node), &text, &length, "UTF-8");
   return XmlText(text);
}

std::string DocumentImpl::ToString() const {
   int length;
   XmlText text = GetWholeText(length);
   return std::string(View(text.get()));
}

void DocumentImpl::Write(Writer* writer) {
   int length;
   XmlText text = GetWholeText(length);
   writer->Write(reinterpret_cast<const char*>(text.get()), length);
}

// A reference to the first wrapper of a tree of its own.
template<class T>
void CreateNode(xmlNodePtr node, Ref<T>& out) {
   // The new tree has no references until the Ref takes one. The cast has to be dynamic, because
   // NodeImpl does not derive from the interface T.
   out = dynamic_cast<T*>((new Tree(node))->Wrap(node));
}

}  // namespace

// "ds:Reference" gives "ds" and "Reference", and "a:b:c" gives "a" and "b:c". A name that begins
// with a colon stays whole.
SplitName::SplitName(std::string_view written) : local(written) {
   std::size_t colon = written.find(':');
   if (colon != 0 && colon != std::string_view::npos) {
      prefix = written.substr(0, colon);
      local = written.substr(colon + 1);
   }
}

// Takes the document over: it is freed with the last reference to one of its nodes.
void WrapDocument(xmlDocPtr document, Ref<Node>& out) {
   CreateNode(reinterpret_cast<xmlNodePtr>(document), out);
}

// Null throws as well, since the cast then gives null.
xmlNodePtr GetTreeNode(const Node* node) {
   const NodeImpl* wrapper = dynamic_cast<const NodeImpl*>(node);
   if (!wrapper)
      throw InvalidArgumentException("not a node of an XML document");
   return wrapper->GetTreeNode();
}

// The neighbour only tells which tree to use. The node must belong to that tree and be an element,
// as the cast does not check this.
ElementNode* WrapElement(const Node* neighbour, xmlNodePtr element) {
   Tree* tree = dynamic_cast<const NodeImpl&>(*neighbour).GetTree();
   return static_cast<ElementNodeImpl*>(tree->Wrap(element));
}

// libxml2 may keep one value as several nodes, so the pieces are joined.
std::string GetValue(const xmlAttr* attribute) {
   std::string value;
   for (const xmlNode* piece = attribute->children; piece; piece = piece->next)
      value += View(piece->content);
   return value;
}

// Visits nodes in document order without recursion, so depth costs no stack. For a top A with the
// children B and D, and C below B, the order is A, B, C, D: from C it climbs to B and moves on to
// D, and from D it climbs to A and ends with null. Siblings of the top are never visited.
xmlNodePtr GetNextBelow(xmlNodePtr top, xmlNodePtr node) {
   if (node->children)
      return node->children;
   while (node != top && !node->next)
      node = node->parent;
   return node == top ? nullptr : node->next;
}

// The prefix stays part of the name, as there is no declaration to look up yet. SetAttribute with
// a declaration, or AppendChild, resolves it later.
void CreateElementNode(const std::string& prefix, const std::string& name, Ref<ElementNode>& out) {
   CreateNode(xmlNewNode(nullptr, ToXml(prefix.empty() ? name : prefix + ":" + name)), out);
}

void CreateTextNode(Ref<TextNode>& out) {
   CreateNode(xmlNewText(ToXml("")), out);
}

}  // namespace Xml
}  // namespace Lumarin
