import { bridgeObject, notice, request } from "./operations.ts";
import type { Rect } from "./records/geometry.ts";

export interface CardPlacement {
  /** The height that the card's words need. A notice ignores it, as its size is fixed. */
  height: number;
  variant: "card" | "notice";
  /** The text field that a notice is about. The notice opens on the display that has it. */
  anchor?: Rect | undefined;
}

/** The card with dictated words that found no text field, and the notice of a learnt word. */
export const zpCard = bridgeObject("zpCard", ["card"], {
  show: notice<[placement: CardPlacement]>(),
  hide: notice(),
  /** False when the clipboard did not take the text. */
  copy: request<[text: string], { ok: boolean }>(),
});
