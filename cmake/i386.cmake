# The toolchain file for the 32-bit library. The build uses the headers that are installed for 64 bits. The 32-bit
# system libraries are in the build folder: build_i386 in build.sh unpacks them there.
set(CMAKE_C_FLAGS_INIT "-m32 -D_FILE_OFFSET_BITS=64")
set(CMAKE_CXX_FLAGS_INIT ${CMAKE_C_FLAGS_INIT})
set(libraries "\"-L${CMAKE_BINARY_DIR}/system\" \"-Wl,-rpath-link,${CMAKE_BINARY_DIR}/system\"")
set(CMAKE_EXE_LINKER_FLAGS_INIT ${libraries})
set(CMAKE_SHARED_LINKER_FLAGS_INIT ${libraries})
