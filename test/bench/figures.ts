/** One row of the table that `npm run bench` prints. */
export interface Figure {
  what: string;
  /** With its unit: "0.7 ms". */
  measured: string;
  /** A figure of the same run, or the limit, that gives it meaning. */
  against: string;
  /** False when a limit that the app has set itself is missed. */
  holds?: boolean;
}

/** `percentile(times, 0.5)` is the median. */
export function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((one, other) => one - other);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}

export function ms(value: number): string {
  return `${value.toFixed(value < 1 ? 2 : value < 100 ? 1 : 0)} ms`;
}
