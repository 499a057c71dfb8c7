#include "platform/compiler/parserconditions.h"

#include <glslang/MachineIndependent/ParseHelper.h>
#include <glslang/MachineIndependent/preprocessor/PpContext.h>
#include <glslang/MachineIndependent/preprocessor/PpTokens.h>

#include <algorithm>
#include <deque>
#include <optional>
#include <string_view>
#include <utility>

using namespace glslang;

namespace tosc {
namespace {

// Opens what the preprocessor keeps to itself.
struct Preprocessor : TPpContext {
    using Text = TPpContext::tStringInput;
    using TPpContext::atomStrings;
    using TPpContext::ifdepth;
    using TPpContext::inputStack;
    using TPpContext::MacroExpand;
    using TPpContext::parseContext;
    using TPpContext::scanToken;
};

struct Operator {
    int token, strength;
    int64_t (*apply)(int64_t left, int64_t right);
};
constexpr Operator kOperators[] = {
#define OPERATOR(token, text, strength) \
    {token, strength, [](int64_t a, int64_t b) -> int64_t { return a text b; }}
    OPERATOR(PpAtomOr, ||, 1), OPERATOR(PpAtomAnd, &&, 2),   OPERATOR('|', |, 3),
    OPERATOR('^', ^, 4),       OPERATOR('&', &, 5),          OPERATOR(PpAtomEQ, ==, 6),
    OPERATOR(PpAtomNE, !=, 6), OPERATOR('<', <, 7),          OPERATOR('>', >, 7),
    OPERATOR(PpAtomLE, <=, 7), OPERATOR(PpAtomGE, >=, 7),    OPERATOR(PpAtomLeft, <<, 8),
    OPERATOR('+', +, 9),       OPERATOR(PpAtomRight, >>, 8), OPERATOR('-', -, 9),
    OPERATOR('*', *, 10),      OPERATOR('/', /, 10),         OPERATOR('%', %, 10),
#undef OPERATOR
};

// Reads to the end of the line.
class Condition {
public:
    explicit Condition(Preprocessor& preprocessor) : preprocessor(preprocessor) {}

    // None if it isn't an expression, or has a name without a value.
    std::optional<int32_t> Value() {
        Next();
        const int32_t value = Operation(0, true);
        isValid &= kind == '\n';
        while (kind != '\n') kind = preprocessor.scanToken(&token);
        return isValid ? std::optional(value) : std::nullopt;
    }

private:
    bool IsWord(std::string_view word) const { return kind == PpAtomIdentifier && token.name == word; }

    void Next() {
        do {
            kind = preprocessor.tokenPaste(preprocessor.scanToken(&token), token);
        } while (kind == PpAtomIdentifier && !IsWord("defined") &&
                 preprocessor.MacroExpand(&token, false, false) == MacroExpandStarted);
    }

    int32_t Refuse() {
        isValid = false;
        return 0;
    }

    // An operand with the operators behind it that are at least as strong. If it doesn't count, it only has
    // to be an expression.
    int32_t Operation(int least, bool counts) {
        int32_t left = Operand(counts);
        while (isValid) {
            const Operator* found = std::ranges::find(kOperators, kind, &Operator::token);
            if (found == std::end(kOperators) || found->strength < least) break;
            Next();
            const bool isDecided = (found->token == PpAtomOr && left) || (found->token == PpAtomAnd && !left);
            const int32_t right = Operation(found->strength + 1, counts && !isDecided);
            const bool divides = found->token == '/' || found->token == '%';
            if (divides && right == 0) {
                left = counts ? Refuse() : 0;
            } else {
                const bool shifts = found->token == PpAtomLeft || found->token == PpAtomRight;
                left = int32_t(found->apply(left, shifts ? right & 31 : right));
            }
        }
        return left;
    }

    int32_t Operand(bool counts) {
        if (IsWord("defined")) return IsDefined();
        const int first = kind;
        const int32_t literal = token.ival;
        Next();
        if (first == PpAtomConstInt) return literal;
        if (first == PpAtomConstUint) return preprocessor.parseContext.version >= 300 ? literal : Refuse();
        if (first == PpAtomIdentifier) return counts ? Refuse() : 0;
        if (first == '(') {
            const int32_t value = Operation(0, counts);
            if (kind != ')') return Refuse();
            Next();
            return value;
        }
        if (first != '+' && first != '-' && first != '~' && first != '!') return Refuse();
        const int64_t value = Operand(counts);
        return int32_t(first == '+' ? value : first == '-' ? -value : first == '~' ? ~value : !value);
    }

    int32_t IsDefined() {
        kind = preprocessor.scanToken(&token);
        const bool hasBracket = kind == '(';
        if (hasBracket) kind = preprocessor.scanToken(&token);
        if (kind != PpAtomIdentifier) return Refuse();
        const auto* macro = preprocessor.lookupMacroDef(preprocessor.atomStrings.getAtom(token.name));
        if (hasBracket && (kind = preprocessor.scanToken(&token)) != ')') return Refuse();
        Next();
        return macro && !macro->undef;
    }

    Preprocessor& preprocessor;
    int kind = 0;
    TPpToken token;
    bool isValid = true;
};

class ShaderText final : public Preprocessor::Text {
public:
    ShaderText(Preprocessor* preprocessor, TInputScanner& text)
        : tStringInput(preprocessor, text), preprocessor(*preprocessor) {}

    int scan(TPpToken* token) override {
        if (std::exchange(isBehindIf, false) && IsAsked()) WorkOut();
        if (!isWorking && !condition.empty()) {
            const int kind = condition.front().first;
            *token = condition.front().second;
            condition.pop_front();
            return kind;
        }
        int kind = tStringInput::scan(token);
        if (isWorking) {
            condition.emplace_back(kind, *token);
            // At the end the preprocessor would delete this, and a macro's call waits for its bracket.
            if (kind == EndOfInput) kind = last = last == '\n' ? ')' : '\n';
            return kind;
        }
        const std::string_view name = kind == PpAtomIdentifier && last == '#' ? token->name : "";
        isBehindIf = name == "if" || name == "elif";
        isElse = name == "elif";
        depth = preprocessor.ifdepth;
        last = kind;
        return kind;
    }

private:
    // Whether the preprocessor needs the condition's value. It has counted an #if already when it only skips
    // it, and has taken an #elif from the count when it doesn't.
    bool IsAsked() const { return (preprocessor.ifdepth != depth) == isElse; }

    // Without a value, the preprocessor gets the condition itself, and refuses it.
    void WorkOut() {
        isWorking = true;
        const std::optional<int32_t> value = Condition(preprocessor).Value();
        isWorking = false;
        if (condition.back().first == '\n') input->unget();  // messages have the number of the line
        condition.pop_back();
        if (!value) return;
        condition.resize(1);
        condition.front().first = PpAtomConstInt;
        condition.front().second.ival = *value != 0;
    }

    Preprocessor& preprocessor;
    int last = '\n', depth = 0;
    bool isBehindIf = false, isElse = false, isWorking = false;
    std::deque<std::pair<int, TPpToken>> condition;  // the tokens that have been read ahead
};

}  // namespace

// Lets the preprocessor read a macro's argument. Macros may call themselves there without end.
using ReadArgumentFunction = void(TPpContext*, TPpContext::TokenStream&, bool);
ReadArgumentFunction ParserReadArgument asm("__real_" PARSER_ARGUMENT);
ReadArgumentFunction ReadArgument asm("__wrap_" PARSER_ARGUMENT);

void ReadArgument(TPpContext* preprocessor, TPpContext::TokenStream& tokens, bool isPasted) {
    constexpr size_t kMostInputs = 500;
    Preprocessor& opened = *static_cast<Preprocessor*>(preprocessor);
    if (opened.inputStack.size() < kMostInputs) return ParserReadArgument(preprocessor, tokens, isPasted);
    opened.parseContext.ppError(opened.parseContext.getCurrentLoc(), "too deep", "macro expansion", "");
}

void ReadShader(TPpContext* preprocessor, TInputScanner& text) {
    preprocessor->pushInput(new ShaderText(static_cast<Preprocessor*>(preprocessor), text));
    // Expanded, but not said to be defined.
    for (const int macro : {PpAtomVersionMacro, PpAtomLineMacro, PpAtomFileMacro}) {
        TPpContext::MacroSymbol computed;
        preprocessor->addMacroDef(macro, computed);
    }
}

}  // namespace tosc
