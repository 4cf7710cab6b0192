/** Changes to a whole draft, and each chat's history of them. It takes the place of the text field's own undo. */
import type { Attachment } from "../../../../../common/contract/records/chat-message.ts";
import { replaceTokens, tokenBeside, tokensIn } from "../../../../../common/rules/composer/paste-tokens.ts";
import { ownState } from "../own-state.ts";
import type { Pane } from "../panes.ts";
import { redraw } from "../redraw.ts";
import type { Draft } from "../work/unsent.ts";
import { draftIdOf, messageBox, readComposer, setDraft, writeDraft } from "./message-box.ts";

const MAX_STEPS = 100;
const PAUSE_MS = 1000;

/** A draft's lists are replaced and never changed, so steps share them. */
interface Step extends Draft {
  start: number;
  end: number;
}

interface History {
  undo: Step[];
  redo: Step[];
  /** The typing or deleting under way. The next key of the same kind may join it as one step. */
  run?: { kind: string; at: number; caret: number };
}

export interface DraftChange extends Partial<Omit<Draft, "text">> {
  /** Takes the place of `range`, or else of the selection. */
  insert?: string;
  range?: [start: number, end: number];
  /** Otherwise the caret goes after what was inserted. */
  keepsCaret?: boolean;
}

const histories = ownState(() => ({ byChat: new Map<string, History>() }));

/** One change that can be undone. It raises no input event, so it starts no agent ahead. */
export function editDraft(pane: Pane, change: DraftChange): void {
  rememberComposer(pane);
  changeDraft(pane, change);
}

/**
 * For a change that is undone together with the one before it. Drops pastes whose token isn't in the text.
 */
export function changeDraft(pane: Pane, { insert, range, keepsCaret, ...files }: DraftChange): void {
  const box = messageBox(pane);
  const [start, end] = range ?? [box.selectionStart, box.selectionEnd];
  if (insert !== undefined) box.setRangeText(insert, start, end, keepsCaret ? "preserve" : "end");
  const draft = { ...readComposer(pane), ...files };
  writeDraft(draftIdOf(pane), {
    ...draft,
    pastes: draft.pastes.filter(({ token }) => draft.text.includes(token)),
  });
  redraw.composer();
}

/**
 * Prepares `added` for being inserted into the draft `here`. Returns the text of `added`, with the files and
 * pastes of both. A paste whose token `here` has already gets one with another number.
 */
export function joinDraft(here: Draft, added: Draft): Draft {
  const pastes = [...here.pastes];
  const taken = tokensIn(here.text);
  const renamed = new Map<string, string>();
  for (const held of added.pastes) {
    const { token, path } = held;
    const known = pastes.find((paste) => path && paste.path === path);
    if (!known) {
      // The record itself is changed and kept, since the paste's text may still be on its way to it.
      held.token = tokenBeside(token, taken);
      pastes.push(held);
      taken.push(held.token);
    }
    renamed.set(token, (known ?? held).token);
  }
  const isNew = ({ path }: Attachment) => !here.attachments.some((attached) => attached.path === path);
  return {
    text: replaceTokens(added.text, (token) => renamed.get(token) ?? token),
    attachments: [...here.attachments, ...added.attachments.filter(isNew)],
    pastes,
  };
}

export function rememberComposer(pane: Pane): void {
  const history = historyOf(pane);
  history.undo = [...history.undo, stepOf(pane)].slice(-MAX_STEPS);
  history.redo = [];
  history.run = undefined;
}

/**
 * Called before a key changes the box. Keys of one kind are one step, until a pause or a move of the caret.
 */
export function beginTyping(pane: Pane, kind: "type" | "delete"): void {
  const { selectionStart: start, selectionEnd: caret } = messageBox(pane);
  const history = historyOf(pane);
  const { run } = history;
  const at = Date.now();
  if (run?.kind !== kind || start !== caret || run.caret !== caret || at - run.at >= PAUSE_MS)
    rememberComposer(pane);
  history.run = { kind, at, caret };
}

/** Called after the key has changed the box. */
export function endTyping(pane: Pane): void {
  const { run } = historyOf(pane);
  if (run) run.caret = messageBox(pane).selectionEnd;
}

export function stepThroughEdits(pane: Pane, way: "undo" | "redo"): void {
  const history = historyOf(pane);
  const step = history[way].pop();
  if (!step) return;
  history[way === "undo" ? "redo" : "undo"].push(stepOf(pane));
  history.run = undefined;
  const { start, end, ...draft } = step;
  const box = messageBox(pane);
  box.value = draft.text;
  box.setSelectionRange(start, end);
  setDraft(draftIdOf(pane), draft);
  redraw.composer();
}

/** Undo never brings back what was sent. */
export function forgetEdits(chatId: string): void {
  histories.byChat.delete(chatId);
}

function historyOf(pane: Pane): History {
  const draftId = draftIdOf(pane);
  const history = histories.byChat.get(draftId) ?? { undo: [], redo: [] };
  histories.byChat.set(draftId, history);
  return history;
}

function stepOf(pane: Pane): Step {
  const { selectionStart: start, selectionEnd: end } = messageBox(pane);
  return { ...readComposer(pane), start, end };
}
