# Toolchain for the target: 32-bit x86 Linux, built with the host's compiler.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR i686)
set(CMAKE_C_COMPILER gcc)
set(CMAKE_CXX_COMPILER g++)
set(CMAKE_C_FLAGS_INIT -m32)
set(CMAKE_CXX_FLAGS_INIT -m32)
set(CMAKE_LIBRARY_ARCHITECTURE i386-linux-gnu)

# Where the kernel starts no 32-bit program, built programs run through the emulator.
set(TAVOR_EMULATOR "" CACHE STRING "Program that runs 32-bit programs; empty where the kernel starts them")
if(TAVOR_EMULATOR)
   set(CMAKE_CROSSCOMPILING_EMULATOR ${TAVOR_EMULATOR})
endif()
