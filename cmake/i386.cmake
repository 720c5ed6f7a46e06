# The toolchain of the 32-bit library. The installed headers serve; the libraries lie in the build's own folder, where
# build_i386 (build.sh) unpacks them.
set(CMAKE_C_FLAGS_INIT "-m32 -D_FILE_OFFSET_BITS=64")
set(CMAKE_CXX_FLAGS_INIT ${CMAKE_C_FLAGS_INIT})
set(libraries "\"-L${CMAKE_BINARY_DIR}/system\" \"-Wl,-rpath-link,${CMAKE_BINARY_DIR}/system\"")
set(CMAKE_EXE_LINKER_FLAGS_INIT ${libraries})
set(CMAKE_SHARED_LINKER_FLAGS_INIT ${libraries})
