// What qadelc says about descriptions that make no sense, and how what it writes fits into a build.

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "support/builtProgram.h"

namespace {

namespace fs = std::filesystem;

// The exit code and what the program printed.
std::string RunProgram(const std::string& name, const std::string& arguments) {
   const Lumarin::System::SysCommandSpec program = BuiltProgram(name);
   std::string command = program.command;
   for (const std::string& argument : program.arguments)
      command += " " + argument;
   FILE* output = popen((command + " " + arguments + " 2>&1").c_str(), "r");
   std::string text;
   for (int c; (c = fgetc(output)) != EOF;)
      text += static_cast<char>(c);
   const int status = pclose(output);
   return std::to_string(WEXITSTATUS(status)) + " " + text;
}

class CompilerTest : public testing::Test {
protected:
   CompilerTest() {
      std::string name = fs::temp_directory_path() / "qadelc.XXXXXX";
      _folder = mkdtemp(name.data());
   }
   ~CompilerTest() override { fs::remove_all(_folder); }

   void Write(const std::string& name, const std::string& text) { std::ofstream(_folder / name) << text; }

   // The exit code and what the compiler printed, with the folder's name taken out.
   std::string Compile(const std::string& name) {
      const std::string folder = _folder.string();
      std::string text =
         RunProgram("qadelc", "-I " + folder + " -I " TEST_DATA_DIR "/../.. -o " + folder + "/out " + name);
      for (size_t at; (at = text.find(folder + "/")) != std::string::npos;)
         text.erase(at, folder.size() + 1);
      return text;
   }

   fs::path _folder;
};

TEST_F(CompilerTest, MessagesNameFileLineAndFault) {
   const std::string head =
      "import \"qadel/core/base.qadel\";\n"
      "namespace acme = Acme;\n"
      "since qadel.version.version1;\n";
   const struct {
      const char* text;  // from line 4 on
      const char* message;
   } cases[] = {
      {"data A {\n  string name\n}", "6: expected ';', found '}'"},
      {"data A {\n  string name;", "5: expected a type, found the end of the file"},
      {"data 9A;", "4: expected the name of the type, found '9A'"},
      {"struct A;",
       "4: expected import, namespace, since, version, data, fault, enum or managed, found 'struct'"},
      {"data A as \"a", "4: a text ends on its line and holds no backslash"},
      {"data A {\n  Strin name;\n}", "5: unknown type Strin"},
      {"data A since acme.version1;", "4: unknown version acme.version1"},
      {"data A;\n\ndata A;", "6: a second acme.A; the first stands in a.qadel:4"},
      {"data A {\n  int a;\n  int a;\n}", "6: a second member a"},
      {"enum A { b, B }", "4: a second tag B"},
      {"managed A {\n  int b;\n  int getB();\n}",
       "6: the method getB needs the C++ name GetB, which the field b has"},
      {"data A {\n  int b;\n  int B;\n}", "6: the field B needs the C++ name GetB, which the field b has"},
      {"data A {\n  int b;\n}\ndata B : A;\ndata C : B {\n  int b;\n}",
       "9: the field b needs the C++ name GetB, which the field b of acme.A has"},
      {"fault A {\n  string msg;\n}", "5: the field msg needs the C++ name GetMsg, which every fault has"},
      {"data A {\n  int refCount;\n}",
       "5: the field refCount needs the C++ name GetRefCount, which every object has"},
      {"managed Port {\n  void port();\n}",
       "5: the method port needs the C++ name Port, which the type acme.Port has"},
      {"data Set {\n  int a;\n}", "4: the type acme.Set needs the C++ name Set, which every data type has"},
      {"// C:\\ \ndata A;",
       "4: a comment must not end in a backslash: in C++ it would swallow the next line"},
      {"data A {\n  link B b;\n}\ndata B {\n  int key;\n}",
       "5: acme.B can't be linked: it has no field 'string key'"},
      {"data A {\n  linkable A[] b;\n}", "5: acme.A can't be linked: it has no field 'string key'"},
      {"version acme.v1 {\n  includes qadel.version.version0;\n}",
       "4: acme.v1 must include itself, or it sees none of its own types"},
      {"version acme.v1 {\n  includes v1;\n  task acme.Job;\n}", "6: unknown type acme.Job"},
      {"data A since version.version2;", "4: unknown version version.version2"},
      {"data A {\n  int! b;\n}", "5: only a parameter is demanded by '!'"},
      {"data A : RuntimeFault;", "4: qadel.RuntimeFault is of another kind than acme.A"},
      {"data A : B;\ndata B;", "4: acme.B must stand above the types that it is the base of"},
      {"data A {\n  B b;\n}\nenum B { c }", "5: acme.B must stand above what uses it"},
      {"data A {\n  link int b;\n}", "5: only data objects can be linked, not int"},
      {"data A {\n  set int b;\n}", "5: a list, set or map is an array: write [] behind its type"},
      {"data A {\n  void b;\n}", "5: only a method is void"},
      {"managed A {\n  void b() throws A;\n}", "5: acme.A is no fault"},
      {"managed A {\n  void b() requires \"X\" on string;\n}", "5: string is no managed type"},
      {"managed A {\n  task int b;\n}", "5: only a method is internal or a task"},
      {"managed A {\n  void b() as \"C\";\n  void c();\n}",
       "6: a second method C on the wire in qadel.version.version1"},
      {"import \"a.qadel\";", "4: a.qadel imports itself"},
      {"import \"b.qadel\";", "4: no file b.qadel in the include folders"},
   };
   for (const auto& c : cases) {
      Write("a.qadel", head + c.text);
      EXPECT_EQ(Compile("a.qadel"), std::string("1 a.qadel:") + c.message + "\n") << c.text;
   }
}

TEST_F(CompilerTest, TypesNeedNamespaceAndVersion) {
   Write("a.qadel", "data A;");
   EXPECT_EQ(Compile("a.qadel"), "1 a.qadel:1: a namespace must stand above the first type\n");
   Write("a.qadel", "namespace a = A;\ndata B;");
   EXPECT_EQ(Compile("a.qadel"), "1 a.qadel:2: a.B has no version: write 'since' behind it or above\n");
}

// Otherwise all that includes the header would be compiled again. But make must see that the run has been.
TEST_F(CompilerTest, LeavesUnchangedFilesAlone) {
   Write("a.qadel",
         "import \"qadel/core/base.qadel\";\nnamespace a = A;\nsince qadel.version.version1;\ndata B;");
   const std::string arguments = "--deps " + (_folder / "out/a.d").string() + " a.qadel";
   ASSERT_EQ(Compile(arguments), "0 ");
   const fs::file_time_type longAgo = fs::file_time_type::clock::now() - std::chrono::hours(1);
   fs::last_write_time(_folder / "out/a.h", longAgo);
   fs::last_write_time(_folder / "out/a.d", longAgo);
   ASSERT_EQ(Compile(arguments), "0 ");
   EXPECT_EQ(fs::last_write_time(_folder / "out/a.h"), longAgo);
   EXPECT_GT(fs::last_write_time(_folder / "out/a.d"), longAgo);
}

TEST(LibrariesWithTypes, LiveSideBySideAndAreNeverUnloaded) {
   EXPECT_EQ(RunProgram("plugin_host", PROGRAM_DIR "/../lib/libports_plugin.so " PROGRAM_DIR
                                                   "/../lib/libfirmware_plugin.so"),
             "0 ports.Port\nfirmware.Image\n");
}

}  // namespace
