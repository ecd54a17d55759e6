/*
 * Checks what the library takes from the operating system: memory sizes, text encodings,
 * directories, files, pipes and child processes. The process tests go through Script, which starts
 * a shell and attaches a sink that collects its standard output. A test then sends input, waits,
 * or drops one of the two references and looks at what became of the process. Some tests change
 * what the whole process shares, such as standard output or the handling of a signal, and put it
 * back before they end.
 */
#include <lumarin/system.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <thread>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <lumarin/date_time.h>
#include <lumarin/exception.h>

using namespace Lumarin;
using namespace Lumarin::System;

namespace {

// A folder for one test.
class Folder {
public:
   Folder() {
      // mkdtemp writes the folder's real name over the X's, so this must be a writable array and
      // not a pointer to a literal.
      char name[] = "/tmp/lumarin_test_XXXXXX";
      path = mkdtemp(name);
   }
   ~Folder() { std::system(("rm -r " + path).c_str()) == 0 ? void() : ADD_FAILURE() << path; }

   std::string path;
};

std::string ReadAll(Reader* reader) {
   std::string text;
   // Much smaller than the texts read, so one text takes many calls. A negative count ends the
   // loop; a count of zero would append nothing and go on.
   char buffer[10];
   int count;
   while ((count = reader->Read(buffer, sizeof buffer)) >= 0)
      text.append(buffer, count);
   return text;
}

Ref<SysCommand> MakeCommand(const SysCommandSpec& spec) {
   Ref<SysCommand> command;
   GetSystemFactory()->CreateSysCommand(spec, command);
   return command;
}

// A running shell script with everything that it writes to standard output.
struct Script {
   // With "-c", the shell takes "name" as $0 and the argument after it as $1. That argument holds
   // quotes and a dollar sign, which must arrive unexpanded.
   explicit Script(const std::string& text, const std::vector<std::string>& environment = {},
                   const std::string& directory = "")
      : command(MakeCommand(
           {"/bin/sh", {"-c", text, "name", "first \"$HOME\" argument"}, environment, directory})) {
      EXPECT_TRUE(command->Start()) << command->GetErrorText();
      Ref<Reader> stream;
      command->GetOutput(1, stream);
      CreateReadStreamSink(stream, -1, output);
   }
   std::string GetOutput() {
      EXPECT_TRUE(output->WaitDone(30000000));
      std::string text;
      output->GetData(text);
      return text;
   }

   Ref<SysCommand> command;
   Ref<ReadStreamSink> output;
};

bool IsRunning(const std::string& process) {
   // Signal 0 delivers nothing and just asks whether the process exists. One that has ended but
   // was not waited for still counts as existing.
   return kill(std::stoi(process), 0) == 0;
}

}  // namespace

TEST(System, EstimatesHeapBlocks) {
   // The expected numbers follow from adding 4, rounding up to a multiple of 8 and taking at least
   // 16: 13 gives 17, then 24, and 20 gives exactly 24. Zero stays zero, and the largest size
   // stops at the last multiple of 8 instead of wrapping round.
   const unsigned sizes[][2] = {{0, 0},   {1, 16},  {4, 16},  {5, 16},    {12, 16},
                                {13, 24}, {20, 24}, {21, 32}, {100, 104}, {4294967295u, 4294967288u}};
   for (const auto& [size, onHeap] : sizes) {
      EXPECT_EQ(GetAllocSize(size), size);
      EXPECT_EQ(GetAllocSizeOnHeap(size), onHeap) << size;
   }
}

TEST(System, ConvertsWholeCodePoints) {
   // The first and last code points of the encoded lengths: one byte up to 0x7F, two up to 0x7FF,
   // three up to 0xFFFF, then four. The text has a zero inside, so its length of 22 must be given.
   const std::wstring points = {L'a', 0x7F, 0x80, 0x7FF, 0x800, 0xFFFF, 0x10000, 0x10FFFF, 0, L'z'};
   const std::string text("a\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBF\0z",
                          22);
   EXPECT_EQ(UTF8ToUTF16(text), points);
   EXPECT_EQ(UTF16ToUTF8(points), text);

   const char* const malformed[] = {
      "\x80",              // a byte that begins nothing
      "\xFF",              // one that stands nowhere
      "\xC3",              // too short
      "\xC0\xAF",          // longer than need be
      "\xED\xA0\x80",      // a surrogate
      "\xF4\x90\x80\x80",  // above the last code point
   };
   for (const std::string part : malformed)
      EXPECT_EQ(UTF8ToUTF16("<" + part + ">"), L"<\xFFFD>") << testing::PrintToString(part);
   EXPECT_EQ(UTF16ToUTF8({0xD800, 0x110000, static_cast<wchar_t>(-1)}),
             "\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD");
}

TEST(File, ListsADirectoryInByteOrder) {
   const Folder folder;
   std::ofstream(folder.path + "/b");
   std::ofstream(folder.path + "/.hidden");
   std::ofstream(folder.path + "/\xC3\xA4");
   mkdir((folder.path + "/B").c_str(), 0700);
   std::vector<std::string> names = {"old"};
   // A plain file is no directory and gives -1. The next call must drop the "old" entry, and its
   // count of 4 leaves no room for "." and "..".
   EXPECT_EQ(File::ListDirectory(folder.path + "/b", names), -1);
   EXPECT_EQ(File::ListDirectory(folder.path, names), 4);
   EXPECT_THAT(names, testing::ElementsAre(".hidden", "B", "b", "\xC3\xA4"));
   EXPECT_GT(File::ListDirectory("", names), 0);
}

TEST(File, ReadsToTheEnd) {
   const Folder folder;
   // Not a multiple of ReadAll's ten bytes, so the last read that brings data brings a single one.
   const std::string text(100001, 'x');
   std::ofstream(folder.path + "/file") << text;
   Ref<Reader> reader;
   GetSystemFactory()->CreateFileReader(folder.path + "/file", reader);
   EXPECT_EQ(ReadAll(reader), text);
   char byte;
   EXPECT_LT(reader->Read(&byte, 1), 0);
   reader->Close();
   reader->Close();
   EXPECT_THROW(GetSystemFactory()->CreateFileReader(folder.path, reader), FileIOException);
   try {
      GetSystemFactory()->CreateFileReader(folder.path + "/none", reader);
      ADD_FAILURE();
   } catch (const FileIOException& error) {
      EXPECT_EQ(error.GetMessage(), folder.path + "/none: No such file or directory");
   }
}

TEST(File, WritingToABrokenPipeRaisesNoSignal) {
   int ends[2];
   ASSERT_EQ(pipe(ends), 0);
   // With the reading end closed, a write fails with EPIPE and by default also raises SIGPIPE,
   // which would end the test program.
   close(ends[0]);
   const int standardOutput = dup(STDOUT_FILENO);
   dup2(ends[1], STDOUT_FILENO);
   Ref<Writer> writer;
   GetSystemFactory()->CreateStdoutWriter(writer);
   std::string message;
   try {
      writer->Write("lost", 4);
   } catch (const FileIOException& error) {
      message = error.GetMessage();
   }
   writer->Close();
   // Standard output comes back before the check below, since a failure message printed into the
   // broken pipe would be lost.
   dup2(standardOutput, STDOUT_FILENO);
   close(standardOutput);
   close(ends[1]);
   EXPECT_EQ(message, "standard output: Broken pipe");
}

TEST(SysCommand, RunsAProgramWithItsArgumentsAndEnvironment) {
   setenv("LUMARIN_TEST_KEPT", "kept", 1);
   setenv("LUMARIN_TEST_REPLACED", "old", 1);
   Script script(R"(pwd; echo "$1"; echo $LUMARIN_TEST_KEPT $LUMARIN_TEST_REPLACED $LUMARIN_TEST_ADDED; cat)",
                 {"LUMARIN_TEST_REPLACED=new", "LUMARIN_TEST_ADDED=a=b"}, "/usr");
   // The script's cat sends this back while it still arrives, so sending and collecting must go on
   // side by side or both pipes fill up. As cat stops at the end of its input, the test also needs
   // SendInput to close that input.
   const std::string input(300000, 'i');  // more than a pipe holds
   script.command->SendInput(input);
   EXPECT_EQ(script.GetOutput(), "/usr\nfirst \"$HOME\" argument\nkept new a=b\n" + input);
   EXPECT_TRUE(script.command->Wait(-1));
}

TEST(SysCommand, SaysWhyAProgramDidNotStart) {
   // A missing program, a bare name that is not looked up in PATH, and a missing working directory
   // give the same error.
   const SysCommandSpec specs[] = {
      {"/no/such/program", {}, {}, ""}, {"true", {}, {}, ""}, {"/bin/true", {}, {}, "/no"}};
   for (const SysCommandSpec& spec : specs) {
      const Ref<SysCommand> command = MakeCommand(spec);
      EXPECT_FALSE(command->Start());
      EXPECT_EQ(command->GetErrorText(), "No such file or directory") << spec.command;
   }
}

TEST(SysCommand, GivesTheProgramAFreshStart) {
   const int open = ::open("/dev/null", O_RDONLY);  // not closed on exec
   // Ignored and blocked signals pass through exec. Unless the start resets them, the shell
   // survives its own kill and prints "alive"; an inherited descriptor above 2 would be printed
   // too.
   const auto previous = std::signal(SIGTERM, SIG_IGN);
   sigset_t blocked, before;
   sigemptyset(&blocked);
   sigaddset(&blocked, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &blocked, &before);
   Script script(
      "for f in /proc/$$/fd/*; do test ${f##*/} -gt 2 -a -e $f && echo $f; done; kill $$; echo alive");
   EXPECT_EQ(script.GetOutput(), "");
   pthread_sigmask(SIG_SETMASK, &before, nullptr);
   std::signal(SIGTERM, previous);
   close(open);
}

TEST(SysCommand, WaitsOnlyAsLongAsAsked) {
   // While SIGCHLD is ignored, the kernel reaps children itself and waitpid finds none, yet Wait
   // must still notice the end.
   const auto previous = std::signal(SIGCHLD, SIG_IGN);  // as some hosts do
   Script script("read line; echo $line");
   EXPECT_FALSE(script.command->Wait(20000));
   EXPECT_FALSE(script.output->WaitDone(0));
   script.command->SendInput("go on\n");
   EXPECT_TRUE(script.command->Wait(-1));
   EXPECT_EQ(script.GetOutput(), "go on\n");
   std::signal(SIGCHLD, previous);
}

// The program's own child keeps the pipe open and would run on for an hour.
TEST(SysCommand, ReleaseKillsTheWholeGroup) {
   Script script("sleep 3600 & echo $! $$; wait");
   script.command->SendInput(std::string(300000, 'i'));  // never read
   std::string processes;
   // The newline shows that both numbers have arrived: first that of the background sleep, then
   // that of the shell.
   while (processes.find('\n') == std::string::npos) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      script.output->GetData(processes);
   }
   const std::size_t blank = processes.find(' ');
   // Dropping the reference must kill and reap before it returns, because the next line looks at
   // once.
   script.command = nullptr;
   EXPECT_FALSE(IsRunning(processes.substr(blank + 1))) << "not reaped";
   EXPECT_TRUE(script.output->WaitDone(30000000)) << "the grandchild still holds the pipe";
}

TEST(SysCommand, AForkedChildLeavesItsParentsProgramsAlone) {
   Script script("read line; echo $line");
   const pid_t child = fork();
   if (child == 0) {
      // Ends the child by a signal if a release hangs, which makes the status below nonzero.
      alarm(20);
      script.command = nullptr;  // as destructors do when the child exits
      script.output = nullptr;
      _exit(0);
   }
   int status = 0;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
   script.command->SendInput("go on\n");
   EXPECT_EQ(script.GetOutput(), "go on\n");
}

TEST(ReadStreamSink, KeepsTheLastBytesAndEndsWithItsOwner) {
   Ref<Reader> stream;
   Ref<ReadStreamSink> sink;
   std::string data;
   // The last nine of 200007 bytes are two of the letters and the seven of "the end".
   CreateStringReader(std::string(200000, 'a') + "the end", stream);
   CreateReadStreamSink(stream, 9, sink);
   EXPECT_TRUE(sink->WaitDone(-1));
   sink->GetData(data);
   EXPECT_EQ(data, "aathe end");

   Script script("exec sleep 3600");
   script.command->GetOutput(1, stream);
   // Taken while the sink still reads; the test's own reference to the stream stays, so the count
   // may fall by two but not to zero.
   const int references = stream->GetRefCount();
   script.output = nullptr;
   for (int i = 0; i < 30000 && stream->GetRefCount() > references - 2; ++i)  // the sink's and its thread's
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   EXPECT_EQ(stream->GetRefCount(), references - 2);
}
