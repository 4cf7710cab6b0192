/** What the user's and a project's permission rules for OpenCode say together. Of such a list the last that matches a call counts. */
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import { matches } from "../../../common/rules/rights/command-rules.ts";

export type Action = "allow" | "ask" | "deny";
export type Rule = readonly [tool: string, on: string, action: Action];

/** What OpenCode asks about by itself: leaving the project, repeating a call, and reading a `.env` file. */
export const ASKED_ABOUT: readonly Rule[] = [
  ["external_directory", "*", "ask"],
  ["doom_loop", "*", "ask"],
  ["read", "*.env", "ask"],
  ["read", "*.env.*", "ask"],
  ["read", "*.env.example", "allow"],
];
export const BY_ITSELF: readonly Rule[] = [["*", "*", "allow"], ...ASKED_ABOUT];

/** Nobody writes so many, and a stranger's file must not hold up the app. */
const MAX_RULES = 500;

/** Where a call matches both the user's rules and the project's, the stricter counts. So a clone allows nothing that they deny. */
export function rulesFor(agent: string, config: unknown, projects: readonly unknown[]): Rule[] {
  return together(rulesIn([config], agent), rulesIn(projects, agent));
}

/**
 * The rules for tools that only look. They leave out a user's rule to ask about everything: Ask does the
 * same, but needs no card for a look. And in Planner that rule would forbid all reading.
 */
export function rulesOnLooks(agent: string, config: unknown, projects: readonly unknown[]): Rule[] {
  const but = (rules: Rule[]) => rules.filter((rule) => rule.join(" ") !== "* * ask");
  return together(but(rulesIn([config], agent)), but(rulesIn(projects, agent)));
}

function together(own: readonly Rule[], projects: readonly Rule[]): Rule[] {
  const theirs = projects.slice(-MAX_RULES);
  const limits = theirs.flatMap((rule) =>
    rule[2] === "deny" ? [rule] : [...BY_ITSELF, ...own].flatMap((each) => both(each, rule)),
  );
  return [...own, ...limits];
}

/**
 * The rules that an agent needs under its own name, when all others are set for all agents. There are none if
 * no rules of its own can be read here, so that OpenCode's own reading of them counts.
 */
export function rulesOnlyFor(agent: string, config: unknown, projects: readonly unknown[]): Rule[] {
  const all = [config, ...projects];
  if (rulesIn(all, agent).length === rulesIn(all, "").length) return [];
  return rulesFor(agent, config, projects).slice(rulesIn([config], "").length);
}

/** What holds where both match: one of the user's rules, and one of the project's. */
function both([tool, on, action]: Rule, [theirTool, theirOn, theirAction]: Rule): Rule[] {
  const [name, pattern] = [narrower(tool, theirTool), narrower(on, theirOn)];
  if (name && pattern) return [[name, pattern, action === "allow" ? theirAction : action]];
  return action === "deny" && mayMeet(tool, theirTool) && mayMeet(on, theirOn) ? [[tool, on, action]] : [];
}

/** The narrower of two patterns. Empty unless one of them matches all that the other does. */
function narrower(one: string, other: string): string {
  if (matches(other, one)) return other;
  return matches(one, other) ? one : "";
}

/**
 * Whether some text may match both patterns: not if they differ before their first star or question mark. For
 * OpenCode "ls *" matches "ls" too.
 */
function mayMeet(one: string, other: string): boolean {
  const [a = "", b = ""] = [one, other].map((pattern) => `${pattern}\n`.replace(/ ?[*?].*/s, ""));
  return a.startsWith(b) || b.startsWith(a);
}

/**
 * An agent's own rules come after those for all agents. A rule with an unknown action is left out, because
 * OpenCode wouldn't start with it.
 */
function rulesIn(all: readonly unknown[], agent: string): Rule[] {
  return [...all, ...all.map((settings) => fieldsOf(fieldsOf(settings).agent)[agent])]
    .flatMap((settings) => Object.entries(permissionsIn(fieldsOf(settings))))
    .flatMap(([tool, actions]) => Object.entries(tableOf(actions)).map((rule) => [tool, ...rule]))
    .filter((rule): rule is [string, string, Action] => /^(allow|ask|deny)$/.test(`${rule[2]}`));
}

/** `tools` is OpenCode's older name for permissions, and agents' files often have it. */
function permissionsIn({ tools, permission }: Fields): Fields {
  const older = Object.entries(fieldsOf(tools)).map(([tool, isOn]) => [
    /^(write|edit|patch)$/.test(tool) ? "edit" : tool,
    `${isOn}` === "false" ? "deny" : "allow",
  ]);
  return { ...Object.fromEntries(older), ...tableOf(permission) };
}

/**
 * Writes rules as settings for OpenCode, where the last one that matches counts. OpenCode merges settings key
 * by key, and a key keeps its first place. So these rules need keys that no others have: further stars, and a
 * space with a star at the end, change nothing for OpenCode.
 */
export function asSettings(rules: readonly Rule[]): Fields {
  const isWide = ([tool]: Rule) => /[*?]/.test(tool);
  const settings: Record<string, Fields> = {};
  for (const [at, [tool, on, action]] of rules.filter(isWide).entries()) {
    const key = `${tool.replace("*", "*".repeat(at + 1))} *`;
    settings[key] = { ...settings[key], [on]: action };
  }
  for (const [tool] of rules.filter((rule) => !isWide(rule)))
    settings[`${tool} *`] ??= actionsOn(tool, rules);
  return settings;
}

/** The rules for this tool, by pattern. Of two for the same pattern, the later one counts, in its place. */
export function actionsOn(tool: string, rules: readonly Rule[]): Fields {
  const actions = new Map<string, Action>();
  for (const [name, on, action] of rules) {
    if (!matches(tool, name)) continue;
    actions.delete(on);
    actions.set(on, action);
  }
  return Object.fromEntries(actions);
}

/** A bare action holds for everything. */
export function tableOf(rules: unknown): Fields {
  return typeof rules === "string" ? { "*": rules } : fieldsOf(rules);
}
