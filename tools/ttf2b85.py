#!/usr/bin/env python3
"""Writes a TrueType font as C++ text in the compressed base85 form that Dear ImGui loads.

The UI font, runtime/src/ui/imgui/ui_font.inc, is DejaVu Sans Mono cut to Latin-1:

  pyftsubset DejaVuSansMono.ttf --output-file=cut.ttf --unicodes=U+0020-00FF --no-hinting \\
      --drop-tables+=GSUB,GPOS,GDEF,kern,FFTM
  tools/ttf2b85.py cut.ttf > runtime/src/ui/imgui/ui_font.inc
"""
import sys
import zlib

SHORTEST_MATCH = 3
LONGEST_RUN = 65536
CANDIDATES = 64  # earlier places that are tried for each match
LINE_LENGTH = 90


def big_endian(value, size):
    return value.to_bytes(size, 'big')


def encode_literals(data):
    out = bytearray()
    for start in range(0, len(data), LONGEST_RUN):
        run = data[start:start + LONGEST_RUN]
        if len(run) <= 32:
            out += big_endian(0x20 + len(run) - 1, 1)
        elif len(run) <= 2048:
            out += big_endian(0x0800 + len(run) - 1, 2)
        else:
            out += b'\x07' + big_endian(len(run) - 1, 2)
        out += run
    return out


def encode_match(length, distance):
    if distance <= 256 and length <= 128:
        return bytes([0x80 + length - 1, distance - 1])
    if distance <= 16384 and length <= 256:
        return big_endian(0x4000 + distance - 1, 2) + bytes([length - 1])
    if length <= 256:
        return b'\x06' + big_endian(distance - 1, 3) + bytes([length - 1])
    return b'\x04' + big_endian(distance - 1, 3) + big_endian(length - 1, 2)


def longest_match(data, position, places):
    best_length, best_distance = 0, 0
    for place in places[-CANDIDATES:]:
        length = SHORTEST_MATCH
        while (length < LONGEST_RUN and position + length < len(data)
               and data[place + length] == data[position + length]):
            length += 1
        if length > best_length:
            best_length, best_distance = length, position - place
    return best_length, best_distance


def compress(data):
    out = bytearray(b''.join(big_endian(word, 4) for word in (0x57BC0000, 0, len(data), 32768)))
    places = {}
    literals = bytearray()
    position = 0
    while position < len(data):
        key = data[position:position + SHORTEST_MATCH]
        length, distance = longest_match(data, position, places.get(key, []))
        if length > 5 or (length >= SHORTEST_MATCH and distance <= 16384):
            out += encode_literals(literals) + encode_match(length, distance)
            literals.clear()
        else:
            length = 1
            literals.append(data[position])
        for place in range(position, position + length):
            places.setdefault(data[place:place + SHORTEST_MATCH], []).append(place)
        position += length
    return out + encode_literals(literals) + b'\x05\xfa' + big_endian(zlib.adler32(data), 4)


def base85(data):
    """The lowest digit first, from '#' upwards without the backslash."""
    text = ''
    for start in range(0, len(data), 4):
        value = int.from_bytes(data[start:start + 4], 'little')
        for _ in range(5):
            value, digit = divmod(value, 85)
            code = ord('#') + digit
            text += chr(code + 1 if code >= ord('\\') else code)
    return text


def main():
    with open(sys.argv[1], 'rb') as font:
        text = base85(compress(font.read()))
    print('// Made by tools/ttf2b85.py. The licence is in ui_font_license.txt.')
    for start in range(0, len(text), LINE_LENGTH):
        print('"' + text[start:start + LINE_LENGTH].replace('??', '?\\?').replace('??', '?\\?') + '"')


if __name__ == '__main__':
    main()
