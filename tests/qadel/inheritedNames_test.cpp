// qadelc lists the names that generated classes and hosts' classes have from the library (reservedNames.cpp).
// These tests ask the C++ compiler which there are, so that a new member can't be forgotten.

#include <set>
#include <sstream>

#include "compiler.h"

namespace {

struct Kind {
   const char* word;
   std::vector<std::string> classes;  // from which those of the kind derive, and which no description has
};

// A fault is a data object too.
const Kind KINDS[] = {{"fault", {"Tavor::RuntimeFault"}},
                      {"managed", {"Tavor::ManagedObjectImpl", "Tavor::StubImpl"}}};

class InheritedNames : public CompilerTest {
protected:
   InheritedNames() {
      for (const char* folder :
           {TEST_DATA_DIR "/../../lib/public", TEST_DATA_DIR "/../../platform/lumarin/include",
            PROGRAM_DIR "/../generated/tavor"})
         for (const fs::path& file : fs::recursive_directory_iterator(folder))
            if (file.extension() == ".h")
               AddWords(ReadFile(file));
   }

   void AddWords(const std::string& text) {
      static const std::string letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789abcdefghijklmnopqrstuvwxyz";
      std::string last;
      for (size_t end, start = 0; (start = text.find_first_of(letters, start)) != std::string::npos;
           start = end) {
         end = std::min(text.find_first_not_of(letters, start), text.size());
         const std::string word = text.substr(start, end - start);
         if (word.find_first_of(letters.substr(37)) == std::string::npos)
            continue;  // a macro, perhaps between "class" and its name
         if (std::isupper(static_cast<unsigned char>(word[word[0] == '_'])))
            _words.insert(word);
         if (last == "class" && text.find_first_of("{:;", end) < text.find_first_of(",>=(", end))
            _classes.insert(word);
         last = word;
      }
   }

   // The words of the library's headers that have a meaning in the classes.
   std::set<std::string> FindNames(const std::vector<std::string>& classes) {
      std::string text =
         "#include <tavor/fault.h>\n#include <tavor/managedObjectImpl.h>\n#include <tavor/stub.h>\n";
      for (const std::string& name : classes) {
         text += "struct Heir" + std::to_string(text.size()) + " : " + name + " {\n";
         for (const std::string& word : _words)
            text += "using " + name + "::" + word + ";\n";
         text += "};\n";
      }
      Write("out/heirs.cpp", text);
      std::istringstream output(
         CompileCpp("-fsyntax-only -fmax-errors=0 -fno-diagnostics-show-caret heirs.cpp"));
      std::set<std::string> errors;
      for (std::string line; std::getline(output, line);)
         errors.insert(line.substr(std::min(line.find('\''), line.size())));
      std::set<std::string> names;
      for (const std::string& word : _words)
         for (const std::string& name : classes)
            if (!errors.count("'" + word + "' has not been declared in 'class " + name + "'"))
               names.insert(word);
      return names;
   }

   // Those of the names under which a method without parameters overrides one of the class.
   std::set<std::string> FindOverridden(const std::string& owner, const std::set<std::string>& names) {
      std::string text = "#include <tavor/managedObjectImpl.h>\n#include <tavor/stub.h>\n";
      for (const std::string& name : names)
         text += "struct Heir" + name + " : " + owner + " {\nvoid " + name + "() override;\n};\n";
      Write("out/heirs.cpp", text);
      const std::string errors = CompileCpp("-fsyntax-only -fmax-errors=0 heirs.cpp");
      std::set<std::string> overridden;
      for (const std::string& name : names)
         if (errors.find("::" + name + "()' marked 'override', but does not override") == std::string::npos)
            overridden.insert(name);
      return overridden;
   }

   std::string Describe(const std::string& types) {
      Write("a.qadel",
            "import \"qadel/core/base.qadel\";\nnamespace acme = Acme;\nsince qadel.version.version1;\n" +
               types);
      return Compile("a.qadel");
   }

   std::set<std::string> _words;
   std::set<std::string> _classes;  // those of them that are
};

// What is free for a type within the class must not confuse the generated code.
TEST_F(InheritedNames, AreRefusedOrWork) {
   std::string types, users;
   std::set<std::string> described;
   for (const Kind& kind : KINDS) {
      users += kind.word + std::string(" User") + kind.word + " {\n";
      for (const std::string& name : FindNames(kind.classes)) {
         const bool isTaken = Describe(kind.word + std::string(" A { data ") + name + " as \"B\"; }") != "0 ";
         if (isTaken && !_classes.count(name))
            continue;
         users += "   " + name + " my" + name + ";\n";
         if (described.insert(name).second)
            types += "data " + name + " as \"My" + name + "\";\n";
      }
      users += "}\n";
   }
   EXPECT_GT(described.size(), 10);
   ASSERT_EQ(Describe(types + users), "0 ");
   EXPECT_EQ(CompileCpp("-fsyntax-only a.cpp"), "0 ") << types << users;
}

// A method "unlock" would take the place of the lock's own in a host's class; a property "unlocked" would
// not.
TEST_F(InheritedNames, AreRefusedForMethodsThatWouldOverride) {
   const std::vector<std::string>& classes = KINDS[1].classes;
   const std::set<std::string> names = FindNames(classes);
   for (const std::string& owner : classes) {
      const std::set<std::string> overridden = FindOverridden(owner, names);
      EXPECT_LT(overridden.size(), names.size() / 2);
      for (const std::string& name : overridden)
         EXPECT_THAT(Describe("managed A {\n  void " + name + "();\n}"),
                     testing::HasSubstr("needs the C++ name " + name + ", which every "));
   }
}

}  // namespace
