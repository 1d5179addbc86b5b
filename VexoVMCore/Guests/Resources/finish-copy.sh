#!/bin/sh
# Comes last into a hidden folder among a guest's downloads: gives the items there free names beside it, and says where
# those are.
hidden=$PWD
cd .. || exit 1
for item in "$hidden"/items/* "$hidden"/items/.[!.]* "$hidden"/items/..?*; do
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
rm -rf "$hidden"
case $PWD in
"$HOME"/*) echo "~${PWD#"$HOME"}/" ;;
*) echo "$PWD/" ;;
esac
