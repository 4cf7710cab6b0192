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
import type { Environment } from "../../../base/system.ts";
import { type Fields, fieldsOf, listOf, parseJson } from "../../../rules/loose-json.ts";
import { askCli } from "../setup/ask-cli.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";

const ASKED_TOOLS = ["edit", "bash", "webfetch", "websearch"];

/** A subagent has rules of its own, and its requests never reach the app: the turn would wait for ever. */
const NO_SUBAGENTS = { "task*": "deny" };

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
  if (full || settings.approval === "auto") return always;
  return { ...always, ...configured(setup, askingRules(await presentConfig(setup))) };
}

/** Everything that changes or fetches something is asked about, except what the user's own rules deny. */
function askingRules(config: Fields): Fields {
  const theirs = [config, fieldsOf(config.agent).build].flatMap((level) =>
    Object.entries(tableOf(fieldsOf(level).permission)),
  );
  const rulesFor = (tool: string) => {
    const actions = new Map([["*", "ask"]]);
    for (const [, rules] of theirs.filter(([name]) => matchesGlob(tool, name))) {
      for (const [pattern, action] of Object.entries(tableOf(rules))) {
        actions.delete(pattern);
        actions.set(pattern, action === "deny" ? "deny" : "ask");
      }
    }
    return [`${tool}*`, Object.fromEntries(actions)];
  };
  return { ...Object.fromEntries(ASKED_TOOLS.map(rulesFor)), ...NO_SUBAGENTS };
}

/** The user's and the project's settings as one. Empty when OpenCode doesn't tell: then even what they deny is asked about. */
async function presentConfig(setup: TurnSetup): Promise<Fields> {
  const { stdout } = await askCli(setup, ["debug", "config"]);
  // A login shell may print a greeting first.
  return fieldsOf(parseJson(stdout.slice(stdout.search(/^\{/m))));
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
    // The tools of MCP servers are named so, and so is leaving the project.
    "*_*": "deny",
    "external_directory*": Object.fromEntries(folders.map((folder) => [join(folder, "*"), "allow"])),
  };
  const instructions = INSTRUCTION_FILES.map((name) => join(cwd, name)).filter(existsSync);
  return {
    // A project's settings may have come with a clone, and their tools and servers start whatever the mode.
    // Its plugins are loaded even with this: OpenCode has no switch that keeps them out.
    OPENCODE_DISABLE_PROJECT_CONFIG: "1",
    // That leaves out its instructions too, which a plan has to follow.
    ...(noTools ? configured(setup, { "**": "deny" }) : configured(setup, reading, instructions.slice(0, 1))),
  };
}

/** Keeps what the user has put into the same variable. */
function configured(setup: TurnSetup, rules: Fields, instructions: string[] = []): Environment {
  const theirs = fieldsOf(parseJson(setup.env().OPENCODE_CONFIG_CONTENT ?? ""));
  const withRules = (given: unknown) => ({
    ...fieldsOf(given),
    permission: { ...tableOf(fieldsOf(given).permission), ...rules },
  });
  const agents = fieldsOf(theirs.agent);
  const config = {
    ...withRules(theirs),
    agent: { ...agents, build: withRules(agents.build), plan: withRules(agents.plan) },
    instructions: [...listOf(theirs.instructions), ...instructions],
  };
  return { OPENCODE_CONFIG_CONTENT: JSON.stringify(config) };
}
