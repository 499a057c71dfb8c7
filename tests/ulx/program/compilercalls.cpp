/*
 * Defines functions named like the entry points of the shader compiler library, so that the
 * driver's calls arrive here first. They are counted in compilerCalls, shown to a hook where one
 * is set, and then handed on to the library's function of the same name. Tests clear counts and
 * hooks together by assigning an empty CompilerCalls.
 */
#include "tests/ulx/program/compilercalls.h"

#include <dlfcn.h>

CompilerCalls compilerCalls;

// The program's own functions come before those of the library.
#define LIBRARY(function) reinterpret_cast<decltype(&function)>(dlsym(RTLD_NEXT, #function))

extern "C" {

int TOSCCompileToIRShader(void* context, const TOSC_SRCSHADER* source, TOSC_COMPILETOIR_RESULT* result) {
    ++compilerCalls.compiled;
    if (compilerCalls.onCompile) compilerCalls.onCompile(*source);
    return LIBRARY(TOSCCompileToIRShader)(context, source, result);
}

int TOSCLoadShaderBinary(void* context, const void* binary, uint32_t size, const void* options,
                         uint32_t optionsSize, TOSC_COMPILETOIR_RESULT* result) {
    ++compilerCalls.shadersLoaded;
    return LIBRARY(TOSCLoadShaderBinary)(context, binary, size, options, optionsSize, result);
}

int TOSCLinkProgram(void* context, uint32_t shaderCount, const TOSC_SRCSHADER_IRSHADER* const* shaders,
                    const TOSC_LINKPROGRAM_DATA* request, TOSC_LINKPROGRAM_RESULT* result) {
    ++compilerCalls.linked;
    // Called ahead of the library, so a test sees the request even when the link then fails.
    if (compilerCalls.onLink) compilerCalls.onLink(*request);
    int status = LIBRARY(TOSCLinkProgram)(context, shaderCount, shaders, request, result);
    // The pointer isn't const: a hook may change a successful result before the caller reads it.
    if (status == kToscOk && compilerCalls.onLinked) compilerCalls.onLinked(result);
    return status;
}

int TOSCLoadProgramBinary(void* context, const void* binary, uint32_t size, TOSC_LINKPROGRAM_RESULT* result) {
    ++compilerCalls.programsLoaded;
    return LIBRARY(TOSCLoadProgramBinary)(context, binary, size, result);
}

int TOSCValidateProgram(void* context, uint32_t programCount, const TOSC_LINKPROGRAM_RESULT* const* programs,
                        TOSC_VALIDATEPROGRAM_RESULT* result) {
    ++compilerCalls.validated;
    return LIBRARY(TOSCValidateProgram)(context, programCount, programs, result);
}
}
