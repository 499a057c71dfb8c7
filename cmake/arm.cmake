# 32-bit ARM, the real target. Its libraries are in build/arm-sysroot, unpacked by scripts/setup; the
# results run under qemu.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR arm)
set(CMAKE_C_COMPILER arm-linux-gnueabihf-gcc-12)
set(CMAKE_CXX_COMPILER arm-linux-gnueabihf-g++-12)
set(CMAKE_C_FLAGS_INIT "-march=armv7-a+neon-vfpv4")
set(CMAKE_CXX_FLAGS_INIT "-march=armv7-a+neon-vfpv4")
get_filename_component(ARM_SYSROOT "${CMAKE_CURRENT_LIST_DIR}/../build/arm-sysroot" ABSOLUTE)
set(ARM_LIBRARIES ${ARM_SYSROOT}/usr/lib/arm-linux-gnueabihf ${ARM_SYSROOT}/lib/arm-linux-gnueabihf)
set(CMAKE_LIBRARY_PATH ${ARM_LIBRARIES})
foreach(folder ${ARM_LIBRARIES})
    string(APPEND CMAKE_EXE_LINKER_FLAGS_INIT " -L${folder} -Wl,-rpath-link,${folder}")
    string(APPEND CMAKE_SHARED_LINKER_FLAGS_INIT " -L${folder}")
endforeach()
list(JOIN ARM_LIBRARIES ":" library_path)
set(CMAKE_CROSSCOMPILING_EMULATOR
    qemu-arm -L /usr/arm-linux-gnueabihf -E LD_LIBRARY_PATH=${library_path})
