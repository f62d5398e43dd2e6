#!/bin/sh
unset NODE_OPTIONS NODE_PATH
contents=$(cd "$(dirname "$0")/.." && pwd)
export TAVRO_LAUNCHER="$contents/MacOS/Tavro"
# The Finder tells a program neither the person's language nor where the tools lie that they installed themselves.
if [ -z "${LANG:-}" ] && language=$(/usr/bin/defaults read -g AppleLocale 2>/dev/null); then
  export LANG="${language%%@*}.UTF-8"
fi
export PATH="$PATH:/opt/homebrew/bin:/usr/local/bin"
app="$contents/Resources/app"
"$app/node" "$app/core/main.js" "$@" &
# The system sends links as events to the process that it started. This one stays to hear them.
exec /usr/bin/osascript -l JavaScript "$contents/Resources/links.jxa" "$!" "$app"
