import assert from "node:assert/strict";
import fs, { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { type ChatWriteResult, FILE_CHANGED, readStored, stampOf, writeChatFile } from "./chat-file-write.ts";

const LONG = "Long ago. ".repeat(20_000);

/** A chat that was saved, with its copy. */
function savedChat(t: TestContext, title: string) {
  const folder = scratchFolder(t);
  const [file, copy] = [
    join(folder, ".tamsel", "chats", "chat-1.json"),
    join(folder, "copies", "chat-1.json"),
  ];
  mkdirSync(dirname(file), { recursive: true });
  const write = (data: object) => writeChatFile({ file, baseStamp: stampOf(file), copy, data });
  write({ id: "chat-1", title, messages: [] });
  const retitle = (title: string) =>
    writeChatFile({ file, baseStamp: stampOf(file), copy, changes: [{ fields: { title } }] });
  /** Puts another version in the file's place, as a sync program does. */
  function replace(): void {
    writeFileSync(`${file}.theirs`, '{"id":"chat-1","title":"Theirs"}');
    renameSync(`${file}.theirs`, file);
  }
  return { file, copy, write, retitle, replace };
}

type Step = "copyFileSync" | "fsyncSync" | "readFileSync" | "rmSync";

/** Calls `happen` just before each `step`, a call to the disk. */
function justBefore(t: TestContext, step: Step, happen: (path: unknown) => void): void {
  const real = fs[step] as (...args: unknown[]) => unknown;
  t.mock.method(fs, step, (...args: unknown[]) => {
    happen(args[0]);
    return real(...args);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
}

const titleIn = (file: string) => (readStored(file).stored as { title?: string }).title;
const codeOf = (result: ChatWriteResult) => "code" in result && result.code;

test("a version that arrives at the last moment of a save is not written over", (t) => {
  const { file, retitle, replace } = savedChat(t, "Short");
  justBefore(t, "copyFileSync", replace);
  assert.deepEqual([codeOf(retitle("Ours")), titleIn(file)], [FILE_CHANGED, "Theirs"]);
});

test("what was written beside a long chat counts as saved only while that chat is there", (t) => {
  const { file, retitle, replace } = savedChat(t, LONG);
  justBefore(t, "fsyncSync", replace);
  assert.deepEqual([codeOf(retitle("Ours")), titleIn(file)], [FILE_CHANGED, "Theirs"]);
});

test("a long chat's copy gets each change, also when it was that of another version", (t) => {
  const { file, copy, retitle } = savedChat(t, LONG);
  writeChatFile({ file, baseStamp: "", copy, forCopy: { id: "chat-1", title: `${LONG}!`, messages: [] } });
  retitle("Ours");
  assert.deepEqual([titleIn(file), titleIn(copy)], ["Ours", "Ours"]);
});

test("a chat that the disk doesn't delete keeps its copy", (t) => {
  const { file, copy } = savedChat(t, "Short");
  justBefore(t, "rmSync", (path) => {
    if (path === file) throw new Error("EIO: refused");
  });
  const result = writeChatFile({ file, baseStamp: "", copy, data: null });
  assert.ok("error" in result && existsSync(copy));
  assert.equal(readFileSync(copy, "utf8"), readFileSync(file, "utf8"));
});

test("who reads a version that is there for a moment only knows that it isn't the one that stays", (t) => {
  const { file, replace } = savedChat(t, "Ours");
  justBefore(t, "readFileSync", (path) => {
    if (path !== file) return;
    renameSync(file, `${file}.ours`);
    replace();
  });
  const { stored, stamp } = readStored(file);
  renameSync(`${file}.ours`, file);
  assert.deepEqual(stored, { id: "chat-1", title: "Theirs" });
  assert.notEqual(stamp, stampOf(file));
});
