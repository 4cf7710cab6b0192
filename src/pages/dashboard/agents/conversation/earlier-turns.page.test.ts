import { paneView } from "../../../../../test/pages/agents/view.ts";
import { assert, test } from "../../../../../test/pages/harness.ts";
import { loadWhole } from "../model/chats/chat-loading.ts";
import {
  all,
  ask,
  atRest,
  exchanges,
  inEveryFrame,
  openWith,
  scrollTo,
  spread,
  topOf,
} from "./conversation.fixture.ts";
import { distanceToEnd } from "./scrolling/scroll-position.ts";

const turns = () => all(".agent-turn").length;

test("a chat that goes on all day keeps its latest turns, and the others come back on the way up", async () => {
  const chatId = await openWith(exchanges(31, 1));
  await loadWhole(chatId);
  await atRest();
  const { scroller } = paneView();

  await scrollTo(scroller.scrollTop - 400);
  (await ask(chatId, "Round 1")).end("Done.");
  await atRest();
  assert.equal(turns(), 32, "a reader further up keeps them all");

  await scrollTo(scroller.scrollHeight);
  const tops = await inEveryFrame(
    () => topOf("Round 1"),
    () => ask(chatId, "Round 2"),
  );
  assert.equal(turns(), 16);
  assert.deepEqual(
    tops,
    tops.toSorted((one, other) => other - one),
    "it only makes room for the new question",
  );
  assert.ok(spread(tops) < 200 && distanceToEnd(scroller) <= 1, `It moved by ${spread(tops)} px`);

  while (Number.isNaN(topOf("Question 0"))) {
    await scrollTo(0);
    await atRest();
  }
  assert.equal(turns(), 33);
});
