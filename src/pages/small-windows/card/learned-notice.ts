/** Tells that the Dictionary has learnt a word, with a way to take it back. */
import type { BackendEvent } from "../../../common/contract/records/backend.ts";
import { busy, isBusy } from "../../design/busy.ts";
import { setText } from "../../design/elements.ts";
import { buildNotice } from "../../shared/notice.ts";
import { createCountdown } from "./countdown.ts";

const LIFE_MS = 10_000;
const UNDONE_MS = 1200;

export type LearnedWords = Extract<BackendEvent, { type: "dictionary_learned" }>;

export interface LearnedNotice {
  element: HTMLElement;
  show(event: LearnedWords): void;
  hide(): void;
}

/** Empty when the event has nothing to show. */
export function wordsOf({ showNotice, terms, term }: LearnedWords): string[] {
  if (showNotice === false) return [];
  const cleaned = (list: unknown) =>
    Array.isArray(list) ? [...new Set(list.map((word) => String(word).trim()).filter(Boolean))] : [];
  const several = cleaned(terms);
  return several.length > 0 ? several : cleaned([term ?? ""]);
}

export function buildLearnedNotice(close: () => void): LearnedNotice {
  const notice = buildNotice("Undo");
  const { element, title, body, action: undo } = notice;
  element.dataset.tone = "done";
  element.hidden = true;
  notice.close.addEventListener("click", close);
  const countdown = createCountdown(element, close);
  let words: string[] = [];
  let ids: number[] = [];
  let shown = 0;

  const named = (what: string) => `${what} ${words.length === 1 ? `“${words[0]}”` : `${words.length} words`}`;

  undo.addEventListener("click", async () => {
    if (ids.length === 0) return close();
    if (isBusy(undo)) return;
    const asked = shown;
    element.classList.remove("is-error");
    const isDone = await busy(undo, () => forget(ids));
    // The window may show another card by now.
    if (asked !== shown) return;
    if (isDone) {
      setText(title, named("Removed"));
      setText(body, "Taken out of your dictionary");
      undo.disabled = true;
      undo.textContent = "Undone";
    } else {
      setText(body, "Couldn't undo. Try again.");
      element.classList.add("is-error");
    }
    if (isDone) countdown.finish(UNDONE_MS);
    else countdown.start(LIFE_MS);
  });

  return {
    element,
    show(event) {
      shown++;
      words = wordsOf(event);
      ids = [...new Set((event.ids ?? []).map(Number))].filter((id) => Number.isFinite(id) && id > 0);
      element.hidden = false;
      element.classList.remove("is-error");
      setText(title, named("Learned"));
      setText(body, words.length === 1 ? "Added to your dictionary" : words.join(", "));
      undo.disabled = false;
      undo.textContent = "Undo";
      window.zpCard.show({ height: 0, variant: "notice", anchor: event.field_rect });
      countdown.start(LIFE_MS);
    },
    hide() {
      shown++;
      countdown.stop();
      element.hidden = true;
    },
  };
}

/**
 * Removes words from the Dictionary. True if none of them is left, so a word that was already gone counts as
 * removed.
 */
async function forget(ids: readonly number[]): Promise<boolean> {
  let isDone = true;
  for (const id of ids) {
    const answer = await window.zpBackend.request("DELETE", `/api/dictionary/${id}`).catch(() => null);
    isDone &&= answer?.status === 200 || answer?.status === 404;
  }
  return isDone;
}
