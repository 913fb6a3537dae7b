#!/usr/bin/env python3
"""Does each area of the runtime include only those before it?

    tools/check_includes.py     names each include against the order, and fails when there is one

The order is that of the lists in runtime/CMakeLists.txt and runtime/src/graphics/CMakeLists.txt.
The rest of graphics comes before all of graphics/d3d12.
Tests may include what they like.
"""
import glob
import os
import re
import sys

ORDERS = [('runtime/CMakeLists.txt', r'src/(\w+)', r'runtime/(?:src|include/orvane)/(\w+)/'),
          ('runtime/src/graphics/CMakeLists.txt', r'd3d12/(\w+)',
           r'runtime/(?:src|include/orvane)/graphics/d3d12/(\w+)/')]
GRAPHICS = r'runtime/(?:src|include/orvane)/graphics/'
FOR_TESTS = re.compile(r'_(test|bench)\.cpp$|/testing/')
ROOTS = ['runtime/include', 'runtime/src']


def includes():
    for file in sorted(glob.glob('runtime/**/*', recursive=True)):
        if not file.endswith(('.h', '.cpp', '.inc')) or FOR_TESTS.search(file):
            continue
        with open(file) as text:
            for number, line in enumerate(text, 1):
                match = re.match(r'\s*#\s*include\s*["<]([^">]+)', line)
                for root in [os.path.dirname(file)] + ROOTS if match else []:
                    found = os.path.normpath(os.path.join(root, match[1]))
                    if os.path.exists(found):
                        yield f'{file}:{number}', file, found
                        break


def main():
    everything = list(includes())
    faults = []
    for lists, entry, folder in ORDERS:
        with open(lists) as text:
            order = re.findall(rf'^add_subdirectory\({entry}\)$', text.read(), re.M)
        for line, file, included in everything:
            own, other = re.match(folder, file), re.match(folder, included)
            if not own or not other:
                continue
            missing = [area for area in (own[1], other[1]) if area not in order]
            if missing:
                faults.append(f'  {line}: "{missing[0]}" is not in the order of {lists}')
            elif order.index(other[1]) > order.index(own[1]):
                faults.append(f'  {line}: "{own[1]}" may not include {included}, since "{other[1]}" '
                              f'comes after it in {lists}')
    for line, file, included in everything:
        if re.match(GRAPHICS + '(?!d3d12/)', file) and re.match(GRAPHICS + 'd3d12/', included):
            faults.append(f'  {line}: "graphics" may not include {included}, since "graphics/d3d12" '
                          f'comes after it')
    if faults:
        print('Each area includes only those before it:', *sorted(set(faults)), sep='\n')
    return bool(faults)


if __name__ == '__main__':
    sys.exit(main())
