#include "ulx/util/ulxbinlog.h"

#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <string_view>
#include <type_traits>
#include <utility>

#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

constexpr u32 kVersionMajor = 1, kVersionMinor = 3;
constexpr u32 kTextSize = 4096;

// The enumerations that give their names to values, defined at the head of each file.
#define ULX_BIN_LOG_ENUMS(X)                                              \
    X(FlushReason, "Flush Reason", ULX_FLUSH_REASON_LIST)                 \
    X(RenderMode, "Render Mode", ULX_RENDER_MODE_LIST)                    \
    X(RenderModeReason, "Render Mode Reason", ULX_FLUSH_MODE_REASON_LIST) \
    X(MemType, "Graphics Memory Type", ULX_MEM_TYPE_LIST)                 \
    X(KhrDebugSource, "Khr Debug Source", ULX_KHR_DEBUG_SOURCE_LIST)      \
    X(KhrDebugType, "Khr Debug Type", ULX_KHR_DEBUG_TYPE_LIST)            \
    X(BucketEndReason, "Bucket End Reason", ULX_BUCKET_END_REASON_LIST)   \
    X(BltLibEngine, "BltLibEngine", BLT_LIB_ENGINE_LIST)

enum class UlxBinLog::Kind : u8 {
#define RECORD(kind, definition) kind,
#include "ulx/util/ulxbinlogrecords.def"
    FirstEnum,
    BeforeEnums = FirstEnum - 1,
#define ENUM_KIND(kind, title, list) kind##Names,
    ULX_BIN_LOG_ENUMS(ENUM_KIND)
#undef ENUM_KIND
        Count
};

// The terminating zero of each text is the empty name that ends the definition.
template <std::size_t size>
static constexpr std::string_view WithZero(const char (&text)[size]) {
    return {text, size};
}

static constexpr std::string_view kDefinitions[] = {
#define RECORD(kind, definition) WithZero(definition),
#include "ulx/util/ulxbinlogrecords.def"
#define VALUE_NAME(name, text) text "\0"
#define ENUM_DEFINITION(kind, title, list) WithZero(title "\0" list(VALUE_NAME)),
    ULX_BIN_LOG_ENUMS(ENUM_DEFINITION)
#undef ENUM_DEFINITION
#undef VALUE_NAME
};

// The first letters of the fields that a value fills.
template <class Value>
static constexpr std::string_view FieldLetters() {
    if constexpr (std::is_enum_v<Value>) return "e";
    if constexpr (std::is_same_v<Value, const void*>) return "p";
    if constexpr (std::is_convertible_v<Value, const char*>) return "s";
    if constexpr (std::is_same_v<Value, u64>) return "l";
    if constexpr (std::is_same_v<Value, UlxRect>) return "iiii";
    if constexpr (std::is_same_v<Value, UlxBinLogFramebuffer>) return "pi";
    return "i";
}

// Whether values fill the fields of a definition up to its arrays.
static constexpr bool FillFields(std::string_view definition,
                                 std::initializer_list<std::string_view> values) {
    auto nextField = [&] {
        definition.remove_prefix(definition.find('\0') + 1);
        return definition[0];
    };
    for (std::string_view letters : values) {
        for (char letter : letters) {
            if (nextField() != letter) return false;
        }
    }
    char rest = nextField();
    return rest == 0 || rest == 'a';
}

// ---- The file ----

UlxStatus UlxBinLog::Open(const void* context, u32 newStagingSize) {
    constexpr u32 kMinStagingSize = 256;
    constexpr u32 kLastMarker = 253;
    u32 address = u32(reinterpret_cast<std::uintptr_t>(context));
    file = UlxOsUtils::OpenDataFile("wb", "ulx_bin_log_%u_%x.bin", UlxOsUtils::GetProcessID(), address);
    if (!file) return UlxStatus::Failed;
    stagingSize = std::max(kMinStagingSize, newStagingSize);

    // A generator of its own: the application may rely on the sequence of the C library's.
    u32 seed = UlxOsUtils::GetProcessID() + address;
    marker = u8(1 + u32(rand_r(&seed)) % kLastMarker);
    nextTypeId = marker == kLastMarker ? 1 : u8(marker + 3);
    std::fill(std::begin(typeIds), std::end(typeIds), 0);

    Write<Kind::Version>(kVersionMajor, kVersionMinor);
    for (u8 kind = u8(Kind::FirstEnum); kind < u8(Kind::Count); ++kind) Define(Kind(kind));
    return UlxStatus::Ok;
}

void UlxBinLog::Close() {
    if (file) UlxOsUtils::CloseDataFile(file);
    file = nullptr;
    ResetStaging();
    for (u8*& buffer : stagingBuffers) {
        UlxFree(buffer);
        buffer = nullptr;
    }
}

// Returns the type id that stands for a kind in this file, and defines it there before its first use.
u8 UlxBinLog::Define(Kind kind) {
    static_assert(std::size(kDefinitions) == u32(Kind::Count) && u32(Kind::Count) == kTypeCount);
    u8& id = typeIds[u32(kind)];
    if (id) return id;
    id = nextTypeId++;
    if (nextTypeId == 0) nextTypeId = 1;
    u8 head[] = {u8(kind < Kind::FirstEnum ? marker : marker + 1), id};
    Append(Sink::File, head, sizeof(head));
    std::string_view definition = kDefinitions[u32(kind)];
    Append(Sink::File, definition.data(), u32(definition.size()));
    return id;
}

void UlxBinLog::Append(Sink sink, const void* bytes, u32 size) {
    if (sink == Sink::Staging) {
        BucketMemcpy(static_cast<const u8*>(bytes), size);
    } else if (file && std::fwrite(bytes, 1, size, file) != size) {
        // Behind a gap nothing can be read.
        UlxOsUtils::CloseDataFile(std::exchange(file, nullptr));
    }
}

template <UlxBinLog::Kind kind, class... Values>
void UlxBinLog::Begin(Sink sink, Values... values) {
    static_assert(FillFields(kDefinitions[u32(kind)], {FieldLetters<Values>()...}));
    u8 id = Define(kind);
    Append(sink, &id, sizeof(id));
    auto append = [&]<class Value>(const Value& value) {
        auto appendAddress = [&](const void* address) {
            u64 wide = reinterpret_cast<std::uintptr_t>(address);
            Append(sink, &wide, sizeof(wide));
        };
        if constexpr (std::is_same_v<Value, const void*>) {
            appendAddress(value);
        } else if constexpr (std::is_convertible_v<Value, const char*>) {
            Append(sink, value, u32(std::strlen(value)) + 1);
        } else if constexpr (std::is_same_v<Value, u64>) {
            Append(sink, &value, sizeof(value));
        } else if constexpr (std::is_same_v<Value, UlxRect>) {
            i32 sides[] = {value.top, value.left, value.bottom, value.right};
            Append(sink, sides, sizeof(sides));
        } else if constexpr (std::is_same_v<Value, UlxBinLogFramebuffer>) {
            appendAddress(value.address);
            Append(sink, &value.name, sizeof(value.name));
        } else {
            u32 number = u32(value);
            Append(sink, &number, sizeof(number));
        }
    };
    (append(values), ...);
}

void UlxBinLog::End(Sink sink) {
    u8 end = u8(marker + 2);
    Append(sink, &end, sizeof(end));
}

template <UlxBinLog::Kind kind, class... Values>
void UlxBinLog::Write(Values... values) {
    Begin<kind>(Sink::File, values...);
    End(Sink::File);
}

// ---- Plain records ----

void UlxBinLog::SubmitConfig(u32 timestampGranularity, u32 binsPerSubmit, bool separateBinningPass) {
    if (file) Write<Kind::SubmitConfig>(timestampGranularity, binsPerSubmit, separateBinningPass);
}

void UlxBinLog::KHRPrint(UlxKhrDebugSource source, UlxKhrDebugType type, u32 severity, const char* text) {
    if (IsOn(kUlxBinLogKhrDebug)) Write<Kind::KhrDebug>(source, type, severity, text);
}

void UlxBinLog::DriverFlow(const char* format, ...) {
    if (!IsOn(kUlxBinLogDriverFlow)) return;
    char text[kTextSize];
    std::va_list arguments;
    va_start(arguments, format);
    UlxOsUtils::Vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    Write<Kind::DriverFlow>(text);
}

void UlxBinLog::Flush(UlxFlushReason reason) {
    if (IsOn(kUlxBinLogFrames)) Write<Kind::Flush>(reason);
}

void UlxBinLog::Swap(u32 frame) {
    if (IsOn(kUlxBinLogFrames)) Write<Kind::Swap>(frame);
}

void UlxBinLog::EndFrame(u32 frame) {
    if (IsOn(kUlxBinLogFrames)) Write<Kind::EndFrame>(frame);
}

static UlxMemType TypeOf(const UlxBinLogResource& resource) {
    return resource.address ? resource.type : UlxMemType::GL;
}

void UlxBinLog::Clear(const char* bufferType, const UlxBinLogRegion& region, bool usesGpu, bool isInline,
                      BltLibEngine engine) {
    if (!IsOn(kUlxBinLogClears)) return;
    Write<Kind::Clear>(bufferType, region.resource.address, region.subResource, region.rect, region.origin,
                       usesGpu, isInline, engine);
}

void UlxBinLog::Copy(const UlxBinLogRegion& source, const UlxBinLogRegion& destination, bool usesGpu,
                     bool isInline) {
    if (!IsOn(kUlxBinLogCopies)) return;
    Write<Kind::Copy>(source.resource.address, source.subResource, TypeOf(source.resource), source.rect,
                      source.origin, destination.resource.address, destination.subResource,
                      TypeOf(destination.resource), destination.rect, destination.origin, usesGpu, isInline);
}

void UlxBinLog::MsaaResolve(const UlxBinLogRegion& source, const UlxBinLogRegion& destination, u32 format,
                            u32 type) {
    if (!IsOn(kUlxBinLogResolves)) return;
    Write<Kind::MsaaResolve>(source.resource.address, source.subResource, TypeOf(source.resource),
                             source.origin, destination.resource.address, destination.subResource,
                             TypeOf(destination.resource), destination.origin, format, type);
}

void UlxBinLog::MsaaUnresolve(const UlxBinLogRegion& source, const UlxBinLogRegion& destination) {
    if (!IsOn(kUlxBinLogResolves)) return;
    Write<Kind::MsaaUnresolve>(source.resource.address, source.subResource, TypeOf(source.resource),
                               source.origin, destination.resource.address, destination.subResource,
                               TypeOf(destination.resource), destination.origin);
}

void UlxBinLog::UpdateSubresource(const char* method, const UlxBinLogResource& resource, u32 subResource) {
    if (!IsOn(kUlxBinLogUpdates)) return;
    Write<Kind::UpdateSubresource>(method, resource.address, subResource, TypeOf(resource));
}

void UlxBinLog::ReadResource(const UlxBinLogResource& resource, u32 subResource) {
    if (IsOn(kUlxBinLogUpdates)) Write<Kind::ReadResource>(resource.address, subResource, TypeOf(resource));
}

void UlxBinLog::DrawArrays(u32 mode, u32 first, u32 count, u32 instances) {
    if (IsOn(kUlxBinLogDraws)) Write<Kind::DrawArrays>(mode, first, count, instances);
}

void UlxBinLog::DrawArraysIndirect(u32 mode, const void* indirect, u32 count, u32 instances) {
    if (IsOn(kUlxBinLogDraws)) Write<Kind::DrawArraysIndirect>(mode, indirect, count, instances);
}

void UlxBinLog::DrawElements(u32 mode, u32 count, u32 type, const void* indices, u32 instances) {
    if (IsOn(kUlxBinLogDraws)) Write<Kind::DrawElements>(mode, count, type, indices, instances);
}

void UlxBinLog::DrawElementsIndirect(u32 mode, u32 count, u32 type, const void* indirect, u32 instances) {
    if (IsOn(kUlxBinLogDraws)) Write<Kind::DrawElementsIndirect>(mode, count, type, indirect, instances);
}

void UlxBinLog::Dispatch(u32 x, u32 y, u32 z) {
    if (IsOn(kUlxBinLogDraws)) Write<Kind::Dispatch>(x, y, z);
}

void UlxBinLog::DispatchIndirect(u64 offset, u32 x, u32 y, u32 z) {
    if (IsOn(kUlxBinLogDraws)) Write<Kind::DispatchIndirect>(offset, x, y, z);
}

void UlxBinLog::GmemSize(u32 bytes) {
    if (IsOn(kUlxBinLogBinning)) Write<Kind::GmemSize>(bytes);
}

void UlxBinLog::FormBinGroup(u32 id, u32 binsX, u32 binsY, u32 offsetX, u32 offsetY) {
    if (IsOn(kUlxBinLogBinning)) Write<Kind::FormBinGroup>(id, binsX, binsY, offsetX, offsetY);
}

// ---- Records of gathered elements ----

void UlxBinLog::FboAttachDetails(const char* type, u32 index, const UlxBinLogFramebuffer& framebuffer,
                                 const void* resource) {
    if (!IsOn(kUlxBinLogAttachments) || attachmentCount == kMaxGathered) return;
    attachments[attachmentCount++] = {type, index, framebuffer, resource};
}

void UlxBinLog::FboAttachFinalize(const char* apiCall) {
    if (IsOn(kUlxBinLogAttachments)) {
        Define(Kind::FboAttachment);
        Begin<Kind::FboAttach>(Sink::File, apiCall);
        for (const Attachment& a : std::span(attachments, attachmentCount)) {
            Write<Kind::FboAttachment>(a.type, a.index, a.framebuffer, a.resource);
        }
        End(Sink::File);
    }
    attachmentCount = 0;
}

void UlxBinLog::BinningConfigResource(const char* type, u32 index, const void* resource, u32 subResource,
                                      u32 slice) {
    if (!IsOn(kUlxBinLogBinning) || binningResourceCount == kMaxGathered) return;
    binningResources[binningResourceCount++] = {type, index, resource, subResource, slice};
}

void UlxBinLog::BinningConfigFinalize(const UlxBinLogFramebuffer& framebuffer, u32 width, u32 height,
                                      u32 samples) {
    if (IsOn(kUlxBinLogBinning)) {
        Define(Kind::BinConfigResource);
        Begin<Kind::BinningConfig>(Sink::File, framebuffer, width, height, samples);
        for (const BinningResource& r : std::span(binningResources, binningResourceCount)) {
            Write<Kind::BinConfigResource>(r.type, r.index, r.resource, r.subResource, r.slice);
        }
        End(Sink::File);
    }
    binningResourceCount = 0;
}

// ---- Render buckets ----

void UlxBinLog::BucketStart(u32 id, const UlxBinLogFramebuffer& framebuffer) {
    if (IsOn(kUlxBinLogBuckets)) Write<Kind::BucketStart>(id, framebuffer);
}

void UlxBinLog::BucketRendering(u32 id, bool clear, u32 draws, u32 dispatches, bool copy) {
    if (IsOn(kUlxBinLogBuckets)) Write<Kind::BucketRendering>(id, clear, draws, dispatches, copy);
}

void UlxBinLog::BucketEnd(u32 id, const UlxBinLogFramebuffer& framebuffer, UlxBucketEndReason reason) {
    if (IsOn(kUlxBinLogBuckets)) Write<Kind::BucketEnd>(id, framebuffer, reason);
}

void UlxBinLog::BucketProcessingStart(const UlxBinLogBucket& b) {
    if (!IsOn(kUlxBinLogBuckets)) return;
    ResetStaging();
    // The definitions go to the file at once, ahead of the record that is being staged.
    for (Kind kind : {Kind::BucketBinInfo, Kind::BucketSurface, Kind::Bucket}) Define(kind);

    char label[kTextSize] = "";
    if (b.label) UlxOsUtils::Snprintf(label, sizeof(label), "%.*s", int(b.labelLength), b.label);
    Begin<Kind::Bucket>(Sink::Staging, b.id, b.multiviewPass, b.renderMode, b.renderModeReason,
                        b.binGroupCount, b.width, b.height, b.binWidth, b.binHeight, b.binsX, b.binsY,
                        b.framebuffer, label, b.loadMask, b.storeMask, b.activeSurfaces, b.vertices, b.draws,
                        b.instances, b.texturedVertices, b.textureSampleInstructions, b.textureSamplesInLoop,
                        b.puntFlags, b.usesGeometryShader, b.usesTransformFeedback, b.usesCompute,
                        b.usesTessellation, b.usesInlineBlit);
    for (u32 i = 0; i < b.surfaces.size(); ++i) {
        const UlxBinLogSurface& s = b.surfaces[i];
        Begin<Kind::BucketSurface>(Sink::Staging, s.type, i, s.memory, s.pixelFormat, s.pitch,
                                   s.bytesPerPixel);
        End(Sink::Staging);
    }
}

void UlxBinLog::BucketBinInfoFinalize(const UlxBinLogBin& bin) {
    if (!IsOn(kUlxBinLogBuckets) || !IsStaging()) return;
    Begin<Kind::BucketBinInfo>(Sink::Staging, bin.groupId, bin.x, bin.y, bin.scissor, bin.load, bin.store);
    BucketBinGroupFinalize();
}

void UlxBinLog::BucketBinGroupFinalize() {
    if (IsOn(kUlxBinLogBuckets) && IsStaging()) End(Sink::Staging);
}

void UlxBinLog::BucketFinalize() {
    if (!IsOn(kUlxBinLogBuckets) || !IsStaging()) return;
    End(Sink::Staging);
    if (stagingOverflowed) {
        Write<Kind::DriverFlow>(
            "ERROR: Attempted to log a Bucket Binning Config but ran out of space in buffer");
    } else {
        for (u32 i = 0; i < stagingBuffer; ++i) Append(Sink::File, stagingBuffers[i], stagingSize);
        Append(Sink::File, stagingBuffers[stagingBuffer], stagingUsed);
    }
    ResetStaging();
}

void UlxBinLog::BucketMemcpy(const u8* bytes, u32 size) {
    while (size && !stagingOverflowed) {
        if (stagingUsed == stagingSize) {
            ++stagingBuffer;
            stagingUsed = 0;
        }
        if (stagingBuffer < kStagingBuffers && !stagingBuffers[stagingBuffer]) {
            stagingBuffers[stagingBuffer] = static_cast<u8*>(UlxCalloc(stagingSize, 0, UlxMemType::Any));
        }
        if (stagingBuffer == kStagingBuffers || !stagingBuffers[stagingBuffer]) {
            stagingOverflowed = true;
            return;
        }
        u32 part = std::min(size, stagingSize - stagingUsed);
        std::memcpy(stagingBuffers[stagingBuffer] + stagingUsed, bytes, part);
        stagingUsed += part;
        bytes += part;
        size -= part;
    }
}

void UlxBinLog::ResetStaging() {
    stagingBuffer = 0;
    stagingUsed = 0;
    stagingOverflowed = false;
}
