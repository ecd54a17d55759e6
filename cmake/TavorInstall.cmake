# `cmake --install` lays out what hosts build against; samples/first shows how they do.
include(CMakePackageConfigHelpers)
include(GNUInstallDirs)

set(DATA_DIR ${CMAKE_INSTALL_DATADIR}/tavor)
set(package ${CMAKE_INSTALL_LIBDIR}/cmake/Tavor)

install(TARGETS tavor lumarin qadelc EXPORT TavorTargets FILE_SET HEADERS)
install(DIRECTORY ${PROJECT_BINARY_DIR}/generated/tavor/ TYPE INCLUDE FILES_MATCHING PATTERN *.h)
install(DIRECTORY qadel/core qadel/reflect DESTINATION ${DATA_DIR}/qadel)
install(DIRECTORY samples/locale DESTINATION ${DATA_DIR})
install(EXPORT TavorTargets NAMESPACE Tavor:: DESTINATION ${package})
configure_package_config_file(cmake/TavorConfig.cmake.in TavorConfig.cmake INSTALL_DESTINATION ${package}
                              PATH_VARS DATA_DIR)
write_basic_package_version_file(TavorConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/TavorConfig.cmake ${PROJECT_BINARY_DIR}/TavorConfigVersion.cmake
              cmake/TavorTypes.cmake cmake/x86.cmake
        DESTINATION ${package})
