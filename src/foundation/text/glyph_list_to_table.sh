#!/bin/sh
# glyph_list_to_table.sh FILE: "name<TAB>hexadecimal character" lines as initializers, sorted by name.
set -eu
grep -v '^#' "$1" | LC_ALL=C sort | sed 's/^\(.*\)\t\(.*\)$/{"\1", 0x\2},/'
