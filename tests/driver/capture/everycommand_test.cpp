/*
 * Makes the calls under a capture and holds the records against the prototypes. Macros expand the
 * command lists into tables of plain function pointers, and templates take the types from each
 * prototype to make up arguments and, for GL, to read the record back. Markers cut the capture
 * into runs, so the position of a run tells which command it belongs to. A further test pins some
 * of the ids that records carry.
 */
#include <cstring>
#include <set>

#include "eglfront.h"
#include "tests/driver/capture/capturetest.h"

// Calls every command once, with zeros and pointers to zeros, which GL and EGL mostly refuse. What the record
// must look like follows from the prototype here, not from the tables of the capture.

namespace {

constexpr uint32_t kMarker = 0xC0FFEE;  // a glClearStencil with it stands in front of each call

// A handle is recorded by its capture id, and a GL name in its place as it is.
enum class Pointers { Tagged, VoidIsHandle };

template <class T>
T ArgumentOf() {
    alignas(8) static char zeros[4096];
    // An earlier command may have written results into this buffer, which lives on between calls.
    std::memset(zeros, 0, sizeof zeros);
    if constexpr (!std::is_pointer_v<T> || std::is_function_v<std::remove_pointer_t<T>>) {
        return T();
    } else {
        return reinterpret_cast<T>(zeros);
    }
}

template <class Result, class... Parameters>
void Call(Result (*function)(Parameters...)) {
    function(ArgumentOf<Parameters>()...);
}

template <class T>
void ReadParameter(CaptureCursor* record, Pointers pointers) {
    using Pointee = std::remove_cv_t<std::remove_pointer_t<T>>;
    if constexpr (std::is_void_v<T>) {
    } else if constexpr (std::is_same_v<T, GLsync>) {
        // GLsync is a pointer type too, so this case must come before the pointer cases.
        record->U32();
    } else if constexpr (!std::is_pointer_v<T>) {
        // Only GLuint64 takes 8 bytes; a GLintptr or GLsizeiptr counts as 4, whatever its width in
        // the prototype.
        record->Bytes(std::is_same_v<T, GLuint64> ? 8 : 4);
    } else if constexpr (std::is_void_v<Pointee>) {
        pointers == Pointers::VoidIsHandle ? void(record->U32()) : void(record->Tagged(1));
    } else if constexpr (std::is_function_v<Pointee>) {
        EXPECT_EQ(record->Tagged().tag, CaptureItem::kValue);
    } else {
        // Booleans are widened; no state of unsigned bytes has values.
        record->Tagged(std::is_pointer_v<Pointee> ? 8 : std::max<size_t>(sizeof(Pointee), 4));
    }
}

template <class Result, class... Parameters>
void ReadParameters(Result (*)(Parameters...), CaptureCursor* record, [[maybe_unused]] Pointers pointers,
                    bool hasData) {
    (ReadParameter<Parameters>(record, pointers), ...);
    // These records have one more word between the parameters and the result, which must be 0
    // after a call with zeros.
    if (hasData) {
        EXPECT_EQ(record->U32(), 0u);
    }
    // A returned pointer is read as tagged even where the void* parameters are handles; for a void
    // result nothing is read.
    ReadParameter<Result>(record, Pointers::Tagged);
}

struct GlCommand {
    std::string name;
    UlxLogCall id;  // an extension's name for a core command is recorded as that
    // Lambdas without captures convert to plain pointers, so commands of different prototypes fit
    // into one table.
    void (*call)();
    void (*read)(CaptureCursor*, Pointers, bool hasData);
};

const GlCommand kGlCommands[] = {
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) \
    {#name, UlxLogCall::Gl##entrySlot, [] { Call(gl##name); },     \
     [](CaptureCursor* record, Pointers pointers, bool hasData) {  \
         ReadParameters(gl##name, record, pointers, hasData);      \
     }},
#define GL_ENTRY_ALIAS GL_COMMAND
#include "ulx/glcommands.def"
};

// The calls behind each marker.
std::vector<std::vector<CaptureRecord>> SplitAtMarkers(const CaptureFile& file) {
    std::vector<std::vector<CaptureRecord>> runs;
    for (const CaptureBlock& block : file.blocks) {
        for (const CaptureRecord& record : block.records) {
            if (record.Is(UlxLogCall::GlClearStencil) && record.Read().U32() == kMarker) {
                // A command without a record leaves its run empty, so the runs behind it keep
                // their places.
                runs.emplace_back();
            } else if (record.isCall && !runs.empty()) {
                runs.back().push_back(record);
            }
        }
    }
    return runs;
}

TEST_F(CaptureTest, EveryGlCommandLeavesOneRecordThatFitsItsPrototype) {
    const auto runs = SplitAtMarkers(Capture([&] {
        for (const GlCommand& command : kGlCommands) {
            glClearStencil(kMarker);
            command.call();
        }
        // Ends the run of the last command and starts one more, hence the + 1 below.
        glClearStencil(kMarker);
        glGetError();
    }));
    ASSERT_EQ(runs.size(), std::size(kGlCommands) + 1);

    for (size_t i = 0; i < std::size(kGlCommands); ++i) {
        const GlCommand& command = kGlCommands[i];
        const std::string& name = command.name;
        SCOPED_TRACE(name);
        ASSERT_EQ(runs[i].size(), 1u);
        EXPECT_EQ(runs[i][0].id, uint16_t(command.id));

        // Here the void* is an EGL image, a client buffer or a sync object. The label commands are
        // searched for, as one of them starts with Get.
        const bool handle = name.starts_with("EGLImageTarget") || name == "BufferStorageExternalEXT" ||
                            name.find("ObjectPtrLabel") != name.npos;
        // glDrawBuffers draws nothing in spite of its name, and the Indirect draws have no extra
        // word either.
        const bool directDraw =
            name.starts_with("Draw") && name != "DrawBuffers" && !name.ends_with("Indirect");
        CaptureCursor record = runs[i][0].Read();
        command.read(&record, handle ? Pointers::VoidIsHandle : Pointers::Tagged,
                     directDraw || name == "UnmapBuffer" || name == "FlushMappedBufferRange");
        EXPECT_EQ(record.Left(), 0u);
    }
}

// Replay tools know these numbers.
TEST(CaptureIds, AreDistinctAndStayWhatTheyAre) {
    const UlxLogCall kAll[] = {
#define GL_CAPTURE(name, ...) UlxLogCall::Gl##name,
#include "log/capture/glcapture.def"
#define EGL_CAPTURE(name, ...) UlxLogCall::Egl##name,
#include "log/capture/eglcapture.def"
    };
    // A set drops duplicates, so the sizes agree only if no id occurs twice, not even between GL
    // and EGL.
    EXPECT_EQ(std::set(std::begin(kAll), std::end(kAll)).size(), std::size(kAll));
    EXPECT_EQ(int(UlxLogCall::EglGetError), 0x8000);
    EXPECT_EQ(int(UlxLogCall::EglCreateImage), 0x8038);
    EXPECT_EQ(int(UlxLogCall::GlDrawArrays), 0x9028);
    EXPECT_EQ(int(UlxLogCall::GlDrawElementsInstancedBaseVertex), 0x91E8);
}

// With null for every handle and pointer.
template <class Result, class... Parameters>
void CallEgl(Result (*function)(Parameters...)) {
    function(Parameters()...);
}

TEST_F(CaptureTest, EveryEglCommandLeavesOneRecord) {
    static const struct {
        const char* name;
        UlxLogCall id;
        void (*call)();
    } kCommands[] = {
#define EGL_COMMAND(result, name, command, parameters, arguments) \
    {#name, UlxLogCall::Egl##name, [] { CallEgl(EglFrontDriver()->command); }},
#include "include/eglulxif.def"
    };
    const auto runs = SplitAtMarkers(Capture([&] {
        for (const auto& command : kCommands) {
            // The command before may have left the thread without a context, and the marker needs
            // one.
            MakeCurrent(context, surface);
            glClearStencil(kMarker);
            command.call();
            MakeCurrent(context, surface);
            glClearStencil(kMarker);
        }
    }));
    // There are two markers per command: command 3 has run 6, and run 7 starts behind its second
    // marker.
    ASSERT_EQ(runs.size(), 2 * std::size(kCommands));
    for (size_t i = 0; i < std::size(kCommands); ++i) {
        SCOPED_TRACE(kCommands[i].name);
        // The command itself and the MakeCurrent behind it.
        ASSERT_EQ(runs[2 * i].size(), 2u);
        EXPECT_EQ(runs[2 * i][0].id, uint16_t(kCommands[i].id));
    }
}

}  // namespace
