import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { closing, said, user } from "../../../../../test/pages/agents/records.ts";
import { bridge, setTheme } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { HelperMessage } from "../../../../common/contract/records/chat-message.ts";
import type { HelperAgentView, MailboxMessage } from "../../../../common/contract/records/chat-work.ts";
import { ask, atRest, exchanges, openWith } from "../conversation/conversation.fixture.ts";
import { refreshTasks } from "../jobs/task-list.ts";
import { removeChat } from "../model/chats/chat-changes.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { helperGroupWords } from "../turns/rows/helper-row.ts";

const NOW = Date.now();
const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const texts = (selector: string) => all(selector).map((node) => node.textContent);

const helper = (name: string, more: Partial<HelperMessage> = {}): HelperMessage => ({
  id: `h-${name}`,
  at: NOW - 72_000,
  role: "assistant",
  kind: "agent",
  name,
  text: "",
  ...more,
});
const answered = { done: true, durationMs: 72_000, tools: 9, tokens: 48_200, text: "All **three** agree." };

const viewOf = ({ id, name }: HelperMessage, chatId: string, more: Partial<HelperAgentView> = {}) =>
  ({
    id: `v-${name}`,
    kind: "agent",
    shell: false,
    cli: "claude",
    name: name!,
    status: "running",
    running: true,
    canStop: true,
    startedAt: Date.now() - 72_000,
    endedAt: 0,
    tokens: 0,
    tokenBasis: "processed",
    tools: 14,
    activity: "Running npm test",
    foreground: false,
    messageId: id,
    repoPath: "/work/shop",
    projectName: "shop",
    chatId,
    chatTitle: "",
    ...more,
  }) satisfies HelperAgentView;

const note = (id: string, more: Partial<MailboxMessage>): MailboxMessage => ({
  seq: 1,
  id,
  target: "v",
  text: `Note ${id}`,
  status: "waiting",
  attempts: 0,
  nextAt: 0,
  createdAt: NOW,
  updatedAt: NOW,
  error: "",
  receipt: "",
  origin: "panel",
  turnMessageId: "",
  ...more,
});

function list(...agents: HelperAgentView[]): Promise<void> {
  bridge.answer("backgroundTasks", () => ({ ok: true, tasks: [], agents }));
  return refreshTasks();
}

test("the line of a fan-out", () => {
  const stranded = helper("c", { done: true, stranded: true, at: NOW - 252_000, durationMs: 1000 });
  const cases: [HelperMessage[], string][] = [
    [[helper("a"), helper("b"), helper("c", answered)], "3 agents working · 1 done"],
    [[helper("a", answered), stranded], "Worked with 2 agents · 1 stopped · 4m 12s · 48.2k tokens"],
    [[helper("a", { done: true })], "Worked with 1 agent "],
  ];
  for (const [run, words] of cases) {
    const { title, meta } = helperGroupWords(run);
    assert.equal(`${title} ${meta}`, words);
  }
});

test("helpers of a running turn have a row each, a list over the message box, and a view of their own", async () => {
  const chatId = await openWith([user("Hello"), said("Hi."), closing()]);
  const turn = await ask(chatId);
  const scout = helper("Scout", { askedTo: "Count the files in src, and say which of them have no test." });
  turn.save(scout);
  turn.save(helper("Critic", answered));
  await until(() => texts(".agent-helper-title").join() === "2 agents working");
  assert.equal(all(".agent-helper-row").length, 2);
  bridge.tell(chatId, {
    kind: "agent-delta",
    messageId: scout.id,
    text: "",
    at: NOW,
    tools: 1,
    tool: "Bash",
    detail: "ls",
  });
  await until(() => texts(".agent-helper-state")[0] === "Running a command");
  await list(viewOf(scout, chatId));
  await until(() => texts(".agent-helper-line-text").join() === "Running npm test");
  assert.equal(texts(".agent-helper-line-meta").join(), "1m · 14 steps");

  await picture("fan-out");
  // Tasks also knows the helpers of turns that are not loaded.
  const count = all(".agent-working-agents")[0]!;
  await list(viewOf(scout, chatId), viewOf(helper("Earlier"), chatId));
  await until(() => count.textContent === "2 agents");
  count.click();
  await until(() => count.dataset.tip === "Hide Tasks");
  count.click();
  await until(() => count.dataset.tip === "Show the agents in Tasks (←)");
  await list(viewOf(scout, chatId));
  await until(() => all(".agent-helper-line").length === 1);
  const steps = Array.from({ length: 3 }, (_, at) => ({
    tool: "Read",
    detail: `src/${at}.ts`,
    at: NOW + at * 2000,
  }));
  bridge.answer("chatAgentSteps", () => ({ ok: true, log: { steps, total: 250, note: "Two to go." } }));
  const messages = [
    note("one", { status: "delivered", createdAt: NOW + 3000 }),
    note("two", { status: "uncertain" }),
    note("three", { status: "failed", error: "The chat is gone." }),
  ];
  bridge.answer("helperList", () => ({ ok: true, available: true, messages }));
  await person.click(all(".agent-helper-line")[0]!);
  await until(() => texts(".agent-helper-bubble").length === 3);
  // It opens on the newest.
  const thread = all(".agent-helper-thread")[0]!;
  await until(() => thread.scrollTop > 0 && thread.scrollHeight - thread.scrollTop - thread.clientHeight < 2);
  assert.deepEqual(texts(".agent-helper-run > summary"), ["Steps (249)", "Steps (1)· now Reading src/2.ts"]);
  assert.deepEqual(texts(".agent-helper-delivery"), ["Delivered", "Delivery unknown", "Could not deliver"]);
  assert.match(texts(".agent-helper-view-state").join(), /^Running [1-9]m \d+s {2}· {2}250 steps$/);
  assert.ok(all(`#agentRow-${scout.id}.is-watched`).length === 1);
  await picture("helper-view");
  await assertAccessible("a helper's view");

  // One that may have arrived is sent again only after a second yes.
  const press = async (words: string) =>
    person.click(all(".agent-helper-view button").find((button) => button.textContent === words)!);
  await press("Try again…");
  await press("Keep waiting");
  assert.deepEqual(bridge.calls("helperAction"), []);
  bridge.answer("helperAction", ({ id }) => ({
    ok: true,
    available: true,
    messages: messages.filter((message) => message.id !== id),
  }));
  await press("Try again…");
  await press("Send again");
  assert.deepEqual(bridge.calls("helperAction")[0]?.[0].confirm, true);
  await until(() => texts(".agent-helper-bubble").length === 2);

  // The answer to the first send is lost, so the second one is the same note.
  const box = all(".agent-helper-box textarea")[0] as HTMLTextAreaElement;
  await person.click(box);
  await person.type("Also Europe");
  await person.press("Enter");
  await until(() => texts(".agent-helper-box [role=status]").join() === "This is not available yet.");
  bridge.answer("helperSend", () => ({ ok: true, available: true, messages }));
  await person.press("Enter");
  await until(() => box.value === "");
  const [first, second] = bridge.calls("helperSend").map(([{ id, text }]) => `${id} ${text}`);
  assert.equal(first, second);

  setTheme("light");
  await frame();
  await picture("helper-view-light");
  setTheme("tamsel");
  turn.end("Done.");
});

test("a helper of a turn that is not loaded can be watched", async () => {
  const scout = helper("Scout");
  const chatId = await openWith([user("Go"), scout, closing(), ...exchanges(7)]);
  await list(viewOf(scout, chatId));
  await until(() => all(".agent-helper-line").length === 1);
  await person.click(all(".agent-helper-line")[0]!);
  await until(() => texts(".agent-helper-view h2").join() === "Scout");

  // A chat that is looked at again holds only its latest exchanges.
  const body = loaded.chatById.get(chatId)!;
  const messages = body.messages.slice(-6);
  loaded.chatById.set(chatId, { ...body, messages, historyBefore: messages[0]!.id });
  const step = {
    messageId: scout.id,
    text: "",
    tool: "Bash",
    detail: "ls",
    at: NOW,
    tools: 1,
    stepsTotal: 1,
  };
  bridge.tell(chatId, { kind: "agent-delta", ...step });
  await until(() => texts(".agent-helper-view-state")[0]?.includes("1 step"));
  bridge.tell(chatId, { kind: "message-update", message: { ...scout, ...answered } });
  await until(() => texts(".agent-helper-thread")[0]?.includes("All three agree."));
  assert.equal(all(".agent-helper-gone")[0]?.hidden, true);

  loaded.chatById.set(chatId, { ...body, messages, historyBefore: null });
  bridge.tell(chatId, { kind: "message-update", message: helper("Other") });
  await until(() => all(".agent-helper-gone")[0]?.hidden === false);
});

test("the helper that was asked for last is shown, however long an earlier one takes to be found", async () => {
  const [scout, critic] = [helper("Scout"), helper("Critic")];
  const chatId = await openWith([
    user("Go"),
    scout,
    closing(),
    ...exchanges(7),
    user("On"),
    critic,
    closing(),
  ]);
  await list(viewOf(scout, chatId), viewOf(critic, chatId));
  await until(() => all(".agent-helper-line").length === 2);
  const lineOf = (name: string) =>
    all(".agent-helper-line").find((line) => line.textContent.startsWith(name))!;
  const letThrough = bridge.hold("chatOpen");
  await person.click(lineOf("Scout"));
  await person.click(lineOf("Critic"));
  await until(() => texts(".agent-helper-view h2").join() === "Critic");
  letThrough();
  await until(() => loaded.chatById.get(chatId)?.messages.some(({ id }) => id === scout.id));
  await atRest();
  assert.equal(texts(".agent-helper-view h2").join(), "Critic");
});

test("a note that the main agent sent stands under its turn, and opens the helper until the chat is deleted", async () => {
  const answer = said("It is under way.");
  const chatId = await openWith([user("Go"), helper("Scout"), answer, closing()]);
  const line = {
    id: "main-1",
    messageId: answer.id,
    helperName: "Scout",
    helperMessageId: "h-Scout",
    at: NOW,
  };
  bridge.answer("helperRelayLines", () => ({
    ok: true,
    lines: [{ ...line, state: "unknown", text: "", textKnown: false }],
  }));
  bridge.tell(chatId, { kind: "helper-mailbox", messageId: "h-Scout" });
  await until(() => texts(".agent-relay .t-badge").join() === "Delivery unknown");
  await picture("relay-line");
  await person.click(all(".agent-relay button")[0]!);
  await until(() => texts(".agent-helper-view h2").join() === "Scout");
  await removeChat(chatId);
  await until(() => !all(".agent-helper-view")[0]?.checkVisibility());
});
