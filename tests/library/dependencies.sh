#!/usr/bin/env bash
# dependencies.sh LIBRARY: the library needs nothing but the C library, zlib and the unwinder, which it must
# share with the application.
set -euo pipefail

needed=$(readelf -d "$1" | sed -n 's/.*(NEEDED).*\[\(.*\)\]/\1/p')
grep -q '^libgcc_s' <<< "$needed"
! grep -vE '^(libc|libm|libgcc_s|libz|ld-linux-x86-64)\.so\.|^$' <<< "$needed"
