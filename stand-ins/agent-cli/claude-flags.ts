/** Claude's command line. What is not known here is refused, so that a misspelt word fails a test and not a user. */
import { parseArgs } from "node:util";
import { readScript } from "./script.ts";

const FLAG = { type: "boolean" } as const;
const VALUE = { type: "string" } as const;
const VALUES = { type: "string", multiple: true } as const;

const OPTIONS = {
  print: { ...FLAG, short: "p" },
  verbose: FLAG,
  "output-format": VALUE,
  "input-format": VALUE,
  "include-partial-messages": FLAG,
  "forward-subagent-text": FLAG,
  "replay-user-messages": FLAG,
  model: VALUE,
  "fallback-model": VALUE,
  effort: VALUE,
  resume: VALUE,
  settings: VALUE,
  "setting-sources": VALUE,
  "append-system-prompt": VALUE,
  "system-prompt-snapshot": VALUE,
  "strict-mcp-config": FLAG,
  "mcp-config": VALUE,
  tools: VALUE,
  disallowedTools: VALUE,
  "dangerously-skip-permissions": FLAG,
  "permission-prompt-tool": VALUE,
  "permission-mode": VALUE,
  "add-dir": VALUES,
} as const;

const CHOICES = [
  ["output-format", ["stream-json"]],
  ["input-format", ["stream-json"]],
  ["permission-prompt-tool", ["stdio"]],
  ["permission-mode", ["default", "acceptEdits", "auto", "bypassPermissions", "plan"]],
  ["system-prompt-snapshot", ["on", "off"]],
] as const;

export type Flags = ReturnType<typeof readFlags>;

export function helpText(): string {
  const known = Object.keys(OPTIONS).map((name) => `--${name}`);
  const lacking = readScript()?.lacksFlags ?? [];
  return ["Options:", ...known.filter((flag) => !lacking.includes(flag))].join("\n  ");
}

/** Throws if the real Claude would refuse these arguments. */
export function readFlags(args: string[]) {
  const { values: flags } = parseArgs({ args, options: OPTIONS });
  const { lacksFlags = [], asRoot } = readScript() ?? {};
  for (const flag of lacksFlags) if (args.includes(flag)) throw new Error(`error: unknown option '${flag}'`);
  if (asRoot && flags["dangerously-skip-permissions"])
    throw new Error(
      "--dangerously-skip-permissions cannot be used with root/sudo privileges for security reasons",
    );
  for (const [flag, choices] of CHOICES) {
    const given = flags[flag];
    if (given && !choices.some((choice) => choice === given)) throw new Error(`--${flag} can't be ${given}.`);
  }
  for (const json of [flags.settings ?? "{}", flags["mcp-config"] ?? "{}"]) JSON.parse(json);
  if (!flags.print || !flags.verbose) throw new Error("A stream of records takes -p and --verbose.");
  return flags;
}
