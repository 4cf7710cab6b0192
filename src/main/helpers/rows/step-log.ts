import type { HelperStep } from "../../../common/contract/records/chat-message.ts";
import type { HelperLog } from "../../../common/contract/records/chat-work.ts";

const STEPS_KEPT = 200;
const DETAIL_CHARS = 300;
const NOTE_CHARS = 2000;

/** What a helper does, in memory while it works. Its row gets the steps when it has ended. */
export class StepLog {
  #steps: HelperStep[] = [];
  #total = 0;
  #note = "";

  get total(): number {
    return this.#total;
  }

  add({ tool, detail, at }: HelperStep): void {
    this.#total++;
    this.#steps = [...this.#steps.slice(1 - STEPS_KEPT), { tool, detail: detail.slice(0, DETAIL_CHARS), at }];
  }

  say(text: string): void {
    this.#note = text.trim().slice(-NOTE_CHARS) || this.#note;
  }

  snapshot(): HelperLog {
    return { steps: this.#steps, total: this.#total, note: this.#note };
  }
}
