/** A long chat in the whole Agents view, on the scripted bridge. Every time includes the layout it causes. */

import type { ChatMessage } from "../../../src/common/contract/records/chat-message.ts";
import {
  ask,
  atRest,
  exchanges,
  openWith,
  RICH_ANSWER,
  scrollTo,
} from "../../../src/pages/dashboard/agents/conversation/conversation.fixture.ts";
import { loadChat } from "../../../src/pages/dashboard/agents/model/chats/chat-loading.ts";
import { loaded } from "../../../src/pages/dashboard/agents/model/chats/loaded-chats.ts";
import { openChat } from "../../../src/pages/dashboard/agents/model/chats/open-chat.ts";
import { openInSplit } from "../../../src/pages/dashboard/agents/model/chats/split.ts";
import { redraw } from "../../../src/pages/dashboard/agents/model/redraw.ts";
import {
  fenced,
  SAMPLE_CHARTS,
} from "../../../src/pages/dashboard/agents/turns/drawings/drawings.fixture.ts";
import { ms, percentile } from "../../bench/figures.ts";
import { chatRecord, closing, said, tool, user } from "../agents/records.ts";
import { bridge, paneView } from "../agents/view.ts";
import { frame, person, record, test, until } from "../harness.ts";

const MEGABYTE = 1 << 20;

function longChat(): ChatMessage[] {
  const turn = (index: number) => [
    user(`Question ${index}`),
    said("Let me look.", { phase: "commentary" }),
    ...Array.from({ length: 6 }, () => tool("Read", "src/checkout/cart-total.ts")),
    said(RICH_ANSWER, { phase: "final_answer" }),
    closing({ at: 1 }),
  ];
  return Array.from({ length: 200 }, (_, index) => turn(index)).flat();
}

/** The time from a change until the page is laid out with it. */
async function timed(change: () => unknown): Promise<number> {
  await frame();
  // Layout that earlier animations have left for this frame must not count as the change's cost.
  void paneView().column.offsetHeight;
  const started = performance.now();
  await change();
  redraw.now();
  void paneView().column.offsetHeight;
  return performance.now() - started;
}

function recordTimes(what: string, times: number[], limit: number): void {
  const median = percentile(times, 0.5);
  const against = `limit ${limit} ms; slowest of ${times.length}: ${ms(Math.max(...times))}`;
  record({ what, measured: ms(median), against, holds: median < limit });
}

test("a chat of 2,000 messages", async () => {
  const long = chatRecord({ messages: longChat() });
  const shortId = await openWith(exchanges(1), [long]);
  const openings: number[] = [];
  for (let round = 0; round < 7; round++) {
    await openChat(shortId);
    loaded.chatById.delete(long.id);
    openings.push(await timed(() => openChat(long.id)));
  }
  recordTimes("Opening a chat of 2,000 messages", openings, 150);

  loaded.chatById.set(long.id, structuredClone(long));
  const whole = await timed(() => redraw.chat(long.id));
  record({ what: "Whole redraw with all 2,000 paged in", measured: ms(whole), against: "200 long answers" });

  const turn = await ask(long.id);
  const rows = [...paneView().column.querySelectorAll(".agent-turn > *")];
  const draws: number[] = [];
  const events: number[] = [];
  for (let step = 0; step < 30; step++) {
    events.push(await timed(() => turn.save(tool("Bash", `make ${step}`))));
    draws.push(
      await timed(() => {
        loaded.chatById.get(long.id)!.messages.push(tool("Bash", `test ${step}`));
        redraw.chatLive(long.id);
      }),
    );
  }
  recordTimes("Live redraw with all 2,000 paged in", draws, 8);
  recordTimes("The same as an event, with the sidebar's redraw", events, 16);
  const lost = rows.filter((row) => !row.isConnected).length;
  record({
    what: "Rows rebuilt by those redraws",
    measured: String(lost),
    against: `of ${rows.length}`,
    holds: !lost,
  });
});

test("a switch between chats that are held", async () => {
  const other = chatRecord({ messages: longChat().slice(0, 50) });
  const chatIds = [await openWith(longChat().slice(0, 50), [other]), other.id];
  await openChat(other.id);
  const reads = () => bridge.calls("chatOpen").length + bridge.calls("chatList").length;
  const before = reads();
  const switches: number[] = [];
  for (let round = 0; round < 20; round++) {
    await frame();
    switches.push(await timed(() => openChat(chatIds[round % 2]!)));
  }
  recordTimes("Switch to a held chat of five long answers", switches, 16.7);
  const read = reads() - before;
  record({
    what: "Reads caused by those switches",
    measured: String(read),
    against: "limit 0",
    holds: !read,
  });
});

test("the way through a chat of 2,000 messages", async () => {
  await person.resize(1200, 700);
  const long = chatRecord({ messages: longChat() });
  const shortId = await openWith(exchanges(1), [long]);
  await openChat(long.id);
  loaded.chatById.set(long.id, structuredClone(long));
  redraw.chat(long.id);
  await atRest();

  await scrollTo(2000);
  const started = performance.now();
  for (let frames = 0; frames < 240; frames++) {
    paneView().scroller.scrollTop += 40;
    await frame();
  }
  const rate = 240 / ((performance.now() - started) / 1000);
  record({
    what: "Frames a second, scrolling 2,000 messages with rail and pinned question",
    measured: rate.toFixed(1),
    against: "60",
    holds: rate > 57,
  });

  const openings: number[] = [];
  for (let round = 0; round < 5; round++) {
    await openChat(shortId);
    await frame();
    openings.push(await timed(() => openChat(long.id)));
  }
  recordTimes("Reopening a chat of 2,000 messages far up", openings, 260);
});

test("hostile fences", async () => {
  const id = (index: number) => `n${index % 40}`;
  const densest = {
    nodes: Array.from({ length: 40 }, (_, index) => ({ id: id(index), title: "word ".repeat(16) })),
    edges: Array.from({ length: 80 }, (_, index) => ({
      from: id(index < 40 ? index : 0),
      to: id(index + 1),
      label: "x".repeat(40),
    })),
  };
  const answers = [
    fenced("diagram", densest),
    fenced("chart", { type: "scatter", data: Array.from({ length: 5000 }, (_, x) => [x, x % 97]) }),
    `${fenced("chart", SAMPLE_CHARTS[0])}\n`.repeat(300),
    ...["chart", "diagram", "choices"].map((word) => `\`\`\`${word}\n${"{".repeat(150_000)}\n\`\`\``),
    `Sources:\n${"- a/b.ts\n".repeat(15_000)}`,
  ];
  const times: number[] = [];
  for (const answer of answers) {
    const turn = await ask(await openWith([]));
    const started = performance.now();
    turn.end(answer);
    await frame();
    await until(() => !document.querySelector("[data-waiting-fence]"));
    for (let frames = 0; frames < 3; frames++) await frame();
    times.push(performance.now() - started);
  }
  const slowest = Math.max(...times);
  record({
    what: "An answer of hostile fences",
    measured: ms(slowest),
    against: `limit 2 s; the slowest of ${times.map(ms).join(", ")}`,
    holds: slowest < 2000,
  });
});

test("a long answer", async () => {
  const turn = await ask(await openWith([]));
  const paints = async (words: string) => {
    const times: number[] = [];
    await atRest();
    for (let paint = 0; paint < 20; paint++) {
      paneView().nextStreamPaint = 0;
      times.push(await timed(() => turn.stream(words)));
    }
    return times;
  };
  turn.stream(`${RICH_ANSWER}\n\n`.repeat(100));
  recordTimes("One paint at the end of a 100 KB answer", await paints("some more words "), 16);
  turn.stream(`\n\n\`\`\`ts\n${'const total = lines.reduce(add, 0); // "cents"\n'.repeat(400)}`);
  recordTimes("One paint at the end of 400 lines of code", await paints("let more = 1;\n"), 16);
  turn.stream(`\`\`\`\n\n${"x".repeat(MEGABYTE)}`);
  recordTimes("One paint at the end of a megabyte in one word", await paints("x"), 200);
});

test("hostile text", async () => {
  const patterns = ["x", "ب", ":codex-a[", "<SYSTEM_MESSAGE>", " ", "`", "\u202e👩‍👧 "];
  const times: number[] = [];
  for (const pattern of patterns) {
    const text = `a${pattern.repeat(MEGABYTE / pattern.length)}`;
    const turn = bridge.begin(await openWith([]));
    const time = await timed(() => {
      for (const message of [user(text), tool("Bash", text), said(text), closing()]) turn.save(message);
    });
    const laidOut = performance.now();
    for (let frames = 0; frames < 3; frames++) await frame();
    times.push(time + performance.now() - laidOut);
  }
  const slowest = Math.max(...times);
  record({
    what: "A turn of hostile megabytes without a line break",
    measured: ms(slowest),
    against: `limit 2 s; the slowest of ${times.map(ms).join(", ")}`,
    holds: slowest < 2000,
  });
});

test("eight chats streaming", async () => {
  await person.resize(1600, 1000);
  const others = Array.from({ length: 7 }, () => chatRecord({ messages: exchanges(5) }));
  const chatIds = [await openWith(exchanges(5), others), ...others.map(({ id }) => id)];
  await Promise.all(chatIds.map((chatId) => loadChat(chatId)));
  const turns = chatIds.map((chatId) => bridge.begin(chatId));
  for (const turn of turns) turn.save(user("Go on"));

  const text = `${RICH_ANSWER}\n\n`.repeat(8);
  let sent = 0;
  const streamPiece = (streaming: typeof turns) => {
    for (const turn of streaming) turn.stream(text.slice(sent, sent + 12));
    sent += 12;
  };
  const recordRate = async (what: string) => {
    await atRest();
    const started = performance.now();
    for (let frames = 0; frames < 240; frames++) {
      streamPiece(turns);
      await frame();
    }
    const rate = 240 / ((performance.now() - started) / 1000);
    record({
      what,
      measured: rate.toFixed(1),
      against: "60, at 12 characters a frame in each chat",
      holds: rate > 57,
    });
  };
  await recordRate("Frames a second, eight chats streaming, one shown");

  await person.resize(1440, 900);
  for (const chatId of [...chatIds.slice(1, 4), chatIds[0]!]) await openInSplit(chatId);
  await recordRate("Frames a second, eight chats streaming, four shown");

  const waits: number[] = [];
  for (let round = 0; round < 10; round++) {
    await atRest();
    await new Promise((resolve) => setTimeout(resolve));
    streamPiece(turns.slice(1));
    turns[0]!.stream(` word${round}`);
    let frames = 0;
    for (; !paneView().column.textContent.includes(`word${round}`); frames++) await frame();
    waits.push(frames);
  }
  const longest = Math.max(...waits);
  record({
    what: "Frames until words after a pause show",
    measured: String(longest),
    against: "limit 2",
    holds: longest <= 2,
  });
});
