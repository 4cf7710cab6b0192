/** Opening at login, in each system's own list: an autostart entry, a launch agent, the Run key. */
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import type { Os } from "../desktop.ts";
import { desktopEntry } from "./desktop-entry.ts";

export interface LoginItem {
  isOn(): Promise<boolean>;
  set(on: boolean): Promise<void>;
}

export interface LoginItemParts {
  os: Os;
  home: string;
  env: Readonly<Record<string, string | undefined>>;
  /** The program and the arguments that start the app. */
  command: string[];
}

const RUN_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";
const AGENT_LABEL = "app.tamsel.login";

export function createLoginItem({ os, home, env, command }: LoginItemParts): LoginItem {
  if (os === "darwin")
    return inFile(join(home, "Library", "LaunchAgents", `${AGENT_LABEL}.plist`), launchAgent(command));
  if (os === "linux")
    return inFile(
      join(env.XDG_CONFIG_HOME || join(home, ".config"), "autostart", "tamsel.desktop"),
      desktopEntry(command),
    );

  const run = promisify(execFile);
  const reg = (verb: string, ...more: string[]) => run("reg.exe", [verb, RUN_KEY, "/v", "Tamsel", ...more]);
  const isOn = () =>
    reg("query").then(
      () => true,
      () => false,
    );
  return {
    isOn,
    async set(on) {
      if (on) await reg("add", "/d", command.map((word) => `"${word}"`).join(" "), "/f");
      else if (await isOn()) await reg("delete", "/f");
    },
  };
}

/** A Linux desktop's own settings turn an entry off by one of these lines. */
const TURNED_OFF = /^(Hidden=true|X-GNOME-Autostart-enabled=false)$/m;

function inFile(file: string, text: string): LoginItem {
  return {
    isOn: async () => existsSync(file) && !TURNED_OFF.test(await readFile(file, "utf8")),
    async set(on) {
      if (!on) return rm(file, { force: true });
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, text);
    },
  };
}

function launchAgent(command: string[]): string {
  const text = (word: string) => `<string>${word.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</string>`;
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key>${text(AGENT_LABEL)}
<key>ProgramArguments</key><array>${command.map(text).join("")}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
}
