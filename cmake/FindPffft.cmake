# The pffft transform: an installed one, or else the copy inside Debian's libtgowt-dev. That package
# would pull in some 90 others, so it is only downloaded and unpacked below build/.
#
# Defines the target Pffft::Pffft.

find_path(Pffft_INCLUDE_DIR pffft.h)
find_library(Pffft_LIBRARY pffft)

if(NOT Pffft_INCLUDE_DIR OR NOT Pffft_LIBRARY)
  set(folder ${CMAKE_SOURCE_DIR}/build/packages/libtgowt-dev)
  if(NOT EXISTS ${folder}/usr)
    message(STATUS "Downloading libtgowt-dev for its pffft")
    file(REMOVE_RECURSE ${folder})
    file(MAKE_DIRECTORY ${folder})
    execute_process(COMMAND apt-get download libtgowt-dev
      WORKING_DIRECTORY ${folder} OUTPUT_QUIET ERROR_VARIABLE downloadErrors)
    file(GLOB package ${folder}/*.deb)
    if(NOT package)
      message(FATAL_ERROR "apt-get download libtgowt-dev failed:\n${downloadErrors}")
    endif()
    execute_process(COMMAND dpkg-deb -x ${package} ${folder} COMMAND_ERROR_IS_FATAL ANY)
  endif()
  unset(Pffft_INCLUDE_DIR CACHE)
  unset(Pffft_LIBRARY CACHE)
  find_path(Pffft_INCLUDE_DIR pffft.h
    PATHS ${folder}/usr/include/tg_owt/third_party/pffft/src NO_DEFAULT_PATH)
  file(GLOB Pffft_LIBRARY ${folder}/usr/lib/*/libtg_owt.a)
endif()

include(FindPackageHandleStandardArgs)
find_package_handle_standard_args(Pffft REQUIRED_VARS Pffft_LIBRARY Pffft_INCLUDE_DIR)

if(Pffft_FOUND AND NOT TARGET Pffft::Pffft)
  add_library(Pffft::Pffft STATIC IMPORTED)
  set_target_properties(Pffft::Pffft PROPERTIES
    IMPORTED_LOCATION ${Pffft_LIBRARY}
    INTERFACE_INCLUDE_DIRECTORIES ${Pffft_INCLUDE_DIR})
endif()
