/** Claude's command line. What is not known here is refused, so that a misspelt word fails a test and not a user. */
import { parseArgs } from "node:util";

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
  settings: VALUES,
  "append-system-prompt": VALUE,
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
  ["permission-mode", ["auto", "plan"]],
] as const;

export type Flags = ReturnType<typeof readFlags>;

/** Throws what is wrong with them. */
export function readFlags(args: string[]) {
  const { values: flags } = parseArgs({ args, options: OPTIONS });
  for (const [flag, choices] of CHOICES) {
    const given = flags[flag];
    if (given && !choices.some((choice) => choice === given)) throw new Error(`--${flag} can't be ${given}.`);
  }
  for (const json of [...(flags.settings ?? []), flags["mcp-config"] ?? "{}"]) JSON.parse(json);
  if (!flags.print || !flags.verbose) throw new Error("A stream of records takes -p and --verbose.");
  return flags;
}
