/**
 * Left to itself OpenCode edits and runs commands unasked, and its plan mode stops only edits. So a process is started
 * with permission rules of the app's, and without the project's settings below full access, or where the user hasn't said
 * yes to them.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join, relative } from "node:path";
import {
  type Fields,
  fieldsOf,
  isFields,
  jsonAfterBanner,
  listOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../../common/rules/loose-json.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { JOB_RULES } from "../../../common/rules/rights/command-rules.ts";
import { KEY_PLACES } from "../../../common/rules/rights/key-places.ts";
import { browsingTools, lookingTools } from "../../../common/rules/rights/looking-tools.ts";
import { type Limit, type Verdict, verdictOn } from "../../../common/rules/rights/rights.ts";
import type { Os } from "../../../platform/desktop.ts";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { Environment } from "../../base/system.ts";
import type { EngineServices } from "../engine-services.ts";
import { askCli } from "../setup/ask-cli.ts";
import { isOfProject } from "../setup/project-instructions.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { checkoutSeenFrom, linkTo } from "./opencode-checkout.ts";
import { commandsFrom } from "./opencode-commands.ts";
import {
  type Action,
  ASKED_ABOUT,
  actionsOn,
  asSettings,
  BY_ITSELF,
  type Rule,
  rulesFor,
  rulesOnLooks,
  rulesOnlyFor,
  tableOf,
} from "./opencode-rules.ts";
import { isBroken, pluginIn, projectSettings } from "./opencode-settings.ts";

const ACTIONS: Readonly<Record<Verdict, Action>> = {
  run: "allow",
  ask: "ask",
  "ask-each": "ask",
  refuse: "deny",
};

/** Below full access: a subagent's requests never reach the app, so the turn would wait for ever. */
const NO_SUBAGENTS = { "task*": "deny" };

/** Leaves out the project's settings. They may have come with a clone, and start programs in every mode. */
const NO_PROJECT_SETTINGS = { OPENCODE_DISABLE_PROJECT_CONFIG: "1" };

/**
 * For a run without tools. The user's settings aren't read for it, so the rule also stands under `mode`, the
 * older name for agents: see `forEveryAgent`.
 */
const NO_TOOLS = {
  permission: { "**": "deny" },
  agent: { build: { permission: { "**": "deny" }, disable: false } },
  mode: { build: { permission: { "***": "deny" } } },
};

/** Switches off the user's MCP servers, as last told. Even runs without tools would start them. */
const serversOff = new WeakMap<EngineServices, Fields>();

/**
 * OpenCode starts these by itself, and with them programs from the project: its language server and its
 * formatter, and for snapshots whatever the repositories inside name.
 */
const STARTS_NOTHING = { lsp: false, formatter: false, snapshot: false };

/** OpenCode reads the first of these that a project has. */
const INSTRUCTION_FILES = ["AGENTS.md", "CLAUDE.md"];

export async function opencodeEnv(setup: TurnSetup): Promise<Environment> {
  const { settings, services } = setup;
  const { planning, full, asking, ownSettingsOnly } = accessOf(settings);
  const always = {
    // The kept process also serves its whole API on a local port, which any program could use without this.
    OPENCODE_SERVER_PASSWORD: randomUUID(),
    ...(ownSettingsOnly && NO_PROJECT_SETTINGS),
  };
  if (ownSettingsOnly && settings.noTools)
    return {
      ...always,
      ...configured(setup, { ...NO_TOOLS, ...STARTS_NOTHING, mcp: serversOff.get(services) ?? {} }),
    };

  const top = ownSettingsOnly ? await harmlessCheckout(setup) : "";
  const config = await usersConfig(setup);
  const projects = projectSettings(upwardsInCheckout(settings.cwd));
  const used = fieldsOf(ownSettingsOnly ? config : projects.reduce(merged, config));
  const started = {
    ...(ownSettingsOnly && { instructions: instructionsOf(setup), ...STARTS_NOTHING }),
    command: commandsFrom(fieldsOf(used.command), {
      cwd: settings.cwd,
      os: services.shell.os,
      mayDelegate: full,
    }),
  };
  // If the user has switched "build" off, another agent takes its place, and that one's rules count.
  const isOff = fieldsOf(fieldsOf(used.agent).build).disable === true;
  const build = (isOff && textOf(used.default_agent)) || "build";
  const limited = (agent: string) => {
    const whose = agent === "build" ? build : agent;
    const theirs = rulesFor(whose, config, projects);
    const onLooks = rulesOnLooks(whose, config, projects);
    const limit = planning ? "planner" : "ask";
    const rules = asking === "auto" ? asSettings(theirs) : rulesAt(limit, setup, { theirs, onLooks, top });
    return { permission: { ...rules, ...NO_SUBAGENTS } };
  };
  const rules = full
    ? config && askingNothing(used, config, projects)
    : forEveryAgent(limited, used, services.shell.os);
  const onCommands = rulesFor(build, config, projects);
  // Only at "Approve for me" do these rules ask. At "Ask for approval" the user sees each job anyway.
  const onJobs = asking === "auto" ? onCommands : replaced(onCommands, "ask", "allow");
  return {
    ...always,
    [JOB_RULES]: JSON.stringify(actionsOn("bash", onJobs)),
    ...configured(setup, { ...rules, ...started }),
  };
}

/**
 * The top folder of what OpenCode counts as the project. Throws where OpenCode would run or read what it
 * mustn't, whatever its rules say.
 */
async function harmlessCheckout(setup: TurnSetup): Promise<string> {
  const { settings, services } = setup;
  const { home } = services.shell;
  const { full } = accessOf(settings);
  const seen = await checkoutSeenFrom(settings.cwd, home, setup.launch([]).env);
  const plugin = pluginIn(seen.folders, realPathIfMade(home));
  const name = relative(realPathIfMade(settings.cwd), plugin ?? "");
  if (plugin && isBroken(plugin))
    throw new Error(
      `Tamsel can't read ${name}, which may name a plugin, and OpenCode runs a project's plugins whatever it is told. Correct that file, or choose another agent.`,
    );
  if (plugin)
    throw new Error(
      `OpenCode runs a project's plugins whatever it is told, and ${name} brings one. So it works here only with full access and the project's own settings, which agents may use once you say so under Properties in the project's menu. Choose another agent, or take that file away.`,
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
  return seen.top;
}

/**
 * Rules by which OpenCode asks about or refuses whatever isn't known only to look. What the user's own rules
 * deny stays denied.
 */
function rulesAt(
  limit: Limit,
  { settings, services }: TurnSetup,
  { theirs, onLooks, top }: { theirs: readonly Rule[]; onLooks: readonly Rule[]; top: string },
): Fields {
  const { cwd, extraDirs = [], modePaths } = settings;
  const otherwise = ACTIONS[verdictOn(limit, "changes")];
  // In Planner these rules are left out: OpenCode would offer the agent each tool that has a rule of its own.
  const limited = otherwise === "deny" ? [] : replaced(theirs, "allow", otherwise);
  const rules: Record<string, unknown> = asSettings([["*", "*", otherwise], ...limited]);

  /**
   * Sets the rules for one tool that looks: OpenCode's own, then the user's, then those that always hold. In
   * Planner nobody is asked, so "ask" becomes "deny".
   */
  const look = (tool: string, own: readonly Rule[], more: readonly Rule[] = []) => {
    rules[`${tool} *`] = actionsOn(tool, replaced([...BY_ITSELF, ...own, ...more], "ask", otherwise));
  };
  for (const tool of lookingTools("opencode")) look(tool, onLooks);
  if (verdictOn(limit, "browses") === "run") for (const tool of browsingTools("opencode")) look(tool, theirs);
  const keys = keyPlaces(services.shell.home);
  look("read", onLooks, denied(keys.map((path) => relative(top, path))));
  // OpenCode works where a link leads to, and takes the project by the link's name for a folder elsewhere.
  const linked = realPathIfMade(cwd) === cwd ? [] : cwd;
  const given = [linked, ...extraDirs, modePaths?.stateDir ?? []].flat();
  look("external_directory", theirs, [
    ["*", join(services.dataDir, "*"), "ask"],
    ...given.map((folder): Rule => ["*", join(folder, "*"), "allow"]),
    ...denied(keys),
  ]);
  // A search names no folder in its request, and finds what lies hidden too.
  if ([cwd, ...given].some((folder) => keys.some((path) => holdsPath(folder, path))))
    look("grep", onLooks, [["*", "*", "ask"]]);
  return rules;
}

/**
 * Settings for full access under which nothing is asked. The app would say yes anyway, but a subagent's
 * requests never reach it.
 */
function askingNothing({ agent, mode }: Fields, config: Fields, projects: readonly Fields[]): Fields {
  const unasked = (rules: readonly Rule[]) => ({ permission: asSettings(replaced(rules, "ask", "allow")) });
  const each = (agents: string[]) =>
    Object.fromEntries(agents.map((name) => [name, unasked(rulesOnlyFor(name, config, projects))]));
  // OpenCode lays agents under `mode`, their older name, over the others, and there a key keeps its first
  // place. So these get their rules under `mode`.
  const older = Object.keys(fieldsOf(mode));
  const others = Object.keys({ build: {}, ...fieldsOf(agent) }).filter((name) => !older.includes(name));
  return {
    ...unasked([...ASKED_ABOUT, ...rulesFor("", config, projects)]),
    agent: each(others),
    mode: each(older),
  };
}

/** Where keys lie. If the home folder is reached through a link, each place is named by both paths. */
function keyPlaces(home: string): string[] {
  const places = KEY_PLACES.map((name) => join(home, name));
  return [...places, ...places.map(realPathIfMade)];
}

/** Rules that deny these files and folders, with all that lies in them. */
function denied(paths: readonly string[]): Rule[] {
  return paths.flatMap((path) => [path, join(path, "*")]).map((path) => ["*", path, "deny"]);
}

function replaced(rules: readonly Rule[], from: Action, to: Action): Rule[] {
  return rules.map(([tool, on, action]) => [tool, on, action === from ? to : action]);
}

/**
 * Rules for "build" and "plan", as which a chat runs, and for the agents that its commands name. If one of
 * the two were switched off, or only for others to call, an agent of the user's would take its place, with
 * its own rules.
 */
function forEveryAgent(limited: (agent: string) => Fields, { command, mode }: Fields, os: Os): Fields {
  const named = Object.values(fieldsOf(command)).map((each) => textOf(fieldsOf(each).agent));
  // The commands are in the same variable. An agent whose rules find no room has its work done by "build".
  let room = (os === "win32" ? 11 : 32) * 1024;
  const agents = [...new Set(["build", "plan", ...named.filter(Boolean)])].map((agent, at) => {
    const rules = limited(agent);
    room -= JSON.stringify(rules).length;
    const laid = at < 2 || room > 0 ? rules : { name: "build", permission: { "**": "deny" } };
    return [agent, { ...laid, disable: false, hidden: false, mode: "primary" }];
  });
  // OpenCode lays what is under `mode`, the older name for agents, over the rest. Then the rules go there.
  const name = Object.keys(fieldsOf(mode)).length > 0 ? "mode" : "agent";
  return { ...limited("build"), [name]: Object.fromEntries(agents) };
}

/**
 * The user's own OpenCode settings, merged into one. Undefined when OpenCode doesn't tell them. It hides the
 * value of any name with a word such as "secret", also in rules. Here a hidden value counts as "deny", since
 * rules on such files mostly deny.
 */
async function usersConfig(setup: TurnSetup): Promise<Fields | undefined> {
  const { stdout } = await askCli(setup, ["debug", "config"], NO_PROJECT_SETTINGS);
  const config = jsonAfterBanner(stdout.replaceAll('"***"', '"deny"'));
  const servers = Object.keys(fieldsOf(config?.mcp)).map((name) => [name, { enabled: false }]);
  serversOff.set(setup.services, Object.fromEntries(servers));
  return config && { ...config, permission: await inFull(setup, jsonAfterBanner(stdout)?.permission) };
}

/** The rules for all agents with their hidden values, which OpenCode tells only of a single agent. */
async function inFull(setup: TurnSetup, permission: unknown): Promise<unknown> {
  const told = JSON.stringify(permission) ?? "";
  if (!told.includes('"***"')) return permission;
  const { stdout } = await askCli(setup, ["debug", "agent", "build"], NO_PROJECT_SETTINGS);
  const rules = recordsOf(jsonAfterBanner(stdout)?.permission);
  return JSON.parse(told, (name, action) => {
    if (action !== "***") return action;
    const found = rules.filter((rule) => rule.permission === name || rule.pattern === name);
    return ["deny", "ask", "allow"].find((each) => found.some((rule) => rule.action === each)) ?? "deny";
  });
}

/** The project's instructions, which OpenCode leaves out with its settings. An agent has to follow them. */
function instructionsOf({ settings }: TurnSetup): string[] {
  const folders = upwardsInCheckout(settings.cwd);
  const found = INSTRUCTION_FILES.map((name) =>
    folders
      .map((folder) => join(folder, name))
      .filter((path) => existsSync(path) && isOfProject(path, settings)),
  );
  return found.find((files) => files.length > 0) ?? [];
}

/** The variable with the app's settings. It keeps what the user has put into it. */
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
