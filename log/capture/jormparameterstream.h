#pragma once

#include "log/capture/jormbuffer.h"
#include "log/capture/ulxlogparameterstream.h"

class UlxLogIdTable;

// The word in front of every pointer, array and string of a record. Scalars have none. Behind each tag but
// Null stands the address, in 8 bytes, and then:
enum JormTag : u32 {
    kJormTagNull = 0,
    kJormTagPointerValue = 8,  // nothing
    kJormTagPointer = 9,       // the value
    kJormTagArray = 10,        // the count, in 4 bytes, and the elements
    kJormTagString = 12,       // the length and the characters
    kJormTagStringArray = 14,  // the count and as many strings, each with its tag
    kJormTagOmitted = 16,      // added to a tag whose value, elements or characters are left out
};

// Turns the description of a call into the bytes of its record: little-endian and without padding.
//
// The record stays well-formed whatever the application has passed. Bytes that can't be read are zeros, and
// an array whose size can't be meant, or for which there is no memory, is marked as omitted.
class JormParameterStream final : public UlxLogParameterStream {
public:
    explicit JormParameterStream(UlxLogIdTable* idTable) : idTable(idTable) {}

    // Begins a record that leaves out the data of these directions.
    // With `allowBulk` one large array may stay where it is: Data() lacks it, and Bulk() says where it goes.
    void Reset(u32 newOmitMask, bool allowBulk = false) {
        bulk = {};
        bulkAllowed = allowBulk;
        buffer.ResetDataSize();
        omitMask = newOmitMask;
    }
    void Write(const UlxLogParameter& parameter) override;

    // A Write may move the bytes.
    const u8* Data() const { return buffer.Data(); }
    u32 Size() const { return buffer.Size(); }
    const JormBulkData& Bulk() const { return bulk; }

private:
    void WriteTag(u32 tag, const void* address);
    void WritePointer(const UlxLogParameter& pointer, u32 recordedSize);
    u8* BeginArray(const UlxLogParameter& array, u32 elementSize, u64 sourceSize);
    void WriteArray(const UlxLogParameter& array);
    bool WriteAsBulk(const UlxLogParameter& array, u64 bytes, u64 given);
    void WriteGathered(const UlxLogParameter& array);
    template <class Element, class Convert>
    void WriteConverted(const UlxLogParameter& array, Convert convert);
    void WriteStrings(const UlxLogParameter& array);
    bool IsOmitted(const UlxLogParameter& parameter) const;

    JormBuffer buffer;
    UlxLogIdTable* const idTable;
    u32 omitMask = 0;
    bool bulkAllowed = false;
    JormBulkData bulk;
};
