// What qadelc says about descriptions that make no sense, and how what it writes fits into a build.

#include "compiler.h"

namespace {

// Ends what qadelc says about names that C++ has no room for.
#define RENAME ". Rename it; behind a type or method, 'as' keeps the name on the wire"

// Goes through the faults that a single description can have: broken syntax, unknown or doubled
// names, names that collide once they are turned into C++, and kinds that don't fit together. Each
// must end the run with code 1 and one message that begins with the file and the line.
TEST_F(CompilerTest, MessagesNameFileLineAndFault) {
   // These three lines come before each case, so a change in their number shifts every expected
   // line.
   const std::string head =
      "import \"qadel/core/base.qadel\";\n"
      "namespace acme = Acme;\n"
      "since qadel.version.version1;\n";
   const struct {
      const char* text;  // from line 4 on
      // Many messages rest on how C++ names are built. A field b gets the accessor GetB, so a
      // field B and a method getB collide with it, also through a base two steps up. The word
      // class gets an underscore and then meets a field class_. Tags join the name of their enum
      // in capitals: b_c in A and c in A_b both give A_B_C.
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
       "6: the method getB needs the C++ name GetB, which the field b has" RENAME},
      {"data A {\n  int b;\n  int B;\n}",
       "6: the field B needs the C++ name GetB, which the field b has" RENAME},
      {"data A {\n  int b;\n}\ndata B : A;\ndata C : B {\n  int b;\n}",
       "9: the field b needs the C++ name GetB, which the field b of acme.A has" RENAME},
      {"fault A {\n  string msg;\n}",
       "5: the field msg needs the C++ name GetMsg, which every fault has" RENAME},
      {"data A {\n  int refCount;\n}",
       "5: the field refCount needs the C++ name GetRefCount, which every object has" RENAME},
      {"managed Port {\n  void port();\n}",
       "5: the method port needs the C++ name Port, which the type acme.Port has" RENAME},
      {"data Set {\n  int a;\n}",
       "4: the type acme.Set needs the C++ name Set, which every data type has" RENAME},
      {"data A {\n  int class;\n  int class_;\n}",
       "6: class_ is called class_ in C++, and so is class: rename one of them"},
      {"data class;",
       "4: the type acme.class needs the C++ name Acme::class, which is a word of C++ or a macro of its "
       "headers" RENAME},
      {"data A {\n  data EOF;\n}",
       "5: the type acme.A.EOF needs the C++ name EOF, which is a word of C++ or a "
       "macro of its headers" RENAME},
      {"data Tavor;",
       "4: the type acme.Tavor needs the C++ name Acme::Tavor, which hides the namespace Tavor" RENAME},
      {"enum A { b_c }\nenum A_b { c }",
       "5: the tag c of acme.A_b needs the C++ name Acme::A_B_C, which the tag b_c of acme.A has" RENAME},
      {"managed A {\n  void unlock();\n}",
       "5: the method unlock needs the C++ name Unlock, which every managed object has" RENAME},
      {"managed A {\n  void run();\n}\nmanaged B : A {\n  void run() as \"RunB\";\n}",
       "8: the method run needs the C++ name Run, which the method run of acme.A has" RENAME},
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
      {"import \"a.qadel\";", "4: a.qadel imports itself"},
      {"import \"b.qadel\";", "4: no file b.qadel in the include folders"},
   };
   for (const auto& c : cases) {
      Write("a.qadel", head + c.text);
      // The whole output is compared, so a second message after the first would fail the case.
      // Compile puts the exit code in front and takes the folder's name out of the text.
      EXPECT_EQ(Compile("a.qadel"), std::string("1 a.qadel:") + c.message + "\n") << c.text;
   }
}

// These descriptions make sense in themselves, but a peer that speaks one of the versions could
// not tell two things apart, or would meet a type that its version doesn't have.
TEST_F(CompilerTest, RefusesWhatPeersWouldStumbleOver) {
   // Both acme versions see the built-in faults and the property collector, so their names on the
   // wire are taken too. The cases with NotSupported and createFilter depend on it.
   const std::string core = "includes qadel.version.version0, qadel.query.version.version1, ";
   // The head takes six lines. Version v1 says with 'task ManagedObject;' what a task answers
   // with, and v2 does not, which the case of a task since v2 needs. Types without a 'since' of
   // their own belong to v1.
   const std::string head =
      "import \"qadel/core/faults.qadel\";\nimport \"qadel/core/propertyCollector.qadel\";\n"
      "version acme.v1 { service \"acme\"; id \"1\"; task ManagedObject; " +
      core +
      "v1; }\n"
      "version acme.v2 { service \"acme\"; id \"2\"; " +
      core +
      "v1, v2; }\n"
      "namespace acme = Acme;\nsince v1;\n";
   const struct {
      // In the typical case A exists since v2, while B and its field a count from v1. A caller of
      // v1 would then be told of a field whose type it doesn't know, and the '?' behind the type
      // doesn't help.
      std::string text;  // from line 7 on
      // The advice depends on whose version lacks the type. One of the description's own can be
      // told to include more, or the member can start later with 'since'. A built-in version can't
      // be changed, so there the message asks for a version of one's own. A parameter demanded by
      // '!' can't start later than its method, since older callers have no way to send it.
      std::string message;
   } cases[] = {
      {"version acme.v3 { service \"acme\"; id \"2\"; includes v3; }",
       "7: acme.v3 has the namespace \"acme\" and the id \"2\", and so has acme.v2: peers could not tell "
       "them apart"},
      {"managed A {\n  task A run();\n}",
       "8: the task run needs a name on the wire that ends in _Task: write 'as \"Run_Task\"' behind it"},
      {"managed A {\n  task A run() as \"Run_Task\" since v2;\n}",
       "8: acme.v2 doesn't say what the task run answers with: write 'task TYPE;' there"},
      {"managed A {\n  void run(int _this);\n}",
       "8: a call names its object by _this: call the parameter otherwise"},
      {"managed A {\n  void fetch();\n}",
       "8: a second method Fetch on the wire in acme.v1, beside the way to read a "
       "property: give acme.A.fetch another name there with 'as'"},
      {"managed A {\n  void createFilter();\n}",
       "8: a second method CreateFilter on the wire in acme.v1, beside "
       "qadel.query.PropertyCollector.createFilter: "
       "give acme.A.createFilter another name there with 'as'"},
      {"managed A {\n  void b() as \"C\";\n  void c() since v2;\n}",
       "9: a second method C on the wire in acme.v2, beside acme.A.b: give acme.A.c another name there with "
       "'as'"},
      {"fault NotSupported;",
       "7: a second type NotSupported on the wire in acme.v1, beside "
       "qadel.fault.NotSupported: give acme.NotSupported another name there with 'as'"},
      {"enum Int { a }",
       "7: a second type Int on the wire in acme.v1, beside the built-in int: give acme.Int another "
       "name there with 'as'"},
      {"data ArrayOfPorts;",
       "7: ArrayOfPorts on the wire means an array: give acme.ArrayOfPorts another name there with 'as'"},
      {"data A since v2;\ndata B {\n  A? a;\n}",
       "9: acme.v1 sees the field a, but not its type acme.A: write 'since' "
       "behind it, with the version of the type"},
      {"data A since v2;\nmanaged B {\n  A a();\n}",
       "9: acme.v1 sees the method a, but not its result acme.A: write 'since' behind it, with the version "
       "of the result"},
      {"data A since v2;\nmanaged B {\n  task A? run() as \"Run_Task\";\n}",
       "9: acme.v1 sees the method run, but not its result acme.A: write 'since' behind it, with the version "
       "of the result"},
      {"managed A since v2;\nmanaged B {\n  void run(A[] a);\n}",
       "9: acme.v1 sees the parameter a, but not its type acme.A: write 'since' behind it, with the version "
       "of the type"},
      {"data A since qadel.version.version1 {\n  URI home;\n}",
       "8: qadel.version.version1 sees the field home, but not its type qadel.URI: write 'since' with a "
       "version of your own, and let it include qadel.version.version2"},
      {"managed A {\n  task A run() as \"Run_Task\" since qadel.version.version1;\n}",
       "8: qadel.version.version1 doesn't say what the task run answers with: write 'since' with a version "
       "of your own, and write 'task TYPE;' there"},
      {"data A {\n  URI home;\n}",
       "8: acme.v1 sees the field home, but not its type qadel.URI: let it include qadel.version.version2"},
      {"version acme.v3 { service \"acme\"; id \"3\"; includes qadel.version.version0, v3; }\ndata A;\n"
       "managed B {\n  void run(A a since v3) since v3;\n}",
       "10: acme.v3 sees the parameter a, but not its type acme.A: let it include acme.v1"},
      {"managed A {\n  void run(int! speed since v2);\n}",
       "8: callers of acme.v1 can't give the parameter speed, "
       "which '!' demands: write '?' in its place"},
   };
   for (const auto& c : cases) {
      Write("a.qadel", head + c.text);
      EXPECT_EQ(Compile("a.qadel"), "1 a.qadel:" + c.message + "\n") << c.text;
   }
}

TEST_F(CompilerTest, TypesNeedNamespaceAndVersion) {
   // The missing namespace is reported first, though the version is missing as well.
   Write("a.qadel", "data A;");
   EXPECT_EQ(Compile("a.qadel"), "1 a.qadel:1: a namespace must stand above the first type\n");
   // With the namespace in place, the same check goes on to the version.
   Write("a.qadel", "namespace a = A;\ndata B;");
   EXPECT_EQ(Compile("a.qadel"), "1 a.qadel:2: a.B has no version: write 'since' behind it or above\n");
}

// Otherwise all that includes the header would be compiled again. But make must see that the run has been.
TEST_F(CompilerTest, LeavesUnchangedFilesAlone) {
   Write("a.qadel",
         "import \"qadel/core/base.qadel\";\nnamespace a = A;\nsince qadel.version.version1;\ndata B;");
   const std::string arguments = "--deps " + (_folder / "out/a.d").string() + " a.qadel";
   // The empty rest behind the code means that a run without faults prints nothing.
   ASSERT_EQ(Compile(arguments), "0 ");
   // Setting the times back by an hour makes a rewrite visible even where the file system keeps
   // coarse times.
   const fs::file_time_type longAgo = fs::file_time_type::clock::now() - std::chrono::hours(1);
   fs::last_write_time(_folder / "out/a.h", longAgo);
   fs::last_write_time(_folder / "out/a.d", longAgo);
   // The description has not changed, so this run would write the same header again.
   ASSERT_EQ(Compile(arguments), "0 ");
   EXPECT_EQ(fs::last_write_time(_folder / "out/a.h"), longAgo);
   EXPECT_GT(fs::last_write_time(_folder / "out/a.d"), longAgo);
}

// The counterpart to the refusals above: uses of newer types that are accepted although the member
// itself counts from v1.
TEST_F(CompilerTest, OlderCallersNeedNotSeeEveryType) {
   // Port, Report and Mode exist since v2, while Device counts from v1. An optional result passes
   // here, while a demanded one is refused above. A single Port passes as a parameter, while an
   // array of managed objects does not. As fields of a managed object, both the array of ports and
   // the URI pass, though a URI field in a data type is refused when the version lacks it.
   Write("a.qadel",
         "import \"qadel/core/base.qadel\";\n"
         "version acme.v1 { service \"acme\"; id \"1\"; includes qadel.version.version0, v1; }\n"
         "version acme.v2 { service \"acme\"; id \"2\"; includes qadel.version.version0, v1, v2; }\n"
         "namespace acme = Acme;\nsince v1;\n"
         "managed Port since v2;\ndata Report since v2;\nenum Mode since v2 { fast }\n"
         "data Test : Report {\n  Report[]? others;\n  Mode? mode;\n}\n"
         "managed Device {\n  Port first;\n  Port[] ports;\n  Report? test(Port port, Report? last, "
         "Report[]? others);\n  URI? home;\n}\n");
   EXPECT_EQ(Compile("a.qadel"), "0 ");
}

// Two methods share the name Reset on the wire: reset gets it from its own name, and resetPort
// takes it by 'as' from v2 on. Whether that is allowed depends on which version stands first in
// the includes of v2.
TEST_F(CompilerTest, AVersionThatStandsInFrontMayReplaceAMethod) {
   const std::string types =
      "namespace acme = Acme;\nsince v1;\n"
      "managed Device {\n  void reset();\n  void resetPort(int port) as \"Reset\" since v2;\n}\n";
   const auto describe = [&](const std::string& order) {
      return "import \"qadel/core/base.qadel\";\n"
             "version acme.v1 { service \"acme\"; id \"1\"; includes v1, qadel.version.version0; }\n"
             "version acme.v2 { service \"acme\"; id \"2\"; includes " +
             order + ", qadel.version.version0; }\n" + types;
   };
   // With v2 in front, its own method comes before the one that it takes over from v1.
   Write("a.qadel", describe("v2, v1"));
   EXPECT_EQ(Compile("a.qadel"), "0 ");
   // With v1 in front, the older method already holds the name, and the newer one is refused as a
   // second Reset.
   Write("a.qadel", describe("v1, v2"));
   EXPECT_THAT(Compile("a.qadel"), testing::HasSubstr("8: a second method Reset on the wire in acme.v2"));
}

// Names that are taken only in C++, where something else can stand for them.
TEST_F(CompilerTest, GivesWayToMacrosAndInheritedNames) {
   // Here the compiler finds another C++ name by itself instead of asking for one. EOF, errno and
   // linux are macros, the last only in GCC's dialect, and Any is also a class of Tavor. Door and
   // Shelf come near the locking names of managed objects. A method unlock is refused above, but
   // open may be called Unlock on the wire, since its C++ name stays Open.
   Write("a.qadel",
         "import \"qadel/core/base.qadel\";\nnamespace acme = Acme;\nsince qadel.version.version1;\n"
         "enum Size { min, max, EOF }\nenum Poll { in }\nenum Cpu { count }\n"
         "data Object;\ndata Any;\n"
         "managed Stub {\n  data Part;\n}\nmanaged Engine : Stub {\n  Stub.Part first;\n}\n"
         "managed Rack {\n  data ObjectImpl;\n  ObjectImpl[] parts;\n}\n"
         "data Crate {\n  int linux;\n  int Complex;\n  Size Size;\n  Object object;\n  Any any;\n}\n"
         "managed Door {\n  enum LockMode { open, closed }\n  boolean unlocked;\n  LockMode mode;\n"
         "  int effectiveRequestContext;\n  boolean isReadLocked();\n}\n"
         "managed Shelf {\n  Object stub(MethodFault why, int errno, Any any);\n  void open() as "
         "\"Unlock\";\n}\n");
   // The checks below read what this run writes, so the test stops here if it fails.
   ASSERT_EQ(Compile("a.qadel"), "0 ");
   // The header named here brings in the whole standard library with its macros before the
   // generated code, so a name that one of them replaces shows up as an error. Checking the syntax
   // is enough, as nothing is linked or run.
   EXPECT_EQ(CompileCpp("-fsyntax-only -include bits/stdc++.h a.cpp"), "0 ");
   const std::string header = ReadFile(_folder / "out/a.h");
   // The first letter of a tag is raised, which keeps min and max clear of macros in small
   // letters, but EOF needs an underscore.
   EXPECT_THAT(header, testing::HasSubstr("enum class Size { Min, Max, EOF_ };"));
   EXPECT_THAT(header, testing::HasSubstr("SIZE_MIN = \"min\";"));
   // SIZE_MAX is a macro of the C headers, so its constant gets an underscore, while SIZE_MIN is
   // free and keeps its name. The text itself stays max, so peers notice nothing.
   EXPECT_THAT(header, testing::HasSubstr("SIZE_MAX_ = \"max\";"));
   // Macros that harm no constant: one stands for itself, the other takes arguments.
   EXPECT_THAT(header, testing::HasSubstr("POLL_IN = \"in\";"));
   EXPECT_THAT(header, testing::HasSubstr("CPU_COUNT = \"count\";"));
}

TEST(LibrariesWithTypes, LiveSideBySideAndAreNeverUnloaded) {
   // One process loads both libraries, and one type name from each is expected, in the order of
   // the arguments. The code 0 in front also requires that the program ends normally with both
   // still loaded.
   EXPECT_EQ(RunProgram("plugin_host", PROGRAM_DIR "/../lib/libports_plugin.so " PROGRAM_DIR
                                                   "/../lib/libfirmware_plugin.so"),
             "0 ports.Port\nfirmware.Image\n");
}

}  // namespace
