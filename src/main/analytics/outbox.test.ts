import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { AnalyticsOutbox, type Delivery, type OutboxParts } from "./outbox.ts";

const SEND_MS = 5000;

function openOutbox(
  t: TestContext,
  send: (types: string[], owner: string) => Delivery,
  folder = scratchFolder(t),
) {
  const clock = turnedClock();
  const file = join(folder, "outbox.json");
  const sent: string[] = [];
  const account = { owner: "", signedIn: "" };
  const parts: OutboxParts = {
    file,
    clock,
    context: () => ({
      deviceId: "d",
      owner: account.owner,
      sessionId: -1,
      properties: { platform: "macos" },
    }),
    isEligible: (owner) => !owner || owner === account.signedIn,
    async send(events, owner) {
      const types = events.map(({ type }) => type);
      sent.push(`${owner}:${types.join()}`);
      return send(types, owner);
    },
  };
  const outbox = new AnalyticsOutbox(parts);
  /** Lets a send begin, and waits for its end. */
  async function pass(ms = SEND_MS) {
    await clock.turn(ms);
    await outbox.flush();
  }
  return { outbox, clock, file, folder, sent, account, pass };
}

test("each batch belongs to one account, and one that is signed out keeps its events until it is back", async (t) => {
  const { outbox, sent, account, pass } = openOutbox(t, () => "taken");
  outbox.track("app_opened");
  account.owner = "ada";
  outbox.track("chat_created");
  account.owner = "";
  outbox.track("chat_opened");
  await pass();
  assert.deepEqual([sent, outbox.size], [[":app_opened,chat_opened"], 1]);
  account.signedIn = "ada";
  await pass();
  assert.deepEqual([sent.at(-1), outbox.size], ["ada:chat_created", 0]);
});

test("what a run could not send goes in the next, without what no rule allows any more", async (t) => {
  const first = openOutbox(t, () => "later");
  first.outbox.track("chat_created", { cli: "claude" }, { insertId: "one" });
  first.outbox.track("chat_created", { cli: "claude" }, { insertId: "one" });
  await first.outbox.close();
  assert.equal(first.outbox.track("chat_created"), false);

  const stored = JSON.parse(readFileSync(first.file, "utf8"));
  assert.equal(stored.length, 1);
  stored.push({ ...stored[0], insertId: "two", type: "of_an_older_version" });
  stored[0].props.title = "private";
  writeFileSync(first.file, JSON.stringify(stored));

  const second = openOutbox(t, () => "later", first.folder);
  second.outbox.track("app_opened");
  await second.outbox.persist();
  const kept = JSON.parse(readFileSync(second.file, "utf8"));
  assert.deepEqual(
    kept.map(({ type, props }: { type: string; props: object }) => [type, "title" in props]),
    [
      ["chat_created", false],
      ["app_opened", false],
    ],
  );
});

test("a cloud that is away is asked ever more seldom, and the queue keeps only the newest events", async (t) => {
  const { outbox, clock, file, sent } = openOutbox(t, () => "later");
  for (let count = 0; count < 2500; count++) outbox.track("app_opened", {}, { insertId: `${count}` });
  assert.equal(outbox.size, 2000);
  const pauses: number[] = [];
  for (let began = clock.now(); pauses.length < 4; ) {
    const tries = sent.length;
    while (sent.length === tries) {
      await clock.turn(500);
      await until(() => clock.waiting() > 0 || sent.length > tries);
    }
    pauses.push(Math.round((clock.now() - began) / 5000) * 5);
    began = clock.now();
  }
  assert.deepEqual(pauses, [5, 10, 20, 40]);
  await outbox.persist();
  assert.equal(JSON.parse(readFileSync(file, "utf8"))[0].insertId, "500");
});

test("an event that the cloud never takes is dropped, and those behind it go", async (t) => {
  const { outbox, pass, sent } = openOutbox(t, (types) =>
    types.includes("chat_opened") ? "refused" : "taken",
  );
  for (const type of ["app_opened", "chat_opened", "chat_created"]) outbox.track(type);
  for (const pause of [SEND_MS, 10_000, 20_000]) await pass(pause);
  assert.equal(outbox.size, 0);
  assert.deepEqual(sent.slice(-3), [":app_opened", ":chat_opened", ":chat_created"]);
});

test("a disk that refuses costs nothing but the file", async (t) => {
  const { outbox, file, pass } = openOutbox(t, () => "taken", join(scratchFolder(t), "a-file"));
  writeFileSync(join(file, ".."), "not a folder");
  assert.equal(outbox.track("app_opened"), true);
  assert.equal(await outbox.persist(), false);
  await pass();
  assert.equal(outbox.size, 0);
});
