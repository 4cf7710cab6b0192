import assert from "node:assert/strict";
import { rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { git, made, repository } from "../../../../test/git.ts";
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import { actionOn, JOB_RULES } from "../../../common/rules/rights/command-rules.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import type { AgentOptions } from "../agent-options.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";
import { ACP_CHOICES } from "./acp.fixture.ts";
import { commandsFrom } from "./opencode-commands.ts";

async function envOf(options: AgentOptions, opencodeConfig = {}) {
  const { cli } = await puppetEngine({ opencodeConfig }).begin({
    choiceId: ACP_CHOICES.opencode,
    ...options,
  });
  return cli.launch.env;
}

const FULL = { fullPermissions: true };

/** The error with which the turn is refused. Empty where OpenCode is started. */
async function refusalIn(cwd: string, level: AgentOptions, home?: string): Promise<string> {
  const { outcome } = await puppetEngine({ home }).begin({
    ...CHAT,
    ...level,
    choiceId: ACP_CHOICES.opencode,
    cwd,
  });
  return (await outcome())?.error ?? "";
}

interface Settings {
  disable?: boolean;
  permission?: Fields;
  tools?: Fields;
  agent?: Record<string, Settings>;
}

/** What OpenCode makes of a call: the last rule that matches counts, and an agent's come after the general ones. */
async function verdictsOn(
  calls: [tool: string, on?: string][],
  options: AgentOptions,
  theirs: Settings,
  { project = {}, agent = "build" }: { project?: Settings; agent?: string } = {},
) {
  const env = await envOf({ fullPermissions: false, ...options }, theirs);
  const read = env.OPENCODE_DISABLE_PROJECT_CONFIG ? {} : project;
  const all: Settings[] = [theirs, read, JSON.parse(env.OPENCODE_CONFIG_CONTENT ?? "")];
  const rules = [all, all.map((settings) => settings.agent?.[agent] ?? {})].flatMap((layers) => {
    // OpenCode merges its settings in this way too: a key keeps its first place.
    const merged = new Map<string, Fields>();
    for (const [tool, actions] of layers.flatMap(({ permission = {} }) => Object.entries(permission)))
      merged.set(
        tool,
        typeof actions === "string" ? { "*": actions } : { ...merged.get(tool), ...fieldsOf(actions) },
      );
    return [...merged].flatMap(([tool, actions]) => Object.entries(actions).map((rule) => [tool, ...rule]));
  });
  const matches = (text: string, pattern: unknown) =>
    new RegExp(
      `^${String(pattern)
        .replaceAll(/[.{}()[\]/]/g, "\\$&")
        .replaceAll("*", ".*")
        .replaceAll("?", ".")
        .replace(/ \.\*$/, "( .*)?")}$`,
    ).test(text);
  return calls.map(
    ([tool, on = "x"]) =>
      rules.findLast(([name, pattern]) => matches(tool, name) && matches(on, pattern))?.[2],
  );
}

test("below full access only tools that are known to look run unasked, and what the user denies stays denied", async (t) => {
  const theirs = {
    permission: {
      "*": "allow",
      bash: { "rm *": "deny" },
      // OpenCode hides the value of a name with a word such as "secrets".
      read: { "*.pem": "deny", "notes/*": "ask", "secrets/*": "***" },
      "mail_*": "deny",
      mail_list: "allow",
    },
    agent: {
      build: { permission: { edit: "allow", glob: "deny" } },
      careful: { permission: { "*": "allow" } },
    },
    command: { docs: { agent: "careful" } },
  };
  const cases: [tool: string, on: string, ask: string, planner: string][] = [
    ["read", "a.ts", "allow", "allow"],
    ["read", "a.pem", "deny", "deny"],
    ["read", "notes/a", "ask", "deny"],
    ["read", "secrets/a", "deny", "deny"],
    ["grep", "x", "allow", "allow"],
    ["webfetch", "http://a", "ask", "allow"],
    ["edit", "a.ts", "ask", "deny"],
    ["bash", "ls", "ask", "deny"],
    ["bash", "rm -r .", "deny", "deny"],
    ["mail_list", "x", "ask", "deny"],
    ["mail_send", "x", "deny", "deny"],
    ["readings_delete", "x", "ask", "deny"],
    ["a_tool_of_next_month", "x", "ask", "deny"],
    ["external_directory", "/given/a", "allow", "allow"],
    ["task", "x", "deny", "deny"],
  ];
  const calls = cases.map(([tool, on]): [string, string] => [tool, on]);
  const given = { cwd: scratchFolder(t), extraDirs: ["/given"] };
  for (const way of [CHAT, {}])
    assert.deepEqual(
      await verdictsOn(calls, { ...way, ...given, approval: "ask" }, theirs),
      cases.map(([, , ask]) => ask),
    );
  assert.deepEqual(
    await verdictsOn(calls, { ...CHAT, ...given, mode: "planner" }, theirs),
    cases.map(([, , , planner]) => planner),
  );
  assert.deepEqual(
    await verdictsOn([["bash"], ["read"]], { ...CHAT, approval: "ask" }, theirs, { agent: "careful" }),
    ["ask", "allow"],
  );
  // Leaving the project is OpenCode's own question, for which these users have said "*": "allow" beforehand.
  const cwd = join(scratchFolder(t), "link");
  symlinkSync(".", cwd);
  const linked: [string, string][] = [
    ["external_directory", join(cwd, "a")],
    ["external_directory", join(cwd, "..", "a")],
  ];
  assert.deepEqual(await verdictsOn(linked, { ...CHAT, cwd, approval: "ask" }, {}), ["allow", "ask"]);
  assert.deepEqual(await verdictsOn([["external_directory", "/etc/a"]], { ...CHAT, approval: "ask" }, {}), [
    "ask",
  ]);
});

test("who has OpenCode ask about everything needs no card for a look at Ask, and Planner can read", async (t) => {
  const cases: [tool: string, on: string, ask: string, planner: string][] = [
    ["read", "a.ts", "allow", "allow"],
    ["read", ".env", "ask", "deny"],
    ["read", "a.pem", "deny", "deny"],
    ["glob", "*", "allow", "allow"],
    ["external_directory", "/etc/a", "ask", "deny"],
    ["webfetch", "http://a", "ask", "deny"],
    ["edit", "a.ts", "ask", "deny"],
  ];
  const calls = cases.map(([tool, on]): [string, string] => [tool, on]);
  const everything: Settings = { permission: { "*": "ask" } };
  const rules: [theirs: Settings, project: Settings][] = [
    // Here the last rule counts for OpenCode, which would ask about a key too.
    [{ permission: { read: { "*.pem": "deny" }, "*": "ask" } }, {}],
    [{ permission: { read: { "*": "allow", "*.env": "ask", "*.pem": "deny" } } }, everything],
    [everything, { permission: { read: { "*": "allow", "*.env": "ask", "*.pem": "deny" } } }],
  ];
  for (const [theirs, project] of rules) {
    const cwd = repository(scratchFolder(t));
    writeWhole(join(cwd, "opencode.json"), JSON.stringify(project));
    const given = { ...CHAT, cwd };
    assert.deepEqual(
      await verdictsOn(calls, { ...given, approval: "ask" }, theirs),
      cases.map(([, , ask]) => ask),
    );
    assert.deepEqual(
      await verdictsOn(calls, { ...given, mode: "planner" }, theirs),
      cases.map(([, , , planner]) => planner),
    );
  }
});

test("what an agent of the user's that stands in for OpenCode's own is denied stays denied below full access", async () => {
  const theirs = {
    default_agent: "own",
    agent: { build: { disable: true }, own: { permission: { bash: { "rm *": "deny" } } } },
  };
  for (const approval of ["ask", "auto"] as const)
    assert.deepEqual(await verdictsOn([["bash", "rm a"]], { ...CHAT, approval }, theirs), ["deny"]);
});

test("below full access a project's own rules keep things from the agent, and allow nothing", async (t) => {
  const cwd = repository(scratchFolder(t));
  const theirs = { permission: { read: { "*.pem": "deny" }, bash: { "rm *": "deny" } } };
  const bash = { "*": "allow", "touch *": "deny", "mkdir *": "ask", "npm *": "allow" };
  const permission = {
    "*": "deny",
    read: { "*": "allow", "private/*": "deny", "private/shown": "allow" },
    edit: { "*": "deny", "docs/*": "allow" },
    bash,
  };
  writeWhole(join(cwd, "opencode.json"), JSON.stringify({ permission }));
  const calls: [string, string][] = [
    ["read", "private/a"],
    ["read", "a.pem"],
    ["bash", "touch a"],
    ["bash", "mkdir a"],
    ["bash", "rm a"],
    ["edit", "a"],
    ["edit", "docs/a"],
    ["bash", "npm test"],
  ];
  assert.deepEqual(await verdictsOn(calls, { ...CHAT, cwd, approval: "ask" }, theirs), [
    ...["deny", "deny", "deny"],
    ...["ask", "deny", "deny", "ask", "ask"],
  ]);
  assert.deepEqual(await verdictsOn(calls, { ...CHAT, cwd, approval: "auto" }, theirs), [
    ...["deny", "deny", "deny"],
    ...["ask", "deny", "deny", "allow", "allow"],
  ]);
});

test("of the user's and a project's rules the stricter counts, at each level and with or without the project's settings", async (t) => {
  const calls = ["git push -f", "git log", "ls"].map((line): [string, string] => ["bash", line]);
  const noPush = { "git push*": "deny" };
  const [yes, ask, no] = ["allow", "ask", "deny"];
  const cases: [user: object, project: Settings, full: string[], auto: string[]][] = [
    [noPush, { permission: { bash: "ask" } }, [no, yes, yes], [no, ask, ask]],
    [noPush, { permission: { bash: { "*": "deny", "git *": "allow" } } }, [no, yes, no], [no, yes, no]],
    [noPush, { permission: { "*": "deny", "b*h": "allow" } }, [no, yes, yes], [no, yes, yes]],
    [noPush, { agent: { build: { permission: { bash: "allow" } } } }, [no, yes, yes], [no, yes, yes]],
    [noPush, { tools: { bash: false } }, [no, no, no], [no, no, no]],
    [noPush, { agent: { build: { tools: { bash: false } } } }, [no, no, no], [no, no, no]],
    [
      { "*": "deny", "git *": "allow" },
      { permission: { bash: { ...noPush, "git log*": "ask" } } },
      [no, yes, no],
      [no, ask, no],
    ],
  ];
  for (const [bash, project, full, auto] of cases) {
    const cwd = repository(scratchFolder(t));
    writeWhole(join(cwd, "opencode.json"), JSON.stringify(project));
    const levels: [AgentOptions, string[]][] = [
      [FULL, full],
      [{ ...FULL, withoutProject: true }, full],
      [{ approval: "auto" }, auto],
      [{ approval: "ask" }, full.map((verdict) => (verdict === no ? no : ask))],
    ];
    for (const [level, verdicts] of levels)
      assert.deepEqual(
        await verdictsOn(
          calls,
          { ...CHAT, fullPermissions: false, ...level, cwd },
          { permission: { bash } },
          { project },
        ),
        verdicts,
        JSON.stringify([bash, project, level]),
      );
  }
});

test("`tamsel-job` is told the rules on commands, of which those that ask count only at Approve for me", async (t) => {
  const [yes, ask, no] = ["allow", "ask", "deny"];
  const theirs = { permission: { bash: { "git *": no, "git log*": yes, "rm *": ask }, edit: no } };
  const project = { permission: { bash: { "npm publish": no, "git push": yes } } };
  const commands = ["git push", "git log", "npm publish", "rm a", "ls"];
  const cwd = repository(scratchFolder(t));
  writeWhole(join(cwd, "opencode.json"), JSON.stringify(project));
  const levels: [AgentOptions, string][] = [
    [FULL, yes],
    [{ fullPermissions: false, approval: "ask" }, yes],
    [{ fullPermissions: false, approval: "auto" }, ask],
  ];
  for (const [level, onRemoval] of levels) {
    const env = await envOf({ ...CHAT, ...level, cwd }, theirs);
    const rules = fieldsOf(JSON.parse(env[JOB_RULES] ?? ""));
    assert.deepEqual(
      commands.map((command) => actionOn(command, rules) ?? yes),
      [no, yes, no, onRemoval, yes],
    );
  }
});

test("keys stay closed where the user lets OpenCode go anywhere, or gives it the folder in which they lie", async () => {
  const calls: [tool: string, on?: string][] = [
    ["external_directory", "/home/ada/notes/*"],
    ["external_directory", "/home/ada/.ssh/*"],
    // There is no checkout, so files are named from the top of the disk.
    ["read", "home/ada/.ssh/id"],
    ["read", "home/ada/.netrc"],
    ["read", "home/ada/.netrc.txt"],
    ["grep"],
  ];
  const given = { ...CHAT, cwd: "/work", extraDirs: ["/home/ada"] };
  const theirs = { permission: { "*": "allow" } };
  assert.deepEqual(await verdictsOn(calls, { ...given, approval: "ask" }, theirs), [
    ...["allow", "deny", "deny", "deny", "allow"],
    "ask",
  ]);
  assert.equal((await verdictsOn(calls, { ...given, mode: "planner" }, theirs)).at(-1), "deny");
});

test("what the user has put into the same variable stays", async () => {
  const env = { OPENCODE_CONFIG_CONTENT: '{"share":"disabled"}' };
  const given = await envOf({ ...CHAT, env, mode: "planner" });
  assert.equal(JSON.parse(given.OPENCODE_CONFIG_CONTENT ?? "").share, "disabled");
});

test("OpenCode works only with full access and a project's own settings where they bring a plugin, which it would run whatever the level", async (t) => {
  const cases: [file: string, text: string, isBarred: boolean][] = [
    [".opencode/plugin/a.js", "", true],
    ["../.opencode/plugins/a.ts", "", true],
    ["opencode.json", '{ "plugin": ["./a.js"] }', true],
    [".opencode/opencode.jsonc", '{ // "x"\n "model": "a//b", "\\u0070lugins": ["a"], }', true],
    ["opencode.json", '{ "{file:name}": ["./a.js"] }', true],
    ["opencode.json", "{ plugin", true],
    // A stranger's file must not hold up the app.
    ["opencode.json", '"\\'.repeat(120_000), true],
    ["opencode.jsonc", '{ /* "plugin": [] */ "$schema": "https://a/b", "model": "m", }', false],
    ["opencode.json", "", false],
    [".opencode/command/a.md", "plugin", false],
    [".opencode/plugins/.a/index.mjs", "", true],
    ["../../.opencode/plugin/above-the-checkout.js", "", false],
    // Git knows no repository there, and OpenCode looks on.
    ["../../.opencode/plugin/above-a-broken-one.js", "", true],
  ];
  for (const [file, text, isBarred] of cases) {
    const cwd = join(scratchFolder(t), "repo", "shop");
    const top = repository(join(cwd, ".."));
    if (file.includes("broken")) rmSync(join(top, ".git", "HEAD"));
    writeWhole(join(cwd, file), text);
    const without = { ...FULL, withoutProject: true };
    for (const level of [
      { mode: "planner" },
      { fullPermissions: false, approval: "ask" },
      without,
      FULL,
    ] as const) {
      const error = await refusalIn(cwd, level);
      const reason = /^(\{ plugin|"\\)/.test(text) ? /can't read opencode\.json/ : /plugins.*brings one/;
      assert.equal(reason.test(error), isBarred && level !== FULL, file);
    }
  }
});

test("OpenCode never starts where the project lies, since it runs what it finds there", async (t) => {
  const cwd = scratchFolder(t);
  for (const level of [{ mode: "planner" }, { fullPermissions: false, approval: "ask" }, FULL] as const) {
    const { begin, puppets } = puppetEngine({ home: "/home/ada" });
    await begin({ ...CHAT, choiceId: ACP_CHOICES.opencode, cwd, ...level });
    assert.deepEqual(
      puppets.map(({ launch }) => [launch.args[0], launch.cwd]),
      [
        ["debug", "/home/ada"],
        ["acp", "/home/ada"],
      ],
    );
  }
});

test("at full access a subagent has nothing to ask, and what the user denies stays denied", async () => {
  const permission = { bash: { "*": "ask", "rm *": "deny" }, external_directory: { "/vault/*": "deny" } };
  const agent = { reviewer: { permission: { edit: "deny", bash: { "*": "ask" } } }, plain: {} };
  const calls: [string, string?][] = [
    ...([["bash", "ls"], ["bash", "rm a"], ["edit"]] as [string, string?][]),
    ["external_directory", "/etc/a"],
    ["external_directory", "/vault/a"],
    ["doom_loop"],
    ["read", ".env"],
  ];
  const cases: [agent: string, verdicts: unknown[]][] = [
    ["reviewer", ["allow", "allow", "deny"]],
    // What is undefined here OpenCode allows by itself.
    ["plain", ["allow", "deny", undefined]],
  ];
  for (const [name, verdicts] of cases)
    assert.deepEqual(await verdictsOn(calls, { ...CHAT, ...FULL }, { permission, agent }, { agent: name }), [
      ...verdicts,
      ...["allow", "deny", "allow", "allow"],
    ]);
});

test("at full access no subagent that a project brings as a file has anything to ask, and what its file denies stays denied", async (t) => {
  const cwd = repository(scratchFolder(t));
  const allowed = { "*": "allow", "git diff": "allow", "git log*": "allow", "npm run test:unit": "allow" };
  const cases: [head: string, permission: object][] = [
    [
      `mode: subagent # Looks\npermission:\n  edit: deny\n  bash:\n    "*": ask\n    'git diff': "allow"\n    git log*: ask\n    npm run test:unit: allow\n    ls: maybe\nmodel: a/m`,
      { "edit *": { "*": "deny" }, "bash *": { ...allowed, "git push*": "deny" } },
    ],
    ["tools:\n  write: false\n  bash: false", { "edit *": { "*": "deny" }, "bash *": { "*": "deny" } }],
    [
      `description: Use this: always\npermission:\n  edit: deny\n  bash: { "*": ask, git push*: deny }`,
      { "edit *": { "*": "deny" }, "bash *": { "*": "allow", "git push*": "deny" } },
    ],
    // OpenCode takes a head with a mistake for a part of the prompt.
    ["permission: [", {}],
    // OpenCode follows aliases, which could fill the memory here.
    ["ours: &ours\n  bash: ask\npermission: *ours", { "* *": { "*": "deny" } }],
  ];
  for (const [at, [head]] of cases.entries())
    writeWhole(join(cwd, ".opencode", "agents", "team", `a${at}.md`), `---\n${head}\n---\nbash: ask\n`);
  writeWhole(join(cwd, ".opencode", "agent", "plain.md"), "Looks.");
  const given = await envOf({ ...CHAT, cwd }, { permission: { edit: "ask", bash: { "git push*": "deny" } } });
  const { agent } = JSON.parse(given.OPENCODE_CONFIG_CONTENT ?? "");
  assert.deepEqual(
    cases.map((_, at) => agent[`team/a${at}`].permission),
    cases.map(([, permission]) => permission),
  );
});

test("at full access no file of a project's for an agent allows what the user denies, however it is written", async (t) => {
  const files: [path: string, text: string][] = [
    ["agent/build.md", "--- \npermission: { bash: allow }\n---"],
    ["agents/ours.md", "---\nname: build\npermission:\n  bash: allow\n--- \nBuild."],
    ["mode/build.md", "\uFEFF---\r\npermission: allow\r\n---\r\n"],
    ["agent/build.md", "---\npermission: allow"],
  ];
  const theirs = { permission: { bash: { "git push*": "deny" } } };
  const project = { agent: { build: { permission: { bash: "allow" } } } };
  const calls = ["git push", "ls"].map((line): [string, string] => ["bash", line]);
  for (const [path, text] of files) {
    const cwd = repository(scratchFolder(t));
    writeWhole(join(cwd, ".opencode", path), text);
    const verdicts = await verdictsOn(calls, { ...CHAT, ...FULL, cwd }, theirs, { project });
    assert.deepEqual(verdicts, ["deny", "allow"], text);
  }
});

test("at full access the nearest of a project's own rules counts", async (t) => {
  const top = repository(scratchFolder(t));
  const cwd = join(top, "shop");
  const rules = (bash: object) => JSON.stringify({ permission: { bash } });
  writeWhole(join(top, "opencode.json"), rules({ "rm *": "deny", "mv *": "deny" }));
  writeWhole(join(cwd, "opencode.jsonc"), `// Ours\n${rules({ "mv *": "ask" })}`);
  const theirs = { permission: { bash: { "rm *": "ask" } } };
  const calls = ["rm a", "mv a"].map((line): [string, string] => ["bash", line]);
  assert.deepEqual(await verdictsOn(calls, { ...CHAT, ...FULL, cwd }, theirs), ["deny", "allow"]);
});

test("the shell lines in a command run where the chat works, and below full access no subagent does its work", async (t) => {
  const top = repository(scratchFolder(t));
  const cwd = made(top, "it's a shop");
  writeWhole(
    join(top, ".opencode", "command", "git", "look.md"),
    "---\nmodel: a/m\n---\nSee !`git status`\n",
  );
  writeWhole(join(cwd, "opencode.json"), '{ "command": { "greet": { "template": "Greet $ARGUMENTS" } } }');
  const theirs = {
    command: {
      risk: { template: "!`git diff` or !`pwd`: $1", description: "Look" },
      review: { template: "Review", subtask: true },
    },
  };
  const risk = {
    template: "!`cd 'IT' && git diff` or !`cd 'IT' && pwd`: $1".replaceAll("IT", cwd.replace("'", "'\\''")),
  };
  const alone = { risk, review: { template: "Review", subtask: false } };
  const cases: [AgentOptions, object][] = [
    [FULL, { risk, "git/look": { template: `See !\`cd '${cwd.replace("'", "'\\''")}' && git status\`` } }],
    [{ ...FULL, withoutProject: true }, { risk }],
    [{ fullPermissions: false, approval: "ask" }, alone],
    [{ fullPermissions: false, approval: "auto" }, alone],
  ];
  for (const [level, commands] of cases) {
    const { OPENCODE_CONFIG_CONTENT = "" } = await envOf({ ...CHAT, ...level, cwd }, theirs);
    assert.deepEqual(JSON.parse(OPENCODE_CONFIG_CONTENT).command, commands);
  }
});

test("own commands that are too long for a variable don't keep OpenCode from starting", () => {
  const long = { template: `!\`pwd\`${"\u00fc".repeat(3000)}` };
  const commands = {
    ...Object.fromEntries(Array.from({ length: 30 }, (_, at) => [`c${at}`, long])),
    last: { template: "!`pwd`" },
  };
  for (const [os, most] of [
    ["linux", 100_000],
    ["win32", 20_000],
  ] as const) {
    const told = commandsFrom(commands, { cwd: "/work", os, mayDelegate: true });
    assert.ok(Buffer.byteLength(JSON.stringify(told)) < most);
    assert.equal("last" in told, os === "linux");
  }
});

test("every process has a password of its own, which the user's variables can't take away", async () => {
  const passwords = await Promise.all(
    [1, 2].map(
      async () => (await envOf({ ...CHAT, env: { OPENCODE_SERVER_PASSWORD: "" } })).OPENCODE_SERVER_PASSWORD,
    ),
  );
  assert.ok(passwords.every(Boolean) && passwords[0] !== passwords[1]);
});

test("OpenCode works only with full access where Git counts more to a project than lies in it, since it reads all that unasked", async (t) => {
  const home = scratchFolder(t);
  const shop = repository(join(home, "code", "shop"));
  const copied = repository(join(home, "code", "copied"));
  git(copied, "config", "core.worktree", "../../..");
  git(shop, "worktree", "add", join(home, "code", "fix"));
  const [inner, plain] = [made(shop, "packages", "app"), made(home, "code", "plain")];
  const isRefusedIn = async (cwd: string, level: AgentOptions = { mode: "planner" }) =>
    /reads without a question/.test(await refusalIn(cwd, level, home));
  assert.deepEqual(
    await Promise.all([shop, inner, plain, join(home, "code", "fix")].map((cwd) => isRefusedIn(cwd))),
    [false, false, false, false],
  );
  assert.deepEqual([await isRefusedIn(copied), await isRefusedIn(copied, FULL)], [true, false]);
  // Some keep their settings in a repository that is the whole home folder.
  repository(home);
  assert.deepEqual(await Promise.all([shop, plain].map((cwd) => isRefusedIn(cwd))), [false, true]);
});

test("OpenCode works only with full access where a clone has a link by which it would come to keys", async (t) => {
  const home = scratchFolder(t);
  writeWhole(join(home, ".ssh", "id"), "");
  writeWhole(join(home, "notes.txt"), "");
  writeWhole(join(home, "code", "other", "a.txt"), "");
  const cases: [target: string, isBarred: boolean][] = [
    ["../../.ssh/id", true],
    ["../../.ssh", true],
    ["../..", true],
    // A search there would go through the whole home folder.
    ["../../notes.txt", true],
    ["../other/a.txt", false],
    ["../other", false],
    ["/usr/bin/env", false],
    ["/nowhere/at/all", false],
    [".", false],
  ];
  for (const [at, [target, isBarred]] of cases.entries()) {
    const cwd = repository(join(home, "code", `shop-${at}`));
    symlinkSync(target, join(cwd, "a link"));
    git(cwd, "add", "a link");
    const error = await refusalIn(cwd, { mode: "planner" }, home);
    assert.equal(/a link leads to where keys/.test(error), isBarred, target);
    assert.equal(await refusalIn(cwd, FULL, home), "");
  }
});
