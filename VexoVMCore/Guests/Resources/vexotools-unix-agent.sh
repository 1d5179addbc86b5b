#!/usr/bin/env bash
# VexoTools guest agent for macOS and Linux: exchanges files with the host, and on macOS the clipboard's text.
PORT="{{port}}"
TOKEN="{{token}}"

# The desktop's own name for a folder (Masaüstü), or its usual name.
user_folder() {
    local folder
    folder=$(xdg-user-dir "$1" 2>/dev/null)
    if [ -n "$folder" ] && [ "$folder" != "$HOME" ]; then echo "$folder"; else echo "$HOME/$2"; fi
}

DESKTOP=$(user_folder DESKTOP Desktop)
[ -d "$DESKTOP" ] || DESKTOP=$(user_folder DOWNLOAD Downloads)
mkdir -p "$DESKTOP/To Host/Sent" || exit 1
rm -rf "$DESKTOP/.vexodrop" # what was arriving when the guest or this agent was ended
OUTBOX=$(cd "$DESKTOP/To Host" && pwd -P)
SYSTEM=$(uname -s)
CLIPBOARD_REV=""
BRIDGE=""
WORK=$(mktemp -d "${TMPDIR:-/tmp}/vexodrop-XXXXXX") || exit 1
trap 'rm -rf "$WORK"' EXIT
touch "$WORK/last-cycle"

# The host is the gateway, except on a bridge.
host_address() {
    local gateway
    if [ "$SYSTEM" = Darwin ]; then
        gateway=$(route -n get default 2>/dev/null | awk '/gateway:/ { print $2; exit }')
    else
        gateway=$(PATH="$PATH:/usr/sbin:/sbin" ip route show default 2>/dev/null | awk '$2 == "via" { print $3; exit }')
    fi
    echo "${gateway:-192.168.64.1}"
}

digest() {
    local line
    if [ "$SYSTEM" = Darwin ]; then line=$(shasum -a 256); else line=$(sha256sum); fi
    echo "${line%% *}"
}
TOKEN_DIGEST=$(printf %s "$TOKEN" | digest)

# ask PATH [HEADER]: ANSWER is the reply's first line. This runs all day, so it starts no program.
trap '' PIPE
ask() {
    local line place=${BRIDGE#http://}
    ANSWER=
    {
        printf 'GET %s HTTP/1.1\r\nHost: %s\r\n%s\r\n\r\n' "$1" "$place" "${2:-Connection: close}" >&3
        while read -r -t 3 line <&3 && [ "$line" != $'\r' ]; do :; done
        read -r -t 3 ANSWER <&3
    } 2>/dev/null 3<>"/dev/tcp/${place%:*}/${place##*:}"
}

# The host's port belongs to whoever took it first, so a host gets the token only after it has shown that it knows it.
bridge_answers() {
    local nonce
    if [ "$SYSTEM" = Darwin ]; then nonce=$(uuidgen); else read -r nonce </proc/sys/kernel/random/uuid; fi
    ask "/v1/proof?of=$TOKEN_DIGEST&nonce=$nonce"
    [ -n "$nonce" ] && [ -n "$ANSWER" ] && [ "$ANSWER" = "$(printf %s "$nonce$TOKEN" | digest)" ]
}

find_bridge() {
    local host port
    [ -n "$BRIDGE" ] && bridge_answers && return
    for host in {{host}} $(host_address); do
        for port in "$PORT" {{ports}}; do
            BRIDGE="http://$host:$port"
            bridge_answers && return
        done
    done
    return 1
}

# request SECONDS PATH [OPTION...]. The host is never behind a proxy, and no list of processes shows the token.
request() {
    curl -fsS -g --noproxy '*' -m "$1" -K - "${@:3}" "$BRIDGE$2" <<<"header = \"X-VexoVM-Token: $TOKEN\""
}

has_mail() {
    command -v python3 >/dev/null || return
    ask /v1/inbox "X-VexoVM-Token: $TOKEN"
    [ -n "$ANSWER" ] && [ "$ANSWER" != '{"items":[]}' ]
}

receive_items() {
    VEXO_TOKEN="$TOKEN" python3 - "$BRIDGE" "$DESKTOP" <<'PYTHON'
import errno, http.client, json, os, shutil, socket, stat, sys, urllib.error, urllib.request, zipfile

bridge, desktop = sys.argv[1:]
direct = urllib.request.build_opener(urllib.request.ProxyHandler({}))


def request(path, seconds, body=None):
    headers = {"X-VexoVM-Token": os.environ["VEXO_TOKEN"]}
    return direct.open(urllib.request.Request(bridge + path, body, headers), timeout=seconds)


def move_to_desktop(path, name):
    stem, extension = os.path.splitext(name)
    number = 0
    while os.path.lexists(os.path.join(desktop, name)):
        number += 1
        ending = "-%d%s" % (number, extension)
        name = stem.encode()[: 255 - len(ending.encode())].decode(errors="ignore") + ending
    os.rename(path, os.path.join(desktop, name))


# Else it would fill the guest's drive first, on which other programs want to save.
def require_room(size):
    if size > shutil.disk_usage(desktop).free:
        raise OSError(errno.ENOSPC, os.strerror(errno.ENOSPC))


def unpack(archive, folder):
    links = []
    with zipfile.ZipFile(archive) as entries:
        require_room(sum(entry.file_size for entry in entries.infolist()))
        for entry in entries.infolist():
            path, mode = entries.extract(entry, folder), entry.external_attr >> 16
            if stat.S_ISLNK(mode):
                links.append((entries.read(entry), path))
            elif stat.S_ISREG(mode):
                os.chmod(path, mode & 0o777)
    for target, path in links:  # last, so that nothing is written through one
        os.remove(path)
        os.symlink(target, path)


def receive(item):
    work = os.path.join(desktop, ".vexodrop")
    download, unpacked = os.path.join(work, "download"), os.path.join(work, "unpacked")
    shutil.rmtree(work, ignore_errors=True)
    os.mkdir(work, 0o700)
    try:
        require_room(item["size"])
        with request("/v1/file/" + item["id"], 120) as source, open(download, "wb") as file:
            shutil.copyfileobj(source, file, 1 << 20)
        if os.path.getsize(download) != item["size"]:
            raise ConnectionError("the download was cut off")
        if item["isArchiveFolder"]:
            unpack(download, unpacked)
            for name in os.listdir(unpacked):
                move_to_desktop(os.path.join(unpacked, name), name)
        else:
            move_to_desktop(download, os.path.basename(item["name"]))
    finally:
        shutil.rmtree(work, ignore_errors=True)
    request("/v1/ack/" + item["id"], 5, b"").close()


try:
    items = json.load(request("/v1/inbox", 3))["items"]
except OSError:
    items = []  # the host isn't listening just now
for item in items:
    try:
        receive(item)
    except (ConnectionError, http.client.HTTPException, socket.timeout, urllib.error.URLError):
        pass  # it is tried again in the next cycle
    except Exception as problem:  # which would be the same then, so the host tells the person
        reason = getattr(problem, "strerror", None) or str(problem) or type(problem).__name__
        print("%s: %s" % (item["name"], reason), file=sys.stderr)
        request("/v1/refuse/" + item["id"], 5, reason.encode()).close()
PYTHON
}

# Changed since the last cycle, or open for writing.
is_being_written() {
    [ -n "$(find "$1" -cnewer "$WORK/last-cycle" 2>/dev/null)" ] && return
    if [ "$SYSTEM" = Darwin ]; then
        lsof -F an 2>/dev/null | grep -A1 '^a[wu]' | grep -qF -- "n$1"
    else
        find /proc/[0-9]*/fd -type l -perm -u+w -printf '%l\n' 2>/dev/null | grep -qF -- "$1"
    fi
}

encoded() { printf '%s' "$1" | od -An -v -tx1 | tr -d ' \n' | sed 's/../%&/g'; }

# upload FILE NAME [QUERY]; STATUS is the host's answer, which may take long: its drive can be a slow one.
upload() {
    STATUS=$(request 7200 "/v1/upload?name=$(encoded "$2")$3" -X POST -H 'Content-Type: application/octet-stream' \
        -T "$1" -o /dev/null -w '%{http_code}' 2>/dev/null)
}

# pack FOLDER ARCHIVE; says what was packed of it, and when that was last changed. What a link leads to goes along.
pack() {
    python3 - "$1" "$2" >"$WORK/packed" 2>"$WORK/problem" <<'PYTHON'
import io, os, re, sys, zipfile

folder, archive = sys.argv[1:]


class Archive(io.FileIO):
    def write(self, data):
        if self.tell() > {{uploadLimit}}:
            os._exit(0)  # the host refuses it as it is, and says so
        return super().write(data)


# A byte that is no UTF-8 can't stand in an archive's name, and a backslash would part folders there.
def portable(name):
    name = os.fsencode(name).decode(errors="surrogateescape")
    return re.sub(r"[\\\udc80-\udcff]", lambda odd: "%%%02X" % (ord(odd[0]) & 0xFF), name)


def add(path, name, above, is_linked):
    changed, place = os.lstat(path).st_ctime_ns, os.path.realpath(path)
    is_folder, is_link = os.path.isdir(path), os.path.islink(path)
    inside = os.listdir(path) if is_folder and place not in above else []  # a link may lead back
    if name and (is_folder or os.path.isfile(path)):
        entries.write(path, name)
    for inner in inside:
        try:
            add(os.path.join(path, inner), os.path.join(name, portable(inner)), above + [place], is_linked or is_link)
        except FileNotFoundError:
            pass  # deleted meanwhile
    if not is_linked and (is_link or not inside):
        sys.stdout.buffer.write(b"%d %s\0" % (changed, os.fsencode(path)))


try:
    with io.BufferedWriter(Archive(archive, "w")) as file:
        with zipfile.ZipFile(file, "w", zipfile.ZIP_DEFLATED, strict_timestamps=False) as entries:
            add(folder, "", [], False)
except OSError as problem:
    place = os.path.relpath(problem.filename, folder) + ": " if problem.filename else ""
    sys.exit(place + problem.strerror)
PYTHON
}

# move_packed FOLDER TARGET: what was added or changed since it was packed stays, and goes again.
move_packed() {
    python3 - "$1" "$2" "$WORK/packed" <<'PYTHON'
import os, sys

folder, target, packed = map(os.fsencode, sys.argv[1:])
for record in open(packed, "rb").read().split(b"\0")[:-1]:
    changed, path = record.split(b" ", 1)
    if os.path.lexists(path) and os.lstat(path).st_ctime_ns == int(changed):
        os.renames(path, target + path[len(folder) :])
PYTHON
}

send_items() {
    local item name handled items=("$OUTBOX"/*)
    [ ${#items[@]} -gt 1 ] || return 0 # only "Sent"
    touch "$WORK/this-cycle"
    for item in "${items[@]}"; do
        name=${item##*/}
        if [ "$name" = Sent ] || is_being_written "$item"; then continue; fi
        # What was refused, or can't be moved away as it is another user's, goes again only once it has changed; what
        # failed, after ten minutes too.
        handled=$WORK/handled-$(printf %s "$name" | digest)
        if [ -e "$handled" ] && [ -z "$(find "$item" -cnewer "$handled")$(find "$handled" -size +0 -mmin +10)" ]; then
            continue
        fi
        STATUS=unread
        if [ ! -r "$item" ]; then
            echo 'Permission denied' >"$WORK/problem"
        elif [ -f "$item" ]; then
            upload "$item" "$name" && [ -z "$(find "$item" -cnewer "$WORK/this-cycle")" ] && mv -f "$item" "$OUTBOX/Sent/"
        elif [ -d "$item" ]; then
            mkdir -pm 700 "$DESKTOP/.vexodrop" # beside it, as the system's place for such things may be small
            pack "$item" "$DESKTOP/.vexodrop/folder.zip" &&
                upload "$DESKTOP/.vexodrop/folder.zip" "$name.zip" '&extract=1' &&
                move_packed "$item" "$OUTBOX/Sent/$name-$(date +%H%M%S)"
            rm -rf "$DESKTOP/.vexodrop"
        fi
        [ -e "$item" ] || continue
        case $STATUS in
        200 | 4??) : >"$handled" ;;
        5??) echo later >"$handled" ;;
        unread) # of which the host knows nothing, and so the person neither
            request 5 "/v1/stays?name=$(encoded "$name")" --data-binary "@$WORK/problem" >/dev/null || continue
            echo later >"$handled"
            ;;
        *) continue ;; # the host has gone
        esac
        touch -r "$WORK/this-cycle" "$handled"
    done
    mv -f "$WORK/this-cycle" "$WORK/last-cycle"
}

json_member() {
    python3 -c 'import json, sys; sys.stdout.buffer.write(json.load(sys.stdin.buffer)[sys.argv[1]].encode())' "$1"
}

share_clipboard() {
    local text rev reply
    local -x LANG=en_US.UTF-8 # a launch agent has no language, and the clipboard's tools then don't speak UTF-8
    pbpaste >"$WORK/clipboard"
    text=$(<"$WORK/clipboard")
    rev=$(digest <"$WORK/clipboard")
    if [ -n "$text" ] && [ "${#text}" -lt 200000 ] && [ "$rev" != "$CLIPBOARD_REV" ]; then
        request 3 /v1/clipboard --data-binary "@$WORK/clipboard" >/dev/null && CLIPBOARD_REV=$rev
    fi
    reply=$(request 3 "/v1/clipboard?since=$CLIPBOARD_REV")
    [[ $reply == *'"changed":true'* ]] || return
    rev=$(json_member rev <<<"$reply")
    [ -n "$rev" ] && json_member text <<<"$reply" | pbcopy && CLIPBOARD_REV=$rev
}

while true; do
    [ -d "$OUTBOX/Sent" ] || mkdir -p "$OUTBOX/Sent"
    if find_bridge; then
        has_mail && receive_items
        send_items
        [ "$SYSTEM" = Darwin ] && share_clipboard 2>/dev/null
    fi
    sleep 1.4
done
