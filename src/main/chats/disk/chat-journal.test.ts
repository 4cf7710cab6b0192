import assert from "node:assert/strict";
import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { onDisk, rowsOf } from "../../turns/agents.fixture.ts";
import { openStore, watchedDisk } from "../chats.fixture.ts";
import { journalOf } from "./chat-journal.ts";
import { chatPath } from "./chat-paths.ts";

const LONG = "Long ago. ".repeat(20_000);

/** A long chat, and a store that has it in memory. */
async function longChat(t: TestContext) {
  const [clock, disk, repoPath] = [turnedClock(), watchedDisk(), scratchFolder(t)];
  const open = () => openStore(clock, disk.writer);
  const store = open();
  const chat = { repoPath, chatId: store.createChat(repoPath, {}).id };
  const say = async (text: string, by = store) => {
    by.appendMessage(chat, { role: "assistant", kind: "text", text });
    assert.equal(await by.flushChat(chat), null);
  };
  await say(LONG);
  /** The messages after the long one, as the next start of the app reads them. */
  const saved = () => rowsOf(open().readChat(chat)!).slice(1);
  const [file, journal] = [chatPath(chat), journalOf(chatPath(chat))];
  return { clock, disk, store, chat, say, saved, open, file, journal };
}

test("a row of a long chat is written beside it, and put into it when the chat has rested", async (t) => {
  const { clock, disk, store, chat, say, saved, file, journal } = await longChat(t);
  const before = statSync(file);
  await say("One");
  store.updateChat(chat, { title: "Ahead" });
  await say("Two");
  assert.deepEqual([statSync(file).ino, saved()], [before.ino, ["text: One", "text: Two"]]);
  assert.ok(statSync(journal).size < 3000);

  disk.refuses = () => "EIO";
  await clock.turn(30_000);
  assert.deepEqual([store.reports, saved()], [[], ["text: One", "text: Two"]]);
  disk.refuses = () => "";
  await clock.turn(30_000);
  assert.deepEqual([existsSync(journal), clock.waiting()], [false, 0]);
  assert.deepEqual(
    [rowsOf(onDisk(chat)).slice(1), onDisk(chat).title],
    [["text: One", "text: Two"], "Ahead"],
  );

  await say("Three");
  assert.equal(await store.flushWrites(), null);
  assert.deepEqual([existsSync(journal), rowsOf(onDisk(chat)).at(-1)], [false, "text: Three"]);
});

test("what was saved beside a long chat outlives whatever happens to the two files", async (t) => {
  const mishaps: Record<string, (app: Awaited<ReturnType<typeof longChat>>) => void | Promise<void>> = {
    "a kill in the middle of a line"({ journal }) {
      writeFileSync(journal, `${readFileSync(journal, "utf8")}\n[{"append":[{"id":"m-1","te`);
    },
    "an older version, which knows no journal"({ file }) {
      writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, "utf8")), title: "Theirs" }));
    },
    async "another copy of the app, which writes the chat whole"({ chat, open }) {
      const other = open();
      other.updateChat(chat, { category: undefined });
      await other.flushChat(chat);
    },
    async "a kill before the journal that was put into the file is deleted"({ store, journal }) {
      const left = readFileSync(journal);
      await store.flushWrites();
      writeFileSync(journal, left);
    },
  };
  for (const [mishap, happen] of Object.entries(mishaps)) {
    const app = await longChat(t);
    await app.say("One");
    await happen(app);
    assert.deepEqual(app.saved(), ["text: One"], mishap);
    await app.say("Two");
    await app.say("Three", app.open());
    assert.deepEqual(app.saved(), ["text: One", "text: Two", "text: Three"], mishap);
  }
});
