option(ULX_ASSERTIONS "Check the driver's invariants (ULX_ASSERT)" ON)
option(ULX_FOR_PHONE "Build for a phone: nothing of the result refers to this machine" OFF)
set(ULX_SANITIZE "" CACHE STRING "The sanitizers to build with, as -fsanitize takes them")

# Flags of all code. Floats are rounded as on the target.
add_library(ulx_flags INTERFACE)
target_include_directories(ulx_flags INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/platform/include)
target_compile_options(ulx_flags INTERFACE -Wall -Wextra -Werror -Wno-unused-parameter
                                           -Wno-missing-field-initializers -Wno-psabi -ffp-contract=off -fno-rtti)
target_compile_definitions(ulx_flags INTERFACE ULX_ASSERTIONS=$<BOOL:${ULX_ASSERTIONS}>)
if(ULX_SANITIZE)
    # Among the checks of a sanitizer GCC takes members of the standard library's regex for uninitialized.
    target_compile_options(ulx_flags INTERFACE -fsanitize=${ULX_SANITIZE} -fno-sanitize-recover=all
                                               -fno-omit-frame-pointer
                                               $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized>)
    target_link_options(ulx_flags INTERFACE -fsanitize=${ULX_SANITIZE})
endif()

# The standard EGL and OpenGL ES headers and the GLSL parser, where scripts/setup puts them.
include_directories(SYSTEM ${CMAKE_SOURCE_DIR}/build/gl-headers/usr/include
                           ${CMAKE_SOURCE_DIR}/build/glslang/usr/include)
link_directories(${CMAKE_SOURCE_DIR}/build/glslang/usr/lib/${CMAKE_LIBRARY_ARCHITECTURE})

# The image of the phone's folders in which the driver and the libraries around it live. On a phone its paths are
# taken as they are, it finds the libraries by itself, and its crash reports follow the calls by the unwind tables.
set(ULX_IMAGE ${CMAKE_BINARY_DIR}/root)
if(ULX_FOR_PHONE)
    set(phone_root)
    set(CMAKE_SKIP_RPATH ON)
    target_compile_options(ulx_flags INTERFACE -funwind-tables)
else()
    set(phone_root "#define PHONE_ROOT \"${ULX_IMAGE}\"\n")
endif()
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/phonerootpath.h CONTENT "${phone_root}" @ONLY)
target_include_directories(ulx_flags INTERFACE ${CMAKE_BINARY_DIR}/generated)
file(MAKE_DIRECTORY ${ULX_IMAGE}/data/vendor/gpu ${ULX_IMAGE}/data/misc/gpu ${ULX_IMAGE}/vendor/lib/egl
                    ${ULX_IMAGE}/system/lib)

# Flags of the driver's own code: what can fail says so by its result, nothing throws. A draw runs through more code
# than the first cache holds, so each function begins a cache line.
add_library(ulx_driver_flags INTERFACE)
target_link_libraries(ulx_driver_flags INTERFACE ulx_flags)
target_compile_options(ulx_driver_flags INTERFACE -fno-exceptions -fvisibility=hidden -falign-functions=64)

set_property(GLOBAL PROPERTY ULX_MODULES)

function(ulx_target_name folder out)
    string(REPLACE "/" "_" name ${folder})
    set(${out} ${name} PARENT_SCOPE)
endfunction()

# A library with one ordinary object, which link-time optimisation makes of the sources. It stops at them: the
# links of the driver and the tests stay quick, and a flattened function can't take in the whole driver.
function(ulx_optimise_together name)
    add_library(${name}_parts OBJECT ${ARGN})
    target_link_libraries(${name}_parts PRIVATE ulx_driver_flags)
    # Gathering scattered words into a vector costs more than storing them one by one.
    target_compile_options(${name}_parts PRIVATE -flto -fno-tree-vectorize)
    separate_arguments(flags NATIVE_COMMAND "${CMAKE_CXX_FLAGS}")
    add_custom_command(OUTPUT ${name}.o
        COMMAND ${CMAKE_CXX_COMPILER} ${flags} "$<TARGET_PROPERTY:${name}_parts,COMPILE_OPTIONS>"
                -r -nostdlib -flto-partition=one -flinker-output=nolto-rel -o ${name}.o $<TARGET_OBJECTS:${name}_parts>
        DEPENDS ${name}_parts $<TARGET_OBJECTS:${name}_parts>
        COMMAND_EXPAND_LISTS)
    add_library(${name} STATIC ${CMAKE_CURRENT_BINARY_DIR}/${name}.o)
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
endfunction()

# ulx_module(folder [LEAF folders...] [ONE_UNIT folders...]): the library of a source folder, once it has
# sources. With ONE_UNIT it has those of the other folders too, and a build without assertions optimises them
# all together, so that they can be inlined into each other.
function(ulx_module folder)
    cmake_parse_arguments(PARSE_ARGV 1 ARG "" "" "LEAF;ONE_UNIT")
    set(patterns ${folder} ${ARG_ONE_UNIT})
    list(TRANSFORM patterns REPLACE ".+" "${CMAKE_SOURCE_DIR}/\\0/*.cpp")
    file(GLOB sources CONFIGURE_DEPENDS ${patterns})
    if(NOT sources)
        return()
    endif()
    ulx_target_name(${folder} name)
    if(ARG_ONE_UNIT AND NOT ULX_ASSERTIONS AND CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
        ulx_optimise_together(${name} ${sources})
    else()
        add_library(${name} STATIC ${sources})
        target_link_libraries(${name} PRIVATE ulx_driver_flags)
    endif()
    set_property(GLOBAL APPEND PROPERTY ULX_MODULES ${name})
    if("LEAF" IN_LIST ARGN)
        set(needs ${name})
        foreach(other ${ARG_LEAF})
            ulx_target_name(${other} other)
            list(APPEND needs ${other})
        endforeach()
        set_property(GLOBAL PROPERTY ULX_LEAF_${name} ${needs})
    endif()
endfunction()

# Links `target` with the libraries of a leaf folder, or with every module of the driver. Like the driver
# itself it gets all of their code, whether it calls it or not.
function(ulx_link_modules target name)
    get_property(leaf GLOBAL PROPERTY ULX_LEAF_${name})
    if(leaf)
        set(modules ${leaf})
    else()
        get_property(modules GLOBAL PROPERTY ULX_MODULES)
    endif()
    set(present)
    foreach(module ${modules})
        if(TARGET ${module})
            list(APPEND present ${module})
        endif()
    endforeach()
    if(present)
        string(REPLACE ";" "," group "${present}")
        target_link_libraries(${target} PRIVATE "$<LINK_LIBRARY:WHOLE_ARCHIVE,${group}>")
    endif()
    get_property(platform GLOBAL PROPERTY ULX_PLATFORM)
    target_link_libraries(${target} PRIVATE ${platform} z pthread dl)
endfunction()

# The shared library that applications and the EGL front library load.
function(ulx_driver)
    file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/driver.cpp CONTENT "// All code of the driver comes from its modules.\n")
    add_library(ULXGLESv2_kestrix SHARED ${CMAKE_BINARY_DIR}/driver.cpp)
    target_link_libraries(ULXGLESv2_kestrix PRIVATE ulx_driver_flags)
    ulx_link_modules(ULXGLESv2_kestrix driver)
    set(exports ${CMAKE_SOURCE_DIR}/ulx/entry/exports.map)
    target_link_options(ULXGLESv2_kestrix PRIVATE -Wl,--version-script=${exports})
    set_property(TARGET ULXGLESv2_kestrix APPEND PROPERTY LINK_DEPENDS ${exports})
    if(NOT ULX_SANITIZE)
        target_link_options(ULXGLESv2_kestrix PRIVATE -Wl,--no-undefined)
    endif()
    ulx_install_in_image(ULXGLESv2_kestrix vendor/lib/egl)
    install(TARGETS ULXGLESv2_kestrix DESTINATION vendor/lib/egl)
endfunction()

# Puts a built library where the phone has it; it finds the others from there.
function(ulx_install_in_image target folder)
    set_target_properties(${target} PROPERTIES
        LIBRARY_OUTPUT_DIRECTORY ${ULX_IMAGE}/${folder}
        BUILD_RPATH_USE_ORIGIN ON
        BUILD_RPATH "${ULX_IMAGE}/vendor/lib;${ULX_IMAGE}/system/lib")
endfunction()
