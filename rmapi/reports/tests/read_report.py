#!/usr/bin/env python3
"""read_report.py csv|xml FILE...

Reads reports with strict parsers, and prints their contents. The program fails if a file is not a valid document.

The output has a line for each section, row or element. The line starts with the place, followed by the title and the
text of each cell. All words are in hexadecimal digits, with an "x" before them. The place is
- the title of a section
- "SECTION header" for the header row of a section, and "SECTION row" for the other rows
- the path of an element
If a document has two sections with the same title, the second title ends with "#2".
"""
import csv
import sys

FIRST_CELLS_OF_HEADERS = ('NumberOfHosts', 'HostName', 'Host')


def print_item(place, cells, encoding):
    print(*('x' + text.encode(encoding).hex() for text in [place, *(text for cell in cells for text in cell)]))


def read_csv(path):
    with open(path, newline='', encoding='latin-1') as file:
        rows = [row for row in csv.reader(file, strict=True) if row]
    assert rows[0] == ['Hosts'], rows[0]
    sections, titles = [], []
    for row in rows[1:]:
        is_section_title = len(row) == 2 and row[1]
        if is_section_title:
            sections.append(row[1] + '#2' if row[1] in sections else row[1])
            titles = []
            print_item(sections[-1], [], 'latin-1')
            continue
        assert row[:2] == ['', ''], row
        cells = row[2:]
        if cells[0] in FIRST_CELLS_OF_HEADERS:
            titles = cells
        names = titles + [str(column) for column in range(len(titles), len(cells))]
        print_item(sections[-1] + (' header' if cells is titles else ' row'), zip(names, cells), 'latin-1')


def read_element(element, path):
    print_item(path, element.attrib.items(), 'utf-8')
    for child in element:
        read_element(child, path + '/' + child.tag)


def read_xml(path):
    import subprocess  # only here, because loading these modules takes long
    import xml.etree.ElementTree as ElementTree
    subprocess.run(['xmllint', '--noout', path], check=True)
    root = ElementTree.parse(path).getroot()
    read_element(root, root.tag)


for name in sys.argv[2:]:
    (read_csv if sys.argv[1] == 'csv' else read_xml)(name)
