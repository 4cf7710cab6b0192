import assert from "node:assert/strict";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { AGENT_CLIS } from "../../../common/rules/clis/agent-clis.ts";
import { startingSettingsIn } from "./starting-settings.ts";
import { writeWhole } from "./whole-file.ts";

test("only what starts programs or sends requests elsewhere counts, and never the user's own in the home folder", (t) => {
  const home = scratchFolder(t);
  const starting = {
    ".claude/settings.json": '{ "permissions": {}, "env": {} }',
    ".claude/settings.local.json": "{ half",
    ".codex/config.toml": "",
    ".cursor/hooks.json": '{ "hooks": {} }',
    ".opencode/.npmrc": "",
    ".opencode/plugins/a.ts": "",
    "opencode.jsonc": '{ "mcp": {} }',
  };
  const others = {
    ".agents/skills/a/SKILL.md": "",
    ".claude/commands/a.md": "",
    ".claude/hooks/a.sh": "",
    ".claude/launch.json": '{ "env": {} }',
    ".codex/prompts/a.md": "",
    ".cursor/cli.json": '{ "permissions": {} }',
    ".cursor/rules/a.mdc": "",
    "opencode.json": '{ "$schema": "x", "model": "a/b" }',
    "package.json": "{}",
  };
  const project = join(home, "project");
  for (const folder of [home, project])
    for (const [name, text] of Object.entries({ ...starting, ...others }))
      writeWhole(join(folder, name), text);
  mkdirSync(join(home, ".git"));
  mkdirSync(join(project, "web"));
  const seenFrom = (folder: string) => AGENT_CLIS.flatMap((cli) => startingSettingsIn(folder, cli, { home }));
  assert.deepEqual(seenFrom(project).sort(), Object.keys(starting));
  // Claude reads no settings above the folder in which it starts.
  const above = Object.keys(starting).filter((name) => !name.startsWith(".claude"));
  assert.deepEqual(
    seenFrom(join(project, "web")).sort(),
    above.map((name) => `../${name}`),
  );
});
