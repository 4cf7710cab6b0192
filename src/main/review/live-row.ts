/** What the chat's window shows of a review while it runs. Nothing of it is saved. */

import type { LiveReview } from "../../common/contract/records/chat-event.ts";
import type { ReviewScope } from "../../common/contract/records/chat-message.ts";
import type { Clock } from "../base/clock.ts";
import type { Chats } from "../chats/index.ts";
import type { WorkingLog } from "./working-log.ts";

const REVIEW_REPORT_MS = 1000;

interface Place {
  chatId: string;
  /** The closing row of the turn under review. */
  anchorId: string;
}

export class LiveRow {
  readonly #chats: Pick<Chats, "sendChatEvent">;
  readonly #clock: Clock;
  readonly #place: Place;
  readonly #log: WorkingLog;
  readonly #facts: ReviewScope & Pick<LiveReview, "reviewer" | "startedAt" | "lastAt">;
  #toldAt = 0;
  #cancelNext?: () => void;

  constructor(
    chats: Pick<Chats, "sendChatEvent">,
    clock: Clock,
    place: Place,
    log: WorkingLog,
    scope: ReviewScope,
  ) {
    this.#chats = chats;
    this.#clock = clock;
    this.#place = place;
    this.#log = log;
    this.#facts = { ...scope, reviewer: "", startedAt: clock.now(), lastAt: clock.now() };
  }

  name(reviewer: string): void {
    this.#facts.reviewer = reviewer;
    this.#tell();
  }

  /** Called when the log has grown. A step is shown at once, and words at most once a second. */
  grew({ atOnce }: { atOnce: boolean }): void {
    this.#facts.lastAt = this.#clock.now();
    const wait = this.#toldAt + REVIEW_REPORT_MS - this.#clock.steady();
    if (atOnce || wait <= 0) this.#tell();
    else this.#cancelNext ??= this.#clock.after(wait, () => this.#tell());
  }

  end(): void {
    const { chatId, anchorId } = this.#place;
    this.#cancelNext?.();
    this.#chats.sendChatEvent(chatId, { kind: "review-progress", anchorId, done: true });
  }

  #tell(): void {
    const { chatId, anchorId } = this.#place;
    this.#cancelNext?.();
    this.#cancelNext = undefined;
    this.#toldAt = this.#clock.steady();
    this.#chats.sendChatEvent(chatId, {
      kind: "review-progress",
      anchorId,
      ...this.#facts,
      ...this.#log.snapshot(),
    });
  }
}
