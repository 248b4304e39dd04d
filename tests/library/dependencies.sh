#!/usr/bin/env bash
# dependencies.sh LIBRARY: the library needs nothing but the C library, the unwinder and zlib.
set -euo pipefail

needed=$(readelf -d "$1" | sed -n 's/.*(NEEDED).*\[\(.*\)\]/\1/p')
! grep -vE '^(libc|libm|libgcc_s|libz|ld-linux-x86-64)\.so\.|^$' <<< "$needed"
