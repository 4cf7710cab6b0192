const LONGEST = 64;

/** A name as analytics may carry it: short, and without any character that makes a sentence. */
export function analyticsToken(value: unknown, fallback = ""): string {
  const token = String(value || "").replace(/[^A-Za-z0-9_.:-]/g, "_");
  return token.slice(0, LONGEST) || fallback;
}
