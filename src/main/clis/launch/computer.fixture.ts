import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { TestContext } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import type { Clock } from "../../base/clock.ts";
import type { Environment } from "../../base/system.ts";
import { type AgentShell, createAgentShell } from "./agent-shell.ts";
import { directLauncher } from "./launch-rules.ts";

export const SYSTEM_PATH = "/usr/bin:/bin";

/** A home folder to install programs in. Its name is one that breaks careless quoting. */
export function scratchComputer(t: TestContext) {
  const home = join(scratchFolder(t), `Jo's "home" $x`);
  mkdirSync(home);

  function place(file: string): string {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    return join(home, file);
  }

  function write(file: string, text: string): string {
    writeFileSync(place(file), text, { mode: 0o755 });
    return join(home, file);
  }

  function link(file: string, target: string): string {
    symlinkSync(target, place(file));
    return join(home, file);
  }

  /** As in an app that was started from the desktop: only the system's folders are on its PATH. */
  function openShell(env: Environment = {}, clock?: Clock): AgentShell {
    const shell = createAgentShell({
      env: { HOME: home, SHELL: "/bin/sh", PATH: SYSTEM_PATH, ...env },
      clock,
      scratch: join(home, "scratch"),
    });
    t.after(shell.resetLoginPath);
    return shell;
  }

  /** One that doesn't find the agent CLIs which the developer's own computer may have. */
  function openBlinkeredShell(env?: Environment): AgentShell {
    const shell = openShell(env);
    const isOurs = (name: string) => shell.resolveExecutable(name).startsWith(home);
    return {
      ...shell,
      resolveExecutable: (name) => (isOurs(name) ? shell.resolveExecutable(name) : ""),
      launcherFor: (name) => (isOurs(name) ? shell.launcherFor(name) : directLauncher(name, "")),
    };
  }

  const script = (file: string, body: string) => write(file, `#!/bin/sh\n${body}\n`);
  return { home, place, write, script, link, openShell, openBlinkeredShell };
}
