#pragma once

#include <string>
#include <string_view>

#include "tosc.h"

namespace tosc {

class Limits;
struct Shader;

// glslang lives as long as someone holds one of these.
class ParserProcess {
public:
    ParserProcess();
    ~ParserProcess();
    ParserProcess(const ParserProcess&) = delete;
    ParserProcess& operator=(const ParserProcess&) = delete;
};

// Compiles the source of one shader. `log` receives errors and warnings.
bool CompileSource(ToscStage stage, std::string_view source, const Limits& limits, Shader* shader,
                   std::string* log);

}  // namespace tosc
