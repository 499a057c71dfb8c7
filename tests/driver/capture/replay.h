/*
 * Issues the recorded calls again, one by one, on objects of the replay's own. Play looks a GL
 * call up in Commands, which ties its id to a function and a string of letters, and Call reads the
 * parameters from the cursor `in` by the function's own signature. Names pass through the map
 * `names`, which grows as objects are created or first bound, so records must be played in file
 * order. Results and written memory are compared with the record after the function has returned.
 */
#pragma once

#include <algorithm>
#include <cstring>
#include <deque>
#include <map>
#include <tuple>

#include "log/capture/ulxlogcall.h"
#include "tests/driver/capture/capturefile.h"
#include "tests/harness/gltest.h"

// Plays the GL calls of a capture file on the current context, which stands for the first one of the file;
// the others are made like it. The test fails when a call raises an error, or answers otherwise than it did
// for the application: so an application that ends with glReadPixels and some queries has said what the
// replay must come to. Threads become one, EGL images are made as well, and metadata and all other EGL calls
// are passed over.
class Replay {
public:
    // A snapshot sets the unit of an image like a sampler's. GL refuses that, and takes it from the shader.
    static void Play(const CaptureFile& file, int imageUniforms = 0) {
        Replay replay;
        for (const CaptureBlock& block : file.blocks) {
            for (const CaptureRecord& record : block.records) {
                if (record.Is(UlxLogCall::EglCreateContext)) replay.CreateContext(record.Read());
                if (record.Is(UlxLogCall::EglMakeCurrent)) replay.MakeCurrent(record.Read().Skip(3).U32());
                if (record.Is(UlxLogCall::EglCreateImage)) replay.CreateImage(record.Read());
                if (!record.isCall || !UlxLogIsGlCall(UlxLogCall(record.id))) continue;
                const auto command = Commands().find(UlxLogCall(record.id));
                ASSERT_TRUE(command != Commands().end())
                    << "no replay of call " << record.id - kUlxLogGlCallBase;
                SCOPED_TRACE(testing::Message()
                             << command->second.name << ", record " << &record - &block.records[0]
                             << (block.isState ? " of the state" : " of a frame"));
                replay.in = record.Read();
                // Tells ReadPointer to forget names. It matters only for calls that take an array
                // of names; glDeleteShader and glDeleteProgram take theirs by value, so their
                // entries stay, and a shader or program that lives on while attached or in use can
                // still be named.
                replay.deletes = std::string_view(command->second.name).starts_with("Delete");
                command->second.play(replay);
                // Every byte must have been used. A rest means that the parameters or the appended
                // data were not read the way they were recorded.
                EXPECT_EQ(replay.in.Left(), 0u);
                const GLenum error = glGetError();
                // glGetError has already cleared the error, so the replay can go on. The count
                // falls only for a failing glUniform1iv: with imageUniforms at 2, the third such
                // failure reaches the assertion.
                if (error && record.Is(UlxLogCall::GlUniform1iv) && imageUniforms-- > 0) continue;
                ASSERT_EQ(error, GLenum(GL_NO_ERROR));
            }
        }
        if (!replay.contexts.empty()) replay.MakeCurrent(replay.contexts.begin()->first);
    }

private:
    struct Command {
        const char* name;
        std::function<void(Replay&)> play;
    };
    static const std::map<UlxLogCall, Command>& Commands();

    void CreateContext(CaptureCursor record) {
        const uint32_t share = record.Skip(2).U32();
        record.Tagged();
        const uint32_t id = record.U32();
        if (id == 0) return;
        // The entry is made before the size is looked at, so a size of 1 marks the first context.
        // The reference stays good when contexts[share] below adds an entry, as a std::map does
        // not move its elements.
        EGLContext& own = contexts[id];
        if (contexts.size() == 1) {
            own = eglGetCurrentContext();
            return;
        }
        EGLint configId = 0, count = 0;
        // The config of the current context makes the new one compatible with the surface that
        // MakeCurrent goes on using.
        eglQueryContext(eglGetCurrentDisplay(), eglGetCurrentContext(), EGL_CONFIG_ID, &configId);
        const EGLint withId[] = {EGL_CONFIG_ID, configId, EGL_NONE},
                     version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
        EGLConfig config;
        eglChooseConfig(eglGetCurrentDisplay(), withId, &config, 1, &count);
        own = eglCreateContext(eglGetCurrentDisplay(), config, share ? contexts[share] : EGL_NO_CONTEXT,
                               version);
        EXPECT_TRUE(own);
    }
    // The thread keeps its context where the application has released it.
    void MakeCurrent(uint32_t context) {
        if (context == 0) return;
        const EGLSurface surface = eglGetCurrentSurface(EGL_DRAW);
        EXPECT_TRUE(eglMakeCurrent(eglGetCurrentDisplay(), surface, surface, contexts[context]));
        // NameFor keys unshared objects with this id, so it must follow each switch.
        current = context;
    }

    // Of a 2D texture of the current context.
    void CreateImage(CaptureCursor record) {
        const GLuint texture = OwnName('t', record.Skip(3).U32());
        record.Tagged();
        EGLImageKHR& image = images[record.U32()];
        image = eglCreateImageKHR(eglGetCurrentDisplay(), eglGetCurrentContext(), EGL_GL_TEXTURE_2D_KHR,
                                  EGLClientBuffer(uintptr_t(texture)), nullptr);
        EXPECT_TRUE(image);
    }
    // Has its own entry in the table because the image is found in `images`, not in `names`.
    void ShowImage() {
        const GLenum target = in.U32();
        glEGLImageTargetTexture2DOES(target, images[in.U32()]);
    }

    // `kinds` has a letter for each parameter that is a name, and for such a result; '.' for the others.
    template <class Result, class... Parameters>
    void Call(UlxLogCall call, Result (*function)(Parameters...), std::string kinds) {
        kinds.resize(sizeof...(Parameters) + 1, '.');
        items.clear();
        checks.clear();
        // A copy of the cursor looks ahead at up to two words, so `in` still stands at the first
        // parameter. ReadAppendedData needs them after the parameters have been consumed.
        const std::vector<uint32_t> words = CaptureCursor(in).Words(std::min<size_t>(in.Left() / 4, 2));
        const char* kind = kinds.data();
        [[maybe_unused]] const auto nextKind = [&] { return *kind++; };
        // The braces matter: they evaluate the reads from left to right, while the order of
        // arguments in parentheses is unspecified. Both `in` and `kind` advance with the reads,
        // and `kind` ends on the letter of the result.
        const std::tuple<Parameters...> arguments{Read<Parameters>(nextKind())...};
        ReadAppendedData(call, words);
        if constexpr (std::is_void_v<Result>) {
            std::apply(function, arguments);
        } else if constexpr (std::is_pointer_v<Result>) {
            std::apply(function, arguments);
            in.Tagged();
        } else if (const uint32_t result = std::apply(function, arguments); *kind == '.') {
            // Uniform and attribute locations come through here too. They are not mapped: later
            // calls use the recorded numbers, which fit only if GL gives the same ones again.
            EXPECT_EQ(result, in.U32());
        } else {
            NameFor(*kind, in.U32()) = result;
        }
        // Runs last, as the function has to write its output first.
        for (const auto& check : checks) check();
    }

    // Gives the entry for a recorded name, a new one of 0 where there is none; 0 means that the
    // replay has no such object. Framebuffers, queries, vertex arrays and transform feedbacks
    // belong to one context, so recorded name 1 may be a different framebuffer in each. The other
    // kinds are keyed with context 0.
    GLuint& NameFor(char kind, GLuint recorded) {
        const bool isShared = !std::strchr("fqvx", kind);
        return names[{isShared ? 0 : current, kind, recorded}];
    }
    GLuint OwnName(char kind, GLuint recorded) {
        if (kind == '.' || recorded == 0) return recorded;
        GLuint& own = NameFor(kind, recorded);
        // Of some kinds an application may bind names without having asked for them.
        if (own == 0 && kind == 'b') glGenBuffers(1, &own);
        if (own == 0 && kind == 'f') glGenFramebuffers(1, &own);
        if (own == 0 && kind == 'r') glGenRenderbuffers(1, &own);
        if (own == 0 && kind == 't') glGenTextures(1, &own);
        EXPECT_NE(own, 0u) << "the file has no object " << kind << recorded;
        return own;
    }

    template <class T>
    T Read(char kind) {
        if constexpr (std::is_same_v<T, GLfloat>) {
            return in.Float();
        } else if constexpr (std::is_pointer_v<T>) {
            return static_cast<T>(ReadPointer<std::remove_pointer_t<T>>(kind));
        } else {
            // Widening goes through GLint to keep the sign: the word 0xFFFFFFFF becomes -1 also
            // for a 64-bit GLintptr.
            return T(GLint(OwnName(kind, in.U32())));
        }
    }

    // Memory that the function reads is passed straight from the item; memory that it writes, told
    // by an element type without const, is lent to it and checked afterwards.
    template <class Element>
    void* ReadPointer(char kind) {
        CaptureItem& item = items.emplace_back(in.Tagged(std::is_void_v<Element> ? 1 : 4));
        if (item.tag == CaptureItem::kNull || item.tag == CaptureItem::kValue)
            return (void*)uintptr_t(item.address);
        if (item.tag == CaptureItem::kStrings) {
            strings.clear();
            for (const CaptureItem& string : item.strings) strings.push_back(string.data.c_str());
            return strings.data();
        }
        GLuint* words = reinterpret_cast<GLuint*>(item.data.data());
        if (std::is_const_v<Element>) {
            for (int i = 0; kind != '.' && i < item.count; ++i) {
                // Translated in place; exchange hands back the recorded name. Clearing its entry
                // makes a later bind of a buffer, framebuffer, renderbuffer or texture with that
                // name create a fresh object, as it does in GL.
                const GLuint recorded = std::exchange(words[i], OwnName(kind, words[i]));
                if (deletes) NameFor(kind, recorded) = 0;
            }
            return words;
        }
        // `recorded` is a copy of the expected output, made before the item is overwritten. Names
        // are not compared but entered: if the file has buffer 7 where GL now wrote 3,
        // NameFor('b', 7) becomes 3.
        checks.push_back([this, kind, words, &item, recorded = item] {
            if (kind == '.') {
                EXPECT_EQ(item.As<uint32_t>(), recorded.As<uint32_t>());
                return;
            }
            for (int i = 0; i < item.count; ++i) NameFor(kind, recorded.As<GLuint>()[i]) = words[i];
        });
        // Overwrites the expected bytes, so that a function which writes nothing does not pass by
        // leaving them there.
        std::ranges::fill(item.data, '\xCD');
        return words;
    }

    // `words` are the first parameters.
    void ReadAppendedData(UlxLogCall call, const std::vector<uint32_t>& words) {
        using enum UlxLogCall;
        // The recorded bytes are copied into the replay's own mapping before the call, as
        // unmapping ends the pointer. For a flush, words[1] is the offset within the mapped range.
        if (call == GlUnmapBuffer || call == GlFlushMappedBufferRange) {
            const CaptureItem bytes = in.Tagged(1);
            void* mapping = nullptr;
            glGetBufferPointerv(words[0], GL_BUFFER_MAP_POINTER, &mapping);
            const size_t offset = call == GlUnmapBuffer ? 0 : words[1];
            bytes.data.copy(static_cast<char*>(mapping) + offset, bytes.data.size());
        }
        constexpr UlxLogCall kDraws[] = {GlDrawArrays, GlDrawArraysInstanced, GlDrawElements,
                                         GlDrawElementsInstanced, GlDrawRangeElements};
        if (!std::ranges::count(kDraws, call)) return;
        // GL takes a pointer as client memory only while no array buffer is bound. The recorded
        // calls count on their binding, so it is put back below.
        const GLint bound = Integer(GL_ARRAY_BUFFER_BINDING);
        glBindBuffer(GL_ARRAY_BUFFER, 0);
        for (uint32_t arrays = in.U32(); arrays > 0; --arrays) {
            const bool integer = UlxLogCall(in.U32()) == GlVertexAttribIPointer;
            const std::vector<uint32_t> head = in.Words(3);
            // The word is in the record only for glVertexAttribPointer; the && keeps it from being
            // read for integer arrays.
            const GLboolean normalized = !integer && in.U32();
            const GLsizei stride = in.I32();
            const uint32_t offset = in.U32();
            const char* data = items.emplace_back(in.Tagged(1)).data.data();
            // The recorded bytes start `offset` behind the pointer. With an offset of 32 the
            // pointer lies 32 before the data, so what GL reads at pointer + 32 is data[0].
            const auto pointer = reinterpret_cast<void*>(uintptr_t(data) - offset);
            if (integer) {
                glVertexAttribIPointer(head[0], head[1], head[2], stride, pointer);
            } else {
                glVertexAttribPointer(head[0], head[1], head[2], normalized, stride, pointer);
            }
        }
        glBindBuffer(GL_ARRAY_BUFFER, bound);
    }

    CaptureCursor in{""};
    std::map<std::tuple<uint32_t, char, GLuint>, GLuint> names;  // by context, kind and recorded name
    std::map<uint32_t, EGLContext> contexts;                     // by recorded id
    std::map<uint32_t, EGLImageKHR> images;                      // by recorded id
    uint32_t current = 0;

    // Of the call being played
    bool deletes = false;
    // A deque, because ReadPointer and the checks hold pointers into its elements while more are
    // added; a vector would move them.
    std::deque<CaptureItem> items;
    std::vector<const char*> strings;
    std::vector<std::function<void()>> checks;
};

// b buffer, f framebuffer, l pipeline, p program or shader, q query, r renderbuffer, s sampler, t texture,
// v vertex array, x transform feedback
inline const std::map<UlxLogCall, Replay::Command>& Replay::Commands() {
// The empty literal joins with the letters, or stands alone for a call without names. The letters
// follow the parameters, then the result: "pp" translates both names of glAttachShader, "...p"
// passes the three parameters of glCreateShaderProgramv unchanged and enters its result.
#define C(name, ...)                                                                         \
    {                                                                                        \
        UlxLogCall::Gl##name, {                                                              \
            #name, [](Replay& r) { r.Call(UlxLogCall::Gl##name, gl##name, "" __VA_ARGS__); } \
        }                                                                                    \
    }
    // clang-format off
    static const std::map<UlxLogCall, Command> commands = {
        C(GenBuffers, ".b"), C(BindBuffer, ".b"), C(BindBufferBase, "..b"), C(BindBufferRange, "..b"), C(BufferData),
        C(BufferSubData),
        C(BufferStorageEXT), C(DeleteBuffers, ".b"), C(MapBufferRange), C(UnmapBuffer), C(FlushMappedBufferRange),
        C(GetBufferParameteriv),

        C(GenTextures, ".t"), C(DeleteTextures, ".t"), C(BindTexture, ".t"), C(ActiveTexture), C(TexParameteri), C(TexParameterf), C(TexParameterfv),
        C(TexImage2D), C(TexImage3D), C(TexSubImage2D), C(TexSubImage3D), C(CompressedTexImage2D), C(CompressedTexSubImage2D),
        {UlxLogCall::GlEGLImageTargetTexture2DOES, {"EGLImageTargetTexture2DOES", [](Replay& r) { r.ShowImage(); }}},
        C(TexStorage2D), C(TexStorage3D), C(GenerateMipmap), C(PixelStorei),
        C(TexBufferEXT, "..b"), C(TexBufferRangeEXT, "..b"), C(GetTexParameterfv), C(BindImageTexture, ".t"),
        C(TextureFoveationParametersTOVN, "t"),
        C(GenSamplers, ".s"), C(BindSampler, ".s"), C(SamplerParameteri, "s"), C(SamplerParameterf, "s"),
        C(GetSamplerParameterfv, "s"),

        C(GenRenderbuffers, ".r"), C(BindRenderbuffer, ".r"), C(RenderbufferStorage), C(RenderbufferStorageMultisample), C(DeleteRenderbuffers, ".r"),
        C(BlitFramebuffer), C(BlitBlendColor), C(BlitBlendEquationSeparate), C(BlitBlendFuncSeparate), C(BlitRotation),
        C(GenFramebuffers, ".f"), C(BindFramebuffer, ".f"), C(DeleteFramebuffers, ".f"), C(ReadBuffer),
        C(DrawBuffers), C(FramebufferTexture2D, "...t"), C(FramebufferTextureLayer, "..t"),
        C(FramebufferTextureMultiviewOVR, "..t"), C(FramebufferTextureMultisampleMultiviewOVR, "..t"),
        C(FramebufferRenderbuffer, "...r"), C(GetFramebufferAttachmentParameteriv), C(CheckFramebufferStatus),

        C(CreateShader, ".p"), C(ShaderSource, "p"), C(CompileShader, "p"), C(DeleteShader, "p"),
        C(CreateProgram, "p"), C(CreateShaderProgramv, "...p"), C(AttachShader, "pp"), C(DetachShader, "pp"),
        C(BindAttribLocation, "p"), C(TransformFeedbackVaryings, "p"), C(LinkProgram, "p"), C(ProgramBinary, "p"),
        C(UseProgram, "p"), C(DeleteProgram, "p"), C(GetProgramiv, "p"), C(GetAttribLocation, "p"),
        C(GetUniformLocation, "p"), C(GetFragDataLocation, "p"), C(GetUniformBlockIndex, "p"),
        C(UniformBlockBinding, "p"), C(Uniform1i), C(Uniform1f), C(Uniform1iv), C(Uniform2iv), C(Uniform1fv), C(Uniform4fv),
        C(Uniform3uiv), C(UniformMatrix2x3fv), C(GetUniformfv, "p"), C(GenProgramPipelines, ".l"),
        C(BindProgramPipeline, "l"), C(UseProgramStages, "l.p"),

        C(GenVertexArrays, ".v"), C(DeleteVertexArrays, ".v"), C(BindVertexArray, "v"), C(EnableVertexAttribArray), C(DisableVertexAttribArray),
        C(VertexAttribPointer), C(VertexAttribIPointer), C(VertexAttribDivisor), C(VertexAttribFormat),
        C(VertexAttribBinding), C(BindVertexBuffer, ".b"), C(VertexBindingDivisor), C(VertexAttrib4fv),
        C(VertexAttribI4iv), C(GetVertexAttribiv), C(GetVertexAttribIiv),

        C(GenQueries, ".q"), C(BeginQuery, ".q"), C(EndQuery), C(IsQuery, "q"), C(DeleteQueries, ".q"), C(GetQueryObjectuiv, "q"),
        C(GenTransformFeedbacks, ".x"), C(BindTransformFeedback, ".x"), C(BeginTransformFeedback),
        C(PauseTransformFeedback), C(ResumeTransformFeedback), C(EndTransformFeedback),

        C(Enable), C(Disable), C(EnableiEXT), C(DisableiEXT), C(AlphaFuncTOVN), C(BlendColor), C(BlendEquation),
        C(BlendEquationSeparate), C(BlendEquationSeparateiEXT), C(BlendFuncSeparate), C(BlendFuncSeparateiEXT),
        C(StencilFuncSeparate), C(StencilOpSeparate), C(StencilMaskSeparate), C(DepthFunc), C(DepthRangef),
        C(DepthMask), C(PolygonOffset), C(CullFace), C(FrontFace), C(LineWidth), C(ColorMask), C(ColorMaskiEXT),
        C(SampleCoverage), C(SampleMaski), C(MinSampleShading), C(Scissor), C(Viewport), C(PatchParameteri), C(Hint),
        C(PrimitiveBoundingBoxEXT), C(ClearColor), C(ClearDepthf), C(ClearStencil),

        C(PushDebugGroupKHR),
        C(Clear), C(DrawArrays), C(DrawArraysInstanced), C(DrawElements), C(DrawElementsInstanced),
        C(DrawRangeElements), C(LogicOpAMD), C(Flush), C(Finish), C(ReadPixels), C(GetError), C(GetFloatv), C(GetIntegeri_v),
        C(GetIntegerv), C(IsEnabled), C(IsEnabledi),
    };
    // clang-format on
#undef C
    return commands;
}
