/** How hard OpenCode's models think, which no menu of Tamsel's shows. */
import assert from "node:assert/strict";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { NAMING } from "../model-server.ts";

export const CASES: Record<string, RealCase> = {
  async "a model thinks as hard as the user's own settings say, however the chat came to it, and briefly for the app"(
    open,
  ) {
    const deep = "fake/~new/m2@default";
    const pc = await open({
      // The model is the user's default too, so a chat that starts on it need not choose it first.
      userSettings: { model: deep },
      chat: { coderChoiceId: `opencode:${deep}`, agentName: "Untitled" },
      script: { Hello: [[{ say: "Hi." }]] },
    });
    given(await pc.send("Hello"));
    await until(() => pc.saved().agentName === "scripted-name");
    given(await pc.send("Hello", { coderChoiceId: "opencode:fake/m1" }));
    given(await pc.send("Hello", { coderChoiceId: `opencode:${deep}` }));
    await pc.restart();
    given(await pc.send("Hello"));
    assert.deepEqual(
      pc.model.received("Hello").map(({ body }) => body.reasoning_effort),
      ["high", undefined, "high", "high"],
    );
    assert.deepEqual(
      pc.model.received(NAMING).map(({ body }) => body.reasoning_effort),
      ["low"],
    );
  },
};
