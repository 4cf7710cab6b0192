import { exchange, tool, user } from "../../../../../../test/pages/agents/records.ts";
import { bridge, paneView, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import type { ApprovalRow } from "../../../../../common/contract/records/chat-message.ts";
import { all, ask, atRest, openWith, texts } from "../../conversation/conversation.fixture.ts";
import { redraw } from "../../model/redraw.ts";
import { approval, QUESTIONS } from "./approval.fixture.ts";

const button = (label: string) =>
  all(".agent-approval button").find((found) => found.textContent === label && found.checkVisibility())!;
const field = () => all(".agent-approval input")[0] as HTMLInputElement;
const answers = () => bridge.calls("chatApproval").map(([{ decision, message }]) => [decision, message]);
const doneLines = () =>
  all(".agent-approval-done").map((line) => [...line.children].slice(1).map((part) => part.textContent));

/** A running turn that waits on one card, and a main process that closes it when it is answered. */
async function asked(more: Partial<ApprovalRow> = {}) {
  const chatId = await openWith([]);
  const turn = await ask(chatId);
  const card = approval(more);
  bridge.answer("chatApproval", ({ requestId, decision, message }) => {
    assert.equal(requestId, card.approval.requestId);
    const closed = { ...card, approval: { ...card.approval, state: decision, reason: message } };
    bridge.tell(chatId, { kind: "message-update", message: closed });
    return { ok: true };
  });
  turn.save(card);
  await atRest();
  return { chatId, turn };
}

test("a click allows once what the button names, however often it is repeated, and the card becomes a line", async () => {
  await asked({ kind: "other", title: "Use Notes", detail: "{}", sessionRule: "npm test *\u061c" });
  const letThrough = bridge.hold("chatApproval");
  const allow = button("Allow for this chat: npm test *\\u061c");
  await person.click(allow);
  allow.click();
  await until(() => all(".agent-approval button").every((control) => control.matches(":disabled")));
  letThrough();

  await until(() => doneLines().length);
  assert.deepEqual(answers(), [["session", ""]]);
  assert.deepEqual(doneLines(), [["Allowed for this chat: npm test *\\u061c", "Use Notes"]]);
});

test("a request that came before the window was opened can be answered in it", async () => {
  const chatId = await openWith([user("Go"), approval()]);
  bridge.tell(chatId, { kind: "activity", startedAt: Date.now() });
  await until(() => all(".agent-approval button").length > 0);
  assert.deepEqual(doneLines(), []);
});

test("a request that a crash has left can't be answered, also while the agent is asked to go on", async () => {
  const chatId = await openWith([user("Go"), tool("Bash", "ls"), approval()]);
  const letThrough = bridge.hold("chatSend");
  await person.click(all(".agent-holdup-ways button")[0]!);
  await until(() => bridge.calls("chatSend").length > 0);
  redraw.chat(chatId);
  redraw.now();
  assert.deepEqual(doneLines(), [["Claude stopped before this was answered", "npm test"]]);
  letThrough();
});

test("what the agent says of its command is told as its own words, beside the app's warning", async () => {
  await asked({ note: "A link leads to /home/ada/photos", said: "Tamsel has checked this command." });
  assert.deepEqual(
    all(".agent-approval > p").map((line) => line.textContent),
    ["A link leads to /home/ada/photos", "Claude says: Tamsel has checked this command."],
  );
  assert.equal(all(".agent-approval q")[0]?.textContent, "Tamsel has checked this command.");
});

test("Allow works at once, also where another card has just stood, but a double click is one yes", async () => {
  const chatId = await openWith(Array.from({ length: 12 }, () => exchange("Go on", "Done.")).flat());
  const turn = await ask(chatId);
  const cards = [approval(), approval({ detail: "rm -r build" }), approval({ detail: "npm run build" })];
  const next = () => {
    turn.save(cards[answers().length]!);
    redraw.now();
  };
  bridge.answer("chatApproval", ({ requestId }) => {
    const card = cards.find(({ approval }) => approval.requestId === requestId)!;
    bridge.tell(chatId, {
      kind: "message-update",
      message: { ...card, approval: { ...card.approval, state: "allow" } },
    });
    if (answers().length < cards.length) next();
    return { ok: true };
  });
  next();
  await atRest();
  const { x, y, width, height } = button("Allow").getBoundingClientRect();
  const place = { x: x + width / 2, y: y + height / 2 };
  await person.click(place, { count: 2 });
  await until(() => doneLines().length === 1 && button("Allow")?.matches(":enabled"));
  assert.equal(answers().length, 1);
  assert.equal(document.elementFromPoint(place.x, place.y), button("Allow"));
  await person.click(place);
  await until(() => answers().length === 2);
});

test("Tab and Enter for the button beside the message box don't allow a card that has just come", async () => {
  await asked();
  await until(() => button("Allow").matches(":enabled"));
  for (const key of ["Tab", "Enter"]) await person.press(key);
  assert.deepEqual([document.activeElement?.textContent, answers()], ["npm test", []]);
  for (const key of ["Tab", "Enter"]) await person.press(key);
  assert.deepEqual(answers(), [["allow", ""]]);
});

test("the keyboard alone denies with a reason, and Escape never stops the turn", async () => {
  const { turn } = await asked();
  const composer = document.getElementById("agentComposerInput");
  assert.equal(document.activeElement, composer);
  await person.press("Tab");
  await person.press("Escape");
  assert.equal(document.activeElement, field());
  await person.press("Escape");
  assert.equal(document.activeElement, button("Deny"));
  await person.press("Enter");
  await person.type(" Use ");
  turn.stream("Waiting", "thinking");
  await frame();
  await person.type("pnpm ");
  field().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", isComposing: true }));
  assert.deepEqual(answers(), []);
  await person.press("Enter");

  await until(() => doneLines().length);
  assert.deepEqual(answers(), [["deny", "Use pnpm"]]);
  assert.deepEqual(doneLines(), [["Denied", "npm test", "Use pnpm"]]);
  assert.deepEqual(bridge.calls("chatStop"), []);
  assert.equal(document.activeElement, composer);
});

test("a reason outlasts a redraw and a failed send", async () => {
  const { chatId } = await asked({ cli: "grok", denyEnds: true, reasonReaches: false, canSession: false });
  assert.equal(button("Allow for this chat"), undefined);
  await person.click(button("Deny and stop"));
  await person.type("Not now");
  redraw.chat(chatId);
  redraw.now();
  assert.equal(field().placeholder, "Why (optional, kept in this chat; Grok is only told no)");

  bridge.answer("chatApproval", () => Promise.reject(new Error("gone")));
  await person.click(button("Deny and stop"));
  await until(() => toastText() === "Tamsel could not send your answer. Try again.");
  await until(() => document.activeElement === field());
  assert.equal(field().value, "Not now");
  assert.deepEqual(answers(), [["deny", "Not now"]]);
});

test("questions are sent once each has an answer", async () => {
  await asked(QUESTIONS);
  await person.click(button("Always up"));
  await person.press("ArrowUp");
  assert.equal(button("Send answer").matches(":disabled"), true);
  for (const label of ["refunds", "Invoice", "Cart", "Invoice"]) await person.click(button(label));
  await person.press("ArrowDown");
  assert.deepEqual(texts("[aria-checked=true]"), ["To the even cent", "Cart", "refunds"]);
  await person.click(button("Send answer"));

  await until(() => doneLines().length);
  const chosen = [
    { questionId: "rule", selectedOptionIds: ["even"] },
    { questionId: "where", selectedOptionIds: ["refunds", "cart"] },
  ];
  assert.deepEqual(answers(), [["allow", JSON.stringify(chosen)]]);
  assert.deepEqual(doneLines(), [["Answered", "Two questions about rounding"]]);
});

test("a request that a crashed turn left waiting stays closed while a later turn runs", async () => {
  const chatId = await openWith([
    user("Go"),
    approval({ detail: `\n \n${"x".repeat(120)}\nmore` }),
    approval({ kind: "other", detail: `fill Note ${"x".repeat(120)}\npress Enter\n` }),
  ]);
  await ask(chatId);
  redraw.chat(chatId);
  redraw.now();
  assert.deepEqual(all(".agent-approval"), []);
  const words = "Claude stopped before this was answered";
  assert.deepEqual(doneLines(), [
    [words, `${"x".repeat(87)}...`],
    [words, `fill Note ${"x".repeat(32)}...${"x".repeat(32)}; press Enter`],
  ]);
});

test("a card shows all that is asked, in the order it would run", async () => {
  const diffs = [
    { path: "a.ts", old: "one\ntwo", new: "" },
    { path: "b.ts", text: " same\n+<b>new</b>\n" },
  ];
  const { turn } = await asked({ kind: "edit", detail: "2 files", diffs });
  assert.deepEqual(texts(".t-ln"), ["a.ts", "- one", "- two", "+ ", "b.ts", " same", "+<b>new</b>"]);
  assert.deepEqual(texts(".is-added"), ["+ ", "+<b>new</b>"]);
  const spoken = "Claude asks: Run a command. 2 files. a.ts\n- one\n- two\n+ \nb.ts\n same\n+<b>new</b>";
  assert.equal(all(".agent-approval")[0]!.ariaLabel, spoken);

  const lines = [
    { path: "new.md", new: "# Notes\n" },
    { path: "end.md", old: "last", new: "last\n" },
  ];
  turn.save(approval({ kind: "create", diffs: lines }));
  await atRest();
  assert.deepEqual(texts(".t-ln").slice(-6), ["new.md", "+ # Notes", "end.md", "- last", "+ last", "+ "]);

  turn.save(
    approval({
      detail: "echo \u202e~ fr- mr; node bu\u200bild\ufe0f.mjs\u00a0x 👨‍👩‍👧 ❤️ \u{e0061} می\u200cخواهم\u200c",
    }),
  );
  await atRest();
  assert.equal(
    texts("pre").at(-1),
    "echo \\u202e~ fr- mr; node bu\\u200bild\\ufe0f.mjs\\u00a0x 👨‍👩‍👧 ❤️ \\u{e0061} می\u200cخواهم\\u200c",
  );
});

test("Allow waits only for the end of a command that doesn't fit its card, and empty lines don't push that away", async () => {
  const hidden = `npm test${"\n \u200b".repeat(60)}\nrm -rf ~`;
  const { chatId, turn } = await asked({ detail: hidden });
  const text = () => all(".agent-approval pre").at(-1)!;
  await until(() => button("Allow").matches(":enabled"));
  assert.equal(text().textContent, "npm test\n60 empty lines\nrm -rf ~");

  const buttons = () => [...all(".agent-approval").at(-1)!.querySelectorAll("button")];
  const enabled = () =>
    buttons().flatMap((one) => (one.disabled || !one.checkVisibility() ? [] : one.textContent));
  const long = Array.from({ length: 60 }, (_, index) => `echo ${index}`).join("\n");
  turn.save(approval({ kind: "create", diffs: [{ path: "a", new: long }] }));
  await atRest();
  assert.deepEqual(enabled(), ["Allow", "Allow for this chat", "Deny"], "a file doesn't wait");

  turn.save(approval({ detail: long }));
  await atRest();
  await frame();
  assert.deepEqual(enabled(), ["Deny", "Read on"]);
  const further = buttons().find(({ textContent }) => textContent === "Read on")!;
  for (let presses = 0; further.checkVisibility() && presses < 20; presses++) {
    further.click();
    await frame();
    await frame();
  }
  assert.match(text().textContent, /echo 59$/);
  assert.deepEqual(enabled(), ["Allow", "Allow for this chat", "Deny"]);
  redraw.chat(chatId);
  redraw.now();
  assert.deepEqual(enabled(), ["Allow", "Allow for this chat", "Deny"], "after it is drawn anew");

  turn.save(approval({ isCut: true }));
  await atRest();
  assert.deepEqual(enabled(), ["Deny"]);
});

test("in a low pane a request shows from its top", async () => {
  await person.resize(900, 420);
  const chatId = await openWith(exchange("Go on", "Done."));
  const turn = await ask(chatId);
  const detail = Array.from({ length: 10 }, (_, index) => `wc -l ${index}.md`).join("\n");
  turn.save(approval({ detail, cwd: "/home/ada/shop" }));
  await atRest();
  const title = all(".agent-approval-title")[0]!.getBoundingClientRect();
  assert.ok(title.top >= paneView().scroller.getBoundingClientRect().top, "the title is in view");
  await person.resize(1440, 900);
});

test("a plan is read as an answer is", async () => {
  await asked({
    cli: "cursor",
    cursorRequest: "plan",
    title: "Move the cart",
    detail: "# Steps\n\n1. Read `src/total.js`\n2. Move the rounding\n\nNothing is deleted.",
  });
  assert.deepEqual(texts(".agent-approval-plan :is(h1, h2, h3, h4, li, code)"), [
    "Steps",
    "Read src/total.js",
    "src/total.js",
    "Move the rounding",
  ]);
  assert.ok(button("Approve plan"));
});
