/** The card with the words of a dictation that found no text field. They stand nowhere else. */
import type { BackendEvent } from "../../../common/contract/records/backend.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { productMark } from "../../shared/notice.ts";
import { createCountdown } from "./countdown.ts";

const COPIED_MS = 900;
const WINDOW_MARGIN = 32;

export interface WordsCard {
  element: HTMLElement;
  show(event: Extract<BackendEvent, { type: "no_target" }>): void;
  hide(): void;
}

export function buildWordsCard(close: () => void): WordsCard {
  const text = h("p", { class: "card__text", tabindex: 0 });
  const facts = h("span");
  const onDevice = h("span", { class: "card__device", hidden: true }, iconElement("lock", 12), "On-device");
  const copy = h("button", { type: "button", class: "t-btn t-btn--primary" });
  const problem = h("p", { class: "card__problem", role: "alert" });
  const element = h(
    "main",
    { class: "card", hidden: true },
    h(
      "header",
      {},
      productMark(),
      h(
        "div",
        {},
        h("h1", {}, "No text field selected"),
        h("p", {}, "Click into a text field, then dictate, or copy below."),
      ),
      h(
        "button",
        { type: "button", class: "card__close", title: "Close", "aria-label": "Close", click: close },
        iconElement("x", 14),
      ),
    ),
    text,
    problem,
    h("footer", {}, facts, onDevice, copy),
    h("span", { class: "t-notice__life" }, h("span", { class: "t-notice__fill" })),
  );
  const countdown = createCountdown(element, close);
  let shown = 0;

  function place(): void {
    const height = Math.ceil(element.getBoundingClientRect().height) + WINDOW_MARGIN;
    window.zpCard.show({ height, variant: "card" });
  }

  function paintCopy(icon: "copy" | "check", label: string): void {
    copy.replaceChildren(iconElement(icon, 14), label);
  }

  copy.addEventListener("click", async () => {
    const asked = shown;
    const answer = await window.zpCard.copy(text.textContent ?? "").catch(() => ({ ok: false }));
    if (asked !== shown) return;
    setText(problem, answer.ok ? "" : "Could not copy. Select the text, or try again.");
    if (answer.ok) paintCopy("check", "Copied");
    // If copying failed, the card stays, so that the words can still be read.
    if (answer.ok) countdown.finish(COPIED_MS);
    else countdown.stop();
  });

  return {
    element,
    show({ text: said, words, duration_sec }) {
      shown++;
      element.hidden = false;
      setText(text, said.trim());
      setText(
        facts,
        `${words === 1 ? "1 word" : `${words || 0} words`} · ${(duration_sec || 0).toFixed(1)}s`,
      );
      setText(problem, "");
      paintCopy("copy", "Copy");
      text.scrollTop = 0;
      // The engine may have changed since the last card.
      onDevice.hidden = true;
      void isOnDevice().then((isSo) => {
        onDevice.hidden = !isSo;
      });
      place();
      // The first text loads its typeface, and the card may then need another height.
      const own = shown;
      if (document.fonts.status === "loading") void document.fonts.ready.then(() => own === shown && place());
      countdown.start(lifeOf(words || 0));
    },
    hide() {
      shown++;
      countdown.stop();
      element.hidden = true;
    },
  };
}

/** Whether the chosen engine keeps the voice on this computer. Only one of them does. */
async function isOnDevice(): Promise<boolean> {
  const answer = await window.zpBackend.request("GET", "/api/speech-engine/options").catch(() => null);
  return answer?.status === 200 && fieldsOf(answer.data).selected === "apple";
}

/** Long enough to read them, and to find where they should go. */
function lifeOf(words: number): number {
  return Math.max(10_000, Math.min(30_000, 9000 + 260 * words));
}
