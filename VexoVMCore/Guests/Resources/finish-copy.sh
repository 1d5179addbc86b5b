#!/bin/sh
# Read by a guest's shell from its standard input: gives what has arrived in the hidden folder $1 free names beside it.
cd ~/Downloads || exit 1
for item in "$1"/* "$1"/.[!.]* "$1"/..?*; do
    [ -e "$item" ] || continue
    name=${item##*/}
    stem=${name%.*}
    stem=${stem:-$name}
    extension=${name#"$stem"}
    number=0
    while [ -e "$name" ] || [ -L "$name" ]; do
        number=$((number + 1))
        name=$stem-$number$extension
    done
    mv "$item" "./$name" || exit 1
done
rmdir "$1"
