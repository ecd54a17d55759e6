# `cmake --install` lays out what hosts build against; samples/first shows how they do.

set(package share/tavor) # the type generator's descriptions and CMake files, placed as in this tree

install(TARGETS tavor lumarin qadelc EXPORT TavorTargets
        RUNTIME DESTINATION bin LIBRARY DESTINATION lib FILE_SET HEADERS DESTINATION include)
install(DIRECTORY ${PROJECT_BINARY_DIR}/generated/tavor/ DESTINATION include FILES_MATCHING PATTERN *.h)
install(DIRECTORY qadel/core qadel/reflect DESTINATION ${package}/qadel)
install(EXPORT TavorTargets NAMESPACE Tavor:: DESTINATION ${package}/cmake)
install(FILES cmake/TavorConfig.cmake cmake/TavorTypes.cmake cmake/x86.cmake DESTINATION ${package}/cmake)
