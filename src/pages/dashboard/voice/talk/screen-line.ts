/** The speech model's instructions always end with what is on the user's screen, so they are sent anew as it changes. */
import type { ScreenNow } from "../talk-tools.ts";
import type { TalkContext } from "./context.ts";

const SETTLE_MS = 250;

export interface ScreenLine {
  now(): ScreenNow;
  /** Sets the talk's own instructions, to which the line about the screen is added. */
  begin(instructions: string): void;
  /** Called when the link is open. The service has been told nothing of the screen yet. */
  linkOpened(): void;
  sync(): void;
  /** Called when another chat is shown. Several may follow each other at once. */
  chatShown(): void;
  setFront(isFront: boolean): void;
  isFront(): boolean;
  /** If the user asks where they are, checks the screen and tells the model before it answers. */
  checkFor(transcript: string): void;
  stop(): void;
}

export function createScreenLine(talk: TalkContext): ScreenLine {
  const { actions, match } = talk.parts.tools;
  let instructions = "";
  let told = "";
  let isFront = true;
  let cancel = () => {};

  const now = () => actions.screenNow(talk.host(), isFront);

  function sync(): void {
    if (!talk.isLive() || !instructions) return;
    const line = actions.screenLine(now());
    if (line === told) return;
    told = line;
    const session = { type: "realtime", instructions: `${instructions}\n\n${line}` };
    talk.send({ type: "session.update", session });
    talk.redraw();
  }

  return {
    now,
    sync,
    begin(given) {
      instructions = given;
    },
    linkOpened() {
      told = "";
    },
    chatShown() {
      cancel();
      cancel = talk.parts.clock.after(SETTLE_MS, sync);
    },
    setFront(isNowFront) {
      isFront = isNowFront;
      sync();
    },
    isFront: () => isFront,
    checkFor(transcript) {
      if (!match.asksWhere(transcript)) return;
      sync();
      const hint = isFront
        ? "If the user asked which chat, project or page they are on, answer from this check."
        : "If the user asked which screen, app or window they are on, or what it shows, call look. Answer from this check only about Tamsel.";
      talk.tell(`The app checked the screen just now. ${actions.screenLine(now())} ${hint}`);
    },
    stop: () => cancel(),
  };
}
