#!/bin/bash
# exports_test.sh LIBRARY LIST: the functions that callers of the shared library see are those that are written down.
# Sanitizers add names of their own, which begin with __.
names() { nm -D --defined-only "$1" | awk '$2 ~ /[TDBRi]/ && $3 !~ /^__/ { print $3 }' | LC_ALL=C sort; }
[ "$3" = --renew ] && { names "$1" > "$2"; exit; }
diff <(LC_ALL=C sort -u "$2") <(names "$1") && exit
echo "Names have come (>) or gone (<). If callers shall see the difference, write it down:"
echo "    $0 $1 $2 --renew"
exit 1
