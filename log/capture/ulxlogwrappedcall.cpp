/*
 * Runs a wrapped command and records it, driven by the form that describes its parameters. Run
 * asks the logger for a transaction and calls the command directly if there is none; otherwise
 * RunAndRecord runs the command and has a CallWriter turn each argument word into a stream entry.
 * The writer picks the entry by the record's kind and finds array lengths by its count rule, often
 * from other arguments of the same call. The order matters: output can be read only after the
 * command, but some commands must be recorded before they run.
 */
#include "log/capture/ulxlogwrappedcall.h"

#include "log/capture/ulxlogappmemory.h"
#include "log/capture/ulxlogmanager.h"
#include "log/capture/ulxlogutils.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/entry/ulxdispatch.h"

using namespace UlxLogForms;

namespace {

// While a buffer is bound here, the pointer is an offset into it.
UlxBufferTargetName BufferBehind(const Record& bytes) {
    if (bytes.count.rule == Count::Rule::Indices) return UlxBufferTargetName::ElementArray;
    // GL writes pixels out through the pack buffer and reads them in through the unpack buffer, so
    // the direction settles which one applies.
    return bytes.direction == kUlxLogOut ? UlxBufferTargetName::PixelPack : UlxBufferTargetName::PixelUnpack;
}

// Describes the parameters and the result of one call to a stream.
//
// The size of pixels and of a name's values follows from arguments that may be the very reason for which a
// call was `refused`. Such a size says nothing of the application's array, and other data lies behind that.
class CallWriter {
public:
    CallWriter(const UlxLogWrappedCall& call, UlxLogParameterStream* stream, bool refused)
        : call(call), stream(stream), refused(refused) {}

    // The index goes along with each record because some kinds look at the arguments just before
    // their own.
    void WriteParameters() const {
        for (u32 i = 0; i < call.form.parameterCount; ++i)
            Write(call.form.parameters[i], call.arguments[i], i);
    }
    void WriteResult(u64 result) const {
        // The result takes the index after the last argument.
        Write({call.form.result, kUlxLogReturn}, result, call.form.parameterCount);
    }

private:
    template <class T = i32>
    T Value(u32 index) const {
        return UlxLogWrappedCall::FromWord<T>(call.arguments[index]);
    }

    void Write(const Record& record, u64 word, u32 index) const;
    void WriteBytesOrOffset(const Record& record, const void* data, u32 index) const;
    i64 CountOf(const Record& record, const void* data) const;

    const UlxLogWrappedCall& call;
    UlxLogParameterStream* const stream;
    const bool refused;
};

void CallWriter::Write(const Record& record, u64 word, u32 index) const {
    const auto direction = UlxLogParamDir(record.direction);
    const auto* data = UlxLogWrappedCall::FromWord<const void*>(word);
    // A count that follows from a name can be wrong if GL has refused that name, so then just 1 is
    // passed as given. Other rules keep kAll here; pixels have their own limit in
    // WriteBytesOrOffset.
    const u64 given =
        refused && record.count.rule == Count::Rule::ValuesOfName ? 1 : UlxLogParameterStream::kAll;
    switch (record.kind) {
        case Void:
            return;
        // The bits of the word are those of the record.
        case UInt32:
        case IdUInt32:
        case Int32:
        case IdInt32:
        case Bool:
        case Float:
            // Signed numbers arrive sign-extended and floats as their bits, so cutting the word to
            // 32 bits restores them: -1 becomes 0xFFFFFFFF, and 1.0f stays 0x3F800000.
            return stream->WriteUInt32(direction, u32(word));
        case UInt64:
            return stream->WriteUInt64(direction, word);
        case IdVoidPtr:
            return stream->WriteIdVoidPtr(direction, data);
        case ImageBuffer:
            // The argument before the buffer is the target that tells what the pointer means, so
            // such a record can't be the first parameter. In eglCreateImageKHR the target has
            // index 2 and the buffer index 3.
            return stream->WriteIdVoidPtrConditional(direction, data,
                                                     Value(index - 1) == EGL_NATIVE_BUFFER_ANDROID);
        case PtrValue:
        case FuncPtr:
            return stream->WritePtrValue(direction, data);
        case Int32Ptr:
        case UInt32Ptr:
            return stream->WriteUInt32Ptr(direction, data);
        case AttribPtr: {
            // EGLAttribKHR is as wide as a pointer, so the value is widened to 64 bits for the
            // stream. A null pointer isn't read and stays null.
            const i64 wide = data ? UlxLogAppMemory::Read(static_cast<const EGLAttribKHR*>(data)) : 0;
            return stream->WriteInt64Ptr(direction, data ? &wide : nullptr);
        }
        case VoidPtr:
            return stream->WriteVoidPtr(direction, static_cast<void* const*>(data));
        case UInt8Array:
            return stream->WriteUInt8Array(direction, CountOf(record, data), data, given);
        case UInt8ArrayVariant:
            return WriteBytesOrOffset(record, data, index);
        case BoolArray:
            return stream->WriteBoolArray(direction, CountOf(record, data), data, given);
        case Int32Array:
        case UInt32Array:
        case FloatArray:
            return stream->WriteUInt32Array(direction, CountOf(record, data), data, given);
        case IdInt32Array:
        case IdUInt32Array:
            return stream->WriteIdUInt32Array(direction, CountOf(record, data), data);
        case Int64Array:
        case UInt64Array:
            return stream->WriteUInt64Array(direction, CountOf(record, data), data, given);
        case AttribArray:
            return stream->WriteAttribArray(direction, CountOf(record, data), data);
        case IdVoidPtrArray:
            return stream->WriteIdVoidPtrArray(direction, CountOf(record, data),
                                               static_cast<const void* const*>(data));
        case String:
            return stream->WriteString(direction, CountOf(record, data), static_cast<const char*>(data));
        case StringArray: {
            // Under this rule the operand isn't a factor but the index of the argument that holds
            // the array of lengths. For glShaderSource that is index 3.
            const bool hasLengths = record.count.rule == Count::Rule::WithLengths;
            return stream->WriteStringArray(direction, i32(CountOf(record, data)),
                                            hasLengths ? Value<const i32*>(record.count.operand) : nullptr,
                                            static_cast<const char* const*>(data));
        }
    }
}

void CallWriter::WriteBytesOrOffset(const Record& record, const void* data, u32 index) const {
    const auto direction = UlxLogParamDir(record.direction);
    // Bindings are looked up while the call is being recorded, so the answer holds for this call
    // only.
    const UlxLogPtrParamVariant variant =
        UlxLogUtils::GetPtrParamVariant(call.dispatch, BufferBehind(record));
    // This is the index of the width, not the width itself; height and depth must follow it
    // directly.
    const u32 width = record.count.argument;
    // Format and type are the two arguments before the pixels: for glTexImage2D the pixels have
    // index 8, the format 6 and the type 7. Both are read under every rule, so the record needs at
    // least two arguments before it.
    const GLenum format = Value<GLenum>(index - 2), type = Value<GLenum>(index - 1);

    UlxLogUtils::PixelArraySize pixels;
    switch (record.count.rule) {
        case Count::Rule::Packed2d:
            pixels = UlxLogUtils::GetPixelArraySize2dPack(call.dispatch, Value(width), Value(width + 1),
                                                          format, type);
            break;
        case Count::Rule::Unpacked2d:
            pixels = UlxLogUtils::GetPixelArraySize2dUnpack(call.dispatch, Value(width), Value(width + 1),
                                                            format, type);
            break;
        case Count::Rule::Unpacked3d:
            pixels = UlxLogUtils::GetPixelArraySize3dUnpack(call.dispatch, Value(width), Value(width + 1),
                                                            Value(width + 2), format, type);
            break;
        default:
            return stream->WriteUInt8ArrayVariant(direction, variant, CountOf(record, data), data);
    }
    // The two sizes differ by the padding after the last row. Two rows of three GL_RGB,
    // GL_UNSIGNED_BYTE pixels at an alignment of 4 take 12 bytes each, so 24 are recorded but 21
    // given. A refused call keeps the recorded size and gives 0.
    stream->WriteUInt8ArrayVariant(direction, variant, pixels.recorded, data, refused ? 0 : pixels.given);
}

// The unit depends on the record's kind: bytes for byte arrays and texts, elements for the others.
i64 CallWriter::CountOf(const Record& record, const void* data) const {
    using enum Count::Rule;
    const auto [rule, argument, operand] = record.count;
    const UlxDispatch* dispatch = call.dispatch;
    switch (rule) {
        case Terminator:
            return UlxLogUtils::GetStrlen(static_cast<const char*>(data));
        case Constant:
            return operand;
        // A negative count stays negative: -1 with an operand of 4 gives -4, and 3 gives 12.
        case Argument:
            // The size of a buffer may have 64 bits; the counts that are multiplied have 32, and wrap.
            return operand == 1 ? Value<i64>(argument) : i32(Value<u32>(argument) * operand);
        case WithLengths:
            return Value(argument);
        case Words:
            // The argument is in bytes. The cast keeps the division signed, so -4 gives -1 and not
            // a huge count; 10 bytes give 2 words.
            return Value(argument) / i32(sizeof(u32));
        case ValuesOfName:
            return UlxLogUtils::GetCountForEnum(dispatch, Value(argument));
        case ClearValues:
            return UlxLogUtils::GetClearValueCount(Value(0));
        case UniformValues:
            // This rule and others below rely on fixed positions, here program and location as the
            // first two arguments.
            return UlxLogUtils::GetUniformCount(dispatch, Value(0), Value(1));
        case BlockValues:
            return UlxLogUtils::GetActiveUniformBlockCountForEnum(dispatch, Value(0), Value(1), Value(2));
        case CounterInfo:
            return UlxLogUtils::GetPerfMonitorCounterInfoCountForEnum(dispatch, Value(2));
        case LengthOrTerminator:
            return UlxLogUtils::GetLenOrStrlen(Value(argument), static_cast<const char*>(data));
        case Indices:
            // The type must directly follow the count, as in glDrawElements: 6 indices of
            // GL_UNSIGNED_SHORT make 12 bytes.
            return UlxLogUtils::GetArraySizeForType(Value(argument), Value(argument + 1));
        case AttributeList:
            return record.kind == AttribArray
                       ? UlxLogUtils::GetEglAttribList64Count(static_cast<const EGLAttribKHR*>(data))
                       : UlxLogUtils::GetEglAttribListCount(static_cast<const EGLint*>(data));
        case Rectangles:
            return UlxLogUtils::GetEglDamageRectListCount(Value(argument));
        case Packed2d:
        case Unpacked2d:
        case Unpacked3d:
            break;  // see WriteBytesOrOffset
    }
    // Pixel rules end up here only if a record has a kind other than UInt8ArrayVariant.
    ULX_ASSERT(false);
    return 0;
}

// If the transaction declines, the command doesn't run and its result is 0. EndCall pairs only
// with a BeginCall that returned true.
u64 RunIfWanted(const UlxLogWrappedCall& call, UlxLogWrappedCall::Command* command,
                UlxLogTransaction* transaction) {
    if (!transaction->BeginCall()) return 0;
    const u64 result = command(call);
    transaction->EndCall();
    return result;
}

[[gnu::noinline]] u64 RunAndRecord(const UlxLogWrappedCall& call, UlxLogWrappedCall::Command* command,
                                   UlxLogTransaction* transaction) {
    u64 result = 0;
    // GL errors show up as a change in this count. EGL calls have no dispatch, so both readings
    // are 0 and they never count as refused.
    const u32 refusedBefore = UlxLogUtils::CountRefusedCalls(call.dispatch);
    // Held until the function returns, so that freeing and recording form one step. A freed name
    // can be handed out again at once, and its next use mustn't get ahead of this record.
    const UlxMutexLock othersWait(call.form.traits & Freeing ? UlxLogManager::GetLogger()->GetMutex()
                                                             : nullptr);
    // Most commands run first, so that their output is there when the parameters are written.
    if (!(call.form.traits & Before)) result = RunIfWanted(call, command, transaction);
    const bool refused = UlxLogUtils::CountRefusedCalls(call.dispatch) != refusedBefore;
    const CallWriter writer(call, transaction->BeginLog(call.form.call, refused), refused);
    writer.WriteParameters();
    transaction->ProcessLog();
    // Commands with this trait run after their parameters are written, while what these point to
    // is still as it was. Their refusal isn't known by then, so `refused` is false for them.
    if (call.form.traits & Before) result = RunIfWanted(call, command, transaction);
    writer.WriteResult(result);
    transaction->EndLog();
    return result;
}

}  // namespace

u64 UlxLogWrappedCall::Run(Command* command) const {
    UlxLogger* logger = UlxLogManager::GetLogger();
    if (!logger) return command(*this);
    UlxLogTransaction* transaction = logger->BeginTransaction(form.call);
    // The command runs through one branch or the other, never both. EndTransaction follows even
    // when no transaction was returned.
    const u64 result = transaction ? RunAndRecord(*this, command, transaction) : command(*this);
    logger->EndTransaction();
    return result;
}
