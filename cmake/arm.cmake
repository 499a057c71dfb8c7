# 32-bit ARM, the real target, as phones have it: compiled by clang, with floats passed in core registers. The C and
# C++ libraries are Debian's for cross compilers, the others are in build/arm-sysroot, unpacked by scripts/setup; the
# results run under qemu.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR arm)
set(CMAKE_C_COMPILER clang-19)
set(CMAKE_CXX_COMPILER clang++-19)
set(CMAKE_C_COMPILER_TARGET arm-linux-gnueabi)
set(CMAKE_CXX_COMPILER_TARGET arm-linux-gnueabi)
find_program(CMAKE_AR arm-linux-gnueabi-ar REQUIRED)
find_program(CMAKE_RANLIB arm-linux-gnueabi-ranlib REQUIRED)
find_program(CMAKE_STRIP arm-linux-gnueabi-strip REQUIRED)
set(CMAKE_C_FLAGS_INIT "-march=armv7-a -mfpu=neon-vfpv4 -mfloat-abi=softfp")
# The C++ library's own std::stable_sort calls what it declares deprecated.
set(CMAKE_CXX_FLAGS_INIT "${CMAKE_C_FLAGS_INIT} -Wno-deprecated-declarations")
get_filename_component(ARM_SYSROOT "${CMAKE_CURRENT_LIST_DIR}/../build/arm-sysroot" ABSOLUTE)
set(ARM_LIBRARIES ${ARM_SYSROOT}/usr/lib/arm-linux-gnueabi ${ARM_SYSROOT}/lib/arm-linux-gnueabi)
set(CMAKE_LIBRARY_PATH ${ARM_LIBRARIES})
foreach(folder ${ARM_LIBRARIES})
    string(APPEND CMAKE_EXE_LINKER_FLAGS_INIT " \"-L${folder}\" \"-Wl,-rpath-link,${folder}\"")
    string(APPEND CMAKE_SHARED_LINKER_FLAGS_INIT " \"-L${folder}\"")
endforeach()
list(JOIN ARM_LIBRARIES ":" library_path)
set(CMAKE_CROSSCOMPILING_EMULATOR
    qemu-arm -L /usr/arm-linux-gnueabi -E LD_LIBRARY_PATH=${library_path})
