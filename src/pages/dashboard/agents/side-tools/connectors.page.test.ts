/*
 * Drives the panel for connected accounts as a user would, against a scripted main process, and
 * checks which account ids go with the next message. The fixture's record shows what was stored
 * for chats and for the project, while the bridge shows what was sent. Each test opens the view
 * with its own accounts, turns switches on by name and closes the panel before it writes. One test
 * holds the answers back, to press further switches while a save is still open.
 */
import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { chatRecord, project } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, setTheme } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { menu } from "../../../design/menu.ts";
import { one } from "../../../design/page.fixture.ts";
import { GMAIL, NOTES, scriptConnectors } from "../../connectors/connectors.fixture.ts";

const chip = () => one("#agentConnectorsBtn");
/**
 * Matched by the start of the label, because a switch's label goes on with the account's own name
 * after a comma.
 */
const toggle = (name: string) =>
  person.click(menu.element()!.querySelector(`[role=switch][aria-label^="${name}"]`)!);

async function openPanel(): Promise<void> {
  await person.click(chip());
  await until(() => menu.isOpen());
}

async function send(text: string): Promise<void> {
  // Counted before typing, so that the wait ends with this message and not with an earlier one.
  const sent = bridge.calls("chatSend").length;
  await person.click(one("#agentComposerInput"));
  await person.type(text);
  await person.press("Enter");
  await until(() => bridge.calls("chatSend").length > sent);
}

const sentIds = () => bridge.calls("chatSend").at(-1)![0].connectorConnectionIds;

test("an account is turned on for one chat, and goes with the message that follows at once", async () => {
  let main!: ReturnType<typeof scriptConnectors>;
  await openAgentsView({
    projects: [project("shop")],
    chats: [chatRecord({ id: "a" }), chatRecord({ id: "b", coderChoiceId: "codex:gpt" })],
    open: "a",
    prepare() {
      // The second account is expired so that the panel has a trouble line to show. It stays off,
      // so the chip counts 1 after Gmail is turned on.
      main = scriptConnectors([GMAIL, { ...NOTES, status: "expired" }]);
    },
  });
  await openPanel();
  await assertAccessible("the panel");
  assert.match(menu.element()!.textContent, /Team notes.*Needs to sign in again/);
  await toggle("Gmail");
  for (const theme of ["light", "tamsel"] as const) {
    setTheme(theme);
    await picture(`connectors-panel-${theme}`);
  }
  await until(() => chip().textContent === "1");
  await person.press("Escape");
  await send("Read my mail");
  // Only chat "a" has an entry, so the choice did not reach chat "b".
  assert.deepEqual([sentIds(), [...main.chats]], [["gmail-1"], [["a", ["gmail-1"]]]]);
});

test("switches that are pressed while the first is still being saved all count", async () => {
  await openAgentsView({
    projects: [project("shop")],
    chats: [chatRecord({ id: "a" })],
    open: "a",
    prepare: () => void scriptConnectors([GMAIL, NOTES, { ...NOTES, id: "wiki-1", name: "wiki" }]),
  });
  await openPanel();
  const saves: { ids: string[]; end(): void }[] = [];
  // Each save hangs until the test calls its end, which puts the order of the answers in the
  // test's hands.
  bridge.answer("request", async (...[, payload]) => {
    const ids = (payload as { connectionIds: string[] }).connectionIds;
    await new Promise<void>((end) => saves.push({ ids, end }));
    return { ok: true, selectedConnectionIds: ids };
  });
  await toggle("Gmail");
  await toggle("notes");
  // Only the first save is answered, and its answer names gmail-1 alone. It must not undo the
  // second switch, whose save is still open.
  saves[0]!.end();
  // One frame lets the page take in that answer and paint before the next press.
  await new Promise(requestAnimationFrame);
  await toggle("wiki");
  // The third save carries all three ids, so neither the open save nor the answered one cost a
  // choice.
  assert.deepEqual(saves.at(-1)!.ids, ["gmail-1", "notes-1", "wiki-1"]);
  for (const { end } of saves) end();
  await person.press("Escape");
});

test("a new chat begins with what was chosen for it, and others with what the project's chats start with", async () => {
  let main!: ReturnType<typeof scriptConnectors>;
  await openAgentsView({
    projects: [project("shop")],
    prepare() {
      main = scriptConnectors();
    },
  });
  await openPanel();
  await toggle("notes");
  // Pressed while notes is the only account on. Gmail follows only after the project's list is
  // stored, so it goes with this chat and stays out of what later chats start with.
  await toggle("Use for new chats");
  await until(() => main.starting.length > 0);
  await toggle("Gmail");
  await person.press("Escape");
  await send("Hello");
  assert.deepEqual(sentIds(), ["notes-1", "gmail-1"]);
  assert.deepEqual([...main.chats.values()], [["notes-1", "gmail-1"]]);
  assert.deepEqual(main.starting, ["notes-1"]);
});
