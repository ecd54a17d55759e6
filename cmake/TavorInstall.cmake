# `cmake --install` lays out what hosts build against; samples/first shows how they do.
include(CMakePackageConfigHelpers)
include(GNUInstallDirs)

# The type generator's descriptions and CMake files, placed as in this tree. Below the libraries' folder, so that
# both widths can be installed side by side.
set(package ${CMAKE_INSTALL_LIBDIR}/tavor)

install(TARGETS tavor lumarin qadelc EXPORT TavorTargets FILE_SET HEADERS)
install(DIRECTORY ${PROJECT_BINARY_DIR}/generated/tavor/ TYPE INCLUDE FILES_MATCHING PATTERN *.h)
install(DIRECTORY qadel/core qadel/reflect DESTINATION ${package}/qadel)
install(DIRECTORY samples/locale DESTINATION ${CMAKE_INSTALL_DATADIR}/tavor)
install(EXPORT TavorTargets NAMESPACE Tavor:: DESTINATION ${package}/cmake)
set(LOCALE_DIR ${CMAKE_INSTALL_DATADIR}/tavor/locale)
configure_package_config_file(cmake/TavorConfig.cmake.in TavorConfig.cmake INSTALL_DESTINATION ${package}/cmake
                              PATH_VARS LOCALE_DIR)
write_basic_package_version_file(TavorConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/TavorConfig.cmake ${PROJECT_BINARY_DIR}/TavorConfigVersion.cmake
              cmake/TavorTypes.cmake cmake/x86.cmake
        DESTINATION ${package}/cmake)
