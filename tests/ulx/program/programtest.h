#pragma once

#include <map>
#include <string>

#include "tests/harness/contexttest.h"
#include "tests/ulx/program/compilercalls.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxshader.h"

struct ShaderText {
    UlxShaderStage stage;
    std::string text;
};

// Shaders and programs of a context, as the GL commands make them.
class ProgramTest : public ContextTest {
protected:
    ProgramTest();
    ~ProgramTest() override;

    // They live until their context does, or until Delete.
    UlxShader* NewShader(UlxShaderStage stage, const std::string& text);
    UlxProgram* NewProgram();
    void Delete(UlxGlObject* object);

    UlxShader* Compile(UlxShaderStage stage, const std::string& text);
    // Leaves just these shaders attached to the program.
    void Attach(UlxProgram* program, const std::vector<ShaderText>& shaders);
    // Fails the test unless the program links.
    UlxProgram* Link(const std::vector<ShaderText>& shaders);

    std::string Log(const UlxInfoLog& log) { return log.Text() ? log.Text() : ""; }
    std::string Binary(UlxProgram* program);

    // The application's blob cache, which is in use from the first call on.
    std::map<std::string, std::string>& BlobCache();
};

constexpr UlxShaderStage kVertex = UlxShaderStage::Vertex;
constexpr UlxShaderStage kFragment = UlxShaderStage::Fragment;
constexpr UlxShaderStage kGeometry = UlxShaderStage::Geometry;
constexpr UlxShaderStage kTessControl = UlxShaderStage::TessControl;
constexpr UlxShaderStage kTessEvaluation = UlxShaderStage::TessEvaluation;
constexpr UlxShaderStage kCompute = UlxShaderStage::Compute;

constexpr char kPlainVertex[] = "void main() { gl_Position = vec4(0.0); }";
constexpr char kPlainFragment[] = "void main() { gl_FragColor = vec4(1.0); }";
