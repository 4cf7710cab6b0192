import assert from "node:assert/strict";
import { mkdirSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { applyChatMutation, type ChatMutation } from "./disk/agent-chat-mutation.ts";
import { createRowSeals } from "./row-seals.ts";

const row = (id: string, role: "user" | "assistant" = "assistant") =>
  ({ id, role, kind: "text", text: id, at: 1 }) as ChatMessage;

test("the app's change to a row leaves it whose it was", () => {
  const seals = createRowSeals({ dataDir: "", report() {} });
  const forged = { ...row("forged"), seal: seals.sealed(row("ours")).seal! };
  const chat = { messages: [seals.sealed(row("ours")), row("theirs"), forged] } as ChatRecord;
  const noted = { text: "Noted" };
  const changes: [string, ChatMutation][] = [
    ...chat.messages.map(({ id }): [string, ChatMutation] => [id, { message: { id, fields: noted } }]),
    ["all", { fields: { messages: chat.messages.map((each) => ({ ...each, ...noted })) } }],
    ["put back", { fields: { messages: [...chat.messages, row("put back")] } }],
  ];
  for (const [name, change] of changes) {
    const { messages } = applyChatMutation(chat, seals.sealChange(chat, change));
    assert.deepEqual(
      messages.filter(seals.fits).map(({ id }) => id),
      ["ours"],
      name,
    );
  }
});

test("a row under the id of one of the app's own gets no seal", () => {
  const seals = createRowSeals({ dataDir: "", report() {} });
  const own = seals.sealed(row("ours"));
  const theirs = { ...row("ours"), text: "Theirs" };
  for (const [before, after] of [
    [[theirs, own], [theirs]],
    [[own], [own, theirs]],
  ]) {
    const { fields } = seals.sealChange({ messages: before } as ChatRecord, { fields: { messages: after } });
    assert.equal(seals.fits(fields!.messages!.at(-1)!), false);
  }
});

test("no row is sealed with a key that the disk doesn't have", (t) => {
  const dataDir = scratchFolder(t);
  const file = join(dataDir, "agent-chat-seal.json");
  const open = () => createRowSeals({ dataDir, report() {} });
  const chat = { messages: [] as ChatMessage[] } as ChatRecord;
  const sent = (seals: ReturnType<typeof open>) =>
    seals.sealChange(chat, { append: [row("one", "user")] }).append![0]!;

  mkdirSync(file);
  const seals = open();
  assert.deepEqual([sent(seals), seals.keyName()], [row("one", "user"), ""]);
  rmdirSync(file);
  const sealed = sent(seals);
  assert.deepEqual([seals.fits(sealed), open().fits(sealed)], [true, true], "with the next message");

  writeFileSync(file, "");
  const later = open();
  assert.equal(later.fits(sealed), false);
  assert.notEqual(later.keyName(), seals.keyName());
});
