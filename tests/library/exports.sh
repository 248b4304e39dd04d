#!/usr/bin/env bash
# exports.sh LIBRARY LIST: the library exports exactly the names in the list.
set -euo pipefail

exported=$(nm -D --defined-only "$1" | awk '{print $NF}' | sort)
listed=$(sort "$2")

missing=$(comm -13 <(echo "$exported") <(echo "$listed"))
unlisted=$(comm -23 <(echo "$exported") <(echo "$listed"))
[ -z "$missing" ] || printf 'listed, not exported: %s\n' $missing
[ -z "$unlisted" ] || printf 'exported, not listed: %s\n' $unlisted
[ -z "$missing$unlisted" ]
