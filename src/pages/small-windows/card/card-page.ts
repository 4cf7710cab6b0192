/** One window for two things: words that found no text field, and the news that a word was learnt. */
import { buildLearnedNotice, type LearnedWords, wordsOf } from "./learned-notice.ts";
import { buildWordsCard } from "./words-card.ts";

export function buildCardPage(): DocumentFragment {
  const words = buildWordsCard(close);
  const notice = buildLearnedNotice(close);
  /**
   * News that comes while the card holds words. These stand nowhere else, so the news waits until they are
   * gone.
   */
  let waiting: LearnedWords | null = null;

  function close(): void {
    words.hide();
    notice.hide();
    window.zpCard.hide();
    if (waiting) notice.show(waiting);
    waiting = null;
  }

  window.zpBackend.onEvent((event) => {
    if (event.type === "no_target" && String(event.text ?? "").trim()) {
      notice.hide();
      words.show(event);
    } else if (event.type === "dictionary_learned" && wordsOf(event).length > 0) {
      if (words.element.hidden) notice.show(event);
      else waiting = event;
    }
  });

  const page = document.createDocumentFragment();
  page.append(words.element, notice.element);
  return page;
}
