/** Sessions that are gone, models that change, and a service that refuses. */
import assert from "node:assert/strict";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { given, HAIKU } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { OpenComputer, RealCase, RealComputer } from "../computer.ts";
import { conversationOf } from "../model-server.ts";

const CHAT = { "The word is plum": [[{ say: "Noted." }]], "Which word?": [[{ say: "Plum." }]] };

export const CASES: Record<string, RealCase> = {
  "a lost session is replaced, handed the conversation, and answers": (open) =>
    outlivesSession(open, { typing: false }),
  "a lost session is replaced also when its process was started ahead": (open) =>
    outlivesSession(open, { typing: true }),

  async "a message that a hook of the user's turns away is told as that, and the next one is answered"(open) {
    const command = "grep -q plum && { echo 'No fruit, please' >&2; exit 2; }; exit 0";
    const UserPromptSubmit = [{ hooks: [{ type: "command", command }] }];
    const pc = await open({
      script: { "Which word?": [[{ say: "None." }]] },
      userSettings: { hooks: { UserPromptSubmit } },
    });
    given(await pc.send("The word is plum"));
    given(await pc.send("Which word?"));
    assert.deepEqual(
      pc.rows().filter((row) => row.startsWith("text")),
      ["text: A hook turned this message away: No fruit, please", "text: None."],
    );
  },

  async "a kept process changes to another model"(open) {
    const pc = await open({ script: CHAT });
    given(await pc.send("The word is plum"));
    given(await pc.send("Which word?", { coderChoiceId: "claude:claude-opus-4-8[1m]" }));
    assert.equal(pc.model.received("Which word?")[0]?.model, "claude-opus-4-8");
    assert.equal(closingRow(pc)?.model?.fallback, undefined);
  },

  async "the context meter follows a change to a model with a smaller window"(open) {
    const pc = await open({ script: CHAT });
    given(await pc.send("The word is plum"));
    assert.equal(pc.saved().contextWindow, 1_000_000);
    given(await pc.send("Which word?", { coderChoiceId: HAIKU }));
    assert.match(pc.model.received("Which word?")[0]?.model ?? "", /haiku/);
    assert.equal(pc.saved().contextWindow, 200_000);
  },

  async "an overloaded model: the backup model answers, and is named"(open) {
    const pc = await open({
      script: {
        ...CHAT,
        "Which word?": [({ model }) => (model.includes("opus") ? "overloaded" : [{ say: "Plum." }])],
      },
    });
    given(await pc.send("The word is plum"));
    given(await pc.send("Which word?"));
    assert.ok(pc.rows().includes("text: Plum."));
    assert.match(closingRow(pc)?.model?.fallback ?? "", /^Sonnet/);
  },

  async "an overloaded service is busy, not spent, and no backup model is said to have answered"(open) {
    const pc = await open({ script: { Hello: ["overloaded"] } });
    assert.equal((await pc.send("Hello")).ok, false);
    assert.deepEqual(errorRow(pc)?.limit, { cli: "claude", resetText: "", transient: true, spent: [] });
    assert.equal(closingRow(pc)?.model?.fallback, undefined);
  },

  async "too many requests is busy, not spent"(open) {
    const pc = await open({ script: { Hello: ["too-many-requests"] } });
    assert.equal((await pc.send("Hello")).ok, false);
    assert.deepEqual(errorRow(pc)?.limit, { cli: "claude", resetText: "", transient: true, spent: [] });
  },

  async "a usage limit is spent, with the time at which it resets"(open) {
    const pc = await open({ login: "subscription", script: { Hello: ["usage-limit"] } });
    assert.equal((await pc.send("Hello")).ok, false);
    const { transient, spent, resetText = "" } = errorRow(pc)?.limit ?? {};
    assert.deepEqual({ transient, spent }, { transient: false, spent: ["claude"] });
    assert.match(resetText, /^(\w+ )?at \d/);
  },

  async "a refused call is marked, whoever refused it, and one that ran and failed is not"(open) {
    const script = { Go: [[{ run: "touch one" }], [{ run: "ls nowhere" }], [{ say: "Done." }]] };
    const refused = (pc: RealComputer) =>
      pc.saved().messages.flatMap((row) => (row.kind === "tool" ? row.refused === true : []));

    const byUser = await open({ script, chat: { approvalLevel: "ask" } });
    const turn = byUser.send("Go");
    await byUser.decide("deny");
    given(await turn);
    const byRule = await open({ script, userSettings: { permissions: { deny: ["Bash(touch:*)"] } } });
    given(await byRule.send("Go"));
    // The Planner runs commands that only read.
    const byPlanner = await open({ script, chat: { mode: "planner" } });
    given(await byPlanner.send("Go"));
    assert.deepEqual([byUser, byRule, byPlanner].map(refused), [
      [true, false],
      [true, false],
      [true, false],
    ]);
  },

  "a refused key is signed out": (open) => isSignedOut(open, "key"),
  "a refused subscription is signed out": (open) => isSignedOut(open, "subscription"),
  "no login is signed out": (open) => isSignedOut(open, "none"),
};

async function outlivesSession(open: OpenComputer, { typing }: { typing: boolean }) {
  const pc = await open({ script: CHAT });
  given(await pc.send("The word is plum"));
  const lost = pc.saved().sessionId;
  await pc.restart();
  rmSync(join(pc.home, ".claude", "projects"), { recursive: true });

  if (typing) {
    given(await pc.app().zp.chatPrewarm(pc.chat));
    await until(() => pc.app().log.some((line) => line.startsWith("[agent-prewarm] started")));
  }
  given(await pc.send("Which word?"));
  assert.deepEqual(pc.rows().slice(3), ["user: Which word?", "text: Plum.", "meta"]);
  const told = conversationOf(pc.model.received("Which word?")[0]);
  assert.match(told, /The word is plum.*Noted\..*Which word\?/s);
  assert.equal(told.split("Which word?").length, 2, "the new message is not part of the history");
  assert.notEqual(pc.saved().sessionId, lost);
}

async function isSignedOut(open: OpenComputer, login: "key" | "subscription" | "none") {
  const pc = await open({ login, script: { Hello: ["bad-key"] } });
  assert.equal((await pc.send("Hello")).ok, false);
  assert.equal(errorRow(pc)?.signedOut, "claude");
}

/** The one row that a failure leaves, however often Claude has told of it. */
function errorRow(pc: RealComputer) {
  const shown = pc
    .saved()
    .messages.filter((row) => row.kind === "error")
    .filter((row) => !row.resolved);
  assert.equal(shown.length, 1);
  return shown[0];
}

function closingRow(pc: RealComputer) {
  return pc.saved().messages.findLast((row) => row.kind === "meta");
}
