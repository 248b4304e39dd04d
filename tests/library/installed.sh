#!/usr/bin/env bash
# installed.sh BUILD: what `cmake --install` puts in place serves C11 and C++ programs. Runs in the project's
# root.
set -euo pipefail

tree=$(mktemp -d)
trap 'rm -rf "$tree"' EXIT
cmake --install "$1" --prefix "$tree" > /dev/null
PKG_CONFIG_PATH=$(dirname "$(find "$tree" -name qorvun.pc)")
export PKG_CONFIG_PATH
flags=$(pkg-config --cflags qorvun)
libraries=$(pkg-config --libs qorvun)
LD_LIBRARY_PATH=$(pkg-config --variable=libdir qorvun)
export LD_LIBRARY_PATH
strict='-pedantic -Wall -Wextra -Werror'

echo "Each header stands alone"
for header in $(cd "$tree/include" && find . -name '*.h'); do
    echo "#include \"$header\"" > "$tree/only.c"
    cc -std=c11 $strict $flags -fsyntax-only "$tree/only.c"
    c++ -std=c++11 -x c++ $strict $flags -fsyntax-only "$tree/only.c"
done

echo "The README's programs print what the README says"
readme_block() { # LANGUAGE NUMBER
    awk -v fence="\`\`\`$1" -v wanted="$2" '/^```/ { inside = $0 == fence && ++n == wanted; next } inside' README.md
}
for number in $(seq "$(grep -c '^```c$' README.md)"); do
    readme_block c "$number" > "$tree/readme.c"
    cc -std=c11 $strict $flags -Iexamples "$tree/readme.c" examples/personnel.c $libraries -o "$tree/readme"
    tests/library/prints.sh <(readme_block text "$number") "$tree/readme"
done

echo "An application's own variables take the place of the library's"
cc -std=c11 $strict $flags tests/library/own_variables.c examples/personnel.c $libraries -o "$tree/program"
"$tree/program"
