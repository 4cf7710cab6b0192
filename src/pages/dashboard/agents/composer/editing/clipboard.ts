/** What a paste becomes, and how a whole composer travels on the clipboard. */
import { isLongPaste, replaceTokens } from "../../../../../common/rules/composer/paste-tokens.ts";
import {
  containsMarkdownTable,
  tidyMarkdownTables,
} from "../../../../../common/rules/composer/tidy-tables.ts";
import { fieldsOf, parseJson } from "../../../../../common/rules/loose-json.ts";
import { paragraphs } from "../../../../../common/rules/paragraphs.ts";
import { readStored, writeStored } from "../../../../shared/page-store.ts";
import { editDraft, joinDraft } from "../../model/chats/draft-edits.ts";
import { messageBox, readComposer } from "../../model/chats/message-box.ts";
import type { Pane } from "../../model/panes.ts";
import type { Draft } from "../../model/work/unsent.ts";
import { acceptFiles } from "../files/attaching.ts";
import { pasteAsToken, savePaste } from "../files/held-pastes.ts";
import { clearWholeComposer, NO_FILES, wholeComposerSelected } from "./whole-selection.ts";

const COMPOSER_CLIP_TYPE = "application/x-tamsel-composer";
/** Any web page can write that type, and could so attach a private file or hide words behind a token. */
const CLIP_KEY = "tamsel_composer_clip_key";
/** A longer text would make every key in the box slow, table or not. */
const MAX_TIDIED_CHARS = 200_000;

export function bindClipboard(pane: Pane): void {
  const box = messageBox(pane);
  box.addEventListener("paste", (event) => {
    if (event.clipboardData && paste(pane, event.clipboardData, event.isTrusted)) event.preventDefault();
  });
  for (const type of ["copy", "cut"] as const) {
    // Without this the browser offers neither for a box that holds only files.
    box.addEventListener(`before${type}`, (event) => wholeComposerSelected(pane) && event.preventDefault());
    box.addEventListener(type, (event) => {
      if (!event.clipboardData || !wholeComposerSelected(pane)) return;
      event.preventDefault();
      writeClip(event.clipboardData, readComposer(pane));
      if (type === "cut") clearWholeComposer(pane);
    });
  }
}

/** Returns false when the box is to paste the text itself, which it does only for the browser's own event. */
function paste(pane: Pane, data: DataTransfer, boxCanPaste: boolean): boolean {
  const clip = readClip(data);
  const text = data.getData("text/plain");
  const files = [...data.files];
  // Copied cells of a spreadsheet bring a picture of themselves along with their text.
  const meansFiles = files.length > 0 && (!text || files.some((file) => window.zpAgent.filePath(file)));
  if (clip) pasteWholeComposer(pane, clip);
  else if (meansFiles) void acceptFiles(pane, files, "paste");
  else if (text.length <= MAX_TIDIED_CHARS && containsMarkdownTable(text))
    editDraft(pane, { insert: tidyMarkdownTables(text) });
  else if (isLongPaste(text)) pasteAsToken(pane, text);
  else if (boxCanPaste || !text) return false;
  else editDraft(pane, { insert: text, ...(wholeComposerSelected(pane) && NO_FILES) });
  return true;
}

function writeClip(data: DataTransfer, draft: Draft): void {
  const key = readStored(CLIP_KEY) ?? crypto.randomUUID();
  writeStored(CLIP_KEY, key);
  const spelledOut = replaceTokens(
    draft.text,
    (token) => draft.pastes.find((held) => held.token === token)?.text || token,
  );
  data.setData(
    "text/plain",
    paragraphs(spelledOut.trimEnd(), draft.attachments.map(({ path }) => path).join("\n")),
  );
  data.setData(COMPOSER_CLIP_TYPE, JSON.stringify({ v: 1, key, ...draft }));
}

function readClip(data: DataTransfer): Draft | undefined {
  const { v, key, ...draft } = fieldsOf(parseJson(data.getData(COMPOSER_CLIP_TYPE)));
  return v === 1 && key && key === readStored(CLIP_KEY) ? (draft as unknown as Draft) : undefined;
}

function pasteWholeComposer(pane: Pane, clip: Draft): void {
  const here: Draft = wholeComposerSelected(pane) ? { text: "", ...NO_FILES } : readComposer(pane);
  const { text, attachments, pastes } = joinDraft(here, clip);
  editDraft(pane, { insert: text, attachments, pastes });
  for (const held of pastes.slice(here.pastes.length)) if (!held.path) void savePaste(held);
}
