#!/bin/sh
# Tavro. Behind this script lies an archive, which is unpacked once into the cache and run from there.
set -eu
unset NODE_OPTIONS NODE_PATH
APPIMAGE=$(readlink -f "$0")
export APPIMAGE TAVRO_LAUNCHER="$APPIMAGE"
# Started from a menu it has no terminal to say anything in.
say() {
  echo "$1" >&2
  for way in "zenity --error --no-markup --text" "kdialog --error" "notify-send Tavro" "xmessage -center"; do
    if command -v "${way%% *}" >/dev/null; then $way "$1" && return; fi
  done
}

cache="${XDG_CACHE_HOME:-${HOME:-/nowhere}/.cache}/tavro"
# Where nothing can be kept, Tavro still comes up, to say what it cannot write.
passing=
mkdir -p "$cache" 2>/dev/null && [ -w "$cache" ] || passing=$(mktemp -d)
cache="${passing:-$cache}"
cache=$(readlink -f "$cache")
app="$cache/version-@ID@"

if [ ! -x "$app/node" ]; then
  fresh=$(mktemp -d "$cache/unpacking.XXXXXX")
  if ! tail -n +@LINE@ "$APPIMAGE" | tar -xz -C "$fresh"; then
    rm -rf "$fresh"
    say "Tavro could not unpack itself into $cache. The disk may be full, or this file damaged." || true
    exit 1
  fi
  # A cleaner may have left half of it; a second start may have been quicker.
  [ -x "$app/node" ] || rm -rf "$app"
  mv -T "$fresh" "$app" 2>/dev/null || rm -rf "$fresh"
fi

for other in "$cache"/version-*; do
  [ "$other" = "$app" ] || readlink /proc/[0-9]*/exe 2>/dev/null | grep -qxF "$other/node" || rm -rf "$other"
done
if [ -n "$passing" ]; then
  trap 'rm -rf "$passing"' EXIT
  "$app/node" "$app/core/main.js" "$@"
  exit
fi
exec "$app/node" "$app/core/main.js" "$@"
