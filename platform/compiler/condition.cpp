/*
 * Evaluates an integer expression by precedence climbing over a view that shrinks from the front
 * as characters are used up. Operation joins operands by the strength of the operators between
 * them, Operand handles prefixes and parentheses, and Word reads numbers and names. They share
 * `rest` and `isValid`: an error clears the flag for good, reading goes on with 0, and Run returns
 * nothing in the end. `counts` travels down the calls to mark operands whose value has no effect.
 */
#include "platform/compiler/condition.h"

#include <cctype>
#include <cstdint>
#include <cstdlib>
#include <string>

namespace tosc {
namespace {

// A greater strength binds tighter. The operands are 32-bit values widened to 64, so sums,
// products and -2147483648 / -1 can't overflow here.
struct Operator {
    std::string_view text;
    int strength;
    int64_t (*apply)(int64_t left, int64_t right);
};
// Where one begins like another, the longer comes first.
constexpr Operator kOperators[] = {
#define OPERATOR(text, strength)                                                  \
    {                                                                             \
#text, strength, [](int64_t a, int64_t b) -> int64_t { return a text b; } \
    }
    OPERATOR(||, 1), OPERATOR(&&, 2), OPERATOR(|, 3),  OPERATOR(^, 4),  OPERATOR(&, 5),  OPERATOR(==, 6),
    OPERATOR(!=, 6), OPERATOR(<<, 8), OPERATOR(>>, 8), OPERATOR(<=, 7), OPERATOR(>=, 7), OPERATOR(<, 7),
    OPERATOR(>, 7),  OPERATOR(+, 9),  OPERATOR(-, 9),  OPERATOR(*, 10), OPERATOR(/, 10), OPERATOR(%, 10),
#undef OPERATOR
};

bool IsNameCharacter(char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
}

class Evaluation {
public:
    explicit Evaluation(std::string_view text) : rest(text) {}

    std::optional<int> Run() {
        const int32_t value = Operation(0, true);
        // Anything but white space left behind the expression makes it invalid, as in "1 2".
        return isValid && Next() == '\0' ? std::optional(value) : std::nullopt;
    }

private:
    // Skips white space and looks at the next character without taking it; a zero stands for the
    // end.
    char Next() {
        while (!rest.empty() && std::isspace(static_cast<unsigned char>(rest[0]))) rest.remove_prefix(1);
        return rest.empty() ? '\0' : rest[0];
    }
    int32_t Refuse() {
        isValid = false;
        return 0;
    }

    // An operand with the operators behind it that are at least as strong. If it doesn't count, it only has
    // to be an expression.
    int32_t Operation(int least, bool counts) {
        int32_t left = Operand(counts);
        while (Next() != '\0') {
            const Operator* found = kOperators;
            while (found != std::end(kOperators) && !rest.starts_with(found->text)) ++found;
            // A closing parenthesis also ends the loop here and stays unread for the Operand that
            // opened it.
            if (found == std::end(kOperators) || found->strength < least) break;
            rest.remove_prefix(found->text.size());
            const bool isDecided = (found->text == "||" && left) || (found->text == "&&" && !left);
            // Asking for one more than the operator's own strength groups equals from the left: in
            // 8 - 2 - 1 the right side stops before the second minus, giving 6 and then 5. In 1 +
            // 2 * 3 it takes 2 * 3 whole.
            const int32_t right = Operation(found->strength + 1, counts && !isDecided);
            const bool divides = found->text == "/" || found->text == "%";
            if (divides && right == 0) {
                // In 0 && 1 / 0 the division doesn't count, so it yields 0 and the condition stays
                // valid.
                left = counts ? Refuse() : 0;
            } else {
                // The result is cut back to 32 bits, so 2147483647 + 1 becomes -2147483648.
                left = int32_t(found->apply(left, right));
            }
        }
        return left;
    }

    int32_t Operand(bool counts) {
        const char first = Next();
        if (IsNameCharacter(first)) return Word(counts);
        if (first == '\0') return Refuse();
        rest.remove_prefix(1);
        if (first == '(') {
            const int32_t value = Operation(0, counts);
            if (Next() != ')') return Refuse();
            rest.remove_prefix(1);
            return value;
        }
        // A prefix takes just the next operand, so -1 + 2 is 1. The 64-bit value lets -2147483648
        // be negated without overflow before it is cut again.
        const int64_t value = Operand(counts);
        switch (first) {
            case '+':
                return int32_t(value);
            case '-':
                return int32_t(-value);
            case '~':
                return int32_t(~value);
            case '!':
                return !value;
            default:
                return Refuse();
        }
    }

    int32_t Word(bool counts) {
        std::string word;
        for (; !rest.empty() && IsNameCharacter(rest[0]); rest.remove_prefix(1)) word += rest[0];
        if (!std::isdigit(static_cast<unsigned char>(word[0]))) return counts ? Refuse() : 0;
        if (word.back() == 'u' || word.back() == 'U') word.pop_back();
        char* end = nullptr;
        // Base 0 reads 0x10 as 16 and 010 as 8, and 4294967295 turns into -1. Text that strtoull
        // leaves over, as in 08 or 12abc, is refused even where the operand doesn't count.
        const auto value = int32_t(std::strtoull(word.c_str(), &end, 0));
        return *end == '\0' ? value : Refuse();
    }

    std::string_view rest;
    bool isValid = true;
};

}  // namespace

std::optional<int> EvaluateCondition(std::string_view expression) {
    return Evaluation(expression).Run();
}

}  // namespace tosc
