import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { parse } from "smol-toml";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { AgentOptions } from "../agent-options.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";
import { agreeUntil, sentAs } from "../rpc.fixture.ts";
import { lastingSandbox } from "./codex-access.ts";

/** Where a profile lets Codex write. */
const ROOTS = ":workspace_roots";

async function sandboxFor(options: AgentOptions) {
  const { engine, begin } = puppetEngine({ installed: ["claude"] });
  const { cli } = await begin({
    ...CHAT,
    choiceId: "codex:m",
    fullPermissions: false,
    approval: "ask",
    ...options,
  });
  const [profile = ""] = cli.launch.args.filter((word) => word.startsWith("permissions="));
  return { engine, cli, profile: { ...fieldsOf(fieldsOf(parse(profile).permissions).tamsel) } };
}

test("Codex writes nothing by which others know what to run, and no folder that holds it can be moved away", async (t) => {
  const cwd = scratchFolder(t);
  const folders = [".vscode", "shop/.git", "shop/.husky", "packages/app/.git", ".worktrees/fix/.claude"];
  // The last one was left by an app that was killed.
  for (const folder of [...folders, "shop/.claude"]) mkdirSync(join(cwd, folder), { recursive: true });
  const projectsInside = ["shop", ".worktrees/fix"].map((name) => join(cwd, name));
  // Git looks for hooks in the second one, which isn't there yet.
  const steeringInside = async (folder: string) => [join(folder, "packages/app/.git"), join(folder, "hooks")];
  const { engine, cli, profile } = await sandboxFor({ cwd, projectsInside, steeringInside });
  const rights = Object.entries(fieldsOf(profile.filesystem)).flatMap(([path, right]) =>
    path.startsWith(cwd) ? [[path.slice(cwd.length + 1), right]] : [],
  );
  assert.deepEqual(Object.fromEntries(rights), {
    ".vscode": "read",
    ".worktrees": "read",
    ".claude": "read",
    shop: "write",
    "shop/.git": "read",
    "shop/.husky": "read",
    "shop/.claude": "read",
    "shop/.worktrees": "read",
    packages: "write",
    "packages/app": "write",
    "packages/app/.git": "read",
    hooks: "read",
  });
  // Where a sandbox keeps a missing folder away, other programs would see an empty file.
  assert.ok(existsSync(join(cwd, ".claude")));
  const closed = engine.closeAll();
  cli.close(0);
  await closed;
  assert.deepEqual(
    [".claude", "shop/.claude", ".vscode"].map((name) => existsSync(join(cwd, name))),
    [false, false, true],
  );
});

test("where a file of mise's lies, Codex makes no further one, which would run without a question", async (t) => {
  const cwd = scratchFolder(t);
  for (const name of ["api/.config/mise", "web", "linked"])
    mkdirSync(join(cwd, "packages", name), { recursive: true });
  const found: string[] = [];
  const held = async (folder: string) => {
    const { profile } = await sandboxFor({ cwd, steeringInside: async () => found });
    const rights = fieldsOf(profile.filesystem);
    return ["mise.toml", "mise.local.toml", ".config", ".tool-versions"].map(
      (name) => rights[join(cwd, folder, name)],
    );
  };
  const lies = (name: string) => found.push(join(cwd, name));
  assert.deepEqual(await held(""), Array(4).fill(undefined));
  writeFileSync(join(cwd, "mise.toml"), "");
  assert.deepEqual(await held(""), Array(4).fill("read"));
  assert.ok(!existsSync(join(cwd, ".tool-versions")));

  lies("packages/api/.config/mise");
  // mise obeys this one without having been trusted there.
  lies("packages/web/.tool-versions");
  symlinkSync("../../mise.toml", join(cwd, "packages/linked/mise.toml"));
  lies("packages/linked/mise.toml");
  assert.deepEqual(await held("packages/api"), ["read", "read", "write", "read"]);
  assert.deepEqual(await held("packages/web"), [undefined, undefined, undefined, "read"]);
  assert.deepEqual(await held("packages/linked"), [undefined, "read", "read", "read"]);
});

test("where very many files steer, Codex can only read the folder with the most of them", async (t) => {
  const cwd = scratchFolder(t);
  const settingsIn = (folder: string, count: number) =>
    Array.from({ length: count }, (_, at) => join(cwd, folder, `${at}`, ".npmrc"));
  const rightsWith = async (...found: string[]) => {
    const { profile } = await sandboxFor({ cwd, steeringInside: async () => found });
    return fieldsOf(profile.filesystem);
  };
  const many = await rightsWith(...settingsIn("packages", 1200), ...settingsIn("apps", 3));
  assert.deepEqual(
    ["packages", "packages/7/.npmrc", "apps", "apps/1/.npmrc"].map((name) => many[join(cwd, name)]),
    ["read", undefined, "write", "read"],
  );
  const everywhere = Array.from({ length: 200 }, (_, at) => join(cwd, `hooks-${at}`));
  assert.equal((await rightsWith(...everywhere))[ROOTS], undefined);
});

test("Codex is told of files that only its sandbox makes it see", async (t) => {
  const { begin } = puppetEngine({ installed: ["opencode"] });
  const cwd = scratchFolder(t);
  const { cli } = await begin({ ...CHAT, choiceId: "codex:m", fullPermissions: false, approval: "ask", cwd });
  await agreeUntil(cli);
  assert.match(
    JSON.stringify(sentAs(cli, "turn/start")),
    /look like empty ones: \S+opencode\.json, \S+opencode\.jsonc\./,
  );
});

test("Codex chats share a temporary folder with those in the same project alone, for as long as that is there", async (t) => {
  const { begin } = puppetEngine();
  const [shop, other] = [scratchFolder(t), scratchFolder(t)];
  const folderFor = async (warmKey: string, cwd: string) => {
    const ask = { fullPermissions: false, approval: "ask", warmKey, cwd } as const;
    return (await begin({ ...CHAT, choiceId: "codex:m", ...ask })).cli.launch.env.TMPDIR!;
  };
  const first = await folderFor("one", shop);
  assert.equal(await folderFor("two", shop), first);
  rmSync(shop, { recursive: true });
  const second = await folderFor("three", other);
  assert.notEqual(second, first);
  await until(() => !existsSync(first));
  assert.ok(existsSync(second));
});

test("where not all that steers can be kept from it, Codex has to ask before it writes anything", async (t) => {
  // A link in the place of such a folder could be replaced.
  const cwd = scratchFolder(t);
  mkdirSync(join(cwd, "dotfiles"));
  symlinkSync("dotfiles", join(cwd, ".vscode"));
  const other = scratchFolder(t);
  symlinkSync("settings.toml", join(other, "mise.local.toml"));
  const options = [
    { cwd },
    { cwd: other },
    { cwd: "/home" },
    { cwd: "/home/ada/.config" },
    { cwd: join(cwd, "dotfiles"), steeringInside: async () => null },
  ];
  for (const place of options)
    assert.equal(fieldsOf((await sandboxFor(place)).profile.filesystem)[ROOTS], undefined);
  assert.ok(fieldsOf((await sandboxFor({ cwd: scratchFolder(t) })).profile.filesystem)[ROOTS]);
});

test("a new file in the home folder starts no Codex anew, and a new folder does, which it could not see", (t) => {
  const home = scratchFolder(t);
  const lasting = () => {
    const rights = readdirSync(home).map((name) => [join(home, name), "read"]);
    return lastingSandbox({ filesystem: Object.fromEntries(rights) }, home);
  };
  const before = lasting();
  writeFileSync(join(home, ".viminfo.tmp"), "");
  assert.deepEqual(lasting(), before);
  mkdirSync(join(home, "shop"));
  assert.notDeepEqual(lasting(), before);
});

test("below full access the git of a CLI fetches nothing in a folder that names its own way to fetch", async () => {
  const ask = { fullPermissions: false, approval: "ask" } as const;
  const looks = (fetches: boolean) => ({
    shellLooks: {
      lineFor: async () => undefined,
      trustsLooks: async () => true,
      programsAround: async () => "",
      guardedLine: (line: string) => line,
      namesPrograms: async () => fetches,
      fetchesItsOwnWay: async () => fetches,
      placesNamedIn: async () => [],
    },
  });
  for (const choiceId of ["codex:m", "opencode:m"]) {
    const protocols = [];
    for (const options of [
      { ...ask, ...looks(true) },
      { ...ask, ...looks(false) },
      { mode: "planner" },
      {},
    ]) {
      const { cli } = await puppetEngine().begin({ ...CHAT, choiceId, ...options });
      protocols.push(cli.launch.env.GIT_ALLOW_PROTOCOL);
    }
    assert.deepEqual(protocols, ["", undefined, "", undefined], choiceId);
  }
});

test("below full access a project's instructions are told, and no other file that a link passes off for them", async (t) => {
  const folder = scratchFolder(t);
  const cwd = join(folder, "project");
  mkdirSync(join(cwd, ".git"), { recursive: true });
  for (const [path, text] of [
    ["CLAUDE.md", "Tabs, never blanks."],
    [".git/config", "A password."],
    ["../key", "A key."],
  ] as const)
    writeFileSync(join(cwd, path), text);
  const toldAs = async (choiceId: string, to: string) => {
    rmSync(join(cwd, "AGENTS.md"), { force: true });
    symlinkSync(to, join(cwd, "AGENTS.md"));
    const { cli } = await puppetEngine().begin({ ...CHAT, choiceId, mode: "planner", cwd });
    if (choiceId === "opencode:m") return cli.launch.env.OPENCODE_CONFIG_CONTENT!.includes("AGENTS.md");
    await agreeUntil(cli);
    return JSON.stringify(sentAs(cli, "turn/start")).includes("AGENTS.md");
  };
  for (const choiceId of ["codex:m", "opencode:m"]) {
    const told = [];
    for (const to of ["CLAUDE.md", ".git/config", "../key"]) told.push(await toldAs(choiceId, to));
    assert.deepEqual(told, [true, false, false], choiceId);
  }
});
