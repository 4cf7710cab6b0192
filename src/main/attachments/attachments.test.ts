import assert from "node:assert/strict";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { agentsFor, given, untilStopped } from "../turns/agents.fixture.ts";
import { createDropFolder } from "./drop-folder.ts";
import { imageBlocks } from "./image-blocks.ts";
import { createAttachments } from "./index.ts";

const MB = 1024 * 1024;

function png(width: number, size = 32): Buffer {
  const bytes = Buffer.alloc(size);
  bytes.write("\x89PNG\r\n", "latin1");
  bytes.writeUInt32BE(width, 16);
  return bytes;
}

test("old files with odd names keep their plain second names for a day", async (t) => {
  const folder = scratchFolder(t);
  const clock = turnedClock(Date.now());
  const drops = createDropFolder(folder, clock);
  const staged: string[] = [];
  for (const name of ["図一.txt", "図二.txt"]) {
    writeFileSync(join(folder, name), "old");
    utimesSync(join(folder, name), 1, 1);
    staged.push(await drops.stage(join(folder, name)));
  }
  assert.deepEqual(staged.map(existsSync), [true, true]);
  assert.match(basename(staged[0]!), /^\d+-\.txt$/);
  appendFileSync(staged[0]!, " and new");

  await clock.turn(25 * 3600_000);
  const saved = await drops.save("../a b.png", png(1));
  assert.deepEqual(staged.map(existsSync), [false, false]);
  assert.equal(readFileSync(join(folder, "図一.txt"), "utf8"), "old and new");
  assert.deepEqual(
    [saved, dirname(saved)].map((path) => statSync(path).mode & 0o777),
    [0o600, 0o700],
  );
  await assert.rejects(drops.stage(folder), /That is not a file/);
});

test("a link in the drop folder's place is neither swept nor written through", async (t) => {
  const folder = scratchFolder(t);
  mkdirSync(join(folder, "work"));
  writeFileSync(join(folder, "work", "1-notes"), "mine");
  symlinkSync(join(folder, "work"), join(folder, "tamsel-agent-drops"));
  const saved = await createDropFolder(folder, turnedClock()).save("a.png", png(1));
  assert.ok(existsSync(join(folder, "work", "1-notes")));
  assert.ok(!existsSync(join(folder, "work", basename(saved))));
});

test("a picture goes as it is, redrawn, or not at all", async (t) => {
  const folder = scratchFolder(t);
  const jpeg = (width: string) => Buffer.from(`ffd8ffe00004aaaaffc0000b080010${width}`, "hex");
  // Only as a JPEG does a heavy picture come out light.
  const redraw = async (bytes: Uint8Array, { type }: { type: string }) =>
    Buffer.alloc(type === "image/png" && bytes.length > MB ? 4 * MB : 3);
  const cases: [string, Buffer, string | undefined][] = [
    ["small.PNG", png(1568), "image/png 32"],
    ["wide.png", png(1569), "image/png 3"],
    ["heavy.png", png(1000, 4 * MB), "image/jpeg 3"],
    ["misnamed.png", jpeg("0620"), "image/jpeg 17"],
    ["wide.jpg", jpeg("0621"), "image/jpeg 3"],
    ["cut.jpg", jpeg(""), undefined],
    ["heavy.gif", Buffer.alloc(5 * MB, "GIF89a"), undefined],
    ["words.png", Buffer.from("Not found"), undefined],
    ["other.bmp", png(1), undefined],
  ];
  for (const [name, bytes, wanted] of cases) {
    const path = join(folder, name);
    writeFileSync(path, bytes);
    const [block] = await imageBlocks([{ path, name }], { redraw });
    assert.equal(block && `${block.source.media_type} ${atob(block.source.data).length}`, wanted, name);
  }
});

test("pictures reach a turn and a joined message, and the Planner may read what was pasted", async (t) => {
  const { rooms, turns, host, registry, zp, engine, folder, newChat } = agentsFor(t);
  const domain = createAttachments(host, rooms.clis);
  domain.operations?.(registry);
  turns.setParticipants([domain.participant, turns.participants.liveJoin]);
  const paste = given(await zp.savePastedText("A long log"));
  assert.equal((await zp.savePastedText("é".repeat(12.5 * MB + 1))).ok, false);
  const attachments = [{ path: join(folder, "a.png"), name: "a.png" }];
  writeFileSync(join(folder, "a.png"), png(10));

  const chat = await newChat({ mode: "planner" });
  engine.next.push(untilStopped);
  void zp.chatSend({ ...chat, text: paste.path, attachments });
  await until(() => engine.agents[0]?.prompt);
  given(await zp.chatJoin({ ...chat, id: "q", text: "and this", attachments }));
  const { sendOptions, joined, options } = engine.last;
  assert.deepEqual([sendOptions.images?.length, joined[0]?.images?.length], [1, 1]);
  assert.deepEqual(options.extraDirs, [dirname(dirname(paste.path))]);
});
