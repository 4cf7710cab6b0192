import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { git, made, repository } from "../../../../test/git.ts";
import { fieldsOf, listOf, parseJson } from "../../../common/rules/loose-json.ts";
import { JOB_RULES } from "../../../common/rules/rights/command-rules.ts";
import type { AgentOptions } from "../agent-options.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";

const BELOW = [
  { mode: "planner" },
  { fullPermissions: false, approval: "ask" },
  { fullPermissions: false, approval: "auto" },
] as const;

async function forbidden(options: AgentOptions): Promise<readonly unknown[]> {
  const { cli } = await puppetEngine().begin({ ...CHAT, ...options });
  const { args } = cli.launch;
  const { permissions } = fieldsOf(parseJson(args[args.indexOf("--settings") + 1] ?? ""));
  return listOf(fieldsOf(permissions).deny);
}

function settle(folder: string, name: string, text: unknown): void {
  const file = join(made(folder, ".claude"), name);
  writeFileSync(file, typeof text === "string" ? text : JSON.stringify({ permissions: { deny: text } }));
}

test("what a project's settings forbid is handed to a Claude that starts without them", async (t) => {
  const folder = scratchFolder(t);
  const cwd = repository(join(folder, "a [b]"));
  settle(cwd, "settings.json", ["Read(./.env)", "Read(/keys/**)", "Bash(/bin/x)", 5, ""]);
  settle(cwd, "settings.local.json", ["Read(own)"]);
  const rules = ["Read(./.env)", `Read(/${folder}/a \\[b\\]/keys/**)`, "Bash(/bin/x)", "5", "Read(own)"];
  for (const options of [...BELOW, { withoutProject: true }])
    assert.deepEqual((await forbidden({ ...options, cwd })).slice(-rules.length), rules);
  assert.deepEqual(await forbidden({ cwd }), []);

  const worktree = join(folder, "tree");
  git(cwd, "worktree", "add", worktree);
  settle(worktree, "settings.json", "{ broken");
  assert.deepEqual(await forbidden({ withoutProject: true, cwd: worktree }), ["Read(own)"]);
});

test("`tamsel-job` is told which commands the user and the project deny", async (t) => {
  const [home, cwd] = [scratchFolder(t), scratchFolder(t)];
  settle(home, "settings.json", ["Bash(git push:*)", "Bash(npm run *)", "Bash", "Read(a)"]);
  settle(cwd, "settings.json", ["Bash(make)"]);
  for (const level of [{}, ...BELOW]) {
    const options = { ...CHAT, ...level, cwd, env: { CLAUDE_CONFIG_DIR: join(home, ".claude") } };
    const { cli } = await puppetEngine().begin(options);
    const rules = { "git push *": "deny", "npm run *": "deny", make: "deny" };
    assert.deepEqual(parseJson(cli.launch.env[JOB_RULES] ?? ""), rules);
  }
});

test("below full access Claude itself refuses keys, logins and the app's own data", async () => {
  for (const options of BELOW) {
    const rules = (await forbidden(options)).join();
    assert.match(rules, /Read\(~\/\.ssh\).*Read\(\/\/.+\/secret-key\.json\).*\.credentials\.json/);
  }
});
