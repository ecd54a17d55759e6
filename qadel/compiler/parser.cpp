#include "parser.h"

#include <set>
#include <sstream>

#include "lexer.h"
#include "text.h"

namespace Qadel {
namespace {

const std::map<std::string, Flag> MODIFIERS = {
   {"readonly", F_READONLY}, {"link", F_LINK}, {"linkable", F_LINKABLE}, {"stringlink", F_STRING_LINK},
   {"list", F_LIST},         {"set", F_SET},   {"map", F_MAP},           {"secret", F_SECRET},
};

const std::map<std::string, Type::Kind> TYPE_KINDS = {
   {"data", Type::DATA},
   {"fault", Type::FAULT},
   {"enum", Type::ENUM},
   {"managed", Type::MANAGED},
};

// What opens the file, up to the first line that is no comment.
std::string ReadFirstComment(const std::string& text) {
   std::string comment;
   std::istringstream lines(text);
   for (std::string line; std::getline(lines, line) && line.compare(0, 2, "//") == 0;)
      comment += line.substr(2) + "\n";
   return comment;
}

class Parser {
public:
   Parser(const std::string& path, const std::string& text, File& file)
      : _tokens(Tokenize(path, text)), _file(file) {
      file.comment = ReadFirstComment(text);
   }

   void Run() {
      while (Peek().kind != Token::END) {
         if (Take("import")) {
            _file.imports.push_back({TakeText("the path of a description"), Last().position});
            Expect(";");
         } else if (Take("namespace")) {
            _namespace = TakeName("a namespace");
            Expect("=");
            _cppNamespace = TakeName("a C++ namespace");
            Expect(";");
         } else if (Take("since")) {
            _since = TakeVersion();
            Expect(";");
         } else if (Take("version")) {
            ParseVersion();
         } else if (TYPE_KINDS.count(Peek().text)) {
            ParseType(nullptr);
         } else {
            Fail("import, namespace, since, version, data, fault, enum or managed");
         }
      }
   }

private:
   const Token& Peek() const { return _tokens[_at]; }
   const Token& Last() const { return _tokens[_at - 1]; }

   [[noreturn]] void Fail(const std::string& expected) const {
      const Token& found = Peek();
      const std::string text = found.kind == Token::END ? found.text : "'" + found.text + "'";
      throw Error(found.position, "expected " + expected + ", found " + text);
   }

   // Takes the next token when it is this word or symbol.
   bool Take(const std::string& text) {
      if ((Peek().kind != Token::NAME && Peek().kind != Token::SYMBOL) || Peek().text != text)
         return false;
      ++_at;
      return true;
   }

   void Expect(const std::string& text) {
      if (!Take(text))
         Fail("'" + text + "'");
   }

   std::string TakeText(const std::string& what) {
      if (Peek().kind != Token::TEXT)
         Fail(what + " in quotes");
      return _tokens[_at++].text;
   }

   std::string TakeName(const std::string& what) {
      if (Peek().kind != Token::NAME)
         Fail(what);
      return _tokens[_at++].text;
   }

   std::string TakeSimpleName(const std::string& what) {
      if (Peek().text.find_first_of(".:") != std::string::npos ||
          std::isdigit(static_cast<unsigned char>(Peek().text[0])))
         Fail(what);
      return TakeName(what);
   }

   template<class T>
   Reference<T> TakeReference(const std::string& what) {
      const Position position = Peek().position;
      return {TakeName(what), position};
   }

   Reference<Version> TakeVersion() { return TakeReference<Version>("a version"); }
   Reference<Type> TakeType() { return TakeReference<Type>("a type"); }

   void ParseVersion() {
      auto version = std::make_unique<Version>();
      version->position = Peek().position;
      version->name = TakeName("the full name of a version");
      Expect("{");
      while (!Take("}")) {
         ParseVersionAttribute(*version);
         Expect(";");
      }
      _file.versions.push_back(std::move(version));
   }

   void ParseVersionAttribute(Version& version) {
      if (Take("namespace"))
         version.wireNamespace = TakeText("a namespace");
      else if (Take("id"))
         version.id = TakeText("an id");
      else if (Take("service"))
         version.serviceNamespace = TakeText("a namespace");
      else if (Take("task"))
         version.taskType = TakeType();
      else if (Take("legacy"))
         version.isLegacy = true;
      else if (Take("splitsTasks"))
         version.splitsTasks = true;
      else if (Take("includes"))
         do {
            version.includes.push_back(TakeVersion());
         } while (Take(","));
      else
         Fail("namespace, id, service, task, legacy, splitsTasks or includes");
   }

   void ParseType(Type* outer) {
      auto owned = std::make_unique<Type>();
      Type& type = *owned;
      type.comment = Peek().comment;
      type.kind = TYPE_KINDS.at(TakeName("a type"));
      type.position = Peek().position;
      const std::string name = TakeSimpleName("the name of the type");
      if (outer) {
         type.name = outer->name + "." + name;
         type.cppName = outer->cppName + "::" + name;
         outer->nested.push_back(&type);
      } else if (_namespace.empty()) {
         throw Error(type.position, "a namespace must stand above the first type");
      } else {
         type.name = _namespace + "." + name;
         type.cppName = _cppNamespace + "::" + name;
      }
      type.outer = outer;
      type.wireName = name;
      type.since = outer ? outer->since : _since;
      _file.types.push_back(std::move(owned));

      if (Take(":"))
         type.base = TakeType();
      while (ParseName(type.wireName) || ParseSince(type.since)) {
      }
      if (Take(";"))
         return;
      Expect("{");
      if (type.kind == Type::ENUM) {
         ParseTags(type);
         return;
      }
      while (!Take("}"))
         if (TYPE_KINDS.count(Peek().text))
            ParseType(&type);
         else
            ParseMember(type);
   }

   void ParseTags(Type& type) {
      std::set<std::string> capitals;
      do {
         const std::string tag = TakeSimpleName("a tag");
         // The constants that stand for tags are written in capitals.
         if (!capitals.insert(ToUpper(tag)).second)
            throw Error(Last().position, "a second tag " + tag);
         type.tags.push_back(tag);
      } while (Take(",") && Peek().text != "}");
      Expect("}");
   }

   bool ParseName(std::string& wireName) {
      if (!Take("as"))
         return false;
      wireName = TakeText("a wire name");
      return true;
   }

   bool ParseSince(Reference<Version>& since) {
      if (!Take("since"))
         return false;
      since = TakeVersion();
      return true;
   }

   void ParseMember(Type& type) {
      const std::string comment = Peek().comment;
      const bool isInternal = Take("internal");
      const bool isTask = Take("task");
      Field field = ParseField(type.since);
      field.comment = comment;
      if (type.kind == Type::MANAGED && Take("(")) {
         ParseMethod(type, std::move(field), isInternal, isTask);
         return;
      }
      if (isInternal || isTask)
         throw Error(field.position, "only a method is internal or a task");
      ParseFieldAttributes(field);
      Expect(";");
      if (type.kind == Type::MANAGED)
         field.flags |= F_READONLY;
      type.fields.push_back(std::move(field));
   }

   // readonly PropertyChange[]? changeSet
   Field ParseField(const Reference<Version>& since) {
      Field field;
      for (auto flag = MODIFIERS.find(Peek().text); flag != MODIFIERS.end();
           flag = MODIFIERS.find(Peek().text)) {
         field.flags |= flag->second;
         ++_at;
      }
      field.type = TakeType();
      if (Take("[")) {
         Expect("]");
         field.flags |= F_ARRAY;
      }
      if (Take("?"))
         field.flags |= F_OPTIONAL;
      else if (Take("!"))
         field.isDemanded = true;
      field.position = Peek().position;
      field.name = TakeSimpleName("a name");
      field.since = since;
      return field;
   }

   void ParseFieldAttributes(Field& field) {
      while (true)
         if (Take("requires")) {
            field.privilege = TakeText("a privilege");
         } else if (Take("message")) {
            field.messageFormat = TakeText("the format of a message id");
         } else if (Take("or")) {
            Expect("empty");
            field.isNeverNull = true;
         } else if (!ParseSince(field.since))
            return;
   }

   void ParseMethod(Type& type, Field result, bool isInternal, bool isTask) {
      Method method;
      method.name = result.name;
      method.position = result.position;
      method.comment = result.comment;
      method.wireName = Capitalize(method.name);
      method.isInternal = isInternal;
      method.isTask = isTask;
      method.since = type.since;
      method.result = std::move(result);
      method.result.name = "result";
      if (!Take(")")) {
         do {
            method.parameters.push_back(ParseField({}));
            ParseFieldAttributes(method.parameters.back());
         } while (Take(","));
         Expect(")");
      }
      while (!Take(";"))
         ParseMethodAttribute(method);
      for (Field& parameter : method.parameters)
         if (parameter.since.name.empty())
            parameter.since = method.since;
      type.methods.push_back(std::move(method));
   }

   void ParseMethodAttribute(Method& method) {
      if (Take("requires")) {
         const std::string privilege = TakeText("a privilege");
         if (Take("on"))
            method.typePrivileges.push_back({TakeType(), privilege});
         else
            method.privilege = privilege;
      } else if (Take("throws")) {
         do {
            method.faults.push_back(TakeType());
         } while (Take(","));
      } else if (Take("or")) {
         Expect("empty");
         method.result.isNeverNull = true;
      } else if (!ParseName(method.wireName) && !ParseSince(method.since)) {
         Fail("as, since, requires, throws, or empty, or ';'");
      }
   }

   std::vector<Token> _tokens;
   size_t _at = 0;
   File& _file;
   std::string _namespace;
   std::string _cppNamespace;
   Reference<Version> _since;
};

}  // namespace

void Parse(const std::string& path, const std::string& text, File& file) {
   Parser(path, text, file).Run();
}

}  // namespace Qadel
