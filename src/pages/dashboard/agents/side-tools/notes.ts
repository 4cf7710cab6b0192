/** The user's notes beside a chat. They are saved while they are typed, and its agent reads them with the next message. */
import type { ChatAddress } from "../../../../common/contract/records/chat.ts";
import { NOTES_STORE_MAX_CHARS } from "../../../../common/rules/chats/notes-limit.ts";
import { h, setText } from "../../../design/elements.ts";
import { menu } from "../../../design/menu.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { keepingKeys } from "../../../shared/typed-meanwhile.ts";
import { patchChat } from "../model/chats/listed-chats.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { draftOf, focusComposer, replaceDraft } from "../model/chats/message-box.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import { redraw } from "../model/redraw.ts";
import { panelButton, panelHead, panelNote } from "./panel-parts.ts";
import { openSidePanel } from "./side-panel.ts";

/** The open panel, for code that reads or changes notes elsewhere. */
const opened = ownState(() => ({ saveNow: () => {} }));

const NOTES_SAVE_MS = 500;
const NOTES_ASK = "Take the next steps from my notes";
/** The count shows from this share of what the agent is handed. */
const COUNTS_FROM = 0.8;

/** Sends what was typed a moment ago. The main process has it before anything that is asked after this. */
export function saveTypedNotes(): void {
  opened.saveNow();
}

/** What the user types while the notes are being loaded goes into them. */
export function openNotesPanel(anchor: HTMLElement, address: ChatAddress): Promise<void> {
  return keepingKeys(() => openNotes(anchor, address));
}

async function openNotes(anchor: HTMLElement, address: ChatAddress): Promise<void> {
  const status = h("span", { id: "agentNotesStatus", role: "status" });
  const lead = panelNote("Only for this chat. The agent reads them with your next message.");
  const box = h("textarea", {
    class: "t-field",
    "aria-label": "Notes",
    placeholder: `Ideas, next steps, things to remember.\n\nThen ask the agent: "${NOTES_ASK.toLowerCase()}".`,
    maxlength: NOTES_STORE_MAX_CHARS,
    disabled: true,
  });
  const ask = panelButton("Ask agent to do the next steps", () => askForNextSteps(address.chatId));
  const count = h("span");
  const foot = h("div", { class: "agent-side-foot" }, ask, count);
  const content = h("div", { id: "agentNotesPop" }, panelHead("Notes", status), lead, box, foot);
  const say = (text: string, isError = false) => {
    setText(status, text);
    status.classList.toggle("is-error", isError);
  };
  ask.dataset.tip = "Puts the message in the box below. You still press Send.";
  ask.disabled = true;

  const closed = openSidePanel({ anchor, label: "Notes for this chat", className: "agent-notes", content });
  const read = await answerOf(window.zpAgent.chatNotes(address));
  if (closed.aborted) return;
  if (!read.ok) {
    say("Could not load", true);
    setText(lead, read.error || "These notes could not be read. Close and open Notes to try again.");
    return;
  }

  const saver = createSaver(address, say);
  const measure = () => {
    ask.disabled = !box.value.trim();
    setText(count, notesCountText(box.value.length, read.max));
  };
  box.addEventListener("input", () => {
    measure();
    saver.schedule(box.value);
  });
  // A message that is sent right after the typing must find the notes stored.
  box.addEventListener("blur", saver.flush);
  closed.addEventListener("abort", saver.flush);
  opened.saveNow = saver.flush;
  box.value = read.notes;
  box.disabled = false;
  box.focus();
  measure();
  say(read.notes ? "Saved" : "");
}

function createSaver(address: ChatAddress, say: (text: string, isError?: boolean) => void) {
  let pending: string | undefined;
  let timer = 0;
  let sent = 0;

  function schedule(notes: string): void {
    pending = notes;
    say("Saving");
    clearTimeout(timer);
    timer = window.setTimeout(flush, NOTES_SAVE_MS);
  }

  async function flush(): Promise<void> {
    const notes = pending;
    if (notes === undefined) return;
    clearTimeout(timer);
    pending = undefined;
    const own = ++sent;
    const answer = await answerOf(window.zpAgent.chatSetNotes({ ...address, notes }));
    if (!answer.ok) {
      say("Not saved", true);
      flashNote(answer.error || "Your notes could not be saved. Try again.", "error");
    } else if (own === sent) {
      showSavedNotes(address.chatId, notes, answer.hasNotes);
      if (pending === undefined) say(notes ? "Saved" : "Cleared");
    }
  }

  return { schedule, flush };
}

/** The conversation shows the notes too, among what the agent is told. */
export function showSavedNotes(chatId: string, notes: string, hasNotes: boolean): void {
  const body = loaded.chatById.get(chatId);
  if (body) body.notes = notes;
  patchChat(chatId, { hasNotes });
  redraw.lists();
  redraw.chatLive(chatId);
}

function askForNextSteps(chatId: string): void {
  menu.close();
  const draft = draftOf(chatId);
  replaceDraft(chatId, { ...draft, text: [draft.text.trimEnd(), NOTES_ASK].filter(Boolean).join("\n\n") });
  focusComposer();
}

function notesCountText(length: number, max: number): string {
  if (length < max * COUNTS_FROM) return "";
  const [count, limit] = [length, max].map((figure) => figure.toLocaleString("en-US"));
  if (length >= NOTES_STORE_MAX_CHARS) return `Full at ${count}. The agent gets the first ${limit}.`;
  return length > max ? `${count} / ${limit}. The agent gets the first ${limit}.` : `${count} / ${limit}`;
}
