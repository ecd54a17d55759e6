// What qadelc accepts works: descriptions full of names that mean something elsewhere are compiled, loaded
// and served. What it refuses is taken out, line by line, until it accepts the rest.

#include <gmock/gmock.h>

#include <fstream>
#include <random>
#include <regex>
#include <set>
#include <sstream>

#include "compiler.h"
#include "support/longRun.h"

namespace {

typedef std::vector<std::string> Words;

// The empty braces are a default stream iterator, which marks the end. Any run of white space
// parts two words.
Words Split(const std::string& text) {
   std::istringstream stream(text);
   return {std::istream_iterator<std::string>(stream), {}};
}

// The compiler joins adjacent literals without a gap, so each piece but the last ends in a space.
// Without it, "linux " and "unix" would become one word.
const Words MEMBERS = Split(
   // words of C++, and macros
   "class new default int static_assert thread_local char16_t alignas constexpr decltype wchar_t register "
   "linux "
   "unix i386 errno stdin NULL EOF assert major SIGINT Bool Complex min max _x x_ __x _ class_ "
   // what generated classes have, inherit, and call their own parts
   "unlock readLock writeLock beforeWriteLockRelease readLocked unlocked isUnlocked incRef toString refCount "
   "getRefCount type _GetType _getType dataType clone _Invoke result completion item args self object index "
   "value "
   "other partial prefix that diffSet sizeFn fault exception Exception throw createException fields Fields "
   "stub "
   "ref msg faultCause faultMessage dynamicType dynamicProperty properties methods info out tags record base "
   "field "
   // names on the wire, and of built-in types
   "fetch Fetch createFilter retrieveContents login obj key Key id _this this returnval string boolean any "
   "ManagedObject data enum managed task internal since import version "
   // forms of each other, and of namespaces
   "name Name NAME nAME names getName setName isName get set isSet unset is open isOpen getOpen size size_t "
   "std "
   "boost tavor Tavor lumarin Lumarin nasty Nasty");

// Many of these also occur in MEMBERS or TAGS, such as `class`, `string` and `Size`, so a type, a
// member and a tag can meet under one name.
const Words TYPES = Split(
   "Object ObjectImpl Stub StubImpl DataObject Any Type Version Array DataArray MoRef Ref Optional Primitive "
   "Uri URI "
   "Binary DateTime TypeName string String Int Long Size Exit Time Clock class int NULL EOF linux Get Set "
   "Fields "
   "Exception Filter FilterSpec PropertyCollector ManagedObject DynamicData DynamicProperty KeyAnyValue "
   "NotSupported "
   "SystemError InvalidRequest MethodFault RuntimeFault LocalizedMethodFault ArrayOfSize ArrayOfString Nasty "
   "Tavor "
   "Lumarin std Unlock Lock LockMode ChangeListener Name name Names NameStub A B FieldValue ManagedMethod "
   "InvokeCompletion System Service Catalogue Fault Core Result Item RefVector Link LinkField TypeInfo "
   "EnumTypeInfo "
   "StubAdapter RequestContext Box T Dispatch");

const Words TAGS = Split(
   "min max success failure utc realtime EOF NULL SIGINT nAN class default true none a A _a int "
   "string Size kind");

const Words BUILT_IN = Split(
   "boolean byte short int long float double string DateTime URI Binary TypeName MethodName PropertyPath any "
   "ManagedObject MethodFault RuntimeFault KeyAnyValue LocalizableMessage qadel.fault.NotSupported "
   "qadel.query.PropertyCollector.FilterSpec qadel.query.PropertyCollector.Change.Op "
   "qadel.query.PropertyCollector");

// One description, each member and each opening of a block on a line of its own.
class Description {
public:
   // Everything is drawn from one generator, so the seed that a failure reports is enough to make
   // its description again.
   explicit Description(unsigned seed) : _random(seed) {
      _lines = Words{"import \"qadel/core/base.qadel\";", "import \"qadel/core/faults.qadel\";",
                     "import \"qadel/core/propertyCollector.qadel\";"};
      const std::string space = Pick({"nasty", "nasty.string", "linux", "tavor"});
      std::string seen =
         "qadel.version.version0, qadel.version.version1, qadel.version.version2, "
         "qadel.query.version.version1, qadel.query.version.version3";
      // Each version includes itself and what `seen` holds, so version3 normally includes version1
      // and version2. One time in eight a version isn't added to `seen`, and the later ones don't
      // include it. Ids and namespaces can coincide between versions.
      for (const char* number : {"1", "2", "3"}) {
         const std::string version = std::string("nasty.version.version") + number;
         Add("version " + version + " { namespace \"" + Pick({"nasty", "nasty", "other"}) + "\"; id \"" +
             Pick({"1", number, number}) + "\"; service \"" + Pick({"nasty", "nasties"}) + "\"; " +
             Maybe(5, "legacy; ") + Maybe(3, "splitsTasks; ") +
             (Chance(8) ? "" : "task " + space + ".Job; ") + "includes " + seen + ", " + version + "; }");
         seen += Maybe(8, "") + (Chance(8) ? "" : ", " + version);
      }
      Add("namespace " + space + " = " + Pick({"Nasty", "Nasty::Size", "Tavor::Nasty", "Acme"}) + ";");
      Add("since nasty.version.version1;");
      // Declared without a body up front, since the version lines name Job as their task and
      // methods can require something on it. It is also the first entry of the managed types.
      Add("managed Job;");
      for (int i = 0; i < 14; i++)
         AddType("", "");
   }

   // Emptied lines are still written, so line n of the text remains _lines[n - 1] and the numbers
   // in qadelc's answers stay right after each removal.
   std::string GetText() const {
      std::string text;
      for (const std::string& line : _lines)
         text += line + "\n";
      return text;
   }

   // Empties a line, and with it the block that it opens. False when there was nothing left.
   bool Remove(size_t number) {
      // Numbers count from 1. Saying false for an empty line is what ends the caller's loop if
      // qadelc complains about the same line again.
      if (number == 0 || number > _lines.size() || _lines[number - 1].empty())
         return false;
      // Counts open blocks from the given line on. For "data A {", "   string key;" and "}" the
      // depth goes 1, 1, 0, and all three are emptied. For the field alone it is 0 at once, so
      // nothing else goes.
      int depth = 0;
      for (auto line = _lines.begin() + number - 1; line != _lines.end(); ++line) {
         if (line->empty())
            continue;
         // Versions and enums open and close on one line. They end in '}' but don't begin with it,
         // so they count as 0 and go alone.
         depth += line->back() == '{' ? 1 : line->find_first_not_of(' ') == line->find('}') ? -1 : 0;
         line->clear();
         if (depth == 0)
            break;
      }
      return true;
   }

private:
   // True once in `count` times on average, and always for a count of 1, which AddMethod makes use
   // of.
   bool Chance(int count) { return _random() % count == 0; }
   // The text is an argument, so it has been made, with all its random draws, before chance
   // decides whether to keep it.
   std::string Maybe(int count, const std::string& text) { return Chance(count) ? text : ""; }
   // The list must not be empty, as the remainder would divide by zero. The first entries in
   // _types see to that.
   std::string Pick(const Words& choices) { return choices[_random() % choices.size()]; }
   // One that means something elsewhere, or one that doesn't.
   std::string PickName(const Words& choices) {
      return Chance(4) ? "plain" + std::to_string(_random() % 1000) : Pick(choices);
   }
   std::string PickSince() { return Maybe(6, " since nasty.version.version" + Pick({"1", "2", "3"})); }

   void Add(const std::string& line) { _lines.push_back(line); }

   // Writes a type and, for all kinds but enums, its nested types and members. The name joins
   // _types only at the end, so bases and members are picked from types already written. Names may
   // repeat, and then qadelc decides.
   void AddType(const std::string& outer, const std::string& indent) {
      const std::string kind = Pick({"data", "data", "fault", "enum", "managed"});
      const std::string name = PickName(TYPES);
      const std::string fullName = outer.empty() ? name : outer + "." + name;
      // A base is of the same kind as the type itself. Enums get none.
      const std::string base =
         !_types[kind].empty() && kind != "enum" ? Maybe(3, " : " + Pick(_types[kind])) : "";
      std::string head = indent + kind + " " + name + base;
      head += Maybe(5, " as \"" + PickName(TYPES) + "\"") + PickSince() + " {";
      if (kind == "enum") {
         // Kept on one line, so a refusal takes out the whole enum. The two picked tags may be
         // equal, while "plain" is not in TAGS and can't clash with them.
         Add(head + " " + Pick(TAGS) + ", " + Pick(TAGS) + ", plain }");
      } else {
         Add(head);
         // Each level indents by three spaces, so types at 0 and 3 can hold others and those at 6
         // can't: nesting ends two levels below the top.
         while (indent.size() < 6 && Chance(2))
            AddType(fullName, indent + "   ");
         Add(indent + "   string key;");
         // Goes on four times out of five, which gives four fields on average. The loop for
         // methods below gives three.
         while (!Chance(5))
            Add(indent + "   " + MakeField() + Maybe(9, " requires \"A.B\"") + Maybe(9, " message \"%1\"") +
                ";");
         while (kind == "managed" && !Chance(4))
            AddMethod(indent + "   ");
         Add(indent + "}");
      }
      _types[kind].push_back(fullName);
   }

   // Only what is optional can be a link: nobody fills a required one at random.
   std::string MakeType() {
      // Half of the types are built in, the others come from what this description has declared so
      // far.
      const std::string type =
         Pick(Chance(2) ? BUILT_IN : _types[Pick({"data", "fault", "enum", "managed"})]);
      const std::string array = Maybe(3, "[]");
      const std::string optional = Maybe(3, "?");
      // Modifiers differ for arrays and single values, so a pick at least suits the shape. A full
      // example is "link list int[]?".
      const Words modifiers = !array.empty() ? Words{"list ", "set ", "map ", "linkable "}
                                             : Words{"secret ", "readonly ", "stringlink "};
      return (optional.empty() ? "" : Maybe(8, "link ")) + Maybe(6, Pick(modifiers)) + type + array +
             optional;
   }
   std::string MakeField() { return MakeType() + " " + PickName(MEMBERS) + PickSince(); }

   void AddMethod(const std::string& indent) {
      const std::string name = PickName(MEMBERS);
      std::string parameters;
      // Each further parameter has an even chance, so a method has one on average and often none.
      while (Chance(2))
         parameters += (parameters.empty() ? "" : ", ") + MakeField();
      if (Chance(4))
         parameters += (parameters.empty() ? "" : ", ") + Pick(BUILT_IN) + "! " + PickName(MEMBERS);
      const std::string kind = Pick({"", "", "", "internal ", "task "});
      const std::string end = kind == "task " ? "_Task" : "";
      // A task has the count 1 here and so always gets an `as` name, which ends in "_Task". Other
      // methods get one a quarter of the time, without that ending.
      Add(indent + kind + (Chance(3) ? "void" : MakeType()) + " " + name + "(" + parameters + ")" +
          Maybe(end.empty() ? 4 : 1, " as \"" + PickName(MEMBERS) + end + "\"") + PickSince() +
          Maybe(5, " requires \"A.B\" on Job") + Maybe(3, " throws " + Pick(_types["fault"])) + ";");
   }

   std::mt19937 _random;
   Words _lines;
   // Each kind starts with one entry, so that Pick has something to choose before the first type
   // of that kind is written.
   std::map<std::string, Words> _types = {
      {"data", {"KeyAnyValue"}}, {"fault", {"RuntimeFault"}}, {"enum", {"int"}}, {"managed", {"Job"}}};
};

// Gives each operation of the managed types a body, which notes that it ran.
std::string Implement(const std::string& header) {
   // Procedures must go first. The second pattern would match them too and add a `return {}`,
   // which a void function can't have. Once replaced, they no longer end in "= 0;" and are passed
   // over.
   static const std::regex procedure(R"((virtual void (\w+)\([^;]*\)) =\s+0;)");
   static const std::regex function(R"((virtual [^;(]*\b(\w+)\([^;]*\)) =\s+0;)");
   const std::string text = std::regex_replace(header, procedure, "$1 { ::gTrial->ran.push_back(\"$2\"); }");
   // The empty value that a body returns doesn't matter, since Served replaces it with the trial's
   // answer. Only the noted name counts.
   return std::regex_replace(text, function, "$1 { ::gTrial->ran.push_back(\"$2\"); return {}; }");
}

// Makes an object of each managed type that the header declares.
std::string WriteHost(const std::string& header) {
   // gTrial is set before anything else because each Serve call adds to its objects. The code sits
   // inside namespace Tavor, where the type names taken from the header can be looked up as they
   // are written there.
   std::string host =
      "#include <a.cpp>\nnamespace Tavor {\nextern \"C\" TAVOR_PUBLIC void Serve(Trial& trial) {\n   gTrial "
      "= &trial;\n";
   static const std::regex declaration(R"(Type\* GetType(<.*>)\(\);)");
   // The group includes the angle brackets, so a declaration with <Nasty::Job> gives
   // "::Serve<Nasty::Job>();". Types that aren't managed are listed as well, and Serve does
   // nothing for them.
   for (std::sregex_iterator type(header.begin(), header.end(), declaration), end; type != end; ++type)
      host += "   ::Serve" + type->str(1) + "();\n";
   return host + "}\n}\n";
}

class RandomDescriptions : public CompilerTest {
protected:
   // What qadelc says in the end.
   std::string CompileWhatIsAccepted(Description& description) {
      // An answer is the exit status, a space and the output. Only status 1 with exactly one line
      // about a.qadel counts as a refusal, since '.' stops at a line's end. A crash or a second
      // message is returned as it is and fails the test.
      static const std::regex refusal("1 a.qadel:(\\d+): .*\n");
      while (true) {
         Write("a.qadel", description.GetText());
         const std::string answer = Compile("--register a.qadel");
         std::smatch match;
         // Each pass empties at least one more line or returns, so the loop comes to an end.
         if (!std::regex_match(answer, match, refusal) || !description.Remove(std::stoi(match[1])))
            return answer;
      }
   }

   // Compiles the host as its author would, with the standard headers in front.
   std::string BuildHost() {
      // The header is read once, before it is overwritten. trial.h must stand in front of it,
      // because the new bodies use gTrial.
      const std::string header = ReadFile(_folder / "out/a.h");
      Write("out/a.h", "#include <bits/stdc++.h>\n#include <qadel/trial.h>\n" + Implement(header));
      Write("out/host.cpp", WriteHost(header));
      return CompileCpp("-shared -fPIC -o host.so host.cpp");
   }
};

TEST_F(RandomDescriptions, WorkWhenTheyAreAccepted) {
   RunWithSeeds(1, [this](unsigned seed) {
      Description description(seed);
      ASSERT_EQ(CompileWhatIsAccepted(description), "0 ") << description.GetText();
      // "0 " means status 0 and no output at all. A host that doesn't compile isn't run, and its
      // compiler messages become the outcome that is reported with the description.
      std::string outcome = BuildHost();
      if (outcome == "0 ")
         outcome = RunProgram("described_host", _folder / "out/host.so");
      if (outcome != "0 ")
         ADD_FAILURE() << description.GetText() << outcome;
   });
}

}  // namespace
