import { closing, exchange, said, tool, user } from "../../../../../test/pages/agents/records.ts";
import { bridge, setTheme, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { dialog } from "../../../design/dialog.ts";
import { timedTest } from "../../../design/page.fixture.ts";
import { all, ask, openWith, SHOP, texts } from "../conversation/conversation.fixture.ts";
import { redraw } from "../model/redraw.ts";
import { copyButton } from "./copy-button.ts";
import { retryTurn } from "./retry-turn.ts";

const DELETE = "Delete this message and its answer";

const labelled = (label: string) => all(`[aria-label="${label}"]`);
const dialogButton = (label: string) =>
  [...document.querySelectorAll("[role=alertdialog] button")].find((found) => found.textContent === label)!;

/** Has the main process take `count` messages out, from the one that is named. */
function answerWithCut(operation: "chatDeleteExchange" | "chatRewind", count: number): void {
  bridge.answer(operation, ({ chatId, messageId }) => {
    const chat = bridge.chats.get(chatId)!;
    const from = chat.messages.findIndex(({ id }) => id === messageId);
    return { ok: true, dropped: chat.messages.splice(from, count).length, chat };
  });
}

async function askToDelete(): Promise<void> {
  await until(() => !document.querySelector("[role=alertdialog]"));
  await person.click(labelled(DELETE)[0]!);
  await until(() => document.activeElement === dialogButton("Cancel"));
}

test("Copy takes the whole answer of a turn, and a turn without one has no buttons", async () => {
  await openWith([
    user("Look"),
    tool("Read", "a.ts"),
    closing(),
    ...exchange("Build", "Started."),
    user("The job ended", { origin: "job" }),
    said("Shipped."),
    closing(),
  ]);
  assert.deepEqual(
    all(".agent-turn-footer").map((footer) => footer.querySelectorAll("button").length),
    [0, 3],
  );
  await person.click(labelled("Copy this answer")[0]!);
  await person.click(labelled("Copy this message")[1]!);
  assert.deepEqual(bridge.calls("copyText").flat(), ["Started.\n\nShipped.", "Build"]);
});

test("a copied message has its pasted text, unless the chat came from elsewhere", async () => {
  const token = "[Pasted text #1 +90 lines]";
  const attachments = [{ path: "/agent-pastes/1", name: "log.txt" }];
  for (const [isForeign, copied] of [
    [false, "Read one\ntwo now"],
    [true, `Read ${token} now`],
  ] as const) {
    await openWith([user(`Read ${token} now`, { attachments }), said("Read."), closing()], [], { isForeign });
    bridge.answer("previewReadFile", () => ({ ok: true, content: "one\ntwo" }) as never);
    await person.click(labelled("Copy this message")[0]!);
    await until(() => bridge.calls("copyText").length === 1);
    assert.deepEqual(bridge.calls("copyText").flat(), [copied]);
  }
});

test("Copy takes the words that are drawn as the answer, and leaves no plan or added message in their way", async () => {
  const ends = [
    "Running `npm start` serves the shop.",
    "How many rows are left:\n1024.",
    "If you like, I'll add a test next.",
  ];
  const steps = [{ id: "1", title: "Mend", status: "done" }];
  const plan = { kind: "plan", plan: { state: "done", total: 1, done: 1, skipped: 0, current: 1, steps } };
  await openWith([
    user("Why?"),
    said("Because of the tide.", { phase: "final_answer" }),
    user("And how?", { joined: true }),
    said("Let me look.", { phase: "commentary" }),
    tool("Bash", "ls"),
    said(ends.join("\n\n"), { phase: "final_answer" }),
    tool("Bash", "tamsel-plan done 1", { planCall: true }),
    { ...said(""), ...plan } as ChatMessage,
    closing(),
  ]);
  const drawn = ["Because of the tide.", ends.join("").replaceAll(/[`\s]/g, "")];
  assert.deepEqual(
    texts(".agent-turn-answer").map((text, at) => (at ? text.replaceAll(/\s/g, "") : text)),
    drawn,
  );
  assert.equal(all(".agent-turn-notice").length, 0);
  await picture("last-words");
  setTheme("light");
  await picture("last-words-light");
  setTheme("tamsel");
  await person.click(labelled("Copy this answer")[0]!);
  assert.deepEqual(bridge.calls("copyText").flat(), [["Because of the tide.", ...ends].join("\n\n")]);
});

timedTest("Copy says how it went on the button itself", async (turn) => {
  const button = copyButton("Copy it", () => "words");
  const labelAfter = async (ms: number, click = true) => {
    if (click) button.click();
    await turn(ms);
    return button.ariaLabel;
  };
  const { writeText } = navigator.clipboard;
  navigator.clipboard.writeText = () => Promise.reject(new Error("refused"));
  bridge.answer("copyText", () => Promise.reject(new Error("refused")));
  assert.equal(await labelAfter(5000), "Could not copy. Try again.");
  navigator.clipboard.writeText = writeText;

  bridge.reset();
  assert.equal(await labelAfter(1000), "Copied");
  assert.equal(await labelAfter(1399), "Copied");
  assert.equal(await labelAfter(1, false), "Copy it");
});

test("an answer is saved once, stays saved through a redraw, and a refusal changes nothing", async () => {
  const [question, answer, meta] = exchange("Why?", "Because.");
  const chatId = await openWith([question!, answer!, meta!]);
  const saved = { id: meta!.id, text: "Because.", model: "", userId: question!.id, at: meta!.at };
  bridge.answer("chatSavedAnswer", () => ({ ok: true, savedAnswers: [{ ...saved, title: "", savedAt: 1 }] }));
  const letThrough = bridge.hold("chatSavedAnswer");
  await person.click(labelled("Save to Artifacts")[0]!, { count: 2 });
  letThrough();
  await until(() => texts(".agent-save-result")[0] === "Saved to Artifacts");
  assert.deepEqual(bridge.calls("chatSavedAnswer"), [
    [{ repoPath: SHOP.path, chatId, action: "save", ...saved }],
  ]);

  redraw.chat(chatId);
  redraw.now();
  const remove = labelled("Saved to Artifacts. Click to remove.")[0]!;
  bridge.answer("chatSavedAnswer", () => ({ ok: false, error: "" }));
  await person.click(remove);
  await until(() => toastText() === "That answer could not be removed.");
  assert.equal(remove.ariaPressed, "true");
});

test("an exchange is deleted only by the Delete of the question that is asked first", async () => {
  await openWith([
    ...exchange("One", "1"),
    user("Two"),
    user("Also", { joined: true }),
    said("2"),
    closing(),
  ]);
  answerWithCut("chatDeleteExchange", 3);
  assert.equal(labelled(DELETE).length, 2);
  for (const key of ["Enter", "Escape"]) {
    await askToDelete();
    await person.press(key);
  }
  await askToDelete();
  assert.deepEqual(bridge.calls("chatDeleteExchange"), []);
  await person.click(dialogButton("Delete"));
  await until(() => texts(".agent-question").join() === "Two,Also");
});

test("nothing is deleted while the agent answers, even if it began behind the question", async () => {
  const chatId = await openWith(exchange("One", "1"));
  await askToDelete();
  await ask(chatId);
  await person.click(dialogButton("Delete"));
  await until(() => !document.querySelector("[role=alertdialog]"));
  assert.equal(toastText(), "That agent is still answering. Stop it first, then delete.");

  labelled(DELETE)[0]!.click();
  assert.equal(dialog.isOpen(), false);
  assert.deepEqual(bridge.calls("chatDeleteExchange"), []);
});

test("a retry sends the same words and files in place of the turn", async () => {
  const question = user("Read it", { attachments: [{ path: "/tmp/a.pdf", name: "a.pdf" }] });
  const id = await openWith([question, said("No."), closing()]);
  answerWithCut("chatRewind", 3);
  const retrying = retryTurn(question, { id });
  await until(() => bridge.turns.has(id));
  assert.equal(bridge.turns.get(id)?.request?.text, "/tmp/a.pdf\n\nRead it");
  bridge.turns.get(id)?.end("Yes.");
  await retrying;
  await until(() => texts(".agent-msg-text").join() === "Yes.");
});

test("a retry that can't go through sends nothing", async () => {
  const id = await openWith(exchange("One", "1"));
  bridge.answer("chatRewind", () => ({ ok: false, error: "That message is gone." }));
  for (const [question, words, rewinds] of [
    [user(" "), /nothing in this turn/, 0],
    [user("Use ••••••"), /was masked/, 0],
    [user("The job ended", { origin: "job" }), /nothing in this turn/, 0],
    [user("Fine"), /That message is gone/, 1],
  ] as const) {
    await retryTurn(question, { id });
    assert.match(toastText(), words);
    assert.equal(bridge.calls("chatRewind").length, rewinds);
  }
  assert.deepEqual(bridge.calls("chatSend"), []);
});
