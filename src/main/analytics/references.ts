/** Names a folder or a chat in events. It differs on each computer, and nothing leads back from it. */
import { createHash } from "node:crypto";

const MOST_KEPT = 500;

export type Reference = (value: unknown) => string | undefined;

export function createReferences(namespace: () => string): Reference {
  const made = new Map<string, string>();
  return (value) => {
    if (typeof value !== "string" || !value) return undefined;
    const known = made.get(value);
    if (known) return known;
    const digits = createHash("sha256").update(`${namespace()}:${value}`).digest("hex");
    const part = (start: number, end: number) => digits.slice(start, end);
    // The form of a UUID, which is all that the rules let pass under such a name.
    const reference = `${part(0, 8)}-${part(8, 12)}-5${part(13, 16)}-a${part(17, 20)}-${part(20, 32)}`;
    if (made.size >= MOST_KEPT) made.clear();
    made.set(value, reference);
    return reference;
  };
}
