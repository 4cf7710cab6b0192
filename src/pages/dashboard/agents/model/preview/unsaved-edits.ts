/** What is typed into a file's editor is kept until it is saved or discarded, also when the page or the app ends. */
import { fieldsOf, numberOf, textOf } from "../../../../../common/rules/loose-json.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { changeStoredFields, readStored, readStoredJson } from "../../../../shared/page-store.ts";
import { placeOnScreen } from "../chats/place-on-screen.ts";
import { ownState } from "../own-state.ts";
import type { PreviewTab, UnsavedEdit } from "./tabs.ts";

const KEY = "tamsel_preview_unsaved";
/**
 * Edits are kept after this pause, since making the text of a long file takes too long for every key press.
 */
const PAUSE_MS = 250;
/** The store has room for about ten such files, and holds every draft too. The main process keeps longer ones. */
const MAX_BYTES = 1_000_000;
const LONG_PAUSE_MS = 1000;

/** By tab id, the timers of edits that are not kept yet. */
const edits = ownState(() => ({ waiting: new Map<string, number>() }));

export function keepEdit(tab: PreviewTab, version: Omit<UnsavedEdit, "text">, text: () => string): void {
  tab.editor?.keep(text());
  if (tab.editor || edits.waiting.has(tab.id)) return;
  const isLong = version.size > MAX_BYTES;
  const place = placeOnScreen()?.key ?? "";
  const store = () => {
    edits.waiting.delete(tab.id);
    const kept = { path: tab.path, place, ...version, ...(isLong ? { isLong } : { text: text() }) };
    if (isLong) keepLong(tab, tab.hasChanges ? text() : null);
    changeStoredFields(KEY, (stored) => ({ ...stored, [tab.id]: tab.hasChanges ? kept : undefined }));
  };
  edits.waiting.set(tab.id, window.setTimeout(store, isLong ? LONG_PAUSE_MS : PAUSE_MS));
}

function keepLong({ id }: Pick<PreviewTab, "id">, text: string | null): void {
  window.zpAgent.previewKeepText({ id, text }).catch(() => {});
}

/** Adds the text to an edit whose text the main process keeps. Returns nothing if that is lost. */
export async function textOfEdit(id: string, edit: UnsavedEdit): Promise<UnsavedEdit | undefined> {
  if (!edit.isLong) return edit;
  const kept = await answerOf(window.zpAgent.previewKeptText({ id }));
  return kept.ok ? { ...edit, text: kept.text } : undefined;
}

export function forgetEdit({ id, editor }: PreviewTab): void {
  editor?.keep(null);
  clearTimeout(edits.waiting.get(id));
  edits.waiting.delete(id);
  if (fieldsOf(fieldsOf(readStoredJson(KEY))[id]).isLong) keepLong({ id }, null);
  if (hasKeptEdits()) changeStoredFields(KEY, (stored) => ({ ...stored, [id]: undefined }));
}

export function hasKeptEdits(): boolean {
  return readStored(KEY) !== null;
}

export function keptEdits(): { id: string; path: string; place: string; edit: UnsavedEdit }[] {
  return Object.entries(fieldsOf(readStoredJson(KEY))).map(([id, stored]) => {
    const { path, place, text, size, mtimeMs, isLong } = fieldsOf(stored);
    const version = { size: numberOf(size), mtimeMs: numberOf(mtimeMs) };
    const edit = { ...version, text: textOf(text), isLong: isLong === true };
    return { id, path: textOf(path), place: textOf(place), edit };
  });
}

/** Called when files were moved, since each edit is stored with its file's path. */
export function moveKeptEdits(moved: (path: string) => string): void {
  const move = (stored: unknown) => ({ ...fieldsOf(stored), path: moved(textOf(fieldsOf(stored).path)) });
  changeStoredFields(KEY, (all) =>
    Object.fromEntries(Object.entries(all).map(([id, stored]) => [id, move(stored)])),
  );
}
