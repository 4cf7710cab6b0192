/** A long message of the user's is clipped to what fits the pane, and opens in place or, when that would not fit, in the preview. */

import { h } from "../../../../design/elements.ts";
import { ownState } from "../../model/own-state.ts";
import { previewColumn } from "../../model/preview/column.ts";
import { announceToggle } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";

/** More than the tallest clipped bubble shows. The rest of a pasted log is laid out only when it is asked for. */
const CLIPPED_CHARS = 12_000;
/** One line of this length is never clipped, in however narrow a pane, and needs no measuring. */
const SURELY_FITS = 80;
const SPOKEN_CHARS = 80;

const QUESTION_BUTTON = {
  more: { label: "View more", spoken: "Show all of question" },
  preview: { label: "Open in preview", spoken: "Open full question in preview" },
  less: { label: "View less", spoken: "Show less of question" },
};

const questions = ownState(() => ({
  /** The user's long messages that they opened in place. */
  open: new Set<string>(),
}));

type Mode = keyof typeof QUESTION_BUTTON;

/** The text, and the button under it that stays hidden until `fitQuestionPreviews` finds it needed. */
export function questionText(text: string, key: string): HTMLElement[] {
  const questionOpen = questions.open;
  const words = h("div", { class: "agent-question", dir: "auto" });
  words.classList.toggle("may-clip", text.length > SURELY_FITS || text.includes("\n"));
  const button = h("button", { type: "button", class: "agent-question-more", hidden: true, click: press });
  show(questionOpen.has(key));
  return [words, button];

  function show(open: boolean): void {
    words.textContent = open ? text : text.slice(0, CLIPPED_CHARS);
    lightenText(words);
    words.classList.toggle("is-open", open);
    setQuestionButton(button, open ? "less" : "more", text);
  }

  function press(): void {
    if (button.dataset.mode === "preview") return void openQuestionPreview(text, key);
    const open = !questionOpen.delete(key);
    if (open) questionOpen.add(key);
    show(open);
    if (!open) words.parentElement?.scrollIntoView({ block: "nearest" });
    announceToggle(words);
  }
}

/** `room` is the height of the view. */
export function fitQuestionPreviews(hosts: Element[], room: number): void {
  const texts = hosts.flatMap((host) => [...host.querySelectorAll(".agent-question.may-clip")]);
  // All are measured before any is changed, so the page lays out once.
  const modes = texts.map((text) => modeOf(text, room));
  for (const [index, text] of texts.entries()) {
    const [button, mode] = [text.nextElementSibling as HTMLElement, modes[index]];
    button.hidden = !mode;
    if (mode && mode !== button.dataset.mode) setQuestionButton(button, mode, text.textContent);
  }
}

function modeOf(text: Element, room: number): Mode | undefined {
  if (text.classList.contains("is-open")) return "less";
  if (text.textContent.length >= CLIPPED_CHARS) return "preview";
  const clipped = text.scrollHeight - text.clientHeight;
  if (clipped <= 1) return undefined;
  return text.parentElement!.offsetHeight + clipped <= room ? "more" : "preview";
}

function setQuestionButton(button: HTMLElement, mode: Mode, text: string): void {
  const { label, spoken } = QUESTION_BUTTON[mode];
  button.dataset.mode = mode;
  button.textContent = label;
  button.ariaLabel = `${spoken}: ${text.slice(0, SPOKEN_CHARS)}`;
  button.ariaExpanded = mode === "preview" ? null : String(mode === "less");
}

async function openQuestionPreview(text: string, key: string): Promise<void> {
  const page = h(
    "div",
    { class: "agent-reading-tab", tabindex: 0 },
    h("div", { class: "agent-full-question", dir: "auto" }, text),
  );
  lightenText(page);
  const tab = { id: `question:${key}`, label: "Question", title: "Full question", icon: "chat" } as const;
  (await previewColumn()).openCustom({ ...tab, render: () => page });
}
