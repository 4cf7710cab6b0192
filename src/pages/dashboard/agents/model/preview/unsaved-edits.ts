/** What is typed into a file's editor is kept until it is saved or discarded, also when the page or the app ends. */
import { fieldsOf, numberOf, textOf } from "../../../../../common/rules/loose-json.ts";
import { changeStoredFields, readStored, readStoredJson } from "../../../../shared/page-store.ts";
import { placeOnScreen } from "../chats/place-on-screen.ts";
import { ownState } from "../own-state.ts";
import type { PreviewTab, UnsavedEdit } from "./tabs.ts";

const KEY = "tamsel_preview_unsaved";
/** Making the whole text of a long file takes too long for every key press. */
const PAUSE_MS = 250;
/** The store has room for about ten such files, and holds every draft too. */
const MAX_BYTES = 1_000_000;

/** The timers of what is not kept yet, by tab id. */
const edits = ownState(() => ({ waiting: new Map<string, number>() }));

export function keepEdit(tab: PreviewTab, version: Omit<UnsavedEdit, "text">, text: () => string): void {
  if (edits.waiting.has(tab.id) || version.size > MAX_BYTES) return;
  const place = placeOnScreen()?.key ?? "";
  const store = () => {
    edits.waiting.delete(tab.id);
    const kept = tab.hasChanges ? { path: tab.path, place, ...version, text: text() } : undefined;
    changeStoredFields(KEY, (stored) => ({ ...stored, [tab.id]: kept }));
  };
  edits.waiting.set(tab.id, window.setTimeout(store, PAUSE_MS));
}

export function forgetEdit({ id }: PreviewTab): void {
  clearTimeout(edits.waiting.get(id));
  edits.waiting.delete(id);
  if (hasKeptEdits()) changeStoredFields(KEY, (stored) => ({ ...stored, [id]: undefined }));
}

export function hasKeptEdits(): boolean {
  return readStored(KEY) !== null;
}

export function keptEdits(): { id: string; path: string; place: string; edit: UnsavedEdit }[] {
  return Object.entries(fieldsOf(readStoredJson(KEY))).map(([id, stored]) => {
    const { path, place, text, size, mtimeMs } = fieldsOf(stored);
    const edit = { text: textOf(text), size: numberOf(size), mtimeMs: numberOf(mtimeMs) };
    return { id, path: textOf(path), place: textOf(place), edit };
  });
}

/** Their files have been moved. */
export function moveKeptEdits(moved: (path: string) => string): void {
  const move = (stored: unknown) => ({ ...fieldsOf(stored), path: moved(textOf(fieldsOf(stored).path)) });
  changeStoredFields(KEY, (all) =>
    Object.fromEntries(Object.entries(all).map(([id, stored]) => [id, move(stored)])),
  );
}
