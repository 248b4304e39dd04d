#!/usr/bin/env bash
# installed.sh BUILD: what `cmake --install` puts in place serves C11 and C++ programs, and so does the project as
# a part of another one. Runs in the project's root.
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

echo "A CMake project finds the installed library, also when that has been moved"
cmake --install "$1" --prefix "$tree/first" > /dev/null
mv "$tree/first" "$tree/moved"
finder=$tree/finder
mkdir "$finder"
cp examples/personnel.[ch] "$finder"
readme_block c 1 > "$finder/program.c"
readme_block cmake 1 > "$finder/CMakeLists.txt"
cmake -S "$finder" -B "$finder/build" -G Ninja -DCMAKE_PREFIX_PATH="$tree/moved" > /dev/null
cmake --build "$finder/build" > "$tree/log" || { cat "$tree/log"; exit 1; }
tests/library/prints.sh <(readme_block text 1) env -u LD_LIBRARY_PATH "$finder/build/program"

echo "The README's project with the library in a folder builds that and nothing else, whatever warnings it asks for"
parent=$tree/parent
mkdir "$parent"
ln -s "$PWD" "$parent/libqorvun"
readme_block c 1 > "$parent/program.c"
readme_block cmake 2 | sed 's/^add_subdirectory/add_compile_options(-Werror -Wshadow)\n&/' > "$parent/CMakeLists.txt"
# Compiling it all again would take minutes: one source is compiled, and the other objects come from BUILD.
cat > "$tree/launcher" << END
#!/bin/sh
for word; do [ "\$previous" != -o ] || object=\$word; previous=\$word; done
case \$object in */model/value.cpp.o) exec "\$@" ;; esac
cp "$(realpath "$1")/\${object#libqorvun/}" "\$object"
END
chmod +x "$tree/launcher"
cmake -S "$parent" -B "$parent/build" -G Ninja -DCMAKE_CXX_COMPILER_LAUNCHER="$tree/launcher" > /dev/null
cmake --build "$parent/build" > "$tree/log" || { cat "$tree/log"; exit 1; }
tests/library/prints.sh <(readme_block text 1) env -u LD_LIBRARY_PATH "$parent/build/program"
ninja -C "$parent/build" -t targets all | grep -oP '\w+(?=\.dir/)' | LC_ALL=C sort -u |
    diff <(printf '%s\n' program qorvun_objects) -
cmake --install "$parent/build" --prefix "$parent/installed" > /dev/null
[ ! -e "$parent/installed" ]

echo "... and has the settings that it would have with C++ and zlib alone"
sed -i 's/^add_subdirectory.*/enable_language(CXX)\nfind_package(ZLIB)\nadd_library(qorvun::qorvun INTERFACE IMPORTED)/' "$parent/CMakeLists.txt"
cmake -S "$parent" -B "$parent/alone" -G Ninja -DCMAKE_CXX_COMPILER_LAUNCHER="$tree/launcher" > /dev/null
settings() { grep -P '^(?!qorvun_)\w+:(?!INTERNAL)' "$1/CMakeCache.txt" | sed "s|$1||"; }
diff <(settings "$parent/alone") <(settings "$parent/build")
