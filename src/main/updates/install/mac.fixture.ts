/** A Mac with an installed app and a release's disk image, where only the system's own tools are played. */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { INSTALL_SCRIPT } from "./install-script.ts";

/**
 * Each tool notes its call. One that `FAULTS` names, such as "mv 2" for the second `mv`, fails; or it does its work and
 * then ends the install script with a signal, as a shutdown or a power cut would.
 */
const TOOL = `#!/bin/bash
tool=\${0##*/}
echo "$tool" >> "$STAGE/calls"
count=0
while read -r called; do [ "$called" != "$tool" ] || count=$((count + 1)); done < "$STAGE/calls"
case ",$FAULTS," in
  *",$tool $count,"*)
    [ -n "$SIGNAL" ] || exit 1
    kill_after=yes ;;
esac
case $tool in
  hdiutil)
    if [ "$1" = attach ]; then
      printf '/dev/disk4\\tGUID_partition_scheme\\t\\n/dev/disk4s1\\tApple_HFS\\t%s\\n' "$STAGE/Volumes/Tamsel 2"
    fi ;;
  ditto) cp -R "$1" "$2" ;;
  open)
    for path; do :; done
    [ -e "$path" ] || exit 1
    echo "$path" >> "$STAGE/opened" ;;
  rm | mv) PATH=/usr/bin:/bin command "$tool" "$@" ;;
esac
result=$?
[ -z "$kill_after" ] || kill "-$SIGNAL" "$PPID"
exit $result
`;

interface Install {
  faults?: string;
  signal?: string;
  /** The app in the image. */
  offers?: string;
  installed?: string;
  pid?: number;
}

export function stageMac(t: TestContext) {
  const stage = scratchFolder(t);
  const tools = join(stage, "tools");
  const apps = join(stage, "Applications");
  const volume = join(stage, "Volumes", "Tamsel 2");
  const image = join(stage, "release.dmg");
  // What every computer has is played too, so that it can fail, and so that no test waits.
  const common = join(stage, "common");
  for (const [folder, names] of [
    [tools, ["hdiutil", "ditto", "xattr", "open"]],
    [common, ["rm", "mv"]],
  ] as const) {
    mkdirSync(folder);
    for (const name of names) writeFileSync(join(folder, name), TOOL, { mode: 0o755 });
  }
  writeFileSync(join(common, "sleep"), "#!/bin/sh\n", { mode: 0o755 });
  writeFileSync(join(stage, "install.sh"), INSTALL_SCRIPT);
  writeFileSync(image, "");

  function putApp(folder: string, name: string, version: string): void {
    mkdirSync(join(folder, name, "Contents"), { recursive: true });
    writeFileSync(join(folder, name, "Contents", "version"), version);
  }

  const env = ({ faults = "", signal = "" }: Install = {}) => ({
    PATH: `${common}:${tools}:/usr/bin:/bin`,
    STAGE: stage,
    FAULTS: faults,
    SIGNAL: signal,
  });

  function putApps({ offers = "Tamsel.app", installed = "Tamsel.app" }: Install = {}): string {
    putApp(apps, installed, "old");
    if (offers) putApp(volume, offers, "new");
    else mkdirSync(volume, { recursive: true });
    return join(apps, installed);
  }

  return {
    /** The folder with what only a Mac has. */
    tools,
    stage,
    image,
    apps,
    env,
    putApps,
    async run(install: Install = {}) {
      const log = join(stage, "log");
      const pid = String(install.pid ?? endedPid());
      const args = [join(stage, "install.sh"), pid, image, putApps(install), log];
      const [status] = await once(spawn("/bin/bash", args, { env: env(install) }), "exit");
      return { status, log: readFileSync(log, "utf8") };
    },
    /** The apps that could be opened, each with its version; a folder that lacks its content is "broken". */
    found: () =>
      Object.fromEntries(
        readdirSync(apps).map((name) => {
          const version = join(apps, name, "Contents", "version");
          const isWhole = existsSync(version) && readdirSync(join(apps, name)).length === 1;
          return [name, isWhole ? readFileSync(version, "utf8") : "broken"];
        }),
      ),
    calls: () => readFileSync(join(stage, "calls"), "utf8").trim().split("\n"),
    opened: () =>
      existsSync(join(stage, "opened")) ? readFileSync(join(stage, "opened"), "utf8").trim().split("\n") : [],
  };
}

export const endedPid = () => spawnSync("true").pid;
