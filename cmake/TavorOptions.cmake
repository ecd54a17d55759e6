# Flags that every target of the tree shares.

add_compile_options(-Wall -Wextra)
add_compile_definitions(_FILE_OFFSET_BITS=64)

set(THREADS_PREFER_PTHREAD_FLAG ON)
find_package(Threads REQUIRED)
link_libraries(Threads::Threads)

if(CMAKE_SIZEOF_VOID_P EQUAL 4)
   # SSE gives float and double the same results as on x86-64.
   add_compile_options(-msse2 -mfpmath=sse)
endif()

if(TAVOR_FUZZ AND TAVOR_SANITIZE) # the sanitizers' runtime has what all other programs need for it
   add_compile_options(-fsanitize=fuzzer-no-link)
endif()
if(TAVOR_SANITIZE)
   # Without the check of objects' types: it needs files of its own, and some tests leave none.
   add_compile_options(-fsanitize=${TAVOR_SANITIZE} -fno-sanitize=vptr -fno-sanitize-recover=all
                       -fno-omit-frame-pointer)
   add_link_options(-fsanitize=${TAVOR_SANITIZE})
   # Instrumented code misleads the first warning. The second is about memory fences, which the thread sanitizer
   # does not see: the network library has some, always beside a mutex.
   if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
      add_compile_options(-Wno-maybe-uninitialized -Wno-tsan)
   endif()
endif()

# No program replaces a function of our libraries with its own. So a library may inline its functions and call
# them directly, not by way of the loader's table.
function(tavor_bind_locally library)
   target_compile_options(${library} PRIVATE -fno-semantic-interposition -fno-plt)
   target_link_options(${library} PRIVATE LINKER:-Bsymbolic-functions)
   set_target_properties(${library} PROPERTIES VISIBILITY_INLINES_HIDDEN ON)
endfunction()

# What nearly every source includes; compiled once. Sources include what they use all the same.
set(TAVOR_COMMON_HEADERS
   <atomic> <functional> <list> <map> <memory> <mutex> <set> <sstream> <string> <vector> <boost/unordered_map.hpp>)
list(TRANSFORM TAVOR_COMMON_HEADERS REPLACE "(.+)" "$<$<COMPILE_LANGUAGE:CXX>:\\1>")

find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM)
   # The cache takes sources with precompiled headers only when told that their macros don't matter.
   set(launcher env CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE_PROGRAM})
   set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
   set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()
