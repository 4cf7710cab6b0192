import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import type { ControlEnd } from "../../../common/contract/records/voice.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import { readText } from "./read-text.ts";
import { createWrenMacWorker } from "./worker.ts";

/** A control that is on from the first acting step, and answers what the test says. */
function openWorker() {
  const clock = turnedClock();
  const mac = { isOn: false, answer: { ok: true, list: "L1", lines: [] } as Fields };
  const steps: { step: unknown; who?: string | undefined }[] = [];
  const saved: string[] = [];
  function end(reason: ControlEnd = "done") {
    if (!mac.isOn) return { ok: true, active: false } as const;
    mac.isOn = false;
    worker.controlEnded(reason);
    return { ok: true, active: false, reason } as const;
  }
  const worker = createWrenMacWorker({
    clock,
    control: {
      async step(step, options) {
        steps.push({ step, who: options?.who });
        const { step: name } = step as { step: string };
        if (name !== "read" && name !== "list") mac.isOn = true;
        return { ok: true, ...mac.answer, controlling: mac.isOn };
      },
      end,
      isActive: () => mac.isOn,
    },
    capture: async () => ({
      ok: true,
      png: new Uint8Array([1]),
      width: 1568,
      height: 882,
      bounds: { x: 100, y: 0, width: 1920, height: 1080 },
      perPixel: 1.224,
    }),
    newDrop: async (name) => `/drops/${name}`,
    writeFile: async (file) => void saved.push(file),
  });
  const ask = (chat: string, command: string, args: object = {}) => worker.handle({ chat, command, args });
  return { worker, clock, mac, steps, saved, ask, end };
}

const press = (n = 1) => ["press", { n }] as const;

test("one chat acts at a time, the others go on reading", async () => {
  const { ask, steps } = openWorker();
  assert.match((await ask("a", ...press())).text, /^Run tamsel-mac read first, then press a number/);
  await ask("a", "read");
  await ask("b", "read");
  assert.equal((await ask("a", ...press(2))).ok, true);
  assert.deepEqual(steps.at(-1), { step: { step: "press", n: 2, list: "L1" }, who: "A Tamsel agent" });
  assert.match((await ask("b", ...press())).text, /^Another chat or Wren is using the Mac right now/);
  for (const command of ["read", "list", "see"]) assert.equal((await ask("b", command)).ok, true, command);
  await ask("b", "done");
  assert.match((await ask("b", ...press())).text, /^Another chat/, "it had nothing to hand back");
  assert.deepEqual(await ask("a", "done"), { ok: true, text: "The Mac is handed back." });
  assert.equal((await ask("b", ...press())).ok, true);
});

test("a chat that the user stopped gets nothing until the user writes to it", async () => {
  const { worker, ask, end } = openWorker();
  await ask("a", "open", { app: "Mail" });
  await ask("b", "read");
  end("esc");
  for (const command of ["read", "done", "open", "nonsense"])
    assert.match((await ask("a", command)).text, /^The user pressed Esc, which stops you\./, command);
  assert.equal((await ask("b", "read")).ok, true);
  worker.handBack("a");
  assert.equal((await ask("a", "open", { app: "Mail" })).ok, true);
  end("idle");
  assert.equal((await ask("a", "read")).ok, true);
});

test("a stop also answers the step that was under way", async () => {
  const { worker, ask, end } = openWorker();
  const answer = ask("a", "open", { app: "Mail" });
  end("stop");
  assert.match((await answer).text, /^The user pressed Stop/);
  worker.grant("a");
  assert.equal(worker.isStopped("a"), false);
});

test("Wren's job bears its name for a quarter of an hour", async () => {
  const { worker, clock, ask, steps } = openWorker();
  worker.grant("a");
  await ask("a", "open", { app: "Mail" });
  assert.equal(steps.at(-1)?.who, "Wren");
  assert.match((await ask("a", "done")).text, /for Wren to say\.$/);
  await clock.turn(15 * 60_000);
  await ask("a", "open", { app: "Mail" });
  assert.equal(steps.at(-1)?.who, "A Tamsel agent");
});

test("the last step to send, buy or delete is the user's, and an agent can't confirm it", async () => {
  const { mac, ask, steps } = openWorker();
  mac.answer = { ok: false, needsConfirm: true, what: "press Send" };
  const { ok, text } = await ask("a", "key", { keys: "return", confirmed: true });
  assert.equal(ok, false);
  assert.match(
    text,
    /^This step sends, buys or deletes something \(press Send\), which only the user may do/,
  );
  assert.deepEqual(steps.at(-1)?.step, { step: "key", keys: "return" });
});

test("a screenshot is a file, with the way from its pixels to the screen's points", async () => {
  const { ask, saved } = openWorker();
  const { text } = await ask("a", "see");
  assert.deepEqual(saved, ["/drops/screen.png"]);
  assert.match(
    text,
    /One pixel is 1\.224 screen points: click x = 100 \+ pixel x \* 1\.224, y = 0 \+ pixel y/,
  );
});

test("a read is told as text", () => {
  const read = {
    app: "Mail",
    front: false,
    focus: { kind: "field", name: "To" },
    selected: "Dear Sam",
    lines: [
      { window: "Inbox" },
      { heading: "Today" },
      { n: 1, kind: "button", name: "Reply", disabled: true },
      { n: 2, kind: "field", value: "a\nb" },
      { n: 3, kind: "box", name: "All", state: "on", value: 0 },
      { image: "logo" },
      { text: "Hello" },
      { window: "" },
      {},
    ],
    more: true,
    note: "Slow.",
  };
  assert.equal(
    readText(read),
    `Mail (not in front). In focus: field "To".
Selected text:
Dear Sam
== Window: Inbox ==
# Today
[1] button "Reply" (disabled)
[2] field:
    a
    b
[3] box "All" (on) = "0"
(picture: logo)
Hello
Numbers work with press, menu, drag and scroll until the next read, find or list.
The window has more than this read shows: scroll, or find what you need.
Slow.`,
  );
  assert.match(readText(read, "REPLY  disabled"), /\n\[1\] button "Reply" \(disabled\)\nNumbers/);
  assert.match(readText(read, "inbox"), /^Mail.*\nNothing on screen matches "inbox"\./);
  assert.match(
    readText({ lines: [{ window: "W" }], focus: 4 }),
    /^The app in front\. In focus: item 4\.\nNothing on/,
  );
});
