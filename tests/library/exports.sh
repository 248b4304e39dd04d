#!/usr/bin/env bash
# exports.sh LIST LIBRARY OBJECT...: the library exports the names in the list and no others, and the list
# leaves out nothing that the objects offer as API.
set -euo pipefail

listed=$(sort "$1")
exported=$(nm -D --defined-only "$2" | awk '{print $NF}' | sort)
offered=$(readelf -sW "${@:3}" |
    awk '$5 == "GLOBAL" && $6 == "DEFAULT" && $7 != "UND" && $8 !~ /^_Z/ {print $8}' | sort -u)

failed=0
report() { # TEXT NAMES OTHER_NAMES: what only the first names hold
    local only
    only=$(comm -23 <(echo "$2") <(echo "$3"))
    [ -z "$only" ] || { failed=1 && printf "$1: %s\n" $only; }
}
report "in $1 but not exported, or there twice" "$listed" "$exported"
report "exported but not in $1" "$exported" "$listed"
report "declared ZEQ_API and defined, but missing in $1" "$offered" "$listed"
exit $failed
