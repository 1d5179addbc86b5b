#!/bin/sh
# Read by a guest's shell from its standard input: gives what has arrived in the home's hidden folder $1 free names among
# the downloads, and says where those are.
arrived=$HOME/$1
folder=$(xdg-user-dir DOWNLOAD 2>/dev/null)
[ -n "$folder" ] && [ "$folder" != "$HOME" ] || folder=$HOME/Downloads
mkdir -p "$folder" && cd "$folder" || exit 1
for item in "$arrived"/* "$arrived"/.[!.]* "$arrived"/..?*; do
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
rmdir "$arrived"
case $folder in
"$HOME"/*) echo "~${folder#"$HOME"}/" ;;
*) echo "$folder/" ;;
esac
