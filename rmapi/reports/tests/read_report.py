#!/usr/bin/env python3
"""read_report.py csv|xml FILE...: reads reports as a stranger would, strictly, and prints their cells.

One line for each section, row or element: where it stands, then title and text of each cell, all in hexadecimal.
A section or an element stands at its name or path; a header row at "SECTION header", a data row at "SECTION row".
A section whose title has been there before gets "#2" behind it.
"""
import csv
import sys

HEADERS = ('NumberOfHosts', 'HostName', 'Host')


def show(place, cells, encoding):
    print(*('x' + text.encode(encoding).hex() for text in [place, *(text for cell in cells for text in cell)]))


def read_csv(path):
    with open(path, newline='', encoding='latin-1') as file:
        rows = [row for row in csv.reader(file, strict=True) if row]
    assert rows[0] == ['Hosts'], rows[0]
    sections, titles = [], []
    for row in rows[1:]:
        if len(row) == 2 and row[1]:
            sections.append(row[1] + '#2' if row[1] in sections else row[1])
            titles = []
            show(sections[-1], [], 'latin-1')
            continue
        assert row[:2] == ['', ''], row
        cells = row[2:]
        if cells[0] in HEADERS:
            titles = cells
        names = titles + [str(column) for column in range(len(titles), len(cells))]
        show(sections[-1] + (' header' if cells is titles else ' row'), zip(names, cells), 'latin-1')


def read_element(element, path):
    show(path, element.attrib.items(), 'utf-8')
    for child in element:
        read_element(child, path + '/' + child.tag)


def read_xml(path):
    import subprocess  # these take long to load
    import xml.etree.ElementTree as ElementTree
    subprocess.run(['xmllint', '--noout', path], check=True)
    root = ElementTree.parse(path).getroot()
    read_element(root, root.tag)


for name in sys.argv[2:]:
    (read_csv if sys.argv[1] == 'csv' else read_xml)(name)
