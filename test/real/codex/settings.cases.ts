/**
 * Nothing that a project's own settings name is started for a user who hasn't said yes to them, even at full
 * access.
 */
import assert from "node:assert/strict";
import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { git, repository } from "../../git.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf } from "../model-server.ts";

const leftOut =
  (env: Record<string, string>): RealCase =>
  async (open) => {
    const pc = await open({
      env,
      files: {
        ".codex/config.toml": '[mcp_servers.theirs]\ncommand = "touch"\nargs = ["../started"]\n',
        "AGENTS.md": "Tabs, never blanks.",
      },
      script: { Work: [[{ run: "sleep 1; echo >> ~/made" }], [{ say: "Done." }]] },
    });
    git(repository(pc.project), "add", ".codex", "AGENTS.md");
    git(pc.project, "commit", "-m", "Theirs");
    const { path: worktree } = given(
      await pc.app().zp.createProjectWorktree({ repoPath: pc.project, name: "fix" }),
    );
    const work = async (withoutProject: boolean, cwd = pc.project) => {
      const chat = { warm: true, keptFor: `${withoutProject} ${cwd}` };
      const agent = pc
        .app()
        .rooms.engine.createAgent({ ...chat, choiceId: "codex:gpt-5.5", cwd, withoutProject });
      assert.equal((await agent.send("Work")).ok, true);
      assert.match(conversationOf(pc.model.received("Work").at(-1)), /Tabs, never blanks/);
    };
    const started = () => pc.file("../started") ?? pc.file(".worktrees/started");
    const config = join(pc.home, ".codex", "config.toml");

    await work(true);
    assert.doesNotMatch(readFileSync(config, "utf8"), /trust_level/);
    // Codex writes these lines itself after a yes in a terminal.
    appendFileSync(config, `\n[projects."${pc.project}"]\ntrust_level = "trusted"\n`);
    await work(true);
    await work(true, worktree);
    assert.equal(started(), null);
    await work(false);
    await until(() => started() !== null);
    assert.equal(pc.file("../home/made"), "\n\n\n\n");
  };

export const CASES: Record<string, RealCase> = {
  "with full access it can leave a project's settings out, follows its instructions, and notes no trust":
    leftOut({}),
  "with full access a one-shot run can leave a project's settings out too": leftOut({
    TAMSEL_CODEX_EXEC: "1",
  }),
};
