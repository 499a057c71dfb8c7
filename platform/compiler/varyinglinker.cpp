/*
 * Gives places to what passes between the stages of a program, enters the first and leaves the
 * last, and reports what doesn't match or exceeds a limit. Run sets the order: attributes and
 * fragment outputs, the search for captured outputs, each interface, and then the components to
 * capture. For an interface, Match pairs outputs with inputs and PlaceShared packs the pairs;
 * before the rasterizer, PlaceBuiltIns adds the built-in outputs behind them. Captured outputs
 * have to be known before matching, which keeps them, but can be placed only after it. The results
 * go into the members' slots and locations and into `linked`.
 */
#include <charconv>
#include <numeric>

#include "platform/compiler/linkstep.h"
#include "platform/compiler/varyinggrid.h"

namespace tosc {
namespace {

constexpr uint32_t kMaxAttributes = 32;  // of the vertex fetcher

uint32_t VectorCount(const Variable& variable) {
    uint32_t count = 0;
    for (const Member& member : variable.members) count += member.VectorsPerVertex();
    return count;
}

// What a varying takes for one vertex.
VaryingBox BoxOf(const Variable& variable) {
    uint32_t width = 1, blocks = 1;
    for (const Member& member : variable.members) {
        // The column in which the member begins counts towards the width: two components that
        // begin in column 2 make the box 4 wide.
        uint32_t first = member.offset / kWordBytes % kVectorComponents;
        width = std::max(width, first + ComponentCount(member.type));
        // The copies of an arrayed block lie one below the other, so its outermost dimension
        // multiplies the height. A block of 20 bytes takes 2 vectors, and an array of 3 of them 6.
        if (member.flags & kBlockArray) blocks = member.dimensions.at(0);
    }
    return {std::min(width, kVectorComponents), blocks * DivideRoundUp(variable.blockSize, kVectorBytes)};
}

// Gives a varying its place, from `component` on, and its members their locations if it declares one.
void Place(Variable* variable, uint32_t component) {
    // One side is missing at an open end.
    if (!variable) return;
    int32_t location = variable->location;
    for (Member& member : variable->members) {
        // A member 20 bytes into a varying that begins at component 8 gets slot 8 + 5 = 13.
        member.slot = static_cast<int32_t>(component + member.offset / kWordBytes);
        if (variable->location < 0) continue;
        member.location = location;
        // Members follow each other in whole vectors: after a member at location 2 that takes 3
        // vectors, the next is at 5.
        location += static_cast<int32_t>(member.VectorsPerVertex());
    }
}

// Splits "name[3]", or "Block[3].name", into the name and 3; -1 without an index.
std::string SplitIndex(const std::string& name, int32_t* index) {
    *index = -1;
    // A trailing index is the last one, so "a[2][3]" becomes "a[2]" and 3. Otherwise the first
    // bracket counts, and "Block[3].name" becomes "Block.name" and 3.
    size_t open = name.ends_with(']') ? name.rfind('[') : name.find('[');
    size_t close = name.find(']', open);
    if (open == std::string::npos || close == std::string::npos) return name;
    // Leaves the index at -1 if there are no digits or the number is too large.
    std::from_chars(&name[open + 1], &name[close], *index);
    return name.substr(0, open) + name.substr(close + 1);
}

}  // namespace

// Compares whole member names, those of built-in outputs included. The result points into the
// shader's variables, so these must not be moved while it is in use. Its member is null if nothing
// is found.
VaryingLinker::Captured VaryingLinker::FindOutput(const Shader& shader, const std::string& name) {
    for (const Variable& variable : shader.variables) {
        if (variable.kind != VariableKind::Output) continue;
        for (const Member& member : variable.members) {
            if (member.name == name) return {&variable, &member, -1};
        }
    }
    return {};
}

bool VaryingLinker::Run() {
    // The stages have to come in the order of the pipeline: neighbours in this list are linked to
    // each other.
    std::vector<Shader*> stages;
    for (Shader& shader : program.shaders) {
        if (shader.stage != ToscStage::Compute) stages.push_back(&shader);
    }
    if (stages.empty()) return true;
    if (stages[0]->stage == ToscStage::Vertex) LinkAttributes(*stages[0]);
    Shader* fragment = Find(ToscStage::Fragment);
    if (fragment) LinkFragmentOutputs(*fragment);

    // The last stage before the rasterizer, if there is one.
    Shader* last = stages.back();
    // With a vertex, a geometry and a fragment shader this is the geometry shader; with a fragment
    // shader alone there is none.
    if (fragment) last = stages.size() > 1 ? stages[stages.size() - 2] : nullptr;
    // Has to come before the interfaces are linked, because Match asks IsCaptured which outputs to
    // keep.
    if (last) FindCapturedOutputs(*last);
    // A program that begins after the vertex stage has an open end in front as well.
    if (stages[0]->stage != ToscStage::Vertex) LinkInterface(nullptr, stages[0]);
    for (size_t i = 0; i < stages.size(); ++i) {
        // The fragment shader is only ever a consumer here. Any other last stage gets an open end
        // behind it.
        if (stages[i] != fragment) LinkInterface(stages[i], i + 1 < stages.size() ? stages[i + 1] : nullptr);
    }
    // Reads the slots and the layout that LinkInterface has filled in, which can't be relied on
    // after an error.
    if (last && !failed) PlaceCapturedOutputs();
    return !failed;
}

// Attributes with a location, whether declared or reserved by the request, take theirs first, and
// the others then fill the gaps. The other way round, one without a location could occupy a place
// that a later one insists on.
void VaryingLinker::LinkAttributes(Shader& vertex) {
    Locations locations;
    auto place = [&](Variable& variable, uint32_t location) {
        variable.members[0].location = static_cast<int32_t>(location);
        return locations.Take(location, VectorCount(variable));
    };
    auto reserved = [&](const Variable& variable) {
        for (const ReservedLocation& reservation : program.request.attributes) {
            if (reservation.name == variable.name) return static_cast<int32_t>(reservation.location);
        }
        return Locations::kNone;
    };
    uint32_t limit = std::min(limits.Get(kToscLimitVertexAttribs), kMaxAttributes);
    std::vector<Variable*> others;
    for (Variable& variable : vertex.variables) {
        bool active = variable.kind == VariableKind::Input && variable.Used() && !(variable.flags & kBuiltIn);
        if (!active || variable.members.empty()) continue;
        // A location declared in the shader goes before one reserved by name.
        int32_t location = variable.location >= 0 ? variable.location : reserved(variable);
        if (location == Locations::kNone) {
            others.push_back(&variable);
        } else if (static_cast<uint32_t>(location) >= limit) {
            Error("attribute '" + variable.name + "' has location " + std::to_string(location) +
                  ", the limit is " + std::to_string(limit));
        } else if (!place(variable, location) && vertex.version >= 300) {
            // The location has been assigned by the time the version is looked at, so below
            // version 300 attributes may share one without an error.
            Error("attribute '" + variable.name + "' has the location of another");
        }
    }
    for (Variable* variable : others) place(*variable, locations.TakeFirstFree(VectorCount(*variable)));
    // Only the first location of an attribute was compared with the limit above; one that takes
    // several could still reach beyond it.
    Check("vertex attributes", locations.End(), limit);
}

void VaryingLinker::LinkFragmentOutputs(Shader& fragment) {
    for (Variable& variable : fragment.variables) {
        if (variable.kind != VariableKind::Output) continue;
        if (variable.flags & kBuiltIn) {
            // Both begin at slot 0. Other built-in outputs are left as they are.
            if (variable.name == "gl_FragData" || variable.name == "gl_FragColor")
                variable.members.at(0).slot = 0;
            continue;
        }
        // An output without a location, which has -1, goes to 0.
        variable.location = std::max(variable.location, 0);
        for (Member& member : variable.members) member.slot = member.location = variable.location;
        if (variable.Used()) {
            // An output at location 2 that takes 3 vectors needs 5 in all. One that isn't used is
            // not held to the limit.
            Check("fragment outputs", variable.location + VectorCount(variable),
                  std::min(limits.Get(kToscLimitDrawBuffers), kVoskMaxColorOutputs));
        }
    }
}

// Pairs the outputs of one stage with the inputs of the next.
std::vector<VaryingLinker::Shared> VaryingLinker::Match(Shader* producer, Shader* consumer) {
    std::vector<Shared> shared;
    auto isUser = [](const Variable& variable, VariableKind kind) {
        return variable.kind == kind && !(variable.flags & kBuiltIn);
    };
    // The invocations of a control shader read each other's outputs.
    auto isKept = [&](const Variable& output) {
        // Reads the producer's stage, so it may be called only with an output in hand, which
        // implies a producer.
        return IsCaptured(output) || (producer->stage == ToscStage::TessControl && output.Used());
    };
    std::vector<const Variable*> matched;
    for (size_t i = 0; consumer && i < consumer->variables.size(); ++i) {
        Variable& input = consumer->variables[i];
        if (!isUser(input, VariableKind::Input)) continue;
        Variable* output = nullptr;
        for (size_t j = 0; producer && j < producer->variables.size() && !output; ++j) {
            Variable& candidate = producer->variables[j];
            // Locations decide only if both sides declare one; otherwise the names do.
            bool byLocation = input.location >= 0 && candidate.location >= 0;
            bool same = byLocation ? input.location == candidate.location : input.name == candidate.name;
            // The flags differ in the per-patch bit if just one of the two is per patch, and such
            // variables never pair up.
            bool samePatch = !((input.flags ^ candidate.flags) & kPerPatch);
            if (isUser(candidate, VariableKind::Output) && same && samePatch) output = &candidate;
        }
        if (producer && !output) {
            // An input that is declared but not used may lack its output; it is then dropped
            // without an error.
            if (input.Used()) {
                Error("the " + StageName(*consumer) + " shader reads '" + input.name + "', which the " +
                      StageName(*producer) + " shader doesn't declare");
            }
            continue;
        }
        // The pragma makes outputs invariant without asking the same of the inputs.
        bool invarianceDiffers =
            output && (output->flags ^ input.flags) & kInvariant && !producer->allInvariant;
        if (invarianceDiffers || (output && (output->declaration != input.declaration ||
                                             VectorCount(*output) != VectorCount(input)))) {
            Error("'" + input.name + "' is declared differently in the " + StageName(*producer) +
                  " and the " + StageName(*consumer) + " shader");
            continue;
        }
        // Without a producer each input is kept, as there is no telling here what will be written.
        // With one, an unread pair survives only if its output is captured or used by the control
        // shader itself.
        bool needed = !output || input.Used() || isKept(*output);
        if (needed) shared.push_back({output, &input});
        // Remembered so that the pass below doesn't list a kept output a second time.
        if (output) matched.push_back(output);
    }
    for (size_t j = 0; producer && j < producer->variables.size(); ++j) {
        Variable& output = producer->variables[j];
        // These outputs have no input to go with. At an open end all of them stay, otherwise just
        // those that are kept for another reason.
        bool needed = !consumer || isKept(output);
        if (needed && isUser(output, VariableKind::Output) &&
            !std::count(matched.begin(), matched.end(), &output)) {
            shared.push_back({&output, nullptr});
        }
    }
    return shared;
}

void VaryingLinker::LinkInterface(Shader* producer, Shader* consumer) {
    std::vector<Shared> shared = Match(producer, consumer);
    // Another program may be linked to an open end: both must come to the same places by themselves.
    std::ranges::sort(shared, {}, [](const Shared& pair) { return pair.Declared().name; });
    // The sort has to come before the packing, which keeps the order of boxes of the same size.
    bool open = !producer || !consumer;
    uint32_t most = std::min(limits.Get(kToscLimitVaryingVectors), kMaxVaryingVectors),
             mostPerPatch = limits.Get(kToscLimitTessPatchComponents) / kVectorComponents;
    // The two kinds are packed apart, each from vector 0 on and with a limit of its own. If a
    // limit is exceeded, the places mean nothing, and the checks below turn that into an error.
    uint32_t vectors = PlaceShared(shared, open, false, most),
             patchVectors = PlaceShared(shared, open, true, mostPerPatch);
    Check("varying vectors", vectors, most);
    Check("per-patch vectors", patchVectors, mostPerPatch);
    if (producer && producer->stage == ToscStage::TessControl) {
        linked.patchVertexVectors = vectors;
        linked.patchVectors = patchVectors;
    }
    // Only the interface in front of the rasterizer gets these. They begin where the varyings end,
    // so the varyings have to be packed first.
    if (!consumer || consumer->stage == ToscStage::Fragment) PlaceBuiltIns(producer, consumer, vectors);
}

// Returns how many vectors the varyings take. At an open end, a declared location is that of a whole vector.
uint32_t VaryingLinker::PlaceShared(std::span<const Shared> shared, bool open, bool perPatch, uint32_t most) {
    // Both lists grow together: box i belongs to owner i.
    std::vector<VaryingBox> boxes;
    std::vector<const Shared*> owners;
    for (const Shared& pair : shared) {
        const Variable& variable = pair.Declared();
        if (bool(variable.flags & kPerPatch) != perPatch) continue;
        VaryingBox& box = boxes.emplace_back(BoxOf(variable));
        owners.push_back(&pair);
        // Between two stages of the same program a declared location doesn't bind the packing,
        // since both sides get their slots from the same box.
        if (!open || variable.location < 0) continue;
        box.width = kVectorComponents;
        // Location 3 begins at component 12. As the box is 4 wide, nothing else gets into its
        // vectors.
        box.component = static_cast<int32_t>(kVectorComponents * variable.location);
    }
    uint32_t vectors = PackVaryings(boxes, most);
    for (size_t i = 0; i < boxes.size(); ++i) {
        // Both sides get the same component, which is what makes them meet.
        Place(owners[i]->output, boxes[i].component);
        Place(owners[i]->input, boxes[i].component);
    }
    return vectors;
}

void VaryingLinker::PlaceBuiltIns(const Shader* producer, const Shader* fragment, uint32_t vectors) {
    // At least one of the two must be there. For a fragment shader alone, its own built-ins stand
    // in for those of the writer.
    const Shader& writer = producer ? *producer : *fragment;
    VaryingLayout& layout = linked.varyings;
    layout.clipDistances = writer.DistanceCount("gl_ClipDistance");
    uint32_t distances = layout.clipDistances + writer.DistanceCount("gl_CullDistance");
    layout.vectors = layout.clip = vectors;
    // The cull distances follow the clip distances without a gap: 3 and 2 of them make 5, which
    // takes 2 vectors.
    uint32_t next = vectors + DivideRoundUp(distances, kVectorComponents);
    if (writer.BuiltIn("gl_PointSize")) layout.pointSize = static_cast<int32_t>(next++);

    // Two programs that don't know each other's varyings meet at the end. The fragment shader has no use for
    // the position, so what the rasterizer makes up takes its place. The entry of the point coordinate in the
    // output table copies x and y of the position, which thus land on themselves.
    layout.position = producer && fragment ? next : kMaxVaryingVectors - 1;
    layout.pointCoord = kVectorComponents * layout.position;
    // Uses the last component of that vector; the point coordinate takes the first two.
    layout.primitiveId = layout.pointCoord + 3;
    // What follows concerns what the producer writes.
    if (!producer) return;
    // A geometry shader makes up the primitive's id itself, so the position has to make room.
    layout.writesPrimitiveId = producer->stage == ToscStage::Geometry &&
                               producer->BuiltIn("gl_PrimitiveID") &&
                               (!fragment || fragment->BuiltIn("gl_PrimitiveID"));
    if (layout.writesPrimitiveId) {
        // The id and the point coordinate keep the vector computed above, and only the position
        // moves: if that was vector 5, the id stays at component 23 and the position goes to 6. At
        // an open end there is nothing behind the last vector, so it moves down instead.
        layout.position = fragment ? layout.position + 1 : layout.position - 1;
        ++next;
    }
    Check("clip and cull distances", distances,
          std::min(limits.Get(kToscLimitCombinedClipAndCullDistances), kMaxDistances));
    bool pointCoord = fragment && fragment->BuiltIn("gl_PointCoord");
    // One vector more for the position, and another if the point coordinate is read: with next at
    // 5 that makes 7.
    Check("outputs before the fragment shader", next + 1 + pointCoord, kMaxVaryingVectors);
}

void VaryingLinker::FindCapturedOutputs(const Shader& producer) {
    const LinkRequest& request = program.request;
    if (!request.xfbInterleaved) {
        // Only separate capture limits the number of outputs here.
        Check("transform feedback outputs", request.xfbVaryings.size(),
              limits.Get(kToscLimitXfbSeparateAttribs));
    }
    for (const std::string& name : request.xfbVaryings) {
        // The name is first looked up as it stands and only then without its index. An index of -1
        // thus means the whole output.
        Captured output = FindOutput(producer, name);
        if (!output.member) {
            int32_t index;
            output = FindOutput(producer, SplitIndex(name, &index));
            output.index = index;
            // Of an array in an array of blocks, the index of the block alone names no single element.
            if (output.member && !name.ends_with(']') && output.member->dimensions.size() != 1) output = {};
        }
        if (!output.member) {
            Error("transform feedback output '" + name + "' is not an output of the " + StageName(producer) +
                  " shader");
        } else if (output.index >= 0 && output.index >= static_cast<int64_t>(output.member->ElementCount())) {
            Error("transform feedback output '" + name + "' lies outside its array");
        } else if (std::ranges::any_of(captured, [&](const Captured& other) {
                       // Compares what was found, not how it was spelled.
                       return other.member == output.member && other.index == output.index;
                   })) {
            Error("transform feedback output '" + name + "' is asked for twice");
        } else {
            // Keeps the order of the request, which PlaceCapturedOutputs passes on to
            // `linked.xfb`.
            captured.push_back(output);
        }
    }
}

// Needs the slots from PlaceShared and the layout from PlaceBuiltIns. Built-in outputs have no
// slot from the packing, so their components are replaced by those of the layout.
void VaryingLinker::PlaceCapturedOutputs() {
    for (const Captured& output : captured) {
        const Member& member = *output.member;
        XfbCapture capture{output.owner->ComponentsOf(member), ComponentCount(member.type)};
        if (member.name == "gl_Position") capture.components = {kVectorComponents * linked.varyings.position};
        if (member.name == "gl_PointSize")
            capture.components = {kVectorComponents * linked.varyings.pointSize};
        for (const char* name : {"gl_ClipDistance", "gl_CullDistance"}) {
            if (member.name != name) continue;
            uint32_t first = kVectorComponents * linked.varyings.clip;
            if (member.name == "gl_CullDistance") first += linked.varyings.clipDistances;
            // Numbers the distances one by one: if they begin at vector 5 and there are 3 clip
            // distances, these are at 20 to 22 and the cull distances from 23 on.
            std::iota(capture.components.begin(), capture.components.end(), first);
        }
        if (output.index >= 0) {
            // The list has one entry for each vector, so an element is a run of them: of an array
            // of four-vector matrices, index 2 takes entries 8 to 11.
            uint32_t count = tosc::VectorCount(member.type);
            auto first = capture.components.begin() + output.index * count;
            // The new list is built from the range before it replaces the old one, into which the
            // iterators point.
            capture.components = {first, first + count};
        }
        linked.xfb.push_back(capture);
    }
}

// Compares addresses, not names. One captured member is enough to keep the whole variable.
bool VaryingLinker::IsCaptured(const Variable& variable) const {
    return std::any_of(captured.begin(), captured.end(),
                       [&](const Captured& output) { return output.owner == &variable; });
}

}  // namespace tosc
