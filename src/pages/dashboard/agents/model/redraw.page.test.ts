import { assert, frame, test } from "../../../../../test/pages/harness.ts";
import { type Asked, redraw } from "./redraw.ts";

test("a burst of requests is answered once, and what a drawing asks for waits for the next frame", async () => {
  const answered: Asked[] = [];
  redraw.answerWith((asked) => {
    answered.push(asked);
    if (asked.topics.has("lists")) redraw.composer();
  });
  for (let word = 0; word < 100; word++) redraw.words("a");
  redraw.chatLive("a");
  redraw.lists();
  assert.equal(answered.length, 0);
  await frame();
  assert.deepEqual(answered, [
    { all: false, topics: new Set(["lists"]), chats: new Map([["a", new Set(["words", "changed"])]]) },
  ]);
  redraw.now();
  await frame();
  assert.deepEqual(answered.slice(1), [{ all: false, topics: new Set(["composer"]), chats: new Map() }]);
});
