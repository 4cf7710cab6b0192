import { box, fillComposer, PROJECT } from "../../../src/pages/dashboard/agents/composer/composer.fixture.ts";
import { focusComposer } from "../../../src/pages/dashboard/agents/model/chats/message-box.ts";
import { wait } from "../../../src/pages/design/motion.ts";
import { ms, percentile } from "../../bench/figures.ts";
import { chatRecord, exchange } from "../agents/records.ts";
import { bridge, openAgentsView } from "../agents/view.ts";
import { assert, frame, person, record, test } from "../harness.ts";

const DRAFT_CHARS = 20_000;
const TYPED =
  "and then the totals should be worked out once for the whole cart, not for each of its rows. ".repeat(2);
/** Fifteen keys a second: a very fast typist. */
const KEY_GAP_MS = 65;
const LIMIT_MS = 16;

test("typing in a long draft while three chats stream", async () => {
  const history = Array.from({ length: 5 }, () =>
    exchange("Why?", "Because of **this** and `that`.\n\n".repeat(20)),
  );
  const chats = ["a", "b", "c"].map((id) => chatRecord({ id, messages: history.flat() }));
  await openAgentsView({ projects: [PROJECT], chats, open: "a" });
  const paragraph = `${"The cart prices each of its rows apart. ".repeat(10)}\n\n`;
  const pastes = Array.from({ length: 10 }, (_, at) => ({
    token: `[Pasted text #${at + 1} +50 lines]`,
    text: paragraph.repeat(25),
    name: "Pasted text.txt",
    path: `/agent-pastes/${at}`,
  }));
  const text = pastes
    .map(({ token }) => `${token} ${paragraph.repeat(5)}`)
    .join("")
    .slice(0, DRAFT_CHARS);
  fillComposer({ text, attachments: [], pastes });
  focusComposer();

  const turns = chats.map(({ id }) => bridge.begin(id));
  let pieces = 0;
  const streaming = setInterval(() => {
    const piece = ++pieces % 25 ? "some *more* words " : "\n\n";
    for (const turn of turns) turn.stream(piece);
  }, 20);
  const times: number[] = [];
  for (const key of TYPED) {
    const [time] = await Promise.all([timeOfKey(key), wait(KEY_GAP_MS)]);
    times.push(time);
  }
  clearInterval(streaming);

  assert.equal(box().value.length, DRAFT_CHARS + TYPED.length);
  assert.match(document.getElementById("agentChatMessages")!.textContent, /(some more words\s*){100}/);
  const slow = percentile(times, 0.95);
  record({
    what: "A key in a 20,000-character draft with ten tokens, three chats streaming",
    measured: ms(slow),
    against: `at the 95th percentile, of ${LIMIT_MS} ms; median ${ms(percentile(times, 0.5))}`,
    holds: slow < LIMIT_MS,
  });
});

/**
 * The time from the press to the key's last listener, with any wait for a busy page, and then of the whole
 * frame that shows the key, streaming included.
 */
async function timeOfKey(key: string): Promise<number> {
  const { promise, resolve } = Promise.withResolvers<number>();
  let pressedAt = 0;
  const pressed = (event: Event) => {
    pressedAt = event.timeStamp;
  };
  const typed = async () => {
    const handling = performance.now() - pressedAt;
    const frameBegan = await frameWorkStart();
    // Runs once the frame is laid out and painted.
    await scheduler.postTask(() => {}, { priority: "user-blocking" });
    resolve(handling + performance.now() - frameBegan);
  };
  window.addEventListener("keydown", pressed, { capture: true, once: true });
  window.addEventListener("input", typed, { once: true });
  // The key isn't let go. After a release the browser puts every task off until the next frame, and that idle
  // wait would count as work.
  await person.holdDown(key);
  return promise;
}

let frameBeganAt = 0;
// Each callback is asked for a whole frame ahead. So it runs before everything else that is drawn in its
// frame.
void (async () => {
  for (;;) {
    await frame();
    frameBeganAt = performance.now();
  }
})();

async function frameWorkStart(): Promise<number> {
  await frame();
  return frameBeganAt;
}
