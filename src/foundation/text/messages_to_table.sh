#!/bin/sh
# messages_to_table.sh FILE: "code<TAB>text" lines as initializers of GMessage, sorted, each code once.
set -eu
grep -v '^#' "$1" | LC_ALL=C sort -s -u -n -k 1,1 | sed 's/"/\\"/g; s/^\([0-9]*\)\t\(.*\)$/{\1, "\2"},/'
