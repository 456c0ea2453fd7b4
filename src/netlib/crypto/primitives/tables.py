#!/usr/bin/env python3
"""Writes the .inc files beside it: tables that no formula gives, read out of Debian's own static libraries.

Needs binutils, libssl-dev and nettle-dev, and is run by hand when a table is added.
"""
import pathlib
import subprocess
import tempfile

LIBRARIES = pathlib.Path("/usr/lib/x86_64-linux-gnu")

TABLES = [
    # file, library, object, symbol, bytes of an element, elements
    ("md2_table.inc", "libnettle.a", "md2.o", "S", 1, 256),
]


def read_symbol(library, member, symbol, size):
    with tempfile.TemporaryDirectory() as folder:
        subprocess.run(["ar", "x", LIBRARIES / library, member], cwd=folder, check=True)
        names = subprocess.run(["nm", member], cwd=folder, check=True, capture_output=True, text=True).stdout
        offset = next(int(line.split()[0], 16) for line in names.splitlines() if line.split()[-1] == symbol)
        subprocess.run(["objcopy", "-O", "binary", "-j", ".rodata", member, "data"], cwd=folder, check=True)
        return pathlib.Path(folder, "data").read_bytes()[offset:offset + size]


def main():
    for file, library, member, symbol, width, count in TABLES:
        data = read_symbol(library, member, symbol, width * count)
        numbers = [int.from_bytes(data[i:i + width], "little") for i in range(0, len(data), width)]
        cells = [f"0x{number:0{2 * width}X}" for number in numbers]
        row = 16 if width == 1 else 8
        lines = [", ".join(cells[i:i + row]) + ",\n" for i in range(0, count, row)]
        pathlib.Path(__file__).with_name(file).write_text("// Written by tables.py.\n" + "".join(lines))


if __name__ == "__main__":
    main()
