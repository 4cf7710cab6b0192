import assert from "node:assert/strict";
import { test } from "node:test";
import { parseLongChat } from "./long-chat.ts";

test("a chat of megabytes is read as it stands, and others go on meanwhile", async () => {
  const said = (count: number) =>
    Array.from({ length: count }, (_, at) => ({ id: `m-${at}`, text: `"],"messages":[{ ä😀\\ `.repeat(40) }));
  const chat = { id: "chat", messages: said(3000), totals: { turns: 7 } };
  const chats: Record<string, [value: object, indent?: number]> = {
    plain: [chat],
    "with what was taken out": [{ ...chat, rewound: [{ after: "", messages: said(900) }] }],
    "in another order": [{ rewound: [{ messages: said(900) }], ...chat }],
    "written by hand": [chat, 2],
  };
  for (const [name, [value, indent]] of Object.entries(chats)) {
    let turns = 0;
    const count = () => {
      turns++;
      waiting = setImmediate(count);
    };
    let waiting = setImmediate(count);
    assert.deepEqual(await parseLongChat(Buffer.from(JSON.stringify(value, null, indent))), value, name);
    clearImmediate(waiting);
    if (value === chat && !indent) assert.ok(turns > 5, `${turns} turns`);
  }
  assert.equal(await parseLongChat(Buffer.from(JSON.stringify(chat).slice(0, -9))), undefined);
});
