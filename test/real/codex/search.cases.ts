/** What a chat shows of a web search, which the model's own service does for Codex. */
import assert from "node:assert/strict";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import type { RealCase } from "../computer.ts";

const SEARCH = { tool: "web_search", input: { type: "search", query: "slack water at Bantham" } };

const leavesRow =
  (env: Record<string, string>): RealCase =>
  async (open) => {
    const pc = await open({ env, script: { "Look it up": [[SEARCH, { say: "At noon." }]] } });
    given(await pc.send("Look it up"));
    assert.deepEqual(pc.rows().slice(1), ['tool: "slack water at Bantham"', "text: At noon.", "meta"]);
  };

export const CASES: Record<string, RealCase> = {
  "a web search leaves a row": leavesRow({}),
  "a web search leaves a row in a one-shot run too": leavesRow({ TAMSEL_CODEX_EXEC: "1" }),
};
