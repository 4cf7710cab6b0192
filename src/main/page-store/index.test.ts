import assert from "node:assert/strict";
import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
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
  createPageStoreCopy(host).operations?.(registry);
  return {
    boxes,
    clock,
    file: join(folder, "page-store.json"),
    givenToPage: () => provided[0]?.(),
    keep: (keys: KeptKeys) =>
      registry.receiver.notice(senderFrom("dashboard"), zpDash.members.keepKeys.name, [keys]),
  };
}

test("a change or a removal lasts, and an older one never takes its place", (t) => {
  const folder = scratchFolder(t);
  const { keep } = openCopy(folder);
  keep({ projects: { text: "[shop]", revision: 2 }, name: { text: "Ada", revision: 1 } });
  keep({ projects: { text: "[]", revision: 1 }, name: { text: null, revision: 2 } });
  assert.deepEqual(openCopy(folder).givenToPage(), {
    projects: { text: "[shop]", revision: 2 },
    name: { text: null, revision: 2 },
  });
});

test("a key that was damaged in the file counts as the oldest", (t) => {
  const folder = scratchFolder(t);
  const { keep, file } = openCopy(folder);
  keep({ projects: { text: "[shop]", revision: 2 } });
  writeFileSync(file, readFileSync(file, "utf8").replace("shop", "shoq"));
  assert.deepEqual(openCopy(folder).givenToPage(), { projects: { text: "[shoq]", revision: 0 } });
});

test("a write that fails is told once, and tried again until it works", async (t) => {
  const folder = scratchFolder(t);
  const { keep, file, clock, boxes } = openCopy(folder);
  const keys = { projects: { text: "[shop]", revision: 2 } };
  mkdirSync(file);
  keep({ projects: { text: "[]", revision: 1 } });
  keep(keys);
  await clock.turn(60_000);
  assert.deepEqual(
    boxes.map(({ message }) => message),
    ["Your projects could not be saved"],
  );
  assert.match(boxes[0]!.detail!, /^Check that Tamsel can write in /);

  rmdirSync(file);
  await clock.turn(10_000);
  assert.deepEqual([openCopy(folder).givenToPage(), clock.waiting()], [keys, 0]);
});
