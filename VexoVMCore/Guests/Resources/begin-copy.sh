# Makes the hidden folder for finish-copy.sh among the guest's downloads, and unpacks into it what comes after. What can't
# fit isn't begun: it would fill the guest's drive first, on which other programs want to save.
command -v tar >/dev/null || exit 127
to=$(xdg-user-dir DOWNLOAD 2>/dev/null)
[ "${to:-$HOME}" != "$HOME" ] || to=$HOME/Downloads
mkdir -p "$to" && cd "$to" && rm -rf .vexodrop-* && mkdir .vexodrop-$$ && cd .vexodrop-$$ || exit 1
if [ "$(df -Pk . | awk 'END {print $4}')" -lt {{kilobytes}} ] 2>/dev/null; then
    echo No space left on device >&2
else
    tar -xpf - && sh finish-copy.sh && exit
fi
cd ..
rm -rf .vexodrop-$$
exit 1
