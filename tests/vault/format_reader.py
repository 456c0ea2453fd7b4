"""Reads a container without the engine, from the description of the format alone. It shows what the engine stores, not
what it believes to have stored.

    python3 format_reader.py CONTAINER [--password TEXT] [--file-password TEXT] [--extract FOLDER]

One line for every folder, file, stream, link and tag: what it is, how many bytes it has, their CRC-32, its path. Ends
with 1 at the first thing that isn't as it should be. Every page is followed from the root folder, its checksum and its
owner are checked, and in the end the pages that were met have to be those that the bitmap has in use.
"""

import argparse
import hashlib
import os
import struct
import subprocess
import sys
import zlib

MAGIC = b"-Vrask6-"
NEWEST_VERSION = 0x06000017
HEAD = 32  # bytes before every page's own

RECORDS, NODE, NAME, CHAIN, DATA, LEAF, INDEX = 2, 3, 4, 5, 6, 7, 8  # page types
IN_CLEAR = 0x80  # in a page's type: outside the container's encryption

HEADER, SIZE, ENCRYPTION, INLINE, INLINE_TARGET = 0xF001, 0xF002, 0xF003, 0xF010, 0xF011
NAMES, PAGES, TARGET, COMPRESSION = 0xF101, 0xF102, 0xF103, 0xF201
FIRST_OWN_TAG = 0xF000  # below it are the users'

FILE, FOLDER, STREAM, COMPRESSED, ENCRYPTED, LINK = 1, 2, 4, 8, 0x10, 0x20  # attributes

ZLIB, RUN_LENGTHS = 3, 4


class Damage(Exception):
    pass


def check(is_true, what, *where):
    if not is_true:
        raise Damage(" ".join([what, *map(str, where)]))


def number(data, at, size=4):
    return int.from_bytes(data[at : at + size], "little")


def units(data):
    return struct.unpack(f"<{len(data) // 2}H", data)


def fold(text):
    return tuple(unit + 32 if 65 <= unit <= 90 else unit for unit in text)


class Xts:
    """AES or Camellia in XTS mode, made of single blocks: `openssl enc` doesn't offer it."""

    def __init__(self, mode, password, salt, random):
        names = {2: "aes-256-ecb", 6: "camellia-256-ecb"}
        check(mode in names, "an encryption that only its application knows:", mode)
        self.cipher = names[mode]
        key = hashlib.pbkdf2_hmac("sha256", password, salt + random + b"tolvane_rix_", 4096, 64)
        self.data_key, self.tweak_key = key[:32], key[32:]

    def blocks(self, key, data, *options):
        command = ["openssl", "enc", "-" + self.cipher, "-nopad", "-K", key.hex(), *options]
        return subprocess.run(command, input=data, stdout=subprocess.PIPE, check=True).stdout

    def decrypt(self, pieces):
        """Takes (number, bytes) of each piece, and gives the plain bytes of each."""
        tweaks = self.blocks(self.tweak_key, b"".join(n.to_bytes(16, "little") for n, _ in pieces))
        masks = bytearray()
        for i, (_, data) in enumerate(pieces):
            tweak = number(tweaks, 16 * i, 16)
            for _ in range(len(data) // 16):
                masks += tweak.to_bytes(16, "little")
                tweak <<= 1
                if tweak >> 128:
                    tweak ^= 1 << 128 | 0x87
        mask, size = int.from_bytes(masks, "little"), len(masks)
        data = number(b"".join(data for _, data in pieces), 0, size) ^ mask
        plain = number(self.blocks(self.data_key, data.to_bytes(size, "little"), "-d"), 0, size) ^ mask
        plain, at, result = plain.to_bytes(size, "little"), 0, []
        for _, data in pieces:
            result.append(plain[at : at + len(data)])
            at += len(data)
        return result


def is_password(password, salt, random, stored):
    return hashlib.pbkdf2_hmac("sha256", password, random + salt + b"kelmorivatun", 4096, 32) == stored


def expand_runs(data):
    out, at = bytearray(), 0
    while True:
        escape = data.find(b"\xff", at)
        check(escape >= 0, "run lengths without an end")
        out += data[at:escape]
        count, shift, at = 0, 0, escape + 1
        while True:
            count |= (data[at] & 0x7F) << shift
            shift, at = shift + 7, at + 1
            if data[at - 1] < 0x80:
                break
        if count == 0:
            return bytes(out)
        out += data[at : at + 1] * count
        at += 1


def expand(method, data):
    check(method in (ZLIB, RUN_LENGTHS), "a compression that only its application knows:", method)
    return zlib.decompressobj().decompress(data) if method == ZLIB else expand_runs(data)


class Pages:
    """The container's pages; each may be met once."""

    def __init__(self, data, password):
        self.data = data
        start = number(data, 24, 2) if data[16:20] == b"FSRS" else 0  # after a recognition record
        header = self.header = data[start : start + 512]
        check(header[:8] == MAGIC, "no container")
        check(number(header, 12) <= NEWEST_VERSION, "a newer container")
        self.size = number(header, 16)
        check(data[start + self.size - 8 : start + self.size] == MAGIC, "no end of the header")
        check(number(header, 56) == 0, "not closed")
        check(not any(header[416:448] + data[start + 504 : start + self.size - 8]), "unfinished transactions")
        check(number(header, 48) == 0 and not any(header[448:504]), "damage was recorded")
        self.payload = self.size - HEAD
        self.count = number(header, 32)
        check(self.count * self.size == len(data), "wrong number of pages", self.count)
        self.first_bitmap = start // self.size + number(header, 24)
        self.random, self.salt = header[60:64], header[64:80]
        self.met = set()
        if header[112]:
            self.decrypt(header[112], password)

    def decrypt(self, mode, password):
        check(is_password(password, self.salt, self.random, self.header[80:112]), "wrong password")
        data, size = bytearray(self.data), self.size
        hidden = [n for n in range(self.first_bitmap, self.count) if not data[n * size + 8] & IN_CLEAR]
        pieces = [(n, bytes(data[n * size + HEAD : (n + 1) * size])) for n in hidden]
        for n, plain in zip(hidden, Xts(mode, password, self.salt, self.random).decrypt(pieces)):
            data[n * size + HEAD : (n + 1) * size] = plain
        self.data = bytes(data)

    def get(self, n, kinds, owner):
        check(self.first_bitmap < n < self.count, "no such page", n)
        check(n not in self.met, "two owners of page", n)
        self.met.add(n)
        page = self.checked(n)
        check(page[8] & 15 in kinds, "wrong type of page", n, page[8])
        check(number(page, 12) == owner, "wrong owner of page", n, number(page, 12), "instead of", owner)
        return page

    def checked(self, n):
        page = self.data[n * self.size : (n + 1) * self.size]
        check(number(page, 0) == zlib.crc32(bytes(4) + page[4:]), "wrong checksum of page", n)
        return page

    def chain(self, kind, n, owner):
        """(page number, page) of each page of a chain."""
        while n:
            page = self.get(n, [kind], owner)
            following, used = number(page, 24), number(page, 28, 2)
            check(0 < used <= self.payload and (used == self.payload or not following), "wrong length in page", n)
            check(not any(page[HEAD + used :]), "bytes after the end in page", n)
            yield n, page
            n, owner = following, n

    def chain_bytes(self, kind, n, owner):
        return [page[HEAD : HEAD + number(page, 28, 2)] for _, page in self.chain(kind, n, owner)]

    def check_bitmap(self):
        entries = 4 * self.payload  # of one bitmap page
        in_use, free = set(), 0
        for first in range(self.first_bitmap, self.count, entries + 1):
            page = self.checked(first)
            check(page[8] == 0x81 and 1 << page[9] == self.size and page[16:24] == MAGIC, "no bitmap page", first)
            half = self.payload // 2
            used, pending = number(page, HEAD, half), number(page, HEAD + half, half)
            here = min(entries, self.count - first - 1)
            check(used >> here == 0 and pending == 0, "entries of no page in bitmap page", first)
            in_use.update(first + 1 + i for i in range(here) if used >> i & 1)
            check(number(page, 24) == here - bin(used).count("1"), "wrong count in bitmap page", first)
            check(number(page, 28) == 0, "wrong count of uncommitted pages in bitmap page", first)
            free += number(page, 24)
        check(free == number(self.header, 28), "wrong count of free pages", number(self.header, 28), free)
        check(in_use == self.met, "lost pages", sorted(in_use - self.met), "pages taken for free",
              sorted(self.met - in_use))


class Entry:
    """A folder, file, stream or link: the tags in its chain of record pages."""

    def __init__(self, pages, n, owner):
        self.pages = pages
        chain = list(pages.chain(RECORDS, n, owner))
        data = b"".join(page[HEAD : HEAD + number(page, 28, 2)] for _, page in chain)
        self.tags, self.page_of, starts, at = [], {}, {}, 0
        while at < len(data):
            length, tag = struct.unpack_from("<HH", data, at)
            check(4 <= length <= len(data) - at, "wrong length of a tag in page", n)
            page, offset = divmod(at, pages.payload)
            starts.setdefault(page, offset)
            self.page_of[tag] = chain[page][0]
            self.tags.append((tag, data[at + 4 : at + length]))
            check(not any(data[at + length : at + (length + 7) // 8 * 8]), "bytes between tags in page", n)
            at += (length + 7) // 8 * 8
        for i, (n, page) in enumerate(chain):
            check(number(page, 30, 2) == starts.get(i, number(page, 28, 2)), "wrong first record in page", n)
        ids = [tag for tag, _ in self.tags]
        own = [tag for tag in ids if tag >= FIRST_OWN_TAG]
        check(ids[:1] == [HEADER] and ids[: len(own)] == own, "wrong order of tags in page", n)
        check(len(set(ids)) == len(ids), "a tag twice in page", n)
        self.tag = dict(self.tags)
        self.id, self.attributes = struct.unpack_from("<II", self.tag[HEADER])
        check(bool(self.attributes & COMPRESSED) == (COMPRESSION in self.tag), "compressed or not? page", n)
        check(bool(self.attributes & ENCRYPTED) == (ENCRYPTION in self.tag), "encrypted or not? page", n)

    def reference(self, tag):
        """The page that a tag names, and the page that has to own it."""
        return number(self.tag.get(tag, b""), 0), self.page_of.get(tag, 0)

    def names(self):
        """(name, record page, owner) of all that is in a folder, or of a file's streams."""
        names = []
        root, owner = self.reference(NAMES)
        if root:
            self.walk(root, owner, None, names)
        orders = (lambda name: [fold(piece) for piece in name], lambda name: [(fold(piece), piece) for piece in name])
        check(any(all(order(a[0]) < order(b[0]) for a, b in zip(names, names[1:])) for order in orders),
              "wrong order of names below page", root)
        for name, n, node in names:
            yield struct.pack(f"<{sum(map(len, name))}H", *sum(name, ())).decode("utf-16-le", "surrogatepass"), n, node

    def walk(self, n, owner, level, names):
        pages, inline = self.pages, number(self.pages.header, 116, 2)
        key_size = 2 * (inline + 4)
        most = (pages.size - 36) // (key_size + 4)
        page = pages.get(n, [NODE], owner)
        here, size, count = struct.unpack_from("<HHH", page, 24)
        check(level in (None, here) and size == key_size and count <= most, "wrong node in page", n)
        check(level is None or count >= most // 2, "too few names in page", n)
        children = struct.unpack_from(f"<{most + 1}I", page, HEAD)
        check(all(bool(child) == (here > 0 and i <= count) for i, child in enumerate(children)), "children of", n)
        keys = HEAD + 4 * (most + 1)
        check(not any(page[keys + count * key_size : keys + most * key_size]), "names after the last in page", n)
        for i in range(count + 1):
            if children[i]:
                self.walk(children[i], n, here - 1, names)
            if i < count:
                key = page[keys + i * key_size : keys + (i + 1) * key_size]
                name = units(key[8:])
                rest = [units(piece) for piece in pages.chain_bytes(NAME, number(key, 4), n)]
                if not rest and 0 in name:
                    name = name[: name.index(0)]
                names.append(([name, *rest], number(key, 0), n))

    def target(self):
        first, owner = self.reference(TARGET)
        return (self.tag.get(INLINE_TARGET) or b"".join(self.pages.chain_bytes(CHAIN, first, owner)))[:-2]

    def content(self, password):
        record = self.tag.get(SIZE, bytes(28))
        size, counted, held, inline, method, _, seed = struct.unpack_from("<QIIHBBI", record)
        cipher = None
        if ENCRYPTION in self.tag:
            random = (seed or self.id).to_bytes(4, "little")
            mode, stored = self.tag[ENCRYPTION][0], self.tag[ENCRYPTION][4:]
            check(is_password(password, self.pages.salt, random, stored), "wrong password of a file")
            cipher = Xts(mode, password, self.pages.salt, random)
        if INLINE in self.tag:
            data = self.tag[INLINE]
            check(len(data) % 32 == 0 and inline <= len(data) and PAGES not in self.tag, "wrong data in its record")
            if cipher:
                data = cipher.decrypt([(0, data)])[0]
            data = expand(method, data[:inline]) if method else data[:inline]
        else:
            found = {}
            root, owner = self.reference(PAGES)
            if root:
                self.find_data(root, owner, 0, None, found)
            check(held == len(found), "wrong count of data pages", held, len(found))
            data = self.join(found, size, cipher)
        check(len(data) == size, "wrong length of the data", len(data), size)
        return data

    def find_data(self, n, owner, first, level, found):
        pages = self.pages
        page = pages.get(n, [DATA, LEAF, INDEX] if level is None else [(DATA, LEAF)[level + 1] if level < 1 else INDEX],
                         owner)
        if page[8] & 15 == DATA:
            check(number(page, 24) == first, "wrong place of data page", n)
            found[first] = page
            return
        entries = (8 * pages.size - 256) // 36
        start, here, used = struct.unpack_from("<IHH", page, 24)
        check(start == first and level in (None, here) and used <= entries, "wrong index page", n)
        for i in range(used):
            child = number(page, HEAD + 4 * i)
            state = page[HEAD + 4 * entries + i // 2] >> 4 * (i % 2) & 15
            check(state == (15 if child else 0), "unsettled entry", i, "of index page", n, child, state)
            if child:
                self.find_data(child, n, first + i * entries**here, here - 1, found)

    def join(self, found, size, cipher):
        payload, out, at = self.pages.payload, bytearray(), 0
        used = {n: page[HEAD : HEAD + number(page, 30, 2)] for n, page in found.items()}
        if cipher and found:
            whole = [(n, page[HEAD : HEAD + (number(page, 30, 2) + 15) // 16 * 16]) for n, page in found.items()]
            used = {n: plain[: len(used[n])] for (n, _), plain in zip(whole, cipher.decrypt(whole))}
        while at * payload < size:
            left = size - at * payload
            if at not in found or found[at][28] == 0:
                out += used.get(at, b"").ljust(payload, b"\0")[:left]
                at += 1
                continue
            method, group = found[at][28:30]
            packed, n = used[at], at
            while len(used[n]) == payload and n + 1 < at + group and n + 1 in used:
                n += 1
                packed += used[n]
            plain = expand(method, packed)
            check(len(plain) == min(group * payload, left), "wrong length of a compressed group", at, len(plain))
            out += plain
            at += group
        return bytes(out)


class Listing:
    def __init__(self, options):
        self.options = options
        self.password = options.file_password.encode("utf-16-le")

    def show(self, what, data, path):
        print(what, len(data), f"{zlib.crc32(data):08x}", path)

    def visit(self, entry, path):
        kind = entry.attributes & (FILE | FOLDER | STREAM | LINK)
        if kind & LINK:
            self.show("link", entry.target(), path)
        elif kind == FOLDER:
            self.show("folder", b"", path or "/")
        if not kind & LINK:
            data = entry.content(self.password)  # a folder may have some as well
            if kind != FOLDER or data:
                self.show("stream" if kind & STREAM else "file", data, path or "/")
            self.extract(kind, data, path)
        for tag, data in entry.tags:
            if tag < FIRST_OWN_TAG:
                self.show(f"tag-{tag:04x}", data, path or "/")
        for name, n, node in entry.names():
            check(name not in ("", ".", "..") and not set(name) & set("/\0"), "a name that is none:", repr(name))
            self.visit(Entry(entry.pages, n, node), path + ("/" if kind == FOLDER else ":") + name)

    def extract(self, kind, data, path):
        if not self.options.extract:
            return
        if kind == FOLDER:
            os.makedirs(self.options.extract + path, exist_ok=True)
        else:
            with open(self.options.extract + path, "xb") as file:
                file.write(data)


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("container")
    parser.add_argument("--password", default="")
    parser.add_argument("--file-password", default="")
    parser.add_argument("--extract", metavar="FOLDER")
    options = parser.parse_args()
    sys.stdout.reconfigure(encoding="utf-8", errors="surrogatepass")
    with open(options.container, "rb") as file:
        data = file.read()
    try:
        pages = Pages(data, options.password.encode("utf-16-le"))
        Listing(options).visit(Entry(pages, pages.first_bitmap + 1, 0), "")
        pages.check_bitmap()
    except Damage as damage:
        sys.exit(f"{options.container}: {damage}")


if __name__ == "__main__":
    main()
