#!/usr/bin/env python3
"""Writes the C++ that follows from the list of the console's exports.

    generate_exports.py exports.tsv FOLDER

The list has one row for each export: library, ordinal, name, kind, file and result.
Kinds: a `variable`; a function with a `body`; a `stub`, which only logs its name, in the export
file that `file` names, and leaves the registers alone or gives `result`; and `none`, which the game
finds in its import thunks but not by ordinal.
"""
import csv
import itertools
import pathlib
import sys

HEADER = "// Generated from the list of exports.\n"


def tables(rows):
    """The rows of each library's export table, in the order of their ordinals."""
    for library, exports in itertools.groupby(rows, key=lambda row: row["library"]):
        yield f"constinit runtime::Export {library}_rows[] = {{"
        for row in exports:
            kind = "kVariable" if row["kind"] == "variable" else "kFunction"
            yield f'    {{{row["ordinal"]}, runtime::ExportType::{kind}, "{row["name"]}"}},'
        yield "};"


def place_in_file(row):
    """The system library's stubs stand by name, the kernel's by ordinal. Its older exports for
    cryptography come in two families."""
    if row["library"] == "xam":
        return row["name"]
    ordinal = int(row["ordinal"], 16)
    is_older = ordinal < 0x346
    has_family = row["file"] == "xboxkrnl_crypt" and is_older and ordinal != 0x01F
    return not is_older, row["name"][:4] if has_family else "", ordinal


def stubs(rows):
    """For each export file a macro that defines its stubs, in the order of their registration."""
    order = lambda row: (row["file"], place_in_file(row))
    stubs = sorted((row for row in rows if row["kind"] == "stub"), key=order)
    yield "#pragma once\n"
    yield "#include <orvane/kernel/export_stub.h>\n"
    for file, exports in itertools.groupby(stubs, key=lambda row: row["file"]):
        yield f"#define {file.upper()}_STUBS \\"
        for row in exports:
            if row["result"]:
                yield f'  ORVANE_EXPORT_STUB_RETURNING({row["name"]}, {row["result"]}) \\'
            else:
                yield f'  ORVANE_EXPORT_STUB({row["name"]}) \\'
        yield "  static_assert(true)\n"


def host_functions(rows):
    """Every function of the libraries that games import."""
    return (row for row in rows if row["kind"] != "variable" and row["library"] != "xbdm")


def missing(rows):
    for row in host_functions(rows):
        if row["kind"] == "none":
            yield f'ORVANE_MISSING_EXPORT({row["name"]})'


def imports(rows):
    yield "// The host functions that stand for a game's import thunks. Translated units include it first:"
    yield "// functions that they declare themselves then mean these."
    yield "#pragma once\n"
    yield "#include <orvane/ppc/context.h>\n"
    yield 'extern "C" {'
    for row in host_functions(rows):
        yield f'PPCFunc __imp__{row["name"]};'
    yield "}"


def main():
    with open(sys.argv[1], newline="") as file:
        rows = list(csv.DictReader(file, delimiter="\t"))
    for path, generate in {
        "kernel/export_rows.inc": tables,
        "kernel/export_stubs.h": stubs,
        "kernel/missing_exports.inc": missing,
        "orvane/kernel/imports.h": imports,
    }.items():
        output = pathlib.Path(sys.argv[2], path)
        output.parent.mkdir(parents=True, exist_ok=True)
        output.write_text(HEADER + "\n".join(generate(rows)) + "\n")


main()
