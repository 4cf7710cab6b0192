/** A long message of the user's is clipped to what fits the pane, and opens in place. */
import { h } from "../../../../design/elements.ts";
import { ownState } from "../../model/own-state.ts";
import { announceToggle } from "../folds.ts";
import { lightenText } from "../heavy-text.ts";

/** More than the tallest clipped bubble shows. The rest of a pasted log is laid out only when it is asked for. */
const CLIPPED_CHARS = 12_000;
/** One line of this length is never clipped, in however narrow a pane, and needs no measuring. */
const SURELY_FITS = 80;
const SPOKEN_CHARS = 80;

const QUESTION_BUTTON = {
  more: { label: "View more", spoken: "Show all of question" },
  less: { label: "View less", spoken: "Show less of question" },
};

const questions = ownState(() => ({
  /** The user's long messages that they opened in place. */
  open: new Set<string>(),
}));

/** The text, and the button under it that stays hidden until `fitQuestionPreviews` finds it needed. */
export function questionText(text: string, key: string): HTMLElement[] {
  const questionOpen = questions.open;
  const words = h("div", { class: "agent-question", dir: "auto" });
  words.classList.toggle("may-clip", text.length > SURELY_FITS || text.includes("\n"));
  const button = h("button", { type: "button", class: "agent-question-more", hidden: true, click: toggle });
  show(questionOpen.has(key));
  return [words, button];

  function show(open: boolean): void {
    const { label, spoken } = QUESTION_BUTTON[open ? "less" : "more"];
    words.textContent = open ? text : text.slice(0, CLIPPED_CHARS);
    lightenText(words);
    words.classList.toggle("is-open", open);
    button.textContent = label;
    button.ariaLabel = `${spoken}: ${text.slice(0, SPOKEN_CHARS)}`;
    button.ariaExpanded = String(open);
  }

  function toggle(): void {
    const open = !questionOpen.delete(key);
    if (open) questionOpen.add(key);
    show(open);
    if (!open) words.parentElement?.scrollIntoView({ block: "nearest" });
    announceToggle(words);
  }
}

export function fitQuestionPreviews(hosts: Element[]): void {
  const texts = hosts.flatMap((host) => [...host.querySelectorAll(".agent-question.may-clip")]);
  // All are measured before any is changed, so the page lays out once.
  const needed = texts.map(
    (text) =>
      text.classList.contains("is-open") ||
      text.scrollHeight > text.clientHeight + 1 ||
      text.textContent.length >= CLIPPED_CHARS,
  );
  for (const [index, text] of texts.entries())
    text.nextElementSibling?.toggleAttribute("hidden", !needed[index]);
}
