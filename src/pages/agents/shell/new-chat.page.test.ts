/*
 * Drives the whole view by keyboard to check how a chat is started and how typing reaches the
 * message box. Each test opens the same project with the same chat on screen, presses keys, then
 * compares the page, the view's state or the calls that `bridge` recorded.
 */
import { chatRecord, exchange, project } from "../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, toastText } from "../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../test/pages/harness.ts";
import { element } from "./frame.ts";
import { state } from "./state.ts";

const shop = project("shop", { extraDirs: ["/work/lib"] });
/**
 * Has a fast mode and a reviewer, so the first test can see that a new chat takes over neither.
 */
const costly = chatRecord({
  fast: true,
  reviewerChoiceId: "claude:sonnet",
  messages: exchange("Hi", "Hello"),
});
const open = () => openAgentsView({ projects: [shop], chats: [costly], open: costly.id });

test("Ctrl+T makes a chat on the same model, without what costs extra, ready for typing", async () => {
  await open();
  await person.press("Control+T");
  // The chat is made asynchronously, so both the switch and the focus are waited for.
  await until(
    () => state.activeChatId !== costly.id && document.activeElement === element("agentComposerInput"),
  );
  const made = bridge.chats.get(state.activeChatId!)!;
  assert.deepEqual(
    [made.agentName, made.cwd, made.coderChoiceId, made.fast, made.reviewerChoiceId, made.extraDirs],
    ["Untitled", shop.path, "claude:opus", false, "", ["/work/lib"]],
  );
});

test("a folder that is gone makes no chat, and the person is told", async () => {
  await open();
  bridge.answer("prepareAgent", () => ({ ok: false, error: "That project folder is gone. Pick it again." }));
  await person.press("Control+T");
  await until(() => toastText() === "That project folder is gone. Pick it again.");
  // Checked after the message has appeared, when the refusal has been handled.
  assert.deepEqual(bridge.calls("chatCreate"), []);
});

test("typing with the caret nowhere goes into the message box, first letter included", async () => {
  await open();
  const box = element<HTMLTextAreaElement>("agentComposerInput")!;
  // Without focus, the first key must both move the caret and still be delivered; otherwise the
  // box would hold only "i".
  box.blur();
  for (const key of ["h", "i"]) await person.press(key);
  assert.equal(box.value, "hi");
});
