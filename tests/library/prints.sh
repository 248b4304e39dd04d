#!/usr/bin/env bash
# prints.sh FILE COMMAND...: the command succeeds and prints exactly what the file holds.
set -euo pipefail

"${@:2}" | diff "$1" -
