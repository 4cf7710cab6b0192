/** The files by which a Linux desktop knows a program: how to start it, its name and its icon. */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** `command` is the program and its arguments. */
export function desktopEntry(command: string[], more: Record<string, string> = {}): string {
  const inValue = (text: string) => text.replaceAll("\\", "\\\\").replaceAll("\n", "\\n");
  // Twice escaped: once as an argument in quotes, once as a value of the file.
  const quote = (word: string) => inValue(`"${word.replace(/["`$\\]/g, "\\$&")}"`).replaceAll("%", "%%");
  const lines = Object.entries(more).map(([key, value]) => `${key}=${inValue(value)}\n`);
  return `[Desktop Entry]\nType=Application\nName=Tamsel\nExec=${command.map(quote).join(" ")}\n${lines.join("")}`;
}

export interface WindowEntry {
  home: string;
  env: Readonly<Record<string, string | undefined>>;
  command: string[];
  /** The path of a picture. */
  icon: string;
}

/** Tells the desktop which app the windows with this id belong to, by an entry that no menu shows. */
export function nameWindows(id: string, { home, env, command, icon }: WindowEntry): void {
  const data = env.XDG_DATA_HOME || join(home, ".local", "share");
  const file = join(data, "applications", `${id}.desktop`);
  const text = desktopEntry(command, { Icon: icon, NoDisplay: "true" });
  // Written only when it differs, as the desktop reads all entries again after each change.
  if (text === textOf(file)) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

function textOf(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}
