import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { bridge, setTheme, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { ContextSummary } from "../../../../common/contract/context.ts";
import type { ContextMessage } from "../../../../common/contract/records/chat-message.ts";
import type { EnvVariable } from "../../../../common/contract/records/clis.ts";
import { menu } from "../../../design/menu.ts";
import { one } from "../../../design/page.fixture.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { all, chatNamed, openTabs } from "../tabs/tabs.fixture.ts";

const panelText = () => menu.element()?.textContent ?? "";
const says = (text: string) => until(() => panelText().includes(text), `the panel to say "${text}"`);
const press = (label: string) =>
  person.click(all("button").findLast((button) => button.textContent === label)!);

async function openPanel(button: string): Promise<void> {
  await person.click(one(button));
  await until(() => menu.isOpen());
}

async function look(name: string): Promise<void> {
  await assertAccessible(name);
  for (const theme of ["light", "tamsel"] as const) {
    setTheme(theme);
    await picture(`side-${name}-${theme}`);
  }
}

test("notes go to the chat they were typed for, however the panel is left, and a failed save is told", async () => {
  await openTabs("ab");
  bridge.answer("chatNotes", () => ({ ok: true, notes: "One", max: 10 }));
  bridge.answer("chatSetNotes", () => ({ ok: true, hasNotes: true }));
  const openNotes = async () => {
    await openPanel("#agentNotesBtn");
    await until(() => document.activeElement?.ariaLabel === "Notes");
  };
  await openNotes();
  await person.type(", two, three");
  await says("15 / 10. The agent gets the first 10.");
  await look("notes");
  await person.type("!");
  await openChat("b");
  const [{ chatId, notes }] = bridge.calls("chatSetNotes").at(-1)!;
  assert.deepEqual([chatId, notes, menu.isOpen()], ["a", "One, two, three!", false]);
  await openChat("a");
  await until(() => one("#agentNotesBtn").classList.contains("has-dot"));

  await person.type("Fix the login ");
  await openNotes();
  bridge.answer("chatSetNotes", () => ({ ok: false, error: "" }));
  await person.type("?");
  await says("Not saved");
  assert.equal(toastText(), "Your notes could not be saved. Try again.");
  await press("Ask agent to do the next steps");
  const { value } = one<HTMLTextAreaElement>("#agentComposerInput");
  assert.equal(value, "Fix the login\n\nTake the next steps from my notes");
});

test("what is typed while the notes are still read, or after Ctrl+F or Ctrl+W, is for them, and not for the agent", async () => {
  await openTabs("a");
  bridge.answer("chatNotes", () => ({ ok: true, notes: "One", max: 10 }));
  const read = bridge.hold("chatNotes");
  await person.click(one("#agentNotesBtn"));
  await person.type("\ntwi");
  await person.press("Backspace");
  await person.type("o");
  read();
  const notes = () => document.querySelector<HTMLTextAreaElement>("[aria-label=Notes]")?.value;
  await until(() => notes() === "One\ntwo");
  for (const key of ["Control+F", "Control+W", "!"]) await person.press(key);
  assert.deepEqual([notes(), one<HTMLTextAreaElement>("#agentComposerInput").value], ["One\ntwo!", ""]);
});

test("a secret is masked until it is asked for and again after a change of scope, and removing takes two clicks", async () => {
  await openTabs("a");
  const vars: EnvVariable[] = [
    { name: "API_KEY", secret: true, value: "" },
    { name: "PORT", secret: false, value: "3000" },
  ];
  bridge.answer("envList", (scope) => ({ ok: true, vars: "chatId" in scope ? [] : vars }));
  bridge.answer("envReveal", () => ({ ok: true, value: "sk-4711" }));
  bridge.answer("envRemove", () => ({ ok: true, vars: vars.slice(0, 1) }));
  bridge.answer("envSet", () => ({ ok: false, error: "path is managed by Tamsel and cannot be set here." }));
  await openPanel("#agentEnvBtn");
  await says("••••••••");
  await press("Show");
  await says("sk-4711");
  await look("variables");

  await press("This chat");
  await says("Nothing for this chat only.");
  await person.click(one('[aria-label="Variable name"]'));
  await person.type("path");
  await person.press("Enter");
  await says("Give it a value.");
  await person.type("/bin");
  await person.press("Enter");
  await says("path is managed");
  assert.deepEqual(bridge.calls("envSet"), [
    [{ repoPath: "/work/shop", chatId: "a", name: "path", value: "/bin" }],
  ]);

  await press("Project");
  await says("••••••••");
  await person.click(all("button").findLast(({ textContent }) => textContent === "×")!, { count: 2 });
  assert.deepEqual(bridge.calls("envRemove"), [], "a double click is no answer to a question");
  await press("Sure?");
  await until(() => !panelText().includes("PORT"));
});

test("the properties show each model's share, and follow a turn's end", async () => {
  await openTabs("a");
  const share = { cli: "claude", input: 0, output: 0 };
  const models = [
    { ...share, label: "Opus", role: "Agent", total: 1_199_000, pct: 100 },
    { ...share, label: "Haiku", role: "Reviewer", total: 1000, pct: 0 },
  ] as const;
  const sums = { input: 1_150_000, output: 50_000, cacheRead: 900_000, total: 1_200_000, oldReviews: 1 };
  const properties = { ...sums, answers: 1, title: "", startedAt: 1e12, models: [...models] };
  bridge.answer("chatProperties", () => ({ ok: true, properties }));
  await openPanel("#agentPropsBtn");
  assert.match(
    panelText(),
    /1 answer · started.*250k new.*Opus100%.*Haiku<1%.*1 review from before.* is not included/,
  );
  await look("properties");
  properties.answers = 2;
  bridge.begin("a").end("Done.");
  await says("2 answers");
});

test("the meter follows the agent, and its popover offers compacting", async () => {
  await openTabs("a");
  bridge.tell("a", { kind: "context", tokens: 108_000, window: 200_000 });
  await until(() => one("#agentContextMeter").ariaLabel === "Context: 108k of 200k used");
  bridge.answer("chatContextSummary", () => ({ ok: false, error: "That chat is gone." }));
  await openPanel("#agentContextMeter");
  await says("That chat is gone.");

  const summary: ContextSummary = {
    window: 200_000,
    used: 108_000,
    compactAt: 120_000,
    rows: [
      { key: "baseline", tokens: 20_000, exact: true },
      { key: "tools", tokens: 88_000, exact: false },
    ],
    measuredTurns: 3,
    canCompact: true,
    writing: false,
    fresh: false,
    answering: false,
  };
  bridge.answer("chatContextSummary", () => ({ ok: true, ...summary }));
  bridge.tell("a", { kind: "context-note", writing: false });
  await says("~88kFree92k12k left before");
  await look("context");
  bridge.answer("chatCompactNow", () => ({ ok: true, status: "moved-away" as never }));
  await press("Compact now");
  await says("Couldn’t write the summary.");
  bridge.answer("chatCompactNow", () => ({ ok: true, status: "waiting" }));
  await press("Try again");
  await says("It takes over when the current answer ends.Summary saved");
});

test("copying a chat says so only when the text is on the clipboard", async () => {
  await openTabs("a");
  bridge.answer("chatExport", () => ({ ok: true, text: "# Chat a" }));
  await person.click(one("#agentCopyChatBtn"));
  await until(() => toastText() === "Chat copied.");
  assert.deepEqual(bridge.calls("copyText"), [["# Chat a"]]);

  bridge.answer("copyText", () => ({ ok: false, error: "" }));
  navigator.clipboard.writeText = () => Promise.reject(new Error("Not allowed."));
  document.execCommand = () => false;
  await person.click(one("#agentCopyChatBtn"));
  await until(() => toastText() === "Could not copy. Try again.");
});

test("an empty chat offers the written chats of its place, and a chip is on only when the pick was stored", async () => {
  const others = [chatNamed("y", { worktreeId: "elsewhere" }), chatNamed("z", { messages: [] })];
  await openTabs("abcdef", "z", { chats: others });
  const chips = () => all(".agent-context-picker button").filter((chip) => chip.checkVisibility());
  const picked = () => all(".agent-context-picker [aria-pressed=true]").length;
  assert.deepEqual([chips().length, chips().at(-1)!.textContent], [5, "+2 more"]);
  await person.click(chips().at(-1)!);
  for (const id of "eb") await person.click(one(`[data-context-chat=${id}]`));
  await until(() => picked() === 2);
  assert.deepEqual([chips().length, bridge.chats.get("z")!.contextChatIds], [7, ["e", "b"]]);
  assert.match(
    one(".agent-also-told").textContent,
    /goes on from Chat e and Chat b\. With your first message/,
  );
  await look("picker");

  bridge.answer("chatSetContext", () => ({ ok: false }));
  await person.click(one("[data-context-chat=a]"));
  await until(() => toastText() === "That choice could not be saved.");
  await frame();
  assert.equal(picked(), 2);
});

test("a context card marks its estimates, and one without figures says so", async () => {
  const report = {
    model: "Opus",
    window: 200_000,
    used: 150_000,
    share: 0.75,
    measuredTurns: 2,
    rows: [
      { key: "yours", label: "Your messages", tokens: 10_400, share: 0.052, exact: false },
      { key: "tools", label: "Tool results", tokens: 139_600, share: 0.698, exact: true },
    ],
    free: { tokens: 50_000, share: 0.25 },
    native: null,
  };
  const card = (id: string, more = {}) =>
    ({ id, at: 1, role: "assistant", kind: "context", text: "", ...more }) as ContextMessage;
  const [question] = chatNamed("a").messages;
  await openTabs("", "z", {
    chats: [chatNamed("z", { messages: [question!, card("1", { report }), card("2")] })],
  });
  const [whole, empty] = all(".agent-context-card").map((node) => node.textContent);
  assert.match(
    whole!,
    /150.0k of 200.0k tokens \(75%\)Your messages~10.4k5.2%.*Free space50.0k25%Rows marked ~/,
  );
  assert.equal(empty, "No context figures were saved with this card.");
  await look("card");
});

test("however low the window and long the draft, no tool lies on the message box", async () => {
  await openTabs("a");
  const box = one<HTMLTextAreaElement>("#agentComposerInput");
  box.value = "A long draft.\n".repeat(20);
  box.dispatchEvent(new Event("input", { bubbles: true }));
  for (const height of [800, 520, 480, 440, 400]) {
    await person.resize(900, height);
    await frame();
    const [tools, composer] = [one("#agentChatTools"), one("#agentComposer")].map((part) =>
      part.getBoundingClientRect(),
    );
    const lowest = Math.max(
      ...all("#agentChatTools > button").map((tool) => tool.getBoundingClientRect().bottom),
    );
    assert.ok(lowest <= tools!.bottom && tools!.bottom <= composer!.top, `${height} px`);
    assert.ok(one("#agentSendBtn").getBoundingClientRect().bottom < height, "the whole box is in sight");
    await picture(`side-tools-${height}`);
  }
});
