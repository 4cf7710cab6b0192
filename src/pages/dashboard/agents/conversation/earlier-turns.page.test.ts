import { paneView } from "../../../../../test/pages/agents/view.ts";
import { assert, person, test } from "../../../../../test/pages/harness.ts";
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

test("a turn that somebody is at work in stays, however far up it is", async () => {
  const chatId = await openWith(exchanges(31, 1));
  await loadWhole(chatId);
  await atRest();
  const { scroller } = paneView();
  async function stays(what: string): Promise<void> {
    await scrollTo(scroller.scrollHeight);
    (await ask(chatId, what)).end("Done.");
    await atRest();
    assert.ok(turns() > 31, what);
  }

  all('[aria-label="Edit and send again"]')[3]!.click();
  await person.type(", half a thought");
  await stays("a correction");
  assert.equal((document.activeElement as HTMLTextAreaElement).value, "Question 3, half a thought");
  await person.press("Escape");

  getSelection()!.setBaseAndExtent(all(".agent-question")[2]!, 0, all(".agent-question")[28]!, 1);
  await stays("a selection");
  assert.match(String(getSelection()), /^Question 2\n.*Question 28$/s);
  getSelection()!.removeAllRanges();

  const button = all('[aria-label="Edit and send again"]')[3]!;
  button.focus();
  await stays("the keyboard's place");
  assert.equal(document.activeElement, button);
  button.blur();

  await scrollTo(scroller.scrollHeight);
  await ask(chatId);
  assert.equal(turns(), 16);
});
