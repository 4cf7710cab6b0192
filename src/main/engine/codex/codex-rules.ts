/**
 * Codex saves an "always allow" from its own terminal as a rule, and runs a command that matches one outside the
 * sandbox, even a read-only one. Only a one-shot run can be told to leave the rules out.
 */
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { codexHome } from "../../base/cli-logs/session-logs.ts";
import type { Environment } from "../../base/system.ts";

/** A rule without a decision allows. */
const RESTRICTS = /decision\s*=\s*["'](forbidden|prompt)["']/;

/** Whether the login has a rule that allows something. A project's rules count only at full access. */
export function hasAllowRules({ env, home }: { env: Environment; home: string }): boolean {
  const folder = codexHome(env, home);
  return globSync("rules/*.rules", { cwd: folder }).some((file) => allows(join(folder, file)));
}

function allows(file: string): boolean {
  try {
    const [, ...rules] = readFileSync(file, "utf8")
      .replaceAll(/^\s*#.*/gm, "")
      .split("prefix_rule");
    return rules.some((rule) => !RESTRICTS.test(rule));
  } catch {
    return false;
  }
}
