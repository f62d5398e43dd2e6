#!/bin/sh
# Tavro. Behind this script lies an archive, which is unpacked once into the cache and run from there.
set -eu
unset NODE_OPTIONS NODE_PATH
APPIMAGE=$(readlink -f "$0")
export APPIMAGE TAVRO_LAUNCHER="$APPIMAGE"
cache="${XDG_CACHE_HOME:-$HOME/.cache}/tavro"
mkdir -p "$cache"
cache=$(readlink -f "$cache")
app="$cache/version-@ID@"

if [ ! -x "$app/node" ]; then
  fresh=$(mktemp -d "$cache/unpacking.XXXXXX")
  if ! tail -n +@LINE@ "$APPIMAGE" | tar -xz -C "$fresh"; then
    rm -rf "$fresh"
    echo "Tavro could not unpack itself into $cache. The disk may be full, or this file damaged." >&2
    exit 1
  fi
  # A cleaner may have left half of it; a second start may have been quicker.
  [ -x "$app/node" ] || rm -rf "$app"
  mv -T "$fresh" "$app" 2>/dev/null || rm -rf "$fresh"
fi

for other in "$cache"/version-*; do
  [ "$other" = "$app" ] || readlink /proc/[0-9]*/exe 2>/dev/null | grep -qxF "$other/node" || rm -rf "$other"
done
exec "$app/node" "$app/core/main.js" "$@"
