import type { Clock } from "../../base/clock.ts";
import type { Turn } from "../../turns/index.ts";
import type { HelperTable } from "../watch/helper-table.ts";
import type { WatchedHelper } from "../watch/watched-helper.ts";

/** Rows for a CLI whose turns say nothing of their helpers. They follow what the watch has read, and have no steps. */
export class WatchedRows {
  readonly #clock: Clock;
  readonly #rows = new Map<string, { messageId: string; saved: string }>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  messageIdOf({ taskId }: WatchedHelper): string {
    return this.#rows.get(taskId)?.messageId ?? "";
  }

  /** Writes the rows that differ. It is called after each change. */
  sync({ helpers }: HelperTable, { rows, redact }: Pick<Turn, "rows" | "redact">): void {
    for (const id of this.#rows.keys()) if (!helpers.has(id)) this.#rows.delete(id);
    for (const helper of helpers.values()) if (helper.kind === "agent") this.#syncRow(helper, rows, redact);
  }

  #syncRow(helper: WatchedHelper, rows: Turn["rows"], redact: Turn["redact"]): void {
    const { taskId, status, startedAt, endedAt, tools, tokens } = helper;
    const [name, askedTo, text, activity] = [helper.name, helper.askedTo, helper.answer, helper.activity].map(
      redact,
    ) as [string, string, string, string];
    let row = this.#rows.get(taskId);
    if (!row) {
      const message = rows.add({ role: "assistant", kind: "agent", text: "", name, askedTo, done: false });
      // The chat is gone.
      if (!message) return;
      row = { messageId: message.id, saved: "" };
      this.#rows.set(taskId, row);
    }

    const now = JSON.stringify([status, text, activity, tools, tokens]);
    if (now === row.saved) return;
    row.saved = now;
    const { messageId } = row;
    const done = status !== "running";
    rows.patch(messageId, {
      done,
      text,
      tools,
      tokens,
      failed: done && status !== "completed" ? status : "",
      ...(done && { durationMs: helper.durationMs || endedAt - startedAt }),
    });
    if (activity && !done)
      rows.tell({ kind: "agent-delta", messageId, text: activity, tools, at: this.#clock.now() });
  }
}
