#!/usr/bin/env python3
"""Writes the .inc files beside it: the digits of pi, and tables that no formula gives, read out of Debian's own
static libraries.

Needs binutils, libssl-dev and nettle-dev, and is run by hand when a table is added.
"""
import pathlib
import subprocess
import tempfile

LIBRARIES = pathlib.Path("/usr/lib/x86_64-linux-gnu")

TABLES = [
    # file, library, object, symbols, bytes of an element, elements of each symbol
    ("md2_table.inc", "libnettle.a", "md2.o", ["S"], 1, 256),
    ("rc2_table.inc", "libcrypto.a", "libcrypto-lib-rc2_skey.o", ["key_table"], 1, 256),
    ("twofish_tables.inc", "libnettle.a", "twofish.o", ["q0", "q1"], 1, 256),
    ("cast5_tables.inc", "libcrypto.a", "libcrypto-lib-c_skey.o", [f"CAST_S_table{i}" for i in range(8)], 4, 256),
]
BLOWFISH_WORDS = 18 + 4 * 256


def read_symbol(library, member, symbol, size):
    with tempfile.TemporaryDirectory() as folder:
        subprocess.run(["ar", "x", LIBRARIES / library, member], cwd=folder, check=True)
        names = subprocess.run(["nm", member], cwd=folder, check=True, capture_output=True, text=True).stdout
        offset = next(int(line.split()[0], 16) for line in names.splitlines() if line.split()[-1] == symbol)
        subprocess.run(["objcopy", "-O", "binary", "-j", ".rodata", member, "data"], cwd=folder, check=True)
        return pathlib.Path(folder, "data").read_bytes()[offset:offset + size]


def pi_words(count):
    """The first words behind the point, by Machin's formula with some bits to spare."""
    one = 1 << (32 * count + 64)

    def arctan_of_inverse(x):
        total, term, divisor = 0, one // x, 1
        while term:
            total += term // divisor
            term, divisor = -term // (x * x), divisor + 2
        return total

    fraction = (4 * (4 * arctan_of_inverse(5) - arctan_of_inverse(239)) - 3 * one) >> 64
    return [fraction >> (32 * i) & 0xFFFFFFFF for i in reversed(range(count))]


def write(file, numbers, width):
    cells = [f"0x{number:0{2 * width}X}" for number in numbers]
    row = 16 if width == 1 else 8
    lines = [", ".join(cells[i:i + row]) + ",\n" for i in range(0, len(cells), row)]
    pathlib.Path(__file__).with_name(file).write_text("// Written by tables.py.\n" + "".join(lines))


def main():
    for file, library, member, symbols, width, count in TABLES:
        data = b"".join(read_symbol(library, member, symbol, width * count) for symbol in symbols)
        write(file, [int.from_bytes(data[i:i + width], "little") for i in range(0, len(data), width)], width)
    write("blowfish_tables.inc", pi_words(BLOWFISH_WORDS), 4)


if __name__ == "__main__":
    main()
