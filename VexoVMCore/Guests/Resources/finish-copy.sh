#!/bin/sh
# Comes last into a hidden folder of a guest's home: gives the items there free names among the downloads, and says where
# those are.
hidden=$PWD
folder=$(xdg-user-dir DOWNLOAD 2>/dev/null)
[ -n "$folder" ] && [ "$folder" != "$HOME" ] || folder=$HOME/Downloads
mkdir -p "$folder" && cd "$folder" || exit 1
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
case $folder in
"$HOME"/*) echo "~${folder#"$HOME"}/" ;;
*) echo "$folder/" ;;
esac
