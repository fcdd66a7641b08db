# Read for each package: a later one is an update, also of the same version.
string(TIMESTAMP CPACK_DEBIAN_PACKAGE_RELEASE "%Y%m%d%H%M" UTC)
