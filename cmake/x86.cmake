# Toolchain for the target: 32-bit x86 Linux, built with the host's compiler.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR i686)
set(CMAKE_C_COMPILER gcc)
set(CMAKE_CXX_COMPILER g++)
set(CMAKE_C_FLAGS_INIT -m32)
set(CMAKE_CXX_FLAGS_INIT -m32)
set(CMAKE_LIBRARY_ARCHITECTURE i386-linux-gnu)
set(ENV{PKG_CONFIG_LIBDIR} /usr/lib/i386-linux-gnu/pkgconfig) # else its hints lead to the 64-bit libraries

# Some kernels start no 32-bit program, not even the loader. There, built programs run through an emulator.
if(NOT DEFINED TAVOR_EMULATOR)
   execute_process(COMMAND /lib/ld-linux.so.2 --version RESULT_VARIABLE failed OUTPUT_QUIET ERROR_QUIET)
   if(failed)
      find_program(TAVOR_EMULATOR NAMES qemu-i386-static qemu-i386 REQUIRED)
   endif()
endif()
set(CMAKE_CROSSCOMPILING_EMULATOR ${TAVOR_EMULATOR})
