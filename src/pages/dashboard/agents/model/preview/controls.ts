/** Small elements that the preview column and the kinds of its tabs share. */
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { spinnerElement } from "../../../../design/markup.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { here } from "../../../../shared/platform-words.ts";
import { flashNote } from "../notes.ts";
import type { PreviewTab, TabStatus } from "./tabs.ts";

export async function revealFile(path: string): Promise<void> {
  const answer = await answerOf(window.zpAgent.revealInFinder(path));
  if (!answer.ok) flashNote(answer.error || "That file is gone.", "error");
}

/** Stands in place of a file that can't be shown, with the way to it in the file manager. */
export function failure({ path = "" }: PreviewTab, title: string, text: string): TabStatus {
  return {
    kind: "error",
    title,
    text,
    action: { label: here("Show in Finder"), run: () => void revealFile(path) },
  };
}

export function textButton(label: string, click: () => unknown, look = "secondary"): HTMLButtonElement {
  return h("button", { type: "button", class: `t-btn t-btn--sm t-btn--${look}`, click }, label);
}

export function emptyState(
  mark: Element,
  title: string,
  text: string,
  ...buttons: HTMLElement[]
): HTMLElement {
  return h(
    "div",
    { class: "t-empty agent-preview-empty", role: "status" },
    mark,
    h("p", { class: "t-empty__title" }, title),
    h("p", { class: "t-empty__text" }, text),
    buttons.length > 0 && h("div", { class: "agent-preview-actions" }, ...buttons),
  );
}

export function statusNode({ kind, title, text, action }: TabStatus): HTMLElement {
  const mark = kind === "loading" ? spinnerElement("lg") : iconElement("warning", 28);
  return emptyState(mark, title, text, ...(action ? [textButton(action.label, action.run)] : []));
}

/**
 * An area within a tab's own node stays scrolled as far as it was. It forgets that itself when another tab comes
 * in front. Whoever fills it with something else meanwhile sets `top`.
 */
export function keepScrolled(area: HTMLElement): { top: number } {
  const place = { top: 0 };
  area.addEventListener("scroll", () => {
    place.top = area.scrollTop;
  });
  new ResizeObserver(() => {
    area.scrollTop ||= place.top;
  }).observe(area);
  return place;
}
