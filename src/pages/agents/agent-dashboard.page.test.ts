/*
 * Opens the Agents view on a test bridge that can hold an answer, replace it and list the calls it
 * got. The tests check what is on screen while the models are still held, what the bridge hears as
 * the view is hidden, and how often the branch is asked for.
 */
import { chatRecord, exchange, project } from "../../../test/pages/agents/records.ts";
import { bridge, openAgentsView } from "../../../test/pages/agents/view.ts";
import { assert, frame, test, until } from "../../../test/pages/harness.ts";
import { AGENTS_MODE, element } from "./shell/frame.ts";

const projects = [project("shop")];
const chat = chatRecord({ agentName: "Checkout", messages: exchange("Fix it", "Fixed.") });

test("the lists and the chat don't wait for the models", async () => {
  let release = () => {};
  // Kept, not awaited: the model list is held until release(), and waiting here first could never
  // reach that line.
  const opening = openAgentsView({
    projects,
    chats: [chat],
    prepare() {
      release = bridge.hold("listModels");
    },
  });
  await until(() => element("agentChatMessages")?.textContent.includes("Fixed."));
  assert.match(element("agentNavList")!.textContent, /Checkout/);
  release();
  await opening;
});

test("the main process hears which chat is looked at, and that none is on another screen", async () => {
  await openAgentsView({ projects, chats: [chat], open: chat.id });
  assert.deepEqual(bridge.calls("setVisibleChat").at(-1), [chat.id]);
  document.body.classList.remove(AGENTS_MODE);
  // A MutationObserver reports the class change only after this code yields.
  await frame();
  assert.deepEqual(bridge.calls("setVisibleChat").at(-1), [""]);
});

test("the bar names the branch that Git names, asking once", async () => {
  const prepare = () => bridge.answer("folderBranch", () => ({ ok: true, branch: "feature/auth/retry" }));
  await openAgentsView({ projects, chats: [chat], open: chat.id, prepare });
  await until(() => element("agentCrumbBranch")!.textContent === "feature/auth/retry");
  // One inner list per call, so this also proves there was no second call.
  assert.deepEqual(bridge.calls("folderBranch"), [[{ folder: "/work/shop" }]]);
});
