import type { ScriptedTurn } from "../../../../../../test/pages/agents/bridge.ts";
import {
  chatRecord,
  closing,
  exchange,
  said,
  tool,
  user,
} from "../../../../../../test/pages/agents/records.ts";
import { bridge, paneView } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import { loaded } from "../../model/chats/loaded-chats.ts";
import { openChat } from "../../model/chats/open-chat.ts";
import { element } from "../../model/frame.ts";
import { redraw } from "../../model/redraw.ts";
import { plainMessage } from "../../model/sending/composer-message.ts";
import { state } from "../../model/state.ts";
import { sendNext, stopAsked } from "../../model/work/chat-work.ts";
import {
  all,
  ask,
  atRest,
  exchanges,
  inEveryFrame,
  openWith,
  prose,
  RICH_ANSWER,
  scrollTo,
  spread,
  texts,
  topOf,
} from "../conversation.fixture.ts";
import { nextDraw } from "./draw-scrolling.ts";
import { distanceToEnd } from "./scroll-position.ts";

const view = () => paneView();
const gap = () => distanceToEnd(view().scroller);
const scrollBy = (pixels: number) => scrollTo(view().scroller.scrollTop + pixels);
const viewTop = () => view().scroller.getBoundingClientRect().top;

async function stream(turn: ScriptedTurn, text: string): Promise<void> {
  for (let at = 0; at < text.length; at += 90) {
    turn.stream(text.slice(at, at + 90));
    await frame();
  }
}

async function work(turn: ScriptedTurn, steps: number): Promise<void> {
  for (let step = 0; step < steps; step++) {
    turn.save(said(`Step ${step} is next.`, { phase: "commentary" }));
    turn.save(tool("Bash", `make step-${step}`));
    await frame();
  }
}

async function wholeTurn(turn: ScriptedTurn): Promise<void> {
  turn.stream("Where to begin?", "thinking");
  await work(turn, 4);
  await stream(turn, RICH_ANSWER);
  turn.end(RICH_ANSWER);
}

function assertStill(tops: number[]): void {
  assert.ok(tops.length > 3 && spread(tops) < 0.5, `It moved: ${[...new Set(tops)].join(", ")}`);
}

test("who follows is at the end in every frame of a turn", async () => {
  const turn = await ask(await openWith(exchanges(4)));
  const gaps = await inEveryFrame(gap, () => wholeTurn(turn));
  assert.ok(gaps.length > 20 && Math.max(...gaps) <= 1, `Left behind by ${Math.max(...gaps)} px`);
  assert.ok(view().jumpButton.hidden);
});

test("who scrolled up is not moved in any frame of a turn, nor by a whole redraw", async () => {
  const chatId = await openWith(exchanges(5));
  const turn = await ask(chatId);
  await scrollBy(-600);
  const tops = await inEveryFrame(
    () => topOf("Question 3"),
    async () => {
      await wholeTurn(turn);
      await frame();
      redraw.chat(chatId);
    },
  );
  assertStill(tops);

  await person.click(view().jumpButton);
  assert.ok(gap() <= 1 && view().following && view().jumpButton.hidden);
  assert.equal(document.activeElement, element("agentComposerInput"));
});

test("a message that grows above the reader does not push their line", async () => {
  const messages = exchanges(5);
  const chatId = await openWith(messages);
  await scrollBy(-300);
  const grow = () =>
    bridge.tell(chatId, { kind: "message-update", message: { ...messages[1]!, text: prose(9) } });
  assertStill(await inEveryFrame(() => topOf("Answer 4 0"), grow));
});

test("a slow hand gets away from the end while words arrive", async () => {
  const turn = await ask(await openWith(exchanges(4)));
  await stream(turn, prose(1));
  await atRest();
  await scrollBy(-4);
  assertStill(
    await inEveryFrame(
      () => topOf("And now?"),
      () => stream(turn, prose(3)),
    ),
  );

  await scrollBy(gap() - 6);
  assert.ok(view().following, "coming back within a few pixels follows again");
});

for (const reader of ["follows", "is further up"]) {
  test(`streamed words become the saved answer without a jump for a reader who ${reader}`, async () => {
    const turn = await ask(await openWith(exchanges(4)));
    await work(turn, 5);
    turn.stream("One more thought.", "thinking");
    turn.stream(RICH_ANSWER);
    await atRest();
    if (reader !== "follows") await scrollBy(topOf("The checkout total") - viewTop() - 60);
    assert.equal(view().following, reader === "follows");

    const seen = await inEveryFrame(
      () => ({
        first: topOf("The checkout total"),
        last: topOf("All 48"),
        shell: all(".agent-turn-folding")[0]?.offsetHeight,
      }),
      async () => {
        turn.save(said(RICH_ANSWER, { phase: "final_answer" }));
        await frame();
        turn.save(closing());
        await frame();
        await frame();
        bridge.tell(state.activeChatId!, { kind: "turn-end", ok: true });
      },
    );
    assertStill(seen.map(({ first }) => first));
    assertStill(seen.map(({ last }) => last));
    const heights = seen.flatMap(({ shell }) => shell ?? []);
    assert.ok(heights[0]! > 200, "the work closes on screen");
    assert.deepEqual(
      heights,
      heights.toSorted((one, other) => other - one),
    );
    assert.deepEqual(texts(".agent-turn-folding, .agent-msg-tool"), []);
  });
}

test("work that is being read stays open and in place when its turn ends", async () => {
  const turn = await ask(await openWith(exchanges(2)));
  await work(turn, 24);
  turn.stream("Done.");
  await atRest();
  await scrollBy(topOf("Step 6") - viewTop() - 2);
  assertStill(
    await inEveryFrame(
      () => topOf("Step 6"),
      () => turn.end("Done."),
    ),
  );
});

test("a conversation that gets shorter at its end lets the view down gently", async () => {
  const chatId = await openWith(exchanges(4));
  const last = loaded.chatById.get(chatId)!.messages.at(-2)!;
  const before = topOf("Question 3");
  bridge.tell(chatId, { kind: "message-update", message: { ...last, text: prose(1) } });
  redraw.now();
  assert.equal(topOf("Question 3"), before);
  await atRest();
  assert.ok(topOf("Question 3") > before + 100 && gap() <= 1 && view().following);
});

test("a send from far up glides over the last screen only, and never backwards", async () => {
  await openWith(exchanges(5, 8));
  await scrollTo(200);
  await person.type("One more thing");
  const seen = await inEveryFrame(
    () => ({ top: view().scroller.scrollTop, gap: gap() }),
    async () => {
      await person.press("Enter");
      await until(() => texts(".agent-question").includes("One more thing"));
    },
  );
  const moving = seen.filter(({ top }) => top !== 200);
  const tops = moving.map(({ top }) => top);
  assert.deepEqual(
    tops,
    tops.toSorted((one, other) => one - other),
  );
  assert.ok(
    moving[0]!.gap > 100 && moving[0]!.gap <= view().scroller.clientHeight + 1,
    `began ${moving[0]!.gap} px away`,
  );
  assert.ok(gap() <= 1 && view().following);
});

test("a sent message stands where it will stay before the main process has saved it", async () => {
  await openWith(exchanges(5));
  const letThrough = bridge.hold("chatSend");
  await person.type("One more thing");
  await person.press("Enter");
  const row = () => all(".agent-msg-user-row").at(-1)!;
  await until(() => row().textContent.startsWith("One more thing"));
  await atRest();
  assert.ok(row().inert, "its buttons wait for the saved message");
  const seen = await inEveryFrame(
    () => ({ top: topOf("One more thing"), motions: row().getAnimations().length }),
    async () => {
      letThrough();
      await until(() => !row().inert);
    },
  );
  assertStill(seen.map(({ top }) => top));
  assert.ok(seen.every(({ motions }) => motions === 0));
  assert.equal(texts(".agent-question").filter((words) => words === "One more thing").length, 1);
});

test("a send in another chat leaves the one being read alone", async () => {
  const other = chatRecord();
  const chatId = await openWith(exchanges(5), [other]);
  await scrollTo(300);
  nextDraw.forceScroll = other.id;
  redraw.chat(chatId);
  await atRest();
  assert.equal(view().scroller.scrollTop, 300);
});

test("the view stands still between a steered turn's end and the message it was stopped for", async () => {
  const chatId = await openWith(exchanges(4));
  const turn = await ask(chatId);
  await work(turn, 2);
  turn.stream(prose(3));
  await atRest();
  sendNext(chatId, plainMessage("Do this instead", {}));
  stopAsked(chatId, { forMessage: true });
  // No message is queued here, so a poll that found the chat idle would rightly end the wait for one.
  bridge.answer("chatProcesses", () => ({ ok: false, error: "Not now." }));
  const stop = () => {
    turn.end("", { ok: false, stopped: true });
    // The view lets go by itself after four seconds, which a busy computer may need for these frames.
    clearTimeout(view().hold!.timer);
  };
  assertStill(await inEveryFrame(() => topOf("And now?"), stop));
  assert.ok(all(".agent-turn-work[open]").length === 1, "the work that was being watched stays open");

  await ask(chatId, "Do this instead");
  assert.ok(gap() <= 1 && view().hold === null && view().column.style.minHeight === "");
});

test("a narrower pane changes nobody's mind about following", async () => {
  await openWith(exchanges(5));
  await person.resize(700, 600);
  await atRest();
  assert.ok(gap() <= 1 && view().following);
  await scrollBy(-500);
  await person.resize(1000, 700);
  await atRest();
  assert.ok(!view().following);
});

test("a reader further up keeps their line when the text wraps anew", async () => {
  await openWith(exchanges(8, 14));
  await person.resize(1400, 700);
  await atRest();
  await scrollBy(topOf("Answer 5 7") - viewTop() + 5);
  for (const width of [640, 1400, 900]) {
    await person.resize(width, 700);
    await atRest();
    const top = topOf("Answer 5 7") - viewTop();
    assert.ok(Math.abs(top + 5) < 15, `${width} px wide: ${top}`);
  }
});

test("opening a fold keeps its line under the pointer", async () => {
  const tools = Array.from({ length: 40 }, (_, index) => tool("Read", `file-${index}.ts`));
  await openWith([...exchanges(3), user("Read them all"), ...tools, said("Done."), closing()]);
  const summary = all(".agent-turn-work > summary")[0]!;
  assertStill(
    await inEveryFrame(
      () => summary.getBoundingClientRect().top,
      () => person.click(summary),
    ),
  );
  assert.equal(all(".agent-msg-tool").length, 40);
});

test("a chat left further up opens there again, even when it has to be read anew", async () => {
  const other = chatRecord({ messages: exchange("Elsewhere", "Yes.") });
  const chatId = await openWith(exchanges(12), [other]);
  await scrollTo(0);
  await atRest();
  await scrollBy(topOf("Question 4") - viewTop() + 37);
  const top = topOf("Question 4");

  for (const dropped of [false, true]) {
    await openChat(other.id);
    await atRest();
    if (dropped) loaded.chatById.delete(chatId);
    await openChat(chatId);
    await atRest();
    assert.ok(Math.abs(topOf("Question 4") - top) <= 1 && !view().following, `dropped: ${dropped}`);
  }

  await scrollBy(gap());
  await openChat(other.id);
  await openChat(chatId);
  await atRest();
  assert.ok(gap() <= 1 && view().following);
});

for (const reader of ["follows", "is further up"]) {
  test(`who ${reader} finds it so after a turn that ran while another screen was shown`, async () => {
    const turn = await ask(await openWith(exchanges(5)));
    if (reader !== "follows") await scrollBy(-600);
    const top = topOf("Question 3");
    const screen = document.querySelector("main")!;
    screen.hidden = true;
    await wholeTurn(turn);
    await atRest();
    screen.hidden = false;
    await atRest();
    assert.ok(reader === "follows" ? gap() <= 1 : topOf("Question 3") === top);
  });
}

test("scrolling up through turns that were at rest moves the text by exactly what was scrolled", async () => {
  await openWith(exchanges(5, 14));
  const distance = () => topOf("Question 4") + view().scroller.scrollTop;
  const before = [distance(), view().scroller.scrollHeight];
  while (view().scroller.scrollTop > 0) await scrollBy(-700);
  assert.deepEqual([distance(), view().scroller.scrollHeight], before);
});

test("a long run of tools stands still for a reader while more come, and has its true height on the way up", async () => {
  const hunks = [{ oldStart: 1, newStart: 1, lines: ["+one", "+two"] }];
  const edit = {
    files: [{ path: "cart.ts", kind: "update" as const, added: 2, removed: 0, hunks, more: 0 }],
    moreFiles: 0,
  };
  const turn = await ask(await openWith([]));
  const more = async (name: string) => {
    for (let at = 0; at < 130; at++) turn.save(tool("Edit", `${name}-${at}.ts`, at % 10 ? {} : { edit }));
    await frame();
    await frame();
  };
  await more("one");
  await more("two");
  await atRest();
  assert.equal(new Set(texts(".agent-msg-tool")).size, 260);

  const row = all(".agent-msg-tool")[100]!;
  const top = () => row.getBoundingClientRect().top;
  const distance = () => top() + view().scroller.scrollTop;
  const before = distance();
  while (top() < viewTop()) await scrollBy(-700);
  assertStill(await inEveryFrame(top, () => more("three")));
  while (view().scroller.scrollTop > 0) await scrollBy(-700);
  assert.equal(distance(), before);
});
