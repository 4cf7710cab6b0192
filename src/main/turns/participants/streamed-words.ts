/**
 * An agent's words are shown piece by piece and saved as whole blocks. A turn that is stopped, or whose CLI dies, may
 * never deliver its last block. Nor does Codex deliver the one that it is writing when the user adds a message. So the
 * turn's end and a message that joins save what was shown and no block has covered.
 */

import { afterSavedBlock } from "../../../common/rules/chats/streamed-text.ts";
import type { Clock } from "../../base/clock.ts";
import type { AgentEvent, EventOf, TurnResult } from "../../engine/index.ts";
import type { ChatRows } from "../chat-rows.ts";
import type { TurnHooks } from "../participant.ts";

/** Events that become a row of their own. The words after one of them are a new passage. */
const STEPS: ReadonlySet<AgentEvent["kind"]> = new Set(["tool", "agent-start", "approval", "retry"]);

export interface Passage {
  kind: EventOf<"delta">["channel"];
  text: string;
  writtenAt: number;
  /** A step came after it, so it was no answer. */
  isNote?: boolean;
  /** The CLI has made its request again, so the next words take the place of these. */
  isOutdated?: boolean;
}

export class StreamedWords implements TurnHooks {
  readonly #rows: Pick<ChatRows, "add">;
  readonly #clock: Clock;
  /** What was shown and is not saved, oldest first. */
  #passages: Passage[];
  /** The passage that the next piece of its kind belongs to. */
  #open: Passage | undefined;

  constructor(rows: Pick<ChatRows, "add">, clock: Clock, passages: Passage[] = []) {
    this.#rows = rows;
    this.#clock = clock;
    this.#passages = passages;
  }

  get passages(): readonly Passage[] {
    return this.#passages;
  }

  onEvent(event: AgentEvent): void {
    if (event.kind === "delta") this.#add(event);
    else if (event.kind === "text" || event.kind === "thinking") this.#cover(event);
    else if (event.kind === "joined") this.#save();
    else if (STEPS.has(event.kind)) this.#open = undefined;
    if (event.kind === "tool" || event.kind === "agent-start")
      for (const passage of this.#passages) passage.isNote = true;
    if (event.kind === "retry") for (const passage of this.#passages) passage.isOutdated = !passage.isNote;
  }

  beforeClosingRow({ ok }: TurnResult): void {
    this.#save({ brokenOff: !ok });
  }

  /** A row's `writtenAt` puts it back before the steps that were saved in the meantime. */
  #save({ brokenOff = false } = {}): void {
    for (const { kind, text, writtenAt, isNote } of this.#passages.filter((passage) => passage.text.trim())) {
      const phase = isNote ? "commentary" : "final_answer";
      this.#rows.add({
        role: "assistant",
        kind,
        text: text.trim(),
        writtenAt,
        ...(kind === "text" && { phase, ...(brokenOff && { brokenOff }) }),
      });
    }
    this.#passages = [];
    this.#open = undefined;
  }

  #add({ channel, text }: EventOf<"delta">): void {
    this.#passages = this.#passages.filter((passage) => !passage.isOutdated);
    if (this.#open?.kind !== channel || !this.#open.text) {
      this.#open = { kind: channel, text: "", writtenAt: this.#clock.now() };
      this.#passages.push(this.#open);
    }
    this.#open.text += text;
  }

  /** A block that is not the oldest passage's beginning replaces all of its kind, as it does on the screen. */
  #cover({ kind, text }: EventOf<"text" | "thinking">): void {
    const unsaved = this.#passages.filter((passage) => passage.kind === kind && passage.text.trim());
    const [oldest] = unsaved;
    if (!oldest) return;
    const rest = afterSavedBlock(oldest.text, text);
    if (rest || oldest.text.trim() === text.trim()) {
      oldest.text = rest;
      // The rest must not be put before the block, which is saved now.
      oldest.writtenAt = this.#clock.now();
    } else for (const passage of unsaved) passage.text = "";
    this.#passages = this.#passages.filter((passage) => passage.text);
  }
}
