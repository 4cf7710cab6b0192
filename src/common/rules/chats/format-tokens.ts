const UNITS = [
  { size: 1e9, sign: "B" },
  { size: 1e6, sign: "M" },
  { size: 1e3, sign: "k" },
];

/** A count of tokens as a chat shows it: "999", "1.0k", "2.5M". */
export function formatTokens(value: unknown): string {
  const count = Number(value) || 0;
  const unit = UNITS.find(({ size }) => count >= size);
  return unit ? `${(count / unit.size).toFixed(1)}${unit.sign}` : String(count);
}

/** Tokens as a total that is only glanced at: "12k", "2.5M", "3B". */
export function roundTokens(value: number): string {
  const count = Math.max(0, Math.round(value) || 0);
  const unit = UNITS.find(({ size }) => count >= size);
  return unit
    ? `${Number((count / unit.size).toFixed(unit.sign === "k" ? 0 : 1))}${unit.sign}`
    : String(count);
}
