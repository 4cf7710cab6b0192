import { bridgeObject, lasting, notice, push } from "./operations.ts";

export interface NoticeState {
  title: string;
  body: string;
  /** The badge: amber when the user is needed, the accent when work is done, none for plain news. */
  tone: "attention" | "done" | "none";
  /** The button's label. */
  action: string;
  /** True for a card without a life, which has no line along its bottom. */
  stays: boolean;
}

/** The notice card's page only paints and tells of the pointer. Its place and its life are the main process's. */
export const zpAgentNotice = bridgeObject("zpAgentNotice", ["agent-notice"], {
  onState: lasting(push<NoticeState>()),
  /** The card's life in milliseconds, when it begins. */
  onCountdown: lasting(push<number>()),
  press: notice(),
  click: notice(),
  dismiss: notice(),
  hover: notice<[inside: boolean]>(),
  /** Only a page can read that setting of the system. */
  setReducedMotion: notice<[on: boolean]>(),
});
