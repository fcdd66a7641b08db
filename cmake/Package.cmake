# `cmake --build --preset release --target package` makes a Debian package of what `cmake --install` installs. It fits the Debian
# release on which it was built.
set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_NAME nevaro)
set(CPACK_PACKAGE_VENDOR Corvane)
set(CPACK_PACKAGE_CONTACT Corvane)
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Moves print jobs through flows that are drawn, not programmed")
set(CPACK_PACKAGING_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_DEBIAN_PACKAGE_SECTION graphics)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)

# The libraries are found by what the programs link, and the programs that they start are named.
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS_PRIVATE_DIRS ${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/runtime_packages.txt)
file(STRINGS ${CMAKE_CURRENT_LIST_DIR}/runtime_packages.txt packages)
list(JOIN packages ", " CPACK_DEBIAN_PACKAGE_DEPENDS)

set(scripts ${CMAKE_CURRENT_LIST_DIR}/debian)
set(CPACK_DEBIAN_PACKAGE_CONTROL_EXTRA "${scripts}/postinst;${scripts}/prerm")
set(CPACK_PROJECT_CONFIG_FILE ${scripts}/release.cmake)
include(CPack)
