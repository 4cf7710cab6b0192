/** What a chat says when OpenCode or its model service fails. */
import assert from "node:assert/strict";
import { globSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { given, onDisk, rowsOf } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { conversationOf, type Reply } from "../model-server.ts";

export const CASES: Record<string, RealCase> = {
  async "its own summary of a full chat is no part of the answer, and the next message brings what it lacks"(
    open,
  ) {
    // The summary has the form that OpenCode itself asks for, so that the test notices when that changes.
    const summary: Reply = (request) => {
      const [, template = "No template"] =
        conversationOf(request).match(/<template>\n(.*)\n<\/template>/s) ?? [];
      return [{ say: template }];
    };
    const pc = await open({
      script: {
        "Count to three": [[{ say: "One.", fills: true }, { run: "true" }]],
        "anchored summary": [summary],
        "Continue if": [[{ say: "Two, three." }]],
        "And backwards": [[{ say: "Three, two, one." }]],
      },
    });
    given(await pc.send("Count to three"));
    assert.deepEqual(pc.rows(), [
      "user: Count to three",
      "text: One.",
      "tool: true · Run",
      "text: Two, three.",
      "meta",
    ]);
    assert.match(conversationOf(pc.model.received("Continue if")[0]), /## Next Move/);
    given(await pc.send("And backwards"));
    assert.match(conversationOf(pc.model.received("And backwards")[0]), /# Mode: Build.*And backwards/s);
  },

  async "a spent allowance and a busy service end in their cards"(open) {
    const pc = await open({ script: { Spent: ["usage-limit"], Busy: ["too-many-requests"] } });
    await pc.send("Busy");
    await pc.send("Spent");
    const [busy, spent] = pc.saved().messages.flatMap((row) => (row.kind === "error" && row.limit) || []);
    assert.deepEqual(busy, { cli: "opencode", maker: "fake", resetText: "", transient: true, spent: [] });
    assert.deepEqual([spent?.transient, spent?.spent], [false, ["opencode"]]);
    assert.match(spent?.resetText ?? "", /\b3:00 AM$/);
  },

  async "an overloaded model and a refused key are told as what they are"(open) {
    const pc = await open({ script: { Busy: ["overloaded"], Locked: ["bad-key"] } });
    await pc.send("Busy");
    await pc.send("Locked");
    const shown = pc.saved().messages.flatMap((row) => (row.kind === "error" && !row.resolved ? row : []));
    assert.deepEqual(
      shown.map(({ limit, signedOut, refusedBy }) => [limit?.transient, signedOut, refusedBy]),
      [
        [true, undefined, undefined],
        [undefined, "opencode", "fake"],
      ],
    );
  },

  async "a model service that can't be reached is told of while it is tried again"(open) {
    const gone = {
      npm: "@ai-sdk/openai-compatible",
      options: { baseURL: "http://127.0.0.1:9/v1", apiKey: "made-up" },
      models: { m1: {} },
    };
    const userSettings = { enabled_providers: ["gone"], provider: { gone } };
    const pc = await open({ userSettings, script: {} });
    const turn = pc.send("Hello", { coderChoiceId: "opencode:gone/m1" });
    await until(() => pc.rows().some((row) => /^error: .*connect/i.test(row)));
    await pc.app().zp.chatStop(pc.chat);
    assert.equal((await turn).stopped, true);
  },

  async "another model takes over on the same session, and one that it lacks is an error"(open) {
    const pc = await open({ script: { Hello: [[{ say: "Hi." }]] } });
    given(await pc.send("Hello"));
    given(await pc.send("Hello", { coderChoiceId: "opencode:fake/~new/m2@default" }));
    assert.match((await pc.send("Hello", { coderChoiceId: "opencode:fake/m3" })).error ?? "", /fake\/m3/);
    assert.deepEqual(
      pc.model.received("Hello").map(({ model, messages }) => [model, messages.length]),
      [
        ["m1", 1],
        ["~new/m2@default", 3],
      ],
    );
  },

  async "a session that it has lost is replaced by one that is handed the conversation"(open) {
    const pc = await open({
      script: { "Turn one": [[{ say: "Answer one." }]], "Turn two": [[{ say: "Two." }]] },
    });
    given(await pc.send("Turn one"));
    await pc.restart();
    for (const file of globSync(join(pc.home, ".local/share/opencode/*.db*"))) rmSync(file);
    given(await pc.send("Turn two"));
    assert.deepEqual(pc.rows().slice(-3), ["user: Turn two", "text: Two.", "meta"]);
    assert.match(conversationOf(pc.model.received("Turn two")[0]), /Answer one/);
  },

  async "a chat whose project was renamed goes on, with the conversation handed over"(open) {
    const pc = await open({
      script: { "Turn one": [[{ say: "Answer one." }]], "Turn two": [[{ say: "Two." }]] },
    });
    given(await pc.send("Turn one"));
    await pc.app().close();
    const moved = { ...pc.chat, repoPath: `${pc.project}-renamed` };
    renameSync(pc.project, moved.repoPath);
    await pc.restart();
    rmSync(pc.project, { recursive: true });
    given(await pc.app().zp.chatSend({ ...moved, text: "Turn two" }));
    assert.deepEqual(rowsOf(onDisk(moved)).slice(-3), ["user: Turn two", "text: Two.", "meta"]);
    assert.match(conversationOf(pc.model.received("Turn two")[0]), /Answer one/);
  },
};
