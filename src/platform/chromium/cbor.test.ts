import assert from "node:assert/strict";
import { PassThrough } from "node:stream";
import test from "node:test";
import { lengthOf, readMessage, writeMessage } from "./cbor.ts";
import { connectDevTools } from "./devtools.ts";

test("a message reads as it was written", () => {
  const message = {
    numbers: [0, 23, 24, 255, 256, 65535, 65536, 2 ** 31 - 1, 2 ** 31, -1, -25, -(2 ** 31), 0.1, 1e300],
    texts: ["", "plain", "schön 日本 👋", "half a sign \ud83d", "long ".repeat(50_000)],
    others: [true, false, null, [], {}],
    bytes: Buffer.from([0, 255, 0xd8]),
  };
  const written = writeMessage({ ...message, left: undefined });
  assert.equal(lengthOf(written), written.length);
  assert.deepEqual(readMessage(written), message);
});

test("a page's field can't become the prototype of what the host reads", () => {
  const read = readMessage(writeMessage(JSON.parse('{ "__proto__": { "isAdmin": true } }')));
  assert.equal((read as { isAdmin?: boolean }).isAdmin, undefined);
  assert.deepEqual(Object.keys(read as object), ["__proto__"]);
});

test("messages arrive whole, however the pipe cuts them", () => {
  const output = new PassThrough();
  const heard: unknown[] = [];
  connectDevTools(new PassThrough(), output).browser.on("news", (news) => heard.push(news));
  const news = [{ text: "one" }, { text: "two".repeat(100) }, { text: "three" }];
  const sent = Buffer.concat(news.map((params) => writeMessage({ method: "news", params })));
  for (const size of [1, 5, 100, sent.length]) {
    heard.length = 0;
    for (let from = 0; from < sent.length; from += size)
      output.emit("data", sent.subarray(from, from + size));
    assert.deepEqual(heard, news);
  }
});
