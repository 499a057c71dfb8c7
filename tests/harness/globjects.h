#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "include/gles.h"

// GL objects and state in one expression each, for tests with a current context. New objects stay bound.

// One name: Gen(glGenQueries).
inline GLuint Gen(void (*generate)(GLsizei, GLuint*)) {
    GLuint name = 0;
    generate(1, &name);
    return name;
}

// -7 when the query is refused.
inline GLint Integer(GLenum name) {
    GLint value = -7;
    glGetIntegerv(name, &value);
    return value;
}

inline GLuint NewBuffer(GLenum target, std::size_t size, const void* data, GLenum usage = GL_STATIC_DRAW) {
    const GLuint buffer = Gen(glGenBuffers);
    glBindBuffer(target, buffer);
    glBufferData(target, GLsizeiptr(size), data, usage);
    return buffer;
}
template <class T>
GLuint NewBuffer(GLenum target, const std::vector<T>& data, GLenum usage = GL_STATIC_DRAW) {
    return NewBuffer(target, data.size() * sizeof(T), data.data(), usage);
}
// For shaders to write to, at a binding point of an indexed target.
inline GLuint NewIndexedBuffer(GLenum target, GLuint index, const std::vector<GLuint>& words) {
    const GLuint buffer = NewBuffer(target, words, GL_DYNAMIC_READ);
    glBindBufferBase(target, index, buffer);
    return buffer;
}

// From the start of the bound buffer.
template <class T>
std::vector<T> ReadBuffer(GLenum target, std::size_t count) {
    std::vector<T> data(count);
    const void* mapped = glMapBufferRange(target, 0, GLsizeiptr(count * sizeof(T)), GL_MAP_READ_BIT);
    if (mapped) std::memcpy(data.data(), mapped, count * sizeof(T));
    EXPECT_TRUE(mapped && glUnmapBuffer(target));
    return data;
}

// Without storage, and with GL's initial parameters.
inline GLuint BindNewTexture(GLenum target) {
    const GLuint texture = Gen(glGenTextures);
    glBindTexture(target, texture);
    return texture;
}
// A new texture, which stays bound, with filters that take one texel.
inline GLuint NewEmptyTexture(GLenum target, GLenum minFilter = GL_NEAREST) {
    const GLuint texture = BindNewTexture(target);
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GLint(minFilter));
    glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    return texture;
}

// Without attachments.
inline GLuint BindNewFramebuffer(GLenum target = GL_FRAMEBUFFER) {
    const GLuint framebuffer = Gen(glGenFramebuffers);
    glBindFramebuffer(target, framebuffer);
    return framebuffer;
}

inline GLuint NewRenderbuffer(GLenum format, int width, int height, int samples = 0) {
    const GLuint renderbuffer = Gen(glGenRenderbuffers);
    glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, format, width, height);
    return renderbuffer;
}
// A new renderbuffer for the bound framebuffer.
inline GLuint Attach(GLenum attachment, GLenum format, int width, int height, int samples = 0) {
    const GLuint renderbuffer = NewRenderbuffer(format, width, height, samples);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, renderbuffer);
    return renderbuffer;
}

inline GLuint BeginNewQuery(GLenum target) {
    const GLuint query = Gen(glGenQueries);
    glBeginQuery(target, query);
    return query;
}
// All ones when it is refused.
inline GLuint QueryResult(GLuint query) {
    GLuint result = ~0u;
    glGetQueryObjectuiv(query, GL_QUERY_RESULT, &result);
    return result;
}
// What a query around work() counts.
template <class Work>
GLuint QueryAround(GLenum target, const Work& work) {
    const GLuint query = BeginNewQuery(target);
    work();
    glEndQuery(target);
    return QueryResult(query);
}
