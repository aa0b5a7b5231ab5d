# The pffft transform: an installed one, or else the copy inside Debian's libtgowt-dev. That package
# would pull in some 90 others, so it is only downloaded and unpacked below build/.
#
# Defines the target Pffft::Pffft.

find_path(Pffft_INCLUDE_DIR pffft.h)
find_library(Pffft_LIBRARY pffft)

if(NOT Pffft_INCLUDE_DIR OR NOT Pffft_LIBRARY)
  set(folder ${CMAKE_SOURCE_DIR}/build/packages/pffft)
  if(NOT EXISTS ${folder}/libpffft.a)
    message(STATUS "Downloading libtgowt-dev for its pffft")
    file(REMOVE_RECURSE ${folder})
    file(MAKE_DIRECTORY ${folder})
    # The second attempt is for a machine whose package lists are missing or old.
    execute_process(COMMAND sh -c "apt-get download libtgowt-dev || {
        $(test $(id -u) = 0 || echo sudo) apt-get update -qq; apt-get download libtgowt-dev; }"
      WORKING_DIRECTORY ${folder} OUTPUT_QUIET ERROR_VARIABLE downloadErrors)
    file(GLOB package ${folder}/*.deb)
    if(NOT package)
      message(FATAL_ERROR "apt-get download libtgowt-dev failed:\n${downloadErrors}")
    endif()
    execute_process(COMMAND dpkg-deb -x ${package} ${folder}/unpacked COMMAND_ERROR_IS_FATAL ANY)

    # Of its many thousand functions only the transform may be linked.
    file(GLOB archive ${folder}/unpacked/usr/lib/*/libtg_owt.a)
    execute_process(COMMAND ${CMAKE_AR} x ${archive} pffft.c.o
      WORKING_DIRECTORY ${folder} COMMAND_ERROR_IS_FATAL ANY)
    file(COPY ${folder}/unpacked/usr/include/tg_owt/third_party/pffft/src/pffft.h
      DESTINATION ${folder})
    file(REMOVE_RECURSE ${folder}/unpacked ${package})
    execute_process(COMMAND ${CMAKE_AR} rcs libpffft.a pffft.c.o
      WORKING_DIRECTORY ${folder} COMMAND_ERROR_IS_FATAL ANY)
  endif()
  set(Pffft_INCLUDE_DIR ${folder})
  set(Pffft_LIBRARY ${folder}/libpffft.a)
endif()

include(FindPackageHandleStandardArgs)
find_package_handle_standard_args(Pffft REQUIRED_VARS Pffft_LIBRARY Pffft_INCLUDE_DIR)

if(Pffft_FOUND AND NOT TARGET Pffft::Pffft)
  add_library(Pffft::Pffft STATIC IMPORTED)
  set_target_properties(Pffft::Pffft PROPERTIES
    IMPORTED_LOCATION ${Pffft_LIBRARY}
    INTERFACE_INCLUDE_DIRECTORIES ${Pffft_INCLUDE_DIR})
endif()
