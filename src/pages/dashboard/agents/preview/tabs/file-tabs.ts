/** Opening a file in the kind of tab that its name asks for. */

import { baseName } from "../../../../../common/rules/preview/file-kinds.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { asItReads } from "../../../../shared/read-first.ts";
import { workFolder } from "../../model/chats/place-on-screen.ts";
import { flashNote } from "../../model/notes.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { revealFile } from "../../model/preview/controls.ts";
import type { OpenSettings, PreviewTab } from "../../model/preview/tabs.ts";
import { keptEdits, textOfEdit } from "../../model/preview/unsaved-edits.ts";
import { setOpen, showChat } from "../column-state.ts";
import { loadKind, typeForFile } from "./kinds.ts";
import { addBehind, addInFront, findTab, markUnseen, placeKey, selectTab, stateOf } from "./places.ts";
import { newTabId, openUrl } from "./web-tabs.ts";

export async function openPath(written: string, settings: OpenSettings = {}): Promise<PreviewTab | null> {
  if (/^file:/i.test(written)) return openUrl(written);
  const key = placeKey();
  const found = await resolvePath(written);
  // Git may still know a deleted file.
  const path = found.ok || settings.status === "deleted" ? found.path : undefined;
  if (!path) {
    flashNote(`No file at ${written}`, "error");
    return null;
  }
  if (found.ok && found.isDirectory) {
    await revealFile(path);
    return null;
  }
  // The user may have gone elsewhere meanwhile.
  if (key !== placeKey()) return openBehind(path, key, settings);
  const tab = fileTabIn(key, path) ?? addInFront(fileTab(path, settings));
  selectTab(tab.id);
  await load(tab, settings, found.ok);
  return tab;
}

/** The file is looked at only when its tab is shown, so that it is fresh then. */
export function openBehind(path: string, key: string, settings: OpenSettings = {}): PreviewTab {
  const open = fileTabIn(key, path);
  const tab = open ?? fileTab(path, settings);
  tab.pendingOpen = { unsaved: tab.pendingOpen?.unsaved, ...settings };
  if (open) markUnseen(tab);
  else addBehind(tab, key);
  return tab;
}

export async function loadPending(tab: PreviewTab): Promise<void> {
  const settings = tab.pendingOpen;
  if (!settings) return;
  tab.pendingOpen = undefined;
  const unsaved = settings.unsaved && (await textOfEdit(tab.id, settings.unsaved));
  if (settings.unsaved && !unsaved) tab.hasChanges = false;
  await load(tab, { ...settings, unsaved }, Boolean(unsaved) || (await resolvePath(tab.path!)).ok);
}

/** Files that were being edited when the page or the app ended open again in their places, with what was typed. */
export function bringBackEdits(): void {
  for (const { id, path, place, edit } of keptEdits()) {
    if (findTab(id)) continue;
    const tab = { ...fileTab(path, {}), id, hasChanges: true, pendingOpen: { unsaved: edit } };
    const state = stateOf(place);
    state.tabs.push(tab);
    state.activeId ||= id;
    if (place === placeKey()) {
      setOpen("preview", true);
      showChat();
    } else state.open = true;
  }
}

/** In the user's own browser, or in the file's usual app. */
export async function openExternal({ url, path = "" }: PreviewTab): Promise<void> {
  const { zpAgent } = window;
  const isWeb = url && !/^file:/i.test(url);
  const answer = await answerOf<{ ok: boolean; error?: string | null }>(
    isWeb ? zpAgent.openUrl(url) : zpAgent.openPath(url || path),
  );
  if (!answer.ok) flashNote(answer.error ?? "", "error");
}

async function load(tab: PreviewTab, settings: OpenSettings, exists: boolean): Promise<void> {
  if (settings.editor) tab.editor = settings.editor;
  // An edit stays in front, also of a file that has been deleted since.
  if (tab.hasChanges && !settings.unsaved) return;
  const byName = typeForFile(tab.path!);
  // The changes of a web page, and all that git knows of a deleted file, are lines of text.
  const asLines = exists ? settings.preferDiff && byName === "browser" : settings.status === "deleted";
  const type = asLines ? "source" : exists ? byName : "file";
  const kind = await loadKind(type);
  // A page that could not be shown is asked for anew.
  const retry = tab.retry || Boolean(tab.error);
  Object.assign(tab, { type, missing: !exists, retry, error: "", isOpening: false });
  kind.open?.(tab, settings);
  redrawPreview();
}

function fileTab(path: string, { label, status }: OpenSettings): PreviewTab {
  return {
    id: newTabId("file"),
    type: typeForFile(path),
    label: asItReads(label || baseName(path) || "File"),
    path,
    status,
    isOpening: true,
  };
}

function fileTabIn(key: string, path: string): PreviewTab | undefined {
  return stateOf(key).tabs.find((tab) => tab.path === path);
}

/** The file at exactly this path. One of the same name elsewhere in the project doesn't count. */
export async function fileAt(written: string): Promise<string | undefined> {
  const found = await resolvePath(written);
  return found.ok && !found.searched ? found.path : undefined;
}

function resolvePath(path: string) {
  return window.zpAgent
    .resolvePath({ cwd: workFolder()?.cwd, path })
    .catch(() => ({ ok: false, path: undefined }) as const);
}
