# What find_package(Tavor) reads: the target Tavor::tavor and the function tavor_add_types.
include(CMakeFindDependencyMacro)
find_dependency(Boost 1.81)
find_dependency(Threads)
include(${CMAKE_CURRENT_LIST_DIR}/TavorTargets.cmake)
include(${CMAKE_CURRENT_LIST_DIR}/TavorTypes.cmake)
