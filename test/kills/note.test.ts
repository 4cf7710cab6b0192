import assert from "node:assert/strict";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { test } from "node:test";
import { newComputer } from "../app.ts";
import { until } from "../until.ts";

const { DatabaseSync } = process.getBuiltinModule("node:sqlite");

test("killed at any step of its way, a note to a helper is sent once, or left to the user", {
  skip: process.platform === "win32",
}, async (t) => {
  const computer = await newComputer(t);
  const scout = { helper: "Scout", background: true, steps: [{ until: "never" }] };
  const delegates = [scout, { say: "It is under way." }];
  computer.stage.play({
    claude: {
      replies: {
        "Delegate before the saved note": [...delegates, { until: "never" }],
        "Delegate before": delegates,
        "the sent note": [{ until: "never" }],
        "the ": [{ say: "I told nobody." }],
      },
    },
  });
  const statusOf = (note: string) => {
    const db = new DatabaseSync(join(computer.dataDir, "agent-mailbox", "messages.db"), { readOnly: true });
    try {
      return db.prepare("SELECT status FROM messages WHERE text = ?").get(`the ${note} note`)?.status;
    } finally {
      db.close();
    }
  };
  const timesSent = (note: string) =>
    computer.stage
      .calls("claude")
      .flatMap(({ input }) => input)
      .filter((line) => line.includes("[Tamsel message") && line.includes(`the ${note} note`)).length;

  const steps: Record<string, () => boolean> = {
    // The status "sending" lasts only for a moment, which a busy computer may miss. Then "uncertain" follows.
    claimed: () => ["sending", "uncertain"].includes(String(statusOf("claimed"))),
    sent: () => timesSent("sent") > 0,
    settled: () => statusOf("settled") === "uncertain",
    // The last one, since the next start sends it. A kill in that moment would leave it to the user.
    saved: () => statusOf("saved") === "waiting",
  };
  for (const [note, isReached] of Object.entries(steps)) {
    const app = computer.spawn({ TAMSEL_NOTE: note }, join(import.meta.dirname, "note-life.ts"));
    // This needs no time limit of its own: each step of the user's way to the helper has one.
    for await (const line of createInterface({ input: app.stdout! })) {
      assert.doesNotMatch(line, /^failed/);
      if (line === "writes") break;
    }
    await until(isReached, `the ${note} note`);
    app.kill("SIGKILL");
    await once(app, "exit");
  }

  await computer.open();
  await until(
    () => Object.keys(steps).every((note) => statusOf(note) === "uncertain"),
    "the end of each note",
  );
  const [claimed, sent, settled, saved] = Object.keys(steps).map(timesSent);
  assert.deepEqual([saved, sent, settled], [1, 1, 1]);
  assert.ok(claimed! <= 1, `sent ${claimed} times`);
});
