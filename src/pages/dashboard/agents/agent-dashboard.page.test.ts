import { chatRecord, exchange, listed, project } from "../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView } from "../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../test/pages/harness.ts";
import { earlyWordsField, focusEarlyWords } from "./early-words.ts";
import { findChat } from "./model/chats/listed-chats.ts";
import { openChat } from "./model/chats/open-chat.ts";
import { AGENTS_MODE, element } from "./model/frame.ts";
import { branches } from "./model/projects/folder-branch.ts";
import { redraw } from "./model/redraw.ts";

const projects = [project("shop")];
const chat = chatRecord({ agentName: "Checkout", messages: exchange("Fix it", "Fixed.") });

/** The view while its chats are still being read. The function returned lets the reading end. */
async function whileReading(stored: Record<string, string> = {}): Promise<() => Promise<unknown>> {
  let release: (() => void) | undefined;
  const prepare = () => {
    release = bridge.hold("chatList");
  };
  const opening = openAgentsView({ projects, chats: [chat], stored, prepare });
  // The calls of the test before this one count until then.
  await until(() => release && bridge.calls("chatList").length > 0);
  return () => {
    release?.();
    return opening;
  };
}

test("the lists and the chat don't wait for the models", async () => {
  let release = () => {};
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
  assert.equal(bridge.calls("chatOpen").length, 1, "the chat is read once");
});

test("the open project and its last chat don't wait for the lists of the others", async () => {
  const other = project("blog");
  const elsewhere = { ...chatRecord({ agentName: "Drafts" }), repoPath: other.path };
  const late = Promise.withResolvers<void>();
  const opening = openAgentsView({
    projects: [...projects, other],
    chats: [chat, elsewhere],
    prepare() {
      bridge.answer("chatList", async ({ repoPath }) => {
        if (repoPath === other.path) await late.promise;
        const chats = [...bridge.chats.values()].filter((one) => one.repoPath === repoPath);
        return { ok: true, chats: chats.map((one) => listed(one)) };
      });
    },
  });
  await until(() => element("agentChatMessages")?.textContent.includes("Fixed."));
  assert.match(element("agentNavList")!.textContent, /Checkout/);
  assert.equal(findChat(elsewhere.id), null);
  late.resolve();
  await opening;
  assert.ok(findChat(elsewhere.id));
});

test("owed jobs are looked for once the chats are there", async () => {
  const open = await whileReading();
  await frame();
  assert.deepEqual(bridge.calls("jobWatchScan"), []);
  await open();
  assert.ok(bridge.calls("jobWatchScan")[0]?.[0].repoPaths.includes(projects[0]!.path));
});

test("what is typed before the chats are read goes on in the message box", async () => {
  const open = await whileReading({ [`tamsel-composer-draft:${chat.id}`]: "Please " });
  document.body.append(earlyWordsField());
  focusEarlyWords();
  await person.type("fix");
  await open();
  await person.type(" it");
  assert.equal(element<HTMLTextAreaElement>("agentComposerInput")!.value, "Please fix it");
});

test("whoever has gone on by keyboard before the chats are read keeps the focus", async () => {
  const open = await whileReading();
  await person.press("Tab");
  const reached = document.activeElement;
  assert.equal(reached?.tagName, "BUTTON");
  await open();
  assert.equal(document.activeElement, reached);
});

test("the main process hears which chat is looked at, and that none is on another screen", async () => {
  await openAgentsView({ projects, chats: [chat], open: chat.id });
  assert.deepEqual(bridge.calls("setVisibleChat").at(-1), [chat.id]);
  document.body.classList.remove(AGENTS_MODE);
  await frame();
  assert.deepEqual(bridge.calls("setVisibleChat").at(-1), [""]);
});

test("the bar names the branch that Git names, asking once", async () => {
  const prepare = () => bridge.answer("folderBranch", () => ({ ok: true, branch: "feature/auth/retry" }));
  await openAgentsView({ projects, chats: [chat], open: chat.id, prepare });
  await until(() => element("agentCrumbBranch")!.textContent === "feature/auth/retry");
  assert.deepEqual(bridge.calls("folderBranch"), [[{ folder: "/work/shop" }]]);
});

test("a branch that was checked out elsewhere shows when the user comes back to the window", async () => {
  await openAgentsView({ projects, chats: [chat], open: chat.id });
  await document.fonts.ready;
  await frame();
  await frame();
  branches.byFolder.get("/work/shop")!.askedAt = 0;
  bridge.answer("folderBranch", () => ({ ok: true, branch: "hotfix" }));
  window.dispatchEvent(new Event("focus"));
  await until(() => element("agentCrumbBranch")!.textContent === "hotfix");
});

test("what was written at another computer shows when the user comes back, also to a window that kept the focus", async () => {
  const earlier = chatRecord({ agentName: "Earlier", messages: exchange("Is it done?", "Not yet.") });
  const conversation = () => element("agentChatMessages")!.textContent;
  await openAgentsView({ projects, chats: [chat, earlier], open: earlier.id });
  await until(() => conversation().includes("Not yet."));
  await openChat(chat.id);
  const { now } = Date;
  const comesBack = {
    "Rounded.": () => person.press("Shift"),
    "To the cent.": () => window.dispatchEvent(new Event("focus")),
  };
  let minutes = 0;
  for (const [answer, comeBack] of Object.entries(comesBack)) {
    const other = chatRecord({ agentName: `Invoices ${answer}` });
    bridge.chats.set(other.id, { ...other, repoPath: projects[0]!.path });
    bridge.chats.get(chat.id)!.messages.push(...exchange("And the tax?", answer));
    minutes += 1;
    Date.now = () => now() + minutes * 60_000;
    await comeBack();
    await until(() => conversation().includes(answer));
    await until(() => element("agentNavList")!.textContent.includes(other.agentName));
  }
  Date.now = now;
  bridge.chats.get(earlier.id)!.messages.push(...exchange("And now?", "Done."));
  await openChat(earlier.id);
  await until(() => conversation().includes("Done."));
});

test("a branch that an agent has just checked out shows when its turn is over", async () => {
  await openAgentsView({ projects, chats: [chat], open: chat.id });
  await until(() => branches.byFolder.get("/work/shop")?.asking === false);
  bridge.answer("folderBranch", () => ({ ok: true, branch: "new-prices" }));
  bridge.tell(chat.id, { kind: "turn-end", ok: true });
  await until(() => element("agentCrumbBranch")!.textContent === "new-prices");
});

test("until the chats are read, the pane doesn't say that there are none", async () => {
  const open = await whileReading();
  redraw.all();
  redraw.now();
  const saysSomething = element("agentEmptyState")!.checkVisibility();
  await open();
  assert.equal(saysSomething, false);
});

test("a start that fails says why, and still lists the projects", async () => {
  const prepare = () => bridge.answer("defaultProject", () => null as never);
  window.addEventListener("error", (event) => event.preventDefault(), { once: true });
  await openAgentsView({ projects, prepare });
  assert.match(element("agentEmptyState")!.textContent, /^The agents view could not start\../);
  assert.match(element("agentSpacesList")!.textContent, /shop/);
});
