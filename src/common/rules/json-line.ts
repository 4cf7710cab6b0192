/**
 * A record as a line for another program. A text that was cut may end in half an emoji. Codex drops a line that
 * has one, and whoever waits for its answer would wait for ever.
 */
export function jsonLine(record: object): string {
  return `${JSON.stringify(record, (_name, value) => (typeof value === "string" ? value.toWellFormed() : value))}\n`;
}
