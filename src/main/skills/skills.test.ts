import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { join, relative } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import type { AgentCli, Skill } from "../../common/contract/records/clis.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { createTools } from "../tools/index.ts";
import { agentsFor, CODEX, given, untilStopped } from "../turns/agents.fixture.ts";
import { createCatalog } from "./catalog.ts";
import { createSkills } from "./index.ts";
import { guideLines } from "./instruction-files.ts";
import { buildCatalog } from "./merge.ts";
import { findSkills } from "./skill-folders.ts";
import { menuLines } from "./skill-menu.ts";
import { parseFrontMatter, shortDescription } from "./skill-text.ts";
import { runSkillsCommand } from "./skills-command.ts";

const skill = (description: string, more = "") => `---\ndescription: ${description}\n${more}---\nThe steps.`;

function write(folder: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) writeWhole(join(folder, path), text);
}

function someSkills(t: TestContext) {
  const home = scratchFolder(t);
  write(home, {
    ".claude/skills/review/SKILL.md": skill("Reads a change. Then more."),
    ".claude/skills/bare/SKILL.md": "No description.",
    ".claude/skills/Model/SKILL.md": skill("Hidden by the app's command."),
    ".claude/commands/ship.md": "Ship it.",
    ".claude/plugins/installed_plugins.json": JSON.stringify({
      plugins: { "design@market": [{ installPath: join(home, "plugin") }] },
    }),
    "plugin/skills/copy/SKILL.md": skill("Writes labels.", "name: tools:model\n"),
    ".codex/skills/review/SKILL.md": skill("Codex's own."),
    ".codex/skills/.system/setup/SKILL.md": skill("For Codex alone."),
    "shop/.agents/skills/lint/SKILL.md": skill("Lints a change."),
    "shop/.claude/skills/review/SKILL.md": skill("The project's."),
  });
  return { home, found: findSkills({ home, repoPath: join(home, "shop"), resourcesPath: home }) };
}

test("a description is one short sentence, without Claude's tags", () => {
  const folded = "\ufeff---\r\nname: 'a'\r\ndescription: >-\r\n  One\r\n  two\r\n---\r\nname: b";
  assert.deepEqual(Object.fromEntries(parseFrontMatter(folded)), { name: "a", description: "One two" });
  const cases = [
    ["(design) Write or review copy. Use it for labels.", "Write or review copy."],
    [".NET 8.0 helper (plugin:dotnet)", ".NET 8.0 helper"],
    ["x".repeat(250), `${"x".repeat(199)}…`],
  ];
  for (const [text, short] of cases) assert.equal(shortDescription(text!), short);
});

test("the folders give one row a name, and Claude's own list decides which of its skills exist", (t) => {
  const { home, found } = someSkills(t);
  const told = (rows: Skill[]) => rows.map(({ name, native }) => `${name}: ${native}`);
  assert.deepEqual(told(buildCatalog(found)), [
    "design:model: claude,grok",
    "lint: codex,grok",
    "review: claude,codex,grok",
    "setup: codex",
    "ship: claude,grok",
  ]);

  const listed = buildCatalog(
    found,
    ["review", "clear", "_inner", "simplify"].map((name) => ({ name, description: "" })),
  );
  assert.deepEqual(
    listed.map(({ name, paths }) => [name, paths.claude && relative(home, paths.claude)]),
    [
      ["lint", undefined],
      ["review", "shop/.claude/skills/review/SKILL.md"],
      ["setup", undefined],
      ["simplify", undefined],
    ],
  );
});

test("Claude is asked once in ten minutes, not in an unused project but at home, and a failure keeps its last list", async () => {
  const clock = turnedClock();
  const asked: string[] = [];
  const written = ["own"];
  const catalog = createCatalog({
    clock,
    readFolders: () => ({
      claude: written.map((name) => ({ name, description: "", path: `/${name}` })),
      codex: [],
      tamsel: [],
    }),
    mayAskClaude: (repoPath) => repoPath !== "/clone",
    askClaude: async (repoPath) =>
      asked.push(repoPath) <= 2 ? [{ name: "simplify", description: "" }] : null,
  });
  async function names(): Promise<string[][]> {
    const listed = () =>
      ["/shop", "/shop", "/clone"].map((repoPath) => catalog.list(repoPath).map(({ name }) => name));
    listed();
    await setImmediate();
    return listed().slice(1);
  }
  const lists = [["simplify"], ["own", "simplify"]];
  assert.deepEqual([await names(), asked], [lists, ["/shop", ""]]);
  await clock.turn(600_001);
  assert.deepEqual([await names(), asked], [lists, ["/shop", "", "/shop", ""]]);
  // One that is written later is there without asking Claude again.
  written.push("copied");
  await clock.turn(15_001);
  assert.deepEqual((await names())[0], ["copied", "simplify"]);
  assert.equal(asked.length, 4);
});

test("an agent is told the instruction files that it would not load", (t) => {
  const home = scratchFolder(t);
  mkdirSync(join(home, "work/shop/.git"), { recursive: true });
  write(home, {
    "AGENTS.md": "Never a project's.",
    "work/AGENTS.md": "Above the checkout.",
    "work/shop/AGENTS.md": "Same.",
    "work/shop/CLAUDE.md": "Same.",
    "work/shop/GEMINI.md": "",
    ".claude/CLAUDE.md": "Global.",
  });
  const named = (cli: AgentCli) =>
    guideLines({ cli, home, cwd: join(home, "work/shop/src"), env: {} }).map((line) =>
      line
        .match(/\/\S+\.md/g)!
        .map((file) => relative(home, file))
        .join(" = "),
    );
  const [claudes, agents] = ["work/shop/CLAUDE.md", "work/shop/AGENTS.md"];
  assert.deepEqual(named("codex"), [`${claudes} = ${agents}`, "work/AGENTS.md", ".claude/CLAUDE.md"]);
  assert.deepEqual(named("claude"), [`${agents} = ${claudes}`, "work/AGENTS.md"]);
  assert.deepEqual(named("grok"), [claudes, `${agents} = ${claudes}`, "work/AGENTS.md"]);
});

test("a menu groups a plugin, and gives up descriptions before it gives up skills", () => {
  const rows = (count: number, prefix: string): Skill[] =>
    Array.from({ length: count }, (_, at) => ({
      name: `${prefix}${at}`,
      description: "d".repeat(130),
      sources: ["tamsel"],
      paths: { tamsel: "/s/SKILL.md" },
      native: [],
    }));
  assert.match(
    menuLines(rows(3, "p:s"), "codex").slice(1).join("\n"),
    /^• Skill group p \(3 skills\): s0, s1, s2\. [^\n]*$/,
  );
  assert.equal(menuLines(rows(3, "p:s"), "claude")[3], `• Skill p:s2: ${"d".repeat(130)} File: /s/SKILL.md`);
  assert.equal(menuLines(rows(300, "s"), "kimi").at(-1), "• Skill s299");
  assert.match(menuLines(rows(2000, "s"), "kimi").at(-1)!, /^• 1069 more skills/);
});

test("tamsel-skills lists, searches and shows", (t) => {
  const { found } = someSkills(t);
  const cases: [string, boolean, RegExp][] = [
    ["LIST", false, /unknown command "LIST"/],
    [
      "list change",
      true,
      /^lint \(Codex\): .*\nreview \(Claude Code, Codex\): Reads a change\.\n2 of 5 skills\.$/,
    ],
    ["list Design:", true, /^design:model .*\n1 of 5/],
    [
      "show $MODEL",
      true,
      /^Skill design:model, from Claude Code\.\nFile: .*\nFolder: .*copy\. [\s\S]*The steps\.$/,
    ],
    ["show reveiw-lint", false, /^No skill is called reveiw-lint\. Close names: lint\. Run/],
  ];
  for (const [line, ok, text] of cases) {
    const printed = runSkillsCommand(line.split(" "), () => buildCatalog(found));
    assert.equal(printed.ok, ok, line);
    assert.match(printed.text, text);
  }
});

test("tamsel-skills finds the user's skills from a login that has moved the agent's home", async (t) => {
  const app = agentsFor(t);
  Object.assign(app.host.desktop, { app: { resourcesPath: app.folder, execPath: process.execPath } });
  write(app.host.home, { ".codex/skills/lint/SKILL.md": skill("Lints.") });
  const { command } = createSkills(app.host, app.rooms);
  app.turns.setParticipants([createTools(app.host, { commands: [command] }).participant]);
  await app.zp.chatSend({ ...(await app.newChat()), text: "Hi" });
  const env = { ...process.env, ...app.engine.last.options.env, HOME: join(app.folder, "login") };
  const script = join(import.meta.dirname, "tamsel-skills-cli.tool.ts");
  const printed = execFileSync(process.execPath, [script, "list"], { env, cwd: app.repoPath });
  assert.match(String(printed), /^lint \(Codex\): Lints\./);
});

test("a thread hears each menu line once, and a named skill reaches it by a turn of its own", async (t) => {
  const app = agentsFor(t);
  const { rooms, turns, host, engine, zp, repoPath } = app;
  Object.assign(host.desktop, { app: { resourcesPath: app.folder } });
  write(repoPath, {
    ".claude/skills/review/SKILL.md": skill("Reads."),
    ".agents/skills/lint/SKILL.md": skill("Lints."),
  });
  const { participants } = createSkills(host, {
    ...rooms,
    turns: { ...turns, mayAskClaude: () => false },
  });
  turns.setParticipants([...Object.values(participants), turns.participants.liveJoin]);
  const chat = await app.newChat({ coderChoiceId: CODEX });

  await zp.chatSend({ ...chat, text: "hello" });
  assert.match(
    engine.last.prompt,
    /^=== SKILLS FROM .*\n.*tamsel-skills show.*\n• Skill review: Reads\.\n\nhello$/,
  );
  engine.next.push(untilStopped);
  void zp.chatSend({ ...chat, text: "please /review it" });
  await until(() => engine.last.prompt.endsWith("/review it"));
  assert.match(
    engine.last.prompt,
    /^The user picked a skill.*\n- \/review \(a Claude Code skill\): read \S+SKILL\.md /,
  );
  assert.deepEqual(await zp.chatJoin({ ...chat, id: "q", text: "/lint too" }), {
    ok: false,
    reason: "skill",
  });

  const planner = await app.newChat({ coderChoiceId: "opencode:a/b", mode: "planner" });
  await zp.chatSend({ ...planner, text: "/lint" });
  const folders = [".agents", ".claude"].map((name) => join(repoPath, name, "skills"));
  assert.deepEqual(engine.last.options.extraDirs, folders);

  // Below full access Codex trusts no project, and has none of its skills.
  const asking = await app.newChat({ coderChoiceId: CODEX, approvalLevel: "ask" });
  await zp.chatSend({ ...asking, text: "hello" });
  assert.match(engine.last.prompt, /Skill lint: Lints\./);
});

test("a skill and a command are called by a name in any script", async (t) => {
  const app = agentsFor(t);
  write(app.repoPath, {
    ".claude/skills/审查/SKILL.md": skill("Reads."),
    ".claude/commands/отправь.md": "Push it.",
  });
  Object.assign(app.host.desktop, { app: { resourcesPath: app.folder } });
  app.turns.setParticipants(Object.values(createSkills(app.host, app.rooms).participants));
  const chat = await app.newChat({ coderChoiceId: CODEX });
  await app.zp.chatSend({ ...chat, text: "/审查 а потом /отправь" });
  assert.match(app.engine.last.prompt, /- \/审查 \(.*\n- \/отправь \(/);
});

test("on an added login, Claude is handed the user's own skills, which it doesn't see there", async (t) => {
  const app = agentsFor(t);
  const { rooms, turns, host, engine, zp } = app;
  Object.assign(host.desktop, { app: { resourcesPath: app.folder } });
  write(host.home, { ".claude/skills/deploy/SKILL.md": skill("Deploys.") });
  const { participants } = createSkills(host, {
    ...rooms,
    turns: { ...turns, mayAskClaude: () => false },
  });
  turns.setParticipants([...Object.values(participants), ...Object.values(turns.participants)]);
  const { profile } = given(await zp.profileAdd({ cli: "claude", label: "Work" }));
  const promptOn = async (accountId: string) => {
    const chat = await app.newChat({ accountId });
    await zp.chatSend({ ...chat, text: "/deploy" });
    return engine.last.prompt;
  };

  assert.match(await promptOn("default"), /run it now with your Skill tool \(skill "deploy"\)/);
  assert.match(
    await promptOn(profile.id),
    /Skill deploy: Deploys.*\/deploy \(.*\): read \S+deploy\/SKILL\.md /s,
  );
});
