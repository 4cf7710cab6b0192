import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { test } from "node:test";
import { parse } from "smol-toml";
import { scratchFolder } from "../../../../test/folders.ts";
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

test("Codex changes nothing at a project's top by which others know what to run, and no clone's Git settings", async (t) => {
  const cwd = scratchFolder(t);
  for (const folder of [".vscode", ".tamsel", "web/.git", "web/.husky", "team/rules"])
    mkdirSync(join(cwd, folder), { recursive: true });
  for (const path of ["mise.toml", ".vscode/tasks.json"]) writeFileSync(join(cwd, path), "");
  // The first link's target is kept. The second one's lies elsewhere, and must not be opened by that.
  symlinkSync("team/rules", join(cwd, ".gemini"));
  symlinkSync(scratchFolder(t), join(cwd, ".direnv"));
  const repositoriesInside = async () => [join(cwd, "web")];
  const { engine, cli, profile } = await sandboxFor({ cwd, repositoriesInside });
  const rights = Object.entries(fieldsOf(profile.filesystem));
  const kept = rights.flatMap(([path, right]) =>
    path.startsWith(join(cwd, "/")) ? `${relative(cwd, path)}: ${fieldsOf(right)["."]}` : [],
  );
  const held = [".claude", ".opencode", ".cursor", ".idea", ".zed", ".husky", ".worktrees", ".tamsel/memory"];
  const lying = [".vscode", "mise.toml", "team/rules", "web/.git"];
  assert.deepEqual(kept.sort(), [...held, ...lying].map((path) => `${path}: read`).sort());
  assert.ok(fieldsOf(profile.filesystem)[ROOTS]);
  // A sandbox keeps only what is there, so these were made.
  assert.ok(held.every((path) => existsSync(join(cwd, path))));
  const closed = engine.closeAll();
  cli.close(0);
  await closed;
  assert.deepEqual(readdirSync(cwd).sort(), [
    ".direnv",
    ".gemini",
    ".tamsel",
    ".vscode",
    "mise.toml",
    "team",
    "web",
  ]);
});

test("in the home folder, and where programs keep their settings, Codex has to ask before it writes anything", async () => {
  for (const cwd of ["/home", "/home/ada/.config"])
    assert.equal(fieldsOf((await sandboxFor({ cwd })).profile.filesystem)[ROOTS], undefined);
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
