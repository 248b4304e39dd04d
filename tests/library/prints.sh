#!/usr/bin/env bash
# prints.sh FILE PROGRAM: the program succeeds and prints exactly what the file holds.
set -euo pipefail

"$2" | diff "$1" -
