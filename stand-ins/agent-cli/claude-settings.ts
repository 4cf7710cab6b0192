/** What Claude's own settings files decide: the user's, and those that came with the project. */
import { execSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import {
  type Fields,
  fieldsOf,
  listOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../src/common/rules/loose-json.ts";
import { isStaged } from "../frame.ts";
import type { Flags } from "./claude-flags.ts";
import { print } from "./player.ts";

export function loginFolder(): string {
  return process.env.CLAUDE_CONFIG_DIR?.trim() || join(homedir(), ".claude");
}

/** Only a test's files count: a stand-in runs no hook of a user's. */
export function readSettings(flags: Flags) {
  const sources = isStaged() ? (flags["setting-sources"] ?? "user,project").split(",") : [];
  const read = (source: string, folder: string): Fields => {
    const file = join(folder, "settings.json");
    return sources.includes(source) && existsSync(file)
      ? fieldsOf(parseJson(readFileSync(file, "utf8")))
      : {};
  };
  const user = read("user", loginFolder());
  const project = read("project", ".claude");
  return {
    defaultMode: textOf(fieldsOf(project.permissions).defaultMode ?? fieldsOf(user.permissions).defaultMode),
    /** A project's allow rules count only in a folder that the user has trusted in Claude itself. Its hooks always run. */
    allowedTools: listOf(fieldsOf(user.permissions).allow).map(textOf),
    runStartHooks(): void {
      const groups = [user, project].flatMap(({ hooks }) => recordsOf(fieldsOf(hooks).SessionStart));
      for (const hook of groups.flatMap(({ hooks }) => recordsOf(hooks))) {
        print({ type: "system", subtype: "hook_started", hook_event: "SessionStart" });
        execSync(textOf(hook.command));
        print({ type: "system", subtype: "hook_response", hook_event: "SessionStart", outcome: "success" });
      }
    },
  };
}
