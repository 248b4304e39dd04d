#!/usr/bin/env bash
# installed.sh BUILD: what `cmake --install` puts in place serves C11 and C++ programs.
set -euo pipefail

tree=$(mktemp -d)
trap 'rm -rf "$tree"' EXIT
cmake --install "$1" --prefix "$tree" > /dev/null

strict='-pedantic -Wall -Wextra -Werror -fsyntax-only'
for header in $(cd "$tree/include" && find . -name '*.h'); do
    echo "#include \"$header\"" > "$tree/only.c"
    cc -std=c11 $strict -I"$tree/include" "$tree/only.c"
    c++ -std=c++11 -x c++ $strict -I"$tree/include" "$tree/only.c"
done

cat > "$tree/program.c" <<'PROGRAM'
#include <qorvun.h>

int main(void) { return puts(zeqDescribeReturnCode(NULL, 0)) < 0; }
PROGRAM
PKG_CONFIG_PATH=$(dirname "$(find "$tree" -name qorvun.pc)")
export PKG_CONFIG_PATH
cc -std=c11 "$tree/program.c" $(pkg-config --cflags --libs qorvun) -o "$tree/program"
LD_LIBRARY_PATH=$(pkg-config --variable=libdir qorvun) "$tree/program"
