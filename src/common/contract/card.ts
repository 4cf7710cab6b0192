import { bridgeObject, notice, request } from "./operations.ts";
import type { Rect } from "./records/geometry.ts";

export interface CardPlacement {
  /** What the card needs. A notice has a size of its own. */
  height: number;
  variant: "card" | "notice";
  /** The field that a notice is about. It picks the display. */
  anchor?: Rect | undefined;
}

/** The card with dictated words that found no text field, and the notice of a learnt word. */
export const zpCard = bridgeObject("zpCard", ["card"], {
  show: notice<[placement: CardPlacement]>(),
  hide: notice(),
  /** False when the clipboard did not take the text. */
  copy: request<[text: string], { ok: boolean }>(),
});
