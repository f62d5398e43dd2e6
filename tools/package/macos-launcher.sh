#!/bin/sh
unset NODE_OPTIONS NODE_PATH
contents=$(cd "$(dirname "$0")/.." && pwd)
export TAVRO_LAUNCHER="$contents/MacOS/Tavro"
app="$contents/Resources/app"
"$app/node" "$app/core/main.js" "$@" &
# The system sends links as events to the process that it started. This one stays to hear them.
exec /usr/bin/osascript -l JavaScript "$contents/Resources/links.jxa" "$!" "$app"
