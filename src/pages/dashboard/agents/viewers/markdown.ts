/** A Markdown file as a page, and its editor with the page beside the text. */

import { editableText, restoreEditedText } from "../../../../common/rules/preview/text-form.ts";
import { h } from "../../../design/elements.ts";
import { flashNote } from "../model/notes.ts";
import type { TabEditor } from "../model/preview/tabs.ts";
import { startEditing } from "./editing.ts";
import { fileKind, type OpenFile, scrollArea, scrollerOf } from "./file-tab.ts";
import { markdownPage } from "./markdown-page.ts";
import { linesView, textMeta } from "./source.ts";

const EDIT_TITLE = "Edit this file";
const LIVE_PAUSE_MS = 120;
/** A text of more characters waits for a longer pause, so that drawing it never slows the keys. */
const LONG_TEXT = { chars: 200_000, pauseMs: 400 };

export const markdownTab = fileKind({
  views: ({ diff, missing }): Record<string, string> =>
    missing
      ? { diff: "Changes", source: "Deleted file" }
      : { preview: "Preview", source: "Source", ...(diff && { diff: "Changes" }) },
  draw(open) {
    const { content = "", path } = open.file;
    const { editor } = open.tab;
    const tools = editor
      ? open.editButton(editor.title, () => editSource(open, editor), editor.label)
      : open.editButton(EDIT_TITLE, () => edit(open));
    if (open.view !== "preview") return { ...linesView(open), tools };
    return {
      body: scrollArea(open.tab.label, markdownPage(editableText(content), path)),
      meta: textMeta(open),
      tools,
    };
  },
  edit,
});

async function editSource(open: OpenFile, { title, hint, placeholder, load }: TabEditor): Promise<void> {
  const source = await load();
  if (!source.ok) return flashNote(source.error, "error");
  startEditing(open, (changed) => {
    const box = h(
      "textarea",
      { "aria-label": title, placeholder, input: changed },
      source.typed ?? source.text,
    );
    return {
      body: h("div", { class: "agent-editor-halves is-single" }, box),
      hint,
      focus: () => focusEnd(box),
      isDirty: () => box.value !== source.text,
      text: () => box.value,
      save: ({ text }) => source.save(text),
    };
  });
}

function edit(open: OpenFile): void {
  const { content = "", path } = open.file;
  const original = editableText(content);
  const read = progressOf(scrollerOf(open.shown));
  startEditing(open, (changed) => {
    const box = h(
      "textarea",
      { "aria-label": EDIT_TITLE, spellcheck: "true", input: onInput, scroll: followScroll },
      original,
    );
    const live = scrollArea("Preview", markdownPage(original, path));
    let timer = 0;

    function onInput(): void {
      changed();
      clearTimeout(timer);
      const pause = box.textLength > LONG_TEXT.chars ? LONG_TEXT.pauseMs : LIVE_PAUSE_MS;
      timer = window.setTimeout(() => live.replaceChildren(markdownPage(box.value, path, live)), pause);
    }

    function followScroll(): void {
      live.scrollTop = progressOf(box) * room(live);
    }

    return {
      body: h("div", { class: "agent-editor-halves" }, box, live),
      focus() {
        focusEnd(box);
        box.scrollTop = read * room(box);
      },
      isDirty: () => box.value !== original,
      text: () => restoreEditedText(box.value, content),
      save: (asked) => window.zpAgent.previewSaveMarkdown(asked),
    };
  });
}

const room = (element: HTMLElement) => element.scrollHeight - element.clientHeight;

/** How far an area is scrolled, from 0 to 1. */
const progressOf = (area: HTMLElement | null) => (area && room(area) > 0 ? area.scrollTop / room(area) : 0);

function focusEnd(box: HTMLTextAreaElement): void {
  box.focus({ preventScroll: true });
  box.selectionStart = box.textLength;
}
