#!/usr/bin/env python3
"""Writes seeded random blocks of BC1 to BC5, with the texels that Pillow decodes from them, as rows
of a C++ table: the tests' judge of our own decoders.

    decode_blocks.py OUTPUT
"""
import random
import sys

from PIL import Image

BLOCKS_PER_FORMAT = 256
# Number of the format: bytes of a block, Pillow's mode, the channels that the format has.
FORMATS = {1: (8, "RGBA", 4), 2: (16, "RGBA", 4), 3: (16, "RGBA", 4), 4: (8, "L", 1), 5: (16, "RGB", 2)}


def make_block(generator, size, index):
    block = bytearray(generator.randbytes(size))
    if index % 16 == 0:  # Equal endpoints, where the modes meet, are too rare by chance.
        for half in range(0, size, 8):
            block[half : half + 4] = bytes([block[half]]) * 4
    return bytes(block)


def literal(data):
    return '{"%s", %d}' % ("".join("\\x%02x" % byte for byte in data), len(data))


def main(path):
    generator = random.Random(1)
    with open(path, "w", encoding="ascii") as output:
        for number, (size, mode, channels) in FORMATS.items():
            for index in range(BLOCKS_PER_FORMAT):
                block = make_block(generator, size, index)
                pixels = Image.frombytes(mode, (4, 4), block, "bcn", number).tobytes()
                texels = b"".join(pixels[i : i + channels] for i in range(0, len(pixels), len(mode)))
                print("{%d, %s, %s}," % (number, literal(block), literal(texels)), file=output)


if __name__ == "__main__":
    main(sys.argv[1])
