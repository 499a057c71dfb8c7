// Parts of variables, as the parser adds them to its tree. Where glslang is wrong about them, the linker puts
// these functions in the place of the parser's.

#include <glslang/MachineIndependent/ParseHelper.h>
#include <glslang/MachineIndependent/localintermediate.h>

#include "platform/compiler/shader.h"

using namespace glslang;

namespace tosc {

// The variable that an expression is a part of; null when there is none. The parser looks at the type of what
// an atomic function changes before it refuses an argument that is no variable, so that one gets itself.
using FindBaseFunction = const TIntermTyped*(const TIntermTyped*, bool, bool);
FindBaseFunction ParserFindBase asm("__real_" PARSER_FIND_BASE);
FindBaseFunction FindBase asm("__wrap_" PARSER_FIND_BASE);

const TIntermTyped* FindBase(const TIntermTyped* part, bool allowsSwizzles, bool isAtomic) {
    const TIntermTyped* base = ParserFindBase(part, allowsSwizzles, isAtomic);
    return base || !isAtomic ? base : part;
}

// A shader gives the distances in a block their size, by declaring them again or by constant indices. Where
// it does neither, they have all.
void SizeDistances(TIntermTyped* whole) {
    TType& type = whole->getWritableType();
    const TQualifier& qualifier = type.getQualifier();
    if (whole->getAsBinaryNode() && type.isUnsizedArray() &&
        (qualifier.isPipeInput() || qualifier.isPipeOutput())) {
        type.changeOuterArraySize(kMaxDistances);
    }
}

// The parser refuses variable indices into all outputs of a fragment shader, the language only those into
// arrays of them. So a vector, a matrix or the sample mask is no output while the parser looks at its index.
using AddIndexFunction = TIntermTyped*(TParseContext*, const TSourceLoc&, TIntermTyped*, TIntermTyped*);
AddIndexFunction ParserAddIndex asm("__real_" PARSER_ADD_INDEX);
AddIndexFunction AddIndex asm("__wrap_" PARSER_ADD_INDEX);

TIntermTyped* AddIndex(TParseContext* parser, const TSourceLoc& line, TIntermTyped* whole,
                       TIntermTyped* index) {
    if (!index->getQualifier().isFrontEndConstant()) SizeDistances(whole);
    TQualifier& qualifier = whole->getWritableType().getQualifier();
    const TStorageQualifier declared = qualifier.storage;
    if ((!whole->isArray() || qualifier.builtIn == EbvSampleMask) && qualifier.isPipeOutput())
        qualifier.storage = EvqTemporary;
    TIntermTyped* part = ParserAddIndex(parser, line, whole, index);
    qualifier.storage = declared;
    return part;
}

// The parser takes every `.length` for the method of arrays. So a member of that name has another one while
// the parser looks for it.
using AddMemberFunction = TIntermTyped*(TParseContext*, const TSourceLoc&, TIntermTyped*, const TString&);
AddMemberFunction ParserAddMember asm("__real_" PARSER_ADD_MEMBER);
AddMemberFunction AddMember asm("__wrap_" PARSER_ADD_MEMBER);

TIntermTyped* AddMember(TParseContext* parser, const TSourceLoc& line, TIntermTyped* whole,
                        const TString& name) {
    if (name == "length") SizeDistances(whole);
    if (name == "length" && whole->isStruct() && !whole->isArray()) {
        for (const TTypeLoc& member : *whole->getType().getStruct()) {
            if (member.type->getFieldName() != name) continue;
            const TString otherName = name + " ";
            member.type->setFieldName(otherName);
            TIntermTyped* part = ParserAddMember(parser, line, whole, otherName);
            member.type->setFieldName(name);
            return part;
        }
    }
    return ParserAddMember(parser, line, whole, name);
}

}  // namespace tosc
