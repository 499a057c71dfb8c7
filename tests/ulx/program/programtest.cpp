/*
 * Supplies the shaders, programs and application blob cache that the program tests run on. Objects
 * are created, then registered in the share group's programs namespace, so Delete can work by
 * name. Attach compiles source text and hands each shader over to the program; Link builds on it
 * and expects success. The blob store and compilerCalls outlast a single test, so the constructor
 * resets both.
 */
#include "tests/ulx/program/programtest.h"

#include "ulx/context/ulxsharegroup.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/object/ulxnamespace.h"

namespace {
// The cache callbacks take no user pointer, so what they store has to live at file scope.
std::map<std::string, std::string> blobs;

std::string Key(const void* key, long size) {
    // The explicit size keeps zero bytes inside binary keys and values.
    return {static_cast<const char*>(key), std::size_t(size)};
}

void SetBlob(const void* key, long keySize, const void* value, long valueSize) {
    blobs[Key(key, keySize)] = Key(value, valueSize);
}

long GetBlob(const void* key, long keySize, void* value, long valueSize) {
    auto blob = blobs.find(Key(key, keySize));
    if (blob == blobs.end()) return 0;
    // Copies the whole value or nothing. The size goes back either way, so a caller can ask with
    // an empty buffer first and return with enough room.
    if (valueSize >= long(blob->second.size())) blob->second.copy(static_cast<char*>(value), valueSize);
    return long(blob->second.size());
}
}  // namespace

ProgramTest::ProgramTest() {
    compilerCalls = {};
    blobs.clear();
    // What the pool keeps of the memory of shaders would look like a leak.
    context->generalMemPool->Disable();
}

ProgramTest::~ProgramTest() {
    compilerCalls = {};
}

static void Name(UlxContext* context, UlxGlObject* object) {
    UlxNamespace* names = context->shareGroup->programs;
    u32 name = 0;
    ASSERT_EQ(names->GenerateNames(1, &name), UlxStatus::Ok);
    ASSERT_EQ(names->Initialize(name, object, true), UlxStatus::Ok);
}

UlxShader* ProgramTest::NewShader(UlxShaderStage stage, const std::string& text) {
    UlxShader* shader = nullptr;
    EXPECT_EQ(UlxShader::Create(context, stage, &shader), UlxStatus::Ok);
    Name(context, shader);
    const char* string = text.c_str();
    EXPECT_EQ(shader->SetSourceStrings(1, &string, nullptr), UlxStatus::Ok);
    return shader;
}

UlxProgram* ProgramTest::NewProgram() {
    UlxProgram* program = nullptr;
    EXPECT_EQ(UlxProgram::Create(context, &program), UlxStatus::Ok);
    Name(context, program);
    return program;
}

void ProgramTest::Delete(UlxGlObject* object) {
    u32 name = object->Name();
    context->shareGroup->programs->DeleteList(1, &name, context);
}

UlxShader* ProgramTest::Compile(UlxShaderStage stage, const std::string& text) {
    UlxShader* shader = NewShader(stage, text);
    (void)shader->Compile(context);  // some are meant to fail
    return shader;
}

void ProgramTest::Attach(UlxProgram* program, const std::vector<ShaderText>& shaders) {
    // Empty stage slots are null, hence the check before detaching.
    for (UlxShader* shader : program->shaders) {
        if (shader) {
            EXPECT_EQ(program->DetachShader(context, shader), UlxStatus::Ok);
        }
    }
    for (const ShaderText& shader : shaders) {
        UlxShader* compiled = Compile(shader.stage, shader.text);
        program->AttachShader(context, compiled);
        // The attachment keeps the shader alive after its name is deleted; detaching it later lets
        // it go.
        Delete(compiled);
    }
}

UlxProgram* ProgramTest::Link(const std::vector<ShaderText>& shaders) {
    UlxProgram* program = NewProgram();
    Attach(program, shaders);
    for (UlxShader* shader : program->shaders) {
        EXPECT_TRUE(!shader || shader->CompileStatus(context)) << Log(shader->infoLog);
    }
    EXPECT_EQ(program->Link(context), UlxStatus::Ok) << Log(program->infoLog);
    return program;
}

std::string ProgramTest::Binary(UlxProgram* program) {
    std::span<const u8> binary = program->GetProgramBinary(context);
    return {binary.begin(), binary.end()};
}

std::map<std::string, std::string>& ProgramTest::BlobCache() {
    context->blobCache.set = SetBlob;
    context->blobCache.get = GetBlob;
    return blobs;
}
