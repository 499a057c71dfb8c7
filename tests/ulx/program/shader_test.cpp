/*
 * Checks how a shader takes its source, compiles it and keeps the result, by driving shader
 * objects through the fixture's context and counting what reaches the compiler library. The path
 * is the same in most tests: strings are joined and hashed, Compile hands them over with options
 * built from the context, the stage and the settings, and the status and log are read back. Hooks
 * in compilerCalls see each request on its way. Settings, device fields and hooks are shared with
 * the fixture, so their order within a test matters: a setting must be changed before the compile
 * that should notice it.
 */
#include <array>
#include <atomic>
#include <thread>

#include "tests/harness/allocations.h"
#include "tests/harness/phonefiles.h"
#include "tests/ulx/program/programtest.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/program/ulxshaderlimits.h"
#include "ulx/util/ulxosutils.h"

class ShaderTest : public ProgramTest {};

TEST_F(ShaderTest, SourceIsJoinedAndHashed) {
    struct Case {
        std::vector<const char*> strings;
        std::vector<i32> lengths;
        std::string text;
        u32 hash;
    };
    UlxShader* shader = NewShader(kVertex, "");
    for (const Case& c : {
             // A negative length takes the whole string and a positive one cuts it, so "ab" with
             // -1 and "cdef" with 3 join to "abcde". The hash covers the terminating zero too:
             // "abc" is then four bytes, 61 62 63 00, and hashes to just that word, while "ab" has
             // three bytes with its zero and hashes to 0.
             Case{{"ab", "cdef"}, {-1, 3}, "abcde", 0x8AF798CD},
             {{"abc"}, {}, "abc", 0x61626300},
             {{"abcd"}, {}, "abcd", 0x7BF0FF6B},
             {{"ab"}, {}, "ab", 0},
             {{}, {}, "", 0},
         }) {
        // data() of an empty vector may be null, so the case without strings passes a valid array
        // that holds one null pointer, together with a count of 0.
        const char* none = nullptr;
        const char* const* strings = c.strings.empty() ? &none : c.strings.data();
        EXPECT_EQ(shader->SetSourceStrings(u32(c.strings.size()), strings,
                                           c.lengths.empty() ? nullptr : c.lengths.data()),
                  UlxStatus::Ok);
        EXPECT_EQ(shader->Source().Text(), c.text);
        EXPECT_EQ(shader->Source().Size(), c.text.size() + 1);
        EXPECT_EQ(shader->Source().Hash(), c.hash) << c.text;
    }
    // The lengths add up to 2 * 0x7FFFFFFF + 2 = 2^32, which is 0 in 32 bits. A wrapped total
    // would pass for a tiny source and the copy would then run far past it, so the call has to
    // fail and leave no source behind.
    const i32 huge[] = {0x7FFFFFFF, 0x7FFFFFFF, 2};
    const char* const strings[] = {"a", "b", "cd"};
    EXPECT_EQ(shader->SetSourceStrings(3, strings, huge), UlxStatus::OutOfMemory);
    EXPECT_FALSE(shader->Source().Exists());
}

TEST_F(ShaderTest, ACompileHasAStatusAndALog) {
    UlxShader* shader = Compile(kFragment, "void main() { gl_FragColor = nothing; }");
    EXPECT_FALSE(shader->CompileStatus(context));
    EXPECT_NE(Log(shader->infoLog).find("nothing"), std::string::npos);

    // A new source is no compile.
    const char* text = kPlainFragment;
    EXPECT_EQ(shader->SetSourceStrings(1, &text, nullptr), UlxStatus::Ok);
    EXPECT_FALSE(shader->CompileStatus(context));
    EXPECT_EQ(shader->Compile(context), UlxStatus::Ok);
    // A compile that succeeds leaves nothing of the earlier error in the log.
    EXPECT_EQ(shader->infoLog.Length(), 0u);
    text = "";
    EXPECT_EQ(shader->SetSourceStrings(1, &text, nullptr), UlxStatus::Ok);
    EXPECT_TRUE(shader->CompileStatus(context));
    EXPECT_TRUE(shader->Compiled(context));

    // An empty text is for the library to judge, but not a missing one.
    int calls = compilerCalls.compiled;
    EXPECT_EQ(shader->Compile(context), UlxStatus::Ok);
    EXPECT_EQ(compilerCalls.compiled, ++calls);
    // This shader never gets a source, so Compile fails before the library is called and the count
    // stays as it was. It is made with Create directly, and the test destroys it itself.
    UlxShader* empty = nullptr;
    EXPECT_EQ(UlxShader::Create(context, kVertex, &empty), UlxStatus::Ok);
    EXPECT_EQ(empty->Compile(context), UlxStatus::Failed);
    EXPECT_EQ(compilerCalls.compiled, calls);
    empty->Destroy(context);
}

TEST_F(ShaderTest, OptionsSuitTheContextAndTheStage) {
    constexpr u32 kOlderApi = 1u << 20;
    constexpr u32 kBranches = kToscOption1NamedConstantBranches | kToscOption1DefaultBlockBranches;
    TOSC_COMPILER_OPTIONS options = {};
    // The options are copied out during the call, so after each Compile the variable holds those
    // of the latest one.
    compilerCalls.onCompile = [&](const TOSC_SRCSHADER& source) { options = source.options; };
    struct Case {
        UlxGlVersion version;
        bool older;
    };
    for (const Case& c : {Case{{2, 0}, true}, {{3, 0}, true}, {{3, 1}, false}, {{3, 2}, false}}) {
        context->traits.version = c.version;
        Compile(kVertex, kPlainVertex);
        EXPECT_EQ(bool(options.flags1 & kOlderApi), c.older) << c.version.major << "." << c.version.minor;
        // The bit for older versions is masked out here, since it is the one that differs between
        // the four cases: set for 2.0 and 3.0, clear for 3.1 and 3.2.
        EXPECT_EQ(options.flags1 & ~kOlderApi, 0x40852C40u | kBranches);
        EXPECT_EQ(options.flags2, 0x002503D0u);
        EXPECT_EQ(options.forcedPrecision, 32u);
    }
    context->constantStorageSizes[u32(kVertex)] = 512;
    context->constantStorageSizes[u32(kFragment)] = 256;
    // The setting is a mask with one bit for each stage. With just the vertex bit set, the
    // fragment compile below gets a forced precision of 0. It also gets two storage sizes, its own
    // 256 and the vertex stage's 512.
    Settings().forceShaderPrecisionStage = 1u << u32(kVertex);
    device->shaderCompiler->SetDerivativeHint(true);
    Compile(kFragment, kPlainFragment);
    EXPECT_EQ(options.constantStorageSize, 256u);
    EXPECT_EQ(options.vertexConstantStorageSize, 512u);
    EXPECT_EQ(options.forcedPrecision, 0u);
    EXPECT_TRUE(options.flags2 & kToscOption2NicestDerivatives);
    device->shaderCompiler->SetDerivativeHint(false);
    Compile(kFragment, kPlainFragment);
    EXPECT_FALSE(options.flags2 & kToscOption2NicestDerivatives);

    Settings().toscOption1Bit30 = false;
    Settings().toscOption2Bit14 = true;
    Settings().toscOption2Bit30 = 1;
    Settings().multiLayerFramebuffers = true;
    Compile(kFragment, kPlainFragment);
    // The context still has version 3.2 from the last case of the loop, so bit 20 is clear.
    // Compared with 0x40852C40 above, bit 30 is gone, as the setting asks.
    EXPECT_EQ(options.flags1, 0x00852C40u | kBranches);
    // Compared with 0x002503D0 of the vertex compiles, bits 10, 11, 14, 15 and 30 are now set.
    EXPECT_EQ(options.flags2, 0x4025CFD0u);
}

TEST_F(ShaderTest, ThreadsCompileOneAtATimeWithTheirOwnOptions) {
    constexpr u32 kCompiles = 20;
    UlxContext* other = NewContext();
    std::atomic<int> inside = 0;
    std::atomic<int> mistakes = 0;
    compilerCalls.onCompile = [&](const TOSC_SRCSHADER& source) {
        // The counter is 1 while one thread is in the compiler. A second thread that enters before
        // the first has left makes it 2, which counts as a mistake.
        if (++inside != 1) ++mistakes;
        // The mark at the start of the text tells whose compile this is: "//1" belongs to the
        // context with storage size 1, "//2" to the one with size 2. Options taken from the wrong
        // context show up as a mismatch.
        bool first = std::string(source.source).starts_with("//1");
        if (source.options.constantStorageSize != (first ? 1u : 2u)) ++mistakes;
        --inside;
    };
    auto compile = [&](UlxContext* on, u32 size, const char* mark) {
        on->constantStorageSizes[u32(kVertex)] = size;
        for (u32 i = 0; i < kCompiles; ++i) {
            UlxShader* shader = nullptr;
            EXPECT_EQ(UlxShader::Create(on, kVertex, &shader), UlxStatus::Ok);
            const char* const text[] = {mark, kPlainVertex};
            EXPECT_EQ(shader->SetSourceStrings(2, text, nullptr), UlxStatus::Ok);
            if (shader->Compile(on) != UlxStatus::Ok) ++mistakes;
            shader->Destroy(on);
        }
    };
    std::thread thread(compile, other, 2, "//2\n");
    compile(context, 1, "//1\n");
    thread.join();
    EXPECT_EQ(mistakes, 0);
    // Each thread compiles the same text 20 times and all 40 compiles must arrive, so a repeated
    // text isn't answered without the compiler.
    EXPECT_EQ(compilerCalls.compiled, int(2 * kCompiles));
}

TEST_F(ShaderTest, SourcesAreSubstitutedFromFiles) {
    const std::string folder = "/data/vendor/gpu/";
    UlxShader* shader = NewShader(kFragment, kPlainFragment);
    char name[64];
    // The file name is built from the hash of the application's text, so it is made before any
    // compile can replace that text.
    std::snprintf(name, sizeof name, "GLSL_FS_%08x_", shader->Source().Hash());

    Settings().shaderSubstitutionMode = 1;
    EXPECT_EQ(shader->Compile(context), UlxStatus::Ok);
    EXPECT_EQ(ReadPhoneFile(folder + name + "Orig.txt"), kPlainFragment);

    const std::string substitute = "void main() { gl_FragColor = vec4(0.25); }";
    WritePhoneFile(folder + name + "Subst.txt", substitute);
    Settings().shaderSubstitutionMode = 2;
    // Mode 1 wrote the original to a file; mode 2 looks for a replacement under the same hash, and
    // the shader's own source becomes the text of that file.
    EXPECT_EQ(shader->Compile(context), UlxStatus::Ok);
    EXPECT_EQ(shader->Source().Text(), substitute);

    // Without a file a fragment shader gets a colour, one of 24 in turn.
    Settings().shaderSubstitutionMode = 3;
    std::vector<std::string> painted;
    // Each source is a different comment, so no two share a hash or a file. The 25th compile,
    // index 24, starts the colours again, while a vertex shader in the same mode keeps its text.
    for (int i = 0; i < 25; ++i)
        painted.emplace_back(Compile(kFragment, "//" + std::to_string(i))->Source().Text());
    EXPECT_EQ(painted[0], "void main(void) { gl_FragColor = vec4(0.00, 0.00, 1.00, 1.0); }");
    EXPECT_EQ(painted[10], "void main(void) { gl_FragColor = vec4(0.50, 0.50, 0.00, 1.0); }");
    EXPECT_EQ(painted[24], painted[0]);
    EXPECT_EQ(Compile(kVertex, kPlainVertex)->Source().Text(), kPlainVertex);

    // Without memory the application's source stays.
    UlxShaderSource source;
    const char* const original = kPlainFragment;
    EXPECT_EQ(source.Set(1, &original, nullptr), UlxStatus::Ok);
    // Armed after Set has made its copy, so that the failure strikes the substitution and not the
    // source.
    FailHeapAllocation(1);
    source.SubstituteShader(kFragment, UlxShaderSubstitutionMode::ReplaceOrPaint);
    EXPECT_TRUE(FailHeapAllocation(0));
    EXPECT_EQ(source.Text(), kPlainFragment);
}

TEST_F(ShaderTest, TheCompilerKnowsFourGenerations) {
    const u32 family = device->gpuFamilyId;
    for (u32 id = 1; id <= 6; ++id) {
        UlxShaderCompiler* compiler = nullptr;
        device->gpuFamilyId = id;
        // Ids 2 to 5 are accepted. For 1 and 6 Create must leave the pointer null, which is why
        // Destroy is called on a condition.
        bool known = id >= 2 && id <= 5;
        EXPECT_EQ(UlxShaderCompiler::Create(device, &compiler), known ? UlxStatus::Ok : UlxStatus::BadData)
            << id;
        EXPECT_EQ(compiler != nullptr, known);
        if (compiler) compiler->Destroy();
    }
    // The device belongs to the fixture, so it gets its real family back.
    device->gpuFamilyId = family;
}

TEST_F(ShaderTest, TheLogOfTheCompilerTellsAllThatIsCompiled) {
    Settings().shaderCompilerLog = true;
    UlxProgram* program = Link({{kVertex, kPlainVertex}, {kFragment, kPlainFragment}});
    std::span<const u8> binary = program->GetProgramBinary(context);
    ASSERT_EQ(NewProgram()->LoadProgramBinary(context, binary), UlxStatus::Ok);
    char name[64];
    std::snprintf(name, sizeof name, "/data/vendor/gpu/glsl_shader_%u_%u.log", UlxOsUtils::GetProcessID(),
                  UlxOsUtils::GetThreadID());
    const std::string log = ReadPhoneFile(name);
    // Removed before the checks, because a failing ASSERT leaves the test at once and would leave
    // the file behind.
    RemovePhoneFile(name);
    std::size_t at = 0;
    for (const char* text :
         {"==== glCompileShader ====", "Source String (Vertex):", kPlainVertex, "Result = success",
          "==== glLinkProgram ====", "Source String (Fragment):", "Result = success",
          "==== glProgramBinary ====", "Disassembly For Vertex Binning Stage", "Immediate"}) {
        // Each search starts where the last text was found, so the texts must come in this order.
        // The fragment source has to appear after the link's heading, though it was also compiled
        // before the link.
        at = log.find(text, at);
        ASSERT_NE(at, std::string::npos) << text << "\n" << log;
    }
}

TEST_F(ShaderTest, LimitsComeFromTheSettings) {
    UlxSettings settings;
    settings.maxComputeWorkGroupSizeZ = 7;
    settings.glExtExtGeometryShader = false;
    using Value = std::array<u32, 3>;
    struct Case {
        u32 name;
        ToscLimitKind kind;
        Value value;
    };
    // A pattern that no expected value has. It fills the answer beforehand, so a word that was
    // written can be told from one that was left alone; for names without an answer even the kind
    // must stay as it was.
    constexpr u32 kUntouched = 0xAAAAAAAA;
    constexpr auto kNoAnswer = ToscLimitKind(kUntouched);
    for (const Case& c : {
             Case{kToscLimitVertexAttribs, ToscLimitKind::Unsigned, {settings.maxVertexAttribs}},
             {kToscLimitMinProgramTexelOffset, ToscLimitKind::Signed, {u32(-8)}},
             {kToscLimitTessGenLevel, ToscLimitKind::Unsigned, {64}},
             {kToscLimitComputeWorkGroupCount, ToscLimitKind::ThreeUnsigned, {65535, 65535, 65535}},
             {kToscLimitComputeWorkGroupSize, ToscLimitKind::ThreeUnsigned, {1024, 1024, 7}},
             {kToscFeatureFragmentPrecisionHigh, ToscLimitKind::Boolean, {1}},
             {kToscFeatureGeometryShader, ToscLimitKind::Boolean, {0}},
             {255, kNoAnswer, {}},
             {266, kNoAnswer, {}},
             {546, kNoAnswer, {}},
         }) {
        TOSC_SHADERLIMIT_VALUE answer = {.kind = kNoAnswer, .u = {kUntouched, kUntouched, kUntouched}};
        UlxGetShaderLimit(settings, E_TOSC_SHADERLIMIT_NAME(c.name), &answer);
        EXPECT_EQ(answer.kind, c.kind) << c.name;
        // A boolean answer is in its own member, so it is widened into the first word to be
        // compared like the rest.
        if (c.kind == ToscLimitKind::Boolean) answer.u[0] = answer.b;
        u32 values = c.kind == kNoAnswer ? 0 : c.kind == ToscLimitKind::ThreeUnsigned ? 3 : 1;
        for (u32 i = 0; i < 3; ++i) EXPECT_EQ(answer.u[i], i < values ? c.value[i] : kUntouched) << c.name;
    }
}

TEST_F(ShaderTest, CompiledShadersComeFromTheBlobCache) {
    auto& blobs = BlobCache();
    EXPECT_TRUE(Compile(kVertex, kPlainVertex)->CompileStatus(context));
    ASSERT_EQ(blobs.size(), 1u);

    // Found, but not read before it is needed. A new source doesn't change what was compiled.
    compilerCalls = {};
    UlxShader* shader = Compile(kVertex, kPlainVertex);
    EXPECT_TRUE(shader->CompileStatus(context));
    const char* text = "broken";
    EXPECT_EQ(shader->SetSourceStrings(1, &text, nullptr), UlxStatus::Ok);
    EXPECT_TRUE(shader->CompileStatus(context));
    EXPECT_EQ(compilerCalls.compiled + compilerCalls.shadersLoaded, 0);
    EXPECT_TRUE(shader->Compiled(context));
    EXPECT_EQ(compilerCalls.shadersLoaded, 1);

    // What is damaged, or gone by then, is compiled.
    const std::string good = blobs.begin()->second;
    std::string& blob = blobs.begin()->second;
    // An empty blob, one of four bytes, the first half of a good one, and two whole ones whose
    // first four bytes are replaced.
    for (const std::string& damaged :
         {std::string(), std::string("abcd"), good.substr(0, good.size() / 2),
          "\xFF\xFF\xFF\x7F" + good.substr(4), std::string(4, 0) + good.substr(4)}) {
        blob = good;
        UlxShader* found = Compile(kVertex, kPlainVertex);
        // The blob must be good while Compile looks it up and damaged afterwards. As the current
        // text is "broken" by then, success shows that the recompile uses the text from the time
        // of Compile.
        EXPECT_EQ(found->SetSourceStrings(1, &text, nullptr), UlxStatus::Ok);
        blob = damaged;
        compilerCalls = {};
        EXPECT_TRUE(found->Compiled(context)) << damaged.size();
        EXPECT_EQ(compilerCalls.compiled, 1) << damaged.size();
    }

    // Other settings make other shaders.
    blob = good;
    compilerCalls = {};
    Settings().preRotation = !Settings().preRotation;
    Compile(kVertex, kPlainVertex);
    // Without the cache the shader is compiled again, the second of the two, and no blob is added:
    // the count of 2 is the first one plus that of the changed setting.
    Settings().shaderBlobCache = false;
    Compile(kVertex, kPlainVertex);
    EXPECT_EQ(compilerCalls.compiled, 2);
    EXPECT_EQ(blobs.size(), 2u);
}
