#!/usr/bin/env python3
"""Tells from the driver's event logs (ulx/util/ulxbinlog.h) what it made of an application's frames.

demo/report.py [--records] LOG...    with --records, all that they say, in its order
"""
import collections
import io
import struct
import sys


def records(log):
    """The records of a log as (kind, [(field, value)], [inner record]). It defines its own kinds and enumerations."""
    kinds, enumerations = {}, {}

    def take(size):
        taken = log.read(size)
        if len(taken) < size:
            raise EOFError
        return taken

    def number(layout):
        return struct.unpack(layout, take(struct.calcsize(layout)))[0]

    def text():
        return b"".join(iter(lambda: take(1), b"\0")).decode(errors="replace")

    def value(field):
        if field[0] == "e":
            return enumerations[field[1:]][number("<I")]
        if field[0] == "s":
            return text()
        return number("<i") if field[0] == "i" else hex(number("<Q")) if field[0] == "p" else number("<Q")

    def record(type_id):
        kind, *fields = kinds[type_id]
        values = [(field[1:], value(field)) for field in fields if field[0] != "a"]
        return kind, values, [record(inner) for inner in iter(lambda: number("B"), end_marker)]

    marker = take(1)[0]
    log.seek(0)
    enumeration_marker, end_marker = marker + 1, marker + 2
    for (first,) in iter(lambda: log.read(1), b""):
        if first == marker:
            type_id = number("B")
            kinds[type_id] = list(iter(text, ""))
        elif first == enumeration_marker:
            number("B")
            title, *names = iter(text, "")
            enumerations[title] = names
        else:
            yield record(first)


# What bins can't do, by the bits of UlxPunt (ulx/tiling/ulxrecorded.h) ...
UNBINNABLE = {0: "dispatch", 1: "tessellation", 2: "geometry shader", 3: "layered output", 8: "atomic counters",
              9: "shader images", 10: "storage blocks", 15: "color format"}
# ... and what they can't do for a window, or only if the settings keep them from it.
SOMETIMES_UNBINNABLE = {4: "transform feedback", 11: "samples query", 12: "advanced blending"}
FORCED_DIRECT = 20  # by a setting, for which the log says "Surface Not Aligned"


def why(bucket):
    """The reason for a pass's render mode, in brackets, if there is one."""
    reason = bucket["Render Mode Reason"]
    if bucket["Full Punt Flags Mask"] >> FORCED_DIRECT & 1:
        reason = "forced by a setting"
    # It uses what can't be rendered in bins, from its first command on or since a later one.
    if bucket["Render Mode"] == "Direct" and reason in ("Default", "Heuristics"):
        for names in UNBINNABLE, SOMETIMES_UNBINNABLE:
            used = [name for bit, name in names.items() if bucket["Full Punt Flags Mask"] >> bit & 1]
            if used:
                reason = ", ".join(used)
                break
    return "" if reason == "Default" else f" ({reason})"


def show(kind, fields, elements, indent=""):
    print(f"{indent}{kind}:", ", ".join(f"{name} {value}" for name, value in fields))
    for element in elements:
        show(*element, indent + "  ")


passes, submissions = collections.Counter(), collections.Counter()
bins = 0
reason = None
shows_records = sys.argv[1:2] == ["--records"]
for path in sys.argv[1 + shows_records:]:
    with open(path, "rb") as file:
        log = io.BytesIO(file.read())
    try:
        for kind, fields, elements in records(log):
            values = dict(fields)
            if shows_records:
                show(kind, fields, elements)
            if kind == "Flush":
                reason = values["Flush Reason"]
                submissions[reason] += 1
            elif values.get("Driver Flow") == "**Skipping Flush!**":  # there was nothing to submit
                submissions[reason] -= 1
            elif kind == "Bucket":
                passes["{Surface Width} x {Surface Height} {Render Mode}".format_map(values) + why(values)] += 1
                bins += sum(inner == "BucketBinInfo" for inner, *_ in elements)
    except EOFError:
        print(f"{path} is cut off, as the application was killed or the disk is full", file=sys.stderr)
    except (LookupError, TypeError, ValueError, RecursionError):
        print(f"{path} is damaged, or no event log: it makes no sense before byte {log.tell()}", file=sys.stderr)

for title, counter in ("passes", passes), ("submissions", submissions):
    print(f"{title:<12} {counter.total()}:", ", ".join(f"{n} of {what}" for what, n in counter.items() if n))
print(f"{'bins':<12} {bins}")
