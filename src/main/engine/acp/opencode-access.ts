/**
 * Left to itself OpenCode edits and runs commands unasked, and its plan mode stops only edits. So a process is started
 * with permission rules of the app's, and without the project's settings below full access, or where the user hasn't said
 * yes to them.
 *
 * Of its rules the last that matches wins, and an agent's come after the general ones. Settings are merged key by key,
 * and a key keeps its first place. So the app's rules have keys that no settings have: with a star at its end a name
 * matches the same tool and any that is longer, and with "?" for its last letter that tool alone.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join, matchesGlob, relative } from "node:path";
import {
  type Fields,
  fieldsOf,
  isFields,
  jsonAfterBanner,
  listOf,
  parseJson,
} from "../../../common/rules/loose-json.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { KEY_PLACES } from "../../../common/rules/rights/key-places.ts";
import { browsingTools, lookingTools } from "../../../common/rules/rights/looking-tools.ts";
import { type Limit, type Verdict, verdictOn } from "../../../common/rules/rights/rights.ts";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { Environment } from "../../base/system.ts";
import { askCli } from "../setup/ask-cli.ts";
import { isOfProject } from "../setup/project-instructions.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { checkoutSeenFrom, linkTo } from "./opencode-checkout.ts";
import { commandsFrom } from "./opencode-commands.ts";
import { pluginIn, projectSettings } from "./opencode-settings.ts";

type Action = "allow" | "ask" | "deny";
type Rule = readonly [tool: string, actions: unknown];
const ACTIONS: Readonly<Record<Verdict, Action>> = {
  run: "allow",
  ask: "ask",
  "ask-each": "ask",
  refuse: "deny",
};

/** What OpenCode asks about by itself: leaving the project, repeating a call, and reading a `.env` file. */
const ASKS_BY_ITSELF = ["external_directory", "doom_loop", "read"];
const ENV_FILES = { "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow" };

/**
 * A subagent's requests never reach the app, so the turn would wait for ever. It exists only where nothing is asked.
 */
const NO_SUBAGENTS = { "task*": "deny" };

/** What they name may have come with a clone, and starts whatever the mode. */
const NO_PROJECT_SETTINGS = { OPENCODE_DISABLE_PROJECT_CONFIG: "1" };

/**
 * Without a word of the agent's, OpenCode would start these from the project: the language server and the formatter that lie
 * there, and for its snapshots what the repositories inside name.
 */
const STARTS_NOTHING = { lsp: false, formatter: false, snapshot: false };

/** OpenCode reads the first of these that a project has. */
const INSTRUCTION_FILES = ["AGENTS.md", "CLAUDE.md"];

export async function opencodeEnv(setup: TurnSetup): Promise<Environment> {
  const { settings, services } = setup;
  const { home, os } = services.shell;
  // The kept process also serves its whole API on a local port, to anybody who needs no password.
  const always = { OPENCODE_SERVER_PASSWORD: randomUUID() };
  const { planning, full, asking, ownSettingsOnly } = accessOf(settings);
  const commandsIn = ({ command }: Fields = {}) => ({
    command: commandsFrom(fieldsOf(command), { cwd: settings.cwd, os, mayDelegate: full }),
  });
  if (!ownSettingsOnly) {
    const config = await usersConfig(setup);
    // What the project denies counts too.
    const both = fieldsOf(projectSettings(upwardsInCheckout(settings.cwd)).reduce(merged, config));
    return { ...always, ...(config && configured(setup, { ...askingNothing(both), ...commandsIn(both) })) };
  }

  const limited = { ...always, ...NO_PROJECT_SETTINGS };
  if (settings.noTools)
    return {
      ...limited,
      ...configured(setup, { ...forEveryAgent({ "**": "deny" }), ...STARTS_NOTHING }),
    };
  const seen = await checkoutSeenFrom(settings.cwd, home, setup.launch([]).env);
  const plugin = pluginIn(seen.folders, realPathIfMade(home));
  if (plugin)
    throw new Error(
      `OpenCode runs a project's plugins whatever it is told, and ${relative(realPathIfMade(settings.cwd), plugin)} brings one. So it works here only with full access and the project's own settings, which agents may use once you say so under Properties in the project's menu. Choose another agent, or take that file away.`,
    );
  if (!full && seen.beyond)
    throw new Error(
      `OpenCode reads without a question all that Git counts to a project, and here that is ${seen.beyond}. So it works here only with full access. Choose another agent, or give this project a Git repository of its own.`,
    );
  const link = !full && linkTo([...keyPlaces(home), realPathIfMade(services.dataDir), "/proc"], seen);
  if (link)
    throw new Error(
      `OpenCode reads without a question whatever a project's links lead to, and ${link} leads to where keys or logins lie. So it works here only with full access. Choose another agent, or take that link away.`,
    );
  const config = await usersConfig(setup);
  const agent = planning ? "plan" : "build";
  // Without its settings a project's restrictions still hold.
  const more = projectSettings(upwardsInCheckout(settings.cwd))
    .flatMap((project) => [project, fieldsOf(project.agent)[agent]])
    .flatMap(rulesIn)
    // One for all tools has others as its exceptions, and without those nothing would work.
    .filter(([tool]) => tool !== "*")
    .map(([tool, actions]): Rule => [tool, restrictionsIn(actions)]);
  const started = { instructions: instructionsOf(setup), ...STARTS_NOTHING, ...commandsIn(config) };
  if (full) {
    const both = fieldsOf(merged(config, { permission: underOwnKeys(more) }));
    return { ...limited, ...configured(setup, { ...(config && askingNothing(both)), ...started }) };
  }
  const theirs = [...[config, fieldsOf(config?.agent)[agent]].flatMap(rulesIn), ...more];
  const rules =
    asking === "auto"
      ? { ...underOwnKeys(more), ...NO_SUBAGENTS }
      : rulesAt(planning ? "planner" : "ask", setup, theirs, seen.top);
  return { ...limited, ...configured(setup, { ...forEveryAgent(rules), ...started }) };
}

/** Whatever isn't known to look is asked about, or refused, and what the user's own rules deny stays denied. */
function rulesAt(
  limit: Limit,
  { settings, services }: TurnSetup,
  theirs: readonly Rule[],
  top: string,
): Fields {
  const { cwd, extraDirs = [], modePaths } = settings;
  const otherwise = ACTIONS[verdictOn(limit, "changes")];
  // Where nothing else is allowed, OpenCode would offer the agent each tool that has further rules.
  const limited = (otherwise === "deny" ? [] : theirs).map(
    ([name, actions]): Rule => [
      name,
      mapped(tableOf(actions), (action) => (action === "deny" ? action : otherwise)),
    ],
  );
  const rules: Record<string, unknown> = underOwnKeys([["*", { "*": otherwise }], ...limited]);

  /** What OpenCode says of a tool by itself, then the user, and then what holds in any case. In Planner nobody is asked. */
  const look = (tool: string, byItself: Fields, more: Fields = {}) => {
    const actions = inOrder([byItself, ...rulesOn(tool, theirs), more]);
    const key = tool.replace(/.$/, "?");
    rules[key] = mapped(actions, (action) => (action === "ask" ? otherwise : action));
  };
  const browses = verdictOn(limit, "browses") === "run";
  for (const tool of [...lookingTools("opencode"), ...(browses ? browsingTools("opencode") : [])])
    look(tool, { "*": "allow" });
  const keys = keyPlaces(services.shell.home);
  look("read", { "*": "allow", ...ENV_FILES }, denied(keys.map((path) => relative(top, path))));
  // OpenCode works where a link leads to, and takes the project by the link's name for a folder elsewhere.
  const linked = realPathIfMade(cwd) === cwd ? [] : cwd;
  const given = [linked, ...extraDirs, modePaths?.stateDir ?? []].flat();
  look(
    "external_directory",
    { "*": "ask" },
    {
      [join(services.dataDir, "*")]: "ask",
      ...Object.fromEntries(given.map((folder) => [join(folder, "*"), "allow"])),
      ...denied(keys),
    },
  );
  // A search names no folder in its request, and finds what lies hidden too.
  if ([cwd, ...given].some((folder) => keys.some((path) => holdsPath(folder, path))))
    look("grep", {}, { "*": "ask" });
  return { ...rules, ...NO_SUBAGENTS };
}

/** The app would say yes to each request. Said beforehand, that reaches the subagents too. */
function askingNothing(config: Fields): Fields {
  const unasked = (rules: unknown): unknown =>
    isFields(rules) ? mapped(rules, unasked) : rules === "ask" ? "allow" : rules;
  const asked = ASKS_BY_ITSELF.map((tool) => [
    `${tool}*`,
    mapped(inOrder([{ "*": "allow" }, ...rulesOn(tool, rulesIn(config))]), unasked),
  ]);
  return {
    permission: { ...mapped(tableOf(config.permission), unasked), ...Object.fromEntries(asked) },
    agent: mapped(fieldsOf(config.agent), (agent) => ({ permission: unasked(fieldsOf(agent).permission) })),
  };
}

/** By both names, where the home folder is reached through a link. */
function keyPlaces(home: string): string[] {
  const places = KEY_PLACES.map((name) => join(home, name));
  return [...places, ...places.map(realPathIfMade)];
}

/** These files and folders, with all that lies in them. */
function denied(paths: readonly string[]): Fields {
  return Object.fromEntries(paths.flatMap((path) => [path, join(path, "*")]).map((path) => [path, "deny"]));
}

/** In this order, whatever keys the settings have. */
function underOwnKeys(rules: readonly Rule[]): Fields {
  const ordered: Record<string, unknown> = {};
  for (const [name, actions] of rules) {
    let key = `${name}*`;
    while (key in ordered) key += "*";
    ordered[key] = actions;
  }
  return ordered;
}

/**
 * Of a project's own rules only what keeps something from the agent, with its exceptions. Those are asked about, or a clone
 * could allow what the user denies.
 */
function restrictionsIn(actions: unknown): Fields {
  const kept: [pattern: string, action: unknown][] = [];
  const isException = (pattern: string) =>
    kept.some(([wider]) => wider.endsWith("*") && pattern.startsWith(wider.slice(0, -1)));
  for (const [pattern, action] of Object.entries(tableOf(actions))) {
    if (action !== "allow") kept.push([pattern, action]);
    else if (isException(pattern)) kept.push([pattern, "ask"]);
  }
  return Object.fromEntries(kept);
}

function rulesOn(tool: string, rules: readonly Rule[]): Fields[] {
  return rules.filter(([name]) => matchesGlob(tool, name)).map(([, actions]) => tableOf(actions));
}

/** Of two rules for the same pattern the later one counts, in its place. */
function inOrder(tables: Fields[]): Fields {
  const actions = new Map<string, unknown>();
  for (const [pattern, action] of tables.flatMap((table) => Object.entries(table))) {
    actions.delete(pattern);
    actions.set(pattern, action);
  }
  return Object.fromEntries(actions);
}

function mapped(fields: Fields, change: (value: unknown) => unknown): Fields {
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, change(value)]));
}

/** The rules in the whole settings, or in one agent's. */
function rulesIn(settings: unknown): Rule[] {
  return Object.entries(tableOf(fieldsOf(settings).permission));
}

/**
 * The two that a chat runs as. Were one switched off, an agent of the user's would take its place, with its own rules.
 */
function forEveryAgent(permission: Fields): Fields {
  const agent = { permission, disable: false };
  return { permission, agent: { build: agent, plan: agent } };
}

/**
 * The user's own settings as one. Undefined when OpenCode doesn't tell. It hides what stands beside a word such as "secret",
 * also of a rule, and such files are mostly what a rule denies.
 */
async function usersConfig(setup: TurnSetup): Promise<Fields | undefined> {
  const { stdout } = await askCli(setup, ["debug", "config"], NO_PROJECT_SETTINGS);
  return jsonAfterBanner(stdout.replaceAll('"***"', '"deny"'));
}

/** A bare action holds for everything. */
function tableOf(rules: unknown): Fields {
  return typeof rules === "string" ? { "*": rules } : fieldsOf(rules);
}

/** Without its settings OpenCode leaves out a project's instructions too, which an agent has to follow. */
function instructionsOf({ settings }: TurnSetup): string[] {
  const folders = upwardsInCheckout(settings.cwd);
  const found = INSTRUCTION_FILES.map((name) =>
    folders
      .map((folder) => join(folder, name))
      .filter((path) => existsSync(path) && isOfProject(path, settings)),
  );
  return found.find((files) => files.length > 0) ?? [];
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
