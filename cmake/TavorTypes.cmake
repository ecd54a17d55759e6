# tavor_add_types(TARGET [ROOT FOLDER] [MANUAL] FILE.qadel ...)
#
# Adds the types that the descriptions stand for to a target. A description a/b.qadel below ROOT, normally the
# current source folder, becomes the header <a/b.h>. It may import others below ROOT and those of the library,
# such as "qadel/core/base.qadel".
#
# The types are registered when the program or shared library is loaded; with MANUAL that is left to a call of
# Tavor::RegisterCatalogue. Types stay for ever, so a library that has some is never unloaded.

function(tavor_add_types target)
   cmake_parse_arguments(PARSE_ARGV 1 arg "MANUAL" "ROOT" "")
   get_property(library_root GLOBAL PROPERTY TAVOR_TYPES_ROOT) # the library's own qadel/ is there
   set(root ${CMAKE_CURRENT_SOURCE_DIR})
   if(DEFINED arg_ROOT)
      cmake_path(ABSOLUTE_PATH arg_ROOT BASE_DIRECTORY ${root} NORMALIZE OUTPUT_VARIABLE root)
   endif()
   set(register --register)
   if(arg_MANUAL)
      set(register)
   endif()
   set(generated ${PROJECT_BINARY_DIR}/generated/${target})

   foreach(file ${arg_UNPARSED_ARGUMENTS})
      cmake_path(ABSOLUTE_PATH file BASE_DIRECTORY ${root} NORMALIZE)
      cmake_path(RELATIVE_PATH file BASE_DIRECTORY ${root} OUTPUT_VARIABLE name)
      cmake_path(REMOVE_EXTENSION name LAST_ONLY OUTPUT_VARIABLE stem)
      set(output ${generated}/${stem})
      add_custom_command(
         OUTPUT ${output}.d
         BYPRODUCTS ${output}.h ${output}.cpp # left alone when they would not change
         COMMAND ${CMAKE_CROSSCOMPILING_EMULATOR} $<TARGET_FILE:Tavor::qadelc> ${register}
                 -I ${root} -I ${library_root} -o ${generated} --deps ${output}.d ${name}
         DEPENDS ${file} Tavor::qadelc
         DEPFILE ${output}.d
         COMMENT "Writing the types of ${name}"
         VERBATIM)
      target_sources(${target} PRIVATE ${output}.d ${output}.h ${output}.cpp)
   endforeach()
   target_include_directories(${target} PUBLIC $<BUILD_INTERFACE:${generated}>)

   get_target_property(kind ${target} TYPE)
   if(kind MATCHES "SHARED|MODULE")
      target_link_options(${target} PRIVATE LINKER:-z,nodelete)
   elseif(kind MATCHES "STATIC|OBJECT")
      target_link_options(${target} INTERFACE LINKER:-z,nodelete)
   endif()
endfunction()
