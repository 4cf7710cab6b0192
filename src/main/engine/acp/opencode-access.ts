/**
 * Left to itself OpenCode edits and runs commands unasked, and its plan mode stops only edits. So a process is started
 * with permission rules of the app's.
 *
 * Of its rules the last that matches wins, and an agent's come after the general ones. Settings are merged key by key,
 * and a key keeps its first place. The app's keys therefore end in "*": they match the same tool, and come last.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join, matchesGlob } from "node:path";
import { type Fields, fieldsOf, isFields, listOf, parseJson } from "../../../common/rules/loose-json.ts";
import type { Environment } from "../../base/system.ts";
import { askCli } from "../setup/ask-cli.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";

const ASKED_TOOLS = ["edit", "bash", "webfetch", "websearch"];
/** What OpenCode asks about by itself: leaving the project, repeating a call, and reading a `.env` file. */
const ASKS_BY_ITSELF = ["external_directory", "doom_loop", "read"];

/**
 * A subagent's requests never reach the app, so the turn would wait for ever. It exists only where nothing is asked.
 */
const NO_SUBAGENTS = { "task*": "deny" };

/** The tools of MCP servers are named so, and so is leaving the project. */
const ANY_SERVER_TOOL = "*_*";

/** OpenCode reads the first of these that a project has. */
const INSTRUCTION_FILES = ["AGENTS.md", "CLAUDE.md"];

export async function opencodeEnv(setup: TurnSetup): Promise<Environment> {
  const { settings } = setup;
  const always = {
    // The kept process also serves its whole API on a local port, to anybody who needs no password.
    OPENCODE_SERVER_PASSWORD: randomUUID(),
    // The one-shot run works in this folder, not in the one that it was started in.
    PWD: settings.cwd,
  };
  const { planning, full } = accessOf(settings);
  if (planning) return { ...always, ...readOnly(setup) };
  if (settings.approval === "auto") return { ...always, ...configured(setup, forEveryAgent(NO_SUBAGENTS)) };
  const config = await presentConfig(setup);
  // Without their settings the user is asked even about what they deny, and nothing is allowed over their head.
  if (!full) return { ...always, ...configured(setup, askingAlways(config)) };
  return { ...always, ...(config && configured(setup, askingNothing(config))) };
}

/** Everything that changes or fetches something is asked about, except what the user's own rules deny. */
function askingAlways(config: Fields | undefined): Fields {
  const theirs = [config, fieldsOf(config?.agent).build].flatMap(rulesIn);
  const servers = config
    ? Object.keys(fieldsOf(config.mcp)).flatMap((server) => serverRules(server, theirs))
    : [[ANY_SERVER_TOOL, "ask"]];
  return forEveryAgent({
    ...Object.fromEntries(servers),
    ...keepingDenies(ASKED_TOOLS, "ask", theirs),
    ...NO_SUBAGENTS,
  });
}

/** A server's tools are not known before it runs, so each of the user's rules that may reach one is said again. */
function serverRules(server: string, theirs: [string, unknown][]): [string, string][] {
  const prefix = `${server.replaceAll(/[^\w-]/g, "_")}_`;
  const actions = new Map([[`${prefix}**`, "ask"]]);
  for (const [name, rules] of theirs) {
    const narrowed = matchesGlob(prefix, name)
      ? `${prefix}*`
      : name.replace(/^\*/, `${prefix.slice(0, -1)}*`);
    if (!name.startsWith("*") && !narrowed.startsWith(prefix)) continue;
    actions.delete(`${narrowed}*`);
    actions.set(`${narrowed}*`, tableOf(rules)["*"] === "deny" ? "deny" : "ask");
  }
  return [...actions];
}

/** The app would say yes to each request. Said beforehand, that reaches the subagents too. */
function askingNothing(config: Fields): Fields {
  const theirs = rulesIn(config);
  const unasked = (rules: unknown): unknown =>
    isFields(rules)
      ? Object.fromEntries(Object.entries(rules).map(([name, rule]) => [name, unasked(rule)]))
      : rules === "ask"
        ? "allow"
        : rules;
  return {
    permission: {
      ...fieldsOf(unasked(tableOf(config.permission))),
      ...keepingDenies(ASKS_BY_ITSELF, "allow", theirs),
    },
  };
}

function keepingDenies(tools: string[], action: "ask" | "allow", theirs: [string, unknown][]): Fields {
  const rulesFor = (tool: string) => {
    const actions = new Map<string, string>([["*", action]]);
    for (const [, rules] of theirs.filter(([name]) => matchesGlob(tool, name))) {
      for (const [pattern, their] of Object.entries(tableOf(rules))) {
        actions.delete(pattern);
        actions.set(pattern, their === "deny" ? "deny" : action);
      }
    }
    return [`${tool}*`, Object.fromEntries(actions)];
  };
  return Object.fromEntries(tools.map(rulesFor));
}

/** The rules of the whole settings, or of one agent's. */
function rulesIn(settings: unknown): [string, unknown][] {
  return Object.entries(tableOf(fieldsOf(settings).permission));
}

/**
 * The two that a chat runs as. Were one switched off, an agent of the user's would take its place, with its own rules.
 */
function forEveryAgent(permission: Fields): Fields {
  const agent = { permission, disable: false };
  return { permission, agent: { build: agent, plan: agent } };
}

/** The user's and the project's settings as one. Undefined when OpenCode doesn't tell. */
async function presentConfig(setup: TurnSetup): Promise<Fields | undefined> {
  const { stdout } = await askCli(setup, ["debug", "config"]);
  // A login shell may print a greeting first.
  const config = parseJson(stdout.slice(stdout.search(/^\{/m)));
  return isFields(config) ? config : undefined;
}

/** A bare action holds for everything. */
function tableOf(rules: unknown): Fields {
  return typeof rules === "string" ? { "*": rules } : fieldsOf(rules);
}

function readOnly(setup: TurnSetup): Environment {
  const { cwd, noTools, extraDirs = [], modePaths } = setup.settings;
  const folders = [...extraDirs, modePaths?.stateDir ?? []].flat();
  const reading = {
    "edit*": "deny",
    "bash*": "deny",
    ...NO_SUBAGENTS,
    [ANY_SERVER_TOOL]: "deny",
    "external_directory*": Object.fromEntries(folders.map((folder) => [join(folder, "*"), "allow"])),
  };
  const instructions = INSTRUCTION_FILES.map((name) => join(cwd, name)).filter(existsSync);
  return {
    // A project's settings may have come with a clone, and their tools and servers start whatever the mode.
    // Its plugins are loaded even with this: OpenCode has no switch that keeps them out.
    OPENCODE_DISABLE_PROJECT_CONFIG: "1",
    // That leaves out its instructions too, which a plan has to follow.
    ...configured(
      setup,
      noTools
        ? forEveryAgent({ "**": "deny" })
        : { ...forEveryAgent(reading), instructions: instructions.slice(0, 1) },
    ),
  };
}

/** Keeps what the user has put into the same variable. */
function configured(setup: TurnSetup, config: Fields): Environment {
  const theirs = parseJson(setup.env().OPENCODE_CONFIG_CONTENT ?? "");
  return { OPENCODE_CONFIG_CONTENT: JSON.stringify(merged(theirs, config)) };
}

function merged(theirs: unknown, ours: unknown): unknown {
  if (Array.isArray(ours)) return [...listOf(theirs), ...ours];
  if (!isFields(ours)) return ours;
  const earlier = tableOf(theirs);
  return {
    ...earlier,
    ...Object.fromEntries(Object.entries(ours).map(([name, value]) => [name, merged(earlier[name], value)])),
  };
}
