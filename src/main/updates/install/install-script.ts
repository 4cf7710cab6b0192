/**
 * What replaces the app once it has ended. Its inputs come as arguments and never stand in its text. At every moment a
 * whole app lies in the folder under a name that can be opened, so no failure and no power cut leaves the user without.
 */
export const INSTALL_SCRIPT = `#!/bin/bash
pid=$1 image=$2 installed=$3 log=$4
exec >>"$log" 2>&1
say() { echo "[zp-update] $*"; }
say "$(date) start pid=$pid app=$installed"

# The app may stay open on purpose, for chats that could not be saved.
tries=0
while kill -0 "$pid" 2>/dev/null; do
  tries=$((tries + 1))
  if [ "$tries" -gt 240 ]; then
    say "the app still runs; nothing was changed"
    exit 1
  fi
  sleep 0.5
done

by_hand() {
  say "$1"
  open "$image"
  exit "$2"
}

volume=$(hdiutil attach -nobrowse "$image" | awk '/\\/Volumes\\// { $1 = $2 = ""; sub(/^ +/, ""); print; exit }')
bundle=
if [ -n "$volume" ]; then
  for one in "$volume/Tamsel.app" "$volume/quenbar.app" "$volume/ZenPod.app" "$volume"/*.app; do
    if [ -d "$one" ]; then bundle=$one; break; fi
  done
fi
detach() { [ -z "$volume" ] || hdiutil detach "$volume" -quiet; }
if [ -z "$bundle" ]; then
  detach
  by_hand "mount failed; opening dmg" 0
fi

target=$(dirname "$installed")/$(basename "$bundle")
staging=$target.update
# Only a power cut lets anybody see this name, and then it is the app to open.
previous=$(dirname "$target")/$(basename "$target" .app)" (old $$).app"

# However the script ends, the old app goes back when there is none in its place.
put_back() {
  if [ -d "$previous" ] && [ ! -e "$target" ]; then mv "$previous" "$target"; fi
}
trap put_back EXIT
trap 'exit 1' HUP INT TERM

# What an earlier try has left must go first, or the copy would be mixed with it.
if ! { rm -rf "$staging" && ditto "$bundle" "$staging" && [ -d "$staging/Contents" ]; }; then
  rm -rf "$staging"
  detach
  by_hand "ditto failed (perms?); opening dmg for manual install" 0
fi
xattr -dr com.apple.quarantine "$staging"
detach

if [ -e "$target" ]; then mv "$target" "$previous"; fi
if [ -e "$target" ] || ! mv "$staging" "$target" || [ ! -d "$target/Contents" ]; then
  put_back
  rm -rf "$staging"
  by_hand "the new app could not be put in place; the old one stays" 1
fi

say "installed at $target; relaunching"
if ! open -a "$target" && ! open "$target"; then
  say "the new app can't be opened; the old one goes back"
  mv "$target" "$staging" && put_back && rm -rf "$staging"
  open "$installed"
  exit 1
fi

rm -rf "$previous"
# Two paths can be one folder, such as names that differ in their case only.
if [ -e "$installed" ] && ! [ "$installed" -ef "$target" ]; then
  say "renamed bundle: removing old $installed"
  rm -rf "$installed"
fi
rm -f "$image"
`;
