/** All that the user and the agents do in a play. To add an act, add a row. */
import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { frame } from "../../../../../../test/pages/harness.ts";
import { removeChat, renameChat } from "../../model/chats/chat-changes.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { setActiveChat, setActiveSpace } from "../../model/chats/open-chat.ts";
import { openInSplit } from "../../model/chats/split.ts";
import { focusedPane } from "../../model/panes.ts";
import { state } from "../../model/state.ts";
import { fenced } from "../../turns/drawings/drawings.fixture.ts";
import type { Agents } from "./agents.fixture.ts";
import { click, cutAll, paste, press, type } from "./hand.fixture.ts";
import type { Ledger } from "./ledger.fixture.ts";
import type { Chance } from "./story.fixture.ts";

export interface Scene {
  chance: Chance;
  ledger: Ledger;
  agents: Agents;
  /** What the user has cut out and not pasted yet. */
  cut?: { data: DataTransfer; names: string[] };
  reload(): Promise<void>;
  /** Until everything that is due has come. */
  wait(): Promise<void>;
}

/** Returns what was done, in words, or nothing where it can't be done now. */
type Act = (scene: Scene) => string | undefined | Promise<string | undefined>;

const A_LOG = "a line\n".repeat(12);

/**
 * Some acts are left out at moments that last a second at most, and in which nobody does them:
 * - While a new chat is being made, its words stand in the old chat's box, and can't be told from what else is changed
 *   there. A further one may be made in the project that the user has gone to.
 * - While a message waits for its picture, whoever changes its words sends all that is in the box.
 */
export const ACTS: Record<string, Act> = {
  type({ ledger }) {
    if (!boxIsShown()) return undefined;
    const word = ledger.add("word");
    writeOver(ledger, () => type(`${word} `));
    return `types ${word}`;
  },
  enter({ ledger }) {
    // Elsewhere, such as after a click in the sidebar, it is for what has the focus.
    if (!caretIsInBox()) return undefined;
    ledger.pressesEnter();
    press("Enter");
    return "presses Enter";
  },
  typeAndEnter(scene) {
    const typed = ACTS.type!(scene);
    return typed && `${typed}, ${ACTS.enter!(scene) ?? "and no more"}`;
  },
  pastePicture({ ledger }) {
    if (!boxIsShown()) return undefined;
    const name = ledger.add("shot");
    writeOver(ledger, () => paste(new File(["x"], `${name}.png`)));
    return `pastes the picture ${name}`;
  },
  pasteLog({ ledger }) {
    if (!boxIsShown()) return undefined;
    const name = ledger.add("log");
    writeOver(ledger, () => paste(`${name}\n${A_LOG}`));
    return `pastes the long text ${name}`;
  },
  dropFile({ ledger }) {
    if (!boxIsShown()) return undefined;
    const name = ledger.add("note");
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["x"], `${name}.txt`));
    const options = { dataTransfer, bubbles: true, cancelable: true };
    messageBox(focusedPane()).dispatchEvent(new DragEvent("drop", options));
    return `drops the file ${name}`;
  },
  undo({ ledger }) {
    if (ledger.awaitsNewChat || ledger.isSending) return undefined;
    ledger.changesBox(() => press("Control+z"));
    return "undoes";
  },
  redo({ ledger }) {
    if (ledger.awaitsNewChat || ledger.isSending) return undefined;
    ledger.changesBox(() => press("Control+y"));
    return "redoes";
  },
  cut(scene) {
    const { awaitsNewChat, isSending } = scene.ledger;
    if (!caretIsInBox() || awaitsNewChat || isSending) return undefined;
    const names = scene.ledger.changesBox(() => {
      scene.cut = { data: cutAll(), names: [] };
    });
    scene.cut!.names = names;
    return `cuts out ${names.join(", ") || "nothing"}`;
  },
  pasteCut(scene) {
    const { cut, ledger } = scene;
    // Whoever pastes something twice wants it twice.
    if (!boxIsShown() || !cut || !ledger.areOut(cut.names)) return undefined;
    scene.cut = undefined;
    ledger.moves(cut.names);
    ledger.changesBox(() => paste(cut.data));
    return `pastes ${cut.names.join(", ") || "nothing"}`;
  },
  changeChat({ chance, ledger }) {
    const id = anotherChat(chance);
    if (!id) return undefined;
    ledger.turnsAway();
    pointAtList();
    void setActiveChat(id);
    return `goes to the chat ${id}`;
  },
  changeProject({ chance, ledger }) {
    if (ledger.awaitsNewChat) return undefined;
    const { id } = chance.pick(state.spaces.filter((space) => space.id !== state.activeSpaceId));
    ledger.turnsAway();
    pointAtList();
    setActiveSpace(id, { resume: true });
    return `goes to the project ${id}`;
  },
  newChat({ ledger }) {
    if (!state.activeChatId && ledger.awaitsNewChat) return undefined;
    ledger.asksForNewChat();
    press("Control+t");
    return "presses Ctrl+T";
  },
  split({ chance, ledger }) {
    const id = anotherChat(chance);
    if (!id) return undefined;
    ledger.turnsAway();
    pointAtList();
    void openInSplit(id);
    return `opens the chat ${id} in a split view`;
  },
  allow: () => clickLast(".agent-approval-buttons .t-btn--primary", "allows a request"),
  async deny() {
    const deny = lastShown(".agent-approval-deny");
    if (!deny) return undefined;
    click(deny);
    type("no");
    press("Enter");
    // Nobody types on before the card shows that it is answered.
    await frame();
    return "denies a request";
  },
  pickChoice({ ledger }) {
    const choice = lastShown(".agent-choice-group.is-live button:enabled");
    if (!choice) return undefined;
    const word = /word\d+/.exec(choice.textContent)![0];
    if (ledger.knows(word)) return undefined;
    ledger.leave(ledger.add("word", state.activeChatId!, word), true);
    click(choice);
    return `picks the choice ${word}`;
  },
  correct({ ledger }) {
    const pencil = lastShown('[aria-label="Edit and send again"]');
    if (!pencil) return undefined;
    click(pencil);
    if (document.activeElement?.id !== "agentMsgEditBox") return undefined;
    ledger.takesOutAfter((document.activeElement as HTMLTextAreaElement).value);
    const word = ledger.add("word", state.activeChatId!);
    ledger.leave(word);
    type(` ${word}`);
    click(lastShown(".agent-msg-editor .t-btn--primary")!);
    return `adds ${word} to the last message and sends it again`;
  },
  async takeBack({ ledger, wait }) {
    if (ledger.awaitsNewChat) return undefined;
    const done = clickLast(".agent-queued__edit", "takes back a message that waits");
    if (!done) return undefined;
    ledger.takesBack();
    // It can't be written on before it is there.
    await wait();
    return done;
  },
  sendNow: () => clickLast(".agent-queued__send", "presses Send now"),
  stop: () => clickLast("#agentStopBtn:enabled", "presses Stop"),
  rename() {
    if (!state.activeChatId) return undefined;
    void renameChat(state.activeChatId, "Renamed");
    return "renames the chat";
  },
  async deleteChat({ chance, ledger, wait }) {
    if (state.chats.length === 0) return undefined;
    const id = chance.pick(listedChats());
    const isOnScreen = id === state.activeChatId;
    if (isOnScreen && ledger.awaitsNewChat) return undefined;
    if (isOnScreen) ledger.turnsAway();
    ledger.deletes(id);
    pointAtList();
    void removeChat(id);
    // What is typed before the view has left it would go with it.
    if (isOnScreen) await wait();
    return `deletes the chat ${id}`;
  },
  async reload({ ledger, reload }) {
    ledger.reloads();
    await reload();
    return "loads the page anew";
  },
  agentAnswers: ({ agents, chance }) =>
    ofAgent(agents, chance, (id) => {
      agents.end(id, "Done.");
      return "answers";
    }),
  agentFails: ({ agents, chance }) =>
    ofAgent(agents, chance, (id) => {
      agents.end(id, "", { ok: false, error: "The connection was lost." });
      return "fails";
    }),
  agentGoesOn: ({ agents, chance }) =>
    ofAgent(agents, chance, (id) => {
      agents.goOn(id);
      return "takes a step";
    }),
  agentAsks: ({ agents, chance }) =>
    ofAgent(agents, chance, (id) => {
      agents.ask(id, { reasonReaches: chance.below(2) === 0, denyEnds: chance.below(2) === 0 });
      return "asks for permission";
    }),
  agentOffers: ({ agents, chance }) =>
    ofAgent(agents, chance, (id) => {
      const first = 1000 + chance.below(1e6);
      const options = [`word${first}`, `word${first + 1}`];
      agents.end(id, `Which?\n\n${fenced("choices", options)}`);
      return "offers a choice";
    }),
};

/** What everybody does all the time, and what goes wrong most easily. */
export const USUAL = [
  "type",
  "typeAndEnter",
  "pastePicture",
  "pasteLog",
  "dropFile",
  "changeChat",
  "newChat",
];

/** These can follow on another act at once. */
export const BY_KEYBOARD = [
  "type",
  "enter",
  "typeAndEnter",
  "pastePicture",
  "pasteLog",
  "undo",
  "redo",
  "cut",
  "pasteCut",
  "newChat",
];

function anotherChat({ pick }: Chance): string | undefined {
  const others = listedChats().filter((id) => id !== state.activeChatId);
  return others.length > 0 ? pick(others) : undefined;
}

/** In the order in which they were made. The view's own is by time, and differs from run to run. */
function listedChats(): string[] {
  return [...bridge.chats.keys()].filter((id) => state.chats.some((chat) => chat.id === id));
}

function ofAgent(agents: Agents, { pick }: Chance, act: (chatId: string) => string): string | undefined {
  const { atWork } = agents;
  if (atWork.length === 0) return undefined;
  const chatId = pick(atWork);
  return `the agent of ${chatId} ${act(chatId)}`;
}

/** A project without a chat may have no box. */
function boxIsShown(): boolean {
  return messageBox(focusedPane()).checkVisibility();
}

function caretIsInBox(): boolean {
  return document.activeElement === messageBox(focusedPane());
}

/** What is selected, such as by undoing a cut, gives way to what is written, unless that is for a new chat. */
function writeOver(ledger: Ledger, act: () => void): void {
  const { selectionStart, selectionEnd } = messageBox(focusedPane());
  if (selectionStart === selectionEnd || ledger.awaitsNewChat) act();
  else ledger.changesBox(act);
}

/** What comes next is a click in the sidebar, which takes the caret out of the box. */
function pointAtList(): void {
  (document.activeElement as HTMLElement).blur();
  for (const name of ["pointerdown", "pointerup"]) window.dispatchEvent(new PointerEvent(name));
}

function lastShown(selector: string): HTMLElement | undefined {
  const found = [...focusedPane().root.querySelectorAll<HTMLElement>(selector)];
  return found.findLast((element) => element.checkVisibility());
}

function clickLast(selector: string, what: string): string | undefined {
  const button = lastShown(selector);
  if (!button) return undefined;
  click(button);
  return what;
}
