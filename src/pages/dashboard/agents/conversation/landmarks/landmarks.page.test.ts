import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { chatRecord } from "../../../../../../test/pages/agents/records.ts";
import { bridge, paneView } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { loaded } from "../../model/chats/loaded-chats.ts";
import { openChat } from "../../model/chats/open-chat.ts";
import { redraw } from "../../model/redraw.ts";
import {
  all,
  atRest,
  exchanges,
  inEveryFrame,
  openWith,
  scrollTo,
  spread,
  topOf,
} from "../conversation.fixture.ts";

const ticks = () => [...document.querySelectorAll<HTMLElement>(".agent-turn-tick")];
const edge = () => paneView().scroller.getBoundingClientRect().top;
/** Where a jump ends, and not where it passes on its way. */
const isAtTop = (question: number) =>
  Math.abs(all(".agent-msg-user-row")[question]!.getBoundingClientRect().top - edge() - 16) < 1;

/** A pill that the next question has pushed over the edge does not count. */
function pinned(): string | undefined {
  const pill = document.querySelector(".agent-sticky-q:not([hidden]) button");
  return pill && pill.getBoundingClientRect().bottom > edge() ? pill.textContent : undefined;
}

test("the rail shows and reaches each turn, and the question of a long answer stays in sight", async () => {
  await openWith(exchanges(2, 30));
  assert.deepEqual(ticks(), []);
  await openWith(exchanges(4, 30));
  assert.deepEqual([ticks().length, ticks()[3]!.matches(".is-active"), pinned()], [4, true, "Question 3"]);

  await person.move(ticks()[1]!);
  assert.match(
    document.querySelector(".agent-turn-peek:not([hidden])")!.textContent,
    /^Question 1Answer 1 0 tells/,
  );
  await assertAccessible("the rail and the pinned question");
  await person.click(ticks()[1]!);
  await until(() => isAtTop(1) && !pinned() && ticks()[1]!.matches(".is-active"));

  await atRest();
  await scrollTo(paneView().scroller.scrollTop + 500);
  await until(() => pinned() === "Question 1");
  await person.click(document.querySelector(".agent-sticky-q button")!);
  await until(() => isAtTop(1) && !pinned());
});

test("a long chat opens where it was left with only the turns nearby, and stands still while the rest is drawn", async () => {
  const long = chatRecord({ messages: exchanges(60, 2) });
  const shortId = await openWith(exchanges(1), [long]);
  await openChat(long.id);
  loaded.chatById.set(long.id, structuredClone(long));
  redraw.chat(long.id);
  await atRest();
  await scrollTo(paneView().scroller.scrollHeight / 5);
  const question = all(".agent-question").find(
    (words) => words.getBoundingClientRect().top > 100,
  )!.textContent;
  const top = topOf(question);

  await openChat(shortId);
  await frame();
  await openChat(long.id);
  redraw.now();
  assert.ok(all(".agent-question").length < 30);
  const tops = await inEveryFrame(
    () => topOf(question),
    () => {},
  );
  assert.ok(spread([top, ...tops]) <= 2, `${top} then ${tops}`);
  assert.ok(all(".agent-question").length > 45);
  assert.deepEqual(all(".agent-turn-later"), []);
});

test("one step leads to the first message of a chat that is hardly loaded, and draws only what is near", async () => {
  await openWith(exchanges(180, 2));
  assert.equal(ticks()[0]!.ariaLabel, "Jump to the first message");
  await picture("rail-first");
  await person.click(ticks()[0]!);
  await until(() => all(".agent-question")[0]!.textContent === "Question 0");
  await until(() => paneView().scroller.scrollTop === 0);
  const pages = bridge.calls("chatOpen").filter(([{ beforeMessageId }]) => beforeMessageId);
  assert.ok(pages.length < 5, "the pages are large ones");
  await atRest();
  assert.ok(all(".agent-question").length < 100, `${all(".agent-question").length} are drawn`);
  assert.equal(ticks()[0]!.matches(".is-first"), false);

  await scrollTo(paneView().scroller.scrollHeight / 2);
  await until(() =>
    all(".agent-turn-later").every((room) => Math.abs(room.getBoundingClientRect().top) > 2000),
  );
});
