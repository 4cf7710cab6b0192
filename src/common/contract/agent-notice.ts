import { bridgeObject, lasting, notice, push } from "./operations.ts";

export interface NoticeState {
  title: string;
  body: string;
  /** The badge: amber when the user is needed, the accent when work is done, none for plain news. */
  tone: "attention" | "done" | "none";
  /** The button's label. */
  action: string;
  /** True for a card that stays until it is closed. It has no countdown line along its bottom. */
  stays: boolean;
}

/**
 * The notice card's page only draws the card and reports the pointer. The main process decides where the card
 * stands and when it goes.
 */
export const zpAgentNotice = bridgeObject("zpAgentNotice", ["agent-notice"], {
  onState: lasting(push<NoticeState>()),
  /** Sent when the card's time begins to run: after how many milliseconds it closes. */
  onCountdown: lasting(push<number>()),
  press: notice(),
  click: notice(),
  dismiss: notice(),
  hover: notice<[inside: boolean]>(),
  /** Whether the system is set to show less motion, which only a page can read. */
  setReducedMotion: notice<[on: boolean]>(),
});
