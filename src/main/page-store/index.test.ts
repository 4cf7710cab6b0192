import assert from "node:assert/strict";
import { existsSync, mkdirSync, rmdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { zpDash } from "../../common/contract/app.ts";
import type { KeptKeys } from "../../common/contract/records/page-store.ts";
import type { MessageOptions } from "../../platform/desktop.ts";
import { hostIn } from "../base/host.fixture.ts";
import { senderFrom } from "../base/page-calls.fixture.ts";
import { createPageRegistry } from "../base/page-registry.ts";
import { createPageStoreCopy } from "./index.ts";

/** Opening the same folder again is a restart. */
function openCopy(folder: string) {
  const [clock, registry] = [turnedClock(), createPageRegistry()];
  const provided: (() => unknown)[] = [];
  const files = { provideData: (_: string, read: () => unknown) => void provided.push(read) };
  const boxes: MessageOptions[] = [];
  const dialog = { message: async (_: unknown, box: MessageOptions) => boxes.push(box) };
  const host = hostIn(folder, { clock, dataDir: folder, desktop: { files, dialog } });
  const copy = createPageStoreCopy(host);
  copy.operations?.(registry);
  return {
    boxes,
    clock,
    file: join(folder, "page-store.json"),
    givenToPage: () => provided[0]?.(),
    quit: async () => copy.quitSteps?.save?.keys?.(),
    keep: (keys: KeptKeys) =>
      registry.receiver.notice(senderFrom("dashboard"), zpDash.members.keepKeys.name, [keys]),
  };
}

test("a change or a removal lasts, and an older one never takes its place", async (t) => {
  const folder = scratchFolder(t);
  const { keep, quit } = openCopy(folder);
  keep({ projects: { text: "[shop]", revision: 2 }, name: { text: "Ada", revision: 1 } });
  keep({ projects: { text: "[]", revision: 1 }, name: { text: null, revision: 2 } });
  await quit();
  assert.deepEqual(openCopy(folder).givenToPage(), {
    projects: { text: "[shop]", revision: 2 },
    name: { text: null, revision: 2 },
  });
});

test("a write that fails is told once, keeps the app open, and is tried again until it works", async (t) => {
  const folder = scratchFolder(t);
  const { keep, file, clock, boxes, quit } = openCopy(folder);
  const keys = { unsent: { text: "words", revision: 2 } };
  mkdirSync(file);
  keep({ unsent: { text: "wor", revision: 1 } });
  await assert.rejects(quit(), /^Error: Check that Tamsel can write in /);
  keep(keys);
  await assert.rejects(quit());
  assert.deepEqual(
    boxes.map(({ message }) => message),
    ["Your projects, drafts and unsent messages could not be saved"],
  );

  rmdirSync(file);
  await clock.turn(10_000);
  await until(() => existsSync(file));
  await quit();
  assert.deepEqual([openCopy(folder).givenToPage(), clock.waiting()], [keys, 0]);
});

test("a change is on the disk at once, and somebody who types makes no write of each key press", async (t) => {
  const folder = scratchFolder(t);
  const { keep, file, clock } = openCopy(folder);
  const onDisk = () => openCopy(folder).givenToPage() as KeptKeys;
  const projects = { text: "[shop]", revision: 1 };
  keep({ projects });
  await until(() => existsSync(file));
  for (const revision of [1, 2, 3]) keep({ draft: { text: "abc".slice(0, revision), revision } });
  assert.deepEqual([onDisk(), clock.waiting()], [{ projects }, 1]);
  await clock.turn(300);
  await until(() => onDisk().draft);
  assert.deepEqual(onDisk(), { projects, draft: { text: "abc", revision: 3 } });
});

test("a text that is saved elsewhere goes from the disk at once, or a crash would bring it back half typed", async (t) => {
  const folder = scratchFolder(t);
  const { keep } = openCopy(folder);
  const titleOnDisk = () => (openCopy(folder).givenToPage() as KeptKeys).title?.text;
  keep({ title: { text: "B", revision: 1 } });
  await until(() => titleOnDisk() === "B");
  keep({ title: { text: "Budget", revision: 2 } });
  keep({ title: { text: null, revision: 3 } });
  await until(() => titleOnDisk() === null);
});

test("of the many chats whose draft was sent, only the latest are remembered", async (t) => {
  const { keep, givenToPage } = openCopy(scratchFolder(t));
  keep({ kept: { text: "words", revision: 1 } });
  for (let chat = 0; chat < 150; chat++) keep({ [`draft:${chat}`]: { text: null, revision: 2 } });
  const names = Object.keys(givenToPage() as KeptKeys);
  assert.deepEqual([names.length, names[0], names.at(-1)], [101, "kept", "draft:149"]);
});
