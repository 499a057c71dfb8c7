#!/usr/bin/env python3
"""Tells from the driver's event logs (ulx/util/ulxbinlog.h) what it made of an application's frames."""
import collections
import io
import struct
import sys


def records(path):
    """The records of a log as (kind, {field: value}). The file defines its own kinds and enumerations."""
    with open(path, "rb") as file:
        log = io.BytesIO(file.read())
    marker = log.getvalue()[0]
    enumeration_marker, end_marker = marker + 1, marker + 2
    kinds, enumerations = {}, {}

    def number(layout):
        return struct.unpack(layout, log.read(struct.calcsize(layout)))[0]

    def text():
        return b"".join(iter(lambda: log.read(1), b"\0")).decode()

    def value(field):
        if field[0] == "e":
            return enumerations[field[1:]][number("<I")]
        return text() if field[0] == "s" else number("<i" if field[0] == "i" else "<Q")

    def record(type_id):
        kind, *fields = kinds[type_id]
        values = {field[1:]: value(field) for field in fields if field[0] != "a"}
        values["elements"] = [record(inner) for inner in iter(lambda: number("B"), end_marker)]
        return kind, values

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


passes, submissions = collections.Counter(), collections.Counter()
bins = 0
for kind, values in (each for path in sys.argv[1:] for each in records(path)):
    if kind == "Flush":
        submissions[values["Flush Reason"]] += 1
    elif kind == "Bucket":
        passes["{Surface Width} x {Surface Height} {Render Mode}".format_map(values)] += 1
        bins += sum(inner == "BucketBinInfo" for inner, _ in values["elements"])

for title, counter in ("passes", passes), ("submissions", submissions):
    print(f"{title:<12} {counter.total()}:", ", ".join(f"{n} of {what}" for what, n in counter.items()))
print(f"{'bins':<12} {bins}")
